// Deletes the dependents of a group's leader. Groups can be nested to any depth, and even contain each other.
#include <algorithm>

#include "inventory/im_private.h"
#include "inventory/imdelete.h"
#include "inventory/imgroups.h"
#include "output/outmsg.h"
#include "output/trace.h"

// Deletes the members of a group, including those of nested groups, for backups and for groups
// with objects of different kinds. Nesting is followed with an explicit stack instead of
// recursion: a backup that leads members is emptied before it is deleted itself, whereas in mixed
// groups the object goes first and its attributes follow. For backups the work of a call is
// limited by the caller's room. When that is used up, the group's leader is marked as expired, and
// the remaining relationships are still there for a later call. Objects that are already missing
// count as deleted, so a deletion can be repeated.
static ImRc unlessNotFound(ImRc rc) { return rc == imNotFound ? imOk : rc; }

static ImRc deleteRows(TmTxnDesc* txn, std::uint64_t id, ImCopy copy, bool givesBack, bool& hasData)
{
    switch (copy) {
    case ImCopy::backup:
        return imDeleteBackupObject(txn, id, {.isForced = true, .isOfGroup = true, .givesBack = givesBack}, hasData);
    case ImCopy::archive:
    case ImCopy::objectSet:
        return imDeleteArchiveObject(txn, id, true, hasData);
    // Objects of other kinds are not expected in groups.
    default:
        return imInternal;
    }
}

static ImRc deleteMember(TmTxnDesc* txn, std::uint64_t id, ImCopy copy, bool isForced, bool givesBack = false)
{
    bool hasData = false;
    ImRc rc = deleteRows(txn, id, copy, givesBack, hasData);
    if (rc == imNotFound && isForced) hasData = true; // its data may be all that is left
    rc = unlessNotFound(rc);
    // The rows go before the data. A bitfile that is already gone is no error either.
    if (!rc && hasData) rc = unlessNotFound(imDestroyBitfile(txn, id, isForced));
    if (rc) outDiagf(HERE, "Error %d deleting object %s with its group.", rc, smFormatId(id).c_str());
    return rc;
}

// ---- Backups -------------------------------------------------------------------------------------------------------

ImRc imBreakGroups(TmTxnDesc* txn, const ImGroupMember& member, std::uint64_t except)
{
    std::vector<std::uint64_t> leaders;
    if (const ImRc rc = imGetPeerLeaders(txn, member, leaders)) return rc;
    // A peer group that loses a member is incomplete, so its leader expires. The group that is
    // being deleted anyway is excepted.
    for (const std::uint64_t leader : leaders)
        if (leader != except)
            if (const ImRc rc = unlessNotFound(markObjectExpired(txn, leader))) return rc;
    return imOk;
}

namespace
{
class Dependents
{
public:
    Dependents(TmTxnDesc* txn, const ImGroupMember& root, bool isForced, std::uint32_t& deleted, std::uint32_t& room,
               std::optional<bool> givesBack, bool onlyMarks)
        : txn(txn), root(root), isForced(isForced), onlyMarks(onlyMarks), givesBack(givesBack), deleted(deleted),
          room(room)
    {
    }
    ImRc remove();

private:
    ImRc findMember(std::uint64_t leader, GroupMember& row) const;
    ImRc findWhatComesBack();
    ImRc removeMember(const GroupMember& row);
    ImRc wasLeftByLeader(const GroupMember& row, bool& was) const;
    ImRc isNeeded(const GroupMember& row, bool& is) const;
    ImRc expire(std::uint64_t leader);
    ImRc removeObject(std::uint64_t member);

    TmTxnDesc* const txn;
    const ImGroupMember root;
    const bool isForced, onlyMarks;
    // Unset until findWhatComesBack() has decided, unless the caller has. The methods that delete
    // or expire read it without a check, so that call must come first.
    std::optional<bool> givesBack;
    // These belong to the caller, so one limit and one count can span several calls.
    std::uint32_t &deleted, &room;
    std::vector<std::uint64_t> open{root.id}; // leaders to be emptied, each a member of the one before it
};

// Finds the next member to be deleted. A base's differences are only deleted if the base is the root.
ImRc Dependents::findMember(std::uint64_t leader, GroupMember& row) const
{
    // Starting as "not found" lets the search begin with any type. A later type is tried only if
    // the earlier ones have no rows, and a real error ends the search. No position is kept,
    // because handled relationships are removed and the first row is therefore the next one.
    TbRc rc = tbNotFound;
    if (leader == root.id) rc = groupMembers.first(txn, row, root.node, root.fs, leader, ImGroup::delta);
    for (const ImGroup type : {ImGroup::peer, ImGroup::attribute})
        if (rc == tbNotFound) rc = groupMembers.first(txn, row, root.node, root.fs, leader, type);
    return imTableRc(HERE, rc, imNotFound);
}

// If the root or an older version of it is active, the client has not stored the group again.
ImRc Dependents::findWhatComesBack()
{
    BackupObject leader;
    // A decision of the caller takes precedence.
    if (givesBack) return imOk;
    givesBack = false;
    if (const ImRc rc = imGetBackupRow(txn, root.id, leader)) return unlessNotFound(rc);
    BackupObject active = leader;
    const ImRc rc = imGetActiveBackupRow(txn, active);
    // With the root as version 2, this is true if version 2 or 1 is active, and false if version 3
    // is.
    givesBack = !rc && !imIsOlder(leader, active);
    return rc == imNoActive ? imOk : rc;
}

// Whether the leader's next version was stored without members.
ImRc Dependents::wasLeftByLeader(const GroupMember& row, bool& was) const
{
    BackupObject leader;
    std::vector<BackupObject> newer;
    if (const ImRc rc = imGetBackupRow(txn, row.leader, leader)) return unlessNotFound(rc);
    if (const ImRc rc = imReadVersions(txn, leader, {ImState::active, ImState::inactive}, newer)) return rc;
    // Only versions after the leader's count, and of these the oldest is the next one. For version
    // 1 of 1, 2 and 3 that is version 2, even if version 3 has members again.
    std::erase_if(newer, [&leader](const BackupObject& version) { return !imIsOlder(leader, version); });
    const auto next = std::min_element(newer.begin(), newer.end(), imIsOlder);
    // Without a newer version the leader has not left anything.
    was = next != newer.end() && !(imGetGroupMap(*next) & imPeerLeader);
    return imOk;
}

// Whether a member stays when its peer group is deleted. It stays if it is also in another group, or if it is active
// and the leader's next version was stored without members. Other active members are deleted: the client has stored the
// group again without them, and does not delete them itself.
ImRc Dependents::isNeeded(const GroupMember& row, bool& is) const
{
    TbRc rc;
    // Stops at the first other group. If there is just the group being deleted, the result is
    // false.
    for (const GroupLeader& group : groupLeaders.scan(txn, rc, root.node, root.fs, row.member, ImGroup::peer))
        if ((is = group.leader != row.leader)) break;
    if (rc || is) return imTableRc(HERE, rc);
    BackupObject member;
    if (const ImRc missing = imGetBackupRow(txn, row.member, member)) return unlessNotFound(missing);
    const bool isReplaced = *givesBack && row.leader == root.id; // an older version becomes active
    if (member.state == ImState::active && !isReplaced)
        if (const ImRc failed = wasLeftByLeader(row, is)) return failed;
    // A member that is in another group has returned above, so the peer role can be taken away
    // here.
    member.groupMap = imGetGroupMap(member) & ~imPeerMember;
    return is ? imChangeActiveData(txn, member, member.state) : imOk;
}

ImRc Dependents::expire(std::uint64_t leader)
{
    BackupObject row;
    const ImRc rc = imGetBackupRow(txn, leader, row);
    if (rc || imHasExpired(row)) return unlessNotFound(rc);
    // Subtracts 1 but stops at 0, since an unsigned value would wrap around to a huge room.
    // Objects that have already expired cost nothing.
    room -= room > 0;
    return markObjectExpired(txn, leader, *givesBack);
}

// Deletes a member. If it is the base of differences, it is only marked as expired.
ImRc Dependents::removeObject(std::uint64_t member)
{
    GroupMember delta;
    const TbRc rc = groupMembers.first(txn, delta, root.node, root.fs, member, ImGroup::delta);
    if (rc && rc != tbNotFound) return imTableRc(HERE, rc);
    // Counts members that are only marked as well.
    deleted++;
    // Here `rc` can only mean that no difference depends on the member.
    return rc && !onlyMarks ? deleteMember(txn, member, ImCopy::backup, isForced, *givesBack)
                            : unlessNotFound(markObjectExpired(txn, member, *givesBack));
}

ImRc Dependents::removeMember(const GroupMember& row)
{
    // A member that is itself being emptied closes a circle. Just this relationship is removed
    // then, which breaks the circle: if B contains C and C contains B, C loses B, is deleted as a
    // member of B, and B follows.
    bool stays = std::find(open.begin(), open.end(), row.member) != open.end();
    // Attributes and differences cannot stay without their leader. They are deleted even if they
    // are in peer groups, which are broken by that.
    if (!stays)
        if (const ImRc rc = row.type == ImGroup::peer ? isNeeded(row, stays)
                                                      : imBreakGroups(txn, {root.node, root.fs, row.member}, root.id))
            return rc;
    if (!stays) {
        GroupMember own;
        const ImRc rc = findMember(row.member, own);
        // The member has members of its own, so these go first. Its relationship is left in place,
        // and so it is found again when it is empty. It expires now, because its group is
        // incomplete from here on.
        if (!rc) open.push_back(row.member);
        if (rc != imNotFound) return rc ? rc : expire(row.member);
    }
    room -= room > 0;
    const GroupLeader relationship{row.node, row.fs, row.member, row.type, row.leader};
    // Must precede the deletion of the object, and must happen in both cases: otherwise
    // findMember() would return the same row forever.
    if (const ImRc rc = stays ? imLeaveGroup(txn, relationship) : imRemoveRelationship(txn, relationship)) return rc;
    if (!stays) return removeObject(row.member);
    TRACE(GROUP, "Object %s stays without the group of %s.", smFormatId(row.member).c_str(),
          smFormatId(row.leader).c_str());
    return imOk;
}

ImRc Dependents::remove()
{
    GroupMember first;
    // A root without members needs no further decisions. The root's own rows are not deleted here.
    if (const ImRc rc = findMember(root.id, first)) return unlessNotFound(rc);
    if (const ImRc rc = findWhatComesBack()) return rc;
    while (!open.empty()) {
        GroupMember row;
        // Tested before each step, so a call without room deletes nothing and just marks the root.
        if (!room) return expire(root.id);
        const ImRc missing = findMember(open.back(), row);
        if (missing && missing != imNotFound) return missing;
        // The leader is empty. The one before it in the stack finds it again as a member and can
        // now delete it.
        if (missing)
            open.pop_back();
        else if (const ImRc rc = removeMember(row))
            return rc;
    }
    return imOk;
}
} // namespace

ImRc imDeleteDependents(TmTxnDesc* txn, const ImGroupMember& leader, bool isForced, std::uint32_t& deleted,
                        std::uint32_t& room, std::optional<bool> givesBack, bool onlyMarks)
{
    return Dependents(txn, leader, isForced, deleted, room, givesBack, onlyMarks).remove();
}

// ---- Groups with objects of different kinds ------------------------------------------------------------------------

static ImRc removeRelationship(TmTxnDesc* txn, const MixedGroupLeader& row)
{
    // The relationship has a row in each table. Either may be missing already.
    if (const ImRc rc = imTableRc(HERE, mixedGroupLeaders.remove(txn, row), imOk)) return rc;
    return imTableRc(HERE, mixedGroupMembers.remove(txn, {row.node, row.fs, row.leader, row.type, row.member}), imOk);
}

ImRc imDeleteObjectGroupMember(TmTxnDesc* txn, const ImGroupMember& member)
{
    MixedGroupLeader row;
    TbRc rc;
    // Stays if the object is in no group, so the caller can tell this from a removal.
    ImRc result = imNotFound;
    while (!(rc = mixedGroupLeaders.first(txn, row, member.node, member.fs, member.id)))
        if ((result = removeRelationship(txn, row))) return result;
    return rc == tbNotFound ? result : imTableRc(HERE, rc);
}

static ImRc isDeletable(TmTxnDesc* txn, const MixedGroupMember& row, bool& is)
{
    MixedGroupMember based;
    is = row.member != row.leader && row.type != ImGroup::setAndFilespace;
    // An object that leads itself, or one that is grouped with a filespace, only loses its
    // relationship. So does the base of other differences.
    if (!is) return imOk;
    const TbRc rc = mixedGroupMembers.first(txn, based, row.node, row.fs, row.member, ImGroup::delta);
    is = rc == tbNotFound;
    return is ? imOk : imTableRc(HERE, rc);
}

ImRc imDeleteObjectGroupDependents(TmTxnDesc* txn, const ImGroupMember& leader, bool isForced, std::uint32_t& deleted)
{
    // Members that are deleted but may still have attributes. While it is empty, the leader's own
    // members are next.
    std::vector<std::uint64_t> withAttributes;
    // For the leader members of any type are taken, but for its members only attributes. Other
    // groups led by a member are not followed.
    const auto find = [&](MixedGroupMember& row) {
        return withAttributes.empty() ? mixedGroupMembers.first(txn, row, leader.node, leader.fs, leader.id)
                                      : mixedGroupMembers.first(txn, row, leader.node, leader.fs, withAttributes.back(),
                                                                ImGroup::attribute);
    };
    for (;;) {
        MixedGroupMember row;
        const TbRc rc = find(row);
        if (rc && rc != tbNotFound) return imTableRc(HERE, rc);
        if (rc && withAttributes.empty()) return imOk;
        if (rc) {
            withAttributes.pop_back();
            continue;
        }
        bool goes = false;
        // Removed first, so that the next search does not find the same row.
        ImRc failed = removeRelationship(txn, {row.node, row.fs, row.member, row.type, row.leader});
        if (!failed) failed = isDeletable(txn, row, goes);
        if (!failed && goes && row.member != leader.id) {
            // The object's rows are deleted below, but its relationships with its attributes
            // remain and lead to them in the next rounds.
            withAttributes.push_back(row.member);
            deleted++;
            failed = deleteMember(txn, row.member, row.memberCopy, isForced);
        }
        if (failed) return failed;
    }
}
