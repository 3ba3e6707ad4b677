// Transactions and locks for storage agents.
#include "peers/agentdatabase_private.h"
#include "peers/agenttxns.h"

// Serves the verbs with which a storage agent begins and ends transactions and sets and frees
// locks. A begin returns an index, which the later verbs carry and which is looked up anew each
// time together with the session's id, so an agent reaches only its own transactions. The returned
// bool tells whether the answer was sent; failures of the work itself travel inside the answer.
bool doBeginTransaction(SmSession& sess, const Verb&)
{
    enum : std::uint32_t { begun = 0, noMemory = 18 };
    std::uint64_t index = 0;
    const TmRc rc = peerBeginStaTxn(sess.id, index);
    VerbBuilder answer(VB_BeginTxnResp);
    answer.set(vb::BeginTxnResp::txnIndex, index).set(vb::BeginTxnResp::rc, rc ? noMemory : begun);
    // Without the answer the agent does not know the index and could never end the transaction, so
    // it is undone.
    if (smSendVerb(sess, answer)) return true;
    (void)peerEndStaTxn(sess.id, index, false);
    return false;
}

bool doEndTransaction(SmSession& sess, const Verb& verb)
{
    enum : std::uint8_t { committed = 1, notCommitted = 2 };
    constexpr std::uint8_t unknown = 1;
    const bool commits = verb[vb::TmEnd::abort] == 0;
    const std::optional<TmRc> rc = peerEndStaTxn(sess.id, verb[vb::TmEnd::txnIndex], commits);
    VerbBuilder answer(VB_EndTxn);
    // An empty rc is not equal to tmOk, so a commit of an unknown transaction answers notCommitted
    // with reason 1.
    answer.set(vb::EndTxn::vote, commits && rc == tmOk ? committed : notCommitted)
        .set(vb::EndTxn::reason, rc ? static_cast<std::uint8_t>(*rc) : unknown);
    return smSendVerb(sess, answer);
}

static LockRc lock(const StaTxn& txn, const Verb& verb)
{
    using namespace vb::TmLock;
    const auto wanted = static_cast<LockMode>(verb[mode]);
    if (!txn || wanted <= LockMode::none || wanted > LockMode::exclusive) return lockServerRefused;
    return tmLock(HERE, txn, LockType{verb[lockType]}, verb[nameSpace], bytesAsText(verb[key]), wanted,
                  verb[vb::TmLock::wait] != 0);
}

bool doTmLock(SmSession& sess, const Verb& verb)
{
    VerbBuilder answer(VB_RC);
    // The temporary StaTxn lives to the end of this statement: the transaction cannot end during
    // the lock request, but is free again before the answer is sent.
    answer.set(vb::RC::rc, lock(StaTxn(sess.id, verb[vb::TmLock::txnIndex]), verb));
    return smSendVerb(sess, answer);
}

bool doTmUnLock(SmSession& sess, const Verb& verb)
{
    using namespace vb::TmUnLock;
    if (const StaTxn txn(sess.id, verb[txnIndex]); txn)
        tmUnlock(txn, LockType{verb[lockType]}, verb[nameSpace], bytesAsText(verb[key]));
    // The answer is the request itself, sent back even if the transaction was not found.
    return smSendVerb(sess, verb.bytes());
}
