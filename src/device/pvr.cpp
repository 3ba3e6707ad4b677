// Mount points, and the table of device types.
#include "device/pvr.h"

#include <algorithm>
#include <list>
#include <map>

#include "db/tmwaits.h"
#include "device/centera/pvrcentera.h"
#include "device/mms/mmsmounted.h"
#include "device/optical/pvroptical.h"
#include "device/pvrfile.h"
#include "device/pvropen.h"
#include "device/tape/pvrtape.h"
#include "kernel/options.h"
#include "kernel/serverstate.h"
#include "messages/device.h"
#include "messages/storage.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/mutex.h"
#include "process/process.h"
#include "session/smcancel.h"

namespace
{
// `inUse` is a list because PvrMountPoint objects point at its elements, which must not move when
// others come and go. `waiting` points at objects that belong to the waiting threads, so each must
// be taken out before its thread leaves waitForTurn().
struct MountPoints {
    std::list<PvrMount> inUse;
    std::vector<const struct Waiting*> waiting; // by rank, then by arrival
};
struct Need {
    DevClassPointer devClass;
    std::size_t count = 0;
};
using Needs = std::map<std::uint32_t, Need>; // by class id
struct Waiting {
    Needs needs{};
    PvrRank rank;
    ThreadContext user;
    const void* keeper;
    MediaNote* note;             // shows the wait in displays; can be null
    bool findsItsVolume = false; // the volume is already in a drive
    bool mustGoOn = false;       // the user cannot give back a mount point for which others may wait
};
using Reservations = std::vector<std::shared_ptr<void>>; // to be released without holding the mutex
} // namespace

// Guards the table of mount points. Several functions that need it held let it go for a while with
// Unlocked, so whatever was read from the table before such a call may be out of date after it.
static PkMutex mutex("&PVRV->mutex", LockRank::mountPoints);
// Signalled when mount points are kept or released and when a waiter leaves the queues. Other
// changes are noticed because waiters look again after 500 ms at the latest.
static PkCondition changed;
static std::map<std::uint32_t, MountPoints> mountPoints GUARDED_BY(mutex); // by class id

// Built once, at the first call. The order counts: searches take the first row that fits.
static std::span<const PvrTypeRow* const> types()
{
    static const std::vector<const PvrTypeRow*> rows = [] {
        std::vector<const PvrTypeRow*> made = {&pvrFileType, &pvrServerType, &pvrCenteraType};
        for (const PvrTypeRow& row : pvrTapeTypes()) made.push_back(&row);
        for (const PvrTypeRow& row : pvrOpticalTypes()) made.push_back(&row);
        made.push_back(&pvrFilerType());
        made.push_back(&pvrRemovableFileType);
        return made;
    }();
    return rows;
}

// Whether the class has FILE volumes in a library that another server manages.
static bool isSharedFile(const DevClass& devClass)
{
    if (devClass.type != DeviceType::file || !pvrUsesLibrary(devClass)) return false;
    const LibraryPointer library = mmsFindLibDesc(devClass.library);
    return library && library->type == LibraryType::shared;
}

const PvrTypeRow* pvrTypeOf(const DevClass& devClass)
{
    if (isSharedFile(devClass)) return &pvrSharedFileType;
    for (const PvrTypeRow* const row : types())
        if (row->type == devClass.type) return row;
    return nullptr;
}

DeviceType pvrFindDeviceType(const std::string& device, const DeviceIdentity& found)
{
    for (const PvrTypeRow* const row : types())
        if (const DeviceType type = row->identify ? row->identify(device, found) : DeviceType::none;
            type != DeviceType::none)
            return type;
    return DeviceType::none;
}

bool pvrUsesLibrary(const DevClass& devClass)
{
    return !devClass.library.empty() && (devClass.type != DeviceType::file || devClass.isShared);
}

// ---- Mount points --------------------------------------------------------------------------------------------------

static std::uint32_t limitOf(const DevClass& devClass)
{
    // The class is looked up anew because its limit may have changed since the caller got it. If
    // it is no longer found, the old limit goes on to count.
    const DevClassPointer now = pvrFindDevClass(devClass.id);
    const std::uint32_t limit = now ? now->mountLimit : devClass.mountLimit;
    return limit == pvrAllDrives ? UINT32_MAX : limit;
}

static bool isUnwanted() REQUIRES(mutex)
{
    const Unlocked unlocked(mutex);
    return tmIsUnwanted();
}

// The library, and the type of its drives that take the class's volumes: volumes of two types can need the same drives.
using DriveKind = std::pair<std::string, DeviceType>;
static DriveKind kindOf(const DevClass& one) { return {one.library, mmsDriveTypeFor(one.library, one.type)}; }

// Whether the libraries have enough drives; with `areFree`, enough free ones.
static bool hasDrives(const Needs& needs, bool areFree) REQUIRES(mutex)
{
    std::map<DriveKind, std::size_t> wanted;
    for (const auto& [id, need] : needs)
        if (pvrUsesLibrary(*need.devClass)) wanted[kindOf(*need.devClass)] += need.count;
    for (auto& [kind, count] : wanted) {
        const std::size_t drives = mmsCountAvailableDrives(kind.first, kind.second, areFree ? count : SIZE_MAX);
        // What is in use is added to what is wanted. If 4 drives were counted and 3 mount points
        // of this kind are in use, one more gives 4 and fits; two more give 5 and do not. Mount
        // points kept for a user count as well.
        for (const auto& [id, points] : mountPoints)
            for (const PvrMount& one : points.inUse)
                if (areFree && kindOf(*one.devClass) == kind) count++;
        if (count > drives) return false;
    }
    return true;
}

// Looks at the request alone, not at what is in use. Three mount points of a class with a limit of
// two could never be had, so take() refuses them instead of waiting.
static bool isWithinLimits(const Needs& needs)
{
    return std::all_of(needs.begin(), needs.end(),
                       [](const auto& one) { return one.second.count <= limitOf(*one.second.devClass); });
}

// Finds out whether waiting can help at all: it fails only if the libraries have too few drives
// even without regard to those in use. The mutex is let go while the messages are made.
static PvrRc checkDrives(const Needs& needs) REQUIRES(mutex)
{
    if (hasDrives(needs, false)) return pvrOk;
    const Unlocked unlocked(mutex);
    for (const auto& [id, need] : needs) {
        const DevClass& one = *need.devClass;
        const PvrTypeRow* const type = pvrTypeOf(one);
        if (!type || !pvrUsesLibrary(one)) continue;
        const std::vector<DriveView> drives = mmsListDrives(one.library);
        if (std::any_of(drives.begin(), drives.end(), [&one](const DriveView& view) {
                return mmsShareDrives(one.library, static_cast<DeviceType>(view.drive->deviceType), one.type);
            }))
            outMsgf(MMS_NO_PROPER_DRIVES_AVAILABLE_FORMAT, "R/W", type->name, one.library);
        else
            outTextLogf(procListener(), MMS_NO_DEVTYPE_DRIVES_AVAILABLE, type->name, one.library);
    }
    return pvrNoMountPoint;
}

// Tells whether both could be open at once if nothing else were in use. With the same id twice,
// the count of that class becomes 2.
bool pvrMayOpenBoth(std::uint32_t classId, std::uint32_t otherId)
{
    Needs needs;
    for (const std::uint32_t id : {classId, otherId}) {
        const DevClassPointer devClass = pvrFindDevClass(id);
        if (!devClass || !pvrTypeOf(*devClass)) continue; // the class DISK needs no mount point
        needs[id].devClass = devClass;
        needs[id].count++;
    }
    const Locked lock(mutex);
    return isWithinLimits(needs) && hasDrives(needs, false);
}

// ---- Priorities ----------------------------------------------------------------------------------------------------

PvrRank pvrRankOf(PvrMode mode, const ThreadContext& user)
{
    if (user.process) return PvrRank::process;
    return mode == PvrMode::read ? PvrRank::restore : PvrRank::store;
}

// Lower ranks are the more important ones. Normally ranks up to restore may end stores and the
// ranks behind them; options.noPreempt moves that limit to stream. A restore is never the one to
// be ended, since `has` must be at least store.
bool pvrMayEnd(PvrRank wants, PvrRank has)
{
    const PvrRank least = options.noPreempt ? PvrRank::stream : PvrRank::restore;
    return wants <= least && has >= PvrRank::store;
}

// True means that the holder is ending or already gone, not that its mount point is free yet;
// waiters have to look for that themselves.
bool pvrEnd(const ThreadContext& holder, const std::string& volume)
{
    if (!holder.process) {
        const Session session = holder.session ? smFindSession(holder.session) : nullptr;
        return session && smPreemptSession(*session, volume) == 0;
    }
    if (!procIsActive(holder.process)) return true;
    if (procInterruptProcess(holder.process) != procOk) return false;
    const int number = static_cast<int>(holder.process);
    volume.empty() ? outMsgf(SS_MOUNTPOINT_PREEMPT, number) : outMsgf(SS_VOLUME_PREEMPT, volume, number);
    return true;
}

// Finds the place behind all waiters of the same rank: with ranks 1, 2, 2, 3, a new 2 goes in
// front of the 3.
static auto turnIn(MountPoints& points, PvrRank rank) REQUIRES(mutex)
{
    return std::find_if(points.waiting.begin(), points.waiting.end(),
                        [rank](const Waiting* one) { return one->rank > rank; });
}

// Whether the mount point's class, or its kind of drive, is needed.
static bool isNeededFor(const PvrMount& one, const Needs& needs)
{
    return std::any_of(needs.begin(), needs.end(), [&one](const auto& need) {
        const DevClass& wanted = *need.second.devClass;
        return need.first == one.devClass->id || (pvrUsesLibrary(wanted) && kindOf(wanted) == kindOf(*one.devClass));
    });
}

static bool isEnding(const PvrMount& one)
{
    const ThreadContext& user = one.user;
    if (one.endUser) return one.isAsked;
    if (user.process) return !procIsActive(user.process);
    const Session session = user.session ? smFindSession(user.session) : nullptr;
    return session && smHasEnded(*session);
}

// `one` is a copy made by makeRoom(), so the mark is put on the original, found by the number from
// lend(). The user is asked before the mutex is taken.
static bool endElsewhere(const PvrMount& one)
{
    if (!one.endUser()) return false;
    const Locked lock(mutex);
    for (PvrMount& mount : mountPoints[one.devClass->id].inUse)
        if (mount.number == one.number) mount.isAsked = true;
    return true;
}

// For each waiting user that may end others, ends a less important user.
static void makeRoom(const Waiting& me) REQUIRES(mutex)
{
    std::vector<PvrMount> holders;
    std::size_t missing = 0;
    for (const auto& [id, points] : mountPoints)
        for (const PvrMount& one : points.inUse)
            if (isNeededFor(one, me.needs) && pvrMayEnd(me.rank, one.rank)) holders.push_back(one);
    if (holders.empty()) return;
    // Counts the waiters for these classes that are important enough to end others; that many
    // users are to be ended.
    for (const auto& [id, need] : me.needs)
        for (const Waiting* const one : mountPoints[id].waiting)
            if (pvrMayEnd(one->rank, PvrRank::process)) missing++;
    const Unlocked unlocked(mutex);
    // Users that are already ending come first, then the least important. Of a running store, a
    // running process and an ending store, the order becomes ending store, process, store.
    std::stable_sort(holders.begin(), holders.end(), [](const PvrMount& a, const PvrMount& b) {
        return std::pair(isEnding(a), a.rank) > std::pair(isEnding(b), b.rank);
    });
    for (const PvrMount& one : holders) {
        if (!missing) return;
        // A lent mount point already asked for and a process that is no longer active reduce the
        // number without anything being done, so repeated rounds of waitForTurn() do not end ever
        // more users in their place.
        if (one.endUser ? one.isAsked || endElsewhere(one) : pvrEnd(one.user)) missing--;
    }
}

// ---- Mount points kept for their last user -------------------------------------------------------------------------

static thread_local const PvrKeep* keeper = nullptr;
// Objects nest within a thread: each remembers the one before it, and the destructor brings that
// back.
PvrKeep::PvrKeep(bool writesToTheEnd) : writesToTheEnd(writesToTheEnd), before(std::exchange(keeper, this)) {}
PvrKeep::~PvrKeep()
{
    // Comes before `keeper` is set back, since giveUp() releases what is kept under the current
    // one.
    giveUp();
    keeper = before;
}

// Takes the kept mount points chosen by `is` out of the table. Their reservations are handed to
// the caller, who lets them go after the mutex. A mount point without a reservation adds a null
// entry, so the size of the result tells how many were released.
template <typename Is> static Reservations giveUpKept(Is is) REQUIRES(mutex)
{
    Reservations ended;
    for (auto& [id, points] : mountPoints)
        points.inUse.remove_if([&](PvrMount& one) {
            if (!one.keeper || !is(one)) return false;
            ended.push_back(std::move(one.reservation));
            return true;
        });
    if (!ended.empty()) changed.broadcast();
    return ended;
}

template <typename Is> static bool endKept(Is is)
{
    Reservations ended;
    {
        const Locked lock(mutex);
        ended = giveUpKept(is);
    }
    mmsDoLater([] {}); // wakes the thread that dismounts idle volumes
    return !ended.empty();
}

bool PvrKeep::giveUp()
{
    return keeper && endKept([](const PvrMount& one) { return one.keeper == keeper; });
}

bool pvrReleaseKept(const ThreadContext& user, const std::string& devClass)
{
    return endKept([&](const PvrMount& one) {
        return one.devClass->name == devClass && one.user.session == user.session && one.user.process == user.process;
    });
}

void pvrReturnKept()
{
    // Only mount points with a reservation are given back here when their time is over. The others
    // stay until somebody needs them or their keeper gives them up.
    endKept([now = clockMonotonicNs()](const PvrMount& one) { return one.reservation && one.keptUntilNs < now; });
}

static constexpr std::uint64_t keptNs = 120 * nsPerSecond, keptFromRestoresNs = 5 * nsPerSecond;

bool pvrKeepsForSession() { return keeper && keeper->writesToTheEnd; }

// Until when a returned mount point is kept for its user; 0: released at once. Each process gives its own back every
// ten minutes, so that others who wait have their turn.
static std::uint64_t keepUntilNs(const PvrMount& one)
{
    static constexpr std::int64_t longestSeconds = 600;
    const std::uint64_t now = clockMonotonicNs();
    const bool reads = one.mode == PvrMode::read;
    const bool isOver = one.rank == PvrRank::process && clockSeconds() > one.since + longestSeconds;
    if (!keeper || one.volume.empty() || isStorageAgent() || isOver) return 0;
    if (!pvrUsesLibrary(*one.devClass)) return reads ? now + nsPerSecond : 0;
    // A writer under a PvrKeep that writes to the end keeps its volume without a time limit;
    // others keep theirs for 120 seconds.
    return keeper->writesToTheEnd && !reads ? UINT64_MAX : now + keptNs;
}

bool pvrIsKept(const DevClass& devClass, const std::string& volume)
{
    const Locked lock(mutex);
    const std::list<PvrMount>& all = mountPoints[devClass.id].inUse;
    const std::uint64_t now = clockMonotonicNs();
    return std::any_of(all.begin(), all.end(),
                       [&](const PvrMount& one) { return one.volume == volume && one.keptUntilNs > now; });
}

// Whether an audit of the library comes first, as before stores and processes: these hold no drive while they wait.
// Restores do not wait for it, since a restore that has to wait ends others.
static bool isAfterAudit(PvrRank rank, const DevClass& devClass)
{
    return rank >= PvrRank::store && mmsIsAuditFirst(devClass.library);
}

// Takes back what this thread has kept, without queueing. The same volume fits best (2). Next (1)
// is one that was read if a volume is named, or one that was written if none is. Of equals, the
// first stays.
bool PvrMountPoint::takeKept(const DevClass& devClass, PvrRank rank, const std::string& volume)
{
    const auto fits = [&volume](const PvrMount& one) { // a process that copies needs the volume that it writes again
        return one.volume == volume ? 2 : (one.mode == PvrMode::read) != volume.empty() ? 1 : 0;
    };
    const Locked lock(mutex);
    for (PvrMount& one : mountPoints[devClass.id].inUse)
        if (keeper && one.keeper == keeper && (!mount || fits(one) > fits(*mount))) mount = &one;
    if (!mount) return false;
    mount->keeper = nullptr;
    if (mount->volume != volume) mount->volume.clear(); // until another one is mounted
    mount->rank = rank;
    return true;
}

// ---- Waiting -------------------------------------------------------------------------------------------------------

static bool isFirst(const Waiting& me, const MountPoints& points) REQUIRES(mutex)
{
    const auto& all = points.waiting;
    // The first waiter whose volume is in a drive stands for the front of the queue, else the one
    // at its head. `me` passes if it is that one, ranks strictly before it, or finds the queue
    // empty; take() also asks this before `me` has queued.
    auto first = std::find_if(all.begin(), all.end(), [](const Waiting* one) { return one->findsItsVolume; });
    if (first == all.end()) first = all.begin();
    return first == all.end() || *first == &me || (*first)->rank > me.rank;
}

static bool isInUseBy(const PvrMount& one, const ThreadContext& user) // those lent to library clients do not count
{
    return !one.keeper && !one.endUser && one.user.process == user.process &&
           (user.process || one.user.session == user.session);
}

static bool isItsVolumeThere(const Waiting& me) REQUIRES(mutex)
{
    if (!options.searchMountPointQueue || !me.note || me.note->volume().empty()) return false;
    const Unlocked unlocked(mutex);
    return std::any_of(me.needs.begin(), me.needs.end(), [&me](const auto& need) {
        return mmsMountOf(need.second.devClass->library, me.note->volume()) != 0;
    });
}

static bool hasRoom(const Waiting& me) REQUIRES(mutex)
{
    for (const auto& [id, need] : me.needs)
        if (mountPoints[id].inUse.size() + need.count > limitOf(*need.devClass)) return false;
    return hasDrives(me.needs, true);
}

// Whether the user can have its mount points now. If too few are free, releases unused ones that are kept.
static bool isTurnOf(const Waiting& me) REQUIRES(mutex)
{
    // mustGoOn passes by the queues and the audit, because others may be waiting for what this
    // user holds.
    for (const auto& [id, need] : me.needs)
        if (!me.mustGoOn && (isAfterAudit(me.rank, *need.devClass) || !isFirst(me, mountPoints[id]))) return false;
    if (hasRoom(me)) return true;
    // Lets a restore treat a mount point kept for 120 seconds as over after 5. Six seconds after
    // its return at time t, `over` is t + 6 + 115 = t + 121, which is past the end at t + 120.
    const std::uint64_t early = me.rank <= PvrRank::restore ? keptNs - keptFromRestoresNs : 0;
    const std::uint64_t over = clockMonotonicNs() + early;
    // Releases at most one mount point in each round. isOne lasts through the search because
    // giveUpKept() uses one and the same `is` for all lists.
    Reservations ended = giveUpKept([&, isOne = false](const PvrMount& one) mutable {
        const bool goes = !isOne && isNeededFor(one, me.needs) &&
                          (one.keeper == me.keeper || pvrMayEnd(me.rank, one.rank) || one.keptUntilNs < over);
        return goes && (isOne = true);
    });
    if (ended.empty()) return false;
    {
        const Unlocked unlocked(mutex);
        // The reservation must end without the mutex. The table may have changed meanwhile, so
        // everything is checked again; this stops at the latest when nothing more can be released.
        ended.clear();
    }
    return isTurnOf(me);
}

static void tellHolders(const Waiting& me) REQUIRES(mutex)
{
    std::vector<ThreadContext> holders;
    for (const auto& [id, points] : mountPoints)
        for (const PvrMount& one : points.inUse)
            if (isNeededFor(one, me.needs)) holders.push_back(one.user);
    if (me.note) me.note->tellHolders(std::move(holders));
}

// Waits for the mount points, in the queues of all wanted classes at once, so that no two users wait for each other.
static PvrRc waitForTurn(Waiting& me) REQUIRES(mutex)
{
    static constexpr std::uint32_t lookAgainMs = 500;
    // A user that already holds a mount point must not wait behind others who may want it. Users
    // with neither process nor session are left out, as they would all match each other.
    for (const auto& [id, points] : mountPoints)
        for (const PvrMount& one : points.inUse)
            me.mustGoOn |= (me.user.process || me.user.session) && isInUseBy(one, me.user);
    me.findsItsVolume = isItsVolumeThere(me);
    for (const auto& [id, need] : me.needs) {
        MountPoints& points = mountPoints[id];
        points.waiting.insert(turnIn(points, me.rank), &me);
    }
    PvrRc rc = pvrOk;
    while (!isTurnOf(me)) {
        makeRoom(me);
        if (isTurnOf(me)) break;
        tellHolders(me);
        (void)changed.waitFor(mutex, lookAgainMs);
        me.findsItsVolume = isItsVolumeThere(me);
        rc = isUnwanted() ? pvrCancelled : checkDrives(me.needs);
        if (rc) break;
    }
    // Done on success and failure alike, as `me` does not outlast the request. The broadcast lets
    // those move up who stood behind it.
    for (const auto& [id, need] : me.needs) std::erase(mountPoints[id].waiting, &me);
    changed.broadcast();
    return rc;
}

static PvrRc take(const std::vector<DevClassPointer>& classes, Waiting& me, bool waits, std::vector<PvrMount*>& taken)
{
    const Locked lock(mutex);
    if (!isTurnOf(me)) {
        if (!waits || !isWithinLimits(me.needs)) return pvrNoMountPoint;
        if (const PvrRc rc = checkDrives(me.needs)) return rc;
        if (const PvrRc rc = waitForTurn(me)) return rc;
    }
    // The mutex has been held since isTurnOf() last said yes, so nobody can have taken the room
    // meanwhile.
    for (const DevClassPointer& devClass : classes)
        taken.push_back(&mountPoints[devClass->id].inUse.emplace_back(
            PvrMount{.devClass = devClass, .rank = me.rank, .user = me.user, .since = clockSeconds()}));
    return pvrOk;
}

// ---- Reservations at library managers ------------------------------------------------------------------------------

using ByClass = std::map<std::uint32_t, Reservations>;

static PvrRc reserve(const Need& need, PvrRank rank, bool waits, ByClass& reservations)
{
    const LibraryPointer library = mmsFindLibDesc(need.devClass->library);
    const auto work = library ? mmsTypeOf(library->type).reserve : nullptr;
    if (!work) return pvrOk;
    const MmsRc rc =
        work(need.devClass, need.count, static_cast<std::uint32_t>(rank), waits, reservations[need.devClass->id]);
    return rc == mmsNoFreeDrive ? pvrNoMountPoint : rc == mmsCancelled ? pvrCancelled : rc ? pvrUnreachable : pvrOk;
}

// Reserves mount points at the managers of shared libraries. No reservation is held during a wait.
static PvrRc reserveElsewhere(const Needs& needs, PvrRank rank, bool waits, ByClass& reservations)
{
    std::vector<const Need*> order;
    for (const auto& [id, need] : needs)
        if (pvrUsesLibrary(*need.devClass)) order.push_back(&need);
    for (;;) {
        // Only the first in the order may wait, when nothing is held yet. If A is reserved but B
        // has no drive free, A is given back, B moves to the front, and the next round waits for B
        // and then tries A without waiting.
        reservations.clear();
        PvrRc rc = pvrOk;
        std::size_t i = 0;
        while (i < order.size() && !(rc = reserve(*order[i], rank, waits && i == 0, reservations))) i++;
        if (rc != pvrNoMountPoint || !waits || i == 0) return rc;
        std::swap(order[0], order[i]);
    }
}

static void put(const std::vector<PvrMount*>& taken, ByClass& reservations)
{
    const Locked lock(mutex);
    for (PvrMount* const one : taken) {
        Reservations& ofClass = reservations[one->devClass->id];
        if (ofClass.empty()) continue;
        one->reservation = std::move(ofClass.back());
        ofClass.pop_back();
    }
}

// Takes the mount points in this server first and then, without the mutex, makes the reservations
// at the library managers. acquired[i] belongs to classes[i]. After a failure `acquired` is empty.
PvrRc PvrMountPoint::acquireAll(const std::vector<DevClassPointer>& classes, PvrRank rank, bool waits,
                                std::vector<PvrMountPoint>& acquired, MediaNote* wait, bool mustGoOn)
{
    Waiting me{.rank = rank, .user = pkGetThreadContext(), .keeper = keeper, .note = wait, .mustGoOn = mustGoOn};
    for (const DevClassPointer& devClass : classes) {
        Need& need = me.needs[devClass->id];
        need.devClass = devClass;
        need.count++;
    }
    std::vector<PvrMount*> taken;
    acquired.clear();
    if (const PvrRc rc = take(classes, me, waits, taken)) return rc;
    acquired.resize(classes.size());
    for (std::size_t i = 0; i < taken.size(); i++) acquired[i].mount = taken[i];
    ByClass reservations;
    const PvrRc rc = reserveElsewhere(me.needs, rank, waits, reservations);
    if (rc)
        acquired.clear();
    else
        put(taken, reservations);
    return rc;
}

// Set while a PvrNoWait exists in the thread; pvrMayWait() then refuses and leaves a note in it.
// The destructor clears the pointer, so there must be only one at a time.
static thread_local PvrNoWait* noWait = nullptr;
PvrNoWait::PvrNoWait() { noWait = this; }
PvrNoWait::~PvrNoWait() { noWait = nullptr; }

PvrRc pvrMayWait(const Media& what)
{
    if (noWait) noWait->hasRefused = true;
    return noWait ? pvrNoMountPoint : pvrAskClient(what);
}

PvrRc PvrMountPoint::acquire(const DevClassPointer& devClass, PvrRank rank, bool waits, const std::string& volume,
                             const std::string& pool)
{
    // Comes first, as it can turn the present mount point into a kept one, which takeKept() may
    // then pick again.
    release();
    const bool isLast = isAfterAudit(rank, *devClass);
    if (!isLast && takeKept(*devClass, rank, volume)) return pvrOk;
    std::vector<PvrMountPoint> acquired;
    PvrRc rc = acquireAll({devClass}, rank, false, acquired);
    if (!rc) *this = std::move(acquired.front());
    if (rc != pvrNoMountPoint) return rc;
    Media what{MediaState::mountPointWait, pool, devClass->name};
    what.volume = volume;
    if (waits) rc = pvrMayWait(what);
    if (rc)
        return isLast && takeKept(*devClass, rank, volume) ? pvrOk : rc; // who may not wait goes on with what it has
    return PvrWait(what).takeUp(devClass, rank, *this);
}

void PvrMountPoint::tellVolume(const std::string& volume, PvrMode mode)
{
    const Locked lock(mutex);
    mount->volume = volume;
    mount->mode = mode;
    mount->keptUntilNs = keepUntilNs(*mount) ? UINT64_MAX : 0; // also while the user gives the drive back
}

// A new number for each loan, from 1 on, lets endElsewhere() find this mount point from a copy.
void PvrMountPoint::lend(std::function<bool()> endUser)
{
    static std::uint64_t last GUARDED_BY(mutex) = 0;
    const Locked lock(mutex);
    mount->endUser = std::move(endUser);
    mount->number = ++last;
}

void PvrMountPoint::release()
{
    if (!mount) return;
    std::shared_ptr<void> reservation; // released after the mutex
    const Locked lock(mutex);
    mount->keptUntilNs = keepUntilNs(*mount);
    // A kept mount point stays in inUse and counts against limits and drives until it is taken
    // back or given up.
    if (mount->keptUntilNs) {
        mount->keeper = keeper;
    } else {
        reservation = std::move(mount->reservation);
        mountPoints[mount->devClass->id].inUse.remove_if([this](const PvrMount& one) { return &one == mount; });
    }
    mount = nullptr;
    changed.broadcast();
}

PvrMountPoint& PvrMountPoint::operator=(PvrMountPoint&& other) noexcept
{
    if (this == &other) return *this;
    release();
    mount = std::exchange(other.mount, nullptr);
    if (mount) tellVolume({}, mount->mode); // until the next volume is mounted
    return *this;
}

std::vector<PvrMount> pvrListMounts()
{
    // Copies, so that callers can look through them without the mutex. Each shares in the
    // reservation, which ends only with its last holder.
    std::vector<PvrMount> all;
    const Locked lock(mutex);
    for (const auto& [id, points] : mountPoints) all.insert(all.end(), points.inUse.begin(), points.inUse.end());
    return all;
}

bool pvrHasOpen(const std::set<std::string>& volumes)
{
    const ThreadContext me = pkGetThreadContext();
    std::set<std::string> own;
    for (const PvrMount& one : pvrListMounts())
        if (isInUseBy(one, me) && !one.volume.empty()) own.insert(one.volume);
    // Sets are sorted, as std::includes requires. Without the first test, an empty set of volumes
    // would count as open.
    return !volumes.empty() && std::includes(own.begin(), own.end(), volumes.begin(), volumes.end());
}

std::vector<PvrWaiter> pvrListWaiters()
{
    std::vector<PvrWaiter> all;
    const Locked lock(mutex);
    for (const auto& [id, points] : mountPoints) {
        const DevClassPointer devClass = pvrFindDevClass(id);
        // Who waits for two classes is in both queues and is listed twice.
        for (const Waiting* const one : points.waiting)
            all.push_back({devClass ? devClass->name : "?", one->user, one->rank});
    }
    return all;
}
