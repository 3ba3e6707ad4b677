// Sockets within this machine. A killed process leaves its socket's file behind, which the next process replaces.
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <sys/un.h>
#include <unistd.h>

#include <cerrno>
#include <cstddef>
#include <cstring>

#include "platform/file.h"
#include "platform/socket.h"
#include "platform/thread.h"

namespace
{
// Holds a socket name in the form the kernel expects. A name that begins with "@" is an abstract
// address without a file; another name is a path.
struct LocalAddress {
    // The strict comparison leaves room for the zero byte that ends a path.
    explicit LocalAddress(const std::string& name)
        : fits(name.size() < sizeof address.sun_path), hasFile(!name.starts_with('@'))
    {
        address.sun_family = AF_UNIX;
        if (!fits) return;
        std::memcpy(address.sun_path, name.data(), name.size());
        if (!hasFile) address.sun_path[0] = 0;
        // A path counts its closing zero, an abstract name does not, because there each counted
        // byte belongs to the name. So "/run/a" adds 7 bytes to the offset and "@a" adds 2.
        size = static_cast<socklen_t>(offsetof(sockaddr_un, sun_path) + name.size() + (hasFile ? 1 : 0));
    }
    const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&address); }

    sockaddr_un address{};
    socklen_t size = 0;
    const bool fits, hasFile;
};
} // namespace

// Whether a process has the address. Connecting with a datagram socket shows that without making a connection.
static bool isUsed(const LocalAddress& address)
{
    const int asking = socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    // A live stream socket fails with another error, as its type differs; ECONNREFUSED means that
    // only the file is left. If `asking` could not be opened, the address counts as used, so the
    // file stays.
    const bool isRefused = connect(asking, address.get(), address.size) != 0 && errno == ECONNREFUSED;
    close(asking);
    return !isRefused;
}

// Locks the folder, so that of two servers that start at once only one replaces the file of a killed server.
static void lockFolder(const std::string& name, File& folder)
{
    // The caller goes on without the lock when the folder cannot be opened or stays locked for all
    // the tries.
    static constexpr int tries = 100;
    if (folder.open(folderOf(name), fileRead) != 0) return;
    for (int i = 0; i < tries && !folder.lock(); i++) threadSleep(10);
}

// A negative group leaves the file's group alone. The group is set before the mode, so that the
// mode's group rights are not given to the former group.
static int setAccess(const std::string& name, const LocalAccess& access)
{
    const auto group = static_cast<gid_t>(access.group);
    if (access.group >= 0 && chown(name.c_str(), static_cast<uid_t>(-1), group) != 0) return errno;
    return chmod(name.c_str(), access.mode) == 0 ? 0 : errno;
}

// Listens at a file. Connections are refused until listen(), so the permissions can be set after bind().
static int listenAtFile(int socket, const std::string& name, const LocalAddress& address, const LocalAccess& access)
{
    File folder;
    lockFolder(name, folder);
    struct stat status {
    };
    // Only a socket that nobody uses is removed. An ordinary file or a live server's socket stays,
    // and bind() then fails.
    if (stat(name.c_str(), &status) == 0 && S_ISSOCK(status.st_mode) && !isUsed(address)) unlink(name.c_str());
    // Here the file is not removed, since it belongs to somebody else. After bind() it is this
    // function's own, and a later error removes it.
    if (bind(socket, address.get(), address.size) != 0) return errno;
    int error = setAccess(name, access);
    if (!error && listen(socket, SOMAXCONN) != 0) error = errno;
    if (error) unlink(name.c_str());
    return error;
}

// The socket is prepared in `made` and moved here only at the end, so after an error this object
// still has its former socket.
int Socket::listenLocal(const std::string& name, LocalAccess access)
{
    const LocalAddress address(name);
    if (!address.fits) return ENAMETOOLONG;
    Socket made(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (!made.isOpen()) return errno;
    if (address.hasFile) {
        if (const int error = listenAtFile(made.handle, name, address, access)) return error;
    } else if (bind(made.handle, address.get(), address.size) != 0 || ::listen(made.handle, SOMAXCONN) != 0) {
        return errno;
    }
    *this = std::move(made);
    return 0;
}

// Splits the time for the system: 1500 ms become 1 s and 500000 µs. Zero means waiting without
// limit.
static int limitWaits(int socket, int option, std::uint32_t milliseconds)
{
    const timeval limit{milliseconds / 1000, static_cast<suseconds_t>(milliseconds % 1000 * 1000)};
    return setsockopt(socket, SOL_SOCKET, option, &limit, sizeof limit) == 0 ? 0 : errno;
}

int Socket::setReceiveTimeout(std::uint32_t milliseconds) { return limitWaits(handle, SO_RCVTIMEO, milliseconds); }
int Socket::setSendTimeout(std::uint32_t milliseconds) { return limitWaits(handle, SO_SNDTIMEO, milliseconds); }

int socketConnectLocal(const std::string& name, std::uint32_t milliseconds, Socket& connection)
{
    const LocalAddress address(name);
    if (!address.fits) return ENAMETOOLONG;
    Socket made(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    // While the server's queue is full, connect() waits as long as the send timeout allows and
    // then fails with EAGAIN, which is reported as ETIMEDOUT. The last call lifts the limit again,
    // so that it does not apply to later sends.
    if (!made.isOpen() || limitWaits(made.handle, SO_SNDTIMEO, milliseconds) ||
        connect(made.handle, address.get(), address.size) != 0 || limitWaits(made.handle, SO_SNDTIMEO, 0))
        return errno == EAGAIN ? ETIMEDOUT : errno;
    connection = std::move(made);
    return 0;
}

// The kernel recorded this account when the connection was set up; the peer cannot choose it in a
// message. `account` is unchanged after an error.
int socketPeerAccount(const Socket& connection, std::uint32_t& account)
{
    ucred credentials{};
    socklen_t size = sizeof credentials;
    if (getsockopt(connection.number(), SOL_SOCKET, SO_PEERCRED, &credentials, &size) != 0) return errno;
    account = credentials.uid;
    return 0;
}
