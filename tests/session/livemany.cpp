// Many sessions on one server. For 2000 idle ones: KORB_SESSIONS=2000 korbtests --gtest_filter='LiveServer.Many*'
#include "messages/session.h"
#include "session/liveserver.h"
#include "session/smplaces.h"

static bool ends(const std::string& node, SessState state)
{
    Session victim;
    EXPECT_TRUE(untilTrue([&] {
        for (const Session& sess : smSessions())
            if (const Locked locked(sess->mutex); sess->id == node && sess->state == state) victim = sess;
        return victim != nullptr;
    })) << node;
    if (!victim) return false;
    smAbortSession(*victim, TermReason::cancelled);
    return untilTrue([&] { return !smFindSession(victim->sessNum); });
}

static void inThreads(std::size_t count, const std::function<void(std::size_t)>& work)
{
    std::vector<std::thread> threads;
    for (std::size_t i = 0; i < count; i++) threads.emplace_back(work, i);
    for (std::thread& thread : threads) thread.join();
}

TEST_F(LiveServer, ManySessionsWorkAtOnceAndEachCanBeCancelled)
{
    const std::size_t idleCount = testScale("KORB_SESSIONS", 100), busyCount = idleCount / 10;
    constexpr std::size_t signingOn = 16;
    options.maxSessions = static_cast<std::int64_t>(2 * idleCount);
    options.commTimeoutSeconds = 3600; // no session ends by itself
    for (const char* const name : {"IDLE", "BUSY", "STUCK"})
        server.add(NodeRegistration{.name = name, .password = "p"});

    std::vector<std::unique_ptr<TestClient>> idle(idleCount);
    inThreads(signingOn, [&](std::size_t first) {
        for (std::size_t i = first; i < idleCount; i += signingOn) {
            idle[i] = std::make_unique<TestClient>(server.connect());
            EXPECT_TRUE(idle[i]->enter({.name = "IDLE"}, "p")) << i;
        }
    });
    std::atomic<bool> isOver{false};
    std::atomic<std::size_t> answers{0}, broken{0}, working{0};
    std::thread busy([&] {
        inThreads(busyCount, [&](std::size_t i) {
            TestClient client(server.connect());
            EXPECT_TRUE(client.enter({.name = "BUSY"}, "p"));
            const std::vector<std::byte> object = testObject(50'000, static_cast<unsigned>(i));
            for (bool isFirst = true; !isOver; isFirst = false) {
                if (!givesBack(client, object)) return (void)broken++;
                answers++;
                if (isFirst) working++;
            }
        });
    });
    EXPECT_TRUE(untilTrue([&] { return working == busyCount; }, 60'000));
    EXPECT_EQ(smSessions().size(), idleCount + busyCount);

    TestClient stuck(server.connect()); // does not read
    EXPECT_TRUE(stuck.enter({.name = "STUCK"}, "p") && stuck.send(VB_BeginTxn));
    EXPECT_TRUE(stuck.sendObject(testObject(16'000'000)) && stuck.send(VB_EndTxn));
    EXPECT_TRUE(ends("STUCK", SessState::sendWait));
    EXPECT_TRUE(ends("IDLE", SessState::idleWait));
    EXPECT_TRUE(ends("BUSY", SessState::recvWait));
    EXPECT_TRUE(server.says(SESS_TERM_FORCED, 3));

    const std::size_t before = answers;
    EXPECT_TRUE(untilTrue([&] { return answers > before + busyCount; }, 60'000));
    isOver = true;
    busy.join();
    EXPECT_EQ(broken, 1u); // the one that was cancelled
    EXPECT_EQ(std::count_if(idle.begin(), idle.end(), [](const auto& client) { return client->isServed(); }),
              static_cast<std::ptrdiff_t>(idleCount) - 1);
    server.halt();
}

TEST_F(LiveServer, FewerClientsGetInWhereFewFilesCanBeOpen)
{
    server.add(NodeRegistration{.name = "CROWD", .password = "p"});
    smShareFiles(16);
    EXPECT_TRUE(server.says(SESS_FEW_OPEN_FILES));
    std::vector<std::unique_ptr<TestClient>> clients;
    for (int i = 0; i < 4; i++) {
        clients.push_back(std::make_unique<TestClient>(server.connect()));
        EXPECT_TRUE(clients.back()->enter({.name = "CROWD"}, "p")) << i;
    }
    TestClient late(server.connect());
    EXPECT_FALSE(late.enter({.name = "CROWD"}, "p"));
    EXPECT_TRUE(server.says(SESS_REFU_MAXSESS));
    smShareFiles(UINT64_MAX);
}
