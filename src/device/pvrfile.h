// Volumes that are files: in directories, on removable media, or in a library of another server.
#pragma once

#include "device/pvr.h"

extern const PvrTypeRow pvrSharedFileType; // FILE volumes in libraries of another server

struct PvrFilePlace {
    std::string path{};
    const char* deviceType = "";
    std::uint64_t capacity = 0; // of an emptied removable medium; 0: the device class has the limit
    std::uint32_t server = 0;   // installation id, written into each block
};
[[nodiscard]] PvrRc pvrOpenFile(const PvrRequest& request, const PvrFilePlace& place,
                                std::unique_ptr<PvrVolume>& volume); // errors are reported
bool pvrIsFileVolume(const std::string& path);                // whether a server has written the file, or it is empty
void pvrCutFile(const std::string& path, std::uint64_t most); // cuts the file of a volume without data to `most` bytes
std::string_view pvrFileAttributes();
std::uint64_t pvrBlocksInFile(std::string_view position); // the number of blocks before the position
std::string pvrMoveInFile(std::string_view position, std::int64_t blocks);
