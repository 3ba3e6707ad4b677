// Deletes objects of any kind. A forced deletion ignores missing and damaged rows, but not lock conflicts or a lack of
// space.
#include "inventory/imdelete.h"

#include "bitfile/bf.h" // the object's data is deleted, too
#include "inventory/im_private.h"
#include "inventory/imgroups.h"
#include "inventory/imretention.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "storage/ss.h" // for active-data pools

// Deletes an object in a fixed order: lock, rows of its kind, then its bitfile if the rows told of
// data. imDeleteObject does this in the caller's transaction. imDeleteWithDependents first works
// through the groups around a backup, in batches that TmSteps may commit, and calls imDeleteObject
// for the leaders and for the object. Separately, imChangeActiveData derives from peer and delta
// groups which backups active-data pools need after a change of state, and imIsGroupedWithOthers
// follows the same group tables to find other owners.
static ImRc unlessForced(ImRc rc, bool isForced)
{
    // imRetained passes through, so force alone does not get past a retention.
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
    // The first match wins in both directions, so each code must stay unique in its column;
    // otherwise a conversion there and back could change it.
    for (const auto& [bitfileRc, inventoryRc] : sameAnswers)
        if (bitfileRc == rc) return inventoryRc;
    // bfInternal has no entry and ends here, like the codes that the inventory does not tell
    // apart.
    return imInternal;
}

BfRc imBfRcOf(ImRc rc)
{
    for (const auto& [bitfileRc, inventoryRc] : sameAnswers)
        if (inventoryRc == rc) return bitfileRc;
    // Conversion there and back can lose information: imSetInUse becomes bfInternal, which becomes
    // imInternal.
    return bfInternal;
}

static ImRc answerOf(BfRc rc, std::uint64_t id)
{
    const ImRc answer = imRcOf(rc);
    // Several codes merge into imInternal, so the original number is logged before it is lost.
    if (answer == imInternal)
        outDiagf(HERE, "Unexpected result %d of the bitfile services for object %s.", rc, smFormatId(id).c_str());
    return answer;
}

ImRc imDestroyBitfile(TmTxnDesc* txn, std::uint64_t id, bool isForced)
{
    // The bitfile services are forced only in a utility, while the treatment of missing data below
    // depends on isForced alone.
    const ImRc rc = answerOf(bfDestroy(txn, id, isForced && IMV->isUtility), id);
    if (rc != imNotFound || isForced) return rc;
    outDiagf(HERE, "Bitfile id %s not found.", smFormatId(id).c_str());
    return imInternal;
}

// ---- Active data ---------------------------------------------------------------------------------------------------

// Sets `isActive` if the object is active. `changed` replaces the stored row if it has the object's id. An object
// without a row is being stored, and counts as active.
static ImRc addActive(TmTxnDesc* txn, std::uint64_t id, const BackupObject& changed, bool& isActive)
{
    // Keeps an earlier hit, so that successive calls form an OR over several objects and stop
    // reading rows once one is active.
    if (isActive) return imOk;
    BackupObject row = changed;
    // For the id of `changed`, no row is read. That lets a caller ask about a state that the table
    // does not hold.
    const ImRc rc = id == changed.id ? imOk : imGetBackupRow(txn, id, row);
    isActive = rc == imNotFound || (!rc && row.state == ImState::active);
    return rc == imNotFound ? imOk : rc;
}

// Whether active-data pools need the backup: it or a delta of it is active. In peer groups, the leader's state counts.
static ImRc isNeeded(TmTxnDesc* txn, const BackupObject& row, const BackupObject& changed, bool& isActive)
{
    const std::uint32_t map = imGetGroupMap(row);
    isActive = false;
    if (map & imAttributeMember) return imOk;
    std::vector<std::uint64_t> leaders{row.id};
    if (map & imPeerMember)
        if (const ImRc rc = imGetPeerLeaders(txn, {row.node, row.fs, row.id}, leaders)) return rc;
    for (const std::uint64_t leader : leaders)
        if (const ImRc rc = addActive(txn, leader, changed, isActive)) return rc;
    // An inactive base stays needed while one of its deltas is active, because a delta is of use
    // only together with its base.
    if (isActive || !(map & imDeltaLeader)) return imOk;
    TbRc rc = tbOk;
    for (const GroupMember& delta : groupMembers.scan(txn, rc, row.node, row.fs, row.id, ImGroup::delta))
        if (const ImRc failed = addActive(txn, delta.member, changed, isActive)) return failed;
    return imTableRc(HERE, rc);
}

// Finds the members of all peer groups that the backup leads, including nested groups.
static ImRc findPeers(TmTxnDesc* txn, const BackupObject& leader, std::vector<std::uint64_t>& found)
{
    // Starts with the leader itself, so groups that contain each other cannot keep the search
    // running or put the leader into the result.
    std::unordered_set<std::uint64_t> seen{leader.id};
    std::vector<std::uint64_t> groups{leader.id};
    // Uses an index because the loop appends to the vector. If 5 leads 6 and 7, and 6 leads 8,
    // `groups` grows to 5, 6, 7, 8 and `found` receives 6, 7, 8.
    for (std::size_t i = 0; i < groups.size(); i++) {
        TbRc rc;
        for (const GroupMember& row : groupMembers.scan(txn, rc, leader.node, leader.fs, groups[i], ImGroup::peer))
            if (seen.insert(row.member).second) groups.push_back(row.member);
        if (rc) return imTableRc(HERE, rc);
    }
    found.insert(found.end(), groups.begin() + 1, groups.end());
    return imOk;
}

ImRc imChangeActiveData(TmTxnDesc* txn, const BackupObject& backup, ImState state)
{
    if (!ssAreActivePoolsDefined(txn)) return imOk;
    const std::uint32_t map = imGetGroupMap(backup);
    BackupObject before = backup, after = backup;
    after.state = state;
    // Set to the opposite of the new state instead of being read, so it does not matter whether
    // the caller has already written the new state to the row.
    before.state = state == ImState::active ? ImState::inactive : ImState::active;
    std::vector<std::uint64_t> concerned;
    // The backup's state can also decide about others: the base of a delta, and the members of
    // peer groups that it leads.
    if (map & imDeltaMember && backup.groupId) concerned.push_back(*backup.groupId);
    if (map & imPeerLeader)
        if (const ImRc rc = findPeers(txn, backup, concerned)) return rc;
    const auto change = [&](const BackupObject& row) {
        bool wasNeeded, isNeededNow;
        if (const ImRc rc = isNeeded(txn, row, before, wasNeeded)) return rc;
        if (const ImRc rc = isNeeded(txn, row, after, isNeededNow)) return rc;
        // Only a difference is passed on. If delta 11 of the inactive base 10 is deactivated, both
        // were needed before and neither is now, provided that no other delta of 10 is active. So
        // both 11 and 10 are reported as not needed.
        if (wasNeeded == isNeededNow) return imOk;
        return answerOf(bfNoteActive(txn, row.id, isNeededNow), row.id);
    };
    if (const ImRc rc = change(backup)) return rc;
    for (const std::uint64_t id : concerned) {
        BackupObject row;
        ImRc rc = imGetBackupRow(txn, id, row);
        if (!rc) rc = change(row);
        // A base or member without a row is skipped, and the others are still handled.
        if (rc && rc != imNotFound) return rc;
    }
    return imOk;
}

ImRc imGetActiveInactiveState(TmTxnDesc* txn, std::uint64_t id, ImState& state)
{
    BackupObject row;
    bool isActive = false;
    ImRc rc = imGetBackupRow(txn, id, row);
    // With the row as its own change, the stored states count.
    if (!rc) rc = isNeeded(txn, row, row, isActive);
    state = isActive ? ImState::active : ImState::inactive;
    // An unknown id gives inactive and imOk. After other failures `state` is inactive as well, so
    // check the result first.
    return rc == imNotFound ? imOk : rc;
}

// ---- One object ----------------------------------------------------------------------------------------------------

ImRc imLockToDelete(TmTxnDesc* txn, ImCopy copy, std::uint32_t node, std::uint32_t fs, bool waits)
{
    ImTxn* const part = imParticipate(txn);
    if (!part) return imNoMemory;
    bool nodeOnly = copy == ImCopy::objectSet;
    if (copy == ImCopy::archive) {
        if (const ImRc rc = imReadArchivesSorted(*part, node)) return rc;
        // Description rows count archives across all filespaces of a node, so the lock of one
        // filespace would not protect them.
        nodeOnly = part->areSorted;
    }
    return imLockNodeOrFs(txn, node, fs, nodeOnly, LockMode::exclusive, waits);
}

static ImRc deleteArchive(TmTxnDesc* txn, const StoredObject& object, const ImDeletion& deletion,
                          std::uint32_t& deleted, bool& hasData)
{
    // Object sets skip this check. Force excuses only imNotFound from it; any other refusal stands
    // unless ignoresRetention is set.
    if (object.copy == ImCopy::archive && !deletion.ignoresRetention) {
        const ImRc rc = checkArchiveRetention(txn, object);
        if (rc && !(rc == imNotFound && deletion.isForced)) return rc;
    }
    const ImGroupMember leader{object.node, object.fs, object.id};
    // Adds only the dependents to `deleted`; imDeleteObject counts the object itself.
    if (const ImRc rc = imDeleteObjectGroupDependents(txn, leader, deletion.isForced, deleted)) return rc;
    return imDeleteArchiveObject(txn, object.id, deletion.isForced, hasData);
}

static ImRc deleteByKind(TmTxnDesc* txn, const StoredObject& object, const ImDeletion& deletion, std::uint32_t& deleted,
                         bool& hasData)
{
    switch (object.copy) {
    case ImCopy::backup:
        // An unset givesBack compares as false here, whereas imDeleteWithDependents turns it into
        // true before it gets here.
        return imDeleteBackupObject(
            txn, object.id, {deletion.isForced, false, deletion.deactivated, deletion.givesBack == true}, hasData);
    case ImCopy::archive:
    case ImCopy::objectSet:
        return deleteArchive(txn, object, deletion, deleted, hasData);
    case ImCopy::spaceManaged:
        return imDeleteSpaceMgObject(txn, object.id, deletion.isForced, hasData);
    default:
        outDiagf(HERE, "Unknown copy type found (%d).", static_cast<int>(object.copy));
        // No rows can be asked for this kind, so the size decides. When forced, the failure is
        // dropped and the bitfile is still destroyed.
        hasData = object.size > 0;
        return imInternal;
    }
}

// ---- Any object ----------------------------------------------------------------------------------------------------

static ImRc deleteStored(TmTxnDesc* txn, const StoredObject& object, const ImDeletion& deletion, std::uint32_t& deleted)
{
    if (const ImRc rc = imLockToDelete(txn, object.copy, object.node, object.fs)) return rc;
    bool hasData = false;
    // Rows come first because only their deletion tells whether there are data.
    ImRc rc = unlessForced(deleteByKind(txn, object, deletion, deleted, hasData), deletion.isForced);
    if (!rc && hasData) rc = unlessForced(imDestroyBitfile(txn, object.id, deletion.isForced), deletion.isForced);
    // Clears a stored-object row that the steps above may have left, such as one of an unknown
    // kind. It may already be gone.
    return !rc && deletion.isForced ? imTableRc(HERE, storedObjects.remove(txn, {object.id}), imOk) : rc;
}

ImRc imDeleteObject(TmTxnDesc* txn, const ImDeletion& deletion, std::uint32_t& deleted)
{
    deleted = 0;
    // Every failure to get this lock is reported as imSetInUse, whatever its cause.
    if (!deletion.setName.empty() && imLockObjSet(txn, deletion.setName, LockMode::exclusive, false) != imOk)
        return imSetInUse;
    StoredObject object;
    ImRc rc = imGetObject(txn, deletion.id, object);
    if (!rc)
        rc = deleteStored(txn, object, deletion, deleted);
    else if (rc == imNotFound && deletion.isForced) // only its data may be left
        rc = unlessForced(imDestroyBitfile(txn, deletion.id, true), true);
    // On success, the object is counted on top of its dependents. A forced deletion of an id with
    // neither row nor data also succeeds and gives 1.
    if (rc)
        TRACE(IMDEL, "Object %s is not deleted: %d.", smFormatId(deletion.id).c_str(), rc);
    else
        deleted++;
    return rc;
}

// ---- With dependents -----------------------------------------------------------------------------------------------

static ImRc deleteMembers(TmSteps& steps, const ImGroupMember& leader, const ImDeletion& deletion,
                          std::uint32_t& deleted)
{
    for (;;) {
        if (deletion.process && deletion.process->isCancelled()) return imCancelled;
        // Asked before steps.txn() is used. After a commit the earlier lock is gone, so a round
        // without an open transaction must lock the filespace again.
        const bool isLocked = steps.isOpen();
        if (!isLocked)
            if (const ImRc rc = imLockFs(steps.txn(), leader.node, leader.fs, LockMode::exclusive)) return rc;
        const std::uint32_t before = steps.room();
        std::uint32_t room = before;
        ImRc rc = imDeleteDependents(steps.txn(), leader, deletion.isForced, deleted, room, deletion.givesBack);
        if (!rc) rc = imStep(HERE, steps, before - room);
        // Room left over means that no members remain. With room for 100 and 130 rows to delete,
        // the first round ends with 0 and repeats; if the next has 100 again, it ends with 70 and
        // returns.
        if (rc || room) return rc;
    }
}

ImRc imDeleteWithDependents(TmSteps& steps, const ImDeletion& deletion, std::uint32_t& deleted)
{
    deleted = 0;
    StoredObject object;
    std::vector<std::uint64_t> ids; // the leaders above the object, and the object
    ImRc rc = imGetObject(steps.txn(), deletion.id, object);
    const bool isBackup = !rc && object.copy == ImCopy::backup;
    if (isBackup) rc = imLockToDelete(steps.txn(), object.copy, object.node, object.fs);
    if (isBackup && !rc) rc = imGetPeerLeaders(steps.txn(), {object.node, object.fs, object.id}, ids);
    // A missing object goes on, since a forced imDeleteObject may still find its data.
    if (rc && rc != imNotFound) return rc;
    // The object comes after its leaders, whose groups may already have taken it along. The
    // imNotFound that follows is excused at the end.
    ids.push_back(deletion.id);
    for (const std::uint64_t id : ids) {
        ImDeletion one = deletion;
        // imDeleteObject resets its counter, so it gets one of its own; otherwise the members
        // counted so far would be lost.
        std::uint32_t count = 0;
        one.id = id;
        one.givesBack = deletion.givesBack.value_or(true);
        rc = isBackup ? deleteMembers(steps, {object.node, object.fs, id}, deletion, deleted) : imOk;
        if (!rc) rc = imDeleteObject(steps.txn(), one, count);
        if (rc) break;
        deleted += count;
        if ((rc = imStep(HERE, steps, count))) break;
    }
    return rc == imNotFound && ids.size() > 1 ? imOk : rc; // the object was deleted with its group
}

// Searches outward from the backup, through members and leaders alike, until a row with another
// owner turns up or no new id is left.
ImRc imIsGroupedWithOthers(TmTxnDesc* txn, const BackupObject& backup, std::unordered_set<std::uint64_t>& others,
                           bool& isGrouped)
{
    isGrouped = others.count(backup.id) > 0;
    std::vector<std::uint64_t> found{backup.id};
    std::unordered_set<std::uint64_t> seen{backup.id};
    const auto add = [&](std::uint64_t next) {
        if (seen.insert(next).second) found.push_back(next);
    };
    for (std::size_t i = 0; i < found.size() && !isGrouped; i++) {
        BackupObject row;
        TbRc rc;
        const ImRc failed = imGetBackupRow(txn, found[i], row);
        // A missing row has no owner to compare, but its group rows are still followed.
        if (failed && failed != imNotFound) return failed;
        isGrouped = !failed && row.owner != backup.owner;
        for (const GroupMember& one : groupMembers.scan(txn, rc, backup.node, backup.fs, found[i])) add(one.member);
        if (rc) return imTableRc(HERE, rc);
        for (const GroupLeader& one : groupLeaders.scan(txn, rc, backup.node, backup.fs, found[i])) add(one.leader);
        if (rc) return imTableRc(HERE, rc);
    }
    // All ids in `seen` are connected, and at least two owners are among them, so the answer holds
    // for each of these ids. Negative results are not cached.
    if (isGrouped) others.merge(seen);
    return imOk;
}
