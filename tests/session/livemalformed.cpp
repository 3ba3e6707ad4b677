// Peers that send anything. For a long run: KORB_SECONDS=600 korbtests --gtest_filter='LiveServer.Malformed*'
#include <map>
#include <random>

#include "platform/clock.h"
#include "platform/thread.h"
#include "session/liveserver.h"
#include "session/verbs/verbinfo.h"

namespace
{
class Vandal
{
public:
    Vandal(const TestServer& server, unsigned seed) : server(server), random(seed) {}
    void attack();

private:
    std::size_t below(std::size_t limit) { return random() % limit; }
    std::vector<std::byte> anyBytes(std::size_t most);
    std::vector<std::byte> anyVerb();
    void damage(std::vector<std::byte>& verb);
    bool begin(TestClient& client);

    const TestServer& server;
    std::mt19937 random;
};
} // namespace

std::vector<std::byte> Vandal::anyBytes(std::size_t most)
{
    std::vector<std::byte> bytes(below(most));
    for (std::byte& each : bytes) each = static_cast<std::byte>(random());
    return bytes;
}

// Returns a random verb that is long enough for its code.
std::vector<std::byte> Vandal::anyVerb()
{
    const std::span<const VerbInfo> catalogue = verbCatalogue();
    const VerbInfo& info = catalogue[below(catalogue.size())];
    std::vector<std::byte> verb = anyBytes(300);
    verb.resize(std::max<std::size_t>(verb.size() + info.fixedSize, longVerbHeader));
    if (below(2) == 0) std::fill(verb.begin(), verb.begin() + info.fixedSize, std::byte{0});
    verbWriteHeader(verb.data(), info.code, verb.size());
    return verb;
}

void Vandal::damage(std::vector<std::byte>& verb)
{
    switch (below(5)) {
    case 0:
        return verb.resize(below(verb.size()));
    case 1:
        verbWriteHeader(verb.data(), verbReadHeader(verb.data()).code, random() % (2 * longVerbLimit));
        return;
    case 2:
        verb[below(verb.size())] ^= static_cast<std::byte>(1 << below(8));
        return;
    case 3: {
        const std::vector<std::byte> more = anyBytes(5000);
        verb.insert(verb.end(), more.begin(), more.end());
        return;
    }
    default:
        return;
    }
}

bool Vandal::begin(TestClient& client) // stops at a random step
{
    TestSignOn as{.name = "LOU"};
    if (below(2) == 0) as = asAdmin("JOE");
    switch (below(5)) {
    case 0:
        return true;
    case 1:
        return client.send(VB_Identify);
    case 2:
        return client.signOn(as) == signOnAccepted;
    case 3:
        return client.enter(as, as.name == "LOU" ? "lous" : "joes") && client.send(VB_BeginTxn);
    default:
        return client.enter(as, as.name == "LOU" ? "lous" : "joes");
    }
}

void Vandal::attack()
{
    TestClient client(server.connect(allWays[below(std::size(allWays))]));
    if (!begin(client)) return;
    for (std::size_t verbs = below(4) + 1; verbs > 0; verbs--) {
        std::vector<std::byte> verb = anyVerb();
        damage(verb);
        if (!client.sendBytes(below(5) == 0 ? anyBytes(5000) : verb)) return;
    }
    if (below(2) == 0) threadSleep(static_cast<std::uint32_t>(below(10)));
}

static void sendOneByteASecond(const TestServer& server, const std::atomic<bool>& isOver)
{
    TestClient client(server.connect());
    std::vector<std::byte> signOn = testObject(400);
    verbWriteHeader(signOn.data(), VB_SignOn, signOn.size());
    if (!client.send(VB_Identify) || !client.receive()) return;
    for (std::size_t i = 0; i < signOn.size() && !isOver; i++) {
        if (!client.sendBytes(std::span(signOn).subspan(i, 1))) return;
        for (int pause = 0; pause < 100 && !isOver; pause++) threadSleep(10);
    }
}

static void neverRead(const TestServer& server, const std::atomic<bool>& isOver)
{
    TestClient client(server.connect());
    EXPECT_TRUE(client.enter({.name = "LOU"}, "lous") && client.send(VB_BeginTxn));
    EXPECT_TRUE(client.sendObject(testObject(16'000'000)) && client.send(VB_EndTxn));
    while (!isOver) threadSleep(10);
}

// Returns the sessions whose start was logged, but not their end.
static std::string withoutEnd(const std::vector<ToldMessage>& messages)
{
    std::map<unsigned, int> begun, ended;
    for (const ToldMessage& each : messages) {
        const bool isBegin =
            each.number == SESS_STARTED_NODE_ADDR.number || each.number == SESS_STARTED_ADMIN_ADDR.number;
        if (each.number != SSLTCP_CONNECT_SPECS.number) (isBegin ? begun : ended)[each.session]++;
    }
    std::string missing;
    for (const auto& [session, count] : begun)
        if (ended[session] == 0) missing += std::to_string(session) + " ";
    return missing;
}

// A normal client.
static void work(const TestServer& server, const std::atomic<bool>& isOver, unsigned& answers)
{
    TestClient client(server.connect());
    const std::vector<std::byte> object = testObject(300'000);
    EXPECT_TRUE(client.enter({.name = "ANN"}, "secret"));
    for (; !isOver; answers++) ASSERT_TRUE(client.isServed() && givesBack(client, object));
}

TEST_F(LiveServer, MalformedInputEndsNothingButItsOwnSession)
{
    const unsigned seconds = testScale("KORB_SECONDS", 2), seed = testScale("KORB_SEED", std::random_device()());
    SCOPED_TRACE("KORB_SEED=" + std::to_string(seed));
    constexpr unsigned vandals = 4;
    unsigned answers = 0, round = 0;
    std::atomic<unsigned> attacks{0};
    const auto memoryAfter = [&](unsigned roundSeconds) {
        const std::uint64_t until = clockMonotonicNs() + roundSeconds * std::uint64_t{1'000'000'000};
        std::atomic<bool> isOver{false};
        std::thread worker([&] { work(server, isOver, answers); });
        std::thread slow([&] { sendOneByteASecond(server, isOver); });
        std::thread stuck([&] { neverRead(server, isOver); });
        std::vector<std::thread> attackers;
        for (unsigned i = 0; i < vandals; i++)
            attackers.emplace_back([&, first = seed + vandals * round + i] {
                for (Vandal vandal(server, first); clockMonotonicNs() < until; attacks++) vandal.attack();
            });
        for (std::thread& attacker : attackers) attacker.join();
        isOver = true;
        for (std::thread* const thread : {&worker, &slow, &stuck}) thread->join();
        round++;
        EXPECT_TRUE(untilTrue([] { return smSessions().empty(); })) << smSessions().size();
        EXPECT_EQ(withoutEnd(server.messages()), "");
        server.forget();
        return allocatedBytes();
    };
    // Pools and caches may grow for a while.
    constexpr std::size_t allowed = 64 * 1024;
    constexpr unsigned shortRound = 2;
    std::size_t before = memoryAfter(1), after = memoryAfter(seconds);
    for (int more = 10; after > before + allowed && more > 0; more--) {
        before = after;
        after = memoryAfter(shortRound);
    }
    EXPECT_LE(after, before + allowed) << attacks << " attacks";
    EXPECT_GT(answers, 0u);
}
