// Answers queries about proxy nodes, and stores the addresses where clients listen for work.
#include "accounts/clientacceptor.h"
#include "accounts/proxy.h"
#include "kernel/strings.h"
#include "node/nodesession.h"
#include "session/signon/smkind.h"

// ---- Proxy nodes ---------------------------------------------------------------------------------------------------

enum PartnerResult : std::uint16_t { // fixed: sent
    partnerFollows = 0,
    partnerFailed = 16,
    partnerNotAllowed = 21,
    partnerBadQuestion = 26,
};

static int sendPartner(NodeSession& session, const std::string& target, const std::string& agent)
{
    using namespace vb::PNQryResp;
    NodeAcceptor acceptor;
    acceptor.node = agent.empty() ? target : agent;
    if (admGetCadInfo(*session.txn, acceptor) != admOk) acceptor.method = NodeAcceptor::noMethod;
    VerbBuilder verb(VB_PNQryResp);
    verb.set(version, 1)
        .set(rc, partnerFollows)
        .set(vb::PNQryResp::node, target)
        .set(peerNode, agent)
        .set(hlAddress, acceptor.highAddress)
        .set(llAddress, acceptor.lowAddress)
        .set(commMethod, acceptor.method);
    return nodeSend(session, verb);
}

static int refuse(NodeSession& session, PartnerResult result)
{
    VerbBuilder verb(VB_PNQryResp);
    verb.set(vb::PNQryResp::version, 1).set(vb::PNQryResp::rc, result);
    return nodeSend(session, verb);
}

static int sendTargets(NodeSession& session)
{
    std::vector<std::string> names;
    if (admProxyPartners(*session.txn, ProxySide::agent, session.sess.nodeId, names) != admOk)
        return refuse(session, partnerFailed);
    for (const std::string& name : names)
        if (const int reason = sendPartner(session, name, {})) return reason;
    return nodeOk;
}

static int sendAgents(NodeSession& session, const std::string& name)
{
    const std::optional<std::uint32_t> target = admGetNodeId(name);
    bool mayAsk = target == session.sess.nodeId;
    if (target && !mayAsk && admCheckProxyNode(*session.txn, *target, session.sess.nodeId, mayAsk) != admOk)
        return refuse(session, partnerFailed);
    if (!mayAsk) return refuse(session, partnerNotAllowed);
    std::vector<std::string> agents;
    if (admProxyPartners(*session.txn, ProxySide::target, *target, agents) != admOk)
        return refuse(session, partnerFailed);
    agents.push_back(name);
    for (const std::string& agent : agents)
        if (const int reason = sendPartner(session, name, agent)) return reason;
    return nodeOk;
}

static int doPNQry(NodeSession& session, const Verb& verb)
{
    enum : std::uint8_t { allTargets = 0, agentsOfOne = 1 }; // fixed: sent
    switch (verb[vb::PNQry::queryType]) {
    case allTargets:
        return sendTargets(session);
    case agentsOfOne:
        return sendAgents(session, strUpper(verb[vb::PNQry::node]));
    default:
        return refuse(session, partnerBadQuestion);
    }
}

// ---- Addresses of client acceptors ---------------------------------------------------------------------------------

enum AcceptorResult : std::uint32_t { acceptorBadAddress = 500, acceptorLoopback = 501 }; // fixed: sent

static constexpr std::uint8_t overTcp = 1; // fixed: sent

// The address at which the client listens; empty: unknown.
static std::string addressOf(const SmSession& sess, const Verb& verb)
{
    const std::string_view told = verb[vb::RegCadInfo::hlAddress];
    if (!told.empty()) return std::string(told);
    const std::string method = strUpper(sess.methodName);
    const bool hasAddress = method == "SSL" || (method == "TCP/IP" && verb[vb::RegCadInfo::commMethod] == overTcp);
    return hasAddress ? sess.peer.address : "";
}

static std::uint32_t registerAcceptor(NodeSession& session, const Verb& verb) // an AcceptorResult or a NodeReason
{
    using namespace vb::RegCadInfo;
    const std::string_view told = verb[hlAddress];
    if (session.signOn.mayOnlyRead) return nodeNotAuthorized;
    if (told == "127.0.0.1" || told == "::1") return acceptorLoopback;
    NodeAcceptor acceptor;
    acceptor.node = session.sess.id;
    acceptor.highAddress = addressOf(session.sess, verb);
    acceptor.lowAddress = verb[llAddress];
    acceptor.method = verb[commMethod];
    if (acceptor.highAddress.empty()) return acceptorBadAddress;
    switch (admRegisterCad(*session.txn, acceptor)) {
    case admOk:
        return nodeOk;
    case admNoLogSpace:
        return nodeNoLogSpace;
    case admNoDbSpace:
        return nodeNoDbSpace;
    default:
        return nodeInternal;
    }
}

static int doRegisterCad(NodeSession& session, const Verb& verb)
{
    const std::uint32_t result = registerAcceptor(session, verb);
    VerbBuilder answer(VB_RegCadResp);
    answer.set(vb::RegCadResp::version, 1).set(vb::RegCadResp::rc, result);
    if (const int reason = nodeSend(session, answer)) return reason;
    return result < acceptorBadAddress ? static_cast<int>(result) : nodeInvalidVerb;
}

static const NodeVerbs verbs{
    {VB_PNQry, NodeRule::query, doPNQry},
    {VB_RegCadInfo, NodeRule::query, doRegisterCad},
};
