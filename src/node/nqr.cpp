// No-query restores: the client does not ask for a list of objects, and gets them in the order that suits the server.
#include "node/nqr.h"

#include "inventory/imfs.h"
#include "messages/session.h"
#include "node/backupquery.h"
#include "output/outmsg.h"
#include "session/data/smdata.h"
#include "session/signon/smkind.h"

// ---- The request ---------------------------------------------------------------------------------------------------

namespace
{
// Answers the verbs that start, continue or cancel a restore whose objects the server picks. The
// two forms of the request hold the same fields at different offsets, so a table of positions for
// each form lets a single reader fill a RestoreSession. That session is then either cancelled or
// registered, which yields a share whose objects nodeSendRestore sends. The share's stamp
// identifies the restore: it tells a new restore from a continued one, and the client gets it
// before the first object.
struct RequestFields { // the fields that both forms of the request have, in different places
    VerbText node;
    VerbNumber<std::uint32_t> fs;
    VerbNumber<std::uint8_t> type;
    VerbText owner;
    VerbDate pitDate;
    VerbNumber<std::uint8_t> describeMigrated, confirmAll, selector, mountWait;
    VerbNumber<std::uint16_t> path;
    VerbNumber<std::uint8_t> topDirMode, restartMode;
    VerbNumber<std::uint32_t> txnByteLimit, confirmSize;
    VerbBlock options;
    VerbDate restartTime;
    std::size_t area; // offset in the verb; the value of `path` is relative to it
};
} // namespace

// The lambda confines the using directive, so that the same field names can mean the other form
// below. The last value is where the path area begins: a `path` value of 4 points to byte 62 of
// the verb.
static constexpr RequestFields shortRequest = [] {
    using namespace vb::NoQueryRestore;
    return RequestFields{node,         fsId,        objType,   owner,       pitDate,    describeMigrated,
                         confirmAll,   selector26,  mountWait, pathOffset,  topDirMode, restartMode,
                         txnByteLimit, confirmSize, options,   restartTime, 58};
}();
// The values are assigned by position, so their order must be that of the members of
// RequestFields, here and in the short form.
static constexpr RequestFields longRequest = [] {
    using namespace vb::NoQueryRestoreEnh;
    return RequestFields{node,         fsId,        objType,   owner,       pitDate,    describeMigrated,
                         confirmAll,   selector26,  mountWait, pathOffset,  topDirMode, restartMode,
                         txnByteLimit, confirmSize, options,   restartTime, 91};
}();

// Reads a length, and the text that follows it.
static bool takeText(std::span<const std::byte>& from, std::string& text)
{
    // On failure `from` may already have lost the length, so a caller must give up then. The bytes
    // 00 03 and two more fail, as 3 exceeds the 2 that are left; a length of 0 gives an empty
    // text.
    if (from.size() < 2) return false;
    const std::size_t size = be16(from.data());
    from = from.subspan(2);
    if (size > from.size()) return false;
    text.assign(reinterpret_cast<const char*>(from.data()), size);
    from = from.subspan(size);
    return true;
}

static bool readPath(const Verb& verb, const RequestFields& fields, RestoreSession& restore)
{
    const std::size_t begin = fields.area + verb[fields.path];
    std::span<const std::byte> path = verb.bytes();
    // The offset comes from the client, and subspan needs one within the verb. An offset right at
    // the end passes here, but takeText then finds no length and fails.
    if (begin > path.size()) return false;
    path = path.subspan(begin);
    return takeText(path, restore.high) && takeText(path, restore.low);
}

enum RestoreType : std::uint8_t { files = 1, directories = 2, both = 5, all = 255 }; // fixed: sent

static bool readType(std::uint8_t sent, std::uint8_t& wanted)
{
    if (sent != files && sent != directories && sent != both && sent != all) return false;
    // 0 stands for no limit to one type. As `both` and `all` are merged here,
    // nodeRestoreTypeToWire turns 0 back into 5, even if the client sent 255.
    wanted = sent == both || sent == all ? 0 : smObjTypeFromWire(sent);
    return true;
}

std::uint8_t nodeRestoreTypeToWire(std::uint8_t objectClass)
{
    return objectClass ? smObjTypeToWire(objectClass) : std::uint8_t{both};
}

// Stops at the first field that does not fit and returns the reason, with the offset of a bad type
// or path in the refusal. `restore` is then only partly filled and must not be used.
static int read(NodeSession& session, const Verb& verb, const RequestFields& fields, RestoreSession& restore)
{
    if (const int rc = nodeFindBackups(session, verb[fields.node], restore.node)) return rc;
    if (!readType(verb[fields.type], restore.objectClass))
        return nodeRefuse(session, verb.name(), "objType", fields.type.offset);
    if (!readPath(verb, fields, restore)) return nodeRefuse(session, verb.name(), "path", fields.path.offset);
    restore.fs = verb[fields.fs];
    restore.owner = verb[fields.owner];
    // The node that signed on, which can differ from `restore.node`, the one whose backups are
    // requested.
    restore.sessionNode = session.sess.nodeId;
    restore.sessionOwner = session.sess.owner;
    restore.number = static_cast<std::int32_t>(session.sess.sessNum);
    // The stamp that the client sends to continue a restore; run compares it with that of the
    // share.
    restore.stamp = verb[fields.restartTime];
    restore.pointInTime = verb[fields.pitDate];
    restore.describeMigrated = verb[fields.describeMigrated];
    restore.confirmAll = verb[fields.confirmAll];
    restore.selector = verb[fields.selector];
    restore.mountWait = verb[fields.mountWait];
    restore.subdirectories = verb[fields.topDirMode];
    restore.txnByteLimit = verb[fields.txnByteLimit];
    restore.confirmSize = verb[fields.confirmSize];
    restore.options = nodeTextOf(verb, fields.options);
    return nodeOk;
}

// ---- The restore ---------------------------------------------------------------------------------------------------

int nodeSendProgress(NodeSession& session, Date restore, std::uint16_t newVolumes)
{
    namespace V = vb::RestoreObjectInfo;
    // A client that does not know the verb is skipped, which counts as success.
    if (!session.sess.funcMap.has(knowsProgress)) return nodeOk;
    VerbBuilder info(VB_RestoreObjectInfo);
    return nodeSend(session, info.set(V::restartTime, restore).set(V::lanVolumes, newVolumes));
}

static int run(NodeSession& session, const RestoreSession& restore)
{
    const bool isProgressKnown = session.sess.funcMap.has(knowsProgress);
    if (!imIsFsDefined(*session.txn, restore.node, restore.fs)) return nodeNoFs;
    std::unique_ptr<ImRestoreShare> share;
    // Refers to the session's data, so it must not be called after the session is gone. A
    // connection without a peer counts as an end, too.
    const auto hasEnded = [&sess = session.sess] { return smHasEnded(sess) || !sess.connection->hasPeer(); };
    const ImRc rc = imRegisterRestore({restore, isProgressKnown, hasEnded}, share);
    if (rc) return rc == imRestoreRuns ? int{nodeRestoreRuns} : nodeReasonOf(session, rc);
    // The stamps are equal only if the registration found the restore that the client asked to
    // continue.
    const bool isNew = share->stamp() != restore.stamp;
    if (!imIsFsDefined(*session.txn, restore.node, restore.fs)) { // a deletion has begun, and did not see the restore
        // Only a restore that this request created is forgotten; one that is continued keeps its
        // record.
        if (isNew) share->forget();
        return nodeNoFs;
    }
    // Sent before any object, so that the client knows the stamp that it needs to continue or
    // cancel the restore if the session breaks off.
    if (nodeSendProgress(session, share->stamp(), 0) < 0) return nodeSessionLost;
    std::uint32_t objects = 0;
    const RestoreLimits limits{restore.txnByteLimit, restore.confirmSize, restore.confirmAll == 1,
                               restore.describeMigrated == 1, restore.mountWait};
    const int reason = nodeSendRestore(session, *share, limits, objects);
    // A new restore that ends well without trying a single object found nothing. For a continued
    // one the same result is a success, as earlier sessions may have sent everything.
    const bool isNothing = !reason && !objects && isNew;
    // A client without the progress verb was never told the stamp and so could not name this
    // restore later; its record is dropped whatever the outcome.
    if (isNothing || !isProgressKnown) share->forget();
    return isNothing ? int{nodeNotFound} : reason;
}

static int doNoQueryRestore(NodeSession& session, const Verb& verb)
{
    static constexpr std::uint8_t endsRestore = 2;
    const RequestFields& fields = verb.code() == VB_NoQueryRestore ? shortRequest : longRequest;
    const bool isEnd = verb[fields.restartMode] == endsRestore;
    RestoreSession restore; // a copy, as the client's answers use the verb's buffer
    // For agents, the path is checked with each object.
    const bool isAllowed = session.signOn.agent || nodeIsPathAllowed(session, NodePath::read);
    int reason = isAllowed ? read(session, verb, fields, restore) : int{nodePathNotAllowed};
    // Even a request to end a restore passes through `read` first, so it needs a valid node, type
    // and path as well.
    if (!reason) reason = isEnd ? nodeReasonOf(session, imCancelRestoreVerb(restore)) : run(session, restore);
    // The state holds callbacks into the RestoreTransfer, which is destroyed when nodeSendRestore
    // returns. Clearing it on each way out keeps later verbs of the session from calling them.
    smRestoreOf(session.sess) = {};
    return reason;
}

// ---- Interrupted restores ------------------------------------------------------------------------------------------

static int doCancelRestore(NodeSession& session, const Verb& verb)
{
    const auto number = static_cast<std::int32_t>(verb[vb::CancelRestore::sessNum]);
    // Node and owner are those of the session, not fields of the verb; the client supplies only
    // the number and the stamp.
    const RestoreSession wanted{.sessionNode = session.sess.nodeId,
                                .sessionOwner = session.sess.owner,
                                .stamp = verb[vb::CancelRestore::restartTime]};
    const ImRc rc = imCancelRestoreVerb(wanted, number);
    if (!rc) outMsgf(SESS_RESTORE_CANCELED, number);
    return nodeReasonOf(session, rc);
}

// The comma expression registers the callback while static objects are initialized; the variable
// itself just holds true.
static const bool wakesRestores = (smAtAbort([](SmSession&) { imWakeRestores(); }), true);
// Both forms share a handler, which picks the table of fields by the verb's code.
static const NodeVerbs verbs{{VB_NoQueryRestore, NodeRule::restore, doNoQueryRestore},
                             {VB_NoQueryRestoreEnh, NodeRule::restore, doNoQueryRestore},
                             {VB_CancelRestore, NodeRule::query, doCancelRestore}};
