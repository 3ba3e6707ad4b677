// Migration from disk pools. Each process takes a node of its own, and all nodes that the next pool collocates with it.
#include "movement/migration.h"

#include "bitfile/bftables.h"
#include "inventory/imresolve.h"
#include "messages/bitfile.h"
#include "movement/migration_private.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "storage/ss.h"

// ---- Shared by the processes of a pool -----------------------------------------------------------------------------

namespace
{
// Holds what the processes of one run share, above all the clusters being worked on. A process
// enters a cluster here before it reads from it, so that two processes do not move data of the
// same cluster at the same time.
class Migration final : public PoolRun
{
public:
    Migration(const MigrationRequest& request, const StoragePool& pool)
        : PoolRun(request, pool.id, bfMigrating), lowMig(request.lowMig)
    {
    }
    // Test and entry are one step under the mutex: if two processes ask for cluster 7 at once, one
    // inserts it and gets true, and the other gets false and looks at another node.
    bool take(std::uint64_t cluster) // false: another process has it
    {
        const Locked lock(mutex);
        return clusters.insert(cluster).second;
    }
    void leave(std::uint64_t cluster)
    {
        const Locked lock(mutex);
        clusters.erase(cluster);
    }
    // Without a value the pool's own LOWMIG counts. Since order() reads the pool for each batch, a
    // change of that limit then takes effect during the run.
    const std::optional<std::uint32_t> lowMig;

private:
    PoolProcessPointer makeProcess(std::shared_ptr<PoolRun> self) override;
    Message<> processName() const override { return BF_MIGR_PROC_DESCR; }
    void ended(BfRc result) override
    {
        bfSummarizeMove("MIGRATION", work.pool, started, first, figures(), result);
        noteTransfer(Transfer::migration);
    }
    void gone(BfRc result) override { bfMigrationEnded(*this, result); }

    PkMutex mutex{"clusters being migrated"};
    std::set<std::uint64_t> clusters GUARDED_BY(mutex); // see BfClusters::ofNode
};
} // namespace

// Sets `bytes` to what the pool holds above `percent` of its capacity. With 1000 MB and 50 percent
// the limit is 524,288,000 bytes: 600,000,000 migratable bytes give 75,712,000, and anything up to
// the limit gives 0. The value counts only with ssOk.
static SsRc bytesAbove(TmTxnDesc* txn, const StoragePool& pool, std::uint32_t percent, std::uint64_t& bytes)
{
    static constexpr double bytesInMegabyte = 1 << 20;
    SpaceStatus space;
    const SsRc rc = ssGetPoolStatus(txn, pool, space);
    const auto limit = static_cast<std::uint64_t>(space.megabytes * bytesInMegabyte * percent / 100);
    const std::uint64_t has = bfMigratableBytes(pool.id);
    bytes = has > limit ? has - limit : 0;
    return rc;
}

// ---- One process ---------------------------------------------------------------------------------------------------

namespace
{
class MigrationProcess final : public PoolProcess
{
public:
    // The parameter hides the member of the same name and has been moved from, hence `this->run`.
    // The cast needs a run that is a Migration, which Migration::makeProcess() provides.
    explicit MigrationProcess(std::shared_ptr<PoolRun> run)
        : PoolProcess(std::move(run)), shared(static_cast<Migration&>(*this->run))
    {
    }
    std::string text() override
    {
        return outGetMsgText(BF_MIGRDISK_PROC_STATUS, shared.work.pool, static_cast<unsigned>(items),
                             outFmtNumber64(bytes), static_cast<unsigned>(badFiles), outFmtNumber64(badBytes),
                             currentSize());
    }
    BfRc work() override;

private:
    BfRc choose(MoveBatch& batch) override;
    BfRc order(TmTxnDesc* txn, MoveBatch& batch);
    BfRc takeNode(TmTxnDesc* txn);
    BfRc findNode(TmTxnDesc* txn);
    void leaveNode();
    void leaveCluster();
    BfRc fill(TmTxnDesc* txn, MoveBatch& batch);
    void tellDamaged(const ImObjectNames& object, std::uint64_t bitfile) override;

    Migration& shared;
    StoragePool pool;        // read anew for each batch
    std::uint64_t above = 0; // bytes to be moved
    Date newest = foreverDate;
    bool takesAll = false; // also files that are younger than the pool's migration delay

    // While this is set, the cluster is also entered in the shared set and closed to the other
    // processes. leaveCluster() undoes both.
    std::optional<std::uint64_t> cluster;
    std::optional<std::uint32_t> node;
    // The value of `items` when the node was taken, from which leaveNode() sees whether anything
    // was moved.
    std::uint64_t filesBefore = 0;
    MigrationBitfile last;        // the node's bitfile up to which this process has read
    std::set<std::uint32_t> done; // nodes whose data this process could not move
};
} // namespace

// Reads the limits and the destination of the pool.
BfRc MigrationProcess::order(TmTxnDesc* txn, MoveBatch& batch)
{
    if (ssFindPool(txn, shared.pool, pool) != ssOk) return bfNotFound;
    // An automatic run also ends when HIGHMIG has meanwhile become 100. For moveAll() bfNotFound
    // means that nothing is left to do; it is not an error.
    if (!pool.next || (shared.isAutomatic() && pool.highMig == 100)) return bfNotFound;
    if (bytesAbove(txn, pool, shared.lowMig.value_or(pool.lowMig), above) != ssOk) return bfInternal;
    if (above == 0) return bfNotFound;
    // `newest` is set again for each batch, so takesAll must stay true once choose() has set it,
    // or the delay would count again. With a delay of 10 days on 20 March, files last retrieved
    // after 10 March are left in the pool.
    const bool waits = !takesAll && pool.migrationDelayDays > 0;
    newest = waits ? addDays(localDate(), -static_cast<int>(pool.migrationDelayDays)) : foreverDate;
    batch.order = {pool.id, pool.next, pool.caches ? BfOldCopy::isCached : BfOldCopy::goes};
    return bfOk;
}

// Accepts the first node that is not done and whose cluster fits. The test has a side effect:
// without a cluster in hand, shared.take() reserves the candidate's cluster, and from then on only
// nodes of that cluster are accepted.
BfRc MigrationProcess::findNode(TmTxnDesc* txn)
{
    const BfClusters clusters(txn, pool.next);
    return bfFindMigratable(txn, pool.id, [&](std::uint32_t candidate) {
        if (done.count(candidate)) return false;
        const std::uint64_t its = clusters.ofNode(txn, candidate);
        if (cluster ? its != *cluster : !shared.take(its)) return false;
        cluster = its;
        node = candidate;
        filesBefore = items;
        last = {pool.id, candidate};
        return true;
    });
}

// The cluster in hand is worked off first. Only when it has no node left is it released and the
// search repeated over all nodes. If no cluster was held, the first search was already that wide
// and its bfNotFound is final.
BfRc MigrationProcess::takeNode(TmTxnDesc* txn)
{
    const BfRc rc = findNode(txn);
    if (rc != bfNotFound || !cluster) return rc;
    leaveCluster();
    return findNode(txn);
}

void MigrationProcess::leaveNode()
{
    // If `items` was 120 when the node was taken and still is, findNode() must not offer the node
    // again, or choose() would go round without end. A node that gave something stays eligible
    // until a further round moves nothing.
    if (items == filesBefore) done.insert(*node);
    node.reset();
}

void MigrationProcess::leaveCluster()
{
    // Does nothing when no cluster is held, so work() can call it whatever the outcome was.
    if (cluster) shared.leave(*std::exchange(cluster, std::nullopt));
}

// Fills a batch with files of one filespace.
BfRc MigrationProcess::fill(TmTxnDesc* txn, MoveBatch& batch)
{
    std::uint32_t group = 0;
    return bfReadMigratable(txn, last, [&](const DiskBitfile& row) {
        // The group follows the rows until a first file is added, so files that are skipped at the
        // start do not fix it.
        if (batch.items.empty()) group = row.group;
        // The limits are tested before a file is added, so the last one may go past the goal: with
        // `above` at 100 and files of 60 bytes, two are taken and the third row stops the reading.
        if (row.group != group || batch.isFull() || batch.bytes >= above) return false;
        if (!isPassedOver(row.id) && row.lastRetrieve <= newest) batch.add({row.id, row.storedSize});
        return true;
    });
}

BfRc MigrationProcess::choose(MoveBatch& batch)
{
    // Tested between batches only; a batch that has begun is still moved after the time is over.
    if (shared.isTimeOver()) return bfTimeOver;
    TmTxn txn(HERE);
    if (const BfRc rc = order(txn, batch)) return rc;
    for (;;) {
        BfRc rc = node ? bfOk : takeNode(txn);
        // Only files held back by the delay can be left now, and the pool allows taking them. The
        // nodes in `done` may have got there because of such files, so the set is cleared.
        // `newest` is set here too, as order() is not called again in this loop.
        if (rc == bfNotFound && !takesAll && pool.migrationDelayDays && pool.migrationContinues) {
            takesAll = true;
            newest = foreverDate;
            done.clear();
            continue;
        }
        if (!rc) rc = fill(txn, batch);
        // The node is kept when the batch has files, and the next call reads on from `last`. An
        // empty batch means that the node has nothing more to give.
        if (rc || !batch.items.empty()) return rc;
        leaveNode();
    }
}

// ---- Messages ------------------------------------------------------------------------------------------------------

void MigrationProcess::tellDamaged(const ImObjectNames& object, std::uint64_t bitfile)
{
    outTextLogf(shared.listener(), BF_MIGRVOL_DAMAGED_BITFILE_SKIPPED, bfDiskVolumeOf(shared.pool, bitfile),
                object.node, object.kind, object.filespace, object.object, object.fs);
}

void bfTellMigrationEnd(const PoolRun& run, BfRc rc)
{
    static constexpr MoveEnd<Int, Text> ends[] = {{bfOk, BF_MIGRPOOL_ENDED},
                                                  {bfTimeOver, BF_MIGRPOOL_DURATION_EXCEEDED},
                                                  {bfCancelled, BF_MIGRPOOL_CANCELLED},
                                                  {bfUnavailable, BF_MIGRPOOL_MEDIA_INACCESSIBLE},
                                                  {bfReadFailed, BF_MIGRPOOL_INPUT_ERROR},
                                                  {bfWriteFailed, BF_MIGRPOOL_OUTPUT_ERROR},
                                                  {bfNoSpace, BF_MIGRPOOL_NO_SPACE},
                                                  {bfTooLarge, BF_MIGRPOOL_EXCLUDED},
                                                  {bfNoLogSpace, BF_MIGRPOOL_NO_LOG_SPACE},
                                                  {bfNoDbSpace, BF_MIGRPOOL_NO_DB_SPACE},
                                                  {bfLockConflict, BF_MIGRPOOL_LOCK_CONFLICT},
                                                  {bfNoThread, BF_MIGRPOOL_NO_THREAD},
                                                  {bfNoMemory, BF_MIGRPOOL_NO_MEMORY},
                                                  {bfAborted, BF_MIGRPOOL_TXN_ABORTED}};
    // This message takes no process number and so does not fit the type of the table.
    if (rc == bfNoDrive) return outTextLogf(run.listener(), BF_MIGRPOOL_MP_NOT_AVAILABLE, run.work.pool);
    const Message<Int, Text> message = bfMessageOf(rc, ends, BF_MIGRPOOL_INTERNAL_ERROR);
    outTextLogf(run.listener(), message, pkGetThreadContext().process, run.work.pool);
}

void bfTellMigrationStart(const PoolRun& run, const std::optional<std::uint32_t>& lowMig)
{
    StoragePool now;
    TmTxn txn(HERE);
    if (ssFindPool(txn, run.pool, now) != ssOk) return;
    outTextLogf(run.listener(), BF_MIGRPOOL_STARTED, pkGetThreadContext().process, now.name,
                outGetMsgText(run.isAutomatic() ? HD_AUTOMATICALLY : HD_MANUALLY), int{now.highMig},
                lowMig.value_or(now.lowMig), run.minutesText());
}

// ---- Begin and end -------------------------------------------------------------------------------------------------

BfRc MigrationProcess::work()
{
    bfTellMigrationStart(shared, shared.lowMig);
    const BfRc rc = moveAll();
    // The run can end with a cluster still in hand, for example when it is cancelled. Unless
    // released, its nodes would stay closed to the other processes of the run.
    leaveCluster();
    bfTellMigrationEnd(shared, rc);
    return rc;
}

PoolProcessPointer Migration::makeProcess(std::shared_ptr<PoolRun> self)
{
    return std::make_shared<MigrationProcess>(std::move(self));
}

// Finds the pool. `processes`: for a disk pool, how many processes can find data to move, at most the pool's limit.
static BfRc look(const MigrationRequest& request, StoragePool& pool, std::uint32_t& processes)
{
    TmTxn txn(HERE);
    pool.name = request.pool;
    if (const SsRc rc = ssFindPool(txn, pool)) return rc == ssNoPool ? bfNoPool : bfInternal;
    if (!pool.next) return bfNoNextPool;
    // A sequential pool leaves `processes` at 0; bfBeginStgPoolMigration() passes it to
    // bfMigrateVolumes(), which does not get that number.
    if (pool.strategy != Strategy::disk) return bfOk;
    std::uint64_t above = 0;
    if (bytesAbove(txn, pool, request.lowMig.value_or(pool.lowMig), above) != ssOk) return bfInternal;
    if (above == 0) return bfNotRequired;
    const BfClusters clusters(txn, pool.next);
    std::set<std::uint64_t> found;
    // Counts clusters and not nodes, since two processes cannot share a cluster. With nodes in
    // clusters 7, 7 and 9 and a limit of 3, two processes are begun. Returning true ends the
    // search once the limit is reached.
    const BfRc rc = bfFindMigratable(txn, pool.id, [&](std::uint32_t node) {
        found.insert(clusters.ofNode(txn, node));
        return found.size() >= pool.migrationProcesses;
    });
    processes = static_cast<std::uint32_t>(found.size());
    // bfNotFound here says only that the nodes ran out before the limit was reached. It remains an
    // error if there was no node at all.
    return rc == bfNotFound && processes ? bfOk : rc;
}

BfRc bfBeginStgPoolMigration(const MigrationRequest& request)
{
    StoragePool pool;
    std::uint32_t processes = 0;
    if (const BfRc rc = look(request, pool, processes)) return rc;
    if (pool.strategy != Strategy::disk) return bfMigrateVolumes(request, pool);
    return PoolRun::begin(std::make_shared<Migration>(request, pool), processes);
}
