// Creates a scratch volume when a pool needs one, and deletes empty ones. A thread deletes them, since the transaction
// that empties a volume still has it locked.
#include <algorithm>

#include "accounts/serverdate.h"
#include "db/icvolhist.h"
#include "db/tmwaits.h"
#include "device/mms/mmsmounted.h"
#include "device/pvrbegun.h"
#include "device/pvropen.h"
#include "kernel/pkworker.h"
#include "kernel/serverstate.h"
#include "messages/storage.h"
#include "platform/clock.h"
#include "storage/sequential/as_private.h"
#include "storage/sequential/assdstream.h"
#include "storage/ssmedia.h"

static PkMutex mutex("scratch volumes", LockRank::storage);
static PkCondition wanted;
static std::map<std::int32_t, std::uint32_t> scratchCounts GUARDED_BY(mutex);
static std::map<std::uint32_t, std::uint64_t> toCheck GUARDED_BY(mutex);      // volumes to check, and since when
static std::map<std::uint32_t, std::uint64_t> emptyUntilNs GUARDED_BY(mutex); // device classes without scratch volumes
static std::map<std::int32_t, std::uint32_t> beingMade GUARDED_BY(mutex); // new volumes that are being mounted, by pool
static PkCondition checked;
static PkWorker watcher(mutex, wanted);
static constexpr std::uint32_t againMs = 20;

// ---- New volumes ---------------------------------------------------------------------------------------------------

std::uint32_t asScratchCount(std::int32_t pool)
{
    const Locked lock(mutex);
    return scratchCounts[pool];
}

bool asCountsAsScratch(const SequentialVolume& volume)
{
    return volume.isScratch && volume.access != VolumeAccess::destroyed;
}

void asNoteScratch(std::int32_t pool, int change, bool isReturned)
{
    const Locked lock(mutex);
    scratchCounts[pool] += static_cast<std::uint32_t>(change);
    if (isReturned) emptyUntilNs.clear();
}

bool asHasScratch(const DevClass& devClass)
{
    const Locked lock(mutex);
    const auto empty = emptyUntilNs.find(devClass.id);
    return empty == emptyUntilNs.end() || empty->second < clockMonotonicNs();
}

void asNoteNoScratch(const DevClass& devClass)
{
    const Locked lock(mutex);
    if (!devClass.library.empty()) emptyUntilNs[devClass.id] = clockMonotonicNs() + nsPerMinute;
}

static bool isAnyNew() REQUIRES(mutex)
{
    const std::uint64_t old = clockMonotonicNs() - nsPerSecond;
    return std::any_of(toCheck.begin(), toCheck.end(), [=](const auto& one) { return one.second > old; });
}

void asAwaitCheck()
{
    static constexpr int mostLooks = 50; // limits the wait while other transactions keep emptying volumes
    const Locked lock(mutex);
    for (int i = 0; i < mostLooks && isAnyNew(); i++) (void)checked.waitFor(mutex, againMs);
}

bool asIsMaking(std::int32_t pool)
{
    const Locked lock(mutex);
    return beingMade[pool] > 0;
}

SsRc asAwaitNew(TmTxnDesc* txn, std::int32_t pool)
{
    static constexpr std::uint32_t pauseMs = 200;
    if (!asIsMaking(pool)) return ssNoSpace;
    const Media what{MediaState::outputAccessWait, ssPoolName(txn, pool)};
    if (const PvrRc rc = pvrMayWait(what)) return asMapRc(rc);
    const PvrWait wait(what); // others can use the drives meanwhile
    while (asIsMaking(pool))
        if (tmIsUnwanted() || pkDelayThread(pauseMs)) return ssCancelled;
    return ssOk;
}

static bool reserve(const StoragePool& pool)
{
    const Locked lock(mutex);
    if (scratchCounts[pool.id] + beingMade[pool.id] >= pool.maxScratch) return false;
    beingMade[pool.id]++;
    return true;
}

static SsRc insert(const StoragePool& seen, const SequentialVolume& volume)
{
    TmTxn txn(HERE);
    StoragePool pool;
    if (const SsRc rc = ssFindPool(txn, seen.id, pool)) return rc; // it may have got another name during the mount
    if (const SsRc rc = ssLock(txn, LockType::pool, LockMode::shared, pool.name)) return rc;
    if (const SsRc rc = ssFetch(txn, storagePools, pool, ssNoPool)) return rc;
    if (const SsRc rc = ssLock(txn, LockType::volumeName, LockMode::exclusive, volume.name)) return rc;
    if (asIsSdVolume(volume.name)) return ssVolInUse; // a stream took the volume while it was mounted
    const PoolVolume named{volume.name, volume.id, pool.id, Strategy::sequential, localDate(), {}};
    if (const SsRc rc = ssAddVolume(txn, named)) return rc;
    if (const SsRc rc = asInsertVolume(txn, volume)) return rc;
    if (const SsRc rc = asNoteHistory(txn, VolHistType::stgNew, volume)) return rc;
    return txn.end() == tmOk ? ssOk : ssInternal;
}

static bool isDefined(const std::string& volume)
{
    const TmTxn txn(HERE);
    PoolVolume row{volume};
    return poolVolumes.fetch(txn, row) == tbOk;
}

// Claims the id before other transactions can see the row.
static SsRc make(TmTxnDesc* txn, const StoragePool& pool, const DevClass& devClass, SequentialVolume& volume,
                 bool isForAgent)
{
    const PvrTypeRow* const type = pvrTypeOf(devClass);
    if (!type) return ssInternal;
    volume = {};
    if (const SsRc rc = ssAssignVolId(volume.id)) return rc;
    if (const SsRc rc = asClaim(txn, volume.id, false)) return rc;
    const bool isMountedLater = isForAgent && type->readLabel;
    PvrBegun begun; // after a crash, the next start deletes the file unless its row was committed
    begun.isTaken = isDefined;
    if (const PvrRc rc = isMountedLater ? pvrOk : type->makeScratch(devClass, volume.id, ".BFS", volume.name, begun))
        return rc == pvrNoVolume ? ssNoSpace : asMapRc(rc);
    volume.pool = pool.id;
    volume.classId = devClass.id;
    volume.isScratch = 1;
    volume.attributes = type->attributes();
    if (pool.reclamationType) asKeepVolume(volume, 0);
    const SsRc rc = isMountedLater ? ssOk : insert(pool, volume);
    if (rc == ssVolInUse) return make(txn, pool, devClass, volume, isForAgent);
    if (rc) type->remove(devClass, volume.name, true);
    return rc;
}

static void noteMade(SsTxn& part, const StoragePool& pool, const SequentialVolume& volume)
{
    outMsgf(SS_SCRATCH_VOL_DEFINED, volume.name, pool.name);
    part.atEnd([id = volume.id](bool) { asCheckEmpty(id); }); // the new volume may have remained unused
}

SsRc asAddScratch(TmTxnDesc* txn, const StoragePool& pool, const SequentialVolume& volume)
{
    if (const SsRc rc = insert(pool, volume)) return rc;
    noteMade(*ssGetTxnDesc(txn), pool, volume);
    return ssOk;
}

SsRc asMakeScratch(TmTxnDesc* txn, const StoragePool& pool, const DevClass& devClass, SequentialVolume& volume,
                   bool isForAgent)
{
    SsTxn* const part = ssGetTxnDesc(txn);
    if (!part) return ssNoMemory;
    if (isForAgent && !asHasScratch(devClass)) return ssNoSpace; // the agent would try in vain
    if (!reserve(pool)) {
        asAwaitCheck();
        if (!reserve(pool)) return ssNoSpace;
    }
    const SsRc rc = make(txn, pool, devClass, volume, isForAgent);
    {
        const Locked lock(mutex);
        beingMade[pool.id]--;
        scratchCounts[pool.id] += rc == ssOk;
    }
    if (rc == ssNoSpace) asNoteNoScratch(devClass);
    if (!rc && !volume.name.empty()) noteMade(*part, pool, volume);
    return rc;
}

// ---- Empty volumes -------------------------------------------------------------------------------------------------

void asCheckEmpty(std::uint32_t volume)
{
    const Locked lock(mutex);
    toCheck[volume] = clockMonotonicNs();
    wanted.signal();
}

// Sets `goes` if the volume is empty, and can now be deleted or used again.
static SsRc isToGo(TmTxnDesc* txn, SequentialVolume& row, bool& goes)
{
    goes = false;
    if (const SsRc rc = asReadVolume(txn, row)) return rc;
    const bool isPending = row.status == AsStatus::pending;
    if (row.written || !(isPending || row.isScratch)) return ssOk;
    if (row.endReclaim && row.timesBegun) return ssOk; // under retention: the pool's reclamation deletes the volume
    StoragePool pool;
    if (const SsRc rc = ssFindPool(txn, row.pool, pool)) return rc;
    goes = !isPending || !row.pendingSince || admHavePassed(*row.pendingSince, pool.reuseDelayDays);
    return ssOk;
}

static SsRc reuse(TmTxnDesc* txn, SequentialVolume& row)
{
    if (const SsRc rc = asLockVolume(txn, row, LockMode::exclusive)) return rc;
    SequentialVolume changed = row;
    changed.status = AsStatus::filling;
    changed.pendingSince.reset();
    return asReplaceVolume(txn, row, changed);
}

static bool isBusy(SsRc rc) { return rc == ssVolInUse || rc == ssLockConflict; }

// Deletes or reuses the volume if it is empty. First examines the volume without a claim, since a claim would make
// other transactions choose another volume. If the result isBusy(), the volume must be checked again.
static SsRc check(std::uint32_t id, bool mayWait = false)
{
    TmTxn txn(HERE);
    SequentialVolume row{id};
    bool goes = false;
    if (const SsRc rc = isToGo(txn, row, goes); rc || !goes) return rc;
    if (const SsRc rc = asClaim(txn, id, false)) return rc;
    if (const SsRc rc = isToGo(txn, row, goes); rc || !goes) return rc;
    if (asIsOutside(row) && !mayWait) { // its library's manager is asked, which may not answer for minutes
        txn.abort();
        mmsDoLater([id] {
            if (!pkIsHalting() && isBusy(check(id, true))) asCheckEmpty(id);
        });
        return ssOk;
    }
    const SsRc failed = asMayLeave(row);
    if (failed && row.status != AsStatus::pending) return ssOk;
    if (const SsRc rc = row.isScratch && !failed ? ssDeleteVolume(txn, row.name) : reuse(txn, row)) return rc;
    if (txn.end() != tmOk) return ssInternal;
    if (failed == ssVolOutside) outMsgf(SS_VOL_DELETE_DENIED_MOUNTABLENOTINLIB, row.name);
    return ssOk;
}

// Scratch volumes stay that were never written according to the database, and after RESTORE DB all of them until newer
// data are given up: they may hold some.
SsRc asCheckEmptyVolumes(bool isStart)
{
    {
        const Locked lock(mutex);
        emptyUntilNs.clear(); // volumes may have been checked in
    }
    TmTxn txn(HERE);
    TbRc rc;
    const bool areNewer = icIsNewerVolume();
    for (const SequentialVolume& row : sequentialVolumes.scan(txn, rc)) {
        const bool isEmptied = row.isScratch && !row.written && row.timesBegun && !areNewer;
        if (row.status == AsStatus::pending || isEmptied) asCheckEmpty(row.id);
        if (isStart && asCountsAsScratch(row)) asNoteScratch(row.pool, 1);
        asProtectVolume(row); // the server may have ended before protecting it
    }
    return ssTableRc(HERE, rc);
}

static void checkAll() REQUIRES(mutex)
{
    for (const auto& [id, since] : std::map(toCheck)) {
        SsRc rc;
        {
            const Unlocked unlocked(mutex);
            rc = check(id);
        }
        if (const auto one = toCheck.find(id); !isBusy(rc) && one->second == since) toCheck.erase(one);
    }
    checked.broadcast();
}

static int watchEmpty()
{
    static constexpr std::uint32_t idleMs = 600'000, laterMs = 200;
    static constexpr std::int64_t hour = 3600;
    const Locked lock(mutex);
    for (std::int64_t lookedAt = clockSeconds(); !watcher.mustEnd();) {
        checkAll();
        if (watcher.mustEnd()) break;
        (void)wanted.waitFor(mutex, toCheck.empty() ? idleMs : isAnyNew() ? againMs : laterMs);
        if (std::abs(clockSeconds() - lookedAt) < hour) continue;
        lookedAt = clockSeconds();
        const Unlocked unlocked(mutex);
        (void)asCheckEmptyVolumes(); // errors have been reported
    }
    return 0;
}

// ---- Start and halt ------------------------------------------------------------------------------------------------

static bool isNeeded(const std::string& volume) { return ssCheckVolumeFree(TmTxn(HERE), volume, false) != ssOk; }

int asStart()
{
    pvrRemoveMarkedFiles(isNeeded);
    {
        const Locked lock(mutex);
        scratchCounts.clear();
    }
    return asCheckEmptyVolumes(true) == ssOk ? watcher.start("AsEmptyVolumes", watchEmpty) : -1;
}

void asHalt() { watcher.halt(); }
