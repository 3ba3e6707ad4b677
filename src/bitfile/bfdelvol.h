// Single copies of bitfiles, for whoever takes everything off a volume.
#pragma once

#include "bitfile/bf.h"

// One that a pool still has of what has migrated to another. bfNotFound.
[[nodiscard]] BfRc bfDeleteCachedCopy(tmTxnDesc* txn, std::int32_t pool, std::uint64_t id);
// One in a copy pool; the objects stay. bfNotFound.
[[nodiscard]] BfRc bfDeleteBitfileCopy(tmTxnDesc* txn, std::int32_t pool, std::uint64_t id);
