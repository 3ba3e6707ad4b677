// The loop of a client node's session: a verb that fits the state of the session goes to its handler.
#include <map>

#include "db/tmwaits.h"
#include "device/pvr.h"
#include "messages/output.h"
#include "messages/session.h"
#include "node/node.h"
#include "node/smagent.h"
#include "node/smproxynode.h"
#include "node/smqueryend.h"
#include "node/smsummary.h"
#include "node/smtolv.h"
#include "output/outmsg.h"
#include "platform/point.h"
#include "session/data/smdata.h"
#include "session/resourcewait.h"
#include "session/signon/smkind.h"

// ---- Verbs ---------------------------------------------------------------------------------------------------------

static std::map<std::uint32_t, NodeVerb>& handledVerbs()
{
    // Made at the first call. The tables of other files register themselves while static objects
    // are constructed, in an order that C++ leaves open between files, so a plain static map might
    // not exist yet.
    static std::map<std::uint32_t, NodeVerb> verbs;
    return verbs;
}

NodeVerbs::NodeVerbs(std::initializer_list<NodeVerb> verbs)
{
    // emplace keeps the entry that is there, so of two entries with the same code the first one
    // registered stays.
    for (const NodeVerb& verb : verbs) handledVerbs().emplace(verb.code, verb);
}

const NodeVerb* nodeFindVerb(std::uint32_t code)
{
    const auto found = handledVerbs().find(code);
    return found == handledVerbs().end() ? nullptr : &found->second;
}

// at() throws for a code without a handler, so callers have to be sure that there is one;
// nodeFindVerb tells.
int nodeHandle(NodeSession& node, const Verb& verb) { return handledVerbs().at(verb.code()).handler(node, verb); }

void nodeTell(const NodeSession& node, Message<Int, Text, Text> message)
{
    outMsgf(message, static_cast<int>(node.sess.sessNum), node.sess.id, node.sess.platform);
}

// For a verb with a bad field: the message names the field and its offset, and the returned reason
// fails the transaction. The session goes on, unlike with the other nodeRefuse, whose result ends
// it.
int nodeRefuse(const NodeSession& node, const char* verb, const char* field, int offset)
{
    outMsgf(SESS_PROTO_BADVERB, static_cast<int>(node.sess.sessNum), node.sess.id, node.sess.platform, field, verb,
            offset);
    return nodeInternal;
}

int nodeSend(NodeSession& node, VerbBuilder& verb)
{
    // While answers are being collected, nothing goes to the client from here, so nodeOk does not
    // mean that it got the verb.
    if (node.answers) {
        node.answers->add(verb.finish());
        return nodeOk;
    }
    return smSendVerb(node.sess, verb) ? nodeOk : nodeSessionLost;
}

// For a verb that does not fit the state of the session. nodeSessionLost is negative, which ends
// the loop in smNodeSession.
int nodeRefuse(NodeSession& node, const Verb& verb)
{
    smOutOfSequence(node.sess, verb);
    return nodeSessionLost;
}

// ---- Results of other components -----------------------------------------------------------------------------------

int nodeReasonIn(const NodeSession& node, std::span<const NodeAnswer> answers, int rc,
                 Message<Int, Text, Text> otherwise)
{
    // The first entry with this code decides. One without a message number gives its reason
    // silently; a code that is not in the table gets the message `otherwise` and nodeInternal.
    for (const NodeAnswer& answer : answers) {
        if (answer.rc != rc) continue;
        if (answer.message.number) nodeTell(node, answer.message);
        return answer.reason;
    }
    nodeTell(node, otherwise);
    return nodeInternal;
}

int nodeReasonOf(const NodeSession& node, ImRc rc)
{
    // Several results can share one reason: imLockConflict and imStoreConflict both become
    // nodeWriteFailed. imInternal has no entry on purpose of the lookup: it ends in the general
    // message and nodeInternal.
    static constexpr NodeAnswer answers[] = {{imOk, nodeOk},
                                             {imNoRetention, nodeNoDestination, SESS_TXN_FAILED_BAD_POLICY},
                                             {imNoFs, nodeNoFs, SESS_TXN_FAILED_INV_FS},
                                             {imNotFound, nodeNotFound},
                                             {imFileExists, nodeExists},
                                             {imNoActive, nodeNoActive},
                                             {imNotAuthorized, nodeNotAuthorized},
                                             {imNoMemory, nodeNoMemory},
                                             {imNoLogSpace, nodeNoLogSpace, SESS_TXN_FAILED_NO_LOG_SPACE},
                                             {imNoDbSpace, nodeNoDbSpace, SESS_TXN_FAILED_NO_DB_SPACE},
                                             {imLockConflict, nodeWriteFailed},
                                             {imNameHasVersions, nodeDuplicate},
                                             {imWrongOwner, nodeNotAuthorized},
                                             {imFixedName, nodeBadRequest},
                                             {imNameTaken, nodeExists},
                                             {imNoBase, nodeNoBase},
                                             {imMergeRefused, nodeNoMerge},
                                             {imCancelled, nodeUnavailable},
                                             {imIsGrouped, nodeBadGroup},
                                             {imStoreConflict, nodeWriteFailed},
                                             {imRetained, nodeRetained},
                                             {imNoBackups, nodeArchivesProtected}};
    return nodeReasonIn(node, answers, rc, SESS_TXN_FAILED_INTERNAL_ERROR);
}

// Goes through the inventory's codes, so that a full log or database gives the same message and
// reason wherever it is noticed.
int nodeReasonOf(const NodeSession& node, AdmAnswer answer)
{
    switch (answer) {
    case admOk:
        return nodeOk;
    case admNoLogSpace:
        return nodeReasonOf(node, imNoLogSpace);
    case admNoDbSpace:
        return nodeReasonOf(node, imNoDbSpace);
    default:
        return nodeReasonOf(node, imInternal);
    }
}

// ---- Transactions --------------------------------------------------------------------------------------------------

static int doBeginTxn(NodeSession& node, const Verb& verb)
{
    // Also called by serveRestore, whose verb begins a transaction without saying so.
    node.txn = std::make_unique<TmTxn>(HERE);
    if (!*node.txn) {
        outDiagf(HERE, "Error beginning transaction for session %u.", node.sess.sessNum);
        smAbortSession(node.sess, TermReason::internal);
        return nodeSessionLost;
    }
    node.sess.inTxn = true;
    node.state = NodeState::begun;
    // What the last transaction left behind must not count for this one: a reason that stayed
    // would make it fail at its end.
    node.reason = nodeOk;
    node.counted = 0;
    node.groupedBytes = 0;
    node.hasDelta = false;
    node.date = latestDate();
    node.fsName.clear();
    // Opened once and then kept for the following transactions. Without a policy the transaction
    // still begins, but it already has its reason to fail; the client learns it at the end, and
    // endIfNoMemory then ends the session.
    if (!node.policy) node.policy = pmOpenDomain(node.sess.nodeId);
    if (!node.policy) node.reason = nodeNoMemory;
    // Comes after the date and the policy, since the requester takes both.
    node.changes =
        std::make_unique<ImChanges>(ImRequester{node.sess.nodeId, node.sess.owner, node.policy, {}, node.date});
    // Just the enhanced verb has the size field. A size of 0 announces nothing to the storage.
    if (verb.code() != VB_BeginTxnEnhanced) return nodeOk;
    if (const std::uint64_t size = verb[vb::BeginTxnEnhanced::aggregateSize]) bfExpect(nodeStorage(node), size);
    return nodeOk;
}

// Records that the node has stored deltas of files.
static int noteDelta(const NodeSession& node)
{
    // Once the node is marked there is nothing to write. commit() sets hasSubfiles after the
    // commit has succeeded, so a failed transaction leaves the mark to be tried again.
    if (!node.hasDelta || node.signOn.node.hasSubfiles) return nodeOk;
    return nodeReasonOf(node, admSetDeltaStored(*node.txn, node.sess.id));
}

static int beginDeletions(const NodeSession& node)
{
    for (const ImFsDeletion& deletion : node.deletions)
        if (imBeginFsDeletion(deletion, nullptr, false) != procOk) return nodeNoMemory;
    return nodeOk;
}

static void countStored(const NodeSession& node)
{
    // Called after the commit, so objects of a failed transaction are not counted. The counters
    // are changed under the session's mutex.
    const Locked lock(node.sess.mutex);
    for (const auto& [count, objects] : node.stored) *count += objects;
}

// The order counts: the stored data is ended first, then the queued changes are applied, then the
// node is marked, in one transaction. A failure in one of these steps returns before end(), so
// nothing is committed.
static int commit(NodeSession& node)
{
    if (node.storage) {
        const BfRc rc = bfEndObject(*node.storage, *node.txn);
        if (rc) return nodeStoreReason(node, rc, node.pool);
    }
    if (const int reason = nodeReasonOf(node, node.changes->apply(*node.txn))) return reason;
    if (const int reason = noteDelta(node)) return reason;
    // The number and the state of the log are asked for now, because the transaction is over after
    // end(), while the messages below still need them.
    const std::string number = tmFormatTsn(tmGetTsn(*node.txn));
    const bool isInTheWay = tmBlocksLogTruncation(*node.txn);
    const TmRc rc = node.txn->end();
    if (rc == tmOk) {
        countStored(node);
        node.signOn.node.hasSubfiles |= node.hasDelta;
        return beginDeletions(node);
    }
    // If the transaction was keeping the log from being truncated, its failure is told as a lack
    // of log space.
    if (isInTheWay) return nodeReasonOf(node, imNoLogSpace);
    if (rc == tmAborted)
        outMsgf(SESS_TXN_ABORTED, HERE, number, static_cast<int>(node.sess.sessNum), node.sess.id, node.sess.platform);
    else
        outMsgf(DIAG_TXN_INTERNAL_ERROR, HERE, number);
    return nodeInternal;
}

// The reason that the client is told. Clients of the former protocol level know fewer reasons.
static std::uint8_t reasonFor(const NodeSession& node)
{
    // Used for VB_EndTxn; the enhanced verb carries the reason unchanged in 16 bits. With isTolv,
    // nodeNoDbSpace is told as nodeInternal and nodeNoFs as nodeNoData.
    if (!isTolv(node)) return static_cast<std::uint8_t>(node.reason);
    switch (node.reason) {
    case nodeNoLogSpace:
    case nodeNoDbSpace:
    case nodeNoMemory:
    case nodeNoDestination:
        return nodeInternal;
    case nodeNoFs:
        return nodeNoData;
    default:
        return static_cast<std::uint8_t>(node.reason);
    }
}

static int sendOutcome(NodeSession& node, bool isEnhanced)
{
    // Vote 1 says that the transaction was committed, 2 that it failed.
    const std::uint8_t vote = node.reason ? 2 : 1;
    // A client that asked for a group leader has to learn the id, which only the enhanced answer
    // carries.
    if (!isEnhanced && !node.group.isReported) {
        VerbBuilder answer(VB_EndTxn);
        answer.set(vb::EndTxn::vote, vote).set(vb::EndTxn::reason, reasonFor(node));
        return nodeSend(node, answer);
    }
    VerbBuilder answer(VB_EndTxnEnhanced);
    answer.set(vb::EndTxnEnhanced::vote, vote)
        .set(vb::EndTxnEnhanced::reason, static_cast<std::uint16_t>(node.reason))
        .set(vb::EndTxnEnhanced::constant7, 1)
        .set(vb::EndTxnEnhanced::constant12, 1)
        .set(vb::EndTxnEnhanced::groupLeaderId, node.group.leader);
    return nodeSend(node, answer);
}

// Leaves node.reason and node.group alone, since the answer that follows is built from them.
// node.storage also stays for the next transaction; just its retrieval is ended.
static void closeTxn(NodeSession& node)
{
    node.txn.reset();
    node.changes.reset();
    node.deletions.clear();
    node.stored.clear();
    if (node.storage) bfEndRtrv(*node.storage);
    node.sess.inTxn = false;
    node.state = NodeState::idle;
}

// To be called after the outcome was sent: the client still gets its reason, then the session
// ends.
static int endIfNoMemory(const NodeSession& node)
{
    if (node.reason != nodeNoMemory) return nodeOk;
    nodeTell(node, SESS_TXN_FAILED_NO_MEMORY);
    return nodeSessionLost;
}

// Makes the transaction fail if data has arrived damaged.
static void noteCrcFailure(NodeSession& node)
{
    // An earlier reason is kept, so the client is told what went wrong first.
    if (!smTakeCrcFailure(node.sess) || node.reason) return;
    // doBeginTxn does not reset isToldOfCrc, so the message is not repeated with each damaged
    // transaction.
    if (!std::exchange(node.isToldOfCrc, true)) outMsgf(SM_BADCRC, node.sess.id, static_cast<int>(node.sess.sessNum));
    node.reason = nodeCrcFailed;
}

// Damage is looked for before the commit, as it has to prevent it. A transaction that already has
// a reason is closed without a commit.
static int endTxn(NodeSession& node, bool isEnhanced)
{
    noteCrcFailure(node);
    if (!node.reason) node.reason = commit(node);
    closeTxn(node);
    // A backup or restore by a file server that was described in a failed transaction must not be
    // carried out.
    if (node.reason) node.filerWork.reset();
    const int rc = sendOutcome(node, isEnhanced);
    // Cleared after the answer, which contains the leader's id.
    node.group = {};
    return rc ? rc : endIfNoMemory(node);
}

static int doEndTxn(NodeSession& node, const Verb& verb)
{
    static constexpr std::uint8_t undo = 2;
    // The rule for this verb is `always`, so serve() lets it through in each state, and the
    // handler has to notice a missing transaction itself.
    if (node.state == NodeState::idle) return nodeRefuse(node, verb);
    // Replaces an earlier reason: a client that wants to undo is told nodeByClient even if
    // something had failed before.
    if (verb[vb::EndTxn::vote] == undo) node.reason = nodeByClient;
    return endTxn(node, verb.code() == VB_EndTxnEnhanced);
}

// ---- Between transactions ------------------------------------------------------------------------------------------

static int doPing(NodeSession& node, const Verb&)
{
    VerbBuilder answer(VB_Ping);
    return nodeSend(node, answer);
}

static int doTimeQry(NodeSession& node, const Verb&)
{
    VerbBuilder answer(VB_TimeQryResp);
    answer.set(vb::TimeQryResp::localDate, localDate()).set(vb::TimeQryResp::gmtDate, gmtDate());
    return nodeSend(node, answer);
}

// The result is nodeSessionLost in both cases, as that is what ends the loop. Just the enhanced
// verb gets an answer first.
static int doSignOff(NodeSession& node, const Verb& verb)
{
    if (verb.code() != VB_SignOffEnhanced) return nodeSessionLost;
    VerbBuilder answer(VB_SignOffEnhanced);
    answer.set(vb::SignOffEnhanced::answer, 1).set(vb::SignOffEnhanced::answerReason, 2);
    if (nodeSend(node, answer) == nodeOk && smFlushVerb(node.sess)) pkDelayThread(500); // time to read the answer
    return nodeSessionLost;
}

// The fourth value, where there is one, is the verb with which the handler answers.
static const NodeVerbs verbs{
    {VB_BeginTxn, NodeRule::idle, doBeginTxn},  {VB_BeginTxnEnhanced, NodeRule::idle, doBeginTxn},
    {VB_EndTxn, NodeRule::always, doEndTxn},    {VB_EndTxnEnhanced, NodeRule::always, doEndTxn},
    {VB_Ping, NodeRule::idle, doPing, VB_Ping}, {VB_TimeQry, NodeRule::idle, doTimeQry, VB_TimeQryResp},
    {VB_SignOff, NodeRule::always, doSignOff},  {VB_SignOffEnhanced, NodeRule::always, doSignOff, VB_SignOffEnhanced}};

// ---- The loop ------------------------------------------------------------------------------------------------------

static bool isInPlace(NodeState state, NodeRule rule)
{
    // The state is what earlier verbs made of the transaction. A query needs a fresh one. Updates
    // and filespace verbs exclude each other: after one update the state is `updates`, and a
    // filespace verb is refused.
    switch (rule) {
    case NodeRule::always:
        return true;
    case NodeRule::idle:
    case NodeRule::restore:
        return state == NodeState::idle;
    case NodeRule::query:
        return state == NodeState::begun;
    case NodeRule::update:
    case NodeRule::uncounted:
    case NodeRule::insert:
        return state == NodeState::begun || state == NodeState::updates;
    case NodeRule::filespace:
        return state == NodeState::begun || state == NodeState::filespaces;
    }
    return false;
}

static bool isForClient(const NodeSession& node, const NodeVerb& row)
{
    // Nodes of type nas can neither store objects nor use the verbs listed here; for them serve()
    // treats these as out of sequence.
    if (node.signOn.node.type != NodeType::nas) return true;
    static constexpr std::uint32_t others[] = {VB_ObjRtrv, VB_PNBegin, VB_PNEnd, VB_PNQry, VB_RegCadInfo};
    return row.rule != NodeRule::insert && std::count(std::begin(others), std::end(others), row.code) == 0;
}

// Counts a verb against the limit of a transaction.
static int admitNumber(NodeSession& node, NodeRule rule, const Verb& verb)
{
    constexpr std::size_t mostBytes = 512 << 20;
    // Uncounted verbs, and objects inserted into an open group, are limited by the memory that
    // their changes take: 512 << 20 is 536870912 bytes. Going beyond fails the transaction, but
    // the session goes on.
    if (rule == NodeRule::uncounted || (rule == NodeRule::insert && node.group.isOpen)) {
        node.groupedBytes += sizeof(ImChange) + verb.bytes().size();
        return node.groupedBytes > mostBytes || POINT("node.group.full") ? nodeTooMany : nodeOk;
    }
    // With a txnGroupMax of 100 the 100th verb passes, and the 101st aborts the session.
    if (++node.counted <= node.sess.txnGroupMax) return nodeOk;
    nodeTell(node, SESS_PROTO_GROUPEX);
    smAbortSession(node.sess, TermReason::protocol);
    return nodeSessionLost;
}

// After a refused insert the object's data may still be on its way. It has to be taken off the
// connection, or it would be read as the next verb.
static int dropObject(NodeSession& node)
{
    // An agent that waits for the server's decision gets the refusal in its place, and there is no
    // data to absorb here.
    if (node.awaitsData && node.signOn.agent)
        return smReportAgentOperation(node.sess, AgentOp::refused, node.reason) ? nodeSessionLost : nodeOk;
    // If the handler failed before it began to receive, this is made up for, as smAbsorbData
    // continues a receive that has begun.
    if (node.awaitsData && smBeginDataRecv(node.sess) != 0) return nodeSessionLost;
    return smAbsorbData(node.sess) == 0 ? nodeOk : nodeSessionLost;
}

// Refuses changes by a session that may only read.
static int admitChange(const NodeSession& node, const Verb& verb)
{
    if (node.signOn.mayOnlyRead) {
        outMsgf(SESS_NOT_AUTHORIZED, static_cast<int>(node.sess.sessNum), node.sess.userId, node.sess.platform);
        return nodeNotAuthorized;
    }
    // While the client's key differs, the one change let through is the verb that updates the key.
    if (node.signOn.keyState != KeyState::differs || verb.code() == VB_ServerUpdKey) return nodeOk;
    nodeTell(node, SESS_REFU_OTHER_KEY);
    return nodeNotAuthorized;
}

// Serves a verb within a transaction. A failure is kept in node.reason and told when the
// transaction ends; a negative result here means that the session is over.
static int serveInTxn(NodeSession& node, const NodeVerb& row, const Verb& verb)
{
    if (row.rule != NodeRule::query) {
        // Counted even after a failure, so a client cannot send verbs without end into a
        // transaction that is already lost.
        const int tooMany = admitNumber(node, row.rule, verb);
        if (tooMany < 0) return nodeSessionLost;
        if (!node.reason) node.reason = tooMany ? tooMany : admitChange(node, verb);
        node.state = row.rule == NodeRule::filespace ? NodeState::filespaces : NodeState::updates;
    }
    // Set before the handler runs, since dropObject uses it to tell how far the object got.
    node.awaitsData = row.rule == NodeRule::insert && (!node.signOn.agent || smAwaitsAgentOp(verb));
    // After the first failure no further handler runs, and the first reason stays.
    if (!node.reason) node.reason = row.handler(node, verb);
    if (node.reason < 0) return nodeSessionLost;
    // A query ends its transaction itself, and the outcome is its last answer; the client sends no
    // VB_EndTxn for it.
    if (row.rule == NodeRule::query) return endTxn(node, false);
    return row.rule == NodeRule::insert && node.reason ? dropObject(node) : nodeOk;
}

// Serves a restore. The transaction that begins here only reads.
static int serveRestore(NodeSession& node, const NodeVerb& row, const Verb& verb)
{
    const bool isFromSet = verb.code() == VB_ObjectNoQueryRestore; // read now, as the verb's buffer is used again
    if (doBeginTxn(node, verb) < 0) return nodeSessionLost;
    noteCrcFailure(node);
    if (!node.reason) node.reason = row.handler(node, verb);
    if (node.reason < 0) return nodeSessionLost;
    // Closed without commit(), as there is nothing to keep. node.reason survives this and becomes
    // the result below.
    closeTxn(node);
    const auto result = static_cast<std::uint8_t>(node.reason);
    VerbBuilder end(isFromSet ? VB_EndObjectNoQueryRestore : VB_EndNoQueryRestore);
    end.set(isFromSet ? vb::EndObjectNoQueryRestore::result : vb::EndNoQueryRestore::result, result);
    return nodeSend(node, end) ? int{nodeSessionLost} : endIfNoMemory(node);
}

// Serves the verb of an object that a storage agent may store. The verb is copied: the agent's next verb overwrites it.
static int serveAtAgent(NodeSession& node, const NodeVerb& row, const Verb& verb)
{
    std::vector<std::byte> kept(verb.bytes().begin(), verb.bytes().end());
    return serveInTxn(node, row, Verb(kept));
}

static int serve(NodeSession& node, const Verb& verb)
{
    // While work for a file server is being described, a verb's entry with forFilerWork goes
    // first. Verbs without such an entry keep their usual handler.
    const NodeVerb* found = node.filerWork ? nodeFindVerb(verb.code() | forFilerWork) : nullptr;
    if (!found) found = nodeFindVerb(verb.code());
    if (!found || !isInPlace(node.state, found->rule) || !isForClient(node, *found)) return nodeRefuse(node, verb);
    const NodeVerb& row = *found;
    // These handlers run outside the accounting of transactions: no count, no check for sessions
    // that may only read, and no effect of an earlier reason.
    if (row.rule == NodeRule::always || row.rule == NodeRule::idle) return row.handler(node, verb);
    if (row.rule == NodeRule::restore) return serveRestore(node, row, verb);
    return row.rule == NodeRule::insert && node.signOn.agent ? serveAtAgent(node, row, verb)
                                                             : serveInTxn(node, row, verb);
}

void smNodeSession(SmSession& sess, SignOn& signOn)
{
    // Comes before the NodeSession is made, so a refused session has nothing to clean up.
    if (const TermReason refused = smJoinRun(sess); refused != TermReason::none) {
        smAbortSession(sess, refused);
        return;
    }
    // Declared before `node` and therefore destroyed after it, so the setting for mount points
    // holds for the session's whole work.
    const PvrKeep keep(signOn.node.keepsMountPoint);
    NodeSession node(sess, signOn);
    // Ends when no verb arrives or when a handler's result is negative. Positive reasons concern
    // one verb or transaction, and the loop goes on.
    for (Verb verb = smRecvVerb(sess); verb && serve(node, verb) >= 0;) {
        // Done before the next receive, which may wait for long.
        if (!sess.agentName.empty()) admResUpdateSess(sess.sessNum);
        verb = smRecvVerb(sess);
    }
    // A transaction that is still open here is dropped without commit(), together with its queued
    // changes. This is done before the state becomes `end` and the summary is written.
    node.txn.reset();
    node.changes.reset();
    node.storage.reset();
    sess.state = SessState::end;
    nodeEndProxy(node);
    smWriteSessionSummary(sess);
}
