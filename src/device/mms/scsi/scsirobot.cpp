// Mounts volumes in SCSI libraries.
#include <set>

#include "device/mms/mms_private.h"
#include "device/mms/scsi/scsilibrary.h"
#include "messages/device.h"
#include "output/outmsg.h"

namespace
{
// Moves cartridges between the slots and drives of a SCSI library. Two remembered addresses link
// the calls: prepare() empties the drive and stores its address in element, noteInDrive() takes
// the home slot from the volume's row, and load() moves the cartridge from home to element, so
// both must be set before it. unload() instead reads both addresses from the row. find() compares
// the changer's inventory with a row, and fetchBack() empties the drive that a row names.
class ScsiRobot final : public MmsRobot
{
public:
    bool answers(const std::string& library, bool isQuiet) override { return scsiAnswers(library, isQuiet); }
    MmsRc prepare(MmsDrive& drive) override;
    MmsRc load(MmsDrive& drive, const std::string& volume) override;
    MmsRc unload(MmsDrive& drive, const std::string& volume) override;
    MmsRc turn(const MmsDrive& drive) override;
    void noteInDrive(LibVolume& row) override
    {
        home = scsiPlaceOf(row).home;
        scsiPutPlace(row, {home, element, true});
    }
    void noteAtHome(LibVolume& row) override
    {
        const ScsiPlace place = scsiPlaceOf(row);
        scsiPutPlace(row, {place.home, place.drive, false});
    }
    void afterUse(MmsDrive& drive) override { (void)scsiCleanDrive(drive, false); }
    bool find(LibVolume& row) override;
    bool fetchBack(const LibVolume& row) override;
    bool isNamed(const MmsDrive& drive, const std::string& volume) override;

private:
    std::uint16_t element = 0;
    std::uint16_t home = 0;
    std::set<std::string> refusing{}; // drives into which no cartridge could be moved
};
} // namespace

std::unique_ptr<MmsRobot> scsiMakeRobot() { return std::make_unique<ScsiRobot>(); }

MmsRc ScsiRobot::prepare(MmsDrive& drive)
{
    // scsiEmptyDrive() also writes the drive's address into element for the later steps. Failing
    // to empty the drive is an I/O error, while failing to clean it only makes the caller look for
    // another drive.
    if (scsiEmptyDrive(drive, &element) != mmsOk) return mmsDriveIoError;
    return scsiCleanDrive(drive, false) != mmsOk ? mmsDriveAway : mmsOk;
}

MmsRc ScsiRobot::load(MmsDrive& drive, const std::string& volume)
{
    const std::string& library = drive.definition().library;
    int code = scsiMoveMedium(library, home, element, &drive);
    if (code == compSourceEmpty) code = scsiMoveMedium(library, home, element, &drive); // the changer may be wrong
    LibVolume row{library, volume};
    // The place known so far has just proved wrong, so the inventory is searched. A volume found
    // in a drive is in use rather than missing, and needs no audit.
    if (code == compSourceEmpty && find(row) && scsiPlaceOf(row).isInDrive) {
        outMountMsgf(MMS_LIBVOL_IN_USE, "MOUNT REQUEST", volume, library);
        return mmsFailed;
    }
    if (code == compSourceEmpty) {
        outMountMsgf(MMS_LIBVOL_MISSING, volume, library);
        outMountMsgf(MMS_LIB_AUDIT_NEEDED, library);
    }
    if (code == compNotEjected) scsiReportStuckVolume(volume, element, home);
    if (!code) return mmsOk;
    if (code == compSourceEmpty || code == compNotEjected) return mmsTold;
    // The set counts a drive once, however often it refuses, so the limit is on different drives.
    refusing.insert(drive.definition().name);
    return refusing.size() < scsiMostDrives ? mmsDriveAway : mmsFailed;
}

MmsRc ScsiRobot::unload(MmsDrive& drive, const std::string& volume)
{
    static constexpr int most = 5;
    static constexpr std::uint32_t pauseMs = 1000;
    const TmStep step;
    const std::string& library = drive.definition().library;
    LibVolume row{library, volume};
    if (mmsFindLibVolume(row) != mmsOk) return mmsFailed;
    element = scsiPlaceOf(row).drive;
    home = scsiPlaceOf(row).home;
    // Makes up to five moves, with a pause of a second after a failure that may pass. An empty
    // source, a full destination or a cartridge that is not ejected ends the loop at once.
    for (int i = 0; i < most; i++) {
        const int code = scsiMoveMedium(library, element, home, &drive);
        if (!code) return drive.tell(DriveState::reserved, {}), mmsOk;
        if (code == compDestinationFull) outMountMsgf(MMS_LIB_AUDIT_NEEDED, library);
        if (code == compSourceEmpty || code == compDestinationFull || code == compNotEjected) break;
        (void)pkDelayThread(pauseMs);
    }
    scsiReportStuckVolume(volume, element, home);
    mmsNoteAway(drive.definition(), DriveHealth::silent);
    return mmsFailed;
}

MmsRc ScsiRobot::turn(const MmsDrive& drive)
{
    Element at;
    if (scsiFindDrive(drive, at) != mmsOk) return mmsNoElement;
    const int code = scsiMoveMedium(drive.definition().library, at.address, at.address, &drive, false, true);
    return code ? mmsLibraryIoError : mmsOk;
}

// Finds the volume by its barcode. If there is none, what lies in its home slot or in a drive may be it, since its name
// can differ from its barcode.
bool ScsiRobot::find(LibVolume& row)
{
    const std::uint16_t known = scsiPlaceOf(row).home;
    ScsiElements elements;
    if (elements.read(row.library) != mmsOk) return known;
    bool mayBeThere = false;
    for (const Element& one : elements.all) {
        const bool isInDrive = one.kind == ElementKind::drive;
        if (one.barcode == row.name) {
            // In a drive, the volume keeps its known home to return to. With home 1025 and the
            // barcode in drive 256 the row becomes {1025, 256, true}; with the barcode in slot
            // 1030 it becomes {1030, 1030, false}.
            scsiPutPlace(row, {isInDrive ? known : one.address, one.address, isInDrive});
            return true;
        }
        // Needs a known home: with 1025, a full slot 1025 or any full drive will do. The loop goes
        // on, as the exact barcode may still follow.
        mayBeThere |= known && one.isFull && (isInDrive || one.address == known);
    }
    return mayBeThere;
}

bool ScsiRobot::fetchBack(const LibVolume& row)
{
    const ScsiPlace place = scsiPlaceOf(row);
    bool isBack = true;
    for (const DriveView& view : mmsListDrives(row.library)) {
        MmsDrive drive;
        if (place.isInDrive && view.drive->element == place.drive &&
            drive.acquire(row.library, view.drive->name) == mmsOk)
            isBack = scsiEmptyDrive(drive) == mmsOk;
    }
    return isBack;
}

bool ScsiRobot::isNamed(const MmsDrive& drive, const std::string& volume)
{
    ScsiElements elements;
    // Looks at element, so prepare() or unload() must have set it. An unreadable library gives
    // false.
    const Element* const at = elements.read(drive.definition().library) != mmsOk ? nullptr : elements.at(element);
    return at && at->barcode == volume;
}
