// Imports backups from other servers. The versions arrive in any order, but in the end have the same state as if they
// had been stored here.
#include <algorithm>

#include "inventory/im_private.h"
#include "inventory/imchange.h"
#include "inventory/imdelete.h"
#include "inventory/imgroups.h"
#include "inventory/imimport.h"
#include "inventory/imlongname.h"
#include "kernel/bytes.h"
#include "messages/export.h"
#include "output/outmsg.h"
#include "output/trace.h"

// ---- The place among the existing versions -------------------------------------------------------------------------

namespace
{
struct Chain {
    std::vector<BackupObject> versions{};
    BackupObject* active = nullptr;
    BackupObject *previous = nullptr, *next = nullptr; // by the date of storing; `previous` is inactive

    const BackupObject* newest() const
    {
        const auto last = std::max_element(versions.begin(), versions.end(), imIsOlder);
        return active || last == versions.end() ? active : &*last;
    }
};
} // namespace

static void findNeighbours(Chain& chain, Date inserted)
{
    for (BackupObject& row : chain.versions) {
        const bool isActive = row.state == ImState::active;
        if (isActive) chain.active = &row;
        if (row.inserted > inserted && (!chain.next || row.inserted < chain.next->inserted))
            chain.next = &row;
        else if (row.inserted < inserted && !isActive && (!chain.previous || imIsOlder(*chain.previous, row)))
            chain.previous = &row;
    }
}

static ImRc readChain(TmTxnDesc* txn, const ImBackupImport& change, Chain& chain)
{
    const ImObjectDesc& object = change.backup.object;
    BackupObject name{object.node, object.fs, ImState::active, object.type, object.high, object.low, object.copyGroup};
    if (name.type == ImObject::fileDelta) name.type = ImObject::file;
    if (const ImRc rc = imResolveLongName(txn, name.node, name.fs, name.high, name.low))
        return rc == imNotFound ? imOk : rc;
    for (const ImObject type : {name.type, imPartnerOf(name.type)}) {
        if (type == ImObject::any) continue;
        name.type = type;
        if (const ImRc rc = imReadVersions(txn, name, {ImState::active, ImState::inactive}, chain.versions)) return rc;
    }
    std::erase_if(chain.versions, imHasExpired);
    findNeighbours(chain, change.inserted);
    return imOk;
}

// Gives an imported version its place by date among those of the same file. A version ends when the next one was
// stored: if Monday's and Friday's are there, Wednesday's ends on Friday, and Monday's now on Wednesday.
//
//     here there is               if it was active there       if it had ended
//     a later version             ends when that was stored    ends then, if not before
//     an active, older one        takes its place              ends it
//     an active one, as old       takes its place              leaves it active
//     none of these               stays active                 stays inactive
static ImRc takePlace(TmTxnDesc* txn, Chain& chain, BackupObject& row)
{
    if (chain.next)
        row.deactivated = std::min(row.end(), chain.next->inserted);
    else if (chain.active && (!row.deactivated || chain.active->inserted < row.inserted)) {
        if (row.deactivated) row.state = ImState::inactive;
        chain.active->managementClass = row.managementClass;
        return imDeactivate(txn, *chain.active, row.inserted, !row.deactivated);
    }
    if (!row.deactivated) return imOk;
    row.state = ImState::inactive;
    if (const BackupObject* const newest = chain.newest(); newest && newest->inserted >= row.inserted)
        row.managementClass = newest->managementClass; // all versions have the class of the latest one
    if (!chain.previous || *chain.previous->deactivated <= row.inserted) return imOk;
    return resetDeactivationDate(txn, *chain.previous, row.inserted);
}

// ---- Groups --------------------------------------------------------------------------------------------------------

static std::uint32_t memberBit(ImGroup type) { return static_cast<std::uint32_t>(type); }
static std::uint32_t leaderBit(ImGroup type) { return memberBit(type) << 16; }

static std::uint32_t rolesOf(const BackupObject& row) { return imGetGroupMap(row) & ~imWasGrouped; }

// Adds a member's role. The row can name only one of its leaders.
static std::uint32_t joinGroup(BackupObject& row, ImGroup type, std::uint64_t leader)
{
    const std::uint32_t map = rolesOf(row);
    constexpr std::uint32_t ofDeltas = imDeltaMember | imDeltaLeader,
                            ofAttributes = imAttributeMember | imAttributeLeader;
    const std::uint32_t stronger = type == ImGroup::delta       ? 0
                                   : type == ImGroup::attribute ? ofDeltas
                                                                : ofDeltas | ofAttributes | imPeerMember;
    if (!(map & stronger)) row.groupId = leader;
    return map | memberBit(type);
}

// Whether a difference is still waiting for its base.
static bool lacksBase(const BackupObject& row) { return imGetGroupMap(row) == imWasGrouped && row.groupId == row.id; }

static void setGroups(const std::vector<ImImportedGroup>& groups, BackupObject& row)
{
    bool hasBase = true, leads = false;
    for (const ImImportedGroup& group : groups) {
        if (group.type == ImGroup::delta && !group.leader) hasBase = false;
        if (group.leader == row.id) leads = true;
    }
    if (!groups.empty()) row.groupMap = imWasGrouped; // hidden, unless it gets a role below
    if (!hasBase && !leads) {
        row.groupId = row.id;
        return;
    }
    for (const ImImportedGroup& group : groups)
        if (group.leader == row.id)
            row.groupMap = rolesOf(row) | leaderBit(group.type);
        else if (group.leader)
            row.groupMap = joinGroup(row, group.type, group.leader);
}

// Whether the backup can be restored: none of the leaders that it needs has been deleted meanwhile.
static ImRc findLeaders(TmTxnDesc* txn, const ImBackupImport& change, bool& areHere)
{
    const ImBackupInsert& backup = change.backup;
    areHere = true;
    for (const ImImportedGroup& group : change.groups) {
        if (!group.leader || group.leader == backup.id || group.type == ImGroup::peer) continue;
        BackupObject leader;
        const ImRc rc = imGetBackupRow(txn, group.leader, leader);
        areHere = rc != imNotFound;
        if (rc) return areHere ? rc : imOk;
        if (leader.node != backup.object.node || leader.fs != backup.object.fs) return imNotEligible;
    }
    return imOk;
}

static bool hasExpired(TmTxnDesc* txn, const ImImportedGroup& group, std::uint64_t member)
{
    BackupObject leader;
    if (group.type != ImGroup::peer || !group.leader || group.leader == member) return false;
    const ImRc rc = imGetBackupRow(txn, group.leader, leader);
    return rc ? rc == imNotFound : imHasExpired(leader);
}

static ImRc markBase(TmTxnDesc* txn, std::uint64_t id)
{
    BackupObject base;
    const ImRc rc = imGetBackupRow(txn, id, base);
    return rc ? rc : imSetGroupMap(txn, base, rolesOf(base) | imDeltaLeader);
}

static ImRc joinLeader(TmTxnDesc* txn, const BackupObject& row, ImObject type, const ImImportedGroup& group)
{
    ImRc rc = imOk;
    if (group.type == ImGroup::delta) rc = markBase(txn, group.leader);
    if (group.type == ImGroup::attribute) rc = imLinkObjAttrPair(txn, {row.node, row.fs, group.leader});
    return rc ? rc : imSetGroupMembers(txn, {row.node, row.fs, row.id}, type, group.leader, group.type);
}

static ImRc joinWaiting(TmTxnDesc* txn, std::uint64_t id, const ImImportedGroup& group)
{
    BackupObject row;
    std::vector<ImGroupRole> others;
    if (const ImRc rc = imGetBackupRow(txn, id, row)) return rc == imNotFound ? imOk : rc;
    if (group.type != ImGroup::peer && rolesOf(row) & memberBit(group.type)) return imOk; // joined by another import
    if (const ImRc rc = imGetAllGroupMemberships(txn, {row.node, row.fs, row.id}, others)) return rc;
    if (group.type == ImGroup::delta || !lacksBase(row)) {
        std::uint32_t map = joinGroup(row, group.type, group.leader);
        for (const ImGroupRole& one : others) map |= one.leader == id ? leaderBit(one.type) : memberBit(one.type);
        if (const ImRc rc = imSetGroupMap(txn, row, map)) return rc;
    }
    const ImRc rc = joinLeader(txn, row, row.type, group);
    return rc == imExists ? imOk : rc;
}

// The import's name in a waiting member's row, with the group's type behind a dot, since a member can wait for the same
// leader in two groups. A difference has no dot: the clean-up deletes it if its base never comes.
static std::string waitsAs(const std::string& import, ImGroup type)
{
    return type == ImGroup::delta ? import : import + "." + std::to_string(memberBit(type));
}

ImRc imJoinWaiting(TmTxnDesc* txn, const std::string& import, const ImImportedGroup& group)
{
    for (const std::uint64_t id : group.waiting) {
        if (const ImRc rc = joinWaiting(txn, id, group)) return rc;
        const TbRc rc = unresolvedObjects.remove(txn, {waitsAs(import, group.type), group.sourceLeader, id});
        if (rc && rc != tbNotFound) return imTableRc(HERE, rc);
    }
    return imOk;
}

static ImRc recordGroup(TmTxnDesc* txn, const std::string& import, const BackupObject& row, ImObject type,
                        const ImImportedGroup& group)
{
    if (group.leader == row.id) return imJoinWaiting(txn, import, group);
    if (group.leader) return joinLeader(txn, row, type, group);
    return imTableRc(HERE, unresolvedObjects.insert(txn, {waitsAs(import, group.type), group.sourceLeader, row.id}));
}

// ---- One version ---------------------------------------------------------------------------------------------------

// Ends a version that is here at the date at which it has ended on the other server, if that is earlier.
static ImRc deactivateKnown(TmTxnDesc* txn, const ImBackupImport& change)
{
    BackupObject row;
    if (const ImRc rc = imGetBackupRow(txn, change.known, row)) return rc == imNotFound ? imOk : rc;
    const Date gone = change.hadExpired() ? localDate() : change.deactivated;
    if (row.state == ImState::inactive) return gone < *row.deactivated ? resetDeactivationDate(txn, row, gone) : imOk;
    row.managementClass = change.backup.managementClass;
    if (const ImRc rc = imDeactivate(txn, row, gone, false)) return rc;
    if (change.withoutActive) change.withoutActive->push_back(row.id);
    return processInactiveVersions(txn, row, {}, row.managementClass);
}

// Deletes the data of a version that is not imported after all.
static ImRc giveUp(TmTxnDesc* txn, const ImBackupInsert& backup)
{
    TRACE(BACK, "Imported version %s is left out.", smFormatId(backup.id).c_str());
    outMsgf(XI_IM_DELETED_UNRESOLVED, 1);
    const ImRc rc = backup.size ? imDestroyBitfile(txn, backup.id, true) : imOk;
    return rc == imNotFound ? imOk : rc;
}

// For images and tables of contents, fills in the columns whose values are part of the client's information.
static void takeAttributes(BackupObject& row)
{
    std::string attributes;
    const bool isContents = row.type == ImObject::tableOfContents;
    if ((!isContents && row.type != ImObject::imageBase) || imTakeDependentAttribs(row.info, attributes) != imOk)
        return;
    if (!isContents && !attributes.empty()) row.recognitionToken = attributes;
    if (isContents && attributes.size() > sizeof(std::uint64_t)) row.externalToken = be64(&attributes[1]);
}

ImRc imImportBackup(TmTxnDesc* txn, const ImRequester& requester, ImBackupImport change)
{
    Chain chain;
    bool hasLeaders = false;
    ImBackupInsert& backup = change.backup;
    if (imIsLongNameReference(backup.object.high)) return imNameTaken;
    if (!imBackupGroup(requester, backup.managementClass)) return imNoRetention;
    if (change.known) return deactivateKnown(txn, change);
    if (const ImRc rc = readChain(txn, change, chain)) return rc;
    if (const ImRc rc = findLeaders(txn, change, hasLeaders)) return rc;
    if (!hasLeaders) return giveUp(txn, backup);
    std::erase_if(change.groups, [&](const ImImportedGroup& one) { return hasExpired(txn, one, backup.id); });

    const ImObject type = backup.object.type;
    if (type == ImObject::fileDelta) backup.object.type = ImObject::file;
    if (const ImRc rc =
            imInsertLongName(txn, backup.object.node, backup.object.fs, backup.object.high, backup.object.low))
        return rc;
    BackupObject row = imNewVersion(backup, change.inserted);
    if (!change.wasActive()) row.deactivated = change.deactivated;
    takeAttributes(row);
    setGroups(change.groups, row);
    if (const ImRc rc = takePlace(txn, chain, row)) return rc;
    if (const ImRc rc = imInsertVersion(txn, row, backup)) return rc;
    for (const ImImportedGroup& one : change.groups)
        if (const ImRc rc = recordGroup(txn, change.name, row, type, one)) return rc;
    if (!change.isMerged || type == ImObject::tableOfContents) return imOk; // contents expire with their image
    const CopyGroup* const kept = imBackupGroup(requester, row.managementClass);
    if (!kept) return imOk;
    const bool hasActive = row.state == ImState::active || (chain.active && chain.active->state == ImState::active);
    chain.versions.push_back(row);
    const bool hasGroups = std::any_of(chain.versions.begin(), chain.versions.end(), imGetGroupMap);
    ImVersionLimit limit = imVersionLimit(*kept, hasActive);
    // The active version, or the rest of a group, can still come: then the limit waits for the end of the import.
    if (change.withoutActive && (hasGroups || !hasActive) && limit && chain.versions.size() > *limit) {
        change.withoutActive->push_back(row.id);
        limit.reset();
    }
    return processInactiveVersions(txn, row, limit, row.managementClass);
}

ImRc imLimitGone(std::uint64_t id, bool isComplete)
{
    TmTxn txn(HERE);
    ImTxn* part;
    BackupObject row;
    if (const ImRc rc = imGetBackupRow(txn, id, row)) return rc == imNotFound ? imOk : rc;
    if (const ImRc rc =
            imPrepareUpdate(txn, part, ImCopy::backup, row.node, row.fs, 0, LockMode::exclusiveIntentExclusive))
        return rc == imNoFs ? imOk : rc;
    BackupObject active;
    const ImRc missing = imFindActive(txn, row, active);
    if (missing && (missing != imNoActive || !isComplete)) return missing == imNoActive ? imOk : missing;
    const PolicyPointer policy = pmOpenDomain(row.node);
    const CopyGroup* const group = imBackupGroup({.policy = policy}, row.managementClass);
    if (!group) return imOk;
    const ImRc rc = processInactiveVersions(txn, row, imVersionLimit(*group, !missing));
    return rc ? rc : txn.end() == tmOk ? imOk : imAborted;
}
