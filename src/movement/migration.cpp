// Each process takes the node that has most in the pool and is not taken by another one, with all that the next pool
// keeps together with it, and moves their data until they have no more, or until the pool is as empty as it should be.
#include "movement/migration.h"

#include <array>

#include "bitfile/bfcollgrp.h"
#include "bitfile/bftables.h"
#include "inventory/imresolve.h"
#include "messages/bitfile.h"
#include "movement/migration_private.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "storage/ss.h"

static constexpr std::uint32_t thisServer = 0;

// ---- What the processes of a pool share ----------------------------------------------------------------------------

namespace
{
class Migration final : public PoolRun
{
public:
    Migration(const MigrationRequest& request, const StoragePool& pool)
        : PoolRun(request, pool.id, bfMigrating), lowMig(request.lowMig)
    {
    }
    bool take(const std::vector<std::uint32_t>& wanted) // false: another process has some of them
    {
        const Locked lock(mutex);
        for (const std::uint32_t node : wanted)
            if (nodes.count(node)) return false;
        nodes.insert(wanted.begin(), wanted.end());
        return true;
    }
    void leave(const std::vector<std::uint32_t>& taken)
    {
        const Locked lock(mutex);
        for (const std::uint32_t node : taken) nodes.erase(node);
    }
    const std::optional<std::uint32_t> lowMig;

private:
    PoolProcessPointer makeProcess(std::shared_ptr<PoolRun> self) override;
    Message<> processName() const override { return BF_MIGR_PROC_DESCR; }
    void ended(BfRc result) override
    {
        BfSummarizeMove("MIGRATION", work.pool, started, first, figures(), result);
        noteTransfer(Transfer::migration);
    }
    void gone(BfRc result) override { BfMigrationEnded(pool, result); }

    pkMutex mutex{"&poolP->clusterMutex"};
    std::set<std::uint32_t> nodes GUARDED_BY(mutex);
};
} // namespace

// The nodes of its group, if that pool goes by groups; the node itself is the last one.
static std::vector<std::uint32_t> nodesWith(tmTxnDesc* txn, std::uint32_t node, std::int32_t nextPool)
{
    int rc;
    StoragePool next;
    CollocatedNode member{node};
    std::vector<std::uint32_t> nodes;
    if (!collocatedNodes.fetch(txn, member) && !ssFindPool(txn, nextPool, next) &&
        next.collocation == Collocation::group)
        for (const CollocationMember& one : collocationMembers.scan(txn, rc, member.group))
            if (one.node != node) nodes.push_back(one.node);
    nodes.push_back(node);
    return nodes;
}

static SsRc bytesAbove(tmTxnDesc* txn, const StoragePool& pool, std::uint32_t percent, std::uint64_t& bytes)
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
    explicit MigrationProcess(std::shared_ptr<PoolRun> run)
        : PoolProcess(BfWork::migration, std::move(run)), shared(static_cast<Migration&>(*this->run))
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
    BfRc order(tmTxnDesc* txn, MoveBatch& batch);
    BfRc takeNode(tmTxnDesc* txn);
    void leaveNode();
    BfRc fill(tmTxnDesc* txn, MoveBatch& batch);
    bool isWanted(tmTxnDesc* txn, const MigrationBitfile& row, MoveItem& item) const;
    void tellDamaged(const ImObjectNames& object, std::uint64_t bitfile) override;

    Migration& shared;
    StoragePool pool;        // as it is at the moment
    std::uint64_t above = 0; // bytes that have to go
    Date newest = foreverDate;
    bool takesAll = false; // also what is younger than it should be

    std::vector<std::uint32_t> nodes;  // that it has taken
    std::optional<std::uint32_t> node; // the last of them, whose data it moves
    std::uint64_t filesBefore = 0;     // when it took the node
    MigrationBitfile last;             // of the node, that it has chosen
    std::set<std::uint32_t> done;      // nodes that have nothing for it
};
} // namespace

// As the pool is to be migrated now: all of that can change while it is.
BfRc MigrationProcess::order(tmTxnDesc* txn, MoveBatch& batch)
{
    pool.name = shared.work.pool;
    if (ssFindPool(txn, pool)) return bfNotFound; // it was renamed
    if (!pool.next || (shared.isAutomatic() && pool.highMig == 100)) return bfNotFound;
    if (bytesAbove(txn, pool, shared.lowMig.value_or(pool.lowMig), above)) return bfInternal;
    if (above == 0) return bfNotFound;
    const bool waits = !takesAll && pool.migrationDelayDays > 0;
    newest = waits ? AddDays(LocalDate(), -static_cast<int>(pool.migrationDelayDays)) : foreverDate;
    batch.order = {pool.id, pool.next, pool.caches ? BfOldCopy::isCached : BfOldCopy::goes};
    return bfOk;
}

BfRc MigrationProcess::takeNode(tmTxnDesc* txn)
{
    const auto take = [&](std::uint32_t candidate) {
        if (done.count(candidate)) return false;
        nodes = nodesWith(txn, candidate, pool.next);
        if (!shared.take(nodes)) nodes.clear();
        return !nodes.empty();
    };
    if (nodes.empty())
        if (const BfRc rc = bfFindMigratable(txn, pool.id, take)) return rc;
    node = nodes.back();
    filesBefore = items;
    last = {pool.id, thisServer, *node};
    return bfOk;
}

// One that has new data meanwhile can be taken again; not one from which nothing could be moved.
void MigrationProcess::leaveNode()
{
    if (!node) return;
    if (items == filesBefore) done.insert(*node);
    shared.leave({*node});
    nodes.pop_back();
    node.reset();
}

bool MigrationProcess::isWanted(tmTxnDesc* txn, const MigrationBitfile& row, MoveItem& item) const
{
    DiskBitfile bitfile{thisServer, row.id, row.pool};
    if (isPassedOver(row.id) || diskBitfiles.fetch(txn, bitfile)) return false;
    item = {row.id, bitfile.storedSize};
    return bitfile.lastRetrieve <= newest;
}

// Files of one filespace, so that the next pool can keep them together.
BfRc MigrationProcess::fill(tmTxnDesc* txn, MoveBatch& batch)
{
    using tbfield::get;
    const std::array<tbColValue, 5> low{get(pool.id), get(thisServer), get(*node), get(last.group), get(last.id)};
    int rc;
    std::uint32_t group = 0;
    for (const MigrationBitfile& row :
         migrationBitfiles.scanBetween(txn, rc, {low, std::span(low).first(3), last.id != 0})) {
        if (batch.items.empty()) group = row.group;
        if (row.group != group || batch.isFull() || batch.bytes >= above) break;
        MoveItem item;
        if (isWanted(txn, row, item)) batch.add(item);
        last = row;
    }
    return rc ? bfInternal : bfOk;
}

BfRc MigrationProcess::choose(MoveBatch& batch)
{
    if (shared.isTimeOver()) return bfTimeOver;
    tmTxn txn(HERE);
    if (!txn) return bfNoMemory;
    if (const BfRc rc = order(txn, batch)) return rc;
    for (;;) {
        BfRc rc = node ? bfOk : takeNode(txn);
        if (rc == bfNotFound && !takesAll && pool.migrationDelayDays && pool.migrationContinues) {
            takesAll = true;
            newest = foreverDate;
            done.clear();
            continue;
        }
        if (!rc) rc = fill(txn, batch);
        if (rc || !batch.items.empty()) return rc;
        leaveNode();
    }
}

// ---- Messages ------------------------------------------------------------------------------------------------------

void MigrationProcess::tellDamaged(const ImObjectNames& object, std::uint64_t bitfile)
{
    tmTxn txn(HERE);
    BitfileSegment segment{shared.pool, thisServer, bitfile, 0};
    VolumeName volume;
    if (txn && diskFileSegments.fetch(txn, segment) == tbOk) volume.id = segment.volume;
    if (!txn || volumeNames.fetch(txn, volume)) volume.name = "(" + std::to_string(volume.id) + ")";
    outTextLogf(shared.listener(), BF_MIGRVOL_DAMAGED_BITFILE_SKIPPED, volume.name, object.node, object.kind,
                object.filespace, object.object, static_cast<int>(object.fs));
}

void BfTellMigrationEnd(const PoolRun& run, BfRc rc)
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
    if (rc == bfNoDrive) return outTextLogf(run.listener(), BF_MIGRPOOL_MP_NOT_AVAILABLE, run.work.pool);
    const Message<Int, Text> message = BfMessageOf(rc, ends, BF_MIGRPOOL_INTERNAL_ERROR);
    outTextLogf(run.listener(), message, pkGetThreadContext().process, run.work.pool);
}

void BfTellMigrationStart(const PoolRun& run, const std::optional<std::uint32_t>& lowMig)
{
    StoragePool now{run.work.pool};
    tmTxn txn(HERE);
    if (!txn || ssFindPool(txn, now)) return;
    outTextLogf(run.listener(), BF_MIGRPOOL_STARTED, pkGetThreadContext().process, now.name,
                outGetMsgText(run.isAutomatic() ? HD_AUTOMATICALLY : HD_MANUALLY), int{now.highMig},
                static_cast<int>(lowMig.value_or(now.lowMig)), run.minutesText());
}

// ---- Begin and end -------------------------------------------------------------------------------------------------

BfRc MigrationProcess::work()
{
    BfTellMigrationStart(shared, shared.lowMig);
    const BfRc rc = moveAll();
    shared.leave(nodes);
    BfTellMigrationEnd(shared, rc);
    return rc;
}

PoolProcessPointer Migration::makeProcess(std::shared_ptr<PoolRun> self)
{
    return std::make_shared<MigrationProcess>(std::move(self));
}

// With the number of processes that find something to move, as far as it matters.
static BfRc look(const MigrationRequest& request, StoragePool& pool, std::uint32_t& processes)
{
    tmTxn txn(HERE);
    if (!txn) return bfNoMemory;
    pool.name = request.pool;
    if (const SsRc rc = ssFindPool(txn, pool)) return rc == ssNoPool ? bfNoPool : bfInternal;
    if (!pool.next) return bfNoNextPool;
    if (pool.strategy != Strategy::disk) return bfOk;
    std::uint64_t above = 0;
    if (bytesAbove(txn, pool, request.lowMig.value_or(pool.lowMig), above)) return bfInternal;
    if (above == 0) return bfNotRequired;
    std::set<std::uint32_t> found;
    const BfRc rc = bfFindMigratable(txn, pool.id, [&](std::uint32_t node) {
        if (found.count(node)) return false;
        const std::vector<std::uint32_t> nodes = nodesWith(txn, node, pool.next);
        found.insert(nodes.begin(), nodes.end());
        return ++processes >= pool.migrationProcesses;
    });
    return rc == bfNotFound && processes ? bfOk : rc;
}

BfRc bfBeginStgPoolMigration(const MigrationRequest& request)
{
    StoragePool pool;
    std::uint32_t processes = 0;
    if (const BfRc rc = look(request, pool, processes)) return rc;
    if (pool.strategy != Strategy::disk) return BfMigrateVolumes(request, pool);
    return PoolRun::begin(std::make_shared<Migration>(request, pool), processes);
}
