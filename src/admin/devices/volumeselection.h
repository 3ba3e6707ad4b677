// The operands VOLRANGE and VOLLIST of commands on library volumes.
#pragma once

#include <string>
#include <vector>

#include "command/change.h"
#include "device/mms/mmslibrarywork.h"

// Reads VOLRANGE and VOLLIST.
struct VolumeOperands {
    std::string range{};
    std::vector<std::string> list{};
    std::vector<AdmKeyword> keywords();
    [[nodiscard]] AdmRc read(const AdmCmdDesc& cmd, const std::string& volume, VolumeSelection& selection);
};
