// Sessions over real sockets with a whole server.
#include "platform/clock.h"
#include "session/liveserver.h"
#include "session/smmonitor.h"

TEST_F(LiveServer, AllKindsOfPeersSignOnWithAllCiphersOverAllMethods)
{
    FunctionMap noAes = without(canAes), serverNoAes = without(canServerAes, otherServer);
    const struct {
        TestSignOn as;
        const char* password;
        const FunctionMap& old;
        unsigned ended;
    } peers[] = {
        {{.name = "ann"}, "Secret", noAes, SESS_ENDED_NODE.number},
        {asAdmin("joe"), "joes", noAes, SESS_ENDED_ADMIN.number},
        {asServer(SessionKind::eventServer), "partners", serverNoAes, SESS_ENDED_SERVER.number},
    };
    for (const bool isAes : {false, true}) // DES first, since it is refused after a session with AES
        for (const Way way : allWays)
            for (const auto& peer : peers) {
                server.forget();
                TestSignOn as = peer.as;
                if (!isAes) as.functions = peer.old;
                TestClient client(server.connect(way));
                ASSERT_TRUE(client.enter(as, peer.password, "own")) << as.name << static_cast<int>(way) << isAes;
                EXPECT_EQ(client.sess.key.size(), isAes ? aesKeySize : desKeySize);
                EXPECT_TRUE(client.isServed() && givesBack(client, testObject(100'000)));
                client.send(VB_SignOff);
                EXPECT_TRUE(server.says(Message<>{static_cast<std::uint16_t>(peer.ended)}));
                EXPECT_EQ(server.troubles(), "");
            }
}

TEST_F(LiveServer, WhoMustStayOutsideGetsOneAnswerAndPeopleOneMessage)
{
    options.maxSessions = 2;
    set(&ServerSettings::invalidPasswordLimit, std::uint16_t{1});
    TestClient(server.connect()).enter({.name = "LOU"}, "wrong"); // locks LOU
    ASSERT_TRUE(server.says(SESS_REFU_BADPASSW));
    set(&ServerSettings::invalidPasswordLimit, std::uint16_t{0});
    TestClient first(server.connect());
    ASSERT_TRUE(first.enter({.name = "ANN"}, "secret"));

    constexpr int asked = signOnAccepted;
    const struct {
        TestSignOn as;
        int answer;
        const char* told;
    } cases[] = {
        {{.name = "ANN"}, asked, "0424 "},
        {{.name = "NOBODY"}, signOnUnknown, "0422 "},
        {{.name = "LOU"}, signOnLocked, "0430 "},
        {{.name = "ANN", .protocolLevel = 101}, signOnTooOld, "0428 "},
        {asAdmin("NOBODY"), signOnUnknown, "0423 "},
        {asAdmin("JOE"), asked, "0418 "},
        {asServer(SessionKind::eventServer, "NOBODY"), signOnUnknown, "0450 "},
        {asServer(SessionKind::eventServer), asked, "0451 "},
    };
    for (const Way way : allWays)
        for (const auto& attempt : cases) {
            server.forget();
            TestClient client(server.connect(way));
            EXPECT_EQ(client.signOn(attempt.as), attempt.answer) << attempt.told;
            if (attempt.answer == asked) {
                EXPECT_EQ(client.prove("wrong"), AuthVerdict::refused) << attempt.told;
            }
            EXPECT_FALSE(client.receive());
            EXPECT_TRUE(untilTrue([&] { return smSessions().size() == 1; }));
            EXPECT_EQ(server.troubles(), attempt.told);
        }

    server.forget();
    TestClient second(server.connect()), third(server.connect()), admin(server.connect());
    EXPECT_TRUE(second.enter({.name = "ANN"}, "secret"));
    EXPECT_EQ(third.signOn({.name = "ANN"}), signOnNoRoom);
    EXPECT_TRUE(admin.enter(asAdmin("JOE"), "joes"));
    EXPECT_TRUE(first.isServed() && second.isServed() && admin.isServed());
    EXPECT_EQ(server.troubles(), "0429 ");
}

// ---- Slow peers ----------------------------------------------------------------------------------------------------

TEST_F(LiveServer, WhoKeepsTheServerWaitingIsSentAway)
{
    TestClient idle(server.connect()), silent(server.connect()), slow(server.connect()), stuck(server.connect());
    EXPECT_TRUE(idle.enter({.name = "ANN"}, "secret") && stuck.enter({.name = "LOU"}, "lous"));
    EXPECT_TRUE(slow.send(VB_Identify) && slow.receive() && slow.sendBytes(testObject(3)));
    EXPECT_TRUE(stuck.send(VB_BeginTxn) && stuck.sendObject(testObject(16'000'000)) && stuck.send(VB_EndTxn));
    const auto countOf = [](SessState state) {
        const std::vector<Session> all = smSessions();
        return std::count_if(all.begin(), all.end(), [state](const Session& sess) { return sess->state == state; });
    };
    EXPECT_TRUE(untilTrue([&] {
        return countOf(SessState::idleWait) == 1 && countOf(SessState::sendWait) == 1 &&
               countOf(SessState::recvWait) == 2;
    }));

    const std::uint64_t later = clockMonotonicNs() + (options.commTimeoutSeconds + 1) * std::uint64_t{1'000'000'000};
    EXPECT_TRUE(untilTrue([&] { // a pass leaves out who is just getting or sending something
        smMonitorPass(later);
        return server.troubles().size() >= std::string("0481 0481 0481 ").size();
    }));
    EXPECT_FALSE(silent.isServed() || slow.isServed());
    EXPECT_TRUE(idle.isServed());
    EXPECT_EQ(server.troubles(), "0481 0481 0481 ");
}

// ---- The halt ------------------------------------------------------------------------------------------------------

TEST_F(LiveServer, TheHaltEndsSessionsWhateverTheyDo)
{
    options.commTimeoutSeconds = 3600; // no session ends by itself
    std::vector<std::unique_ptr<TestClient>> clients;
    const auto connect = [&]() -> TestClient& {
        return *clients.emplace_back(std::make_unique<TestClient>(server.connect()));
    };
    const auto enter = [&]() -> TestClient& {
        TestClient& client = connect();
        EXPECT_TRUE(client.enter({.name = "ANN"}, "secret"));
        return client;
    };
    connect();                                       // has sent nothing
    EXPECT_TRUE(connect().sendBytes(testObject(2))); // part of a header
    EXPECT_TRUE(connect().send(VB_Identify));
    EXPECT_EQ(connect().signOn({.name = "ANN"}), 0);
    EXPECT_EQ(connect().signOn({.name = ""}), signOnUnknown);
    const Connection noTls = tcpOpen("127.0.0.1", std::to_string(server.tlsPort));
    enter();
    TestClient& sender = enter();
    EXPECT_TRUE(sender.send(VB_BeginTxn) && sender.sendObject(testObject(100'000)));
    TestClient& receiver = enter(); // does not read its object
    EXPECT_TRUE(receiver.send(VB_BeginTxn) && receiver.sendObject(testObject(16'000'000)) && receiver.send(VB_EndTxn));
    EXPECT_TRUE(untilTrue([] {
        const std::vector<Session> sessions = smSessions();
        return std::any_of(sessions.begin(), sessions.end(),
                           [](const Session& sess) { return sess->state == SessState::sendWait; });
    }));

    server.halt();
    for (const auto& client : clients) EXPECT_FALSE(client->isServed());
    EXPECT_FALSE(tcpOpen("127.0.0.1", std::to_string(server.port)));

    server.start();
    TestClient again(server.connect());
    EXPECT_TRUE(again.enter({.name = "ANN"}, "secret") && again.isServed());
}
