// Sends a policy domain to a storage agent, unless the agent already has the domain's present state.
#include "peers/policyload.h"

#include "platform/clock.h"
#include "policy/pmverbs.h"
#include "session/verbs/verbs.h"

static std::uint64_t stateOf(const Policy& policy)
{
    static const std::uint64_t run = static_cast<std::uint64_t>(clockMilliseconds()) << 20;
    return run + policy.id; // `run` differs after each start of the server, since the ids then begin again
}

static bool answer(SmSession& sess, const Verb& question, const PolicyPointer& policy, bool isEnd)
{
    enum : std::uint32_t { loaded = 0, noDomain = 10 };
    constexpr std::uint8_t ascii = 21, end = 10;
    using namespace vb::PmLoadDomainResp;
    VerbBuilder verb(VB_PmLoadDomainResp);
    verb.set(txnIndex, question[vb::PmLoadDomain::txnIndex])
        .set(nodeId, question[vb::PmLoadDomain::nodeId])
        .set(domainId, policy ? policy->id : 0)
        .set(rc, policy ? loaded : noDomain)
        .set(charset, ascii)
        .set(endOfData, isEnd ? end : std::uint8_t{0})
        .set(state, policy ? stateOf(*policy) : 0);
    return smSendVerb(sess, verb);
}

bool doLoadDomain(SmSession& sess, const Verb& question)
{
    const PolicyPointer policy = pmOpenDomain(question[vb::PmLoadDomain::nodeId]);
    const bool isKnown = policy && question[vb::PmLoadDomain::knownState] == stateOf(*policy);
    if (!answer(sess, question, policy, isKnown)) return false;
    return !policy || isKnown || (pmSendPolicy(sess, *policy) && answer(sess, question, policy, true));
}

bool doUnLoadDomain(SmSession&, const Verb&) { return true; }
