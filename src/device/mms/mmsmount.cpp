// Mounts in libraries that move their cartridges themselves.
#include <algorithm>
#include <set>

#include "device/blame.h"
#include "device/mms/mms_private.h"
#include "device/mms/mmsloaded.h"
#include "device/mms/mmsmounted.h"
#include "device/mms/mmsrequest.h"
#include "device/mms/mmsrobot.h"
#include "device/tapetypes.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/clock.h"

namespace
{
struct Mounting {
    const Library& library;
    MmsMount& mount;
    MmsDrive& drive;
    const PvrTypeRow& type;
    const std::unique_ptr<MmsRobot> robot;
    const bool isScratch = mount.volume.empty();
    bool hadLabel = false;
    bool isStuck = false; // the volume could not be removed from the drive
    std::string volume{};
    std::set<std::string> tried{};

    std::string driveName() const { return mmsGetDriveName(drive.definition()); }
};
} // namespace

// ---- Into the drive and back ---------------------------------------------------------------------------------------

static void moveBack(Mounting& one)
{
    mmsEndDriveUse(one.drive, true);
    if (one.robot->unload(one.drive, one.volume) == mmsOk) return;
    one.isStuck = true;
    one.drive.giveUp();
}

// Moves the volume into the drive, and checks it there. mmsTold: try another volume; mmsDriveAway: try another drive.
static MmsRc load(Mounting& one)
{
    if (const MmsRc rc = one.robot->load(one.drive, one.volume)) return rc;
    one.drive.tell(DriveState::loaded, one.volume);
    MmsRc rc = mmsWaitDriveReady(one.drive);
    if (!rc)
        rc = mmsCheckLoaded({one.library, one.mount, one.drive, one.volume, one.hadLabel,
                             [&one] { return one.robot->isNamed(one.drive, one.volume); }});
    if (rc) moveBack(one);
    return rc;
}

static MmsRc begin(Mounting& one, const std::function<void(LibVolume&)>& change = {})
{
    static constexpr std::uint32_t more = 10; // per mount; volumes with a low swap priority leave a full library first
    return mmsUpdateInvEntry(one.library.name, one.volume, [&](LibVolume& row) {
        one.robot->noteInDrive(row);
        if (one.mount.writes) row.lastUse = one.mount.lastUse;
        one.hadLabel = row.mountCount.value_or(0) > 0;
        row.swapPriority = row.swapPriority.value_or(0) + more;
        if (change) change(row);
    });
}

// ---- A certain volume ----------------------------------------------------------------------------------------------

MmsRc mmsAwaitCheckin(const MmsMount& mount)
{
    LibVolume row{mount.devClass->library, mount.volume};
    OpRequest request({.what = OpAsk::fetch,
                       .deviceType = pvrTypeOf(*mount.devClass)->name,
                       .volume = row.name,
                       .library = row.library,
                       .location = mmsLocationOf(row.name),
                       .minutes = mount.devClass->mountWaitMinutes});
    while (mmsIsVolumeCheckingInOut(row.library, row.name) || mmsFindLibVolume(row) != mmsOk)
        if (const MmsRc rc = request.await()) {
            outMountMsgf(MMS_LIBVOL_NOT_AVAILABLE, row.name, row.library);
            return rc;
        }
    return mmsOk;
}

// Whether the volume fits the class, as far as its row tells. Only managers of L8TX libraries know K7X6 tapes.
static bool isOfKind(const LibVolume& row, const Mounting& one)
{
    const DevClass& devClass = *one.mount.devClass;
    const bool isTold = devClass.type == DeviceType::k7x6 && one.library.type == LibraryType::l8tx;
    if (row.mediaCode == mmsWormMedium) return devClass.isWorm;
    return !devClass.isWorm || (row.mediaCode.value_or(mmsOrdinaryMedium) == mmsOrdinaryMedium && !isTold);
}

static void end(const Mounting& one, const std::function<void(LibVolume&)>& change = {})
{
    (void)mmsUpdateInvEntry(one.library.name, one.volume, [&](LibVolume& row) {
        one.robot->noteAtHome(row);
        if (change) change(row);
    });
}

static MmsRc mountPrivate(Mounting& one)
{
    MmsRc rc = begin(one, [](LibVolume& row) { row.status = LibVolumeStatus::inPrivate; });
    if (!rc) rc = load(one);
    if (rc && !one.isStuck) end(one);
    return rc;
}

// ---- Any scratch volume --------------------------------------------------------------------------------------------

static bool canBeEncrypted(const LibVolume& row)
{
    if (!row.mediaType) return true;
    const std::uint32_t formats =
        mmsFindDstEntry(static_cast<std::uint32_t>(DeviceType::lto), static_cast<int>(*row.mediaType));
    return formats != UINT32_MAX && formats >= firstEncryptedLto;
}

static bool isCandidate(const LibVolume& row, const Mounting& one)
{
    const DevClass& devClass = *one.mount.devClass;
    if (devClass.type == DeviceType::lto && devClass.encryption == DriveEncryption::on && !canBeEncrypted(row))
        return false;
    const std::uint32_t type = row.deviceType.value_or(mmsAnyDevice);
    return row.status == LibVolumeStatus::scratch && isOfKind(row, one) &&
           (type == mmsAnyDevice || mmsShareDrives(row.library, static_cast<DeviceType>(type), devClass.type));
}

// Whether the drive can write the volume. If no drive is chosen yet: whether any drive can.
static bool isWritable(const Mounting& one, std::optional<std::uint32_t> medium)
{
    const std::uint32_t format = mmsFormatFor(one.mount);
    if (one.drive) return mmsTakesMedium(one.drive.definition(), medium, true, format);
    const std::vector<DriveView> all = mmsListDrives(one.library.name);
    return std::any_of(all.begin(), all.end(), [medium, format](const DriveView& view) {
        return view.drive->isOnline && mmsTakesMedium(*view.drive, medium, true, format);
    });
}

// Chooses the free scratch volume with the least wear; volumes that have failed come last. A class for write-once media
// begins with those that are known to be such, and a file server's class with those that were taken in without a type,
// since each of the others may be mounted in vain.
static MmsRc selectScratch(Mounting& one, MmsVolReservation& reservation)
{
    const std::string& library = one.library.name;
    std::vector<LibVolume> all;
    if (const MmsRc rc = mmsListLibVolumes(library, all)) return rc;
    std::erase_if(all, [&](const LibVolume& row) { return !isCandidate(row, one) || !isWritable(one, row.mediaType); });
    const bool isOfFiler = one.mount.devClass->type == filerTapes;
    const auto wear = [isOfFiler](const LibVolume& row) {
        const bool isForOthers = isOfFiler && row.deviceType.value_or(mmsAnyDevice) != mmsAnyDevice;
        return std::tuple(row.mediaCode != mmsWormMedium, isForOthers,
                          row.mountCount.value_or(0) + row.swapPriority.value_or(0));
    };
    std::stable_sort(all.begin(), all.end(),
                     [&wear](const LibVolume& left, const LibVolume& right) { return wear(left) < wear(right); });
    std::stable_partition(all.begin(), all.end(), [&one](const LibVolume& row) {
        return !one.tried.contains(row.name) && !pvrIsDoubtful(row.name);
    });
    for (const LibVolume& row : all) {
        if (reservation.obtain(library, row.name, MmsVolumeUse::mount) != mmsOk) continue;
        if (!mmsIsVolumeUsed(row.name)) {
            one.volume = row.name;
            one.mount.mediaType = row.mediaType;
            one.robot->fetchBack(row);
            return mmsOk;
        }
        reservation.release();
    }
    return mmsTold;
}

// Mounts the chosen scratch volume. If that volume cannot be used, chooses another one.
static MmsRc mountScratch(Mounting& one, MmsVolReservation& reservation)
{
    for (;;) {
        MmsRc rc = begin(one, mmsMakePrivate);
        if (!rc) rc = load(one);
        if (!rc) return mmsOk;
        if (one.isStuck && rc == mmsCancelled) (void)mmsUpdateInvEntry(one.library.name, one.volume, mmsMakeScratch);
        if (one.isStuck) return mmsFailed;
        const bool isUnusable = rc == mmsTold, isOtherKind = rc == mmsOtherKind;
        end(one, [&](LibVolume& row) {
            mmsMakeScratch(row);
            if (isUnusable) row.status = LibVolumeStatus::inPrivate;
            if (isOtherKind) row.mediaCode = one.mount.devClass->isWorm ? mmsRewritableMedium : mmsWormMedium;
        });
        if (rc == mmsDriveAway || rc == mmsCancelled) return rc;
        reservation.release();
        if (!isOtherKind)
            outMountMsgf(isUnusable ? MMS_SCRATCH_VOL_NOW_PRIVATE : MMS_SCRATCH_VOL_MOUNT_FAILED, one.volume);
        if (!isUnusable && !isOtherKind) return mmsFailed;
        if (const MmsRc none = selectScratch(one, reservation)) return none;
    }
}

// ---- Mount and dismount --------------------------------------------------------------------------------------------

// Takes a free drive. If that cannot write the scratch volume, exchanges the volume for one that it can write.
static MmsRc acquireDrive(Mounting& one, MmsVolReservation& reservation)
{
    for (;;) {
        if (const MmsRc rc = one.drive.acquire(one.mount)) return rc;
        if (one.isScratch && !isWritable(one, one.mount.mediaType)) {
            MmsVolReservation other;
            one.mount.mayExchange = selectScratch(one, other) == mmsOk;
            if (!one.mount.mayExchange) continue; // waits for a drive that takes the first volume
            reservation = std::move(other);
        }
        if (const MmsRc rc = mmsPrepareDrive(one.drive, *one.robot); rc != mmsDriveAway) return rc;
    }
}

// Mounts the volume in a free drive. If the drive fails, tries the next drive.
static MmsRc mountInAnyDrive(Mounting& one, MmsVolReservation& reservation)
{
    one.mount.driveUntilNs = mmsWaitEnd(*one.mount.devClass);
    for (;;) {
        if (const MmsRc rc = acquireDrive(one, reservation))
            return rc == mmsNoFreeDrive && !one.mount.failed.empty() ? mmsDriveAway : rc; // lets readers use a copy
        const MmsRc rc = one.isScratch ? mountScratch(one, reservation) : mountPrivate(one);
        if (!rc) return mmsOk;
        if (one.drive && rc != mmsCancelled)
            outMountMsgf(MOUNT_NOTCOMPLETE_DRIVE, one.type.name, one.volume, one.driveName());
        const bool goesOn = rc == mmsDriveAway && !one.isStuck;
        if (goesOn && one.drive) one.mount.failed.insert(one.drive.definition().name);
        if (goesOn && one.drive && one.drive.works()) one.drive.giveUp(); // the drive has refused the volume
        one.drive.release();
        if (!goesOn) return rc;
        if (!one.isScratch) continue;
        one.tried.insert(one.volume);
        reservation.release();
        if (const MmsRc none = selectScratch(one, reservation)) return none;
    }
}

static MmsRc choose(Mounting& one, MmsVolReservation& reservation, LibVolume& row)
{
    static constexpr std::uint64_t handedOverWithinNs = 10 * nsPerSecond;
    if (one.isScratch) return one.mount.writes ? mmsOk : mmsFailed;
    one.volume = row.name = one.mount.volume;
    const bool waits = !one.mount.writes && mmsIsVolumeCheckingInOut(row.library, row.name); // it may stay after all
    if (waits || mmsFindLibVolume(row) != mmsOk) return mmsVolumeIsNotThere;
    const bool hasChoice = one.mount.writes && one.mount.client.empty(); // this server can write on another volume
    const std::uint64_t end = hasChoice ? clockMonotonicNs() + handedOverWithinNs : mmsWaitEnd(*one.mount.devClass);
    const bool isMine = reservation.obtainFor("MOUNT REQUEST", row.library, row.name, MmsVolumeUse::mount, end);
    return isMine ? mmsOk : mmsDriveAway;
}

static MmsRc mountNow(const Library& library, MmsMount& mount, MmsDrive& drive)
{
    const PvrTypeRow* const type = pvrTypeOf(*mount.devClass);
    if (!type || !type->readLabel) return mmsNoMount;
    Mounting one{library, mount, drive, *type, mmsTypeOf(library.type).robot()};
    mount.mayExchange = one.isScratch;
    MmsVolReservation reservation;
    LibVolume row{library.name};
    if (const MmsRc rc = choose(one, reservation, row)) return rc;
    MmsActivity activity;
    if (const MmsRc rc = activity.begin(library.name, MmsWork::mount)) return rc == mmsCancelled ? rc : mmsFailed;
    if (one.isScratch) {
        if (const MmsRc rc = selectScratch(one, reservation)) return rc;
    } else {
        mount.mediaType = row.mediaType;
        one.robot->fetchBack(row);
    }
    if (const MmsRc rc = mountInAnyDrive(one, reservation)) {
        if (rc != mmsTold || mmsHasTables()) return rc;
        mmsPutLibVolume({library.name, mount.volume}); // another cartridge may lie in its place: now its barcode counts
        return mmsFindLibVolume(row) == mmsOk ? rc : mmsVolumeIsNotThere;
    }
    if (mount.writes) // who only reads a tape can find another server's data there
        (void)mmsUpdateInvEntry(library.name, one.volume,
                                [](LibVolume& used) { used.mountCount = used.mountCount.value_or(0) + 1; });
    reservation.keep();
    mmsCountMounted(library.name, 1);
    mount.volume = one.volume;
    outMountMsgf(MOUNT_COMPLETE_DRIVE, type->name, one.volume, one.driveName());
    return mmsOk;
}

// A mount waits until the library answers. However many volumes a session or process needs, it waits no longer than
// MOUNTWAIT says, and hears the reason once.
MmsRc mmsMountByRobot(const Library& library, MmsMount& mount, MmsDrive& drive)
{
    static constexpr std::uint32_t pauseMs = 5000;
    // Until when to wait, by session, process and library; those that have answered since have no entry.
    thread_local std::map<std::tuple<std::uint32_t, std::uint32_t, std::string>, std::uint64_t> ends;
    const ThreadContext work = pkGetThreadContext();
    const std::tuple key(work.session, work.process, library.name);
    const MmsMount wanted = mount;
    const std::unique_ptr<MmsRobot> robot = mmsTypeOf(library.type).robot();
    for (;;) {
        if (robot->answers(library.name, ends.contains(key))) {
            mount = wanted;
            const MmsRc rc = mountNow(library, mount, drive);
            if (!rc || (rc != mmsLibraryOffline && robot->answers(library.name, true))) return ends.erase(key), rc;
        }
        const std::uint64_t end = ends.emplace(key, mmsWaitEnd(*wanted.devClass)).first->second;
        if (clockMonotonicNs() > end) {
            if (!mount.client.empty()) ends.erase(key); // the client uses this session for others, too
            return mmsDriveAway;
        }
        if (tmIsUnwanted() || pkDelayThread(pauseMs)) return mmsCancelled;
    }
}

MmsRc mmsTurnByRobot(MmsDrive& drive, const MmsTurn&)
{
    MmsActivity activity;
    const MmsRc rc = activity.begin(drive.definition().library, MmsWork::mount);
    return rc ? rc : mmsTurnVolume(drive);
}

void mmsDismountByRobot(MmsDrive& drive, const std::string& volume)
{
    const TmStep step;
    const Drive& definition = drive.definition();
    const std::string name = mmsGetDriveName(definition), library = definition.library;
    const PvrTypeRow* const row = drive.type();
    const char* const type = row ? row->name : "?";
    const std::unique_ptr<MmsRobot> robot = mmsRobotOf(library);
    MmsActivity activity;
    const bool mayMove = robot && activity.begin(library, MmsWork::dismount) == mmsOk;
    const bool isHome = mayMove && robot->unload(drive, volume) == mmsOk;
    if (isHome) {
        (void)mmsUpdateInvEntry(library, volume, [&](LibVolume& home) { robot->noteAtHome(home); });
        drive.tell(DriveState::empty, {});
        outMountMsgf(MMS_VOLUME_DISMOUNTED, type, volume, name, library);
    } else {
        drive.tell(DriveState::unknown, volume);
        outMountMsgf(MMS_DISMOUNT_FAILED, type, volume, name, library);
    }
    MmsVolReservation::endKept(library, volume);
    mmsCountMounted(library, -1);
    if (isHome) robot->afterUse(drive);
}

void mmsMakePrivate(LibVolume& row)
{
    row.status = LibVolumeStatus::inPrivate;
    row.statusBefore = static_cast<std::uint32_t>(LibVolumeStatus::scratch);
}

void mmsMakeScratch(LibVolume& row)
{
    row.status = LibVolumeStatus::scratch;
    row.lastUse = 0;
    // What a known owner gives back counts as mounted, since it may be written over.
    if (row.owner.value_or(" ") != " ") row.mountCount = std::max(row.mountCount.value_or(0), 1U);
    row.owner.reset();
    row.statusBefore.reset();
}

// Makes the volume a scratch one on another thread, since a caller that ends a transaction must not wait.
void mmsGiveUpVolume(const std::string& library, const std::string& volume)
{
    mmsDoLater([library, volume] {
        const MmsRc rc = mmsUpdateInvEntry(library, volume, mmsMakeScratch);
        if (rc && rc != mmsVolumeIsNotThere) outMsgf(MMS_SCRATCH_RELEASE_FAILED, volume);
        const LibraryPointer found = mmsFindLibDesc(library);
        const auto relabel = found && found->relabelsScratch.value_or(0) ? mmsTypeOf(found->type).relabel : nullptr;
        if (!rc && relabel) relabel(library, volume);
    });
}
