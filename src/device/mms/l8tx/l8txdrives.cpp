// The drives of L8TX libraries.
#include "device/mms/l8tx/l8txlibrary.h"
#include "device/mms/mms_private.h"
#include "device/scsi/tapedrive.h"
#include "kernel/options.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "platform/clock.h"

namespace
{
class L8txRobot final : public MmsRobot
{
public:
    // flagRobot makes robots that wait. The start of a library passes false, so that drives of
    // other systems do not hold it up.
    explicit L8txRobot(bool waits = true) : waits(waits) {}
    MmsRc prepare(MmsDrive& drive) override;
    MmsRc load(MmsDrive& drive, const std::string& volume) override;
    MmsRc unload(MmsDrive& drive, const std::string& volume) override;

private:
    MmsRc leaveToOthers();
    const bool waits; // for drives that other systems use
    // Set at the first wait and not reset, so the limit holds for the robot's whole life and not
    // for each call.
    std::uint64_t waitsUntilNs = 0;
};
} // namespace

std::unique_ptr<MmsRobot> flagRobot() { return std::make_unique<L8txRobot>(); }

static MmsRc eject(const MmsDrive& drive, std::uint32_t number)
{
    {
        // The inner block closes the drive before the manager is asked to take the cartridge away.
        std::unique_ptr<TapeDrive> device;
        const int error = TapeDrive::open(drive.device(), device);
        if (error) outMountMsgf(PVR_UNABLE_TO_OPEN_DRIVE, drive.device(), error);
        if (error) return mmsDriveIoError;
        (void)device->unload(); // if this fails, the manager's demount fails, too
    }
    return flagDemount(drive.definition().library, number);
}

// Waits for a drive that another system uses, if the systems take turns.
MmsRc L8txRobot::leaveToOthers()
{
    // One hour in nanoseconds.
    static constexpr std::uint64_t longestNs = 3600'000'000'000;
    const std::uint64_t now = clockMonotonicNs();
    // The order of the tests matters: a robot that does not wait reports the drive as away even if
    // the systems do not take turns.
    if (!waits) return mmsDriveAway;
    if (!platformOptions.l8t4Shared) return mmsDriveIoError;
    if (!waitsUntilNs) waitsUntilNs = now + longestNs;
    // Each call makes one pause of about 15 seconds, and the caller has to try again, which gives
    // some 240 tries in an hour. After the deadline, or when the work is cancelled, the drive
    // counts as failed.
    return now < waitsUntilNs && flagWaitAWhile() ? mmsDriveAway : mmsDriveIoError;
}

// Empties a drive. Cartridges of other systems stay in it.
MmsRc L8txRobot::prepare(MmsDrive& drive)
{
    // A cartridge in one of these categories does not count as a hindrance: the drive is reported
    // as ready with the cartridge still inside.
    static constexpr std::uint16_t nobodys[] = {0xFFF4, 0xFFFD, 0xFFFE};
    const std::string& name = drive.definition().library;
    const LibraryPointer library = mmsFindLibDesc(name);
    std::uint32_t number = 0;
    L8txVolume inside;
    bool isAvailable = false;
    if (!library) return mmsNoLibrary;
    if (const MmsRc rc = flagGetDeviceNumber(drive, number)) return rc == mmsDriveInUse ? leaveToOthers() : rc;
    if (const MmsRc rc = flagQueryDeviceData(name, number, inside, isAvailable)) return rc;
    if (!isAvailable) return leaveToOthers();
    // The drive takes a single category for loading by itself. A library with a WORM category has
    // two for scratch volumes, so the setting is left alone there.
    if (!library->wormScratchCategory.value_or(0))
        if (const MmsRc rc =
                flagSetDeviceCategory(name, number, flagCategoryOf(*library, LibVolumeStatus::scratch, false)))
            return rc;
    if (inside.name.empty() || std::count(std::begin(nobodys), std::end(nobodys), inside.category)) return mmsOk;
    // With the categories 300 and 301, a cartridge in 301 or one without an owner is ejected,
    // while one in 400 makes the robot wait or give way.
    return flagIsOwn(*library, inside.category) || inside.category == l8txInserted ? eject(drive, number)
                                                                                   : leaveToOthers();
}

// Fetches a volume that a failed dismount or a crash has left in another drive.
static bool fetchFromOtherDrive(const std::string& library, const std::string& volume)
{
    for (const DriveView& view : mmsListDrives(library)) {
        MmsDrive drive;
        std::uint32_t number = 0;
        L8txVolume inside;
        bool isAvailable = false;
        // The tests run from left to right, and each needs the success of the one before. A drive
        // that fails one is passed over, so a single bad drive does not end the search.
        if (!view.drive->isOnline || drive.acquire(library, view.drive->name) != mmsOk ||
            flagGetDeviceNumber(drive, number) != mmsOk ||
            flagQueryDeviceData(library, number, inside, isAvailable) != mmsOk || inside.name != volume)
            continue;
        // A cartridge can be in one drive only, so the search ends here even if the ejection
        // fails.
        return eject(drive, number) == mmsOk;
    }
    return false;
}

MmsRc L8txRobot::load(MmsDrive& drive, const std::string& volume)
{
    const std::string& name = drive.definition().library;
    const LibraryPointer library = mmsFindLibDesc(name);
    L8txVolume found{volume};
    std::uint32_t number = 0;
    MmsRc rc = library ? flagQueryVolumeData(name, found) : mmsNoLibrary;
    // `library` is read only if `rc` is mmsOk, which a missing library rules out.
    const bool isOurs = !rc && (flagIsOwn(*library, found.category) || found.category == l8txInserted);
    // These cases are the volume's fault, so another drive would not help. mmsTold says that the
    // message is already out.
    if (rc == mmsVolumeIsNotThere || (!rc && !isOurs)) {
        outMountMsgf(MMS_LIBVOL_NOT_AVAILABLE, volume, name);
        return mmsTold;
    }
    if (!rc) rc = flagGetDeviceNumber(drive, number);
    if (rc) return mmsDriveAway;
    rc = flagMountVolume(name, number, volume);
    // The mount is repeated once, and only if the volume was really found and ejected elsewhere.
    if (rc == mmsVolumeInUse && fetchFromOtherDrive(name, volume)) rc = flagMountVolume(name, number, volume);
    if (!rc) return mmsOk;
    (void)eject(drive, number); // the cartridge may be in the drive although the mount has failed
    // Only mmsNotInCategory is blamed on the volume. All other failures are put down to the drive.
    if (rc != mmsNotInCategory) return mmsDriveAway;
    outMountMsgf(MMS_VOLUME_INACCESSIBLE, volume, name);
    return mmsTold;
}

MmsRc L8txRobot::unload(MmsDrive& drive, const std::string& volume)
{
    const std::string& library = drive.definition().library;
    std::uint32_t number = 0;
    L8txVolume inside;
    bool isAvailable = false;
    if (const MmsRc rc = flagGetDeviceNumber(drive, number)) return rc;
    if (const MmsRc rc = flagQueryDeviceData(library, number, inside, isAvailable)) return rc;
    // A cartridge other than the expected one stays in the drive, as ejecting it could disturb
    // someone else's work.
    return inside.name == volume ? eject(drive, number) : mmsInternal;
}

// ---- The start of a library ----------------------------------------------------------------------------------------

MmsRc flagInitializeLibrary(const std::string& library)
{
    if (const MmsRc rc = flagCheckLibraryState(library)) return rc;
    L8txRobot robot(false);
    for (const DriveView& view : mmsListDrives(library)) {
        MmsDrive drive;
        // Drives in use are left alone, because preparing them would eject the cartridge being
        // worked on.
        if (!view.drive->isOnline || view.isInUse) continue;
        if (drive.acquire(library, view.drive->name) != mmsOk) {
            outMsgf(MMS_DRIVE_UNINITIALIZED, view.drive->name, library);
            continue;
        }
        drive.liftReservation();
        // This robot does not wait, so mmsDriveAway just means that another system has the drive,
        // which stays usable for later. Other errors make the server give it up.
        if (const MmsRc rc = robot.prepare(drive); rc && rc != mmsDriveAway) drive.giveUp();
    }
    return mmsHasTables() ? flagPerformAudit(library) : mmsOk; // without its database, the server knows no volumes
}

// ---- Displays ------------------------------------------------------------------------------------------------------

// Shows the drive's number and contents. A drive in use is not opened.
void flagShowDrive(OutStreamDesc* out, const Drive& drive)
{
    DriveView now;
    std::string device;
    std::unique_ptr<TapeDrive> opened;
    std::uint32_t number = 0;
    const MmsPaths* const paths = mmsPaths();
    const bool isFree = mmsFindDriveDesc(drive.library, drive.name, now) && !now.isInUse;
    // Each test guards the next: the device is looked up only for a free drive and opened only if
    // its path is known.
    if (!isFree || !paths || paths->find(drive.library, drive.name, device) != mmsOk ||
        TapeDrive::open(device, opened) || opened->deviceNumber(number))
        return outPrintf(out, "      devNo=*UNKNOWN*~");
    // The drive is closed before the manager is asked, so that the display holds it no longer than
    // needed.
    opened.reset();
    L8txVolume inside;
    bool isAvailable = false;
    outPrintf(out, "      devNo=%u~", number);
    if (flagQueryDeviceData(drive.library, number, inside, isAvailable) == mmsOk)
        outPrintf(out, "      available = %d, volume = <%s>, category = %d~", isAvailable, inside.name.c_str(),
                  inside.category);
}
