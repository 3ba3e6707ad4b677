// The volumes in libraries. A server without its database has their rows in memory.
#include "device/mms/mmsinventory.h"

#include <map>

#include "accounts/settings.h"
#include "db/db.h"
#include "db/tmwaits.h"
#include "device/mms/mms_private.h"
#include "device/mms/mmsmounted.h"
#include "device/mms/mmsrobot.h"
#include "device/mms/mmsshared.h"
#include "device/pvrmanager.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/clock.h"

// ---- Rows ----------------------------------------------------------------------------------------------------------

using Key = std::pair<std::string, std::string>; // library and volume
static PkMutex mutex("volumes of the device configuration");
static std::map<Key, LibVolume> fromConfig GUARDED_BY(mutex);

static MmsRc answerOf(SourceLine place, TbRc rc)
{
    if (rc == tbNotFound) return mmsVolumeIsNotThere;
    return rc == tbExists ? mmsVolumeIsThere : mmsTableRc(place, rc);
}

MmsRc mmsInTxn(LockMode mode, const MmsTxnWork& work, const MmsTxnWork& before)
{
    TmTxn txn(HERE);
    if (const MmsRc rc = before ? before(txn) : mmsOk) return rc;
    if (const MmsRc rc = mmsLockUniverse(txn, mode)) return rc;
    if (const MmsRc rc = work(txn)) return rc;
    return mode == LockMode::shared || txn.end() == tmOk ? mmsOk : mmsInternal;
}

MmsRc mmsFetchLibVolume(TmTxnDesc* txn, LibVolume& row) { return answerOf(HERE, libVolumes.fetch(txn, row)); }

MmsRc mmsFindLibVolume(LibVolume& row)
{
    if (mmsHasTables()) return mmsInTxn(LockMode::shared, [&](TmTxnDesc* txn) { return mmsFetchLibVolume(txn, row); });
    {
        const Locked lock(mutex);
        const auto at = fromConfig.find({row.library, row.name});
        if (at != fromConfig.end()) row = at->second;
    }
    const std::unique_ptr<MmsRobot> robot = mmsRobotOf(row.library);
    if (!robot || !robot->find(row)) return mmsVolumeIsNotThere;
    mmsPutLibVolume(row);
    return mmsOk;
}

MmsRc mmsListLibVolumes(const std::string& library, std::vector<LibVolume>& all)
{
    all.clear();
    if (mmsHasTables())
        return mmsInTxn(LockMode::shared,
                        [&](TmTxnDesc* txn) { return answerOf(HERE, libVolumes.list(txn, all, library)); });
    const Locked lock(mutex);
    for (const auto& [key, row] : fromConfig)
        if (row.library == library) all.push_back(row);
    return mmsOk;
}

MmsRc mmsInsertInvEntry(const LibVolume& row)
{
    LibVolume added = row;
    if (row.owner == admGetServerName()) added.owner.reset();
    return mmsInTxn(LockMode::exclusive, [&](TmTxnDesc* txn) {
        std::string owner;
        if (const MmsRc rc = mmsFindRemoteOwner(txn, row.name, owner)) return rc;
        if (!owner.empty() && row.status == LibVolumeStatus::inPrivate) added.owner = owner;
        return answerOf(HERE, libVolumes.insert(txn, added));
    });
}

MmsRc mmsUpdateInvEntry(const std::string& library, const std::string& volume,
                        const std::function<void(LibVolume&)>& change)
{
    if (!mmsHasTables()) {
        const Locked lock(mutex);
        const auto at = fromConfig.find({library, volume});
        if (at != fromConfig.end()) change(at->second);
        return mmsOk;
    }
    const DbVitalWork vital;
    LibVolume row{library, volume};
    LibVolumeStatus before{};
    const MmsRc rc = mmsInTxn(LockMode::exclusive, [&](TmTxnDesc* txn) {
        if (const MmsRc failed = mmsFetchLibVolume(txn, row)) return failed;
        before = row.status;
        change(row);
        return answerOf(HERE, libVolumes.replace(txn, row));
    });
    if (!rc && row.status != before) mmsFollowStatus(row);
    return rc;
}

void mmsFollowStatus(const LibVolume& row)
{
    const auto follow = mmsTypeOf(row.library).followStatus;
    if (follow) follow(row);
}

MmsRc mmsDeleteInvEntry(const std::string& library, const std::string& volume)
{
    return mmsInTxn(LockMode::exclusive, [&](TmTxnDesc* txn) {
        return answerOf(HERE, libVolumes.remove(txn, LibVolume{library, volume}));
    });
}

static void updateAll(bool (*isWanted)(const LibVolume&), void (*change)(LibVolume&))
{
    std::vector<LibVolume> all;
    for (const LibraryPointer& library : mmsAllLibraries()) {
        if (mmsListLibVolumes(library->name, all) != mmsOk) continue;
        for (const LibVolume& one : all)
            if (isWanted(one)) (void)mmsUpdateInvEntry(one.library, one.name, change);
    }
}

void mmsAgeSwapPriorities()
{
    updateAll([](const LibVolume& row) { return row.swapPriority.value_or(0) > 0; },
              [](LibVolume& row) { row.swapPriority = row.swapPriority.value_or(0) * 8 / 10; });
}

void mmsCountAllAsMounted()
{
    const auto isWanted = [](const LibVolume& row) {
        const LibraryPointer library = mmsFindLibDesc(row.library);
        return library && library->isShared.value_or(0) && row.mountCount.value_or(0) == 0;
    };
    updateAll(isWanted, [](LibVolume& row) { row.mountCount = 1; });
}

void mmsPutLibVolume(LibVolume row)
{
    const Locked lock(mutex);
    fromConfig[{row.library, row.name}] = std::move(row);
}

// ---- Reservations --------------------------------------------------------------------------------------------------

static std::map<Key, MmsVolumeUse> reserved GUARDED_BY(mutex);

static MmsRc take(const Key& key, MmsVolumeUse use)
{
    const Locked lock(mutex);
    const auto [at, isFree] = reserved.emplace(key, use);
    if (isFree) return mmsOk;
    const bool moves = at->second == MmsVolumeUse::checkin || at->second == MmsVolumeUse::checkout;
    return moves ? mmsVolumeMoves : mmsVolumeInUse;
}

MmsRc MmsVolReservation::obtain(const std::string& ofLibrary, const std::string& name, MmsVolumeUse use,
                                std::uint64_t untilNs)
{
    static constexpr std::uint32_t lookAgainMs = 200;
    const bool mounts = use == MmsVolumeUse::mount, takesOut = use == MmsVolumeUse::checkout;
    if (takesOut) untilNs = clockMonotonicNs() + nsPerSecond; // the volume may just be leaving a drive
    release();
    while (const MmsRc rc = take({ofLibrary, name}, use)) {
        if (rc != mmsVolumeInUse || !(mounts || takesOut)) return rc;
        if (mmsDismountIdleVolume(ofLibrary, name) == mmsOk || pvrTakeBackVolume(ofLibrary, name) == mmsOk) continue;
        if (clockMonotonicNs() > untilNs || (mounts && mmsMountOf(ofLibrary, name))) return rc;
        if (pkDelayThread(lookAgainMs) || tmIsUnwanted()) return mmsCancelled;
    }
    library = ofLibrary;
    volume = name;
    return mmsOk;
}

bool MmsVolReservation::obtainFor(const char* operation, const std::string& ofLibrary, const std::string& name,
                                  MmsVolumeUse use, std::uint64_t untilNs)
{
    const MmsRc rc = obtain(ofLibrary, name, use, untilNs);
    if (rc == mmsVolumeMoves) outMountMsgf(MMS_LIBVOL_CHECKING, operation, name, ofLibrary);
    if (rc == mmsVolumeInUse) outMountMsgf(MMS_LIBVOL_IN_USE, operation, name, ofLibrary);
    return !rc;
}

void MmsVolReservation::release()
{
    if (!volume.empty()) endKept(library, volume);
    keep();
}

void MmsVolReservation::keep()
{
    library.clear();
    volume.clear();
}

void MmsVolReservation::endKept(const std::string& library, const std::string& volume)
{
    const Locked lock(mutex);
    reserved.erase({library, volume});
}

MmsVolReservation& MmsVolReservation::operator=(MmsVolReservation&& other) noexcept
{
    if (this == &other) return *this;
    release();
    library = std::exchange(other.library, {});
    volume = std::exchange(other.volume, {});
    return *this;
}

bool mmsIsVolumeCheckingInOut(const std::string& library, const std::string& volume)
{
    const Locked lock(mutex);
    const auto at = reserved.find({library, volume});
    return at != reserved.end() && (at->second == MmsVolumeUse::checkin || at->second == MmsVolumeUse::checkout);
}
