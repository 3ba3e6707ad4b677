// RESTORE STGPOOL and RESTORE VOLUME: restore lost files in primary pools from copy pools or active-data pools.
#include "admin/storage/storagecommands.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "messages/command.h"
#include "movement/poolrestore.h"

namespace
{
// Adds the one operand that the request has no field for. checkSource() moves it into copyPool, so
// the restore itself finds its source pool in one place.
struct RestoreOperands : PoolRestoreRequest {
    std::string activePool{};
};
} // namespace

static std::vector<AdmKeyword> keywordsOf(RestoreOperands& request)
{
    // The entries refer to the fields of the request, so admOperands() writes straight into it and
    // the request must outlive the list. FOREGROUND and WAIT are two names for the same field.
    return {{"COPYSTGPOOL", aName(request.copyPool, ssLongestName)},
            {"ACTIVEDATAONLY", aYesNo(request.isInActivePools)},
            {"ACTIVEDATAPOOL", aName(request.activePool, ssLongestName)},
            {"NEWSTGPOOL", aName(request.newPool, ssLongestName)},
            {"MAXPROCESS", aNumber(request.processes, 1, 999)},
            {"PREVIEW", aYesNo(request.isPreview)},
            {"FOREGROUND", aYesNo(request.waits)},
            {"WAIT", aYesNo(request.waits)}};
}

// ---- Pools ---------------------------------------------------------------------------------------------------------

static AdmRc findPrimary(const AdmCmdDesc& cmd, TmTxnDesc* txn, StoragePool& pool)
{
    // Runs for the source pool and for the target alike, so the administrator needs rights to
    // both. ssFindPool() must come before the type test, which needs the pool's id.
    if (const AdmRc rc = admDemandStorage(cmd, pool.name)) return rc;
    if (const AdmRc rc = ssFindPool(cmd, txn, pool)) return rc;
    return poolTypeOf(pool.id) == PoolType::primary ? RC_OK
                                                    : admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_NOT_PRIMARYPOOL, pool.name);
}

// Checks the copy pool or active-data pool to restore from.
static AdmRc checkSource(const AdmCmdDesc& cmd, TmTxnDesc* txn, const StoragePool& primary, RestoreOperands& request)
{
    // This is the pool keyword that does not go with the chosen kind of source. ACTIVEDATAONLY=YES
    // together with COPYSTGPOOL is refused, and so is ACTIVEDATAPOOL without ACTIVEDATAONLY=YES.
    // The test must come before the assignment below, which would overwrite a COPYSTGPOOL value
    // unnoticed.
    const std::string& other = request.isInActivePools ? request.copyPool : request.activePool;
    if (!other.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_INV_MISSING_ARG);
    if (request.isInActivePools) request.copyPool = request.activePool;
    StoragePool pool{request.copyPool};
    // Naming a source is optional. Without one the type and format tests have nothing to compare
    // and are left out.
    if (pool.name.empty()) return RC_OK;
    if (const AdmRc rc = ssFindPool(cmd, txn, pool)) return rc;
    const PoolType type = poolTypeOf(pool.id);
    if (request.isInActivePools && type != PoolType::activeData)
        return admRefuse(cmd, RC_SYNTAX, ADM_COPYPOOL_INVALID_POOLTYPE, pool.name,
                         outGetMsgText(HD_ACTIVEDATA_POOLTYPE));
    if (!request.isInActivePools && type != PoolType::copy)
        return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_NOT_VALID, pool.name, outGetMsgText(HD_COPY_POOLTYPE));
    if (request.isInActivePools && !ssIsNative(primary))
        return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_NOT_NATIVE, primary.name);
    return ssCheckFormats(cmd, primary, pool);
}

static AdmRc checkPools(const AdmCmdDesc& cmd, TmTxnDesc* txn, RestoreOperands& request)
{
    // Without NEWSTGPOOL the files go back to the pool they came from, so the target is the same
    // pool and passes through the same tests.
    StoragePool pool{request.pool}, target{request.newPool.empty() ? request.pool : request.newPool};
    if (const AdmRc rc = findPrimary(cmd, txn, pool)) return rc;
    if (const AdmRc rc = findPrimary(cmd, txn, target)) return rc;
    if (const AdmRc rc = ssCheckFormats(cmd, pool, target)) return rc;
    return checkSource(cmd, txn, pool, request);
}

// ---- Common steps --------------------------------------------------------------------------------------------------

static AdmRc begin(const AdmCmdDesc& cmd, PoolRestoreRequest& request)
{
    request.command = cmd.name;
    request.out = cmd.out;
    // A restore that is already running is refused with a message here, and the three codes that
    // follow go to bfReplyToRun(). For any other code only RC_ERROR is returned, without a message
    // from this function.
    switch (const BfRc rc = bfBeginStgPoolRestore(request)) {
    case bfRestoring:
        return admRefuse(cmd, RC_NOTAVAILABLE, ADM_STGPOOL_RESTORE_INPROG, request.pool);
    case bfOk:
    case bfNoMemory:
    case bfInternal:
        return bfReplyToRun(cmd, rc, request);
    default:
        return RC_ERROR;
    }
}

// Only people know whether volumes that are not there are lost: their disk may just not be mounted.
static void tellMissing(const AdmCmdDesc& cmd, const std::string& pool)
{
    using enum VolumeAccess;
    // Destroyed volumes are left out of the filter: they have already been declared lost and need
    // no hint.
    const VolumeFilter filter{
        .pool = pool, .accesses = {readWrite, readOnly, unavailable}, .states = {VolumeState::offline}};
    std::vector<VolumeView> missing;
    // This is only a hint, so a failed search is passed over in silence and does not change the
    // result of the command.
    if (ssFindVolumes(cmd, "*", filter, missing) == RC_OK && !missing.empty())
        outTextf(cmd.out, BF_RESTPOOL_MISSING, missing.size(), pool);
}

static AdmRc restorePool(AdmCmdDesc& cmd)
{
    RestoreOperands request;
    if (const AdmRc rc = admOperands(cmd, 1, {aName(request.pool, ssLongestName)}, keywordsOf(request))) return rc;
    // The transaction is a temporary that ends with this statement. It is therefore not held open
    // while the administrator is asked for confirmation or while the restore runs.
    if (const AdmRc rc = checkPools(cmd, TmTxn(HERE), request)) return rc;
    if (const AdmRc rc = admMayWait(cmd, request.waits)) return rc;
    // A preview changes nothing, so it needs no confirmation.
    if (!request.isPreview)
        if (const AdmRc rc = admConfirm(cmd, ADM_RESTPOOL_CONF, request.pool, request.pool)) return rc;
    const AdmRc rc = begin(cmd, request);
    // Runs whatever begin() returned, and the return code of the command stays that of begin().
    tellMissing(cmd, request.pool);
    return rc;
}

// ---- RESTORE VOLUME ------------------------------------------------------------------------------------------------

static AdmRc findVolumes(const AdmCmdDesc& cmd, TmTxnDesc* txn, std::string_view list, PoolRestoreRequest& request)
{
    for (std::string_view item; psNextListItem(list, item);) {
        PoolVolume volume;
        if (item.size() > ssLongestVolName) return admRefuse(cmd, RC_SYNTAX, ADM_INV_VOLUME_NAME, std::string(item));
        if (const AdmRc rc = ssFindVolume(cmd, txn, std::string(item), volume)) return rc;
        // The first volume decides which pool the request is for. checkPools() relies on this name
        // later, and the message for a volume from a different pool shows it.
        if (request.volumes.empty()) request.pool = ssPoolName(txn, volume.pool);
        if (poolTypeOf(volume.pool) != PoolType::primary)
            return admRefuse(cmd, RC_SYNTAX, ADM_VOL_NOT_IN_PRIMARYPOOL, volume.name);
        if (!request.volumes.empty() && volume.pool != request.volumes[0].pool)
            return admRefuse(cmd, RC_SYNTAX, ADM_VOL_WRONG_POOL, volume.name, request.pool);
        // A volume named twice is kept once: the list A,B,A gives the two entries A and B. The id
        // is compared, not the text that was typed.
        const bool isKnown = std::any_of(request.volumes.begin(), request.volumes.end(),
                                         [&volume](const PoolVolume& one) { return one.id == volume.id; });
        if (!isKnown) request.volumes.push_back(std::move(volume));
    }
    // Refusing an empty list guarantees at least one entry, which markAll() needs when it reads
    // volumes[0].
    return request.volumes.empty() ? admRefuse(cmd, RC_SYNTAX, ADM_INV_VOLUME_NAME, std::string(list)) : RC_OK;
}

// Marks the volume as destroyed. If this would delete the volume because it is empty, the volume stays unchanged.
static AdmRc markDestroyed(const AdmCmdDesc& cmd, const PoolVolume& volume, bool& isGone)
{
    // Each volume has a transaction of its own, so a failure with a later volume does not undo the
    // earlier ones.
    TmTxn txn(HERE);
    const SsRc rc = ssUpdateVolume(txn, cmd.administrator, volume.name, {VolumeAccess::destroyed});
    // The volume can have vanished since findVolumes() read it, because that transaction has ended
    // by now. This is no error here; markAll() drops the volume from the request.
    isGone = rc == ssNoVol;
    // With ssVolDeleted the function returns before the transaction is ended as successful, and
    // isGone stays false, so the volume remains part of the restore.
    if (isGone || rc == ssVolDeleted) return RC_OK;
    if (rc)
        return admStorageReply(cmd, rc,
                               {{ssVolMustBeOffline, ADM_DEST_VOL_STILL_ONLINE, RC_ISREFERENCED},
                                {ssVolInUse, ADM_VOLUME_IN_USE, RC_INUSE}},
                               volume.name);
    if (txn.end() != tmOk) return admRefuse(cmd, RC_NOTXN, ADM_CMD_ABORTED);
    return admTell(cmd, RC_OK, ADM_VOL_ACCESS_UPDATE_DEST, cmd.name, volume.name);
}

static AdmRc markAll(const AdmCmdDesc& cmd, PoolRestoreRequest& request)
{
    // Checked before the first volume is marked, because begin() would refuse a running restore
    // only after the marks had been made.
    if (bfGetPoolActivity(request.volumes[0].pool).isRestoring)
        return admRefuse(cmd, RC_NOTAVAILABLE, ADM_STGPOOL_RESTORE_INPROG, request.pool);
    std::vector<PoolVolume> marked;
    for (PoolVolume& volume : request.volumes) {
        bool isGone = false;
        // Stops at the first failure. If B fails in A,B,C, then A stays destroyed, C is untouched
        // and no restore starts.
        if (const AdmRc rc = markDestroyed(cmd, volume, isGone)) return rc;
        if (!isGone) marked.push_back(volume);
    }
    // Only when all volumes have vanished is the command refused. If some are left, the restore
    // goes on with those.
    if (marked.empty()) return admRefuse(cmd, RC_NOTFOUND, ADM_VOLUME_NOT_DEFINED, request.volumes[0].name);
    request.volumes = std::move(marked);
    return RC_OK;
}

static AdmRc restoreVolume(AdmCmdDesc& cmd)
{
    std::string names;
    RestoreOperands request;
    // The list as a whole has no length limit; findVolumes() checks the length of each name in it.
    if (const AdmRc rc = admOperands(cmd, 1, {aText(names, SIZE_MAX)}, keywordsOf(request))) return rc;
    {
        // The block ends the transaction before the confirmation and before markDestroyed() opens
        // its own. findVolumes() must come first, since it sets the pool that checkPools() tests.
        TmTxn txn(HERE);
        if (const AdmRc rc = findVolumes(cmd, txn, names, request)) return rc;
        if (const AdmRc rc = checkPools(cmd, txn, request)) return rc;
    }
    if (const AdmRc rc = admMayWait(cmd, request.waits)) return rc;
    // A preview leaves the access of the volumes alone, so marking them is skipped along with the
    // question.
    if (!request.isPreview) {
        if (const AdmRc rc = admConfirm(cmd, ADM_RESTVOL_CONF, request.pool)) return rc;
        if (const AdmRc rc = markAll(cmd, request)) return rc;
    }
    return begin(cmd, request);
}

static const AdmCommands commands{{"RESTORE STGPOOL", restorePool}, {"RESTORE VOLUME", restoreVolume}};
