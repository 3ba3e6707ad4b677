// Mount points and mounted volumes in libraries that another server manages.
#include <cerrno>
#include <set>

#include "accounts/settings.h"
#include "db/tmwaits.h"
#include "device/mms/external/extmanager.h"
#include "device/mms/mmsinventory.h"
#include "device/mms/mmsmounted.h"
#include "device/mms/mmsvolumes.h"
#include "device/mms/share/sharelibrary.h"
#include "device/pvropen.h"
#include "device/pvrshare.h"
#include "device/tape/pvrtape.h"
#include "kernel/options.h"
#include "kernel/serverstate.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/point.h"
#include "platform/scsidevices.h"

// No mount point is destroyed while this mutex is held.
PkMutex shareMutex("volumes in shared drives", LockRank::mounted);
// note() makes an entry once a mount has succeeded. mountPoint tells its state: set while the
// volume is in use, null after shareRestVolume() has told the manager that it is idle.
// shareDismountVolume() and forget() remove the entry, while forgetAll() and giveIdleVolume() mark
// it as taken back, so that its dismount is not reported to the manager.
std::map<ShareVolumeKey, ShareVolume> shareVolumes;
// Weak pointers, so that this list keeps no mount point alive: one is given back when its last
// user drops it. Expired entries go at the next call of shareMountPoints().
static std::vector<std::weak_ptr<ShareMountPoint>> mountPoints GUARDED_BY(shareMutex);
static std::set<ShareVolumeKey> unreleased GUARDED_BY(shareMutex); // given up while the manager was away

// ---- Mount points --------------------------------------------------------------------------------------------------

std::vector<ShareMountPointer> shareMountPoints(const std::string& library)
{
    std::vector<ShareMountPointer> all;
    {
        const Locked lock(shareMutex);
        std::erase_if(mountPoints, [](const auto& one) { return one.expired(); });
        for (const auto& one : mountPoints) all.push_back(one.lock());
    }
    // Runs after the mutex is released, because a pointer dropped here can be the last one, and
    // the destructor of ShareMountPoint talks to the manager.
    std::erase_if(all, [&library](const ShareMountPointer& one) { return !one || one->library.name != library; });
    return all;
}

static LibShareClass describe(const DevClass& devClass)
{
    return {devClass.name, devClass.library, static_cast<std::uint32_t>(devClass.type), devClass.format,
            devClass.isWorm};
}

ShareMountPoint::ShareMountPoint(const Library& library, const DevClassPointer& devClass, const LibShareToken& token)
    : library(library), devClass(describe(*devClass)), token(token)
{
}

ShareMountPoint::~ShareMountPoint()
{
    // Nothing is sent for a lost mount point or for a library that is away; the next agreement
    // with the manager settles those.
    if (isLost || shareIsAway(library.name)) return;
    ShareManager manager(library);
    // Refused: a volume was mounted for a user who gave up before the answer came.
    if (manager && smReleaseMountPoint(*manager, devClass, token) == libShareRefused)
        shareSynchronizeSoon(library.name);
}

// Turns the manager's result into an MmsRc. 14, 15 and 60 all come down to having no free drive,
// and 2 to a cancellation; any other number, such as 3, is a plain failure.
static MmsRc answerOf(int managers)
{
    enum { cancelled = 2, noMountPoint = 14, noDrives = 15, timedOut = 60 };
    if (managers == cancelled) return mmsCancelled;
    return managers == noMountPoint || managers == noDrives || managers == timedOut ? mmsNoFreeDrive : mmsFailed;
}

static MmsRc ask(const Library& library, const DevClass& devClass, const LibShareWanted& wanted,
                 std::vector<LibShareToken>& tokens)
{
    ShareManager manager(library);
    if (!manager) return mmsFailed;
    int result = 0;
    const ShareManager::Wait wait(manager);
    const int rc = smAcquireMountPoint(*manager, describe(devClass), wanted, tokens, result);
    // Wait ends the request when the work is cancelled, which shows up as an error in rc. So an
    // error of unwanted work counts as a cancellation, not as a failure.
    if (rc && tmIsUnwanted()) return mmsCancelled;
    return rc ? mmsFailed : result ? answerOf(result) : mmsOk;
}

// An idle volume has a null pointer, which equals no address, so it does not keep a mount point
// busy.
static bool isFree(const ShareMountPoint& mountPoint) REQUIRES(shareMutex)
{
    return std::none_of(shareVolumes.begin(), shareVolumes.end(),
                        [&](const auto& one) { return one.second.mountPoint.get() == &mountPoint; });
}

// A mount point serves only the session and process that reserved it, and only for its own device
// class. A lost one serves nobody.
static bool isMine(const ShareMountPoint& mountPoint, const DevClass& devClass)
{
    const ThreadContext me = pkGetThreadContext(), &user = mountPoint.user;
    return !mountPoint.isLost && user.session == me.session && user.process == me.process &&
           mountPoint.devClass.name == devClass.name;
}

MmsRc shareReserve(const DevClassPointer& devClass, std::size_t count, std::uint32_t rank, bool waits,
                   std::vector<std::shared_ptr<void>>& reserved)
{
    const LibraryPointer library = mmsFindLibDesc(devClass->library);
    if (!library || !shareInitializeSharedLibrary(*library)) return mmsFailed;
    std::vector<LibShareToken> tokens;
    const LibShareWanted wanted{.outputs = static_cast<std::uint32_t>(count), .waits = waits, .priority = rank};
    if (const MmsRc rc = ask(*library, *devClass, wanted, tokens)) return rc;
    // Each token becomes one mount point. The caller owns it through reserved, while mountPoints
    // merely observes it, so dropping reserved gives it back unless a volume holds it too.
    for (const LibShareToken& token : tokens) {
        const auto mountPoint = std::make_shared<ShareMountPoint>(*library, devClass, token);
        reserved.push_back(mountPoint);
        const Locked lock(shareMutex);
        mountPoints.push_back(mountPoint);
    }
    return mmsOk;
}

// Finds a mount point of this session or process that has no volume, or reserves a new one.
static MmsRc findMountPoint(const Library& library, const MmsMount& mount, ShareMountPointer& found)
{
    for (ShareMountPointer& one : shareMountPoints(library.name)) {
        const Locked lock(shareMutex);
        // A mount that tries again can get the mount point of its previous attempt here, since
        // giveBack() leaves it without a volume. If that close failed, the mount point is lost and
        // is passed over.
        if (!isMine(*one, *mount.devClass) || !isFree(*one)) continue;
        found = std::move(one);
        return mmsOk;
    }
    std::vector<std::shared_ptr<void>> reserved;
    const PvrRank rank = pvrRankOf(mount.writes ? PvrMode::write : PvrMode::read);
    if (const MmsRc rc = shareReserve(mount.devClass, 1, static_cast<std::uint32_t>(rank), true, reserved)) return rc;
    // shareReserve() has put a ShareMountPoint behind the void pointer, so the cast restores the
    // type and shares the ownership.
    found = std::static_pointer_cast<ShareMountPoint>(reserved.front());
    return mmsOk;
}

// ---- Volumes that the manager has taken back -----------------------------------------------------------------------

static void closeDevice(const ShareVolume& volume)
{
    // A type without endUse has nothing to end. The second argument tells whether this server
    // mounted the volume itself.
    const PvrTypeRow* const type = pvrTypeOf({.type = volume.type});
    if (type && type->endUse) type->endUse(volume.device, volume.own != nullptr);
}

// Dismounts a volume that the manager has taken back.
static void letGo(const std::string& library, const std::string& volume, const ShareVolume& one)
{
    // If the volume has no mount point but the local dismount still finds it in use, only its
    // device is closed. A volume with a mount point is left to its user.
    if (mmsDismountIdleVolume(library, volume) == mmsVolumeInUse && !one.mountPoint) closeDevice(one);
}

// Marks and copies the matching entries under the mutex, and dismounts them after its release. For
// an idle volume the copy takes over own, so that an OwnMount ends with the vector, and its
// program does not run while the mutex is held.
template <typename Is> static void forgetAll(const std::string& library, Is is)
{
    std::vector<std::pair<std::string, ShareVolume>> volumes;
    {
        const Locked lock(shareMutex);
        for (auto& [key, one] : shareVolumes) {
            if (key.first != library || !is(key.second, one)) continue;
            one.isTakenBack = true;
            volumes.emplace_back(key.second, one);
            if (!one.mountPoint) one.own = nullptr; // it ends with this call
        }
    }
    for (const auto& [volume, one] : volumes) letGo(library, volume, one);
}

void shareForgetIdleVolumes(const std::string& library)
{
    forgetAll(library, [](const std::string&, const ShareVolume& one) { return !one.mountPoint; });
}

// Forgets earlier uses of this volume and of this drive.
static void forgetBefore(const std::string& library, const LibShareOpen& now)
{
    // If volume A is now in drive 2, an entry for A in drive 1 is out of date, and so is one for
    // volume B in drive 2. Both match.
    forgetAll(library, [&now](const std::string& volume, const ShareVolume& one) {
        return volume == now.volume || one.drive == now.drive;
    });
}

// ---- Mounting ------------------------------------------------------------------------------------------------------

namespace
{
struct OwnMount { // a volume of an EXTERNAL library that this storage agent has mounted itself
    // Counted from before the mount, so that giveAll() also notices a mount that is still under
    // way.
    OwnMount() { count++; }
    // Members are destroyed after this body, so the reservation lasts until the dismount is over.
    // pvrShareGetIdleVol() relies on that to learn when the volume is out.
    ~OwnMount()
    {
        if (program) (void)program->dismount(volume);
        count--;
    }
    static inline std::atomic<int> count{0};
    std::string volume{};
    MmsVolReservation reservation{}; // from the request for the mount to the end of the dismount
    std::unique_ptr<ExtManager> program{};
};

// The state of one shareMountVolume() call, passed from step to step. open first carries the
// request and then the manager's answer, and is cleared for each attempt. The references must
// outlive the call.
struct Mounting {
    const Library& library;
    MmsMount& mount;
    MmsDrive& drive;
    const PvrTypeRow& type;
    ShareMountPointer mountPoint{};
    LibShareOpen open{};
    std::shared_ptr<void> own{};
};
} // namespace

static const char* nameOf(const MmsMount& mount) { return mount.volume.empty() ? "*SCRATCH*" : mount.volume.c_str(); }

// The result of a mount that has failed at the manager. mmsDriveAway: the manager no longer knows the mount point.
static MmsRc refuse(const Mounting& one, int result)
{
    enum { noVolume = 3, unknown = 46, noMountPoint = 50 };
    // Once it is marked as lost, findMountPoint() passes it over and its destructor sends nothing.
    // A replacement comes from shareReserve(), which first agrees with the manager.
    if (result == noMountPoint) {
        one.mountPoint->isLost = true;
        shareNoteManagerLost(one.library.name);
        return mmsDriveAway;
    }
    outMountMsgf(SHARE_MOUNT_REFUSED, nameOf(one.mount));
    if (tmIsUnwanted()) return mmsCancelled;
    // If the request itself failed, result can still be 0, which ends here as mmsFailed.
    return result == noVolume || result == unknown ? mmsTold : mmsFailed;
}

static MmsRc askForVolume(Mounting& one)
{
    ShareManager manager(one.library);
    if (!manager) return mmsFailed;
    one.open.volume = one.mount.volume;
    one.open.writes = one.mount.writes;
    one.open.use = one.mount.lastUse;
    int result = 0;
    const ShareManager::Wait wait(manager);
    const int rc = smOpenVol(*manager, one.mountPoint->devClass, one.mountPoint->token, one.open, result);
    // With volume /pool/v/0001.bfs and device /mnt/x, the device becomes /mnt/x/0001.bfs. Without
    // a slash rfind() gives npos, which min() turns into the size, so that substr() appends
    // nothing instead of throwing.
    if (one.mount.devClass->type == DeviceType::file) // the manager's answer has only the file's directory
        one.open.device += one.open.volume.substr(std::min(one.open.volume.rfind('/'), one.open.volume.size()));
    return rc || result ? refuse(one, result) : mmsOk;
}

static bool closeAtManager(const Library& library, const ShareMountPoint& mountPoint, const std::string& drive,
                           LibShareClose close)
{
    // Without an agreement the manager could not match the token, so nothing is sent and the
    // drive's use is not taken.
    if (!shareIsReady(library.name)) return false;
    ShareManager manager(library);
    if (!manager) return false;
    const MmsDriveUse use = mmsTakeDriveUse({library.name, drive});
    close.kilobytes = use.kilobytes;
    close.needsCleaning = use.wantsCleaning;
    // The |= keeps a failure that the caller has set, even if the drive's health is noted as
    // working. A silent drive sets only this flag, a broken one also the next.
    close.hasDriveFailed |= use.health != DriveHealth::works;
    close.isDriveBroken = use.health == DriveHealth::broken;
    std::uint32_t token = mountPoint.token.number;
    return smCloseVol(*manager, close, token) == 0;
}

static bool tellClosed(const Library& library, ShareMountPoint& mountPoint, const std::string& drive,
                       const LibShareClose& how)
{
    if (mountPoint.isLost) return false;
    if (closeAtManager(library, mountPoint, drive, how)) return true;
    // It is unknown whether the manager has carried out the close. So the mount point is not used
    // again, and a new agreement settles what each side holds.
    mountPoint.isLost = true;
    shareSynchronizeSoon(library.name);
    return false;
}

// Gives back a volume that cannot be used. `isLost`: its drive has no device here, and the manager prefers others now.
static void giveBack(Mounting& one, bool isLost)
{
    // Dropped first, so that a program that mounted the volume here can dismount it before the
    // manager hears that it is free.
    one.own.reset();
    const LibShareClose close{.volume = one.open.volume, .dismounts = true, .waits = true, .hasDriveFailed = isLost};
    (void)tellClosed(one.library, *one.mountPoint, one.open.drive, close);
    // A scratch volume was chosen for this request alone, so it is also given up as a volume of
    // this server.
    if (one.mount.volume.empty()) shareDeleteVolume(one.library.name, one.open.volume);
}

// Finds the drive's device by serial number, since its name here can differ from its name at the manager. mmsDriveAway:
// there is none here, but the manager may choose another drive.
static MmsRc findDevice(Mounting& one)
{
    const std::string& serial = one.open.serial;
    std::string& device = one.open.device;
    DeviceIdentity identity;
    // Without a serial number there is nothing to compare, so the device is treated like a busy
    // one: the manager's name for it is used unless the search finds another.
    const int error = serial.empty() ? EBUSY : scsiIdentify(device, identity, false);
    // A device that does not report its serial number is accepted as well; awaitLabel() still
    // checks the volume in it.
    if (!error && (identity.serial == serial || identity.serial.empty())) return mmsOk;
    std::string found = device;
    if (platformOptions.sanDiscovery == sanOn) (void)pvrCheckNewDevicePath(serial, scsiTape, device, found);
    // found starts as device, so a difference means that the search has found the drive under
    // another name. The manager is told, but the mount goes on with the new name even if no
    // session can be had.
    if (found != device) {
        outMountMsgf(REMOTE_UPDATE_WITH_NEW_SAN_DISCOVERED_PATH, admGetServerName(), one.open.drive, device, found);
        ShareManager manager(one.library);
        if (manager) smUpdatePathInfo(*manager, one.library.name, one.open.drive, found);
        device = found;
        return mmsOk;
    }
    if (error == EBUSY) return mmsOk; // awaitLabel() waits until the manager has closed the drive
    if (error)
        outMountMsgf(PVR_UNABLE_TO_OPEN_DRIVE, device, error);
    else
        outMountMsgf(CAN_NOT_FIND_DRIVE_PATH, one.library.name, one.open.drive, identity.serial);
    return mmsDriveAway;
}

// Checks the volume's label. Waits if the manager still has the drive open.
static MmsRc awaitLabel(const Mounting& one)
{
    static constexpr std::uint64_t longestNs = 360'000'000'000;
    static constexpr std::uint32_t pauseMs = 500;
    const std::uint64_t end = clockMonotonicNs() + longestNs;
    const std::string drive = mmsGetDriveName(one.drive.definition());
    std::string label;
    PvrRc rc = one.type.readLabel(one.drive.device(), label);
    // Looks about twice a second for at most six minutes. Only an unreachable or empty drive is
    // worth waiting for: a label that was read or any other error ends the loop, as do a
    // cancellation and a drive that no longer works.
    while ((rc == pvrUnreachable || rc == pvrNoVolume) && clockMonotonicNs() < end && !tmIsUnwanted() &&
           one.drive.works() && !pkDelayThread(pauseMs))
        rc = one.type.readLabel(one.drive.device(), label);
    // A file's label lacks the directory: label 0001.bfs fits volume /pool/v/0001.bfs. The added
    // slash keeps a label 1.bfs from fitting it too.
    if (!rc && (label == one.open.volume || one.open.volume.ends_with("/" + label))) return mmsOk;
    if (rc)
        outMountMsgf(LABEL_IO_ERROR, one.open.volume, drive);
    else
        outMountMsgf(VOLUME_SWITCHED, one.type.name, one.open.volume, drive, label);
    // Another drive is tried only if this one has stopped working. A wrong label is a matter of
    // the volume, so it fails the mount.
    return rc && !one.drive.works() ? mmsDriveAway : mmsFailed;
}

static void note(const Mounting& one)
{
    const Locked lock(shareMutex);
    shareVolumes[{one.library.name, one.open.volume}] = {.drive = one.open.drive,
                                                         .device = one.open.device,
                                                         .type = one.mount.devClass->type,
                                                         .mountPoint = one.mountPoint,
                                                         .own = one.own};
}

// Whether this server still has the volume, in the same drive.
static bool isStillThere(Mounting& one)
{
    const Locked lock(shareMutex);
    const auto at = shareVolumes.find({one.library.name, one.open.volume});
    if (!one.drive || at == shareVolumes.end() || at->second.isTakenBack || at->second.drive != one.open.drive)
        return false;
    // For a volume that was mounted here, the manager's answer names a program and not a device,
    // so the device is taken from the earlier mount.
    one.own = at->second.own;
    if (one.own) one.open.device = at->second.device;
    return at->second.device == one.open.device;
}

static void forget(const Library& library, const std::string& volume)
{
    std::shared_ptr<void> own; // ends after the mutex is released
    const Locked lock(shareMutex);
    const auto at = shareVolumes.find({library.name, volume});
    if (at == shareVolumes.end()) return;
    own = std::move(at->second.own);
    shareVolumes.erase(at);
}

// Has the volume of an EXTERNAL library mounted by the program that the server has named in place of a device.
static MmsRc mountHere(Mounting& one)
{
    const auto own = std::make_shared<OwnMount>();
    const std::string& library = one.library.name;
    std::unique_ptr<ExtManager> program;
    MmsMount mount = one.mount;
    mount.volume = own->volume = one.open.volume;
    const std::uint64_t end = mmsWaitEnd(*mount.devClass);
    if (const MmsRc rc = own->reservation.obtain(library, mount.volume, MmsVolumeUse::mount, end)) return rc;
    if (const MmsRc rc = ExtManager::startFrom(one.open.device, library, program)) return rc;
    if (const MmsRc rc = program->mount(mount, one.open.volume, one.open.device)) return rc;
    // Stored only after the mount has succeeded. On each earlier return the destructor of OwnMount
    // finds no program, so it dismounts nothing and just frees the reservation.
    own->program = std::move(program);
    one.own = own;
    return mmsOk;
}

// Takes the drive that the manager has chosen. mmsDriveAway: another drive may work.
static MmsRc takeDrive(Mounting& one)
{
    if (isStillThere(one)) return awaitLabel(one); // the drive can have lost its power
    // The old entry is out of date now. Without it shareDismountVolume() returns early, so a
    // dismount of the earlier mount tells the manager nothing.
    if (!one.mount.volume.empty()) forget(one.library, one.mount.volume);
    one.drive.release();
    forgetBefore(one.library.name, one.open);
    if (one.library.externalManager)
        if (const MmsRc rc = mountHere(one)) return rc;
    Drive drive{one.library.name, one.open.drive};
    drive.deviceType = static_cast<std::uint32_t>(one.mount.devClass->type);
    drive.serial = one.open.serial;
    drive.cleanFrequency = one.open.cleanFrequency;
    one.drive.adopt(std::move(drive), one.open.device);
    MmsRc rc = awaitLabel(one);
    if (!rc && one.type.sides && one.type.sides->areTwo(one.drive.device())) {
        outDiagf(HERE, "Libtype shared does not support two sided media.");
        rc = mmsFailed;
    }
    if (rc) {
        closeDevice({.device = one.open.device, .type = one.type.type, .own = one.own});
        return rc;
    }
    outMountMsgf(MOUNT_COMPLETE_DRIVE, one.type.name, one.open.volume, mmsGetDriveName(one.drive.definition()));
    return mmsOk;
}

static MmsRc mountOnce(Mounting& one)
{
    one.open = {};
    if (const MmsRc rc = askForVolume(one)) {
        forget(one.library, one.mount.volume); // so that its dismount is not reported to the manager
        return rc;
    }
    // A request for a certain volume must be answered with that volume, whereas a scratch request
    // accepts whichever the manager has chosen.
    const bool isIt = one.mount.volume.empty() || one.mount.volume == one.open.volume;
    MmsRc rc = isIt && !one.open.device.empty() ? findDevice(one) : mmsFailed;
    const bool isThere = !rc;
    if (isThere) rc = takeDrive(one);
    // The drive is blamed only if no usable device came out of the answer. Errors after that, such
    // as a wrong label, leave the verdict to the drive's noted health.
    if (rc) giveBack(one, !isThere);
    if (rc && isThere) one.drive.release(); // after giveBack, which tells the manager the drive's state
    return rc;
}

MmsRc shareMountVolume(const Library& library, MmsMount& mount, MmsDrive& drive)
{
    static constexpr int mostDrives = 5;
    const PvrTypeRow* const type = pvrTypeOf(*mount.devClass);
    if (!type || !type->readLabel) return mmsNoMount;
    // Without an agreement, nothing backs a drive that was kept from an earlier mount, so it is
    // released before both sides agree anew.
    if (!shareIsReady(library.name)) drive.release();
    if (!shareInitializeSharedLibrary(library)) return mmsFailed;
    // Lasts until note() has run. An audit that begins afterwards finds the volume in shareVolumes
    // and keeps it, even if it is a scratch volume that is in no pool yet.
    const ShareMounting mounting(library.name);
    Mounting one{library, mount, drive, *type};
    MmsRc rc = mmsDriveAway;
    // Goes on only after mmsDriveAway, for at most five attempts; success and all other errors end
    // it at once. If the fifth drive fails as well, the caller gets mmsDriveAway.
    for (int tries = 0; tries < mostDrives && rc == mmsDriveAway; tries++) {
        if (const MmsRc none = findMountPoint(library, mount, one.mountPoint)) {
            forget(library, mount.volume);
            return none;
        }
        rc = mountOnce(one);
    }
    if (rc) return rc;
    note(one);
    // Tells the caller of a scratch request which volume it has got.
    mount.volume = one.open.volume;
    return mmsOk;
}

// ---- Idle volumes --------------------------------------------------------------------------------------------------

// Tells the manager that the volume is idle.
bool shareRestVolume(const MmsDrive& drive, const std::string& volume, std::uint32_t retentionMinutes)
{
    const LibraryPointer library = mmsFindLibDesc(drive.definition().library);
    ShareMountPointer mountPoint;
    {
        const Locked lock(shareMutex);
        const auto at = shareVolumes.find({drive.definition().library, volume});
        if (at == shareVolumes.end() || !library) return false;
        // This copy keeps the mount point alive when the entry's pointer is cleared below, so its
        // destructor runs after the mutex is released.
        mountPoint = at->second.mountPoint;
    }
    pvrTellTapeUse(drive.device());
    if (!mountPoint || !tellClosed(*library, *mountPoint, drive.definition().name,
                                   {.volume = volume, .retentionMinutes = retentionMinutes}))
        return false;
    (void)POINT("share.rest");
    {
        const Locked lock(shareMutex);
        shareVolumes[{library->name, volume}].mountPoint = nullptr;
    }
    return shareIsReady(library->name); // else the manager takes back the drives of idle volumes
}

static bool tellDismounted(const Library& library, const ShareVolume& one, const std::string& volume)
{
    // A volume in use is closed and dismounted by one request through its mount point. An idle one
    // has no mount point left, so the manager gets a separate request that names the volume.
    if (one.mountPoint) return tellClosed(library, *one.mountPoint, one.drive, {.volume = volume, .dismounts = true});
    if (!shareIsReady(library.name)) return false;
    ShareManager manager(library);
    return manager && smDismountVol(*manager, volume, !pkIsHalting()) == 0;
}

void shareDismountVolume(MmsDrive& drive, const std::string& volume)
{
    const Drive& definition = drive.definition();
    const std::string name = mmsGetDriveName(definition);
    const LibraryPointer library = mmsFindLibDesc(definition.library);
    ShareVolume one;
    {
        const Locked lock(shareMutex);
        const auto at = shareVolumes.find({definition.library, volume});
        if (at == shareVolumes.end() || !library) return;
        // Taken out of the map before anything is sent. A second dismount then finds no entry, and
        // both own and the mount point end without the mutex.
        one = std::move(at->second);
        shareVolumes.erase(at);
    }
    drive.tell(DriveState::empty, {});
    one.own.reset();
    if (one.isTakenBack) return;
    const PvrTypeRow* const type = drive.type();
    if (tellDismounted(*library, one, volume))
        outMountMsgf(MMS_VOLUME_DISMOUNTED, type ? type->name : "?", volume, name, library->name);
    else
        outMountMsgf(SHARE_DISMOUNT_LOST, volume, name);
}

// Gives the volume up at the manager, on another thread: a caller that ends a transaction must not wait.
void shareDeleteVolume(const std::string& name, const std::string& volume)
{
    mmsDoLater([name, volume] {
        const LibraryPointer library = mmsFindLibDesc(name);
        if (!library || mmsIsVolumeUsed(volume)) return; // it may have been defined again
        // Starts as lost, so that a failed agreement or an unreachable manager puts the volume
        // into unreleased for another try. libShareUnknown passes silently: the manager does not
        // have the volume, so nothing is left to release.
        int rc = libShareLost;
        if (shareInitializeSharedLibrary(*library))
            if (ShareManager manager(*library); manager) rc = smReleaseSharedLibVol(*manager, name, volume);
        if (rc == libShareLost) {
            const Locked lock(shareMutex);
            unreleased.emplace(name, volume);
        } else if (rc && rc != libShareUnknown) {
            outMsgf(MMS_SCRATCH_RELEASE_FAILED, volume);
        }
    });
}

void shareReleasePending()
{
    mmsDoLater([] {
        std::set<ShareVolumeKey> left;
        {
            const Locked lock(shareMutex);
            // Takes the whole set at once. A volume that fails again goes into the emptied set
            // without disturbing the loop, and the mutex is free for shareIsNeeded(), which locks
            // it itself.
            left.swap(unreleased);
        }
        for (const ShareVolumeKey& one : left)
            if (!shareIsNeeded(one)) shareDeleteVolume(one.first, one.second);
    });
}

// ---- Requests of the manager ---------------------------------------------------------------------------------------

static int giveIdleVolume(const std::string& volume, bool isForManager)
{
    std::string library;
    ShareVolume one;
    {
        const Locked lock(shareMutex);
        // The request names no library, so the first entry with this volume name counts.
        const auto at = std::find_if(shareVolumes.begin(), shareVolumes.end(),
                                     [&](const auto& known) { return known.first.second == volume; });
        if (at == shareVolumes.end()) return pvrShareUnknown;
        if (at->second.mountPoint || !isForManager) return pvrShareRefused;
        at->second.isTakenBack = true;
        library = at->first.first;
        one = at->second;
        at->second.own = nullptr; // it ends with this call
    }
    letGo(library, volume, one);
    return pvrShareOk;
}

void pvrShareForgetIdle()
{
    mmsDoLater([] {
        for (const LibraryPointer& library : mmsAllLibraries()) shareForgetIdleVolumes(library->name);
    });
}

// Gives back all volumes of EXTERNAL libraries. pvrShareRefused: some are in use, or on their way, which can take long.
static int giveAll()
{
    // Includes mounts that have only begun, so the answer stays a refusal until the last of them
    // has ended. The dismounts started below run later, which is why this call refuses too.
    if (!OwnMount::count) return pvrShareOk;
    for (const LibraryPointer& library : mmsAllLibraries())
        if (library->externalManager) mmsDoLater([name = library->name] { shareForgetIdleVolumes(name); });
    return pvrShareRefused;
}

int pvrShareGetIdleVol(const std::string& volume, bool isForManager)
{
    static constexpr std::uint64_t forever = UINT64_MAX;
    if (volume.empty()) return isForManager ? giveAll() : pvrShareUnknown;
    const int rc = giveIdleVolume(volume, isForManager);
    if (rc == pvrShareRefused) return rc;
    // An unknown volume gets here as well, since its entry can be gone while its dismount still
    // runs. The OwnMount holds the reservation until then, so obtaining it waits for the end. The
    // temporary object gives it up again at once.
    for (const LibraryPointer& library : mmsAllLibraries()) // the manager lends the volume to others once it is out
        if (library->externalManager &&
            MmsVolReservation().obtain(library->name, volume, MmsVolumeUse::mount, forever) != mmsOk)
            return pvrShareRefused;
    return rc;
}

int pvrSharePreemptMP(const LibShareClass& of, std::uint32_t token)
{
    for (const ShareMountPointer& one : shareMountPoints(of.library)) {
        if (one->token.number != token || one->devClass.name != of.name) continue;
        // The order matters: pvrEnd() is called only if pvrReleaseKept() has returned false.
        return pvrReleaseKept(one->user, of.name) || pvrEnd(one->user) ? pvrShareOk : pvrShareRefused;
    }
    return pvrShareUnknown;
}

// ---- Lost mount points ---------------------------------------------------------------------------------------------

void shareGiveUp(ShareMountPoint& mountPoint)
{
    // Set before the search, so that from now on findMountPoint() does not choose it and its
    // destructor does not give it back.
    mountPoint.isLost = true;
    ShareVolume lost;
    {
        const Locked lock(shareMutex);
        for (const auto& [key, one] : shareVolumes)
            if (one.mountPoint.get() == &mountPoint) lost = one;
    }
    // An empty device means that no volume was using the mount point. Working on a copy lets
    // pvrRevokeTape() run without the mutex.
    if (!lost.device.empty()) pvrRevokeTape(lost.device);
}
