// How far a pool has copies in another pool: what lies before the place on a volume needs none.
#pragma once

#include "bitfile/bf.h"
#include "db/table.h"

struct BfVolumePlace { // on a sequential volume
    std::uint32_t start = 0, offset = 0;
    friend auto operator<=>(const BfVolumePlace&, const BfVolumePlace&) = default;
};
struct BackupOptimization { // of a volume
    std::uint32_t volume = 0;
    std::int32_t pool = 0; // that has the copies
    std::uint32_t start = 1, offset = 0;
};
extern const Table<BackupOptimization> backupOptimizations;

// For one backup of the pool at a time. What it finds out counts only if no copy was lost since it has asked.
[[nodiscard]] BfRc AfGetBackupOptimization(std::uint32_t volume, std::int32_t pool, BfVolumePlace& place);
[[nodiscard]] BfRc AfCheckSetBackupOptimization(std::uint32_t volume, std::int32_t pool, const BfVolumePlace& place);
// The same for disk pools, until the server ends: the first bitfile that may lack a copy. `missing` is the first one that
// could not be copied.
std::uint64_t dfBeginBackup(std::int32_t pool, std::int32_t copyPool);
void dfEndBackup(std::int32_t pool, std::int32_t copyPool, std::uint64_t missing);
// The next backup looks at all of the volume again. 0: into whatever pool.
[[nodiscard]] BfRc bfResetBackupOptimization(tmTxnDesc* txn, std::uint32_t volume, std::int32_t pool);
