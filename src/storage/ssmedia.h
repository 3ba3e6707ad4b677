// The state of a sequential volume that is moved offsite or back.
#pragma once

#include "storage/ss.h"

// Where a volume is. Fixed: stored and shown.
enum class SsMediaPlace : std::uint16_t { inLibrary = 8, outside = 9, checkin = 11 };
inline constexpr SsRc ssVolOutside = static_cast<SsRc>(166); // outside its library: it stays in its pool, even empty

struct SsMedia {
    std::uint16_t state = 0; // a number of SsMediaPlace or DrmMediaState; 0: not being moved
    Date since{};            // may be missing
};
[[nodiscard]] SsRc ssGetMedia(TmTxnDesc* txn, std::uint32_t volume, SsMedia& media); // ssNoVol
