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
// Lists the clients' restores that run or can be continued. Restores of deleted nodes and filespaces are left out.
// False: the list could not be made.
[[nodiscard]] bool admReadRestores(std::vector<AdmRestore>& restores);
