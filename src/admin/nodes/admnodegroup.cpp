// Node groups: names for several nodes. A group cannot have the name of a node.
#include <algorithm>

#include "accounts/lock.h"
#include "admin/admoperand.h"
#include "admin/admquery.h"
#include "command/change.h"
#include "command/names.h"
#include "messages/admin.h"
#include "messages/output.h"
#include "messages/schedule.h"

// Defines, updates, deletes and shows node groups and their members. One table holds both: a row
// whose node is zero stands for the group and has its description, and a row with a node id is a
// member. Commands that alter an existing group call lockGroup, which locks the group's name as a
// node name and then fetches the group's row. Since groups and nodes share this lock, defineGroup
// can check that no node has the name and insert the group without another command taking the name
// in between.
static AdmRc lockGroup(const AdmCmdDesc& cmd, AdmChange& change, NodeGroup& group)
{
    if (const AdmAnswer answer = admLock(change, LockType::node, group.name)) return admReply(cmd, answer);
    const TbRc rc = nodeGroups.fetch(change, group);
    if (rc == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, ADM_NODEGRP_NOT_DEFINED, group.name);
    return admReply(cmd, admAnswerOfTable(rc));
}

// ---- Groups --------------------------------------------------------------------------------------------------------

static AdmRc defineGroup(AdmCmdDesc& cmd)
{
    NodeGroup group;
    if (const AdmRc rc =
            admOperands(cmd, 1, {aPattern(group.name)}, {{"DESCRIPTION", aClearable(group.description, 255)}}))
        return rc;
    if (!admIsObjectName(group.name, 64)) return admRefuse(cmd, RC_SYNTAX, ADM_INV_NODEGRP_NAME, group.name);
    return admChange(cmd, [&](AdmChange& change) {
        Node node;
        const AdmAnswer answer = admLockNode(change, group.name, node);
        // Here admNoNode is the good case, as the name is not a node's; other failures end the
        // command.
        if (answer && answer != admNoNode) return admReply(cmd, answer);
        admSign(group, cmd.administrator);
        // A zero answer means that a node has this name, so the insert is skipped and tbExists
        // set. A clash with a node and one with a group thus give the same refusal.
        const TbRc rc = answer ? nodeGroups.insert(change, group) : tbExists;
        if (rc == tbExists) return admRefuse(cmd, RC_EXISTS, ADM_NODEGRP_EXISTS, group.name);
        change.tell(ADM_NODEGRP_DEFINED, group.name);
        return admReply(cmd, admAnswerOfTable(rc));
    });
}

static AdmRc updateGroup(AdmCmdDesc& cmd)
{
    NodeGroup group;
    // Optional, so that an absent DESCRIPTION, which is refused, differs from one that was given.
    std::optional<std::string> description;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(group.name)}, {{"DESCRIPTION", aText(description, 255)}}))
        return rc;
    if (!description) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = lockGroup(cmd, change, group)) return rc;
        group.description = *description;
        change.tell(ADM_NODEGRP_UPDATED, group.name);
        return admTouch(cmd, change, nodeGroups, group);
    });
}

static AdmRc deleteGroup(AdmCmdDesc& cmd)
{
    NodeGroup group;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(group.name)})) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        TbRc rc;
        if (const AdmRc failed = lockGroup(cmd, change, group)) return failed;
        // The scan also yields the group's own row, whose node is zero; the first row with a node
        // id refuses the deletion.
        for (const NodeGroup& row : nodeGroups.scan(change, rc, group.name))
            if (row.node) return admRefuse(cmd, RC_EXISTS, ADM_NODEGRP_HAS_MEMBERS, group.name);
        // A scan that broke off may have missed a member, so the group is removed only if rc is
        // still zero.
        if (!rc) rc = nodeGroups.remove(change, group);
        change.tell(ADM_NODEGRP_DELETED, group.name);
        return admReply(cmd, admAnswerOfTable(rc));
    });
}

// ---- Members -------------------------------------------------------------------------------------------------------

static TbRc addMember(AdmChange& change, const NodeGroup& group, const Node& node, bool& isDone)
{
    // The member row gets no description and takes its date and administrator from the group's
    // row.
    const TbRc rc = nodeGroups.insert(change, {group.name, node.id, {}, group.changed, group.changedBy});
    isDone |= !rc;
    if (!rc) change.tell(ADM_NODEGRP_NODE_ADDED, node.name, group.name);
    if (rc == tbExists) change.tell(ADM_NODEGRP_NODE_ALREADY, node.name, group.name);
    // A node that is already a member gets a message but is no failure, so the remaining nodes are
    // still added. isDone stays as it was.
    return rc == tbExists ? tbOk : rc;
}

// The reverse of addMember, except that a node outside the group is passed over without a message.
static TbRc takeMember(AdmChange& change, const NodeGroup& group, const Node& node, bool& isDone)
{
    const TbRc rc = nodeGroups.remove(change, {group.name, node.id});
    isDone |= !rc;
    if (!rc) change.tell(ADM_NODEGRP_NODE_REMOVED, node.name, group.name);
    return rc == tbNotFound ? tbOk : rc;
}

using MemberWork = TbRc (*)(AdmChange&, const NodeGroup&, const Node&, bool& isDone);

// The common course of adding and taking members. work handles one node and sets isDone if it
// changed a row; nothingDone and nothing are the reply when no node did.
static AdmRc changeMembers(AdmCmdDesc& cmd, MemberWork work, AdmRc nothingDone, Message<Text> nothing)
{
    NodeGroup group;
    std::vector<std::string> items, names;
    if (const AdmRc rc = admOperands(cmd, 2, {aPattern(group.name), aPatternList(items)})) return rc;
    if (const AdmRc rc = admFindKnownNodes(cmd, items, names)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        bool isDone = false;
        // Sorted, with the group's name among the nodes': group M with nodes Z and B locks B, M,
        // Z. Commands with overlapping names so take these locks in the same order.
        std::set<std::string> locks(names.begin(), names.end());
        locks.insert(group.name);
        for (const std::string& name : locks) // locked in a fixed order
            if (const AdmAnswer answer = admLock(change, LockType::node, name)) return admReply(cmd, answer);
        if (const AdmRc rc = lockGroup(cmd, change, group)) return rc;
        // Done before the members, because addMember copies changed and changedBy out of group.
        if (const AdmRc rc = admTouch(cmd, change, nodeGroups, group)) return rc;
        // A node that left the directory after its name was looked up is skipped.
        for (const std::string& name : names)
            if (const auto node = nodeDirectory.find(name))
                if (const TbRc rc = work(change, group, *node, isDone)) return admReply(cmd, admAnswerOfTable(rc));
        // One changed node is enough for RC_OK. If all the nodes given to DEFINE were members
        // already, the reply is RC_EXISTS.
        return isDone ? RC_OK : admRefuse(cmd, nothingDone, nothing);
    });
}

static AdmRc defineMember(AdmCmdDesc& cmd) { return changeMembers(cmd, addMember, RC_EXISTS, CS_NO_NODE_ASSOC); }
static AdmRc deleteMember(AdmCmdDesc& cmd) { return changeMembers(cmd, takeMember, RC_NOTFOUND, CS_NO_NODE_DISASSOC); }

// ---- QUERY NODEGROUP -----------------------------------------------------------------------------------------------

namespace
{
struct GroupView : NodeGroup {
    std::vector<std::string> members{};
};
} // namespace

using View = const GroupView&;
static constexpr AdmColumn<GroupView> columns[] = {
    {{HD_NODEGROUP_NAME, 26}, inAll, [](View v) -> Cell { return v.name; }},
    {{HD_DESCR, 30}, inAll, [](View v) { return admTextOrNone(v.description); }},
    {{HD_LAST_UPDATOR, 12}, inLong, [](View v) -> Cell { return v.changedBy; }},
    {{HD_LAST_UPDDATE, 19}, inLong, [](View v) -> Cell { return v.changed; }},
    {{HD_NODE_NAME, 30}, inLong, [](View v) { return admNameList(v.members); }},
};

static AdmRc queryGroup(AdmCmdDesc& cmd)
{
    std::vector<std::string> names;
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc = admOperands(cmd, 0, {aPatternList(names)}, {{"FORMAT", aFormat(format)}})) return rc;
    const AdmNames wanted = admNames(names);
    std::vector<GroupView> groups; // copied first: output can be slow
    TbRc rc;
    TmTxn txn(HERE);
    for (const NodeGroup& row : nodeGroups.scan(txn, rc)) {
        if (!wanted.fits(row.name)) continue;
        // Relies on a group's own row coming before its members. Rows (G1, 0), (G1, 7), (G2, 0)
        // open G1, add node 7 to it, then open G2. The name filter above drops a group together
        // with its members, so back() is the right group.
        if (!row.node)
            groups.push_back({row});
        else if (const auto node = nodeDirectory.find(row.node); node && !groups.empty())
            groups.back().members.push_back(node->name);
    }
    // The transaction only read, so there is nothing to commit; it ends before the output starts.
    txn.abort();
    if (rc) return admReply(cmd, admAnswerOfTable(rc));
    // The names were added in row order, which goes by node id and not by name.
    for (GroupView& group : groups) std::sort(group.members.begin(), group.members.end());
    return admShowAll(cmd, columns, format, groups);
}

static const AdmCommands commands{{"DEFINE NODEGROUP", defineGroup},        {"UPDATE NODEGROUP", updateGroup},
                                  {"DELETE NODEGROUP", deleteGroup},        {"DEFINE NODEGROUPMEMBER", defineMember},
                                  {"DELETE NODEGROUPMEMBER", deleteMember}, {"QUERY NODEGROUP", queryGroup}};
