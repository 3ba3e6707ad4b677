// The file systems in which folders lie, and how to be easy on them. Results are 0 or the system's error number.
#pragma once

#include <cstdint>
#include <string>

struct FileSystem {
    std::uint64_t totalBytes = 0, freeBytes = 0;
    std::string name{}; // the folder where it begins
};
[[nodiscard]] int fileSystemOf(const std::string& folder, FileSystem& system);
bool folderIsWritable(const std::string& folder); // for this program's user
bool folderIsOwn(const std::string& folder);      // it belongs to him

// Removes a large file. While a file system frees the room of one, it often keeps everybody from forcing anything to
// the disk; so this happens in pieces, unless somebody else still has the file.
[[nodiscard]] int fileRemoveInPieces(const std::string& path);
void fileForgetCached(const std::string& path);         // the next reader gets it from the disk, not from memory
bool fileIsSpecial(const std::string& path);            // it exists and is no ordinary file: a device, a pipe, a folder
std::uint64_t folderChangedAt(const std::string& path); // when a file in it got or lost its name; 0: no such folder
