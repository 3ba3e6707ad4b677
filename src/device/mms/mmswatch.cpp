// Drives that fail. A broken drive stays offline until an administrator sets it online.
#include <cerrno>

#include "accounts/admin.h"
#include "device/mms/mms_private.h"
#include "device/mms/mmsmounted.h"
#include "device/mms/mmsrobot.h"
#include "kernel/options.h"
#include "kernel/pkworker.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/point.h"

// ---- Broken drives -------------------------------------------------------------------------------------------------

static void takeOffline(const Drive& drive)
{
    const DriveChanges changes{{"ONLINE", [](Drive& row) { row.isOnline = 0; }}};
    const char* keyword = nullptr;
    // Without tables there is no row to update in a transaction, so a changed copy of the
    // definition is put in place of the old one.
    if (!mmsHasTables()) {
        Drive row = drive;
        row.isOnline = 0;
        return mmsPutDrive(std::move(row));
    }
    TmTxn txn(HERE);
    // The chain stops at the first step that fails. The slot's health stays broken in that case,
    // so the drive is still marked here although its row says online.
    if (!txn || mmsUpdateDrive(txn, serverConsole, drive.library, drive.name, changes, keyword) != mmsOk ||
        txn.end() != tmOk)
        outDiagf(HERE, "Drive %s is broken, but goes on being online.", drive.name.c_str());
}

// Notes that the drive has failed. The library's last drive stays in use.
void mmsDriveHasFailed(const Drive& drive, bool isBroken)
{
    bool isAdopted = false;
    {
        const Locked locked(mmsMutex);
        MmsDriveSlot* const slot = mmsFindSlot(drive.library, drive.name);
        // A drive already noted as broken returns here, so repeated errors cause neither a second
        // message nor a second job to take it offline.
        if (!slot || slot->health == DriveHealth::broken) return;
        isAdopted = !slot->adoptedAs.empty(); // the library manager learns of it when the drive is given back
        // Broken needs both isBroken and another drive in the library. With isBroken set but no
        // other drive, the result is suspect, which is only recorded, with its time.
        slot->health = isBroken && mmsHasOtherDrive(drive) ? DriveHealth::broken : DriveHealth::suspect;
        slot->failsSinceNs = clockMonotonicNs();
        if (slot->health == DriveHealth::suspect) return;
    }
    outMsgf(MMS_DDR_DRIVE_FAILURE, mmsGetDriveName(drive));
    // The update runs a transaction, so it is put off and not done within the caller's work. The
    // lambda copies the drive, because the reference may be gone by then.
    if (!isAdopted) mmsDoLater([drive] { takeOffline(drive); });
}

void mmsDriveHasFailed(const std::string& device, bool isBroken)
{
    if (const DrivePointer drive = mmsFindDrive(device)) mmsDriveHasFailed(*drive, isBroken);
}

bool mmsIsReplaceable(const MmsDrive& drive)
{
    const LibraryPointer library = mmsFindLibDesc(drive.definition().library);
    return library && library->type == LibraryType::l8tx && !drive.works();
}

bool mmsFindDriveAt(const std::string& device, DriveView& view)
{
    const DrivePointer drive = mmsFindDrive(device);
    return drive && mmsFindDriveDesc(drive->library, drive->name, view);
}

bool mmsCanReadElsewhere(const std::string& device)
{
    const DrivePointer drive = mmsFindDrive(device);
    const Locked locked(mmsMutex);
    return drive && mmsHasOtherDrive(*drive, drive->readFormats);
}

// ---- Drives that do not answer -------------------------------------------------------------------------------------

static std::uint64_t pauseNs() { return POINT("mms.watch.rest") ? nsPerSecond / 10 : 5 * nsPerSecond; }
// Shares mutex and condition with the drive slots, so that one wait in drivePollThread serves both
// for changed slots and for the request to end.
static PkWorker watcher(mmsMutex, mmsChanged);

// Returns 0 if the drive can be used, EBUSY if somebody else has it, and otherwise the error of
// the test. A drive that passes the test can still be busy, because the robot may know that it is
// taken. Without a robot, an error such as EIO becomes 0.
int mmsAsk(const MmsDrive& drive)
{
    const int error = scsiTestDrive(drive.device());
    const std::unique_ptr<MmsRobot> robot = mmsRobotOf(drive.definition().library);
    if (!error && robot && robot->isTaken(drive)) return EBUSY;
    return robot || error == EBUSY ? error : 0; // only drives that a robot loads must answer
}

void mmsNoteAway(const Drive& drive, DriveHealth health)
{
    {
        const Locked locked(mmsMutex);
        MmsDriveSlot* const slot = mmsFindSlot(drive.library, drive.name);
        if (!slot || slot->health == DriveHealth::broken) return;
        const bool wasAway = slot->isAway();
        // Each report of a taken drive restarts the time, so being taken does not count towards
        // the limit in look(). A silent drive keeps the time of its first silent report.
        if (health == DriveHealth::taken || slot->health != health) slot->failsSinceNs = clockMonotonicNs();
        slot->health = health;
        // Only the change to unavailable is announced. The broadcast below then wakes
        // drivePollThread, which waits without a time limit while no drive is away.
        if (wasAway) return;
        mmsChanged.broadcast();
    }
    outMsgf(MMS_DRIVE_UNAVAILABLE, mmsGetDriveName(drive));
}

// Puts away the cartridge that stayed in the drive while the drive was unavailable. False: it is stuck.
static bool putAway(const Drive& drive, const std::string& volume)
{
    LibVolume left{drive.library, volume};
    const std::unique_ptr<MmsRobot> robot = mmsRobotOf(drive.library);
    // Nothing needs to be put away, and the result is true, if the library has no robot or the
    // volume is not in its inventory.
    return !robot || mmsFindLibVolume(left) != mmsOk || (robot->answers(drive.library, true) && robot->fetchBack(left));
}

static void takePathOffline(const Drive& drive)
{
    const MmsPaths* const paths = mmsPaths();
    outMsgf(PVR_DRIVE_NOPOLLING, drive.name, drive.library);
    if (paths) paths->takeOffline(drive.library, drive.name);
}

// Checks whether an unavailable drive works again.
static void look(const MmsDriveSlot& away)
{
    // `away` is a copy made by listAway(), and this function runs without mmsMutex. Hence the slot
    // is looked up again before it is changed below.
    const Drive& drive = *away.drive;
    const auto longestNs = static_cast<std::uint64_t>(platformOptions.drivePollSeconds) * nsPerSecond;
    if (clockMonotonicNs() < away.stuckUntilNs) return;
    MmsDrive used;
    const MmsRc rc = used.acquire(drive.library, drive.name);
    // Somebody works with the drive or its definition; the next round tries again.
    if (rc == mmsDriveInUse || rc == mmsDriveIsUpdated) return;
    // Other failures to acquire the drive leave error at 0 with rc set. The slot then leaves the
    // watch below, but without the message that the drive is accessible.
    const int error = rc ? 0 : mmsAsk(used);
    used.release();
    // With drivePollSeconds at 600, a drive that has been silent for 601 seconds loses its path
    // and is no longer watched. EBUSY does not run into this limit.
    const bool isOver = error && error != EBUSY && clockMonotonicNs() > away.failsSinceNs + longestNs;
    if (error && !isOver) return mmsNoteAway(drive, error == EBUSY ? DriveHealth::taken : DriveHealth::silent);
    if (isOver) takePathOffline(drive);
    const bool answers = !error && !rc, isStuck = answers && !putAway(drive, away.volume);
    if (answers && !isStuck) outMsgf(MMS_DRIVE_ACCESSIBLE, drive.name, drive.library);
    const Locked locked(mmsMutex);
    MmsDriveSlot* const slot = mmsFindSlot(drive.library, drive.name);
    if (!slot || !slot->isAway()) return;
    // A stuck cartridge keeps the drive unavailable and delays the next look by twelve pauses,
    // which is 60 seconds at the usual pause of 5.
    slot->stuckUntilNs = isStuck ? clockMonotonicNs() + 12 * pauseNs() : 0;
    if (isStuck) return;
    slot->health = DriveHealth::works;
    slot->state = DriveState::unknown;
    slot->volume.clear();
    mmsChanged.broadcast();
}

// Returns copies, since the caller gives up the mutex before it works through them and the slots
// may change meanwhile.
static std::vector<MmsDriveSlot> listAway() REQUIRES(mmsMutex)
{
    std::vector<MmsDriveSlot> all;
    for (const auto& [library, slot] : mmsSlots)
        for (const auto& [name, drive] : slot.drives)
            if (drive.isAway()) all.push_back(drive);
    return all;
}

static int drivePollThread()
{
    // With this set, ScsiChanger neither calls an operator nor waits for a changer that waits for
    // one. Otherwise one open library door would hold up the watch over the drives of other
    // libraries.
    mmsServesAll = true;
    const Locked locked(mmsMutex);
    std::uint64_t lookedNs = 0;
    while (!watcher.mustEnd()) {
        const std::vector<MmsDriveSlot> all = listAway();
        if (all.empty()) {
            mmsChanged.wait(mmsMutex);
            lookedNs = clockMonotonicNs();
            continue;
        }
        // Any broadcast of mmsChanged can end the wait early. The loop then lists the drives anew
        // and waits for the remainder, so looks stay at least one pause apart.
        if (const std::uint64_t dueNs = lookedNs + pauseNs(); clockMonotonicNs() < dueNs) {
            (void)mmsChanged.waitUntil(mmsMutex, dueNs);
            continue;
        }
        lookedNs = clockMonotonicNs();
        // look() talks to devices and takes mmsMutex itself, so it must be called without it.
        const Unlocked unlocked(mmsMutex);
        for (const MmsDriveSlot& one : all) look(one);
    }
    return 0;
}

int mmsStartWatch() { return watcher.start("DrivePollThread", drivePollThread); }
void mmsHaltWatch() { watcher.halt(); }
