// Single copies of bitfiles, for whoever takes everything off a volume.
#pragma once

#include "bitfile/bf.h"

// One that a pool still has of what has migrated to another. bfNotFound.
[[nodiscard]] BfRc bfDeleteCachedCopy(tmTxnDesc* txn, std::int32_t pool, std::uint64_t id);
// bfRetained: an archive in it must be kept, with all its copies. Nobody knows which one will be the last.
[[nodiscard]] BfRc bfCheckRetention(tmTxnDesc* txn, std::uint64_t id);
// One in a copy pool; the objects stay. bfNotFound, bfRetained.
[[nodiscard]] BfRc bfDeleteBitfileCopy(tmTxnDesc* txn, std::int32_t pool, std::uint64_t id);
