// The loop of a client node's session: a verb that fits the state of the session goes to its handler.
#include <map>

#include "db/tmwaits.h"
#include "device/pvr.h"
#include "messages/output.h"
#include "messages/session.h"
#include "node/agent.h"
#include "node/nodesession.h"
#include "node/proxynode.h"
#include "node/queryend.h"
#include "node/summary.h"
#include "node/tolv.h"
#include "output/outmsg.h"
#include "platform/point.h"
#include "session/data/smdata.h"
#include "session/resourcewait.h"
#include "session/signon/smkind.h"

// ---- Verbs ---------------------------------------------------------------------------------------------------------

static std::map<std::uint32_t, NodeVerb>& handledVerbs()
{
    // The map is a local static because NodeVerbs objects in other source files fill it during
    // static initialization, whose order between files is undefined. The first caller creates it.
    static std::map<std::uint32_t, NodeVerb> verbs;
    return verbs;
}

NodeVerbs::NodeVerbs(std::initializer_list<NodeVerb> verbs)
{
    // emplace keeps the row that came first, so a second row with the same code is silently
    // ignored. A row with the flag forFilerWork has another key and can stand beside the plain
    // one.
    for (const NodeVerb& verb : verbs) handledVerbs().emplace(verb.code, verb);
}

const NodeVerb* nodeFindVerb(std::uint32_t code)
{
    // The pointer that is returned stays valid while further verbs are registered, as a std::map
    // does not move its elements.
    const auto found = handledVerbs().find(code);
    return found == handledVerbs().end() ? nullptr : &found->second;
}

// Skips the checks that serve() makes of state, rule and client type, so the caller must have
// passed them for the original verb. at() throws std::out_of_range if the code has no handler.
int nodeHandle(NodeSession& session, const Verb& verb) { return handledVerbs().at(verb.code()).handler(session, verb); }

void nodeTell(const NodeSession& session, Message<Int, Text, Text> message)
{
    outMsgf(message, session.sess.sessNum, session.sess.id, session.sess.platform);
}

int nodeRefuse(const NodeSession& session, const char* verb, const char* field, int offset)
{
    // Unlike the overload that takes just the verb, this one leaves the session running: the
    // result becomes the reason for which the transaction fails.
    outMsgf(SESS_PROTO_BADVERB, session.sess.sessNum, session.sess.id, session.sess.platform, field, verb, offset);
    return nodeInternal;
}

int nodeSend(NodeSession& session, VerbBuilder& verb)
{
    // While answers are gathered, nodeOk means that the verb was stored, and tells nothing about
    // the connection.
    if (session.answers) {
        session.answers->add(verb.finish());
        return nodeOk;
    }
    return smSendVerb(session.sess, verb) ? nodeOk : nodeSessionLost;
}

int nodeRefuse(NodeSession& session, const Verb& verb)
{
    // The negative result makes the loop in nodeServeSession stop.
    smOutOfSequence(session.sess, verb);
    return nodeSessionLost;
}

// ---- Results of other components -----------------------------------------------------------------------------------

int nodeReasonIn(const NodeSession& session, std::span<const NodeAnswer> answers, int rc,
                 Message<Int, Text, Text> otherwise)
{
    // The first row with the result decides. A row whose message has number 0 gives its reason
    // silently, which is also how a success passes through.
    for (const NodeAnswer& answer : answers) {
        if (answer.rc != rc) continue;
        if (answer.message.number) nodeTell(session, answer.message);
        return answer.reason;
    }
    nodeTell(session, otherwise);
    return nodeInternal;
}

int nodeReasonOf(const NodeSession& session, ImRc rc)
{
    // For example, imNoFs gives nodeNoFs after a message, imNotFound gives nodeNotFound without
    // one, and imInternal, which has no row, gives nodeInternal after
    // SESS_TXN_FAILED_INTERNAL_ERROR.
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
    return nodeReasonIn(session, answers, rc, SESS_TXN_FAILED_INTERNAL_ERROR);
}

int nodeReasonOf(const NodeSession& session, AdmAnswer answer)
{
    // Translates to an ImRc first, so that both kinds of results share one table and its messages.
    switch (answer) {
    case admOk:
        return nodeOk;
    case admNoLogSpace:
        return nodeReasonOf(session, imNoLogSpace);
    case admNoDbSpace:
        return nodeReasonOf(session, imNoDbSpace);
    default:
        return nodeReasonOf(session, imInternal);
    }
}

// ---- Transactions --------------------------------------------------------------------------------------------------

static int doBeginTxn(NodeSession& session, const Verb& verb)
{
    // Also called by serveRestore, with the verb of the restore. A failure here ends the session,
    // whereas later problems are kept in session.reason and reported when the transaction ends.
    session.txn = std::make_unique<TmTxn>(HERE);
    if (!*session.txn) {
        outDiagf(HERE, "Error beginning transaction for session %u.", session.sess.sessNum);
        smAbortSession(session.sess, TermReason::internal);
        return nodeSessionLost;
    }
    session.sess.inTxn = true;
    session.state = NodeState::begun;
    session.reason = nodeOk;
    session.counted = 0;
    session.groupedBytes = 0;
    session.hasDelta = false;
    session.date = latestDate();
    session.fsName.clear();
    // The policy is opened once and kept for later transactions. If that fails, the transaction
    // still begins, but with a reason set: its verbs are then passed over, and endIfNoMemory ends
    // the session after the outcome is sent.
    if (!session.policy) session.policy = pmOpenDomain(session.sess.nodeId);
    if (!session.policy) session.reason = nodeNoMemory;
    session.changes = std::make_unique<ImChanges>(
        ImRequester{session.sess.nodeId, session.sess.owner, session.policy, {}, session.date});
    // aggregateSize exists in the enhanced verb alone, so other verbs must leave before it is
    // read. A size of 0 announces nothing to the storage.
    if (verb.code() != VB_BeginTxnEnhanced) return nodeOk;
    if (const std::uint64_t size = verb[vb::BeginTxnEnhanced::aggregateSize]) bfExpect(nodeStorage(session), size);
    return nodeOk;
}

// Records that the node has stored deltas of files.
static int noteDelta(const NodeSession& session)
{
    // Once the node is known to have subfiles, the database needs no further update.
    if (!session.hasDelta || session.signOn.node.hasSubfiles) return nodeOk;
    return nodeReasonOf(session, admSetDeltaStored(*session.txn, session.sess.id));
}

static int beginDeletions(const NodeSession& session)
{
    for (const ImFsDeletion& deletion : session.deletions)
        if (imBeginFsDeletion(deletion, nullptr, false) != procOk) return nodeNoMemory;
    return nodeOk;
}

// Called after a successful end of the transaction, so objects of a failed one do not reach the
// session's counts. The counts are changed under the session's mutex.
static void countStored(const NodeSession& session)
{
    const Locked lock(session.sess.mutex);
    for (const auto& [count, objects] : session.stored) *count += objects;
}

// Ends the stored object, applies the collected changes, notes deltas, and then ends the
// transaction, all under the same TmTxn. The first step that fails returns its reason before end()
// is reached, and closeTxn then discards the transaction.
static int commit(NodeSession& session)
{
    if (session.storage) {
        const BfRc rc = bfEndObject(*session.storage, *session.txn);
        if (rc) return nodeStoreReason(session, rc, session.pool);
    }
    if (const int reason = nodeReasonOf(session, session.changes->apply(*session.txn))) return reason;
    if (const int reason = noteDelta(session)) return reason;
    // The number and the log state are read before end(), because the handling of a failure needs
    // them afterwards.
    const std::string number = tmFormatTsn(tmGetTsn(*session.txn));
    const bool isInTheWay = tmBlocksLogTruncation(*session.txn);
    const TmRc rc = session.txn->end();
    if (rc == tmOk) {
        countStored(session);
        // Later transactions of this session see the flag and skip the update in noteDelta.
        session.signOn.node.hasSubfiles |= session.hasDelta;
        return beginDeletions(session);
    }
    // A transaction that held up log truncation is reported as out of log space, whichever error
    // end() returned.
    if (isInTheWay) return nodeReasonOf(session, imNoLogSpace);
    if (rc == tmAborted)
        outMsgf(SESS_TXN_ABORTED, HERE, number, session.sess.sessNum, session.sess.id, session.sess.platform);
    else
        outMsgf(DIAG_TXN_INTERNAL_ERROR, HERE, number);
    return rc == tmAborted ? nodeWriteFailed : nodeInternal;
}

// The reason that the client is told. Clients of the former protocol level know fewer reasons.
static std::uint8_t reasonFor(const NodeSession& session)
{
    if (!isTolv(session)) return static_cast<std::uint8_t>(session.reason);
    // For example, nodeNoDbSpace is sent as nodeInternal and nodeNoFs as nodeNoData, while
    // nodeNotFound goes out unchanged.
    switch (session.reason) {
    case nodeNoLogSpace:
    case nodeNoDbSpace:
    case nodeNoMemory:
    case nodeNoDestination:
        return nodeInternal;
    case nodeNoFs:
        return nodeNoData;
    default:
        return static_cast<std::uint8_t>(session.reason);
    }
}

static int sendOutcome(NodeSession& session, bool isEnhanced)
{
    // 1 tells the client that the transaction was committed, 2 that it failed. The client's own
    // vote uses 2 in the same sense, see doEndTxn.
    const std::uint8_t vote = session.reason ? 2 : 1;
    // A reported group needs the enhanced answer even if the client ended with the plain verb, as
    // only that answer carries the leader's id.
    if (!isEnhanced && !session.group.isReported) {
        VerbBuilder answer(VB_EndTxn);
        answer.set(vb::EndTxn::vote, vote).set(vb::EndTxn::reason, reasonFor(session));
        return nodeSend(session, answer);
    }
    VerbBuilder answer(VB_EndTxnEnhanced);
    answer.set(vb::EndTxnEnhanced::vote, vote)
        .set(vb::EndTxnEnhanced::reason, static_cast<std::uint16_t>(session.reason))
        .set(vb::EndTxnEnhanced::constant7, 1)
        .set(vb::EndTxnEnhanced::constant12, 1)
        .set(vb::EndTxnEnhanced::groupLeaderId, session.group.leader);
    return nodeSend(session, answer);
}

// Releases what belongs to one transaction, whether it was committed or not. The storage session
// itself stays for the next transaction; just its retrieval is ended. Clearing `stored` keeps the
// objects of a failed transaction out of the next one's counts.
static void closeTxn(NodeSession& session)
{
    session.txn.reset();
    session.changes.reset();
    session.deletions.clear();
    session.stored.clear();
    if (session.storage) bfEndRtrv(*session.storage);
    session.sess.inTxn = false;
    session.state = NodeState::idle;
}

static int endIfNoMemory(const NodeSession& session)
{
    // Called after the outcome was sent, so the client still learns the reason before the session
    // ends.
    if (session.reason != nodeNoMemory) return nodeOk;
    nodeTell(session, SESS_TXN_FAILED_NO_MEMORY);
    return nodeSessionLost;
}

// Makes the transaction fail if data has arrived damaged.
static void noteCrcFailure(NodeSession& session)
{
    // The check of the session comes first, so it is made even if the transaction has already
    // failed. An earlier reason is kept.
    if (!smTakeCrcFailure(session.sess) || session.reason) return;
    // The flag limits the message to the first failure; later ones still make their transactions
    // fail.
    if (!std::exchange(session.isToldOfCrc, true)) outMsgf(SM_BADCRC, session.sess.id, session.sess.sessNum);
    session.reason = nodeCrcFailed;
}

static int endTxn(NodeSession& session, bool isEnhanced)
{
    // Must come before the commit, or damaged data would be committed.
    noteCrcFailure(session);
    if (!session.reason) session.reason = commit(session);
    closeTxn(session);
    // Without filer work, serve() goes back to the plain handlers.
    if (session.reason) session.filerWork.reset();
    const int rc = sendOutcome(session, isEnhanced);
    // Cleared after the answer, because sendOutcome reads the group's leader and isReported.
    session.group = {};
    return rc ? rc : endIfNoMemory(session);
}

static int doEndTxn(NodeSession& session, const Verb& verb)
{
    static constexpr std::uint8_t undo = 2;
    // The rule of this verb is `always`, since it fits every state but idle. The exclusion of idle
    // is therefore made here.
    if (session.state == NodeState::idle) return nodeRefuse(session, verb);
    // The client's wish to undo replaces a reason that was set before, and keeps endTxn from
    // committing.
    if (verb[vb::EndTxn::vote] == undo) session.reason = nodeByClient;
    return endTxn(session, verb.code() == VB_EndTxnEnhanced);
}

// ---- Between transactions ------------------------------------------------------------------------------------------

static int doPing(NodeSession& session, const Verb&)
{
    VerbBuilder answer(VB_Ping);
    return nodeSend(session, answer);
}

static int doTimeQry(NodeSession& session, const Verb&)
{
    VerbBuilder answer(VB_TimeQryResp);
    answer.set(vb::TimeQryResp::localDate, localDate()).set(vb::TimeQryResp::gmtDate, gmtDate());
    return nodeSend(session, answer);
}

static int doSignOff(NodeSession& session, const Verb& verb)
{
    // nodeSessionLost is the regular way out here: it stops the loop in nodeServeSession. The
    // plain verb gets no answer.
    if (verb.code() != VB_SignOffEnhanced) return nodeSessionLost;
    VerbBuilder answer(VB_SignOffEnhanced);
    answer.set(vb::SignOffEnhanced::answer, 1).set(vb::SignOffEnhanced::answerReason, 2);
    if (nodeSend(session, answer) == nodeOk && smFlushVerb(session.sess)) pkDelayThread(500); // time to read the answer
    return nodeSessionLost;
}

// Constructing this object enters the rows into the map. EndTxn and SignOff have the rule `always`
// because they must be accepted inside a transaction too.
static const NodeVerbs verbs{
    {VB_BeginTxn, NodeRule::idle, doBeginTxn},  {VB_BeginTxnEnhanced, NodeRule::idle, doBeginTxn},
    {VB_EndTxn, NodeRule::always, doEndTxn},    {VB_EndTxnEnhanced, NodeRule::always, doEndTxn},
    {VB_Ping, NodeRule::idle, doPing, VB_Ping}, {VB_TimeQry, NodeRule::idle, doTimeQry, VB_TimeQryResp},
    {VB_SignOff, NodeRule::always, doSignOff},  {VB_SignOffEnhanced, NodeRule::always, doSignOff, VB_SignOffEnhanced}};

// ---- The loop ------------------------------------------------------------------------------------------------------

static bool isInPlace(NodeState state, NodeRule rule)
{
    // For example, a verb with the rule `filespace` moves the state from begun to filespaces. An
    // `update` verb is then refused until EndTxn brings the state back to idle, and so is a query,
    // which needs begun.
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

static bool isForClient(const NodeSession& session, const NodeVerb& row)
{
    // A NAS node may neither insert objects nor use the verbs listed below; other node types pass
    // at once.
    if (session.signOn.node.type != NodeType::nas) return true;
    static constexpr std::uint32_t others[] = {VB_ObjRtrv, VB_PNBegin, VB_PNEnd, VB_PNQry, VB_RegCadInfo};
    return row.rule != NodeRule::insert && std::count(std::begin(others), std::end(others), row.code) == 0;
}

// Counts a verb against the limit of a transaction.
static int admitNumber(NodeSession& session, NodeRule rule, const Verb& verb)
{
    // 512 << 20 is 536870912 bytes, or 512 MiB, summed over the transaction.
    constexpr std::size_t mostBytes = 512 << 20;
    // Uncounted verbs, and inserts into an open group, are measured by memory instead of number.
    // Exceeding that limit fails the transaction but leaves the session alive.
    if (rule == NodeRule::uncounted || (rule == NodeRule::insert && session.group.isOpen)) {
        session.groupedBytes += sizeof(ImChange) + verb.bytes().size();
        return session.groupedBytes > mostBytes || POINT("node.group.full") ? nodeTooMany : nodeOk;
    }
    // With a txnGroupMax of 256, the 256th verb is still admitted and the 257th aborts the
    // session.
    if (++session.counted <= session.sess.txnGroupMax) return nodeOk;
    nodeTell(session, SESS_PROTO_GROUPEX);
    smAbortSession(session.sess, TermReason::protocol);
    return nodeSessionLost;
}

// Clears away the data that follows a refused insert, since otherwise the next read would find
// object data where a verb is expected. With a storage agent that still waits, the refusal is
// reported to it instead.
static int dropObject(NodeSession& session)
{
    if (session.awaitsData && session.signOn.agent)
        return nodeReportAgentOperation(session.sess, AgentOp::refused, session.reason) ? nodeSessionLost : nodeOk;
    // awaitsData still being set means that the receipt has not begun, so it has to begin before
    // the data can be absorbed.
    if (session.awaitsData && smBeginDataRecv(session.sess) != 0) return nodeSessionLost;
    return smAbsorbData(session.sess) == 0 ? nodeOk : nodeSessionLost;
}

// Refuses changes by a session that may only read.
static int admitChange(const NodeSession& session, const Verb& verb)
{
    if (session.signOn.mayOnlyRead) {
        outMsgf(SESS_NOT_AUTHORIZED, session.sess.sessNum, session.sess.userId, session.sess.platform);
        return nodeNotAuthorized;
    }
    // A session whose key differs can change nothing until the key is updated, so the verb that
    // does this must pass.
    if (session.signOn.keyState != KeyState::differs || verb.code() == VB_ServerUpdKey) return nodeOk;
    nodeTell(session, SESS_REFU_OTHER_KEY);
    return nodeNotAuthorized;
}

static int serveInTxn(NodeSession& session, const NodeVerb& row, const Verb& verb)
{
    if (row.rule != NodeRule::query) {
        // Verbs are counted even after the transaction has failed, so the limit also holds for a
        // client that keeps sending.
        const int tooMany = admitNumber(session, row.rule, verb);
        if (tooMany < 0) return nodeSessionLost;
        // The first reason is kept, as the client is to learn the original cause.
        if (!session.reason) session.reason = tooMany ? tooMany : admitChange(session, verb);
        // The state moves on even if the verb was refused, so filespace changes and other updates
        // stay apart in a failed transaction too.
        session.state = row.rule == NodeRule::filespace ? NodeState::filespaces : NodeState::updates;
    }
    session.awaitsData = row.rule == NodeRule::insert && (!session.signOn.agent || nodeAwaitsAgentOp(verb));
    // After a failure, handlers are passed over. The client hears of it in the answer to EndTxn,
    // so a positive reason does not stop the loop.
    if (!session.reason) session.reason = row.handler(session, verb);
    if (session.reason < 0) return nodeSessionLost;
    // A query ends its own transaction; the client sends no EndTxn for it.
    if (row.rule == NodeRule::query) return endTxn(session, false);
    return row.rule == NodeRule::insert && session.reason ? dropObject(session) : nodeOk;
}

// Serves a restore. The transaction that begins here only reads.
static int serveRestore(NodeSession& session, const NodeVerb& row, const Verb& verb)
{
    const bool isFromSet = verb.code() == VB_ObjectNoQueryRestore; // read now, as the verb's buffer is used again
    if (doBeginTxn(session, verb) < 0) return nodeSessionLost;
    // Damage found so far fails the restore before its handler runs.
    noteCrcFailure(session);
    if (!session.reason) session.reason = row.handler(session, verb);
    if (session.reason < 0) return nodeSessionLost;
    // Closed without a commit, so changes collected in `changes` would be discarded.
    closeTxn(session);
    const auto result = static_cast<std::uint8_t>(session.reason);
    VerbBuilder end(isFromSet ? VB_EndObjectNoQueryRestore : VB_EndNoQueryRestore);
    end.set(isFromSet ? vb::EndObjectNoQueryRestore::result : vb::EndNoQueryRestore::result, result);
    return nodeSend(session, end) ? int{nodeSessionLost} : endIfNoMemory(session);
}

// Serves the verb of an object that a storage agent may store. The verb is copied: the agent's next verb overwrites it.
static int serveAtAgent(NodeSession& session, const NodeVerb& row, const Verb& verb)
{
    std::vector<std::byte> kept(verb.bytes().begin(), verb.bytes().end());
    return serveInTxn(session, row, Verb(kept));
}

static int serve(NodeSession& session, const Verb& verb)
{
    // While there is filer work, a handler registered with the flag takes precedence; verbs
    // without such a row fall back to the plain one.
    const NodeVerb* found = session.filerWork ? nodeFindVerb(verb.code() | forFilerWork) : nullptr;
    if (!found) found = nodeFindVerb(verb.code());
    if (!found || !isInPlace(session.state, found->rule) || !isForClient(session, *found))
        return nodeRefuse(session, verb);
    const NodeVerb& row = *found;
    // These handlers run without the transaction checks, and their result directly decides whether
    // the loop goes on.
    if (row.rule == NodeRule::always || row.rule == NodeRule::idle) return row.handler(session, verb);
    if (row.rule == NodeRule::restore) return serveRestore(session, row, verb);
    return row.rule == NodeRule::insert && session.signOn.agent ? serveAtAgent(session, row, verb)
                                                                : serveInTxn(session, row, verb);
}

void nodeServeSession(SmSession& sess, SignOn& signOn)
{
    // A refused session ends before a NodeSession exists, so it gets no summary.
    if (const TermReason refused = nodeJoinRun(sess); refused != TermReason::none) {
        smAbortSession(sess, refused);
        return;
    }
    // Declared before `session`, so it is destroyed after it.
    const PvrKeep keep(signOn.node.keepsMountPoint);
    NodeSession session(sess, signOn);
    // The loop ends when no verb arrives or when serve() returns a negative result.
    for (Verb verb = smRecvVerb(sess); verb && serve(session, verb) >= 0;) {
        if (!sess.agentName.empty()) smResUpdateSess(sess.sessNum);
        verb = smRecvVerb(sess);
    }
    // If the client left in the middle of a transaction, it is dropped here uncommitted. The
    // transaction and storage are released before the session is marked as ended and its summary
    // written.
    session.txn.reset();
    session.changes.reset();
    session.storage.reset();
    sess.state = SessState::end;
    nodeEndProxy(session);
    nodeWriteSessionSummary(sess);
}
