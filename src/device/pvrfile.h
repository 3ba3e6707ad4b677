// Volumes that are files, wherever these lie.
#pragma once

#include "device/pvr.h"

struct PvrFilePlace {
    std::string path{};
    const char* deviceType = "";
    bool isCutWhenEmpty = false; // when nothing that it holds counts, its room is given back first
};
[[nodiscard]] PvrRc pvrOpenFile(const PvrRequest& request, const PvrFilePlace& place,
                                std::unique_ptr<PvrVolume>& volume); // after a message when it fails
std::string_view pvrFileAttributes();
std::uint64_t pvrBlocksInFile(std::string_view position); // in front of it
std::string pvrMoveInFile(std::string_view position, std::int64_t blocks);
