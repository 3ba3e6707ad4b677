// Receives calls and sends the replies.
#include <algorithm>
#include <atomic>
#include <list>
#include <memory>

#include "kernel/pkthread.h"
#include "messages/nas.h"
#include "nas/rpc.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "platform/clock.h"
#include "platform/datagram.h"
#include "platform/file.h"
#include "platform/mutex.h"
#include "platform/point.h"
#include "platform/socket.h"

// ---- Calls ---------------------------------------------------------------------------------------------------------

namespace
{
// Receives RPC calls over UDP and TCP and sends back what a program answers. An RpcService has
// four threads for datagrams, one that accepts connections, and one for each connection. Calls
// from both sides go through answer(), which checks the header, and dispatch(), which runs the
// program and wraps its results. The service's mutex guards the list of connections, the count of
// threads and the halting flag. halt() sets that flag, shuts the sockets down and waits for the
// count to reach zero, since the threads use the service until then.
enum : std::uint32_t { // fixed: sent
    isCall = 0,
    isReply = 1,
    accepted = 0,
    denied = 1,
    success = 0,
    programUnavailable = 1,
    versionMismatch = 2,
    procedureUnavailable = 3,
    garbageArguments = 4,
    rpcMismatch = 0,
    authError = 1,
    authTooWeak = 5,
    rpcVersion = 2,
};
} // namespace

static std::vector<std::byte> acceptedReply(std::uint32_t id, std::uint32_t status,
                                            std::span<const std::byte> results = {})
{
    XdrWriter reply;
    reply.number(id).number(isReply).number(accepted).number(0).number(0).number(status); // with an empty verifier
    reply.bytes.insert(reply.bytes.end(), results.begin(), results.end());
    return std::move(reply.bytes);
}

static std::vector<std::byte> versionsReply(std::uint32_t id, const RpcProgram& program)
{
    XdrWriter versions;
    versions.number(program.lowVersion).number(program.highVersion);
    return acceptedReply(id, versionMismatch, versions.bytes);
}

static std::vector<std::byte> deniedReply(std::uint32_t id, std::initializer_list<std::uint32_t> reason)
{
    XdrWriter reply;
    reply.number(id).number(isReply).number(denied);
    for (const std::uint32_t number : reason) reply.number(number);
    return std::move(reply.bytes);
}

// Results are sent only for rpcDone; what a program wrote before it returned another value is
// dropped.
static std::vector<std::byte> dispatch(const RpcProgram& program, RpcCall& call)
{
    const RpcResult result = program.serve(call);
    switch (result) {
    case rpcNoProcedure:
        return acceptedReply(call.id, procedureUnavailable);
    case rpcDenied:
        return deniedReply(call.id, {authError, authTooWeak});
    case rpcBadArguments:
        return acceptedReply(call.id, garbageArguments);
    default:
        return acceptedReply(call.id, success, call.results.bytes);
    }
}

// The whole reply. Empty: the call is incomplete. Calls from ports that any user of the client's machine can open are
// denied.
static std::vector<std::byte> answer(const RpcProgram& program, RpcKept& kept, const std::string& client, int port,
                                     std::uint32_t mostData, std::span<const std::byte> bytes)
{
    constexpr int firstOfUsers = 1024;
    XdrReader reader(bytes);
    RpcCall call{.kept = kept, .client = client, .mostData = mostData};
    call.id = reader.number();
    const std::uint32_t kind = reader.number(), version = reader.number();
    call.program = reader.number();
    call.version = reader.number();
    call.procedure = reader.number();
    // A header that is cut short may lack even the id, so nothing is sent, and serveConnection()
    // then ends the connection.
    if (!reader.isComplete() || kind != isCall) return {};
    if (version != rpcVersion) return deniedReply(call.id, {rpcMismatch, rpcVersion, rpcVersion});
    if (call.program != program.number) return acceptedReply(call.id, programUnavailable);
    if (call.version < program.lowVersion || call.version > program.highVersion) return versionsReply(call.id, program);
    call.credentialKind = reader.number();
    call.credential = reader.text();
    (void)reader.number(); // the verifier
    (void)reader.text();
    if (!reader.isComplete()) return {};
    if (port >= firstOfUsers && !POINT("rpc.userPort")) return deniedReply(call.id, {authError, authTooWeak});
    // The reader has now passed the verifier, so the program starts at its first argument.
    call.arguments = reader;
    return dispatch(program, call);
}

// ---- Records -------------------------------------------------------------------------------------------------------

static constexpr std::uint32_t isLastPiece = 0x80000000; // a bit in the length of a record's last piece

// A receive may bring fewer bytes than asked for, so the loop asks for the rest; no bytes at all
// means failure. An empty span succeeds at once, which a last piece of length 0 needs.
static bool receiveAll(Socket& from, std::span<std::byte> to)
{
    for (std::size_t got = 0; !to.empty(); to = to.subspan(got))
        if (from.receive(to, {}, got) != 0 || got == 0) return false;
    return true;
}

bool rpcReceiveRecord(Socket& from, std::size_t longest, std::vector<std::byte>& record)
{
    record.clear();
    // A record comes in pieces, with a mark before each. Marks 0x00000064 and 0x80000032 bring 100
    // and then 50 bytes, 150 together; the high bit of the second ends the loop.
    for (std::uint32_t mark = 0; !(mark & isLastPiece);) {
        std::array<std::byte, 4> head;
        if (!receiveAll(from, head)) return false;
        mark = be32(head.data());
        const std::size_t done = record.size(), size = mark & ~isLastPiece;
        // Tested before memory is taken. The size done never passes longest, so the difference
        // cannot wrap. An empty piece that is not the last is refused, as a stream of them would
        // keep the loop going without progress.
        if (size > longest - done || (size == 0 && !(mark & isLastPiece))) return false;
        record.resize(done + size);
        if (!receiveAll(from, std::span(record).subspan(done))) return false;
    }
    return true;
}

bool rpcSendRecord(Socket& to, std::span<const std::byte> record)
{
    std::array<std::byte, 4> head;
    // The record goes out as one piece, so its first mark is also its last: 50 bytes give
    // 0x80000032.
    putBe32(head.data(), isLastPiece | static_cast<std::uint32_t>(record.size()));
    return to.send(head, record) == 0;
}

// ---- Services ------------------------------------------------------------------------------------------------------

namespace
{
constexpr std::size_t longestCall = 9216;

class RpcService
{
public:
    RpcService(const RpcProgram& program, std::uint16_t port) : program(program), port(port) {}
    [[nodiscard]] int start();
    void halt();
    void show(OutStreamDesc* out);

private:
    struct Connection {
        Socket socket;
        // Atomic, because makeRoom() reads it while the connection's own thread writes it without
        // the mutex.
        std::atomic<std::uint64_t> idleSinceNs{clockMonotonicNs()}; // UINT64_MAX: serves a call, or is ending
    };
    void serveDatagrams();
    void acceptConnections();
    void takeConnection(Socket socket);
    bool makeRoom() REQUIRES(mutex);
    void serveConnection(Connection& connection);
    bool isToEnd()
    {
        const Locked lock(mutex);
        return isHalting;
    }
    [[nodiscard]] int run(const char* name, std::function<void()> work);

    const RpcProgram& program;
    const std::uint16_t port;
    DatagramSocket datagrams;
    Socket listening;
    PkMutex mutex{"&rpcqP->q_mutex"};
    PkCondition ended;
    // A list, because a thread holds on to its element while others are added and erased.
    std::list<Connection> connections GUARDED_BY(mutex);
    unsigned threads GUARDED_BY(mutex) = 0;
    bool isHalting GUARDED_BY(mutex) = false;
};
} // namespace

int RpcService::run(const char* name, std::function<void()> work)
{
    {
        // The thread is counted before it exists, so that halt() cannot see zero while one is
        // starting. The caller must not hold the mutex.
        const Locked lock(mutex);
        threads++;
    }
    const auto end = [this] {
        const Locked lock(mutex);
        threads--;
        // Sent with the mutex held, so halt() cannot return, and the service cannot be destroyed,
        // while ended is still in use here.
        ended.broadcast();
    };
    const auto whole = [work = std::move(work), end] {
        work();
        end();
        return 0;
    };
    const int rc = pkCreateThread(name, whole);
    if (rc) end();
    return rc;
}

int RpcService::start()
{
    constexpr int datagramThreads = 4;
    int error = datagrams.listen(port);
    if (!error) error = listening.listen(port);
    if (error) {
        outMsgf(NFS_PORT_IN_USE, program.name, port, fileErrorText(error));
        return -1;
    }
    // If a thread fails to start, earlier ones may already be running; rpcRegisterService() then
    // calls halt() to end them.
    for (int i = 0; i < datagramThreads; i++)
        if (run("NFS datagrams", [this] { serveDatagrams(); }) != 0) return -1;
    return run("NFS connections", [this] { acceptConnections(); });
}

void RpcService::halt()
{
    const Locked lock(mutex);
    // Set under the mutex, so takeConnection() either sees it or has already listed its connection
    // for the loop below. The wait then releases the mutex, which ending threads need to lower the
    // count.
    isHalting = true;
    if (datagrams.number() >= 0) datagrams.shutdown();
    if (listening.isOpen()) listening.shutdown();
    for (Connection& connection : connections) connection.socket.shutdown();
    while (threads > 0) ended.wait(mutex);
}

void RpcService::serveDatagrams()
{
    constexpr std::uint32_t mostData = 8192;
    std::vector<std::byte> buffer(longestCall);
    DatagramSocket::Sender sender;
    while (const std::size_t size = datagrams.receive(buffer, sender)) {
        // Datagrams have no connection, so nothing is kept from one call to the next.
        RpcKept nothing;
        const std::string client = sender.address();
        const auto reply = answer(program, nothing, client, sender.port(), mostData, std::span(buffer).first(size));
        if (!reply.empty()) datagrams.send(reply, sender);
    }
}

void RpcService::acceptConnections()
{
    static constexpr std::uint32_t restMilliseconds = 1000;
    while (!isToEnd()) {
        Socket next;
        if (listening.accept(next) == 0)
            takeConnection(std::move(next));
        else if (!isToEnd())
            listening.pause(restMilliseconds);
    }
}

// If there are too many connections, ends the one that has been idle for longest.
bool RpcService::makeRoom()
{
    static constexpr std::size_t most = 100;
    if (connections.size() < most) return true;
    const auto longest =
        std::min_element(connections.begin(), connections.end(), [](const Connection& one, const Connection& other) {
            return one.idleSinceNs < other.idleSinceNs;
        });
    // An ended connection stays listed until its thread has closed it, so the list may pass 100,
    // but not 200. If even the smallest time is UINT64_MAX, the listed connections are all serving
    // or ending, and the new one is turned away.
    if (connections.size() >= 2 * most || longest->idleSinceNs == UINT64_MAX) return false;
    longest->idleSinceNs = UINT64_MAX;
    longest->socket.shutdown();
    return true;
}

void RpcService::takeConnection(Socket socket)
{
    std::list<Connection>::iterator place;
    {
        const Locked lock(mutex);
        if (isHalting || !makeRoom()) return;
        place = connections.emplace(connections.end());
        place->socket = std::move(socket);
    }
    const auto close = [this, place] {
        const Locked lock(mutex);
        connections.erase(place);
    };
    // The entry is erased before run() lowers the count, so halt() does not return while this
    // thread still has a connection listed.
    const auto serve = [this, place, close] {
        serveConnection(*place);
        close();
    };
    // Without a thread, serve does not run, so the entry is removed here.
    if (run("NFS connection", serve) != 0) close();
}

// While something is kept, waits up to 3 seconds for the next call, so that an idle client does
// not hold a storage session. A call 1 second after the last use finds the session still there;
// after 3 seconds it is released, and the connection itself stays open. Calls that do not use the
// storage do not renew usedAtNs.
static void awaitCall(const Socket& from, RpcKept& kept)
{
    constexpr std::uint32_t patienceMs = 3000;
    if (!kept.what) return;
    SocketEvent call{&from};
    socketAwait({&call, 1}, patienceMs);
    if (clockMonotonicNs() - kept.usedAtNs >= patienceMs * std::uint64_t{1'000'000}) kept.what.reset();
}

void RpcService::serveConnection(Connection& connection)
{
    constexpr std::uint32_t mostData = 65536;
    constexpr std::string_view mapped = "::ffff:"; // precedes an IPv4 address in the form of IPv6
    const SocketPeer peer = socketPeer(connection.socket);
    const std::string client = peer.address.substr(peer.address.starts_with(mapped) ? mapped.size() : 0);
    const int port = std::atoi(peer.port.c_str());
    RpcKept kept;
    for (std::vector<std::byte> call; rpcReceiveRecord(connection.socket, longestCall, call);) {
        // Keeps makeRoom() from choosing this connection in the middle of a call.
        connection.idleSinceNs = UINT64_MAX;
        const std::vector<std::byte> reply = answer(program, kept, client, port, mostData, call);
        connection.idleSinceNs = clockMonotonicNs(); // a client that is slow to take the reply counts as idle
        if (reply.empty() || !rpcSendRecord(connection.socket, reply)) return;
        awaitCall(connection.socket, kept);
    }
}

void RpcService::show(OutStreamDesc* out)
{
    const Locked lock(mutex);
    // The thread count is that of the whole service, so both lines show the same one.
    for (const int protocol : {1, 2})
        outPrintf(out, "%-12s%7u%4u%4u%4d%8d%5d%5s%4u~",
                  (std::string(program.name) + (protocol == 1 ? "(UDP)" : "(TCP)")).c_str(), program.number,
                  program.lowVersion, program.highVersion, protocol, port,
                  protocol == 1 ? datagrams.number() : listening.number(), isHalting ? "YES" : "NO", threads);
}

// ---- All services --------------------------------------------------------------------------------------------------

static PkMutex mutex{"RPC services"};
// Shared pointers, so that a copy of the list keeps its services alive after rpcHalt() has cleared
// this one.
static std::vector<std::shared_ptr<RpcService>> services GUARDED_BY(mutex);

int rpcRegisterService(const RpcProgram& program, std::uint16_t port)
{
    const auto service = std::make_shared<RpcService>(program, port);
    if (service->start() != 0) {
        service->halt();
        return -1;
    }
    const Locked lock(mutex);
    services.push_back(service);
    return 0;
}

// Gives a copy, because halt() may wait long for its threads, and holding this mutex meanwhile
// would block rpcStatus().
static std::vector<std::shared_ptr<RpcService>> allServices()
{
    const Locked lock(mutex);
    return services;
}

void rpcHalt()
{
    for (const auto& service : allServices()) service->halt();
    const Locked lock(mutex);
    services.clear();
}

void rpcStatus(OutStreamDesc* out)
{
    const auto all = allServices();
    if (all.empty()) return outPrintf(out, "No RPC services are active.~");
    outPrintf(out, "Service      ProgNum Version Prot  Port  Sock Halt #Threads~"
                   "-------      ------- ------- ----  ----  ---- ---- --------~");
    for (const auto& service : all) service->show(out);
    outPrintf(out, "~");
}
