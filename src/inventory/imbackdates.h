// When old versions of backups were deactivated: each when the next one took its place, or earlier, when its file was
// gone. Policy counts the days from there, so that a wrong date keeps a version too long, or not long enough.
#pragma once

#include "inventory/im.h"

class procStatus;

struct ImDateCounts {
    std::uint32_t versions = 0, wrong = 0; // old ones
};
// Examines a node, and with `fixes` gives the wrong ones the date on which the next version was stored. Each file in a
// transaction of its own. imCancelled, imLockConflict, ...
[[nodiscard]] ImRc imCheckBackupDates(std::uint32_t node, bool fixes, procStatus& status, ImDateCounts& counts);
