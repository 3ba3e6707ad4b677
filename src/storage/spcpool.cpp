// Checks the space triggers of pools. A measurement tells how many bytes a pool can take before it reaches its trigger.
#include "storage/spcpool.h"

#include <cmath>
#include <map>
#include <set>

#include "accounts/admin.h"
#include "db/bv.h"
#include "db/tmwaits.h"
#include "device/pvr.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "kernel/pkworker.h"
#include "messages/log.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/point.h"
#include "process/fmtvol.h"
#include "process/media.h"
#include "storage/ss_private.h"

// Lets storage pools grow by new volumes when they fill up. Stores report their bytes to
// spcStgCheckTrigger, which uses up the pool's allowance in its Watch and then queues the pool for
// the agent thread. The agent measures queued pools, sets a new allowance and, if a pool is full,
// starts a process whose threads create the volumes. A GrowthRun object marks the end of that
// process, wakes stores waiting in spcStgAwaitVolume and, after success, queues the pool again.
// Triggers, watches and the queue are shared under spcStgP.mutex, which is not held during
// measurements or while volumes are made.
static constexpr double bytesInMegabyte = 1 << 20;
static constexpr std::uint64_t mostMegabytes = (bvMaxCapacity + 1) / 256; // the largest disk volume

namespace
{
struct Watch {
    // Zero in a new watch, so the first report for a pool with an active trigger has it measured.
    std::uint64_t left = 0; // bytes that the pool may take until the next measurement
    bool grows = false;
    bool isOff = false;     // the last growth failed
    bool lacksRoom = false; // a store has found no space
    std::int64_t toldOff = 0;
};
struct PoolTriggers {
    PkMutex mutex{"&spcStgP->mutex"};
    // The first wakes the agent, the second the stores that wait for the outcome of a measurement
    // or growth.
    PkCondition triggerCond, answered;
    std::map<std::string, SpcPoolTrigger> triggers GUARDED_BY(mutex); // by pool; an empty name: for all other pools
    std::map<std::string, Watch> watches GUARDED_BY(mutex);
    std::set<std::string> due GUARDED_BY(mutex); // pools to be measured
    bool looksAtAll GUARDED_BY(mutex) = false, isMeasuring GUARDED_BY(mutex) = false;
    // Atomic because makeVolume raises it, and spcStgAwaitVolume first reads it, without the
    // mutex.
    std::atomic<std::uint64_t> volumesMade = 0;
    PkWorker agent{mutex, triggerCond};
};
PoolTriggers& spcStgP = *new PoolTriggers; // never destroyed: a growth may still be running at the exit
} // namespace

static bool isActive(const SpcPoolTrigger& trigger) { return trigger.fullPct > 0 && trigger.expansionPct > 0; }

// A pool's own trigger wins even if it is inactive, so it can exempt the pool from the general
// one.
static SpcPoolTrigger inForce(const std::string& pool) REQUIRES(spcStgP.mutex)
{
    const auto own = spcStgP.triggers.find(pool), general = spcStgP.triggers.find("");
    if (own != spcStgP.triggers.end()) return own->second;
    return general == spcStgP.triggers.end() ? SpcPoolTrigger() : general->second;
}

// ---- Events --------------------------------------------------------------------------------------------------------

static void lookAgain(const std::string& pool) REQUIRES(spcStgP.mutex)
{
    // A changed trigger gives pools whose growth failed another chance. An empty name clears the
    // mark for all pools, including those with a trigger of their own.
    for (auto& [name, watch] : spcStgP.watches)
        if (pool.empty() || name == pool) watch.isOff = false;
    spcStgP.looksAtAll = true;
    spcStgP.triggerCond.signal();
}

void spcStgRegisterTrigger(const std::string& pool, const SpcPoolTrigger& trigger)
{
    const Locked lock(spcStgP.mutex);
    spcStgP.triggers[pool] = trigger;
    lookAgain(pool);
}

void spcStgRemoveTrigger(const std::string& pool)
{
    const Locked lock(spcStgP.mutex);
    if (spcStgP.triggers.erase(pool)) lookAgain(pool);
}

void spcStgCheckTrigger(const std::string& pool, std::uint64_t bytes)
{
    static constexpr std::int64_t pause = 300; // seconds between messages that the pool cannot grow
    const Locked lock(spcStgP.mutex);
    if (!isActive(inForce(pool))) return;
    Watch& watch = spcStgP.watches[pool];
    // The minimum keeps the unsigned value from wrapping: with 10 bytes left, a report of 30
    // leaves 0.
    watch.left -= std::min(watch.left, bytes);
    if (watch.left > 0 || watch.grows) return;
    // The absolute difference keeps a clock that was set far back from silencing the pool for
    // long.
    if (watch.isOff && std::abs(clockSeconds() - watch.toldOff) <= pause) return;
    // Makes mustGrow treat the pool as full even if its use is below the trigger, as happens when
    // one large object does not fit.
    if (bytes == spcNoRoom) watch.lacksRoom = true;
    // A pool that is already queued needs no second signal.
    if (spcStgP.due.insert(pool).second) spcStgP.triggerCond.signal();
}

// Besides disk pools, only pools of a file class without a reclamation type can grow.
bool spcStgCanGrow(const StoragePool& pool)
{
    if (pool.strategy == Strategy::disk) return true;
    const DevClassPointer devClass = pvrFindDevClass(pool.classId);
    return devClass && pvrTypeOf(*devClass) == &pvrFileType && !pool.reclamationType;
}

static std::string prefixOf(const std::string& pool)
{
    const Locked lock(spcStgP.mutex);
    return inForce(pool).prefix;
}

// Whether an object fits into what the pool and its disk have left.
static bool canHold(TmTxnDesc* txn, const StoragePool& pool, std::uint64_t size)
{
    SpaceStatus space;
    if (!spcStgCanGrow(pool) || ssGetPoolStatus(txn, pool, space) != ssOk) return false;
    // With 1000 MB of which 80% are used, this is 200 MB in bytes.
    const double inPool = space.triggerMegabytes * (100 - space.triggerUsedPct) / 100 * bytesInMegabyte;
    std::uint64_t onDisk = UINT64_MAX; // a missing folder will be made
    if (pool.strategy == Strategy::disk)
        (void)folderFreeBytes(folderOf(psInInstance(prefixOf(pool.name))), onDisk);
    else
        onDisk = pvrFileType.freeBytes(*pvrFindDevClass(pool.classId));
    // Added as doubles, since UINT64_MAX plus the room in the pool would wrap around in 64 bits.
    return static_cast<double>(size) <= inPool + static_cast<double>(onDisk);
}

// ssOk means that some volume was made, perhaps in another pool, because the counter is shared.
// The caller has to look for space again.
SsRc spcStgAwaitVolume(TmTxnDesc* txn, std::int32_t id, std::uint64_t size)
{
    static constexpr std::uint32_t lookMs = 1000; // a lost client is not signalled
    StoragePool pool;
    if (ssFindPool(txn, id, pool) != ssOk || !canHold(txn, pool, size)) return ssNoSpace;
    // Read before the pool is queued, so that a volume made between here and the wait is not
    // missed.
    const std::uint64_t before = spcStgP.volumesMade;
    spcStgCheckTrigger(pool.name, spcNoRoom);
    const MediaNote note({MediaState::outputMountWait, pool.name});
    const Locked lock(spcStgP.mutex);
    // The three conditions leave no gap: the agent empties the queue and sets isMeasuring under
    // one lock, and mustGrow sets grows before isMeasuring is cleared. If none holds and no volume
    // has come, the pool will not grow for this store.
    while (spcStgP.volumesMade == before &&
           (spcStgP.isMeasuring || spcStgP.due.contains(pool.name) || spcStgP.watches[pool.name].grows)) {
        (void)spcStgP.answered.waitFor(spcStgP.mutex, lookMs);
        const Unlocked unlocked(spcStgP.mutex);
        if (tmIsUnwanted()) return ssCancelled;
    }
    return spcStgP.volumesMade == before ? ssNoSpace : ssOk;
}

// ---- Growing -------------------------------------------------------------------------------------------------------

namespace
{
class GrowthRun // the growth of a pool, which has only one at a time
{
public:
    explicit GrowthRun(std::string pool) : pool(std::move(pool)) {}
    ~GrowthRun()
    {
        end();
        (void)POINT("spc.pool.growth.ended");
    }
    GrowthRun(const GrowthRun&) = delete;
    GrowthRun& operator=(const GrowthRun&) = delete;

    const std::string pool;
    // Both stay false if the growth is cancelled or its process never starts. The watch then keeps
    // its allowance, and the pool is not marked as off.
    bool isDone = false, hasFailed = false;

private:
    void end()
    {
        // Held to the end, so woken stores see the flags and the counter together, although the
        // broadcast comes first.
        const Locked lock(spcStgP.mutex);
        Watch& watch = spcStgP.watches[pool];
        watch.grows = false;
        spcStgP.answered.broadcast();
        // Replaces the whole watch, so the allowance is 0 again and the next reports are held back
        // by the pause in spcStgCheckTrigger alone.
        if (hasFailed) watch = {.isOff = true, .toldOff = clockSeconds()};
        if (!isDone) return;
        spcStgP.volumesMade++; // a store that looked for room before the last volume was there looks again
        // Measured again because the pool may still be above its trigger; if so, it grows once
        // more.
        spcStgP.due.insert(pool);
        spcStgP.triggerCond.signal();
    }
};
} // namespace

// Each volume has its own transaction, so volumes that are already defined stay when a later one
// fails.
static SsRc define(const std::string& pool, const std::string& name)
{
    VolumeRequest volume{name, pool, serverConsole};
    TmTxn txn(HERE);
    if (const SsRc rc = ssDefineVolume(txn, volume)) return rc;
    return txn.end() == tmOk ? ssOk : ssInternal;
}

enum class Made { yes, no, cancelled };

static Made makeVolume(ProcVolumeGrowth& growth, const std::string& pool, const std::string& path,
                       std::uint64_t megabytes)
{
    const std::string name = procNewVolumeName(path, "", ".BFS");
    const auto file = std::make_shared<ProcVolumeFormat>(name, megabytes);
    growth.show(file);
    SsRc rc = ssOk;
    // The callback keeps the error of the definition in rc. If rc is still ssOk after a failure,
    // the message below gives the result of the formatting instead.
    if (procMakeVolume(*file, nullptr, [&] { return !(rc = define(pool, name)); })) {
        outMsgf(SPC_STG_VOL_DEFINED, name, pool);
        spcStgP.volumesMade++;
        return Made::yes;
    }
    // Neither a message nor a failure: the user's cancellation must not switch the trigger off.
    if (file->result == FMT_CANCELLED) return Made::cancelled;
    outMsgf(SPC_DEFINEVOL_FAILURE, name, pool, rc ? int{rc} : int{file->result});
    return Made::no;
}

namespace
{
struct NewVolumes { // volumes of equal size
    std::uint64_t count = 1, megabytes = 1;
    std::vector<std::string> prefixes{};
};
} // namespace

// Plans the new volumes: the fewest possible in a disk pool, or files of the size that their class gives.
static NewVolumes planFor(std::uint64_t megabytes, const SpcPoolTrigger& trigger, const DevClassPointer& files)
{
    static constexpr std::uint64_t mostFiles = 99;
    if (!files) {
        // Rounds up twice. If the largest volume had 1000 MB, 2500 MB would give 3 volumes of
        // (2500 + 2) / 3 = 834 MB. Zero megabytes would divide by zero, which beginGrowth prevents
        // by asking for at least 1.
        const std::uint64_t count = (megabytes + mostMegabytes - 1) / mostMegabytes;
        return {count, (megabytes + count - 1) / count, {trigger.prefix}};
    }
    // At least 1 MB, since the next line divides by it.
    const std::uint64_t each = std::max<std::uint64_t>(files->capacity >> 20, 1);
    // Rounds to the nearest count: with files of 100 MB, 250 MB gives 3 files and 240 MB gives 2.
    // The limits mean that a large request may be met only in part.
    NewVolumes plan{std::clamp<std::uint64_t>((megabytes + each / 2) / each, 1, mostFiles), each};
    for (const std::string& directory : files->directories) plan.prefixes.push_back(directory + "/");
    return plan;
}

namespace
{
class VolumeMakers // creates volumes in parallel
{
public:
    VolumeMakers(ProcVolumeGrowth& growth, const std::string& pool, const NewVolumes& plan)
        : growth(growth), pool(pool), plan(plan)
    {
    }
    void makeAll();
    void tell(GrowthRun& run);

private:
    bool begin(std::uint64_t& number);
    void end(Made made);
    int work(std::uint64_t maker);

    // References to objects of the caller, which stay valid because makeAll joins its threads
    // before it returns.
    ProcVolumeGrowth& growth;
    const std::string& pool;
    const NewVolumes& plan;
    PkMutex mutex{"growth of a pool"};
    std::uint64_t begun GUARDED_BY(mutex) = 0, running GUARDED_BY(mutex) = 0;
    std::uint64_t made GUARDED_BY(mutex) = 0, failures GUARDED_BY(mutex) = 0;
    bool isCancelled GUARDED_BY(mutex) = false;
};
} // namespace

// A failed volume is tried again.
bool VolumeMakers::begin(std::uint64_t& number)
{
    const Locked lock(mutex);
    // Running volumes count as made, so no more are begun than needed. A maker whose volume fails
    // comes back here and finds a place free. With 3 volumes planned, 6 failures are tolerated and
    // the seventh stops further attempts.
    if (isCancelled || made + running >= plan.count || failures > 2 * plan.count) return false;
    // Numbers are not reused after a failure, so with several directories the next attempt goes to
    // another one.
    number = begun++;
    running++;
    return true;
}

void VolumeMakers::end(Made how)
{
    const Locked lock(mutex);
    running--;
    if (how == Made::yes) made++;
    if (how == Made::no) failures++;
    // Stays set, so each maker stops once its current volume has ended.
    if (how == Made::cancelled) isCancelled = true;
}

int VolumeMakers::work(std::uint64_t maker)
{
    // Gives the first ten makers different name prefixes; maker 12 has V2 again.
    const std::string letters = "V" + std::to_string(maker % 10);
    // No step is needed, as begin() sets the number for each round.
    for (std::uint64_t number = 0; begin(number);)
        end(makeVolume(growth, pool, plan.prefixes[number % plan.prefixes.size()] + letters, plan.megabytes));
    return 0;
}

void VolumeMakers::makeAll()
{
    // The calling thread is maker 0, so a plan of 2 volumes with 4 allowed at once starts one
    // extra thread. If a thread cannot be created, the makers at hand do all the work.
    const auto count = std::min<std::uint64_t>(plan.count, options.volumesAtOnce);
    std::vector<ThreadIndex> others;
    for (std::uint64_t maker = 1; maker < count; maker++) {
        ThreadIndex thread = 0;
        if (pkCreateThread(
                "SpcVolumeMaker", [this, maker] { return work(maker); }, &thread))
            break;
        others.push_back(thread);
    }
    work(0);
    for (const ThreadIndex thread : others) pkJoinThread(thread);
}

void VolumeMakers::tell(GrowthRun& run)
{
    const Locked lock(mutex);
    // Leaves both flags of the run false, which GrowthRun::end() takes as a cancelled growth.
    if (isCancelled) return;
    run.isDone = made == plan.count;
    run.hasFailed = !run.isDone;
    if (run.hasFailed) outMsgf(SPC_STG_EXPAND_DISABLED, pool, failures);
}

static bool grow(ProcVolumeGrowth& growth, GrowthRun& run, const NewVolumes& plan)
{
    (void)POINT("spc.pool.growth");
    VolumeMakers makers(growth, run.pool, plan);
    makers.makeAll();
    makers.tell(run);
    return run.isDone;
}

static void beginGrowth(const std::string& pool, const SpcPoolTrigger& trigger, double capacity,
                        const DevClassPointer& files)
{
    // A capacity of 1000 MB and an expansion of 20% ask for 200 MB. An empty pool has 0 MB, so the
    // next line raises the request to 1.
    const double wanted = std::ceil(capacity * trigger.expansionPct / 100);
    const auto megabytes = static_cast<std::uint64_t>(std::max(wanted, 1.0));
    outMsgf(SPC_STG_TRIGGERED, pool, std::to_string(std::llround(capacity)), trigger.expansionPct,
            std::to_string(megabytes));
    const auto growth = std::make_shared<ProcVolumeGrowth>();
    // `work` owns the GrowthRun, which therefore ends even if no thread can be created or an exception is thrown.
    const auto work = [=, plan = planFor(megabytes, trigger, files),
                       run = std::make_shared<GrowthRun>(pool)](ProcStatus&) { return grow(*growth, *run, plan); };
    // If this fails, the last copy of `work` ends the GrowthRun, which clears the pool's mark and
    // wakes waiting stores.
    if (procBeginProcess("STGPOOL SPACE TRIGGER", growth, work) != procOk) outMsgf(SPC_STG_EXPAND_FAILURE, pool);
}

// ---- The agent -----------------------------------------------------------------------------------------------------

namespace
{
struct Candidate {
    std::string pool;
    DevClassPointer files; // null: a disk pool
    SpaceStatus space{};
};
} // namespace

// Whether the pool must grow now. Also sets how many bytes it may take until the next measurement.
static bool mustGrow(const Candidate& one, SpcPoolTrigger& trigger, bool& isOff)
{
    // The decision and the mark that the pool grows share one lock, so a pool cannot begin two
    // growths.
    const Locked lock(spcStgP.mutex);
    trigger = inForce(one.pool);
    Watch& watch = spcStgP.watches[one.pool];
    if (!isActive(trigger) || watch.grows) return false;
    const double untilFull = trigger.fullPct - one.space.triggerUsedPct;
    // The exchange uses up the report of a lack of room, so it forces one growth at most.
    const bool isTooSmall = std::exchange(watch.lacksRoom, false), isFull = untilFull <= 0 || isTooSmall;
    // Set only for a full pool whose last growth failed; the caller then repeats the message
    // instead of growing.
    isOff = isFull && watch.isOff;
    if (isOff) watch.toldOff = clockSeconds();
    if (isOff) return false;
    // The next measurement is postponed, so that a cancelled growth does not begin again at once.
    const double part = isFull ? trigger.fullPct * trigger.expansionPct / 100.0 : untilFull;
    // With 1000 MB, a trigger at 80% and 70% used, the pool may take 100 MB. If it is full and
    // expands by 25%, the part is 80 * 25 / 100 = 20%, thus 200 MB.
    watch.left = static_cast<std::uint64_t>(one.space.triggerMegabytes * part / 100 * bytesInMegabyte);
    return watch.grows = isFull;
}

static void lookAt(const Candidate& one)
{
    SpcPoolTrigger trigger;
    bool isOff = false;
    // Called without the mutex, which the end of a GrowthRun takes itself.
    if (mustGrow(one, trigger, isOff)) beginGrowth(one.pool, trigger, one.space.triggerMegabytes, one.files);
    if (isOff) outMsgf(SPC_STG_EXPAND_FAILED_DISABLED, one.pool);
}

static void postponeMeasurement(const std::string& pool)
{
    static constexpr std::uint64_t terabyte = std::uint64_t{1} << 40;
    const Locked lock(spcStgP.mutex);
    // Keeps stores from queuing a pool that cannot grow with every write. A changed trigger still
    // has it measured, since the agent then looks at all pools.
    spcStgP.watches[pool].left = terabyte;
}

// Waits until pools are to be measured: those in `due`, or all. False: the server is halting.
static bool waitForWork(std::set<std::string>& due, bool& all)
{
    const Locked lock(spcStgP.mutex);
    // The previous round is over. The broadcast releases stores whose pool was measured but did
    // not begin to grow.
    spcStgP.isMeasuring = false;
    spcStgP.answered.broadcast();
    while (!spcStgP.agent.mustEnd() && !spcStgP.looksAtAll && spcStgP.due.empty())
        spcStgP.triggerCond.wait(spcStgP.mutex);
    // Both requests are taken under the lock that sets isMeasuring, so a report that arrives
    // during the round is kept for the next one.
    due = std::exchange(spcStgP.due, {});
    all = std::exchange(spcStgP.looksAtAll, false);
    return spcStgP.isMeasuring = !spcStgP.agent.mustEnd();
}

static int spcStgTriggerAgent()
{
    std::set<std::string> due;
    for (bool all = false; waitForWork(due, all);) {
        std::vector<Candidate> found;
        TmTxn txn(HERE);
        TbRc rc;
        for (const StoragePool& pool : storagePools.scan(txn, rc)) {
            if (!all && !due.contains(pool.name)) continue;
            const bool isDisk = pool.strategy == Strategy::disk;
            Candidate one{pool.name, isDisk ? nullptr : pvrFindDevClass(pool.classId)};
            // Also rejects sequential pools whose class was not found, so a null `files` among the
            // found pools means a disk pool.
            if (!spcStgCanGrow(pool))
                postponeMeasurement(pool.name);
            else if (ssGetPoolStatus(txn, pool, one.space) == ssOk)
                found.push_back(std::move(one));
        }
        // The scan's transaction ends before any growth begins, as it has only read.
        txn.abort();
        for (const Candidate& one : found) lookAt(one);
    }
    return 0;
}

int spcStgStart() { return spcStgP.agent.start("SpcStgTriggerAgent", spcStgTriggerAgent); }

void spcStgHalt()
{
    {
        // The block releases the mutex before the agent is halted, because the agent needs it in
        // waitForWork to see that it must end.
        const Locked lock(spcStgP.mutex);
        spcStgP.triggers.clear(); // no other pool begins to grow
        spcStgP.watches.clear();
        spcStgP.due.clear();
    }
    spcStgP.agent.halt();
}
