// The file systems in which folders lie.
#pragma once

#include <cstdint>
#include <string>

struct FileSystem {
    std::uint64_t totalBytes = 0, freeBytes = 0;
    std::string name{}; // the folder where it begins
};
[[nodiscard]] int fileSystemOf(const std::string& folder, FileSystem& system); // 0 or the system's error number
