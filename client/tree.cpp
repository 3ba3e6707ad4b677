#include "client/tree.h"

#include <fcntl.h>
#include <fnmatch.h>
#include <linux/magic.h>
#include <sys/statfs.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <utility>

#include "platform/file.h"

namespace fs = std::filesystem;

dev_t deviceOf(const std::string& path)
{
    struct stat status = {};
    return lstat(path.c_str(), &status) == 0 ? status.st_dev : 0;
}

std::string mountPoint(std::string path)
{
    std::error_code error;
    while (path.size() > 1 && (fs::is_symlink(path, error) || deviceOf(path + "/.") == deviceOf(path + "/..")))
        path = fs::path(path).parent_path();
    return path;
}

static bool canComeBack(std::uint32_t mode) // whether a restore can make the file again
{
    return S_ISREG(mode) || S_ISDIR(mode) || S_ISLNK(mode) || S_ISFIFO(mode);
}

// Whether a disk is mounted there, a share of another machine, an encrypted folder or the like (FUSE), and neither
// something like /proc, which has no blocks, nor memory, layers of a container, or an installed image (squashfs). A
// btrfs that cannot be written, though its mount can, is a snapshot.
static bool isDisk(const std::string& path)
{
    static constexpr long passing[] = {TMPFS_MAGIC, OVERLAYFS_SUPER_MAGIC, SQUASHFS_MAGIC};
    struct statfs its = {};
    const int file = open(path.c_str(), O_PATH | O_CLOEXEC); // unlike statfs(), it mounts nothing
    const bool answers = fstatfs(file, &its) == 0;
    close(file);
    if (its.f_type == BTRFS_SUPER_MAGIC)
        return its.f_flags & ST_RDONLY || access(path.c_str(), W_OK) == 0 || errno != EROFS;
    return !answers || its.f_type == FUSE_SUPER_MAGIC || (its.f_blocks && !std::ranges::count(passing, its.f_type));
}

// Whether it is the folder of a server, or one of its volumes, into which this backup may go.
static bool isOfServer(const fs::path& path, std::uint32_t mode)
{
    std::error_code error;
    const std::string name = path.filename();
    return S_ISDIR(mode) ? fs::exists(path / "zoruzev.dsk", error)
                         : name.ends_with(".BFS") && name.find_first_not_of("0123456789ABCDEF") == 8;
}

static bool matches(const std::string& pattern, const std::string& path)
{
    const std::size_t begin = pattern.find('/') == pattern.npos ? path.rfind('/') + 1 : 0;
    return fnmatch(pattern.c_str(), &path[begin], pattern.starts_with('/') ? FNM_PATHNAME : 0) == 0;
}

Tree::Tree(const std::string& path, std::set<std::string> unseen, const std::vector<std::string>& excluded, Tell tell,
           std::function<void()> stayAwake)
    : tell(std::move(tell)), unseen(std::move(unseen)), excluded(excluded), stayAwake(std::move(stayAwake))
{
    struct stat status = {};
    (void)lstat(path.c_str(), &status);
    device = status.st_dev;
    if (isRestored(path)) this->unseen.insert(path);
    if (S_ISLNK(status.st_mode))
        (void)take(path);
    else
        look(path), files[path] = Attributes::of(status);
}

// What a backup tells of a restore's sign, which has the path that is restored, or of a half file.
static std::string unfinished(const std::string& sign = "")
{
    std::string source;
    if (!fileReadAll(sign, source) && !source.empty()) source = " of " + source;
    return "a restore" + source +
           " worked here when this backup came. If this is still there, not all is back: give it again, without "
           "--replace and with a DATE from before it began, or delete this, and what is missing counts as deleted";
}

bool Tree::isSeen(std::string path) const
{
    for (; !path.empty(); path.resize(path.rfind('/')))
        if (unseen.contains(path)) return false;
    return !unseen.contains("");
}

bool Tree::isRestored(std::string path) const
{
    for (;; path.resize(path.rfind('/'))) {
        const std::string file = path + "/.korb-0";
        if (access(file.c_str(), F_OK) == 0) return tell(file, unfinished(file)), true;
        if (path.empty()) return false;
    }
}

void Tree::miss(const std::string& path, const std::string& why)
{
    tell(path, why);
    (files.contains(path) ? unsent : unseen).insert(path);
}

void Tree::look(const std::string& folder)
{
    std::error_code error;
    std::set<std::string> missing;
    const auto forEach = [&](auto&& work) {
        for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
            work(entry->path().string());
    };
    forEach([&](const std::string& path) {
        stayAwake();
        if (!take(path)) missing.insert(path);
    });
    // What is listed once more was not deleted meanwhile: a mount that cannot write a name shows another one.
    if (!error && !missing.empty())
        forEach([&](const std::string& path) {
            if (missing.contains(path) && !take(path)) miss(path, "its folder lists it, but it cannot be found");
        });
    if (error) unseen.insert(folder);
    if (error && error != std::errc::no_such_file_or_directory) tell(folder, error.message());
}

bool Tree::take(const std::string& path)
{
    if (matches(".korb-[0-9]*", path)) { // of a restore, which can have hundreds: they are named once
        const std::string folder = path.substr(0, path.rfind('/'));
        unseen.insert({folder, path});
        if (!isRestored(folder)) tell(folder + "/.korb-*", unfinished());
    }
    static constexpr std::size_t mostAttributes = 1500; // the server's limit, without a checksum
    if (std::ranges::any_of(excluded, [&](auto& pattern) { return matches(pattern, path); })) unseen.insert(path);
    if (unseen.contains(path)) return true;
    struct stat status = {};
    std::error_code unknown;
    if (lstat(path.c_str(), &status) != 0) unknown.assign(errno, std::generic_category());
    Attributes found = Attributes::of(status);
    if (!unknown && S_ISLNK(found.mode)) found.more = fs::read_symlink(path, unknown);
    if (found.text().size() > mostAttributes) unknown = std::make_error_code(std::errc::filename_too_long);
    if (unknown == std::errc::no_such_file_or_directory) return false;
    if (unknown) miss(path, unknown.message());
    if (unknown || !canComeBack(found.mode)) return true;
    if (isOfServer(path, found.mode)) {
        std::printf("%s belongs to a server, and is left out.\n", path.c_str());
        unseen.insert(path);
        return true;
    }
    files.emplace(path, found);
    if (!S_ISDIR(found.mode)) return true;
    (void)lstat(path.c_str(), &status); // isOfServer() has mounted a disk that is mounted at its first use
    if (status.st_dev == device)
        look(path);
    else if (isDisk(path))
        disks.insert(path);
    else // what it hides counts as gone
        std::printf("%s is another file system, and is left out.\n", path.c_str());
    return true;
}
