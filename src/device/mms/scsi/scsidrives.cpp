// The drives of SCSI libraries. Before a mount moves a cartridge, the volume's row names the drive.
#include <cerrno>

#include "device/mms/scsi/scsilibrary.h"
#include "device/scsi/scsidevice.h"
#include "kernel/bytes.h"
#include "messages/device.h"
#include "output/outmsg.h"

// ---- The rows of volumes -------------------------------------------------------------------------------------------

static constexpr std::size_t placeBytes = 8, useBytes = 36; // fixed: stored

// Decodes the 8 stored bytes: home in 0 and 1, drive in 2 and 3, the flag in 4 to 7, each with its
// low byte first. The bytes 05 10 F0 01 01 00 00 00 mean home 4101, drive 496, in the drive.
// Shorter data yields a default place.
ScsiPlace scsiPlaceOf(const LibVolume& volume)
{
    const std::string& data = volume.libraryData;
    if (data.size() < placeBytes) return {};
    return {le16(data.data()), le16(data.data() + 2), le32(data.data() + 4) != 0};
}

// The counterpart of scsiPlaceOf; both must agree on the offsets, since the bytes are stored in
// rows.
void scsiPutPlace(LibVolume& volume, const ScsiPlace& place)
{
    volume.libraryData.assign(placeBytes, '\0');
    putLe16(volume.libraryData.data(), place.home);
    putLe16(volume.libraryData.data() + 2, place.drive);
    putLe32(volume.libraryData.data() + 4, place.isInDrive);
    // Pads or cuts the other field to its fixed length. Bytes that it already has within the first
    // 36 are kept.
    volume.useData.resize(useBytes, '\0');
}

MmsRc scsiBeginVolumeUse(const std::string& library, const std::string& volume, std::uint16_t drive)
{
    return mmsUpdateInvEntry(library, volume, [drive](LibVolume& row) {
        // The home is read from the row inside the update and written back unchanged, since it is
        // the way back for the cartridge.
        scsiPutPlace(row, {scsiPlaceOf(row).home, drive, true});
    });
}

// Clears only the flag and keeps the drive's number, so that number says nothing about the present
// unless isInDrive is set. `change` may be empty; it runs last, in the same update, and can
// therefore replace the place again. A failed update is not reported to the caller.
void scsiEndVolumeUse(const std::string& library, const std::string& volume,
                      const std::function<void(LibVolume&)>& change)
{
    (void)mmsUpdateInvEntry(library, volume, [&](LibVolume& row) {
        const ScsiPlace place = scsiPlaceOf(row);
        scsiPutPlace(row, {place.home, place.drive, false});
        if (change) change(row);
    });
}

// Adds a row for a cartridge that rests in its home slot. True means that the row was inserted; a
// name that is already there gets its own message here, while other errors only yield false.
bool scsiAddLibVolume(const char* operation, LibVolume volume, const Element& at, std::uint16_t home)
{
    scsiPutPlace(volume, {home, 0, false});
    if (!volume.mediaCode) volume.mediaCode = mmsOrdinaryMedium;
    // What the changer tells about the medium wins over the type in the passed row. A negative
    // type is unknown and changes nothing.
    if (at.mediaType >= 0) volume.mediaType = static_cast<std::uint32_t>(at.mediaType);
    const MmsRc rc = mmsInsertInvEntry(volume);
    if (rc == mmsVolumeIsThere) outMountMsgf(MMS_LIBVOL_ALREADY_PRESENT, operation, volume.name, volume.library);
    return !rc;
}

// ---- Drives --------------------------------------------------------------------------------------------------------

// Corrects the element numbers in the rows of all drives, since two may have exchanged their bays.
static void noteElements(const std::string& library, const ScsiElements& elements)
{
    // All corrections share one transaction. If the drives at 256 and 257 have changed places,
    // both rows are corrected together.
    TmTxn txn(HERE);
    if (mmsLockUniverse(txn, LockMode::exclusive) != mmsOk) return;
    for (const DriveView& view : mmsListDrives(library)) {
        // A copy is changed and then compared with the listed definition, so only rows with a new
        // address are written.
        Drive drive = *view.drive;
        if (const Element* const at = elements.of(drive)) drive.element = at->address;
        if (drive.element != view.drive->element && drives.update(txn, drive, &Drive::element) != tbOk) return;
    }
    (void)txn.end();
}

// Finds the element where the drive is now, which may differ from the one in its definition.
// `element` is written only on success.
MmsRc scsiFindDrive(const MmsDrive& drive, Element& element)
{
    const Drive& definition = drive.definition();
    ScsiElements elements;
    if (const MmsRc rc = elements.read(definition.library)) return rc;
    const Element* const found = elements.of(definition);
    if (!found) outMountMsgf(MMS_DRIVE_UNINITIALIZED, definition.name, definition.library);
    if (!found) return mmsNoElement;
    // A different address shows that drives were moved, so the rows of all drives are checked, not
    // just this one.
    if (found->address != definition.element) noteElements(definition.library, elements);
    // Copied, because `found` points into the local list, which ends with this function.
    element = *found;
    return mmsOk;
}

// ---- Drives that hold what they should not -------------------------------------------------------------------------

// Identifies the volume in the drive: by its barcode, by a row that names the drive, or by its label.
static bool identify(const MmsDrive& drive, const Element& element, LibVolume& volume)
{
    const std::string& library = drive.definition().library;
    volume = {library, element.barcode};
    // A barcode counts only if the inventory has a volume of that name.
    if (!element.barcode.empty() && mmsFindLibVolume(volume) == mmsOk) return true;
    std::vector<LibVolume> all;
    if (mmsListLibVolumes(library, all) != mmsOk) return false;
    for (const LibVolume& one : all) {
        const ScsiPlace place = scsiPlaceOf(one);
        // Rows that name the drive are trusted only if there is no barcode. A barcode that the
        // inventory does not know contradicts such a row, and then only the label can decide.
        if (!element.barcode.empty() || !place.isInDrive || place.drive != element.address) continue;
        volume = one;
        return true;
    }
    volume = {library};
    // The name from the label must be in the inventory too. If it is not, the result is false
    // although volume.name is set; scsiEmptyDrive then uses the name just for its reports.
    const bool isRead = mmsReadLabel(drive, volume.name) == pvrOk && mmsFindLibVolume(volume) == mmsOk;
    // Needed whether the label was read or not, since the caller moves the cartridge out next.
    mmsEndDriveUse(drive, true);
    return isRead;
}

// Moves the cartridge to its home, or else to a free slot.
static bool putAway(const MmsDrive& drive, const Element& from, const std::string& name, std::uint16_t& home)
{
    const std::string& library = drive.definition().library;
    // A home of 0 means that none is known, and the search for a free slot begins at once.
    if (home) {
        const int code = scsiMoveMedium(library, from.address, home, &drive, true);
        // An empty source means that the drive holds nothing any more, which is as good as a
        // finished move. After any other error, a free slot is tried.
        if (!code || code == compSourceEmpty) return true;
    }
    ScsiSlot slot;
    if (slot.allocate(library) != mmsOk) return false;
    if (scsiMoveMedium(library, from.address, slot.address, &drive)) {
        scsiReportStuckVolume(name, from.address, slot.address);
        return false;
    }
    // Changed only after the move has succeeded, so the caller can write this value to the row as
    // the new home.
    home = slot.address;
    return true;
}

static void noteHome(const LibVolume& volume, std::uint16_t home)
{
    // The callback runs after the flag is cleared, and replaces the whole place: new home, no
    // drive.
    scsiEndVolumeUse(volume.library, volume.name, [home](LibVolume& row) { scsiPutPlace(row, {home, 0, false}); });
}

// Leaves the drive empty and reserved, or returns an error. A cartridge is identified first, then
// moved, and its row is changed last, so the row never names a slot that the cartridge has not
// reached.
MmsRc scsiEmptyDrive(MmsDrive& drive, std::uint16_t* address)
{
    Element element;
    if (const MmsRc rc = scsiFindDrive(drive, element)) return rc;
    // Set before any move, so the caller has the address even if emptying the drive fails.
    if (address) *address = element.address;
    const Drive& definition = drive.definition();
    const LibraryPointer library = mmsFindLibDesc(definition.library);
    const bool isManager = mmsHasTables() && library && library->isShared.value_or(0); // clients leave the drive soon
    // A busy drive is in use elsewhere, so its cartridge is left alone.
    if (element.isFull && scsiTestDrive(drive.device(), isManager) == EBUSY) return mmsDriveAway;
    if (element.isFull) {
        LibVolume volume;
        const bool isKnown = identify(drive, element, volume);
        std::uint16_t home = isKnown ? scsiPlaceOf(volume).home : 0;
        // Told before the move: if putAway fails, the drive stays in the unknown state with the
        // cartridge inside.
        drive.tell(DriveState::unknown, volume.name);
        if (!putAway(drive, element, volume.name, home)) return mmsDriveIoError;
        if (isKnown) noteHome(volume, home);
        if (isKnown) outMsgf(MMS_MOVING_VOL, volume.name, definition.name, int{home}, definition.library);
        // The cartridge now lies in a slot that no row names as its home, which only an audit can
        // put right.
        if (!isKnown) outMsgf(MMS_LIB_AUDIT_NEEDED, definition.library);
    }
    drive.tell(DriveState::reserved, {});
    return mmsOk;
}

// ---- Borrowing -----------------------------------------------------------------------------------------------------

ScsiVisit::~ScsiVisit()
{
    // Covers callers that leave early with a cartridge in the drive. After a call of end() there
    // is nothing left to do here.
    if (isLoaded) (void)end();
}

// Chooses the drive for the cartridge at `from` and sets `element` to its address. A drive from an
// earlier round is kept if it has not failed and takes this medium.
MmsRc ScsiVisit::findDrive(std::uint16_t from)
{
    ScsiElements elements;
    if (const MmsRc rc = elements.read(library)) return rc;
    const Element* const at = elements.at(from);
    // Callers that pass no name get the barcode, so that messages can name the cartridge.
    if (at && volume.empty()) volume = at->barcode;
    if (hasFailed()) drive.release();
    std::optional<std::uint32_t> mediaType;
    if (at && at->mediaType >= 0) mediaType = static_cast<std::uint32_t>(at->mediaType);
    if (!drive || !mmsTakesMedium(drive.definition(), mediaType, writes)) {
        const std::vector<DriveView> all = mmsListDrives(library);
        const auto fits = [&](const DriveView& view) { return mmsTakesMedium(*view.drive, mediaType, writes); };
        // If no drive of the library takes this medium, borrowing cannot succeed, so this is
        // reported at once. With an unknown media type the question cannot be answered, and the
        // check is skipped.
        if (mediaType && std::none_of(all.begin(), all.end(), fits)) {
            outMountMsgf(MMS_NO_DEVTYPE_DRIVES_AVAILABLE, mmsGetMediaTypeName(*mediaType), library);
            return mmsDriveIoError;
        }
        if (const MmsRc rc = mmsBorrowDrive(library, drive, *scsiMakeRobot(), mediaType, writes, type)) return rc;
    }
    const Element* const place = elements.of(drive.definition());
    if (place) element = place->address;
    return place ? mmsOk : mmsNoElement;
}

MmsRc ScsiVisit::begin(std::uint16_t from, const std::string& name)
{
    volume = name;
    // The loop ends by a successful move or by a return; at most scsiMostDrives drives are tried.
    for (std::size_t tries = 1;; tries++) {
        if (const MmsRc rc = findDrive(from)) return rc;
        source.keep(library, from);
        const int code = scsiMoveMedium(library, from, element, &drive);
        if (!code) break;
        // On the first try, the cartridge was not at its place at all. On a later one, an earlier
        // move that was reported as failed has taken it away.
        if (code == compSourceEmpty) return tries == 1 ? mmsVolumeIsNotThere : mmsLibraryIoError; // it is in a drive
        scsiReportStuckVolume(volume, from, element);
        drive.giveUp(); // another one may take the cartridge
        if (tries == scsiMostDrives) return mmsLibraryIoError;
    }
    // Set before the wait for the drive, since from now on every way out has to bring the
    // cartridge back.
    isLoaded = true;
    drive.tell(DriveState::loaded, volume);
    const MmsRc rc = mmsWaitDriveReady(drive, true);
    if (!rc) return mmsOk;
    const bool isRefused = rc == mmsDriveAway;
    if (isRefused) outMountMsgf(MMS_MEDIA_MOVE_INCOMPATIBILITY, int{from}, library, int{element});
    // The cartridge goes back before the error is returned. If that fails as well,
    // mmsLibraryIoError hides the first reason. A refused medium becomes mmsDriveIoError, after
    // which the labelling of other cartridges can go on.
    return end() != mmsOk ? mmsLibraryIoError : isRefused ? mmsDriveIoError : rc;
}

MmsRc ScsiVisit::end(std::uint16_t to)
{
    const TmStep step;
    // Cleared first, so the destructor does not repeat a move that fails below.
    isLoaded = false;
    mmsEndDriveUse(drive, true);
    if (scsiMoveMedium(library, element, to, &drive)) {
        scsiReportStuckVolume(volume, element, to);
        // The cartridge may still be in the drive, so the drive is not offered for further use by
        // this visit.
        drive.giveUp();
        return mmsLibraryIoError;
    }
    drive.tell(DriveState::reserved, {});
    return mmsOk;
}

// ---- The start of a library ----------------------------------------------------------------------------------------

// Corrects rows that place a volume in an empty drive, and names volumes whose slots the library no longer has.
static MmsRc endOldUses(const std::string& library)
{
    ScsiElements elements;
    if (const MmsRc rc = elements.read(library)) return rc;
    std::vector<LibVolume> all;
    if (const MmsRc rc = mmsListLibVolumes(library, all)) return rc;
    bool isWrong = false;
    for (const LibVolume& volume : all) {
        const ScsiPlace place = scsiPlaceOf(volume);
        const Element* const drive = elements.at(place.drive);
        const Element* const home = elements.at(place.home);
        // Only a row that claims a drive can be wrong here. A drive element that the library no
        // longer has counts as empty.
        const bool hasLeft = place.isInDrive && !(drive && drive->isFull);
        if (!home) outMsgf(MMS_SLOT_INVALID, volume.name, library, int{place.home});
        if (hasLeft) noteHome(volume, place.home);
        // If the drive is empty and the home slot is full, the cartridge is back and correcting
        // the row is enough. If the home is empty too, nobody knows where it is, and an audit is
        // needed. A home that does not exist always calls for one.
        isWrong |= !home || (hasLeft && !home->isFull);
    }
    if (isWrong) outMsgf(MMS_LIB_AUDIT_NEEDED, library);
    return mmsOk;
}

// Cartridges in idle drives are moved to their slots. Drives of a shared library stay reserved while the server has no
// database, since other servers may use them.
MmsRc scsiPrepareLibrary(const std::string& library)
{
    const LibraryPointer defined = mmsFindLibDesc(library);
    const bool mayBeClients = !mmsHasTables() && defined && defined->isShared.value_or(0);
    ScsiElements elements;
    if (const MmsRc rc = elements.read(library)) return rc;
    for (const DriveView& view : mmsListDrives(library)) {
        const Element* const element = elements.of(*view.drive);
        // Drives that are offline, in use, not found in the library or empty are left as they are.
        if (!view.drive->isOnline || view.isInUse || !element || !element->isFull) continue;
        MmsDrive drive;
        if (drive.acquire(library, view.drive->name) != mmsOk) {
            outMsgf(MMS_DRIVE_UNINITIALIZED, view.drive->name, library);
            continue;
        }
        if (!mayBeClients) drive.liftReservation();
        const MmsRc rc = scsiEmptyDrive(drive);
        // Only a cancellation ends the start. After other errors the drive is given up, and the
        // next one is tried.
        if (rc == mmsCancelled) return rc;
        if (rc) drive.giveUp(rc == mmsDriveAway);
    }
    // Comes last and reads the elements again, so it sees the drives that were just emptied.
    return endOldUses(library);
}
