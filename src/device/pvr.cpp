// Mount points, and the table of device types.
#include "device/pvr.h"

#include <algorithm>
#include <list>
#include <map>
#include <set>

#include "db/tmwaits.h"
#include "device/centera/pvrcentera.h"
#include "device/mms/mmsmounted.h"
#include "device/optical/pvroptical.h"
#include "device/tape/pvrtape.h"
#include "kernel/options.h"
#include "kernel/process.h"
#include "messages/device.h"
#include "messages/storage.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/mutex.h"

namespace
{
struct MountPoints { // of a class
    std::list<PvrMount> inUse;
    std::vector<const void*> waiting; // in their order
};
struct Need {
    DevClassPointer devClass;
    std::size_t count = 0;
};
using Needs = std::map<std::uint32_t, Need>; // by class id
} // namespace

static pkMutex mutex("&PVRV->mutex", LockRank::storage);
static pkCondition changed("&PVRV->changed");
static std::map<std::uint32_t, MountPoints> mountPoints GUARDED_BY(mutex); // by class id
static std::map<const void*, ThreadContext> waiters GUARDED_BY(mutex);     // for whom they wait
static std::set<const void*> clientsWaiting GUARDED_BY(mutex);             // those who go first

static std::span<const PvrTypeRow* const> types()
{
    static const std::vector<const PvrTypeRow*> rows = [] {
        std::vector<const PvrTypeRow*> made = {&pvrFileType, &pvrServerType, &pvrCenteraType};
        for (const PvrTypeRow& row : pvrTapeTypes()) made.push_back(&row);
        for (const PvrTypeRow& row : pvrOpticalTypes()) made.push_back(&row);
        made.push_back(&pvrFilerType());
        made.push_back(&pvrRemovableFileType); // whose drives are folders, as virtual ones of others can be
        return made;
    }();
    return rows;
}

const PvrTypeRow* pvrTypeOf(const DevClass& devClass)
{
    for (const PvrTypeRow* const row : types())
        if (row->type == devClass.type) return row;
    return nullptr;
}

DeviceType pvrFindDeviceType(const std::string& device)
{
    for (const PvrTypeRow* const row : types())
        if (const DeviceType type = row->identify ? row->identify(device) : DeviceType::none; type != DeviceType::none)
            return type;
    return DeviceType::none;
}

static bool usesLibrary(const DevClass& devClass)
{
    return !devClass.library.empty() && (devClass.type != DeviceType::file || devClass.isShared);
}

// Who opens a volume again and again, with each of his transactions, has it mounted once.
static void tellMounted(const PvrTypeRow& type, const std::string& volume, const MmsDrive* drive)
{
    using User = std::pair<std::uint32_t, std::uint32_t>; // session and process
    static constexpr std::size_t most = 10'000;
    static std::map<std::string, User> lastUsers GUARDED_BY(mutex);
    const ThreadContext context = pkGetThreadContext();
    {
        const Locked lock(mutex);
        if (lastUsers.size() > most) lastUsers.clear();
        const User user(context.session, context.process);
        const auto [last, isFirst] = lastUsers.emplace(volume, user);
        if (!isFirst && std::exchange(last->second, user) == user) return;
    }
    if (drive)
        outMsgf(FILE_VOLUME_MOUNTED, type.name, volume, drive->definition().name, drive->definition().library);
    else
        outMsgf(MOUNT_COMPLETE, type.name, volume);
}

static PvrRc tellDenied(const std::string& volume, MmsRc rc)
{
    struct Denial {
        PvrRc rc;
        Message<Text> message;
        Message<> ofScratch;
    };
    const Denial denial = rc == mmsCancelled
                              ? Denial{pvrCancelled, SS_MOUNT_DENIED_CANCELLED, SS_SCRATCH_DENIED_CANCELLED}
                          : rc == mmsTold ? Denial{pvrNoVolume, SS_MOUNT_DENIED_VOL_UNAV, SS_SCRATCH_DENIED_VOL_UNAV}
                                          : Denial{pvrFailed, SS_MOUNT_DENIED_FAILED, SS_SCRATCH_DENIED_FAILED};
    if (volume.empty())
        outMsgf(denial.ofScratch);
    else
        outMsgf(denial.message, volume);
    return denial.rc;
}

PvrRc pvrMount(MmsMount& mount, bool staysAfterUse, std::shared_ptr<MmsDrive>& drive)
{
    const PvrTypeRow* const type = pvrTypeOf(*mount.devClass);
    MmsRc rc = mmsOk;
    if (type && type->readLabel) {
        rc = MmsUseVolume(mount, staysAfterUse, drive);
    } else {
        drive = std::make_shared<MmsDrive>();
        rc = MmsMountVolume(mount, *drive);
    }
    if (!rc) return pvrOk;
    drive = nullptr;
    return rc == mmsNoFreeDrive ? pvrNoMountPoint : tellDenied(mount.volume, rc);
}

PvrRc pvrMountScratch(const DevClass& devClass, std::uint32_t, const char* ending, std::string& name)
{
    MmsMount mount{.devClass = std::make_shared<const DevClass>(devClass)};
    mount.writes = mount.isEmpty = true;
    mount.lastUse = MmsLastUseOf(ending);
    std::shared_ptr<MmsDrive> drive;
    const PvrRc rc = pvrMount(mount, true, drive);
    name = mount.volume;
    return rc;
}

static PvrRc mountInLibrary(const DevClassPointer& devClass, PvrRequest& request, std::shared_ptr<MmsDrive>& drive)
{
    MmsMount mount{.devClass = devClass, .volume = request.name};
    mount.writes = request.mode != PvrMode::read;
    mount.isEmpty = request.mode == PvrMode::writeEmpty;
    mount.lastUse = MmsLastUseOf(request.use);
    const bool isOfPool = request.use == PvrRequest().use;
    if (const PvrRc rc = pvrMount(mount, isOfPool, drive)) return rc;
    request.device = drive->device();
    request.drive = drive.get();
    return pvrOk;
}

PvrRc pvrOpen(PvrMountPoint mountPoint, const PvrRequest& request, std::unique_ptr<PvrVolume>& volume)
{
    const PvrTypeRow* const type = pvrTypeOf(mountPoint.devClass());
    if (!type) return pvrFailed;
    PvrRequest mounted = request;
    std::shared_ptr<MmsDrive> drive;
    if (usesLibrary(mountPoint.devClass()))
        if (const PvrRc rc = mountInLibrary(mountPoint.devClassPointer(), mounted, drive)) return rc;
    if (const PvrRc rc = type->open(mountPoint.devClass(), mounted, volume)) return rc;
    mountPoint.tellVolume(request.name, request.mode);
    volume->name = request.name;
    volume->mountPoint = std::move(mountPoint);
    tellMounted(*type, request.name, drive.get());
    volume->drive = std::move(drive);
    return pvrOk;
}

// ---- Mount points --------------------------------------------------------------------------------------------------

// The limit may have been changed since the class was taken.
static std::uint32_t limitOf(const DevClass& devClass)
{
    const DevClassPointer now = pvrFindDevClass(devClass.id);
    const std::uint32_t limit = now ? now->mountLimit : devClass.mountLimit;
    return limit == pvrAllDrives ? UINT32_MAX : limit;
}

bool pvrIsUnwanted()
{
    const ProcessNumber process = pkGetThreadContext().process;
    return tmIsUnwanted() || (process && !procIsActive(process));
}

static bool isUnwanted() REQUIRES(mutex)
{
    const Unlocked unlocked(mutex);
    return pvrIsUnwanted();
}

// Several classes can have the same library.
static bool hasDrives(const Needs& needs, bool areFree) REQUIRES(mutex)
{
    std::map<std::pair<std::string, DeviceType>, std::size_t> wanted;
    for (const auto& [id, need] : needs)
        if (usesLibrary(*need.devClass)) wanted[{need.devClass->library, need.devClass->type}] += need.count;
    if (wanted.empty()) return true;
    if (areFree)
        for (const auto& [id, points] : mountPoints)
            for (const PvrMount& one : points.inUse)
                if (const auto at = wanted.find({one.devClass->library, one.devClass->type}); at != wanted.end())
                    at->second++;
    return std::all_of(wanted.begin(), wanted.end(), [](const auto& one) {
        return one.second <= MmsCountAvailableDrives(one.first.first, one.first.second);
    });
}

static bool canEverHave(const Needs& needs) REQUIRES(mutex)
{
    for (const auto& [id, need] : needs)
        if (need.count > limitOf(*need.devClass)) return false;
    return hasDrives(needs, false);
}

static void tellMissingDrives(const Needs& needs) REQUIRES(mutex)
{
    if (hasDrives(needs, false)) return;
    const Unlocked unlocked(mutex);
    for (const auto& [id, need] : needs)
        if (const PvrTypeRow* const type = pvrTypeOf(*need.devClass); type && usesLibrary(*need.devClass))
            outMsgf(MMS_NO_PROPER_DRIVES_AVAILABLE_FORMAT, "R/W", type->name, need.devClass->library);
}

// ---- Clients first -------------------------------------------------------------------------------------------------

static thread_local bool isPatient = false;
PvrPatience::PvrPatience() { isPatient = true; }
PvrPatience::~PvrPatience() { isPatient = false; }

static bool isProcess(const ThreadContext& user) { return user.process != 0; }
static bool goesFirst() { return !isPatient && !isProcess(pkGetThreadContext()); }

bool pvrMayPreempt(const ThreadContext& holder)
{
    return !options.noPreempt && goesFirst() && isProcess(holder) && procIsActive(holder.process);
}

// Where the calling thread's turn comes: clients go before processes.
static auto turnIn(MountPoints& points) REQUIRES(mutex)
{
    auto turn = points.waiting.end();
    if (goesFirst())
        while (turn != points.waiting.begin() && !clientsWaiting.contains(*(turn - 1))) --turn;
    return turn;
}

// For each client who waits a process ends, unless one does already.
static void makeRoom(const MountPoints& points) REQUIRES(mutex)
{
    if (!goesFirst()) return;
    auto missing = std::count_if(points.waiting.begin(), points.waiting.end(),
                                 [](const void* one) REQUIRES(mutex) { return clientsWaiting.contains(one); });
    std::vector<ThreadContext> holders;
    for (const PvrMount& one : points.inUse)
        if (isProcess(one.user)) holders.push_back(one.user);
    const Unlocked unlocked(mutex);
    for (const ThreadContext& holder : holders)
        if (!pvrMayPreempt(holder)) missing--;
    for (const ThreadContext& holder : holders) {
        if (missing <= 0) return;
        if (!pvrMayPreempt(holder) || procCancelProcess(holder.process) != procOk) continue;
        outMsgf(SS_MOUNTPOINT_PREEMPT, static_cast<int>(holder.process));
        missing--;
    }
}

// ---- Waiting -------------------------------------------------------------------------------------------------------

static bool isFirst(const void* me, MountPoints& points) REQUIRES(mutex)
{
    const auto first = points.waiting.begin();
    return first == points.waiting.end() || *first == me || (!waiters.contains(me) && turnIn(points) == first);
}

static bool isTurnOf(const void* me, const Needs& needs) REQUIRES(mutex)
{
    for (const auto& [id, need] : needs) {
        MountPoints& points = mountPoints[id];
        if (!isFirst(me, points) || points.inUse.size() + need.count > limitOf(*need.devClass)) return false;
    }
    return hasDrives(needs, true);
}

// It ends at last: who holds a mount point may wait for a lock of this one's transaction. Who wants several classes
// joins all their queues at once, so that no two can wait for each other.
static PvrRc waitForTurn(const void* me, const Needs& needs) REQUIRES(mutex)
{
    static constexpr std::uint32_t lookAgainMs = 500;
    static constexpr std::uint64_t minuteNs = 60'000'000'000;
    const std::uint64_t end =
        clockMonotonicNs() + static_cast<std::uint64_t>(options.resourceTimeoutMinutes) * minuteNs;
    waiters[me] = pkGetThreadContext();
    if (goesFirst()) clientsWaiting.insert(me);
    for (const auto& [id, need] : needs) {
        MountPoints& points = mountPoints[id];
        points.waiting.insert(turnIn(points), me);
    }
    PvrRc rc = pvrOk;
    for (;;) {
        for (const auto& [id, need] : needs) makeRoom(mountPoints[id]);
        if (rc || isTurnOf(me, needs)) break;
        (void)changed.waitFor(mutex, lookAgainMs);
        if (isUnwanted())
            rc = pvrCancelled;
        else if (clockMonotonicNs() > end)
            rc = pvrNoMountPoint;
    }
    for (const auto& [id, need] : needs) std::erase(mountPoints[id].waiting, me);
    waiters.erase(me);
    clientsWaiting.erase(me);
    changed.broadcast(); // it may be the next one's turn
    return rc;
}

static PvrRc take(const std::vector<DevClassPointer>& classes, const Needs& needs, bool waits,
                  std::vector<PvrMount*>& taken)
{
    const Locked lock(mutex);
    if (!isTurnOf(&taken, needs)) {
        if (!waits) return pvrNoMountPoint;
        if (!canEverHave(needs)) {
            tellMissingDrives(needs);
            return pvrNoMountPoint;
        }
        if (const PvrRc rc = waitForTurn(&taken, needs)) return rc;
    }
    for (const DevClassPointer& devClass : classes)
        taken.push_back(&mountPoints[devClass->id].inUse.emplace_back(
            PvrMount{.devClass = devClass, .user = pkGetThreadContext(), .since = clockSeconds()}));
    return pvrOk;
}

// ---- Elsewhere -----------------------------------------------------------------------------------------------------

using Reservations = std::map<std::uint32_t, std::vector<std::shared_ptr<void>>>; // by class id

static PvrRc reserve(const Need& need, bool waits, Reservations& reservations)
{
    const LibraryPointer library = MmsFindLibDesc(need.devClass->library);
    const auto work = library ? MmsTypeOf(library->type).reserve : nullptr;
    if (!work) return pvrOk;
    const MmsRc rc = work(need.devClass, need.count, waits, reservations[need.devClass->id]);
    return rc == mmsNoFreeDrive ? pvrNoMountPoint : rc == mmsCancelled ? pvrCancelled : rc ? pvrUnreachable : pvrOk;
}

// Nobody waits there for one while he has another: the class that has none free becomes the first to be waited for.
static PvrRc reserveElsewhere(const Needs& needs, bool waits, Reservations& reservations)
{
    std::vector<const Need*> order;
    for (const auto& [id, need] : needs)
        if (usesLibrary(*need.devClass)) order.push_back(&need);
    for (;;) {
        reservations.clear();
        PvrRc rc = pvrOk;
        std::size_t i = 0;
        while (i < order.size() && !(rc = reserve(*order[i], waits && i == 0, reservations))) i++;
        if (rc != pvrNoMountPoint || !waits || i == 0) return rc;
        std::swap(order[0], order[i]);
    }
}

static void put(const std::vector<PvrMount*>& taken, Reservations& reservations)
{
    const Locked lock(mutex);
    for (PvrMount* const one : taken) {
        std::vector<std::shared_ptr<void>>& ofClass = reservations[one->devClass->id];
        if (ofClass.empty()) continue;
        one->reservation = std::move(ofClass.back());
        ofClass.pop_back();
    }
}

PvrRc PvrMountPoint::acquireAll(const std::vector<DevClassPointer>& classes, bool waits,
                                std::vector<PvrMountPoint>& acquired)
{
    Needs needs;
    for (const DevClassPointer& devClass : classes) {
        Need& need = needs[devClass->id];
        need.devClass = devClass;
        need.count++;
    }
    std::vector<PvrMount*> taken;
    acquired.clear();
    if (const PvrRc rc = take(classes, needs, waits, taken)) return rc;
    acquired.resize(classes.size());
    for (std::size_t i = 0; i < taken.size(); i++) acquired[i].mount = taken[i];
    Reservations reservations;
    const PvrRc rc = reserveElsewhere(needs, waits, reservations);
    if (rc)
        acquired.clear();
    else
        put(taken, reservations);
    return rc;
}

PvrRc PvrMountPoint::acquire(const DevClassPointer& devClass, bool waits)
{
    release();
    std::vector<PvrMountPoint> acquired;
    const PvrRc rc = acquireAll({devClass}, waits, acquired);
    if (!rc) *this = std::move(acquired.front());
    return rc;
}

void PvrMountPoint::tellVolume(const std::string& volume, PvrMode mode)
{
    const Locked lock(mutex);
    mount->volume = volume;
    mount->mode = mode;
}

void PvrMountPoint::release()
{
    if (!mount) return;
    std::shared_ptr<void> reservation; // ends without the mutex
    const Locked lock(mutex);
    reservation = std::move(mount->reservation);
    mountPoints[mount->devClass->id].inUse.remove_if([this](const PvrMount& one) { return &one == mount; });
    mount = nullptr;
    changed.broadcast();
}

PvrMountPoint& PvrMountPoint::operator=(PvrMountPoint&& other) noexcept
{
    if (this == &other) return *this;
    release();
    mount = std::exchange(other.mount, nullptr);
    return *this;
}

std::vector<PvrMount> pvrListMounts()
{
    std::vector<PvrMount> all;
    const Locked lock(mutex);
    for (const auto& [id, points] : mountPoints) all.insert(all.end(), points.inUse.begin(), points.inUse.end());
    return all;
}

std::vector<PvrWaiter> pvrListWaiters()
{
    std::vector<PvrWaiter> all;
    const Locked lock(mutex);
    for (const auto& [id, points] : mountPoints) {
        const DevClassPointer devClass = pvrFindDevClass(id);
        for (const void* const one : points.waiting) all.push_back({devClass ? devClass->name : "?", waiters[one]});
    }
    return all;
}
