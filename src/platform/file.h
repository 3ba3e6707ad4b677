// Files. Results are 0 or the system's error number.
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
    fileCreate = 4,
    fileExclusive = 8, // with fileCreate: fails when it exists
    fileTruncate = 16,
    fileAppend = 32,  // write() adds at the end
    fileDirect = 64,  // bypasses the page cache if possible; buffers, offsets and lengths are multiples of 4096
    fileShared = 128, // with fileCreate: other users may read it
    // With fileExclusive: the file gets its name at the first sync(), which answers EEXIST when the name exists.
    fileUnnamed = 256,
    // For content that only this user may read. Opening fails with EPERM for a pipe, and for a file that belongs
    // neither to this user nor to its folder's owner.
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
    [[nodiscard]] int close(); // the result matters: an error can mean lost data
    bool isOpen() const { return handle >= 0; }
    const std::string& path() const { return itsPath; }
    bool hasName() const { return !isUnnamed; }

    // Read and write at the file's position. A read gets less than the buffer only at the end of the file.
    [[nodiscard]] int read(std::span<std::byte> buffer, std::size_t& got);
    [[nodiscard]] int write(std::span<const std::byte> data);

    // Read and write at an offset, by any number of threads at once.
    [[nodiscard]] int readAt(std::uint64_t offset, std::span<std::byte> buffer, std::size_t& got);
    [[nodiscard]] int writeAt(std::uint64_t offset, std::span<const std::byte> data);
    [[nodiscard]] int readAt(std::uint64_t offset, std::span<const std::span<std::byte>> buffers, std::size_t& got);
    [[nodiscard]] int writeAt(std::uint64_t offset, std::span<const std::span<const std::byte>> data);

    void setDirect(bool isDirect);

    // Locks the file until it is closed. False: it is locked already.
    [[nodiscard]] bool lock();

    [[nodiscard]] int size(std::uint64_t& bytes) const;
    [[nodiscard]] int resize(std::uint64_t bytes);    // cuts, or extends with a hole
    [[nodiscard]] int allocate(std::uint64_t bytes);  // extends with real space
    void punch(std::uint64_t from, std::uint64_t to); // frees the disk space of whole pages
    [[nodiscard]] int makePrivate();
    bool isOfFolder() const; // file and folder have the same owner
    // Starts writing to the disk. With `waitsUpTo` it first waits until the data up to that offset is written.
    void beginSync(std::uint64_t waitsUpTo = 0);
    [[nodiscard]] int sync(); // 0: data, size and name are on the disk; after one failure it always fails

private:
    int handle = -1;
    std::string itsPath;
    bool isUnnamed = false;
    std::atomic<int> syncError{0}; // after a failed sync the disk's content is unknown
    std::atomic<bool> nameUnsynced{false};
};

// Opens a new file without a name, which is gone when it is closed. `folder` ends in "/".
[[nodiscard]] int fileOpenTemporary(const std::string& folder, File& file);
[[nodiscard]] int fileReadAll(const std::string& path, std::string& content);
// Reads the first 4 KB of a regular file or a block device. `start` is empty when there is no such file.
[[nodiscard]] int fileReadStart(const std::string& path, std::string& start);
// Replaces a file whole or not at all, even if the power fails. An old file's permissions stay; a new one gets `mode`.
[[nodiscard]] int fileReplace(const std::string& path, std::string_view content, unsigned mode = 0);
// Removes temporary files that a killed process has left in fileReplace. The file must not be replaced meanwhile.
void fileRemoveUnfinished(const std::string& path);
[[nodiscard]] int fileRemove(const std::string& path);
[[nodiscard]] int fileRename(const std::string& from, const std::string& to); // the new name lasts when this returns 0
std::string folderOf(const std::string& path);
[[nodiscard]] int folderMake(const std::string& path); // with its parents; an existing folder is no error
[[nodiscard]] int folderList(const std::string& path, std::vector<std::string>& names); // sorted, without "." and ".."
[[nodiscard]] int folderFreeBytes(const std::string& path, std::uint64_t& bytes);
bool fileExists(const std::string& path);
bool fileIsOpenToOthers(const std::string& path); // other users can read or change it
std::string fileResolve(const std::string& path); // the real path, even of a missing file
bool folderExists(const std::string& path);
std::string folderCurrent(); // empty: the folder was deleted
std::string folderOfProgram();
std::string fileErrorText(int error);
