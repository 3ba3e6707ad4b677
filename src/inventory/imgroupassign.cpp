// Changes of peer groups by clients. All objects in a change must belong to the client and be in one filespace.
#include <algorithm>

#include "inventory/im_private.h"
#include "inventory/imchange.h"
#include "inventory/imgroups.h"
#include "output/trace.h"

namespace
{
// Adds members to a client's peer group or removes them, within the caller's transaction and
// without committing it. Both operations first read the leader into the shared field, and the
// members are then checked against it, so the leader must be read before any member. Members are
// handled one after the other, and the first error ends the change. Members handled before the
// error stay changed in the transaction, so the caller must not commit after a failure.
class GroupChange
{
public:
    GroupChange(TmTxnDesc* txn, const ImRequester& requester, const ImGroupAssign& change)
        : txn(txn), requester(requester), change(change)
    {
    }
    ImRc assign();
    ImRc remove();

private:
    ImRc readOwn(std::uint64_t id, BackupObject& row) const;
    ImRc readLeader(std::uint32_t roles);
    ImRc readMember(std::uint64_t id, BackupObject& row) const;
    ImRc add(BackupObject& member) const;

    TmTxnDesc* const txn;
    const ImRequester& requester;
    const ImGroupAssign& change;
    BackupObject leader{};
};

ImRc GroupChange::readOwn(std::uint64_t id, BackupObject& row) const
{
    // An empty owner matches any row. The row is captured by reference, so the test sees what the
    // next line reads. With no owner in the request and "ann" in the change, only rows of "ann"
    // pass.
    const auto isOwner = [&row](const std::string& owner) { return owner.empty() || owner == row.owner; };
    if (const ImRc rc = imGetBackupRow(txn, id, row)) return rc;
    if (row.node == requester.node && isOwner(requester.owner) && isOwner(change.owner)) return imOk;
    TRACE(GROUP, "Object %s belongs to node %u, owner %s.", smFormatId(id).c_str(), row.node, row.owner.c_str());
    return imWrongOwner;
}

ImRc GroupChange::readLeader(std::uint32_t roles)
{
    if (const ImRc rc = readOwn(change.leader, leader)) return rc;
    // One of the given roles is enough.
    if (imGetGroupMap(leader) & roles) return imOk;
    TRACE(GROUP, "Object %s leads no group: its map is %08x.", smFormatId(leader.id).c_str(), imGetGroupMap(leader));
    return imWrongOwner;
}

ImRc GroupChange::readMember(std::uint64_t id, BackupObject& row) const
{
    if (const ImRc rc = readOwn(id, row)) return rc;
    if (row.fs == leader.fs) return imOk;
    TRACE(GROUP, "Object %s is in filespace %u, its group in %u.", smFormatId(id).c_str(), row.fs, leader.fs);
    return imWrongOwner;
}

ImRc GroupChange::add(BackupObject& member) const
{
    const std::uint32_t map = imGetGroupMap(member) | imPeerMember;
    // An object that is an attribute of another one cannot join a peer group.
    if (map & imAttributeMember) return imNotEligible;
    // The first group that an object joins stays its group id. A difference or a base never gets a
    // peer leader here, because for a difference this field names the base. It must be set before
    // the row is passed on below.
    if (!member.groupId.value_or(0) && !(map & (imDeltaMember | imDeltaLeader))) member.groupId = leader.id;
    if (const ImRc rc = imSetGroupMap(txn, member, map)) return rc;
    const ImRc rc = imSetGroupMembers(txn, {member.node, member.fs, member.id}, member.type, leader.id, ImGroup::peer);
    // Adding a member again is a success.
    return rc == imExists ? imOk : rc;
}

ImRc GroupChange::assign()
{
    if (const ImRc rc = readLeader(imPeerLeader)) return rc;
    if (leader.state != ImState::active) return imNotFound; // active members could expire with the replaced group
    std::vector<std::uint64_t> tops, above;
    if (const ImRc rc = imGetPeerLeaders(txn, {leader.node, leader.fs, leader.id}, tops, &above)) return rc;
    // The leader itself counts as being above its group. The list is read once for all members: a
    // new member could only extend it by being in it already, and such a member is refused.
    above.push_back(leader.id);
    for (const std::uint64_t id : change.members) {
        BackupObject member;
        if (const ImRc rc = readMember(id, member)) return rc;
        if (std::find(above.begin(), above.end(), id) != above.end()) return imNotEligible; // no group contains itself
        if (const ImRc rc = add(member)) return rc;
    }
    return imOk;
}

ImRc GroupChange::remove()
{
    if (const ImRc rc = readLeader(imPeerLeader | imPeerMember))
        return rc == imNotFound ? imOk : rc; // without its leader there is no group
    for (const std::uint64_t id : change.members) {
        BackupObject member;
        if (id == leader.id) return imIsLeader;
        if (const ImRc rc = readMember(id, member)) return rc;
        // The row is filled with the whole key, so the fetch only succeeds if the object is a
        // member of this very group, not just of any group.
        GroupLeader row{member.node, member.fs, id, ImGroup::peer, leader.id};
        if (const TbRc rc = groupLeaders.fetch(txn, row)) return imTableRc(HERE, rc, imNotFound);
        if (const ImRc rc = imLeaveGroup(txn, row)) return rc;
    }
    return imOk;
}
} // namespace

ImRc imAssignGroupMembers(TmTxnDesc* txn, const ImRequester& requester, const ImGroupAssign& change)
{
    return GroupChange(txn, requester, change).assign();
}

ImRc imRemoveGroupMembers(TmTxnDesc* txn, const ImRequester& requester, const ImGroupAssign& change)
{
    return GroupChange(txn, requester, change).remove();
}
