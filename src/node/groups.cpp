// Groups of objects that are kept and restored together.
#include "inventory/imgroups.h"

#include "inventory/imfs.h"
#include "inventory/imids.h"
#include "node/nodesession.h"
#include "output/outmsg.h"

enum GroupAction : std::uint16_t { // fixed: sent
    wantLeader = 1,
    beginGroup = 2,
    endGroup = 3,
    continueGroup = 4,
    joinMembers = 5,
    removeMembers = 6,
};

// Opens a new group, whose leader will be the next object that the client stores.
static int openNew(NodeSession& session, bool isReported)
{
    ObjectGroup group;
    if (const ImRc rc = imAssignObjId(group.leader)) return nodeReasonOf(session, rc);
    group.isOpen = group.leaderIsNew = true;
    group.isReported = group.isComplete = isReported;
    session.group = group;
    return nodeOk;
}

// ---- Stored groups -------------------------------------------------------------------------------------------------

static bool isOwn(const NodeSession& session, std::uint64_t leader, std::uint32_t& fs)
{
    BackupObject backup;
    if (imGetBackupRow(*session.txn, leader, backup) != imOk || backup.node != session.sess.nodeId) return false;
    fs = backup.fs;
    return backup.state == ImState::active && (session.sess.owner.empty() || backup.owner == session.sess.owner);
}

static int openStored(NodeSession& session, std::uint64_t leader)
{
    ObjectGroup group{.isOpen = true, .leader = leader};
    if (isOwn(session, leader, group.fs) && !imIsFsHidden(session.sess.nodeId, group.fs) &&
        imIsGroupLeader(*session.txn, {session.sess.nodeId, group.fs, leader}, ImGroup::peer)) {
        session.group = group;
        // The commit checks it again.
        session.changes->add(ImGroupAssign{.owner = session.sess.owner, .leader = leader});
        return nodeOk;
    }
    outDiagf(HERE, "Session %u: %llu leads no group of node %s.~", session.sess.sessNum,
             static_cast<unsigned long long>(leader), session.sess.id.c_str());
    return nodeBadGroup;
}

// Lets stored objects join or leave a group. At the commit the inventory refuses members that belong to other users.
static int changeMembers(NodeSession& session, const Verb& verb, bool removes)
{
    using namespace vb::GroupHandler;
    constexpr std::size_t idSize = 8;
    const std::span<const std::byte> ids = verb[members];
    const std::size_t count = verb[memberCount];
    ImGroupAssign change{session.sess.owner, static_cast<ImGroup>(smGroupTypeFromWire(verb[groupType]))};
    if (count > ids.size() / idSize || change.type == ImGroup{}) return nodeInvalidVerb;
    change.leader = verb[groupLeaderId];
    change.removes = removes;
    for (std::size_t i = 0; i < count; i++) change.members.push_back(be64(&ids[i * idSize]));
    session.changes->add(std::move(change));
    return nodeOk;
}

// ---- The verb ------------------------------------------------------------------------------------------------------

static bool fits(const NodeSession& session, const Verb& verb)
{
    const std::uint16_t action = verb[vb::GroupHandler::action];
    const bool isNew = action == wantLeader || action == beginGroup;
    if (action < wantLeader || action > removeMembers) return false;
    if (isNew && verb[vb::GroupHandler::groupType] != static_cast<std::uint8_t>(ImGroup::peer)) return false;
    if (isNew || action == continueGroup) return !session.group.isOpen;
    return action != endGroup || session.group.isOpen;
}

static int doGroupHandler(NodeSession& session, const Verb& verb)
{
    if (!fits(session, verb)) return nodeRefuse(session, verb);
    switch (const std::uint16_t action = verb[vb::GroupHandler::action]) {
    case wantLeader:
    case beginGroup:
        return openNew(session, action == wantLeader);
    case endGroup:
        session.group.isComplete = true;
        return nodeOk;
    case continueGroup:
        return openStored(session, verb[vb::GroupHandler::groupLeaderId]);
    default:
        return changeMembers(session, verb, action == removeMembers);
    }
}

static const NodeVerbs verbs{{VB_GroupHandler, NodeRule::uncounted, doGroupHandler}};
