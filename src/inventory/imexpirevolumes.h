// The volumes that other servers keep here, as archives in filespaces of their own. Such a server marks what it no
// longer needs; that stays for the days of grace which the filespace tells, so that the server can think better of it.
#pragma once

#include "inventory/im.h"

class procStatus;

struct ImForeignFs {
    std::uint32_t node = 0, fs = 0;
    std::uint32_t graceDays = 0;
};
struct ImForeignCounts {
    std::uint64_t examined = 0, deleted = 0;
    std::uint32_t errors = 0;
};
// Ends early when the process is cancelled.
[[nodiscard]] ImRc ExpireVirtualVolumeData(const ImForeignFs& in, Date now, const procStatus& status,
                                           ImForeignCounts& counts);
