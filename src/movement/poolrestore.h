// The restore of a pool, or of some of its volumes: what is lost there is written anew from the copies that copy pools
// have. A bad copy goes in the transaction in which the good one comes.
#pragma once

#include "movement/poolrun.h"
#include "storage/sstables.h"

struct PoolRestoreRequest : PoolWork {
    std::vector<PoolVolume> volumes{}; // whose files come back; none: damaged files and all on destroyed volumes
    std::string copyPool{};            // that has the copies; empty: any
    bool isInActivePools = false;      // this is an active-data pool, or any of them
    std::string newPool{};             // where they go; empty: the pool itself
    std::uint32_t processes = 1;
    bool isPreview = false; // only tells what would be restored, and what is needed for it
};
// bfRestoring. With `waits` any other result tells why not all was restored, after a message.
[[nodiscard]] BfRc bfBeginStgPoolRestore(const PoolRestoreRequest& request);
