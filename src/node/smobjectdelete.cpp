// Deletions of stored objects by their ids.
#include "accounts/accounts.h"
#include "inventory/imdelete.h"
#include "inventory/imgroups.h"
#include "kernel/bytes.h"
#include "node/node.h"
#include "output/outmsg.h"

// The caller picks the permission by a pointer to the member of Node, so one lookup serves
// archives and backups. A node that the directory does not have may delete nothing.
static bool mayDelete(const NodeSession& node, bool Node::*what)
{
    const auto entry = nodeDirectory.find(node.sess.nodeId);
    return entry && (*entry).*what;
}

// The deletion is only added to node.changes, so nodeOk means that it has been noted, not that the
// object is gone.
static int deleteArchive(NodeSession& node, std::uint64_t id)
{
    if (!mayDelete(node, &Node::mayDeleteArchives)) return nodeMayNotDelete;
    node.changes->add(ImArchiveDelete{id});
    return nodeOk;
}

static int doArchDel(NodeSession& node, const Verb& verb) { return deleteArchive(node, verb[vb::ArchDel::objId]); }

// Deletes a backup, or a group by its leader. Groups need no permission, so that clients can remove incomplete groups.
static int deleteBackup(NodeSession& node, std::uint64_t id)
{
    // The object is read before any permission is looked at, because both the check of its node
    // and the question about its group need what is stored with it.
    StoredObject object;
    if (const ImRc rc = imGetObject(*node.txn, id, object)) return nodeReasonOf(node, rc);
    if (object.node != node.sess.nodeId) return nodeNotAuthorized;
    const ImGroupMember leader{object.node, object.fs, id};
    // The group is looked up only if the node lacks the permission. Without it, the leader of a
    // peer group can still be deleted, and any other backup is refused.
    if (!mayDelete(node, &Node::mayDeleteBackups) && !imIsGroupLeader(*node.txn, leader, ImGroup::peer))
        return nodeMayNotDelete;
    node.changes->add(ImBackupDelete{id});
    return nodeOk;
}

static int doObjectDel(NodeSession& node, const Verb& verb)
{
    enum : std::uint8_t { archives = 10, backups = 11 }; // fixed: sent
    const std::uint64_t id = verb[vb::ObjectDel::objId];
    switch (verb[vb::ObjectDel::repository]) {
    case archives:
        return deleteArchive(node, id);
    case backups:
        return deleteBackup(node, id);
    default:
        return nodeRefuse(node, verb.name(), "repository", vb::ObjectDel::repository.offset);
    }
}

// ---- Volumes of another server -------------------------------------------------------------------------------------

static ImRc deleteVolume(const NodeSession& node, std::uint64_t id)
{
    StoredObject object;
    const ImRc rc = imGetObject(*node.txn, id, object);
    // An id that is not found is no error here. It is handled below like an object of another
    // node: a diagnostic, then imOk, so that the ids after it still get their turn.
    if (rc && rc != imNotFound) return rc;
    if (rc || object.node != node.sess.nodeId) {
        // The id is shown as its two halves of 32 bits: 0x0000000100000005 appears as 1.5.
        outDiagf(HERE, "Object %u.%u is not defined.", static_cast<unsigned>(id >> 32), static_cast<unsigned>(id));
        return imOk;
    }
    std::uint32_t deleted;
    // Unlike the two deletions above, this one takes effect in node.txn at once and does not go
    // through node.changes.
    return imDeleteObject(*node.txn, {.id = id}, deleted);
}

static int doVirtVolDel(NodeSession& node, const Verb& verb)
{
    if (node.sess.kind != SessionKind::serverNode) return nodeBadRequest;
    if (!mayDelete(node, &Node::mayDeleteArchives)) return nodeMayNotDelete;
    std::span<const std::byte> ids = verb[vb::VirtVolDel::objIds];
    // The ids lie one after the other, 8 bytes each, high byte first. A rest of less than 8 bytes
    // is ignored: 20 bytes give two ids. The first real error ends the loop.
    for (; ids.size() >= sizeof(std::uint64_t); ids = ids.subspan(sizeof(std::uint64_t)))
        if (const ImRc rc = deleteVolume(node, be64(ids.data()))) return nodeReasonOf(node, rc);
    return nodeOk;
}

static const NodeVerbs verbs{{VB_ArchDel, NodeRule::update, doArchDel},
                             {VB_ObjectDel, NodeRule::update, doObjectDel},
                             {VB_VirtVolDel, NodeRule::update, doVirtVolDel}};
