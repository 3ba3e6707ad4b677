/*
 * Reads and changes the access time and write permission of files by their paths, and finds out by
 * a trial with a temporary folder whether a file system is write-once. The functions share no
 * state.
 */
#include "platform/retention.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>

static int resultOf(int answer) { return answer < 0 ? errno : 0; }

int fileGetLAT(const std::string& path, std::int64_t& seconds)
{
    struct stat status;
    if (stat(path.c_str(), &status) != 0) return errno;
    seconds = status.st_atim.tv_sec;
    return 0;
}

int fileSetLAT(const std::string& path, std::int64_t seconds)
{
    // The second entry is the time of modification, which stays as it is.
    const timespec times[] = {{seconds, 0}, {0, UTIME_OMIT}};
    return resultOf(utimensat(AT_FDCWD, path.c_str(), times, 0));
}

static constexpr mode_t writing = 0222;

// A file whose status cannot be read counts as writable.
bool fileIsRO(const std::string& path)
{
    struct stat status;
    return stat(path.c_str(), &status) == 0 && !(status.st_mode & writing);
}

int fileSetRO(const std::string& path)
{
    static constexpr mode_t permissions = 07777;
    struct stat status;
    if (stat(path.c_str(), &status) != 0) return errno;
    if (!(status.st_mode & writing)) return 0;
    // `st_mode` also holds the file's type, which is masked out: 0100644 becomes 0444.
    return resultOf(chmod(path.c_str(), status.st_mode & permissions & ~writing));
}

// Write-once file systems refuse to rename folders.
int folderIsWriteOnce(const std::string& folder, bool& isWriteOnce)
{
    isWriteOnce = false;
    std::string made = folder + "/korbXXXXXX";
    if (!mkdtemp(made.data())) return errno;
    const std::string renamed = made + "R";
    const int error = resultOf(std::rename(made.c_str(), renamed.c_str()));
    isWriteOnce = error == EACCES;
    // The folder is removed under the name that it has now. If this fails on a write-once file
    // system, the error is returned although `isWriteOnce` is already set.
    const int left = resultOf(rmdir(error ? made.c_str() : renamed.c_str()));
    return error && !isWriteOnce ? error : left;
}
