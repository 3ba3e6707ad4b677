// RECONCILE VOLUMES: compares the volumes of device classes of type SERVER with what the other servers have stored.
#include <map>

#include "admin/storage/storagecommands.h"
#include "command/names.h"
#include "db/icvolhist.h"
#include "device/pvr.h"
#include "inventory/imids.h"
#include "kernel/pattern.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "output/format.h"
#include "output/stream.h"
#include "platform/mutex.h"
#include "process/process.h"
#include "session/volumes/reconcile.h"
#include "storage/sequential/as.h"
#include "storage/sequential/assdstream.h"

namespace
{
// What this server knows about one volume, filled by readHistory() and readPools(). An entry that
// comes from the history alone keeps isInPool false and bytes and objects at 0.
struct LocalVolume {
    bool isInPool = false;
    std::uint64_t bytes = 0, objects = 0;
    bool isChanging = false, isPending = false; // isPending: it is empty, and kept until the REUSEDELAY is over
    // A volume known from the history alone is needed whatever its other fields say. A pool volume
    // with 0 bytes that is neither changing nor pending is not: compare() then treats the copy on
    // the other server as superfluous, and treatMissing() does not mind if there is none.
    bool isNeeded() const { return !isInPool || bytes || isChanging || isPending; }
};
using LocalVolumes = std::map<std::string, LocalVolume>;

// The work goes down in steps: run() groups the classes by server, reconcileServer() fetches the
// list of one server, and admReconcileClass() matches that list with the local volumes of one
// class. The names of the current server, class and volume change under the mutex, because text()
// reads them for the process status while the work goes on.
class Reconciling final : public ProcStatus
{
public:
    Reconciling(std::string command, std::string administrator, AdmNames wanted, bool fixes)
        : command(std::move(command)), administrator(std::move(administrator)), wanted(std::move(wanted)), fixes(fixes)
    {
    }
    std::string text() override;
    void cancel() override;
    bool run();

private:
    // serverFailed gives up one server and lets run() go on with the next, while failed ends the
    // whole run. Both make run() return false.
    enum class Result { ok, serverFailed, failed };
    Result fail(ServRc rc);
    Result reconcileServer(const std::string& name, const std::vector<DevClassPointer>& classes);
    Result admReconcileClass(const DevClass& devClass);
    Result compare(const DevClass& devClass, const ReconcileVolume& remote, LocalVolumes& locals);
    Result treatMissing(const DevClass& devClass, const std::string& name, const LocalVolume& local);
    Result removeRemote(const ReconcileVolume& remote);
    Result admMarkVolumeUnavailable(const std::string& name);
    bool readHistory(const DevClass& devClass, LocalVolumes& locals) const;
    bool readPools(const DevClass& devClass, LocalVolumes& locals) const;
    std::optional<Message<Text, Text>> admCompareVirtualVolume(const ReconcileVolume& remote,
                                                               const LocalVolume& local) const;
    void show(const std::string& name);

    const std::string command, administrator;
    const AdmNames wanted;
    const bool fixes;
    Date began{}; // when the other server was asked
    // Set together with began, but in the unit of the times in the volume history: readHistory()
    // compares with this value, readPools() with began.
    std::uint64_t beganSeconds = 0;
    std::vector<std::string> beingMade{};
    unsigned processed = 0, bad = 0, fixed = 0;

    PkMutex mutex{"volume being reconciled"};
    std::shared_ptr<VolumeReconciliation> there GUARDED_BY(mutex);
    std::string server GUARDED_BY(mutex), className GUARDED_BY(mutex), volume GUARDED_BY(mutex);
    // Points to the object that reconcileServer() holds, so it must not be used after that method
    // has returned.
    VolumeReconciliation* remotes = nullptr; // same as `there`, for the process's own thread
};
} // namespace

// ---- Process status ------------------------------------------------------------------------------------------------

std::string Reconciling::text()
{
    if (isCancelled()) return outGetMsgText(ADM_RECONCILE_PROC_STATUS_CANCEL);
    const Locked lock(mutex);
    const std::string now = volume.empty() ? outGetMsgText(RESP_NONE) : volume;
    // The empty names tell how far the work is: no server yet means that it is starting, a server
    // without a class means that the list is being fetched. reconcileServer() clears className for
    // this reason when it moves on to the next server.
    if (server.empty()) return outGetMsgText(ADM_RECONCILE_PROC_STATUS_INIT);
    if (className.empty()) return outGetMsgText(ADM_RECONCILE_PROC_STATUS_CONNECT, server);
    return fixes ? outGetMsgText(ADM_RECONCILE_PROC_STATUS_FIX, className, server, now, processed, bad, fixed)
                 : outGetMsgText(ADM_RECONCILE_PROC_STATUS_NOFIX, className, server, now, processed, bad);
}

void Reconciling::cancel()
{
    // The copy of the pointer keeps the object alive even if run() resets `there` at the same
    // moment. The call itself is made without the mutex, so that text() and the working thread
    // need not wait for it.
    std::shared_ptr<VolumeReconciliation> waiting;
    {
        const Locked lock(mutex);
        waiting = there;
    }
    if (waiting) waiting->cancel();
}

void Reconciling::show(const std::string& name)
{
    const Locked lock(mutex);
    volume = name;
    items = ++processed;
}

// ---- Volumes known here --------------------------------------------------------------------------------------------

bool Reconciling::readHistory(const DevClass& devClass, LocalVolumes& locals) const
{
    TmTxn txn(HERE);
    TbRc rc;
    // Must run before readPools(). Each row that holds data creates an entry which counts as not
    // in a pool, and a row written since the other server was asked makes it changing, because the
    // fetched list may not show that volume yet.
    for (const VolHistRow& row : volumeHistory.scan(txn, rc))
        if (row.deviceClass == devClass.name && icHoldsData(row.type))
            locals[row.volume].isChanging = row.time >= beganSeconds;
    return rc == tbOk;
}

bool Reconciling::readPools(const DevClass& devClass, LocalVolumes& locals) const
{
    std::vector<AsVolumeContent> volumes;
    if (asListContents(devClass.id, volumes) != ssOk) return false;
    // Replaces an entry that readHistory() made for the same name, so the pool's data win. A
    // volume counts as changing if it is in use or was written since the other server was asked,
    // as its local numbers may then be newer than the fetched list.
    for (const AsVolumeContent& one : volumes)
        locals[one.name] = {true, one.written, pvrServerObjects(one.position), one.isUsed || one.lastWrite >= began,
                            one.isPending};
    return true;
}

// ---- One volume ----------------------------------------------------------------------------------------------------

std::optional<Message<Text, Text>> Reconciling::admCompareVirtualVolume(const ReconcileVolume& remote,
                                                                        const LocalVolume& local) const
{
    // The first test that applies decides the message. Damage comes first, and a changing volume
    // is not measured at all, since its numbers may differ for a good reason.
    if (remote.isDamaged) return ADM_RECONCILE_VOLUME_DAMAGED;
    if (local.isChanging) return ADM_RECONCILE_VOLUME_ATTR;
    if (local.isInPool != (remote.use == "BFS")) return ADM_RECONCILE_VOLUME_TYPE;
    // The other server may have more than is known here, but not less. With 500 bytes in 3 objects
    // here, 600 bytes in 3 objects there are fine, while 600 bytes in 2 objects give
    // ADM_RECONCILE_VOLUME_SIZE. For a volume from the history both local numbers are 0, so only
    // isWhole counts.
    if (remote.isWhole && remote.size >= local.bytes && remote.objects.size() >= local.objects) return {};
    return local.isInPool ? ADM_RECONCILE_VOLUME_SIZE : ADM_RECONCILE_HISTORY_LOST;
}

Reconciling::Result Reconciling::fail(ServRc rc)
{
    // After a cancel a failed call needs no message of its own: run() ends with the one for
    // cancelled processes.
    if (isCancelled()) return Result::failed;
    // Only an unreachable server lets the run go on with the next one. Any other code is reported
    // as an internal error and stops everything.
    if (rc == servUnreachable) {
        const Locked lock(mutex);
        outMsgf(ADM_RECONCILE_COMM_ERROR, command, server);
        return Result::serverFailed;
    }
    outMsgf(ADM_RECONCILE_INTERNAL_ERROR, command);
    return Result::failed;
}

Reconciling::Result Reconciling::removeRemote(const ReconcileVolume& remote)
{
    if (!fixes) return Result::ok;
    // Passing true marks the volume for deletion on the other server; treatMissing() takes such a
    // mark back with false.
    if (const ServRc rc = remotes->markReconcileVolume(remote, true)) return fail(rc);
    fixed++;
    const Locked lock(mutex);
    outMsgf(ADM_RECONCILE_VOLUME_DEL, command, remote.name, server, remote.deviceClass);
    return Result::ok;
}

Reconciling::Result Reconciling::compare(const DevClass& devClass, const ReconcileVolume& remote, LocalVolumes& locals)
{
    const auto found = locals.find(remote.name);
    // A volume unknown here is taken as an empty one in a pool, so isNeeded() is false for it
    // unless the next line finds that it is just being made. The entry is copied because it is
    // erased below.
    LocalVolume local = found == locals.end() ? LocalVolume{true} : found->second;
    local.isChanging |= std::find(beingMade.begin(), beingMade.end(), remote.name) != beingMade.end();
    // What is left in the map after the loop over the remote volumes is what the other server
    // lacks. admReconcileClass() hands just these entries to treatMissing().
    if (found != locals.end()) locals.erase(found);
    if (!local.isNeeded()) {
        bad++;
        outMsgf(ADM_RECONCILE_VOLUME_NOLOCAL, command, remote.name);
        return removeRemote(remote);
    }
    // Differences of a pending volume do not matter, as it is empty and only waits for its delay
    // to end; it still goes on to the prefix check. A volume that differs otherwise is reported
    // and left as it is, without a rename.
    if (const auto difference = admCompareVirtualVolume(remote, local); difference && !local.isPending) {
        bad++;
        outMsgf(*difference, command, remote.name);
        return Result::ok;
    }
    if (remote.prefix == devClass.prefix) return Result::ok;
    if (!fixes) {
        bad++;
        outMsgf(ADM_RECONCILE_VOLUME_PREFIX, command, remote.name);
        return Result::ok;
    }
    if (const ServRc rc = remotes->renameReconcileVolume(remote, devClass.prefix)) return fail(rc);
    outMsgf(ADM_RECONCILE_VOLUME_RENAME, command, remote.name);
    return Result::ok;
}

Reconciling::Result Reconciling::admMarkVolumeUnavailable(const std::string& name)
{
    TmTxn txn(HERE);
    // The update counts only once the transaction has ended well, so a failed end is turned into
    // ssInternal. Codes without an entry in the table below get the internal error message. Any
    // failure returns Result::failed and so ends the run for the remaining servers too.
    SsRc rc = ssUpdateVolume(txn, administrator, name, {VolumeAccess::unavailable});
    if (!rc && txn.end() != tmOk) rc = ssInternal;
    static const std::map<SsRc, Message<Text>> reasons{{ssLockConflict, ADM_RECONCILE_LOCK_CONFLICT},
                                                       {ssNoMemory, ADM_RECONCILE_NO_MEMORY},
                                                       {ssNoLogSpace, ADM_RECONCILE_NO_LOG_SPACE},
                                                       {ssNoDbSpace, ADM_RECONCILE_NO_DB_LOG_SPACE}};
    const auto reason = reasons.find(rc);
    if (!rc)
        outMsgf(ADM_RECONCILE_VOLUME_UPD, command, name, outGetMsgText(RESP_UNAVAILABLE));
    else
        outMsgf(reason == reasons.end() ? ADM_RECONCILE_INTERNAL_ERROR : reason->second, command);
    return rc ? Result::failed : Result::ok;
}

// Reports a volume that the other server lacks. FIX=YES keeps one that is only marked for deletion there: it is needed
// again, since this database went back to an older state.
Reconciling::Result Reconciling::treatMissing(const DevClass& devClass, const std::string& name,
                                              const LocalVolume& local)
{
    // An empty volume need not exist on the other server, and a changing one may have come into
    // being after the list was fetched. Neither is counted as bad.
    if (!local.isNeeded() || local.isChanging || local.isPending) return Result::ok;
    bad++;
    for (const ReconcileVolume& remote : remotes->volumes) {
        if (!remote.isMarked || remote.name != name || remote.deviceClass != devClass.name) continue;
        // Keeping a marked volume makes sense only if it still has the data. As a changing volume
        // has already been sorted out above, this tests damage, use and size. If no marked volume
        // passes, the volume is reported as missing below.
        if (admCompareVirtualVolume(remote, local)) continue;
        // Without FIX the server is not called, and servOk leads on to the message that the volume
        // is marked there.
        if (const ServRc rc = fixes ? remotes->markReconcileVolume(remote, false) : servOk) return fail(rc);
        if (fixes) fixed++;
        outMsgf(fixes ? ADM_RECONCILE_VOLUME_KEPT : ADM_RECONCILE_VOLUME_MARKED, command, name);
        return Result::ok;
    }
    outMsgf(local.isInPool ? ADM_RECONCILE_VOLUME_NOREMOTE : ADM_RECONCILE_HISTORY_LOST, command, name);
    // Only a volume in a pool has an access state to change. One from the history is just
    // reported, even with FIX.
    return fixes && local.isInPool ? admMarkVolumeUnavailable(name) : Result::ok;
}

// ---- Classes and servers -------------------------------------------------------------------------------------------

Reconciling::Result Reconciling::admReconcileClass(const DevClass& devClass)
{
    const auto process = static_cast<int>(pkGetThreadContext().process);
    {
        const Locked lock(mutex);
        className = devClass.name;
        // Without this, text() would show the last volume of the previous class until show() is
        // called again.
        volume.clear();
    }
    // The counters belong to one class, and the closing message below reports them.
    processed = bad = fixed = 0;
    outMsgf(ADM_RECONCILE_START_CLASS, command, devClass.name, process);
    LocalVolumes locals;
    if (!readHistory(devClass, locals) || !readPools(devClass, locals)) return fail(servFailed);
    Result result = Result::ok;
    for (const ReconcileVolume& remote : remotes->volumes) {
        // A volume already marked for deletion there counts as absent. If it is needed here, its
        // local entry stays in the map, and treatMissing() then finds the marked one.
        if (remote.isMarked || remote.deviceClass != devClass.name) continue;
        if (isCancelled()) return Result::failed;
        show(remote.name);
        if ((result = compare(devClass, remote, locals)) != Result::ok) return result;
    }
    // Must follow the loop above, in which compare() takes out the volumes that exist on both
    // sides.
    for (const auto& [name, local] : locals) {
        if (isCancelled()) return Result::failed;
        show(name);
        if ((result = treatMissing(devClass, name, local)) != Result::ok) return result;
    }
    if (fixes)
        outMsgf(ADM_RECONCILE_END_CLASS_FIX, command, devClass.name, process, processed, bad, fixed);
    else
        outMsgf(ADM_RECONCILE_END_CLASS_NOFIX, command, devClass.name, process, processed, bad);
    return Result::ok;
}

Reconciling::Result Reconciling::reconcileServer(const std::string& name, const std::vector<DevClassPointer>& classes)
{
    // Shared with `there`, through which cancel() can reach the request from another thread while
    // beginReconcile() is still waiting for an answer.
    const auto opened = std::make_shared<VolumeReconciliation>();
    {
        const Locked lock(mutex);
        server = name;
        className.clear();
        there = opened;
    }
    remotes = opened.get();
    // Both times must be taken before the list is fetched. Otherwise a volume written between the
    // answer and the reading of the clock would look old and be reported as missing or different.
    began = latestDate();
    beganSeconds = static_cast<std::uint64_t>(serverSeconds());
    if (const ServRc rc = opened->beginReconcile(name)) {
        // While the list is being fetched, servFailed is treated as an unreachable server, so that
        // only this server is skipped. The same code from a later call ends the run.
        if (rc != servRefused) return fail(rc == servFailed ? servUnreachable : rc);
        outMsgf(ADM_RECONCILE_NOT_AUTHORIZED, command, name);
        return Result::serverFailed;
    }
    // Taken after the remote list and before the local volumes are read: compare() must not take a
    // volume for superfluous just because its making is not finished and no pool or history knows
    // it.
    beingMade = asListSdVolumes();
    for (const DevClassPointer& one : classes)
        if (const Result result = admReconcileClass(*one); result != Result::ok) return result;
    // The loop above covers classes that exist here. This one finds volumes whose class is no
    // longer defined on this server, limited to the class names that the command asked for.
    for (const ReconcileVolume& remote : opened->volumes) {
        if (remote.isMarked || pvrFindDevClass(remote.deviceClass) || !wanted.fits(remote.deviceClass)) continue;
        if (isCancelled()) return Result::failed;
        outMsgf(ADM_RECONCILE_VOLUME_NOCLASS, command, remote.name, remote.deviceClass);
        if (const Result result = removeRemote(remote); result != Result::ok) return result;
    }
    return Result::ok;
}

bool Reconciling::run()
{
    // Grouping by server means that each server is asked once, however many classes use it.
    std::map<std::string, std::vector<DevClassPointer>> servers;
    for (const DevClassPointer& one : pvrAllDevClasses())
        if (one->type == DeviceType::server && wanted.fits(one->name)) servers[one->server].push_back(one);
    bool isWhole = true;
    for (const auto& [name, classes] : servers) {
        const Result result = isCancelled() ? Result::failed : reconcileServer(name, classes);
        isWhole = isWhole && result == Result::ok;
        {
            // From here on cancel() finds nothing to interrupt until the next server is asked.
            const Locked lock(mutex);
            there.reset();
        }
        if (result == Result::failed) break;
    }
    if (isCancelled())
        outMsgf(ADM_RECONCILE_CANCELLED, command);
    else
        outMsgf(ADM_RECONCILE_ENDED, command, pkGetThreadContext().process);
    return isWhole;
}

// ---- The command ---------------------------------------------------------------------------------------------------

static AdmRc reconcileVolumes(AdmCmdDesc& cmd)
{
    std::string pattern = "*";
    bool fixes = false;
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(pattern)}, {{"FIX", aYesNo(fixes)}})) return rc;
    if (pattern.size() > ssLongestName) return admRefuse(cmd, RC_SYNTAX, ADM_INV_DEVCLASS_NAME, pattern);
    const AdmNames wanted = admNames(pattern);
    const std::vector<DevClassPointer> classes = pvrAllDevClasses();
    // Refuses before the confirmation and before a process is started. run() applies the same test
    // to the classes that exist when it starts.
    if (std::none_of(classes.begin(), classes.end(), [&](const DevClassPointer& one) {
            return one->type == DeviceType::server && wanted.fits(one->name);
        }))
        return admRefuse(cmd, RC_NOTFOUND, ADM_RECONCILE_NO_DEVCLASS_MATCH);
    if (const AdmRc rc = admConfirm(cmd, fixes ? ADM_RECONCILE_CONF_FIX : ADM_RECONCILE_CONF_NOFIX)) return rc;

    const auto work = std::make_shared<Reconciling>(cmd.name, cmd.administrator, wanted, fixes);
    const std::string title = outGetMsgText(fixes ? ADM_RECONCILE_PROC_DESCR_FIX : ADM_RECONCILE_PROC_DESCR_NOFIX);
    ProcessNumber process = 0;
    // The function holds its own reference to `work`, so the object lives as long as the function
    // does, even after this command has returned.
    const ProcRc rc = procBeginProcess(
        strUpper(title), work, [work](ProcStatus&) { return work->run(); }, &process);
    if (const AdmRc failed = admReplyProcess(cmd, rc)) return failed;
    return admTell(cmd, RC_OK, fixes ? ADM_RECONCILE_STARTED_FIX : ADM_RECONCILE_STARTED_NOFIX, cmd.name, process);
}

// ---- SHOW VIRTVOL --------------------------------------------------------------------------------------------------

static void showObject(OutStreamDesc* out, const VolumeObject& one)
{
    outPrintf(out, "  HL=%s,  LL=%s,  objId=%s,  firstObjId=%s~", one.high.c_str(), one.low.c_str(),
              smFormatId(one.id).c_str(), smFormatId(one.info.first).c_str());
    outPrintf(out, "  objSize=%llu,  numObjects=%llu,  when: %s~", static_cast<unsigned long long>(one.info.size),
              static_cast<unsigned long long>(one.info.count), dateTimeStr(one.info.written).c_str());
    // The time of marking is printed only for a marked object.
    const std::string marked = one.info.isMarked ? ", when: " + dateTimeStr(one.info.marked) : "";
    outPrintf(out, "  Marked For Delete: %s%s~", one.info.isMarked ? "TRUE" : "FALSE", marked.c_str());
}

static AdmRc showVirtualVolumes(AdmCmdDesc& cmd)
{
    std::string server, pattern = "*";
    VolumeReconciliation there;
    int number = 0;
    if (const AdmRc rc = admOperands(cmd, 1, {aName(server), aPattern(pattern)})) return rc;
    if (there.beginReconcile(server) != servOk) {
        outPrintf(cmd.out, "ERROR getting virtual volumes.~");
        return RC_ERROR;
    }
    for (const ReconcileVolume& one : there.volumes) {
        // Unlike RECONCILE VOLUMES, this also lists volumes that are marked for deletion;
        // showObject() prints the mark for each object.
        if (!matchPattern(one.name, encodePattern(strUpper(pattern)))) continue;
        // The heading waits for the first volume that fits, so a pattern without a match gives
        // only the closing line.
        if (!number) outPrintf(cmd.out, "Virtual volumes on server: %s.~", server.c_str());
        outPrintf(cmd.out, "VIRTUAL VOLUME: %d~", ++number);
        for (const VolumeObject& object : one.objects) showObject(cmd.out, object);
    }
    if (!number) outPrintf(cmd.out, "NO virtual volumes found.~");
    return RC_OK;
}

static const AdmCommands commands{{"RECONCILE VOLUMES", reconcileVolumes}, {"SHOW VIRTVOL", showVirtualVolumes}};
