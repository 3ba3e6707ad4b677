// Drives that fail. A broken one goes offline until somebody has had it repaired. One that does not answer, or that
// another system has, is tried every half minute; when nothing answers there for too long, its path goes offline.
#include <algorithm>
#include <cerrno>
#include <set>

#include "command/admadmin.h"
#include "device/mms/mms_private.h"
#include "device/mms/mmsmounted.h"
#include "device/mms/mmsrobot.h"
#include "kernel/options.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/point.h"

// ---- Broken ones ---------------------------------------------------------------------------------------------------

static void takeOffline(const Drive& drive)
{
    const DriveChanges changes{{"ONLINE", [](Drive& row) { row.isOnline = 0; }}};
    const char* keyword = nullptr;
    if (!mmsHasTables()) {
        Drive row = drive;
        row.isOnline = 0;
        return MmsPutDrive(std::move(row));
    }
    tmTxn txn(HERE);
    if (!txn || MmsUpdateDrive(txn, serverConsole, drive.library, drive.name, changes, keyword) || txn.end())
        outDiagf(HERE, "Drive %s is broken, but goes on being online.", drive.name.c_str());
}

// The last one goes on being used: without it nobody could do anything.
static void fail(const Drive& drive, bool isBroken)
{
    static constexpr std::uint64_t suspectNs = 300'000'000'000; // or until it works
    bool isAdopted = false;
    {
        const Locked locked(mmsMutex);
        MmsDriveSlot* const slot = mmsFindSlot(drive.library, drive.name);
        if (!slot || slot->isBroken) return;
        isAdopted = !slot->adoptedAs.empty(); // its owner is told
        slot->isFailing = true;
        slot->suspectUntilNs = clockMonotonicNs() + suspectNs;
        slot->isBroken = isBroken && (isAdopted || mmsHasOtherDrive(drive));
        if (!slot->isBroken) return;
    }
    outMsgf(MMS_DDR_DRIVE_FAILURE, MmsGetDriveName(drive));
    if (!isAdopted) MmsDoLater([drive] { takeOffline(drive); });
}

void MmsDriveIsBroken(const Drive& drive) { fail(drive, true); }

void MmsDriveHasFailed(const std::string& device, bool isBroken)
{
    if (const DrivePointer drive = mmsFindDrive(device)) fail(*drive, isBroken);
}

// Some blocks can be read beside a bad one.
void MmsDriveHasWorked(const Drive& drive)
{
    const Locked locked(mmsMutex);
    MmsDriveSlot* const slot = mmsFindSlot(drive.library, drive.name);
    if (slot && !slot->isFailing) slot->suspectUntilNs = 0;
}

bool MmsIsReplaceable(const MmsDrive& drive)
{
    const LibraryPointer library = MmsFindLibDesc(drive.definition().library);
    return library && library->type == LibraryType::l8tx && !drive.works();
}

bool MmsFindDriveAt(const std::string& device, DriveView& view)
{
    const DrivePointer drive = mmsFindDrive(device);
    return drive && MmsFindDriveDesc(drive->library, drive->name, view);
}

bool MmsHasFreeDrive(const std::string& device)
{
    const DrivePointer drive = mmsFindDrive(device);
    if (!drive) return false;
    std::set<std::string> idle, leftOut; // volumes, which make room; drives
    for (const MmsMounted& one : MmsListMounted())
        if (one.isIdle && one.devClass->library == drive->library) idle.insert(one.volume);
    for (const DriveView& one : MmsListDrives(drive->library)) {
        const bool isBusy = one.isInUse && !idle.contains(one.volume);
        if (isBusy || (drive->readFormats & ~one.drive->readFormats)) leftOut.insert(one.drive->name);
    }
    const Locked locked(mmsMutex);
    return mmsHasOtherDrive(*drive, leftOut);
}

bool MmsCanReadAgain(const std::string& device)
{
    if (MmsHasFreeDrive(device)) return true;
    const DrivePointer drive = mmsFindDrive(device);
    const Locked locked(mmsMutex);
    return drive && !mmsHasOtherDrive(*drive);
}

// ---- Those that do not answer --------------------------------------------------------------------------------------

static constexpr std::uint64_t secondNs = 1'000'000'000;
static std::uint64_t pauseNs() { return POINT("mms.watch.rest") ? secondNs / 10 : 30 * secondNs; }
static bool halts GUARDED_BY(mmsMutex) = false;
static ThreadIndex thread = -1;

static void tell(const Drive& drive, int error)
{
    if (!error) return outMsgf(MMS_DRIVE_ACCESSIBLE, drive.name, drive.library);
    if (error != EBUSY) outMsgf(PVR_UNABLE_TO_OPEN_DRIVE, MmsGetDriveName(drive), error);
    outMsgf(PVR_DRIVE_INACCESSIBLE, drive.name, drive.library);
}

static void stopWatching(const Drive& drive)
{
    const MmsPaths* const paths = mmsPaths();
    outMsgf(PVR_DRIVE_NOPOLLING, drive.name, drive.library);
    if (paths) paths->takeOffline(drive.library, drive.name);
}

bool mmsNoteAnswer(const Drive& drive, int error)
{
    const auto longestNs = static_cast<std::uint64_t>(platformOptions.drivePollSeconds) * secondNs;
    const LibraryPointer library = MmsFindLibDesc(drive.library);
    const bool isRobotic = library && MmsTypeOf(library->type).robot;
    if (!isRobotic) return error != EBUSY; // who loads the others knows more of them
    bool isNews = false, isOver = false;
    {
        const Locked locked(mmsMutex);
        MmsDriveSlot* const slot = mmsFindSlot(drive.library, drive.name);
        if (!slot) return !error;
        const std::uint64_t now = clockMonotonicNs();
        isNews = slot->isWatched != (error != 0);
        if (isNews) slot->watchedSinceNs = now;
        isOver = error && error != EBUSY && now > slot->watchedSinceNs + longestNs;
        slot->isWatched = error && !isOver;
        slot->looksAgainNs = slot->isWatched ? now + pauseNs() : 0;
        if (isNews && !error) slot->restsUntilNs = 0;
    }
    if (isNews) tell(drive, error);
    if (isOver) stopWatching(drive);
    return !error;
}

void mmsLookLater(const Drive& drive)
{
    const Locked locked(mmsMutex);
    MmsDriveSlot* const slot = mmsFindSlot(drive.library, drive.name);
    if (slot) slot->looksAgainNs = clockMonotonicNs() + pauseNs();
    mmsChanged.broadcast();
}

// What could not leave it in time, such as a tape that was winding.
static void putAway(const Drive& drive)
{
    DriveView view;
    if (!MmsFindDriveDesc(drive.library, drive.name, view) || view.isInUse) return;
    LibVolume left{drive.library, view.volume};
    const std::unique_ptr<MmsRobot> robot = MmsRobotOf(drive.library);
    if (robot && !MmsFindLibVolume(left)) robot->fetchBack(left);
}

// Who uses it meanwhile will know.
static void look(const Drive& drive)
{
    MmsDrive used;
    const MmsRc rc = used.acquire(drive.library, drive.name);
    const int error = rc ? 0 : scsiTestDrive(used.device());
    used.release();
    if (!rc && mmsNoteAnswer(drive, error)) putAway(drive);
    const Locked locked(mmsMutex);
    MmsDriveSlot* const slot = mmsFindSlot(drive.library, drive.name);
    if (!slot) return;
    if (error) slot->state = DriveState::unavailable;
    if (!rc) slot->isTaken = error == EBUSY;
    if (rc) slot->looksAgainNs = rc == mmsDriveInUse ? clockMonotonicNs() + pauseNs() : 0;
    if (!slot->looksAgainNs) slot->isWatched = false;
}

// And when the next one is due. Only who still does not answer is asked again.
static std::vector<DrivePointer> findDue(std::uint64_t& nextNs) REQUIRES(mmsMutex)
{
    const std::uint64_t now = clockMonotonicNs();
    std::vector<DrivePointer> due;
    nextNs = now + 3600 * secondNs;
    for (auto& [library, slot] : mmsSlots)
        for (auto& [name, drive] : slot.drives) {
            if (!drive.looksAgainNs) continue;
            if (drive.looksAgainNs > now) {
                nextNs = std::min(nextNs, drive.looksAgainNs);
                continue;
            }
            drive.looksAgainNs = 0;
            due.push_back(drive.drive);
        }
    return due;
}

static int DrivePollThread()
{
    const Locked locked(mmsMutex);
    while (!halts) {
        std::uint64_t nextNs = 0;
        const std::vector<DrivePointer> due = findDue(nextNs);
        if (due.empty()) (void)mmsChanged.waitUntil(mmsMutex, nextNs);
        const Unlocked unlocked(mmsMutex);
        for (const DrivePointer& drive : due) look(*drive);
    }
    return 0;
}

int mmsStartWatch()
{
    {
        const Locked locked(mmsMutex);
        halts = false;
    }
    return pkCreateThread("DrivePollThread", DrivePollThread, &thread);
}

void mmsHaltWatch()
{
    {
        const Locked locked(mmsMutex);
        halts = true;
        mmsChanged.broadcast();
    }
    if (thread >= 0) (void)pkJoinThread(std::exchange(thread, -1));
}
