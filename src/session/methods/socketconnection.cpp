/*
 * Moves a session's bytes through a socket, with a buffer for each direction. Small pieces gather
 * in `collected` until a piece finds no room, or flush(), sendAll() or a receive that must read
 * the socket passes them to write(). Receiving empties `ahead`, then `early`, and only then reads,
 * which keeps the bytes in order. A derived connection puts in its own transport by replacing
 * write(), read() and readNow(). A failed write clears `canSend` and ends sending, while receiving
 * can go on until abort().
 */
#include "session/methods/socketconnection.h"

#include <cstring>

#include "kernel/options.h"
#include "platform/file.h"

std::uint32_t commTimeoutMilliseconds()
{
    static constexpr std::int64_t mostSeconds = 3600;
    // The limit is applied before the multiplication, so the result is at most 3600000 and fits
    // into 32 bits.
    return static_cast<std::uint32_t>(std::min<std::int64_t>(options.commTimeoutSeconds, mostSeconds) * 1000);
}

// The caller must have made sure that the data is no larger than room(); nothing is checked here.
void SocketBuffer::add(std::span<const std::byte> data)
{
    std::memcpy(bytes.data() + end, data.data(), data.size());
    end += data.size();
}

std::size_t SocketBuffer::take(std::span<std::byte> data)
{
    const std::size_t count = std::min(data.size(), end - begin);
    std::memcpy(data.data(), bytes.data() + begin, count);
    begin += count;
    return count;
}

// ---- The connection ------------------------------------------------------------------------------------------------

bool SocketConnection::begin(std::uint32_t number)
{
    sessNum = number;
    return true;
}

void SocketConnection::abort()
{
    if (isAborted.exchange(true)) return;
    if (isTraced(diagnosis.info)) trPrintf(HERE, "socket %d is aborted", socket.number());
    socket.shutdown();
}

bool SocketConnection::isClosed() const
{
    // Bytes received but not yet taken keep the connection open, so that the session can still
    // read what the peer sent before it closed.
    return isAborted || (ahead.begin == ahead.end && early.empty() && socket.isClosed());
}

void SocketConnection::trace(TraceClass traceClass, SourceLine place, const char* event, int error) const
{
    if (!isTraced(traceClass)) return;
    trPrintf(place, "socket %d of session %u %s%s%s", socket.number(), sessNum, event, error ? ": " : "",
             error ? fileErrorText(error).c_str() : "");
}

// ---- Sending -------------------------------------------------------------------------------------------------------

bool SocketConnection::send(std::span<const std::byte> data)
{
    if (isAborted || !canSend) return false;
    if (data.size() > collected.room()) {
        const std::span<const std::byte> waiting = collected.waiting();
        // Resetting `end` leaves the bytes in place, so `waiting` stays valid for the write. With
        // 10000 bytes collected and 7000 new ones, the room is 6384, and both go out in one write
        // of 17000 bytes without a copy.
        collected.end = 0;
        return write(waiting, data);
    }
    collected.add(data);
    return true;
}

bool SocketConnection::sendAll(std::span<const std::span<const std::byte>> pieces)
{
    // What was collected earlier must go out before the pieces.
    if (!flush()) return false;
    std::size_t size = 0;
    for (const std::span<const std::byte> piece : pieces) size += piece.size();
    const Instrumented timing(diagnosis.sends, size);
    const int error = socket.send(pieces);
    if (error) trace(diagnosis.errors, HERE, "cannot send", error);
    return canSend = error == 0;
}

bool SocketConnection::flush()
{
    if (isAborted || !canSend) return false;
    const std::span<const std::byte> waiting = collected.waiting();
    collected.end = 0;
    return waiting.empty() || write(waiting, {});
}

bool SocketConnection::write(std::span<const std::byte> data, std::span<const std::byte> more)
{
    const Instrumented timing(diagnosis.sends, data.size() + more.size());
    const int error = socket.send(data, more);
    if (error) trace(diagnosis.errors, HERE, "cannot send", error);
    return canSend = error == 0;
}

// ---- Receiving -----------------------------------------------------------------------------------------------------

std::size_t SocketConnection::receiveSome(std::span<std::byte> data)
{
    if (isAborted || data.empty()) return 0;
    if (const std::size_t taken = ahead.take(data)) return taken;
    if (!early.empty()) return takeEarly(data);
    (void)flush(); // if this fails, the peer may have sent a reason before it closed the connection
    // `ahead` is empty here, so its whole array can take what does not fit into `data`. If 5000
    // bytes come for a request of 100, `ahead` keeps 4900 and 100 is returned; if 60 come, `ahead`
    // stays empty.
    const std::size_t got = read(data, ahead.bytes);
    ahead.begin = 0;
    ahead.end = got - std::min(got, data.size());
    return got - ahead.end;
}

bool SocketConnection::awaitsPeer()
{
    static constexpr std::size_t most = 2 << 20, atOnce = 1 << 18;
    // Stops when nothing more has come or 2 MiB are held. The limit is tested before each read of
    // up to 256 KiB, so `early` can pass it by less than one such read.
    for (std::size_t got = 1; got && early.size() < most;) {
        const std::size_t before = early.size();
        early.resize(before + atOnce);
        got = readNow(std::span(early).subspan(before));
        early.resize(before + got);
    }
    return hasPeer();
}

// Needs a non-empty `early`. Once all is taken, both the vector and `earlyBegin` are reset:
// receiveSome() and isClosed() test for emptiness, and awaitsPeer() may fill it again from the
// start.
std::size_t SocketConnection::takeEarly(std::span<std::byte> data)
{
    const std::size_t count = std::min(data.size(), early.size() - earlyBegin);
    std::copy_n(&early[earlyBegin], count, data.data());
    earlyBegin += count;
    if (earlyBegin < early.size()) return count;
    early = {};
    earlyBegin = 0;
    return count;
}

std::size_t SocketConnection::read(std::span<std::byte> data, std::span<std::byte> more)
{
    Instrumented timing(diagnosis.receives);
    std::size_t got = 0;
    const int error = socket.receive(data, more, got);
    if (error) trace(diagnosis.errors, HERE, "cannot receive", error);
    // No error and no bytes means that the peer has closed the connection in an orderly way.
    if (!error && !got) trace(diagnosis.info, HERE, "is closed by the other side");
    timing.bytes = got;
    return got;
}
