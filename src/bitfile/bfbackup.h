// How far a volume's data has been copied to another pool.
#pragma once

#include "bitfile/bf.h"
#include "db/table.h"

struct BfVolumePlace {
    std::uint32_t start = 0, offset = 0;
    friend auto operator<=>(const BfVolumePlace&, const BfVolumePlace&) = default;
};
struct BackupOptimization {
    std::uint32_t volume = 0;
    std::int32_t pool = 0; // the pool with the copies
    std::uint32_t start = 1, offset = 0;
};
extern const Table<BackupOptimization> backupOptimizations;

// Read and record the place where the next backup of the volume begins. Only one process at a time calls these
// functions for a volume and a pool.
[[nodiscard]] BfRc afGetBackupOptimization(std::uint32_t volume, std::int32_t pool, BfVolumePlace& place);
[[nodiscard]] BfRc afCheckSetBackupOptimization(std::uint32_t volume, std::int32_t pool, const BfVolumePlace& place);
// Remembers how far a disk pool has been copied to a copy pool. A backup constructs it before it looks for bitfiles to
// copy, and calls succeeded() at a successful end.
class DfBackup
{
public:
    DfBackup(std::int32_t pool, std::int32_t copyPool);
    ~DfBackup();
    DfBackup(const DfBackup&) = delete;
    DfBackup& operator=(const DfBackup&) = delete;
    void succeeded(std::uint64_t missing) const; // `missing`: the first bitfile that could not be copied

    const std::pair<std::int32_t, std::int32_t> pools;
    std::uint64_t first = 0;             // the first bitfile that may lack a copy
    std::uint64_t newcomer = UINT64_MAX; // the first bitfile the backup may miss; guarded by the mutex of dfcopied.cpp
};
// The next backup examines the whole volume again. `pool` 0: backups into any pool.
[[nodiscard]] BfRc bfResetBackupOptimization(TmTxnDesc* txn, std::uint32_t volume, std::int32_t pool);
