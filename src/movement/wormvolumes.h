// Prepares the reclamation of pools that keep their volumes under retention: deletes empty volumes whose retention has
// ended, and extends the retention of volumes that hold too much data to be reclaimed.
#pragma once

#include "movement/poolrun.h"

// Prepares the pool of `work`, if its volumes are under retention. `threshold` 0: as the pool says.
[[nodiscard]] BfRc bfPrepareWormVolumes(const PoolWork& work, std::uint32_t threshold, std::uint32_t& deleted);
