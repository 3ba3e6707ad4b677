// The shared-memory method. The client gets the memory through a local socket, which stays open: a byte wakes the other
// side.
#include "session/methods/shm.h"

#include <array>

#include "kernel/options.h"
#include "messages/session.h"
#include "output/instrument.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/file.h"
#include "platform/sharedmemory.h"
#include "session/methods/acceptor.h"
#include "session/methods/shm_private.h"
#include "session/methods/socketconnection.h"

// ---- The connection ------------------------------------------------------------------------------------------------

namespace
{
// The bytes of the session travel through the two rings in shared memory. The socket carries only
// wake bytes, and its end tells that the peer has gone. `socket` and `isAborted` are all that
// abort() touches, so another thread may call it while the session's thread sends or waits.
class ShmConnection : public SmConnection
{
public:
    ShmConnection(Socket connected, std::unique_ptr<SharedMemory> shared, bool isServer);

    const char* methodName() const override { return "Shared Memory"; }
    bool send(std::span<const std::byte> data) override;
    bool flush() override;
    std::size_t receiveSome(std::span<std::byte> data) override;
    void abort() override;
    bool hasPeer() const override { return !socket.isLeft(); }

private:
    static constexpr std::size_t piece = ShmRing::size / 4; // less than a ring, so that both sides can work at once

    // The constructor's initializers already call this, so `memory` must stay declared before
    // `outgoing` and `incoming`: members are initialized in the order of declaration.
    ShmMemory& rings() const { return *reinterpret_cast<ShmMemory*>(memory->data()); }
    bool isBroken() const { return isAborted || isGone || outgoing.isBroken || incoming.isBroken; }
    template <typename Look> bool wait(std::atomic<std::uint32_t>& sign, Look look);
    void wake();

    Socket socket;
    std::atomic<bool> isAborted{false};

    // Used only by the session's thread.
    const std::unique_ptr<SharedMemory> memory;
    ShmWriter outgoing;
    ShmReader incoming;
    bool isGone = false;
};
} // namespace

// The two sides choose opposite rings, so each ring has one writer and one reader. The server
// writes `toClient` and reads `toServer`.
ShmConnection::ShmConnection(Socket connected, std::unique_ptr<SharedMemory> shared, bool isServer)
    : socket(std::move(connected)), memory(std::move(shared)), outgoing(isServer ? rings().toClient : rings().toServer),
      incoming(isServer ? rings().toServer : rings().toClient)
{
}

void ShmConnection::abort()
{
    // Only the first call goes on. The flag is set before the shutdown, so that a wait() which the
    // shutdown ends already sees it and returns false.
    if (isAborted.exchange(true)) return;
    TRACE(SHMINFO, "socket %d is aborted", socket.number());
    socket.shutdown();
}

void ShmConnection::wake()
{
    // `isGone` stops further sending, but receiveSome() can still take what is left in the ring,
    // because it looks there before wait() tests for a broken connection.
    if (socket.sendIfRoom(std::byte{}) != 0) isGone = true;
}

// Waits until `look` finds data or room. It sets `sign` before each look, so that the other process wakes this one.
template <typename Look> bool ShmConnection::wait(std::atomic<std::uint32_t>& sign, Look look)
{
    // The wake bytes have no content. Up to 64 are taken at once, and one left over from earlier
    // costs no more than an extra look.
    std::array<std::byte, 64> calls;
    std::size_t got = 1;
    // Shows how far this side has read before it sleeps. Otherwise the peer could wait for room
    // that has long been freed, and both would sleep.
    if (incoming.show()) wake();
    for (;;) {
        // Set anew in each round, since the other process clears it when it decides to wake this
        // one.
        sign = 1;
        if (look() > 0) break;
        // Comes after the look, so data already in the ring counts even if the peer is gone. When
        // `receive` fails or yields nothing, `got` is 0 and there is one more look before the wait
        // gives up. An impossible position found by `look` also ends here.
        if (isBroken() || got == 0) return false;
        if (socket.receive(calls, {}, got) != 0) got = 0; // the other process may have sent data before it ended
    }
    // A sign left at 1 would make the other process send a wake byte that nobody needs.
    sign = 0;
    return !isAborted;
}

// Puts data into the ring and shows it in pieces. With an empty ring, 100000 bytes become 65536,
// which are shown at once, and 34464, which are shown because they reach `smallPiece`. A lone send
// of 100 bytes stays hidden until a later send, flush() or a receive that finds nothing waiting.
bool ShmConnection::send(std::span<const std::byte> data)
{
    static constexpr std::size_t smallPiece = 16384;
    const Instrumented timing(instrSharedMemoryWrite, data.size());
    while (!isBroken()) {
        // This cannot go below zero: each way out of a successful send leaves less than
        // `smallPiece` hidden, and the flush in the loop leaves nothing hidden.
        const std::size_t next = std::min(data.size(), piece - outgoing.hidden());
        data = data.subspan(outgoing.put(data.first(next)));
        if (data.empty()) return outgoing.hidden() < smallPiece || flush();
        (void)flush();
        // The flush must come first. The reader cannot empty bytes that it has not been shown, so
        // waiting for room with hidden bytes could last forever.
        if (outgoing.room() == 0 && !wait(outgoing.ring.writerWaits, [&] { return outgoing.room(); })) return false;
    }
    return false;
}

bool ShmConnection::flush()
{
    if (outgoing.hidden() > 0 && outgoing.show()) wake();
    return !isBroken();
}

std::size_t ShmConnection::receiveSome(std::span<std::byte> data)
{
    if (isAborted || data.empty()) return 0;
    Instrumented timing(instrSharedMemoryRead);
    // Before sleeping, the flush shows the peer what is still hidden, which may be the very
    // request whose answer is awaited.
    if (incoming.waiting() == 0) {
        (void)flush();
        if (!wait(incoming.ring.readerWaits, [&] { return incoming.waiting(); })) return 0;
    }
    timing.bytes = incoming.take(data);
    // The reader's position is shown only after 65536 bytes or more, which spares the writer
    // needless wakes. wait() shows a smaller rest before it sleeps.
    if (incoming.hidden() >= piece && incoming.show()) wake();
    return timing.bytes;
}

// ---- The two ends --------------------------------------------------------------------------------------------------

std::string shmAddress(std::int64_t port) { return "@korb-shm-" + std::to_string(port); }

// The timeout covers only the handover of the memory. It is set back to 0 because wait() takes an
// error of `receive` as the end of the connection, and a session may be idle for long.
static int acceptMemory(Socket& socket, SharedMemory& memory)
{
    int error = socket.setReceiveTimeout(commTimeoutMilliseconds());
    if (!error) error = memory.accept(socket, sizeof(ShmMemory), shmProtocol);
    return error ? error : socket.setReceiveTimeout(0);
}

Connection shmOpen(std::int64_t port)
{
    Socket socket;
    auto memory = std::make_unique<SharedMemory>();
    int error = socketConnectLocal(shmAddress(port), commTimeoutMilliseconds(), socket);
    if (!error) error = acceptMemory(socket, *memory);
    if (!error) return std::make_shared<ShmConnection>(std::move(socket), std::move(memory), false);
    outMsgf(SHM_OUT_OPEN_ERROR, port, fileErrorText(error));
    return nullptr;
}

static int serveClient(Socket socket, int (*runSession)(const Connection&))
{
    auto memory = std::make_unique<SharedMemory>();
    if (const int error = memory->share(socket, sizeof(ShmMemory), shmProtocol)) {
        outMsgf(SHM_TERM_NOINIT, fileErrorText(error));
        return -1;
    }
    const auto connection = std::make_shared<ShmConnection>(std::move(socket), std::move(memory), true);
    const int rc = runSession(connection);
    // Shuts the socket down even if something else still holds the connection, so that a client in
    // wait() learns of the end.
    connection->abort();
    return rc;
}

static std::unique_ptr<Acceptor> acceptor; // used only by the thread that starts and halts the server

void shmInit(int (*runSession)(const Connection&))
{
    const std::int64_t port = platformOptions.sharedMemoryPort;
    Socket socket;
    if (const int error = socket.listenLocal(shmAddress(port))) {
        outMsgf(SHM_INIT_CONFLICT, port, fileErrorText(error));
        return;
    }
    const auto serve = [runSession](Socket connected) {
        // The shared_ptr keeps the inner closure copyable, whatever Socket allows. That closure
        // can serve only once, since its call moves the socket out.
        const auto client = std::make_shared<Socket>(std::move(connected));
        return startSessionThread([client, runSession] { return serveClient(std::move(*client), runSession); });
    };
    acceptor =
        Acceptor::start(std::move(socket), {"shmAcceptorThread", serve,
                                            [port](int error) { outMsgf(SHM_CONN_ERROR, port, fileErrorText(error)); },
                                            SHM_TERM_NOMEM, SHM_THREAD_CREATION});
    if (acceptor) outMsgf(SHM_DRIVER_READY, port);
}

void shmHalt() { acceptor.reset(); }
