/*
 * Wraps TCP sockets in an owning handle and turns failed system calls into error numbers.
 * Listening and connecting build a new socket in a local object and move it into the target only
 * on success, so a failure closes the new socket and leaves the old one in place. Plain sends and
 * receives expect a blocking handle, while the calls for threads that serve several connections
 * pass MSG_DONTWAIT and treat a lack of room as success. Address lookups share one path that takes
 * either getpeername or getsockname.
 */
#include "platform/socket.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <resolv.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cerrno>
#include <cstring>
#include <memory>
#include <utility>
#include <vector>

#include "platform/clock.h"
#include "platform/mutex.h"
#include "platform/point.h"

Socket::~Socket()
{
    if (handle >= 0) close(handle);
}

Socket::Socket(Socket&& other) noexcept : handle(std::exchange(other.handle, -1)) {}

Socket& Socket::operator=(Socket&& other) noexcept
{
    // The old handle goes to the other object, whose destructor closes it. With a temporary on the
    // right side, that happens at the end of the statement.
    std::swap(handle, other.handle);
    return *this;
}

static int set(int socket, int level, int option, int value)
{
    return setsockopt(socket, level, option, &value, sizeof value) == 0 ? 0 : errno;
}

// ---- Listening -----------------------------------------------------------------------------------------------------

static int bindTo(int socket, const sockaddr* address, socklen_t size)
{
    set(socket, SOL_SOCKET, SO_REUSEADDR, 1); // else old connections keep a new process off the port
    return bind(socket, address, size) == 0 && ::listen(socket, SOMAXCONN) == 0 ? 0 : errno;
}

// Listens for both IPv4 and IPv6.
static int listenVersion6(int socket, std::uint16_t port)
{
    sockaddr_in6 any{};
    any.sin6_family = AF_INET6;
    any.sin6_port = htons(port);
    // This must precede bind. IPv4 clients then arrive at the same socket with addresses in IPv6
    // form, which findEnd converts back.
    if (const int error = set(socket, IPPROTO_IPV6, IPV6_V6ONLY, 0)) return error;
    return bindTo(socket, reinterpret_cast<const sockaddr*>(&any), sizeof any);
}

static int listenVersion4(int socket, std::uint16_t port)
{
    sockaddr_in any{};
    any.sin_family = AF_INET;
    any.sin_port = htons(port);
    return bindTo(socket, reinterpret_cast<const sockaddr*>(&any), sizeof any);
}

int Socket::listen(std::uint16_t port)
{
    Socket made(socket(AF_INET6, SOCK_STREAM | SOCK_CLOEXEC, 0));
    int error = made.isOpen() ? listenVersion6(made.handle, port) : errno;
    if (error == EAFNOSUPPORT || error == EADDRNOTAVAIL) { // this machine has no IPv6
        // The IPv6 socket is closed at the end of this statement, before IPv4 binds the same port.
        // Other errors, such as a port in use, skip this second attempt and go to the caller.
        made = Socket(socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0));
        error = made.isOpen() ? listenVersion4(made.handle, port) : errno;
    }
    if (error == 0) *this = std::move(made);
    return error;
}

namespace
{
struct Address {
    sockaddr_storage storage{};
    socklen_t size = sizeof storage;

    sockaddr* get() { return reinterpret_cast<sockaddr*>(&storage); }
};
} // namespace

// Tells which of the two attempts in listen() succeeded, since the system knows the family of the
// socket.
bool Socket::hasVersion6() const
{
    Address own;
    return getsockname(handle, own.get(), &own.size) == 0 && own.storage.ss_family == AF_INET6;
}

std::uint16_t Socket::port() const
{
    // Asking the system also gives the right answer after listen(0), where bind chose the port. 0
    // means that the socket has no address to report.
    Address own;
    if (getsockname(handle, own.get(), &own.size) != 0) return 0;
    return ntohs(reinterpret_cast<const sockaddr_in*>(&own.storage)->sin_port); // IPv6 has the port in the same place
}

int Socket::accept(Socket& connection)
{
    // Only these errors end the wait. Others, such as ECONNABORTED, concern a single connection
    // that failed before it was taken, or an interrupted call, and the loop goes on to the next
    // connection. EINVAL is what a listening socket reports after shutdown().
    static constexpr int ofThisMachine[] = {EMFILE, ENFILE, ENOBUFS, ENOMEM, EINVAL, EBADF, ENOTSOCK, EOPNOTSUPP};
    if (const int error = POINT("socket.accept")) return error;
    for (;;) {
        connection = Socket(accept4(handle, nullptr, nullptr, SOCK_CLOEXEC));
        if (connection.isOpen()) return 0;
        const int error = errno;
        for (const int each : ofThisMachine)
            if (error == each) return error;
    }
}

void Socket::pause(std::uint32_t milliseconds) const
{
    // No events are requested, but poll reports a hangup or an error regardless. So a shutdown
    // ends the pause, and a waiting connection does not.
    pollfd closing{handle, 0, 0};
    poll(&closing, 1, static_cast<int>(milliseconds));
}

// ---- Connecting ----------------------------------------------------------------------------------------------------

static int waitForConnection(int socket, std::uint32_t milliseconds)
{
    pollfd connected{socket, POLLOUT, 0};
    int count;
    while ((count = poll(&connected, 1, static_cast<int>(milliseconds))) < 0 && errno == EINTR) {
    }
    if (count <= 0) return count == 0 ? ETIMEDOUT : errno;
    // A socket becomes writable when the attempt has ended, whether it succeeded or failed.
    // SO_ERROR tells which: 0, or for example ECONNREFUSED.
    int error = 0;
    socklen_t size = sizeof error;
    return getsockopt(socket, SOL_SOCKET, SO_ERROR, &error, &size) == 0 ? error : errno;
}

// The socket must come in non-blocking mode: connect then returns EINPROGRESS at once, and poll
// can limit the wait. On success the socket goes back to blocking mode, because send() and
// receive() would otherwise fail with EAGAIN instead of waiting.
static int connectTo(int socket, const addrinfo& address, std::uint32_t milliseconds)
{
    int error = connect(socket, address.ai_addr, address.ai_addrlen) == 0 ? 0 : errno;
    if (error == EINPROGRESS) error = waitForConnection(socket, milliseconds);
    if (error) return error;
    return fcntl(socket, F_SETFL, fcntl(socket, F_GETFL) & ~O_NONBLOCK) == 0 ? 0 : errno;
}

int socketConnect(const std::string& host, const std::string& port, std::uint32_t milliseconds, Socket& connection)
{
    addrinfo wanted{};
    // Without a socket type, getaddrinfo would list the same address once for each type. The
    // family stays open, so both IPv4 and IPv6 addresses are tried.
    wanted.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    if (getaddrinfo(host.c_str(), port.c_str(), &wanted, &found) != 0) return socketNoHost;
    const std::unique_ptr<addrinfo, void (*)(addrinfo*)> addresses(found, freeaddrinfo);
    int error = socketNoHost;
    for (const addrinfo* address = found; address; address = address->ai_next) {
        // Each attempt has its own socket, which closes when the loop moves on to the next
        // address.
        Socket made(socket(address->ai_family, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
        error = made.isOpen() ? connectTo(made.handle, *address, milliseconds) : errno;
        if (error) continue;
        connection = std::move(made);
        return 0;
    }
    return error;
}

// ---- Data ----------------------------------------------------------------------------------------------------------

static iovec area(std::span<const std::byte> bytes) { return {const_cast<std::byte*>(bytes.data()), bytes.size()}; }

int Socket::send(std::span<const std::byte> data, std::span<const std::byte> more)
{
    const std::span<const std::byte> pieces[] = {data, more};
    return send(pieces);
}

int Socket::send(std::span<const std::span<const std::byte>> pieces)
{
    std::array<iovec, mostPieces> areas;
    iovec *next = areas.data(), *const end = std::transform(pieces.begin(), pieces.end(), next, area);
    while (next != end) {
        msghdr message{};
        message.msg_iov = next;
        message.msg_iovlen = static_cast<std::size_t>(end - next);
        // MSG_NOSIGNAL makes a closed connection an EPIPE result, independent of how the process
        // treats SIGPIPE.
        const ssize_t count = sendmsg(handle, &message, MSG_NOSIGNAL);
        if (count < 0 && errno != EINTR) return errno;
        std::size_t sent = count < 0 ? 0 : static_cast<std::size_t>(count);
        // The system may take only a part. With pieces of 10 and 20 bytes and 15 sent, the first
        // piece is skipped, 5 remain, and the second piece then starts at its byte 5 with 15 bytes
        // left. Empty pieces are skipped too, so they cannot keep the loop running.
        for (; next != end && sent >= next->iov_len; next++) sent -= next->iov_len;
        if (next != end) *next = {static_cast<std::byte*>(next->iov_base) + sent, next->iov_len - sent};
    }
    return 0;
}

// One call fills `data` first and then `ahead`, and `got` counts both. If `data` holds 100 bytes
// and 150 arrive, `got` is 150 and the last 50 are at the start of `ahead`. It can also be less
// than the size of `data`, so callers that need an exact amount must call again.
int Socket::receive(std::span<std::byte> data, std::span<std::byte> ahead, std::size_t& got)
{
    iovec areas[] = {area(data), area(ahead)};
    msghdr message{};
    message.msg_iov = areas;
    message.msg_iovlen = 2;
    ssize_t count;
    while ((count = recvmsg(handle, &message, 0)) < 0 && errno == EINTR) {
    }
    got = count < 0 ? 0 : static_cast<std::size_t>(count);
    return count < 0 ? errno : 0;
}

std::size_t Socket::receiveNow(std::span<std::byte> data)
{
    const ssize_t count = recv(handle, data.data(), data.size(), MSG_DONTWAIT);
    // Errors, among them EAGAIN for an empty queue, come as -1 and turn into 0. isClosed() tells
    // silence from the end.
    return static_cast<std::size_t>(std::max<ssize_t>(count, 0));
}

bool Socket::isClosed() const
{
    std::byte next;
    // MSG_PEEK leaves the byte in the queue for the next receive. A silent open connection gives
    // EAGAIN, an ended one 0 bytes.
    const ssize_t count = recv(handle, &next, 1, MSG_PEEK | MSG_DONTWAIT);
    return count == 0 || (count < 0 && errno != EAGAIN && errno != EINTR);
}

int Socket::sendIfRoom(std::byte byte)
{
    const ssize_t count = ::send(handle, &byte, 1, MSG_NOSIGNAL | MSG_DONTWAIT);
    return count < 0 && errno != EAGAIN ? errno : 0;
}

int Socket::sendSome(std::span<const std::byte> data, std::size_t& sent)
{
    const ssize_t count = ::send(handle, data.data(), data.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
    sent = count < 0 ? 0 : static_cast<std::size_t>(count);
    // A full buffer is no error: the result is 0 and `sent` is 0. The caller can wait for room
    // with socketAwait and continue after the bytes that `sent` counts.
    return count < 0 && errno != EAGAIN && errno != EINTR ? errno : 0;
}

void socketAwait(std::span<SocketEvent> events, std::uint32_t milliseconds)
{
    std::vector<pollfd> awaited;
    for (const SocketEvent& event : events)
        awaited.push_back({event.socket->number(), static_cast<short>(event.isForSending ? POLLOUT : POLLIN), 0});
    const int count = poll(awaited.data(), awaited.size(), static_cast<int>(milliseconds));
    // Any reported condition counts, so a hangup or an error wakes the caller even though it was
    // not requested. After a timeout or a failed poll, all events are marked as not come.
    for (std::size_t i = 0; i < events.size(); i++) events[i].hasCome = count > 0 && awaited[i].revents != 0;
}

// The handle stays open until the destructor. Closing it here would free its number for a new file
// while another thread may still use it.
void Socket::shutdown() { ::shutdown(handle, SHUT_RDWR); }

bool Socket::isLeft() const
{
    // POLLRDHUP reports the end even while unread data is queued, whereas isClosed() sees that
    // data first.
    pollfd end{handle, POLLRDHUP, 0};
    return poll(&end, 1, 0) > 0;
}

// ---- Settings ------------------------------------------------------------------------------------------------------

int Socket::setNoDelay() { return set(handle, IPPROTO_TCP, TCP_NODELAY, 1); }

int Socket::setKeepAlive(int silentSeconds)
{
    // With silentSeconds = 60, a dead connection ends after about 60 + 5 * 30 = 210 seconds.
    static constexpr int secondsBetween = 30, questions = 5;
    int error = set(handle, SOL_SOCKET, SO_KEEPALIVE, 1);
    if (!error) error = set(handle, IPPROTO_TCP, TCP_KEEPIDLE, silentSeconds);
    if (!error) error = set(handle, IPPROTO_TCP, TCP_KEEPINTVL, secondsBetween);
    return error ? error : set(handle, IPPROTO_TCP, TCP_KEEPCNT, questions);
}

int Socket::setBufferSizes(int bytes)
{
    int firstError = 0;
    for (const int option : {SO_SNDBUF, SO_RCVBUF}) {
        int present = 0;
        socklen_t size = sizeof present;
        // A buffer that is large enough stays untouched, so the system keeps adapting it. An error
        // with one buffer does not stop the attempt with the other, and the first error is
        // returned.
        if (getsockopt(handle, SOL_SOCKET, option, &present, &size) == 0 && present >= bytes) continue;
        const int error = set(handle, SOL_SOCKET, option, bytes);
        if (!firstError) firstError = error;
    }
    return firstError;
}

std::uint64_t socketAllowMany()
{
    rlimit limit{};
    if (getrlimit(RLIMIT_NOFILE, &limit) != 0) return UINT64_MAX;
    // Raises the soft limit to the hard one, which needs no privileges. The former soft limit is
    // kept as the answer in case the change is refused.
    const rlim_t before = std::exchange(limit.rlim_cur, limit.rlim_max);
    return setrlimit(RLIMIT_NOFILE, &limit) == 0 ? limit.rlim_max : before;
}

// ---- Names ---------------------------------------------------------------------------------------------------------

// Gets the address of an end of a connection. An IPv4 address in IPv6 form is converted back.
static bool findEnd(int socket, Address& peer, decltype(getpeername)& ask)
{
    if (ask(socket, peer.get(), &peer.size) != 0) return false;
    // This is a copy, because the storage is overwritten below. In the mapped form, the IPv4
    // address is in the last four of the 16 bytes, hence the offset of 12.
    const auto version6 = *reinterpret_cast<const sockaddr_in6*>(&peer.storage);
    if (version6.sin6_family != AF_INET6 || !IN6_IS_ADDR_V4MAPPED(&version6.sin6_addr)) return true;
    sockaddr_in version4{};
    version4.sin_family = AF_INET;
    version4.sin_port = version6.sin6_port;
    std::memcpy(&version4.sin_addr, version6.sin6_addr.s6_addr + 12, sizeof version4.sin_addr);
    std::memcpy(&peer.storage, &version4, sizeof version4);
    peer.size = sizeof version4;
    return true;
}

// The numeric flags keep this away from the name service, so it does not wait for a server.
static SocketPeer describe(const Socket& connection, decltype(getpeername)& ask)
{
    Address end;
    char address[NI_MAXHOST], port[NI_MAXSERV];
    if (!findEnd(connection.number(), end, ask) || getnameinfo(end.get(), end.size, address, sizeof address, port,
                                                               sizeof port, NI_NUMERICHOST | NI_NUMERICSERV) != 0)
        return {};
    return {address, port};
}

SocketPeer socketPeer(const Socket& connection) { return describe(connection, getpeername); }

std::string socketNetworkOf(const std::string& address)
{
    constexpr std::size_t networkBytes = 8;
    in6_addr version6;
    // inet_pton rejects a zone such as "%eth0", so it is cut off first.
    if (inet_pton(AF_INET6, address.substr(0, address.find('%')).c_str(), &version6) != 1) return address;
    // These are 8 raw bytes, half of the address, and not text. They may contain zeros, so the
    // result serves for comparison, not for display.
    return {reinterpret_cast<const char*>(version6.s6_addr), networkBytes};
}

std::string socketOwnAddress(const Socket& connection) { return describe(connection, getsockname).address; }

static void limitNameService()
{
    static PkMutex mutex{"name service"}; // the library's own lock is unknown to thread checkers
    const Locked locked(mutex);
    // This reads the configuration and sets the defaults again, so the limits must follow it. In
    // glibc the state belongs to the calling thread, which is why each lookup prepares it anew.
    res_init();
    _res.retrans = 1;
    _res.retry = 1;
    _res.options |= RES_NORELOAD; // else the library sometimes resets both limits
}

std::string socketPeerName(const Socket& connection)
{
    static std::atomic<std::uint64_t> silentUntilNs{0}; // no requests for a minute after a timeout
    Address peer;
    char name[NI_MAXHOST];
    if (clockMonotonicNs() < silentUntilNs || !findEnd(connection.number(), peer, getpeername)) return {};
    limitNameService();
    // NI_NAMEREQD makes an address without a name an error. Otherwise its digits would come back
    // as if they were a name.
    const int error = getnameinfo(peer.get(), peer.size, name, sizeof name, nullptr, 0, NI_NAMEREQD);
    // The pause applies to all connections, since the variable is static. An address that merely
    // has no name does not start it.
    if (error == EAI_AGAIN) silentUntilNs = clockMonotonicNs() + nsPerMinute;
    return error ? "" : name;
}

std::string socketHostName()
{
    char name[NI_MAXHOST] = {};
    // The last byte stays zero, so a name that was cut off still ends.
    if (gethostname(name, sizeof name - 1) != 0) return "localhost";
    addrinfo wanted{};
    wanted.ai_flags = AI_CANONNAME;
    addrinfo* found = nullptr;
    if (getaddrinfo(name, nullptr, &wanted, &found) != 0) return name;
    const std::unique_ptr<addrinfo, void (*)(addrinfo*)> addresses(found, freeaddrinfo);
    return found->ai_canonname ? found->ai_canonname : name;
}
