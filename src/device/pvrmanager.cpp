// The mount points of library clients. A mount point used without the mutex is marked as busy.
#include "device/pvrmanager.h"

#include <algorithm>
#include <atomic>
#include <list>
#include <set>

#include "accounts/settings.h"
#include "device/mms/mmsmounted.h"
#include "device/mms/mmsshared.h"
#include "device/pvr.h"
#include "device/pvrlanfree.h"
#include "device/pvropen.h"
#include "kernel/options.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/mutex.h"

namespace
{
// What a client has got. Its mount point comes first; mount() adds the drive and the volume, and
// split() moves both to an entry of their own when the client closes the volume. The drive and the
// volume are moved under the mutex even by the thread that has the entry busy, because others read
// them while they search the list.
struct Lent {
    std::string client{};
    DevClassPointer devClass{};
    LibShareToken token{};
    PvrMountPoint mountPoint{}; // none: the volume is from an earlier run, or idle, or people did not bring it
    MmsDrive drive{};
    std::string volume{};
    std::string newFor{}; // the owner of a new volume, until it is certain that a pool has the volume
    bool writes = false;
    bool endsWithVolume = false; // the mount point ends with the volume's use
    bool isIdle = false;         // the client does not use the volume
    bool isBusy = false;
    std::uint64_t seenNs = clockMonotonicNs(); // when the mount point was last confirmed, or since when it is idle
    std::uint32_t retentionMinutes = 0;
    // When to ask the client whether it still uses a volume that was lent before this server's start. 0: never.
    std::atomic<std::uint64_t> askAfterNs{0};
};
using LentPointer = std::shared_ptr<Lent>;
} // namespace

static PkMutex mutex("mount points of library clients", LockRank::mounted);
static PkCondition changed;
static std::list<LentPointer> all GUARDED_BY(mutex);

static LentPointer add(const std::string& client, const DevClassPointer& devClass) REQUIRES(mutex)
{
    static std::uint32_t last GUARDED_BY(mutex) = 0;
    auto one = std::make_shared<Lent>();
    one->client = client;
    one->devClass = devClass;
    // The number stays below 2^31, so it cannot be UINT32_MAX, with which pvrMgrCloseVol() says
    // that no idle volume remains.
    one->token = {++last & INT32_MAX, localDate()}; // the time makes the token unique across restarts
    all.push_back(one);
    return one;
}

template <typename Is> static LentPointer find(Is is) REQUIRES(mutex)
{
    const auto at = std::find_if(all.begin(), all.end(), [&is](const LentPointer& one) { return is(*one); });
    return at == all.end() ? nullptr : *at;
}

namespace
{
class Claim // a mount point that only the calling thread uses
{
public:
    Claim() = default;
    explicit Claim(LentPointer wanted) REQUIRES(mutex)
    {
        // If another thread has the entry, the exchange leaves its busy mark as it was and this
        // claim stays empty, so the destructor will not clear a mark that belongs to someone else.
        if (!wanted || std::exchange(wanted->isBusy, true)) return;
        one = std::move(wanted);
    }
    ~Claim()
    {
        // This return must come before the lock: claimAll() destroys emptied claims while it holds
        // the mutex. A claim that has an entry must be destroyed outside the mutex for the same
        // reason.
        if (!one) return;
        const Locked lock(mutex);
        one->isBusy = false;
        changed.broadcast();
    }
    // Empties the other claim, or both would clear the busy mark.
    Claim(Claim&& other) noexcept : one(std::exchange(other.one, nullptr)) {}
    Claim& operator=(Claim&&) = delete;
    explicit operator bool() const { return one != nullptr; }
    Lent* operator->() const { return one.get(); }
    Lent& operator*() const { return *one; }
    void remove() // takes the mount point off the list; it is destroyed with this object
    {
        const Locked lock(mutex);
        // The claim still owns the entry, so its fields can be used after this, as recover() does
        // with the mount point.
        all.remove(one);
    }

private:
    LentPointer one{};
};
} // namespace

// Takes the first mount point that fits, as soon as no other thread uses it.
template <typename Is> static Claim claimFirst(Is is)
{
    const Locked lock(mutex);
    for (;;) {
        const LentPointer found = find(is);
        // An empty claim means that nothing fits. After a wait the search starts again, because
        // the thread that had the entry may have changed it or taken it off the list.
        if (!found || !found->isBusy) return Claim(found);
        changed.wait(mutex);
    }
}

template <typename Is> static Claim claimNext(Is is)
{
    const Locked lock(mutex);
    return Claim(find([&is](const Lent& one) { return !one.isBusy && is(one); }));
}

template <typename Is> static std::vector<Claim> claimAll(Is is)
{
    std::vector<Claim> claimed;
    const Locked lock(mutex);
    // The condition is called for busy entries too, before their mark is looked at:
    // pvrFreeSharedLibDrives() needs that to learn that it has to wait.
    for (const LentPointer& one : all)
        if (is(*one) && !one->isBusy) claimed.push_back(Claim(one));
    return claimed;
}

// ---- Classes -------------------------------------------------------------------------------------------------------

static std::uint32_t familyOf(std::uint32_t type)
{
    static constexpr std::uint32_t lto = 21;
    // Types 20, 21 and 22 fit each other; other types fit only themselves.
    return type == lto - 1 || type == lto + 1 ? lto : type;
}

static bool fits(const DevClass& own, const LibShareClass& of)
{
    return own.library == of.library && own.isWorm == of.isWorm && own.format == of.format &&
           familyOf(static_cast<std::uint32_t>(own.type)) == familyOf(of.deviceType);
}

// The device class that fits the client's class best; null after a message.
static DevClassPointer findClass(const LibShareClass& of, const std::string& client)
{
    // The class of the same name is preferred, then any class that fits, then one for generic
    // tapes, but that not for WORM volumes. Only classes of the client's library are considered.
    const DevClassPointer named = pvrFindDevClass(of.name);
    if (named && fits(*named, of)) return named;
    std::vector<DevClassPointer> classes = pvrAllDevClasses();
    std::erase_if(classes, [&of](const DevClassPointer& one) { return one->library != of.library; });
    for (const DevClassPointer& one : classes)
        if (fits(*one, of)) return one;
    for (const DevClassPointer& one : classes)
        if (!of.isWorm && one->type == DeviceType::genericTape) return one;
    // The two messages differ: the library has no class at all, or it has some and none fits.
    if (classes.empty())
        outMountMsgf(PVR_SHARED_DEVCLASS_MISSING, of.library);
    else
        outMsgf(PVR_SHARED_DEVCLASS_NOT_FOUND, of.library, client);
    return nullptr;
}

// ---- Taking back ---------------------------------------------------------------------------------------------------

// Asks a client for an idle volume. libShareRefused: the client uses the volume; libShareUnknown: it does not have the
// volume; libShareLost: it cannot be asked.
static int askForIdleVolume(const Lent& one)
{
    ServerSession client;
    if (smServOpenSession({.server = one.client, .mode = OpenMode::librarySharing}, client) != servOk) {
        outMsgf(PVR_FAILED_LIB_SESSION, one.client, one.volume);
        return libShareLost;
    }
    return smGetIdleVol(*client, one.volume);
}

namespace
{
struct NewVolume {
    std::string owner{}, library{}, name{};
};
} // namespace

static std::vector<NewVolume> unsure GUARDED_BY(mutex);

// Asks owners whether their new volumes are recorded. Those that are not recorded become scratch volumes again.
static void checkNewVolumes()
{
    std::vector<NewVolume> volumes;
    {
        const Locked lock(mutex);
        // The list is emptied first, so that the owners can be asked without the mutex. What
        // remains unclear is put back below, and the next run asks again.
        volumes.swap(unsure);
    }
    for (NewVolume& one : volumes) {
        ServerSession owner;
        bool isUsed = false; // for this server's own volumes, mmsReleaseSharedLibVol finds that out
        const bool isKnown =
            one.owner == admGetServerName() ||
            (smServOpenSession({.server = one.owner, .mode = OpenMode::librarySharing}, owner) == servOk &&
             smReportSharedVolumeUsed(*owner, one.name, isUsed) == 0);
        if (isKnown && !isUsed) (void)mmsReleaseSharedLibVol(one.library, one.name, one.owner);
        if (isKnown) continue;
        const Locked lock(mutex);
        unsure.push_back(std::move(one));
    }
}

// Takes the drive back for this server, and empties it.
static void takeDrive(Lent& one)
{
    if (!one.drive) return;
    // The owner is cleared before the drive is emptied: after a stop in between, pvrMgrResume() no
    // longer finds the client as the drive's owner.
    if (mmsRecordDriveOwner(one.drive.definition(), {}, {}) != mmsOk)
        outDiagf(HERE, "Error recording new drive owner for drive %s.", one.drive.definition().name.c_str());
    one.drive.liftReservation();
    MmsDrive drive;
    {
        const Locked lock(mutex);
        // Moved out under the mutex, as others look at `one.drive` under it, but released without
        // it, since emptying a drive can take long.
        drive = std::move(one.drive);
    }
    drive.release();
    const Locked lock(mutex);
    one.volume.clear(); // only now, since other users wait until the volume has left the drive
}

// Takes back a mount point. `isGiven`: the client has given it back.
static void recover(Claim& one, bool isGiven = false)
{
    // Copied first, because takeDrive() clears the volume's name.
    const NewVolume volume{one->newFor, one->devClass->library, one->volume};
    takeDrive(*one);
    one.remove();
    one->mountPoint.release();
    // No question is needed if the volume was not new, or if its owner is the client that has just
    // given it back. Otherwise it is uncertain whether the owner has recorded it.
    if (volume.owner.empty() || (isGiven && volume.owner == one->client)) return;
    {
        const Locked lock(mutex);
        unsure.push_back(volume);
    }
    mmsDoLater(checkNewVolumes);
}

// Takes back an idle volume and its drive. The client refuses it until it knows that its message about the idle volume
// has arrived here.
static void takeBack(Claim& one)
{
    static constexpr std::uint32_t pauseMs = 100;
    static constexpr int mostTries = 50;
    int rc = askForIdleVolume(*one);
    // With 50 tries there are 49 pauses of 100 ms, so a client can refuse for about five seconds,
    // apart from the time of the questions. After that the volume is taken back whatever the
    // answer was.
    for (int tries = 1; rc == libShareRefused && tries < mostTries && !pkDelayThread(pauseMs); tries++)
        rc = askForIdleVolume(*one);
    recover(one, rc == libShareOk);
}

// Takes back volumes that were lent in an earlier run, if their clients do not use them. True: a drive is free.
template <typename Is> static bool takeBackForgotten(Is is)
{
    static constexpr std::uint64_t pauseNs = 30 * nsPerSecond;
    const auto isToAsk = [](const Lent& one) { return one.askAfterNs && one.askAfterNs <= clockMonotonicNs(); };
    bool isFree = false;
    for (Claim& one : claimAll([&](const Lent& any) { return isToAsk(any) && is(any); })) {
        // Tested again, since a client that could not be asked about an earlier entry has had its
        // other entries put off below. A client with four drives thus costs one failed session and
        // not four.
        if (!isToAsk(*one)) continue;
        const int rc = askForIdleVolume(*one);
        if (!rc || rc == libShareUnknown) {
            recover(one);
            isFree = true;
        }
        one->askAfterNs = clockMonotonicNs() + pauseNs;
        const Locked lock(mutex);
        for (const LentPointer& other : all)
            if (rc == libShareLost && other->client == one->client && other->askAfterNs)
                other->askAfterNs = one->askAfterNs.load();
    }
    return isFree;
}

static bool holds(const Lent& one, const std::string& library, const std::string& volume)
{
    return one.volume == volume && one.devClass->library == library;
}

MmsRc pvrTakeBackVolume(const std::string& library, const std::string& volume)
{
    const auto isIt = [&](const Lent& one) { return holds(one, library, volume); };
    // Comes first, because entries from an earlier run are not marked as idle even if their
    // clients have long finished.
    if (takeBackForgotten(isIt)) return mmsOk;
    // Waits while another thread works on the idle volume. If that thread takes it back, nothing
    // is found here, and the last lines answer that the volume is not there.
    if (Claim one = claimFirst([&](const Lent& other) { return isIt(other) && other.isIdle; }))
        return takeBack(one), mmsOk;
    const Locked lock(mutex);
    return find(isIt) ? mmsVolumeInUse : mmsVolumeIsNotThere;
}

bool pvrTakeBackDrive(const std::string& library, const std::set<std::string>* among)
{
    if (takeBackForgotten([&library](const Lent& one) { return one.devClass->library == library; })) return true;
    Claim one = [&] {
        const Locked lock(mutex);
        LentPointer oldest;
        for (const LentPointer& other : all)
            if (other->isIdle && !other->isBusy && other->devClass->library == library &&
                (!among || among->contains(other->volume)) && (!oldest || other->seenNs < oldest->seenNs))
                oldest = other;
        // Chosen by the smallest `seenNs`, and claimed before the mutex is released, so that no
        // other thread can take the same volume back.
        return Claim(oldest);
    }();
    if (one) takeBack(one);
    return static_cast<bool>(one);
}

// ---- Mount points --------------------------------------------------------------------------------------------------

static bool endUser(const std::string& client, const LibShareClass& of, std::uint32_t token)
{
    ServerSession session;
    return smServOpenSession({.server = client, .mode = OpenMode::librarySharing}, session) == servOk &&
           smPreemptMP(*session, of, token) == 0;
}

int pvrMgrAcquireMountPoint(const std::string& client, const LibShareClass& of, const LibShareWanted& wanted,
                            std::vector<LibShareToken>& tokens)
{
    static constexpr std::uint32_t most = 1000;
    tokens.clear();
    if (wanted.inputs > most || wanted.outputs > most) return pvrMgrRefused;
    const DevClassPointer devClass = findClass(of, client);
    if (!devClass) return pvrMgrNoDrives;
    // Inputs and outputs are not told apart: one input and two outputs ask for three mount points
    // of the same class.
    const std::vector<DevClassPointer> classes(wanted.inputs + wanted.outputs, devClass);
    std::vector<PvrMountPoint> acquired;
    const PvrRank rank = wanted.priority ? static_cast<PvrRank>(wanted.priority) : PvrRank::process;
    MediaNote note({MediaState::mountPointWait, {}, devClass->name});
    // Runs without the mutex, since it can wait for mount points that are freed only by calls
    // which need the mutex.
    const PvrRc rc = PvrMountPoint::acquireAll(classes, rank, wanted.waits, acquired, &note);
    if (rc) return rc == pvrCancelled ? pvrMgrCancelled : rc == pvrNoMountPoint ? pvrMgrNoDrives : pvrMgrRefused;
    const Locked lock(mutex);
    for (PvrMountPoint& mountPoint : acquired) {
        const LentPointer one = add(client, devClass);
        // The function is kept for later use, hence the copies. It asks the client to give up the
        // mount point with this token.
        mountPoint.lend([client, of, token = one->token.number] { return endUser(client, of, token); });
        one->mountPoint = std::move(mountPoint);
        tokens.push_back(one->token);
    }
    return pvrMgrOk;
}

static bool isOf(const Lent& one, const std::string& client, const LibShareToken& token)
{
    // The number alone is not enough, as it starts at 1 again with each run of the server.
    return one.client == client && one.token.number == token.number && one.token.time == token.time;
}

static Claim claim(const std::string& client, const LibShareToken& token)
{
    return claimFirst([&](Lent& one) { return isOf(one, client, token); });
}

int pvrMgrReleaseMountPoint(const std::string& client, const LibShareToken& token)
{
    Claim one = claim(client, token);
    // A mount point with a volume is refused: pvrMgrCloseVol() has to take the volume off it
    // first.
    if (!one || one->isIdle || !one->volume.empty()) return pvrMgrRefused;
    one.remove();
    one->mountPoint.release();
    return pvrMgrOk;
}

int pvrMgrConfirmMountPoint(const std::string& client, const LibShareToken& token, const std::string& volume)
{
    const Locked lock(mutex);
    LentPointer found = find([&](const Lent& one) { return isOf(one, client, token); });
    // Entries from pvrMgrResume() have new tokens that the client does not know, so they are found
    // by the volume's name.
    if (!found && !volume.empty())
        found = find([&](const Lent& one) { return one.client == client && one.volume == volume; });
    if (!found) return pvrMgrNotFound;
    // For an idle volume the time says since when it is idle; a confirmation must not prolong its
    // stay in the drive.
    if (!found->isIdle) found->seenNs = clockMonotonicNs();
    // After this the new volume counts as recorded, and recover() will not ask about it. A busy
    // entry is left alone, as its thread may be using the owner's name.
    if (!found->isBusy) found->newFor.clear();
    return pvrMgrOk;
}

// ---- Opening -------------------------------------------------------------------------------------------------------

// Gives an idle volume back to its client.
static bool takeOver(Lent& one, const MmsMount& mount)
{
    Claim idle = claimFirst([&](const Lent& other) {
        return other.isIdle && other.client == one.client && holds(other, one.devClass->library, mount.volume);
    });
    // If the drive cannot be used for this mount, the claim ends here and the volume stays idle as
    // before.
    if (!idle || !mmsIsReached(mount, idle->drive.definition())) return false;
    idle.remove();
    const Locked lock(mutex);
    one.drive = std::move(idle->drive);
    one.volume = std::exchange(idle->volume, {});
    if (idle->newFor != one.client) one.newFor = idle->newFor; // a client that asks for its own volume has recorded it
    return true;
}

static int answerOf(MmsRc rc)
{
    return rc == mmsCancelled ? pvrMgrCancelled : rc == mmsTold ? pvrMgrNoVolume : pvrMgrFailed;
}

static int mount(Lent& one, const std::string& owner, const std::vector<std::string>& drives, const LibShareOpen& open)
{
    const std::string& library = one.devClass->library;
    // An empty name asks for a scratch volume. Its name is known only after the mount, in
    // mount.volume.
    const bool isScratch = open.volume.empty();
    MmsMount mount{.devClass = one.devClass, .volume = open.volume, .writes = open.writes || isScratch};
    mount.isEmpty = isScratch;
    mount.lastUse = open.use;
    mount.client = one.client;
    mount.owner = owner;
    mount.drives = drives;
    if (!isScratch && takeOver(one, mount)) return pvrMgrOk;
    MmsDrive drive;
    const auto mountNow = [&] { return mmsMountVolume(mount, drive); };
    if (const MmsRc rc = pvrMountOrFetch(one.mountPoint, mount, {}, mountNow)) return answerOf(rc);
    MmsRc rc = mmsAcquireSharedLibVol(library, mount.volume, owner);
    if (rc == mmsOwnerRefused) outMountMsgf(MMS_VOLUME_IN_OTHER_CATEGORY, mount.volume, library);
    // The record lets pvrMgrResume() find the client after a restart.
    if (!rc) rc = mmsRecordDriveOwner(drive.definition(), one.client, mount.volume);
    if (rc) {
        // The drive is not in `one` yet, so takeDrive() would not find it, and it has to be
        // released here.
        drive.release();
        if (isScratch) mmsDeleteVolume(library, mount.volume);
        return pvrMgrFailed;
    }
    const PvrTypeRow* const type = drive.type();
    if (type && type->endUse) type->endUse(drive.device(), false); // the client must be able to open the drive
    const Locked lock(mutex);
    one.drive = std::move(drive);
    one.volume = mount.volume;
    return pvrMgrOk;
}

// Finds the directory in which the client has the file.
static int findFile(const Lent& one, const Drive& drive, std::string& directory)
{
    directory = one.volume;
    if (!pvrTestLanFreePath(one.client, *one.devClass, &directory)) {
        outMsgf(PVR_PATH_HAS_NO_DIR, drive.name, drive.library, one.client, one.volume);
        return pvrMgrFailed;
    }
    // Leaves the directory: /a/b/0000001F becomes /a/b.
    directory.erase(directory.rfind('/'));
    return pvrMgrOk;
}

static int describe(const Lent& one, bool needsPath, LibShareOpen& open)
{
    const Drive& drive = one.drive.definition();
    open.volume = one.volume;
    open.drive = drive.name;
    DriveView now; // the drive can have been replaced meanwhile
    if (mmsFindDriveDesc(drive.library, drive.name, now)) open.serial = now.drive->serial.value_or("");
    open.deviceType = static_cast<std::uint32_t>(one.devClass->type);
    open.cleanFrequency = drive.cleanFrequency.value_or(0);
    if (one.devClass->type == DeviceType::file) return findFile(one, drive, open.device);
    // No path is looked up if the client named the drives itself, as pvrMountSharedLibVol()
    // allows.
    if (!needsPath || mmsFindPathFrom(one.client, drive, open.device) == mmsOk) return pvrMgrOk;
    outMsgf(PVR_PATH_NOT_DEFINED, one.client, drive.name, drive.library);
    return pvrMgrFailed;
}

static int open(Lent& one, const std::string& owner, const std::vector<std::string>& drives, LibShareOpen& open)
{
    const bool isScratch = open.volume.empty();
    int rc = mount(one, owner, drives, open);
    if (!rc && (rc = describe(one, drives.empty(), open))) {
        takeDrive(one);
        // open.volume still has the name here: describe() sets it first, while takeDrive() has
        // cleared the one in the entry.
        if (isScratch) (void)mmsReleaseSharedLibVol(one.devClass->library, open.volume, owner);
    }
    if (rc)
        outMountMsgf(MMS_SHARED_MOUNT_FAILED, isScratch ? "*SCRATCH*" : open.volume, one.client);
    else
        one.mountPoint.tellVolume(open.volume, open.writes ? PvrMode::write : PvrMode::read);
    // Only volumes for storage pools are checked later (checkNewVolumes): others are recorded when they are complete.
    if (!rc && isScratch && open.use == mmsLastUseOf(".BFS")) one.newFor = owner;
    one.writes = open.writes;
    one.seenNs = clockMonotonicNs();
    return rc;
}

int pvrMgrOpenVol(const std::string& client, const std::string& owner, const LibShareToken& token, LibShareOpen& wanted)
{
    Claim one = claim(client, token);
    // A mount point holds one volume at a time. Idle entries and those from an earlier run have no
    // mount point and are refused too.
    if (!one || !one->mountPoint || !one->volume.empty()) return pvrMgrNoMountPoint;
    return open(*one, owner, {}, wanted);
}

void pvrMgrTakeBack(const std::string& client, const LibShareToken& token, const std::string& scratchOf)
{
    Claim one = claim(client, token);
    if (!one) return;
    // Copied, as takeDrive() clears the name, which is needed once more when the drive is empty.
    const std::string library = one->devClass->library, volume = one->volume;
    takeDrive(*one);
    one.remove();
    one->mountPoint.release();
    if (!scratchOf.empty() && !volume.empty()) (void)mmsReleaseSharedLibVol(library, volume, scratchOf);
}

// ---- Closing -------------------------------------------------------------------------------------------------------

static void noteUse(const MmsDrive& drive, const LibShareClose& close)
{
    mmsLogBytesProcessed(drive.device(), close.kilobytes);
    if (close.needsCleaning) mmsDriveWantsCleaning(drive.device());
    if (close.hasDriveFailed || close.isDriveBroken) mmsDriveHasFailed(drive.definition(), close.isDriveBroken);
}

static LentPointer split(Lent& one, const LibShareClose& close)
{
    const Locked lock(mutex);
    // The drive and the volume go to an entry with a token of its own, while the mount point stays
    // with `one`. The client can thus open another volume while this one waits in its drive.
    const LentPointer idle = add(one.client, one.devClass);
    idle->drive = std::move(one.drive);
    idle->volume = std::exchange(one.volume, {});
    // The owner moves along only if no data were transferred; the entry in use loses it in either
    // case, as the exchange runs before the test.
    if (std::string owner = std::exchange(one.newFor, {}); !close.kilobytes) idle->newFor = std::move(owner);
    idle->isIdle = true;
    idle->writes = one.writes;
    // The shorter time wins: 60 minutes from the client and 30 from the library give 30.
    idle->retentionMinutes = std::min(close.retentionMinutes, mmsLongestRetention(one.devClass->library));
    return idle;
}

// Dismounts a volume whose client has closed the drive.
static void dismount(const LentPointer& idle, bool waits)
{
    // `idle` is captured by value, which keeps the entry alive until the work is done, perhaps
    // long after this call has returned.
    const auto work = [idle] {
        Claim own = claimNext([&idle](const Lent& one) { return &one == idle.get(); });
        if (own) recover(own, true); // else another thread is taking the volume back
    };
    if (waits) return work();
    mmsDoLater(work);
}

int pvrMgrCloseVol(const std::string& client, const LibShareClose& close, std::uint32_t& token)
{
    // An empty name must not match, or it would find a mount point that has no volume yet.
    const auto isIt = [&](const Lent& other) {
        return other.client == client && !other.isIdle && other.volume == close.volume && !close.volume.empty();
    };
    Claim one = claimFirst(isIt);
    if (!one) return pvrMgrRefused;
    // Must come before split(), which moves the drive out of the entry.
    noteUse(one->drive, close);
    const bool leaves = close.dismounts || close.isDriveBroken;
    const LentPointer idle = split(*one, close);
    token = leaves ? UINT32_MAX : idle->token.number;
    one->seenNs = clockMonotonicNs();
    // Nobody gives such an entry back by its token, so it goes with its volume.
    if (one->endsWithVolume)
        one.remove();
    else
        one->mountPoint.tellVolume({}, PvrMode::read);
    if (leaves) dismount(idle, close.waits);
    return pvrMgrOk;
}

int pvrDismountSharedIdleVol(const std::string& client, const std::string& volume, bool waits)
{
    LentPointer found;
    {
        const Locked lock(mutex);
        found = find([&](const Lent& one) { return one.client == client && one.volume == volume; });
    }
    if (!found) return pvrMgrNotFound;
    if (!found->isIdle) return pvrMgrRefused;
    dismount(found, waits);
    return pvrMgrOk;
}

// ---- Without mount points ------------------------------------------------------------------------------------------

static DevClassPointer chooseClass(const PvrSharedMount& wanted)
{
    DevClassPointer best;
    int most = -1;
    for (const DevClassPointer& one : pvrAllDevClasses()) {
        if (one->library != wanted.library) continue;
        const bool isOfType = wanted.deviceType == UINT32_MAX ||
                              familyOf(static_cast<std::uint32_t>(one->type)) == familyOf(wanted.deviceType);
        // Rates a class: 3 for the type and the format, 2 for the type alone, 1 for generic tapes,
        // 0 for none of these. A wanted type of UINT32_MAX matches every class of the library.
        const int fit = isOfType ? 2 + (one->format == wanted.format) : one->type == DeviceType::genericTape;
        // Taking only a higher value keeps the first of equal classes, and the 0 in the comparison
        // shuts out classes that do not fit at all.
        if (fit > std::max(most, 0)) best = one;
        most = std::max(most, fit);
    }
    return best;
}

int pvrMountSharedLibVol(const std::string& client, const std::string& owner, const PvrSharedMount& wanted,
                         LibShareOpen& volume)
{
    const DevClassPointer devClass = chooseClass(wanted);
    if (!devClass) outMountMsgf(PVR_SHARED_DEVCLASS_MISSING, wanted.library);
    PvrMountPoint mountPoint;
    if (!devClass || mountPoint.acquire(devClass, PvrRank::store, true) != pvrOk) return pvrMgrFailed;
    Claim one = [&] {
        const Locked lock(mutex);
        const LentPointer added = add(client, devClass);
        added->mountPoint = std::move(mountPoint);
        added->endsWithVolume = true;
        // Claimed under the same lock under which it was added, so no other thread can get hold of
        // the entry first.
        return Claim(added);
    }();
    const int rc = open(*one, owner, wanted.drives, volume);
    if (rc) one.remove();
    return rc;
}

static Claim claimDrive(const std::string& client, const std::string& library, const std::string& volume,
                        const std::string& drive)
{
    return claimFirst([&](const Lent& one) {
        return one.client == client && !volume.empty() && holds(one, library, volume) && one.drive &&
               one.drive.definition().name == drive;
    });
}

int pvrDismountSharedLibVol(const std::string& client, const std::string& library, const std::string& volume,
                            const std::string& drive)
{
    Claim one = claimDrive(client, library, volume, drive);
    if (!one) {
        outMsgf(PVR_SHARED_DISMOUNT_NOT_OWNER, drive, library, client);
        return pvrMgrOk;
    }
    takeDrive(*one);
    // An entry that the client acquired by itself stays, without a volume, and its mount point can
    // be used again.
    if (one->isIdle || one->endsWithVolume) one.remove();
    return pvrMgrOk;
}

int pvrChangeSharedMpStatus(const std::string& client, const std::string& library, const std::string& drive,
                            const std::string& volume, bool dismounts)
{
    std::uint32_t token = UINT32_MAX;
    LibShareClose close{.volume = volume, .dismounts = dismounts};
    // The claim ends with this statement. If it lived on, pvrMgrCloseVol() would wait for ever for
    // the entry that this thread has marked as busy.
    if (const Claim one = claimDrive(client, library, volume, drive))
        close.retentionMinutes = one->devClass->mountRetentionMinutes;
    else
        return outMsgf(PVR_SHARED_DISMOUNT_NOT_OWNER, drive, library, client), pvrMgrFailed;
    return pvrMgrCloseVol(client, close, token);
}

// ---- Clients that are gone -----------------------------------------------------------------------------------------

// Mount points that the client got a moment ago are taken back only after it has had time to confirm them.
void pvrFreeSharedLibDrives(const std::string& library, const std::string& client, std::uint64_t sinceNs)
{
    static constexpr std::uint64_t onItsWayNs = 2 * nsPerSecond;
    static constexpr std::uint32_t pauseMs = 100;
    for (bool waits = true; waits;) {
        waits = false;
        for (Claim& one : claimAll([&](const Lent& one) {
                 if (one.client != client || one.devClass->library != library || one.seenNs >= sinceNs) return false;
                 // An entry last seen at second 10 is left until second 12. Busy ones are also
                 // tried again later, and `waits` keeps the loop going for both.
                 const bool isLater = one.isBusy || one.seenNs + onItsWayNs > clockMonotonicNs();
                 waits |= isLater;
                 return !isLater;
             }))
            recover(one);
        if (waits && pkDelayThread(pauseMs)) return;
    }
    mmsDoLater(checkNewVolumes);
}

void pvrFreeAllSharedDrives(const std::string& client)
{
    // One time for all libraries: what the client acquires while the first ones are being cleared
    // is not taken from it.
    const std::uint64_t now = clockMonotonicNs();
    for (const LibraryPointer& library : mmsAllLibraries()) pvrFreeSharedLibDrives(library->name, client, now);
}

// The present definition of the client's drive; null: it has none.
static DrivePointer driveOf(const Lent& one)
{
    DriveView view;
    if (one.drive) (void)mmsFindDriveDesc(one.drive.definition().library, one.drive.definition().name, view);
    return view.drive;
}

void pvrMgrMpPoll()
{
    const std::uint64_t now = clockMonotonicNs();
    const auto timeout = static_cast<std::uint64_t>(platformOptions.libraryShareTimeoutMinutes);
    const auto isUnused = [now](const Lent& one) {
        const DrivePointer drive = driveOf(one);
        // With 60 minutes of retention, a volume idle since minute 10 goes at minute 70, or at
        // once if its drive has been taken offline.
        return one.isIdle && ((drive && !drive->isOnline) || one.seenNs + one.retentionMinutes * nsPerMinute <= now);
    };
    const auto isLost = [now, timeout](const Lent& one) {
        // A client has to confirm a mount point that it still uses; one that has not been
        // confirmed for the whole timeout is taken back.
        return !one.isIdle && one.seenNs + timeout * nsPerMinute <= now;
    };
    const auto isCleared = [](const Lent& one) {
        const DrivePointer drive = driveOf(one);
        return drive && drive->owner.value_or("").empty();
    };
    std::set<std::string> silent;                       // clients that do not answer
    std::set<std::pair<std::string, std::string>> gone; // clients and libraries with drives whose owners are cleared
    while (Claim one = claimNext(isUnused)) {
        // After one failed attempt the client is not asked again in this round; its idle volumes
        // are taken back all the same.
        const int rc = silent.contains(one->client) ? libShareLost : askForIdleVolume(*one);
        if (rc == libShareLost) silent.insert(one->client);
        recover(one, rc == libShareOk);
    }
    while (Claim one = claimNext(isLost)) {
        if (one->drive)
            outMountMsgf(PVR_SHARED_SRV_RECLAIM_DRIVE, one->drive.definition().name, one->devClass->library,
                         one->client, static_cast<int>(timeout * 60));
        recover(one);
    }
    for (Claim& one : claimAll(isCleared)) {
        gone.emplace(one->client, one->devClass->library);
        recover(one);
    }
    // When the owner of one of its drives has been cleared, the client also loses its mount points
    // without a drive in that library. Entries with a drive stay until their own drive's owner is
    // cleared.
    const auto isGone = [&gone](const Lent& one) {
        return !one.drive && gone.contains({one.client, one.devClass->library});
    };
    for (Claim& one : claimAll(isGone)) recover(one);
}

bool pvrConfirmDriveOwner(const std::string& library, const std::string& drive, const std::string& client)
{
    const Locked lock(mutex);
    const LentPointer found = find([&](const Lent& one) {
        return one.client == client && one.drive && one.drive.definition().library == library &&
               one.drive.definition().name == drive;
    });
    if (found) found->seenNs = clockMonotonicNs();
    return found != nullptr;
}

std::vector<MmsMounted> pvrListLentVolumes()
{
    std::vector<MmsMounted> volumes;
    const Locked lock(mutex);
    // Only volumes without a mount point are listed, such as idle ones and those from an earlier
    // run.
    for (const LentPointer& one : all)
        if (!one->volume.empty() && !one->mountPoint)
            volumes.push_back({one->devClass, one->volume, one->writes,
                               !one->isIdle  ? MmsUse::inUse
                               : one->isBusy ? MmsUse::leaving
                                             : MmsUse::idle});
    return volumes;
}

std::size_t pvrCountLentDrives(const std::string& library)
{
    const auto has = [&](const LentPointer& one) {
        // A busy entry without a volume counts as well, since a mount may be under way that will
        // take a drive.
        return one->devClass->library == library && (one->isBusy || !one->volume.empty());
    };
    const Locked lock(mutex);
    return static_cast<std::size_t>(std::count_if(all.begin(), all.end(), has));
}

// ---- Start and halt ------------------------------------------------------------------------------------------------

// A class of the drive's type, or else any class of its library.
static DevClassPointer classOf(const Drive& drive)
{
    DevClassPointer any;
    for (const DevClassPointer& one : pvrAllDevClasses()) {
        if (one->library != drive.library) continue;
        if (static_cast<std::uint32_t>(one->type) == drive.deviceType) return one;
        any = one;
    }
    return any;
}

void pvrMgrResume()
{
    for (const LibraryPointer& library : mmsAllLibraries())
        for (const DriveView& view : mmsListDrives(library->name)) {
            const std::string client = view.drive->owner.value_or("");
            const DevClassPointer devClass = classOf(*view.drive);
            MmsDrive drive;
            if (client.empty() || !devClass || !drive.resumeForClient(library->name, view.drive->name)) continue;
            const Locked lock(mutex);
            const LentPointer one = add(client, devClass);
            one->drive = std::move(drive);
            one->volume = *view.drive->volume;
            // There is no mount point to give back, so the entry ends when the client closes the
            // volume.
            one->endsWithVolume = true;
            // Already due: the first search for a free drive or for this volume may ask the
            // client.
            one->askAfterNs = clockMonotonicNs();
        }
}

void pvrMgrHalt()
{
    std::list<LentPointer> left;
    {
        const Locked lock(mutex);
        left.swap(all);
        unsure.clear();
    }
    // The drives stay with their clients, and pvrMgrResume() takes them up again at the next
    // start.
    for (const LentPointer& one : left) one->drive.leaveToClient();
}
