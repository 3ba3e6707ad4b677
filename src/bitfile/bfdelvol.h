// Single copies of bitfiles, for whoever takes everything off a volume.
#pragma once

#include "bitfile/bf.h"

// The copy that a disk pool has kept of a migrated bitfile. bfNotFound; bfInUse: it is needed, since no other pool
// gives all of its files. Ordered, it goes all the same.
[[nodiscard]] BfRc bfDeleteCachedCopy(tmTxnDesc* txn, std::int32_t pool, std::uint64_t id, bool isOrdered = false);
// One in a copy pool; the objects stay. bfNotFound, bfRetained.
[[nodiscard]] BfRc bfDeleteBitfileCopy(tmTxnDesc* txn, std::int32_t pool, std::uint64_t id);
