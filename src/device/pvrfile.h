// Volumes that are files, wherever these lie.
#pragma once

#include "device/pvr.h"

extern const PvrTypeRow pvrSharedFileType; // in libraries that another server has

struct PvrFilePlace {
    std::string path{};
    const char* deviceType = "";
    std::uint64_t capacity = 0; // of the medium, for writing from the beginning; 0: see the class
    std::uint32_t server = 0;   // written into each block
};
[[nodiscard]] PvrRc pvrOpenFile(const PvrRequest& request, const PvrFilePlace& place,
                                std::unique_ptr<PvrVolume>& volume); // after a message when it fails
bool pvrIsFileVolume(const std::string& path);                // whether a server has written it, or it is still empty
void pvrCutFile(const std::string& path, std::uint64_t most); // cuts the file of a volume without data to so many bytes
std::string_view pvrFileAttributes();
std::uint64_t pvrBlocksInFile(std::string_view position); // before this position
std::string pvrMoveInFile(std::string_view position, std::int64_t blocks);
