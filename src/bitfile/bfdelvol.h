// Deletes single copies of bitfiles.
#pragma once

#include "bitfile/bf.h"

// Deletes the cached copy of a migrated bitfile. bfInUse: other pools lack readable copies of some of its files. With
// `isOrdered`, the copy is deleted anyway.
[[nodiscard]] BfRc bfDeleteCachedCopy(tmTxnDesc* txn, std::int32_t pool, std::uint64_t id, bool isOrdered = false);
// Deletes a copy in a copy pool or active-data pool. bfRetained: one of its objects must be kept.
[[nodiscard]] BfRc bfDeleteBitfileCopy(tmTxnDesc* txn, std::int32_t pool, std::uint64_t id);
