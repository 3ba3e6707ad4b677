// Sessions over real sockets, with and without TLS.
#include "session/methods/tcp.h"

#include <signal.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <thread>

#include "kernel/bytes.h"
#include "kernel/optionchange.h"
#include "kernel/paths.h"
#include "kernel/pkthread.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/pointcontrol.h"
#include "session/methods/comminit.h"
#include "session/methods/ssl.h"
#include "session/smmonitor.h"
#include "session/smunauthenticated.h"
#include "support/server.h"
#include "support/testfolder.h"

using Bytes = std::vector<std::byte>;

static Bytes dataOf(std::size_t size)
{
    Bytes data(size);
    for (std::size_t i = 0; i < size; i++) data[i] = static_cast<std::byte>(i * 7 + i / 251);
    return data;
}

static bool sendPiece(SmConnection& connection, std::span<const std::byte> data)
{
    std::byte size[4];
    putBe32(size, static_cast<std::uint32_t>(data.size()));
    return connection.send(size) && connection.send(data);
}

static bool receivePiece(SmConnection& connection, Bytes& data)
{
    std::byte size[4];
    if (!connection.receive(size)) return false;
    data.resize(be32(size));
    return connection.receive(data);
}

// The sessions behind a test's ports.
static PkMutex mutex{"&testSessions"};
static PkCondition changed;
static std::vector<std::weak_ptr<SmConnection>> running GUARDED_BY(mutex);

static int runEcho(const Connection& connection)
{
    smNoteAuthenticated();
    {
        const Locked locked(mutex);
        running.push_back(connection);
        changed.broadcast();
    }
    Bytes data;
    if (connection->begin(1))
        while (receivePiece(*connection, data) && sendPiece(*connection, data)) {
        }
    const Locked locked(mutex);
    std::erase_if(running, [&](const auto& other) { return other.lock() == connection; });
    changed.broadcast();
    return 0;
}

static void untilSessions(std::size_t count)
{
    const Locked locked(mutex);
    while (running.size() != count) changed.wait(mutex);
}

static void abortSessions()
{
    const Locked locked(mutex);
    for (; !running.empty(); changed.wait(mutex))
        for (const std::weak_ptr<SmConnection>& each : running)
            if (const Connection connection = each.lock()) connection->abort();
}

class TcpServer : public testing::Test
{
protected:
    explicit TcpServer(bool isEnciphered = false) : isEnciphered(isEnciphered)
    {
        signal(SIGPIPE, SIG_IGN);
        EXPECT_EQ(fileReplace(folder / "registry", "[Server/x]\nPath=" + folder.path()), 0);
        EXPECT_EQ(psOpenRegistry(folder / "registry"), 0);
        psSetInstance(InstanceKind::server, "x");
        if (isEnciphered) kind.tls = sslEnviroOpen();
        port = TcpPort::open(kind, 0);
    }
    ~TcpServer() override { abortSessions(); }

    struct Client {
        Socket socket;
        TlsContext context;
        std::optional<TlsConnection> tls;

        bool send(std::span<const std::byte> data) { return tls ? tls->write(data).empty() : socket.send(data) == 0; }
        Bytes receive(std::size_t size)
        {
            Bytes data(size);
            std::size_t got = 1;
            for (std::size_t at = 0; at < size && got; at += got) {
                const std::span<std::byte> rest = std::span(data).subspan(at);
                if (tls ? !tls->read(rest, got).empty() : socket.receive(rest, {}, got) != 0) return {};
            }
            return got ? data : Bytes();
        }
    };
    std::unique_ptr<Client> connect() const
    {
        auto client = std::make_unique<Client>();
        EXPECT_EQ(socketConnect("127.0.0.1", std::to_string(port->number), 10'000, client->socket), 0);
        if (!isEnciphered) return client;
        EXPECT_EQ(client->context.openClient({"", "", folder / "cert.arm", ""}), "");
        client->tls.emplace(client->context, client->socket.number());
        EXPECT_EQ(client->tls->handshake(10'000, "any"), "");
        return client;
    }

    bool isEnciphered;
    const TestFolder folder;
    TcpPortKind kind{tcpMethodName, true, runEcho, {8200}, {8225}, {8208}, nullptr};
    std::unique_ptr<TcpPort> port;
};

class Tcp : public TcpServer, public testing::WithParamInterface<bool>
{
protected:
    Tcp() : TcpServer(GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(PlainAndEnciphered, Tcp, testing::Bool());

TEST_P(Tcp, piecesOfAllSizesArriveUnchanged)
{
    const auto client = connect();
    Bytes all;
    for (const std::size_t size : {0, 1, 16379, 16380, 16381, 3, 16384, 40'000, 10, 1'000'000, 5}) {
        const Bytes data = dataOf(size);
        std::byte header[4];
        putBe32(header, static_cast<std::uint32_t>(size));
        all.insert(all.end(), header, header + 4);
        all.insert(all.end(), data.begin(), data.end());
    }
    std::thread sender([&] { EXPECT_TRUE(client->send(all)); });
    EXPECT_TRUE(client->receive(all.size()) == all);
    sender.join();
}

TEST_P(Tcp, aSlowOrBrokenPeerHoldsUpNobodyElse)
{
    Socket silent, rude, partial;
    for (Socket* const socket : {&silent, &rude, &partial})
        ASSERT_EQ(socketConnect("127.0.0.1", std::to_string(port->number), 10'000, *socket), 0);
    const linger hard{1, 0}; // the connection is reset
    setsockopt(rude.number(), SOL_SOCKET, SO_LINGER, &hard, sizeof hard);
    rude = Socket();
    ASSERT_EQ(partial.send(dataOf(2)), 0);
    const auto neverReads = connect();
    std::thread sender([&] { (void)neverReads->send(Bytes(100'000'000)); }); // the server takes zeros for empty pieces

    const auto good = connect();
    const Bytes data = [] {
        Bytes piece = dataOf(104);
        putBe32(piece.data(), 100);
        return piece;
    }();
    ASSERT_TRUE(good->send(data));
    EXPECT_TRUE(good->receive(data.size()) == data);

    untilSessions(4);
    abortSessions();
    sender.join();
    EXPECT_TRUE(good->receive(1).empty());
}

static Bytes sentBefore GUARDED_BY(mutex);

static int runWaiting(const Connection& connection)
{
    Bytes data;
    if (connection->begin(1))
        while (connection->awaitsPeer()) std::this_thread::yield();
    (void)receivePiece(*connection, data);
    const Locked locked(mutex);
    sentBefore = std::move(data);
    changed.broadcast();
    return 0;
}

TEST_P(Tcp, aWaitForAnotherEventEndsWhenTheSendingPeerIsGone)
{
    kind.runSession = runWaiting;
    port = TcpPort::open(kind, 0);
    const auto client = connect();
    Bytes data = dataOf(1'000'000);
    putBe32(data.data(), static_cast<std::uint32_t>(data.size() - 4));
    ASSERT_TRUE(client->send(data));
    ::shutdown(client->socket.number(), SHUT_WR);
    const Locked locked(mutex);
    while (sentBefore.empty()) changed.wait(mutex);
    EXPECT_TRUE(std::exchange(sentBefore, {}) == Bytes(data.begin() + 4, data.end()));
}

TEST_P(Tcp, aClosedPortLeavesItsSessions)
{
    const auto client = connect();
    const std::uint16_t number = port->number;
    untilSessions(1);
    port.reset();
    Socket other;
    EXPECT_EQ(other.listen(number), 0);
    const Bytes empty(4);
    ASSERT_TRUE(client->send(empty));
    EXPECT_TRUE(client->receive(4) == empty);
}

TEST_F(TcpServer, thousandsAtOnce)
{
#ifdef __SANITIZE_THREAD__ // very slow with many threads
    static constexpr std::size_t count = 100;
#else
    static constexpr std::size_t count = 2000;
#endif
    socketAllowMany();
    std::vector<std::unique_ptr<Client>> clients;
    for (std::size_t i = 0; i < count; i++) clients.push_back(connect());
    untilSessions(count);
    const Bytes empty(4);
    for (const auto& client : clients) ASSERT_TRUE(client->send(empty));
    for (const auto& client : clients) ASSERT_TRUE(client->receive(4) == empty);
}

TEST_F(TcpServer, aShortageEndsNoPort)
{
    pointFail("socket.accept", EMFILE);
    const auto last = connect(), afterwards = connect();
    const Bytes empty(4);
    ASSERT_TRUE(afterwards->send(empty));
    EXPECT_TRUE(afterwards->receive(4) == empty);
    EXPECT_TRUE(pointAwait("socket.accept", 2));
    pointsForget();
}

TEST_F(TcpServer, smallPiecesAreCollected)
{
    Socket listening, peer;
    ASSERT_EQ(listening.listen(0), 0);
    const Connection connection = tcpOpen("127.0.0.1", std::to_string(listening.port()));
    ASSERT_TRUE(connection);
    ASSERT_EQ(listening.accept(peer), 0);
    EXPECT_EQ(connection->peer().address, "127.0.0.1");

    Bytes buffer(100'000);
    const auto arrived = [&] { return recv(peer.number(), buffer.data(), buffer.size(), MSG_DONTWAIT); };
    ASSERT_TRUE(connection->send(dataOf(10)));
    EXPECT_EQ(arrived(), -1);
    ASSERT_TRUE(connection->flush());
    EXPECT_EQ(arrived(), 10);
    ASSERT_TRUE(connection->send(dataOf(10)) && connection->send(dataOf(50'000)));
    EXPECT_EQ(arrived(), 50'010);
    ASSERT_TRUE(connection->send(dataOf(10)));
    ASSERT_EQ(peer.send(dataOf(5)), 0);
    EXPECT_EQ(connection->receiveSome(buffer), 5U); // sends the collected pieces first
    EXPECT_EQ(arrived(), 10);

    connection->abort();
    EXPECT_FALSE(connection->send(dataOf(1)) || connection->flush() || connection->receiveSome(buffer));
}

// ---- Ports from the options ----------------------------------------------------------------------------------------

static std::string told(const std::function<void()>& work)
{
    testing::internal::CaptureStderr();
    work();
    return testing::internal::GetCapturedStderr();
}

static std::size_t countOf(const std::string& text, const std::string& part)
{
    std::size_t count = 0;
    for (std::size_t at = text.find(part); at != text.npos; at = text.find(part, at + 1)) count++;
    return count;
}

static bool isTaken(std::int64_t port)
{
    Socket other;
    return other.listen(static_cast<std::uint16_t>(port)) != 0;
}

class TcpPorts : public TcpServer
{
protected:
    TcpPorts()
    {
        platformOptions.tcpPort = freePort();
        platformOptions.tcpAdminPort = freePort();
        platformOptions.sslTcpPort = freePort();
    }
    ~TcpPorts() override
    {
        smCommHalt();
        platformOptions.tcpPort = 1500;
        platformOptions.tcpAdminPort = platformOptions.sslTcpPort = 0;
        platformOptions.sslFipsMode = false;
        platformOptions.sslCiphersTls.set("");
        platformOptions.commMethods.set({});
    }

    static bool takes(std::int64_t number)
    {
        return optSetInFile("TCPPORT", std::to_string(number)) != OptChange::refused;
    }
};

TEST_F(TcpPorts, allThatAreNamedAreOpened)
{
    const std::int64_t ports[] = {platformOptions.tcpPort, platformOptions.tcpAdminPort, platformOptions.sslTcpPort};
    EXPECT_EQ(smCommInit(), 0);
    for (const std::int64_t each : ports) EXPECT_TRUE(isTaken(each));
    smCommHalt();
    for (const std::int64_t each : ports) EXPECT_FALSE(isTaken(each));
    platformOptions.commMethods.set({"NONE"});
    EXPECT_EQ(smCommInit(), 0);
    for (const std::int64_t each : ports) EXPECT_FALSE(isTaken(each));
}

TEST_F(TcpPorts, whatCannotBeOpenedIsToldOnceAndTheRestWorks)
{
    platformOptions.tcpPort = port->number;
    EXPECT_EQ(fileReplace(folder / "cert.kdb", "rubbish"), 0);
    const std::string text = told(smCommInit);
    EXPECT_EQ(countOf(text, "8208"), 1U) << text;
    EXPECT_EQ(countOf(text, "8198"), 1U) << text;
    EXPECT_TRUE(isTaken(platformOptions.tcpAdminPort));
    EXPECT_FALSE(isTaken(platformOptions.sslTcpPort));

    EXPECT_TRUE(takes(freePort()));
    EXPECT_TRUE(isTaken(platformOptions.tcpPort));
}

TEST_F(TcpPorts, oneThatIsTakenIsOpenedWhenItIsFree)
{
    const std::int64_t wanted = port->number;
    platformOptions.tcpPort = wanted;
    smCommInit();
    port.reset();
    EXPECT_FALSE(isTaken(wanted));
    smMonitorPass(clockMonotonicNs());
    EXPECT_TRUE(isTaken(wanted));
}

TEST_F(TcpPorts, aNewPortIsTakenBeforeTheOldOneIsLeft)
{
    smCommInit();
    const std::int64_t first = platformOptions.tcpPort, second = freePort();
    EXPECT_FALSE(takes(port->number));
    EXPECT_EQ(platformOptions.tcpPort, first);
    EXPECT_TRUE(isTaken(first));
    EXPECT_TRUE(takes(first));
    EXPECT_TRUE(isTaken(first));
    EXPECT_TRUE(takes(second));
    EXPECT_TRUE(isTaken(second));
    EXPECT_FALSE(isTaken(first));
}

TEST_F(TcpPorts, theCertificateStaysTheSame)
{
    const std::string database = folder / "cert.kdb", certificate = folder / "cert.arm";
    ASSERT_TRUE(sslEnviroOpen());
    struct stat status {
    };
    ASSERT_EQ(stat(database.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600U);
    std::string first, again;
    ASSERT_EQ(fileReadAll(certificate, first), 0);
    EXPECT_EQ(fileRemove(certificate), 0);
    ASSERT_TRUE(sslEnviroOpen());
    ASSERT_EQ(fileReadAll(certificate, again), 0);
    EXPECT_EQ(first, again);
    EXPECT_EQ(first.find("PRIVATE"), first.npos);
}

TEST_F(TcpPorts, onlySafeCiphersCanBeChosen)
{
    for (const auto& [codes, isSafe] : {std::pair("352f", true), {"0A35", true}, {"0A", false}}) {
        platformOptions.sslCiphersTls.set(codes);
        kind.tls = sslEnviroOpen();
        ASSERT_EQ(kind.tls != nullptr, isSafe) << codes;
    }
    platformOptions.sslCiphersTls.set("35");
    kind.tls = sslEnviroOpen();
    port = TcpPort::open(kind, 0);
    isEnciphered = true;
    EXPECT_EQ(connect()->tls->cipher(), "TLS_AES_256_GCM_SHA384");
    platformOptions.sslFipsMode = true;
    EXPECT_FALSE(sslEnviroOpen());
}
