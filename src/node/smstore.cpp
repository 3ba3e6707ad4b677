// Stores the data of an object while the client sends it.
#include "bitfile/bfagent.h"
#include "messages/admin.h"
#include "messages/node.h"
#include "messages/session.h"
#include "node/node.h"
#include "node/smagent.h"
#include "node/smmediamount.h"
#include "output/outmsg.h"
#include "session/data/smdata.h"
#include "session/signon/smkind.h"

// ---- Paths ---------------------------------------------------------------------------------------------------------

NodeDataPath nodeDataPathOf(const NodeSession& node, NodePath path)
{
    // The two rules come from the node's sign-on data, one for each direction, so a node may be
    // bound to one path for writing and to another for reading.
    const NodeOpen& rules = node.signOn.node;
    const auto way = static_cast<NodeDataPath>(path == NodePath::write ? rules.writePath : rules.readPath);
    // The `lanFree` rule binds only clients whose function map has `knowsDataPaths`. For others it
    // turns into `any`, and smIsPathAllowed then lets them through; `lan` and `any` come back
    // unchanged.
    return way == NodeDataPath::lanFree && !node.sess.funcMap.has(knowsDataPaths) ? NodeDataPath::any : way;
}

bool smIsPathAllowed(const NodeSession& node, NodePath path)
{
    // Only `lanFree` forbids data to pass through this server. `lan` is allowed here as well,
    // because it rules out the agent (see storeByAgent) and not the server.
    if (nodeDataPathOf(node, path) != NodeDataPath::lanFree) return true;
    outMsgf(SESS_PATH_NOT_ALLOWED, static_cast<int>(node.sess.sessNum), node.sess.id,
            path == NodePath::write ? RESP_WRITE_OP : RESP_READ_OP, RESP_SERVER_ROLE);
    return false;
}

// ---- Answers -------------------------------------------------------------------------------------------------------

// The reason for a result that a storage pool has caused. None: the result has another cause.
static std::optional<int> reasonOfPool(const NodeSession& node, BfRc rc, std::string_view pool)
{
    struct Answer {
        BfRc rc;
        int reason;
        Message<Int, Text, Text, Text> message;
    };
    // Two results share `nodeNotWritable`, so the client cannot tell them apart; the message does.
    // A missing pool, for example, gives `nodeNotWritable` with SESS_TXN_FAILED_NO_STGPOOL.
    static constexpr Answer answers[] = {
        {bfNoSpace, nodeNoSpace, SESS_TXN_FAILED_NO_STORAGE},
        {bfTooLarge, nodeTooLarge, SESS_TXN_FAILED_EXCLUDED},
        {bfNotWritable, nodeNotWritable, SESS_TXN_FAILED_NOT_WRITABLE},
        {bfNoPool, nodeNotWritable, SESS_TXN_FAILED_NO_STGPOOL},
        {bfCopyFailed, nodeNoCopy, SESS_TXN_FAILED_COPY_CONT_NO},
    };
    const auto* const answer =
        std::find_if(std::begin(answers), std::end(answers), [rc](const Answer& one) { return one.rc == rc; });
    if (answer == std::end(answers)) return {};
    // A failed copy concerns another pool than the caller's, so its name is taken from the storage
    // session. That session is dereferenced unchecked: nodeStorage must have made it before a
    // `bfCopyFailed` gets here.
    const std::string named(rc == bfCopyFailed ? bfFailedCopyPool(*node.storage) : pool);
    outMsgf(answer->message, static_cast<int>(node.sess.sessNum), node.sess.id, node.sess.platform, named);
    return answer->reason;
}

int nodeStoreReason(NodeSession& node, BfRc rc, std::string_view pool)
{
    // Rows without a message give the client a reason without naming a text of their own. Results
    // that a pool has caused do not belong here, because reasonOfPool is asked first and needs the
    // pool's name.
    static constexpr NodeAnswer answers[] = {
        {bfOk, nodeOk},
        {bfWriteFailed, nodeWriteFailed, SESS_TXN_FAILED_OUTPUT_ERROR},
        {bfCancelled, nodeWriteFailed, SESS_TXN_FAILED_INTERRUPT},
        {bfLockConflict, nodeWriteFailed},
        {bfNoData, nodeNoData},
        {bfUnavailable, nodeUnavailable, SESS_TXN_FAILED_MEDIA},
        {bfNoDrive, nodeUnavailable, SESS_TXN_FAILED_MP_NOT_AVAILABLE},
        {bfNoMemory, nodeNoMemory, SESS_TXN_FAILED_NO_MEMORY},
        {bfNoThread, nodeInternal, SESS_TXN_FAILED_NO_THREAD},
        {bfNoLogSpace, nodeNoLogSpace, SESS_TXN_FAILED_NO_LOG_SPACE},
        {bfNoDbSpace, nodeNoDbSpace, SESS_TXN_FAILED_NO_DB_SPACE},
        {bfAborted, nodeWriteFailed, ADM_SESS_ABORTED}, // waiting for a volume would be a deadlock
    };
    if (rc == bfNoMountPoint) {
        nodeTell(node, SESS_MP_LIMIT);
        // Clients with `canUserId` get a reason of their own for the mount limit, the others the
        // general one for a missing mount point.
        return node.sess.funcMap.has(canUserId) ? nodeMountLimit : nodeNoMountPoint;
    }
    if (const auto reason = reasonOfPool(node, rc, pool)) return *reason;
    return nodeReasonIn(node, answers, rc, SESS_TXN_FAILED_INTERNAL_ERROR);
}

// ---- Data ----------------------------------------------------------------------------------------------------------

BfSession& nodeStorage(NodeSession& node)
{
    // Made at the first call and then kept in the session, so that later calls work on the same
    // storage session.
    if (!node.storage) node.storage = std::make_unique<BfSession>();
    return *node.storage;
}

// Has the storage agent store the object. None: this server must store it.
static std::optional<int> storeByAgent(NodeSession& node, const BfNewObject& object, std::span<const std::byte> header)
{
    BfAgent* const agent = node.signOn.agent.get();
    if (!agent || nodeDataPathOf(node, NodePath::write) == NodeDataPath::lan) return {};
    bool isTaken;
    const std::optional<BfRc> rc = bfCreateByAgent(nodeStorage(node), *node.txn, object, header, *agent, isTaken);
    // What the agent has not taken is still to be fetched from the client. The flag tells `begin`
    // in nodeCreateBitfile whether it has to start the reception.
    node.awaitsData = !isTaken;
    if (!rc) return {};
    return *rc == bfSourceFailed ? int{nodeSessionLost} : nodeStoreReason(node, *rc, object.pool);
}

int nodeCreateBitfile(NodeSession& node, const BfNewObject& object, std::span<const std::byte> header)
{
    node.pool = object.pool;
    BfNewObject whole = object;
    // The header is stored in front of the data and counts as part of the object: 1000 bytes with
    // a header of 48 make a size of 1048. The caller's object stays as it was.
    whole.size += header.size();
    if (const std::optional<int> reason = storeByAgent(node, whole, header)) return *reason;
    // Asked only after the agent has left the object to this server, since a `lanFree` node may
    // still store through its agent.
    if (!smIsPathAllowed(node, NodePath::write)) return nodePathNotAllowed;
    // An agent keeps its volume for the next objects, unless this server waits for a drive.
    const auto begin = [&](bool waits) {
        // The flag is cleared as it is read, so the reception begins once, whether the wait for
        // media or the first read of data comes here first. Later calls return 0.
        if (!std::exchange(node.awaitsData, false)) return 0;
        if (node.signOn.agent && smReportAgentOperation(node.sess, AgentOp::byServer, waits)) return -1;
        return smBeginDataRecv(node.sess, header);
    };
    const NodeMediaWait wait([&](const Media&) { return begin(true) ? pvrCancelled : pvrOk; });
    const BfRc rc = bfCreate(nodeStorage(node), *node.txn, whole, [&](auto buffer, std::size_t& received) {
        return begin(false) ? -1 : smRecvNextData(node.sess, buffer, received);
    });
    // Neither table of nodeStoreReason has a row for `bfSourceFailed`, so it is dealt with before:
    // an ended session is lost, a living one means that the client broke off.
    if (rc == bfSourceFailed) return smHasEnded(node.sess) ? nodeSessionLost : nodeByClient;
    return nodeStoreReason(node, rc, object.pool);
}
