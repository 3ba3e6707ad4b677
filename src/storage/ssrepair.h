// Repairs a volume's segments: those that belong to no file are removed.
#pragma once

#include "storage/ss_private.h"
#include "storage/ssaudit.h"

// Fetches the first row afresh each time instead of scanning, because each pass removes the row it
// has read. The removals belong to the caller's transaction.
template <typename Row> SsRc ssRemoveAll(TmTxnDesc* txn, const Table<Row>& table, std::uint32_t volume)
{
    for (;;) {
        Row row;
        const TbRc rc = table.first(txn, row, volume);
        if (rc) return rc == tbNotFound ? ssOk : ssTableRc(HERE, rc);
        if (const SsRc failed = ssRemove(txn, table, row)) return failed;
    }
}

// Removes one segment in its own transaction. The row from the scan may be out of date, so after
// locking, the row is fetched and its owner checked once more. The count rises only after the
// commit.
template <typename Row>
SsRc ssRemoveUnowned(const Table<Row>& segments, const Row& found, const PoolVolume& volume, const SsIsOwned& isOwned,
                     std::uint32_t& removed)
{
    TmTxn txn(HERE);
    if (ssLockSegment(txn, found.volume, found.start, found.offset, false) != ssOk)
        return ssOk; // another transaction has it
    Row row = found;
    const SsRc rc = ssFetch(txn, segments, row, ssNoSegment);
    if (rc) return rc == ssNoSegment ? ssOk : rc;
    if (isOwned(row.volume, row.start, row.offset)) return ssOk; // the segment was stored a moment ago
    const SsSegment segment{volume.pool, row.volume, row.start, row.offset, row.size};
    if (const SsRc failed = ssStrategy(volume.strategy)->dealloc(txn, segment)) return failed;
    if (txn.end() != tmOk) return ssInternal;
    removed++;
    return ssOk;
}

// The scan has a transaction of its own, apart from those of the removals. If one removal fails,
// earlier ones stay committed and counted. Segments that are locked or already gone do not stop
// the repair.
template <typename Row>
SsRc ssRepairSegments(const Table<Row>& segments, const PoolVolume& volume, const SsIsOwned& isOwned,
                      std::uint32_t& removed)
{
    TbRc rc;
    TmTxn txn(HERE);
    for (const Row& segment : segments.scan(txn, rc, volume.id)) {
        if (isOwned(segment.volume, segment.start, segment.offset)) continue;
        if (const SsRc failed = ssRemoveUnowned(segments, segment, volume, isOwned, removed)) return failed;
    }
    return ssTableRc(HERE, rc);
}
