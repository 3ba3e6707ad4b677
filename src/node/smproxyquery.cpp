// Answers queries about proxy nodes, and stores the addresses where clients listen for work.
#include "accounts/accounts.h"
#include "accounts/clientacceptor.h"
#include "accounts/proxy.h"
#include "kernel/strings.h"
#include "node/node.h"
#include "session/signon/smkind.h"

// ---- Proxy nodes ---------------------------------------------------------------------------------------------------

enum PartnerResult : std::uint16_t { // fixed: sent
    partnerFollows = 0,
    partnerFailed = 16,
    partnerNotAllowed = 21,
    partnerBadQuestion = 26,
};

static int sendPartner(NodeSession& node, const std::string& target, const std::string& agent)
{
    using namespace vb::PNQryResp;
    NodeAcceptor acceptor;
    // The address sent is that of the node that would do the work: the agent if one is named,
    // otherwise the target itself.
    acceptor.node = agent.empty() ? target : agent;
    // A node without a known acceptor is still reported, with noMethod in place of an address, so
    // a failed lookup does not shorten the list.
    if (admGetCadInfo(*node.txn, acceptor) != admOk) acceptor.method = NodeAcceptor::noMethod;
    VerbBuilder verb(VB_PNQryResp);
    verb.set(version, 1)
        .set(rc, partnerFollows)
        .set(vb::PNQryResp::node, target)
        .set(peerNode, agent)
        .set(hlAddress, acceptor.highAddress)
        .set(llAddress, acceptor.lowAddress)
        .set(commMethod, acceptor.method);
    return nodeSend(node, verb);
}

// A refusal is an ordinary answer with nothing but the version and the result. What is returned is
// how the sending went, so the verb counts as done once the client has been told.
static int refuse(NodeSession& node, PartnerResult result)
{
    VerbBuilder verb(VB_PNQryResp);
    verb.set(vb::PNQryResp::version, 1).set(vb::PNQryResp::rc, result);
    return nodeSend(node, verb);
}

static int sendTargets(NodeSession& node)
{
    std::vector<std::string> names;
    // Asks for the nodes on whose behalf this one may act. If there are none, no verb is sent and
    // the result is nodeOk.
    if (admProxyPartners(*node.txn, ProxySide::agent, node.sess.nodeId, names) != admOk)
        return refuse(node, partnerFailed);
    for (const std::string& name : names)
        if (const int reason = sendPartner(node, name, {})) return reason;
    return nodeOk;
}

static int sendAgents(NodeSession& node, const std::string& name)
{
    const std::optional<std::uint32_t> target = admGetNodeId(name);
    // An unknown name leaves target empty, which equals no node id, so it ends as
    // partnerNotAllowed just like a node that may not be asked about. A node may always ask about
    // itself, without a lookup of proxy rights.
    bool mayAsk = target == node.sess.nodeId;
    if (target && !mayAsk && admCheckProxyNode(*node.txn, *target, node.sess.nodeId, mayAsk) != admOk)
        return refuse(node, partnerFailed);
    if (!mayAsk) return refuse(node, partnerNotAllowed);
    std::vector<std::string> agents;
    if (admProxyPartners(*node.txn, ProxySide::target, *target, agents) != admOk) return refuse(node, partnerFailed);
    // The target joins the list as the last of its own agents, so at least one answer follows even
    // if no proxy has been granted.
    agents.push_back(name);
    for (const std::string& agent : agents)
        if (const int reason = sendPartner(node, name, agent)) return reason;
    return nodeOk;
}

static int doPNQry(NodeSession& node, const Verb& verb)
{
    enum : std::uint8_t { allTargets = 0, agentsOfOne = 1 }; // fixed: sent
    switch (verb[vb::PNQry::queryType]) {
    case allTargets:
        return sendTargets(node);
    case agentsOfOne:
        return sendAgents(node, strUpper(verb[vb::PNQry::node]));
    default:
        return refuse(node, partnerBadQuestion);
    }
}

// ---- Addresses of client acceptors ---------------------------------------------------------------------------------

enum AcceptorResult : std::uint32_t { acceptorBadAddress = 500, acceptorLoopback = 501 }; // fixed: sent

static constexpr std::uint8_t overTcp = 1; // fixed: sent

// The address at which the client listens; empty: unknown.
static std::string addressOf(const SmSession& sess, const Verb& verb)
{
    // What the client tells comes first; the address of its connection is only a substitute.
    const std::string_view told = verb[vb::RegCadInfo::hlAddress];
    if (!told.empty()) return std::string(told);
    const std::string method = strUpper(sess.methodName);
    // The peer address is of use only if the session itself came over the network: always with
    // SSL, but with TCP/IP only if the client also registers that method.
    const bool hasAddress = method == "SSL" || (method == "TCP/IP" && verb[vb::RegCadInfo::commMethod] == overTcp);
    return hasAddress ? sess.peer.address : "";
}

static std::uint32_t registerAcceptor(NodeSession& node, const Verb& verb) // an AcceptorResult or a NodeReason
{
    using namespace vb::RegCadInfo;
    const std::string_view told = verb[hlAddress];
    if (node.signOn.mayOnlyRead) return nodeNotAuthorized;
    // Seen from here, a loopback address would lead back to this server's own machine and not to
    // the client.
    if (told == "127.0.0.1" || told == "::1") return acceptorLoopback;
    NodeAcceptor acceptor;
    acceptor.node = node.sess.id;
    acceptor.highAddress = addressOf(node.sess, verb);
    acceptor.lowAddress = verb[llAddress];
    acceptor.method = verb[commMethod];
    // Neither the client nor the session has given an address, so there is nothing to store.
    if (acceptor.highAddress.empty()) return acceptorBadAddress;
    switch (admRegisterCad(*node.txn, acceptor)) {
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

static int doRegisterCad(NodeSession& node, const Verb& verb)
{
    const std::uint32_t result = registerAcceptor(node, verb);
    VerbBuilder answer(VB_RegCadResp);
    answer.set(vb::RegCadResp::version, 1).set(vb::RegCadResp::rc, result);
    if (const int reason = nodeSend(node, answer)) return reason;
    // One number carries both kinds of result, which works because reasons lie below 500. Those
    // are returned as they are; 500 and 501 are known to the client alone, which has just received
    // them, and become nodeInvalidVerb for the session. If the answer could not be sent, that
    // reason has already won.
    return result < acceptorBadAddress ? static_cast<int>(result) : nodeInvalidVerb;
}

static const NodeVerbs verbs{
    {VB_PNQry, NodeRule::query, doPNQry},
    {VB_RegCadInfo, NodeRule::query, doRegisterCad},
};
