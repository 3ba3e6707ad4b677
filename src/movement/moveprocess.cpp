/*
 * Moves bitfiles in batches and keeps count of what was moved, refused or unreadable. moveAll()
 * asks choose() for a batch and gives it to moveInTime(), which calls move() until the batch is
 * empty, one transaction per call. Batches can be filled from a plan, which chooseFrom() makes
 * from the contents of a volume and movePlanned() gets from a RestorePlan. Refused files gather in
 * `passedOver`, which later choices consult, and the reason for the refusal becomes the result
 * when nothing is left to choose. moveInOneTransaction() is a separate path that moves from
 * several volumes, all or nothing.
 */
#include "movement/moveprocess.h"

#include <deque>

#include "accounts/actsummary.h"
#include "accounts/node.h"
#include "bitfile/bfdelvol.h"
#include "bitfile/bfquery.h"
#include "inventory/imfs.h"
#include "inventory/imresolve.h"
#include "inventory/imrestore.h"
#include "kernel/options.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "movement/restoreplan.h"
#include "output/displayname.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/point.h"
#include "process/media.h"
#include "storage/sequential/as.h"
#include "storage/ss.h"

static constexpr std::uint32_t pauseMs = 50;
static constexpr std::uint64_t longestNs = 30 * nsPerSecond; // the longest time for one transaction

bool MoveBatch::isFull() const
{
    // Either limit suffices. The size is widened before the shift, as 4096 MB would already exceed
    // 32 bits. The test comes before a file is added, so one large file may take a batch past the
    // limit.
    return static_cast<std::int64_t>(items.size()) >= options.moveBatchSizeFiles ||
           bytes >= static_cast<std::uint64_t>(options.moveSizeThresholdMB) << 20;
}

std::string MoveProcess::currentSize() const
{
    // Read once, so that the number tested is also the one shown, even if a copy ends in between.
    const std::uint64_t size = current;
    return size ? outFmtNumber64(size) : outGetMsgText(RESP_NONE);
}

// ---- One batch -----------------------------------------------------------------------------------------------------

bool bfConcernsOnlySomeFiles(BfRc rc)
{
    // After these results the other files can still be moved. With any other failure move() stops
    // at the file.
    return rc == bfNotFound || rc == bfLockConflict || rc == bfDamaged || rc == bfUnavailable || rc == bfTooLarge;
}

BfRc MoveProcess::copy(BfMover& mover, const MoveItem& item)
{
    // Lets currentSize() show the file while it is being copied; 0 stands for none.
    current = item.size;
    const BfRc rc = mover.copy(item.id);
    current = 0;
    return rc;
}

// To be called after the commit, so that files of a transaction that failed are not counted.
void MoveProcess::count(const BfMoved& moved)
{
    items += moved.files;
    bytes += moved.bytes;
    rebuilt += moved.rebuilt;
}

// Moves the bitfiles of a batch in one transaction. Those that were moved or refused leave the batch.
BfRc MoveProcess::move(MoveBatch& batch)
{
    TmTxn txn(HERE);
    if (!batch.avoided.empty()) asAvoid(txn, batch.avoided);
    BfMover mover(session, txn, batch.order);
    BfRc rc = bfOk;
    const std::uint64_t latest = clockMonotonicNs() + longestNs;
    auto next = batch.items.begin();
    // The time is checked between files, so a single long one can exceed it. What is not reached
    // stays in the batch for the next transaction.
    for (; next != batch.items.end() && clockMonotonicNs() < latest; ++next) {
        const MoveItem& item = *next;
        rc = copy(mover, item);
        if (!mover.canGoOn()) return rc;
        // `next` still points to the file that failed, so it stays in the batch, while the files
        // before it are committed below.
        if (rc && !bfConcernsOnlySomeFiles(rc)) break;
        // The refusal is noted and `rc` set back, or the loop would hand an old result to the
        // caller.
        if (rc) noteRefusal(item.id, std::exchange(rc, bfOk));
    }
    (void)POINT("movement.beforeCommit");
    BfMoved moved;
    if (const BfRc failed = mover.finish(moved)) return failed;
    const TmRc failed = txn.end();
    done.note(moved, failed == tmOk);
    if (failed) return failed == tmAborted ? bfAborted : bfInternal;
    // Only now, after the commit, do files leave the batch; after a failure all are still there
    // for another attempt. If time ran out after 300 of 500 files, 200 remain.
    batch.items.erase(batch.items.begin(), next);
    count(moved);
    for (const std::uint64_t id : moved.left) noteRefusal(id, bfLockConflict);
    for (const BfUnread& one : moved.unread) noteUnread(one);
    // Nothing was moved though nothing failed, as when all files were locked. The pause keeps the
    // process from asking for them again at once.
    if (!rc && moved.files == 0 && pkDelayThread(pauseMs)) return bfCancelled;
    return rc;
}

void MoveProcess::noteRefusal(std::uint64_t bitfile, BfRc why)
{
    static constexpr int mostConflicts = 20;
    if (why == bfLockConflict) isContended = true;
    // The first 19 conflicts over a file leave it eligible; the 20th passes it over for good and
    // makes the conflict the reason. Other refusals count at once.
    if (why == bfLockConflict && ++conflicts[bitfile] < mostConflicts) return;
    passedOver.insert(bitfile);
    // Files that are gone or damaged do not turn the result of the run into a failure.
    if (why != bfNotFound && why != bfDamaged) refusal = why;
}

void MoveProcess::noteUnread(const BfUnread& one)
{
    TmTxn txn(HERE);
    ImObjectNames names;
    // Passed over and counted in any case; only the message depends on finding the object's names.
    passedOver.insert(one.bitfile);
    badFiles++;
    badBytes += one.bytes;
    if (imResolveObject(txn, one.id, names) == imOk) tellDamaged(names, one.bitfile);
}

void MoveProcess::noteDamaged(const MoveItem& item)
{
    TmTxn txn(HERE);
    std::vector<std::uint64_t> objects;
    // A list that was read in part is still used. After this line the division below cannot meet
    // 0: with no objects the loop does not run. 1000 bytes in 3 objects count as 333 each.
    if (bfResolveSuperBitfile(txn, item.id, objects) != bfOk && objects.empty()) return;
    for (const std::uint64_t id : objects) noteUnread({id, item.id, item.size / objects.size()});
}

// ---- Restores of clients -------------------------------------------------------------------------------------------

void RestoredFilespaces::begin(const std::string& newVolume)
{
    volume = newVolume;
    // What is known holds for one volume, so a restore is looked up and reported anew for the
    // next.
    known.clear();
    hasSome = false;
}

bool RestoredFilespaces::has(TmTxnDesc* txn, const BfContent& bitfile)
{
    // The entry is made before the answer is known. Later files of the same filespace find it and
    // are spared both the lookup and a second message.
    const auto [filespace, isNew] = known.emplace(std::pair(bitfile.node, bitfile.group), false);
    if (!isNew) return filespace->second;
    filespace->second = imCheckRestores(txn, bitfile.node, bitfile.group) == imLockConflict;
    if (!filespace->second) return false;
    hasSome = true;
    std::string name;
    (void)imGetFsName(txn, bitfile.node, bitfile.group, name);
    outTextLogf(out, BF_RESTORE_IN_PROGRESS, admNodeNameForId(bitfile.node), outDisplayName(name), volume,
                bitfile.group);
    return true;
}

// ---- Volumes -------------------------------------------------------------------------------------------------------

BfRc MoveProcess::deleteCached(std::int32_t pool, std::span<const std::uint64_t> bitfiles)
{
    if (bitfiles.empty()) return bfOk;
    TmTxn txn(HERE);
    for (const std::uint64_t id : bitfiles) {
        const BfRc rc = bfDeleteCachedCopy(txn, pool, id);
        // A copy in use is passed over, and the rest are still deleted. One that is already gone
        // needs nothing; any other failure leaves the transaction without its commit.
        if (rc == bfInUse) noteRefusal(id, bfUnavailable);
        if (rc && rc != bfInUse && rc != bfNotFound) return rc;
    }
    return txn.end() == tmOk ? bfOk : bfAborted;
}

BfRc MoveProcess::chooseFrom(const PoolVolume& volume, MoveBatch& batch)
{
    static constexpr std::size_t mostCached = 10'000;
    // The plan outlives a call and serves several batches of the same volume; for another volume
    // it is worthless.
    if (std::exchange(plannedVolume, volume.id) != volume.id) planned.clear();
    // Each round first uses up the plan, then reads the volume for a new one. Cached copies are
    // not moved but deleted, at most 10,000 per round, after the reading transaction has ended.
    for (std::vector<std::uint64_t> cached;; cached.clear()) {
        if (choosePlanned(batch) == bfOk) return bfOk;
        BfRc rc = bfOk;
        {
            TmTxn txn(HERE);
            beginPlan(txn, batch.order.to);
            BfContents contents(txn, volume.id);
            BfContent bitfile;
            while (cached.size() < mostCached && !isCancelled() && !(rc = contents.next(bitfile))) {
                if (isPassedOver(bitfile.id)) continue;
                if (bitfile.isCached)
                    cached.push_back(bitfile.id);
                else if (mayMove(txn, bitfile) && !plan(txn, bitfile))
                    break;
            }
        }
        if (rc && rc != bfNotFound) return rc;
        if (const BfRc failed = deleteCached(volume.pool, cached)) return failed;
        // With an empty plan the search ends only if the volume was read to its end. If the round
        // stopped because it had enough cached copies, `rc` is bfOk and the reading starts over.
        if (planned.empty() && (rc || isCancelled())) return rc ? rc : bfCancelled;
    }
}

// ---- Plans ---------------------------------------------------------------------------------------------------------

static void sortByCluster(std::vector<MoveItem>& items)
{
    // Files of a cluster come together, and a stable sort keeps them in the order in which they
    // were read.
    std::stable_sort(items.begin(), items.end(),
                     [](const MoveItem& one, const MoveItem& other) { return one.cluster < other.cluster; });
}

void MoveProcess::beginPlan(TmTxnDesc* txn, std::int32_t target)
{
    planned.clear();
    place = 0;
    // plan() uses these clusters, so beginPlan() must have been called before it.
    clusters.emplace(txn, target);
}

bool MoveProcess::plan(TmTxnDesc* txn, const BfContent& bitfile)
{
    static constexpr std::size_t most = 200'000;
    planned.push_back({bitfile.id, bitfile.size, clusters->of(txn, bitfile.node, bitfile.group)});
    // The file is added in any case; false tells the caller that the plan has reached its limit
    // and reading should stop.
    return planned.size() < most;
}

BfRc MoveProcess::choosePlanned(MoveBatch& batch)
{
    // Sorted only before the first file is taken, since a later sort would move files across
    // `place`. A batch that arrives full takes nothing and still gives bfOk.
    if (place == 0) sortByCluster(planned);
    const std::size_t before = batch.items.size();
    for (; place < planned.size() && !batch.isFull(); place++)
        if (!isPassedOver(planned[place].id)) batch.add(planned[place]);
    return batch.items.size() > before || batch.isFull() ? bfOk : bfNotFound;
}

BfRc MoveProcess::movePlanned(RestorePlan& plan)
{
    BfRc result = bfOk;
    while ((!result || bfConcernsOnlySomeFiles(result)) && plan.next(planned)) {
        BfRc rc;
        // The same plan is gone through again as long as files were locked. This ends because
        // noteRefusal() passes a file over after enough conflicts.
        do {
            place = 0;
            rc = moveAll();
        } while (!rc && hadConflicts());
        if (rc) result = rc;
        // After a failure that concerns more than some files, the part in hand goes back to the
        // plan.
        if (rc && !bfConcernsOnlySomeFiles(rc)) plan.giveBack(planned);
    }
    return result;
}

BfRc MoveProcess::moveOffsite(RestorePlan& plan)
{
    if (const BfRc rc = plan.make(*this)) return rc;
    for (const MoveItem& item : plan.takeTotals().bad) noteDamaged(item);
    return movePlanned(plan);
}

// ---- All batches ---------------------------------------------------------------------------------------------------

static bool mayRetryMove(BfRc rc) { return rc == bfAborted || rc == bfLockConflict || rc == bfWriteFailed; }

BfRc MoveProcess::moveInTime(MoveBatch& batch)
{
    static constexpr int mostAttempts = 5;
    for (int attempt = 0; !batch.items.empty();) {
        const BfRc rc = move(batch);
        const bool isFull = rc == bfNoSpace || rc == bfWriteFailed;
        // The first lack of space or write failure sets `endsEach` and tries again at once,
        // without counting as an attempt. After that bfNoSpace is final, while bfWriteFailed may
        // be retried.
        if (isFull && !std::exchange(batch.order.endsEach, true)) continue;
        if (rc && (!mayRetryMove(rc) || attempt == mostAttempts)) return rc;
        // The pauses double: 50, 100, 200, 400 and 800 ms. The sixth failure is returned. Progress
        // in between does not set the count back.
        if (rc && (isCancelled() || pkDelayThread(pauseMs << attempt++))) return bfCancelled;
    }
    return bfOk;
}

namespace
{
// Works through its destructor, so early returns are measured too. The media wait belongs to the
// current thread, so an object must begin and end on the same one.
class WorkTime // adds the time from its construction to its destruction
{
public:
    explicit WorkTime(TransferWork& to) : to(to) {}
    ~WorkTime()
    {
        to.workedNs += clockMonotonicNs() - beganNs;
        to.waitedNs += waitedNs() - waitedBeforeNs;
    }
    WorkTime(const WorkTime&) = delete;
    WorkTime& operator=(const WorkTime&) = delete;

private:
    static std::uint64_t waitedNs() { return mediaWaitedMs(pkGetThreadContext()) * 1'000'000; }

    TransferWork& to;
    const std::uint64_t beganNs = clockMonotonicNs(), waitedBeforeNs = waitedNs();
};
} // namespace

// False means that nothing was committed or counted. True does not mean that each file was moved:
// some may have been refused, or not reached in time. Each item's `source` must be an index into
// `sources`.
bool MoveProcess::moveInOneTransaction(MoveBatch& batch, std::vector<TransferWork>& sources)
{
    TransferWork common;
    std::vector<BfMoved> moved(sources.size());
    {
        // The block matters: `common` gets its times when this object is destroyed, which must
        // happen before it is copied to the sources.
        const WorkTime time(common);
        TmTxn txn(HERE);
        // A deque builds the movers in place and does not move them as it grows.
        std::deque<BfMover> movers;
        for (std::size_t i = 0; i < sources.size(); i++) movers.emplace_back(session, txn, batch.order);
        sortByCluster(batch.items);
        std::set<std::uint64_t> copied; // a bitfile can lie on two of the volumes
        const std::uint64_t latest = clockMonotonicNs() + longestNs;
        for (const MoveItem& item : batch.items) {
            if (clockMonotonicNs() >= latest) break;
            BfMover& mover = movers[item.source];
            // The second occurrence of a bitfile counts as done, so its data is not copied twice.
            const BfRc rc = copied.insert(item.id).second ? copy(mover, item) : bfOk;
            if (!mover.canGoOn() || (rc && !bfConcernsOnlySomeFiles(rc))) return false;
        }
        (void)POINT("movement.beforeCommit");
        for (std::size_t i = 0; i < sources.size(); i++)
            if (movers[i].finish(moved[i]) != bfOk) return false;
        if (txn.end() != tmOk) return false;
    }
    for (std::size_t i = 0; i < sources.size(); i++) {
        // Each source gets the whole time and not a share: after 40 seconds of work on three
        // volumes, each shows 40.
        sources[i] = common;
        sources[i].note(moved[i], true);
        count(moved[i]);
    }
    return true;
}

BfRc MoveProcess::moveAll()
{
    const WorkTime time(done);
    refusal = bfOk;
    // Drops a plan left from a volume, as files may have changed since. A plan from movePlanned()
    // belongs to no volume and must survive this line.
    if (std::exchange(plannedVolume, 0)) planned.clear();
    for (;;) {
        MoveBatch batch;
        if (isCancelled()) return bfCancelled;
        // Running out of files is the normal end. The result is then bfOk, or the last reason for
        // which a file was refused.
        if (const BfRc rc = choose(batch)) return rc == bfNotFound ? refusal : rc;
        if (const BfRc rc = moveInTime(batch)) return rc;
    }
}

Message<Text> bfMessageOfMove(BfRc rc)
{
    static constexpr MoveEnd<Text> ends[] = {
        {bfCancelled, BF_MOVEDATA_CANCELLED},      {bfUnavailable, BF_MOVEDATA_MEDIA_INACCESSIBLE},
        {bfNoDrive, BF_MOVEDATA_MP_NOT_AVAILABLE}, {bfReadFailed, BF_MOVEDATA_INPUT},
        {bfWriteFailed, BF_MOVEDATA_OUTPUT},       {bfNoSpace, BF_MOVEDATA_NO_SPACE},
        {bfTooLarge, BF_MOVEDATA_EXCLUDED},        {bfNoLogSpace, BF_MOVEDATA_NO_LOG_SPACE},
        {bfNoDbSpace, BF_MOVEDATA_NO_DB_SPACE},    {bfLockConflict, BF_MOVEDATA_LOCK_CONFLICT},
        {bfNoMemory, BF_MOVEDATA_NO_MEMORY},       {bfAborted, BF_VOL_TXN_ABORTED}};
    return bfMessageOf(rc, ends, BF_MOVEDATA_INTERNAL_ERROR);
}

std::string bfDiskVolumeOf(std::int32_t pool, std::uint64_t bitfile)
{
    TmTxn txn(HERE);
    BitfileSegment segment{pool, bitfile, 0};
    VolumeName volume;
    if (diskFileSegments.fetch(txn, segment) == tbOk) volume.id = segment.volume;
    // Without a name the number is given in parentheses, so that messages still have something to
    // show.
    return volumeNames.fetch(txn, volume) == tbOk ? volume.name : "(" + std::to_string(volume.id) + ")";
}

void bfSummarizeMove(const char* activity, const std::string& entity, const Date& started, ProcessNumber process,
                     const MoveFigures& figures, BfRc result)
{
    ActivitySummary row;
    row.start = started;
    row.number = process;
    row.activity = activity;
    row.entity = entity;
    row.examined = figures.files + figures.badFiles;
    row.affected = figures.files;
    row.failed = figures.badFiles;
    row.bytes = figures.bytes;
    row.processes = figures.processes;
    row.mediaWaitSeconds = static_cast<std::uint32_t>(figures.waitedNs / nsPerSecond);
    row.commWaitSeconds = figures.offsiteVolumes; // the table has no column of its own for this number
    // Running out of time is no failure, but a single bad file is, even with bfOk: 120 files moved
    // and 3 bad ones give 123 examined, 3 failed and the mark set.
    row.hasFailed = (result && result != bfTimeOver) || figures.badFiles ? 1 : 0;
    admInsertActivitySummary(std::move(row));
}
