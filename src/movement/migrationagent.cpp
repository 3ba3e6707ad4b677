// The thread that begins migrations and reclamations automatically.
#include <map>

#include "accounts/serverdate.h"
#include "bitfile/bfcopy.h"
#include "kernel/options.h"
#include "kernel/pkworker.h"
#include "messages/bitfile.h"
#include "messages/command.h"
#include "messages/start.h"
#include "movement/migration.h"
#include "movement/migration_private.h"
#include "movement/reclamation.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "storage/ss.h"

namespace
{
// A new entry has nothing left, so the first report from a pool not yet looked at wakes the agent.
struct Watch {              // what the thread knows of a pool
    std::uint64_t left = 0; // bytes that the pool may take until the next look; UINT64_MAX: any number
    bool lacksRoom = false;
    std::uint64_t restsUntil = 0; // no automatic migration before that time
};
} // namespace

static PkMutex mutex("pools watched for migration");
static PkCondition wanted;
static std::map<std::int32_t, Watch> watches GUARDED_BY(mutex);
static bool mustLook GUARDED_BY(mutex);
static PkWorker agent(mutex, wanted);

// The flag outlasts the signal: a request that comes while the agent is busy is found at its next
// wait.
static void look() REQUIRES(mutex)
{
    mustLook = true;
    wanted.signal();
}

// ---- Reports from pools and migrations -----------------------------------------------------------------------------

static void watchPool(std::int32_t pool, std::uint64_t bytes)
{
    const Locked lock(mutex);
    Watch& watch = watches[pool];
    if (bytes == bfNoRoom) {
        // Only the first report of lacking room wakes the agent; isDue() clears the flag, after
        // which the next one counts again.
        if (!std::exchange(watch.lacksRoom, true)) look();
        return;
    }
    if (watch.left == UINT64_MAX) return;
    // Stops at 0 instead of wrapping: with 100 bytes left, a report of 150 gives 0 and asks for a
    // look.
    watch.left -= std::min(watch.left, bytes);
    if (watch.left == 0) look();
}

void bfPoolsChanged()
{
    const Locked lock(mutex);
    // A rest was imposed under the old definition; with the new one a migration may succeed at
    // once.
    for (auto& [pool, watch] : watches) watch.restsUntil = 0;
    look();
}

void bfMigrationEnded(const PoolRun& run, BfRc result)
{
    // An automatic run that has failed or moved nothing would do so again at once, unless its files were deleted.
    const bool isVain = result || !(bfGetPoolActivity(run.pool).migratedBytes || bfIsLow(run.pool, {}));
    // A run that failed, or ended because its time was over, rests for 60 seconds. One that ended
    // well without moving anything, though the pool is not low, rests for 600. After a
    // cancellation there is no rest.
    const bool rests = isVain && result != bfCancelled && run.isAutomatic();
    const int restSeconds = result ? 60 : 600;
    if (rests) outMsgf(BF_MIGRPOOL_DELAY_START, run.work.pool, restSeconds);
    const Locked lock(mutex);
    // With nothing left, the next bytes reported for the pool wake the agent, even if no look is
    // asked for here.
    watches[run.pool] = {0, false, rests ? clockMonotonicNs() + restSeconds * nsPerSecond : 0};
    if (!result) look();
}

// ---- The agent -----------------------------------------------------------------------------------------------------

// How many bytes the pool can take until it reaches HIGHMIG. For sequential pools only 0 or UINT64_MAX.
static std::uint64_t leftUntil(TmTxnDesc* txn, const StoragePool& pool)
{
    static constexpr double bytesInMegabyte = 1 << 20;
    SpaceStatus space;
    // A pool without capacity, or whose state cannot be read, is treated as one that never fills,
    // so it does not start a migration by its level.
    if (ssGetPoolStatus(txn, pool, space) != ssOk || space.megabytes == 0) return UINT64_MAX;
    if (pool.strategy != Strategy::disk) return bfMigratablePct(pool, space) < pool.highMig ? UINT64_MAX : 0;
    // With 1000 MB and a HIGHMIG of 90 the limit is 943,718,400 bytes; a pool with 900,000,000
    // migratable bytes can take 43,718,400 more.
    const auto limit = static_cast<std::uint64_t>(space.megabytes * bytesInMegabyte * pool.highMig / 100);
    const std::uint64_t has = bfMigratableBytes(pool.id);
    return has < limit ? limit - has : 0;
}

static bool isDue(TmTxnDesc* txn, const StoragePool& pool)
{
    const bool canMigrate = pool.next && pool.highMig < 100;
    const std::uint64_t left = canMigrate ? leftUntil(txn, pool) : UINT64_MAX;
    bool hasRested = false;
    {
        const Locked lock(mutex);
        Watch& watch = watches[pool.id];
        const bool lacksRoom = std::exchange(watch.lacksRoom, false);
        // 0 becomes UINT64_MAX so that further reports do not wake the agent again while the pool
        // is already known to be full. bfMigrationEnded() starts the count anew.
        watch.left = left ? left : UINT64_MAX;
        // Lack of room makes a pool due even below HIGHMIG, but does not shorten its rest.
        if (!canMigrate || (left && !lacksRoom) || clockMonotonicNs() < watch.restsUntil) return false;
        hasRested = std::exchange(watch.restsUntil, 0) != 0;
    }
    if (hasRested) outMsgf(BF_MIGRPOOL_DELAY_END, pool.name);
    return true;
}

static void migrate(const std::string& pool)
{
    MigrationRequest request;
    request.pool = pool;
    request.reclaims = true;
    // The results that get no message here, such as that the pool is busy, are no trouble for the
    // agent: it looks again later.
    const BfRc rc = bfBeginStgPoolMigration(request);
    if (rc == bfLockConflict) outMsgf(BF_MIGRINIT_LOCK_CONFLICT, pool);
    if (rc == bfNoMemory) outMsgf(BF_MIGRINIT_NO_MEMORY, pool);
    if (rc == bfInternal) outMsgf(BF_MIGRINIT_INTERNAL_ERROR, pool);
}

static void reclaim(const std::string& pool)
{
    ReclamationRequest request;
    request.pool = pool;
    const BfRc rc = bfBeginStgPoolReclamation(request);
    if (rc == bfNoMemory) outMsgf(BF_RCLMINIT_NO_MEMORY, pool);
    if (rc == bfInternal) outMsgf(BF_RCLMINIT_INTERNAL_ERROR, pool);
}

static void lookAtAll(bool reclaims)
{
    if (reclaims && !admCheckServerDate()) outMsgf(ADM_BAD_DATE, admBothDates()); // once an hour
    // The names are collected first so that the transaction of the scan is over before migrations
    // and reclamations begin.
    std::vector<std::string> due, sequential;
    {
        TmTxn txn(HERE);
        TbRc rc;
        for (const StoragePool& pool : storagePools.scan(txn, rc)) {
            if (isDue(txn, pool)) due.push_back(pool.name);
            if (pool.strategy == Strategy::sequential) sequential.push_back(pool.name);
        }
    }
    for (const std::string& pool : due) migrate(pool);
    if (!reclaims) return;
    for (const std::string& pool : sequential) reclaim(pool);
}

static int watchPools()
{
    static constexpr std::uint32_t oftenMs = 30'000, restMs = 100;
    static constexpr std::uint64_t hourNs = 3600 * nsPerSecond;
    // Counting from the start of the thread puts the first reclamation an hour later.
    for (std::uint64_t lastReclaimed = clockMonotonicNs();;) {
        {
            const Locked lock(mutex);
            // A wait that times out also ends the loop, so the pools are looked at about every 30
            // seconds without any report. This is how the end of a rest is noticed.
            while (!agent.mustEnd() && !mustLook && wanted.waitFor(mutex, oftenMs)) {
            }
            if (agent.mustEnd()) return 0;
            // Cleared before the look, so that a report arriving during it leads to another one.
            mustLook = false;
        }
        const bool reclaims = clockMonotonicNs() - lastReclaimed >= hourNs;
        if (reclaims) lastReclaimed = clockMonotonicNs();
        lookAtAll(reclaims);
        pkDelayThread(restMs);
    }
}

int bfStartMigration()
{
    if (options.noMigrationAndReclamation) {
        outMsgf(START_NO_MIGRATION);
        return 0;
    }
    {
        const Locked lock(mutex);
        // Makes the first look happen at once, which fills the watches. All this must stand before
        // reports can arrive and the thread runs.
        mustLook = true;
        watches.clear();
    }
    bfWatchPools(watchPool);
    return agent.start("DfMigrationAgentThread", watchPools);
}

void bfHaltMigration()
{
    // The reports are cut off before the thread that acts on them is stopped.
    bfWatchPools(nullptr);
    agent.halt();
}
