// The table of the places up to which volumes have been copied to other pools. A backup inserts a volume's row before
// it examines the volume. If a copy is lost, the row is deleted, and the next backup examines the whole volume.
#include "bitfile/bfbackup.h"

#include "bitfile/bf_private.h"
#include "bitfile/bfauditdb_private.h"
#include "messages/storage.h"

const Table<BackupOptimization> backupOptimizations{
    "AF.Backup.Optimization",
    2,
    {&BackupOptimization::volume, &BackupOptimization::pool, &BackupOptimization::start, &BackupOptimization::offset}};

// One exclusive lock covers the whole table, not a single volume, and the backup and reset
// functions take it before they read. Without it, a reset could fall between the fetch and the
// update of a backup that is noting its place.
static BfRc afLockBackupOptimization(TmTxnDesc* txn)
{
    return tmLock(HERE, txn, LockType::backupOptimization, 0, {}, LockMode::exclusive) != lockGranted ? bfLockConflict
                                                                                                      : bfOk;
}

// ---- For the backup ------------------------------------------------------------------------------------------------

static BfRc commit(TmTxn& txn) { return txn.end() == tmOk ? bfOk : bfAborted; }

BfRc afGetBackupOptimization(std::uint32_t volume, std::int32_t pool, BfVolumePlace& place)
{
    TmTxn txn(HERE);
    if (const BfRc rc = afLockBackupOptimization(txn)) return rc;
    BackupOptimization row{volume, pool};
    // bfNotFound is no failure here: the row then still has its initial start and offset, and
    // these are what the caller gets as the place.
    const BfRc missing = bfFetch(txn, backupOptimizations, row);
    if (missing && missing != bfNotFound) return missing;
    place = {row.start, row.offset};
    if (!missing) return bfOk;
    VolumeCluster any; // empty and deleted volumes need no row
    if (const TbRc rc = volumeClusters.first(txn, any, volume)) return rc == tbNotFound ? bfOk : bfTableRc(HERE, rc);
    // The row is committed before the volume is examined, because only a row that exists can be
    // deleted by a reset in the meantime. Its absence is how afCheckSetBackupOptimization learns
    // of that.
    const BfRc rc = bfInsert(txn, backupOptimizations, row);
    return rc ? rc : commit(txn);
}

BfRc afCheckSetBackupOptimization(std::uint32_t volume, std::int32_t pool, const BfVolumePlace& place)
{
    TmTxn txn(HERE);
    if (const BfRc rc = afLockBackupOptimization(txn)) return rc;
    BackupOptimization row{volume, pool};
    // No row means that a reset has come since the backup began, or that the volume had nothing on
    // it then. The place is dropped with bfOk, since writing it would hide lost copies from the
    // next backup.
    if (const BfRc rc = bfFetch(txn, backupOptimizations, row)) return rc == bfNotFound ? bfOk : rc;
    if (BfVolumePlace{row.start, row.offset} == place) return bfOk;
    row.start = place.start;
    row.offset = place.offset;
    const TbRc rc = backupOptimizations.update(txn, row, &BackupOptimization::start, &BackupOptimization::offset);
    return rc ? bfTableRc(HERE, rc) : commit(txn);
}

// ---- Lost copies ---------------------------------------------------------------------------------------------------

template <typename Wanted>
static BfRc reset(TmTxnDesc* txn, TableScan<BackupOptimization> scan, const TbRc& rc, const Wanted& isWanted)
{
    // The rows are gathered first, so that the table does not change under its own scan. The scan
    // reports to rc, which therefore counts only after the loop.
    std::vector<BackupOptimization> rows;
    for (const BackupOptimization& row : scan)
        if (isWanted(row)) rows.push_back(row);
    if (rc) return bfTableRc(HERE, rc);
    for (const BackupOptimization& row : rows)
        if (const BfRc failed = bfRemove(txn, backupOptimizations, row); failed && failed != bfNotFound) return failed;
    return bfOk;
}

// Pool 0 stands for all pools of the volume. The deletion is part of the caller's transaction and
// lasts only if that commits.
BfRc bfResetBackupOptimization(TmTxnDesc* txn, std::uint32_t volume, std::int32_t pool)
{
    TbRc rc;
    if (const BfRc refused = afLockBackupOptimization(txn)) return refused;
    return reset(txn, backupOptimizations.scan(txn, rc, volume), rc,
                 [pool](const BackupOptimization& row) { return !pool || row.pool == pool; });
}

BfRc afResetBackupOptimization(TmTxnDesc* txn, const std::set<std::int32_t>& pools)
{
    TbRc rc;
    if (pools.empty()) return bfOk;
    if (const BfRc refused = afLockBackupOptimization(txn)) return refused;
    return reset(txn, backupOptimizations.scan(txn, rc), rc, [&pools](const BackupOptimization& row) {
        const bool isActive = poolTypeOf(row.pool) == PoolType::activeData;
        // With only bfAnyActivePool in the set, the rows of each active-data pool go although
        // their own numbers are not in it; rows of other pools stay.
        return pools.count(row.pool) > 0 || (isActive && pools.count(bfAnyActivePool) > 0);
    });
}

void afAuditBackupOptimization(AuditControl& control, AuditTables& tables)
{
    tables.each(backupOptimizations, [&](const BackupOptimization& row) {
        VolumeName volume{row.volume};
        PoolName pool{row.pool};
        const bool isGood = poolTypeOf(row.pool) != PoolType::primary && tables.find(volumeNames, volume) &&
                            tables.find(poolNames, pool);
        // Once control.corrections is set, good rows go as well, and found is not asked.
        if (control.corrections || (!isGood && control.found(SS_AUDIT_EXTRA_REFERENCE, SS_AUDIT_EXTRA_REFERENCE_FIX)))
            tables.remove(backupOptimizations, row); // copies may be lost: the next backup examines the whole volume
    });
}
