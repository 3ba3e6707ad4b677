// Chooses the pool for each new copy of a bitfile: the wanted pool, or the first of its next pools that takes the data.
#include "bitfile/bf_private.h"
#include "storage/spcpool.h"
#include "storage/ssformat.h"

static bool isRefusal(SsRc rc)
{
    return rc == ssTooLarge || rc == ssNoSpace || rc == ssPoolNotWritable || rc == ssVolInUse;
}

// Opens the store in one pool. For an aggregate's copy, MAXSIZE limits the single files, not the aggregate.
static SsRc openIn(TmTxnDesc* txn, const StoragePool& pool, const BfPlaceWanted& wanted, SsWish wish, SsStore& store)
{
    const SsGroup group{0, wanted.id};
    if (wanted.without && wanted.without->count(pool.id)) return ssPoolNotWritable;
    wish.staysInPool = pool.id == wanted.source;
    const SsRc rc = store.open(txn, pool.id, group, wanted.size, wish);
    if (rc != ssTooLarge || !wanted.copied) return rc;
    std::vector<AggregatedFile> files;
    if (bfReadAggregate(txn, wanted.copied, files) != bfOk || files.empty()) return rc;
    wish.largest = 1;
    for (const AggregatedFile& file : files) wish.largest = std::max(wish.largest, file.length);
    return store.open(txn, pool.id, group, wanted.size, wish);
}

static BfRc openFirst(TmTxnDesc* txn, const BfPlaceWanted& wanted, const SsWish& wish, BfCluster& cluster,
                      std::unique_ptr<SsStore>& store)
{
    StoragePool pool{std::string(wanted.pool)};
    std::vector<std::int32_t> full;
    SsRc refusal = ssTooLarge;
    for (SsRc missing = ssFindTarget(txn, pool);; missing = ssFindPool(txn, std::int32_t{pool.next}, pool)) {
        if (missing) return bfStorageRc(missing);
        const bool isForFiles = poolTypeOf(pool.id) == PoolType::primary && ssIsNative(pool);
        if (!wanted.copied && !isForFiles) return bfNoPool;
        cluster.strategy = pool.strategy;
        cluster.pool = pool.id;
        if (pool.reclamationType && wanted.copied)
            if (const BfRc rc = bfKeepCopied(txn, wanted.copied)) return rc;
        store = std::make_unique<SsStore>();
        bfCollocate(txn, pool, cluster);
        const SsRc rc = openIn(txn, pool, wanted, wish, *store);
        if (!isRefusal(rc)) return bfStorageRc(rc);
        // The highest code tells most: a pool that is not READWRITE explains why another one is full, and after a
        // deadlock (ssVolInUse) the next try can succeed.
        refusal = std::max(refusal, rc);
        if (rc == ssNoSpace) full.push_back(pool.id);
        if (rc == ssNoSpace && pool.strategy == Strategy::disk) dfTellWatch(pool.id, bfNoRoom);
        const bool isLast =
            pool.next == 0 || (wanted.source && (pool.id == wanted.source || pool.next == wanted.source));
        if (!isLast) continue;
        if (!wish.insists) return refusal == ssTooLarge ? bfTooLarge : bfNoSpace;
        if (pool.next) full.clear();
        for (const std::int32_t one : full) {
            const SsRc none = spcStgAwaitVolume(txn, one, wanted.size);
            if (!none) return openFirst(txn, wanted, wish, cluster, store);
            if (none != ssNoSpace) return bfStorageRc(none);
        }
        return bfStorageRc(refusal);
    }
}

// Tries pools with room for the whole group of objects, then for this bitfile alone, then waits for volumes in use, and
// for those that space triggers make.
BfRc bfOpenStore(TmTxnDesc* txn, const BfPlaceWanted& wanted, BfCluster& cluster, std::unique_ptr<SsStore>& store)
{
    BfRc rc = bfNoSpace;
    if (wanted.together > wanted.size) rc = openFirst(txn, wanted, {wanted.together}, cluster, store);
    if (rc == bfNoSpace) rc = openFirst(txn, wanted, {}, cluster, store);
    return rc == bfNoSpace ? openFirst(txn, wanted, {0, true}, cluster, store) : rc;
}
