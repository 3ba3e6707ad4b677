// Policy from the server. Each time a domain is opened it comes anew, as a whole: with a part of it, files would be
// kept for less time than they should.
#include "lanfree/smpolicy.h"

#include "command/admsettings.h"
#include "lanfree/dbsession.h"
#include "messages/lanfree.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "policy/pmverbs.h"
#include "session/verbs/verbs.h"

using namespace vb::PmLoadDomainResp;

// What lies between the first and the last answer.
static bool takeDefinitions(DbExchange& exchange, Policy& policy)
{
    constexpr std::uint8_t end = 10;
    bool isSound = true;
    while (const Verb verb = exchange.receiveMore()) {
        if (verb.code() == VB_PmLoadDomainResp) return isSound && verb[endOfData] == end && verb[rc] == 0;
        isSound = isSound && pmTakePolicy(exchange.session(), verb, policy);
    }
    return false; // the session is lost
}

static PolicyPointer smLoadDomain(std::uint32_t node)
{
    VerbBuilder question(VB_PmLoadDomain);
    question.set(vb::PmLoadDomain::nodeId, node).set(vb::PmLoadDomain::stAgentName, admGetServerName());
    DbExchange exchange;
    const Verb begin = exchange.ask(question, VB_PmLoadDomainResp);
    if (!begin) return nullptr;
    if (begin[rc]) { // the node is gone, or its domain has no active set
        TRACE(DBNETDB, "smLoadDomain: Load Domain failed on DB Server, rc=%u\n", begin[rc]);
        return nullptr;
    }
    const auto policy = std::make_shared<Policy>();
    policy->id = begin[domainId];
    if (takeDefinitions(exchange, *policy)) return policy;
    outMsgf(DBCLIENT_PROTOCOL_FAILURE, exchange.session().request.server);
    return nullptr;
}

void smUseServersPolicy(bool isUsed) { pmSetSource(isUsed ? smLoadDomain : nullptr); }
