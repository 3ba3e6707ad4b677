// Before a pool is reclaimed that keeps its volumes under retention: those whose time is over go, and those that are
// worth more than that stay for longer.
#pragma once

#include "movement/poolrun.h"

// Of other pools, nothing. Threshold 0: as the pool says.
[[nodiscard]] BfRc BfTidyWormVolumes(const PoolWork& work, std::uint32_t threshold, std::uint32_t& deleted);
