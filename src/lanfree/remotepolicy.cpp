// The policy domains that a storage agent gets from its server. An incomplete domain is not used: files could expire
// too early.
#include "lanfree/remote.h"

#include <unordered_map>

#include "accounts/settings.h"
#include "lanfree/dbsession.h"
#include "messages/lanfree.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "policy/pmverbs.h"
#include "session/verbs/verbs.h"

using namespace vb::PmLoadDomainResp;
using vb::PmLoadDomain::knownState;

static constexpr std::uint8_t end = 10;

static bool takeDefinitions(DbExchange& exchange, Policy& policy)
{
    bool isSound = true;
    while (const Verb verb = exchange.receiveMore()) {
        if (verb.code() == VB_PmLoadDomainResp) return isSound && verb[endOfData] == end && verb[rc] == 0;
        isSound = isSound && pmTakePolicy(exchange.session(), verb, policy);
    }
    return false;
}

static PolicyPointer receive(DbExchange& exchange, const Verb& begin)
{
    const auto policy = std::make_shared<Policy>();
    policy->id = begin[domainId];
    if (takeDefinitions(exchange, *policy)) return policy;
    outMsgf(DBCLIENT_PROTOCOL_FAILURE, exchange.session().request.server);
    return nullptr;
}

// ---- Policy in memory ----------------------------------------------------------------------------------------------

namespace
{
struct Known {
    PolicyPointer policy{};
    std::uint64_t state = 0; // the number that the server gives to this state of the domain
};
} // namespace
static PkMutex mutex{"policies of the server"};
static std::unordered_map<std::uint32_t, Known> known GUARDED_BY(mutex); // policies by node
static Known latest GUARDED_BY(mutex);                                   // the policy received last, for any node

static Known recall(std::uint32_t node)
{
    const Locked lock(mutex);
    const auto at = known.find(node);
    return at == known.end() ? latest : at->second;
}

static PolicyPointer keep(std::uint32_t node, const Known& now)
{
    const Locked lock(mutex);
    if (now.policy && now.state)
        known[node] = latest = now;
    else
        known.erase(node);
    return now.policy;
}

PolicyPointer lfLoadDomain(std::uint32_t node)
{
    const Known before = recall(node);
    VerbBuilder question(VB_PmLoadDomain);
    question.set(vb::PmLoadDomain::nodeId, node)
        .set(vb::PmLoadDomain::stAgentName, admGetServerName())
        .set(knownState, before.state);
    DbExchange exchange;
    const Verb begin = exchange.ask(question, VB_PmLoadDomainResp);
    if (!begin) return nullptr;
    if (begin[rc]) { // the node is gone, or its domain has no active set
        TRACE(DBNETDB, "smLoadDomain: Load Domain failed on DB Server, rc=%u\n", begin[rc]);
        return keep(node, {});
    }
    const std::uint64_t now = begin[state];
    if (begin[endOfData] == end) return keep(node, before);
    return keep(node, {receive(exchange, begin), now});
}
