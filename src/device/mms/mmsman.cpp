// MANUAL libraries: drives that people load by hand.
#include "device/labelledmedia.h"
#include "device/mms/mmslibrarywork.h"
#include "device/mms/mmsloaded.h"
#include "device/mms/mmsrequest.h"
#include "device/scsi/mediumdrive.h"
#include "kernel/strings.h"
#include "messages/device.h"
#include "output/outmsg.h"

static constexpr const char* libraryKeywords[] = {"AUTOLABEL", "RESETDRIVES"};
static constexpr const char* driveKeywords[] = {"ONLINE", "CLEANFREQUENCY", "WWN", "SERIAL"};

// Fills in only what the definition left open: labels are written automatically, and drives are
// reset only if the library is shared.
static MmsRc completeLibrary(Library& library, const char*&)
{
    if (!library.autoLabel) library.autoLabel = AutoLabel::yes;
    if (!library.resetsDrives) library.resetsDrives = library.isShared.value_or(0);
    return mmsOk;
}

// ---- The volume in the drive ---------------------------------------------------------------------------------------

namespace
{
struct Found {              // what is in a drive
    PvrRc rc = pvrNoVolume; // pvrInUse: it cannot be written, though it must be
    std::string label{};
    // Lets awaitVolume() see whether the drive's content has changed between two looks.
    bool operator==(const Found&) const = default;
};
} // namespace

static Found look(const PvrTypeRow& type, const MmsDrive& drive)
{
    Found found;
    found.rc = type.readLabel(drive.device(), found.label);
    return found;
}

static bool isWanted(const Found& found, const MmsMount& mount, const PvrTypeRow& type, const std::string& device)
{
    if (found.rc) return false;
    // A mount that names a volume needs exactly that label. A scratch mount takes any valid name
    // that is not in use, provided that the medium counts as free where the type can tell.
    const bool isIt = !mount.volume.empty() ? found.label == mount.volume
                                            : strIsValidName(found.label) && !mmsIsVolumeUsed(found.label) &&
                                                  (!type.whatIsIn || pvrIsFree(type.whatIsIn(device)));
    // The class is tested last because mmsFitsClass() can make a new medium write-once, which must
    // not happen to a volume that is rejected anyway.
    return isIt && mmsFitsClass(mount, device, found.label);
}

static void tellWrong(const OpRequest& request, const Found& found, const MmsMount& mount, bool isRead)
{
    const std::string& drive = request.question.drive;
    // An empty drive needs no message. An unreachable one gets none if `isRead` is set, which
    // awaitVolume() takes from drive.works() after people were asked.
    if (found.rc == pvrNoVolume || (found.rc == pvrUnreachable && isRead)) return;
    if (found.rc == pvrInUse)
        return outMountMsgf(PVR_WRITE_PROTECT_ERROR, request.question.deviceType,
                            found.label.empty() ? request.question.volume : found.label);
    if (found.rc) return outMountMsgf(OPER_LABEL_IO_ERROR, request.number, drive);
    if (!mount.volume.empty()) return outMountMsgf(OPER_WRONG_VOLUME, request.number, found.label, drive);
    if (!strIsValidName(found.label)) return outMountMsgf(PVR_BAD_LABEL_ON_DRIVE, drive, found.label);
    // What remains is a scratch mount that found a valid label, but on a volume that is in use,
    // holds data or does not fit the class.
    outMountMsgf(SCRATCH_REJECT, found.label);
}

// ---- Labels --------------------------------------------------------------------------------------------------------

// Asks for the volume's name, unless a reply has given a valid one.
static std::string askForName(const MmsDrive& drive, std::string name)
{
    const auto isGood = [&name] {
        if (strIsValidName(name) && !mmsIsVolumeUsed(name)) return true;
        // An empty name fails silently, so the first try without a reply leads straight to the
        // question.
        if (!name.empty()) outMountMsgf(PVR_BAD_VOLUME_NAME, name);
        return false;
    };
    if (isGood()) return name;
    OpRequest request({.what = OpAsk::nameVolume,
                       .drive = mmsGetDriveName(drive.definition()),
                       .library = drive.definition().library});
    // An empty reply asks again. When await() fails, the empty name returned below makes
    // labelNew() write nothing.
    while (request.await() == mmsOk) {
        name = request.reply() ? strUpper(*request.reply()) : "";
        if (isGood()) return name;
    }
    return {};
}

// Labels a medium that has no label, if the mount may overwrite it.
static bool labelNew(const Library& library, const Found& found, const MmsMount& mount, const PvrTypeRow& type,
                     const MmsDrive& drive, const std::string* reply)
{
    const AutoLabel autoLabel = library.autoLabel.value_or(AutoLabel::yes);
    // A blank medium is free under each setting but AutoLabel::no, which the next line refuses.
    // One with unexpected content is free only under AutoLabel::overwrite.
    const bool isFree = found.rc == pvrBlank || (found.rc == pvrWrongBlock && autoLabel == AutoLabel::overwrite);
    if (!type.writeLabel || !isFree || autoLabel == AutoLabel::no || !mount.isEmpty) return false;
    if (!type.fits(*mount.devClass, drive.device())) return false;
    if (type.sides && type.sides->areTwo(drive.device())) return false; // LABEL LIBVOLUME labels both sides
    // A named mount labels the medium with the name it asked for. A scratch mount first tries the
    // operator's reply to the mount request as the name, and asks separately if that is no good.
    const std::string name = mount.volume.empty() ? askForName(drive, reply ? strUpper(*reply) : "") : mount.volume;
    return !name.empty() && type.writeLabel(drive.device(), name) == pvrOk;
}

// ---- Mounting ------------------------------------------------------------------------------------------------------

// Loads the next cartridge, if the drive has a loader of its own. With `isAsked`, any drive loads what lies in it.
static bool load(const std::string& device, bool isAsked)
{
    std::unique_ptr<MediumDrive> drive;
    // The drive object lives only in this function, so it is gone before the label is read or the
    // protection is tested.
    return MediumDrive::open(device, drive) == 0 && (isAsked || drive->identity().hasLoader) && drive->load() == 0;
}

// Looks into the drive first, and waits for people only if the wanted volume is not there. On
// success mount.volume names the volume; on failure it is unchanged and the caller releases the
// drive.
static MmsRc awaitVolume(const Library& library, MmsMount& mount, const PvrTypeRow& type, const MmsDrive& drive)
{
    OpRequest request({.what = OpAsk::mount,
                       .deviceType = type.name,
                       .volume = mount.volume.empty() ? "SCRTCH" : mount.volume,
                       .writes = mount.writes,
                       .drive = mmsGetDriveName(drive.definition()),
                       .library = drive.definition().library,
                       .minutes = mount.devClass->mountWaitMinutes});
    const std::string& device = drive.device();
    const auto lookAndLabel = [&] {
        // Tested before the label is read, as mmsIsProtected() needs a drive that is not open.
        const bool isProtected = mount.writes && mmsIsProtected(device);
        Found found = look(type, drive);
        // Protection counts only if the label could not be read or the volume is the wanted one. A
        // readable wrong volume keeps its result, so that people hear that it is wrong rather than
        // protected. pvrInUse also keeps labelNew() from trying to write.
        if (isProtected && (found.rc || isWanted(found, mount, type, device))) found.rc = pvrInUse;
        // After labelling, the drive is read again, so that the new label passes the same tests as
        // one that was there before.
        return labelNew(library, found, mount, type, drive, request.reply()) ? look(type, drive) : found;
    };
    Found found = lookAndLabel();
    // Only a scratch mount draws the next cartridge from a loader, since any free one will do.
    if (found.rc == pvrNoVolume && mount.volume.empty() && load(device, false)) found = lookAndLabel();
    const auto isIt = [&] { // also ejects a wrong volume
        const bool fits = isWanted(found, mount, type, device);
        if (!fits && type.endUse && found.rc != pvrNoVolume) type.endUse(device, true);
        return fits;
    };
    // Before people have been asked, only a write-protected medium is worth a message; other
    // unsuitable content is just ejected where the type can do so.
    if (found.rc == pvrInUse) tellWrong(request, found, mount, true);
    for (bool isThere = isIt(); !isThere;) {
        if (const MmsRc rc = request.await()) return rc;
        // A reply says that something lies in the drive, so it is loaded even if the drive has no
        // loader.
        if (request.reply()) (void)load(device, true);
        // The new look is complete before `found` is replaced, and `before` receives the old
        // content.
        const Found before = std::exchange(found, lookAndLabel());
        isThere = isIt();
        // Either the volume is right and the loop ends, or nothing has changed and nobody replied.
        // A drive that was empty and is still empty thus causes no new message on each round.
        if (isThere || (found == before && !request.reply())) continue;
        tellWrong(request, found, mount, drive.works());
        request.remindNow();
    }
    // For a scratch mount, this tells the caller which volume it got.
    mount.volume = found.label;
    outMountMsgf(OPER_MOUNT_COMPLETE, request.number, type.name, mount.volume, request.question.drive);
    return mmsOk;
}

static MmsRc mountVolume(const Library& library, MmsMount& mount, MmsDrive& drive)
{
    const PvrTypeRow* const type = pvrTypeOf(*mount.devClass);
    if (!type || !type->readLabel) return mmsNoMount;
    if (const MmsRc rc = drive.acquire(mount)) return rc;
    const MmsRc rc = awaitVolume(library, mount, *type, drive);
    // After success the drive stays acquired for the mount; only a failed wait gives it back here.
    if (rc) drive.release();
    return rc;
}

// Asks people to turn the disk over.
static MmsRc accessSide(MmsDrive& drive, const MmsTurn& turn)
{
    const PvrTypeRow* const type = drive.type();
    OpRequest request({.what = OpAsk::mountSide,
                       .deviceType = type ? type->name : "?",
                       .volume = turn.volume,
                       .writes = turn.writes,
                       .isSideB = turn.isSideB,
                       .drive = mmsGetDriveName(drive.definition()),
                       .library = drive.definition().library,
                       .minutes = turn.minutes});
    // The disk comes out before the first look, because the side that is now in the drive is not
    // the one needed.
    turn.eject();
    for (;;) {
        const MmsSide found = turn.look();
        if (found == MmsSide::right) return mmsOk;
        if (found == MmsSide::wrong) {
            turn.eject();
            // Names the side that was found, the opposite of the wanted one: if B is wanted, the
            // message says A.
            outMountMsgf(OPER_WRONG_SIDE, request.number, turn.isSideB ? "A" : "B", turn.volume,
                         request.question.drive);
            request.remindNow();
        }
        if (const MmsRc rc = request.await()) return rc;
    }
}

static void dismountVolume(MmsDrive& drive, const std::string& volume)
{
    const Drive& definition = drive.definition();
    const std::string name = mmsGetDriveName(definition);
    const PvrTypeRow* const type = drive.type();
    // A type without endUse cannot eject by itself. Its label is read to see whether the volume is
    // still in the drive.
    const bool stays = type && !type->endUse && look(*type, drive).label == volume;
    // The drive counts as empty in both cases, but the name of a volume that stays is passed
    // along.
    drive.tell(DriveState::empty, stays ? volume : std::string());
    outMountMsgf(MMS_VOLUME_DISMOUNTED, type ? type->name : "?", volume, name, definition.library);
    // `stays` implies that `type` is not null, so its name can be used without a test.
    if (stays) outMountMsgf(MMS_EJECT_VOLUME, type->name, name);
}

static void deleteVolume(const std::string& library, const std::string& volume)
{
    // No device has to move anything here; people only get the message.
    outMsgf(MAN_VOLUME_REMOVED, volume, library);
}

// No audit, checkOut or beginBatch is set here: such work on a MANUAL library has no routine in
// this table. Check-in by label goes through mmsLabelByHand().
const MmsTypeRow mmsManualType{.type = LibraryType::manual,
                               .name = "MANUAL",
                               .least = 3,
                               .libraryKeywords = libraryKeywords,
                               .driveKeywords = driveKeywords,
                               .completeLibrary = completeLibrary,
                               .mount = mountVolume,
                               .dismount = dismountVolume,
                               .deleteVolume = deleteVolume,
                               .accessSide = accessSide,
                               .label = mmsLabelByHand};
