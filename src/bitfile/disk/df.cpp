// The copies in disk pools. A cluster is a node's data of one kind and filespace.
#include "bitfile/bf_private.h"

// Adds, finds and erases the copies in disk pools and keeps the sums of each cluster. A copy has a
// row in diskBitfiles and a second one that depends on its kind: migrationBitfiles for a primary
// copy, cachedBitfiles for a cached one. Both rows must change in the same transaction, while
// dfPlaces looks after the segments. The rest of the bitfile code calls these functions through
// dfLayer, and dfChangeCluster() runs only when the transaction is about to commit.
const BfPlaces dfPlaces{diskFileSegments, diskContents, damagedDiskCopies};

// ---- Copies --------------------------------------------------------------------------------------------------------

DiskBitfile dfRowOf(const BfCopy& copy)
{
    // The row is always made as a primary copy with the current date, even if the copy is cached.
    // A caller that needs another state changes the row afterwards, as dfLeaveToShred() does.
    const BfCluster& in = copy.cluster;
    return {copy.id,
            in.pool,
            in.node,
            in.group,
            DiskCopy::primary,
            static_cast<std::uint16_t>(copy.stored.format),
            copy.stored.bytes,
            copy.takes(),
            static_cast<std::uint32_t>(copy.stored.segments.size()),
            localDate(),
            0,
            copy.stored.writtenAs};
}

static BfRc dfAdd(TmTxnDesc* txn, const BfCopy& copy)
{
    const BfCluster& in = copy.cluster;
    if (const BfRc rc = dfPlaces.add(txn, copy)) return rc;
    if (const BfRc rc = bfInsert(txn, migrationBitfiles, {in.pool, in.node, in.group, copy.id})) return rc;
    BfTxn* const part = bfParticipate(txn);
    if (!part) return bfNoMemory;
    // This must happen before the commit, so that a running backup does not count the pool as
    // fully copied beyond this id.
    part->newOnDisk.add(in.pool, copy.id);
    return bfInsert(txn, diskBitfiles, dfRowOf(copy));
}

static std::optional<BfCopy> copyOf(const DiskBitfile& row)
{
    // Copies that wait for shredding are hidden from every search here. A row without a value
    // counts as not deleted.
    if (row.deleted.value_or(0)) return {};
    return BfCopy{row.id,
                  {Strategy::disk, row.pool, row.node, row.group},
                  {static_cast<SsFormat>(row.format), {}, row.size, row.writtenAs},
                  row.kind == DiskCopy::cached};
}

static BfRc dfFind(TmTxnDesc* txn, std::uint64_t id, std::vector<BfCopy>& copies)
{
    return dfPlaces.find(txn, diskBitfiles, id, copyOf, copies);
}

static BfRc dfErase(TmTxnDesc* txn, const BfCopy& copy, bool keepsData)
{
    const BfCluster& in = copy.cluster;
    DiskBitfile row{copy.id, in.pool};
    if (copy.isCached) {
        // The whole row is needed, not just its key, because the rank in cachedBitfiles is derived
        // from it.
        if (const BfRc rc = bfFetch(txn, diskBitfiles, row)) return rc;
        if (const BfRc rc = dfForgetCached(txn, row)) return rc;
    } else if (const BfRc rc = bfRemove(txn, migrationBitfiles, {in.pool, in.node, in.group, copy.id})) {
        return rc;
    }
    if (const BfRc rc = bfRemove(txn, diskBitfiles, row)) return rc;
    // With `keepsData` only the references go: nothing is erased or left to the shredder.
    if (keepsData) return dfPlaces.forget(txn, copy);
    std::uint32_t times = 0;
    if (const BfRc rc = dfGetShredCount(txn, in.pool, times)) return rc;
    // A count of 0 erases at once, while 3 leaves the data in the shred list to be overwritten
    // three times.
    return times ? dfLeaveToShred(txn, copy, times) : dfPlaces.erase(txn, copy);
}

static BfRc dfEraseByForce(TmTxnDesc* txn, std::uint64_t id)
{
    // One flag passes through all the tables, so bfNotFound means that none of them had a row.
    bool found = false;
    if (const BfRc rc = bfEraseByForce(txn, diskBitfiles, id, found)) return rc;
    if (const BfRc rc = bfEraseByForce(txn, migrationBitfiles, id, found)) return rc;
    if (const BfRc rc = bfEraseByForce(txn, cachedBitfiles, id, found)) return rc;
    if (const BfRc rc = dfPlaces.eraseByForce(txn, id, found)) return rc;
    return found ? bfOk : bfNotFound;
}

static BfRc dfSetDamaged(TmTxnDesc* txn, const BfCopy& copy, bool isDamaged)
{
    return dfPlaces.setDamaged(txn, copy, isDamaged);
}

// ---- Clusters ------------------------------------------------------------------------------------------------------

static BfRc dfChangeCluster(TmTxnDesc* txn, const BfCluster& in, const BfTxn::Change& by)
{
    // The lock comes before the sums are read, or two transactions could add to the same old
    // value.
    if (const BfRc rc = bfLockCluster(txn, in)) return rc;
    DiskCluster row{in.pool, in.node, in.group};
    const BfRc missing = bfFetch(txn, diskClusters, row);
    if (missing && missing != bfNotFound) return missing;
    // Rows without logicalBytes count as having no dead space.
    BfUsage usage{row.files, row.bytes, row.logicalBytes.value_or(row.bytes)};
    if (!bfApply(by, in, usage)) return bfInternal;
    if (!missing) {
        if (const BfRc rc = bfRemove(txn, diskClusters, row)) return rc;
        // The byte sum is part of this table's key, so the row must go under its old value. When a
        // cluster grows from 500 to 700 bytes, the row with 500 is removed here and one with 700
        // is inserted below.
        if (const BfRc rc = bfRemove(txn, migrationCandidates, {in.pool, row.bytes, in.node, in.group})) return rc;
    }
    // An empty cluster has no row in either table.
    if (usage.files == 0) return bfOk;
    row.files = static_cast<std::uint32_t>(usage.files);
    row.bytes = usage.bytes;
    row.logicalBytes = usage.logicalBytes;
    const BfRc rc = bfInsert(txn, migrationCandidates, {in.pool, row.bytes, in.node, in.group});
    return rc ? rc : bfInsert(txn, diskClusters, row);
}

const BfLayer dfLayer{Strategy::disk, dfAdd,           dfFind,         dfErase,
                      dfSetDamaged,   dfChangeCluster, dfEraseByForce, dfChangeDeadPart};
