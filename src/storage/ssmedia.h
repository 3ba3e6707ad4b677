// Where a sequential volume is on its way out of the building or back, for whoever sends it there.
#pragma once

#include "storage/ss.h"

struct SsMedia {
    std::uint16_t state = 0; // 0: it is on no journey
    Date since{};            // or none
};
[[nodiscard]] SsRc ssGetMedia(tmTxnDesc* txn, std::uint32_t volume, SsMedia& media); // ssNoVol
