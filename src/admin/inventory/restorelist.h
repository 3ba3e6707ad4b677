// Restores that run or can be taken up again, as people see them.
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
// Without those whose node or filespace has gone meanwhile. False: they cannot be read.
[[nodiscard]] bool admReadRestores(std::vector<AdmRestore>& restores);
