// Volumes that are files, wherever these lie.
#pragma once

#include "device/pvr.h"

extern const PvrTypeRow pvrSharedFileType; // in libraries that another server has

struct PvrFilePlace {
    std::string path{};
    const char* deviceType = "";
    std::uint64_t capacity = 0; // of its medium, when it is written from its beginning; 0: only its class tells that
    std::uint32_t server = 0;   // told in each block
};
[[nodiscard]] PvrRc pvrOpenFile(const PvrRequest& request, const PvrFilePlace& place,
                                std::unique_ptr<PvrVolume>& volume); // after a message when it fails
bool pvrIsFileVolume(const std::string& path); // one that a server has written, or that nobody has written to yet
void pvrCutFile(const std::string& path, std::uint64_t most); // of a volume without data: to so many bytes
std::string_view pvrFileAttributes();
std::uint64_t pvrBlocksInFile(std::string_view position); // in front of it
std::string pvrMoveInFile(std::string_view position, std::int64_t blocks);
