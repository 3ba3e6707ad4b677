// Answers come from memory, but for what the storage pools of a policy are like.
#include "node/smnodequery.h"

#include "command/admdirectory.h"
#include "db/tm.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "policy/pmencode.h"
#include "policy/policypools.h"
#include "session/verbs/verbs.h"

// No pool can be reached past this server yet.
static bool encode(const Policy& policy, std::vector<std::string>& pieces)
{
    // The first failed lookup stays in rc: later pools are not looked up any more, and whatever
    // was encoded is of no use, since the caller sees false. A pool that comes back empty with
    // tbOk counts as one without a format of its own.
    int rc = tbOk;
    tmTxn txn(HERE);
    if (!txn) return false;
    pieces = pmEncodePolicy(policy, [&](const std::string& name) {
        std::optional<PolicyPool> pool;
        if (!rc) rc = pmFindPool(txn, name, pool);
        return PoolPath{.hasOwnFormat = pool && !pool->takesContents()};
    });
    return rc == tbOk;
}

static constexpr auto takesPieces = static_cast<Capability>(13); // of one answer

static int sendPieces(SESSDESC& sess, std::vector<std::string>& pieces)
{
    // A client without this capability gets the first piece alone, in a single verb.
    if (!sess.funcMap.has(takesPieces)) pieces.resize(1);
    for (const std::string& piece : pieces) {
        VerbBuilder answer(VB_PSQryResp);
        answer.set(vb::PSQryResp::policySet, std::as_bytes(std::span(piece)));
        if (SmSendVerb(sess, answer) != 0) return queryLost;
    }
    return queryAnswered;
}

int SmSendPSQryResp(SESSDESC& sess, const Verb& question)
{
    // Both forms of the question name a node, but in different fields, so the verb code must be
    // known before the name is read.
    const bool isShort = question.code() == VB_PSQry;
    const auto node = nodeDirectory.find(isShort ? question[vb::PSQry::node] : question[vb::PSQryEnhanced::node]);
    if (!node) return queryNothing;
    const PolicyPointer policy = pmOpenDomain(node->domain);
    if (!policy) {
        outMsgf(SESS_NO_ACTIVE_POLICYSET, static_cast<int>(sess.sessNum), sess.id, sess.platform, node->domain);
        return queryNothing;
    }
    std::vector<std::string> pieces;
    // All pieces are ready, and the transaction is over, before the first verb leaves, so a failed
    // lookup never gives the client half an answer.
    if (encode(*policy, pieces)) return sendPieces(sess, pieces);
    outMsgf(SESS_TXN_FAILED_INTERNAL_ERROR, static_cast<int>(sess.sessNum), sess.id, sess.platform);
    return queryFailed;
}
