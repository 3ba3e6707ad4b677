// The costs of a session: sign-ons and small verbs per second, and the data of objects compared with a plain copy
// between two sockets, or with the encryption alone. The client's end is a plain socket when data is measured, so that
// only the server's session costs time.
#include <atomic>
#include <cstdio>

#include "buildfolder.h"
#include "kernel/crc.h"
#include "kernel/options.h"
#include "output/repository.h"
#include "session/data/smdata.h"
#include "session/methods/tcp_private.h"
#include "session/signon/smkind.h"
#include "sockets.h"
#include "support/client.h"
#include "support/server.h"

// Times one piece of work twice, without and with a session, and keeps the two results as a pair.
// main first counts sign-ons and answers on a whole server, then ends that server and measures
// single sessions over a local connection. For those, a second thread plays the client on one
// socket while the calling thread drives an SmSession on the other, made without a sign-on. The
// sender ends the transaction or the stream, which stops the loop at the other end, and the thread
// is joined before the timed function returns.
struct Pair {
    double plain, korb;
};

// Alternates the two functions, so that a slow spell of the machine falls on both and not on one
// alone. Each list of seven times is sorted on its own and its middle element, index 3, is
// returned, so up to three outliers on one side do not move the result.
static Pair inTurns(const std::function<void()>& plain, const std::function<void()>& korb)
{
    constexpr int runs = 7;
    std::vector<double> seconds[2];
    for (int i = 0; i < runs; i++) {
        seconds[0].push_back(medianSeconds(1, plain));
        seconds[1].push_back(medianSeconds(1, korb));
    }
    for (std::vector<double>& each : seconds) std::sort(each.begin(), each.end());
    return {seconds[0][runs / 2], seconds[1][runs / 2]};
}

// Both functions behind `seconds` must have moved about `total` bytes, or the speeds are
// meaningless. The ratio divides the plain time by the session's: 0.5 s against 1.0 s prints 0.50,
// a session at half the speed.
static void print(const char* what, const char* peer, const Pair& seconds)
{
    std::printf("%-44s %s %6.0f MB/s, session %6.0f MB/s, ratio %.2f\n", what, peer, total / seconds.plain / 1e6,
                total / seconds.korb / 1e6, seconds.plain / seconds.korb);
}

// ---- Data ----------------------------------------------------------------------------------------------------------

static constexpr std::size_t storagePiece = 262'144; // size of the storage's reads and writes

// `code` and `crc` must suit both ends: sendVerbs writes by them and sessionOver sets up the
// receiver by them. `bodySize` excludes the header and is read only where data verbs are built and
// counted.
struct Mode {
    const char* name;
    VerbCode code;
    std::size_t bodySize;
    CrcMode crc;
};

// Fills in by hand what the measurements need of a session, because no sign-on takes place. The
// socket moves into the connection, so the caller's Socket must not be used afterwards.
static std::shared_ptr<SmSession> sessionOver(Socket socket, const Mode& mode)
{
    auto sess = std::make_shared<SmSession>(1);
    const auto connection = std::make_shared<TcpConnection>(std::move(socket), tcpMethodName, std::nullopt);
    connection->prepare();
    sess->connection = connection;
    sess->kind = SessionKind::node;
    sess->crcMode = mode.crc;
    sess->clientLevel = protocolGeneration;
    sess->funcMap.set(static_cast<Capability>(7), mode.code == VB_ExtendedData);
    return sess;
}

// `more` must not point into `bytes`, because a vector cannot insert a range of itself.
static void append(std::vector<std::byte>& bytes, std::span<const std::byte> more)
{
    bytes.insert(bytes.end(), more.begin(), more.end());
}

// Sends the same verb `count` times, as a client does, and then the end of the transaction.
static void sendVerbs(Socket& socket, const Mode& mode, std::vector<std::byte> verb, std::size_t count)
{
    std::vector<std::byte> bytes;
    // Small verbs are sent in batches, so that the client's system calls do not dominate. A verb
    // of 100 bytes gives 2621 to a batch; 2,000,000 of them make 763 full batches and a rest of
    // 177. A verb larger than storagePiece still gives a batch of one. `verb` must not be empty,
    // as its size is the divisor.
    const std::size_t perBatch = std::max<std::size_t>(1, storagePiece / verb.size());
    VerbBuilder crc(VB_CRCVerb);
    // One checksum serves for the whole run, since the verbs are identical.
    crc.set(vb::CRCVerb::crc, crc32Update(0, verb)).set(vb::CRCVerb::nextCode, mode.code);
    for (std::size_t i = 0; i < perBatch; i++) {
        if (mode.crc != CrcMode::off) append(bytes, crc.finish());
        append(bytes, verb);
    }
    for (; count >= perBatch; count -= perBatch) require(socket.send(bytes) == 0);
    // The division is exact, as every entry of the batch has the same length, with its checksum
    // verb if there is one. The first `count` entries are therefore whole verbs.
    const std::size_t one = bytes.size() / perBatch;
    require(socket.send(std::span(bytes).first(count * one)) == 0);
    // Receivers that loop while the code is the expected one stop at this verb. The shutdown after
    // it ends the stream for receivePlainly, which knows nothing of verbs.
    require(socket.send(VerbBuilder(VB_EndTxn).finish()) == 0);
    socket.shutdown();
}

static std::vector<std::byte> dataVerb(const Mode& mode)
{
    // The size in the header counts the header too. The body stays zero.
    std::vector<std::byte> verb(verbHeaderSize(mode.code) + mode.bodySize);
    verbWriteHeader(verb.data(), mode.code, verb.size());
    return verb;
}

// The client sends the same verbs to a plain socket and to a session.
static void receiveObject(const Mode& mode, bool isPlain)
{
    Ends ends = connect();
    // The thread uses only `ends.client`, so the other end can be moved into a session meanwhile.
    // The number of verbs is rounded down, so slightly less than `total` may be sent.
    std::thread client([&] { sendVerbs(ends.client, mode, dataVerb(mode), total / mode.bodySize); });
    if (isPlain) {
        receivePlainly(ends.server, storagePiece);
    } else {
        const auto sess = sessionOver(std::move(ends.server), mode);
        std::vector<std::byte> buffer(storagePiece);
        // Starts at the full size so that the loop is entered. A piece that leaves the buffer
        // partly unfilled is the last one.
        std::size_t got = storagePiece;
        for (require(smBeginDataRecv(*sess) == 0); got == storagePiece;)
            require(smRecvNextData(*sess, buffer, got) == 0);
    }
    client.join();
}

static void sendObject(const Mode& mode)
{
    Ends ends = connect();
    std::thread client([&] { receivePlainly(ends.client, storagePiece); });
    {
        // The block ends the session before the join. receivePlainly returns only when the stream
        // ends, so a join with the connection still open would wait forever.
        const auto sess = sessionOver(std::move(ends.server), mode);
        const std::vector<std::byte> piece(storagePiece);
        smBeginDataSend(*sess, {});
        // `total` is a multiple of the piece, so this makes exactly 2048 calls.
        for (std::size_t sent = 0; sent < total; sent += piece.size()) require(smSendData(*sess, piece) == 0);
        require(smFlushVerb(*sess));
    }
    client.join();
}

static void copyPlainly()
{
    Ends ends = connect();
    std::thread client([&] { sendPlainly(ends.client, storagePiece); });
    receivePlainly(ends.server, storagePiece);
    client.join();
}

static void compareData()
{
    // With its header, a verb of these body sizes just reaches the limit for its kind.
    static constexpr std::size_t extended = longVerbLimit - longVerbHeader,
                                 ofOldClients = shortVerbLimit - shortVerbHeader;
    static constexpr Mode modes[] = {{"plain", VB_ExtendedData, extended, CrcMode::off},
                                     {"with checksums", VB_ExtendedData, extended, CrcMode::data},
                                     {"plain, verbs of 32 KB", VB_Data, ofOldClients, CrcMode::off},
                                     {"with checksums, verbs of 32 KB", VB_Data, ofOldClients, CrcMode::data}};
    for (const Mode& mode : modes) {
        const std::string in = std::string("objects in, ") + mode.name, out = std::string("objects out, ") + mode.name;
        // The plain side receives the very verbs that the session does, so the client's work is
        // the same in both times. For objects out, the plain side is a copy without verbs.
        print(in.c_str(), "copy", inTurns([&] { receiveObject(mode, true); }, [&] { receiveObject(mode, false); }));
        print(out.c_str(), "copy", inTurns(copyPlainly, [&] { sendObject(mode); }));
    }
}

// ---- Encrypted verbs -----------------------------------------------------------------------------------------------

static constexpr Mode enciphered{"enciphered", VB_TbOp, storagePiece, CrcMode::off};

static void compareCipher()
{
    SecretKey key;
    require(smRandomKey(true, key));
    std::vector<std::byte> clear(storagePiece), cipher, body;
    // With its padding, `cipher` is as large as `clear`.
    require(smEncrypt(key, std::span(clear).first(storagePiece - 1), cipher));
    // The verb is enciphered once, before the clock starts, so the client's thread spends no time
    // on AES.
    std::vector<std::byte> verb(longVerbHeader + cipher.size());
    verbWriteHeader(verb.data(), VB_TbOp, verb.size());
    std::copy(cipher.begin(), cipher.end(), verb.begin() + longVerbHeader);
    // 2048 rounds of storagePiece make up `total`, which print assumes.
    constexpr std::size_t count = total / storagePiece;

    AesVector vector{};
    std::vector<std::byte> room(aesSize(storagePiece));
    std::size_t size = 0;
    const auto cipherAlone = [&](auto routine, std::span<const std::byte> data) {
        // `routine` and `data` are captured by value because they are parameters of cipherAlone,
        // which has returned when the result is called. The other variables belong to
        // compareCipher and outlive the measurement.
        return [&, routine, data] {
            for (std::size_t i = 0; i < count; i++) require(routine(key, vector, data, room, size));
        };
    };
    const auto receive = [&] {
        Ends ends = connect();
        std::thread client([&] { sendVerbs(ends.client, enciphered, verb, count); });
        const auto sess = sessionOver(std::move(ends.server), enciphered);
        // Must be the key that enciphered the body above.
        sess->key = key;
        while (smRecvVerb(*sess).code() == VB_TbOp) {
        }
        client.join();
    };
    const auto send = [&] {
        Ends ends = connect();
        std::thread client([&] { receivePlainly(ends.client, storagePiece); });
        {
            const auto sess = sessionOver(std::move(ends.server), enciphered);
            sess->key = key;
            for (std::size_t i = 0; i < count; i++) require(smSendVerb(*sess, verb));
            require(smFlushVerb(*sess));
        }
        client.join();
    };
    // Each direction is measured against its own half of the cipher: decryption for verbs that
    // come in, encryption for those that go out.
    print("verbs in, enciphered", "AES ", inTurns(cipherAlone(aesDecrypt, cipher), receive));
    print("verbs out, enciphered", "AES ", inTurns(cipherAlone(aesEncrypt, clear), send));
}

// ---- Small verbs ---------------------------------------------------------------------------------------------------

static void countVerbs()
{
    constexpr std::size_t count = 2'000'000;
    // The body size is unused here, as the verb comes from a builder.
    constexpr Mode mode{"", VB_BackInsNorm, 0, CrcMode::off};
    VerbBuilder builder(VB_BackInsNorm);
    builder.set(vb::BackInsNorm::hl, "/home/ann/letters/").set(vb::BackInsNorm::ll, "to-joe.txt");
    const std::span<std::byte> bytes = builder.finish();
    // A copy for the client's thread and for the size printed at the end; the sending side passes
    // the builder itself.
    const std::vector<std::byte> verb(bytes.begin(), bytes.end());
    const double in = medianSeconds(3, [&] {
        Ends ends = connect();
        std::thread client([&] { sendVerbs(ends.client, mode, verb, count); });
        const auto sess = sessionOver(std::move(ends.server), mode);
        while (smRecvVerb(*sess).code() == VB_BackInsNorm) {
        }
        client.join();
    });
    const double out = medianSeconds(3, [&] {
        Ends ends = connect();
        std::thread client([&] { receivePlainly(ends.client, storagePiece); });
        {
            const auto sess = sessionOver(std::move(ends.server), mode);
            for (std::size_t i = 0; i < count; i++) require(smSendVerb(*sess, builder));
            require(smFlushVerb(*sess));
        }
        client.join();
    });
    std::printf("verbs of %zu bytes: %.0f a second in, %.0f a second out\n", verb.size(), count / in, count / out);
}

// ---- A whole server ------------------------------------------------------------------------------------------------

static void answerPings(SmSession& sess, SignOn&)
{
    while (smRecvVerb(sess).code() == VB_Ping) require(smSendVerb(sess, VerbBuilder(VB_Ping).finish()));
}

// `clients` may not exceed the number of nodes that main registers, since thread i signs on as
// NODE followed by i.
static void countSignOns(const TestServer& server, std::size_t clients)
{
    constexpr std::uint64_t second = 1'000'000'000, duration = 3 * second;
    std::atomic<unsigned> done{0};
    std::vector<std::thread> threads;
    const std::uint64_t until = clockMonotonicNs() + duration;
    for (std::size_t i = 0; i < clients; i++)
        threads.emplace_back([&, name = "NODE" + std::to_string(i)] {
            // The clock is read only between sessions, so one that began before `until` is
            // finished and counted.
            for (; clockMonotonicNs() < until; done++) {
                TestClient client(server.connect());
                require(client.enter({.name = name}, "secret") && client.isServed() && client.send(VB_SignOff));
            }
        });
    for (std::thread& thread : threads) thread.join();
    std::printf("sign-ons, %zu at once: %.0f a second\n", clients, done / (duration / 1e9));
}

// A single client waits for each answer before it asks again, so this measures round trips and not
// throughput.
static void countAnswers(const TestServer& server)
{
    constexpr std::size_t count = 50'000;
    TestClient client(server.connect());
    require(client.enter({.name = "NODE0"}, "secret"));
    const double seconds = medianSeconds(3, [&] {
        for (std::size_t i = 0; i < count; i++) require(client.isServed());
    });
    std::printf("questions and answers: %.0f a second\n", count / seconds);
}

int main()
{
    require(outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt").empty());
    pkInitThreads();
    constexpr std::size_t mostClients = 8;
    {
        // The block ends the server before the later measurements, so that its threads do not
        // compete with them.
        TestServer server;
        // Must be in place before the first client signs on: node sessions then only echo pings.
        smSessionRoutines[SessionKind::node] = answerPings;
        for (std::size_t i = 0; i < mostClients; i++)
            server.add(NodeRegistration{.name = "NODE" + std::to_string(i), .password = "secret"});
        for (const std::size_t clients : {std::size_t{1}, mostClients}) countSignOns(server, clients);
        countAnswers(server);
    }
    countVerbs();
    compareData();
    compareCipher();
}
