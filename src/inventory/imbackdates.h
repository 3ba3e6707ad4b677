// Checks the deactivation dates of inactive versions. A version is deactivated when the next one is stored, or earlier,
// when the file is deleted.
#pragma once

#include "inventory/im.h"

class ProcStatus;

struct ImDateCounts {
    std::uint32_t versions = 0, wrong = 0;
};
// Checks a node's versions. With `fixes`, wrong dates are replaced by the date on which the next version was stored.
[[nodiscard]] ImRc imCheckBackupDates(std::uint32_t node, bool fixes, ProcStatus& status, ImDateCounts& counts);
