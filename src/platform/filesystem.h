// File systems. An int is 0 or the system's error number.
#pragma once

#include <cstdint>
#include <string>

struct FileSystem {
    std::uint64_t totalBytes = 0, freeBytes = 0;
    std::string name{}; // the mount point
};
[[nodiscard]] int fileSystemOf(const std::string& folder, FileSystem& system);
bool folderIsWritable(const std::string& folder);
bool folderIsOwn(const std::string& folder); // belongs to this program's user

// Removes a file piece by piece, since many file systems block all syncs while they free a large file.
[[nodiscard]] int fileRemoveInPieces(const std::string& path);
void fileForgetCached(const std::string& path);
bool fileIsSpecial(const std::string& path);            // exists and is no regular file
std::uint64_t folderChangedAt(const std::string& path); // when a name was last added or removed; 0: no such folder
