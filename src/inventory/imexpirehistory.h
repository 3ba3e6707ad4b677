// Deletes old database backups and recovery plans that are stored on other servers. A series of backups is deleted or
// kept as a whole; the newest series and the newest plan are always kept.
#pragma once

#include "inventory/im.h"

class outStreamDesc;
class procStatus;

struct ImHistoryCounts {
    std::uint32_t examined = 0, backups = 0, plans = 0, errors = 0; // numbers of volumes
};
// After a failure, or when the process is cancelled, nothing is deleted.
[[nodiscard]] ImRc ExpireVolumeHistory(Date now, const procStatus& status, outStreamDesc* out, ImHistoryCounts& counts);
