// Deletes single copies of bitfiles, and emptied volumes.
#pragma once

#include "bitfile/bf.h"
#include "storage/ss.h"

// Deletes the cached copy of a migrated bitfile. bfInUse: other pools lack readable copies of some of its files. With
// `isOrdered`, the copy is deleted anyway.
[[nodiscard]] BfRc bfDeleteCachedCopy(TmTxnDesc* txn, std::int32_t pool, std::uint64_t id, bool isOrdered = false);
// Deletes a copy in a copy pool or active-data pool. bfRetained: one of its objects must be kept.
[[nodiscard]] BfRc bfDeleteBitfileCopy(TmTxnDesc* txn, std::int32_t pool, std::uint64_t id);

// Deletes a volume without bitfiles, or finds it deleted. Tries for some seconds while others use the volume, or are
// deleting its last data. ssVolHasData: usually its deleted data awaits shredding.
[[nodiscard]] SsRc bfDeleteEmptyVolume(const PoolVolume& volume);
