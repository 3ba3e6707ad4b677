// Peers that connect and never sign on.
#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include "session/liveserver.h"

namespace
{
class Crowd // connections that send the same bytes and wait
{
public:
    explicit Crowd(int port, bool isOneMachine = false, std::vector<std::byte> words = {})
        : port(port), isOneMachine(isOneMachine), words(std::move(words))
    {
    }
    ~Crowd()
    {
        for (const int one : all) ::close(one);
    }
    void grow(std::size_t count)
    {
        for (; count; count--) {
            const int one = all.emplace_back(::socket(AF_INET, SOCK_STREAM, 0));
            const sockaddr_in from = place(0x7F050001 + (isOneMachine ? 0 : static_cast<unsigned>(all.size())), 0),
                              to = place(0x7F000001, port);
            EXPECT_EQ(::bind(one, reinterpret_cast<const sockaddr*>(&from), sizeof from), 0);
            EXPECT_EQ(::connect(one, reinterpret_cast<const sockaddr*>(&to), sizeof to), 0);
            (void)::send(one, words.data(), words.size(), MSG_NOSIGNAL);
        }
    }
    bool isClosed(std::size_t count) const // whether the server has closed at least `count`
    {
        const auto isOver = [](int one) {
            char next;
            const ssize_t got = ::recv(one, &next, 1, MSG_PEEK | MSG_DONTWAIT);
            return got == 0 || (got < 0 && errno != EAGAIN);
        };
        return static_cast<std::size_t>(std::count_if(all.begin(), all.end(), isOver)) >= count;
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
    const bool isOneMachine;
    const std::vector<std::byte> words;
    std::vector<int> all;
};
} // namespace

static std::vector<std::byte> beginOf(VerbCode code, std::size_t size)
{
    std::vector<std::byte> begin(12);
    verbWriteHeader(begin.data(), code, size);
    return begin;
}

TEST_F(LiveServer, AThousandSilentConnectionsCostLittleAndStopNobody)
{
    constexpr std::size_t connections = 1000, allowedBytes = 50'000'000;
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

    {
        Crowd silent(server.port, true, beginOf(VB_SignOn, 400));
        silent.grow(connections + 600); // the server keeps 500 of them, and some more while it is busy
        EXPECT_TRUE(untilTrue([&] { return silent.isClosed(connections); }, 60'000));
        EXPECT_LT(allocatedBytes(), before + allowedBytes);
        EXPECT_TRUE(server.says(SESS_TOO_MANY_STRANGERS));
        for (const Way way : allWays) EXPECT_TRUE(TestClient(server.connect(way)).enter({.name = "LOU"}, "lous"));
    }
    Crowd greedy(server.port, true, beginOf(VB_ExtendedData, longVerbLimit));
    greedy.grow(connections);
    EXPECT_TRUE(untilTrue([&] { return greedy.isClosed(connections); }, 60'000));
    EXPECT_LT(allocatedBytes(), before + allowedBytes);

    const unsigned answersBefore = answers;
    EXPECT_TRUE(untilTrue([&] { return answers > answersBefore; }));
    isOver = true;
    worker.join();
}

TEST_F(LiveServer, ACrowdFromManyAddressesKeepsOutNobodyWhoWasThereBefore)
{
    EXPECT_TRUE(TestClient(server.connect()).enter({.name = "LOU"}, "lous"));
    Crowd crowd(server.port);
    crowd.grow(500);
    TestClient lou(server.connect()); // signs on, but slowly
    crowd.grow(700);
    EXPECT_TRUE(lou.enter({.name = "LOU"}, "lous"));
    EXPECT_TRUE(TestClient(server.connect()).enter({.name = "ANN"}, "secret"));
}

TEST_F(LiveServer, ACrowdFromOneMachineKeepsOutNoneOfItsNeighbours)
{
    const auto hasRoomFor = [](const char* address) {
        smNotePeer(address);
        return smHasRoomForPeer();
    };
    std::vector<std::function<int()>> crowd(500);
    smNotePeer("2001:db8::1");
    for (std::function<int()>& one : crowd) one = smAsUnauthenticated({});
    for (int i = 0; i < 20; i++) {
        (void)hasRoomFor("2001:db8::1");
        EXPECT_TRUE(hasRoomFor("2001:db8::2"));
    }
}

TEST_F(LiveServer, RefusedSignOnsFillNoLog)
{
    constexpr unsigned attempts = 210, told = 200;
    for (unsigned i = 0; i < attempts; i++)
        ASSERT_EQ(TestClient(server.connect()).signOn({.name = "NOBODY"}), signOnUnknown);
    EXPECT_TRUE(untilTrue([] { return smSessions().empty(); }));
    TestClient ann(server.connect(Way::tls)); // once a peer has signed on, all messages about it are logged
    EXPECT_TRUE(ann.enter({.name = "ANN"}, "secret"));
    EXPECT_TRUE(server.says(SSLTCP_CONNECT_SPECS));
    EXPECT_TRUE(server.says(SESS_STARTED_NODE_ADDR, told + 1));
    EXPECT_EQ(server.count(SESS_REFU_NOT_REG_NODE), told);

    endStrangerMessageLimit();
    EXPECT_TRUE(server.says(SESS_STRANGERS_LEFT_OUT));
    const std::vector<ToldMessage> messages = server.messages();
    EXPECT_TRUE(std::any_of(messages.begin(), messages.end(), [](const ToldMessage& message) {
        return message.number == SESS_STRANGERS_LEFT_OUT.number && message.text.find(" 10 ") != std::string::npos;
    }));
    EXPECT_EQ(TestClient(server.connect()).signOn({.name = "NOBODY"}), signOnUnknown);
    EXPECT_TRUE(server.says(SESS_REFU_NOT_REG_NODE, told + 1));
}
