// Reclamation: sequential volumes with little data that is still needed are emptied.
#pragma once

#include <optional>

#include "movement/poolrun.h"

struct ReclamationRequest : PoolWork {
    std::uint32_t threshold = 0;                 // reclaimable percentage of a volume; 0: as the pool says
    std::optional<std::uint32_t> offsiteLimit{}; // most offsite volumes to be reclaimed; null: as the pool says
};
// Begins to reclaim volumes of a pool. bfReclaiming, bfMigrating: the pool is busy. bfNotFound: no volume reaches the
// threshold. bfNotReclaimed: the pool has reclamation switched off. With `waits` the result is that of the whole run.
[[nodiscard]] BfRc bfBeginStgPoolReclamation(const ReclamationRequest& request);
