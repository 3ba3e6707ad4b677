// Restore of a pool, or of some of its volumes: lost files are written anew from copies in other pools.
#pragma once

#include "movement/poolrun.h"
#include "storage/sstables.h"

struct PoolRestoreRequest : PoolWork {
    std::vector<PoolVolume> volumes{}; // to be restored; none: damaged files, and all files on destroyed volumes
    std::string copyPool{};            // the pool with the copies; empty: any copy pool
    bool isInActivePools = false;      // takes the copies from active-data pools
    std::string newPool{};             // destination; empty: the pool itself
    std::uint32_t processes = 1;
    bool isPreview = false; // only reports what would be restored
};
// Begins to restore a pool; with `waits`, returns the whole run's result. bfRestoring: another process restores it.
[[nodiscard]] BfRc bfBeginStgPoolRestore(const PoolRestoreRequest& request);
