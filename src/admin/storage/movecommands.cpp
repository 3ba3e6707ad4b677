// Commands that move or copy data: MIGRATE, RECLAIM and BACKUP STGPOOL, COPY ACTIVEDATA and MOVE DATA.
#include "admin/storage/storagecommands.h"
#include "bitfile/bfquery.h"
#include "command/outcome.h"
#include "device/pvr.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "messages/device.h"
#include "messages/schedule.h"
#include "movement/migration.h"
#include "movement/poolbackup.h"
#include "movement/reclamation.h"
#include "movement/restoreplan.h"
#include "movement/volumelist.h"
#include "movement/volumemove.h"
#include "platform/file.h"
#include "policy/pmpools.h"

// ---- Rights --------------------------------------------------------------------------------------------------------

static AdmRc demandPool(const AdmCmdDesc& cmd, const std::string& pool, Message<Text, Text, Text> refusal)
{
    // The server console passes without a check. Only a plain lack of rights uses the caller's
    // message, which lets the source and the target pool have different texts; other answers go
    // through admReply.
    const AdmAnswer answer = cmd.administrator == serverConsole ? admOk : admAuthStorage(cmd.administrator, pool);
    if (answer == admNotAuthorized) return admRefuse(cmd, RC_NOAUTH, refusal, cmd.administrator, pool);
    return admReply(cmd, answer);
}

// ---- MIGRATE STGPOOL -----------------------------------------------------------------------------------------------

static AdmRc findPrimary(const AdmCmdDesc& cmd, StoragePool& pool)
{
    // The transaction covers the lookup of the pool and of its next pool's name, and ends when
    // this method returns.
    TmTxn txn(HERE);
    if (const AdmRc rc = ssFindPool(cmd, txn, pool)) return rc;
    if (poolTypeOf(pool.id) != PoolType::primary)
        return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_NOT_PRIMARYPOOL, pool.name);
    if (const AdmRc rc = demandPool(cmd, pool.name, ADM_NOT_AUTHORIZED_POOL)) return rc;
    // Must come before the name lookup below, which needs a next pool. The administrator needs
    // rights to both pools, since migration writes to the second one.
    if (!pool.next) return admRefuse(cmd, RC_NOTFOUND, ADM_STGPOOL_NO_TARGET_POOL, pool.name);
    return demandPool(cmd, ssPoolName(txn, pool.next), ADM_NOT_AUTHORIZED_TARGET_POOL);
}

// Shared by migration, reclamation and pool backup. The caller must have set work.pool, which goes
// into the refusals, and work.begun, which is read on success.
AdmRc bfReplyToRun(const AdmCmdDesc& cmd, BfRc rc, const PoolWork& work)
{
    const std::string& pool = work.pool;
    switch (rc) {
    case bfOk:
    // Running out of the time given with DURATION counts as success, the same as a complete run.
    case bfTimeOver:
        // One reply for each process begun. Their results are dropped, so the command ends with
        // RC_OK whatever they return.
        for (const ProcessNumber process : *work.begun) (void)admReplyProcess(cmd, procOk, process);
        return RC_OK;
    case bfNotFound:
        return admRefuse(cmd, RC_NOTFOUND, ADM_NO_DATA, pool);
    case bfMigrating:
        return admRefuse(cmd, RC_NOTAVAILABLE, ADM_STGPOOL_MIGR_INPROG, pool);
    case bfReclaiming:
        return admRefuse(cmd, RC_NOTAVAILABLE, ADM_STGPOOL_RCLM_INPROG, pool);
    case bfNoNextPool:
        return admRefuse(cmd, RC_NOTFOUND, ADM_STGPOOL_NO_TARGET_POOL, pool);
    case bfNotRequired:
        return admRefuse(cmd, RC_NOTFOUND, ADM_STGPOOL_MIGR_NOT_REQUIRED, pool);
    case bfNoMemory:
    case bfInternal:
        return admBitfileReply(cmd, rc);
    default: // the error has been reported
        return RC_ERROR;
    }
}

// Begins a migration or reclamation of the pool. With WAIT=YES, first waits for the end of a running one.
template <typename Request>
static BfRc beginAfterRunning(const AdmCmdDesc& cmd, const StoragePool& pool, BfRc (*begin)(const Request&),
                              const Request& request)
{
    // A running migration or reclamation blocks either kind of request. The begin function can
    // also return one of the two busy codes when another run gets in after the activity was read,
    // so its result goes through the same test. The loop ends with any other code, or with the
    // busy code once admAwaitTurn declines to wait.
    for (;;) {
        const PoolActivity now = bfGetPoolActivity(pool.id);
        const BfRc rc = now.isMigrating ? bfMigrating : now.isReclaiming ? bfReclaiming : begin(request);
        if ((rc != bfMigrating && rc != bfReclaiming) || !admAwaitTurn(cmd.out, request.waits)) return rc;
    }
}

static AdmRc migratePool(AdmCmdDesc& cmd)
{
    StoragePool pool;
    MigrationRequest request;
    // The operands are written straight into the pool and the request, so an option that isn't
    // given keeps the request's own default.
    if (const AdmRc rc = admOperands(cmd, 1, {aName(pool.name, ssLongestName)},
                                     {{"LOWMIG", aNumber(request.lowMig, 0, 99)},
                                      {"DURATION", aNumber(request.minutes, 1, 9999), CS_INV_DURATION},
                                      {"RECLAIM", aYesNo(request.reclaims)},
                                      {"WAIT", aYesNo(request.waits)}}))
        return rc;
    if (const AdmRc rc = findPrimary(cmd, pool)) return rc;
    // Can't be tested with the operands, because the strategy is known only after findPrimary has
    // filled in the pool.
    if (request.reclaims && pool.strategy == Strategy::disk)
        return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_OPTION_INV_DISK, "RECLAIM");
    if (const AdmRc rc = admMayWait(cmd, request.waits)) return rc;
    // Needed before the run begins and again afterwards, as bfReplyToRun takes the pool name for
    // its refusals from the request.
    request.pool = pool.name;
    request.command = cmd.name;
    request.out = cmd.out;
    return bfReplyToRun(cmd, beginAfterRunning(cmd, pool, bfBeginStgPoolMigration, request), request);
}

// ---- RECLAIM STGPOOL -----------------------------------------------------------------------------------------------

static AdmRc findSequential(const AdmCmdDesc& cmd, StoragePool& pool)
{
    TmTxn txn(HERE);
    if (const AdmRc rc = ssFindPool(cmd, txn, pool)) return rc;
    // The strategy is tested here, not the pool type, so copy pools and active-data pools can pass
    // as well as primary ones.
    if (pool.strategy != Strategy::sequential) return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_NOT_SEQUENTIAL, pool.name);
    if (const AdmRc rc = demandPool(cmd, pool.name, ADM_NOT_AUTHORIZED_POOL)) return rc;
    // The pool is passed as both source and target, because reclamation reads and writes data of
    // the same pool.
    if (const AdmRc rc = ssCheckFormats(cmd, pool, pool)) return rc;
    // Rights to a second pool are needed only if a reclaim pool is set; zero means there is none.
    return pool.reclaimPool ? demandPool(cmd, ssPoolName(txn, pool.reclaimPool), ADM_NOT_AUTHORIZED_TARGET_POOL)
                            : RC_OK;
}

static AdmRc tellReclamation(const AdmCmdDesc& cmd, BfRc rc, const ReclamationRequest& request)
{
    // Handled here because bfReplyToRun doesn't know this code and would end with a silent
    // RC_ERROR.
    if (rc == bfNotReclaimed) return admRefuse(cmd, RC_NOTFOUND, ADM_STGPOOL_RCLM_NOT_REQUIRED_INFO, request.pool);
    return bfReplyToRun(cmd, rc, request);
}

static AdmRc reclaimPool(AdmCmdDesc& cmd)
{
    static constexpr const char* limitWord = "OFFSITERECLAIMLIMIT";
    StoragePool pool;
    ReclamationRequest request;
    if (const AdmRc rc = admOperands(cmd, 1, {aName(pool.name, ssLongestName)},
                                     {{"THRESHOLD", aNumber(request.threshold, 1, 99)},
                                      {"DURATION", aNumber(request.minutes, 1, 9999), CS_INV_DURATION},
                                      {limitWord, aNumber(request.offsiteLimit, 0, 99999)},
                                      {"WAIT", aYesNo(request.waits)}}))
        return rc;
    if (const AdmRc rc = findSequential(cmd, pool)) return rc;
    // The limit is refused for a primary pool. The option table and this refusal share limitWord,
    // so both use the same spelling.
    if (request.offsiteLimit && poolTypeOf(pool.id) == PoolType::primary)
        return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_OPTION_INV_PRIMARY, limitWord);
    if (const AdmRc rc = admMayWait(cmd, request.waits)) return rc;
    request.pool = pool.name;
    request.command = cmd.name;
    request.out = cmd.out;
    return tellReclamation(cmd, beginAfterRunning(cmd, pool, bfBeginStgPoolReclamation, request), request);
}

// ---- BACKUP STGPOOL and COPY ACTIVEDATA ----------------------------------------------------------------------------

static AdmRc findPools(const AdmCmdDesc& cmd, PoolType type, PoolBackupRequest& request, bool mayStayUnshredded)
{
    StoragePool pool{request.pool}, copyPool{request.copyPool};
    TmTxn txn(HERE);
    // Only the pool that receives the data needs rights, and they are checked before either pool
    // is looked up.
    if (const AdmRc rc = admDemandStorage(cmd, copyPool.name)) return rc;
    for (StoragePool* const one : {&pool, &copyPool})
        if (const AdmRc rc = ssFindPool(cmd, txn, *one)) return rc;
    if (poolTypeOf(pool.id) != PoolType::primary)
        return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_NOT_PRIMARYPOOL, pool.name);
    // The type comes from the command: BACKUP STGPOOL demands a copy pool and COPY ACTIVEDATA an
    // active-data pool. The refusal names the type that was expected.
    if (poolTypeOf(copyPool.id) != type)
        return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_NOT_VALID, copyPool.name,
                         outGetMsgText(type == PoolType::copy ? HD_COPY_POOLTYPE : HD_ACTIVEDATA_POOLTYPE));
    if (const AdmRc rc = ssCheckFormats(cmd, pool, copyPool)) return rc;
    // An active-data pool must also be in use by a policy domain, which the pool type alone
    // doesn't show.
    if (type == PoolType::activeData && !pmTestActiveDataPool(copyPool.id))
        return admTell(cmd, RC_SYNTAX, ADM_ADP_NOT_IN_ANY_DOMAIN, pool.name, copyPool.name);
    if (request.preview == BackupPreview::onlyVolumes && pool.strategy == Strategy::disk)
        return admRefuse(cmd, RC_SYNTAX, ADM_LEVEL_OPTION_INV_DEVCLASS, "VOLUMESONLY", "DISK");
    // Data from a pool that shreds would lose that protection in the copy, so SHREDTONOSHRED=YES
    // must allow it.
    if (pool.shredCount && !mayStayUnshredded)
        return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_NOT_SHREDDABLE, copyPool.name);
    return RC_OK;
}

// Tells in which folders volumes with data are missing: they still count as copies, and may not be read for months.
static bool tellLost(const AdmCmdDesc& cmd, const std::string& pool)
{
    using enum VolumeAccess;
    // Volumes marked destroyed or offsite are left out; for them a missing file is no news.
    const VolumeFilter filter{
        .pool = pool, .accesses = {readWrite, readOnly, unavailable}, .states = {VolumeState::offline}};
    std::vector<VolumeView> missing;
    std::map<std::string, int> lost;
    // The pattern takes only names that begin with a slash, so file volumes. A failed or empty
    // search counts as nothing lost.
    if (ssFindVolumes(cmd, "/*", filter, missing)) return false; // no tapes: people may have taken them out
    // A volume counts only if its file is gone and it still holds data. With /a/1, /a/2 and /b/3
    // lost, the map gives two messages: 2 volumes in /a and 1 in /b.
    for (const VolumeView& volume : missing)
        if (!fileExists(volume.name) && !bfIsVolumeEmpty(volume.id)) lost[folderOf(volume.name)]++;
    for (const auto& [folder, count] : lost) outTextLogf(cmd.out, BF_VOLUMES_LOST, count, pool, folder);
    return !lost.empty();
}

// The body of both copy commands; the type only affects which target pools findPools accepts.
static AdmRc copyPool(AdmCmdDesc& cmd, PoolType type)
{
    PoolBackupRequest request;
    bool mayStayUnshredded = false;
    // FOREGROUND and WAIT set the same flag, so either word makes the command wait.
    if (const AdmRc rc = admOperands(
            cmd, 2, {aName(request.pool, ssLongestName), aName(request.copyPool, ssLongestName)},
            {{"MAXPROCESS", aNumber(request.processes, 1, 999)},
             {"PREVIEW", aWord<BackupPreview>(request.preview, {{"NO", 1, BackupPreview::none},
                                                                {"YES", 1, BackupPreview::all},
                                                                {"VOLUMESONLY", 3, BackupPreview::onlyVolumes}})},
             {"FOREGROUND", aYesNo(request.waits)},
             {"WAIT", aYesNo(request.waits)},
             {"SHREDTONOSHRED", aYesNo(mayStayUnshredded)}}))
        return rc;
    if (const AdmRc rc = findPools(cmd, type, request, mayStayUnshredded)) return rc;
    if (const AdmRc rc = admMayWait(cmd, request.waits)) return rc;
    request.command = cmd.name;
    request.out = cmd.out;
    const BfRc rc = bfBeginStgPoolBackup(request);
    // Unlike migration and reclamation, a copy already running between the two pools is refused at
    // once, even with WAIT=YES.
    if (rc == bfCopying)
        return admRefuse(cmd, RC_NOTAVAILABLE, ADM_STGPOOL_BACKUP_INPROG, request.pool, request.copyPool);
    const AdmRc done = bfReplyToRun(cmd, rc, request);
    // Two separate calls, so that losses in the copy pool are told even when the primary pool has
    // some too.
    const bool lacksOriginals = tellLost(cmd, request.pool), lacksCopies = tellLost(cmd, request.copyPool);
    // Lost volumes turn the result into an error only for a command that waits. Otherwise the
    // messages still go out, but the result is that of starting the processes.
    return request.waits && (lacksOriginals || lacksCopies) ? RC_ERROR : done;
}

static AdmRc backupPool(AdmCmdDesc& cmd) { return copyPool(cmd, PoolType::copy); }
static AdmRc copyActiveData(AdmCmdDesc& cmd) { return copyPool(cmd, PoolType::activeData); }

// ---- MOVE DATA -----------------------------------------------------------------------------------------------------

static bool canMoveTo(const StoragePool& from, const StoragePool& to)
{
    // Data may always stay in its own pool, but it changes pools only from primary to primary. A
    // copy pool's volume can therefore be moved only within that copy pool.
    return from.id == to.id || (poolTypeOf(from.id) == PoolType::primary && poolTypeOf(to.id) == PoolType::primary);
}

// Checks the other volumes on which files of this volume begin or continue.
static AdmRc checkSpanning(const AdmCmdDesc& cmd, TmTxnDesc* txn, const PoolVolume& volume, bool& isOffsite)
{
    // Moving a file that spans volumes means reading its other parts as well, so one unavailable
    // or destroyed neighbor stops the whole move.
    BfVolumes others;
    if (const BfRc rc = afGetSpanningVolumes(txn, volume.id, others)) return admBitfileReply(cmd, rc);
    for (const std::uint32_t id : others) {
        VolumeName name{id};
        VolumeStatus status;
        if (volumeNames.fetch(txn, name) != tbOk) continue; // the volume was just deleted
        PoolVolume other{name.name};
        // A volume whose record or status can't be read is passed over, like one that was just
        // deleted.
        if (poolVolumes.fetch(txn, other) != tbOk || ssGetVolumeStatus(txn, other, status) != ssOk) continue;
        if (status.access == VolumeAccess::unavailable)
            return admRefuse(cmd, RC_NOTAVAILABLE, ADM_ASSOCVOL_ACCESS_UNAV, other.name);
        if (status.access == VolumeAccess::destroyed)
            return admRefuse(cmd, RC_NOTAVAILABLE, ADM_ASSOCVOL_ACCESS_DESTROYED, other.name);
        // Only ever raises the flag: a single offsite neighbor makes the whole move an offsite
        // one, whatever the later volumes are.
        isOffsite = isOffsite || status.access == VolumeAccess::offsite;
    }
    return RC_OK;
}

// Returns RC_OK for an offsite volume too; callers that treat it differently must test for that
// themselves.
AdmRc ssRefuseUnreadable(const AdmCmdDesc& cmd, const std::string& volume, VolumeAccess access)
{
    if (access == VolumeAccess::unavailable) return admRefuse(cmd, RC_NOTAVAILABLE, ADM_VOLUME_ACCESS_UNAV, volume);
    if (access == VolumeAccess::destroyed) return admRefuse(cmd, RC_NOTAVAILABLE, ADM_VOLUME_ACCESS_DESTROYED, volume);
    return RC_OK;
}

static AdmRc checkState(const AdmCmdDesc& cmd, TmTxnDesc* txn, const PoolVolume& volume, bool& isOffsite)
{
    VolumeStatus status;
    BfContent first;
    if (const SsRc rc = ssGetVolumeStatus(txn, volume, status))
        return admStorageReply(cmd, rc, {{ssNoVol, ADM_VOLUME_NOT_DEFINED, RC_NOTFOUND}}, volume.name);
    if (const AdmRc rc = ssRefuseUnreadable(cmd, volume.name, status.access)) return rc;
    // Set before the checks below, since checkSpanning adds to this value and moveData reads it
    // afterwards.
    isOffsite = status.access == VolumeAccess::offsite;
    if (status.state == VolumeState::offline)
        return admRefuse(cmd, RC_ISREFERENCED, ADM_VOLUME_NOT_ONLINE, volume.name);
    // Only bfNotFound proves that the volume is empty; any other code, an error included, lets the
    // checks go on. For an offsite volume the neighbors aren't looked at, as the flag is already
    // set.
    if (BfContents(txn, volume.id).next(first) != bfNotFound)
        return isOffsite ? RC_OK : checkSpanning(cmd, txn, volume, isOffsite);
    return admTell(cmd, RC_NOTFOUND, ADM_VOL_EMPTY, volume.name);
}

static AdmRc checkTarget(const AdmCmdDesc& cmd, TmTxnDesc* txn, const PoolVolume& volume, const StoragePool& from,
                         StoragePool& to, bool mayStayUnshredded)
{
    // The caller fills in only the name of the target; this call supplies the ID, type and shred
    // count that the tests below read.
    if (const AdmRc rc = ssFindPool(cmd, txn, to)) return rc;
    if (const AdmRc rc = ssCheckFormats(cmd, from, to)) return rc;
    // Refused only when shredding would be lost: from a count of 3 to 0 needs SHREDTONOSHRED=YES,
    // from 3 to 1 doesn't.
    if (from.shredCount && !to.shredCount && !mayStayUnshredded)
        return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_NOT_SHREDDABLE, to.name);
    if (canMoveTo(from, to)) return RC_OK;
    return admTell(cmd, RC_INVDEST, ADM_TARGET_STGPOOL_INVALID, volume.name, to.name);
}

// Whether the disk pool has another volume that can take the data.
static bool hasOther(TmTxnDesc* txn, const StoragePool& pool, const PoolVolume& volume)
{
    // The volume being emptied is itself among the candidates and must not count. A failed search
    // means there is no other volume.
    std::vector<VolumeCandidate> found;
    return bfFindVolumes(txn, pool, found) && std::any_of(found.begin(), found.end(), [&](const VolumeCandidate& one) {
               return one.volume.id != volume.id && one.status.state == VolumeState::online &&
                      one.status.access == VolumeAccess::readWrite;
           });
}

// Whether the volume has data other than cached copies.
static bool needsOther(TmTxnDesc* txn, const PoolVolume& volume)
{
    // The loop stops at the first file that isn't a cached copy, or at a nonzero code. Two cached
    // copies and then the end give bfNotFound, so false; a cached copy followed by a real file
    // gives true. A read error also gives true.
    BfContents contents(txn, volume.id);
    BfContent one;
    BfRc rc;
    while (!(rc = contents.next(one)) && one.isCached) continue;
    return rc != bfNotFound;
}

static AdmRc tellInUse(const AdmCmdDesc& cmd, const PoolVolume& volume)
{
    // The move has already failed, so this lease is taken only to learn who holds the volume now.
    // If it succeeds, the holder has let go in the meantime and the general message must do.
    const SsLease lease(volume.id, VolumeWork::move);
    return lease ? admRefuse(cmd, RC_ISREFERENCED, ADM_VOLUME_IN_USE, volume.name) // in use until a moment ago
                 : ssRefuseLeased(cmd, lease, volume.name);
}

// The process number has a meaning only with bfOk; the other cases ignore it.
static AdmRc tellMove(const AdmCmdDesc& cmd, BfRc rc, const PoolVolume& volume, ProcessNumber process)
{
    switch (rc) {
    case bfOk:
        return admReplyProcess(cmd, procOk, process);
    case bfInUse:
        return tellInUse(cmd, volume);
    case bfLockConflict:
    case bfNoLogSpace:
    case bfNoDbSpace:
        return admBitfileReply(cmd, rc);
    case bfNotFound:
        return admRefuse(cmd, RC_NOTFOUND, ADM_VOLUME_NOT_DEFINED, volume.name);
    case bfNoThread:
        return admBitfileReply(cmd, rc);
    default:
        // Points to the messages that came before; the result code still tells lack of space and
        // lack of a drive from other errors.
        outTextf(cmd.out, ADM_CMD_FAILED_SEE_PREV, cmd.name);
        return rc == bfNoSpace ? RC_NOSTORAGE : rc == bfNoDrive ? RC_NOTAVAILABLE : RC_ERROR;
    }
}

static AdmRc moveData(AdmCmdDesc& cmd)
{
    VolumeMoveRequest request;
    std::string name;
    StoragePool from, to;
    // Stays empty when RECONSTRUCT isn't given, which the test for disk pools below needs to know.
    std::optional<bool> rebuilds;
    bool mayStayUnshredded = false, waits = false;
    PoolVolume volume;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(name, SIZE_MAX)},
                                     {{"STGPOOL", aName(to.name, ssLongestName), ADM_INV_STGPOOL_NAME},
                                      {"RECONSTRUCT", aYesNo(rebuilds)},
                                      {"FOREGROUND", aYesNo(waits)},
                                      {"WAIT", aYesNo(waits)},
                                      {"SHREDTONOSHRED", aYesNo(mayStayUnshredded)}}))
        return rc;
    {
        // The transaction lives only in this block, so it has ended before bfMoveData starts its
        // own work.
        TmTxn txn(HERE);
        if (const AdmRc rc = ssFindVolume(cmd, txn, name, volume)) return rc;
        from.name = ssPoolName(txn, volume.pool);
        // Without STGPOOL the data stays in the volume's pool. Must come before the rights check,
        // which covers both names.
        if (to.name.empty()) to.name = from.name;
        for (const StoragePool* const pool : {&from, &to})
            if (const AdmRc rc = admDemandStorage(cmd, pool->name)) return rc;
        if (const AdmRc rc = admMayWait(cmd, waits)) return rc;
        if (const SsRc rc = ssFindPool(txn, from)) return admStorageReply(cmd, rc);
        if (const AdmRc rc = checkTarget(cmd, txn, volume, from, to, mayStayUnshredded)) return rc;
        // Only an explicit YES is refused for disk pools. When the option is left out, the
        // comparison is false here and the value becomes true further down.
        if (rebuilds == true && (from.strategy == Strategy::disk || to.strategy == Strategy::disk))
            return admRefuse(cmd, RC_SYNTAX, ADM_INV_RECONSTRUCT);
        // The administrator is asked after the cheap checks of pools and options, and before the
        // volume's state and contents are read. The question depends on whether the data leaves
        // its pool.
        const AdmRc failed = from.id == to.id ? admConfirm(cmd, ADM_MOVEDATA_CONF_SAMEPOOL, volume.name)
                                              : admConfirm(cmd, ADM_MOVEDATA_CONF_INTERPOOL, volume.name, to.name);
        if (failed) return failed;
        // Also sets request.isOffsite, which the next test reads, so the order of the two matters.
        if (const AdmRc rc = checkState(cmd, txn, volume, request.isOffsite)) return rc;
        // A move normally has the source and target open at the same time, which the device
        // classes must allow. An offsite move skips this test.
        if (!request.isOffsite && !pvrMayOpenBoth(from.classId, to.classId))
            return admTell(cmd, RC_NOTAVAILABLE, BF_ONE_MOUNT_POINT, from.name, to.name);
        // Within one disk pool the data needs another online volume that can be written. Without
        // one the move is still allowed if the volume holds nothing but cached copies, which need
        // no new place.
        if (from.id == to.id && from.strategy == Strategy::disk && !hasOther(txn, from, volume) &&
            needsOther(txn, volume))
            return admTell(cmd, RC_NOSTORAGE, BF_MOVEDATA_NO_SPACE, volume.name);
        // Uses the name from the volume's record and not the operand as typed.
        request.volume = volume.name;
    }
    request.pool = to.name;
    request.rebuilds = rebuilds.value_or(true);
    // Only a waiting command lends its output stream to the move; otherwise the move may outlast
    // the command and gets none.
    request.out = waits ? cmd.out : nullptr;
    ProcessNumber process = 0;
    // The checks above held only while their transaction was open. The volume may since have been
    // deleted or taken into use, which is why tellMove has answers for both.
    const BfRc rc = bfMoveData(request, process);
    return tellMove(cmd, rc, volume, process);
}

static const AdmCommands commands{{"BACKUP STGPOOL", backupPool},
                                  {"COPY ACTIVEDATA", copyActiveData},
                                  {"MIGRATE STGPOOL", migratePool},
                                  {"RECLAIM STGPOOL", reclaimPool},
                                  {"MOVE DATA", moveData}};
