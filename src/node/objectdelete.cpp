// Deletions of stored objects by their ids.
#include "accounts/accounts.h"
#include "inventory/imdelete.h"
#include "inventory/imgroups.h"
#include "kernel/bytes.h"
#include "node/nodesession.h"
#include "output/outmsg.h"

// Handles the verbs by which a client deletes archives and backups by id, and by which another
// server deletes its volumes. Client deletions are checked and added to the session's list of
// changes, while volumes are deleted directly in the session's transaction. The rights come from
// the node's directory entry, and a node without one has none.
static bool mayDelete(const NodeSession& session, bool Node::*what)
{
    const auto entry = nodeDirectory.find(session.sess.nodeId);
    return entry && (*entry).*what;
}

static int deleteArchive(NodeSession& session, std::uint64_t id)
{
    if (!mayDelete(session, &Node::mayDeleteArchives)) return nodeMayNotDelete;
    session.changes->add(ImArchiveDelete{id});
    return nodeOk;
}

static int doArchDel(NodeSession& session, const Verb& verb)
{
    return deleteArchive(session, verb[vb::ArchDel::objId]);
}

// Deletes a backup, or a group by its leader. Groups need no permission, so that clients can remove incomplete groups.
static int deleteBackup(NodeSession& session, std::uint64_t id)
{
    StoredObject object;
    if (const ImRc rc = imGetObject(*session.txn, id, object)) return nodeReasonOf(session, rc);
    // Tested before any right: even a node that may delete backups reaches only its own.
    if (object.node != session.sess.nodeId) return nodeNotAuthorized;
    const ImGroupMember leader{object.node, object.fs, id};
    // The group lookup runs only for nodes without the right; leading a peer group is then enough.
    if (!mayDelete(session, &Node::mayDeleteBackups) && !imIsGroupLeader(*session.txn, leader, ImGroup::peer))
        return nodeMayNotDelete;
    session.changes->add(ImBackupDelete{id});
    return nodeOk;
}

static int doObjectDel(NodeSession& session, const Verb& verb)
{
    enum : std::uint8_t { archives = 10, backups = 11 }; // fixed: sent
    const std::uint64_t id = verb[vb::ObjectDel::objId];
    switch (verb[vb::ObjectDel::repository]) {
    case archives:
        return deleteArchive(session, id);
    case backups:
        return deleteBackup(session, id);
    default:
        return nodeRefuse(session, verb.name(), "repository", vb::ObjectDel::repository.offset);
    }
}

// ---- Volumes of another server -------------------------------------------------------------------------------------

static ImRc deleteVolume(const NodeSession& session, std::uint64_t id)
{
    StoredObject object;
    const ImRc rc = imGetObject(*session.txn, id, object);
    if (rc && rc != imNotFound) return rc;
    // An object of another node is treated like a missing one, so the sender cannot tell them
    // apart and the rest of its list is still handled.
    if (rc || object.node != session.sess.nodeId) {
        // The id is shown as its upper and lower 32 bits: 4294967301 appears as 1.5.
        outDiagf(HERE, "Object %u.%u is not defined.", static_cast<unsigned>(id >> 32), static_cast<unsigned>(id));
        return imOk;
    }
    std::uint32_t deleted;
    return imDeleteObject(*session.txn, {.id = id}, deleted);
}

static int doVirtVolDel(NodeSession& session, const Verb& verb)
{
    if (session.sess.kind != SessionKind::serverNode) return nodeBadRequest;
    if (!mayDelete(session, &Node::mayDeleteArchives)) return nodeMayNotDelete;
    std::span<const std::byte> ids = verb[vb::VirtVolDel::objIds];
    // Takes 8 bytes per id and ignores a shorter rest: 20 bytes give two ids. An empty list
    // succeeds, and the first failure ends the loop.
    for (; ids.size() >= sizeof(std::uint64_t); ids = ids.subspan(sizeof(std::uint64_t)))
        if (const ImRc rc = deleteVolume(session, be64(ids.data()))) return nodeReasonOf(session, rc);
    return nodeOk;
}

static const NodeVerbs verbs{{VB_ArchDel, NodeRule::update, doArchDel},
                             {VB_ObjectDel, NodeRule::update, doObjectDel},
                             {VB_VirtVolDel, NodeRule::update, doVirtVolDel}};
