// Several bitfiles are examined per transaction. A bitfile that another transaction has locked is skipped.
#include "bitfile/bforphans.h"

#include "bitfile/bf_private.h"
#include "bitfile/bfdelvol.h"
#include "bitfile/bfinventory.h"
#include "bitfile/bfquery.h"
#include "output/stream.h"
#include "session/assignid.h"

// ---- Progress of repairs -------------------------------------------------------------------------------------------

namespace
{
// The progress row of repairs: `last` is the id up to which bitfiles have been examined and
// committed; 0 lets a repair start at the first one.
struct OrphanState {
    std::string key = "ORPHANS"; // fixed
    std::uint64_t last = 0;
};
} // namespace
static const Table<OrphanState> orphanStates{
    "BF.Attributes",
    1,
    {&OrphanState::key, nullptr, &OrphanState::last, nullptr, nullptr, nullptr, nullptr, nullptr, nullptr}};

static BfRc readState(TmTxnDesc* txn, OrphanState& state)
{
    const BfRc rc = bfFetch(txn, orphanStates, state);
    // Creates the row at the first use, since keepState() updates it and needs it to exist.
    return rc == bfNotFound ? bfInsert(txn, orphanStates, state) : rc;
}

static BfRc keepState(TmTxnDesc* txn, std::uint64_t last)
{
    return bfTableRc(HERE, orphanStates.update(txn, {.last = last}, &OrphanState::last));
}

static BfRc begin(std::uint64_t& last)
{
    OrphanState state;
    TmTxn txn(HERE);
    if (const BfRc rc = readState(txn, state)) return rc;
    last = state.last;
    return txn.end() == tmOk ? bfOk : bfAborted;
}

BfRc bfResetOrphans(std::uint64_t& last)
{
    // begin() creates the row if it is missing and fetches the old position before the second
    // transaction overwrites it with 0.
    if (const BfRc rc = begin(last)) return rc;
    TmTxn txn(HERE);
    if (const BfRc rc = keepState(txn, 0)) return rc;
    return txn.end() == tmOk ? bfOk : bfAborted;
}

// ---- One bitfile ---------------------------------------------------------------------------------------------------

namespace
{
struct Listed {
    std::uint64_t id = 0;
    std::vector<SequentialBitfile> copies{};
};

// Examines bitfiles within the caller's transaction. `removed` also counts what a search without
// repairs only reports.
class OrphanStep
{
public:
    OrphanStep(TmTxnDesc* txn, bool repairs) : txn(txn), repairs(repairs) {}
    BfRc check(const Listed& bitfile);
    std::uint32_t removed = 0;

private:
    BfRc lockAll(const std::vector<std::uint64_t>& bitfiles) const;
    BfRc checkCopies(std::uint64_t id, const std::vector<BfCopy>& copies);
    BfRc findBetter(const BfCopy& copy, const std::vector<BfCopy>& copies, const BfCopy*& better) const;
    BfRc isKnown(std::uint64_t id, bool& is) const;
    BfRc forget(const SequentialBitfile& copy);
    BfRc remove(const BfCopy& copy);

    TmTxnDesc* const txn;
    const bool repairs;
};
} // namespace

// A row that is already gone counts as removed. forget() relies on this where several segments or
// bitfiles share a row, and where it tries two tables.
template <typename Row> static BfRc removeRow(TmTxnDesc* txn, const Table<Row>& table, const Row& row)
{
    const BfRc rc = bfRemove(txn, table, row);
    return rc == bfNotFound ? bfOk : rc;
}

// Deletes the rows of a copy whose pool no longer exists.
BfRc OrphanStep::forget(const SequentialBitfile& copy)
{
    removed++;
    if (!repairs) {
        outPrintf(nullptr, "Repair Orphans: Pool %d for bitfile %s does not exist.~", copy.pool,
                  smFormatId(copy.id).c_str());
        return bfOk;
    }
    std::vector<BitfileSegment> segments;
    // The segments are read first because they name the volumes whose rows must go too.
    if (const TbRc rc = sequentialFileSegments.list(txn, segments, copy.pool, copy.id)) return bfTableRc(HERE, rc);
    for (const BitfileSegment& at : segments) {
        for (const Table<VolumeContent>* const table : {&sequentialContents, &partialContents})
            if (const BfRc failed = removeRow(txn, *table, {at.volume, at.start, at.offset})) return failed;
        // One row stands for all data of this node and group on the volume. It can go with the
        // first bitfile because the whole pool is invalid; later removals find nothing.
        if (const BfRc failed = removeRow(txn, volumeClusters, {at.volume, copy.node, copy.group})) return failed;
        if (const BfRc failed = removeRow(txn, sequentialFileSegments, at)) return failed;
    }
    if (const BfRc failed = removeRow(txn, sequentialClusters, {copy.pool, copy.node, copy.group})) return failed;
    if (const BfRc failed = removeRow(txn, damagedSequentialCopies, {copy.id, copy.pool})) return failed;
    if (const BfRc failed = removeRow(txn, sequentialBitfiles, copy)) return failed;
    outPrintf(nullptr, "Repair Orphans: Deleted bitfile %s in invalid storage pool %d.~", smFormatId(copy.id).c_str(),
              copy.pool);
    return bfOk;
}

BfRc OrphanStep::remove(const BfCopy& copy)
{
    const std::int32_t pool = copy.cluster.pool;
    // A retained copy stays, is not counted, and does not stop the search.
    if (const BfRc rc = repairs ? bfDeleteBitfileCopy(txn, pool, copy.id) : bfOk) return rc == bfRetained ? bfOk : rc;
    outPrintf(nullptr,
              repairs ? "Repair Orphans: Deleted bitfile %s in pool %d.~"
                      : "Repair Orphans: Bitfile %s deleted, pool %d.~",
              smFormatId(copy.id).c_str(), pool);
    removed++;
    return bfOk;
}

// Lists this bitfile and the aggregates that also have its first file: a rebuilt copy of an aggregate gets a new id.
static BfRc findAliases(TmTxnDesc* txn, std::uint64_t id, std::vector<std::uint64_t>& bitfiles)
{
    AggregateMember member;
    const TbRc missing = aggregateMembers.first(txn, member, id);
    // The bitfile itself comes first, and stays the only entry if it is no aggregate.
    bitfiles = {id};
    if (missing) return missing == tbNotFound ? bfOk : bfTableRc(HERE, missing);
    TbRc rc;
    // Example: aggregates 70 and 95 both hold file 12, the first file of 70. For 70 the list
    // becomes 70, 95.
    for (const AggregatedFile& place : aggregatedFiles.scan(txn, rc, member.file))
        if (place.aggregate != id) bitfiles.push_back(place.aggregate);
    return bfTableRc(HERE, rc);
}

BfRc OrphanStep::lockAll(const std::vector<std::uint64_t>& bitfiles) const
{
    const LockMode mode = repairs ? LockMode::exclusive : LockMode::shared;
    // Stops at the first lock that fails; check() then passes over the bitfile without an error.
    for (const std::uint64_t id : bitfiles)
        if (const BfRc rc = bfLockId(txn, LockType::bitfile, id, mode, false)) return rc;
    return bfOk;
}

// Whether the aggregate `other` has all files of the aggregate `one`.
static BfRc isWithin(TmTxnDesc* txn, std::uint64_t one, std::uint64_t other, bool& is)
{
    std::vector<AggregatedFile> files;
    if (const BfRc rc = bfReadAggregate(txn, one, files)) return rc;
    is = !files.empty();
    for (AggregatedFile& file : files) {
        // This is the length in `one`; files without data there need no counterpart. It must be
        // tested before bfFetch() overwrites the row with that of `other`.
        if (file.length == 0) continue;
        file.aggregate = other;
        const BfRc rc = bfFetch(txn, aggregatedFiles, file);
        if (rc && rc != bfNotFound) return rc;
        is = is && !rc && file.length;
    }
    return bfOk;
}

// Finds a better copy in the same pool that has all data of `copy`.
BfRc OrphanStep::findBetter(const BfCopy& copy, const std::vector<BfCopy>& copies, const BfCopy*& better) const
{
    better = nullptr;
    for (const BfCopy& other : copies) {
        if (other.cluster.pool != copy.cluster.pool || !bfCanReadCopy(txn, other)) continue;
        // An undamaged copy yields only to a higher id, otherwise two equal aliases would remove
        // each other: of 70 and 95, 70 goes and 95 stays. A damaged copy may yield to a lower id
        // as well.
        if (!copy.isDamaged && other.id <= copy.id) continue;
        bool is = false;
        if (const BfRc rc = isWithin(txn, copy.id, other.id, is)) return rc;
        if (is) better = &other;
    }
    return bfOk;
}

BfRc OrphanStep::isKnown(std::uint64_t id, bool& is) const
{
    std::vector<std::uint64_t> objects;
    // For a bitfile that is no aggregate, bfNotFound comes with the id itself in `objects`, so the
    // loop asks the inventory about it too.
    const BfRc missing = bfResolveSuperBitfile(txn, id, objects);
    if (missing && missing != bfNotFound) return missing;
    // One known object is enough to keep the whole aggregate. `is` is only ever raised, so the
    // caller must pass false.
    for (const std::uint64_t object : objects) {
        const BfRc rc = bfInventory().find(txn, object);
        if (rc && rc != bfNotFound) return rc;
        is = is || !rc;
    }
    return bfOk;
}

static bool isPrimary(const BfCopy& copy)
{
    // Cached copies and copies without stored bytes do not count as a reason to keep a copy in a
    // copy pool.
    return poolTypeOf(copy.cluster.pool) == PoolType::primary && !copy.isCached && copy.stored.bytes;
}

// Removes a copy of the bitfile from a copy pool when a better copy in the same pool has its data, or when neither a
// primary pool nor the inventory has the bitfile. `copies`: all copies of the bitfile and of its aliases.
BfRc OrphanStep::checkCopies(std::uint64_t id, const std::vector<BfCopy>& copies)
{
    // A primary copy of an alias counts too. The inventory is asked only if there is none.
    bool isNeeded = std::any_of(copies.begin(), copies.end(), isPrimary);
    if (!isNeeded)
        if (const BfRc rc = isKnown(id, isNeeded)) return rc;
    for (const BfCopy& copy : copies) {
        const std::int32_t pool = copy.cluster.pool;
        // Copies of aliases serve only for comparison here; just those with this id can be
        // removed.
        if (copy.id != id || poolTypeOf(pool) != PoolType::copy) continue;
        const BfCopy* better = nullptr;
        if (const BfRc rc = findBetter(copy, copies, better)) return rc;
        if (isNeeded && !better) continue;
        if (better)
            outPrintf(nullptr, "Repair Orphans: Aliases %s and %s found in same stgpool %d.~",
                      smFormatId(better->id).c_str(), smFormatId(id).c_str(), pool);
        else
            outPrintf(nullptr, "Repair Orphans: Bitfile %s orphaned, pool %d.~", smFormatId(id).c_str(), pool);
        if (const BfRc rc = remove(copy)) return rc;
    }
    return bfOk;
}

BfRc OrphanStep::check(const Listed& bitfile)
{
    bool hasPrimary = false;
    // hasPrimary covers only the sequential pools listed here; primary copies on disk are found
    // later through bfFindCopies().
    for (const SequentialBitfile& copy : bitfile.copies) {
        PoolName pool{copy.pool};
        const BfRc missing = bfFetch(txn, poolNames, pool);
        if (missing && missing != bfNotFound) return missing;
        if (missing)
            if (const BfRc rc = forget(copy)) return rc;
        hasPrimary = hasPrimary || (!missing && poolTypeOf(copy.pool) == PoolType::primary);
    }
    std::vector<std::uint64_t> aliases;
    if (const BfRc rc = findAliases(txn, bitfile.id, aliases)) return rc;
    // A bitfile with a primary copy and no alias is done, which spares the locks and the reading
    // of all copies. An alias calls for the full check even so, as a copy pool may hold the data
    // twice.
    if ((hasPrimary && aliases.size() < 2) || lockAll(aliases) != bfOk) return bfOk;
    std::vector<BfCopy> all, copies;
    for (const std::uint64_t id : aliases) {
        // Read afresh under the locks, because the listed rows come from an earlier transaction.
        if (const BfRc rc = bfFindCopies(txn, id, copies)) return rc;
        all.insert(all.end(), copies.begin(), copies.end());
    }
    return checkCopies(bitfile.id, all);
}

// ---- All bitfiles --------------------------------------------------------------------------------------------------

static BfRc readSome(std::uint64_t after, std::vector<Listed>& some)
{
    static constexpr std::size_t most = 200;
    TbRc rc;
    TmTxn txn(HERE);
    // The scan must start behind `after`; with that id included, the caller would never get an
    // empty list and never end.
    for (const SequentialBitfile& row :
         sequentialBitfiles.scanBetween(txn, rc, {sequentialBitfiles.keyOf(after), {}, true})) {
        if (some.empty() || some.back().id != row.id) {
            // The limit is tested only when a new id begins, so the rows of a bitfile stay in one
            // batch: further rows of the 200th bitfile are still taken.
            if (some.size() == most) break;
            some.push_back({row.id});
        }
        some.back().copies.push_back(row);
    }
    return bfTableRc(HERE, rc);
}

static BfRc checkSome(BfOrphanSearch& search, const std::vector<Listed>& some)
{
    TmTxn txn(HERE);
    OrphanStep step(txn, search.repairs);
    for (const Listed& bitfile : some)
        if (const BfRc rc = step.check(bitfile)) return rc;
    if (search.repairs) {
        // The position is committed together with the removals of this batch, so a failed batch is
        // examined again. `some` must not be empty.
        if (const BfRc rc = keepState(txn, some.back().id)) return rc;
        if (txn.end() != tmOk) return bfAborted;
    }
    // Added only after the commit, so the total leaves out an aborted batch.
    search.removed += step.removed;
    return bfOk;
}

BfRc bfRepairOrphans(BfOrphanSearch& search)
{
    std::uint64_t last = 0;
    // A search without repairs starts at 0 and neither reads nor moves the stored position.
    if (search.repairs)
        if (const BfRc rc = begin(last)) return rc;
    for (;;) {
        // Asked between batches, so a cancelled repair keeps the batches already committed.
        if (search.mustEnd && search.mustEnd()) return bfCancelled;
        std::vector<Listed> some;
        if (const BfRc rc = readSome(last, some)) return rc;
        // The stored position stays at the end: the next repair sees only higher ids until
        // bfResetOrphans() is called.
        if (some.empty()) return bfOk;
        if (const BfRc rc = checkSome(search, some)) return rc;
        last = some.back().id;
    }
}
