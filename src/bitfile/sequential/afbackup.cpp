// How far the volumes of sequential pools have copies in other pools.
#include "bitfile/bfbackup.h"

#include "bitfile/bf_private.h"

namespace
{
struct BackupOptimization {
    std::uint32_t volume = 0;
    std::int32_t pool = 0; // that has the copies
    std::uint32_t start = 1, offset = 0;
};
const Table<BackupOptimization> backupOptimizations{
    "AF.Backup.Optimization",
    2,
    {&BackupOptimization::volume, &BackupOptimization::pool, &BackupOptimization::start, &BackupOptimization::offset}};
} // namespace

static BfRc AfLockBackupOptimization(tmTxnDesc* txn)
{
    static constexpr std::uint32_t lock = 48060; // fixed
    return tmLock(HERE, txn, lock, 0, {}, LockMode::exclusive) ? bfLockConflict : bfOk;
}

BfRc bfResetBackupOptimization(tmTxnDesc* txn, std::uint32_t volume, std::int32_t pool)
{
    if (const BfRc refused = AfLockBackupOptimization(txn)) return refused;
    int rc;
    std::vector<BackupOptimization> rows;
    for (const BackupOptimization& row : backupOptimizations.scan(txn, rc, volume))
        if (!pool || row.pool == pool) rows.push_back(row);
    if (rc) return bfTableRc(HERE, rc, DIAG_TB_FETCH, backupOptimizations);
    for (const BackupOptimization& row : rows)
        if (const BfRc failed = bfRemove(txn, backupOptimizations, row)) return failed;
    return bfOk;
}
