// Drives that a library uses for its own work, such as reading and writing labels.
#include "db/tmwaits.h"
#include "device/mms/mmsrobot.h"
#include "device/scsi/mediumdrive.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/clock.h"

// Borrows a drive of a library, has the robot load a volume, waits until the drive is ready, and
// reads or writes labels there. MmsVisit ties these steps together: begin loads a volume, end
// unloads it but keeps the drive for the next one, and the destructor ends a visit that is still
// open. mmsDriveAway is the result that makes the loops go on to another drive, while cancellation
// and a library that does not answer end them.
std::unique_ptr<MmsRobot> mmsRobotOf(const std::string& library)
{
    const auto make = mmsTypeOf(library).robot;
    return make ? make() : nullptr;
}

// Gives a type only if all drives share it. No drives, one drive of unknown type, or two different
// types give an empty result.
std::optional<std::uint32_t> mmsDeviceTypeOf(const std::string& library)
{
    std::optional<std::uint32_t> type;
    for (const DriveView& view : mmsListDrives(library)) {
        const std::uint32_t one = view.drive->deviceType;
        if (one == mmsUnknownDevice || (type && *type != one)) return {};
        type = one;
    }
    return type;
}

MmsRc mmsIdentifyTape(Drive& drive, const MmsDevice& device)
{
    const DeviceIdentity& identity = device.identity;
    if (identity.serial.empty()) return mmsDriveAway;
    const std::string known = drive.serial.value_or("");
    // Nothing in the definition may change before this test, or the data of a different drive
    // would be mixed in.
    if (!known.empty() && known != identity.serial) return mmsOtherDrive;
    if (known.empty()) outMsgf(MMS_DRIVE_SERIAL_NUM_IS_UPDATED, drive.name, identity.serial);
    drive.serial = identity.serial;
    // A known WWN is kept, but the formats are always taken from the device. Only the caller's
    // object changes; storing it is left to the caller.
    if (drive.wwn.value_or("").empty()) drive.wwn = identity.wwn;
    drive.readFormats = identity.can.readFormats;
    drive.writeFormats = identity.can.writeFormats;
    return mmsOk;
}

// ---- Drives --------------------------------------------------------------------------------------------------------

PvrRc mmsReadLabel(const MmsDrive& drive, std::string& label)
{
    const PvrTypeRow* const type = drive.type();
    return type && type->readLabel ? type->readLabel(drive.device(), label) : pvrFailed;
}

PvrRc mmsWriteSide(const MmsDrive& drive, const std::string& label, bool isSideB)
{
    const PvrTypeRow* const type = drive.type();
    if (!type) return pvrFailed;
    // A type without sides gets its ordinary label function even if side B is asked for.
    const auto write = isSideB && type->sides ? type->sides->labelB : type->writeLabel;
    return write ? write(drive.device(), label) : pvrFailed;
}

PvrRc mmsWriteLabel(const MmsDrive& drive, const std::string& label)
{
    if (const PvrRc rc = mmsWriteSide(drive, label, false)) return rc;
    // The type needs no test for null, because mmsWriteSide has already failed without one.
    const PvrSides* const sides = drive.type()->sides;
    if (!sides || !sides->areTwo(drive.device())) return pvrOk;
    // The drive has to let go of the cartridge before the robot can turn it.
    mmsEndDriveUse(drive, true);
    if (mmsTurnVolume(drive) != mmsOk) return pvrIoError;
    std::string other; // the other side can belong to another volume
    // Only a label that was read, differs from the new one and is in use stops the work. Side A
    // has its new label by then.
    if (mmsReadLabel(drive, other) == pvrOk && other != label && mmsIsVolumeUsed(other)) {
        const Drive& definition = drive.definition();
        outMountMsgf(MMS_VOLUME_STILL_DEFINED, label, mmsGetDriveName(definition), definition.library, other);
        return pvrFailed;
    }
    return mmsWriteSide(drive, label, true);
}

std::optional<std::uint16_t> mmsMediumIn(const MmsDrive& drive)
{
    const PvrTypeRow* const type = drive.type();
    if (!type || !type->fits) return {};
    // Tested before the sides, so a write-once optical medium is reported as WORM, not as optical.
    if (type->fits({.type = type->type, .isWorm = true}, drive.device())) return mmsWormMedium;
    if (type->sides) return mmsOpticalMedium;
    return type->type == DeviceType::dlt ? mmsOrdinaryMedium : mmsRewritableMedium; // DLT drives make write-once tapes
}

void mmsEndDriveUse(const MmsDrive& drive, bool ejects)
{
    const PvrTypeRow* const type = drive.type();
    if (type && type->endUse) type->endUse(drive.device(), ejects);
}

// Whether the drive is becoming ready. For a new LTO9 cartridge that can take two hours.
static bool isPreparing(const DeviceError& error) { return error.key() == 2 && error.asc() == 4 && error.ascq() == 1; }

MmsRc mmsWaitDriveReady(const MmsDrive& drive, bool mayBeNew)
{
    static constexpr std::uint64_t longestNs = 360 * nsPerSecond, preparedWithinNs = 180 * nsPerMinute;
    static constexpr std::uint32_t pauseMs = 200;
    const std::uint64_t start = clockMonotonicNs();
    std::uint64_t end = 0;
    std::unique_ptr<MediumDrive> device;
    int error = 0;
    do {
        // Opening is tried again in each round until it succeeds; after that the same device is
        // asked each time.
        if (!device) error = MediumDrive::open(drive.device(), device);
        if (device && device->testReady() == 0) return mmsOk;
        if (device && device->error().code == compCleaner) break;
        if (device && device->error().code == compWrongMedium) return mmsDriveAway; // another drive may take it
        // The end is worked out anew from the start in each round. A new cartridge may prepare for
        // up to 180 minutes, but if the drive reports something else after 100 minutes, the limit
        // is back at 6 minutes and the wait ends.
        end = start + (mayBeNew && device && isPreparing(device->error()) ? preparedWithinNs : longestNs);
    } while (clockMonotonicNs() < end && !tmIsUnwanted() && !pkDelayThread(pauseMs));
    // Cancellation goes first, so that it is not reported as a fault of the drive.
    if (tmIsUnwanted()) return mmsCancelled;
    const Drive& definition = drive.definition();
    if (device)
        outMountMsgf(MMS_DRIVE_TIME_OUT, definition.name, definition.library);
    else
        outMountMsgf(PVR_UNABLE_TO_OPEN_DRIVE, drive.device(), error);
    return mmsDriveIoError;
}

MmsRc mmsTurnVolume(const MmsDrive& drive)
{
    const std::unique_ptr<MmsRobot> robot = mmsRobotOf(drive.definition().library);
    const MmsRc rc = robot ? robot->turn(drive) : mmsNotForType;
    return rc ? rc : mmsWaitDriveReady(drive);
}

MmsRc mmsPrepareDrive(MmsDrive& drive, MmsRobot& robot)
{
    const MmsRc rc = robot.prepare(drive);
    if (!rc) return mmsOk;
    // Kept in a variable so that the decision and the result below agree even if the cancellation
    // arrives in between.
    const bool isCancelled = tmIsUnwanted();
    if (isCancelled || !robot.answers(drive.definition().library, true)) { // neither says anything about the drive
        drive.release();
        return isCancelled ? mmsCancelled : mmsLibraryOffline;
    }
    // Failures of the drive itself all become mmsDriveAway, so that mmsBorrowDrive tries the next
    // one.
    if (rc != mmsDriveAway) drive.giveUp();
    return mmsDriveAway;
}

MmsRc mmsBorrowDrive(const std::string& library, MmsDrive& drive, MmsRobot& robot,
                     std::optional<std::uint32_t> mediaType, bool writes, DeviceType type)
{
    // Runs until a drive is prepared, borrowing fails, or an error says that other drives would
    // not help either.
    while (drive.borrow(library, mediaType, writes, type) == mmsOk)
        if (const MmsRc rc = mmsPrepareDrive(drive, robot); rc != mmsDriveAway) return rc;
    outMsgf(MMS_NO_DRIVES_AVAILABLE, library);
    return mmsNoFreeDrive;
}

// ---- A volume in a drive -------------------------------------------------------------------------------------------

MmsVisit::~MmsVisit()
{
    // The name is empty unless a volume was loaded and not yet unloaded. A destructor cannot
    // return the result, so it is dropped.
    if (!volume.empty()) (void)end();
}

MmsRc MmsVisit::begin(const std::string& name)
{
    if (!robot) robot = mmsRobotOf(library);
    MmsRc loaded = mmsDriveAway;
    // Allows as many attempts as the library has drives: with 3 drives, at most 3 loads. Without
    // drives the loop does not run and the result is mmsFailed.
    for (std::size_t left = mmsListDrives(library).size(); left && loaded == mmsDriveAway; left--) {
        if (hasFailed()) drive.release();
        // A drive left from the previous volume is used again; a new one is borrowed only if there
        // is none.
        if (!drive)
            if (const MmsRc rc = mmsBorrowDrive(library, drive, *robot, {}, writes, type)) return rc;
        loaded = robot->load(drive, name);
        if (loaded == mmsDriveAway) drive.giveUp();
    }
    if (loaded) return loaded == mmsDriveAway ? mmsFailed : loaded;
    // Set only after the load succeeded, because the destructor takes a name as a sign that there
    // is something to unload.
    volume = name;
    drive.tell(DriveState::loaded, volume);
    // The volume must not stay in a drive that is not ready. If unloading fails too, that error is
    // returned instead.
    if (const MmsRc rc = mmsWaitDriveReady(drive, true)) return end() != mmsOk ? mmsLibraryIoError : rc;
    return mmsOk;
}

MmsRc MmsVisit::end()
{
    mmsEndDriveUse(drive, true);
    // The name is cleared before the result is known, so the destructor does not try a failed
    // unload again.
    if (robot->unload(drive, std::exchange(volume, {})) != mmsOk) {
        drive.giveUp();
        return mmsLibraryIoError;
    }
    drive.tell(DriveState::reserved, {});
    return mmsOk;
}

// ---- Labels --------------------------------------------------------------------------------------------------------

bool mmsMayLabel(const MmsLabel& request, const MmsDrive& drive, const std::string& name, PvrRc unread,
                 const std::string& found, int slot)
{
    const std::string at = mmsGetDriveName(drive.definition());
    if (unread == pvrBlank) return true;
    // pvrWrongBlock means that something is on the tape but is no label we can name. It is treated
    // as an existing label and shown as "?".
    if (unread && unread != pvrWrongBlock) {
        if (slot)
            outMountMsgf(MMS_CANT_READ_LABEL, slot, request.library, at);
        else
            outMountMsgf(LABEL_IO_ERROR, name, at);
        return false;
    }
    if (!request.overwrites) {
        outMountMsgf(MMS_LABEL_ALREADY_EXISTS, name, at, request.library, unread ? "?" : found);
        return false;
    }
    // Even with overwriting allowed, the label of a volume that is in use is kept.
    if (found.empty() || !mmsIsVolumeUsed(found)) return true;
    outMountMsgf(MMS_VOLUME_STILL_DEFINED, name, at, request.library, found);
    return false;
}

bool mmsLabelInDrive(MmsLabel& request, const MmsDrive& drive, const std::string& name, int slot)
{
    std::string found;
    const PvrRc unread = mmsReadLabel(drive, found);
    if (!mmsMayLabel(request, drive, name, unread, found, slot)) return false;
    if (const PvrRc rc = mmsWriteLabel(drive, name)) {
        // The type exists here: without one, writing ends with pvrFailed, not with pvrInUse.
        if (rc == pvrInUse) outMountMsgf(PVR_WRITE_PROTECT_ERROR, drive.type()->name, name);
        outMountMsgf(MMS_WRITE_LABEL_FAILED, name, request.library);
        return false;
    }
    outMountMsgf(MMS_LABEL_FOUND_VOLUME, name, request.library);
    // Counted only after mmsWriteLabel has finished, which includes the second side of a medium
    // that has two.
    request.labelled++;
    return true;
}
