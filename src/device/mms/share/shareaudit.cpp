// AUDIT LIBRARY for a library that another server manages: finds out which of its volumes belong to this server.
#include <set>

#include "accounts/settings.h"
#include "db/icvolhist.h"
#include "db/tmwaits.h"
#include "device/mms/mmsvolumes.h"
#include "device/mms/share/sharelibrary.h"
#include "messages/device.h"
#include "output/outmsg.h"

// ---- Mounts and audits exclude each other --------------------------------------------------------------------------

namespace
{
// Brings the manager's record of volume owners into line with the volumes that this server uses.
// shareAuditLibrary() checks the library and its device classes, shuts out mounts with
// beginAudit(), lists the used volumes and hands them to compare(), which releases what is
// recorded for this server without need and acquires what is used but not recorded. Activity is
// the state that mounts and audits of a library share under one mutex: mounts run side by side, an
// audit runs alone.
struct Activity {
    int mounts = 0;
    bool isAuditWaiting = false, isAudited = false;
};
} // namespace

static PkMutex mutex("audits of shared libraries");
static PkCondition changed;
static std::map<std::string, Activity> activities GUARDED_BY(mutex);

// Waits only for a running audit, not for one that is itself waiting, so new mounts can prolong an
// audit's wait.
ShareMounting::ShareMounting(const std::string& library) : library(library)
{
    const Locked lock(mutex);
    while (activities[library].isAudited) changed.wait(mutex);
    activities[library].mounts++;
}

ShareMounting::~ShareMounting()
{
    const Locked lock(mutex);
    activities[library].mounts--;
    changed.broadcast();
}

static MmsRc beginAudit(const MmsAudit& request)
{
    // A cancellation does not signal the condition, so the waiting audit wakes twice a second to
    // look for one.
    static constexpr std::uint32_t lookAgainMs = 500;
    const Locked lock(mutex);
    Activity& library = activities[request.library];
    if (library.isAuditWaiting) {
        outMsgf(SHARE_AUDIT_ALREADY_WAITING, request.library);
        return mmsCancelled;
    }
    library.isAuditWaiting = true;
    while ((library.mounts || library.isAudited) && !tmIsUnwanted()) (void)changed.waitFor(mutex, lookAgainMs);
    // Cleared on success and on cancellation alike, since a flag left set would turn away all
    // later audits of the library.
    library.isAuditWaiting = false;
    if (library.mounts || library.isAudited) return mmsCancelled;
    library.isAudited = true;
    return mmsOk;
}

static void endAudit(const std::string& library)
{
    const Locked lock(mutex);
    activities[library].isAudited = false;
    changed.broadcast();
}

// ---- Comparing -----------------------------------------------------------------------------------------------------

// Whether this server needs the volume; also true for a volume in a drive, which may be too new to be in a pool.
bool shareIsNeeded(const ShareVolumeKey& volume)
{
    {
        // The lock covers only the map, and is released before mmsIsVolumeUsed() runs.
        const Locked lock(shareMutex);
        if (shareVolumes.contains(volume)) return true;
    }
    return mmsIsVolumeUsed(volume.second);
}

static int release(SmServSess& manager, const std::string& library, const std::string& volume)
{
    if (shareIsNeeded({library, volume})) return libShareOk;
    const int rc = smReleaseSharedLibVol(manager, library, volume);
    if (rc) outMsgf(MMS_SCRATCH_RELEASE_FAILED, volume);
    return rc;
}

static int acquire(SmServSess& manager, const std::string& library, const std::string& volume, bool isThere)
{
    const int rc = smAcquireSharedLibVol(manager, library, volume);
    if (rc && rc != libShareUnknown) outDiagf(HERE, "Error %d occured while acquiring volume %s.", rc, volume.c_str());
    if (rc == libShareUnknown && isThere) outMsgf(MMS_VOLUME_IN_OTHER_CATEGORY, volume, library);
    if (rc == libShareUnknown && !isThere) outMsgf(SHARE_VOLUME_NOT_FOUND, volume);
    return rc;
}

static MmsRc compare(const Library& library, std::set<std::string>& own)
{
    ShareManager manager(library);
    std::vector<LibShareVolume> known;
    if (!manager) return mmsFailed;
    const ShareManager::Wait wait(manager);
    if (smQuerySharedLibVols(*manager, library.name, {}, true, known)) return mmsFailed;
    std::set<std::string> others;
    bool isRefused = false;
    int rc = libShareOk;
    // Each volume of this server that the manager lists is struck from own. If it was not in own,
    // it is a candidate for release. What remains in own afterwards is used here but not recorded
    // for this server.
    for (const LibShareVolume& one : known)
        if (one.owner != admGetServerName())
            others.insert(one.name);
        else if (!own.erase(one.name) && !icIsNewerVolume())
            rc = std::max(rc, release(*manager, library.name, one.name));
    for (const std::string& volume : own) {
        const int one = acquire(*manager, library.name, volume, others.contains(volume));
        // A refused volume has been reported by acquire() and does not fail the audit, but it
        // prevents the closing query below.
        isRefused |= one == libShareUnknown;
        if (one != libShareUnknown) rc = std::max(rc, one);
    }
    // A restored manager waits for a query after which this server claims no more volumes.
    if (!rc && !isRefused && !own.empty()) rc = smQuerySharedLibVols(*manager, library.name, {}, true, known);
    return rc ? mmsFailed : mmsOk;
}

MmsRc shareAuditLibrary(MmsAudit& request)
{
    const LibraryPointer library = mmsFindLibDesc(request.library);
    std::set<std::string> own;
    if (!library || !shareInitializeSharedLibrary(*library)) return mmsLibraryOffline;
    const std::vector<DevClassPointer> classes = pvrAllDevClasses();
    const bool hasClass = std::any_of(classes.begin(), classes.end(),
                                      [&](const DevClassPointer& one) { return one->library == request.library; });
    if (!hasClass && !request.forces) {
        outMsgf(SHARE_AUDIT_NO_DEVCLASS, request.library);
        return mmsFailed;
    }
    if (const MmsRc rc = beginAudit(request)) return rc;
    // Listed only after beginAudit() has succeeded, so no mount can change the set of volumes
    // during the comparison. From here on endAudit() has to run, or mounts would wait forever.
    MmsRc rc = mmsListUsedVolumes(request.library, own);
    if (!rc) rc = compare(*library, own);
    endAudit(request.library);
    return rc;
}
