// Expiration of other servers' volumes, which are stored here as archives in filespaces of their own. A server marks
// volumes that it no longer needs; they are kept for the filespace's grace period.
#pragma once

#include "inventory/im.h"

class ProcStatus;

struct ImForeignFs {
    std::uint32_t node = 0, fs = 0;
    std::uint32_t graceDays = 0;
};
struct ImForeignCounts {
    std::uint64_t examined = 0, deleted = 0;
    std::uint32_t errors = 0;
};
[[nodiscard]] ImRc expireVirtualVolumeData(const ImForeignFs& in, Date now, const ProcStatus& status,
                                           ImForeignCounts& counts);
