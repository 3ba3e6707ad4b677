// Finds out when drives have to be cleaned.
#include "device/mms/mms_private.h"
#include "device/mms/mmsmounted.h"
#include "messages/device.h"
#include "output/outmsg.h"

// Counts the data that drives process and marks those that have to be cleaned. The total stands in
// the drive's row, changed under the lock of all libraries; the mark stands in the drive's slot
// under mmsMutex. Logged amounts go to the row and, once the limit is reached, noteDirty sets the
// mark, which mmsNeedsCleaning reads and mmsClearBytesProcessed lifts while it restarts the count.
// For adopted drives the amounts gather in the slot until mmsTakeDriveUse takes them.
static constexpr std::uint64_t perGigabyte = 1'048'576; // kilobytes

static bool hasFrequency(const Drive& drive)
{
    // A missing value, mmsNeverCleaned and 0 all mean that nothing is counted.
    return drive.cleanFrequency.value_or(mmsNeverCleaned) != mmsNeverCleaned && *drive.cleanFrequency;
}

static MmsRc addToRow(TmTxnDesc* txn, const Drive& drive, std::uint64_t kilobytes, std::uint64_t& total)
{
    if (const MmsRc rc = mmsLockUniverse(txn, LockMode::exclusive)) return rc;
    Drive row{drive.library, drive.name};
    if (const MmsRc rc = mmsFetchDrive(txn, row)) return rc;
    // The total is split into two 32-bit columns: high 1 and low 5 make 4,294,967,301 kilobytes.
    const std::uint64_t before = std::uint64_t{row.kilobytesHigh.value_or(0)} << 32 | row.kilobytesLow.value_or(0);
    total = kilobytes ? before + kilobytes : 0;
    row.kilobytesLow = static_cast<std::uint32_t>(total);
    row.kilobytesHigh = static_cast<std::uint32_t>(total >> 32);
    // Writes just the two halves, so the rest of the definition stays as it is.
    return mmsTableRc(HERE, drives.update(txn, row, &Drive::kilobytesLow, &Drive::kilobytesHigh));
}

// Adds to the data that the drive has processed; 0 kilobytes: the count begins anew.
static std::uint64_t count(const Drive& drive, std::uint64_t kilobytes)
{
    if (!hasFrequency(drive) || !mmsHasTables()) return 0;
    std::uint64_t total = 0;
    TmTxn txn(HERE);
    const MmsRc rc = addToRow(txn, drive, kilobytes, total);
    if (rc || txn.end() != tmOk) outDiagf(HERE, "What drive %s has processed cannot be counted.", drive.name.c_str());
    return total;
}

static void noteDirty(const Drive& drive)
{
    const LibraryPointer library = mmsFindLibDesc(drive.library);
    {
        const Locked locked(mmsMutex);
        MmsDriveSlot* const slot = mmsFindSlot(drive.library, drive.name);
        // The exchange returns the former mark, so the message comes once and not again until the
        // mark is lifted.
        if (!slot || std::exchange(slot->needsCleaning, true)) return;
    }
    outMsgf(PVR_DRIVE_WANTS_CLEANING, mmsGetDriveName(drive));
    // This library type has no way to clean drives by itself, so the count starts again at once.
    // The call takes mmsMutex, which is why the block above has ended.
    if (library && library->type != LibraryType::shared && !mmsTypeOf(library->type).clean)
        mmsClearBytesProcessed(drive);
    mmsDoLater([] {}); // wakes the thread that dismounts idle volumes
}

void mmsDriveWantsCleaning(const std::string& device)
{
    if (const DrivePointer drive = mmsFindDrive(device)) noteDirty(*drive);
}

static bool isCountedElsewhere(const Drive& drive, std::uint64_t kilobytes)
{
    const Locked locked(mmsMutex);
    MmsDriveSlot* const slot = mmsFindSlot(drive.library, drive.name);
    if (!slot || slot->adoptedAs.empty()) return false;
    // The drive is adopted, so its row is not here to be updated.
    slot->kilobytes += kilobytes;
    return true;
}

void mmsLogBytesProcessed(const std::string& device, std::uint64_t kilobytes)
{
    const DrivePointer drive = mmsFindDrive(device);
    if (!drive || !kilobytes || isCountedElsewhere(*drive, kilobytes) || !hasFrequency(*drive)) return;
    // The division rounds down: with a frequency of 10, 10,485,759 kilobytes give 9 and 10,485,760
    // give 10, which marks the drive.
    if (count(*drive, kilobytes) / perGigabyte >= *drive->cleanFrequency) noteDirty(*drive);
}

MmsDriveUse mmsTakeDriveUse(const Drive& drive)
{
    const Locked locked(mmsMutex);
    MmsDriveSlot* const slot = mmsFindSlot(drive.library, drive.name);
    if (!slot) return {};
    // Amount and mark are reset as they are taken, so that they are not reported twice. The health
    // stays.
    return {std::exchange(slot->kilobytes, 0), std::exchange(slot->needsCleaning, false), slot->health};
}

void mmsAskForCleaning(const Drive& drive)
{
    {
        const Locked locked(mmsMutex);
        if (MmsDriveSlot* const slot = mmsFindSlot(drive.library, drive.name))
            slot->needsCleaning = slot->isCleaningAsked = true;
    }
    mmsDoLater([] {}); // wakes the thread that dismounts idle volumes
}

bool mmsNeedsCleaning(const Drive& drive)
{
    const Locked locked(mmsMutex);
    const MmsDriveSlot* const slot = mmsFindSlot(drive.library, drive.name);
    if (!slot || !slot->needsCleaning) return false;
    // A cleaning that was asked for counts even for a drive without a frequency.
    return slot->isCleaningAsked || slot->drive->cleanFrequency.value_or(mmsNeverCleaned) != mmsNeverCleaned;
}

void mmsClearBytesProcessed(const Drive& drive)
{
    {
        const Locked locked(mmsMutex);
        if (MmsDriveSlot* const slot = mmsFindSlot(drive.library, drive.name))
            slot->needsCleaning = slot->isCleaningAsked = false;
    }
    (void)count(drive, 0);
}
