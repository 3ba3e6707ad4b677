// Queries about nodes: their policy, their definitions, and their unfinished restores.
#include "node/nodequery.h"

#include "accounts/admin.h"
#include "bitfile/bfagent.h"
#include "command/names.h"
#include "db/tm.h"
#include "inventory/imfs.h"
#include "inventory/imrestore.h"
#include "kernel/pattern.h"
#include "kernel/strings.h"
#include "messages/session.h"
#include "node/askednode.h"
#include "node/nqr.h"
#include "output/outmsg.h"
#include "policy/pmencode.h"
#include "policy/policypools.h"
#include "session/verbs/verbs.h"

// ---- The policy of a node ------------------------------------------------------------------------------------------

static bool encode(const SmSession& sess, const Policy& policy, std::vector<std::string>& pieces)
{
    // The first failed lookup stays in `rc` and stops the later ones. What is encoded after that
    // is incomplete, so the result is false and the caller sends none of it.
    TbRc rc = tbOk;
    // The caller has only an SmSession and no client transaction to pass on, so the lookups get
    // one of their own.
    TmTxn txn(HERE);
    if (!txn) return false;
    pieces = pmEncodePolicy(policy, [&](const std::string& name) {
        std::optional<PolicyPool> pool;
        if (!rc) rc = pmFindPool(txn, name, pool);
        StoragePool reached{name};
        // Without an agent no pool counts as reachable past the LAN; with one, bfFindObstacle must
        // find nothing in the way to this pool.
        const bool isLanFree =
            !sess.agentName.empty() && bfFindObstacle(txn, sess.agentName, reached) == BfObstacle::none;
        // The second flag is true only for a pool that exists and takes no contents; a name
        // without a pool gives false.
        return PoolPath{isLanFree, pool && !pool->takesContents()};
    });
    return rc == tbOk;
}

// Sends one answer verb for each piece, in order, and stops at the first that cannot be sent. A
// client that does not know of pieces would not expect a second verb, so it gets the first piece
// alone.
static int sendPieces(SmSession& sess, std::vector<std::string>& pieces)
{
    if (!sess.funcMap.has(takesPieces)) pieces.resize(1);
    for (const std::string& piece : pieces) {
        VerbBuilder answer(VB_PSQryResp);
        answer.set(vb::PSQryResp::policySet, std::as_bytes(std::span(piece)));
        if (!smSendVerb(sess, answer)) return queryLost;
    }
    return queryAnswered;
}

// Does not check whether the asker may see the node: callers must have done that, as doPSQry does.
// An unknown node and a domain without an active policy both give queryNothing, but only the
// second is reported, as it is a matter for the administrator. Everything is encoded before the
// first verb goes out, so a failed lookup never leaves the client with half a policy.
int nodeSendPSQryResp(SmSession& sess, const Verb& question)
{
    // The two forms of the question keep the node's name in different places, so the verb's code
    // must choose the field.
    const bool isShort = question.code() == VB_PSQry;
    const auto node = nodeDirectory.find(isShort ? question[vb::PSQry::node] : question[vb::PSQryEnhanced::node]);
    if (!node) return queryNothing;
    const PolicyPointer policy = pmOpenDomain(node->domain);
    if (!policy) {
        outMsgf(SESS_NO_ACTIVE_POLICYSET, sess.sessNum, sess.id, sess.platform, node->domain);
        return queryNothing;
    }
    std::vector<std::string> pieces;
    if (encode(sess, *policy, pieces)) return sendPieces(sess, pieces);
    outMsgf(SESS_TXN_FAILED_INTERNAL_ERROR, sess.sessNum, sess.id, sess.platform);
    return queryFailed;
}

static int doPSQry(NodeSession& session, const Verb& verb)
{
    const bool isShort = verb.code() == VB_PSQry;
    AskedNode asked;
    // Nothing is looked up or sent until nodeFindAsked has accepted the name for this session.
    if (const int reason = nodeFindAsked(session, verb[isShort ? vb::PSQry::node : vb::PSQryEnhanced::node], asked))
        return reason;
    if (asked.isOwn) session.policy = pmOpenDomain(asked.id); // this policy also binds the client's next files
    return nodeSendPSQryResp(session.sess, verb);
}

// ---- Nodes ---------------------------------------------------------------------------------------------------------

static std::uint8_t kindOf(NodeType type)
{
    enum : std::uint8_t { nas = 1, client = 2, server = 3 }; // fixed: sent
    return type == NodeType::nas ? nas : type == NodeType::client ? client : server;
}

// Whole days from the date until today. A date in the future counts as 0, so a clock that was set
// back gives no negative number. No date at all gives -9999, which travels as the unsigned
// 4294957297; a reader has to take the field as signed to recognise it.
static std::uint32_t daysSince(const std::optional<Date>& date)
{
    constexpr std::int32_t never = -9999;
    const Date now = localDate();
    return static_cast<std::uint32_t>(!date ? never : now < *date ? 0 : daysBetween(now, *date));
}

// A node that has never been accessed counts from its registration, so the first day count always
// has a date. The password may have none, and then the second one is the mark for never.
static int sendNode(NodeSession& asking, const Node& node)
{
    using namespace vb::QryNodesResp;
    VerbBuilder verb(VB_QryNodesResp);
    verb.set(version, 1)
        .set(vb::QryNodesResp::node, node.name)
        .set(nodeKind, kindOf(node.type))
        .set(platform, node.platform)
        .set(domain, node.domain)
        .set(dayCount1, daysSince(node.lastAccess.value_or(node.registered)))
        .set(dayCount2, daysSince(node.passwordDate))
        .set(nodeFlag, admIsLocked(node));
    return nodeSend(asking, verb);
}

// An administrator with any authority over the node may know of it; otherwise the session must be
// allowed to ask for it as nodeFindAsked decides. A failed authority lookup counts as no
// authority.
static bool mayKnow(const NodeSession& asking, const Node& node)
{
    AskedNode asked;
    std::uint16_t authority = 0;
    const std::string& user = asking.sess.userId;
    if (!user.empty() && admGetNodeAuthority(user, node.id, authority) == admOk && authority) return true;
    return nodeFindAsked(asking, node.name, asked) == nodeOk;
}

static int doQryNodes(NodeSession& session, const Verb& verb)
{
    const std::uint8_t kind = verb[vb::QryNodes::nodeKind];
    // Only 1 to 3 name a kind; 0 or 4, for example, asks for nodes of all kinds.
    const bool isAnyKind = kind < kindOf(NodeType::nas) || kind > kindOf(NodeType::server);
    // Stays if no node fits or the asker may know none of them, so hidden nodes look the same as
    // missing ones. A node that is sent replaces it, and a failed send ends the search with its
    // own reason.
    int reason = nodeNotFound;
    admForEach(nodeDirectory, admNames(strUpper(verb[vb::QryNodes::node])), [&](const Node& found) {
        if ((!isAnyKind && kindOf(found.type) != kind) || !mayKnow(session, found)) return true;
        reason = sendNode(session, found);
        return reason == nodeOk;
    });
    return reason;
}

// Tells another server, which stores data here, the id of its node.
static int doServerQry(NodeSession& session, const Verb& verb)
{
    const SmSession& sess = session.sess;
    // For other clients the verb is out of place, and nodeRefuse ends the session instead of just
    // answering.
    if (sess.clientType != ClientType::serverNode) return nodeRefuse(session, verb);
    // A server learns only its own id: the name it asks for must be the one it signed on with.
    if (verb[vb::ServerQry::node] != sess.id) return nodeNotFound;
    VerbBuilder answer(VB_ServerQryResp);
    answer.set(vb::ServerQryResp::node, sess.id).set(vb::ServerQryResp::nodeId, sess.nodeId);
    return nodeSend(session, answer);
}

// ---- Restores that can be taken up again ---------------------------------------------------------------------------

namespace
{
// sendRestore fills either form through one of these tables. The tables list the fields by
// position, and neighbours such as the two dates or the one-byte numbers share a type, so a
// changed order here would still compile but send values in the wrong places.
struct RestoreFields { // the fields that both forms of the answer have, in different places
    VerbText node;
    VerbNumber<std::uint32_t> fs;
    VerbNumber<std::uint8_t> type;
    VerbText owner;
    VerbDate restartTime, pitDate;
    VerbNumber<std::uint8_t> describeMigrated, confirmAll, selector, mountWait;
    VerbNumber<std::uint16_t> pathCount;
    VerbText path;
    VerbNumber<std::uint8_t> topDirMode;
    VerbNumber<std::uint32_t> txnByteLimit, confirmSize;
    VerbBlock options;
    VerbNumber<std::uint32_t> number;
};
} // namespace

static constexpr RestoreFields shortRestore = [] {
    using namespace vb::RestoreResp;
    return RestoreFields{
        node,        fsId,       objType,   owner,     restartTime,         pitDate,    describeMigrated,
        confirmAll,  selector26, mountWait, pathCount, {pathOffset.offset}, topDirMode, txnByteLimit,
        confirmSize, options,    sessNum};
}();
static constexpr RestoreFields longRestore = [] {
    using namespace vb::RestoreEnhResp;
    // The path's entry lies two bytes further on than in the short form: if pathOffset were at 40,
    // it would be at 42 here and at 40 there.
    constexpr std::uint16_t path = pathOffset.offset + 2;
    return RestoreFields{node,        fsId,       objType,   owner,     restartTime, pitDate,    describeMigrated,
                         confirmAll,  selector26, mountWait, pathCount, {path},      topDirMode, txnByteLimit,
                         confirmSize, options,    sessNum};
}();

// Both names in one block, each behind its length as two bytes, high byte first. With high "/home"
// and low "/a" that is 00 05 "/home" 00 02 "/a", 11 bytes. An empty name still leaves its length
// 00 00, so the reader finds the second one.
static std::string pathOf(const RestoreSession& restore)
{
    std::string path;
    for (const std::string* const name : {&restore.high, &restore.low}) {
        char size[2];
        putBe16(size, static_cast<std::uint16_t>(name->size()));
        path.append(size, sizeof size).append(*name);
    }
    return path;
}

static int sendRestore(NodeSession& session, const RestoreSession& restore)
{
    // This one flag chooses both the table and the verb's code; they must agree, or the offsets
    // belong to the other form.
    const bool isLong = session.sess.funcMap.has(takesLongRestores);
    const RestoreFields& fields = isLong ? longRestore : shortRestore;
    // Set after the path, so that the zero is what remains in these two bytes.
    const VerbNumber<std::uint16_t> behindPath{static_cast<std::uint16_t>(fields.path.offset + 2)};
    VerbBuilder verb(isLong ? VB_RestoreEnhResp : VB_RestoreResp);
    verb.set(fields.node, admNodeNameForId(restore.node))
        .set(fields.fs, restore.fs)
        .set(fields.type, nodeRestoreTypeToWire(restore.objectClass))
        .set(fields.owner, restore.owner)
        .set(fields.restartTime, restore.stamp)
        .set(fields.pitDate, restore.pointInTime)
        .set(fields.describeMigrated, restore.describeMigrated)
        .set(fields.confirmAll, restore.confirmAll)
        .set(fields.selector, restore.selector)
        .set(fields.mountWait, restore.mountWait)
        .set(fields.pathCount, 1)
        .set(fields.path, pathOf(restore))
        .set(behindPath, 0)
        .set(fields.topDirMode, restore.subdirectories)
        .set(fields.txnByteLimit, restore.txnByteLimit)
        .set(fields.confirmSize, restore.confirmSize)
        .set(fields.options, std::as_bytes(std::span(restore.options)))
        .set(fields.number, static_cast<std::uint32_t>(restore.number));
    return nodeSend(session, verb);
}

// Lists the restores that this node's sessions began, limited to the session's own user if it
// works as one, and to the pattern if there is one. They are gathered first and completed and sent
// after the scan, so a scan that fails midway yields an error and no partial list.
static int doRestoreQry(NodeSession& session, const Verb& verb)
{
    const SmSession& sess = session.sess;
    const std::string_view pattern = verb[vb::RestoreQry::owner];
    std::vector<RestoreSession> found;
    TbRc rc;
    for (const RestoreSession& restore : restoreSessions.scan(*session.txn, rc)) {
        const bool isOwn = sess.owner.empty() || restore.sessionOwner == sess.owner;
        const bool fits = pattern.empty() || matchPattern(restore.sessionOwner, pattern);
        if (restore.sessionNode == sess.nodeId && isOwn && fits) found.push_back(restore);
    }
    // The scan reports its failure through `rc` only, so an empty `found` means nothing before
    // this check.
    if (rc) return nodeReasonOf(session, imInternal);
    int told = nodeNotFound;
    for (RestoreSession& restore : found) {
        std::string fsName;
        // The name itself is not sent; the call shows whether the filespace still exists.
        ImRc failed = imGetFsName(*session.txn, restore.node, restore.fs, fsName);
        if (!failed) failed = imFetchRestoreTexts(*session.txn, restore);
        // A restore whose filespace or texts are gone is passed over. If that happens to all of
        // them, the client hears nodeNotFound, as if there were none.
        if (failed == imNotFound || failed == imNoFs) continue;
        if (failed) return nodeReasonOf(session, failed);
        if (const int reason = sendRestore(session, restore)) return reason;
        told = nodeOk;
    }
    return told;
}

// The rule `query` gives each handler a transaction, which doRestoreQry reads through, and ends it
// with the answer. Both policy verbs share a handler that tells them apart by code.
static const NodeVerbs verbs{
    {VB_PSQry, NodeRule::query, doPSQry},           {VB_PSQryEnhanced, NodeRule::query, doPSQry},
    {VB_QryNodes, NodeRule::query, doQryNodes},     {VB_ServerQry, NodeRule::query, doServerQry},
    {VB_RestoreQry, NodeRule::query, doRestoreQry},
};
