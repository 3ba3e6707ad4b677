// Queries of a file server's file systems and virtual filespaces, and of the nodes that an administrator may manage.
#include "node/fileservers.h"

#include "accounts/admin.h"
#include "accounts/node.h"
#include "command/names.h"
#include "inventory/imvfs.h"
#include "messages/node.h"
#include "messages/session.h"
#include "nas/images/nasfiler.h"
#include "output/outmsg.h"

std::string nodeSessionLabel(const NodeSession& session)
{
    return "Session " + std::to_string(session.sess.sessNum) + " for node " + session.sess.id + "(" +
           session.sess.platform + ")";
}

bool nodeIsOwner(const NodeSession& session, const std::string& name)
{
    const std::string& user = session.sess.userId;
    return name == session.sess.id || (!user.empty() && admAuthOwner(user, name) == admOk);
}

int nodeDemandOwner(const NodeSession& session, const std::string& name)
{
    if (nodeIsOwner(session, name)) return nodeOk;
    outMsgf(SESS_NOT_AUTHORIZED, session.sess.sessNum, session.sess.userId, name);
    return nodeMayNotDelete;
}

int nodeAskFiler(const NodeSession& session, const std::string& name, NasFiler& filer)
{
    MoverPointer mover;
    const NaRc missing = naObtainDmAttr(name, mover);
    if (missing == naNoMover) return nodeNoMover;
    if (missing) return nodeReasonOf(session, imInternal);
    const NdmpRc rc = nasAskFiler(mover, filer);
    if (!rc) return nodeOk;
    if (rc == ndmpNoMemory) return nodeNoMemory;
    ndmpTellOpen(nullptr, *mover, rc);
    return rc == ndmpBadLevel ? nodeFilerTooOld : nodeFilerAway;
}

static int sendSystem(NodeSession& session, const FilerFileSystem& system)
{
    using namespace vb::QryRemoteFSResp;
    VerbBuilder answer(VB_QryRemoteFSResp);
    answer.set(version, 1)
        .set(filespace, system.name)
        .set(fsType, system.type)
        .set(capacity, system.capacity)
        .set(occupancy, system.occupancy);
    return nodeSend(session, answer);
}

static int sendVirtual(NodeSession& session, const NasFiler& filer, const VirtualFilespace& vfs)
{
    FilerFileSystem shown;
    Filespace fs;
    if (const FilerFileSystem* const below = filer.find(vfs.fsName)) {
        shown = *below;
        shown.type += " (VFS)";
    }
    shown.name = vfs.name;
    ImRc rc = imGetFsId(*session.txn, vfs.node, vfs.name, fs.id);
    if (!rc) rc = imGetFsDefinition(*session.txn, vfs.node, fs.id, fs);
    if (!rc) shown.occupancy = fs.occupancy;
    return rc && rc != imNoFs ? nodeReasonOf(session, rc) : sendSystem(session, shown);
}

static int doQryRemoteFS(NodeSession& session, const Verb& verb)
{
    const std::string name(verb[vb::QryRemoteFS::node]);
    NasFiler filer;
    std::vector<VirtualFilespace> list;
    if (const int reason = nodeDemandOwner(session, name)) return reason;
    const std::optional<std::uint32_t> id = admGetNodeId(name);
    if (!id) return nodeReasonOf(session, imInternal);
    if (const ImRc rc = imGetVfsList(*session.txn, *id, {}, list)) return nodeReasonOf(session, rc);
    if (const int reason = nodeAskFiler(session, name, filer)) return reason;
    for (const FilerFileSystem& system : filer.systems) {
        const auto isSame = [&system](const VirtualFilespace& vfs) { return vfs.name == system.name; };
        if (std::none_of(list.begin(), list.end(), isSame)) {
            if (const int reason = sendSystem(session, system)) return reason;
            continue;
        }
        outMsgf(ADM_VFS_NAME_CONFLICT_WARN, nodeSessionLabel(session), system.name);
    }
    for (const VirtualFilespace& vfs : list)
        if (const int reason = sendVirtual(session, filer, vfs)) return reason;
    return nodeOk;
}

// Lists the nodes over which the session's administrator has an owner's rights.
static int doQryAuthNodes(NodeSession& session, const Verb& verb)
{
    using namespace vb::QryAuthNodesResp;
    static constexpr std::pair<std::uint8_t, NodeType> kinds[] = {
        {1, NodeType::nas}, {2, NodeType::client}, {3, NodeType::server}};
    std::optional<NodeType> wanted;
    for (const auto& [number, type] : kinds)
        if (number == verb[vb::QryAuthNodes::nodeKind]) wanted = type;
    int reason = nodeNotFound;
    admForEach(nodeDirectory, admNames(std::string("*")), [&](const Node& one) {
        if (wanted && one.type != *wanted) return true;
        if (session.sess.userId.empty() || admAuthOwner(session.sess.userId, one.name) != admOk) return true;
        VerbBuilder answer(VB_QryAuthNodesResp);
        answer.set(version, 1).set(vb::QryAuthNodesResp::node, one.name).set(platform, one.platform);
        reason = nodeSend(session, answer.set(domain, one.domain));
        return reason == nodeOk;
    });
    return reason;
}

static const NodeVerbs verbs{{VB_QryRemoteFS, NodeRule::query, doQryRemoteFS},
                             {VB_QryAuthNodes, NodeRule::query, doQryAuthNodes}};
