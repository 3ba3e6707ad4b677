// Deletes single copies of bitfiles, for commands that empty a volume.
#pragma once

#include "bitfile/bf.h"

// Deletes the cached copy of a migrated bitfile. Unless `isOrdered`, answers bfInUse if other pools do not have all of
// its files.
[[nodiscard]] BfRc bfDeleteCachedCopy(tmTxnDesc* txn, std::int32_t pool, std::uint64_t id, bool isOrdered = false);
// Deletes a copy in a copy pool or active-data pool; the objects remain. bfNotFound, bfRetained.
[[nodiscard]] BfRc bfDeleteBitfileCopy(tmTxnDesc* txn, std::int32_t pool, std::uint64_t id);
