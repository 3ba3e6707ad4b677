// Mounts in SCSI libraries. Nothing is done with a volume before its label has been read, and a scratch volume is
// private before it leaves its slot: what was begun with one is never begun with it again.
#include "device/mms/mmsmounted.h"
#include "device/mms/mmsrequest.h"
#include "device/mms/scsi/scsilibrary.h"
#include "messages/device.h"
#include "output/outmsg.h"

// Mounts and dismounts volumes of SCSI libraries and turns those given up into scratch.
// ScsiMountVolume passes one Mounting through its steps: a volume is chosen and reserved, a drive
// acquired and emptied, the volume's row made to name that drive, and the cartridge moved and
// checked. The row changes before the robot moves, so a cartridge left behind by a failure can
// still be found. ScsiDismountVolume takes the cartridge home and ends the reservation and the
// count that the mount left standing.
static constexpr std::uint32_t anyDevice = 998;

namespace
{
// The state of one mount, shared by its steps; the referenced objects must outlive it.
// acquireDrive fills element, begin takes home and hadLabel from the row, and volume changes when
// a scratch mount goes on to another cartridge. isStuck is not reset, since both mount routines
// stop once it is set.
struct Mounting {
    const Library& library;
    MmsMount& mount;
    MmsDrive& drive;
    const PvrTypeRow& type;
    std::uint16_t element = 0; // of the drive
    std::uint16_t home = 0;    // of the volume
    bool isScratch = false;
    bool hadLabel = false; // when it was mounted before
    bool isStuck = false;  // in the drive
    std::string volume{};

    std::string driveName() const { return MmsGetDriveName(drive.definition()); }
};
} // namespace

// ---- Labels --------------------------------------------------------------------------------------------------------

// A scratch volume that has become blank was being written from its beginning when the server or the drive stopped.
static bool mayLabel(const Mounting& one, bool isBlank)
{
    // No setting counts as AutoLabel::no. Even then a blank scratch volume whose row had a
    // mountCount of 3 before this mount gets its label, while one with 0 does not. A cartridge
    // that is not blank needs overwrite, and a volume that is neither scratch nor empty is not
    // labelled under any setting.
    const AutoLabel setting = one.library.autoLabel.value_or(AutoLabel::no);
    return one.type.writeLabel && one.mount.writes && (one.isScratch || one.mount.isEmpty) &&
           (isBlank ? setting != AutoLabel::no || (one.isScratch && one.hadLabel) : setting == AutoLabel::overwrite);
}

// By itself only where the barcode says that this is the volume. `found`: the label that it has.
static MmsRc autoLabel(const Mounting& one, const std::string& found)
{
    ScsiElements elements;
    if (const MmsRc rc = elements.read(one.library.name)) return rc;
    const Element* const at = elements.at(one.element);
    // Not an error yet: on mmsNotForType, checkLabel goes on to report what it has read.
    if (!at || at->barcode != one.volume) return mmsNotForType;
    // Holds even with overwrite: the label names a volume that the server still knows, and writing
    // would destroy its data.
    if (!found.empty() && MmsIsVolumeUsed(found)) {
        outMountMsgf(MMS_VOLUME_STILL_DEFINED, one.volume, one.driveName(), one.library.name, found);
        return mmsTold;
    }
    if (one.type.writeLabel(one.drive.device(), one.volume)) {
        outMountMsgf(MMS_WRITE_LABEL_FAILED, one.volume, one.library.name);
        return mmsTold;
    }
    outMsgf(MMS_LABEL_FOUND_VOLUME, one.volume, one.library.name);
    return mmsOk;
}

static MmsRc checkLabel(const Mounting& one)
{
    std::string label;
    const PvrRc rc = one.type.readLabel(one.drive.device(), label);
    if (!rc && label == one.volume) return mmsOk;
    // A blank medium or a wrong block still shows that the drive can read the cartridge, so
    // labelling is considered; a wrong block counts as not blank. Other errors tell nothing about
    // the contents and go straight to the message.
    const bool isRead = !rc || rc == pvrBlank || rc == pvrWrongBlock;
    if (isRead && mayLabel(one, rc == pvrBlank))
        if (const MmsRc labelled = autoLabel(one, label); labelled != mmsNotForType) return labelled;
    if (rc)
        outMountMsgf(LABEL_IO_ERROR, one.volume, one.driveName());
    else
        outMountMsgf(WRONG_VOLUME_IN_LIBRARY, label, one.volume, one.library.name);
    return mmsTold;
}

static MmsRc checkMedium(const Mounting& one)
{
    TapeMedium medium;
    {
        // The inner block closes the device before checkLabel reads through the same device name.
        std::unique_ptr<TapeDrive> device;
        if (TapeDrive::open(one.drive.device(), device) || device->medium(medium)) return mmsOk; // reading will tell
    }
    if (!medium.isProtected || !one.mount.writes) return mmsOk;
    outMountMsgf(PVR_WRITE_PROTECT_ERROR, one.type.name, one.volume);
    return mmsTold;
}

// ---- Into the drive and back ---------------------------------------------------------------------------------------

static MmsRc moveIn(const Mounting& one)
{
    const int code = ScsiMoveMedium(one.library.name, one.home, one.element, &one.drive);
    // An empty home slot means that the inventory is wrong, hence the call for an audit. It gives
    // mmsTold, so a scratch mount tries another volume; codes not named in this routine give
    // mmsFailed and end it.
    if (code == compSourceEmpty) {
        outMountMsgf(MMS_LIBVOL_MISSING, one.volume, one.library.name);
        outMountMsgf(MMS_LIB_AUDIT_NEEDED, one.library.name);
    }
    if (code == compNotEjected) ScsiReportStuckVolume(one.volume, one.element, one.home);
    return !code ? mmsOk : code == compSourceEmpty || code == compNotEjected ? mmsTold : mmsFailed;
}

static void moveBack(Mounting& one)
{
    if (one.type.endUse) one.type.endUse(one.drive.device(), true);
    if (!ScsiMoveMedium(one.library.name, one.element, one.home, &one.drive)) return;
    ScsiReportStuckVolume(one.volume, one.element, one.home);
    // Keeps mountPrivate and mountScratch from recording the volume as back home, so its row goes
    // on naming the drive.
    one.isStuck = true;
    one.drive.giveUp(); // whoever uses it next puts the cartridge away
}

// mmsTold: this volume cannot be used; mmsFailed: another one could not either.
static MmsRc load(Mounting& one)
{
    if (const MmsRc rc = moveIn(one)) return rc;
    one.drive.tell(DriveState::loaded, one.volume);
    // The first failure stays in rc, as later checks run only while it is 0. A drive that does not
    // become ready gives mmsFailed, not mmsTold, or mountScratch would turn one good volume after
    // another private because of a bad drive.
    MmsRc rc = ScsiWaitDriveReady(one.drive) ? mmsFailed : checkMedium(one);
    if (!rc) rc = checkLabel(one);
    if (!rc && one.type.fits && !one.type.fits(*one.mount.devClass, one.drive.device())) {
        outMountMsgf(PVR_MEDIA_DEVTYPE_INCOMPATIBLE, one.volume, one.mount.devClass->name, one.library.name);
        rc = mmsTold;
    }
    if (!rc && one.isScratch && one.type.isForScratch && !one.type.isForScratch(one.drive.device())) {
        outMountMsgf(SCRATCH_REJECT_LIBRARY, one.volume, one.library.name);
        rc = mmsTold;
    }
    if (rc) moveBack(one);
    return rc;
}

static void countMount(LibVolume& row)
{
    // A row without counts gets mountCount 1 and swapPriority 10; two mounts later, if nothing
    // else changes them, it has 3 and 30.
    static constexpr std::uint32_t more = 10; // the least used one leaves a full library first
    row.mountCount = row.mountCount.value_or(0) + 1;
    row.swapPriority = row.swapPriority.value_or(0) + more;
}

static MmsRc begin(Mounting& one, const std::function<void(LibVolume&)>& change = {})
{
    return ScsiBeginVolumeUse(one.library.name, one.volume, one.element, [&](LibVolume& row) {
        one.home = ScsiPlaceOf(row).home;
        row.lastUse = one.mount.lastUse;
        // Must come before countMount, which raises the count to at least 1; after it, a new
        // volume would also seem to have had a label.
        one.hadLabel = row.mountCount.value_or(0) > 0;
        countMount(row);
        if (change) change(row);
    });
}

// ---- A certain volume ----------------------------------------------------------------------------------------------

static MmsRc awaitCheckin(const Library& library, const MmsMount& mount, LibVolume& row)
{
    if (!MmsFindLibVolume(row)) return mmsOk;
    OpRequest request({.what = OpAsk::fetch,
                       .deviceType = pvrTypeOf(*mount.devClass)->name,
                       .volume = mount.volume,
                       .library = library.name,
                       .minutes = mount.devClass->mountWaitMinutes});
    // Waits while the volume is being checked in or out or has no row, and looks at both again
    // after each await that returns 0. At the end, row is filled for the caller.
    while (MmsIsVolumeCheckingInOut(library.name, mount.volume) || MmsFindLibVolume(row))
        if (const MmsRc rc = request.await()) {
            outMountMsgf(MMS_LIBVOL_NOT_AVAILABLE, mount.volume, library.name);
            return rc;
        }
    return mmsOk;
}

static bool isWorm(const LibVolume& row) { return row.mediaCode == std::uint16_t{103}; }

static MmsRc mountPrivate(Mounting& one)
{
    // A volume asked for by name becomes private even if it was scratch, so selectScratch no
    // longer offers it to other mounts.
    MmsRc rc = begin(one, [](LibVolume& row) { row.status = LibVolumeStatus::inPrivate; });
    if (!rc) rc = load(one);
    if (rc && !one.isStuck) ScsiEndVolumeUse(one.library.name, one.volume);
    return rc;
}

// ---- Any scratch volume --------------------------------------------------------------------------------------------

static bool isCandidate(const LibVolume& row, const DevClass& devClass)
{
    // A row without a device type is treated like one with 998 and fits whatever the class is.
    const std::uint32_t type = row.deviceType.value_or(anyDevice);
    return row.status == LibVolumeStatus::scratch && !isWorm(row) &&
           (type == anyDevice || type == static_cast<std::uint32_t>(devClass.type));
}

// The drive that it will have, or any one.
static bool isWritable(const Mounting& one, const LibVolume& row)
{
    if (one.drive) return MmsTakesMedium(one.drive.definition(), row.mediaType, true);
    const std::vector<DriveView> all = MmsListDrives(one.library.name);
    return std::any_of(all.begin(), all.end(), [&row](const DriveView& view) {
        return view.drive->isOnline && MmsTakesMedium(*view.drive, row.mediaType, true);
    });
}

// The one with the fewest mounts that nobody works with. What the server knows is none, whatever its row says.
static MmsRc selectScratch(Mounting& one, MmsVolReservation& reservation)
{
    const std::string& library = one.library.name;
    std::vector<LibVolume> all;
    if (const MmsRc rc = MmsListLibVolumes(library, all)) return rc;
    std::erase_if(
        all, [&](const LibVolume& row) { return !isCandidate(row, *one.mount.devClass) || !isWritable(one, row); });
    // Stable, so equal counts keep the order of the list: counts of 4, none and 0 are tried as
    // none, 0, 4.
    std::stable_sort(all.begin(), all.end(), [](const LibVolume& left, const LibVolume& right) {
        return left.mountCount.value_or(0) < right.mountCount.value_or(0);
    });
    for (const LibVolume& row : all) {
        MmsRc rc = reservation.obtain(library, row.name, MmsVolumeUse::mount);
        // The volume may just be idle in a drive. After a successful dismount it gets one more
        // attempt; otherwise the next row is tried.
        if (rc == mmsVolumeInUse && !MmsDismountIdleVolume(library, row.name)) // given up while it was in a drive
            rc = reservation.obtain(library, row.name, MmsVolumeUse::mount);
        if (rc) continue;
        one.volume = row.name;
        one.mount.mediaType = row.mediaType;
        if (!MmsIsVolumeUsed(row.name)) return mmsOk;
        reservation.release();
    }
    return mmsTold;
}

static void makePrivate(LibVolume& row)
{
    row.status = LibVolumeStatus::inPrivate;
    row.statusBefore = static_cast<std::uint32_t>(LibVolumeStatus::scratch);
}

// The first one is chosen before there is a drive.
static MmsRc mountScratch(Mounting& one, MmsVolReservation& reservation)
{
    // A further round starts only after the last volume was marked private, which isCandidate
    // rejects, so the loop runs out of volumes instead of repeating one.
    for (;;) {
        MmsRc rc = begin(one, makePrivate);
        if (!rc) rc = load(one);
        if (!rc) return mmsOk;
        // The row stays private and names the drive, because a scratch volume would be offered
        // again though it is not in its slot.
        if (one.isStuck) return mmsFailed;
        const bool isUnusable = rc == mmsTold;
        ScsiEndVolumeUse(one.library.name, one.volume, [&](LibVolume& row) {
            // Comes first, because the next line must override the scratch status for a cartridge
            // that cannot be used.
            ScsiMakeScratch(row);
            if (isUnusable) row.status = LibVolumeStatus::inPrivate;
        });
        reservation.release();
        outMountMsgf(isUnusable ? MMS_SCRATCH_VOL_NOW_PRIVATE : MMS_SCRATCH_VOL_MOUNT_FAILED, one.volume);
        if (!isUnusable) return mmsFailed;
        if (const MmsRc none = selectScratch(one, reservation)) return none;
    }
}

// ---- Mount and dismount --------------------------------------------------------------------------------------------

// One that works, and is empty.
static MmsRc acquireDrive(const MmsMount& mount, MmsDrive& drive, std::uint16_t& element)
{
    // Goes on until a drive is ready or acquire fails. Emptying comes before cleaning, since a
    // cleaning cartridge needs an empty drive.
    for (;;) {
        if (const MmsRc rc = drive.acquire(mount)) return rc;
        if (ScsiEmptyDrive(drive) || !ScsiFindDrive(drive, element))
            drive.giveUp();
        else if (!ScsiCleanDrive(drive, false))
            return mmsOk; // else it is tried only once
    }
}

// Where a dismount has failed, the volume is in a drive that nobody uses.
static void fetchFromDrive(const std::string& library, const ScsiPlace& place)
{
    for (const DriveView& view : MmsListDrives(library)) {
        MmsDrive drive;
        // The result is not needed: if the cartridge does not get home, moveIn finds the slot
        // empty and reports it.
        if (place.isInDrive && view.drive->element == place.drive && !drive.acquire(library, view.drive->name))
            (void)ScsiEmptyDrive(drive);
    }
}

static MmsRc choose(Mounting& one, MmsVolReservation& reservation, LibVolume& row)
{
    const std::string& library = one.library.name;
    if (one.isScratch) return one.mount.writes ? mmsOk : mmsFailed;
    one.volume = row.name = one.mount.volume;
    if (const MmsRc rc = awaitCheckin(one.library, one.mount, row)) return rc;
    return reservation.obtainFor("MOUNT REQUEST", library, one.volume, MmsVolumeUse::mount) ? mmsOk : mmsFailed;
}

MmsRc ScsiMountVolume(const Library& library, MmsMount& mount, MmsDrive& drive)
{
    const PvrTypeRow* const type = pvrTypeOf(*mount.devClass);
    if (!type || !type->readLabel) return mmsNoMount;
    Mounting one{library, mount, drive, *type};
    one.isScratch = mount.volume.empty();
    MmsVolReservation reservation;
    LibVolume row{library.name};
    // May wait for people or for another user of the volume, so it comes before the activity
    // begins.
    if (const MmsRc rc = choose(one, reservation, row)) return rc;
    ScsiActivity activity;
    if (const MmsRc rc = activity.begin(library.name, ScsiWork::mount)) return rc == mmsCancelled ? rc : mmsFailed;
    if (one.isScratch) {
        // Comes before acquireDrive, which passes the mount, now with its media type, to
        // drive.acquire.
        if (const MmsRc rc = selectScratch(one, reservation)) return rc;
    } else {
        mount.mediaType = row.mediaType;
        fetchFromDrive(library.name, ScsiPlaceOf(row));
    }
    if (const MmsRc rc = acquireDrive(mount, drive, one.element)) return rc;
    if (const MmsRc rc = one.isScratch ? mountScratch(one, reservation) : mountPrivate(one)) {
        if (drive) outMountMsgf(MOUNT_NOTCOMPLETE_DRIVE, type->name, one.volume, one.driveName());
        drive.release();
        return rc;
    }
    // The reservation and the count outlast this call, until ScsiDismountVolume ends both.
    reservation.keep();
    ScsiCountMounted(library.name, 1);
    mount.volume = one.volume;
    outMountMsgf(MOUNT_COMPLETE_DRIVE, type->name, one.volume, one.driveName());
    return mmsOk;
}

static bool moveHome(const MmsDrive& drive, const std::string& volume, std::uint16_t element)
{
    static constexpr int most = 5;
    static constexpr std::uint32_t pauseMs = 1000;
    const std::string& library = drive.definition().library;
    LibVolume row{library, volume};
    if (MmsFindLibVolume(row)) return false;
    const std::uint16_t home = ScsiPlaceOf(row).home;
    // Makes up to five attempts, with a pause of 1000 ms after a failure that may pass. An empty
    // source, a full destination or a cartridge that is not ejected ends the loop at once.
    for (int i = 0; i < most; i++) {
        const int code = ScsiMoveMedium(library, element, home, &drive);
        if (!code) return true;
        if (code == compSourceEmpty || code == compDestinationFull || code == compNotEjected) return false;
        (void)pkDelayThread(pauseMs);
    }
    return false;
}

// The row of a volume that stays in the drive goes on naming it there, so that it is put away later.
void ScsiDismountVolume(MmsDrive& drive, const std::string& volume)
{
    const Drive& definition = drive.definition();
    const std::string name = MmsGetDriveName(definition), library = definition.library;
    const PvrTypeRow* const row = drive.type();
    const char* const type = row ? row->name : "?";
    ScsiActivity activity;
    // If the activity cannot begin, the robot is left alone and the dismount counts as failed.
    const bool mayMove = !activity.begin(library, ScsiWork::dismount, [] { return false; });
    std::uint16_t element = 0;
    const bool isHome = mayMove && ScsiFindDrive(drive, element) && moveHome(drive, volume, element);
    if (isHome) {
        ScsiEndVolumeUse(library, volume);
        drive.tell(DriveState::empty, {});
        outMountMsgf(MMS_VOLUME_DISMOUNTED, type, volume, name, library);
    } else {
        drive.tell(DriveState::unknown, volume);
        outMountMsgf(MMS_DISMOUNT_FAILED, type, volume, name, library);
    }
    // Done even if the cartridge stayed in the drive, since the mount is over: this and the count
    // of -1 balance what ScsiMountVolume began.
    MmsVolReservation::endKept(library, volume);
    ScsiCountMounted(library, -1);
    if (isHome) (void)ScsiCleanDrive(drive, false);
}

// ---- Volumes that nobody needs any more ----------------------------------------------------------------------------

// Whoever gives one up is ending a transaction, and must not wait.
void ScsiDeleteVolume(const std::string& library, const std::string& volume)
{
    // Copies both names, since the work may run after the caller's strings are gone.
    MmsDoLater([library, volume] {
        const MmsRc rc = MmsUpdateInvEntry(library, volume, ScsiMakeScratch);
        if (rc && rc != mmsVolumeIsNotThere) outMsgf(MMS_SCRATCH_RELEASE_FAILED, volume);
        const LibraryPointer found = MmsFindLibDesc(library);
        // Relabels only after the row has become scratch, and only if the library still exists and
        // its setting asks for it.
        if (!rc && found && found->relabelsScratch.value_or(0)) ScsiRelabelScratch(library, volume);
    });
}
