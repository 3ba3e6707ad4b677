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
// The same for disk pools, until the server ends. It begins before the backup looks for what it has to copy; one that
// is refused, or does not end well, changes nothing for the others.
class DfBackup
{
public:
    DfBackup(std::int32_t pool, std::int32_t copyPool);
    ~DfBackup();
    DfBackup(const DfBackup&) = delete;
    DfBackup& operator=(const DfBackup&) = delete;
    void succeeded(std::uint64_t missing) const; // the first one that could not be copied

    const std::pair<std::int32_t, std::int32_t> pools;
    std::uint64_t first = 0;             // bitfile that may lack a copy
    std::uint64_t newcomer = UINT64_MAX; // the first one since; guarded with all that is known of copies
};
// The next backup looks at all of the volume again. 0: into whatever pool.
[[nodiscard]] BfRc bfResetBackupOptimization(tmTxnDesc* txn, std::uint32_t volume, std::int32_t pool);
