// Deletes the rows of one object.
#include "accounts/node.h"
#include "db/icvolhist.h"
#include "inventory/im_private.h"
#include "inventory/imdelete.h"
#include "inventory/imdescription.h"
#include "inventory/imgroups.h"
#include "inventory/imlonginfo.h"
#include "inventory/imlongname.h"
#include "inventory/imobjectset.h"
#include "inventory/imtocsets.h"
#include "messages/log.h"
#include "output/displayname.h"
#include "output/outmsg.h"

// A forced deletion forgives only a row that is missing; other table errors are returned either
// way. Without force, a missing row means that the tables disagree and ends the deletion with
// imInternal.
template <typename Row>
static ImRc removeRow(TmTxnDesc* txn, const Table<Row>& table, const Row& row, std::uint64_t id, bool isForced)
{
    const TbRc rc = table.remove(txn, row);
    if (rc != tbNotFound) return imTableRc(HERE, rc);
    if (isForced) return imOk;
    outDiagf(HERE, "Object %s not found in %s.", smFormatId(id).c_str(), table.name);
    return imInternal;
}

// Handles an object that has a row by id, but none in the table of its kind. Only a forced deletion removes it.
static ImRc removeWithoutOwnRow(TmTxnDesc* txn, const StoredObject& object, ImRc missing, bool isForced)
{
    // An id of 0 means that the search did not fill in `object` either, so there is no row to
    // delete and the result goes back as it is.
    if (missing != imNotFound || !object.id) return missing;
    if (isForced) return removeRow(txn, storedObjects, object, object.id, true);
    outDiagf(HERE, "Object %s has lost its row.", smFormatId(object.id).c_str());
    return imInternal;
}

template <typename Row> static ImRc forgetInfo(TmTxnDesc* txn, Row& row, bool isForced)
{
    const ImRc rc = imTakeInfo(txn, row);
    return rc == imInternal && isForced ? imOk : rc;
}

static ImRc unlessNotFound(ImRc rc) { return rc == imNotFound ? imOk : rc; }

// ---- Backups -------------------------------------------------------------------------------------------------------

bool imHasExpiringEntry(const BackupObject& row) { return !(imGetGroupMap(row) & (imPeerMember | imAttributeMember)); }

// Insertion, update and removal of a backup's entry build the row here, so they agree on its key.
// An absent deactivation date becomes noDate.
ExpiringObject imExpiringEntry(const BackupObject& row)
{
    return {row.node, row.fs, ImCopy::backup, row.copyGroup, row.managementClass, row.deactivated.value_or(noDate),
            row.id};
}

// Goes through the inactive versions with the same name and copy group and writes `hasActive`
// alone in their entries. imExpiringEntry does not set that field, so the update stores its
// default.
ImRc imClearHasActive(TmTxnDesc* txn, const BackupObject& active, bool isForced)
{
    TbRc rc;
    for (const BackupObject& row : backupObjects.scan(txn, rc, active.node, active.fs, ImState::inactive, active.type,
                                                      active.high, active.low, active.copyGroup)) {
        if (!imHasExpiringEntry(row)) continue;
        const TbRc failed = expiringObjects.update(txn, imExpiringEntry(row), &ExpiringObject::hasActive);
        if (failed == tbNotFound && isForced) continue;
        if (failed) return imTableRc(HERE, failed);
    }
    return imTableRc(HERE, rc);
}

// An active version is handled through the entries of its inactive ones, an inactive version
// through its own entry. Peer and attribute members have no entry, so nothing is removed for an
// inactive one of these.
static ImRc leaveExpiration(TmTxnDesc* txn, const BackupObject& row, const ImRowDeletion& deletion)
{
    const bool mayLack = deletion.isForced || deletion.isOfGroup || imGetGroupMap(row) == imWasGrouped;
    if (row.state == ImState::active) return imClearHasActive(txn, row, mayLack);
    return imHasExpiringEntry(row) ? removeRow(txn, expiringObjects, imExpiringEntry(row), row.id, mayLack) : imOk;
}

// Turns a version into an inactive one without a deactivation date and enters it for expiration,
// while its row in storedObjects stays. The backup row is removed and inserted again rather than
// updated, since scans select rows by `state`.
ImRc markObjectExpired(TmTxnDesc* txn, std::uint64_t id, bool givesBack)
{
    BackupObject row;
    ImTxn* const part = imParticipate(txn);
    if (!part) return imNoMemory;
    if (const ImRc rc = imGetBackupRow(txn, id, row)) return rc;
    if (imHasExpired(row)) return imOk;
    if (row.state == ImState::active) {
        part->deletedFrom.insert({row.node, row.fs});
        if (const ImRc rc = imChangeActiveData(txn, row, ImState::inactive)) return rc;
    }
    if (const ImRc rc = leaveExpiration(txn, row, {.isForced = true})) return rc;

    if (const TbRc rc = backupObjects.remove(txn, row)) return imTableRc(HERE, rc);
    // This must stand between removal and insertion: while the row is out of the table, the search
    // for the previous version cannot come upon this one.
    if (const ImRc rc = givesBack ? imReactivatePrevious(txn, row) : imOk) return rc;
    // Without the peer and attribute flags imHasExpiringEntry becomes true, which matches the
    // entry inserted below. A map of imPeerMember alone becomes 0 and is stored as null, and the
    // group id goes; if imDeltaMember is set as well, that flag and the id remain.
    const std::uint32_t map = imGetGroupMap(row) & ~(imPeerMember | imAttributeMember);
    row.state = ImState::inactive;
    row.deactivated = noDate;
    row.groupMap = map ? std::optional(map) : std::nullopt;
    if (!(map & imDeltaMember)) row.groupId.reset();
    if (const TbRc rc = backupObjects.insert(txn, row)) return imTableRc(HERE, rc);
    const TbRc rc = expiringObjects.insert(txn, imExpiringEntry(row));
    return rc == tbExists ? imOk : imTableRc(HERE, rc);
}

static ImRc leaveGroups(TmTxnDesc* txn, const BackupObject& row)
{
    const ImGroupMember member{row.node, row.fs, row.id};
    if (const ImRc rc = unlessNotFound(imDeleteGroupMember(txn, member))) return rc;
    if (row.fs == imObjectSetFs && row.type == ImObject::tableOfContents)
        if (const ImRc rc = imForgetContents(txn, row.node, row.id)) return rc;
    return unlessNotFound(imDeleteObjectGroupMember(txn, member));
}

ImRc imDeleteBackupObject(TmTxnDesc* txn, std::uint64_t id, const ImRowDeletion& deletion, bool& hasData)
{
    StoredObject object;
    BackupObject row;
    ImTxn* const part = imParticipate(txn);
    if (!part) return imNoMemory;
    if (deletion.deactivated) row.state = ImState::inactive; // imGetBackupRow looks for an inactive version first
    const ImRc missing = imGetBackupRow(txn, id, row, &object);
    // Set before a missing row is dealt with, so that the caller learns of stored data even if
    // only the row by id is left.
    hasData = object.size > 0;
    if (missing) return removeWithoutOwnRow(txn, object, missing, deletion.isForced);

    const bool isOld = row.state == ImState::inactive;
    // The caller names the deactivation date it expects. If the version is active or has another
    // date by now, it is not the one that was meant, and nothing is deleted.
    if (deletion.deactivated && !(isOld && row.deactivated.value_or(noDate) == *deletion.deactivated))
        return imRetained;
    if (row.state == ImState::active) {
        part->deletedFrom.insert({row.node, row.fs});
        if (const ImRc rc = imChangeActiveData(txn, row, ImState::inactive)) return rc;
    }
    ImRc rc = removeRow(txn, storedObjects, object, id, deletion.isForced);
    if (!rc) rc = removeRow(txn, backupObjects, row, id, deletion.isForced);
    if (!rc) rc = forgetInfo(txn, row, deletion.isForced);
    if (!rc) rc = unlessNotFound(imDeleteLongName(txn, row.node, row.fs, row.high, row.low));
    if (!rc) rc = leaveExpiration(txn, row, deletion);
    // The deleted version's rows are gone by now, so it cannot be chosen as its own predecessor.
    if (!rc && deletion.givesBack) rc = imReactivatePrevious(txn, row);
    return rc ? rc : leaveGroups(txn, row);
}

// ---- Object sets ---------------------------------------------------------------------------------------------------

// Counts the object sets in a container; stops at 2.
static ImRc countSets(TmTxnDesc* txn, std::uint64_t container, int& count)
{
    TbRc rc;
    count = 0;
    for ([[maybe_unused]] const MixedGroupMember& set :
         mixedGroupMembers.scan(txn, rc, std::uint32_t{0}, imObjectSetFs, container, ImGroup::setAndContainer))
        if (++count == 2) break;
    return imTableRc(HERE, rc);
}

// The sets in a container share volumes, so only the last one releases them. The set being deleted
// is still counted: with two sets, the first deletion stops at the count of 2, and the second
// counts 1 and goes on. This relies on cleanUpBehind removing the membership later. A set without
// a container keeps the count 0 and releases its volumes at once.
static ImRc releaseVolumes(TmTxnDesc* txn, const ArchiveObject& set)
{
    const std::uint64_t container = set.retention.number();
    int sets = 0;
    if (container)
        if (const ImRc rc = countSets(txn, container, sets)) return rc;
    if (sets > 1) return imOk;
    std::string deviceClass;
    const ImSetKey volumes = imVolumesKey(set);
    switch (icDelObjectSetVols(txn, volumes.time, volumes.object, deviceClass)) {
    case 0:
    case 26:
        return imOk;
    case 1:
        return imNoDbSpace;
    case 2:
        return imNoLogSpace;
    case 19:
        outMsgf(ADM_BACKUPSET_NOT_DELETED_CLASS, outDisplayName(set.high), admNodeNameForId(set.node), deviceClass,
                imDataTypeName(set.setData.value_or(1)));
        return imSetVolumes;
    default:
        return imInternal;
    }
}

static ImRc removeSetFilespaces(TmTxnDesc* txn, std::uint64_t id)
{
    ObjectSetFilespace row;
    TbRc rc;
    // Fetches the first remaining row anew each time instead of scanning a table that it changes.
    // The loop ends when no row is found, which counts as success.
    while (!(rc = objectSetFilespaces.first(txn, row, id)))
        if (const TbRc failed = objectSetFilespaces.remove(txn, row)) return imTableRc(HERE, failed);
    return imTableRc(HERE, rc, imOk);
}

// ---- Archives ------------------------------------------------------------------------------------------------------

static ImRc leaveDescriptions(TmTxnDesc* txn, const ArchiveObject& row, bool isForced)
{
    ImTxn* const part = imParticipate(txn);
    if (!part) return imNoMemory;
    bool areSorted = imIsObjectSet(row.type); // object sets are always sorted by descriptions
    if (!areSorted) {
        // If it cannot be determined whether the node is sorted, a forced deletion goes on as if
        // it were not and leaves the descriptions alone.
        const ImRc rc = imReadArchivesSorted(*part, row.node);
        if (rc && !isForced) return rc;
        areSorted = !rc && part->areSorted;
    }
    return areSorted ? imDeleteArchDescriptionEntries(txn, row, isForced) : imOk;
}

// An archive whose retention has not begun has no entry, which is no error. An entry that was
// found has just been read, so its absence at removal is an error even in a forced deletion.
static ImRc leaveExpiration(TmTxnDesc* txn, const ArchiveObject& row)
{
    ExpiringObject entry;
    const ImRc rc = imGetArchExpObjRow(txn, row, entry);
    return rc ? unlessNotFound(rc) : removeRow(txn, expiringObjects, entry, row.id, false);
}

// Deletes an archive's group memberships, and the list of filespaces of an object set.
static ImRc cleanUpBehind(TmTxnDesc* txn, const ArchiveObject& row)
{
    ImRc rc = imIsObjectSet(row.type) ? removeSetFilespaces(txn, row.id) : imOk;
    if (!rc) rc = unlessNotFound(imDeleteObjectGroupMember(txn, {row.node, row.fs, row.id}));
    // In a container, a set is also a member under node 0, where countSets looks for it.
    if (!rc && imIsObjectSet(row.type) && row.retention.number())
        rc = unlessNotFound(imDeleteObjectGroupMember(txn, {0, imObjectSetFs, row.id}));
    // The archive's own rows are gone by now. imInternal is only recorded, so that leftovers do
    // not stop the deletion; other failures are still returned.
    if (rc != imInternal) return rc;
    outDiagf(HERE, "What belongs to archive %s could not be deleted.", smFormatId(row.id).c_str());
    return imOk;
}

ImRc imDeleteArchiveObject(TmTxnDesc* txn, std::uint64_t id, bool isForced, bool& hasData)
{
    StoredObject object;
    ArchiveObject row;
    const ImRc missing = imGetArchiveRow(txn, id, row, &object);
    hasData = object.size > 0;
    if (missing) return removeWithoutOwnRow(txn, object, missing, isForced);

    // releaseVolumes comes first: it can refuse the deletion with imSetVolumes while no row has
    // been removed yet, and it needs the set's membership, which cleanUpBehind deletes at the end.
    ImRc rc = imIsObjectSet(row.type) ? releaseVolumes(txn, row) : imOk;
    if (!rc) rc = leaveDescriptions(txn, row, isForced);
    if (!rc) rc = unlessNotFound(imDeleteLongName(txn, row.node, row.fs, row.high, row.low));
    if (!rc) rc = leaveExpiration(txn, row);
    if (!rc) rc = removeRow(txn, storedObjects, object, id, isForced);
    if (!rc) rc = removeRow(txn, archiveObjects, row, id, isForced);
    if (!rc) rc = forgetInfo(txn, row, isForced);
    return rc ? rc : cleanUpBehind(txn, row);
}

// ---- Space-managed objects -----------------------------------------------------------------------------------------

ImRc imDeleteSpaceMgObject(TmTxnDesc* txn, std::uint64_t id, bool isForced, bool& hasData)
{
    StoredObject object;
    SpaceManagedObject row;
    const ImRc missing = imGetSpaceMgRow(txn, id, row, &object);
    hasData = object.size > 0;
    if (missing) return removeWithoutOwnRow(txn, object, missing, isForced);

    ImRc rc = removeRow(txn, storedObjects, object, id, isForced);
    // The row in externalIds is found by the external id alone, which was read with the object's
    // own row.
    if (!rc) rc = removeRow(txn, externalIds, {row.externalId}, id, isForced);
    if (!rc) rc = forgetInfo(txn, row, isForced);
    return rc ? rc : removeRow(txn, spaceManagedObjects, row, id, isForced);
}
