// The backup of a pool: what a copy pool does not have yet is copied there.
#pragma once

#include "movement/poolrun.h"

struct PoolBackupRequest : PoolWork {
    std::string copyPool{};
    std::uint32_t processes = 1; // at most
    bool isPreview = false;      // only tells how much would be copied
};
// bfCopying, bfNotFound: the pool holds nothing. With `waits` any other result tells why not all was done, after a
// message.
[[nodiscard]] BfRc bfBeginStgPoolBackup(const PoolBackupRequest& request);
