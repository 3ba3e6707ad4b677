// Groups of objects that are kept and restored together.
#include "inventory/imgroups.h"

#include "inventory/imfs.h"
#include "inventory/imids.h"
#include "node/node.h"
#include "output/outmsg.h"

// The values must stay contiguous, as fits() checks the range from wantLeader to removeMembers.
// wantLeader and beginGroup both open a new group; wantLeader also has the leader's id reported.
enum GroupAction : std::uint16_t { // fixed: sent
    wantLeader = 1,
    beginGroup = 2,
    endGroup = 3,
    continueGroup = 4,
    joinMembers = 5,
    removeMembers = 6,
};

// Opens a new group, whose leader will be the next object that the client stores.
static int openNew(NodeSession& node, bool isReported)
{
    // The id is assigned before the leader is stored, so that the objects that follow can refer to
    // it. With isReported the group counts as complete at once, and sendOutcome answers with
    // VB_EndTxnEnhanced, which carries the id, even if the client ended with VB_EndTxn. Otherwise
    // the group is complete when endGroup arrives.
    ObjectGroup group;
    if (const ImRc rc = imAssignObjId(group.leader)) return nodeReasonOf(node, rc);
    group.isOpen = group.leaderIsNew = true;
    group.isReported = group.isComplete = isReported;
    node.group = group;
    return nodeOk;
}

// ---- Stored groups -------------------------------------------------------------------------------------------------

static bool isOwn(const NodeSession& node, std::uint64_t leader, std::uint32_t& fs)
{
    // The leader must be an active backup of this node and, in a session bound to a user, belong
    // to that user. `fs` is filled in for the caller.
    BackupObject backup;
    if (imGetBackupRow(*node.txn, leader, backup) != imOk || backup.node != node.sess.nodeId) return false;
    fs = backup.fs;
    return backup.state == ImState::active && (node.sess.owner.empty() || backup.owner == node.sess.owner);
}

static int openStored(NodeSession& node, std::uint64_t leader)
{
    ObjectGroup group{.isOpen = true, .leader = leader};
    // The order matters: isOwn sets group.fs, which the two checks after it need.
    if (isOwn(node, leader, group.fs) && !imIsFsHidden(node.sess.nodeId, group.fs) &&
        imIsGroupLeader(*node.txn, {node.sess.nodeId, group.fs, leader}, ImGroup::peer)) {
        node.group = group;
        // A change without members. It serves to have the leader looked at again when the
        // transaction commits.
        node.changes->add(ImGroupAssign{.owner = node.sess.owner, .leader = leader}); // checked again at the commit
        return nodeOk;
    }
    outDiagf(HERE, "Session %u: %llu leads no group of node %s.~", node.sess.sessNum,
             static_cast<unsigned long long>(leader), node.sess.id.c_str());
    return nodeBadGroup;
}

// Lets stored objects join or leave a group. At the commit the inventory refuses members that belong to other users.
static int changeMembers(NodeSession& node, const Verb& verb, bool removes)
{
    using namespace vb::GroupHandler;
    constexpr std::size_t idSize = 8;
    const std::span<const std::byte> ids = verb[members];
    const std::size_t count = verb[memberCount];
    ImGroupAssign change{node.sess.owner, static_cast<ImGroup>(smGroupTypeFromWire(verb[groupType]))};
    // Dividing keeps the check free of overflow: 20 bytes hold two ids, so a count of 3 is refused
    // before the loop could read past the end.
    if (count > ids.size() / idSize || change.type == ImGroup{}) return nodeInvalidVerb;
    change.leader = verb[groupLeaderId];
    change.removes = removes;
    for (std::size_t i = 0; i < count; i++) change.members.push_back(be64(&ids[i * idSize]));
    node.changes->add(std::move(change));
    return nodeOk;
}

// ---- The verb ------------------------------------------------------------------------------------------------------

static bool fits(const NodeSession& node, const Verb& verb)
{
    // A group can be begun or continued while none is open, and ended while one is. Joining and
    // removing members name their leader themselves and pass in both cases.
    const std::uint16_t action = verb[vb::GroupHandler::action];
    const bool isNew = action == wantLeader || action == beginGroup;
    if (action < wantLeader || action > removeMembers) return false;
    if (isNew && verb[vb::GroupHandler::groupType] != static_cast<std::uint8_t>(ImGroup::peer)) return false;
    if (isNew || action == continueGroup) return !node.group.isOpen;
    return action != endGroup || node.group.isOpen;
}

static int doGroupHandler(NodeSession& node, const Verb& verb)
{
    // An action out of place ends the session, not just the transaction.
    if (!fits(node, verb)) return nodeRefuse(node, verb);
    switch (const std::uint16_t action = verb[vb::GroupHandler::action]) {
    case wantLeader:
    case beginGroup:
        return openNew(node, action == wantLeader);
    case endGroup:
        // The group stays open until endTxn clears it, so no second one fits into the same
        // transaction.
        node.group.isComplete = true;
        return nodeOk;
    case continueGroup:
        return openStored(node, verb[vb::GroupHandler::groupLeaderId]);
    default:
        return changeMembers(node, verb, action == removeMembers);
    }
}

// Uncounted: admitNumber adds up the verb's size, not its number, as one verb can carry many
// members.
static const NodeVerbs verbs{{VB_GroupHandler, NodeRule::uncounted, doGroupHandler}};
