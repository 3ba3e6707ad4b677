// The data of one session over a connection of the server, compared with a plain copy between two TCP sockets.
#include <sys/socket.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>
#include <thread>

#include "bench.h"
#include "kernel/options.h"
#include "platform/file.h"
#include "session/methods/np.h"
#include "session/methods/shm.h"
#include "session/methods/ssl.h"
#include "sockets.h"

// A piece of `size` bytes includes its header, so each size must be larger than this.
static constexpr std::size_t headerSize = 4;

// Sends pieces with a header before each, as sessions do.
static void sendPieces(SmConnection& connection, std::size_t size)
{
    const std::vector<std::byte> data(size);
    // Both ends count in whole pieces and must be given the same size: a total that is no multiple
    // of it is then rounded up equally.
    for (std::size_t sent = 0; sent < total; sent += size)
        require(connection.send(std::span(data).first(headerSize)) &&
                connection.send(std::span(data).subspan(headerSize)));
    // Bytes that the connection still holds back go out here; without this the receiver could wait
    // for the last piece forever.
    require(connection.flush());
}

static void receivePieces(SmConnection& connection, std::size_t size)
{
    std::vector<std::byte> data(size);
    for (std::size_t got = 0; got < total; got += size)
        require(connection.receive(std::span(data).first(headerSize)) &&
                connection.receive(std::span(data).subspan(headerSize)));
}

static double plainSeconds(std::size_t size)
{
    return medianSeconds(5, [&] {
        Ends ends = connect();
        // Both ends are in this process. One thread alone would block as soon as the buffers of
        // the sockets were full, with nobody to empty them.
        std::thread sender([&] { sendPlainly(ends.client, size); });
        receivePlainly(ends.server, size);
        sender.join();
    });
}

static double tcpSeconds(std::size_t size)
{
    return medianSeconds(5, [&] {
        // Connecting is part of the time here and in plainSeconds(), so it does not favour either.
        Ends ends = connect();
        TcpConnection server(std::move(ends.server), "", {}), client(std::move(ends.client), "", {});
        server.prepare();
        client.prepare();
        std::thread sender([&] { sendPieces(client, size); });
        receivePieces(server, size);
        sender.join();
    });
}

// The size of the pieces that receiveLocally() gets.
static std::size_t localSize;

static int receiveLocally(const Connection& connection)
{
    receivePieces(*connection, localSize);
    // The answer tells the client that all pieces have arrived.
    require(connection->send(std::vector<std::byte>(1)) && connection->flush());
    return 0;
}

template <typename Open> static double localSeconds(std::size_t size, Open open)
{
    // The handler has no parameter for the size and runs at the other end of the connection, so
    // the size is set before a client opens one.
    localSize = size;
    return medianSeconds(5, [&] {
        const Connection client = open();
        require(client != nullptr);
        sendPieces(*client, size);
        std::byte answer;
        // Without this wait the time would end when the last piece is handed over, not when it is
        // received.
        require(client->receive({&answer, 1}));
    });
}

static void receiveThrough(const TlsContext& context, const Socket& socket)
{
    TlsConnection tls(context, socket.number());
    require(tls.handshake(10'000, "any").empty());
    std::vector<std::byte> data(32768);
    // Reads whatever amount comes, regardless of the sender's pieces. A read of zero bytes without
    // an error must fail here, as `all` would not grow and the loop would not end.
    for (std::size_t all = 0, got = 0; all < total; all += got) require(tls.read(data, got).empty() && got);
}

static void sendThrough(const TlsContext& context, const Socket& socket, std::size_t size)
{
    TlsConnection tls(context, socket.number());
    require(tls.handshake(10'000).empty());
    const std::vector<std::byte> data(size);
    // A piece is one write here, while sendPieces() passes the header separately; the ratio
    // includes this difference.
    for (std::size_t sent = 0; sent < total; sent += size) require(tls.write(data).empty());
}

// Measures the crypto library alone, or a connection of the server.
static double tlsSeconds(const TlsContext& forClients, const TcpPortKind& kind, std::size_t size, bool isPlain)
{
    return medianSeconds(5, [&] {
        Ends ends = connect();
        // The handshake needs both ends at once, so the client's end runs in its own thread before
        // the server's begins. Here the server sends, and the client reads in the same way in both
        // cases.
        std::thread receiver([&] { receiveThrough(forClients, ends.client); });
        if (isPlain) {
            sendThrough(*kind.tls, ends.server, size);
        } else {
            SslConnection server(std::move(ends.server), kind);
            require(server.begin(1));
            sendPieces(server, size);
        }
        receiver.join();
    });
}

// The arguments are seconds. The ratio is the speed relative to the plain copy: 1 s for plain and
// 2 s for the server give 0.50.
static void print(const char* method, std::size_t size, double plain, double korb)
{
    std::printf("%s, pieces of %7zu bytes: plain %5.0f MB/s, korb %5.0f MB/s, ratio %.2f\n", method, size,
                total / plain / 1e6, total / korb / 1e6, plain / korb);
}

int main()
{
    static constexpr std::size_t sizes[] = {4096, 32768, 262144, 1048576};
    for (const std::size_t size : sizes) print("TCP/IP", size, plainSeconds(size), tcpSeconds(size));

    // An array and not a pointer to the literal, because mkdtemp() writes the name it has chosen
    // over the X's.
    char folder[] = "/tmp/korb-bench-XXXXXX";
    require(mkdtemp(folder));
    platformOptions.pipeName.set(std::string(folder) + "/pipe");
    // The process number makes it unlikely that two runs at once share a port, and the remainder
    // keeps it below 32768.
    platformOptions.sharedMemoryPort = getpid() % 32768;
    // Both methods must be ready, with their handler, before localSeconds() opens the first
    // client.
    npInit(receiveLocally);
    shmInit(receiveLocally);
    for (const std::size_t size : sizes)
        print("Named pipe", size, plainSeconds(size), localSeconds(size, [] { return npOpen(npOpenedFile()); }));
    for (const std::size_t size : sizes)
        print("Shared memory", size, plainSeconds(size),
              localSeconds(size, [] { return shmOpen(platformOptions.sharedMemoryPort); }));
    npHalt();
    shmHalt();

    const std::string certificate = std::string(folder) + "/certificate", key = std::string(folder) + "/key";
    const auto forServers = std::make_shared<TlsContext>();
    TlsContext forClients;
    // The folder is new, so the certificate and the key are created by this call. The client's
    // context is opened with the same certificate and therefore comes second.
    require(forServers->openServer({certificate, key, "", ""}).empty());
    require(forClients.openClient({"", "", certificate, ""}).empty());
    const TcpPortKind kind{sslMethodName, true, nullptr, {}, {}, {}, forServers};
    // The column "plain" is the crypto library over a bare socket here, not an unencrypted copy.
    for (const std::size_t size : sizes)
        print("SSL", size, tlsSeconds(forClients, kind, size, true), tlsSeconds(forClients, kind, size, false));
    (void)(fileRemove(certificate) + fileRemove(key));
    // rmdir() removes only an empty folder, so the certificate and the key are deleted before it.
    rmdir(folder);
}
