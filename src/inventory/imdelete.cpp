// The deletion of objects, whatever their kind. A forced one passes over what is missing or damaged, never over a lock
// that it did not get or a full database: rows or data that nothing names any more would stay for good.
#include "inventory/imdelete.h"

#include "bitfile/bf.h"
#include "inventory/im_private.h"
#include "inventory/imgroups.h"
#include "inventory/imretention.h"
#include "kernel/process.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "storage/ss.h" // whether there are pools for active data

static ImRc unlessForced(ImRc rc, bool isForced)
{
    return isForced && (rc == imNotFound || rc == imInternal || rc == imSetVolumes) ? imOk : rc;
}

// ---- Data ----------------------------------------------------------------------------------------------------------

static constexpr std::pair<BfRc, ImRc> sameAnswers[] = {
    {bfOk, imOk},
    {bfNotFound, imNotFound},
    {bfLockConflict, imLockConflict},
    {bfNoMemory, imNoMemory},
    {bfNoLogSpace, imNoLogSpace},
    {bfNoDbSpace, imNoDbSpace},
    {bfRetained, imRetained},
};

ImRc imRcOf(BfRc rc)
{
    for (const auto& [bitfileRc, inventoryRc] : sameAnswers)
        if (bitfileRc == rc) return inventoryRc;
    return imInternal;
}

BfRc imBfRcOf(ImRc rc)
{
    for (const auto& [bitfileRc, inventoryRc] : sameAnswers)
        if (inventoryRc == rc) return bitfileRc;
    return bfInternal;
}

static ImRc answerOf(BfRc rc, std::uint64_t id)
{
    const ImRc answer = imRcOf(rc);
    if (answer == imInternal)
        outDiagf(HERE, "Unexpected result %d of the bitfile services for object %s.", rc, imFormatId(id).c_str());
    return answer;
}

ImRc imDestroyBitfile(tmTxnDesc* txn, std::uint64_t id, bool isForced)
{
    const ImRc rc = answerOf(bfDestroy(txn, id, isForced && IMV->isUtility), id);
    if (rc != imNotFound || isForced) return rc;
    outDiagf(HERE, "Bitfile id %s not found.", imFormatId(id).c_str());
    return imInternal;
}

// ---- Active data ---------------------------------------------------------------------------------------------------

// By another difference than this one. One whose row is still to come is being stored just now.
static ImRc isBaseOfActive(tmTxnDesc* txn, const BackupObject& base, std::uint64_t except, bool& is)
{
    int rc = tbOk;
    is = false;
    if (!(imGetGroupMap(base) & imDeltaLeader)) return imOk;
    for (const GroupMember& delta : groupMembers.scan(txn, rc, base.node, base.fs, base.id, ImGroup::delta)) {
        BackupObject row;
        const ImRc found = delta.member == except ? imOk : ImGetBackupRow(txn, delta.member, row);
        if (found && found != imNotFound) return found;
        is = delta.member != except && (found || row.state == ImState::active);
        if (is) return imOk;
    }
    return imTableRc(HERE, rc, DIAG_TB_FETCH, groupMembers);
}

static ImRc changeUnlessNeeded(tmTxnDesc* txn, const BackupObject& backup, std::uint64_t except, ImState state)
{
    bool isNeeded;
    const std::uint64_t id = backup.id;
    const ImRc rc = isBaseOfActive(txn, backup, except, isNeeded);
    if (rc || isNeeded) return rc;
    return answerOf(state == ImState::active ? AfIncrActiveLogOcc(txn, id) : AfDecrInactiveLogOcc(txn, id), id);
}

ImRc imChangeActiveData(tmTxnDesc* txn, const BackupObject& backup, ImState state)
{
    if (!ssAreActivePoolsDefined(txn)) return imOk;
    if (const ImRc rc = changeUnlessNeeded(txn, backup, 0, state)) return rc;
    if (!(imGetGroupMap(backup) & imDeltaMember) || !backup.groupId) return imOk;
    BackupObject base;
    const ImRc found = ImGetBackupRow(txn, *backup.groupId, base);
    if (found) return found == imNotFound ? imOk : found;
    return base.state == ImState::active ? imOk : changeUnlessNeeded(txn, base, backup.id, state);
}

ImRc imGetActiveInactiveState(tmTxnDesc* txn, std::uint64_t id, ImState& state)
{
    BackupObject row;
    bool isNeeded = false;
    state = ImState::inactive;
    ImRc rc = ImGetBackupRow(txn, id, row);
    if (!rc && row.state == ImState::inactive) rc = isBaseOfActive(txn, row, 0, isNeeded);
    if (!rc && (row.state == ImState::active || isNeeded)) state = ImState::active;
    return rc == imNotFound ? imOk : rc;
}

// ---- One object ----------------------------------------------------------------------------------------------------

static ImRc lockObject(tmTxnDesc* txn, const StoredObject& object)
{
    ImTxn* const part = ImParticipate(txn);
    if (!part) return imNoMemory;
    bool nodeOnly = object.copy == ImCopy::objectSet;
    if (object.copy == ImCopy::archive) {
        if (const ImRc rc = ImIsArchConverted(*part, object.node)) return rc;
        nodeOnly = part->isConverted;
    }
    return imLockNodeOrFs(txn, object.node, object.fs, nodeOnly, LockMode::exclusive);
}

static ImRc deleteArchive(tmTxnDesc* txn, const StoredObject& object, const ImDeletion& deletion,
                          std::uint32_t& deleted, bool& hasData)
{
    if (object.copy == ImCopy::archive && !deletion.ignoresRetention) {
        const ImRc rc = CheckArchiveRetention(txn, object);
        if (rc && !(rc == imNotFound && deletion.isForced)) return rc;
    }
    const ImGroupMember leader{object.node, object.fs, object.id};
    if (const ImRc rc = ImDeleteObjectGroupDependents(txn, leader, deletion.isForced, deleted)) return rc;
    return ImDeleteArchiveObject(txn, object.id, deletion.isForced, hasData);
}

static ImRc deleteByKind(tmTxnDesc* txn, const StoredObject& object, const ImDeletion& deletion, std::uint32_t& deleted,
                         bool& hasData)
{
    switch (object.copy) {
    case ImCopy::backup:
        return ImDeleteBackupObject(txn, object.id, {deletion.isForced, false, deletion.deactivated}, hasData);
    case ImCopy::archive:
    case ImCopy::objectSet:
        return deleteArchive(txn, object, deletion, deleted, hasData);
    case ImCopy::spaceManaged:
        return ImDeleteSpaceMgObject(txn, object.id, deletion.isForced, hasData);
    default:
        outDiagf(HERE, "Unknown copy type found (%d).", static_cast<int>(object.copy));
        hasData = object.size > 0;
        return imInternal;
    }
}

// ---- Any object ----------------------------------------------------------------------------------------------------

static ImRc removeId(tmTxnDesc* txn, std::uint64_t id)
{
    const int rc = storedObjects.remove(txn, {id});
    return rc == tbNotFound ? imOk : imTableRc(HERE, rc, DIAG_TB_DELETE, storedObjects);
}

static ImRc deleteStored(tmTxnDesc* txn, const StoredObject& object, const ImDeletion& deletion, std::uint32_t& deleted)
{
    if (const ImRc rc = lockObject(txn, object)) return rc;
    bool hasData = false;
    ImRc rc = unlessForced(deleteByKind(txn, object, deletion, deleted, hasData), deletion.isForced);
    if (!rc && hasData) rc = unlessForced(imDestroyBitfile(txn, object.id, deletion.isForced), deletion.isForced);
    return !rc && deletion.isForced ? removeId(txn, object.id) : rc;
}

ImRc imDeleteObject(tmTxnDesc* txn, const ImDeletion& deletion, std::uint32_t& deleted)
{
    deleted = 0;
    if (!deletion.setName.empty() && ImLockObjSet(txn, deletion.setName, LockMode::exclusive, false)) return imSetInUse;
    StoredObject object;
    ImRc rc = imGetObject(txn, deletion.id, object);
    if (!rc)
        rc = deleteStored(txn, object, deletion, deleted);
    else if (rc == imNotFound && deletion.isForced) // only its data can be left
        rc = unlessForced(imDestroyBitfile(txn, deletion.id, true), true);
    if (rc)
        TRACE(IMDEL, "Object %s is not deleted: %d.", imFormatId(deletion.id).c_str(), rc);
    else
        deleted++;
    return rc;
}

// ---- With what depends on it ---------------------------------------------------------------------------------------

static ImRc deleteMembers(tmSteps& steps, const ImGroupMember& leader, const ImDeletion& deletion,
                          std::uint32_t& deleted)
{
    for (;;) {
        if (deletion.process && deletion.process->isCancelled()) return imCancelled;
        const bool isLocked = steps.isOpen();
        if (!steps.txn()) return imNoMemory;
        if (!isLocked)
            if (const ImRc rc = imLockFs(steps.txn(), leader.node, leader.fs, LockMode::exclusive)) return rc;
        const std::uint32_t before = steps.room();
        std::uint32_t room = before;
        ImRc rc = ImDeleteDependents(steps.txn(), leader, deletion.isForced, deleted, room);
        if (!rc) rc = imStep(HERE, steps, before - room);
        if (rc || room) return rc;
    }
}

ImRc imDeleteWithDependents(tmSteps& steps, const ImDeletion& deletion, std::uint32_t& deleted)
{
    deleted = 0;
    if (!steps.txn()) return imNoMemory;
    StoredObject object;
    std::vector<std::uint64_t> ids; // the leaders above it, and itself
    ImRc rc = imGetObject(steps.txn(), deletion.id, object);
    const bool isBackup = !rc && object.copy == ImCopy::backup;
    if (isBackup) rc = lockObject(steps.txn(), object);
    if (isBackup && !rc) rc = ImGetPeerLeaders(steps.txn(), {object.node, object.fs, object.id}, ids);
    if (rc && rc != imNotFound) return rc;
    ids.push_back(deletion.id);
    for (const std::uint64_t id : ids) {
        ImDeletion one = deletion;
        std::uint32_t count = 0;
        one.id = id;
        rc = isBackup ? deleteMembers(steps, {object.node, object.fs, id}, deletion, deleted) : imOk;
        if (!rc) rc = steps.txn() ? imDeleteObject(steps.txn(), one, count) : imNoMemory;
        if (rc) break;
        deleted += count;
        if ((rc = imStep(HERE, steps, count))) break;
    }
    return rc == imNotFound && ids.size() > 1 ? imOk : rc; // it went with its group
}
