/*
 * Removes one copy of a bitfile from one pool, or a whole volume once it is empty. Both ways of
 * deleting a copy take the exclusive lock on the bitfile before they list its copies, so the
 * choice of copy rests on a list read under that lock. They work in the caller's transaction,
 * while the deletion of a volume begins a new one for each try.
 */
#include "bitfile/bfdelvol.h"

#include "bitfile/bf_private.h"
#include "bitfile/bfinventory.h"
#include "bitfile/bfquery.h"
#include "bitfile/bfshred.h"
#include "kernel/pkthread.h"

static BfRc lockCopies(TmTxnDesc* txn, std::uint64_t id, std::vector<BfCopy>& copies)
{
    const BfRc rc = bfLockId(txn, LockType::bitfile, id, LockMode::exclusive);
    return rc ? rc : bfFindCopies(txn, id, copies);
}

BfRc bfDeleteCachedCopy(TmTxnDesc* txn, std::int32_t pool, std::uint64_t id, bool isOrdered)
{
    std::vector<BfCopy> copies;
    if (const BfRc rc = lockCopies(txn, id, copies)) return rc;
    const auto copy = std::find_if(copies.begin(), copies.end(),
                                   [pool](const BfCopy& one) { return one.isCached && one.cluster.pool == pool; });
    bool goes = isOrdered;
    if (copy == copies.end()) return bfNotFound;
    // An ordered deletion skips this check. Otherwise `goes` becomes true only if the files have
    // lasting copies elsewhere, and false ends in bfInUse.
    if (const BfRc rc = goes ? bfOk : bfHasLastingCopies(txn, id, goes)) return rc;
    const BfRc rc = goes ? bfLayerOf(copy->cluster.strategy)->erase(txn, *copy, false) : bfInUse;
    // The copy was just found under the lock, so its absence now is an internal error. bfNotFound
    // is left to mean that the pool has no cached copy.
    return rc == bfNotFound ? bfInternal : rc;
}

static BfRc eraseCopy(BfTxn& part, const BfCopy& copy, bool isLast)
{
    Aggregate row{copy.id};
    const BfRc missing = bfFetch(part.txn, aggregates, row);
    if (missing && missing != bfNotFound) return missing;
    if (const BfRc rc = bfEraseCopy(part, copy, missing ? nullptr : &row)) return rc;
    // The row and the list of files serve all copies of the aggregate, so they go only with the
    // last one.
    if (missing || !isLast) return bfOk;
    std::vector<AggregatedFile> files;
    const BfRc rc = bfReadAggregate(part.txn, copy.id, files);
    return rc ? rc : bfForgetAggregate(part.txn, row, files);
}

static BfRc checkRetention(TmTxnDesc* txn, std::uint64_t id)
{
    std::vector<std::uint64_t> objects;
    const BfRc missing = bfResolveSuperBitfile(txn, id, objects);
    if (missing && missing != bfNotFound) return missing;
    for (const std::uint64_t object : objects) {
        const BfRc rc = bfInventory().checkRetention(txn, object);
        if (rc && rc != bfNotFound) return rc;
    }
    return bfOk;
}

BfRc bfDeleteBitfileCopy(TmTxnDesc* txn, std::int32_t pool, std::uint64_t id)
{
    BfTxn* const part = bfParticipate(txn);
    std::vector<BfCopy> copies;
    if (!part) return bfNoMemory;
    if (poolTypeOf(pool) == PoolType::primary) return bfInternal;
    if (const BfRc rc = lockCopies(txn, id, copies)) return rc;
    if (const BfRc rc = checkRetention(txn, id)) return rc;
    for (const BfCopy& copy : copies)
        if (copy.cluster.pool == pool) {
            part->lessCopiedTo.insert(pool);
            return eraseCopy(*part, copy, copies.size() == 1);
        }
    return bfNotFound;
}

SsRc bfDeleteEmptyVolume(const PoolVolume& volume)
{
    static constexpr std::uint32_t pauseMs = 100;
    // Counts from 50 down to 0, which makes up to 51 tries with 50 pauses of 100 ms, about 5
    // seconds in all.
    for (int triesLeft = 50;; triesLeft--) {
        TmTxn txn(HERE);
        const SsRc rc = ssDeleteVolume(txn, volume.name);
        if (rc == ssNoVol) return ssOk;
        if (!rc) return txn.end() == tmOk ? ssOk : ssInternal;
        const bool isPassing =
            rc == ssVolInUse || rc == ssLockConflict || (rc == ssVolHasData && !bfAwaitsShredding(txn, volume.id));
        // Ends the transaction before the pause, so that the others can finish their work on the
        // volume meanwhile.
        txn.abort();
        if (!isPassing || !triesLeft || pkDelayThread(pauseMs)) return rc;
    }
}
