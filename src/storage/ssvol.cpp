// Volumes in the catalogue: each has three rows, which are inserted and deleted together.
#include <map>

#include "accounts/admin.h"
#include "db/icvolhist.h"
#include "device/pvrclass.h"
#include "kernel/paths.h"
#include "kernel/strings.h"
#include "log/lvm.h"
#include "storage/disk/ds.h"
#include "storage/sequential/as.h"
#include "storage/sequential/assdstream.h"
#include "storage/ss_private.h"

static const StrategyRow* strategyOf(const PoolVolume& volume) { return ssStrategy(volume.strategy); }

// The caller fills in only the name. The lock comes before the read, so that the row cannot change
// between the read and what the caller does with it.
static SsRc fetchLocked(TmTxnDesc* txn, PoolVolume& volume, LockMode mode)
{
    if (const SsRc rc = ssLock(txn, LockType::volumeName, mode, volume.name)) return rc;
    return ssFetch(txn, poolVolumes, volume, ssNoVol);
}

std::string ssFullVolName(const StoragePool& pool, const std::string& name)
{
    const StrategyRow* const strategy = ssStrategy(pool.strategy);
    return strategy ? strategy->fullName(pool, name) : std::string();
}

// Looks for the name as it is given first, and only then for other ways to write it. With a device
// class directory "/a", "vol1" is tried in the instance directory, as "VOL1" and as "/a/vol1". On
// success `name` is the one in the catalogue.
SsRc ssResolveVolName(TmTxnDesc* txn, std::string& name)
{
    PoolVolume volume{name};
    const SsRc rc = ssFetch(txn, poolVolumes, volume, ssNoVol);
    if (rc != ssNoVol) return rc;
    std::vector<std::string> possible{psInInstance(name), strUpper(name)};
    if (!pkIsQualifiedPath(name))
        for (const DevClassPointer& one : pvrAllDevClasses())
            for (const std::string& directory : one->directories) possible.push_back(directory + "/" + name);
    SsRc result = ssNoVol;
    // If none of them is in the catalogue, the caller gets the first candidate back together with
    // ssNoVol.
    name = possible.front();
    for (const std::string& full : possible) {
        volume.name = full;
        const SsRc missing = ssFetch(txn, poolVolumes, volume, ssNoVol);
        if (missing == ssNoVol) continue;
        if (missing) return missing;
        // The same path can be in the list twice, for example when two device classes share a
        // directory. Only a second, different volume makes the name ambiguous.
        if (result == ssOk && name != full) return ssVolAmbiguous;
        name = full;
        result = ssOk;
    }
    return result;
}

// ---- DEFINE --------------------------------------------------------------------------------------------------------

// Backups and exports register a new volume with its name locked, and asIsSdVolume() finds it until the volume history
// has it. So asIsSdVolume() is called after the name is locked, and before the volume history is read.
SsRc ssCheckVolumeFree(TmTxnDesc* txn, const std::string& name, bool takes)
{
    // Database and log volumes are ruled out first, before any lock is taken.
    const LvId used = lvmGetVolumeLV(name);
    if (used != lvNone) return used == lvDb ? ssVolIsDb : ssVolIsLog;
    // A caller that goes on to use the name needs the exclusive lock, which keeps others from
    // taking it until the rows are there. For a mere question a shared lock is enough.
    if (ssLock(txn, LockType::volumeName, takes ? LockMode::exclusive : LockMode::shared, name) != ssOk)
        return ssVolInUse;
    PoolVolume taken{name};
    const SsRc rc = ssFetch(txn, poolVolumes, taken, ssNoVol);
    // Here rc is ssOk, so the volume has a row, or an error. An error is answered as "in use", so
    // that a failed read never makes a name look free. The history below is treated the same way.
    if (rc != ssNoVol) return rc ? ssVolInUse : ssVolExists;
    if (asIsSdVolume(name)) return ssVolInUse;
    bool isUsed = true;
    if (icIsVolumeUsed(txn, name, isUsed) != tbOk) return ssVolInUse;
    return isUsed ? ssVolExists : ssOk;
}

bool ssIsUsedWithoutDatabase(const std::string& name)
{
    // No transaction means no name lock and no look at the pool volumes, so the answer holds only
    // for the moment of the call.
    return lvmGetVolumeLV(name) != lvNone || asIsSdVolume(name) || icIsUsedByFile(name);
}

// Stops at the first row that fails. Rows inserted before it stay in the transaction, so the
// caller must not commit after an error.
SsRc ssAddVolume(TmTxnDesc* txn, const PoolVolume& volume)
{
    if (const SsRc rc = ssInsert(txn, poolContents, {volume.pool, volume.id})) return rc;
    if (const SsRc rc = ssInsert(txn, poolVolumes, volume)) return rc;
    return ssInsert(txn, volumeNames, {volume.id, volume.name});
}

SsRc ssDefineVolume(TmTxnDesc* txn, VolumeRequest& request)
{
    if (const SsRc rc = ssLock(txn, LockType::storage, LockMode::sharedIntentExclusive)) return rc;
    StoragePool pool{request.pool};
    if (const SsRc rc = ssFetch(txn, storagePools, pool, ssNoPool)) return rc;
    // Filled in before the checks, so the caller has the class name even when the definition is
    // refused below.
    request.className = ssClassName(txn, pool.classId);
    if (pool.reclamationType) return ssPoolKeepsVolumes;
    if (request.access == VolumeAccess::offsite && poolTypeOf(pool.id) == PoolType::primary) return ssOffsiteNeedsCopy;
    const StrategyRow* const strategy = ssStrategy(pool.strategy);
    if (!strategy) return ssBadVolName;
    // The full name goes back into the request, so that the lock, the checks, the strategy and the
    // rows all use the same spelling.
    request.name = ssFullVolName(pool, request.name);
    if (const SsRc rc = ssCheckVolumeFree(txn, request.name, true)) return rc;
    // The id is 0 until ssAssignVolId() sets it. That comes after the checks, so a refused request
    // does not ask for an id.
    PoolVolume volume{request.name, 0, pool.id, pool.strategy, localDate(), request.administrator};
    if (const SsRc rc = ssAssignVolId(volume.id)) return rc;
    // The strategy goes before the catalogue rows, so when it fails there are none of them to take
    // back.
    if (const SsRc rc = strategy->defineVolume(txn, volume, request)) return rc;
    return ssAddVolume(txn, volume);
}

// ---- UPDATE and DELETE ---------------------------------------------------------------------------------------------

SsRc ssUpdateVolume(TmTxnDesc* txn, const std::string& administrator, const std::string& name,
                    const VolumeChange& change)
{
    PoolVolume volume{name};
    if (const SsRc rc = fetchLocked(txn, volume, LockMode::exclusive)) return rc;
    const bool isPrimary = poolTypeOf(volume.pool) == PoolType::primary;
    // A volume of a primary pool cannot become offsite, and one of a copy pool cannot become
    // destroyed. Both are refused before anything is written.
    if (change.access == VolumeAccess::offsite && isPrimary) return ssOffsiteNeedsCopy;
    if (change.access == VolumeAccess::destroyed && poolTypeOf(volume.pool) == PoolType::copy)
        return ssDestroyedNeedsPrimary;
    admSign(volume, administrator);
    if (const SsRc rc = ssReplace(txn, poolVolumes, volume)) return rc;
    const StrategyRow* const strategy = strategyOf(volume);
    const SsRc rc = strategy ? strategy->update(txn, volume, change) : ssInternal;
    // ssVolDeleted is not a failure: the strategy says that the volume has to go after this
    // change. The rows are then removed here, and the caller still gets ssVolDeleted to tell this
    // from a plain update.
    if (rc != ssVolDeleted) return rc;
    const SsRc failed = ssDeleteVolume(txn, name);
    return failed ? failed : ssVolDeleted;
}

// The row is read first because it supplies the pool and the id, which are needed to find the
// other two rows. The strategy can still refuse before any row is removed.
SsRc ssDeleteVolume(TmTxnDesc* txn, const std::string& name)
{
    PoolVolume volume{name};
    if (const SsRc rc = fetchLocked(txn, volume, LockMode::exclusive)) return rc;
    const StrategyRow* const strategy = strategyOf(volume);
    if (const SsRc rc = strategy ? strategy->deleteVolume(txn, volume) : ssInternal) return rc;
    if (const SsRc rc = ssRemove(txn, poolContents, {volume.pool, volume.id})) return rc;
    if (const SsRc rc = ssRemove(txn, poolVolumes, volume)) return rc;
    return ssRemove(txn, volumeNames, {volume.id, volume.name});
}

SsRc ssGetVolumeStatus(TmTxnDesc* txn, const PoolVolume& volume, VolumeStatus& status)
{
    const StrategyRow* const strategy = strategyOf(volume);
    return strategy ? strategy->describeVolume(txn, volume, status) : ssInternal;
}

SsRc ssAuditEmptyVolume(TmTxnDesc* txn, const PoolVolume& volume, bool& fixes)
{
    return volume.strategy == Strategy::disk ? dsAuditEmptyVol(txn, volume.id, fixes)
                                             : asAuditVol(txn, volume.id, fixes);
}

// ---- Leases --------------------------------------------------------------------------------------------------------

static PkMutex leaseMutex("leased volumes");
namespace
{
// What a volume is leased for, and how many leases share it. Only node moves can share, so for
// other work the count does not go above 1.
struct Leased {
    VolumeWork work;
    std::uint32_t times = 0;
};
} // namespace
static std::map<std::uint32_t, Leased> leased GUARDED_BY(leaseMutex);

// Gets the volume if it is free or if both sides are node moves; otherwise `other` tells which
// work has it. Two node moves of volume 7 bring the count to 2. An audit of volume 7 then finds
// nodeMove in `other`, and the count stays 2.
SsLease::SsLease(std::uint32_t volume, VolumeWork work) : volume(volume)
{
    const Locked lock(leaseMutex);
    // emplace() leaves an existing entry alone, so `lease` is either the holder's or a new one
    // with a count of 0.
    Leased& lease = leased.emplace(volume, Leased{work}).first->second;
    const bool isShared = lease.work == work && work == VolumeWork::nodeMove;
    other = isShared || lease.times == 0 ? VolumeWork::none : lease.work;
    if (*this) lease.times++;
}

SsLease::~SsLease()
{
    const Locked lock(leaseMutex);
    // A refused lease was not counted, so it must not lower the holder's count. The entry goes
    // with the last lease, which makes the volume free for other work.
    if (const auto lease = leased.find(volume); *this && --lease->second.times == 0) leased.erase(lease);
}

bool ssIsLeased(std::uint32_t volume)
{
    const Locked lock(leaseMutex);
    const auto lease = leased.find(volume);
    // A volume under audit does not count as leased here, though ssListLeases() includes it.
    return lease != leased.end() && lease->second.work != VolumeWork::audit;
}

std::vector<std::uint32_t> ssListLeases()
{
    const Locked lock(leaseMutex);
    std::vector<std::uint32_t> volumes;
    for (const auto& [volume, lease] : leased) volumes.push_back(volume);
    return volumes;
}

// ---- VARY ----------------------------------------------------------------------------------------------------------

static SsRc findDisk(std::string& name, PoolVolume& volume)
{
    // The transaction belongs to this lookup alone, so it is over before dsVaryOn() or dsVaryOff()
    // starts.
    TmTxn txn(HERE);
    if (const SsRc rc = ssResolveVolName(txn, name)) return rc;
    volume.name = name;
    if (const SsRc rc = ssFetch(txn, poolVolumes, volume, ssNoVol)) return rc;
    // A sequential volume is reported as unknown, since only disk volumes are varied.
    return volume.strategy == Strategy::disk ? ssOk : ssNoVol;
}

SsRc ssVaryOnVol(std::string& name, OutStreamDesc* waits)
{
    PoolVolume volume;
    const SsRc rc = findDisk(name, volume);
    return rc ? rc : dsVaryOn(volume.id, waits);
}

SsRc ssVaryOffVol(std::string& name, OutStreamDesc* waits)
{
    PoolVolume volume;
    const SsRc rc = findDisk(name, volume);
    return rc ? rc : dsVaryOff(volume.id, waits);
}
