// Stores new versions of backups. A new version replaces the active one, which becomes inactive.
#include <algorithm>

#include "accounts/settings.h"
#include "inventory/im_private.h"
#include "inventory/imchange.h"
#include "inventory/imdelete.h"
#include "inventory/imgroups.h"
#include "inventory/imimport.h"
#include "inventory/imlonginfo.h"
#include "kernel/options.h"
#include "output/outmsg.h"
#include "output/trace.h"

// ---- One version ---------------------------------------------------------------------------------------------------

static ImRc insertBackup(TmTxnDesc* txn, const BackupObject& row)
{
    return imTableRc(HERE, backupObjects.insert(txn, row));
}
static ImRc insertEntry(TmTxnDesc* txn, const ExpiringObject& entry)
{
    return imTableRc(HERE, expiringObjects.insert(txn, entry));
}

// Turns the active version `row` into an inactive one that ended on `date`. `hasActive` tells
// whether another active version takes its place. On success, `row` describes the inactive
// version.
ImRc imDeactivate(TmTxnDesc* txn, BackupObject& row, Date date, bool hasActive)
{
    if (!hasActive)
        if (const ImRc rc = imClearHasActive(txn, row, true)) return rc;
    // The state is part of the key, so the row is inserted anew and the old one removed. Removing
    // it takes this copy, which still has the active state.
    const BackupObject active = row;
    row.state = ImState::inactive;
    row.deactivated = date;
    if (const ImRc rc = insertBackup(txn, row)) return rc;
    if (const TbRc rc = backupObjects.remove(txn, active)) return imTableRc(HERE, rc);
    if (const ImRc rc = imChangeActiveData(txn, row, row.state)) return rc;
    if (!imHasExpiringEntry(row)) return imOk;
    ExpiringObject entry = imExpiringEntry(row);
    // imExpiringEntry builds the entry from the row alone, so the flag has to be added here.
    if (hasActive) entry.hasActive = 1;
    return insertEntry(txn, entry);
}

// Replaces the expiration entry `entry`, built before `row` was changed, by one that matches `row`
// now. Callers must therefore build the old entry first.
static ImRc moveEntry(TmTxnDesc* txn, const BackupObject& row, ExpiringObject entry)
{
    if (!imHasExpiringEntry(row)) return imOk;
    const TbRc rc = expiringObjects.fetch(txn, entry);
    // A version whose group map is exactly imWasGrouped may lack an entry. For other versions a
    // missing entry is an error.
    if (rc == tbNotFound && imGetGroupMap(row) == imWasGrouped) return imOk;
    if (rc) return imTableRc(HERE, rc);
    if (const TbRc failed = expiringObjects.remove(txn, entry)) return imTableRc(HERE, failed);
    // Only the stored entry knows this flag. The new one is derived from the row, and without this
    // copy the flag would be lost.
    const std::optional<std::uint8_t> hasActive = entry.hasActive;
    entry = imExpiringEntry(row);
    entry.hasActive = hasActive;
    return insertEntry(txn, entry);
}

// Changes the date in the row and in its expiration entry. It serves both to correct a date and,
// with noDate, to give up a surplus version.
ImRc resetDeactivationDate(TmTxnDesc* txn, BackupObject& row, Date date)
{
    const ExpiringObject before = imExpiringEntry(row);
    row.deactivated = date;
    const TbRc rc = backupObjects.update(txn, row, &BackupObject::deactivated);
    return rc ? imTableRc(HERE, rc) : moveEntry(txn, row, before);
}

ImRc rebindVersion(TmTxnDesc* txn, BackupObject& row, std::uint32_t managementClass)
{
    const ExpiringObject before = imExpiringEntry(row);
    row.managementClass = managementClass;
    if (const TbRc rc = backupObjects.update(txn, row, &BackupObject::managementClass)) return imTableRc(HERE, rc);
    // An active version gets its expiration entry only when it is deactivated, so there is none to
    // move.
    return row.state == ImState::active ? imOk : moveEntry(txn, row, before);
}

// ---- All versions of a name ----------------------------------------------------------------------------------------

ImRc imReadVersions(TmTxnDesc* txn, const BackupObject& name, std::initializer_list<ImState> states,
                    std::vector<BackupObject>& versions)
{
    // Versions are appended in the order of `states`, and what the vector already holds is kept.
    // checkFile relies on this.
    for (const ImState state : states) {
        TbRc rc;
        const auto key = backupObjects.keyOf(name.node, name.fs, state, name.type, name.high, name.low, name.copyGroup);
        // The copy group is the last column of the key. If it is 0, the column is dropped, and
        // versions of every copy group match.
        const TbColumns first = TbColumns(key).first(name.copyGroup ? key.size() : key.size() - 1);
        for (const BackupObject& row : backupObjects.scanBetween(txn, rc, {first, first})) versions.push_back(row);
        if (rc) return imTableRc(HERE, rc);
    }
    return imOk;
}

// Reads the inactive versions of a file that have not expired, of either type.
static ImRc readInactive(TmTxnDesc* txn, BackupObject name, std::vector<BackupObject>& versions)
{
    if (const ImRc rc = imReadVersions(txn, name, {ImState::inactive}, versions)) return rc;
    // An image base and an image delta replace each other, so the versions of both types count as
    // one series. `name` is a copy and may be changed.
    name.type = imPartnerOf(name.type);
    const ImRc rc = name.type == ImObject::any ? imOk : imReadVersions(txn, name, {ImState::inactive}, versions);
    std::erase_if(versions, imHasExpired);
    return rc;
}

ImRc imRankOf(TmTxnDesc* txn, const BackupObject& version, ImRank& rank)
{
    rank = ImRank::older;
    BackupObject active;
    const ImRc missing = imFindActive(txn, version, active);
    // If there is an active version, this returns imOk and the rank stays `older`. Only imNoActive
    // leads on to the inactive versions.
    if (missing != imNoActive) return missing;
    std::vector<BackupObject> versions;
    if (const ImRc rc = readInactive(txn, version, versions)) return rc;
    const auto last = std::max_element(versions.begin(), versions.end(), imIsOlder);
    // An expired version is not in the list, so it also keeps the rank `older`.
    if (last != versions.end() && last->id == version.id)
        rank = versions.size() == 1 ? ImRank::only : ImRank::lastOfSeveral;
    return imOk;
}

// Returns null if the requester has no policy. imInsertBackup refuses a backup without a group.
const CopyGroup* imBackupGroup(const ImRequester& requester, std::uint32_t managementClass)
{
    return requester.policy ? requester.policy->group(managementClass, CopyType::backup) : nullptr;
}

// Returns how many inactive versions may stay; an empty result means no limit. The active version
// takes one of the places: with versionsExisting at 3, two inactive ones stay. Without an active
// version, versionsDeleted applies in full.
ImVersionLimit imVersionLimit(const CopyGroup& group, bool hasActive)
{
    const std::uint16_t limit = (hasActive ? group.versionsExisting : group.versionsDeleted).value_or(pmNoLimit);
    if (limit == pmNoLimit) return {};
    // A limit of 0 must stay 0, since subtracting 1 from it would wrap around to a huge number.
    return hasActive && limit ? limit - 1u : limit;
}

// Prefers the policy in force now to the one from which the caller took `group`, which serves as
// the fallback. While the filespace is being filled there is no limit, so no version is given up.
ImVersionLimit imLimitNow(const CopyGroup& group, const BackupObject& name, bool hasActive)
{
    if (imIsBeingFilled(name.node, name.fs)) return {};
    const PolicyPointer today = pmOpenDomain(name.node);
    const CopyGroup* const now = today ? today->group(name.managementClass, CopyType::backup) : nullptr;
    return imVersionLimit(now ? *now : group, hasActive);
}

// Returns the type that can replace `type` as the active version, or `any` if only the same type
// can.
ImObject imPartnerOf(ImObject type)
{
    return type == ImObject::imageBase    ? ImObject::imageDelta
           : type == ImObject::imageDelta ? ImObject::imageBase
                                          : ImObject::any;
}

// Whether a restore to a point in time, running or interrupted, may need old versions.
static bool mayBeRestored(TmTxnDesc* txn, const BackupObject& name)
{
    TbRc rc;
    for (const RestoreSession& restore : restoreSessions.scan(txn, rc, name.node, name.fs))
        if (!restore.pointInTime.isNone()) return true;
    // If the sessions can't be read, the answer is yes, so that versions are kept rather than
    // given up.
    return rc != tbOk;
}

// Binds the inactive versions to the class `rebindTo`, unless it is 0, then gives up the oldest
// ones beyond `limit`, unless it is empty. Versions that have already expired are neither rebound
// nor counted.
ImRc processInactiveVersions(TmTxnDesc* txn, const BackupObject& name, ImVersionLimit limit, std::uint32_t rebindTo)
{
    if (!limit && !rebindTo) return imOk;
    std::vector<BackupObject> versions;
    if (const ImRc rc = readInactive(txn, name, versions)) return rc;
    for (BackupObject& row : versions)
        if (rebindTo && row.managementClass != rebindTo)
            if (const ImRc rc = rebindVersion(txn, row, rebindTo)) return rc;

    // Restores are looked up only if there are too many versions. The rebinding above is done in
    // any case.
    if (!limit || versions.size() <= *limit || mayBeRestored(txn, name)) return imOk;
    // Imports bring the versions of a second in any order: there the one that ended first is the older one.
    std::sort(versions.begin(), versions.end(), [](const BackupObject& a, const BackupObject& b) {
        return std::tie(a.inserted, a.deactivated, a.id) < std::tie(b.inserted, b.deactivated, b.id);
    });
    // Leaves only the surplus at the front, which is the oldest part. With five versions and a
    // limit of 2, the first three remain in the list and the two newest are spared.
    versions.resize(versions.size() - *limit);
    for (BackupObject& row : versions) {
        if (!imHasExpiringEntry(row)) return imOk; // its group keeps it; newer versions stay, too
        TRACE(BACK, "Version %s is one too many.", smFormatId(row.id).c_str());
        // The row is not deleted here. It only loses its deactivation date, and its expiration
        // entry is moved to match.
        if (const ImRc rc = resetDeactivationDate(txn, row, noDate)) return rc;
    }
    return imOk;
}

// ---- Groups and older versions of a new backup ---------------------------------------------------------------------

static bool isImage(ImObject type)
{
    // Relies on the order of the enumerators: the types from imageBase to imageDeltaData must stay
    // together.
    return type == ImObject::image || (type >= ImObject::imageBase && type <= ImObject::imageDeltaData);
}

// Records an image backup in its filespace.
static ImRc recordImage(TmTxnDesc* txn, const ImObjectDesc& object)
{
    // Only the key is filled in. The updates below name the columns they write, so the other
    // columns keep their values.
    Filespace fs{object.node, object.fs};
    TbRc rc = tbOk;
    switch (object.type) {
    case ImObject::imageBase:
        fs.backupEnd = fs.imageDate = localDate();
        rc = filespaces.update(txn, fs, &Filespace::backupEnd, &Filespace::imageDate);
        break;
    case ImObject::imageDelta:
        fs.backupEnd = localDate();
        rc = filespaces.update(txn, fs, &Filespace::backupEnd);
        break;
    case ImObject::image:
    case ImObject::imageBaseExtents:
    case ImObject::imageBaseData:
    case ImObject::imageDeltaExtents:
    case ImObject::imageDeltaData:
        rc = filespaces.update(txn, fs, &Filespace::imageDate); // clears the date
        break;
    default:
        break;
    }
    return imTableRc(HERE, rc);
}

// Enters a delta into the group of its base and, if there is a peer leader, into that peer group
// as well. Other types that come with a delta group are skipped without an error.
static ImRc joinDeltas(TmTxnDesc* txn, const ImGroupMember& member, const ImBackupInsert& backup)
{
    const ImMembership& group = backup.group;
    const ImObject type = backup.object.type;
    if (type != ImObject::fileDelta && type != ImObject::imageDelta) return imOk;
    if (const ImRc rc = imMarkDeltaBase(txn, group.leader, backup.bypassesToken)) return rc;
    if (const ImRc rc = imSetGroupMembers(txn, member, type, group.leader, ImGroup::delta)) return rc;
    if (!group.peerLeader) return imOk;
    // The peer group gets the type under which the version is stored, and imNewVersion stores a
    // file delta as a file. The delta group above gets the type that the client sent.
    const ImObject storedAs = type == ImObject::fileDelta ? ImObject::file : type;
    return imSetGroupMembers(txn, member, storedAs, group.peerLeader, ImGroup::peer);
}

// A backup leads its group if no leader is named or if it names itself.
static bool leadsItsGroup(const ImBackupInsert& backup)
{
    return !backup.group.leader || backup.group.leader == backup.id;
}

static ImRc joinGroups(TmTxnDesc* txn, const ImBackupInsert& backup)
{
    if (!backup.group.type) return imOk;
    const ImGroupMember member{backup.object.node, backup.object.fs, backup.id};
    switch (*backup.group.type) {
    case ImGroup::delta:
        return joinDeltas(txn, member, backup);
    case ImGroup::peer:
        // A leader has no membership to record. setGroup marks it in its own row instead.
        if (leadsItsGroup(backup)) return imOk;
        return imSetGroupMembers(txn, member, backup.object.type, backup.group.leader, ImGroup::peer);
    default:
        outDiagf(HERE, "Unknown group type %d", static_cast<int>(*backup.group.type));
        return imInternal;
    }
}

// Looks for the active version under the type of `name`, then under the partner type. `active` is
// overwritten even if nothing is found. On success, its type tells which of the two exists.
ImRc imFindActive(TmTxnDesc* txn, const BackupObject& name, BackupObject& active)
{
    active = {name.node, name.fs, ImState::active, name.type, name.high, name.low, name.copyGroup};
    const ImRc rc = imGetActiveBackupRow(txn, active);
    const ImObject partner = imPartnerOf(name.type);
    if (rc != imNoActive || partner == ImObject::any) return rc;
    active.type = partner;
    return imGetActiveBackupRow(txn, active);
}

// A new version must not be older than the active one.
static void putBehind(BackupObject& active, BackupObject& row)
{
    if (active.inserted <= row.inserted) return;
    // Within this gap the new version moves: if the active one is from 10:00:00, the new one gets
    // 10:00:01. With a wider gap, the date of the active one is set back to that of the new one,
    // and imDeactivate stores it with the inactive row.
    if (secondsFromTo(row.inserted, active.inserted) <= widestZones)
        row.inserted = addSeconds(active.inserted, 1);
    else
        active.inserted = row.inserted;
}

// Finds the active version, which `row` replaces. If another session has stored that version during this transaction,
// `row` becomes inactive instead.
static ImRc findReplaced(TmTxnDesc* txn, const ImRequester& requester, BackupObject& row,
                         std::optional<BackupObject>& replaced)
{
    BackupObject active;
    // Without an active version `replaced` stays empty, which is the normal case for a first
    // backup.
    if (const ImRc rc = imFindActive(txn, row, active)) return rc == imNoActive ? imOk : rc;
    // The larger id shows that the active version is the newer one, although it was stored first.
    if (!requester.begun.isNone() && active.inserted >= requester.begun && active.id > row.id) {
        // A peer leader is not stored as inactive; the caller gets a lock conflict instead.
        if (imGetGroupMap(row) & imPeerLeader) return imLockConflict;
        row.state = ImState::inactive;
        row.managementClass = active.managementClass;
        // The version begins and ends when the active one was inserted, so it was never current.
        // `replaced` stays empty, and the active version is left alone.
        row.deactivated = row.inserted = active.inserted;
        return imChangeActiveData(txn, row, row.state);
    }
    putBehind(active, row);
    replaced = active;
    return imOk;
}

// ---- The new version -----------------------------------------------------------------------------------------------

static void setGroup(const ImBackupInsert& backup, BackupObject& row)
{
    if (!backup.group.type) return;
    // A peer leader gets no group id, only the mark. Members carry the id of their leader.
    if (*backup.group.type == ImGroup::peer && leadsItsGroup(backup)) {
        row.groupMap = imPeerLeader;
        return;
    }
    row.groupMap = *backup.group.type == ImGroup::peer ? imPeerMember
                   : backup.group.peerLeader           ? imDeltaMember | imPeerMember
                                                       : imDeltaMember;
    row.groupId = backup.group.leader;
}

// Builds the row for a new version and moves strings out of `backup`. The object's names are only
// copied, because insertId still needs them.
BackupObject imNewVersion(ImBackupInsert& backup, Date date)
{
    const ImObjectDesc& object = backup.object;
    BackupObject row{object.node, object.fs, ImState::active, object.type, object.high, object.low, object.copyGroup};
    if (backup.group.type && object.type == ImObject::fileDelta) row.type = ImObject::file;
    row.id = backup.id;
    row.inserted = date;
    row.info = std::move(backup.info);
    row.owner = std::move(backup.owner);
    row.managementClass = backup.managementClass;
    row.attributeSize = backup.attributeSize;
    row.externalId = std::move(backup.externalId);
    if (backup.externalToken) row.externalToken = std::move(*backup.externalToken);
    setGroup(backup, row);
    const bool isDelta = backup.group.leader && (imGetGroupMap(row) & imDeltaMember);
    // A delta that names a leader is stored without its recognition token.
    if (!backup.recognitionToken.empty() && !isDelta) row.recognitionToken = std::move(backup.recognitionToken);
    return row;
}

// Enters the version under its id. This moves the names out of `backup`, so later steps must take
// them from `row`.
static ImRc insertId(TmTxnDesc* txn, const BackupObject& row, ImBackupInsert& backup)
{
    StoredObject object{row.id, ImCopy::backup, row.node, row.fs, row.type};
    object.high = std::move(backup.object.high);
    object.low = std::move(backup.object.low);
    object.copyGroup = row.copyGroup;
    object.size = backup.size;
    object.headerSize = backup.headerSize;
    if (backup.attribute) object.attribute = backup.attribute;
    // The key is already wrapped, as setClientKey has to run first.
    object.clientKey = row.clientKey;
    return imTableRc(HERE, storedObjects.insert(txn, object));
}

static ImRc setClientKey(TmTxnDesc* txn, std::string_view key, BackupObject& row)
{
    if (key.empty()) return imOk;
    ImTxn* const part = imParticipate(txn);
    if (!part) return imNoMemory;
    // Notes in the transaction's own data that this filespace receives a client key.
    part->clientKeysIn.insert({row.node, row.fs});
    return imWrapEncryptionKey(row.node, key, row.clientKey.emplace()) ? imInternal : imOk;
}

ImRc imInsertVersion(TmTxnDesc* txn, BackupObject& row, ImBackupInsert& backup)
{
    if (const ImRc rc = setClientKey(txn, backup.clientKey, row)) return rc;
    if (const ImRc rc = imStoreInfo(txn, row)) return rc;
    if (const ImRc rc = insertBackup(txn, row)) return rc;
    if (const ImRc rc = insertId(txn, row, backup)) return rc;
    // A version that findReplaced made inactive never passes through imDeactivate, so its
    // expiration entry is inserted here.
    return row.state == ImState::inactive && imHasExpiringEntry(row) ? insertEntry(txn, imExpiringEntry(row)) : imOk;
}

// Groups are joined first, then the new version is stored, the replaced one deactivated, and
// finally the older ones are rebound and counted. A failing step ends the sequence with its code.
ImRc imInsertBackup(TmTxnDesc* txn, const ImRequester& requester, ImBackupInsert backup)
{
    if (admIsArchRetProt()) return imNoBackups;
    if (!imBackupGroup(requester, backup.managementClass)) return imNoRetention;
    if (requester.owner.empty()) // a backup by a single user may be incomplete
        if (const ImRc rc = recordImage(txn, backup.object)) return rc;
    if (const ImRc rc = joinGroups(txn, backup)) return rc;

    // Files may change while an image is being made. Dating it to the start of the backup avoids
    // claiming changes that it may lack.
    const bool mayLackChanges = isImage(backup.object.type) && !requester.begun.isNone();
    BackupObject row = imNewVersion(backup, mayLackChanges ? requester.begun : requester.date);
    std::optional<BackupObject> replaced;
    if (const ImRc rc = findReplaced(txn, requester, row, replaced)) return rc;
    if (const ImRc rc = imInsertVersion(txn, row, backup)) return rc;
    // Stays 0 if nothing was replaced or the class is the same, and then the older versions are
    // not rebound.
    const std::uint32_t rebindTo =
        replaced && replaced->managementClass != row.managementClass ? row.managementClass : 0;
    if (replaced) {
        // Set before deactivation, so that the inactive row and its expiration entry are written
        // with the new class at once.
        replaced->managementClass = row.managementClass;
        // Uses the date in `row`, which putBehind may have moved, so that the old version ends
        // exactly when the new one begins. hasSuccessor looks for this match.
        if (const ImRc rc = imDeactivate(txn, *replaced, row.inserted, true)) return rc;
    }
    // A version that is only a peer member does not trigger the count, unless the option asks for
    // it or older versions must be rebound. A delta that is also a peer member is counted.
    const bool isCounted = imGetGroupMap(row) != imPeerMember || options.peerVersionCount || rebindTo;
    const CopyGroup* const group = imBackupGroup(requester, row.managementClass);
    return isCounted && group ? processInactiveVersions(txn, row, imLimitNow(*group, row, true), rebindTo) : imOk;
}
