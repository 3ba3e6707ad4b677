#include "platform/filesystem.h"

#include <sys/stat.h>
#include <sys/statvfs.h>

#include <cerrno>

#include "platform/file.h"
#include "platform/filecalls.h"

// The highest folder above that lies on the same device.
static std::string beginOf(std::string folder)
{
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
