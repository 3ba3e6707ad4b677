// Database backups and recovery plans on other servers, which nobody takes out of a library and puts back: they go by
// themselves when they are old. A series of backups goes as a whole or stays as a whole, and the newest one always
// stays, as does the newest plan.
#pragma once

#include "inventory/im.h"

class outStreamDesc;
class procStatus;

struct ImHistoryCounts {
    std::uint32_t examined = 0, backups = 0, plans = 0, errors = 0; // volumes
};
// Deletes nothing when the process is cancelled, or after a failure, which has been told.
[[nodiscard]] ImRc ExpireVolumeHistory(Date now, const procStatus& status, outStreamDesc* out, ImHistoryCounts& counts);
