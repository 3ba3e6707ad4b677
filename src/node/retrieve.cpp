// Retrieving. The client's right to an object is checked before anything of the object is read or sent.
#include "node/retrieve.h"

#include "inventory/imarchivequery.h"
#include "inventory/imbackupquery.h"
#include "inventory/imresolve.h"
#include "messages/admin.h"
#include "messages/session.h"
#include "node/agentsend.h"
#include "node/mediamount.h"
#include "output/oncepersession.h"
#include "output/outmsg.h"
#include "session/data/smdata.h"
#include "session/signon/smkind.h"
#include "session/verbs/smcryptkey.h"

// ---- One object ----------------------------------------------------------------------------------------------------

static int tellMissing(NodeSession& session, std::uint64_t id)
{
    ImObjectNames names;
    TmTxn txn(HERE);
    if (txn && imResolveObject(txn, id, names) == imOk)
        outMsgf(SESS_RTRV_FAILED_OBJECT, session.sess.sessNum, session.sess.id, session.sess.platform, names.filespace,
                names.object);
    else
        nodeTell(session, SESS_RTRV_FAILED_INTEGRITY);
    return nodeDataUnavailable;
}

static int reasonOfRetrieve(NodeSession& session, BfRc rc, std::uint64_t id)
{
    static constexpr NodeAnswer answers[] = {
        {bfMoved, nodeDataUnavailable, SESS_RTRV_FAILED_PREEMPTED},
        {bfReadFailed, nodeReadFailed, SESS_RTRV_FAILED_INPUT_ERROR},
        {bfCancelled, nodeDataUnavailable, SESS_RTRV_FAILED_INTERRUPT},
        {bfUnavailable, nodeDataUnavailable, SESS_RTRV_FAILED_MEDIA},
        {bfNoDrive, nodeDataUnavailable, SESS_RTRV_FAILED_MP},
        {bfBeyondEnd, nodeBeyondEnd},
        {bfPastEnd, nodePastEnd},
        {bfLockConflict, nodeDataUnavailable, SESS_RTRV_FAILED_INTERRUPT},
        {bfAborted, nodeDataUnavailable, ADM_SESS_ABORTED}, // waiting for a volume would be a deadlock
        {bfNoMemory, nodeNoMemory, SESS_RTRV_FAILED_NO_MEMORY},
        {bfNoThread, nodeDataUnavailable, SESS_RTRV_FAILED_NO_THREAD},
    };
    if (rc == bfNotFound || rc == bfDamaged) return tellMissing(session, id);
    if (rc == bfUnavailable && !outIsFirstReport("a volume")) return nodeDataUnavailable;
    return nodeReasonIn(session, answers, rc, SESS_RTRV_FAILED_INTERNAL_ERROR);
}

static int reasonOfSink(NodeSession& session, int sent)
{
    if (smHasEnded(session.sess)) return nodeSessionLost;
    return sent == sendDataFailed ? nodeByClient : nodeDataUnavailable;
}

// How the storage agent is to send the object. None: the agent cannot send it, or must not.
static std::optional<AgentSend> orderForAgent(const NodeSession& session, const NodeRetrieve& object,
                                              std::uint16_t headerSize, std::uint32_t confirmAt)
{
    const NodeDataPath way = nodeDataPathOf(session, NodePath::read);
    const bool isOnlyWay = way == NodeDataPath::lanFree;
    const bool knowsHeader = object.isPartial || headerSize != 0;
    const bool asksOften = smRestoreOf(session.sess).confirmInterval && !isOnlyWay;
    if (!session.signOn.agent || way == NodeDataPath::lan || !knowsHeader || asksOften) return {};
    return AgentSend{object.isPartial, object.isPartial ? std::uint16_t{0} : headerSize, object.sendsHeader, confirmAt,
                     isOnlyWay};
}

int nodeRetrieveBitfile(NodeSession& session, const NodeRetrieve& object)
{
    static constexpr std::uint32_t askAfterBytes = 65528;
    StoredObject row;
    if (const ImRc rc = imGetObject(*session.txn, object.id, row)) return nodeReasonOf(session, rc);
    const std::uint16_t headerSize = row.headerSize == 0xFFFF ? 0 : row.headerSize.value_or(0); // 0: not known
    BfRange range = object.range;
    if (object.isPartial) range.offset += headerSize; // clients count from behind the header
    const bool mayDecline = session.sess.funcMap.has(canDecline) && !smRestoreOf(session.sess).isRunning;
    const std::uint32_t confirmAt = mayDecline ? askAfterBytes : 0;
    smBeginDataSend(session.sess, {headerSize, object.sendsHeader, object.isPartial, confirmAt});
    session.sess.waitsForMounts = nodeWaitsForMounts(object.mountWait);
    bool asks = object.mountWait == nodeAsksForMounts;
    NodeMediaQuestion question{session, row, object.id};
    // An agent keeps its volume for the next objects, unless this server waits for one, whose user may wait for it.
    const NodeMediaWait wait([&](const Media& what) {
        if (session.signOn.agent && nodeEndSendByAgent(session.sess)) return pvrCancelled;
        return asks ? question.ask(what) : pvrOk;
    });
    int failed = sendDataOk;
    BfSink sink{[&](std::span<const std::byte> piece) {
                    asks = false;
                    return failed = smSendData(session.sess, piece);
                },
                [&](std::uint64_t size) { return smSetRetrieveLength(session.sess, size); }};
    const std::optional<AgentSend> order = orderForAgent(session, object, headerSize, confirmAt);
    bool isRefused = false; // this server may not send the data
    sink.fetch = [&](const BfPlace& place, std::uint64_t& taken) -> std::optional<BfRc> {
        if (order)
            if (const std::optional<BfRc> rc = nodeSendByAgent(session, *order, place, taken)) return rc;
        asks = asks && !taken;
        isRefused = isRefused || !nodeIsPathAllowed(session, NodePath::read);
        return isRefused ? std::optional(bfUnavailable) : std::nullopt;
    };
    const BfRc rc = bfRtrv(nodeStorage(session), object.id, range, sink);
    if (rc == bfOk) return nodeOk;
    if (rc == bfUnavailable && isRefused) return nodePathNotAllowed;
    return rc == bfSinkFailed ? reasonOfSink(session, failed) : reasonOfRetrieve(session, rc, object.id);
}

// ---- Requests ------------------------------------------------------------------------------------------------------

enum Repository : std::uint8_t { ofSpaceManaged = 2, ofArchives = 10, ofBackups = 11 }; // fixed: sent

static int check(NodeSession& session, const NodeObjectRequest& request, std::uint64_t id)
{
    const ImReader reader{session.sess.nodeId, session.sess.owner};
    switch (request.repository) {
    case ofArchives: {
        ImFoundArchive archive;
        return nodeReasonOf(session, imTestArchiveObject(*session.txn, reader, id, archive));
    }
    case ofBackups: {
        const ImRc rc = imRtrv(*session.txn, reader, id);
        return nodeReasonOf(session, rc == imNotFound && request.shown ? imRtrv(request.shown, reader, id) : rc);
    }
    case ofSpaceManaged: {
        if (!reader.owner.empty()) return nodeNotAuthorized;
        SpaceManagedObject file;
        const ImRc rc = imGetSpaceMgRow(*session.txn, id, file);
        return rc ? nodeReasonOf(session, rc) : file.node == reader.node ? nodeOk : nodeNotFound;
    }
    default:
        return nodeRefuse(session, "ObjRtrv", "repository", vb::ObjRtrv::repository.offset);
    }
}

// Enciphers the object's encryption key for the client.
static int findKey(NodeSession& session, const NodeObjectRequest& request, std::uint64_t id,
                   std::vector<std::byte>& key)
{
    std::string clear;
    if (imGetObjectEncryptionKey(*session.txn, id, clear) != imOk) return nodeInternal;
    if (clear.empty()) return nodeOk;
    if (request.isPartial || !session.sess.funcMap.has(knowsKeys)) return nodeBadRequest;
    const int rc = smCryptKey(session.sess, KeyWrap::encipher, std::as_bytes(std::span(clear)), key);
    smForget(clear);
    return rc ? nodeSessionLost : nodeOk;
}

static int sendBegin(NodeSession& session, std::uint64_t id, std::span<const std::byte> key)
{
    if (key.empty()) {
        VerbBuilder begin(VB_BeginObjData);
        return nodeSend(session, begin.set(vb::BeginObjData::objId, id));
    }
    VerbBuilder begin(VB_BeginObjDataEnhanced);
    begin.set(vb::BeginObjDataEnhanced::version, 1).set(vb::BeginObjDataEnhanced::objId, id);
    return nodeSend(session, begin.set(vb::BeginObjDataEnhanced::key, key));
}

static int sendEnd(NodeSession& session, std::uint64_t id, int reason)
{
    VerbBuilder end(VB_EndObjData);
    end.set(vb::EndObjData::objId, id).set(vb::EndObjData::result, static_cast<std::uint8_t>(reason));
    return nodeSend(session, end);
}

static void count(NodeSession& session, const NodeObjectRequest& request, bool isWhole, std::uint64_t bytes)
{
    const Locked lock(session.sess.mutex);
    ObjectCounts& counts = request.repository == ofArchives  ? session.sess.archive
                           : request.repository == ofBackups ? session.sess.backup
                                                             : session.sess.spaceManaged;
    counts.out += isWhole;
    counts.bytesOut += bytes;
}

int nodeSendObject(NodeSession& session, const NodeObjectRequest& request, std::uint64_t id, const BfRange& range)
{
    std::vector<std::byte> key;
    int reason = check(session, request, id);
    if (!reason) reason = findKey(session, request, id, key);
    if (reason < 0) return reason;
    const bool isFramed = request.repository != ofSpaceManaged;
    if (isFramed && sendBegin(session, id, reason ? std::span<const std::byte>() : key) < 0) return nodeSessionLost;
    const std::uint64_t before = session.sess.objectBytes;
    const bool isPart = request.isPartial && (range.offset || range.length);
    if (!reason) reason = nodeRetrieveBitfile(session, {id, range, isPart, request.mountWait});
    if (reason < 0 || (isFramed && sendEnd(session, id, reason) < 0)) return nodeSessionLost;
    count(session, request, !reason, session.sess.objectBytes - before);
    if (reason && !isFramed) return reason;
    if (!reason) nodeReportObjRestored(session, id);
    return nodeOk;
}

static int doObjRtrv(NodeSession& session, const Verb& verb)
{
    const NodeObjectRequest request{verb[vb::ObjRtrv::repository], verb.code() == VB_ObjRtrvPartial,
                                    verb[vb::ObjRtrv::mountWait]};
    const std::span<std::byte> received = verb[vb::ObjRtrv::objIds];
    const std::vector<std::byte> list(received.begin(), received.end()); // a copy: confirmations use the same buffer
    const std::size_t size = request.isPartial ? 24 : 8;
    for (std::size_t at = 0; at + size <= list.size(); at += size) {
        const std::byte* const entry = &list[at];
        const BfRange range = request.isPartial ? BfRange{be64(entry + 8), be64(entry + 16)} : BfRange{};
        if (const int rc = nodeSendObject(session, request, be64(entry), range)) return rc;
    }
    return nodeOk;
}

static int doNothing(NodeSession&, const Verb&) { return nodeOk; }

static const NodeVerbs verbs{{VB_ObjRtrv, NodeRule::query, doObjRtrv},
                             {VB_ObjRtrvPartial, NodeRule::query, doObjRtrv},
                             {VB_ObjectRtrv, NodeRule::always, doNothing},
                             {VB_ObjectRtrvPartial, NodeRule::always, doNothing}};
