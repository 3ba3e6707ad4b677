// Confirms this server's mount points to their managers every few minutes. A manager takes back mount points that were
// not confirmed for a while.
#include "device/mms/share/sharelibrary.h"
#include "device/pvropen.h"
#include "kernel/pkworker.h"
#include "messages/device.h"
#include "output/outmsg.h"

static constexpr std::uint64_t cycleNs = 300 * nsPerSecond;

namespace
{
struct ShareState {
    bool isReady = false, isBeginning = false;
    bool isLost = false; // the manager may have missed that volumes were closed
};
} // namespace

static PkMutex mutex("agreement with library managers", LockRank::mounted);
static PkCondition changed;
static std::map<std::string, ShareState> states GUARDED_BY(mutex);
static std::uint64_t nextPollNs GUARDED_BY(mutex) = 0;
static PkWorker poller(mutex, changed);

bool shareIsReady(const std::string& library)
{
    const Locked lock(mutex);
    return states[library].isReady;
}

bool shareIsAway(const std::string& library)
{
    const Locked lock(mutex);
    return !states[library].isReady && !states[library].isBeginning;
}

void shareNoteManagerLost(const std::string& library)
{
    const Locked lock(mutex);
    states[library].isReady = false;
    states[library].isLost = true;
}

void shareSynchronizeSoon(const std::string& library)
{
    shareNoteManagerLost(library);
    const Locked lock(mutex);
    nextPollNs = 0;
    changed.broadcast();
}

// ---- Confirming ----------------------------------------------------------------------------------------------------

static std::pair<std::string, std::string> inUse(const ShareMountPoint& mountPoint) // drive and volume
{
    const Locked lock(shareMutex);
    for (const auto& [key, one] : shareVolumes)
        if (one.mountPoint.get() == &mountPoint) return {one.drive, key.second};
    return {};
}

// Gives up a mount point that was not confirmed for a long time. The manager takes it back after 900 seconds or more.
static void giveUpIfOld(ShareMountPoint& mountPoint)
{
    static constexpr std::uint64_t longestNs = 750 * nsPerSecond;
    if (!mountPoint.isLost && clockMonotonicNs() - mountPoint.confirmedNs > longestNs) shareGiveUp(mountPoint);
}

// Confirms the mount point to the manager. False: the manager cannot be reached.
static bool confirm(SmServSess& manager, ShareMountPoint& mountPoint)
{
    const auto [drive, volume] = inUse(mountPoint);
    const std::uint64_t now = clockMonotonicNs();
    const int rc = smConfirmMountPoint(manager, mountPoint.devClass, mountPoint.token, drive, volume);
    if (!rc) mountPoint.confirmedNs = now;
    if (rc && !drive.empty()) outMountMsgf(SHARE_DRIVE_NOT_CONFIRMED, drive, mountPoint.library.name);
    if (rc == libShareUnknown) shareGiveUp(mountPoint);
    return rc != libShareLost;
}

static bool confirmAll(SmServSess& manager, const std::string& library)
{
    for (const ShareMountPointer& one : shareMountPoints(library))
        if (!one->isLost && !confirm(manager, *one)) return false;
    return true;
}

// ---- Agreeing ------------------------------------------------------------------------------------------------------

// Confirms this server's mount points, and lets the manager take back all other drives that it keeps for this server.
static bool agree(const Library& library)
{
    shareForgetIdleVolumes(library.name); // also while the manager is away: it may need the drives for RESTORE DB
    ShareManager manager(library);
    return manager && confirmAll(*manager, library.name) && smReleaseAllSharedDrives(*manager, library.name) == 0;
}

static bool agreeOnAll(const Library& library)
{
    static constexpr int most = 4;
    for (int tries = 0; tries < most && agree(library); tries++) {
        const Locked lock(mutex);
        ShareState& state = states[library.name];
        if (!std::exchange(state.isLost, false)) return state.isReady = true;
    }
    return false;
}

bool shareInitializeSharedLibrary(const Library& library)
{
    static constexpr int minutes = 5;
    shareNoticeRestarts();
    {
        const Locked lock(mutex);
        while (states[library.name].isBeginning) changed.wait(mutex);
        if (states[library.name].isReady) return true;
        states[library.name] = {.isBeginning = true};
    }
    const bool isReady = agreeOnAll(library);
    if (isReady)
        outMountMsgf(SHARE_LIB_READY, library.name);
    else
        outMountMsgf(SHARE_LIB_RETRY, library.name, minutes);
    {
        const Locked lock(mutex);
        states[library.name].isBeginning = false;
        changed.broadcast();
    }
    if (isReady) shareReleasePending();
    return isReady;
}

// ---- The thread ----------------------------------------------------------------------------------------------------

static void poll(const Library& library)
{
    if (!shareInitializeSharedLibrary(library)) return;
    ShareManager manager(library);
    if (manager && !confirmAll(*manager, library.name)) shareNoteManagerLost(library.name);
}

static void giveUpOldOnes()
{
    for (const LibraryPointer& library : mmsAllLibraries())
        for (const ShareMountPointer& one : shareMountPoints(library->name)) giveUpIfOld(*one);
}

static void pollAll()
{
    for (const LibraryPointer& library : mmsAllLibraries()) {
        MmsLibraryUse use;
        if (library->type == LibraryType::shared && use.take(library->name) == mmsOk) poll(*library);
    }
}

static bool isPollDue()
{
    const Locked lock(mutex);
    if (clockMonotonicNs() < nextPollNs) return false;
    nextPollNs = clockMonotonicNs() + cycleNs;
    return true;
}

// Does all work that is due, and returns when to look again.
static std::uint64_t work()
{
    static constexpr std::uint64_t soonNs = nsPerSecond / 2, laterNs = 30 * nsPerSecond;
    const bool isAwaited = shareEndUnwantedWaits();
    pvrReturnKept();
    giveUpOldOnes();
    if (isPollDue()) pollAll();
    return clockMonotonicNs() + (isAwaited ? soonNs : laterNs);
}

static int mmsLibraryPollingThread()
{
    const Locked lock(mutex);
    while (!poller.mustEnd()) {
        std::uint64_t wakesAt = 0;
        {
            const Unlocked unlocked(mutex);
            wakesAt = work();
        }
        if (!poller.mustEnd()) (void)changed.waitUntil(mutex, std::min(wakesAt, nextPollNs));
    }
    return 0;
}

void shareWakePolling()
{
    const Locked lock(mutex);
    changed.broadcast();
}

int mmsStartPolling()
{
    const Locked lock(mutex);
    nextPollNs = 0;
    states.clear();
    return poller.start("MmsLibraryPollingThread", mmsLibraryPollingThread);
}

void mmsHaltPolling()
{
    poller.halt();
    shareEndIdleSessions();
}
