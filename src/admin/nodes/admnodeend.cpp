// RENAME, REMOVE, LOCK and UNLOCK NODE.
#include <algorithm>

#include "accounts/aes.h"
#include "accounts/clientacceptor.h"
#include "accounts/email.h"
#include "accounts/lock.h"
#include "admin/fsnames.h"
#include "admin/storagereply.h"
#include "bitfile/bfcollgrp.h"
#include "command/change.h"
#include "command/names.h"
#include "drm/drm.h"
#include "inventory/imaccess.h"
#include "messages/admin.h"
#include "messages/output.h"
#include "nas/nacatalogue.h"
#include "policy/pmdomain.h"
#include "schedule/csplan.h"

// Locks, unlocks, renames and removes nodes. Each command reads its operands first, then does its
// work inside one admChange callback and leaves it at the first step that fails. Rename and remove
// share followName, which goes through the tables and subsystems that refer to the node by name;
// an empty new name there means delete instead of rename. Remove also clears what refers to the
// node by id, and deletes the node's own row last. Both must get past reserveNode, which refuses
// with RC_INUSE if the node is not free.
static AdmRc reserveNode(const AdmCmdDesc& cmd, AdmChange& change, const std::string& name)
{
    bool isFree = false;
    if (const AdmRc rc = admReply(cmd, admReserveNode(change, name, isFree))) return rc;
    return isFree ? RC_OK : admRefuse(cmd, RC_INUSE, ADM_NODE_IN_USE, name);
}

// ---- LOCK NODE, UNLOCK NODE ----------------------------------------------------------------------------------------

static AdmRc setLock(const AdmCmdDesc& cmd, AdmChange& change, const std::string& name, bool locks)
{
    Node node;
    if (const AdmRc rc = admTakeNode(cmd, change, name, node)) return rc;
    // The message depends on the old state, so it is chosen before isLocked is overwritten:
    // locking a locked node is reported as such, yet is no error.
    if (locks)
        change.tell(node.isLocked ? ADM_NODE_LOCKED : ADM_NODE_NOW_LOCKED, name);
    else
        change.tell(ADM_NODE_UNLOCKED, name);
    node.isLocked = locks;
    // Unlocking starts the count of bad passwords afresh; locking leaves it as it was.
    if (!locks) node.badPasswords = 0;
    // Cleared in both directions, so a lock set by command carries no end time.
    node.lockedUntil.reset();
    return admReply(cmd, admUpdateNode(change, node, &Node::isLocked, &Node::badPasswords, &Node::lockedUntil));
}

// Turns the one pattern operand into node names and passes them to work, whose result becomes the
// command's. The names are found before any change begins, so work has to take each node again by
// name, as setLock and removeOne do.
template <typename Work> static AdmRc forNodes(AdmCmdDesc& cmd, Work work)
{
    std::string pattern;
    std::vector<std::string> names;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(pattern)})) return rc;
    if (const AdmRc rc = admFind(cmd, nodeDirectory, admNames(pattern), ADM_NODE_NOT_DEFINED, names)) return rc;
    return work(names);
}

// All names are handled in one change. The first node that fails ends the loop, and those after it
// are not tried.
static AdmRc setLocks(AdmCmdDesc& cmd, bool locks)
{
    return forNodes(cmd, [&cmd, locks](const std::vector<std::string>& names) {
        return admChange(cmd, [&](AdmChange& change) {
            for (const std::string& name : names)
                if (const AdmRc rc = setLock(cmd, change, name, locks)) return rc;
            return RC_OK;
        });
    });
}

static AdmRc lockNode(AdmCmdDesc& cmd) { return setLocks(cmd, true); }
static AdmRc unlockNode(AdmCmdDesc& cmd) { return setLocks(cmd, false); }

// ---- Rows that refer to a node by name -----------------------------------------------------------------------------

namespace
{
// Both columns can hold a node name: followAll matches on node, followExports on path. A rename
// therefore has to go over this table twice.
struct ExportedPath {
    std::string node{}, path{};
};
struct NodeEventRule {
    Date since{};
    std::uint16_t number = 0;
    std::string node{}, receiver{}, event{};
    std::uint32_t operation = 0;
};
} // namespace
static const Table<ExportedPath> exportedPaths{"NFSExport", 2, {&ExportedPath::node, &ExportedPath::path}};
// The node is not among the leading columns, so followInRules scans the table without a key. The
// nullptr entries are columns that have no field in NodeEventRule.
static const Table<NodeEventRule> nodeEventRules{"Client.Eventrules",
                                                 2,
                                                 {&NodeEventRule::since, &NodeEventRule::number, &NodeEventRule::node,
                                                  &NodeEventRule::receiver, &NodeEventRule::event,
                                                  &NodeEventRule::operation, nullptr, nullptr, nullptr, nullptr}};

// Moves one row to the new name by removing and inserting it. The removal comes first because it
// needs the row with its old name; row is a copy, so the caller's stays unchanged. With an empty
// newName the work ends after the removal.
template <typename Row> static TbRc follow(TmTxnDesc* txn, const Table<Row>& table, Row row, const std::string& newName)
{
    if (const TbRc rc = table.remove(txn, row)) return rc;
    row.node = newName;
    return newName.empty() ? tbOk : table.insert(txn, row);
}

// Applies follow to each row whose node is name. The optional key values narrow the scan. Rows are
// collected first, so that the table is not changed while it is being scanned.
template <typename Row, typename... Key>
static TbRc followAll(TmTxnDesc* txn, const Table<Row>& table, const std::string& name, const std::string& newName,
                      const Key&... key)
{
    TbRc rc;
    std::vector<Row> found;
    for (const Row& row : table.scan(txn, rc, key...))
        if (row.node == name) found.push_back(row);
    // The first failure sticks: if the scan failed no row is touched, and if the second of three
    // rows fails, the third is skipped and the second's code is returned.
    for (const Row& row : found)
        if (!rc) rc = follow(txn, table, row, newName);
    return rc;
}

// Renames or removes the node in event rules.
static AdmAnswer followInRules(TmTxnDesc* txn, const std::string& name, const std::string& newName)
{
    TbRc rc;
    // This pass just looks for a rule that names the node, so the clientEvents lock is taken only
    // when there is something to change. followAll then scans again, now under the lock.
    for (const NodeEventRule& row : nodeEventRules.scan(txn, rc)) {
        if (row.node != name) continue;
        const AdmAnswer answer = admLock(txn, LockType::clientEvents);
        return answer ? answer : admAnswerOfTable(followAll(txn, nodeEventRules, name, newName));
    }
    return admAnswerOfTable(rc);
}

// Permissions to read the node's data are renamed or deleted with the node.
static TbRc followExports(TmTxnDesc* txn, const std::string& name, const std::string& newName)
{
    TbRc rc;
    std::vector<ExportedPath> found;
    for (const ExportedPath& row : exportedPaths.scan(txn, rc))
        if (row.path == name) found.push_back(row);
    // Same steps as follow, but on the path column, which follow does not touch.
    for (ExportedPath& row : found) {
        if (!rc) rc = exportedPaths.remove(txn, row);
        row.path = newName;
        if (!rc && !newName.empty()) rc = exportedPaths.insert(txn, row);
    }
    return rc;
}

// Both rename and remove come through here; leaving out newName deletes. The exports need two
// steps: a row (A, A) becomes (B, A) in followAll and (B, B) in followExports. Lock conflicts from
// the two subsystems keep their own answer, other failures of theirs become admInternal.
static AdmAnswer followName(TmTxnDesc* txn, const std::string& name, const std::string& newName = {})
{
    TbRc rc = followAll(txn, nodeAddresses, name, newName, ExtendedKind::nodeAddress, name);
    if (!rc) rc = followAll(txn, nodeAcceptors, name, newName, NodeAcceptor().kind, name);
    if (!rc) rc = followAll(txn, exportedPaths, name, newName, name);
    if (!rc) rc = followExports(txn, name, newName);
    if (rc) return admAnswerOfTable(rc);
    if (const NaRc failed = naFollowNode(txn, name, newName))
        return failed == naLockConflict ? admLockConflict : admInternal;
    if (const ImRc failed = imFollowReader(txn, name, newName))
        return failed == imLockConflict ? admLockConflict : admInternal;
    if (const AdmAnswer answer = admFollowSignOns(txn, AdmParty::node, name, newName)) return answer;
    return followInRules(txn, name, newName);
}

// ---- RENAME NODE ---------------------------------------------------------------------------------------------------

static AdmRc renameNode(AdmCmdDesc& cmd)
{
    std::string name, newName;
    if (const AdmRc rc = admOperands(cmd, 2, {aPattern(name), aPattern(newName)})) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        Node node;
        // The set sorts the names and drops a duplicate. Renaming A to B and B to A at the same
        // time thus locks A before B in both, so the two cannot deadlock on these locks.
        for (const std::string& each : std::set<std::string>{name, newName}) // locked in a fixed order
            if (const AdmAnswer answer = admLock(change, LockType::node, each)) return admReply(cmd, answer);
        if (const AdmRc rc = admTakeNode(cmd, change, name, node)) return rc;
        if (const AdmRc rc = reserveNode(cmd, change, name)) return rc;
        const AdmAnswer answer = admMoveNode(change, node, newName);
        if (const AdmRc rc = admReply(
                cmd, answer,
                {{admBadName, ADM_INV_NODE_NAME, RC_SYNTAX}, {admNodeExists, ADM_NODE_NAME_TAKEN, RC_EXISTS}}, newName))
            return rc;
        change.tell(ADM_NODE_RENAMED, name, newName);
        return admReply(cmd, followName(change, name, newName));
    });
}

// ---- REMOVE NODE ---------------------------------------------------------------------------------------------------

static AdmAnswer removeOwners(TmTxnDesc* txn, std::uint32_t id)
{
    // Ends the ownership of the node by each administrator that has it. The administrator is
    // locked before its row goes, and a row that is already gone is no error.
    for (const auto& admin : adminDirectory.all()) {
        Administrator locked;
        if (!admin->nodes.contains(id)) continue;
        if (const AdmAnswer answer = admLockAdmin(txn, admin->name, locked)) return answer;
        const TbRc rc = clientAdmins.remove(txn, {admin->id, id});
        if (rc && rc != tbNotFound) return admAnswerOfTable(rc);
    }
    return admOk;
}

// Each pair is stored twice, once from either side. For node 5 as target of agent 8, the rows are
// {target, 5, 8} and {agent, 8, 5}; both must go, or node 8 would keep a partner that no longer
// exists.
static TbRc removeFromProxies(TmTxnDesc* txn, std::uint32_t id)
{
    TbRc rc = tbOk;
    for (const ProxySide side : {ProxySide::target, ProxySide::agent}) {
        const ProxySide opposite = side == ProxySide::target ? ProxySide::agent : ProxySide::target;
        for (const ProxyNode& pair : proxyNodes.scan(txn, rc, side, id)) {
            TbRc failed = proxyNodes.remove(txn, pair);
            if (!failed) failed = proxyNodes.remove(txn, {opposite, pair.other, id});
            if (failed) return failed;
        }
        // Checked for each side, because the next scan overwrites rc.
        if (rc) return rc;
    }
    return rc;
}

// The calls without a new name and with an empty address list delete what they find. Group rows
// are matched by node id, so the groups themselves stay, even when they lose their last member.
static AdmAnswer removeTraces(TmTxnDesc* txn, const Node& node)
{
    if (const AdmAnswer answer = followName(txn, node.name)) return answer;
    if (const AdmAnswer answer = admSetEmailAddrs(txn, nodeEmails, node.id, {})) return answer;
    if (const AdmAnswer answer = removeOwners(txn, node.id)) return answer;
    const AdmAnswer answer = pmRemoveNodeDomain(txn, node.id);
    if (answer && answer != admNoNode) return answer; // admNoNode: the node is in no domain
    TbRc rc = removeFromProxies(txn, node.id);
    if (!rc) rc = nodeGroups.removeIf(txn, [&node](const NodeGroup& row) { return row.node == node.id; });
    if (!rc) rc = csForgetNode(txn, node.id);
    return rc ? admAnswerOfTable(rc) : drmDeleteNodeMachAssoc(txn, node.id);
}

static AdmRc endInventory(const AdmCmdDesc& cmd, TmTxnDesc* txn, const Node& node)
{
    const ImRc rc = imDeleteNodeId(txn, node.id);
    if (rc == imNoNode) return RC_OK; // the node never stored anything
    return admReplyIm(
        cmd, rc,
        {{imHasFilespaces, ADM_NODE_HAS_DATA, RC_ISREFERENCED}, {imHasSets, ADM_NODE_HAS_DATA, RC_ISREFERENCED}},
        node.name);
}

static AdmRc removeOne(const AdmCmdDesc& cmd, AdmChange& change, const std::string& name)
{
    Node node;
    if (const AdmRc rc = admTakeNode(cmd, change, name, node)) return rc;
    if (const AdmRc rc = reserveNode(cmd, change, name)) return rc;
    // Comes before removeTraces, so a node that still has filespaces or sets is refused before its
    // other rows are deleted.
    if (const AdmRc rc = endInventory(cmd, change, node)) return rc;
    // Read before removeTraces deletes the rows that tie administrators to the node; the messages
    // below still need the names.
    const auto owners = admOwnersOnly(node.id);
    if (const AdmRc rc = admReply(cmd, removeTraces(change, node))) return rc;
    if (const AdmRc rc = admBitfileReply(cmd, bfRemoveNodeFromCollGrp(change, node.id))) return rc;
    change.tell(ADM_NODE_REMOVED, name);
    for (const auto& owner : owners) change.tell(ADM_NODE_OWNER_STAYS, owner->name, name);
    return admReply(cmd, admAnswerOfTable(nodes.remove(change, node)));
}

// Needs at least one name. Up to 10 are written in full; of 12 names the first 10 appear, followed
// by ", ... (12)", where the number is the total and not the rest.
static std::string listed(const std::vector<std::string>& names)
{
    constexpr std::size_t shown = 10;
    std::string text = names[0];
    for (std::size_t i = 1; i < std::min(names.size(), shown); i++) text += ", " + names[i];
    return names.size() > shown ? text + ", ... (" + std::to_string(names.size()) + ")" : text;
}

static AdmRc removeNode(AdmCmdDesc& cmd)
{
    return forNodes(cmd, [&cmd](const std::vector<std::string>& names) {
        // Asked once for all the names, and before admChange, so no change is open while the
        // answer is awaited.
        if (const AdmRc rc = admConfirm(cmd, ADM_NODE_REMOVE_CONF, listed(names))) return rc;
        return admChange(cmd, [&](AdmChange& change) {
            for (const std::string& name : names)
                if (const AdmRc rc = removeOne(cmd, change, name)) return rc;
            return RC_OK;
        });
    });
}

static const AdmCommands commands{
    {"RENAME NODE", renameNode}, {"REMOVE NODE", removeNode}, {"LOCK NODE", lockNode}, {"UNLOCK NODE", unlockNode}};
