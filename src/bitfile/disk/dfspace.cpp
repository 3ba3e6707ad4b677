// The amount of data in disk pools that can migrate, and cached copies.
#include <map>

#include "bitfile/bf_private.h"
#include "bitfile/bfcopy.h"
#include "bitfile/bfdelvol.h"
#include "db/steps.h"
#include "kernel/options.h"
#include "platform/mutex.h"

// ---- Data that can migrate -----------------------------------------------------------------------------------------

static PkMutex mutex("migratable space");
static std::map<std::int32_t, std::uint64_t> migratable GUARDED_BY(mutex); // bytes, by pool
static std::atomic<BfPoolWatch> poolWatch = nullptr;

void bfWatchPools(BfPoolWatch watch) { poolWatch = watch; }

void dfTellWatch(std::int32_t pool, std::uint64_t bytes)
{
    if (const BfPoolWatch watch = poolWatch) watch(pool, bytes);
}

std::uint64_t bfMigratableBytes(std::int32_t pool)
{
    const Locked lock(mutex);
    const auto found = migratable.find(pool);
    return found == migratable.end() ? 0 : found->second;
}

double bfMigratablePct(const StoragePool& pool, const SpaceStatus& space)
{
    static constexpr double bytesInMegabyte = 1 << 20;
    const auto percent = [](double part, double whole) { return whole > 0 ? std::min(part * 100 / whole, 100.0) : 0; };
    if (pool.strategy == Strategy::disk)
        return percent(static_cast<double>(bfMigratableBytes(pool.id)), space.megabytes * bytesInMegabyte);
    if (ssIsFilePool(pool) && !options.migrationThresholdByVolumes) return space.usedPct;
    return percent(space.usedVolumes, space.mostVolumes);
}

void dfNoteUsage(std::int32_t pool, const BfTxn::Change& by)
{
    {
        const Locked lock(mutex);
        std::uint64_t& bytes = migratable[pool];
        bytes = bytes + by.more.bytes - std::min(bytes + by.more.bytes, by.less.bytes);
    }
    if (by.more.bytes) dfTellWatch(pool, by.more.bytes);
}

// Locks the pool, since transactions that store or delete data replace rows of migrationCandidates.
BfRc bfFindMigratable(TmTxnDesc* txn, std::int32_t pool, const std::function<bool(std::uint32_t)>& take)
{
    const auto nameSpace = static_cast<std::uint32_t>(pool);
    if (tmLock(HERE, txn, LockType::diskPool, nameSpace, {}, LockMode::shared) != lockGranted) return bfLockConflict;
    TbRc rc;
    bool isTaken = false;
    for (const MigrationCandidate& row : migrationCandidates.scanBackwards(txn, rc, pool)) {
        isTaken = take(row.node);
        if (isTaken) break;
    }
    tmUnlock(txn, LockType::diskPool, nameSpace, {});
    if (rc) return bfTableRc(HERE, rc);
    return isTaken ? bfOk : bfNotFound;
}

BfRc bfReadMigratable(TmTxnDesc* txn, MigrationBitfile& last, const std::function<bool(const DiskBitfile&)>& take,
                      std::uint64_t first)
{
    TbRc rc;
    bool isTooLow;
    do {
        const bool hasBegun = last.id != 0; // false: starts at the first group, which need not be 0
        const auto node = migrationBitfiles.keyOf(last.pool, last.node);
        const auto key = migrationBitfiles.keyOf(last.pool, last.node, last.group, last.id);
        isTooLow = false;
        for (const MigrationBitfile& row :
             migrationBitfiles.scanBetween(txn, rc, {hasBegun ? key : node, node, hasBegun})) {
            isTooLow = row.id < first;
            if (isTooLow) { // there can be many such rows: a new scan goes on at `first` in the same group
                last = row;
                last.id = first - 1;
                break;
            }
            DiskBitfile bitfile{row.id, row.pool};
            const BfRc missing = bfFetch(txn, diskBitfiles, bitfile);
            if (missing && missing != bfNotFound) return missing;
            if (!missing && !take(bitfile)) break;
            last = row;
        }
    } while (isTooLow);
    return bfTableRc(HERE, rc);
}

BfRc dfStart()
{
    TmTxn txn(HERE);
    TbRc rc;
    std::map<std::int32_t, std::uint64_t> found;
    for (const DiskCluster& row : diskClusters.scan(txn, rc)) found[row.pool] += row.bytes;
    const Locked lock(mutex);
    migratable = std::move(found);
    return bfTableRc(HERE, rc);
}

// ---- Cached copies -------------------------------------------------------------------------------------------------

// The rank by which cached copies are deleted: old and large ones first. The formula is fixed, since ranks are stored.
CachedBitfile dfCachedRowOf(const DiskBitfile& row)
{
    const Date& used = row.lastRetrieve;
    const std::uint32_t day = std::uint32_t{used.year} << 16 | std::uint32_t{used.month} << 8 | used.day;
    const std::uint64_t size = row.storedSize >> 16;
    return {row.pool, size > day ? 0 : day - static_cast<std::uint32_t>(size), row.id, row.storedSize};
}

BfRc dfForgetCached(TmTxnDesc* txn, const DiskBitfile& row)
{
    const BfRc rc = bfRemove(txn, cachedBitfiles, dfCachedRowOf(row));
    return rc == bfNotFound ? bfOk : rc;
}

BfRc dfRankCached(TmTxnDesc* txn, const DiskBitfile& row) { return bfInsert(txn, cachedBitfiles, dfCachedRowOf(row)); }

BfRc dfKeepCached(TmTxnDesc* txn, const BfCopy& copy)
{
    const BfCluster& in = copy.cluster;
    DiskBitfile row{copy.id, in.pool};
    if (const BfRc rc = bfFetch(txn, diskBitfiles, row)) return rc;
    row.kind = DiskCopy::cached;
    const TbRc failed = diskBitfiles.update(txn, row, &DiskBitfile::kind);
    if (const BfRc rc = bfTableRc(HERE, failed)) return rc;
    if (const BfRc rc = bfRemove(txn, migrationBitfiles, {in.pool, in.node, in.group, copy.id})) return rc;
    return dfRankCached(txn, row);
}

static BfRc eraseCached(TmTxnDesc* txn, const CachedBitfile& row, std::uint64_t& freed)
{
    const BfRc rc = bfDeleteCachedCopy(txn, row.pool, row.id);
    if (!rc) freed += row.size;
    if (rc != bfNotFound) return rc;
    const BfRc failed = bfRemove(txn, cachedBitfiles, row);
    return failed == bfNotFound ? bfOk : failed;
}

// Where the next search for cached copies begins, by pool: behind copies that were needed.
static std::map<std::int32_t, CachedBitfile> lastNeeded GUARDED_BY(mutex);

// Deletes cached copies until enough space is free. Skips locked bitfiles, since the caller itself may hold the lock.
bool dfFreeCachedSpace(std::int32_t pool, std::uint64_t bytes)
{
    static constexpr std::uint64_t least = 1 << 20;
    int triesLeft = 1000; // gives up after this many copies with files that other pools lack
    std::uint64_t freed = 0;
    CachedBitfile last, next;
    {
        const Locked lock(mutex);
        last = lastNeeded[pool];
    }
    const TmTxn reads(HERE);
    TbRc rc;
    TmSteps steps(HERE);
    const auto from = cachedBitfiles.keyOf(pool, last.rank, last.id), all = cachedBitfiles.keyOf(pool);
    for (const CachedBitfile& row : cachedBitfiles.scanBetween(reads, rc, {from, all, true})) {
        if (freed >= std::max(bytes, least) || !triesLeft) {
            next = last;
            break;
        }
        if (bfLockId(steps.txn(), LockType::bitfile, row.id, LockMode::exclusive, false) != bfOk) continue;
        const BfRc failed = eraseCached(steps.txn(), row, freed);
        if (failed == bfInUse) {
            last = row;
            triesLeft--;
        } else if (failed || (steps.changed() && steps.end() != tmOk)) {
            return false;
        }
    }
    if (rc) (void)bfTableRc(HERE, rc);
    {
        const Locked lock(mutex);
        lastNeeded[pool] = next;
    }
    return steps.end() == tmOk && freed > 0;
}
