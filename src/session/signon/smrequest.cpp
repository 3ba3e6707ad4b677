// Serves a peer's request in a transaction, which ends before the peer gets the answer to its vote.
#include "session/signon/smrequest.h"

#include "db/tm.h"
#include "messages/output.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "session/verbs/verbs.h"

// Success is requestDone, which is zero, so callers can return whatever is not zero. A verb out of
// turn is reported before the request is given up.
static RequestRc expect(SmSession& sess, VerbCode code, Verb& verb)
{
    verb = smRecvVerb(sess);
    if (!verb) return requestLost;
    if (verb.code() == code) return requestDone;
    smOutOfSequence(sess, verb);
    return requestProtocol;
}

static std::uint8_t commit(const SmSession& sess, TmTxn& txn)
{
    // The number is fetched while the transaction is still open, because the messages below need
    // it after the end.
    const std::string number = tmFormatTsn(tmGetTsn(txn));
    switch (txn.end()) {
    case tmOk:
        return 0;
    case tmAborted:
        outMsgf(SESS_TXN_ABORTED, HERE, number, sess.sessNum, sess.id, sess.platform);
        return nodeInternal;
    default:
        outMsgf(DIAG_TXN_INTERNAL_ERROR, HERE, number);
        return nodeInternal;
    }
}

static RequestRc answer(SmSession& sess, std::uint8_t reason)
{
    enum : std::uint8_t { committed = 1, undone = 2 };
    VerbBuilder verb(VB_EndTxn);
    verb.set(vb::EndTxn::vote, reason ? undone : committed).set(vb::EndTxn::reason, reason);
    // The flush sends the answer on its way now; the peer waits for it before it goes on.
    if (!smSendVerb(sess, verb) || !smFlushVerb(sess)) return requestLost;
    return reason ? requestNotDone : requestDone;
}

static RequestRc runInTxn(SmSession& sess, VerbCode request, const ServeRequest& serve)
{
    constexpr std::uint8_t undo = 2;
    TmTxn txn(HERE);
    // A transaction that can't begin does not stop the exchange. The request and the vote are
    // still read, serve is skipped, and the peer learns of nodeInternal in the regular answer.
    if (!txn) outDiagf(HERE, "Error beginning transaction for session %u.~", sess.sessNum);
    Verb verb;
    if (const RequestRc rc = expect(sess, request, verb)) return rc;
    std::uint8_t reason = nodeInternal;
    if (txn) reason = serve(txn, verb);
    if (const RequestRc rc = expect(sess, VB_EndTxn, verb)) return rc;
    // The peer's vote to undo matters just when the request itself has succeeded. An earlier
    // reason is kept, so the peer hears why its request failed.
    if (!reason && verb[vb::EndTxn::vote] == undo) reason = nodeByClient;
    if (!reason) reason = commit(sess, txn);
    // Takes back what serve has done if there is a reason not to commit. It comes before the
    // answer, so that the peer doesn't hear of the outcome while the transaction is open.
    txn.abort();
    return answer(sess, reason);
}

static RequestRc awaitSignOff(SmSession& sess)
{
    const Verb verb = smRecvVerb(sess);
    if (!verb) return requestLost;
    if (verbIsSignOff(verb.code())) return requestDone;
    smOutOfSequence(sess, verb);
    return requestProtocol;
}

RequestRc smRunRequest(SmSession& sess, VerbCode request, const ServeRequest& serve, bool endsSession)
{
    Verb begin = smRecvVerb(sess);
    if (begin.code() == VB_ClientFuncMap1) { // older peers send their function map only now
        sess.funcMap.assign(begin[vb::ClientFuncMap1::functionMap]);
        begin = smRecvVerb(sess);
    }
    // This check stands after the function map, so that it covers both receives above.
    if (!begin) return requestLost;
    if (verbIsSignOff(begin.code())) return requestNotDone;
    if (begin.code() != VB_BeginTxn) {
        smOutOfSequence(sess, begin);
        return requestProtocol;
    }
    sess.inTxn = true;
    const RequestRc rc = runInTxn(sess, request, serve);
    sess.inTxn = false;
    // Relies on the order of the values: after requestDone and requestNotDone the peer is still in
    // step and can sign off, while requestProtocol and requestLost leave nothing to wait for.
    if (!endsSession || rc > requestNotDone) return rc;
    const RequestRc failed = awaitSignOff(sess);
    // A failed sign-off replaces the result, even if the change has been committed.
    return failed ? failed : rc;
}
