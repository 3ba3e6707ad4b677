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
// Lists the restores that run or can be continued. False: the list could not be made.
[[nodiscard]] bool admReadRestores(std::vector<AdmRestore>& restores);
