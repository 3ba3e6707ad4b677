// File systems: free space, kind of file, and how to remove large files. An int is 0 or the system's error number.
#pragma once

#include <cstdint>
#include <string>

struct FileSystem {
    std::uint64_t totalBytes = 0, freeBytes = 0;
    std::string name{}; // the mount point
};
[[nodiscard]] int fileSystemOf(const std::string& folder, FileSystem& system);
bool folderIsWritable(const std::string& folder); // for this program's user
bool folderIsOwn(const std::string& folder);      // belongs to this program's user

// Removes a file piece by piece, since many file systems block all syncs while they free a large file. A file that is
// open elsewhere is removed at once.
[[nodiscard]] int fileRemoveInPieces(const std::string& path);
void fileForgetCached(const std::string& path); // drops the file from the page cache: the next read is from the disk
bool fileIsSpecial(const std::string& path);    // exists and is no regular file: a device, a pipe, a folder
std::uint64_t folderChangedAt(const std::string& path); // when a name was last added or removed; 0: no such folder
