// Loads paths and data movers at the start, and answers libraries that ask for the devices of drives and changers.
#include "accounts/admin.h"
#include "bitfile/bfremote.h"
#include "device/mms/mms.h"
#include "device/pvrlanfree.h"
#include "device/scsi/scsirequest.h"
#include "device/tapetypes.h"
#include "messages/admin.h"
#include "nas/nacatalogue.h"
#include "nas/nadirectories.h"
#include "nas/ndmp/ndmpdevice.h"
#include "nas/ndmp/ndmptape.h"
#include "output/outmsg.h"

// A missing path, one that is offline and one without a device all become mmsNoPath, so libraries
// cannot tell them apart.
static MmsRc mmsRcOf(NaRc rc)
{
    switch (rc) {
    case naOk:
        return mmsOk;
    case naLockConflict:
        return mmsLockConflict;
    case naNoLogSpace:
        return mmsNoLogSpace;
    case naNoDbSpace:
        return mmsNoDbSpace;
    case naNoMemory:
        return mmsNoMemory;
    case naNoPath:
    case naPathOffline:
    case naNoDevice:
        return mmsNoPath;
    case naPathInUse:
        return mmsDriveInUse;
    default:
        return mmsInternal;
    }
}

// A data mover that cannot be obtained counts as offline.
static bool isOnline(const std::string& filer)
{
    MoverPointer mover;
    return naObtainDmAttr(filer, mover) == naOk && mover->isOnline;
}

// Takes the first usable path in the order of the list; an empty `filer` accepts any file server.
// Both the path and its data mover must be online. `path` is set only on success, and naNoPath
// also covers paths that exist but cannot be used.
static NaRc findFilersPath(const std::string& filer, const PathTo& to, PathPointer& path)
{
    std::vector<PathPointer> paths;
    if (const NaRc rc = naListPathsTo(to, paths)) return rc;
    for (const PathPointer& one : paths) {
        if (one->sourceType != PathSource::dataMover || (!filer.empty() && one->source != filer)) continue;
        if (!one->isOnline || one->device.empty() || !isOnline(one->source)) continue;
        path = one;
        return naOk;
    }
    return naNoPath;
}

static MmsRc takeFrom(const std::string& filer, const std::string& library, const std::string& drive,
                      std::string& device, std::shared_ptr<void>& held)
{
    // Releases the path by its destructor. If a step fails, that happens on return; on success
    // `held` shares it, and the path stays in use until the last holder lets go.
    const auto use = std::make_shared<PathUse>();
    PathPointer path;
    NaRc rc = findFilersPath(filer, {library, drive}, path);
    if (!rc) rc = use->take(*path);
    if (rc) return mmsRcOf(rc);
    device = ndmpDeviceName(path->source, path->device);
    held = use;
    return mmsOk;
}

// The device of a drive or changer. A changer without a path from this server is reached through a file server.
static MmsRc find(const std::string& library, const std::string& drive, std::string& device)
{
    const NaRc rc = naGetPathDeviceName({library, drive}, device);
    PathPointer path;
    // Only a changer, and only one without any path from this server, is looked for at the file
    // servers. If this server's path is offline, the answer remains mmsNoPath. Nothing is reserved
    // here, unlike in take().
    if (rc != naNoPath || !drive.empty() || findFilersPath({}, {library}, path) != naOk) return mmsRcOf(rc);
    device = ndmpDeviceName(path->source, path->device);
    return mmsOk;
}

static MmsRc findFrom(const std::string& server, const std::string& library, const std::string& drive,
                      std::string& device)
{
    return mmsRcOf(naGetPathDeviceName({library, drive}, device, {server}));
}

// Reserves the path from this server, after checking that its device is still the right one.
// Changers without such a path go through takeFrom(), which reserves a file server's path instead.
static MmsRc take(const std::string& library, const std::string& drive, std::string& device,
                  std::shared_ptr<void>& held)
{
    const auto use = std::make_shared<PathUse>();
    PathPointer path;
    NaRc rc = naGetPathDeviceName({library, drive}, device);
    // Can change `device` but not the result, so a changer is still taken if the check finds
    // nothing better.
    if (!rc && drive.empty()) checkAutoId({library}, device);
    if (rc == naNoPath && drive.empty()) return takeFrom({}, library, drive, device, held);
    if (!rc && !drive.empty()) rc = naCheckTapeId({library, drive}, device);
    // The path is obtained only now, because the check before it can have changed the path.
    if (!rc) rc = naObtainPathAttr({library, drive}, {}, path);
    if (!rc) rc = use->take(*path);
    if (!rc) held = use;
    return mmsRcOf(rc);
}

static MmsRc checkNone(TmTxnDesc* txn, const std::string& library, const std::string& drive)
{
    std::vector<PathPointer> paths;
    // The lock comes first, so that no path can be added between this look and the end of the
    // caller's transaction. If locking fails, the list is empty and the reason is returned.
    NaRc rc = naLockCatalogue(txn);
    if (!rc) rc = naListPathsTo({library, drive}, paths);
    return paths.empty() ? mmsRcOf(rc) : mmsHasPaths;
}

static bool isReached(const std::string& library, const std::string& drive)
{
    std::string device;
    PathPointer path;
    // The second search is for drives, which find() seeks only from this server.
    return find(library, drive, device) == mmsOk || findFilersPath({}, {library, drive}, path) == naOk;
}

// Makes a path from the device data of an older definition. A path that exists already is kept and
// counts as success, as does a missing source server, which is reported as well.
static MmsRc define(TmTxnDesc* txn, const MmsOldPath& old)
{
    NaPath path;
    path.device = old.device;
    path.lun = old.lun;
    path.initiator = old.initiator;
    path.directory = old.directory;
    path.isUnchecked = 1;
    const NaRc rc = naDefinePath(txn, serverConsole, {old.library, old.drive}, {old.server}, path);
    if (rc == naNoSource) outMsgf(ADM_PATH_RESOURCE_NOT_DEFINED, old.server);
    return rc == naPathExists || rc == naNoSource ? mmsOk : mmsRcOf(rc);
}

// Only the address of this table is handed over, so it must last as long as libraries can call it.
static constexpr MmsPaths paths{.take = take,
                                .takeFrom = takeFrom,
                                .find = find,
                                .findFrom = findFrom,
                                .checkNone = checkNone,
                                .isReached = isReached,
                                .takeOffline =
                                    [](const std::string& library, const std::string& drive) {
                                        naTakePathOffline({library, drive});
                                    },
                                .define = define};

// For FILE classes a path counts only if it names directories for this class; these are added to
// `path`. If two paths name the same directory, the first one's name for it stays. For other
// classes one online path to the library or to a drive in it is enough.
static bool hasPath(const PathFrom& source, const DevClass& devClass, PvrAgentPath& path)
{
    std::vector<PathPointer> paths;
    if (naListPathsFrom(source, paths) != naOk) return false;
    std::erase_if(paths, [&](const PathPointer& one) { return one->library != devClass.library || !one->isOnline; });
    if (devClass.type != DeviceType::file) return !paths.empty();
    for (const PathPointer& one : paths) path.directories.merge(naDirectoriesOf(*one, devClass));
    return !path.directories.empty();
}

// Whether a storage agent or a file server reaches volumes of the device class by its own paths.
static bool reaches(const std::string& agent, const DevClass& devClass, PvrAgentPath& path)
{
    if (devClass.type == DeviceType::file) return devClass.isShared && hasPath({agent}, devClass, path);
    // Here `agent` is the name of a data mover, not of a storage agent.
    if (devClass.type == filerTapes) return hasPath({agent, PathSource::dataMover}, devClass, path);
    const LibraryPointer library = mmsFindLibDesc(devClass.library);
    if (!library || isOpticalType(devClass.type)) return false; // only this server can have disks turned over
    // A library type with a test of its own decides alone; the others need a shared library and an
    // online path to one of its drives.
    if (const auto ask = mmsTypeOf(library->type).isReachedBy) return ask(*library, agent);
    bool exists = false;
    return library->isShared.value_or(0) && naTestAnyDrivePath(library->name, {agent}, exists) == naOk && exists;
}

void naServeLibraries() { mmsSetPaths(&paths); }

int naInit()
{
    TmTxn txn(HERE);
    int rc = naLoadPaths(txn);
    if (!rc) rc = naLoadMovers(txn);
    if (!rc) rc = txn.end();
    if (rc) outDiagf(HERE, "The paths and data movers cannot be read, result %d.", rc);
    // The functions are registered only after everything is loaded, so nobody is answered from
    // half-filled directories.
    if (!rc) {
        naServeLibraries();
        pvrSetAgentPaths(reaches);
        scsiSetRemote(ndmpOpenDevice);
        bfSetCopyRemote(ndmpCopyImage);
    }
    return rc ? -1 : 0;
}

// Undoes naInit() in reverse order. The functions are withdrawn before the directories are
// cleared, so that no new question meets an empty directory.
void naHalt()
{
    bfSetCopyRemote(nullptr);
    scsiSetRemote(nullptr);
    pvrSetAgentPaths(nullptr);
    mmsSetPaths(nullptr);
    pathDirectory.clear();
    moverDirectory.clear();
}
