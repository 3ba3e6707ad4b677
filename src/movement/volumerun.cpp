// Reclamation and migration of sequential pools go volume by volume. Each process takes the next one of a list for
// itself and moves everything off it.
#include "inventory/imresolve.h"
#include "messages/bitfile.h"
#include "messages/export.h"
#include "messages/output.h"
#include "movement/migration_private.h"
#include "movement/reclamation.h"
#include "movement/volumelist.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "storage/ss.h"

namespace
{
struct VolumeEnd {
    BfRc rc;
    Message<Text> reclaimed, migrated;
};
constexpr VolumeEnd ends[] = {{bfOk, BF_RCLMVOL_ENDED, BF_MIGRVOL_ENDED},
                              {bfCancelled, BF_RCLMVOL_CANCELLED, BF_MIGRVOL_CANCELLED},
                              {bfTimeOver, BF_RCLMVOL_DURATION_EXCEEDED, BF_MIGRVOL_DURATION_EXCEEDED},
                              {bfUnavailable, BF_RCLMVOL_MEDIA_INACCESSIBLE, BF_MIGRVOL_MEDIA_INACCESSIBLE},
                              {bfNoMountPoint, BF_RCLMVOL_MP_NOT_AVAILABLE, BF_MIGRVOL_MP_NOT_AVAILABLE},
                              {bfReadFailed, BF_RCLMVOL_INPUT_ERROR, BF_MIGRVOL_INPUT_ERROR},
                              {bfWriteFailed, BF_RCLMVOL_OUTPUT_ERROR, BF_MIGRVOL_OUTPUT_ERROR},
                              {bfNoSpace, BF_RCLMVOL_NO_SPACE, BF_MIGRVOL_NO_SPACE},
                              {bfNoLogSpace, BF_RCLMVOL_NO_LOG_SPACE, BF_MIGRVOL_NO_LOG_SPACE},
                              {bfNoDbSpace, BF_RCLMVOL_NO_DB_SPACE, BF_MIGRVOL_NO_DB_SPACE},
                              {bfLockConflict, BF_RCLMVOL_LOCK_CONFLICT, BF_MIGRVOL_LOCK_CONFLICT},
                              {bfNoMemory, BF_RCLMVOL_NO_MEMORY, BF_MIGRVOL_NO_MEMORY},
                              {bfAborted, BF_RCLMVOL_TXN_ABORTED, BF_MIGRVOL_TXN_ABORTED}};

class VolumeRun : public PoolRun
{
public:
    struct Targets { // of migration, and of reclamation
        StoragePool next{}, reclaimed{};
    };
    VolumeRun(const PoolWork& work, const StoragePool& pool, Targets targets, BfRc isBusy,
              std::vector<VolumeJob> volumes)
        : PoolRun(work, pool.id, isBusy), targets(std::move(targets)), volumes(std::move(volumes))
    {
    }
    virtual bool isDone() const { return false; } // though volumes are left
    virtual void tellStart() const = 0;
    virtual void tellEnd(BfRc rc) const = 0;

    const Targets targets;
    VolumeList volumes;

private:
    PoolProcessPointer makeProcess(std::shared_ptr<PoolRun> self) override;
};

class VolumeRunProcess final : public PoolProcess
{
public:
    explicit VolumeRunProcess(std::shared_ptr<PoolRun> run)
        : PoolProcess(BfWork::migration, std::move(run)), shared(static_cast<VolumeRun&>(*this->run))
    {
    }
    std::string text() override;
    BfRc work() override;

private:
    const StoragePool& target() const { return job.reclaims ? shared.targets.reclaimed : shared.targets.next; }
    BfRc moveVolume();
    BfRc choose(MoveBatch& batch) override;
    void tellDamaged(const ImObjectNames& object, std::uint64_t bitfile) override;
    void tellVolumeEnd(BfRc rc, bool isWhole) const;

    VolumeRun& shared;
    pkMutex mutex{"&afMoveCtlP->mutex"};
    VolumeJob job; // others read it under the mutex
};
} // namespace

PoolProcessPointer VolumeRun::makeProcess(std::shared_ptr<PoolRun> self)
{
    return std::make_shared<VolumeRunProcess>(std::move(self));
}

// ---- One process ---------------------------------------------------------------------------------------------------

std::string VolumeRunProcess::text()
{
    VolumeJob now;
    {
        const Locked lock(mutex);
        now = job;
    }
    const auto status = now.reclaims ? BF_RCLMVOL_PROC_STATUS : BF_MIGRVOL_PROC_STATUS;
    return outGetMsgText(status, now.volume.name, shared.work.pool, static_cast<unsigned>(items), outFmtNumber64(bytes),
                         static_cast<unsigned>(badFiles), outFmtNumber64(bytes), currentSize());
}

BfRc VolumeRunProcess::choose(MoveBatch& batch)
{
    if (shared.isTimeOver()) return bfTimeOver;
    batch.order = {job.volume.pool, target().id};
    batch.order.rebuilds = target().strategy == Strategy::sequential;
    return chooseFrom(job.volume, batch);
}

void VolumeRunProcess::tellDamaged(const ImObjectNames& object, std::uint64_t)
{
    if (job.reclaims)
        outTextLogf(shared.listener(), BF_RCLMVOL_DAMAGED_BITFILE_SKIPPED, job.volume.name, object.node, object.kind,
                    object.filespace, object.object);
    else
        outTextLogf(shared.listener(), BF_MIGRVOL_DAMAGED_BITFILE_SKIPPED, job.volume.name, object.node, object.kind,
                    object.filespace, object.object, static_cast<int>(object.fs));
}

void VolumeRunProcess::tellVolumeEnd(BfRc rc, bool isWhole) const
{
    if (rc == bfTooLarge && job.reclaims)
        return outTextLogf(shared.listener(), BF_RCLMVOL_EXCLUDED, job.volume.name, target().name);
    if (rc == bfTooLarge) return outTextLogf(shared.listener(), BF_MIGRVOL_EXCLUDED, job.volume.name);
    Message<Text> message = job.reclaims ? BF_RCLMVOL_INTERNAL_ERROR : BF_MIGRVOL_INTERNAL_ERROR;
    for (const VolumeEnd& end : ends)
        if (end.rc == rc) message = job.reclaims ? end.reclaimed : end.migrated;
    outTextLogf(shared.listener(), message, job.volume.name);
    if (!rc && !isWhole) outTextLogf(shared.listener(), BF_VOL_NOT_MOVEABLE, job.volume.name);
}

// One that somebody else works through is passed over.
BfRc VolumeRunProcess::moveVolume()
{
    const SsLease lease(job.volume.id, VolumeWork::move);
    if (!lease) return bfOk;
    const MoveFigures before = figures();
    const TransferWork doneBefore = std::exchange(done, {});
    const Date started = LocalDate();
    const ProcessNumber process = pkGetThreadContext().process;
    outTextLogf(shared.listener(), job.reclaims ? BF_RCLMVOL_STARTED : BF_MIGRVOL_STARTED, job.volume.name,
                shared.work.pool, static_cast<int>(process));
    const BfRc rc = moveAll();
    const MoveFigures now = figures();
    const MoveFigures own{now.files - before.files, now.bytes - before.bytes, now.badFiles - before.badFiles};
    tellVolumeEnd(rc, own.badFiles == 0);
    if (job.reclaims) {
        BfSummarizeMove("RECLAMATION", shared.work.pool + " (" + job.volume.name + ")", started, process, own, rc);
        BfNoteTransfer(Transfer::reclamation, job.volume.pool, {std::exchange(done, {}), job.volume.name, started});
    }
    done.add(doneBefore);
    return rc;
}

// What is wrong with a volume or a file alone does not keep it from the next volume.
BfRc VolumeRunProcess::work()
{
    shared.tellStart();
    BfRc result = bfOk;
    for (VolumeJob next; !shared.isDone() && shared.volumes.next(next);) {
        {
            const Locked lock(mutex);
            job = next;
        }
        const BfRc rc = moveVolume();
        if (rc) result = rc;
        if (rc && rc != bfUnavailable && rc != bfTooLarge && rc != bfLockConflict) break;
    }
    shared.tellEnd(result);
    return result;
}

// ---- Reclamation ---------------------------------------------------------------------------------------------------

namespace
{
class Reclamation final : public VolumeRun
{
public:
    Reclamation(const ReclamationRequest& request, const StoragePool& pool, const StoragePool& target,
                std::vector<VolumeJob> volumes)
        : VolumeRun(request, pool, {{}, target}, bfReclaiming, std::move(volumes)),
          threshold(request.threshold ? request.threshold : pool.reclaimPct)
    {
    }

private:
    Message<> processName() const override { return BF_RCLMVOL_PROC_DESCR; }
    void tellStart() const override
    {
        outTextLogf(listener(), BF_RCLMPOOL_PRIMARY_STARTED, pkGetThreadContext().process, work.pool,
                    outGetMsgText(isAutomatic() ? HD_AUTOMATICALLY : HD_MANUALLY), std::to_string(threshold),
                    minutesText());
    }
    void tellEnd(BfRc rc) const override // of what went wrong the volumes have told
    {
        if (!rc) outTextLogf(listener(), BF_RCLMPOOL_ENDED, pkGetThreadContext().process, work.pool);
    }
    void ended(BfRc) override {}

    const std::uint32_t threshold;
};

} // namespace

using Candidate = VolumeCandidate;

bool BfFindVolumes(tmTxnDesc* txn, const StoragePool& pool, std::vector<Candidate>& found)
{
    int rc;
    for (const PoolContent& row : poolContents.scan(txn, rc, pool.id)) {
        VolumeName name{row.volume};
        Candidate one;
        if (volumeNames.fetch(txn, name)) continue; // gone meanwhile
        one.volume.name = name.name;
        if (poolVolumes.fetch(txn, one.volume) || ssGetVolumeStatus(txn, one.volume, one.status)) continue;
        found.push_back(std::move(one));
    }
    return rc == tbOk;
}

// Sequential ones that hold data and can be read.
static BfRc findVolumes(tmTxnDesc* txn, const StoragePool& pool, std::vector<Candidate>& found)
{
    const auto isUseless = [](const Candidate& one) {
        const bool hasData = one.status.state == VolumeState::full || one.status.state == VolumeState::filling;
        const VolumeAccess access = one.status.access;
        return !hasData || !one.status.sequential ||
               (access != VolumeAccess::readWrite && access != VolumeAccess::readOnly);
    };
    if (!BfFindVolumes(txn, pool, found)) return bfInternal;
    found.erase(std::remove_if(found.begin(), found.end(), isUseless), found.end());
    return bfOk;
}

template <typename Order>
static std::vector<VolumeJob> jobsOf(std::vector<Candidate> found, bool reclaims, const Order& isLater)
{
    std::stable_sort(found.begin(), found.end(), isLater);
    std::vector<VolumeJob> jobs;
    for (Candidate& one : found) jobs.push_back({std::move(one.volume), reclaims});
    return jobs;
}

// Takes those out of the list of which at least so much is not wanted any more: what has most of that is next.
static std::vector<VolumeJob> takeReclaimable(std::vector<Candidate>& found, std::uint32_t threshold)
{
    const auto isOther = [=](const Candidate& one) { return one.status.sequential->reclaimablePct < threshold; };
    const auto first = std::stable_partition(found.begin(), found.end(), isOther);
    std::vector<Candidate> reclaimable(std::make_move_iterator(first), std::make_move_iterator(found.end()));
    found.erase(first, found.end());
    return jobsOf(std::move(reclaimable), true, [](const Candidate& one, const Candidate& other) {
        return one.status.sequential->reclaimablePct < other.status.sequential->reclaimablePct;
    });
}

static BfRc findTarget(tmTxnDesc* txn, const StoragePool& pool, StoragePool& target)
{
    target.name = pool.reclaimPool ? ssPoolName(txn, pool.reclaimPool) : pool.name;
    return ssFindPool(txn, target) ? bfNoPool : bfOk;
}

BfRc bfBeginStgPoolReclamation(const ReclamationRequest& request)
{
    StoragePool pool{request.pool}, target;
    std::vector<Candidate> found;
    if (procIsRunning("DELETE FILESPACE")) return bfDeleting;
    {
        tmTxn txn(HERE);
        if (!txn) return bfNoMemory;
        if (ssFindPool(txn, pool)) return bfNoPool;
        if (!request.threshold && pool.reclaimPct == 100) return bfNotReclaimed;
        if (const BfRc rc = findTarget(txn, pool, target)) return rc;
        if (const BfRc rc = findVolumes(txn, pool, found)) return rc;
    }
    std::vector<VolumeJob> jobs = takeReclaimable(found, request.threshold ? request.threshold : pool.reclaimPct);
    if (jobs.empty()) return bfNotFound;
    const auto processes = std::min(static_cast<std::uint32_t>(jobs.size()), pool.reclaimProcesses);
    return PoolRun::begin(std::make_shared<Reclamation>(request, pool, target, std::move(jobs)), processes);
}

// ---- Migration -----------------------------------------------------------------------------------------------------

static double usedPct(const std::string& name)
{
    StoragePool pool{name};
    SpaceStatus status;
    tmTxn txn(HERE);
    return !txn || ssFindPool(txn, pool) || ssGetPoolStatus(txn, pool, status) ? 0 : status.usedPct;
}

namespace
{
class VolumeMigration final : public VolumeRun
{
public:
    VolumeMigration(const MigrationRequest& request, const StoragePool& pool, Targets targets,
                    std::vector<VolumeJob> volumes)
        : VolumeRun(request, pool, std::move(targets), bfMigrating, std::move(volumes)), given(request.lowMig),
          lowMig(request.lowMig.value_or(pool.lowMig))
    {
    }

private:
    Message<> processName() const override { return BF_MIGR_PROC_DESCR; }
    bool isDone() const override { return usedPct(work.pool) <= lowMig; }
    void tellStart() const override { BfTellMigrationStart(*this, given); }
    void tellEnd(BfRc rc) const override { BfTellMigrationEnd(*this, rc); }
    void ended(BfRc result) override
    {
        BfSummarizeMove("MIGRATION", work.pool, started, first, figures(), result);
        noteTransfer(Transfer::migration);
    }
    void gone(BfRc result) override { BfMigrationEnded(pool, result); }

    const std::optional<std::uint32_t> given;
    const std::uint32_t lowMig;
};
} // namespace

// Those that were written lately stay, unless there are no others and the pool says that they may go, too.
static void dropYoung(const StoragePool& pool, std::vector<Candidate>& found)
{
    if (!pool.migrationDelayDays) return;
    const Date newest = AddDays(LocalDate(), -static_cast<int>(pool.migrationDelayDays));
    const auto isOld = [&](const Candidate& one) { return one.status.sequential->lastWrite <= newest; };
    const auto young = std::stable_partition(found.begin(), found.end(), isOld);
    if (young != found.begin() || !pool.migrationContinues) found.erase(young, found.end());
}

// What was used longest ago goes first; but before that, room is found in the pool itself when that is wanted.
BfRc BfMigrateVolumes(const MigrationRequest& request, const StoragePool& pool)
{
    VolumeRun::Targets targets;
    std::vector<Candidate> found;
    if (usedPct(pool.name) <= request.lowMig.value_or(pool.lowMig)) return bfNotRequired;
    {
        tmTxn txn(HERE);
        if (!txn) return bfNoMemory;
        targets.next.name = ssPoolName(txn, pool.next);
        if (ssFindPool(txn, targets.next)) return bfNoNextPool;
        if (const BfRc rc = findTarget(txn, pool, targets.reclaimed)) return rc;
        if (const BfRc rc = findVolumes(txn, pool, found)) return rc;
    }
    std::vector<VolumeJob> first;
    if (request.reclaims && pool.reclaimPct < 100) first = takeReclaimable(found, pool.reclaimPct);
    dropYoung(pool, found);
    const auto lastUse = [](const Candidate& one) {
        return std::max(one.status.sequential->lastWrite, one.status.sequential->lastRead);
    };
    std::vector<VolumeJob> jobs = jobsOf(std::move(found), false, [&](const Candidate& one, const Candidate& other) {
        return lastUse(one) > lastUse(other);
    });
    jobs.insert(jobs.end(), std::make_move_iterator(first.begin()), std::make_move_iterator(first.end()));
    if (jobs.empty()) return bfNotFound;
    const auto processes = std::min(static_cast<std::uint32_t>(jobs.size()), pool.migrationProcesses);
    return PoolRun::begin(std::make_shared<VolumeMigration>(request, pool, targets, std::move(jobs)), processes);
}
