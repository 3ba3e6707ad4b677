// Cleaning the drives of SCSI libraries.
#include "device/mms/scsi/scsilibrary.h"
#include "kernel/bytes.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/point.h"

// Cleans a drive by loading a cleaning cartridge, waiting until it can be moved home again and
// counting one use off it. scsiCleanDriveRequest serves a direct request and goes through
// scsiCleanDrive, which can also act only if the drive needs cleaning; the work itself is done in
// clean. The uses left are kept in useData of the cartridge's row, at offset leftAt. If the drive
// or the cartridges are in use, a direct request is scheduled for later instead of failing.
static constexpr std::size_t leftAt = 4;

std::uint32_t scsiCleaningsLeft(const LibVolume& row)
{
    // Data shorter than eight bytes counts as no cleanings left, so findCleaner does not choose
    // such a cartridge.
    return row.useData.size() < leftAt + 4 ? 0 : le32(row.useData.data() + leftAt);
}

static bool fits(const LibVolume& cleaner, const Drive& drive)
{
    struct Kind {
        std::uint32_t mediaType;
        DeviceType deviceType;
    };
    using enum DeviceType;
    static constexpr Kind kinds[] = {{395, lto},        {396, lto},        {397, lto},        {398, lto},
                                     {399, ecartridge}, {400, ecartridge}, {401, ecartridge}, {422, ecartridge},
                                     {434, ecartridge}, {435, ecartridge}};
    // The row's device type comes first, and the table helps only if that is open. A cleaner
    // without one and with media type 396 becomes lto and does not fit an ecartridge drive. A
    // media type outside the table stays mmsAnyDevice and fits every drive, as any cleaner fits a
    // drive of unknown type.
    std::uint32_t type = cleaner.deviceType.value_or(mmsAnyDevice);
    for (const Kind& kind : kinds)
        if (type == mmsAnyDevice && cleaner.mediaType == kind.mediaType)
            type = static_cast<std::uint32_t>(kind.deviceType);
    return type == mmsAnyDevice || drive.deviceType == mmsUnknownDevice || type == drive.deviceType;
}

// Reserves a cleaning cartridge. mmsVolumeInUse: the library has one, but it is in use.
static MmsRc findCleaner(const Drive& drive, LibVolume& cleaner, MmsVolReservation& reservation)
{
    const std::string& library = drive.library;
    static constexpr std::uint32_t isNearEnd = 6;
    std::vector<LibVolume> all;
    if (const MmsRc rc = mmsListLibVolumes(library, all)) return rc;
    std::erase_if(all, [&drive](const LibVolume& row) {
        return row.status != LibVolumeStatus::cleaner || !scsiCleaningsLeft(row) || !fits(row, drive);
    });
    // The cartridge with the fewest cleanings left comes first: of two with 3 and 40 left, the one
    // with 3 is used up before the other is started.
    std::stable_sort(all.begin(), all.end(), [](const LibVolume& left, const LibVolume& right) {
        return scsiCleaningsLeft(left) < scsiCleaningsLeft(right);
    });
    for (const LibVolume& row : all) {
        if (reservation.obtain(library, row.name, MmsVolumeUse::cleaning) != mmsOk) continue;
        cleaner = row;
        const std::uint32_t left = scsiCleaningsLeft(row);
        // The number is the one before this cleaning, so the warning appears from 5 downwards.
        if (left < isNearEnd) outMsgf(MMS_CLEANER_NEAR_EOL, row.name, library, static_cast<int>(left));
        return mmsOk;
    }
    // Suitable cartridges exist but none could be reserved. The separate code lets the callers try
    // later rather than report a failure.
    if (!all.empty()) return mmsVolumeInUse;
    outMsgf(MMS_NO_CLEANER_AVAIL, library);
    return mmsFailed;
}

// A drive that cannot be opened counts as not ready, which awaitEnd takes to mean that cleaning
// may still be going on.
static bool isReady(const std::string& device)
{
    std::unique_ptr<MediumDrive> drive;
    return MediumDrive::open(device, drive) == 0 && drive->testReady() == 0;
}

// Waits until the drive is clean, and moves the cleaner cartridge home. If the first move comes too early, some drives
// give the cartridge back before they have begun to clean.
static MmsRc awaitEnd(const MmsDrive& drive, std::uint16_t element, std::uint16_t home)
{
    static constexpr std::uint64_t longestNs = 300'000'000'000;
    static constexpr std::uint32_t firstMs = 15'000, nextMs = 10'000;
    const std::uint64_t end = clockMonotonicNs() + longestNs;
    const std::string& library = drive.definition().library;
    for (std::uint32_t pauseMs = firstMs;; pauseMs = nextMs) {
        (void)pkDelayThread(POINT("scsi.clean.rest") ? 1 : pauseMs);
        // A cleaning cartridge does not make a drive ready, so a ready drive holds some other kind
        // of cartridge.
        if (isReady(drive.device())) return mmsWrongStatus;
        const int code = scsiMoveMedium(library, element, home, nullptr, true);
        // An empty source means that the cartridge has already left the drive, which ends the wait
        // as well.
        if (!code || code == compSourceEmpty) return mmsOk;
        // Checked after the move, so at least one move is tried. Not counting the time of the
        // moves, they come after 15, 25, 35 seconds and so on, and the one at 305 seconds is the
        // last.
        if (clockMonotonicNs() > end) return mmsDriveIoError;
    }
}

// Undoes a load that turned out not to be a cleaner. With its new status, findCleaner no longer
// picks the cartridge.
static void tellNoCleaner(MmsDrive& drive, const LibVolume& cleaner, std::uint16_t element, std::uint16_t home)
{
    const std::string& library = drive.definition().library;
    outMsgf(MMS_NOT_A_CLEANER, int{home}, library);
    if (scsiMoveMedium(library, element, home, &drive)) scsiReportStuckVolume(cleaner.name, element, home);
    // The cartridge becomes private, so that nothing is written on it.
    scsiEndVolumeUse(library, cleaner.name, [](LibVolume& row) { row.status = LibVolumeStatus::inPrivate; });
    outMsgf(MMS_LIB_AUDIT_NEEDED, library);
}

static MmsRc clean(MmsDrive& drive)
{
    const std::string& library = drive.definition().library;
    Element element;
    LibVolume cleaner;
    MmsVolReservation reservation;
    if (scsiFindDrive(drive, element) != mmsOk) return mmsFailed;
    // Passed on unchanged, because the callers treat mmsVolumeInUse differently from a failure.
    if (const MmsRc rc = findCleaner(drive.definition(), cleaner, reservation)) return rc;
    outMsgf(MMS_CLEANING_WORKING, drive.definition().name, library);
    const std::uint16_t home = scsiPlaceOf(cleaner).home;
    // The use is recorded before the move; if the move fails, it is ended again without counting a
    // cleaning.
    if (scsiBeginVolumeUse(library, cleaner.name, element.address) != mmsOk) return mmsFailed;
    if (scsiMoveMedium(library, home, element.address, &drive)) {
        scsiEndVolumeUse(library, cleaner.name);
        return mmsFailed;
    }
    const MmsRc rc = awaitEnd(drive, element.address, home);
    if (rc == mmsWrongStatus) tellNoCleaner(drive, cleaner, element.address, home);
    if (rc == mmsDriveIoError)
        outMsgf(MMS_DISMOUNT_FAILED, "CLEANER", cleaner.name, mmsGetDriveName(drive.definition()), library);
    // After mmsDriveIoError the use is not ended, since the cartridge could not be moved out of
    // the drive.
    if (rc) return mmsFailed;
    scsiEndVolumeUse(library, cleaner.name, [](LibVolume& row) {
        // Counts from the row handed in, not from the copy chosen earlier, and stops at 0: 1
        // becomes 0, and 0 stays 0.
        putLe32(row.useData.data() + leftAt, scsiCleaningsLeft(row) - (scsiCleaningsLeft(row) ? 1 : 0));
    });
    return mmsOk;
}

MmsRc scsiCleanDrive(MmsDrive& drive, bool isAsked)
{
    const Drive definition = drive.definition();
    if (!isAsked && !mmsNeedsCleaning(definition)) return mmsOk;
    const MmsRc rc = clean(drive);
    if (rc == mmsVolumeInUse) return isAsked ? rc : mmsOk; // the drive still needs cleaning
    outMsgf(rc ? MMS_CLEANING_FAILED : MMS_CLEANING_COMPLETED, definition.name, definition.library);
    // Reached after success and after failure; only a cleaning put off because the cartridges are
    // in use leaves the count alone.
    mmsClearBytesProcessed(definition);
    return rc;
}

// Cleans the drive at once. If it or the cleaning cartridge is in use, or an idle volume lies in the drive, it is
// cleaned as soon as that has left.
MmsRc scsiCleanDriveRequest(const std::string& library, const std::string& name)
{
    MmsActivity activity;
    if (const MmsRc rc = activity.begin(library, MmsWork::dismount)) return rc;
    MmsDrive drive;
    MmsRc rc = drive.acquire(library, name);
    // The drive must be empty before the cleaner is loaded. Passing true skips the test of need
    // and lets mmsVolumeInUse come back for the scheduling below.
    if (!rc) rc = scsiEmptyDrive(drive) != mmsOk ? mmsFailed : scsiCleanDrive(drive, true);
    if (rc != mmsDriveInUse && rc != mmsVolumeInUse) return rc;
    mmsAskForCleaning({library, name});
    outMsgf(MMS_CLEANING_SCHEDULED, name, library);
    return mmsOk;
}
