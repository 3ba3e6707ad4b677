// Sessions that a storage agent opens for its clients. The agent signs on, and then names the client to which the
// session belongs from then on.
#include "messages/lanfree.h"
#include "nas/na.h"
#include "node/agent.h"
#include "node/nodesession.h"
#include "peers/sessions.h"
#include "session/smunauthenticated.h"
#include "session/verbs/smcipher.h"
#include "session/verbs/verbs.h"

// ---- The client signs on -------------------------------------------------------------------------------------------

static std::size_t keySizeOf(std::uint8_t cipher)
{
    enum : std::uint8_t { des = 1, aes = 2 }; // fixed: sent
    return cipher == aes ? aesKeySize : cipher == des ? desKeySize : 0;
}

static void doSignOnByAgent(SmSession& sess, const Verb& verb, SignOn& signOn)
{
    using namespace vb::SignOnByStgAgent;
    constexpr ClientLevel oldest{5, 2, 0, 0};
    if (ClientLevel{verb[version], verb[release], verb[level], verb[sublevel]} < oldest)
        return smTell(SM_STA_DOWNLEVEL, sess.id);
    const RelayedClient client{verb[isAdmin] ? std::string(verb[userId]) : std::string(), verb[sessNum],
                               keySizeOf(verb[encKeyType])};
    const bool moves = verb[osLevel] == "LANFREE"; // the agent moves the client's data
    if (moves) signOn.agent = nodeMakeAgent(sess);
    smRunRelayed(sess, smRecvVerb(sess), client, signOn);
}

void peerAgentSession(SmSession& sess, SignOn& signOn)
{
    const Verb verb = smRecvVerb(sess);
    if (!verb || verbIsSignOff(verb.code())) return;
    if (verb.code() != VB_SignOnByStgAgent) return (void)smOutOfSequence(sess, verb);
    doSignOnByAgent(sess, verb, signOn);
}

bool peerHasAgentPath(const std::string& server)
{
    std::vector<PathPointer> paths;
    return naListPathsFrom({server}, paths) == naOk && !paths.empty();
}

// ---- Pings ---------------------------------------------------------------------------------------------------------

static int doLFPing(NodeSession& session, const Verb& verb)
{
    if (session.sess.agentName.empty()) return nodeRefuse(session, verb);
    return nodeAnswerPing(session.sess) ? nodeSessionLost : nodeOk;
}

static const NodeVerbs verbs{{VB_LFPing, NodeRule::always, doLFPing}};
