#include "node/proxynode.h"

#include "accounts/proxy.h"
#include "kernel/strings.h"
#include "messages/session.h"
#include "node/summary.h"
#include "output/outmsg.h"
#include "session/signon/smkind.h"
#include "session/smaffinity.h"
#include "session/smmounts.h"

struct NodeProxy { // the values of the session's own node, while the session works for another one
    std::string id{}, signedOnAs{};
    std::uint32_t nodeId = 0, txnGroupMax = 0;
    int maxMountPoints = 0;
    std::uint16_t affinityId = 0;
    ClientReports reports{};
    ObjectCounts backup{}, archive{}, spaceManaged{};
    std::uint64_t bytesSent = 0, bytesReceived = 0, idleWaitMs = 0, commWaitMs = 0;
    CrcMode crcMode = CrcMode::undecided;
    NodeOpen open{};
};

// ---- The change ----------------------------------------------------------------------------------------------------

static void exchange(std::atomic<std::uint64_t>& count, std::uint64_t& other) { other = count.exchange(other); }

static void changeNode(NodeSession& session)
{
    SmSession& sess = session.sess;
    NodeProxy& other = *session.proxy;
    std::swap(session.signOn.node, other.open);
    std::swap(sess.nodeId, other.nodeId);
    std::swap(sess.txnGroupMax, other.txnGroupMax);
    std::swap(sess.maxMountPoints, other.maxMountPoints);
    std::swap(sess.affinityId, other.affinityId);
    std::swap(sess.reports, other.reports);
    exchange(sess.bytesSent, other.bytesSent);
    exchange(sess.bytesReceived, other.bytesReceived);
    exchange(sess.idleWaitMs, other.idleWaitMs);
    exchange(sess.commWaitMs, other.commWaitMs);
    other.crcMode = sess.crcMode.exchange(other.crcMode);
    const Locked locked(sess.mutex);
    std::swap(sess.id, other.id);
    std::swap(sess.signedOnAs, other.signedOnAs);
    std::swap(sess.backup, other.backup);
    std::swap(sess.archive, other.archive);
    std::swap(sess.spaceManaged, other.spaceManaged);
}

// ---- Begin ---------------------------------------------------------------------------------------------------------

enum ProxyResult : std::uint16_t { // fixed: sent
    proxyDone = 0,
    proxyNoMemory = 1,
    proxyIsItself = 4,
    proxyLocked = 9,
    proxyFailed = 16,
    proxyNotAllowed = 21,
};

static ProxyResult resultOf(AdmAnswer answer)
{
    switch (answer) {
    case admOk:
        return proxyDone;
    case admNoNode:
        return proxyNotAllowed; // the same answer as for existing nodes, which hides node names
    case admNoMemory:
        return proxyNoMemory;
    case admNodeLocked:
    case admLockConflict:
        return proxyLocked;
    default:
        return proxyFailed;
    }
}

static ProxyResult mayWorkFor(const SmSession& sess, const std::string& target)
{
    if (target == sess.id) return proxyIsItself;
    const std::optional<std::uint32_t> id = admGetNodeId(target);
    if (!id) return proxyNotAllowed;
    bool mayAct = false;
    const TmTxn txn(HERE);
    const AdmAnswer answer = admCheckProxyNode(txn, *id, sess.nodeId, mayAct);
    return answer || mayAct ? resultOf(answer) : proxyNotAllowed;
}

static ProxyResult begin(NodeSession& session, const std::string& target, std::uint16_t cluster)
{
    SmSession& sess = session.sess;
    if (const ProxyResult result = mayWorkFor(sess, target)) return result;
    const auto proxy = std::make_shared<NodeProxy>();
    NodeOpen& open = proxy->open;
    if (const AdmAnswer answer = admOpenNode(target, sess.platform, sess.sessNum, open)) return resultOf(answer);
    smForget(open.password);
    proxy->id = target;
    proxy->signedOnAs = sess.id;
    proxy->nodeId = open.id;
    proxy->txnGroupMax = open.txnGroupMax;
    proxy->maxMountPoints = open.maxMountPoints;
    proxy->affinityId = cluster;
    proxy->crcMode = sess.crcMode;
    const PolicyPointer policy = pmOpenDomain(open.id);

    session.proxy = proxy;
    changeNode(session);
    if (policy && smAdmitClient(sess, session.signOn.node) == signOnAccepted) {
        session.storage.reset();
        session.policy = policy;
        if (nodeJoinRun(sess) != TermReason::none) sess.affinityId = 0;
        return proxyDone;
    }
    changeNode(session);
    session.proxy.reset();
    admCloseNode(target, sess.sessNum);
    return policy ? proxyNotAllowed : proxyFailed;
}

static int doPNBegin(NodeSession& session, const Verb& verb)
{
    SmSession& sess = session.sess;
    if (session.proxy) return nodeRefuse(session, verb);
    const std::string target = strUpper(verb[vb::PNBegin::node]);
    const ProxyResult result = begin(session, target, verb[vb::PNBegin::affinityId]);
    const int number = static_cast<int>(sess.sessNum);
    if (result)
        outMsgf(SESS_PROXY_REFUSED, number, sess.id, target);
    else
        outMsgf(SESS_PROXY_STARTED, number, sess.signedOnAs, target);
    const NodeOpen* const open = result ? nullptr : &session.signOn.node;
    if (!smSendProxyResp(sess, {ProxyOp::begin, result, target}, open)) return nodeSessionLost;
    if (open && sess.agentName.empty())
        sess.crcMode = static_cast<CrcMode>(open->validateProtocol); // the client learns the mode from this answer
    return nodeOk;
}

// ---- End -----------------------------------------------------------------------------------------------------------

void nodeEndProxy(NodeSession& session)
{
    if (!session.proxy) return;
    SmSession& sess = session.sess;
    const std::string target = sess.id;
    outMsgf(SESS_PROXY_ENDED, sess.sessNum, sess.signedOnAs, target);
    session.storage.reset();
    smRemoveSessMountCount(sess);
    nodeWriteSessionSummary(sess);
    smLeaveAffinityCluster(sess);
    changeNode(session);
    session.proxy.reset();
    admCloseNode(target, sess.sessNum);
    session.policy = pmOpenDomain(sess.nodeId);
}

static int doPNEnd(NodeSession& session, const Verb& verb)
{
    SmSession& sess = session.sess;
    if (!session.proxy) return nodeRefuse(session, verb);
    if (!smSendProxyResp(sess, {ProxyOp::end, proxyDone, sess.id}, &session.signOn.node) || !smFlushVerb(sess))
        return nodeSessionLost;
    nodeEndProxy(session);
    return nodeOk;
}

static const NodeVerbs verbs{
    {VB_PNBegin, NodeRule::idle, doPNBegin, VB_PNOpResp},
    {VB_PNEnd, NodeRule::idle, doPNEnd, VB_PNOpResp},
};
