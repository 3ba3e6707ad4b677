// The running and restartable restores, with names for display.
#pragma once

#include <string>
#include <vector>

#include "inventory/imrestore.h"

struct AdmRestore {
    RestoreSession row{};
    std::string nodeName{}, fsName{}, fileSpec{};
    std::int64_t minutes() const;
    std::string state() const;
};
// Reads all restores, except those of deleted nodes or filespaces. False: the restores cannot be read.
[[nodiscard]] bool admReadRestores(std::vector<AdmRestore>& restores);
