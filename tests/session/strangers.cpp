// Peers that connect and never sign on, in any number: they cost little, and the others work on.
#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include "platform/socket.h"
#include "session/liveserver.h"

// Connections that announce a verb, send the first of its bytes, and wait.
static std::vector<Socket> connectSilently(const TestServer& server, std::size_t count, VerbCode code, std::size_t size)
{
    std::array<std::byte, 12> begin{};
    verbWriteHeader(begin.data(), code, size);
    std::vector<Socket> silent(count);
    for (Socket& socket : silent) {
        EXPECT_EQ(socketConnect("127.0.0.1", std::to_string(server.port), 10'000, socket), 0);
        EXPECT_EQ(socket.send(begin), 0);
    }
    return silent;
}

static bool areClosed(const std::vector<Socket>& silent, std::size_t count) // by the server, at least so many
{
    const auto isLeft = [](const Socket& socket) { return socket.isLeft(); };
    const auto closed = static_cast<std::size_t>(std::count_if(silent.begin(), silent.end(), isLeft));
    return closed >= count;
}

TEST_F(LiveServer, AThousandSilentConnectionsCostLittleAndStopNobody)
{
    constexpr std::size_t connections = 1000, mostAtOnce = 1000, allowedBytes = 50'000'000; // with those who just go
    std::atomic<bool> isOver{false};
    std::atomic<unsigned> answers{0};
    std::thread worker([&] {
        TestClient client(server.connect());
        const std::vector<std::byte> object = testObject(300'000);
        EXPECT_TRUE(client.enter({.name = "ANN"}, "secret"));
        for (; !isOver; answers++) ASSERT_TRUE(givesBack(client, object));
    });
    EXPECT_TRUE(untilTrue([&] { return answers > 0; }));
    const std::size_t before = allocatedBytes();

    const std::vector<Socket> silent = connectSilently(server, mostAtOnce + 500, VB_SignOn, 400);
    EXPECT_TRUE(untilTrue([&] { return areClosed(silent, 500); }, 60'000));
    EXPECT_LT(allocatedBytes(), before + allowedBytes);
    EXPECT_TRUE(server.says(SESS_TOO_MANY_STRANGERS));
    const std::vector<Socket> greedy = connectSilently(server, connections, VB_ExtendedData, longVerbLimit);
    EXPECT_TRUE(untilTrue([&] { return areClosed(greedy, connections); }, 60'000));
    EXPECT_LT(allocatedBytes(), before + allowedBytes);

    const unsigned answersBefore = answers;
    for (const Way way : allWays) EXPECT_TRUE(TestClient(server.connect(way)).enter({.name = "LOU"}, "lous"));
    EXPECT_TRUE(untilTrue([&] { return answers > answersBefore; }));
    isOver = true;
    worker.join();
}

namespace
{
class Crowd // silent connections, each from an address of its own
{
public:
    explicit Crowd(int port) : port(port) {}
    ~Crowd()
    {
        for (const int one : all) ::close(one);
    }
    void grow(unsigned count)
    {
        for (; count; count--) {
            const int one = all.emplace_back(::socket(AF_INET, SOCK_STREAM, 0));
            const sockaddr_in from = place(0x7F050001 + static_cast<unsigned>(all.size()), 0),
                              to = place(0x7F000001, port);
            EXPECT_EQ(::bind(one, reinterpret_cast<const sockaddr*>(&from), sizeof from), 0);
            EXPECT_EQ(::connect(one, reinterpret_cast<const sockaddr*>(&to), sizeof to), 0);
        }
    }

private:
    static sockaddr_in place(unsigned address, int port)
    {
        sockaddr_in made{};
        made.sin_family = AF_INET;
        made.sin_port = htons(static_cast<std::uint16_t>(port));
        made.sin_addr.s_addr = htonl(address);
        return made;
    }
    const int port;
    std::vector<int> all;
};
} // namespace

TEST_F(LiveServer, ACrowdFromManyAddressesKeepsOutNobodyWhoWasThereBefore)
{
    EXPECT_TRUE(TestClient(server.connect()).enter({.name = "LOU"}, "lous"));
    Crowd crowd(server.port);
    crowd.grow(500);
    TestClient lou(server.connect()); // takes his time
    crowd.grow(700);
    EXPECT_TRUE(lou.enter({.name = "LOU"}, "lous"));
    EXPECT_TRUE(TestClient(server.connect()).enter({.name = "ANN"}, "secret"));
}

TEST_F(LiveServer, ACrowdFromOneMachineKeepsOutNoneOfItsNeighbours)
{
    const auto hasRoomFor = [](const char* address) {
        smMeetStranger(address);
        return smHasRoomForStranger();
    };
    std::vector<std::function<int()>> crowd(500);
    smMeetStranger("2001:db8::1");
    for (std::function<int()>& one : crowd) one = smAsStranger({});
    for (int i = 0; i < 20; i++) {
        (void)hasRoomFor("2001:db8::1");
        EXPECT_TRUE(hasRoomFor("2001:db8::2"));
    }
}

// Those that were left out so far, which is told in the end.
static int leftOut(TestServer& server)
{
    passStrangersPeriods();
    int all = 0;
    for (const ToldMessage& message : server.messages())
        if (message.number == SESS_STRANGERS_LEFT_OUT.number)
            all += std::atoi(message.text.c_str() + message.text.find(' '));
    return all;
}

TEST_F(LiveServer, RefusedSignOnsFillNoLog)
{
    constexpr unsigned attempts = 100, told = 30;
    const int before = leftOut(server); // of other tests
    for (unsigned i = 0; i < attempts; i++)
        ASSERT_EQ(TestClient(server.connect()).signOn({.name = "NOBODY"}), signOnUnknown);
    TestClient(server.connect(Way::pipe)).signOn({.name = "NOBODY"}); // comes from elsewhere

    TestClient ann(server.connect(Way::tls)); // who signs on is told of all the same, with all that came before
    EXPECT_TRUE(ann.enter({.name = "ANN"}, "secret"));
    EXPECT_TRUE(server.says(SSLTCP_CONNECT_SPECS));
    EXPECT_TRUE(server.says(SESS_STARTED_NODE_ADDR, told + 1));
    EXPECT_TRUE(server.says(SESS_REFU_NOT_REG_NODE, told + 1));
    EXPECT_EQ(server.count(SESS_REFU_NOT_REG_NODE), told + 1);

    const auto isTold = [&](unsigned all) { // of three more
        passStrangersPeriods(1);
        for (int i = 0; i < 3; i++) EXPECT_EQ(TestClient(server.connect()).signOn({.name = "NOBODY"}), signOnUnknown);
        return server.says(SESS_REFU_NOT_REG_NODE, all) && server.count(SESS_REFU_NOT_REG_NODE) == all;
    };
    EXPECT_TRUE(isTold(told + 2)); // if it goes on like that, one is enough
    EXPECT_TRUE(isTold(told + 5)); // it did not
    EXPECT_TRUE(untilTrue([&] { return leftOut(server) - before == attempts - told + 2; }));
}

TEST_F(LiveServer, WhoFindsNoPlaceHidesNobodysWrongName)
{
    smScheduledSessions = {[] { return -1; }, nullptr};
    for (int i = 0; i < 40; i++)
        EXPECT_EQ(TestClient(server.connect()).signOn({.kind = SessionKind::scheduledNode, .name = "ANN"}),
                  signOnNoRoom);
    EXPECT_EQ(TestClient(server.connect()).signOn({.name = "NOBODY"}), signOnUnknown);
    EXPECT_TRUE(server.says(SESS_REFU_NOT_REG_NODE));
}
