// Groups of backups. Each relationship has two rows, found by the leader and by the member.
#include <unordered_set>

#include "inventory/im_private.h"
#include "inventory/imgroups.h"
#include "output/outmsg.h"

// ---- Roles of a backup ---------------------------------------------------------------------------------------------

std::uint32_t imMemberRole(ImGroup type)
{
    // Gives the member's bit. The leader's bit for the same type is this one shifted left by 16.
    return type == ImGroup::peer ? imPeerMember : type == ImGroup::attribute ? imAttributeMember : imDeltaMember;
}

std::uint32_t imGetGroupMap(const BackupObject& backup) { return backup.groupMap.value_or(0); }

std::optional<ImGroup> imGroupMapType(std::uint32_t map)
{
    // A backup can have several roles, and the order decides: a peer member that also leads a
    // delta group counts as peer. Without a role the result is empty.
    if (map & (imPeerMember | imPeerLeader)) return ImGroup::peer;
    if (map & (imDeltaMember | imDeltaLeader)) return ImGroup::delta;
    if (map & (imAttributeMember | imAttributeLeader)) return ImGroup::attribute;
    return {};
}

ImRc imSetGroupMap(TmTxnDesc* txn, BackupObject& row, std::uint32_t map)
{
    // Whether a backup has an entry in expiringObjects can depend on its map, so this is asked
    // before and after the change. The order of these three lines matters.
    const bool hadEntry = imHasExpiringEntry(row);
    row.groupMap = map ? std::optional(map) : std::nullopt;
    const bool hasEntry = imHasExpiringEntry(row);
    // Only members have a group id; a backup that merely leads loses it.
    if (!(map & (imDeltaMember | imPeerMember | imAttributeMember))) row.groupId.reset();
    TbRc rc = backupObjects.update(txn, row, &BackupObject::groupMap, &BackupObject::groupId);
    if (rc) return imTableRc(HERE, rc);
    // The entry is touched only for backups that are not active, and only if the need for it
    // changed.
    if (row.state == ImState::active || hadEntry == hasEntry) return imOk;
    rc = hasEntry ? expiringObjects.insert(txn, imExpiringEntry(row))
                  : expiringObjects.remove(txn, imExpiringEntry(row));
    // Either code means that the table is already as wanted.
    return rc == tbExists || rc == tbNotFound ? imOk : imTableRc(HERE, rc);
}

static ImRc clearRole(TmTxnDesc* txn, std::uint64_t id, std::uint32_t role)
{
    BackupObject row;
    // A backup that is gone has no role to lose.
    if (const ImRc rc = imGetBackupRow(txn, id, row)) return rc == imNotFound ? imOk : rc;
    const std::uint32_t map = imGetGroupMap(row);
    return map & role ? imSetGroupMap(txn, row, map & ~role) : imOk;
}

bool imIsGroupLeader(TmTxnDesc* txn, const ImGroupMember& leader, ImGroup type)
{
    const ImFsLocked locked(txn, leader.node, leader.fs);
    BackupObject row;
    // The row is found by id alone, so node and filespace are compared here. Every failure, a lock
    // conflict too, reads as "no leader".
    if (!locked || imGetBackupRow(txn, leader.id, row) != imOk || row.node != leader.node || row.fs != leader.fs)
        return false;
    // The shift binds tighter than `&`, so this tests the leader's bit. If it is not set, a member
    // row is still proof enough.
    if (imGetGroupMap(row) & imMemberRole(type) << 16) return true;
    GroupMember member;
    return groupMembers.first(txn, member, leader.node, leader.fs, leader.id, type) == tbOk;
}

ImRc imGetAllGroupMemberships(TmTxnDesc* txn, const ImGroupMember& object, std::vector<ImGroupRole>& groups)
{
    groups.clear();
    TbRc rc;
    // First the groups the object belongs to. Those it leads follow below, at most one for each
    // type, with its own id as the leader.
    for (const GroupLeader& row : groupLeaders.scanBackwards(txn, rc, object.node, object.fs, object.id))
        groups.push_back({row.type, row.leader});
    if (rc) return imTableRc(HERE, rc);
    for (const ImGroup type : {ImGroup::attribute, ImGroup::peer, ImGroup::delta}) {
        GroupMember row;
        rc = groupMembers.first(txn, row, object.node, object.fs, object.id, type);
        if (rc && rc != tbNotFound) return imTableRc(HERE, rc);
        if (!rc) groups.push_back({type, object.id});
    }
    return imOk;
}

// ---- Leaders of a backup -------------------------------------------------------------------------------------------

ImRc imGetPeerLeaders(TmTxnDesc* txn, const ImGroupMember& member, std::vector<std::uint64_t>& leaders,
                      std::vector<std::uint64_t>* above)
{
    leaders.clear();
    // Grows while it is walked, hence the index. If A is a member of B and B of C, it becomes A,
    // B, C; `leaders` gets C and `above` gets B and C.
    std::vector<std::uint64_t> found{member.id};
    // Keeps a leader reached by two paths from being listed twice, and ends the walk if groups
    // form a loop.
    std::unordered_set<std::uint64_t> seen{member.id};
    for (std::size_t i = 0; i < found.size(); i++) {
        TbRc rc;
        bool isTop = true;
        for (const GroupLeader& row : groupLeaders.scan(txn, rc, member.node, member.fs, found[i], ImGroup::peer)) {
            isTop = false;
            if (seen.insert(row.leader).second) found.push_back(row.leader);
        }
        if (rc) return imTableRc(HERE, rc);
        // The first entry is the member itself, which is not its own leader even if nothing is
        // above it.
        if (isTop && i) leaders.push_back(found[i]);
    }
    if (above) above->assign(found.begin() + 1, found.end());
    return imOk;
}

// ---- One relationship ----------------------------------------------------------------------------------------------

ImRc imSetGroupMembers(TmTxnDesc* txn, const ImGroupMember& member, ImObject memberType, std::uint64_t leader,
                       ImGroup type)
{
    // Not an error for the caller, so the rest of the group can still be made.
    if (member.id == leader) {
        outDiagf(HERE, "Object %s cannot be a member of its own group. The group is made without it.",
                 smFormatId(leader).c_str());
        return imOk;
    }
    BackupObject group;
    // Peer groups take no new members once their leader has expired.
    if (type == ImGroup::peer && imGetBackupRow(txn, leader, group) == imOk && imHasExpired(group)) return imNotFound;
    // The leader's side goes first: if the relationship is already there, imExists is returned
    // before the second table is touched.
    TbRc rc = groupMembers.insert(txn, {member.node, member.fs, leader, type, member.id, memberType});
    if (rc) return rc == tbExists ? imExists : imTableRc(HERE, rc);
    rc = groupLeaders.insert(txn, {member.node, member.fs, member.id, type, leader});
    return imTableRc(HERE, rc);
}

ImRc imRemoveRelationship(TmTxnDesc* txn, const GroupLeader& row)
{
    // A row that is already missing is fine in both tables, so half a relationship can be removed
    // too.
    if (const ImRc rc = imTableRc(HERE, groupLeaders.remove(txn, row), imOk)) return rc;
    return imTableRc(HERE, groupMembers.remove(txn, {row.node, row.fs, row.leader, row.type, row.member}), imOk);
}

// Takes the leader's role from a backup that has no members any more. Leaders of peer groups keep the role.
static ImRc leaveLeader(TmTxnDesc* txn, const GroupLeader& left)
{
    GroupMember other;
    if (left.type == ImGroup::peer) return imOk;
    // Relies on the caller having removed the relationship already; otherwise the leaving member
    // itself would be found.
    const TbRc rc = groupMembers.first(txn, other, left.node, left.fs, left.leader, left.type);
    if (rc != tbNotFound) return imTableRc(HERE, rc);
    return clearRole(txn, left.leader, imMemberRole(left.type) << 16);
}

ImRc imLeaveGroup(TmTxnDesc* txn, const GroupLeader& row)
{
    // The rows go first, since the checks after it look at what remains for the leader and for the
    // member.
    if (const ImRc rc = imRemoveRelationship(txn, row)) return rc;
    if (const ImRc rc = leaveLeader(txn, row)) return rc;
    GroupLeader other;
    const TbRc rc = groupLeaders.first(txn, other, row.node, row.fs, row.member, row.type);
    // That was the member's last group of this type, so it loses the role.
    if (rc == tbNotFound) return clearRole(txn, row.member, imMemberRole(row.type));
    if (rc) return imTableRc(HERE, rc);
    BackupObject member;
    const ImRc missing = imGetBackupRow(txn, row.member, member);
    // The group id only has to change if it names the group being left. With groups 7 and 9 and id
    // 7, leaving 7 sets it to 9, while leaving 9 changes nothing.
    if (missing || member.groupId != row.leader) return missing == imNotFound ? imOk : missing;
    member.groupId = other.leader;
    return imTableRc(HERE, backupObjects.update(txn, member, &BackupObject::groupId));
}

ImRc imDeleteGroupMember(TmTxnDesc* txn, const ImGroupMember& member)
{
    std::vector<GroupLeader> groups;
    // Listed in full first, because imLeaveGroup removes rows from this same table. Groups that
    // the object leads are not touched.
    if (const TbRc rc = groupLeaders.list(txn, groups, member.node, member.fs, member.id)) return imTableRc(HERE, rc);
    for (const GroupLeader& row : groups)
        if (const ImRc failed = imLeaveGroup(txn, row)) return failed;
    // Tells the caller that the object was in no group.
    return groups.empty() ? imNotFound : imOk;
}
