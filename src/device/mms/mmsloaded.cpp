#include "device/mms/mmsloaded.h"

#include <algorithm>

#include "accounts/settings.h"
#include "db/icvolhist.h"
#include "db/tmwaits.h"
#include "device/labelledmedia.h"
#include "device/mms/mmsinventory.h"
#include "device/scsi/tapedrive.h"
#include "messages/device.h"
#include "output/outmsg.h"

static std::string nameOf(const MmsLoaded& one) { return mmsGetDriveName(one.drive.definition()); }

// Whether the medium may be labelled. A scratch volume that lost its label gets it again.
static bool mayLabel(const MmsLoaded& one, const PvrTypeRow& type, bool isBlank)
{
    const AutoLabel setting = one.library.autoLabel.value_or(AutoLabel::no);
    if (type.sides && type.sides->areTwo(one.drive.device())) return false; // only LABEL LIBVOLUME labels both sides
    return type.writeLabel && one.mount.writes && (one.isScratch || one.mount.isEmpty) &&
           (isBlank ? setting != AutoLabel::no || (one.isScratch && one.hadLabel) : setting == AutoLabel::overwrite) &&
           one.isSure();
}

// Writes a new label, unless the volume that the present label names (`found`) is in use, or can be newer than the
// restored database.
static MmsRc autoLabel(const MmsLoaded& one, const PvrTypeRow& type, const std::string& found)
{
    if (!found.empty() && (!mmsKnowsVolumes() || mmsIsVolumeUsed(found) || icIsNewerVolume())) {
        outMountMsgf(MMS_VOLUME_STILL_DEFINED, one.volume, nameOf(one), one.library.name, found);
        return mmsTold;
    }
    if (type.writeLabel(one.drive.device(), one.volume) != pvrOk) {
        outMountMsgf(MMS_WRITE_LABEL_FAILED, one.volume, one.library.name);
        return mmsTold;
    }
    outMsgf(MMS_LABEL_FOUND_VOLUME, one.volume, one.library.name);
    return mmsOk;
}

static MmsRc checkLabel(const MmsLoaded& one, const PvrTypeRow& type)
{
    std::string label;
    const PvrRc rc = type.readLabel(one.drive.device(), label);
    if (!rc && label == one.volume) return mmsOk;
    if (rc && tmIsUnwanted()) return mmsCancelled;
    const bool isRead = !rc || rc == pvrBlank || rc == pvrWrongBlock;
    if (isRead && mayLabel(one, type, rc == pvrBlank)) return autoLabel(one, type, label);
    if (rc)
        outMountMsgf(LABEL_IO_ERROR, one.volume, nameOf(one));
    else
        outMountMsgf(WRONG_VOLUME_IN_LIBRARY, label, one.volume, one.library.name);
    return rc == pvrUnreachable ? mmsDriveAway : mmsTold;
}

bool mmsIsProtected(const std::string& device)
{
    bool isProtected = false;
    std::unique_ptr<MediumDrive> drive; // its faults show when the volume is read
    return MediumDrive::open(device, drive) == 0 && drive->protection(isProtected) == 0 && isProtected;
}

bool mmsFitsClass(const MmsMount& mount, const std::string& device, const std::string& volume)
{
    const PvrTypeRow& type = *pvrTypeOf(*mount.devClass);
    if (!type.fits || type.fits(*mount.devClass, device)) return true;
    const bool isBegun = mount.writes && (mount.volume.empty() || mount.isEmpty);
    if (!isBegun || !mount.devClass->isWorm || !type.makeWorm || !type.makeWorm(device, volume)) return false;
    (void)mmsUpdateInvEntry(mount.devClass->library, volume, [](LibVolume& row) { row.mediaCode = mmsWormMedium; });
    return true;
}

// In a shared library, a scratch volume can hold data of the server that has given it back. But a database that was
// restored does not know which volumes another server has taken since the backup, be they scratch ones or its own.
static bool mayWrite(const MmsLoaded& one, const PvrTypeRow& type)
{
    const std::string& owner = one.mount.owner;
    const bool isShared = one.library.isShared.value_or(0);
    const bool isOwn = isShared && one.mount.writes && (owner.empty() || owner == admGetServerName());
    if (!(one.isScratch || isOwn) || !type.whatIsIn) return true;
    if (isShared && (one.hadLabel || !one.isScratch) && !icIsNewerVolume()) return true;
    const PvrHolds holds = type.whatIsIn(one.drive.device());
    return one.isScratch ? pvrIsFree(holds) : holds != PvrHolds::othersData;
}

// Whether an LTO drive only reads such old cartridges, while another one writes them. Tapes of other types get the
// drive's format when they begin anew.
static bool isForOtherDrive(const MmsDrive& drive)
{
    TapeMedium medium;
    std::unique_ptr<TapeDrive> device;
    const std::uint64_t formats = drive.definition().writeFormats;
    if (!formats || TapeDrive::open(drive.device(), device) || device->medium(medium)) return false;
    if (medium.format & formats) return false;
    const std::vector<DriveView> all = mmsListDrives(drive.definition().library);
    return std::any_of(all.begin(), all.end(),
                       [&medium](const DriveView& one) { return one.drive->writeFormats & medium.format; });
}

static MmsRc check(const MmsLoaded& one)
{
    const PvrTypeRow& type = *pvrTypeOf(*one.mount.devClass);
    const std::string& device = one.drive.device();
    if (one.mount.writes && type.type == DeviceType::lto && isForOtherDrive(one.drive)) return mmsDriveAway;
    if (one.mount.writes && one.isScratch && mmsIsProtected(device)) {
        outMountMsgf(PVR_WRITE_PROTECT_ERROR, type.name, one.volume);
        return mmsTold;
    }
    if (const MmsRc rc = checkLabel(one, type)) return rc;
    if (!mmsFitsClass(one.mount, device, one.volume)) {
        outMountMsgf(PVR_MEDIA_DEVTYPE_INCOMPATIBLE, one.volume, one.mount.devClass->name, one.library.name);
        return mmsOtherKind;
    }
    if (mayWrite(one, type)) return mmsOk;
    const bool erases = !type.sides && one.drive.works(); // a new label erases a tape, but not a disk
    if (erases && mayLabel(one, type, false)) return autoLabel(one, type, one.volume);
    outMountMsgf(SCRATCH_REJECT_LIBRARY, one.volume, one.library.name);
    return mmsTold;
}

MmsRc mmsCheckLoaded(const MmsLoaded& one)
{
    const MmsRc rc = check(one);
    if (rc && tmIsUnwanted()) return mmsCancelled;
    return rc && !one.drive.works() ? mmsDriveAway : rc;
}
