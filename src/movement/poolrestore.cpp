// Restore of a pool. Each process takes the next copy volume, and restores the bitfiles that are read from it.
#include "movement/poolrestore.h"

#include "bitfile/bfdelvol.h"
#include "bitfile/bfshred.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "messages/storage.h"
#include "movement/restoreplan.h"
#include "movement/volumelist.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "storage/ssformat.h"

namespace
{
// A run that restores a pool or some of its volumes. It is registered with the pool's id in both
// places of the key, which is where bfGetPoolActivity() looks for a restore. Its processes share
// one plan, and the last process to end deletes the emptied volumes and reports what is left.
class PoolRestore final : public PoolRun
{
public:
    // `isOfVolumes` comes from the request and not from `volumes`, because bfBeginStgPoolRestore()
    // fills the latter with destroyed volumes when the request names none. For pool P with neither
    // a copy pool nor a new pool named, `way` becomes "* -> P".
    PoolRestore(const PoolRestoreRequest& request, const StoragePool& pool, std::int32_t target,
                std::vector<PoolVolume> volumes, BfLost given)
        : PoolRun(request, pool.id, bfRestoring, pool.id), isPreview(request.isPreview),
          isOfVolumes(!request.volumes.empty()), target(target), lost(std::move(given)),
          plan(pool.id, target, lost, !isOfVolumes, {BF_RESTOREVOL_REQUIRED, BF_VOL_RESTOREVOL_UNAV}, listener()),
          way((request.copyPool.empty() ? "*" : request.copyPool) + " -> " +
              (request.newPool.empty() ? request.pool : request.newPool)),
          volumes(std::move(volumes)), reuseDelayDays(pool.reuseDelayDays)
    {
    }
    const bool isPreview, isOfVolumes;
    const std::int32_t target;
    // Must stay declared before `plan`, whose constructor is passed this member: members are
    // initialized in the order of their declaration.
    const BfLost lost;
    RestorePlan plan;
    const std::string way;

private:
    PoolProcessPointer makeProcess(std::shared_ptr<PoolRun> self) override;
    Message<> processName() const override;
    void ended(BfRc result) override;
    void tellSum(const MoveFigures& sum) const;
    BfVolumes removeVolumes() const;
    void addDamaged(BfVolumes& left) const;

    // Either the requested volumes or the destroyed ones found at the begin; removeVolumes() goes
    // through them when the run ends.
    const std::vector<PoolVolume> volumes;
    const std::uint32_t reuseDelayDays;
};

class RestoreProcess final : public PoolProcess
{
public:
    // Takes the reference from the member `run`, as the parameter of that name has already been
    // moved from. The member keeps the run alive, so `shared` is valid as long as the process.
    explicit RestoreProcess(std::shared_ptr<PoolRun> run)
        : PoolProcess(std::move(run)), shared(static_cast<PoolRestore&>(*this->run))
    {
    }
    std::string text() override;
    BfRc work() override;

private:
    BfRc restoreAll();
    BfRc dropCached(const std::vector<std::uint64_t>& cached);
    BfRc choose(MoveBatch& batch) override;
    void tellDamaged(const ImObjectNames&, std::uint64_t) override {} // volumes are reported at the end
    void tellStart() const;
    void tellEnd(BfRc rc) const;

    PoolRestore& shared;
};
} // namespace

PoolProcessPointer PoolRestore::makeProcess(std::shared_ptr<PoolRun> self)
{
    return std::make_shared<RestoreProcess>(std::move(self));
}

Message<> PoolRestore::processName() const
{
    if (isPreview) return isOfVolumes ? BF_RESTVOL_PREV_PROC_DESCR : BF_RESTPOOL_PREV_PROC_DESCR;
    return isOfVolumes ? BF_RESTVOL_PROC_DESCR : BF_RESTPOOL_PROC_DESCR;
}

// ---- One process ---------------------------------------------------------------------------------------------------

std::string RestoreProcess::text()
{
    // Before the plan exists there are no figures to show, so the status only says that the volume
    // list is being built.
    if (!shared.plan.isMade()) return outGetMsgText(BF_BUILDING_VOLLIST_STATUS);
    return outGetMsgText(shared.isOfVolumes ? BF_RESTVOL_PROC_STATUS : BF_RESTPOOL_PROC_STATUS, shared.work.pool,
                         static_cast<unsigned>(items), outFmtNumber64(bytes), static_cast<unsigned>(badFiles),
                         outFmtNumber64(badBytes), currentSize());
}

// Sets the source and destination pools and leaves the rest to choosePlanned(). `lost` is passed
// by address; it belongs to the run, which this process keeps alive. Volumes on which the plan
// found damaged files are passed as ones to avoid.
BfRc RestoreProcess::choose(MoveBatch& batch)
{
    batch.order = {shared.pool, shared.target};
    batch.order.lost = &shared.lost;
    batch.avoided = shared.plan.damaged();
    return choosePlanned(batch);
}

// Works in batches of at most 500 so that a cancellation is noticed between them: 1200 bitfiles go
// as 500, 500 and 200. An empty list gives bfOk at once, and a failure leaves the later batches
// undone.
BfRc RestoreProcess::dropCached(const std::vector<std::uint64_t>& cached)
{
    static constexpr std::size_t mostAtOnce = 500;
    for (std::span<const std::uint64_t> rest(cached); !rest.empty();) {
        const std::size_t count = std::min(mostAtOnce, rest.size());
        if (isCancelled()) return bfCancelled;
        if (const BfRc rc = deleteCached(shared.pool, rest.first(count))) return rc;
        rest = rest.subspan(count);
    }
    return bfOk;
}

BfRc RestoreProcess::restoreAll()
{
    // The processes of a run all come here, but one makes the plan while the others wait for it.
    if (const BfRc rc = shared.plan.make(*this)) return rc;
    // Taking the totals also empties them, so the run's sum counts them once: the other processes
    // add zeros and get no cached copies to drop.
    const RestoreTotals totals = shared.plan.takeTotals();
    // A preview stops here. Its figures are those of the plan, without the files that cannot be
    // restored.
    if (shared.isPreview) {
        items = totals.figures.files;
        bytes = totals.figures.bytes;
        return bfOk;
    }
    // Files for which the plan found no readable copy are in no job, so they have to be counted
    // here.
    badFiles += totals.figures.badFiles;
    badBytes += totals.figures.badBytes;
    const BfRc rc = dropCached(totals.cached);
    return rc ? rc : movePlanned(shared.plan);
}

BfRc RestoreProcess::work()
{
    tellStart();
    const BfRc rc = restoreAll();
    tellEnd(rc);
    return rc;
}

void RestoreProcess::tellStart() const
{
    const Message<Text, Int> message = shared.isPreview
                                           ? (shared.isOfVolumes ? BF_RESTVOL_PREV_STARTED : BF_RESTPOOL_PREV_STARTED)
                                           : (shared.isOfVolumes ? BF_RESTVOL_STARTED : BF_RESTPOOL_STARTED);
    outTextLogf(shared.listener(), message, shared.work.pool, pkGetThreadContext().process);
}

void RestoreProcess::tellEnd(BfRc rc) const
{
    // Success and cancellation are handled below, before the table is used. A result that is not
    // listed gives the internal error message.
    static constexpr MoveEnd<Text, Int> ends[] = {{bfUnavailable, BF_RESTORE_MEDIA_INACCESSIBLE},
                                                  {bfNoDrive, BF_RESTORE_MP_NOT_AVAILABLE},
                                                  {bfReadFailed, BF_RESTORE_INPUT_ERROR},
                                                  {bfWriteFailed, BF_RESTORE_OUTPUT_ERROR},
                                                  {bfNoSpace, BF_RESTORE_NO_SPACE},
                                                  {bfTooLarge, BF_PROCESS_FAILED_EXCLUDED},
                                                  {bfNoLogSpace, BF_RESTORE_NO_LOG_SPACE},
                                                  {bfNoDbSpace, BF_RESTORE_NO_DB_SPACE},
                                                  {bfLockConflict, BF_RESTORE_LOCK_CONFLICT},
                                                  {bfNoMemory, BF_RESTORE_NO_MEMORY},
                                                  {bfAborted, BF_RESTORE_TXN_ABORTED}};
    const int process = static_cast<int>(pkGetThreadContext().process);
    if (!rc || rc == bfCancelled) {
        const Message<Int, Text> message = rc ? (shared.isOfVolumes ? BF_RESTVOL_CANCELLED : BF_RESTPOOL_CANCELLED)
                                              : (shared.isOfVolumes ? BF_RESTVOL_ENDED : BF_RESTPOOL_ENDED);
        return outTextLogf(shared.listener(), message, process, shared.work.pool);
    }
    const Message<Text, Int> message = bfMessageOf(rc, ends, BF_RESTORE_INTERNAL_ERROR);
    outTextLogf(shared.listener(), message, shared.work.command + " (" + shared.way + ")", process);
}

// ---- Deleting the restored volumes ---------------------------------------------------------------------------------

// Deletes the empty volumes, or leaves them to the pool's reuse delay. Returns the volumes that still have files.
BfVolumes PoolRestore::removeVolumes() const
{
    BfVolumes left;
    for (const PoolVolume& volume : volumes) {
        // A failure to read the volume's contents also counts as not empty, so deletion is tried
        // only after the contents were read and found to be none.
        if (!bfIsVolumeEmpty(volume.id)) {
            left.insert(volume.id);
        } else if (volume.strategy == Strategy::sequential && reuseDelayDays) {
            // With a reuse delay, an empty sequential volume is kept and reported as pending. It
            // is not returned, since it has no files left.
            outTextLogf(listener(), SS_SCRATCH_VOL_PENDING, volume.name, work.pool);
        } else if (const SsRc rc = bfDeleteEmptyVolume(volume); !rc) {
            outTextLogf(listener(), ADM_VOL_STORAGE_DELETED, volume.name, work.pool);
        } else if (rc == ssVolHasData) {
            // Deletion can still report data although the check above found no files. The volume
            // then counts as left, unless it can be handed to the shredder.
            if (!bfLeaveToShredder(volume, listener())) left.insert(volume.id);
        } else {
            // Goes to the diagnostics only; the volume is not returned, and the result of the run
            // does not change.
            outDiagf(HERE, "Error %d deleting the restored volume %s.", rc, volume.name.c_str());
        }
    }
    return left;
}

// Adds the volumes of bitfiles that are still recorded as damaged after the run. This is for a
// restore of the whole pool; one of named volumes does not set out to repair damage elsewhere.
// Errors are passed over, because the set only serves for messages.
void PoolRestore::addDamaged(BfVolumes& left) const
{
    TmTxn txn(HERE);
    std::vector<std::uint64_t> damaged;
    if (bfFindDamaged(txn, pool, damaged) != bfOk) return;
    for (const std::uint64_t id : damaged) {
        BfRestorable found;
        if (bfFindRestorable(txn, pool, lost, id, found) == bfOk)
            left.insert(found.volumes.begin(), found.volumes.end());
    }
}

void PoolRestore::tellSum(const MoveFigures& sum) const
{
    const unsigned files = static_cast<unsigned>(sum.files);
    const std::string size = outFmtNumber64(sum.bytes);
    if (isPreview)
        return outTextLogf(listener(), isOfVolumes ? BF_RESTVOL_PREV_DONE : BF_RESTPOOL_PREV_DONE, work.pool, files,
                           size);
    outTextLogf(listener(), isOfVolumes ? BF_RESTVOL_DONE : BF_RESTPOOL_DONE, work.pool, files, size, sum.badFiles,
                outFmtNumber64(sum.badBytes));
}

// Runs while the restore is still registered, so another restore of the pool is refused until the
// volumes have been dealt with.
void PoolRestore::ended(BfRc result)
{
    const MoveFigures sum = figures();
    // This is done after a failure or cancellation too: volumes that were emptied by then need not
    // wait for another restore.
    BfVolumes left = isPreview ? BfVolumes() : removeVolumes();
    if (!isPreview && !isOfVolumes) addDamaged(left);
    // After any other failure, cancellation included, no volumes are named at all.
    const bool hasTriedAll = !result || result == bfUnavailable;
    // After success, `left` holds the volumes that still have files or damage. A preview has moved
    // nothing, and a failed run can leave files that a later one may restore, so for these only
    // the volumes that the plan found unrestorable count.
    if (isPreview || result) left = plan.unrestorable();
    const TmTxn txn(HERE);
    const Message<Text> message = lost.isInActivePools ? BF_VOL_NOT_IN_ACTIVE_POOLS : BF_VOL_NOT_RESTORABLE;
    for (const std::uint32_t volume : left)
        if (hasTriedAll) bfTellVolume(txn, listener(), message, volume);
    tellSum(sum);
    if (!isPreview) bfSummarizeMove("STGPOOL RESTORE", way, started, first, sum, result);
}

// ---- The begin -----------------------------------------------------------------------------------------------------

BfRc bfBeginStgPoolRestore(const PoolRestoreRequest& request)
{
    BfLost lost;
    std::vector<PoolVolume> volumes = request.volumes;
    StoragePool pool{request.pool}, copyPool{request.copyPool};
    StoragePool target{request.newPool.empty() ? request.pool : request.newPool};
    {
        // This transaction ends with the block, before any process of the run begins.
        TmTxn txn(HERE);
        if (ssFindPool(txn, pool) != ssOk || ssFindPool(txn, target) != ssOk) return bfNoPool;
        // Without a name the copy pool is not looked up and keeps its default id.
        if (!request.copyPool.empty() && ssFindPool(txn, copyPool) != ssOk) return bfNoPool;
        std::vector<VolumeCandidate> found;
        // Destroyed volumes are looked for only when the request names none. Finding none is not
        // an error, as there may still be damaged files.
        if (volumes.empty() && !bfFindVolumes(txn, pool, found)) return bfInternal;
        for (VolumeCandidate& one : found)
            if (one.status.access == VolumeAccess::destroyed) volumes.push_back(std::move(one.volume));
        // Tells how the scan went, and is meaningful only after the loop; a scan that broke off
        // would leave `otherFormats` incomplete.
        TbRc rc;
        for (const StoragePool& other : storagePools.scan(txn, rc))
            if (!ssHaveSameFormat(other, target)) lost.otherFormats.insert(other.id);
        if (rc) return bfInternal;
    }
    lost.copyPool = copyPool.id;
    lost.isInActivePools = request.isInActivePools;
    // Has to come before the next statement, which moves both `volumes` and `lost` away.
    for (const PoolVolume& volume : volumes) lost.volumes.insert(volume.id);
    const auto run = std::make_shared<PoolRestore>(request, pool, target.id, std::move(volumes), std::move(lost));
    const bool isAlone = request.isPreview || !ssIsNative(pool); // an image takes two drives
    return PoolRun::begin(run, isAlone ? 1 : request.processes);
}
