// Backup of a pool. Each process takes the next volume or, in a disk pool, the next nodes whose data the copy pool
// keeps together.
#include "movement/poolbackup.h"

#include "bitfile/bfinventory.h"
#include "bitfile/bfquery.h"
#include "inventory/imresolve.h"
#include "messages/bitfile.h"
#include "movement/restoreplan.h"
#include "movement/volumelist.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "policy/pmpools.h"
#include "session/assignid.h"
#include "storage/ssformat.h"

namespace
{
// Holds the messages that differ between the two kinds of target. The sets below are filled by
// position, and process and preview, started and previewStarted, ended and cancelled have equal
// types, so swapped entries would compile and log the wrong message.
struct BackupWords {
    Message<> process, preview;
    Message<Text, Text, UInt, Text, UInt, Text, Text> status;
    Message<Text, Text, Int> started, previewStarted;
    Message<Int, Text> ended, cancelled;
    Message<Text, Text, UInt, Text, UInt, Text> done;
    Message<Text, Text, UInt, Text> previewDone;
    Message<Text> needsVolume;
};
constexpr BackupWords ofCopies{
    BF_BACKPOOL_PROC_DESCR,   BF_BACKPOOL_PREV_PROC_DESCR, BF_BACKPOOL_PROC_STATUS, BF_BACKPOOL_STARTED,
    BF_BACKPOOL_PREV_STARTED, BF_BACKPOOL_ENDED,           BF_BACKPOOL_CANCELLED,   BF_BACKPOOL_DONE,
    BF_BACKPOOL_PREV_DONE,    BF_BACKUPVOL_REQUIRED};
constexpr BackupWords ofActiveData{
    BF_COPYACTIVE_PROC_DESCR,   BF_COPYACTIVE_PREV_PROC_DESCR, BF_COPYACTIVE_PROC_STATUS, BF_COPYACTIVE_STARTED,
    BF_COPYACTIVE_PREV_STARTED, BF_COPYACTIVE_ENDED,           BF_COPYACTIVE_CANCELLED,   BF_COPYACTIVE_DONE,
    BF_COPYACTIVE_PREV_DONE,    BF_COPYACTIVEVOL_REQUIRED};

class PoolBackup final : public PoolRun
{
public:
    // The order of the members matters: words depends on isOfActiveData, and out reads the given
    // jobs before they are moved into jobs.
    PoolBackup(const PoolBackupRequest& request, const StoragePool& pool, std::int32_t copyPool,
               std::vector<VolumeJob> given, std::unique_ptr<const DfBackup> begun)
        : PoolRun(request, pool.id, bfCopying, copyPool), copyPoolName(request.copyPool),
          way(request.pool + " -> " + request.copyPool), copyPool(copyPool),
          isOfActiveData(poolTypeOf(copyPool) == PoolType::activeData), words(isOfActiveData ? ofActiveData : ofCopies),
          preview(request.preview), out(outOf(given)), jobs(std::move(given)), onDisk(std::move(begun))
    {
        for (const std::uint32_t node : pmGetActiveDataNodeList(copyPool)) nodes.insert(node);
        (void)smAssignId(IdKind::object, newcomer);
    }
    bool takes(std::uint32_t node) const { return !isOfActiveData || nodes.contains(node); }
    const std::string copyPoolName, way;
    const std::int32_t copyPool;
    const bool isOfActiveData;
    const BackupWords& words;
    const BackupPreview preview;
    std::set<std::uint32_t> nodes; // the nodes whose data goes into an active-data pool
    const BfVolumes out;           // volumes that cannot be read
    VolumeList jobs;
    const std::unique_ptr<const DfBackup> onDisk; // knows the first bitfile that may lack a copy; null: all are checked

    std::uint64_t newcomer = UINT64_MAX;   // the first file that came after the begin
    std::atomic<std::uint32_t> working{0}; // processes that may still find jobs

    void noteMissing(const std::set<std::uint64_t>& bitfiles)
    {
        const Locked lock(mutex);
        // The set is sorted, so its first entry is the lowest. {12, 40} from one process and {30}
        // from another leave 12, the bitfile from which the next backup has to check again.
        if (!bitfiles.empty()) missing = std::min(missing, *bitfiles.begin());
    }

private:
    static BfVolumes outOf(const std::vector<VolumeJob>& jobs)
    {
        BfVolumes out;
        for (const VolumeJob& job : jobs)
            if (job.isOut) out.insert(job.volume.id);
        return out;
    }
    PoolProcessPointer makeProcess(std::shared_ptr<PoolRun> self) override;
    Message<> processName() const override { return preview == BackupPreview::none ? words.process : words.preview; }
    void ended(BfRc result) override;

    PkMutex mutex{"backup of a pool"};
    std::uint64_t missing GUARDED_BY(mutex) = UINT64_MAX;
};

class BackupProcess final : public PoolProcess
{
public:
    explicit BackupProcess(std::shared_ptr<PoolRun> run)
        : PoolProcess(std::move(run)), shared(static_cast<PoolBackup&>(*this->run))
    {
        // A process counts from the time it is made, so one that has not begun its work yet keeps
        // the others from taking the pool for done.
        shared.working++;
    }
    std::string text() override
    {
        return outGetMsgText(shared.words.status, shared.work.pool, shared.copyPoolName, static_cast<unsigned>(items),
                             outFmtNumber64(bytes), static_cast<unsigned>(badFiles), outFmtNumber64(badBytes),
                             currentSize());
    }
    BfRc work() override;

private:
    BfRc copyMoved();
    BfRc copyNodes();
    BfRc chooseOfNodes(MoveBatch& batch);
    bool canRead(TmTxnDesc* txn, const DiskBitfile& bitfile) const;
    BfRc copyVolume();
    BfRc copyFrom(const BfVolumePlace& begin);
    bool isNew(std::uint64_t bitfile) const;
    void noteCopied(const BfVolumePlace& upTo) const;
    BfRc choose(MoveBatch& batch) override;
    BfRc planMore();
    BfRc count(std::atomic<std::uint64_t>& files, std::atomic<std::uint64_t>& size); // copies nothing
    BfRc countMissing();
    void tellDamaged(const ImObjectNames& object, std::uint64_t bitfile) override
    {
        outTextLogf(shared.listener(), BF_BACKUP_DAMAGED_BITFILE_SKIPPED,
                    job.nodes.empty() ? job.volume.name : bfDiskVolumeOf(shared.pool, bitfile), object.node,
                    object.kind, object.filespace, object.object, static_cast<int>(object.fs), shared.work.pool);
    }
    void tellEnd(BfRc rc) const;

    PoolBackup& shared;
    VolumeJob job;
    BfVolumes told;        // volumes that people have to have at hand
    bool isAgain = false;  // looks only for files that have moved
    std::size_t node = 0;  // index of the job's node that is being copied
    MigrationBitfile last; // the last bitfile of this node that was checked
    // The state of one pass over a volume. txn is declared first because contents reads through
    // it, and it is thus destroyed last. The member last starts at the begin of the pass, so a
    // volume with nothing more to read keeps its stored place.
    struct Place {
        Place(std::uint32_t volume, const BfVolumePlace& from) : contents(txn, volume, from), last(from) {}
        TmTxn txn{HERE};
        BfContents contents;
        bool isAtEnd = false;
        BfVolumePlace last;
        std::optional<BfVolumePlace> left{}; // the first bitfile that is left to a later backup
    };
    std::unique_ptr<Place> place{};
};
} // namespace

PoolProcessPointer PoolBackup::makeProcess(std::shared_ptr<PoolRun> self)
{
    return std::make_shared<BackupProcess>(std::move(self));
}

void PoolBackup::ended(BfRc result)
{
    const MoveFigures sum = figures();
    const std::string size = outFmtNumber64(sum.bytes);
    if (preview == BackupPreview::all)
        outTextLogf(listener(), words.previewDone, work.pool, copyPoolName, static_cast<unsigned>(sum.files), size);
    // A preview ends here, so it neither stores a new starting point nor adds to the activity
    // summary.
    if (preview != BackupPreview::none) return;
    {
        const Locked lock(mutex);
        // The starting point is stored only after a good result with no unreadable volume, as
        // otherwise a later run would skip bitfiles that were not reached. missing is still
        // UINT64_MAX if no process left a bitfile behind.
        if (!result && out.empty() && onDisk) onDisk->succeeded(missing);
    }
    outTextLogf(listener(), words.done, work.pool, copyPoolName, static_cast<unsigned>(sum.files), size,
                static_cast<unsigned>(sum.badFiles), outFmtNumber64(sum.badBytes));
    bfSummarizeMove("STGPOOL BACKUP", way, started, first, sum, result);
    noteTransfer(Transfer::backup, copyPoolName);
}

// ---- One process ---------------------------------------------------------------------------------------------------

BfRc BackupProcess::choose(MoveBatch& batch)
{
    batch.order = {shared.pool, shared.copyPool, BfOldCopy::stays};
    if (!job.nodes.empty()) return chooseOfNodes(batch);
    // The plan is used up before the end of the volume is looked at: planMore() can reach the end
    // and still leave bitfiles in the plan.
    while (choosePlanned(batch) != bfOk) {
        // planMore() stops with bfOk on a cancel without reaching the end, so without this test
        // the loop would not finish.
        if (isCancelled()) return bfCancelled;
        if (const BfRc rc = place->isAtEnd ? bfNotFound : planMore()) return rc;
    }
    return bfOk;
}

// Whether the bitfile came after the backup's begin. One that a move has rebuilt is newer than its files.
bool BackupProcess::isNew(std::uint64_t bitfile) const
{
    // An aggregate is judged by its first file. With newcomer 500, a bitfile 510 is new, but an
    // aggregate 620 whose first file is 310 counts as old and is still copied.
    AggregateMember first;
    const bool isAggregate = aggregateMembers.first(place->txn, first, bitfile) == tbOk;
    return (isAggregate ? first.file : bitfile) >= shared.newcomer;
}

// Plans copies of bitfiles that have none. A bitfile that began on another volume is copied with that volume.
BfRc BackupProcess::planMore()
{
    BfRc rc = bfOk;
    bool isEnough = false;
    beginPlan(place->txn, shared.preview == BackupPreview::none ? shared.copyPool : 0);
    for (BfContent bitfile; !rc && !isEnough && !isCancelled();) {
        rc = place->contents.next(bitfile);
        if (rc) continue;
        place->last = std::max(place->last, bitfile.place);
        if (bitfile.isCached || bitfile.segment > 0 || isPassedOver(bitfile.id)) continue;
        // Files that are skipped here may still lack a copy. The first such place is kept, so that
        // noteCopied() lets the next backup begin there and not behind them.
        if (!shared.takes(bitfile.node) || (isAgain && isNew(bitfile.id))) {
            if (!place->left) place->left = bitfile.place;
            continue;
        }
        bool has = false;
        rc = bfHasCopy(place->txn, bitfile.id, shared.copyPool, has);
        isEnough = !rc && !has && !plan(place->txn, bitfile);
    }
    // Reaching the end is not an error: choose() gets bfOk, takes what was planned and sees
    // isAtEnd once the plan is used up.
    place->isAtEnd = rc == bfNotFound;
    return rc == bfNotFound ? bfOk : rc;
}

// Goes through the same choose() as a real backup, but adds up the batches. A preview passes items
// and bytes, countMissing() passes badFiles and badBytes.
BfRc BackupProcess::count(std::atomic<std::uint64_t>& files, std::atomic<std::uint64_t>& size)
{
    TbRc scanned;
    const auto tell = [this](std::uint32_t volume) {
        if (told.insert(volume).second) bfTellVolume(place->txn, shared.listener(), shared.words.needsVolume, volume);
    };
    for (;;) {
        MoveBatch batch;
        if (isCancelled()) return bfCancelled;
        if (const BfRc rc = choose(batch)) return rc == bfNotFound ? bfOk : rc;
        tell(job.volume.id);
        for (const MoveItem& item : batch.items) {
            for (const BitfileSegment& one : sequentialFileSegments.scan(place->txn, scanned, shared.pool, item.id))
                tell(one.volume); // files can go on there
            if (shared.preview == BackupPreview::onlyVolumes) continue;
            std::vector<std::uint64_t> objects;
            if (const BfRc rc = bfResolveSuperBitfile(place->txn, item.id, objects); rc && rc != bfNotFound) return rc;
            if (!shared.isOfActiveData) {
                files += objects.size();
                size += item.size;
                continue;
            }
            for (const std::uint64_t id : objects) {
                // length starts as the size of the bitfile, and fetch() replaces it for a member
                // of an aggregate. For an aggregate of 900 bytes with active files of 200 and 300
                // bytes, 2 files and 500 bytes are added; a plain active file adds its full size.
                AggregatedFile file{id, item.id, 0, item.size};
                if (!bfInventory().isActive(place->txn, id)) continue;
                (void)aggregatedFiles.fetch(place->txn, file); // finds nothing if the bitfile is no aggregate
                files++;
                size += file.length;
            }
        }
    }
}

// Counts the bitfiles without a copy on a volume that cannot be read.
BfRc BackupProcess::countMissing()
{
    // badFiles runs on across the volumes of this process, so the value from before tells whether
    // this one added to it. If the bitfiles here have their copies, the result is bfOk.
    const std::uint64_t before = badFiles;
    place = std::make_unique<Place>(job.volume.id, BfVolumePlace{});
    beginPlan(place->txn, 0);
    const BfRc rc = count(badFiles, badBytes);
    place.reset();
    return rc || badFiles == before ? rc : bfUnavailable;
}

// Stores where the next backup of the volume begins: at `upTo`, or at the first bitfile that was not copied.
void BackupProcess::noteCopied(const BfVolumePlace& upTo) const
{
    // The nearest of three places wins. If reading came to 90, the first file left out is at 40
    // and one that could not be copied is at 25, then 25 is stored.
    BfVolumePlace end = place->left ? std::min(*place->left, upTo) : upTo;
    for (const std::uint64_t id : unmovableBitfiles()) {
        TbRc rc;
        // A bitfile can have segments on other volumes too, and their places say nothing about
        // this one.
        for (const BitfileSegment& segment : sequentialFileSegments.scan(place->txn, rc, shared.pool, id))
            if (segment.volume == job.volume.id) end = std::min(end, BfVolumePlace{segment.start, segment.offset});
        if (rc) return;
    }
    (void)afCheckSetBackupOptimization(job.volume.id, shared.copyPool, end); // a failure only costs time
}

BfRc BackupProcess::copyFrom(const BfVolumePlace& begin)
{
    BfRc rc;
    // A bitfile in use does not fail the pass, so the volume is read again from begin until no
    // conflict is reported or an error ends it. Bitfiles copied in an earlier round now have a
    // copy, and planMore() drops them.
    do {
        place = std::make_unique<Place>(job.volume.id, begin);
        // choose() asks for planned bitfiles before it plans, so the plan is begun anew here and
        // does not start with that of another volume.
        beginPlan(place->txn, 0);
        rc = shared.preview == BackupPreview::none ? moveAll() : count(items, bytes);
    } while (!rc && hadConflicts());
    return rc;
}

BfRc BackupProcess::copyVolume()
{
    BfVolumePlace begin;
    // Previews and volumes that are not sequential are read from their start and leave no place
    // behind.
    const bool isNoted = shared.preview == BackupPreview::none && job.volume.strategy == Strategy::sequential;
    if (isNoted)
        if (const BfRc rc = afGetBackupOptimization(job.volume.id, shared.copyPool, begin)) return rc;
    const BfRc rc = copyFrom(begin);
    if (isNoted && !rc) noteCopied(place->last);
    place.reset();
    return rc;
}

bool BackupProcess::canRead(TmTxnDesc* txn, const DiskBitfile& bitfile) const
{
    // The first segment decides. If it is not found, the bitfile passes as readable; without
    // unreadable volumes the lookup is saved.
    BitfileSegment first{bitfile.pool, bitfile.id, 0};
    return shared.out.empty() || diskFileSegments.fetch(txn, first) != tbOk || !shared.out.contains(first.volume);
}

BfRc BackupProcess::chooseOfNodes(MoveBatch& batch)
{
    TmTxn txn(HERE);
    // node and last outlive the call: a full batch returns without advancing node, and the next
    // call goes on in the same node from last. Going to the next node clears last, as it is a
    // position within one node.
    for (; node < job.nodes.size(); node++, last = {}) {
        if (!shared.takes(job.nodes[node])) continue;
        last.pool = shared.pool;
        last.node = job.nodes[node];
        BfRc failed = bfOk;
        const BfRc rc = bfReadMigratable(
            txn, last,
            [&](const DiskBitfile& row) {
                if (batch.isFull() || isCancelled()) return false;
                // Setting has for these leaves them out of the batch. Bitfiles on unreadable
                // volumes are counted by countMissing() in the jobs for those volumes.
                bool has = isPassedOver(row.id) || !canRead(txn, row);
                if (!has) failed = bfHasCopy(txn, row.id, shared.copyPool, has);
                if (!has && !failed) batch.add({row.id, row.size});
                return failed == bfOk;
            },
            shared.onDisk ? shared.onDisk->first : 0);
        if (rc || failed) return rc ? rc : failed;
        // The callback stops in the same way for a full batch and for a cancel; this test must
        // come before a node that was read in part is taken for done.
        if (isCancelled()) return bfCancelled;
        if (batch.isFull()) return bfOk;
    }
    return batch.items.empty() ? bfNotFound : bfOk;
}

BfRc BackupProcess::copyNodes()
{
    BfRc rc;
    do {
        // Another round starts at the first node, since a bitfile that was in use can lie before
        // last; those copied by now are sorted out by bfHasCopy().
        node = 0;
        last = {};
        rc = moveAll();
    } while (!rc && hadConflicts());
    shared.noteMissing(unmovableBitfiles());
    return rc;
}

void BackupProcess::tellEnd(BfRc rc) const
{
    static constexpr MoveEnd<Text, Int> ends[] = {{bfUnavailable, BF_BACKUP_MEDIA_INACCESSIBLE},
                                                  {bfNoDrive, BF_BACKUP_MP_NOT_AVAILABLE},
                                                  {bfReadFailed, BF_BACKUP_INPUT_ERROR},
                                                  {bfWriteFailed, BF_BACKUP_OUTPUT_ERROR},
                                                  {bfNoLogSpace, BF_BACKUP_NO_LOG_SPACE},
                                                  {bfNoDbSpace, BF_BACKUP_NO_DB_SPACE},
                                                  {bfLockConflict, BF_BACKUP_LOCK_CONFLICT},
                                                  {bfNoMemory, BF_BACKUP_NO_MEMORY},
                                                  {bfAborted, BF_BACKUP_TXN_ABORTED}};
    const int process = static_cast<int>(pkGetThreadContext().process);
    const std::string command = shared.work.command + " (" + shared.way + ")";
    if (!rc) return outTextLogf(shared.listener(), shared.words.ended, process, shared.work.pool);
    if (rc == bfCancelled) return outTextLogf(shared.listener(), shared.words.cancelled, process, shared.work.pool);
    if (rc == bfNoSpace || rc == bfTooLarge)
        return outTextLogf(shared.listener(), BF_BACKUP_NO_SPACE, command, process, shared.copyPoolName);
    const Message<Text, Int> message = bfMessageOf(rc, ends, BF_BACKUP_INTERNAL_ERROR);
    outTextLogf(shared.listener(), message, command, process);
}

// Files can have moved from a volume before its turn came, to one that was done or is new.
BfRc BackupProcess::copyMoved()
{
    StoragePool from;
    std::vector<VolumeCandidate> found;
    {
        TmTxn txn(HERE);
        if (ssFindPool(txn, shared.pool, from) != ssOk || !bfFindVolumes(txn, from, found)) return bfInternal;
    }
    for (const VolumeCandidate& one : found) {
        if (one.volume.strategy == Strategy::disk || one.status.access > VolumeAccess::readOnly) continue;
        // The new job has no nodes, so choose() plans by volume. copyVolume() starts at the place
        // stored by the earlier pass, which keeps a volume without changes cheap.
        job = {one.volume};
        if (const BfRc rc = copyVolume()) return rc;
    }
    return bfOk;
}

BfRc BackupProcess::work()
{
    const bool isPreview = shared.preview != BackupPreview::none;
    outTextLogf(shared.listener(), isPreview ? shared.words.previewStarted : shared.words.started, shared.work.pool,
                shared.copyPoolName, static_cast<int>(pkGetThreadContext().process));
    BfRc result = bfOk;
    while (shared.jobs.next(job)) {
        const BfRc rc = job.isOut ? countMissing() : job.nodes.empty() ? copyVolume() : copyNodes();
        if (rc) result = rc;
        // done() comes before the break so that the list learns of this job even when the process
        // gives up.
        shared.jobs.done(std::move(job), rc);
        if (rc && !bfConcernsOnlySomeFiles(rc)) break;
    }
    // The count is lowered only if the tests before it hold. Of three good processes two see 2 and
    // 1, and the last sees 0 and looks for moved files. If one had a problem, the count stays
    // above 0 and none looks.
    isAgain = !isPreview && !result && !badFiles && !--shared.working;
    for (int round = 0; round < 3 && isAgain && !result; round++) result = copyMoved(); // more can move meanwhile
    tellEnd(result);
    return result;
}

// ---- The begin -----------------------------------------------------------------------------------------------------

// The nodes that have bitfiles from `first` on in a disk pool. If the pool has any data, at least one node is returned.
static std::set<std::uint32_t> nodesIn(TmTxnDesc* txn, std::int32_t pool, std::uint64_t first, TbRc& rc)
{
    std::set<std::uint32_t> nodes;
    for (const DiskCluster& row : diskClusters.scan(txn, rc, pool)) {
        nodes.insert(row.node);
        // One node is enough when first is set: it gives the backup a job even if nothing is new,
        // so that findJobs() does not report bfNotFound. With first 700, the scan below adds the
        // nodes of this pool's bitfiles from 700 on.
        if (first) break;
    }
    if (rc || !first) return nodes;
    for (const DiskBitfile& row : diskBitfiles.scanBetween(txn, rc, {.low = diskBitfiles.keyOf(first)}))
        if (row.pool == pool) nodes.insert(row.node);
    return nodes;
}

// Makes a job for each group of nodes whose data the copy pool keeps together.
static BfRc findNodes(TmTxnDesc* txn, std::int32_t pool, std::int32_t copyPool, std::uint64_t first,
                      std::vector<VolumeJob>& jobs)
{
    TbRc rc;
    const BfClusters clusters(txn, copyPool);
    std::map<std::uint64_t, std::vector<std::uint32_t>> nodes;
    // If nodes 3 and 7 share cluster 1 and node 5 has cluster 2, the jobs are {3, 7} and {5}, so
    // the data of one cluster is copied by one process.
    for (const std::uint32_t node : nodesIn(txn, pool, first, rc)) nodes[clusters.ofNode(txn, node)].push_back(node);
    for (auto& [cluster, members] : nodes) jobs.push_back({.nodes = std::move(members)});
    return rc ? bfInternal : bfOk;
}

static BfRc findJobs(const PoolBackupRequest& request, StoragePool& pool, StoragePool& copyPool,
                     std::vector<VolumeJob>& jobs, std::unique_ptr<const DfBackup>& onDisk)
{
    TmTxn txn(HERE);
    pool.name = request.pool;
    copyPool.name = request.copyPool;
    if (ssFindPool(txn, pool) != ssOk || ssFindPool(txn, copyPool) != ssOk) return bfNoPool;
    std::vector<VolumeCandidate> found;
    if (!bfFindVolumes(txn, pool, found)) return bfInternal;
    const bool isPreview = request.preview != BackupPreview::none;
    const bool areShared = pool.strategy == Strategy::disk && !isPreview; // all processes read all volumes
    for (VolumeCandidate& one : found) {
        const bool isAway = one.status.state == VolumeState::offline ||
                            one.status.access == VolumeAccess::unavailable ||
                            one.status.access == VolumeAccess::destroyed;
        const bool isOut = isAway && !bfIsVolumeEmpty(one.volume.id);
        if (isOut) outMsgf(BF_VOL_BACKUPVOL_UNAV, one.volume.name);
        // Unreadable volumes get a job in a real backup, to count what lacks a copy. Readable ones
        // get one unless the jobs are made by nodes, so a preview of a disk pool still goes by
        // volume.
        if (isOut ? !isPreview : !areShared) jobs.push_back({std::move(one.volume), false, isOut});
    }
    if (areShared && poolTypeOf(copyPool.id) == PoolType::copy)
        onDisk = std::make_unique<const DfBackup>(pool.id, copyPool.id);
    const BfRc rc = areShared ? findNodes(txn, pool.id, copyPool.id, onDisk ? onDisk->first : 0, jobs) : bfOk;
    return rc || !jobs.empty() ? rc : bfNotFound;
}

BfRc bfBeginStgPoolBackup(const PoolBackupRequest& request)
{
    StoragePool pool, copyPool;
    std::vector<VolumeJob> jobs;
    std::unique_ptr<const DfBackup> onDisk;
    if (const BfRc rc = findJobs(request, pool, copyPool, jobs, onDisk)) return rc;
    // jobs is moved from in the next statement, so its size is taken first.
    const auto processes = std::min(static_cast<std::uint32_t>(jobs.size()), request.processes);
    const auto run = std::make_shared<PoolBackup>(request, pool, copyPool.id, std::move(jobs), std::move(onDisk));
    const bool isAlone = request.preview != BackupPreview::none || !ssIsNative(pool); // an image takes two drives
    return PoolRun::begin(run, isAlone ? 1 : processes);
}
