// MANUAL libraries: drives that people load by hand. Nothing is done with a volume before its label has been read.
#include "device/mms/mmsrequest.h"
#include "device/mms/mmsvolumes.h"
#include "device/pvr.h"
#include "kernel/strings.h"
#include "messages/device.h"
#include "output/outmsg.h"

static constexpr const char* libraryKeywords[] = {"AUTOLABEL", "RESETDRIVES"};
static constexpr const char* driveKeywords[] = {"ONLINE", "CLEANFREQUENCY", "WWN", "SERIAL"};

static MmsRc completeLibrary(Library& library, const char*&)
{
    if (!library.autoLabel) library.autoLabel = AutoLabel::yes;
    if (!library.resetsDrives) library.resetsDrives = library.isShared.value_or(0);
    return mmsOk;
}

// ---- Mounting ------------------------------------------------------------------------------------------------------

namespace
{
struct Found { // in a drive
    PvrRc rc = pvrNoVolume;
    std::string label{};
    bool operator==(const Found&) const = default;
};
} // namespace

static Found look(const PvrTypeRow& type, const MmsDrive& drive)
{
    Found found;
    found.rc = type.readLabel(drive.device(), found.label);
    return found;
}

static bool isWanted(const Found& found, const MmsMount& mount)
{
    if (found.rc) return false;
    if (!mount.volume.empty()) return found.label == mount.volume;
    return strIsValidName(found.label) && !MmsIsVolumeUsed(found.label);
}

static void tellWrong(const OpRequest& request, const Found& found, const MmsMount& mount)
{
    const std::string& drive = request.question.drive;
    if (found.rc == pvrNoVolume) return;
    if (found.rc) return outMountMsgf(OPER_LABEL_IO_ERROR, request.number, drive);
    if (!mount.volume.empty()) return outMountMsgf(OPER_WRONG_VOLUME, request.number, found.label, drive);
    if (!strIsValidName(found.label)) return outMountMsgf(PVR_BAD_LABEL_ON_DRIVE, drive, found.label);
    outMountMsgf(SCRATCH_REJECT, found.label);
}

// What was in the drive before anybody was asked is no mistake of his.
static MmsRc awaitVolume(MmsMount& mount, const PvrTypeRow& type, const MmsDrive& drive)
{
    OpRequest request({.what = OpAsk::mount,
                       .deviceType = type.name,
                       .volume = mount.volume.empty() ? "SCRTCH" : mount.volume,
                       .writes = mount.writes,
                       .drive = MmsGetDriveName(drive.definition()),
                       .library = drive.definition().library,
                       .minutes = mount.devClass->mountWaitMinutes});
    Found found = look(type, drive);
    while (!isWanted(found, mount)) {
        if (const MmsRc rc = request.await()) return rc;
        const Found before = std::exchange(found, look(type, drive));
        if (isWanted(found, mount) || (found == before && !request.reply())) continue;
        tellWrong(request, found, mount);
        request.remindNow();
    }
    mount.volume = found.label;
    outMountMsgf(OPER_MOUNT_COMPLETE, request.number, type.name, mount.volume, request.question.drive);
    return mmsOk;
}

static MmsRc mountVolume(const Library&, MmsMount& mount, MmsDrive& drive)
{
    const PvrTypeRow* const type = pvrTypeOf(*mount.devClass);
    if (!type || !type->readLabel) return mmsNoMount;
    if (const MmsRc rc = drive.acquire(mount)) return rc;
    const MmsRc rc = awaitVolume(mount, *type, drive);
    if (rc) drive.release();
    return rc;
}

static void dismountVolume(MmsDrive& drive, const std::string& volume)
{
    const Drive& definition = drive.definition();
    const std::string name = MmsGetDriveName(definition);
    const PvrTypeRow* const type = pvrTypeOf({.type = pvrFindDeviceType(drive.device())});
    drive.tell(DriveState::empty, {});
    outMountMsgf(MMS_VOLUME_DISMOUNTED, type ? type->name : "?", volume, name, definition.library);
    if (type && look(*type, drive).label == volume) outMountMsgf(MMS_EJECT_VOLUME, type->name, name);
}

static void deleteVolume(const std::string& library, const std::string& volume)
{
    outMsgf(MAN_VOLUME_REMOVED, volume, library);
}

const MmsTypeRow mmsManualType{.type = LibraryType::manual,
                               .name = "MANUAL",
                               .least = 3,
                               .isBuilt = true,
                               .libraryKeywords = libraryKeywords,
                               .driveKeywords = driveKeywords,
                               .completeLibrary = completeLibrary,
                               .mount = mountVolume,
                               .dismount = dismountVolume,
                               .deleteVolume = deleteVolume};
