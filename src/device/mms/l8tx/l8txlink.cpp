/*
 * Carries requests to the manager of an L8TX library and turns its answers into results. A link
 * first takes the library's path, which all links to that library share and count under one mutex,
 * and then opens a control point on it. Each request is sent again after a pause until it is
 * accepted, cannot succeed or runs out of tries. Acceptance does not mean that a cartridge has
 * moved, so for such requests the link then polls by request number until the manager reports the
 * end.
 */
#include "device/mms/l8tx/l8txlink.h"

#include <cerrno>

#include "db/tmwaits.h"
#include "device/mms/l8tx/l8txlibrary.h"
#include "device/mms/mms_private.h"
#include "device/virtual/virtuallibrary.h"
#include "kernel/convert.h"
#include "messages/device.h"
#include "messages/kernel.h"
#include "output/outmsg.h"
#include "output/trace.h"

bool flagWaitAWhile()
{
    static constexpr std::uint32_t secondMs = 1000, seconds = 15;
    // Sleeping in steps of one second lets a cancellation take effect within about a second
    // instead of after the full 15.
    for (std::uint32_t i = 0; i < seconds; i++)
        if (pkDelayThread(secondMs) || tmIsUnwanted()) return false;
    return true;
}

// ---- The path to the manager ---------------------------------------------------------------------------------------

namespace
{
// `device` and `held` are valid while `users` is above 0.
struct SharedPath {
    int users = 0;
    std::string device{};
    std::shared_ptr<void> held{};
};
} // namespace

static PkMutex mutex("control points"); // never held during a wait
static std::map<std::string, SharedPath> sharedPaths GUARDED_BY(mutex);

bool L8txPath::take(std::string& device)
{
    const Locked lock(mutex);
    const MmsPaths* const paths = mmsPaths();
    SharedPath& path = sharedPaths[library];
    // Only the first user takes the path; later ones join it. After a failure the entry stays with
    // 0 users, so the next call tries again.
    if (!path.users && (!paths || paths->take(library, {}, path.device, path.held) != mmsOk)) return false;
    path.users++;
    // Set only on success, so that the destructor gives back just what was counted.
    isTaken = true;
    // The path can list several devices, and the first is used: "a,b" gives "a". Without a comma,
    // find returns npos and the whole text is kept.
    device = path.device.substr(0, path.device.find(','));
    return true;
}

L8txPath::~L8txPath()
{
    if (!isTaken) return;
    const Locked lock(mutex);
    // The last user lets go of the path. The entry itself stays in the map for the next one.
    if (SharedPath& path = sharedPaths[library]; !--path.users) path.held.reset();
}

// ---- Control points ------------------------------------------------------------------------------------------------

MmsRc L8txLink::open()
{
    std::string device;
    if (path.take(device)) return open(device);
    outMountMsgf(MMS_LIB_PATH_UNAVAILABLE, library);
    return mmsLibraryOffline;
}

MmsRc L8txLink::open(const std::string& device)
{
    int error = 0;
    // The real control point is opened only if virtualOpen does not take the device as its own.
    // Otherwise `error` holds the outcome of the virtual one.
    if (!virtualOpen(device, point, error)) error = controlPointOpen(device, point);
    // These two errors concern the module and not the library, so they get a message of their own
    // before the general one.
    if (error == ELIBACC) outMsgf(DLL_LOAD_FAILED, controlPointModule);
    if (error == ELIBBAD) outMsgf(DLL_ENTRY_MISSING, controlPointModule);
    if (error) outMountMsgf(MMS_LIB_OPEN_ERR, device, error);
    return error ? mmsLibraryIoError : mmsOk;
}

// ---- Answers -------------------------------------------------------------------------------------------------------

enum : unsigned { senseRejected = 0x27, senseRefused = 0x29, senseOffline = 0x62, senseDriveState = 0x68 };

static bool isBusy(unsigned sense) { return sense == 0x69 || sense == 0x73 || sense == 0x81 || sense == 0x85; }

static bool isEmptyDrive(const L8txRecord& demount)
{
    // For execute, this answer to a demount is a success, because the drive is already empty.
    return demount.sense(7) == 0x23 && (demount.sense(8) == 3 || demount.sense(8) == 4);
}

// Returns the result for an error that a retry cannot mend. mmsOk: a retry may succeed.
MmsRc L8txLink::judge(const L8txRecord& record) const
{
    const unsigned sense = record.sense(3);
    switch (sense) {
    case senseRejected:
        outDiagf(HERE, "Operation %.8X failed with Command Reject.", record.kind.code);
        return mmsLibraryIoError;
    case senseRefused:
        // Only a mount gets this message; other refused requests just fail.
        if (record.kind.code == managerMount.code) outMountMsgf(MMS_LIB_MOUNT_REFUSED, library);
        return mmsLibraryIoError;
    case senseOffline:
        outMountMsgf(MMS_LIB_OFFLINE, "Library Operation", library);
        return mmsLibraryIoError;
    case 0x64:
        // L8txRobot::load reacts to this result by looking for the volume in the other drives.
        return mmsVolumeInUse;
    case 0x65:
    case 0x67:
    case 0x6B:
    case 0x75:
        return mmsNotInCategory;
    case 0x66:
        return mmsVolumeIsNotThere;
    default:
        // Busy libraries and drive states end up here too; execute handles them itself.
        return mmsOk;
    }
}

void L8txLink::report(const L8txRecord& record, bool tells) const
{
    static constexpr std::uint32_t isRefused = 0x30, isOffline = 0x2E;
    const std::string function = hexNumber(record.kind.code, 8);
    // Refusal and offline state are told even for quiet requests, since they concern the whole
    // library.
    if (record.completion() == isRefused) return outMountMsgf(MMS_LIB_FUNCTION_REFUSED, library, function);
    if (record.completion() == isOffline) return outMountMsgf(MMS_LIB_OFFLINE, "Internal Operation", library);
    // The general message is left out for a refused request, which judge has dealt with.
    if (!tells || record.sense(3) == senseRefused) return;
    std::string text = "N/A, CC=" + hexNumber(record.completion(), 8);
    // The sense bytes say more than the completion code, but are used only if all four are there.
    if (record.senseCount() >= 4)
        text = hexNumber(record.sense(0)) + "." + hexNumber(record.sense(1)) + "." + hexNumber(record.sense(2)) + "." +
               hexNumber(record.sense(3));
    outMountMsgf(MMS_LIB_OPERATION_FAILED, library, function, text);
}

// Demounts another cartridge, which the drive has ejected but still holds.
bool L8txLink::emptyDrive(const L8txRecord& mount)
{
    L8txRecord demount(managerDemount);
    // The drive's number is at offset 8 in both records, so it is copied from the mount.
    demount.put(8, le32(&mount.bytes[8]));
    // Sent directly and not through execute, which would start its own retries inside those of the
    // mount.
    return point->request(demount.kind.code, demount.bytes);
}

MmsRc L8txLink::execute(L8txRecord& record, unsigned how)
{
    static constexpr int longestBusy = 5760, tellsEvery = 40; // in pauses of 15 seconds: a day, and ten minutes
    bool wasRetried = false, wasEmptied = false;
    const auto fail = [&](MmsRc rc) {
        report(record, !(how & l8txIsQuiet));
        return rc;
    };
    TRACE(MMSFLAG, "Executing Library Operation %.8X for library %s.", record.kind.code, library.c_str());
    // Three kinds of repetition have separate limits: `busy` counts the pauses for a busy library,
    // a mount may empty its drive once, and any other error gets one retry.
    for (int busy = 0;;) {
        // Without this, the sense data of the previous try could be judged again.
        record.clearAnswer();
        if (point->request(record.kind.code, record.bytes)) return mmsOk;
        const unsigned sense = record.sense(3);
        TRACE(MMSFLAG, "I/O failed on initial status, lib=%s; op=%.8X, cc=%.4X, sense=%.2X.", library.c_str(),
              record.kind.code, record.completion(), sense);
        if (const MmsRc rc = judge(record)) return fail(rc);
        if (isBusy(sense)) {
            if (!(how & l8txWaitsWhileBusy) || busy == longestBusy) return fail(mmsLibraryIoError);
            // Tells the operator at once (0) and then at 40, 80 and so on, which is every ten
            // minutes.
            if (busy++ % tellsEvery == 0) outMountMsgf(MMS_LIB_INTERVENTION, library);
            if (!flagWaitAWhile()) return mmsCancelled;
            continue;
        }
        const bool mounts = record.kind.code == managerMount.code;
        if (sense == senseDriveState && (mounts || record.kind.code == managerDemount.code)) {
            if (!mounts && isEmptyDrive(record)) return mmsOk;
            // exchange returns the old value, so the first mount that meets a loaded drive goes on
            // to empty it, and the second gives up.
            if (!mounts || std::exchange(wasEmptied, true)) {
                outMountMsgf(MMS_LIB_DRIVE_STILL_LOADED, library);
                return fail(mmsLibraryIoError);
            }
            // The pause gives the cartridge time to leave. If the demount was not accepted, the
            // mount is tried again at once.
            if (emptyDrive(record) && !flagWaitAWhile()) return mmsCancelled;
            continue;
        }
        if (std::exchange(wasRetried, true)) return fail(mmsLibraryIoError);
        if (!flagWaitAWhile()) return mmsCancelled;
    }
}

MmsRc L8txLink::await(const L8txRecord& request, std::uint32_t drive)
{
    static constexpr std::size_t isComplete = 68, state = 69, completion = 70;
    static constexpr unsigned isMoving = 3, usualWaits = 4, tellsEvery = 40;
    // There is no limit on the time: the loop ends with completion, an error or a cancellation.
    for (unsigned waits = 0;;) {
        L8txRecord wait(managerWait);
        wait.put(8, drive).put(12, request.requestId());
        if (const MmsRc rc = execute(wait)) return rc;
        if (wait.byteAt(isComplete)) {
            const unsigned code = wait.byteAt(completion);
            if (code <= 2) return mmsOk;
            TRACE(MMSFLAG, "I/O failed on completion status; reqid=%.8X, cc=%.4X.", request.requestId(), code);
            // Codes 10 to 12 are reported like a wrong category, so that load blames the volume
            // and not the drive.
            return code >= 10 && code <= 12 ? mmsNotInCategory : mmsLibraryIoError;
        }
        // A request that is neither complete nor moving would not end by waiting.
        if (wait.byteAt(state) != isMoving) {
            outMountMsgf(MMS_LIB_NO_COMPLETION, library, request.requestId(), hexNumber(request.kind.code, 8));
            return mmsLibraryIoError;
        }
        // The first message comes when `waits` is 4, after about a minute, and the next at 44, ten
        // minutes later. A normal mount thus stays silent.
        if (waits++ % tellsEvery == usualWaits) outMountMsgf(MMS_LIB_INTERVENTION, library);
        if (!flagWaitAWhile()) return mmsCancelled;
    }
}
