// The drives of SCSI libraries. Before a mount moves a cartridge, the volume's row names the drive.
#include <cerrno>

#include "device/mms/scsi/scsilibrary.h"
#include "device/scsi/scsidevice.h"
#include "kernel/bytes.h"
#include "messages/device.h"
#include "output/outmsg.h"

// ---- The rows of volumes -------------------------------------------------------------------------------------------

static constexpr std::size_t placeBytes = 8, useBytes = 36; // fixed: stored

ScsiPlace ScsiPlaceOf(const LibVolume& volume)
{
    const std::string& data = volume.libraryData;
    if (data.size() < placeBytes) return {};
    return {le16(data.data()), le16(data.data() + 2), le32(data.data() + 4) != 0};
}

void ScsiPutPlace(LibVolume& volume, const ScsiPlace& place)
{
    volume.libraryData.assign(placeBytes, '\0');
    putLe16(volume.libraryData.data(), place.home);
    putLe16(volume.libraryData.data() + 2, place.drive);
    putLe32(volume.libraryData.data() + 4, place.isInDrive);
    volume.useData.resize(useBytes, '\0');
}

MmsRc ScsiBeginVolumeUse(const std::string& library, const std::string& volume, std::uint16_t drive,
                         const std::function<void(LibVolume&)>& change)
{
    return MmsUpdateInvEntry(library, volume, [&](LibVolume& row) {
        ScsiPutPlace(row, {ScsiPlaceOf(row).home, drive, true});
        if (change) change(row);
    });
}

void ScsiEndVolumeUse(const std::string& library, const std::string& volume,
                      const std::function<void(LibVolume&)>& change)
{
    (void)MmsUpdateInvEntry(library, volume, [&](LibVolume& row) {
        const ScsiPlace place = ScsiPlaceOf(row);
        ScsiPutPlace(row, {place.home, place.drive, false});
        if (change) change(row);
    });
}

bool ScsiAddLibVolume(const char* operation, LibVolume volume, const Element& at, std::uint16_t home)
{
    static constexpr std::uint16_t ordinary = 101;
    const std::uint32_t cleanings = volume.useData.size() < placeBytes ? 0 : le32(volume.useData.data() + 4);
    ScsiPutPlace(volume, {home, 0, false});
    putLe32(volume.useData.data() + 4, cleanings);
    if (!volume.mediaCode) volume.mediaCode = ordinary;
    if (at.mediaType >= 0) volume.mediaType = static_cast<std::uint32_t>(at.mediaType);
    const MmsRc rc = MmsInsertInvEntry(volume);
    if (rc == mmsVolumeIsThere) outMountMsgf(MMS_LIBVOL_ALREADY_PRESENT, operation, volume.name, volume.library);
    return !rc;
}

// ---- Drives --------------------------------------------------------------------------------------------------------

bool ScsiFindDrive(const MmsDrive& drive, std::uint16_t& element)
{
    const Drive& definition = drive.definition();
    if (definition.element) {
        element = *definition.element;
        return true;
    }
    ScsiElements elements;
    const Element* const found = elements.read(definition.library) ? nullptr : elements.of(definition);
    if (!found) outMountMsgf(MMS_DRIVE_UNINITIALIZED, definition.name, definition.library);
    if (found) element = found->address;
    return found != nullptr;
}

// ---- Drives that hold what they should not -------------------------------------------------------------------------

// Identifies the volume in the drive: by its barcode, by a row that names the drive, or by its label.
static bool identify(const MmsDrive& drive, const Element& element, LibVolume& volume)
{
    const std::string& library = drive.definition().library;
    volume = {library, element.barcode};
    if (!element.barcode.empty() && !MmsFindLibVolume(volume)) return true;
    std::vector<LibVolume> all;
    if (MmsListLibVolumes(library, all)) return false;
    for (const LibVolume& one : all) {
        const ScsiPlace place = ScsiPlaceOf(one);
        if (!element.barcode.empty() || !place.isInDrive || place.drive != element.address) continue;
        volume = one;
        return true;
    }
    volume = {library};
    const bool isRead = !MmsReadLabel(drive, volume.name) && !MmsFindLibVolume(volume);
    MmsEndDriveUse(drive, true);
    return isRead;
}

// Moves the cartridge to its home, or else to a free slot.
static bool putAway(const MmsDrive& drive, const Element& from, const std::string& name, std::uint16_t& home)
{
    const std::string& library = drive.definition().library;
    if (home) {
        const int code = ScsiMoveMedium(library, from.address, home, &drive, true);
        if (!code || code == compSourceEmpty) return true;
    }
    ScsiSlot slot;
    if (slot.allocate(library)) return false;
    if (ScsiMoveMedium(library, from.address, slot.address, &drive)) {
        ScsiReportStuckVolume(name, from.address, slot.address);
        return false;
    }
    home = slot.address;
    return true;
}

static void noteHome(const LibVolume& volume, std::uint16_t home)
{
    ScsiEndVolumeUse(volume.library, volume.name, [home](LibVolume& row) { ScsiPutPlace(row, {home, 0, false}); });
}

MmsRc ScsiEmptyDrive(MmsDrive& drive)
{
    const Drive& definition = drive.definition();
    ScsiElements elements;
    if (const MmsRc rc = elements.read(definition.library)) return rc;
    const Element* const element = elements.of(definition);
    if (!element) outMountMsgf(MMS_DRIVE_UNINITIALIZED, definition.name, definition.library);
    if (!element) return mmsNoElement;
    const LibraryPointer library = MmsFindLibDesc(definition.library);
    const bool isManager = mmsHasTables() && library && library->isShared.value_or(0);
    if (element->isFull && !isManager && scsiTestDrive(drive.device()) == EBUSY) return mmsDriveAway;
    if (element->isFull) {
        LibVolume volume;
        const bool isKnown = identify(drive, *element, volume);
        std::uint16_t home = isKnown ? ScsiPlaceOf(volume).home : 0;
        drive.tell(DriveState::unknown, volume.name);
        if (!putAway(drive, *element, volume.name, home)) return mmsDriveIoError;
        if (isKnown) noteHome(volume, home);
        if (isKnown) outMsgf(MMS_MOVING_VOL, volume.name, definition.name, int{home}, definition.library);
        if (!isKnown) outMsgf(MMS_LIB_AUDIT_NEEDED, definition.library);
    }
    drive.tell(DriveState::reserved, {});
    return mmsOk;
}

// ---- Borrowing -----------------------------------------------------------------------------------------------------

ScsiVisit::~ScsiVisit()
{
    if (isLoaded) (void)end();
}

MmsRc ScsiVisit::findDrive(std::uint16_t from)
{
    ScsiElements elements;
    if (const MmsRc rc = elements.read(library)) return rc;
    const Element* const at = elements.at(from);
    if (at && volume.empty()) volume = at->barcode;
    if (hasFailed()) drive.release();
    std::optional<std::uint32_t> mediaType;
    if (at && at->mediaType >= 0) mediaType = static_cast<std::uint32_t>(at->mediaType);
    if (drive && MmsTakesMedium(drive.definition(), mediaType, writes) && ScsiFindDrive(drive, element)) return mmsOk;
    if (const MmsRc rc = MmsBorrowDrive(library, drive, *ScsiMakeRobot(), mediaType, writes, type)) return rc;
    return ScsiFindDrive(drive, element) ? mmsOk : mmsNoElement;
}

MmsRc ScsiVisit::begin(std::uint16_t from, const std::string& name)
{
    volume = name;
    if (const MmsRc rc = findDrive(from)) return rc;
    source.keep(library, from);
    const int code = ScsiMoveMedium(library, from, element, &drive);
    if (code == compSourceEmpty) return mmsVolumeIsNotThere;
    if (code) ScsiReportStuckVolume(volume, from, element);
    if (code) return mmsLibraryIoError;
    isLoaded = true;
    drive.tell(DriveState::loaded, volume);
    if (const MmsRc rc = MmsWaitDriveReady(drive)) return end() ? mmsLibraryIoError : rc;
    return mmsOk;
}

MmsRc ScsiVisit::end(std::uint16_t to)
{
    const TmStep step;
    isLoaded = false;
    MmsEndDriveUse(drive, true);
    if (ScsiMoveMedium(library, element, to, &drive)) {
        ScsiReportStuckVolume(volume, element, to);
        drive.giveUp();
        return mmsLibraryIoError;
    }
    drive.tell(DriveState::reserved, {});
    return mmsOk;
}

// ---- The start of a library ----------------------------------------------------------------------------------------

// Corrects rows that place a volume in an empty drive.
static MmsRc endOldUses(const std::string& library)
{
    ScsiElements elements;
    if (const MmsRc rc = elements.read(library)) return rc;
    std::vector<LibVolume> all;
    if (const MmsRc rc = MmsListLibVolumes(library, all)) return rc;
    for (const LibVolume& volume : all) {
        const ScsiPlace place = ScsiPlaceOf(volume);
        const Element* const drive = elements.at(place.drive);
        const Element* const home = elements.at(place.home);
        if (!place.isInDrive || (drive && drive->isFull)) continue;
        noteHome(volume, place.home);
        if (!home || !home->isFull) outMsgf(MMS_LIB_AUDIT_NEEDED, library);
    }
    return mmsOk;
}

// Cartridges in idle drives are moved to their slots. Drives of a shared library stay reserved while the server has no
// database, since other servers may use them.
MmsRc ScsiPrepareLibrary(const std::string& library)
{
    const LibraryPointer defined = MmsFindLibDesc(library);
    const bool mayBeClients = !mmsHasTables() && defined && defined->isShared.value_or(0);
    ScsiElements elements;
    if (const MmsRc rc = elements.read(library)) return rc;
    for (const DriveView& view : MmsListDrives(library)) {
        const Element* const element = elements.of(*view.drive);
        if (!view.drive->isOnline || view.isInUse || !element || !element->isFull) continue;
        MmsDrive drive;
        if (drive.acquire(library, view.drive->name)) {
            outMsgf(MMS_DRIVE_UNINITIALIZED, view.drive->name, library);
            continue;
        }
        if (!mayBeClients) drive.liftReservation();
        const MmsRc rc = ScsiEmptyDrive(drive);
        if (rc == mmsCancelled) return rc;
        if (rc) drive.giveUp(rc == mmsDriveAway);
    }
    return endOldUses(library);
}
