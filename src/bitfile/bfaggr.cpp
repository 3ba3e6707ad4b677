// Objects in aggregates.
#include "bitfile/bf_private.h"

// Keeps the record of which objects lie in which aggregates, and finds an object's data through
// it. One table is read by object and the other by aggregate; both are changed in pairs, so that
// each object has a row in both. An exclusive lookup locks the object, then its bitfiles, and
// reads the places again until they match what was locked. Deleted objects collect in the
// transaction's `deletedFrom`, from where they are applied to the aggregates' totals, the dead
// part of the copies and the usage of clusters.
static BfRc readPlaces(TmTxnDesc* txn, std::uint64_t id, std::vector<AggregatedFile>& places)
{
    places.clear();
    return bfTableRc(HERE, aggregatedFiles.list(txn, places, id));
}

BfRc bfFindPlaces(TmTxnDesc* txn, std::uint64_t id, std::vector<AggregatedFile>& places)
{
    const BfRc rc = readPlaces(txn, id, places);
    // The place made up for an object outside aggregates has length 0 itself, so it must not go
    // through the filter for rows of length 0. If all rows have length 0, the list ends up empty.
    if (places.empty())
        places.push_back({id, id, 0, 0});
    else
        std::erase_if(places, [](const AggregatedFile& place) { return place.length == 0; });
    return rc;
}

bool bfAreSamePlaces(const std::vector<AggregatedFile>& some, const std::vector<AggregatedFile>& others)
{
    return std::equal(some.begin(), some.end(), others.begin(), others.end(),
                      [](const auto& one, const auto& other) { return one.aggregate == other.aggregate; });
}

// Locks the bitfiles that contain an object.
static BfRc lockBitfiles(TmTxnDesc* txn, std::uint64_t id, std::vector<AggregatedFile>& places)
{
    if (places.empty()) return bfLockId(txn, LockType::bitfile, id, LockMode::exclusive);
    // The places may change while this waits for a lock. If {7} was locked and the second read
    // gives {9}, 9 is locked too and the list is read once more. Locks from earlier rounds stay.
    for (;;) {
        for (const AggregatedFile& place : places)
            if (const BfRc rc = bfLockId(txn, LockType::bitfile, place.aggregate, LockMode::exclusive)) return rc;
        const std::vector<AggregatedFile> locked = std::move(places);
        if (const BfRc rc = readPlaces(txn, id, places)) return rc;
        if (bfAreSamePlaces(locked, places)) return bfOk;
    }
}

BfRc bfGetSubBitfileInfo(TmTxnDesc* txn, std::uint64_t id, LockMode mode, std::vector<AggregatedFile>& places)
{
    if (const BfRc rc = bfLockId(txn, LockType::file, id, mode)) return rc;
    BfRc rc = readPlaces(txn, id, places);
    if (mode == LockMode::exclusive) {
        if (!rc) rc = lockBitfiles(txn, id, places);
    } else {
        bfUnlockId(txn, LockType::file, id);
    }
    if (rc || !places.empty()) return rc;
    places.push_back({id, id, 0, 0});
    return bfNotFound;
}

BfRc bfCheckAlone(TmTxnDesc* txn, std::uint64_t id)
{
    AggregateMember other;
    const TbRc rc = aggregateMembers.first(txn, other, id);
    if (rc == tbOk) return bfNotFound;
    return rc == tbNotFound ? bfOk : bfTableRc(HERE, rc);
}

BfRc bfReadAggregate(TmTxnDesc* txn, std::uint64_t id, std::vector<AggregatedFile>& files)
{
    TbRc rc;
    files.clear();
    for (const AggregateMember& row : aggregateMembers.scan(txn, rc, id)) {
        AggregatedFile& file = files.emplace_back();
        file.file = row.file;
        file.aggregate = id;
        // A member row without its counterpart means that the two tables disagree. Passing on
        // bfNotFound would look like a missing aggregate.
        if (const BfRc failed = bfFetch(txn, aggregatedFiles, file)) return failed == bfNotFound ? bfInternal : failed;
    }
    std::sort(files.begin(), files.end(), [](const auto& one, const auto& other) { return one.offset < other.offset; });
    return bfTableRc(HERE, rc);
}

BfRc bfRecordAggregate(TmTxnDesc* txn, const Aggregate& row, const std::vector<AggregatedFile>& files)
{
    for (const AggregatedFile& file : files) {
        if (const BfRc rc = bfInsert(txn, aggregatedFiles, file)) return rc;
        if (const BfRc rc = bfInsert(txn, aggregateMembers, {row.id, file.file})) return rc;
    }
    return bfInsert(txn, aggregates, row);
}

BfRc bfForgetAggregate(TmTxnDesc* txn, const Aggregate& row, const std::vector<AggregatedFile>& files)
{
    for (const AggregatedFile& file : files) {
        if (const BfRc rc = bfRemove(txn, aggregatedFiles, file)) return rc;
        if (const BfRc rc = bfRemove(txn, aggregateMembers, {row.id, file.file})) return rc;
    }
    return bfRemove(txn, aggregates, row);
}

double bfDeadPart(const Aggregate& row)
{
    // Size 0 gives 0 instead of a division by zero. With 1000 bytes, of which 750 are still in
    // use, the result is 0.25.
    return row.size ? static_cast<double>(row.size - row.logicalSize) / static_cast<double>(row.size) : 0;
}

static BfRc shrink(BfTxn& part, std::uint64_t id, const BfUsage& deleted)
{
    Aggregate row{id};
    if (const BfRc rc = bfFetch(part.txn, aggregates, row)) return rc;
    // At least one object must remain, so an aggregate that loses all of them is refused here. The
    // check also keeps the unsigned subtractions below from wrapping around.
    if (deleted.logicalBytes > row.logicalSize || deleted.files >= row.files) {
        outDiagf(HERE, "Aggregate %llu has %u files with %llu bytes, but %llu with %llu are to be deleted.",
                 static_cast<unsigned long long>(id), row.files, static_cast<unsigned long long>(row.logicalSize),
                 static_cast<unsigned long long>(deleted.files), static_cast<unsigned long long>(deleted.logicalBytes));
        return bfInternal;
    }
    const double deadBefore = bfDeadPart(row);
    row.logicalSize -= deleted.logicalBytes;
    row.files -= static_cast<std::uint32_t>(deleted.files);
    const TbRc rc = aggregates.update(part.txn, row, &Aggregate::logicalSize, &Aggregate::files);
    if (rc) return bfTableRc(HERE, rc);

    std::vector<BfCopy> copies;
    if (const BfRc missing = bfFindCopies(part.txn, id, copies)) return missing;
    for (const BfCopy& copy : copies) {
        const BfLayer& layer = *bfLayerOf(copy.cluster.strategy);
        if (const BfRc failed = layer.changeDeadPart(part.txn, copy, deadBefore, bfDeadPart(row))) return failed;
        // A cached copy gets its new dead part but does not count in the cluster's usage. For the
        // others `bytes` stays out of the change, because deleted objects still take up space in
        // the copy.
        if (copy.isCached) continue;
        BfUsage& less = part.clusters[copy.cluster].less;
        less.files += deleted.files;
        less.logicalBytes += deleted.logicalBytes;
    }
    return bfOk;
}

BfRc bfUpdateAggrAttributes(BfTxn& part)
{
    for (const auto& [id, deleted] : part.deletedFrom)
        if (const BfRc rc = shrink(part, id, deleted)) return rc == bfNotFound ? bfInternal : rc;
    // Otherwise a second call in the same transaction would subtract the same objects again.
    part.deletedFrom.clear();
    return bfOk;
}
