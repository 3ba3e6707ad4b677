// Stores the data of an object while the client sends it.
#include "bitfile/bfagent.h"
#include "messages/admin.h"
#include "messages/node.h"
#include "messages/session.h"
#include "node/agent.h"
#include "node/mediamount.h"
#include "node/nodesession.h"
#include "output/outmsg.h"
#include "session/data/smdata.h"
#include "session/signon/smkind.h"

// ---- Paths ---------------------------------------------------------------------------------------------------------

NodeDataPath nodeDataPathOf(const NodeSession& session, NodePath path)
{
    // Reading and writing have separate rules, both taken from what was settled for the node at
    // sign-on.
    const NodeOpen& rules = session.signOn.node;
    const auto way = static_cast<NodeDataPath>(path == NodePath::write ? rules.writePath : rules.readPath);
    // A client without `knowsDataPaths` is not held to `lanFree`: its rule reads as `any`, so
    // nodeIsPathAllowed does not refuse it. The other values are returned as they are set.
    return way == NodeDataPath::lanFree && !session.sess.funcMap.has(knowsDataPaths) ? NodeDataPath::any : way;
}

bool nodeIsPathAllowed(const NodeSession& session, NodePath path)
{
    // `any` and `lan` both let data through this server. With `lanFree` the refusal is logged
    // together with the operation concerned.
    if (nodeDataPathOf(session, path) != NodeDataPath::lanFree) return true;
    outMsgf(SESS_PATH_NOT_ALLOWED, session.sess.sessNum, session.sess.id,
            path == NodePath::write ? RESP_WRITE_OP : RESP_READ_OP, RESP_SERVER_ROLE);
    return false;
}

// ---- Answers -------------------------------------------------------------------------------------------------------

// The reason for a result that a storage pool has caused. None: the result has another cause.
static std::optional<int> reasonOfPool(const NodeSession& session, BfRc rc, std::string_view pool)
{
    struct Answer {
        BfRc rc;
        int reason;
        Message<Int, Text, Text, Text> message;
    };
    // Each row pairs the reason for the client with the message for the log. `bfNotWritable` and
    // `bfNoPool` give the same reason and differ only in the message.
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
    // The caller knows the pool it wanted to store in, but not the copy pool that failed; the
    // storage session does. It must exist by then, as it is dereferenced without a test.
    const std::string named(rc == bfCopyFailed ? bfFailedCopyPool(*session.storage) : pool);
    outMsgf(answer->message, session.sess.sessNum, session.sess.id, session.sess.platform, named);
    return answer->reason;
}

// Tries three sources in turn: the mount limit, the results caused by a pool, then the general
// table. A result found in none of them is passed on with the message for an internal error.
int nodeStoreReason(NodeSession& session, BfRc rc, std::string_view pool)
{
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
        nodeTell(session, SESS_MP_LIMIT);
        // The reason depends on the client: one with `canUserId` is told of the limit itself,
        // another only that it has no mount point.
        return session.sess.funcMap.has(canUserId) ? nodeMountLimit : nodeNoMountPoint;
    }
    if (const auto reason = reasonOfPool(session, rc, pool)) return *reason;
    return nodeReasonIn(session, answers, rc, SESS_TXN_FAILED_INTERNAL_ERROR);
}

// ---- Data ----------------------------------------------------------------------------------------------------------

BfSession& nodeStorage(NodeSession& session)
{
    // Created when first needed, so a session that stores and reads nothing has none. Later calls
    // return the same one.
    if (!session.storage) session.storage = std::make_unique<BfSession>();
    return *session.storage;
}

// Has the storage agent store the object. None: this server must store it.
static std::optional<int> storeByAgent(NodeSession& session, const BfNewObject& object,
                                       std::span<const std::byte> header)
{
    BfAgent* const agent = session.signOn.agent.get();
    // Without an agent, or with the path bound to `lan`, the object is left to this server, and
    // `awaitsData` keeps the value it had.
    if (!agent || nodeDataPathOf(session, NodePath::write) == NodeDataPath::lan) return {};
    bool isTaken;
    const std::optional<BfRc> rc = bfCreateByAgent(nodeStorage(session), *session.txn, object, header, *agent, isTaken);
    // Must be set even if the agent declines, because nodeCreateBitfile then goes on here and
    // `begin` reads the flag to know whether the client's data has yet to be requested.
    session.awaitsData = !isTaken;
    if (!rc) return {};
    // On the agent's way a failed source always counts as a lost session; nodeCreateBitfile makes
    // a finer distinction for its own reception.
    return *rc == bfSourceFailed ? int{nodeSessionLost} : nodeStoreReason(session, *rc, object.pool);
}

int nodeCreateBitfile(NodeSession& session, const BfNewObject& object, std::span<const std::byte> header)
{
    session.pool = object.pool;
    BfNewObject whole = object;
    // Agent and server both get the size with the header, since it is stored with the data: 500
    // bytes and a header of 20 count as 520.
    whole.size += header.size();
    if (const std::optional<int> reason = storeByAgent(session, whole, header)) return *reason;
    // Stands after the attempt with the agent: for a `lanFree` node that is the permitted way, and
    // just the fallback to this server is refused.
    if (!nodeIsPathAllowed(session, NodePath::write)) return nodePathNotAllowed;
    // An agent keeps its volume for the next objects, unless this server waits for a drive.
    const auto begin = [&](bool waits) {
        // Reading the flag also clears it. The wait for media and the reader of data both call
        // this, in an order that is not known beforehand, and the reception must not begin twice.
        if (!std::exchange(session.awaitsData, false)) return 0;
        // The agent has to hear that the server takes over before the reception begins. If that
        // fails, -1 stops the operation.
        if (session.signOn.agent && nodeReportAgentOperation(session.sess, AgentOp::byServer, waits)) return -1;
        return smBeginDataRecv(session.sess, header);
    };
    // Lives until the function returns, and so covers all of bfCreate. A wait for media can come
    // before the first read, which is why the reception is begun here too, with `waits` set.
    const NodeMediaWait wait([&](const Media&) { return begin(true) ? pvrCancelled : pvrOk; });
    const BfRc rc = bfCreate(nodeStorage(session), *session.txn, whole, [&](auto buffer, std::size_t& received) {
        return begin(false) ? -1 : smRecvNextData(session.sess, buffer, received);
    });
    // Decided here because nodeStoreReason does not know this result. If the session still lives,
    // the client itself gave up the object.
    if (rc == bfSourceFailed) return smHasEnded(session.sess) ? nodeSessionLost : nodeByClient;
    return nodeStoreReason(session, rc, object.pool);
}
