// Shared memory as a file without a name. Its size is sealed: a process that cut the file would crash the other one.
#include "platform/sharedmemory.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>

// `share` sets these seals, and `accept` refuses a file that lacks one of them.
static constexpr int sizeSeals = F_SEAL_SHRINK | F_SEAL_GROW;

SharedMemory::~SharedMemory()
{
    if (memory) munmap(memory, size);
}

// The members are set only after success, so the destructor unmaps nothing that was never mapped.
int SharedMemory::map(int file, std::size_t bytes)
{
    void* const at = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0);
    if (at == MAP_FAILED) return errno;
    memory = static_cast<std::byte*>(at);
    size = bytes;
    return 0;
}

namespace
{
struct FileMessage { // one byte and the file's handle
    // The message points into this object, which therefore must not be copied or moved.
    explicit FileMessage(std::byte mark) : mark(mark)
    {
        message.msg_iov = &area;
        message.msg_iovlen = 1;
        message.msg_control = control;
        message.msg_controllen = CMSG_LEN(sizeof(int)); // room for one handle only
    }

    std::byte mark;
    iovec area{&mark, 1};
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
    msghdr message{};
};
} // namespace

static int sendFile(const Socket& connection, int file, std::byte mark)
{
    FileMessage sent(mark);
    cmsghdr* const header = CMSG_FIRSTHDR(&sent.message);
    header->cmsg_level = SOL_SOCKET;
    header->cmsg_type = SCM_RIGHTS;
    header->cmsg_len = CMSG_LEN(sizeof file);
    std::memcpy(CMSG_DATA(header), &file, sizeof file);
    // A stream socket passes a handle only along with at least one byte of data. The flag turns a
    // closed connection into EPIPE instead of a signal.
    return sendmsg(connection.number(), &sent.message, MSG_NOSIGNAL) == 1 ? 0 : errno;
}

// `file` may be set even if the result is an error, for instance after a wrong mark; the caller
// has to close it.
static int receiveFile(const Socket& connection, int& file, std::byte mark)
{
    FileMessage received{std::byte{}};
    const ssize_t count = recvmsg(connection.number(), &received.message, MSG_CMSG_CLOEXEC);
    if (count < 0) return errno;
    const cmsghdr* const header = CMSG_FIRSTHDR(&received.message);
    if (header && header->cmsg_type == SCM_RIGHTS) std::memcpy(&file, CMSG_DATA(header), sizeof file);
    return count == 1 && received.mark == mark && file >= 0 ? 0 : EPROTO;
}

int SharedMemory::share(const Socket& connection, std::size_t bytes, std::byte mark)
{
    const int file = memfd_create("korb-session", MFD_CLOEXEC | MFD_ALLOW_SEALING);
    if (file < 0) return errno;
    int error = 0;
    // The size must be set before the seals, which forbid any change of it. F_SEAL_SEAL then keeps
    // the other process from adding more seals.
    if (ftruncate(file, static_cast<off_t>(bytes)) != 0 || fcntl(file, F_ADD_SEALS, sizeSeals | F_SEAL_SEAL) != 0)
        error = errno;
    if (!error) error = map(file, bytes);
    if (!error) error = sendFile(connection, file, mark);
    // The mapping, and the handle on its way to the other process, keep the memory alive.
    close(file);
    return error;
}

// The seals are checked before the size: once they are known to be set, the size that `fstat`
// tells can no longer change.
static bool isSound(int file, std::size_t bytes)
{
    struct stat status {
    };
    const int seals = fcntl(file, F_GET_SEALS);
    return seals >= 0 && (seals & sizeSeals) == sizeSeals && fstat(file, &status) == 0 &&
           status.st_size == static_cast<off_t>(bytes);
}

// The counterpart of `share`; both sides must name the same size and mark, else the result is
// EPROTO.
int SharedMemory::accept(const Socket& connection, std::size_t bytes, std::byte mark)
{
    int file = -1;
    int error = receiveFile(connection, file, mark);
    if (!error) error = isSound(file, bytes) ? map(file, bytes) : EPROTO;
    if (file >= 0) close(file);
    return error;
}
