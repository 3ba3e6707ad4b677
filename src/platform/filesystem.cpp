/*
 * Answers questions about folders and their file systems, and gets rid of files and cached pages
 * without disturbing other work. The functions share no state and need no order of calls. The
 * space query goes through the replaceable file calls, so a simulated full disk shows there, while
 * the other queries ask the system directly. Queries that return a bool or a time report a failure
 * as false or 0.
 */
#include "platform/filesystem.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <cerrno>

#include "platform/file.h"
#include "platform/filecalls.h"

// The mount point: the highest parent folder on the same device.
static std::string beginOf(std::string folder)
{
    // With a disk mounted at /data, /data/db climbs to /data and stops there, as / is on another
    // device.
    struct stat inside, above;
    while (folder != "/" && stat(folder.c_str(), &inside) == 0) {
        const std::string parent = folderOf(folder);
        if (stat(parent.c_str(), &above) != 0 || above.st_dev != inside.st_dev) break;
        folder = parent;
    }
    return folder;
}

int fileSystemOf(const std::string& folder, FileSystem& system)
{
    struct statvfs space;
    if (fileCalls().space(folder.c_str(), &space) != 0) return errno;
    system.totalBytes = static_cast<std::uint64_t>(space.f_blocks) * space.f_frsize;
    system.freeBytes = static_cast<std::uint64_t>(space.f_bavail) * space.f_frsize;
    system.name = beginOf(folder);
    return 0;
}

// Whether the file has no name left and is open nowhere else. The system grants a write lease only in that case.
static bool isForgotten(int handle)
{
    struct stat status;
    if (fstat(handle, &status) != 0 || status.st_nlink > 0 || fcntl(handle, F_SETLEASE, F_WRLCK) != 0) return false;
    return fcntl(handle, F_SETLEASE, F_UNLCK) == 0;
}

int fileRemoveInPieces(const std::string& path)
{
    // 16 MiB. A file of 40 is cut to 24, then to 8, and closing the handle frees the rest.
    static constexpr off_t piece = 16 << 20;
    // Opened before the name goes, since the handle keeps the content alive. If this fails, the
    // file is still removed, but in one go.
    const int handle = open(path.c_str(), O_RDWR | O_CLOEXEC);
    const int error = fileRemove(path);
    if (handle < 0) return error;
    if (!error && isForgotten(handle))
        for (off_t left = lseek(handle, 0, SEEK_END) - piece; left > 0 && ftruncate(handle, left) == 0;) left -= piece;
    close(handle);
    return error;
}

void fileForgetCached(const std::string& path)
{
    const int handle = open(path.c_str(), O_RDONLY | O_CLOEXEC);
    if (handle < 0) return;
    (void)posix_fadvise(handle, 0, 0, POSIX_FADV_DONTNEED);
    close(handle);
}

bool folderIsWritable(const std::string& folder)
{
    // AT_EACCESS checks the effective user, whose rights count when files are opened.
    return ::faccessat(AT_FDCWD, folder.c_str(), W_OK, AT_EACCESS) == 0;
}

bool folderIsOwn(const std::string& folder)
{
    struct stat status;
    return ::stat(folder.c_str(), &status) == 0 && status.st_uid == ::geteuid();
}

bool fileIsSpecial(const std::string& path)
{
    struct stat status;
    return ::stat(path.c_str(), &status) == 0 && !S_ISREG(status.st_mode);
}

std::uint64_t folderChangedAt(const std::string& path)
{
    struct stat status;
    if (::stat(path.c_str(), &status) != 0) return 0;
    return static_cast<std::uint64_t>(status.st_mtim.tv_sec) * 1000000000 +
           static_cast<std::uint64_t>(status.st_mtim.tv_nsec);
}
