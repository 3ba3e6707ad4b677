// Deletes old database backups and recovery plans that are stored on other servers. The newest series of backups and
// the newest plan are always kept.
#pragma once

#include "inventory/im.h"

class OutStreamDesc;
class ProcStatus;

struct ImHistoryCounts {
    std::uint32_t examined = 0, backups = 0, plans = 0, errors = 0; // numbers of volumes
};
[[nodiscard]] ImRc expireVolumeHistory(Date now, const ProcStatus& status, OutStreamDesc* out, ImHistoryCounts& counts);
