// Changes of stored backups by clients. Deleted versions are only marked for expiration here.
#include "inventory/im_private.h"
#include "inventory/imchange.h"
#include "inventory/imdelete.h"
#include "inventory/imgroups.h"
#include "inventory/imlonginfo.h"
#include "inventory/imlongname.h"
#include "output/outmsg.h"
#include "output/trace.h"

// Carries out what clients ask for on stored backups: deleting, deactivating, binding to another
// class, renaming, merging two names and changing attributes. A request finds its rows by id or by
// name, tests them, and only then writes, in the caller's transaction, so an error code returned
// halfway leaves earlier writes to the caller. Versions end through imDeactivate; afterwards
// either imReactivatePrevious brings back an older version or processInactiveVersions applies the
// limits of the copy group. The two kinds of renaming both move single versions with
// renameBackupVersion.
static BackupObject nameOf(const ImObjectDesc& object)
{
    return {object.node, object.fs, ImState::active, object.type, object.high, object.low, object.copyGroup};
}

// A requester without an owner name counts as the owner of all rows of its node; one with a name
// has just the rows with exactly that owner.
static bool isOwner(const ImRequester& requester, const BackupObject& row)
{
    return row.node == requester.node && (requester.owner.empty() || row.owner == requester.owner);
}

// ---- All versions of a name ----------------------------------------------------------------------------------------

namespace
{
struct Versions {
    std::vector<BackupObject> active{}, inactive{}; // at most one active version; inactive ones may have expired

    // The result points into `inactive`, so it is valid only as long as that list does not change.
    // It is null if all inactive versions have expired.
    BackupObject* newestInactive()
    {
        BackupObject* newest = nullptr;
        for (BackupObject& row : inactive)
            if (!imHasExpired(row) && (!newest || imIsOlder(*newest, row))) newest = &row;
        return newest;
    }
    // An active version wins without a comparison of dates.
    const BackupObject* newest() { return active.empty() ? newestInactive() : &active.front(); }
};
} // namespace

static ImRc readVersions(TmTxnDesc* txn, const BackupObject& name, Versions& versions)
{
    const ImRc rc = imReadVersions(txn, name, {ImState::active}, versions.active);
    return rc ? rc : imReadVersions(txn, name, {ImState::inactive}, versions.inactive);
}

// ---- The end of the active version ---------------------------------------------------------------------------------

static ImRc reactivate(TmTxnDesc* txn, BackupObject& row)
{
    TRACE(BACK, "Version %s is active again.", smFormatId(row.id).c_str());
    // Built while the row is still as stored, because its state and date change below and the
    // entry to be removed belongs to the inactive version.
    const ExpiringObject entry = imExpiringEntry(row);
    // The state is part of the key, so the row is removed under the old key and inserted under the
    // new one instead of being updated.
    if (const TbRc rc = backupObjects.remove(txn, row)) return imTableRc(HERE, rc);
    row.state = ImState::active;
    row.deactivated.reset();
    if (const TbRc rc = backupObjects.insert(txn, row)) return imTableRc(HERE, rc);
    if (const ImRc rc = imChangeActiveData(txn, row, row.state)) return rc;
    if (!imHasExpiringEntry(row)) return imOk;
    return imTableRc(HERE, expiringObjects.remove(txn, entry));
}

// Makes the newest unexpired inactive version active. Does nothing if `name` is not in the active
// state; if no such version is left, the name stays without an active one, which is no error.
ImRc imReactivatePrevious(TmTxnDesc* txn, BackupObject name)
{
    Versions versions;
    if (name.state != ImState::active) return imOk;
    name.copyGroup = 0;
    // Both types are worked out before the loop starts, so overwriting name.type inside it does
    // not change the partner. The value `any` means that there is no partner.
    for (const ImObject type : {name.type, imPartnerOf(name.type)}) {
        name.type = type;
        if (type == ImObject::any) continue;
        // The versions of both types go into one list, so that the newest is chosen across them.
        if (const ImRc rc = imReadVersions(txn, name, {ImState::inactive}, versions.inactive)) return rc;
    }
    BackupObject* const newest = versions.newestInactive();
    return newest ? reactivate(txn, *newest) : imOk;
}

static constexpr std::uint32_t mostAtOnce = 20000; // members of a group: they take about 100 MB of the recovery log

// An inactive version only gets noDate as its end, which marks it for expiration. An active one is
// deactivated with noDate, and then the previous version takes its place.
ImRc imDeleteBackup(TmTxnDesc* txn, const ImRequester& requester, std::uint64_t id)
{
    BackupObject row;
    if (const ImRc rc = imGetBackupRow(txn, id, row)) return rc;
    if (!isOwner(requester, row)) return imWrongOwner;
    // A version with a leader cannot be deleted alone, except in a delta group.
    if (row.groupId && !(imGetGroupMap(row) & (imDeltaMember | imDeltaLeader))) return imIsGrouped;
    // A requester without an owner name skips this test, since all rows of the node are its own.
    if (!requester.owner.empty() && imGetGroupMap(row) & imPeerLeader) { // the members are deleted with it
        std::unordered_set<std::uint64_t> others;
        bool hangsOnOthers;
        if (const ImRc rc = imIsGroupedWithOthers(txn, row, others, hangsOnOthers)) return rc;
        if (hangsOnOthers) return imWrongOwner;
    }
    // The active version of the name is not affected, so nothing has to be reactivated.
    if (row.state != ImState::active) return resetDeactivationDate(txn, row, noDate);
    if (imGetGroupMap(row) & imPeerLeader) { // older versions of the members are active again, too
        std::uint32_t members = 0, room = mostAtOnce;
        if (!imParticipateNoDeleteDate(txn)) return imNoMemory; // the client knows what it deletes
        if (const ImRc rc = imDeleteDependents(txn, {row.node, row.fs, id}, false, members, room, {}, true)) return rc;
        // Success is reported here before the leader itself has been deactivated and before its
        // previous version is looked for.
        if (!room) return imOk; // the next expiration does the rest
    }
    // imDeactivate changes `row`, but imReactivatePrevious needs a name in the active state and
    // would otherwise return at once.
    const BackupObject active = row;
    if (const ImRc rc = imDeactivate(txn, row, noDate, false)) return rc;
    // The version just ended is now among the inactive ones read here. It is passed over because
    // noDate makes it count as expired; with a real date it could become active again.
    return imReactivatePrevious(txn, active);
}

ImRc imDeactivateBackup(TmTxnDesc* txn, const ImRequester& requester, const ImObjectDesc& object)
{
    BackupObject row = nameOf(object);
    if (const ImRc rc = imGetActiveBackupRow(txn, row)) return rc;
    if (const ImRc rc = imDeactivate(txn, row, requester.date, false)) return rc;
    const CopyGroup* const group = imBackupGroup(requester, row.managementClass);
    // The limit is applied after the deactivation, so that the version just ended is counted, too.
    // Without a copy group there is no limit to apply.
    return group ? processInactiveVersions(txn, row, imLimitNow(*group, row, false)) : imOk;
}

// ---- Another management class --------------------------------------------------------------------------------------

// Deactivates a file that has no valid management class any more.
static ImRc bindToGracePeriod(TmTxnDesc* txn, const ImRequester& requester, BackupObject& row, bool hasActive)
{
    // Set before the deactivation, so that imDeactivate already gets the row with its new class.
    row.managementClass = pmGraceClass;
    if (hasActive)
        if (const ImRc rc = imDeactivate(txn, row, requester.date, false)) return rc;
    // The empty limit means that no version is dropped because of their number; only the class is
    // passed on.
    return processInactiveVersions(txn, row, {}, pmGraceClass);
}

// Binds all versions of a name to another class. A name without an active version is accepted,
// since its inactive versions can still be bound.
ImRc imRebindBackup(TmTxnDesc* txn, const ImRequester& requester, const ImBackupRebind& change)
{
    BackupObject row = nameOf(change.object);
    const ImRc missing = imGetActiveBackupRow(txn, row);
    if (missing && missing != imNoActive) return missing;
    const bool hasActive = !missing;
    if (change.managementClass == pmGraceClass) return bindToGracePeriod(txn, requester, row, hasActive);

    const CopyGroup* const group = imBackupGroup(requester, change.managementClass);
    // Tested before the first write, so a class without a backup copy group changes nothing.
    if (!group) return imNoRetention;
    if (hasActive)
        if (const ImRc rc = rebindVersion(txn, row, change.managementClass)) return rc;
    // Without an active version, `row` holds little more than the name, and the class must be set
    // for the limit below.
    row.managementClass = change.managementClass;
    return processInactiveVersions(txn, row, imLimitNow(*group, row, hasActive), change.managementClass);
}

// ---- Another name --------------------------------------------------------------------------------------------------

static bool canBeRenamed(ImObject type)
{
    // checkRename answers imFixedName for types that are not listed here.
    return type == ImObject::directory || type == ImObject::file || type == ImObject::image ||
           type == ImObject::groupBase || type == ImObject::groupDifference;
}

// Moves one version to another name. Both parameters are copies, since the row is changed and the
// names are moved from at the end, while renameAll needs them again for the next version.
ImRc renameBackupVersion(TmTxnDesc* txn, BackupObject row, StoredNames names)
{
    if (const ImRc rc = imInsertLongName(txn, row.node, row.fs, names.high, names.low)) return rc;
    // The old name belongs to an existing row, so any failure here is reported as an internal
    // error, whatever its code.
    if (const ImRc rc = imDeleteLongName(txn, row.node, row.fs, row.high, row.low)) {
        outDiagf(HERE, "Error %d deleting long name", rc);
        return imInternal;
    }
    // The names are part of the key, so this is a removal and an insertion, too.
    if (const TbRc rc = backupObjects.remove(txn, row)) return imTableRc(HERE, rc);
    // The information is taken while the row has its old names and stored again once it has the
    // new ones. The change of names must stay between the two calls.
    if (const ImRc rc = imTakeInfo(txn, row)) return rc;
    row.high = names.high;
    row.low = names.low;
    if (const ImRc rc = imStoreInfo(txn, row)) return rc;
    if (const TbRc rc = backupObjects.insert(txn, row)) return imTableRc(HERE, rc);
    // The names are also kept in the table of stored objects, under the same id; the two must
    // agree.
    StoredObject object{row.id};
    object.high = std::move(names.high);
    object.low = std::move(names.low);
    return imTableRc(HERE, storedObjects.update(txn, object, &StoredObject::high, &StoredObject::low));
}

// Stops at the first error; versions renamed before it stay so until the caller ends the
// transaction.
static ImRc renameAll(TmTxnDesc* txn, const std::vector<BackupObject>& versions, const StoredNames& names)
{
    for (const BackupObject& row : versions)
        if (const ImRc rc = renameBackupVersion(txn, row, names)) return rc;
    return imOk;
}

// Reads what is stored under the new name. A long name that is not known has no versions, so
// `versions` stays empty and the answer is imOk. Names that look like internal references are
// refused.
static ImRc findNewName(TmTxnDesc* txn, BackupObject& name, Versions& versions)
{
    if (imIsLongNameReference(name.high)) return imNameTaken;
    const ImRc rc = imResolveLongName(txn, name.node, name.fs, name.high, name.low);
    return rc == imNotFound ? imOk : rc ? rc : readVersions(txn, name, versions);
}

static ImRc checkRename(const ImRequester& requester, const BackupObject& row)
{
    return !isOwner(requester, row) ? imWrongOwner : canBeRenamed(row.type) ? imOk : imFixedName;
}

// Renames all versions, expired ones included, to a name that is free. Expired versions under the
// new name do not block it, as newest() passes over them.
ImRc imRenameBackupObject(TmTxnDesc* txn, const ImRequester& requester, const ImBackupRename& change)
{
    BackupObject name = nameOf(change.object);
    Versions old, others;
    name.copyGroup = 0;
    if (const ImRc rc = readVersions(txn, name, old)) return rc;
    const BackupObject* const newest = old.newest();
    // Also the answer if only expired versions are left.
    if (!newest) return imNoActive;
    if (const ImRc rc = checkRename(requester, *newest)) return rc;
    name.high = change.high;
    name.low = change.low;
    if (const ImRc rc = findNewName(txn, name, others)) return rc;
    if (others.newest()) return imNameHasVersions;
    if (const ImRc rc = renameAll(txn, old.active, {change.high, change.low})) return rc;
    return renameAll(txn, old.inactive, {change.high, change.low});
}

// ---- Merging two names ---------------------------------------------------------------------------------------------

namespace
{
// What both ways of merging need. `newest` is set only for a forced merge, while `group` is never
// null once either way begins.
struct Merge {
    Versions old{}, others{};
    BackupObject to{}; // the new name
    Date newest{};
    StoredNames names{};
    const CopyGroup* group = nullptr;
};
} // namespace

// Renames only the active version, which replaces the active version of the new name.
static ImRc replaceByRenamed(TmTxnDesc* txn, Merge& merge)
{
    // There is an active version, since imRenameBackup refuses an unforced merge without one.
    const BackupObject& row = merge.old.active.front();
    if (!merge.others.active.empty()) {
        // Ends when the renamed version was stored, as if that had been a new backup of this name:
        // if the other is from Monday and the renamed one from Wednesday, Monday's ends on
        // Wednesday.
        if (const ImRc rc = imDeactivate(txn, merge.others.active.front(), row.inserted, true)) return rc;
        const ImVersionLimit limit = imVersionLimit(*merge.group, true);
        if (const ImRc rc = processInactiveVersions(txn, merge.to, limit, row.managementClass)) return rc;
    }
    // Comes last, so that the name never has two active versions.
    return renameBackupVersion(txn, row, merge.names);
}

// Ends the active versions of both names, puts all versions under one name and reactivates the
// newest. If one name has an active version from Monday and the other one from Friday, both end on
// Friday, and then Friday's becomes active again.
static ImRc unconditionalMerge(TmTxnDesc* txn, Merge& merge, std::uint32_t managementClass)
{
    for (Versions* const versions : {&merge.old, &merge.others})
        for (BackupObject& row : versions->active)
            if (const ImRc rc = imDeactivate(txn, row, merge.newest, true)) return rc;
    // Needs the rows as imDeactivate left them, because they are removed by their present key;
    // hence the loop above goes by reference.
    if (const ImRc rc = renameAll(txn, merge.old.active, merge.names)) return rc;
    if (const ImRc rc = renameAll(txn, merge.old.inactive, merge.names)) return rc;

    BackupObject& to = merge.to; // the renames have put a long name into the name tree
    if (const ImRc rc = imResolveLongName(txn, to.node, to.fs, to.high, to.low)) return rc;
    if (const ImRc rc = imReactivatePrevious(txn, to)) return rc;
    return processInactiveVersions(txn, to, imVersionLimit(*merge.group, true), managementClass);
}

// After a merge the versions form one chain with one copy group, class and owner, so these must
// agree beforehand.
static bool fitTogether(const BackupObject& a, const BackupObject& b)
{
    return a.copyGroup == b.copyGroup && a.managementClass == b.managementClass && a.owner == b.owner;
}

// Answers noDate if all versions have expired or none exist.
static Date newestDate(const Versions& versions)
{
    Date newest = noDate;
    for (const std::vector<BackupObject>* const rows : {&versions.active, &versions.inactive})
        for (const BackupObject& row : *rows)
            if (!imHasExpired(row)) newest = std::max(newest, row.inserted);
    return newest;
}

// Unforced, the old name must have an active version and no other unexpired one, and it must be
// newer than all under the new name. Forced, any unexpired version will do, and the dates decide
// which becomes active.
ImRc imRenameBackup(TmTxnDesc* txn, const ImRequester& requester, const ImBackupMerge& change)
{
    Merge merge;
    const BackupObject from = nameOf(change.from);
    merge.names = {change.to.high, change.to.low};
    if (const ImRc rc = readVersions(txn, from, merge.old)) return rc;
    const BackupObject* const old = merge.old.newest();
    if (!change.isForced && merge.old.active.empty()) return imNoActive;
    if (!change.isForced && merge.old.newestInactive()) return imMergeRefused;
    if (!old) return imNotFound;
    if (const ImRc rc = checkRename(requester, *old)) return rc;

    merge.to = from;
    merge.to.high = merge.names.high;
    merge.to.low = merge.names.low;
    merge.to.copyGroup = old->copyGroup;
    if (const ImRc rc = findNewName(txn, merge.to, merge.others)) return rc;
    // Both lists would hold the same versions, and each would be handled twice.
    if (std::tie(merge.to.high, merge.to.low) == std::tie(from.high, from.low)) return imNameHasVersions;
    if (const BackupObject* const other = merge.others.newest()) {
        if (!fitTogether(*old, *other)) return imMergeRefused;
        // Otherwise an older version would replace a newer one, such as Monday's that of Friday.
        if (!change.isForced && !imIsOlder(*other, *old)) return imMergeRefused;
    }
    merge.group = imBackupGroup(requester, old->managementClass);
    // Both ways below use the group without a test.
    if (!merge.group) return imNoRetention;
    if (!change.isForced) return replaceByRenamed(txn, merge);
    merge.newest = std::max(newestDate(merge.old), newestDate(merge.others));
    return unconditionalMerge(txn, merge, old->managementClass);
}

// ---- Attributes ----------------------------------------------------------------------------------------------------

ImRc imUpdateBackupAttributes(TmTxnDesc* txn, const ImBackupUpdate& change)
{
    BackupObject row = nameOf(change.object);
    if (const ImRc rc = imGetActiveBackupRow(txn, row)) return rc;
    // Must come before the new values are set, or the stored information would overwrite them;
    // imStoreInfo puts the result back.
    if (const ImRc rc = imTakeInfo(txn, row)) return rc;
    if (change.owner) row.owner = *change.owner;
    if (change.info) row.info = *change.info;
    if (change.attributeSize) row.attributeSize = change.attributeSize;
    if (change.externalId) row.externalId = change.externalId;
    if (change.externalToken) {
        row.externalToken = *change.externalToken;
        // A token is stored together with an id: one just given or already there is kept, a
        // missing one is filled in.
        row.externalId = row.externalId.value_or("");
    }
    // Rows with external data get a size, too, which is zero unless one is known.
    if (change.externalId || change.externalToken) row.attributeSize = row.attributeSize.value_or(0);
    if (const ImRc rc = imStoreInfo(txn, row)) return rc;
    // None of these columns is part of the key, so the row can be updated in place.
    const TbRc rc =
        backupObjects.update(txn, row, &BackupObject::owner, &BackupObject::info, &BackupObject::attributeSize,
                             &BackupObject::externalId, &BackupObject::externalToken);
    return imTableRc(HERE, rc);
}
