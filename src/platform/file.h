// Files. Results are 0 or the system's error number, never a short count: a read that ends early says how much it
// got, a write is whole or an error. Files can be made to fail by a test (platform/filefaults.h).
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

enum FileMode : unsigned {
    fileRead = 1,
    fileWrite = 2,
    fileCreate = 4,    // made when it does not exist
    fileExclusive = 8, // with fileCreate: fails when it exists
    fileTruncate = 16,
    fileAppend = 32,  // write() adds at the end, also when others do
    fileDirect = 64,  // past the page cache where it can; buffers, offsets and lengths are multiples of 4096
    fileShared = 128, // with fileCreate: others may read it, too
    // With fileExclusive: the first sync() gives it its name, or answers EEXIST. Whoever is killed before leaves
    // nothing, unless the file system has no files without names.
    fileUnnamed = 256,
    // For what this user alone may read. EPERM: it is a pipe, or was there and belongs neither to him nor to the owner
    // of its folder. fileReplace keeps no other owner, and no permissions.
    filePrivate = 512,
};

class File
{
public:
    File() = default;
    ~File();
    File(File&& other) noexcept;
    File& operator=(File&& other) noexcept;

    [[nodiscard]] int open(const std::string& path, unsigned mode);
    [[nodiscard]] int close(); // an error here can mean lost data; the destructor only closes
    bool isOpen() const { return handle >= 0; }
    const std::string& path() const { return itsPath; }
    bool hasName() const { return !isUnnamed; }

    // From and at the file's position. A read gets less than the buffer only at the end of the file.
    [[nodiscard]] int read(std::span<std::byte> buffer, std::size_t& got);
    [[nodiscard]] int write(std::span<const std::byte> data);
    [[nodiscard]] int seek(std::uint64_t offset);

    // Anywhere, by any number of threads at once; the position stays.
    [[nodiscard]] int readAt(std::uint64_t offset, std::span<std::byte> buffer, std::size_t& got);
    [[nodiscard]] int writeAt(std::uint64_t offset, std::span<const std::byte> data);
    // The same with a stretch of the file that lies in several buffers.
    [[nodiscard]] int readAt(std::uint64_t offset, std::span<const std::span<std::byte>> buffers, std::size_t& got);
    [[nodiscard]] int writeAt(std::uint64_t offset, std::span<const std::span<const std::byte>> data);

    void setDirect(bool isDirect); // from now on as with fileDirect, or not

    // Takes the file for this process until it is closed; false: another one has it.
    [[nodiscard]] bool lock();

    [[nodiscard]] int size(std::uint64_t& bytes) const; // of a block device too
    [[nodiscard]] int resize(std::uint64_t bytes);      // cuts, or extends with a hole
    [[nodiscard]] int allocate(std::uint64_t bytes); // extends with real space: a later write cannot find the disk full
    void punch(std::uint64_t from, std::uint64_t to); // the disk gets the whole pages between them back, where it can
    [[nodiscard]] int makePrivate();                  // one that existed: only the owner may read it from now on
    bool isOfFolder() const;                          // both have the same owner
    // Whoever writes much calls this after every few megabytes, so that the disk does not begin with sync() only. When
    // others use the disk, too, he waits until all up to some place is there: their syncs would have to wait for all
    // that he has begun.
    void beginSync(std::uint64_t waitsUpTo = 0);
    [[nodiscard]] int sync(); // data, size and name are on the disk when this returns 0; once failed, it always fails

private:
    int handle = -1;
    std::string itsPath;
    bool isUnnamed = false;
    std::atomic<int> syncError{0}; // what is on the disk after a failed sync is unknown, even if a second one succeeds
    std::atomic<bool> nameUnsynced{false}; // the file may be new in its folder
};

// For what nobody needs after this process: it has no name, and is gone when it is closed. The folder ends in "/".
[[nodiscard]] int fileOpenTemporary(const std::string& folder, File& file);
[[nodiscard]] int fileReadAll(const std::string& path, std::string& content);
// Its first 4 KB; nothing of what is not there, or is a pipe or the like.
[[nodiscard]] int fileReadStart(const std::string& path, std::string& start);
// Whole or not at all, also after a power failure. The file keeps its owner and permissions; the mode counts for a new
// one.
[[nodiscard]] int fileReplace(const std::string& path, std::string_view content, unsigned mode = 0);
// What that has left beside the file when its process was killed. Nobody may be replacing the file now.
void fileRemoveUnfinished(const std::string& path);
[[nodiscard]] int fileRemove(const std::string& path);
[[nodiscard]] int fileRename(const std::string& from, const std::string& to); // the new name lasts when this returns 0
std::string folderOf(const std::string& path);                                // the part before the last "/"
[[nodiscard]] int folderMake(const std::string& path); // with its parents; one that exists is no error
[[nodiscard]] int folderList(const std::string& path, std::vector<std::string>& names); // sorted, without "." and ".."
[[nodiscard]] int folderFreeBytes(const std::string& path, std::uint64_t& bytes);
bool fileExists(const std::string& path);
bool fileIsOpenToOthers(const std::string& path); // other users of the machine can read or change it
std::string fileResolve(const std::string& path); // one name for each file, be it there or not: without links and dots
bool folderExists(const std::string& path);
std::string folderCurrent();          // where relative names begin; empty when it is gone
std::string folderOfProgram();        // where the running program lies
std::string fileErrorText(int error); // the system's text for an error number
