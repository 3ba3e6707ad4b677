/*
 * Tests connecting, sending, receiving and shutting down over the loopback interface. The fixture
 * listens on a free port, and connect() joins client and server through it. Calls that block run
 * in threads of their own while the main thread drains the data or shuts the sockets down. The
 * last test builds its listener from system calls, to have one for IPv4 alone.
 */
#include "platform/socket.h"

#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cerrno>
#include <thread>

class Sockets : public testing::Test
{
protected:
    // Port 0 lets the system choose a free one, so tests running side by side do not collide.
    Sockets() { EXPECT_EQ(listening.listen(0), 0); }

    // Needs no second thread: the system completes the connection in the listening queue before
    // accept takes it.
    void connect(const std::string& host = "127.0.0.1")
    {
        ASSERT_EQ(socketConnect(host, std::to_string(listening.port()), 10'000, client), 0);
        ASSERT_EQ(listening.accept(server), 0);
    }

    Socket listening, server, client;
};

TEST_F(Sockets, takeConnectionsOfBothVersions)
{
    connect();
    EXPECT_EQ(socketPeer(server).address, "127.0.0.1");
    EXPECT_EQ(socketPeer(client).port, std::to_string(listening.port()));
    if (!listening.hasVersion6()) return;
    connect("::1");
    EXPECT_EQ(socketPeer(server).address, "::1");
}

// Adding i / 251 keeps the pattern from repeating after 256 bytes: byte 0 is 0, but byte 256 is
// 1792 + 1, cut to 1. A lost or swapped block therefore shows.
static std::vector<std::byte> dataOf(std::size_t size)
{
    std::vector<std::byte> data(size);
    for (std::size_t i = 0; i < size; i++) data[i] = static_cast<std::byte>(i * 7 + i / 251);
    return data;
}

TEST_F(Sockets, sendAllOfBothPartsAndReceiveAhead)
{
    connect();
    const std::vector<std::byte> data = dataOf(20'000'000); // more than the system's buffers hold
    // Sending blocks until the other side has read enough, so it cannot share a thread with the
    // loop below.
    std::thread sender([&] { EXPECT_EQ(client.send(std::span(data).first(5), std::span(data).subspan(5)), 0); });
    std::vector<std::byte> received, first(1000), ahead(100'000);
    while (received.size() < data.size()) {
        std::size_t got = 0;
        ASSERT_EQ(server.receive(first, ahead, got), 0);
        ASSERT_NE(got, 0U);
        // The count covers both buffers, the first being filled first: 1500 means 1000 bytes in
        // first and 500 in ahead.
        const std::size_t ofFirst = std::min(got, first.size());
        received.insert(received.end(), first.begin(), first.begin() + static_cast<std::ptrdiff_t>(ofFirst));
        received.insert(received.end(), ahead.begin(), ahead.begin() + static_cast<std::ptrdiff_t>(got - ofFirst));
    }
    sender.join();
    EXPECT_TRUE(received == data);
}

TEST_F(Sockets, aShutdownWakesWhoeverWaits)
{
    connect();
    std::thread accepting([&] {
        Socket none;
        EXPECT_NE(listening.accept(none), 0);
    });
    std::thread receiving([&] {
        std::byte byte;
        // Starts at 1 so that the 0 expected below must come from receive, as the sign of an ended
        // connection.
        std::size_t got = 1;
        EXPECT_EQ(client.receive({&byte, 1}, {}, got), 0);
        EXPECT_EQ(got, 0U);
    });
    std::thread sending([&] { EXPECT_EQ(client.send(dataOf(100'000'000)), EPIPE); }); // more than the peer reads
    for (Socket* const socket : {&listening, &client}) socket->shutdown();
    listening.pause(60'000);
    server.shutdown();
    for (std::thread* const thread : {&accepting, &receiving, &sending}) thread->join();
}

TEST_F(Sockets, tellWhyNothingCanBeOpened)
{
    Socket other;
    EXPECT_EQ(other.listen(listening.port()), EADDRINUSE);
    EXPECT_FALSE(other.isOpen());
    const std::string port = std::to_string(listening.port());
    EXPECT_EQ(socketConnect("no-such-host.invalid", port, 1000, other), socketNoHost);
    // Replacing the listening socket by an empty one closes it, so its port now refuses
    // connections.
    listening = Socket();
    EXPECT_EQ(socketConnect("127.0.0.1", port, 1000, other), ECONNREFUSED);
}

// On most systems the first address of localhost is that of IPv6.
TEST(Socket, theOtherAddressesOfAHostAreTried)
{
    const int onlyVersion4 = socket(AF_INET, SOCK_STREAM, 0);
    sockaddr_in own{};
    own.sin_family = AF_INET;
    own.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t size = sizeof own;
    ASSERT_EQ(bind(onlyVersion4, reinterpret_cast<sockaddr*>(&own), size), 0);
    ASSERT_EQ(listen(onlyVersion4, 1), 0);
    // The address was bound with port 0; this reads back the port that the system chose.
    getsockname(onlyVersion4, reinterpret_cast<sockaddr*>(&own), &size);
    Socket client;
    EXPECT_EQ(socketConnect("localhost", std::to_string(ntohs(own.sin_port)), 10'000, client), 0);
    close(onlyVersion4);
}
