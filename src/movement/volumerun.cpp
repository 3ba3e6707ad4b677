// Reclamation and migration of sequential pools, volume by volume. All processes of a run first reclaim its offsite
// volumes together.
#include "bitfile/bfquery.h"
#include "bitfile/bfreclaim.h"
#include "device/pvr.h"
#include "inventory/imresolve.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "movement/migration_private.h"
#include "movement/offsite.h"
#include "movement/reclamation.h"
#include "movement/volumelist.h"
#include "movement/wormvolumes.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "storage/ss.h"

namespace
{
// Ties a result to the message for a reclaimed volume and the one for a migrated volume.
struct VolumeEnd {
    BfRc rc;
    Message<Text> reclaimed, migrated;
};
// A result that is not listed gets the message of an internal error. bfTooLarge is missing on
// purpose of tellVolumeEnd(), which handles it before the search.
constexpr VolumeEnd ends[] = {{bfOk, BF_RCLMVOL_ENDED, BF_MIGRVOL_ENDED},
                              {bfCancelled, BF_RCLMVOL_CANCELLED, BF_MIGRVOL_CANCELLED},
                              {bfTimeOver, BF_RCLMVOL_DURATION_EXCEEDED, BF_MIGRVOL_DURATION_EXCEEDED},
                              {bfUnavailable, BF_RCLMVOL_MEDIA_INACCESSIBLE, BF_MIGRVOL_MEDIA_INACCESSIBLE},
                              {bfNoDrive, BF_RCLMVOL_MP_NOT_AVAILABLE, BF_MIGRVOL_MP_NOT_AVAILABLE},
                              {bfReadFailed, BF_RCLMVOL_INPUT_ERROR, BF_MIGRVOL_INPUT_ERROR},
                              {bfWriteFailed, BF_RCLMVOL_OUTPUT_ERROR, BF_MIGRVOL_OUTPUT_ERROR},
                              {bfNoSpace, BF_RCLMVOL_NO_SPACE, BF_MIGRVOL_NO_SPACE},
                              {bfNoLogSpace, BF_RCLMVOL_NO_LOG_SPACE, BF_MIGRVOL_NO_LOG_SPACE},
                              {bfNoDbSpace, BF_RCLMVOL_NO_DB_SPACE, BF_MIGRVOL_NO_DB_SPACE},
                              {bfLockConflict, BF_RCLMVOL_LOCK_CONFLICT, BF_MIGRVOL_LOCK_CONFLICT},
                              {bfNoMemory, BF_RCLMVOL_NO_MEMORY, BF_MIGRVOL_NO_MEMORY},
                              {bfAborted, BF_RCLMVOL_TXN_ABORTED, BF_MIGRVOL_TXN_ABORTED}};

// What the processes of one run share: the target pools, the list of volumes and the offsite plan.
// The derived classes supply the messages and decide when the run ends early; the work itself is
// in VolumeRunProcess.
class VolumeRun : public PoolRun
{
public:
    struct Targets { // the target pools of migration and of reclamation
        StoragePool next{}, reclaimed{};
    };
    VolumeRun(const PoolWork& work, const StoragePool& pool, Targets targets, BfRc busyRc,
              std::vector<VolumeJob> volumes)
        : PoolRun(work, pool.id, busyRc), targets(std::move(targets)), volumes(std::move(volumes))
    {
    }
    virtual bool isDone() const { return false; } // true: the run ends, although volumes are left
    virtual std::size_t mostVolumesAtOnce() const { return 1; }
    virtual void tellStart() const = 0;
    virtual void tellEnd(BfRc rc) const = 0;

    const Targets targets;
    VolumeList volumes;
    std::unique_ptr<OffsiteVolumes> offsite{};
    // Set by the first process that comes to the offsite volumes, so that their start is reported
    // once for the run.
    std::atomic<bool> isOffsiteTold{false};
    // Counted over all processes, so the limit on messages in tellLoss() holds for the whole run.
    std::atomic<unsigned> missing{0}; // files without another readable copy

private:
    PoolProcessPointer makeProcess(std::shared_ptr<PoolRun> self) override;
};

// One process of a run. work() first takes part in the offsite plan, if there is one, and then
// takes volumes from the shared list until the list is empty, the run is done or a serious failure
// occurs. `job` is the current volume, and the messages, the target and the move order all depend
// on it, so setJob() has to come before them.
class VolumeRunProcess final : public PoolProcess
{
public:
    explicit VolumeRunProcess(std::shared_ptr<PoolRun> run)
        : PoolProcess(std::move(run)), shared(static_cast<VolumeRun&>(*this->run))
    {
    }
    std::string text() override;
    BfRc work() override;

private:
    // A volume from its taking to its end. Its job holds the lease, and the times begin when the
    // object is made, so they include a joint transaction with other volumes.
    struct Taken {
        VolumeJob job{};
        Date started = localDate();
        std::uint64_t startedNs = clockMonotonicNs();
        TransferWork done{}; // what was moved in one transaction with other volumes
    };
    const StoragePool& target() const { return job.reclaims ? shared.targets.reclaimed : shared.targets.next; }
    BfMoveOrder order() const;
    std::vector<Taken> takeVolumes(BfRc& result);
    BfRc moveVolume(Taken& taken);
    BfRc moveOffsiteVolumes();
    void setJob(const VolumeJob& next);
    BfRc choose(MoveBatch& batch) override;
    void tellDamaged(const ImObjectNames& object, std::uint64_t bitfile) override;
    void tellLoss(const ImObjectNames& object, std::uint64_t bitfile) const;
    void tellNeeded() const;
    void tellVolumeEnd(BfRc rc, bool isWhole) const;

    VolumeRun& shared;
    PkMutex mutex{"volume being moved"};
    VolumeJob job; // written under the mutex
    std::atomic<bool> isOffsite{false};
    bool mayJoin = true; // false: emptying several volumes at once has failed before
};
} // namespace

PoolProcessPointer VolumeRun::makeProcess(std::shared_ptr<PoolRun> self)
{
    return std::make_shared<VolumeRunProcess>(std::move(self));
}

// ---- One process ---------------------------------------------------------------------------------------------------

std::string VolumeRunProcess::text()
{
    // Copied under the mutex, so that the name stays whole while setJob() may be replacing the
    // job.
    VolumeJob now;
    {
        const Locked lock(mutex);
        now = job;
    }
    if (isOffsite)
        return outGetMsgText(BF_OFFSITE_RCLMVOL_PROC_STATUS, target().name, now.volume.name, shared.work.pool,
                             static_cast<unsigned>(items), outFmtNumber64(bytes), static_cast<unsigned>(badFiles),
                             outFmtNumber64(badBytes), currentSize());
    const auto status = now.reclaims ? BF_RCLMVOL_PROC_STATUS : BF_MIGRVOL_PROC_STATUS;
    return outGetMsgText(status, now.volume.name, shared.work.pool, static_cast<unsigned>(items), outFmtNumber64(bytes),
                         static_cast<unsigned>(badFiles), outFmtNumber64(badBytes), currentSize());
}

// Offsite volumes are rewritten within their own pool, whatever the reclamation target is. The
// rest goes to the target that the current job calls for.
BfMoveOrder VolumeRunProcess::order() const
{
    BfMoveOrder order{job.volume.pool, isOffsite ? job.volume.pool : target().id};
    order.rebuilds = target().strategy == Strategy::sequential;
    return order;
}

BfRc VolumeRunProcess::choose(MoveBatch& batch)
{
    // Checked whenever a batch is to be chosen, so the time limit can also end a volume that is
    // only partly emptied.
    if (shared.isTimeOver()) return bfTimeOver;
    batch.order = order();
    if (!isOffsite) return chooseFrom(job.volume, batch);
    batch.order.lost = &shared.offsite->lost;
    return choosePlanned(batch);
}

void VolumeRunProcess::tellLoss(const ImObjectNames& object, std::uint64_t bitfile) const
{
    static constexpr unsigned mostTold = 50;
    const OffsiteLoss loss = bfExplainLoss(bitfile);
    const int fs = static_cast<int>(object.fs);
    if (loss.isDamaged)
        return outTextLogf(shared.listener(), BF_RCLMVOL_INTEGRITY_ERROR, loss.pool, object.node, object.kind,
                           object.filespace, object.object, fs, job.volume.name);
    // The atomic increment gives each missing file its own number, even across processes. Files 1
    // to 50 are told one by one, number 51 brings the single summary message, and later ones are
    // silent. Damaged files have returned above and do not count.
    const unsigned count = ++shared.missing;
    if (count <= mostTold)
        outTextLogf(shared.listener(), BF_RCLMVOL_UNAVAIL_ERROR, loss.pool, object.node, object.kind, object.filespace,
                    object.object, fs);
    if (count == mostTold + 1)
        outTextLogf(shared.listener(), BF_RCLMVOL_UNAVAIL_ERROR_SUMMARY, pkGetThreadContext().process);
}

void VolumeRunProcess::tellDamaged(const ImObjectNames& object, std::uint64_t bitfile)
{
    if (isOffsite)
        tellLoss(object, bitfile);
    else if (job.reclaims)
        outTextLogf(shared.listener(), BF_RCLMVOL_DAMAGED_BITFILE_SKIPPED, job.volume.name, object.node, object.kind,
                    object.filespace, object.object);
    else
        outTextLogf(shared.listener(), BF_MIGRVOL_DAMAGED_BITFILE_SKIPPED, job.volume.name, object.node, object.kind,
                    object.filespace, object.object, object.fs);
}

void VolumeRunProcess::tellVolumeEnd(BfRc rc, bool isWhole) const
{
    if (rc == bfTooLarge && job.reclaims)
        return outTextLogf(shared.listener(), BF_RCLMVOL_EXCLUDED, job.volume.name, target().name);
    if (rc == bfTooLarge) return outTextLogf(shared.listener(), BF_MIGRVOL_EXCLUDED, job.volume.name);
    // Stands if no entry of `ends` matches, so an unexpected result is reported too.
    Message<Text> message = job.reclaims ? BF_RCLMVOL_INTERNAL_ERROR : BF_MIGRVOL_INTERNAL_ERROR;
    for (const VolumeEnd& end : ends)
        if (end.rc == rc) message = job.reclaims ? end.reclaimed : end.migrated;
    outTextLogf(shared.listener(), message, job.volume.name);
    // Only a volume that ended with bfOk but kept some files gets the second message; after a
    // failure the first one is enough.
    if (rc || isWhole) return;
    outTextLogf(shared.listener(), job.reclaims ? BF_VOL_NOT_RECLAIMED : BF_VOL_NOT_MOVEABLE, job.volume.name);
}

void VolumeRunProcess::tellNeeded() const
{
    const Message<Text> message = job.reclaims ? BF_RCLMVOL_REQUIRED : BF_MIGRVOL_REQUIRED;
    outTextLogf(shared.listener(), message, job.volume.name);
    bfTellSpanningVolumes(shared.listener(), message, job.volume.id);
}

// Takes the next volume, or several small ones whose data is moved in one transaction. Passes over those in use, and
// then sets `result`.
std::vector<VolumeRunProcess::Taken> VolumeRunProcess::takeVolumes(BfRc& result)
{
    const int process = static_cast<int>(pkGetThreadContext().process);
    std::vector<Taken> volumes;
    std::vector<TransferWork> works;
    MoveBatch batch;
    // Joining stops after a failed attempt and once the time is over. The inner maximum is needed
    // because a run with no volumes left can answer 0, and the loop below would then not even ask
    // the list.
    const std::size_t most = mayJoin && !shared.isTimeOver() ? std::max<std::size_t>(shared.mostVolumesAtOnce(), 1) : 1;
    // next() must come last in the condition, as it removes a volume from the shared list. Asked
    // before the other tests, it would take a volume that the loop then drops.
    for (VolumeJob next; volumes.size() < most && !batch.isFull() && shared.volumes.next(next);) {
        const auto lease = std::make_shared<const SsLease>(next.volume.id, VolumeWork::move);
        if (!*lease) {
            outTextLogf(shared.listener(), ADM_VOLUME_SKIPPED, outGetMsgText(shared.processName()), process,
                        next.volume.name, shared.work.pool);
            // The volume is not put back, so this run does not come to it again. The result keeps
            // a trace of it even if all others succeed.
            result = bfLockConflict;
            continue;
        }
        // From here on the lease travels with `next` into the Taken entry. The copy in `job` gives
        // up its share in setJob().
        next.lease = lease;
        setJob(next);
        outTextLogf(shared.listener(), job.reclaims ? BF_RCLMVOL_STARTED : BF_MIGRVOL_STARTED, job.volume.name,
                    shared.work.pool, process);
        tellNeeded();
        volumes.push_back({next});
        // A single volume needs no joint batch, since moveVolume() chooses its files itself.
        if (most == 1) break;
        const std::size_t before = batch.items.size();
        (void)chooseFrom(job.volume, batch); // failures are reported when the volume's own turn comes
        // Marks the new items with the index of their volume, which is also its place in `works`.
        // If the first volume adds 3 items and the second 2, items 0 to 2 get source 0 and items 3
        // and 4 get source 1.
        for (std::size_t i = before; i < batch.items.size(); i++) batch.items[i].source = volumes.size() - 1;
    }
    // If only one volume was found, the batch is dropped and moveVolume() begins with an empty
    // one.
    if (volumes.size() < 2) return volumes;
    // Built from the volume taken last, but valid for all: only Reclamation allows more than one
    // at once, and its jobs share one pool and one target.
    batch.order = order();
    works.resize(volumes.size());
    // One failure turns joining off for the rest of this process. The volumes are returned either
    // way, and moveVolume() then goes through each of them and moves what is still there.
    mayJoin = moveInOneTransaction(batch, works);
    for (std::size_t i = 0; i < works.size(); i++) volumes[i].done = works[i];
    return volumes;
}

BfRc VolumeRunProcess::moveVolume(Taken& taken)
{
    setJob(taken.job);
    // The count runs on over all volumes of the process, so the volume's own share is the
    // difference: 7 before and 9 after make 2.
    const std::uint64_t badBefore = badFiles;
    // Sets the process's sum aside and starts from what the joint transaction moved for this
    // volume, so that `done` holds the figures of this volume alone during moveAll().
    const TransferWork doneBefore = std::exchange(done, taken.done);
    const BfRc rc = moveAll();
    const MoveFigures own{
        .files = done.files, .bytes = done.bytes, .badFiles = badFiles - badBefore, .waitedNs = done.waitedNs};
    tellVolumeEnd(rc, own.badFiles == 0);
    // A reclaimed volume is summarized and noted by itself. The exchange below empties `done`,
    // which keeps its figures out of the sum that is restored afterwards.
    if (job.reclaims) {
        bfSummarizeMove("RECLAMATION", shared.work.pool + " (" + job.volume.name + ")", taken.started,
                        pkGetThreadContext().process, own, rc);
        // Whole seconds, cut off, on the monotonic clock: a change of the system time does not
        // distort them.
        const std::uint64_t seconds = (clockMonotonicNs() - taken.startedNs) / nsPerSecond;
        bfNoteTransfer(Transfer::reclamation, job.volume.pool,
                       {std::exchange(done, {}), job.volume.name, taken.started, static_cast<std::uint32_t>(seconds)});
    }
    // With 100 files in the sum before, a migrated volume of 5 files gives 105, and a reclaimed
    // one leaves 100.
    done.add(doneBefore);
    // Released before work() hands the job back to the list. Otherwise another process could take
    // the volume up again and find it still in use.
    taken.job.lease.reset();
    return rc;
}

void VolumeRunProcess::setJob(const VolumeJob& next)
{
    const Locked lock(mutex);
    job = next;
    // A copy kept here would hold the volume until the next job is set, even after moveVolume()
    // has released it.
    job.lease.reset(); // the caller holds the lease
}

BfRc VolumeRunProcess::moveOffsiteVolumes()
{
    const std::vector<PoolVolume>& volumes = shared.offsite->volumes;
    // The plan covers all offsite volumes together, so the first one stands for them in the status
    // and the messages. `true` selects the wording and the target of reclamation.
    setJob({volumes.front(), true});
    if (!shared.isOffsiteTold.exchange(true))
        for (const PoolVolume& volume : volumes)
            outTextLogf(shared.listener(), BF_RCLMVOL_STARTED, volume.name, shared.work.pool,
                        pkGetThreadContext().process);
    // Switches text(), order(), choose() and tellDamaged() to the offsite plan. It has to be taken
    // back before the process turns to volumes from the list, which are read directly.
    isOffsite = true;
    const BfRc rc = moveOffsite(shared.offsite->plan);
    isOffsite = false;
    // Only a failure is told here. Which volumes became empty is known when the whole run is over,
    // and Reclamation::tellOffsiteEnd() reports that.
    if (rc) tellVolumeEnd(rc, true);
    return rc;
}

BfRc VolumeRunProcess::work()
{
    shared.tellStart();
    BfRc result = shared.offsite ? moveOffsiteVolumes() : bfOk;
    // Failures that concern only some files do not stop the process; any other does. isDone() is
    // asked again before volumes are taken, so changed pool settings act during the run.
    while ((!result || bfConcernsOnlySomeFiles(result)) && !shared.isDone()) {
        std::vector<Taken> volumes = takeVolumes(result);
        // takeVolumes() passes over volumes in use, so an empty answer means that the list has run
        // out.
        if (volumes.empty()) break;
        for (Taken& taken : volumes) {
            const BfRc rc = moveVolume(taken);
            // Keeps the first serious failure. One that concerns only some files gives way to a
            // later failure, but a serious one is not overwritten.
            if (rc && (!result || bfConcernsOnlySomeFiles(result))) result = rc;
            // A volume whose move was broken off returns to the list, at the end that is taken
            // last.
            shared.volumes.done(std::move(taken.job), rc);
        }
    }
    shared.tellEnd(result);
    return result;
}

// Reads the pool anew, so that a run notices settings changed since it began. If the pool cannot
// be found, a default one is returned, not an error.
static StoragePool poolNow(std::int32_t id)
{
    StoragePool pool;
    TmTxn txn(HERE);
    return ssFindPool(txn, id, pool) == ssOk ? pool : StoragePool{};
}

// ---- Reclamation ---------------------------------------------------------------------------------------------------

namespace
{
// Reclaims the volumes of one pool: those in the list directly, the offsite ones by a plan.
// addOffsite() must be called before the run begins, because work() looks for the plan at its
// start.
class Reclamation final : public VolumeRun
{
public:
    Reclamation(const ReclamationRequest& request, const StoragePool& pool, const StoragePool& target,
                std::vector<VolumeJob> volumes, std::uint32_t processes)
        : VolumeRun(request, pool, {{}, target}, bfReclaiming, std::move(volumes)),
          threshold(request.threshold ? request.threshold : pool.reclaimPct),
          offsiteLimit(offsiteLimitOf(request, pool)), isKept(pool.reclamationType != 0),
          isByPool(!isKept && !request.threshold), processes(processes), areFiles(ssIsFilePool(pool))
    {
    }
    void addOffsite(std::vector<PoolVolume> found);

    // Static, because the limit is needed to select volumes before a run exists. For a primary
    // pool it is 0, and findOffsite() then selects none.
    static std::uint32_t offsiteLimitOf(const ReclamationRequest& request, const StoragePool& pool)
    {
        return poolTypeOf(pool.id) == PoolType::primary ? 0 : request.offsiteLimit.value_or(pool.offsiteReclaimLimit);
    }

private:
    Message<> processName() const override { return BF_RCLMVOL_PROC_DESCR; }
    void tellStart() const override;
    void tellEnd(BfRc rc) const override // failures were reported for each volume
    {
        if (!rc) outTextLogf(listener(), BF_RCLMPOOL_ENDED, pkGetThreadContext().process, work.pool);
    }
    void ended(BfRc result) override;
    // A threshold given with the request is not affected by later changes to the pool, and neither
    // is a pool with retention.
    bool isDone() const override { return isByPool && poolNow(pool).reclaimPct == 100; }
    std::size_t mostVolumesAtOnce() const override
    {
        // Shares the volumes that are left among the processes, rounded up: 10 volumes and 4
        // processes give 13 / 4 = 3. With none left it gives 0, which takeVolumes() raises to 1.
        return areFiles && !isKept ? (volumes.left() + processes - 1) / processes : 1;
    }
    void tellOffsiteEnd(BfRc result) const;

    std::string thresholdText() const { return isKept ? outGetMsgText(RESP_NONE) : std::to_string(threshold); }

    const std::uint32_t threshold, offsiteLimit;
    const bool isKept;   // the pool keeps its volumes under retention
    const bool isByPool; // the threshold is the pool's own, and RECLAIM=100 ends the run
    const std::uint32_t processes;
    const bool areFiles; // the pool's volumes are of the device type FILE
    // Leases of the offsite volumes. They belong to the run and not to a process, since all
    // processes work on these volumes together.
    std::vector<std::unique_ptr<SsLease>> leases{};
};
} // namespace

// Volumes in use are left out without a message. If none remains, `offsite` stays null and the
// processes go straight to the list.
void Reclamation::addOffsite(std::vector<PoolVolume> found)
{
    std::vector<PoolVolume> mine;
    for (PoolVolume& volume : found) {
        auto lease = std::make_unique<SsLease>(volume.id, VolumeWork::move);
        if (!*lease) continue;
        leases.push_back(std::move(lease));
        mine.push_back(std::move(volume));
    }
    if (mine.empty()) return;
    offsite = std::make_unique<OffsiteVolumes>(pool, pool, std::move(mine),
                                               PlanMessages{BF_RCLMVOL_REQUIRED, BF_VOL_OFFSITE_RECL_UNAV}, listener());
}

void Reclamation::tellStart() const
{
    const int process = static_cast<int>(pkGetThreadContext().process);
    const std::string begin = outGetMsgText(isAutomatic() ? HD_AUTOMATICALLY : HD_MANUALLY);
    if (poolTypeOf(pool) == PoolType::primary)
        return outTextLogf(listener(), BF_RCLMPOOL_PRIMARY_STARTED, process, work.pool, begin, thresholdText(),
                           minutesText());
    // The value for no limit is shown as a word, not as its number.
    const std::string limit =
        offsiteLimit == ssNoReclaimLimit ? outGetMsgText(RESP_NOLIMIT) : std::to_string(offsiteLimit);
    outTextLogf(listener(), BF_RCLMPOOL_COPY_STARTED, process, work.pool, begin, thresholdText(), limit, minutesText());
}

void Reclamation::ended(BfRc result)
{
    if (offsite) tellOffsiteEnd(result);
    const MoveFigures sum = figures();
    outTextLogf(listener(), BF_RCLMPOOL_DONE, work.pool, sum.files, std::to_string(sum.bytes), sum.rebuilt,
                sum.badFiles);
}

void Reclamation::tellOffsiteEnd(BfRc result) const
{
    // Emptiness is checked for each volume, whatever the run's result is: some volumes can be
    // empty although the plan as a whole failed.
    int emptied = 0;
    MoveFigures sum = figures();
    const auto summarize = [this](const std::string& entity, const MoveFigures& of, BfRc rc) {
        bfSummarizeMove("OFFSITE RECLAMATION", entity, started, first, of, rc);
    };
    for (const PoolVolume& volume : offsite->volumes) {
        const bool isEmpty = bfIsVolumeEmpty(volume.id);
        outTextLogf(listener(), isEmpty ? BF_RCLMVOL_OFFSITE_ENDED : BF_VOL_NOT_MOVEABLE, volume.name);
        if (isKept && !isEmpty) outTextLogf(listener(), BF_WORM_FILE_VOL_FAILED_RECLAMATION, volume.name);
        emptied += isEmpty;
        // The amounts moved are not divided among the volumes. These records therefore begin with
        // zeros, and the sums appear once, in the record for the pool below.
        if (isEmpty) summarize(work.pool + " (" + volume.name + ")", {0, 0, 0, 0, sum.processes, 1}, result);
    }
    // Told only if each offsite volume has become empty; one with files left suppresses it.
    if (emptied == static_cast<int>(offsite->volumes.size()))
        outTextLogf(listener(), BF_RCLM_OFFSITE_ENDED, work.pool, sum.processes, emptied, seconds());
    sum.offsiteVolumes = static_cast<std::uint32_t>(offsite->volumes.size());
    summarize(work.pool, sum, result);
}

using Candidate = VolumeCandidate;

// Follows each row of the pool's contents from the volume's number to its name, and from there to
// its record and status. A row that cannot be followed to its end is skipped and is not an error.
bool bfFindVolumes(TmTxnDesc* txn, const StoragePool& pool, std::vector<Candidate>& found)
{
    TbRc rc;
    for (const PoolContent& row : poolContents.scan(txn, rc, pool.id)) {
        VolumeName name{row.volume};
        Candidate one;
        if (volumeNames.fetch(txn, name) != tbOk) continue;
        one.volume.name = name.name;
        if (poolVolumes.fetch(txn, one.volume) != tbOk || ssGetVolumeStatus(txn, one.volume, one.status) != ssOk)
            continue;
        found.push_back(std::move(one));
    }
    // Tells whether the scan itself went well. On false the list may hold just a part of the
    // volumes, and the callers give up.
    return rc == tbOk;
}

// A readable volume that shares files with an unreadable one counts as offsite: it is emptied from other copies.
static void treatAsOffsite(TmTxnDesc* txn, std::vector<Candidate>& found)
{
    for (Candidate& one : found) {
        BfVolumes others;
        // Volumes that are already beyond read-only access keep their status, as do those whose
        // neighbours cannot be determined.
        if (one.status.access > VolumeAccess::readOnly || afGetSpanningVolumes(txn, one.volume.id, others) != bfOk)
            continue;
        // A volume that shares no files has an empty list here, for which all_of is true, so it
        // stays as it is.
        if (!std::all_of(others.begin(), others.end(), [txn](std::uint32_t id) { return bfCanReadVolume(txn, id); }))
            one.status.access = VolumeAccess::offsite;
    }
}

// Keeps only sequential volumes that can be read and have files to be moved. Automatic runs leave files marked as
// damaged alone, since they would read the same bad places each time.
static void dropUseless(TmTxnDesc* txn, std::vector<Candidate>& found, bool isAutomatic)
{
    const auto isUseless = [=](const Candidate& one) {
        // Later steps rely on this: takeReclaimable() and takeOldest() use the sequential status
        // without testing for it.
        if (!one.status.sequential || one.status.access > VolumeAccess::readOnly) return true;
        BfContents contents(txn, one.volume.id);
        BfContent bitfile;
        // The search stops at the first file that counts, and the volume is kept. If the contents
        // end or fail before one is found, the volume is dropped. In a run by command a damaged
        // file counts too.
        BfRc rc;
        while (!(rc = contents.next(bitfile)) && bitfile.isDamaged && isAutomatic) continue;
        return rc != bfOk;
    };
    std::erase_if(found, isUseless);
}

// Ignores the room of deleted files in aggregates while aggregates must not be rebuilt. True: some volumes stay below
// the threshold for this reason.
static bool ignoreRoomInAggregates(TmTxnDesc* txn, const StoragePool& pool, std::uint32_t threshold,
                                   std::vector<Candidate>& found)
{
    bool isAnyLeft = false;
    if (pool.reclamationType || poolTypeOf(pool.id) == PoolType::activeData || bfMayRebuild(txn)) return false;
    for (Candidate& one : found) {
        if (!one.status.sequential) continue;
        // The exchange lowers the figure to the room outside aggregates and returns the old one.
        // With a threshold of 60, a volume with 70 in all and 40 freed drops to 40 and is marked
        // as left out.
        const double all = std::exchange(one.status.sequential->reclaimablePct, one.status.sequential->freedPct);
        isAnyLeft = isAnyLeft || (all >= threshold && one.status.sequential->freedPct < threshold);
    }
    return isAnyLeft;
}

// The list is worked off from its end, so `isLater` has to put what can wait in front. Equal
// volumes keep their order.
template <typename Order>
static std::vector<VolumeJob> jobsOf(std::vector<Candidate> found, bool reclaims, const Order& isLater)
{
    std::stable_sort(found.begin(), found.end(), isLater);
    std::vector<VolumeJob> jobs;
    for (Candidate& one : found) jobs.push_back({std::move(one.volume), reclaims});
    return jobs;
}

// Takes the volumes that reach the threshold out of the list. The processes begin with the last volume of the result.
static std::vector<VolumeJob> takeReclaimable(std::vector<Candidate>& found, std::uint32_t threshold)
{
    const auto isOther = [=](const Candidate& one) { return one.status.sequential->reclaimablePct < threshold; };
    // Moves the volumes that reach the threshold to the back, so they can be taken out in one
    // piece and what remains can still be migrated.
    const auto first = std::stable_partition(found.begin(), found.end(), isOther);
    std::vector<Candidate> reclaimable(std::make_move_iterator(first), std::make_move_iterator(found.end()));
    found.erase(first, found.end());
    return jobsOf(std::move(reclaimable), true, [](const Candidate& one, const Candidate& other) {
        const Date end = one.status.sequential->endReclaim, otherEnd = other.status.sequential->endReclaim;
        // Later dates go to the front, so the volume with the earliest `endReclaim` is taken
        // first. For equal dates the fuller share of reclaimable room wins: of 60 and 80 percent,
        // 80 stands last and is taken first.
        if (end != otherEnd) return end > otherEnd;
        return one.status.sequential->reclaimablePct < other.status.sequential->reclaimablePct;
    });
}

static void tellLeft(OutStreamDesc* out)
{
    static constexpr const char* text =
        "Reconstruction of aggregates is disabled: volumes that have free room only in "
        "aggregates are left out. AUDIT RECLAIM and then CLEANUP RECLAIM enable it again.";
    // The diagnostic output gets the text in any case, a user only if one is waiting for messages.
    outDiagf(HERE, "%s", text);
    if (out) outPrintf(out, "%s~", text);
}

static BfRc findTarget(TmTxnDesc* txn, const StoragePool& pool, StoragePool& target)
{
    // Without a reclamation pool the data stays in the pool and goes to other volumes of it.
    target.name = pool.reclaimPool ? ssPoolName(txn, pool.reclaimPool) : pool.name;
    return ssFindPool(txn, target) != ssOk ? bfNoPool : bfOk;
}

// The offsite volumes that reach the threshold, beginning with the one that has most room to be freed.
static std::vector<PoolVolume> findOffsite(std::vector<Candidate> found, std::uint32_t threshold, std::uint32_t most)
{
    const auto isOther = [=](const Candidate& one) {
        return one.status.access != VolumeAccess::offsite || !one.status.sequential ||
               one.status.sequential->reclaimablePct < threshold;
    };
    std::erase_if(found, isOther);
    // Sorted from the front, unlike the jobs, because the limit below keeps the first ones: with a
    // limit of 2, volumes of 90, 70 and 65 percent leave 90 and 70.
    std::stable_sort(found.begin(), found.end(), [](const Candidate& one, const Candidate& other) {
        return one.status.sequential->reclaimablePct > other.status.sequential->reclaimablePct;
    });
    std::vector<PoolVolume> volumes;
    for (Candidate& one : found)
        if (volumes.size() < most) volumes.push_back(std::move(one.volume));
    return volumes;
}

// Selects the volumes of a pool that reach the threshold and starts the run. The transaction
// covers only the selection and ends before the processes begin.
BfRc bfBeginStgPoolReclamation(const ReclamationRequest& request)
{
    StoragePool pool{request.pool}, target;
    std::vector<Candidate> found, all;
    std::uint32_t deleted = 0;
    std::uint32_t threshold = request.threshold;
    bool isAnyLeft = false;
    if (const BfRc rc = bfPrepareWormVolumes(request, request.threshold, deleted)) return rc;
    {
        TmTxn txn(HERE);
        if (ssFindPool(txn, pool) != ssOk) return bfNoPool;
        // A pool set to 100 is not reclaimed unless the request brings its own threshold or the
        // pool keeps its volumes under retention.
        if (!request.threshold && pool.reclaimPct == 100 && !pool.reclamationType) return bfNotReclaimed;
        if (const BfRc rc = findTarget(txn, pool, target)) return rc;
        if (!bfFindVolumes(txn, pool, all)) return bfInternal;
        if (!threshold) threshold = pool.reclaimPct;
        // Has to come before the list is copied, so that direct and offsite volumes are measured
        // by the same percentages.
        isAnyLeft = ignoreRoomInAggregates(txn, pool, threshold, all);
        if (poolTypeOf(pool.id) != PoolType::primary) treatAsOffsite(txn, all);
        // The full list is kept for findOffsite(), because dropUseless() removes volumes that
        // cannot be read, and offsite volumes are looked for among all.
        found = all;
        dropUseless(txn, found, request.command.empty());
    }
    std::vector<VolumeJob> jobs = takeReclaimable(found, threshold);
    std::vector<PoolVolume> offsite =
        findOffsite(std::move(all), threshold, Reclamation::offsiteLimitOf(request, pool));
    if (isAnyLeft) tellLeft(request.out);
    // Reclaiming directly needs the source and the target open together. If the device classes do
    // not allow that, the jobs are dropped and only offsite volumes are left to do.
    if (!jobs.empty() && !pvrMayOpenBoth(pool.classId, target.classId)) {
        outTextLogf(request.out, BF_ONE_MOUNT_POINT, pool.name, target.name);
        if (offsite.empty()) return bfNoDrive;
        jobs.clear();
    }
    // Volumes deleted by the preparation count as success, even if there is nothing left to move.
    if (jobs.empty() && offsite.empty()) return deleted ? bfOk : bfNotFound;
    const bool isAway = !offsite.empty();
    // Without offsite volumes, more processes than jobs would be idle: 2 jobs and 5 allowed
    // processes give 2. An offsite plan is shared by all processes, so the full number is used
    // then.
    const auto processes =
        isAway ? pool.reclaimProcesses : std::min(static_cast<std::uint32_t>(jobs.size()), pool.reclaimProcesses);
    const auto run = std::make_shared<Reclamation>(request, pool, target, std::move(jobs), processes);
    run->addOffsite(std::move(offsite));
    return PoolRun::begin(run, processes);
}

// ---- Migration -----------------------------------------------------------------------------------------------------

bool bfIsLow(std::int32_t id, const std::optional<std::uint32_t>& lowMig)
{
    StoragePool pool;
    SpaceStatus status;
    TmTxn txn(HERE);
    // A pool that cannot be found or measured counts as low, so that a migration stops or does not
    // begin in that case.
    return ssFindPool(txn, id, pool) != ssOk || ssGetPoolStatus(txn, pool, status) != ssOk ||
           bfMigratablePct(pool, status) <= lowMig.value_or(pool.lowMig);
}

namespace
{
// Migrates volumes to the next pool until the pool is low, and can reclaim some volumes on the
// way. Both kinds of job are in the one list, and each job carries its own target.
class VolumeMigration final : public VolumeRun
{
public:
    VolumeMigration(const MigrationRequest& request, const StoragePool& pool, Targets targets,
                    std::vector<VolumeJob> volumes)
        : VolumeRun(request, pool, std::move(targets), bfMigrating, std::move(volumes)), lowMig(request.lowMig)
    {
    }

private:
    Message<> processName() const override { return BF_MIGR_PROC_DESCR; }
    // Setting the high threshold to 100 stops only automatic runs; reaching the low one stops any
    // run. Both are looked up anew each time.
    bool isDone() const override { return (isAutomatic() && poolNow(pool).highMig == 100) || bfIsLow(pool, lowMig); }
    void tellStart() const override { bfTellMigrationStart(*this, lowMig); }
    void tellEnd(BfRc rc) const override { bfTellMigrationEnd(*this, rc); }
    void ended(BfRc result) override
    {
        const MoveFigures sum = figures();
        outTextLogf(listener(), BF_MIGRPOOL_DONE, work.pool, sum.files, std::to_string(sum.bytes), sum.badFiles);
        bfSummarizeMove("MIGRATION", work.pool, started, first, sum, result);
        noteTransfer(Transfer::migration);
    }
    void gone(BfRc result) override { bfMigrationEnded(*this, result); }

    // Empty if the request names none. bfIsLow() then uses the pool's current value, so a change
    // takes effect during the run.
    const std::optional<std::uint32_t> lowMig;
};
} // namespace

// Sorts the volumes so that the one used longest ago is taken first.
static std::vector<VolumeJob> takeOldest(std::vector<Candidate> found, const StoragePool& pool)
{
    // The latest last write that is old enough. With a delay of 30 days, a volume written 10 days
    // ago is too young; without a delay the limit is foreverDate.
    const Date newest =
        pool.migrationDelayDays ? addDays(localDate(), -static_cast<int>(pool.migrationDelayDays)) : foreverDate;
    const auto isYoung = [&](const Candidate& one) { return one.status.sequential->lastWrite > newest; };
    // Young volumes are dropped unless the pool lets migration continue with them. In that case
    // they stay, and the rank below has them taken last.
    if (!pool.migrationContinues) std::erase_if(found, isYoung);
    const auto rank = [&](const Candidate& one) {
        // Compares youth first and then the latest use, be it reading or writing. As the sort is
        // descending, young volumes come to the front and the old one with the earliest use to the
        // end, where the processes begin.
        return std::pair(isYoung(one), std::max(one.status.sequential->lastWrite, one.status.sequential->lastRead));
    };
    return jobsOf(std::move(found), false,
                  [&](const Candidate& one, const Candidate& other) { return rank(one) > rank(other); });
}

BfRc bfMigrateVolumes(const MigrationRequest& request, const StoragePool& pool)
{
    VolumeRun::Targets targets;
    std::vector<Candidate> found;
    std::uint32_t deleted = 0;
    // Asked before anything else, so that a pool that is already low costs no preparation and no
    // search.
    if (bfIsLow(pool.id, request.lowMig)) return bfNotRequired;
    if (const BfRc rc = request.reclaims ? bfPrepareWormVolumes(request, 0, deleted) : bfOk) return rc;
    {
        TmTxn txn(HERE);
        targets.next.name = ssPoolName(txn, pool.next);
        if (ssFindPool(txn, targets.next) != ssOk) return bfNoNextPool;
        if (const BfRc rc = findTarget(txn, pool, targets.reclaimed)) return rc;
        if (!bfFindVolumes(txn, pool, found)) return bfInternal;
        (void)ignoreRoomInAggregates(txn, pool, pool.reclaimPct, found);
        dropUseless(txn, found, request.command.empty());
    }
    std::vector<VolumeJob> first;
    const bool isAll = request.lowMig.value_or(pool.lowMig) == 0; // what is reclaimed would have to migrate afterwards
    // Taking these volumes out of `found` keeps them from being listed a second time for
    // migration.
    if (request.reclaims && pool.reclaimPct < 100 && !isAll) first = takeReclaimable(found, pool.reclaimPct);
    std::vector<VolumeJob> jobs = takeOldest(std::move(found), pool);
    // Appended at the end, which is where VolumeList::next() takes from: the volumes to be
    // reclaimed come first, and the pool may be low before any volume has to migrate.
    jobs.insert(jobs.end(), std::make_move_iterator(first.begin()), std::make_move_iterator(first.end()));
    if (jobs.empty()) return bfNotFound;
    // No more processes than volumes: 3 jobs and 8 allowed processes give 3.
    const auto processes = std::min(static_cast<std::uint32_t>(jobs.size()), pool.migrationProcesses);
    return PoolRun::begin(std::make_shared<VolumeMigration>(request, pool, targets, std::move(jobs)), processes);
}
