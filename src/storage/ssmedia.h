// Where a sequential volume is on its way out of the building or back, for whoever sends it there.
#pragma once

#include "storage/ss.h"

// The library of a volume has it, or has it no longer, or gets it back. Fixed: stored and shown.
enum class SsMediaPlace : std::uint16_t { inLibrary = 8, outside = 9, checkin = 11 };
inline constexpr SsRc ssVolOutside = static_cast<SsRc>(166); // an empty scratch volume: it stays in its pool

struct SsMedia {
    std::uint16_t state = 0; // 0: it is on no journey
    Date since{};            // or none
};
[[nodiscard]] SsRc ssGetMedia(tmTxnDesc* txn, std::uint32_t volume, SsMedia& media); // ssNoVol
