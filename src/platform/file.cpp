/*
 * Handles files and folders through the system's calls and reports errors as error numbers. A File
 * owns one handle: open() turns the mode into the system's flags, reads and writes share
 * transfer(), which goes on after partial transfers, and sync() makes content and name last
 * through a crash. fileReplace builds on this by writing a second file beside the target and
 * renaming it over the target. Several calls go through the table behind fileCalls() instead of
 * straight to the system.
 */
#include "platform/file.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/fs.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/uio.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cstring>
#include <memory>
#include <utility>

#include "platform/filecalls.h"
#include "platform/thread.h"

// The system's open takes a variable number of arguments, so the table needs a function with a
// fixed form.
static int openCall(const char* path, int flags, mode_t permissions) { return open(path, flags, permissions); }

// Gives a name to a file that was opened without one. The entry in /proc is a link to the open
// file, so it must be followed. Fails if the path exists already.
static int linkCall(int handle, const char* path)
{
    const std::string itself = "/proc/self/fd/" + std::to_string(handle);
    return linkat(AT_FDCWD, itself.c_str(), AT_FDCWD, path, AT_SYMLINK_FOLLOW);
}

// Waits for writes that are already under way and starts none. An `end` of 0 would mean the whole
// file.
static int awaitWritesCall(int handle, off_t end)
{
    return sync_file_range(handle, 0, end, SYNC_FILE_RANGE_WAIT_BEFORE);
}

constinit const FileCalls systemFileCalls = {openCall,        preadv2, pwritev2, fdatasync, awaitWritesCall, ftruncate,
                                             posix_fallocate, rename,  linkCall, unlink,    statvfs};
#ifdef KORB_POINTS
constinit std::atomic<const FileCalls*> fileCallsInUse{&systemFileCalls};
#endif

// Must directly follow the system's call, before another one changes errno. Not for calls that
// return the error number itself, such as posix_fallocate.
static int resultOf(int answer) { return answer < 0 ? errno : 0; }

// "a" gives ".", "/a" gives "/" and "/x/a" gives "/x". "/" and "." give themselves, which is how
// the recursion in fileResolve and folderMake knows that it has reached the top.
std::string folderOf(const std::string& path)
{
    const std::size_t slash = path.rfind('/');
    if (slash == path.npos) return ".";
    return slash == 0 ? "/" : path.substr(0, slash);
}

// Makes new, renamed or linked names in the folder last through a crash; a sync of the file itself
// does not promise that.
static int folderSync(const std::string& path)
{
    const int folder = ::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (folder < 0) return errno;
    const int error = resultOf(fsync(folder));
    ::close(folder);
    return error == EINVAL ? 0 : error; // file systems that answer EINVAL need no sync of folders
}

File::~File()
{
    if (isOpen()) ::close(handle);
}

File::File(File&& other) noexcept { *this = std::move(other); }

File& File::operator=(File&& other) noexcept
{
    if (isOpen()) ::close(handle);
    handle = std::exchange(other.handle, -1);
    itsPath = std::move(other.itsPath);
    isUnnamed = other.isUnnamed;
    // Atomics cannot be moved, so their values are carried over. An earlier sync error thus stays
    // with the file.
    syncError = other.syncError.load();
    nameUnsynced = other.nameUnsynced.load();
    return *this;
}

static int openFlags(unsigned mode)
{
    static constexpr std::pair<unsigned, int> flags[] = {
        {fileCreate, O_CREAT}, {fileExclusive, O_EXCL}, {fileTruncate, O_TRUNC}, {fileAppend, O_APPEND}};
    // Without fileWrite the file is opened for reading, even if the mode does not ask for that
    // either.
    int result = O_CLOEXEC | (!(mode & fileWrite) ? O_RDONLY : mode & fileRead ? O_RDWR : O_WRONLY);
    for (const auto& [ours, systems] : flags)
        if (mode & ours) result |= systems;
    if (mode & filePrivate) result |= O_NONBLOCK; // a pipe is refused without waiting for its other end
    return result;
}

static int openWhole(const std::string& path, int flags, mode_t permissions)
{
    int handle;
    do handle = fileCalls().open(path.c_str(), flags, permissions);
    while (handle < 0 && errno == EINTR);
    return handle;
}

static bool isOfFolder(const struct stat& file, const std::string& path)
{
    struct stat folder;
    return stat(folderOf(path).c_str(), &folder) == 0 && folder.st_uid == file.st_uid;
}

// Pipes are refused and devices allowed. A regular file must belong to the process's user or to
// the owner of its folder. The file is examined through its handle, so the answer is about the
// file that was really opened, even if the path now leads elsewhere.
static bool isForSecrets(int handle, const std::string& path)
{
    struct stat status;
    if (fstat(handle, &status) != 0 || S_ISFIFO(status.st_mode)) return false;
    return !S_ISREG(status.st_mode) || status.st_uid == geteuid() || isOfFolder(status, path);
}

int File::open(const std::string& path, unsigned mode)
{
    if (isOpen()) return EBUSY;
    // The nested call has fileExclusive set, so it does not come here again. Only EEXIST leads on
    // to the existing file, whose owner is then checked below.
    if (mode & filePrivate && mode & fileCreate && !(mode & fileExclusive)) // a new file is always allowed
        if (const int error = open(path, mode | fileExclusive); error != EEXIST) return error;
    const int flags = openFlags(mode);
    // The process's umask still takes away from these permissions.
    const mode_t permissions = mode & fileShared ? 0666 : 0600;
    // O_TMPFILE takes the folder's path and makes a file without a name. O_EXCL has another
    // meaning there: it would forbid the link by which sync() names the file.
    if (mode & fileUnnamed) handle = openWhole(folderOf(path), (flags & ~(O_CREAT | O_EXCL)) | O_TMPFILE, permissions);
    isUnnamed = isOpen(); // if that fails, the file gets its name at once
    if (!isUnnamed) handle = openWhole(path, flags, permissions);
    if (handle < 0) return errno;
    if (mode & filePrivate && !(mode & fileExclusive) && !isForSecrets(handle, path)) {
        (void)close();
        return EPERM;
    }
    // Set only now: a file system without direct transfers refuses an open with O_DIRECT, but leaves a new file behind.
    if (mode & fileDirect) setDirect(true);
    itsPath = path;
    syncError = 0;
    // The open does not tell whether the file is new, so with fileCreate the first sync() also
    // syncs the folder.
    nameUnsynced = mode & fileCreate;
    return 0;
}

void File::setDirect(bool isDirect)
{
    // F_SETFL replaces all the flags that it can change, so the present ones are read first.
    const int flags = fcntl(handle, F_GETFL);
    (void)fcntl(handle, F_SETFL, isDirect ? flags | O_DIRECT : flags & ~O_DIRECT);
}

// Switches O_DIRECT off: some file systems accept it and then refuse every transfer. False: it was off already.
static bool stopDirect(int handle)
{
    const int flags = fcntl(handle, F_GETFL);
    // A failed F_GETFL gives -1, which has every bit set, O_DIRECT too, so it is ruled out first.
    // The false on a second call ends the callers' repetitions.
    return flags >= 0 && flags & O_DIRECT && fcntl(handle, F_SETFL, flags & ~O_DIRECT) == 0;
}

// The handle is forgotten even if close fails: Linux has released the number by then, and a second
// close could hit another file.
int File::close() { return resultOf(::close(std::exchange(handle, -1))); }

static constexpr off_t atPosition = -1; // this offset stands for the file's position

// Shortens the buffers at the front by the transferred bytes.
static void dropFront(std::span<iovec>& buffers, std::size_t bytes)
{
    // Buffers of 4 and 6 bytes after a transfer of 7: the first is dropped, and the second starts
    // 3 bytes later with 3 left. Empty buffers at the front go too, even when `bytes` is 0.
    while (!buffers.empty() && bytes >= buffers[0].iov_len) {
        bytes -= buffers[0].iov_len;
        buffers = buffers.subspan(1);
    }
    if (buffers.empty()) return;
    buffers[0].iov_base = static_cast<std::byte*>(buffers[0].iov_base) + bytes;
    buffers[0].iov_len -= bytes;
}

using TransferCall = decltype(FileCalls::read);

// Repeats the call until the buffers are used up, the file ends or an error comes. `done` counts
// the bytes moved, also before an error. The entries of `buffers` are changed on the way.
static int transfer(TransferCall call, int handle, off_t offset, std::span<iovec> buffers, std::size_t& done)
{
    done = 0;
    // Dropping empty buffers first means that each call asks for at least one byte, so an answer
    // of 0 is not caused by an empty buffer.
    for (dropFront(buffers, 0); !buffers.empty();) {
        // The system refuses more than IOV_MAX buffers in one call; the rest follow in the next
        // round.
        const int count = static_cast<int>(std::min<std::size_t>(buffers.size(), IOV_MAX));
        const ssize_t moved = call(handle, buffers.data(), count, offset, 0);
        // EINVAL is tried again only if O_DIRECT was still on. The next EINVAL is returned as an
        // error.
        if (moved < 0 && (errno == EINTR || (errno == EINVAL && stopDirect(handle)))) continue;
        if (moved <= 0) return moved < 0 ? errno : 0;
        done += static_cast<std::size_t>(moved);
        // At the file's position the system itself moves on; adding to -1 would make a real offset
        // of it.
        if (offset != atPosition) offset += moved;
        dropFront(buffers, static_cast<std::size_t>(moved));
    }
    return 0;
}

template <typename Byte> static iovec forSystem(std::span<Byte> buffer)
{
    // The system's type has no const form. Writing only reads the memory, so the cast does no harm
    // to const data.
    return {const_cast<std::byte*>(buffer.data()), buffer.size()};
}

// Makes a list of its own, because transfer() changes the entries.
template <typename Byte> static std::vector<iovec> forSystem(std::span<const std::span<Byte>> buffers)
{
    std::vector<iovec> result;
    result.reserve(buffers.size());
    for (const std::span<Byte> buffer : buffers) result.push_back(forSystem(buffer));
    return result;
}

static int writeAll(int handle, off_t offset, std::span<iovec> buffers)
{
    std::size_t done;
    return transfer(fileCalls().write, handle, offset, buffers, done);
}

int File::read(std::span<std::byte> buffer, std::size_t& got)
{
    iovec one = forSystem(buffer);
    return transfer(fileCalls().read, handle, atPosition, {&one, 1}, got);
}

// Neither uses nor moves the file's position, unlike read(). At the end of the file, `got` is less
// than the buffer's size, without an error.
int File::readAt(std::uint64_t offset, std::span<std::byte> buffer, std::size_t& got)
{
    iovec one = forSystem(buffer);
    return transfer(fileCalls().read, handle, static_cast<off_t>(offset), {&one, 1}, got);
}

int File::readAt(std::uint64_t offset, std::span<const std::span<std::byte>> buffers, std::size_t& got)
{
    std::vector<iovec> all = forSystem(buffers);
    return transfer(fileCalls().read, handle, static_cast<off_t>(offset), all, got);
}

int File::write(std::span<const std::byte> data)
{
    iovec one = forSystem(data);
    return writeAll(handle, atPosition, {&one, 1});
}

int File::writeAt(std::uint64_t offset, std::span<const std::byte> data)
{
    iovec one = forSystem(data);
    return writeAll(handle, static_cast<off_t>(offset), {&one, 1});
}

int File::writeAt(std::uint64_t offset, std::span<const std::span<const std::byte>> data)
{
    std::vector<iovec> all = forSystem(data);
    return writeAll(handle, static_cast<off_t>(offset), all);
}

// Does not wait: false if the file is locked through another open, even one in this process. The
// lock ends when the handle is closed.
bool File::lock() { return flock(handle, LOCK_EX | LOCK_NB) == 0; }

int File::size(std::uint64_t& bytes) const
{
    struct stat status;
    if (fstat(handle, &status) != 0) return errno;
    bytes = static_cast<std::uint64_t>(status.st_size);
    // For a block device st_size is not the capacity, so the driver is asked.
    return S_ISBLK(status.st_mode) ? resultOf(ioctl(handle, BLKGETSIZE64, &bytes)) : 0;
}

int File::resize(std::uint64_t bytes) { return resultOf(fileCalls().resize(handle, static_cast<off_t>(bytes))); }

int File::makePrivate()
{
    struct stat status;
    if (fstat(handle, &status) != 0) return errno;
    return S_ISREG(status.st_mode) ? resultOf(::fchmod(handle, 0600)) : 0; // devices stay open to others
}

bool File::isOfFolder() const
{
    struct stat status;
    return fstat(handle, &status) == 0 && ::isOfFolder(status, itsPath);
}

// Fails before it takes any space when the disk is too small.
int File::allocate(std::uint64_t bytes)
{
    struct stat status;
    if (fstat(handle, &status) != 0) return errno;
    if (!S_ISREG(status.st_mode)) return 0;
    // st_blocks counts units of 512 bytes, whatever the file system's block size is.
    const std::uint64_t present = static_cast<std::uint64_t>(status.st_blocks) * 512;
    std::uint64_t free = 0;
    // With 4 MB present, a request for 10 MB needs 6 MB free. If the free space cannot be found
    // out, the allocation is tried anyway.
    if (bytes > present && folderFreeBytes(folderOf(itsPath), free) == 0 && free < bytes - present) return ENOSPC;
    int error;
    // This call returns the error number instead of setting errno, so resultOf has no place here.
    do error = fileCalls().allocate(handle, 0, static_cast<off_t>(bytes));
    while (error == EINTR || (error == EINVAL && stopDirect(handle)));
    return error;
}

void File::punch(std::uint64_t from, std::uint64_t to)
{
    static constexpr std::uint64_t page = 4096;
    // Rounds up, so that the page with the last bytes before `from` stays whole: 5000 becomes
    // 8192. From 5000 to 8000 nothing is left to punch.
    from = (from + page - 1) / page * page;
    if (from < to)
        (void)fallocate(handle, FALLOC_FL_PUNCH_HOLE | FALLOC_FL_KEEP_SIZE, static_cast<off_t>(from),
                        static_cast<off_t>(to - from));
}

void File::beginSync(std::uint64_t waitsUpTo)
{
    // Waits for earlier writes before the next are started. An error is kept for sync() to return;
    // ENOSYS only means that the system cannot wait this way.
    if (waitsUpTo && fileCalls().awaitWrites(handle, static_cast<off_t>(waitsUpTo)) && errno != ENOSYS)
        syncError = errno;
    (void)sync_file_range(handle, 0, 0, SYNC_FILE_RANGE_WRITE); // sync() reports its errors
}

// The order matters: content, then name, then folder. A name given earlier could lead to
// incomplete content after a crash.
int File::sync()
{
    // The first error stays until the file is opened anew. After a failed sync, Linux may take the
    // unwritten pages for written, so a second attempt could succeed although data is lost.
    if (syncError) return syncError;
    int error = resultOf(fileCalls().sync(handle));
    if (!error && isUnnamed) {
        error = resultOf(fileCalls().link(handle, itsPath.c_str()));
        isUnnamed = error != 0;
    }
    if (!error && nameUnsynced) error = folderSync(folderOf(itsPath));
    if (error)
        syncError = error;
    else
        nameUnsynced = false;
    return error;
}

int fileOpenTemporary(const std::string& folder, File& file)
{
    static std::atomic<unsigned> opened{0};
    // `folder` must end in a slash: "/x/" in process 12 gives "/x/temporary.12.1" for the first
    // file. The number and the count keep processes and calls apart.
    const std::string path = folder + "temporary." + std::to_string(getpid()) + "." + std::to_string(++opened);
    const int error = file.open(path, fileRead | fileWrite | fileCreate | fileExclusive | fileUnnamed);
    // A file that has a name loses it at once; its content stays reachable through the handle
    // until that is closed.
    return error || !file.hasName() ? error : fileRemove(path);
}

int fileReadAll(const std::string& path, std::string& content)
{
    content.clear();
    File file;
    if (const int error = file.open(path, fileRead)) return error;
    std::uint64_t size = 0;
    if (const int error = file.size(size)) return error;
    // Reading one byte more than the size finds the end of the file at once. Files in /proc have size 0.
    for (std::size_t got = 0, length = 0, room = size + 1;; room = std::max<std::size_t>(length, 4096)) {
        content.resize(length + room);
        const int error = file.read(std::as_writable_bytes(std::span(content).subspan(length)), got);
        content.resize(length += error ? 0 : got);
        // transfer() fills the buffer unless the file ends, so less than `room` means the end. A
        // file of 10 bytes is read with room for 11 and done in one round. With size 0 the rooms
        // are 1, 4096 and 4097 bytes, then they keep doubling the content.
        if (error || got < room) return error;
    }
}

int fileReadStart(const std::string& path, std::string& start)
{
    struct stat status;
    start.clear();
    // A missing file counts as an empty one, without an error.
    if (stat(path.c_str(), &status) != 0) return errno == ENOENT ? 0 : errno;
    // Opening a pipe could wait for its other end, so other kinds of file give an empty start
    // without being opened.
    if (!S_ISREG(status.st_mode) && !S_ISBLK(status.st_mode)) return 0;
    File file;
    if (const int error = file.open(path, fileRead)) return error;
    std::size_t got = 0;
    start.resize(4096);
    const int error = file.read(std::as_writable_bytes(std::span(start)), got);
    start.resize(got);
    return error;
}

// Gives the new file the old file's permissions, unless it is private, and as root also the owner. A private file gets
// the owner only in a folder of the same owner. Fails if the new file has become a link or belongs to another user.
static int keepPermissions(const std::string& from, const std::string& to, bool isPrivate)
{
    struct stat status, made;
    // Without an old file there is nothing to take over, and the new one keeps the permissions
    // from its creation.
    if (stat(from.c_str(), &status) != 0) return errno == ENOENT ? 0 : errno;
    if (isPrivate && !isOfFolder(status, from)) return 0;
    // O_NOFOLLOW refuses a link. The checks and changes below go through this handle, so they
    // concern one and the same file even if the path is changed meanwhile.
    const int file = ::open(to.c_str(), O_RDONLY | O_NOFOLLOW | O_CLOEXEC);
    if (file < 0) return errno;
    int error = resultOf(fstat(file, &made));
    // More than one link means that the file can also be reached under another name.
    if (!error && (made.st_nlink != 1 || (made.st_uid != geteuid() && made.st_uid != status.st_uid))) error = EPERM;
    // The owner comes before the permissions, because a change of owner can clear the set-user-ID
    // and set-group-ID bits.
    if (!error && geteuid() == 0) error = resultOf(fchown(file, status.st_uid, status.st_gid));
    if (!error && !isPrivate) error = resultOf(fchmod(file, status.st_mode & 07777));
    ::close(file);
    return error;
}

// Writes the file that will replace another one. Permissions are set before the content, so that a private file is
// never open to others.
static int writeInstead(const std::string& path, const std::string& replaced, std::string_view content, unsigned mode)
{
    File file;
    // Clears away what an interrupted run may have left, since the exclusive open refuses an
    // existing file.
    if (const int error = fileRemove(path); error && error != ENOENT) return error;
    if (const int error = file.open(path, fileWrite | fileCreate | fileExclusive | mode)) return error;
    if (const int error = keepPermissions(replaced, path, mode & filePrivate)) return error;
    if (const int error = file.write(std::as_bytes(std::span(content)))) return error;
    // Must come before the caller's rename. Otherwise a crash could leave the target's name on a
    // file without its content.
    if (const int error = file.sync()) return error;
    return file.close();
}

// realpath fails if the last part does not exist yet. Then the folder is resolved and the last
// part added: if "/link" leads to "/data", "/link/new" becomes "/data/new".
std::string fileResolve(const std::string& path)
{
    char real[PATH_MAX];
    if (realpath(path.c_str(), real)) return real;
    const std::string folder = folderOf(path);
    if (folder == path) return path;
    return (folder == "/" ? "" : fileResolve(folder)) + "/" + path.substr(path.rfind('/') + 1);
}

// Devices and pipes must not be replaced.
static bool isSpecial(const std::string& path)
{
    struct stat status;
    return stat(path.c_str(), &status) == 0 && !S_ISREG(status.st_mode);
}

// Writes in place, without a sync. An error of the write goes before one of the close.
static int writeInto(const std::string& path, std::string_view content, unsigned mode)
{
    File file;
    if (const int error = file.open(path, fileWrite | mode)) return error;
    const int error = file.write(std::as_bytes(std::span(content)));
    const int rc = file.close();
    return error ? error : rc;
}

static constexpr std::string_view unfinished = ".new";

int fileReplace(const std::string& path, std::string_view content, unsigned mode)
{
    // A link is followed, so that the file it leads to is replaced and the link itself stays.
    const std::string target = fileResolve(path);
    if (isSpecial(target)) return writeInto(target, content, mode);
    // For "/x/a" thread 7 writes "/x/a.7.new", so threads do not disturb each other. It lies in
    // the target's folder because a rename cannot cross file systems.
    std::string other = target + "." + std::to_string(threadNumber());
    other += unfinished;
    int error = writeInstead(other, path, content, mode); // not `target`: a link's own folder decides on the owner
    // The rename swaps the files in one step: whoever opens the target gets the whole old or the
    // whole new content.
    if (!error) error = fileRename(other, target);
    if (error) (void)fileRemove(other);
    return error;
}

// Removes what an interrupted fileReplace has left. It must not run during a fileReplace of the
// same path, whose file it would take away.
void fileRemoveUnfinished(const std::string& path)
{
    const std::string target = fileResolve(path), start = target.substr(target.rfind('/') + 1) + ".";
    std::vector<std::string> names;
    (void)folderList(folderOf(target), names);
    for (const std::string& name : names) {
        if (!name.starts_with(start) || !name.ends_with(unfinished)) continue;
        const std::size_t digits = name.find_first_not_of("0123456789", start.size());
        // For "a", the name "a.7.new" has its first non-digit at 3, which is beyond 2, and 3 + 4
        // is its length of 7. "a.b.new" has no digits and "a.7.x.new" has more after them, so both
        // stay.
        if (digits > start.size() && digits + unfinished.size() == name.size())
            (void)fileRemove(folderOf(target) + "/" + name);
    }
}

int fileRemove(const std::string& path) { return resultOf(fileCalls().remove(path.c_str())); }

// An error from a folder's sync comes after the rename, which has then taken place. The folder
// that gains the name is synced first, so that a crash in between does not lose both names.
int fileRename(const std::string& from, const std::string& to)
{
    if (fileCalls().rename(from.c_str(), to.c_str()) != 0) return errno;
    if (const int error = folderSync(folderOf(to))) return error;
    return folderOf(from) == folderOf(to) ? 0 : folderSync(folderOf(from));
}

int folderMake(const std::string& path)
{
    if (folderExists(path)) return 0;
    const std::string parent = folderOf(path);
    // Makes the missing parents first, from the top down.
    if (const int error = parent == path ? 0 : folderMake(parent)) return error;
    // With 0711 others can pass through the folder but not list it.
    if (mkdir(path.c_str(), 0711) == 0) return folderSync(parent);
    // Someone else may have made the folder since the check above.
    return errno == EEXIST && folderExists(path) ? 0 : errno;
}

namespace
{
struct FolderClose {
    void operator()(DIR* folder) const { closedir(folder); }
};
} // namespace

int folderList(const std::string& path, std::vector<std::string>& names)
{
    names.clear();
    const std::unique_ptr<DIR, FolderClose> folder(opendir(path.c_str()));
    if (!folder) return errno;
    // readdir returns null at the end and on an error alike; only errno tells them apart, so it
    // must be 0 before.
    errno = 0;
    while (const dirent* entry = readdir(folder.get()))
        if (const std::string_view name = entry->d_name; name != "." && name != "..") names.emplace_back(name);
    std::sort(names.begin(), names.end());
    return errno;
}

int folderFreeBytes(const std::string& path, std::uint64_t& bytes)
{
    struct statvfs space;
    if (fileCalls().space(path.c_str(), &space) != 0) return errno;
    // f_bavail leaves out the reserve for root, and it counts in units of f_frsize, not of
    // f_bsize.
    bytes = static_cast<std::uint64_t>(space.f_bavail) * space.f_frsize;
    return 0;
}

// Links are followed, so a link that leads nowhere is of neither kind. Everything else that is no
// folder counts as a file, devices and pipes too.
static bool isOfKind(const std::string& path, bool folder)
{
    struct stat status;
    return stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode) == folder;
}

bool fileExists(const std::string& path) { return isOfKind(path, false); }

bool fileIsOpenToOthers(const std::string& path)
{
    struct stat status;
    // Looks only at the rights of others to read or write; those of the group do not count.
    return stat(path.c_str(), &status) == 0 && S_ISREG(status.st_mode) && status.st_mode & (S_IROTH | S_IWOTH);
}

bool folderExists(const std::string& path) { return isOfKind(path, true); }

std::string folderCurrent()
{
    char path[PATH_MAX];
    return getcwd(path, sizeof path) ? path : "";
}

std::string folderOfProgram()
{
    char path[PATH_MAX];
    const ssize_t size = readlink("/proc/self/exe", path, sizeof path);
    // readlink adds no final zero, so the size sets the end. If it fails, the empty path gives
    // ".".
    return folderOf(std::string(path, size > 0 ? static_cast<std::size_t>(size) : 0));
}

std::string fileErrorText(int error)
{
    const char* const text = strerrordesc_np(error);
    // Numbers that the system does not know have no text and are shown as digits.
    return text ? text : "Error " + std::to_string(error);
}
