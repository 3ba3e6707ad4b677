// The places of copies. Each segment has two rows: one is found by the bitfile, the other by the volume.
#include "bitfile/bf_private.h"

// Numbers the segments from 0 in the order of `stored.segments`; read() and forget() count the
// same way.
BfRc BfPlaces::add(TmTxnDesc* txn, const BfCopy& copy) const
{
    const std::int32_t pool = copy.cluster.pool;
    std::uint32_t number = 0;
    for (const SsSegment& at : copy.stored.segments) {
        const BitfileSegment row{pool, copy.id, number, at.volume, at.start, at.offset, at.size};
        if (const BfRc rc = bfInsert(txn, segments, row)) return rc;
        const VolumeContent content{at.volume, at.start, at.offset, pool, copy.id, number++};
        if (const BfRc rc = bfInsert(txn, contents, content)) return rc;
    }
    return bfOk;
}

BfRc BfPlaces::read(TmTxnDesc* txn, std::uint32_t count, BfCopy& copy, bool mayChange) const
{
    const std::int32_t pool = copy.cluster.pool;
    for (std::uint32_t number = 0; number < count; number++) {
        BitfileSegment segment{pool, copy.id, number};
        if (const BfRc rc = bfFetch(txn, segments, segment)) {
            // For a change, a missing row is an error. Otherwise the caller gets the copy marked
            // as damaged, with the segments found before the gap.
            if (rc != bfNotFound || mayChange) return rc;
            outDiagf(HERE, "Missing table row for segment.");
            copy.isDamaged = true;
            return bfOk;
        }
        // Appends, so the caller must pass a copy that has no segments yet.
        copy.stored.segments.push_back({pool, segment.volume, segment.start, segment.offset, segment.size});
    }
    DamagedCopy mark{copy.id, pool};
    const BfRc rc = bfFetch(txn, damaged, mark);
    // Finding the mark is what makes the copy damaged; bfNotFound is the normal case.
    copy.isDamaged = rc == bfOk;
    return rc == bfNotFound ? bfOk : rc;
}

// Needs the complete segments in the order of add(), because the row numbers are counted here, not
// taken from the segments. The space is deallocated by erase(), not here.
BfRc BfPlaces::forget(TmTxnDesc* txn, const BfCopy& copy) const
{
    if (const BfRc rc = setDamaged(txn, copy, false)) return rc;
    std::uint32_t number = 0;
    for (const SsSegment& at : copy.stored.segments) {
        if (const SsRc rc = ssKeepSegment(txn, at)) return bfStorageRc(rc);
        if (const BfRc rc = bfRemove(txn, segments, {copy.cluster.pool, copy.id, number++})) return rc;
        if (const BfRc rc = bfRemove(txn, contents, {at.volume, at.start, at.offset})) return rc;
    }
    return bfOk;
}

BfRc BfPlaces::erase(TmTxnDesc* txn, const BfCopy& copy) const
{
    if (const BfRc rc = forget(txn, copy)) return rc;
    // A segment that storage no longer has is no obstacle, so the copy can still be erased.
    for (const SsSegment& at : copy.stored.segments)
        if (const SsRc rc = ssDealloc(txn, at); rc && rc != ssNoSegment) return bfStorageRc(rc);
    return bfOk;
}

BfRc BfPlaces::setDamaged(TmTxnDesc* txn, const BfCopy& copy, bool isDamaged) const
{
    const DamagedCopy row{copy.id, copy.cluster.pool};
    const TbRc rc = isDamaged ? damaged.insert(txn, row) : damaged.remove(txn, row);
    // Already being in the wanted state is success, so calls can be repeated.
    if (rc == (isDamaged ? tbExists : tbNotFound)) return bfOk;
    return bfTableRc(HERE, rc);
}

// Goes by the id alone and needs no BfCopy, hence no complete segment rows.
BfRc BfPlaces::eraseByForce(TmTxnDesc* txn, std::uint64_t id, bool& found) const
{
    if (const BfRc rc = bfEraseByForce(txn, segments, id, found)) return rc;
    if (const BfRc rc = bfEraseByForce(txn, contents, id, found)) return rc;
    return bfEraseByForce(txn, damaged, id, found);
}

// ---- Occupancy -----------------------------------------------------------------------------------------------------

static bool apply(std::uint64_t& value, std::uint64_t more, std::uint64_t less)
{
    // Adding first keeps the unsigned subtraction from wrapping: 10 + 5 - 12 gives 3, while 10 + 1
    // - 12 fails and leaves `value` alone.
    if (value + more < less) return false;
    value = value + more - less;
    return true;
}

bool bfApply(const BfTxn::Change& change, const BfCluster& cluster, BfUsage& usage)
{
    const auto& [more, less, onVolumes, lastVolume] = change;
    if (!apply(usage.files, more.files, less.files)) usage.files = 0; // a wrong number of files is no error
    // When only logicalBytes fails, bytes has already changed; after false, `usage` must not be
    // stored.
    if (apply(usage.bytes, more.bytes, less.bytes) && apply(usage.logicalBytes, more.logicalBytes, less.logicalBytes))
        return true;
    outDiagf(HERE, "Occupancy went negative for Pool %d, Ck1=%u, Ck2=%u.", cluster.pool, cluster.node, cluster.group);
    return false;
}
