// The volumes in drives, and the thread that dismounts those that were not used for a while.
#include "device/mms/mmsmounted.h"
#include "db/tmwaits.h"

#include <list>

#include "device/mms/mms_private.h"
#include "device/mms/mmsinventory.h"
#include "device/mms/mmsrobot.h"
#include "device/pvr.h"
#include "device/pvrmanager.h"
#include "device/pvropen.h"
#include "device/tape/pvrtape.h"
#include "kernel/serverstate.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/mutex.h"
#include "session/session.h"

namespace
{
// Keeps the list of volumes in this server's drives and decides when each one leaves.
// mmsUseVolume() joins an entry, or adds one and mounts it; the drive pointer that it hands out
// calls leave() when its last copy goes, and without users the volume is idle. From then on the
// idle thread, a caller that needs a drive or a mount point, or the halt may dismount it. A second
// thread does queued work. The mutex is released during mounts and dismounts; isMoving then keeps
// others off the entry, and code must check an entry again after each such gap.
struct Mounted {
    std::string volume{}; // empty: a scratch volume that is not chosen yet
    DevClassPointer devClass{};
    MmsDrive drive{};
    bool writes = false, staysAfterUse = true;
    bool isResting = false; // the library's manager may take the volume out
    bool isMoving = true;
    int users = 1;
    std::optional<std::weak_ptr<SmSession>> session{}; // the volume stays longer for this client of a storage agent
    std::uint64_t number = 0;                          // identifies the mount
    std::uint64_t idleSinceNs = 0;
    std::uint64_t neededUntilNs = 0; // until then a new scratch volume stays
};
using MountedPointer = std::shared_ptr<Mounted>;
} // namespace

static PkMutex mutex("mounted volumes", LockRank::mounted);
// One condition serves different waiters: both background threads and callers that wait until a
// volume has stopped moving. It is therefore broadcast, as waking a single waiter could wake the
// wrong one.
static PkCondition changed;
static std::list<MountedPointer> mounted GUARDED_BY(mutex);
// Raised before it is given out, so the first mount gets 1 and 0 stays free for "in no drive".
static std::uint64_t mounts GUARDED_BY(mutex);
static std::list<std::function<void()>> later GUARDED_BY(mutex);
static bool halts GUARDED_BY(mutex);
// -1 means that the thread does not run, so the halt does not join it.
static ThreadIndex idleThread = -1, laterThread = -1;
static std::vector<ThreadIndex> starting; // threads that start libraries
// Each thread has its own copy; the two background threads set theirs as they begin.
thread_local bool mmsServesAll = false;

// ---- Dismounting ---------------------------------------------------------------------------------------------------

static void dismount(const MountedPointer& one) REQUIRES(mutex)
{
    // Set before the mutex is released: from here on nobody can join this entry or dismount it a
    // second time. Callers have made sure that it has no users.
    one->isMoving = true;
    {
        const Unlocked unlocked(mutex);
        one->drive.release();
    }
    // The entry stays listed until the drive is released, so it still counts against mount limits.
    // isMoving remains true in the removed entry, so a thread that still holds the pointer needs
    // find() to tell "gone" from "leaving".
    mounted.remove(one);
    changed.broadcast();
}

static MountedPointer find(const std::string& library, const std::string& volume) REQUIRES(mutex)
{
    for (const MountedPointer& one : mounted)
        if (one->volume == volume && one->devClass->library == library) return one;
    return nullptr;
}

static bool isIdle(const Mounted& one) { return !one.isMoving && !one.users; }
// Also true for a short time while rest() talks to the library's manager, after which the volume
// may stay after all.
static bool isLeaving(const Mounted& one) { return one.isMoving && !one.users; }
static bool canLeave(const Mounted& one) { return isIdle(one) && !pvrIsKept(*one.devClass, one.volume); }

std::uint32_t mmsLongestRetention(const std::string& library)
{
    static constexpr std::uint32_t forExternalManager = 1;
    const LibraryPointer known = mmsFindLibDesc(library);
    // Only an external library that has the setting at 0 is limited to one minute. If it is not
    // set, it counts as 1, and the class's own retention applies in full.
    const bool isLimited = known && known->type == LibraryType::external && !known->obeysMountRetention.value_or(1);
    return isLimited ? forExternalManager : UINT32_MAX;
}

// The minutes that the volume stays after its use. The class and the drive may have been changed since the mount.
static std::uint32_t retentionOf(const Mounted& one)
{
    static constexpr std::uint32_t forSession = 60, whileKept = 2;
    const Drive& drive = one.drive.definition();
    const DevClassPointer devClass = pvrFindDevClass(one.devClass->id);
    DriveView view;
    const bool isUsable = mmsFindDriveDesc(drive.library, drive.name, view) && view.drive->isOnline &&
                          view.health == DriveHealth::works && !mmsNeedsCleaning(drive);
    // 0 lets the volume go at once: its user wanted that, the drive is offline, broken or dirty,
    // or the class no longer exists.
    if (!one.staysAfterUse || !isUsable || !devClass) return 0;
    // An example: the class says 5 minutes. With a living session the result is 60, for a kept
    // volume 5, as that is more than 2. In a library limited to one minute the last step reduces
    // each of these to 1.
    const std::uint32_t least = one.session && !one.session->expired() ? forSession
                                : pvrIsKept(*one.devClass, one.volume) ? whileKept
                                                                       : 0;
    return std::min(std::max(devClass->mountRetentionMinutes, least), mmsLongestRetention(drive.library));
}

// Tells the library manager that the volume is idle, or dismounts it if it does not stay: the user's next volume needs
// the mount point. True: the mutex was released meanwhile.
static bool rest(const MountedPointer& one) REQUIRES(mutex)
{
    const auto tell = mmsTypeOf(one->devClass->library).rest;
    // Nothing to do for library types without such a function, for volumes in use or on the move,
    // for those the manager already knows of, and for new scratch volumes that still have to be
    // opened.
    if (!tell || !isIdle(*one) || one->isResting || one->neededUntilNs > clockMonotonicNs()) return false;
    // Keeps new users away while the manager is told without the mutex; they wait in findOrAdd()
    // until this is false again.
    one->isMoving = true;
    bool isTold = false;
    if (const std::uint32_t retention = retentionOf(*one)) {
        const Unlocked unlocked(mutex);
        isTold = tell(one->drive, one->volume, retention);
    }
    // Reached with a retention of 0, or when the manager did not take the volume over. In both
    // cases nobody else would take it out.
    if (!isTold) return dismount(one), true;
    one->isResting = true;
    one->isMoving = false;
    changed.broadcast();
    return true;
}

static std::uint64_t leavesAtNs(const Mounted& one)
{
    // A volume in a drive that does not work is due at once. Otherwise the later time counts: idle
    // since minute 10 with a retention of 5 gives minute 15, unless a new scratch volume is needed
    // for longer.
    return one.drive.works() ? std::max(one.idleSinceNs + retentionOf(one) * nsPerMinute, one.neededUntilNs) : 0;
}

// Whether the volume's library carries out requests.
static bool answers(const Mounted& one) REQUIRES(mutex)
{
    // The library may take long to answer. The caller must therefore check again that the volume
    // is idle.
    const Unlocked unlocked(mutex);
    const std::unique_ptr<MmsRobot> robot = mmsRobotOf(one.devClass->library);
    return !robot || robot->answers(one.devClass->library, true);
}

// Dismounts volumes whose retention has ended. Returns when to look again.
static std::uint64_t dismountUnused() REQUIRES(mutex)
{
    const std::uint64_t now = clockMonotonicNs();
    std::uint64_t next = now + nsPerMinute;
    // Works on a copy, since the mutex is released in the loop and others may add or remove
    // entries. The shared pointers keep removed entries valid.
    for (const MountedPointer& one : std::list(mounted)) {
        if (rest(one)) next = now; // other volumes may have become idle meanwhile
        const bool isLeft = one->session && one->session->expired();
        // A volume handed to the manager is left to it, unless the client's session has ended or
        // the retention has become 0, for example because the drive went offline.
        if (!canLeave(*one) || (one->isResting && !isLeft && retentionOf(*one))) continue;
        const std::uint64_t leavesAt = leavesAtNs(*one);
        if (leavesAt > now) {
            next = std::min(next, leavesAt);
            continue;
        }
        if (!answers(*one) || !isIdle(*one)) continue; // it stays in its drive, or others have taken it meanwhile
        // The message is only for volumes whose retention ran out; those with a retention of 0 go
        // without one.
        if (const std::uint32_t minutes = retentionOf(*one)) {
            const Unlocked unlocked(mutex);
            outMsgf(OPER_IDLE_DISMOUNT, one->volume, static_cast<int>(minutes));
        }
        // Checked once more, because a user may have joined while the message was written.
        if (isIdle(*one)) dismount(one);
        next = now;
    }
    return next;
}

static int watchIdle()
{
    mmsServesAll = true;
    const Locked lock(mutex);
    while (!halts) {
        const std::uint64_t next = dismountUnused();
        // dismountUnused() releases the mutex, so the halt may have set the flag and sent its
        // broadcast before this wait; without the check the thread would sleep on. Any broadcast
        // also wakes it early, to work out the next time anew.
        if (!halts) (void)changed.waitUntil(mutex, next);
    }
    return 0;
}

// ---- Work in the background ----------------------------------------------------------------------------------------

static void workLater() REQUIRES(mutex)
{
    while (!later.empty()) {
        const std::function<void()> work = std::move(later.front());
        // Taken off the list before the mutex is released, as the work may itself call
        // mmsDoLater() and change the list.
        later.pop_front();
        const Unlocked unlocked(mutex);
        work();
    }
}

void mmsDoLater(std::function<void()> work)
{
    const Locked lock(mutex);
    later.push_back(std::move(work));
    changed.broadcast();
}

// Does long work, so that dismounts do not wait for it.
static int serveLater()
{
    static constexpr std::uint64_t dayNs = 24 * 60 * nsPerMinute;
    std::uint64_t agesAtNs = clockMonotonicNs() + dayNs;
    mmsServesAll = true;
    const Locked lock(mutex);
    while (!halts) {
        if (clockMonotonicNs() > agesAtNs) {
            // Adds a day to the planned time, not to the present one, so delays do not add up.
            agesAtNs += dayNs;
            later.push_back(mmsAgeSwapPriorities);
        }
        workLater();
        {
            const Unlocked unlocked(mutex);
            pvrMgrMpPoll();
        }
        // Work may have been queued during the poll, when its broadcast found nobody waiting. The
        // division turns nanoseconds into milliseconds: 60,000, one minute.
        if (!halts && later.empty()) (void)changed.waitFor(mutex, nsPerMinute / 1'000'000);
    }
    return 0;
}

MmsRc mmsDismountIdleVolume(const std::string& library, const std::string& volume)
{
    const Locked lock(mutex);
    if (const MountedPointer one = find(library, volume)) {
        while (isLeaving(*one) && find(library, volume) == one) changed.wait(mutex);
        // Either the volume is still being mounted for its first user, or someone joined it during
        // the wait.
        if (one->users) return mmsVolumeInUse;
        // If isMoving is still set here, another thread has finished the dismount during the wait,
        // which is just as good.
        if (!one->isMoving) dismount(one);
        return mmsOk;
    }
    // No entry here has the volume, so it can only be lent out; the mutex is not held while it is
    // asked back.
    const Unlocked unlocked(mutex);
    return pvrTakeBackVolume(library, volume);
}

// Of these volumes, the one that has been idle longest.
template <typename Is> static MountedPointer findIdle(Is is) REQUIRES(mutex)
{
    const std::uint64_t now = clockMonotonicNs();
    MountedPointer oldest;
    for (const MountedPointer& one : mounted)
        if (canLeave(*one) && one->neededUntilNs < now && is(*one) &&
            (!oldest || one->idleSinceNs < oldest->idleSinceNs))
            oldest = one;
    return oldest;
}

template <typename Is> static bool dismountIdle(Is is)
{
    const Locked lock(mutex);
    // Choice and dismount happen under the same lock, so nobody can take the volume in between.
    const MountedPointer idle = findIdle(is);
    if (idle) dismount(idle);
    return idle != nullptr;
}

bool mmsFreeIdleDrive(const std::string& library, const std::set<std::string>* among)
{
    const auto fits = [&](const Mounted& one) {
        return one.devClass->library == library && (!among || among->contains(one.volume));
    };
    // Volumes idle here go first; only if none fits is a lent drive asked back.
    return dismountIdle(fits) || pvrTakeBackDrive(library, among);
}

template <typename Is> static std::size_t count(Is is)
{
    const Locked lock(mutex);
    const auto isCounted = [&](const MountedPointer& one) { return is(*one->devClass); };
    return static_cast<std::size_t>(std::count_if(mounted.begin(), mounted.end(), isCounted));
}

void mmsMakeRoom(const DevClass& devClass)
{
    static constexpr std::uint32_t lookAgainMs = 100;
    const std::string& library = devClass.library;
    const LibraryPointer known = mmsFindLibDesc(library);
    const bool isExternal = known && known->type == LibraryType::external; // there it is the number of drives
    const auto counts = [&](const DevClass& one) {
        return isExternal ? one.library == library : one.id == devClass.id;
    };
    const auto isLeaving = [&](const MmsMounted& one) { return counts(*one.devClass) && one.use == MmsUse::leaving; };
    // Entries count from the moment they are added, before their mount. With a limit of 2, two
    // volumes in drives and a third on its way make 3, so one idle volume has to go.
    while (count(counts) + (isExternal ? pvrCountLentDrives(library) : 0) > devClass.mountLimit) {
        if (dismountIdle([&](const Mounted& one) { return counts(*one.devClass); })) continue;
        if (isExternal && pvrTakeBackDrive(library)) continue;
        const std::vector<MmsMounted> all = mmsListMounted();
        // With no volume on its way out, waiting would not lower the count. Otherwise it is
        // counted again after a short pause.
        if (std::none_of(all.begin(), all.end(), isLeaving)) return; // all others are in use
        if (tmIsUnwanted() || pkDelayThread(lookAgainMs)) return;
    }
}

// ---- Using ---------------------------------------------------------------------------------------------------------

static void leave(const MountedPointer& one)
{
    // Queued before the lock below, since mmsDoLater() takes the same mutex. The lambda has its
    // own copy of the device name, as the entry may be gone when it runs.
    mmsDoLater([device = one->drive.device()] { pvrTellTapeUse(device); }); // the drive may need cleaning now
    const Locked lock(mutex);
    if (--one->users) return;
    one->idleSinceNs = clockMonotonicNs();
    rest(one);
    // Needed even if rest() did nothing: the idle thread must learn of the new idle volume to work
    // out when it leaves.
    changed.broadcast();
}

// Whether the volume can be used again: people can take it out at any time, and drives can lose their power.
static bool isStillThere(const Mounted& one)
{
    if (!one.drive.works()) return false;
    // Files have no label to compare; a working drive is enough.
    if (one.devClass->type == DeviceType::file) return true;
    const PvrTypeRow& type = *pvrTypeOf(*one.devClass);
    std::string label;
    if (type.readLabel(one.drive.device(), label) == pvrOk && label == one.volume) return true;
    // Reported only if another label was read. An empty one shows merely that reading failed or
    // found nothing.
    if (!label.empty()) outMsgf(VOLUME_SWITCHED, type.name, one.volume, mmsGetDriveName(one.drive.definition()), label);
    return false;
}

// Adds a user to the volume, or a new entry for a volume that is in no drive. Null: the work was cancelled.
static MountedPointer findOrAdd(const MmsMount& mount) REQUIRES(mutex)
{
    static constexpr std::uint32_t lookAgainMs = 500;
    // A request for a scratch volume has no name yet, so it skips the search and gets an entry of
    // its own.
    while (const MountedPointer found = mount.volume.empty() ? nullptr : find(mount.devClass->library, mount.volume)) {
        if (!found->isMoving) {
            found->users++;
            // The manager may have taken a resting volume out. Joining one therefore marks it as
            // moving again, and mmsUseVolume() mounts it as if it were new.
            found->isMoving = std::exchange(found->isResting, false);
            return found;
        }
        (void)changed.waitFor(mutex, lookAgainMs);
        const Unlocked unlocked(mutex);
        if (tmIsUnwanted()) return nullptr;
    }
    // The defaults give the entry one user and isMoving, so others that want this volume wait for
    // this mount instead of starting a second one.
    mounted.push_back(std::make_shared<Mounted>(Mounted{.volume = mount.volume, .devClass = mount.devClass}));
    return mounted.back();
}

static MmsRc fill(MmsMount& mount, const MountedPointer& place)
{
    static constexpr std::uint64_t openedWithinNs = nsPerMinute;
    // Noted before the mount, which can put the name of the chosen volume into the request.
    const bool isScratch = mount.volume.empty();
    const MmsRc rc = mmsMountVolume(mount, place->drive);
    const Locked lock(mutex);
    if (rc) {
        // Waiting threads then no longer find the entry and try the mount themselves.
        mounted.remove(place);
    } else {
        place->volume = mount.volume;
        place->number = ++mounts;
        place->isMoving = false;
        // Gives the client a minute to open its new volume: released after 10 seconds, it still
        // stays 50 more, whatever its class says.
        if (isScratch) place->neededUntilNs = clockMonotonicNs() + openedWithinNs;
    }
    changed.broadcast();
    return rc;
}

MmsRc mmsUseVolume(MmsMount& mount, bool staysAfterUse, std::shared_ptr<MmsDrive>& drive)
{
    for (;;) {
        MountedPointer one;
        bool isNew = false;
        {
            const Locked lock(mutex);
            one = findOrAdd(mount);
            if (!one) return mmsCancelled;
            isNew = one->isMoving;
        }
        if (isNew)
            if (const MmsRc rc = fill(mount, one)) return rc;
        // Points into the entry and holds it through the deleter, so the drive stays valid as long
        // as any copy exists. The last copy to go calls leave(), which takes the mutex and so must
        // not run while it is held.
        drive = std::shared_ptr<MmsDrive>(&one->drive, [one](MmsDrive*) { leave(one); });
        if (isNew || isStillThere(*one)) {
            const bool isKept = isStorageAgent() && mount.writes && pvrKeepsForSession();
            const Session session = isKept ? smFindSession(pkGetThreadContext().session) : nullptr;
            const Locked lock(mutex);
            if (session) one->session = session;
            one->writes |= mount.writes;
            one->staysAfterUse = staysAfterUse;
            // A second use shows that the scratch volume was opened, so its extra minute ends.
            if (!isNew || !staysAfterUse) one->neededUntilNs = 0;
            return mmsOk;
        }
        // Gives up this user first, as the dismount below refuses volumes in use. If others still
        // use the volume, the call fails; otherwise the loop mounts it afresh.
        drive.reset();
        if (mmsDismountIdleVolume(mount.devClass->library, mount.volume) == mmsVolumeInUse) return mmsFailed;
    }
}

// ---- Displays ------------------------------------------------------------------------------------------------------

std::vector<MmsMounted> mmsListMounted()
{
    std::vector<MmsMounted> all = pvrListLentVolumes();
    const Locked lock(mutex);
    for (const MountedPointer& one : mounted)
        if (!one->users)
            all.push_back({one->devClass, one->volume, one->writes, one->isMoving ? MmsUse::leaving : MmsUse::idle});
    return all;
}

std::string mmsDeviceOf(const std::string& library, const std::string& volume)
{
    const Locked lock(mutex);
    const MountedPointer one = find(library, volume);
    // While the volume moves, its drive is not settled, so it counts as being in none.
    return one && !one->isMoving ? one->drive.device() : std::string();
}

std::uint64_t mmsMountOf(const std::string& library, const std::string& volume)
{
    const Locked lock(mutex);
    const MountedPointer one = find(library, volume);
    return one && !one->isMoving ? one->number : 0;
}

// ---- Start and halt ------------------------------------------------------------------------------------------------

static void startLibraries()
{
    for (const LibraryPointer& library : mmsAllLibraries()) {
        const auto start = mmsTypeOf(library->type).start;
        ThreadIndex one = -1;
        const auto work = [start, name = library->name] {
            start(name);
            return 0;
        };
        // Each library gets its own thread, so a slow one does not hold up the others. The lambda
        // copies the name because it outlives this loop.
        if (start && pkCreateThread("InitThread", work, &one) == 0) starting.push_back(one);
    }
}

int mmsStartMounted()
{
    {
        const Locked lock(mutex);
        // Must come before the threads start, or after an earlier halt they would end at once.
        halts = false;
    }
    pvrMgrResume(); // first, so that no other work gets the drives that clients use
    if (const int rc = mmsStartWatch()) return rc;
    startLibraries();
    if (const int rc = pkCreateThread("PvrIdleThread", watchIdle, &idleThread)) return rc;
    return pkCreateThread("PvrLaterThread", serveLater, &laterThread);
}

void mmsHaltMounted()
{
    {
        const Locked lock(mutex);
        halts = true;
        changed.broadcast();
    }
    // The threads are joined before the remaining work is done and the volumes are dismounted, so
    // that none of them changes the list at the same time.
    for (const ThreadIndex one : std::exchange(starting, {})) (void)pkJoinThread(one);
    mmsHaltWatch();
    for (ThreadIndex* const one : {&idleThread, &laterThread})
        if (*one >= 0) (void)pkJoinThread(std::exchange(*one, -1));
    const Locked lock(mutex);
    // Does what the second thread left in the queue when it saw the halt.
    workLater();
    {
        const Unlocked unlocked(mutex);
        pvrMgrHalt();
    }
    // A copy again, as dismount() changes the list. Volumes in use stay where they are.
    for (const MountedPointer& one : std::list(mounted))
        if (isIdle(*one)) dismount(one);
    const Unlocked unlocked(mutex);
    mmsHaltPolling();
}
