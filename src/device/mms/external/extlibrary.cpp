// Libraries of the type EXTERNAL. A separate program, the library's manager, has the drives and knows the volumes.
#include <algorithm>
#include <atomic>
#include <map>

#include "accounts/accounts.h"
#include "accounts/settings.h"
#include "db/tmwaits.h"
#include "device/mms/external/extmanager.h"
#include "device/mms/mmsinventory.h"
#include "device/mms/mmslibrarywork.h"
#include "device/mms/mmsloaded.h"
#include "device/mms/mmsmounted.h"
#include "device/mms/mmsvolumes.h"
#include "device/pvr.h"
#include "device/pvropen.h"
#include "kernel/options.h"
#include "kernel/pkthread.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/mutex.h"
#include "session/smlibclient.h"

static constexpr const char* libraryKeywords[] = {"LANFREE", "OBEYMOUNTRETENTION", "AUTOLABEL"};

static MmsRc completeLibrary(Library& library, const char*& keyword)
{
    keyword = "LANFREE";
    if (!library.isLanFree.value_or(1)) return mmsBadAttribute;
    library.isLanFree = 1;
    if (!library.obeysMountRetention) library.obeysMountRetention = 0;
    if (!library.autoLabel) library.autoLabel = AutoLabel::yes;
    return mmsOk;
}

// ---- Volumes in drives ---------------------------------------------------------------------------------------------

namespace
{
struct Mounted {
    std::unique_ptr<ExtManager> manager{}; // the program, which runs until the dismount; null: lent to a storage agent
    bool isGivenUp = false;                // the volume becomes a scratch volume at the dismount
};
} // namespace

using Key = std::pair<std::string, std::string>; // library and volume
static PkMutex mutex("volumes in external libraries");
static std::map<Key, Mounted> mounted GUARDED_BY(mutex);

static Mounted takeBack(const Key& key)
{
    const Locked lock(mutex);
    Mounted one = std::move(mounted[key]);
    mounted.erase(key);
    return one;
}

static bool extMarkForRelease(const Key& key) // false: the volume is in no drive
{
    const Locked lock(mutex);
    const auto at = mounted.find(key);
    if (at != mounted.end()) at->second.isGivenUp = true;
    return at != mounted.end();
}

// ---- Mounting ------------------------------------------------------------------------------------------------------

namespace
{
struct Mounting {
    const Library& library;
    MmsMount& mount;
    MmsDrive& drive;
    const PvrTypeRow& type;
    std::unique_ptr<ExtManager> manager{};
    std::string volume{};
    std::vector<std::string> sound{}; // scratch volumes that this mount has not used, but another can

    bool isScratch() const { return mount.volume.empty(); }
};
} // namespace

// Waits until the drive is ready, since the manager answers as soon as the cartridge is in the drive.
static MmsRc awaitReady(const Mounting& one)
{
    static constexpr std::uint64_t longestNs = 360'000'000'000;
    static constexpr std::uint32_t pauseMs = 200;
    const std::uint64_t end = clockMonotonicNs() + longestNs;
    const std::string& device = one.drive.device();
    std::string label;
    PvrRc rc;
    do {
        rc = one.type.readLabel(device, label);
    } while ((rc == pvrNoVolume || rc == pvrUnreachable) && clockMonotonicNs() < end && !tmIsUnwanted() &&
             one.drive.works() && !pkDelayThread(pauseMs));
    if (one.type.endUse) one.type.endUse(device, false);
    if (!one.drive.works()) return mmsDriveAway;
    if (rc != pvrNoVolume && rc != pvrUnreachable) return mmsOk;
    outMountMsgf(MMS_DRIVE_TIME_OUT, device, one.library.name);
    return mmsFailed;
}

static MmsRc adopt(const Mounting& one, const std::string& device)
{
    static constexpr std::uint32_t pauseMs = 100, mostPauses = 100;
    DriveView view; // of the last mount there, whose dismount may just be ending
    for (std::uint32_t i = 0; mmsFindDriveDesc(one.library.name, device, view); i++)
        if (i == mostPauses || pkDelayThread(pauseMs)) return mmsDriveInUse;
    Drive drive{one.library.name, device};
    drive.deviceType = static_cast<std::uint32_t>(one.mount.devClass->type);
    one.drive.adopt(std::move(drive), device);
    return mmsOk;
}

static MmsRc checkVolume(const Mounting& one)
{
    if (tmIsUnwanted()) return mmsCancelled;
    if (one.isScratch() && mmsIsVolumeUsed(one.volume)) {
        outMountMsgf(SCRATCH_REJECT_LIBRARY, one.volume, one.library.name);
        return mmsTold;
    }
    if (const MmsRc rc = awaitReady(one)) return rc;
    return mmsCheckLoaded({one.library, one.mount, one.drive, one.volume});
}

// Mounts the volume, or a scratch volume. mmsTold: this volume cannot be used.
static MmsRc mountOne(Mounting& one)
{
    std::string device;
    if (const MmsRc rc = one.manager->mount(one.mount, one.volume, device)) {
        if (rc == mmsTold)
            outMountMsgf(MMS_LIBVOL_NOT_AVAILABLE, one.isScratch() ? "SCRTCH" : one.volume, one.library.name);
        return rc == mmsTold && one.isScratch() ? mmsNothingFits : rc; // no other drive helps
    }
    MmsRc rc = adopt(one, device);
    if (!rc) rc = checkVolume(one);
    if (!rc) return mmsOk;
    if (one.drive && one.type.endUse) one.type.endUse(device, true);
    one.drive.release();
    outMountMsgf(MOUNT_NOTCOMPLETE_DRIVE, one.type.name, one.volume, device);
    (void)one.manager->dismount(one.volume);
    if (rc != mmsTold && one.isScratch()) one.sound.push_back(one.volume);
    return rc;
}

// A scratch mount tries the volumes that the manager chooses, until the class can use one. Volumes that another mount
// can use go back to the manager at the end: sooner, it would choose them again. Unusable volumes never go back.
static MmsRc mountAny(Mounting& one)
{
    static constexpr int most = 10;
    MmsRc rc = mmsTold;
    for (int i = 0; i < most && (rc == mmsTold || rc == mmsOtherKind); i++) rc = mountOne(one);
    for (const std::string& volume : one.sound) (void)one.manager->release(volume);
    return rc;
}

static MmsRc mountWanted(Mounting& one) { return one.isScratch() ? mountAny(one) : mountOne(one); }

// ---- Storage agents ------------------------------------------------------------------------------------------------

static bool isReachedBy(const Library& library, const std::string& agent)
{
    std::string program;
    return mmsFindPathFrom(agent, {library.name}, program) == mmsOk;
}

static bool reachesAny(const std::string& agent)
{
    const std::vector<LibraryPointer> all = mmsAllLibraries();
    return std::any_of(all.begin(), all.end(), [&agent](const LibraryPointer& one) {
        return one->type == LibraryType::external && isReachedBy(*one, agent);
    });
}

// Takes back all volumes that agents have kept since before this server's start, also new ones that no pool has yet.
// The clients that still use one there have lost their sessions here, and soon leave it. Each mount asks, so that each
// can be cancelled, until one has had all answers.
static void takeBackOld(std::uint64_t end)
{
    static constexpr std::uint32_t lookAgainMs = 1000;
    static std::atomic<bool> isDone = false;
    if (isDone || !mmsKnowsVolumes()) return;
    for (const auto& server : serverDirectory.all()) {
        ServerSession agent;
        if (!reachesAny(server->name) ||
            smServOpenSession({.server = server->name, .mode = OpenMode::librarySharing}, agent) != servOk)
            continue;
        while (!isDone && smGetIdleVol(*agent, {}) == libShareRefused && clockMonotonicNs() < end)
            if (tmIsUnwanted() || pkDelayThread(lookAgainMs)) return;
    }
    isDone = true;
}

// Lends the volume to a storage agent, which has it mounted by a manager of its own. A scratch volume is chosen and
// labelled here first.
static MmsRc lend(const Library& library, MmsMount& mount, MmsDrive& drive)
{
    if (mount.owner != admGetServerName()) return mmsFailed;
    if (mount.volume.empty()) {
        MmsMount here{.devClass = mount.devClass, .writes = true, .isEmpty = true, .lastUse = mount.lastUse};
        MmsDrive own;
        if (const MmsRc rc = mmsMountVolume(here, own)) return rc;
        mount.volume = here.volume;
    }
    MmsVolReservation reservation;
    const std::uint64_t end = mmsWaitEnd(*mount.devClass);
    if (!reservation.obtainFor("MOUNT REQUEST", library.name, mount.volume, MmsVolumeUse::mount, end)) return mmsFailed;
    reservation.keep();
    Drive place{library.name, mount.client + ":" + mount.volume};
    place.owner = mount.client;
    drive.adopt(place, place.name);
    const Locked lock(mutex);
    mounted[{library.name, mount.volume}] = {};
    return mmsOk;
}

static MmsRc mountVolume(const Library& library, MmsMount& mount, MmsDrive& drive)
{
    const PvrTypeRow* const type = pvrTypeOf(*mount.devClass);
    if (!type || !type->readLabel) return mmsNoMount;
    Mounting one{library, mount, drive, *type};
    MmsVolReservation reservation;
    if (one.isScratch() && !mount.writes) return mmsFailed;
    takeBackOld(mmsWaitEnd(*mount.devClass));
    if (tmIsUnwanted()) return mmsCancelled;
    if (!mount.client.empty()) return lend(library, mount, drive);
    const std::uint64_t end = mmsWaitEnd(*mount.devClass);
    if (!one.isScratch() &&
        !reservation.obtainFor("MOUNT REQUEST", library.name, mount.volume, MmsVolumeUse::mount, end))
        return mmsFailed;
    if (const MmsRc rc = ExtManager::start(library.name, one.manager)) return rc;
    MmsRc rc = mountWanted(one);
    if (rc == mmsFailed && !tmIsUnwanted()) { // idle volumes may have the only drives that work
        (void)PvrKeep::giveUp();
        while (mmsFreeIdleDrive(library.name)) {
        }
        rc = mountWanted(one);
    }
    if (rc) return rc;
    if (one.isScratch()) (void)reservation.obtain(library.name, one.volume, MmsVolumeUse::mount);
    reservation.keep();
    mount.volume = one.volume;
    outMountMsgf(MOUNT_COMPLETE_DRIVE, type->name, one.volume, drive.device());
    const Locked lock(mutex);
    mounted[{library.name, one.volume}].manager = std::move(one.manager);
    return mmsOk;
}

static void extReleaseScratchVolume(const std::string& library, const std::string& volume)
{
    std::unique_ptr<ExtManager> manager;
    const bool isAway = ExtManager::start(library, manager) != mmsOk;
    if (mmsIsVolumeUsed(volume)) return; // it was defined again meanwhile
    if (isAway || manager->release(volume) != mmsOk) outMsgf(MMS_SCRATCH_RELEASE_FAILED, volume);
}

static void dismountVolume(MmsDrive& drive, const std::string& volume)
{
    const std::string library = drive.definition().library;
    const PvrTypeRow* const row = drive.type();
    const char* const type = row ? row->name : "?";
    Mounted one = takeBack({library, volume});
    if (one.manager) {
        const bool isOut = one.manager->dismount(volume) == mmsOk;
        outMountMsgf(isOut ? MMS_VOLUME_DISMOUNTED : MMS_DISMOUNT_FAILED, type, volume, drive.device(), library);
    }
    MmsVolReservation::endKept(library, volume);
    one.manager.reset();
    if (one.isGivenUp) extReleaseScratchVolume(library, volume);
}

// ---- Deleted volumes -----------------------------------------------------------------------------------------------

// Gives up the volume on another thread, as a transaction's end must not wait.
static void deleteVolume(const std::string& library, const std::string& volume)
{
    mmsDoLater([library, volume] {
        if (extMarkForRelease({library, volume}))
            (void)mmsDismountIdleVolume(library, volume); // if it is in use, its user dismounts it
        else
            extReleaseScratchVolume(library, volume);
    });
}

// ---- Batches -------------------------------------------------------------------------------------------------------

namespace
{
class ExtBatch final : public MmsBatch
{
public:
    explicit ExtBatch(std::unique_ptr<ExtManager> manager) : manager(std::move(manager)) {}
    ~ExtBatch() override { (void)manager->endBatch(); }
    MmsRc query(const std::string& volume, bool& isInLibrary) override { return manager->query(volume, isInLibrary); }
    MmsRc eject(const std::string& volume, const std::string& location) override
    {
        return manager->eject(volume, location);
    }

private:
    const std::unique_ptr<ExtManager> manager;
};
} // namespace

static MmsRc beginBatch(const std::string& library, std::unique_ptr<MmsBatch>& batch)
{
    std::unique_ptr<ExtManager> manager;
    if (const MmsRc rc = ExtManager::start(library, manager)) return rc;
    if (const MmsRc rc = manager->beginBatch()) return rc;
    batch = std::make_unique<ExtBatch>(std::move(manager));
    return mmsOk;
}

// ---- The start of the server ---------------------------------------------------------------------------------------

static void start(const std::string& library)
{
    std::unique_ptr<ExtManager> manager;
    (void)ExtManager::start(library, manager); // reports errors before a volume is needed
}

static bool ejects(const std::string&) { return !platformOptions.externalDismountSkipsEject; }

const MmsTypeRow mmsExternalType{.type = LibraryType::external,
                                 .name = "EXTERNAL",
                                 .least = 3,
                                 .libraryKeywords = libraryKeywords,
                                 .completeLibrary = completeLibrary,
                                 .mount = mountVolume,
                                 .dismount = dismountVolume,
                                 .deleteVolume = deleteVolume,
                                 .hasDrives = false,
                                 .ejects = ejects,
                                 .beginBatch = beginBatch,
                                 .isReachedBy = isReachedBy,
                                 .start = start};
