// Reads groups from their own tables.
#include "inventory/imgroupquery.h"

#include <algorithm>

#include "accounts/node.h"
#include "inventory/im_private.h"
#include "inventory/imlonginfo.h"
#include "kernel/pattern.h"
#include "messages/inventory.h"
#include "output/outmsg.h"

// ---- Groups of a backup --------------------------------------------------------------------------------------------

static std::optional<ImGroup> typeOf(std::uint32_t map)
{
    // The order matters if a backup has several roles: a base that is also a member of a peer
    // group is reported as part of a delta group.
    if (map & (imDeltaMember | imDeltaLeader)) return ImGroup::delta;
    if (map & (imAttributeMember | imAttributeLeader)) return ImGroup::attribute;
    if (map & (imPeerMember | imPeerLeader)) return ImGroup::peer;
    return {};
}

// One entry for each type of group that the backup leads, and one for each group that it belongs to.
static ImRc readGroups(TmTxnDesc* txn, const BackupObject& backup, std::vector<ImBackupGroups::Group>& groups)
{
    for (const ImGroup type : {ImGroup::delta, ImGroup::peer, ImGroup::attribute}) {
        GroupMember member;
        // One member is enough to know that the backup leads a group of this type.
        const TbRc rc = groupMembers.first(txn, member, backup.node, backup.fs, backup.id, type);
        if (rc && rc != tbNotFound) return imTableRc(HERE, rc);
        if (!rc) groups.push_back({type, backup.id});
    }
    TbRc rc;
    for (const GroupLeader& leader : groupLeaders.scan(txn, rc, backup.node, backup.fs, backup.id))
        groups.push_back({leader.type, leader.leader});
    // A base in the peer group of 50 is first listed as leader of its delta group and then as
    // member of 50. Clients get 50 first.
    std::reverse(groups.begin(), groups.end()); // in the order expected by clients
    return imTableRc(HERE, rc);
}

static ImRc hasContents(TmTxnDesc* txn, const BackupObject& backup, bool& has)
{
    has = false;
    // Saves the scan for backups without attributes.
    if (!(imGetGroupMap(backup) & imAttributeLeader)) return imOk;
    TbRc rc;
    for (const GroupMember& member :
         groupMembers.scan(txn, rc, backup.node, backup.fs, backup.id, ImGroup::attribute)) {
        has = member.memberType == ImObject::tableOfContents;
        if (has) break;
    }
    return imTableRc(HERE, rc);
}

static ImRc readBase(TmTxnDesc* txn, const BackupObject& backup, ImBackupGroups& groups)
{
    BackupObject base;
    const ImRc rc = imGetBackupRow(txn, groups.base, base);
    // A missing base does not fail the query. It is reported, and the base's information stays
    // empty.
    if (rc == imNotFound) {
        outDiagf(HERE, "No entry found for object %s, which is base object for %s.~", smFormatId(groups.base).c_str(),
                 smFormatId(backup.id).c_str());
        return imOk;
    }
    if (rc) return rc;
    if (const ImRc failed = imFetchInfo(txn, base)) return failed;
    groups.baseInfo = std::move(base.info);
    return hasContents(txn, base, groups.baseHasContents);
}

ImRc imGetBackupGroups(TmTxnDesc* txn, const BackupObject& backup, ImBackupGroups& groups)
{
    groups = {};
    const std::uint32_t map = imGetGroupMap(backup);
    groups.type = typeOf(map);
    // The other fields keep the defaults set above.
    if (!groups.type) return imOk;
    groups.isDelta = map & imDeltaMember;
    groups.isLeader = map & (imDeltaLeader | imPeerLeader | imAttributeLeader);
    // The value of a group type serves as the bit of its member role. The group id is only used if
    // the backup is a member in a group of the reported type. A base that is in a peer group has
    // type delta but no delta role as a member, so 0 is returned and not the peer leader.
    if (map & static_cast<std::uint32_t>(*groups.type)) groups.base = backup.groupId.value_or(0);
    if (const ImRc rc = readGroups(txn, backup, groups.all)) return rc;
    if (const ImRc rc = hasContents(txn, backup, groups.hasContents)) return rc;
    // Peer groups and attributes have no base whose information is needed.
    return groups.isDelta ? readBase(txn, backup, groups) : imOk;
}

// ---- Members -------------------------------------------------------------------------------------------------------

ImGroupMemberQuery::ImGroupMemberQuery(TmTxnDesc* txn, ImReader reader, ImMembersWanted wanted)
    : txn(txn), reader(std::move(reader)), wanted(std::move(wanted))
{
}

ImRc ImGroupMemberQuery::begin()
{
    if (wanted.leader) { // all members are in one filespace
        // A leader that is missing, expired or elsewhere gives an empty result and not an error.
        if (const ImRc rc = imGetBackupRow(txn, wanted.leader, current)) return rc == imNotFound ? imEnd : rc;
        const bool isThere = current.node == wanted.node && (!wanted.fs || current.fs == wanted.fs);
        if (!isThere || imHasExpired(current)) return imEnd;
        // Narrows both the lock and the scan to the leader's filespace, even if the caller gave
        // none.
        wanted.fs = current.fs;
    }
    if (wanted.fs && imIsFsHidden(wanted.node, wanted.fs)) return imEnd;
    // Locks the filespace if it is known, and otherwise the whole node.
    const bool isLocked = wanted.fs ? bool(lockedFs.emplace(txn, wanted.node, wanted.fs, LockMode::shared))
                                    : bool(lockedNode.emplace(txn, wanted.node, LockMode::shared));
    // `at` is set if the query continues after a pause.
    if (isLocked) return at && wanted.fs ? imGoOnIn(txn, wanted.node, wanted.fs) : imOk;
    // next() takes a lock object that exists for a lock that is held, so a failed attempt must not
    // leave one behind.
    lockedFs.reset();
    lockedNode.reset();
    outMsgf(IM_OP_LOCK_CONFLICT, "Query Backup", admNodeNameForId(wanted.node));
    return imLockConflict;
}

ImRc ImGroupMemberQuery::findNext()
{
    // The upper bound is a prefix of the key, as long as the caller's wishes allow. The first scan
    // uses it as the lower bound too.
    std::vector<TbColValue> high{wanted.node};
    if (wanted.fs) high.emplace_back(wanted.fs);
    if (wanted.leader) high.emplace_back(wanted.leader);
    std::vector<TbColValue> low = high;
    // Starting after the leader alone skips its other members, so a leader is returned once. With
    // a wanted leader, the type and member added below make the scan go on after the last member.
    // For members 71 and 72 of 70 and member 81 of 80, the first way gives 70 and 80, and the
    // second gives 71 and 72 for 70.
    if (at) low = {at->node, at->fs, at->leader};
    if (at && wanted.leader) {
        low.push_back(tbfield::get(at->type));
        low.push_back(tbfield::get(at->member));
    }
    TbRc rc;
    for (const GroupMember& member : groupMembers.scanBetween(txn, rc, {low, high, at.has_value(), false})) {
        // Copied, as the place has to outlast the scan and any pause.
        at = member;
        return imOk;
    }
    return rc ? imTableRc(HERE, rc) : imEnd;
}

ImRc ImGroupMemberQuery::isBeingDeleted(bool& is) const
{
    // A group being deleted is marked by a row under node 0 and filespace 0. Its leader column
    // combines the real node and filespace, and its member column holds the group's leader. For
    // node 2 and filespace 3 the combined value is 0x200000003.
    GroupMember mark{0, 0, std::uint64_t{at->node} << 32 | at->fs, ImGroup{}, at->leader};
    const TbRc rc = groupMembers.fetch(txn, mark);
    is = rc == tbOk;
    // A missing mark is the normal case.
    return imTableRc(HERE, rc, imOk);
}

ImRc ImGroupMemberQuery::read(std::uint64_t id)
{
    if (const ImRc rc = imGetBackupRow(txn, id, current)) return rc;
    // The id alone does not show that the object belongs to what was asked for.
    if (current.node != wanted.node || (wanted.fs && current.fs != wanted.fs)) return imNotFound;
    if (const ImRc rc = imFetchInfo(txn, current)) return rc;
    // Must precede test(), which compares the name with the pattern.
    return imFetchLongName(txn, current.node, current.fs, current.high, current.low);
}

ImRc ImGroupMemberQuery::test()
{
    // The wanted state only applies to leaders. The members of a given leader are returned in any
    // state.
    const bool isWanted = !imHasExpired(current) && (!wanted.high || matchPattern(current.high, *wanted.high)) &&
                          (!wanted.types || imIsOfTypes(current.type, *wanted.types)) &&
                          (wanted.leader || !wanted.state || current.state == *wanted.state);
    // The access rights are tested last, for objects that are wanted otherwise.
    return isWanted ? imTestRetrieve(txn, reader, current, granted) : imNotFound;
}

ImRc ImGroupMemberQuery::next()
{
    // There is no lock before the first call and after a pause.
    if (!lockedFs && !lockedNode)
        if (const ImRc rc = begin()) return rc == imEnd && at ? imLockConflict : rc; // deleted during the pause
    for (;;) {
        if (const ImRc rc = findNext()) return rc;
        bool isGone;
        if (const ImRc rc = isBeingDeleted(isGone)) return rc;
        if (isGone) continue;
        // Returns the members if a leader is given, and otherwise the leaders themselves.
        ImRc rc = read(wanted.leader ? at->member : at->leader);
        if (!rc) rc = test();
        // Objects that are missing, not wanted or not permitted are passed over, and the loop goes
        // on with the next row. Any other result goes to the caller.
        if (rc != imNotFound && rc != imNotAuthorized) return rc;
    }
}

bool ImGroupMemberQuery::pause()
{
    // Gives up the locks but keeps `at`, so that the next call locks again and continues after the
    // last row.
    lockedFs.reset();
    lockedNode.reset();
    return true;
}
