// Clients load the tables of contents of backup sets or of a file server's images, query them like backups, and
// retrieve chosen objects from the sets.
#include "node/toc.h"

#include "bitfile/bfgenset.h"
#include "inventory/imbackupquery.h"
#include "inventory/imfs.h"
#include "inventory/imlock.h"
#include "inventory/imobjectset.h"
#include "inventory/imtoc.h"
#include "messages/session.h"
#include "node/retrieve.h"
#include "output/outmsg.h"
#include "session/data/smdata.h"
#include "session/data/smobjset.h"

// Lets clients load tables of contents, follow or stop the loading, and fetch single objects out
// of a loaded table. A load request runs from doLoadToc through act to begin, which checks the ids
// and starts the load; the client sends the resulting handle with its later requests.
// doObjRtrvEnhanced needs such a handle: ChosenObjects opens the table once, then sends the ids in
// the order received, from a backup set if the table has a place there, otherwise through
// nodeSendObject. Results of toc calls become reasons in nodeReasonOfToc, apart from two that
// ChosenObjects::open answers itself.
int nodeReasonOfToc(const NodeSession& session, TocRc rc)
{
    static constexpr int aborted = 244, inUse = 232; // fixed: sent
    // tocOk and tocOfOtherNode have no row here, because the code below the table answers them
    // itself.
    static constexpr NodeAnswer answers[] = {{tocNoMemory, nodeNoMemory, SESS_TXN_FAILED_NO_MEMORY},
                                             {tocAborted, aborted, SESS_OP_FAILED_SEE_PREV},
                                             {tocWrongType, aborted, SESS_OP_FAILED_SEE_PREV},
                                             {tocCancelled, aborted, SESS_OP_FAILED_SEE_PREV},
                                             {tocNoSession, nodeNotFound, SESS_OP_FAILED_SEE_PREV},
                                             {tocNotFound, nodeNotFound, SESS_OP_FAILED_SEE_PREV},
                                             {tocNoLogSpace, nodeNoLogSpace, SESS_OP_FAILED_SEE_PREV},
                                             {tocNoDbSpace, nodeNoDbSpace, SESS_OP_FAILED_SEE_PREV},
                                             {tocLockConflict, nodeFsLocked, SESS_OP_LOCK_CONFLICT},
                                             {tocInUse, inUse, SESS_OP_FAILED_SEE_PREV},
                                             {tocNoThread, nodeInternal, SESS_TXN_FAILED_NO_THREAD},
                                             {tocUnavailable, nodeDataUnavailable, SESS_OP_FAILED_SEE_PREV}};
    if (rc == tocOk) return nodeOk;
    if (rc != tocOfOtherNode) return nodeReasonIn(session, answers, rc, SESS_TXN_FAILED_INTERNAL_ERROR);
    outMsgf(SESS_TOC_SET_GONE, session.sess.sessNum, session.sess.id);
    return nodeNoContents;
}

int nodeShowContents(NodeSession& session, std::uint32_t handle, std::unique_ptr<TbHandle>* places)
{
    // Without `places` the first step counts as done, and only the table's rows are made visible
    // to the transaction.
    TocRc rc = places ? tocOpenPosQuery(handle, session.sess.nodeId, *places) : tocOk;
    if (!rc) rc = tocShowSet(handle, session.sess.nodeId, *session.txn);
    // A handle that is not known is answered like one of another node: the client gets
    // nodeNoContents instead of the nodeNotFound that the table gives for tocNoSession.
    return nodeReasonOfToc(session, rc == tocNoSession ? tocOfOtherNode : rc);
}

// ---- Loading -------------------------------------------------------------------------------------------------------

namespace
{
// The values arrive in the verb. A number without a name here, such as 4, ends in the default case
// of act and is answered with nodeInvalidVerb.
enum Action : std::uint8_t {
    loadContents = 0,
    loadImages = 1,
    askStatus = 2,
    cancelLoad = 3,
    loadSets = 5,
    unload = 6
};
// Sent whole even after a failure, so the defaults are what the client sees for whatever was not
// reached.
struct LoadAnswer {
    std::uint32_t handle = 0;
    int reason = nodeOk;
    TocStatus status{};
};
} // namespace

// Adds a set or an image to the request.
static int find(const NodeSession& session, TmTxnDesc* txn, std::uint64_t id, std::uint8_t action, TocRequest& request)
{
    StoredObject object;
    if (const ImRc rc = imGetObject(txn, id, object)) return nodeReasonOf(session, rc);
    // loadImages refuses sets, loadSets takes nothing else, and loadContents takes both.
    const bool isOfSet = object.fs == imObjectSetFs, mayBeOfSet = action != loadImages,
               mustBeOfSet = action == loadSets;
    // An object of another node gets the same answer as one of the wrong kind, so the client does
    // not learn that it exists.
    if (object.node != session.sess.nodeId || (isOfSet ? !mayBeOfSet : mustBeOfSet)) return nodeNotFound;
    // The request has room for one filespace, which the first id decides. With ids in filespaces
    // 3, 3 and 5, the third is refused.
    if (!request.objects.empty() && object.fs != request.fs) return nodeBadRequest;
    request.fs = object.fs;
    request.objects.push_back(id);
    return nodeOk;
}

// Checks all ids before any load starts, so one bad id means that nothing is loaded.
static int begin(NodeSession& session, const Verb& verb, LoadAnswer& answer)
{
    const std::span<std::byte> ids = verb[vb::LoadToc::objIds];
    const std::uint8_t action = verb[vb::LoadToc::action];
    TocRequest request{session.sess.nodeId, session.sess.id};
    request.merges = action == loadSets && verb[vb::LoadToc::setParm] != 0;
    request.type = action == loadSets     ? ImObject::objectSet
                   : action == loadImages ? ImObject::image
                                          : ImObject::tableOfContents;
    // Set first, so that each early return below reports a failed load. Only a successful
    // tocLoadGetStatus replaces it.
    answer.status.load = TocStatus::failed;
    // Each id takes 8 bytes, high byte first: 24 bytes are three ids, 20 bytes are refused.
    if (ids.size() % 8) return nodeBadRequest;
    if (ids.empty()) return nodeNoData;
    {
        TmTxn txn(HERE); // the client may have none open
        for (std::size_t at = 0; at < ids.size(); at += 8)
            if (const int reason = find(session, txn, be64(&ids[at]), action, request)) return reason;
        // imObjectSetFs marks backup sets and is no filespace of the node, so no name is looked up
        // for it.
        if (request.fs != imObjectSetFs)
            if (const ImRc rc = imGetFsName(txn, request.node, request.fs, request.filespace))
                return nodeReasonOf(session, rc);
    }
    // The transaction above is closed by now. The status is asked for at once, so that the first
    // answer already shows how far the load is.
    TocRc rc = tocLoadTocSet(request, nullptr, answer.handle);
    if (!rc) rc = tocLoadGetStatus(answer.handle, session.sess.nodeId, answer.status);
    return nodeReasonOfToc(session, rc);
}

static int act(NodeSession& session, const Verb& verb, LoadAnswer& answer)
{
    // The client's handle goes into the answer too, so status and cancel requests get it back. A
    // new load writes its own handle over it.
    answer.handle = verb[vb::LoadToc::tocSetToken];
    switch (verb[vb::LoadToc::action]) {
    case loadContents:
    case loadImages:
    case loadSets:
        return begin(session, verb, answer);
    case askStatus:
        if (!answer.handle) return nodeNoData;
        return nodeReasonOfToc(session, tocLoadGetStatus(answer.handle, session.sess.nodeId, answer.status));
    // The status becomes `cancelling`, not cancelled, because the load may still be running when
    // the answer goes out. The client has to ask again to see the end.
    case cancelLoad: {
        if (!answer.handle) return nodeNoData;
        const TocRc rc = tocLoadCancel(answer.handle, session.sess.nodeId);
        if (!rc) answer.status.load = TocStatus::cancelling;
        return nodeReasonOfToc(session, rc);
    }
    // Drops what is loaded for the whole node; the handle in the verb plays no part.
    case unload:
        tocUnloadNodeSets(session.sess.nodeId);
        answer.status = {TocStatus::loaded, 100};
        return nodeOk;
    default:
        return nodeInvalidVerb;
    }
}

// A failed action does not fail the verb: its reason travels in the field `rc` of the answer, and
// the return value tells only how the sending went.
static int doLoadToc(NodeSession& session, const Verb& verb)
{
    using namespace vb::LoadTocResp;
    LoadAnswer answer;
    const int reason = act(session, verb, answer);
    VerbBuilder response(VB_LoadTocResp);
    response.set(version, 1)
        .set(tocSetToken, answer.handle)
        .set(status, answer.status.load)
        .set(rc, static_cast<std::uint16_t>(reason))
        .set(percent, answer.status.percent)
        .set(progress, tocAskAfterSeconds);
    return nodeSend(session, response);
}

// ---- Single objects ------------------------------------------------------------------------------------------------

namespace
{
// Call open once and go on only if it returns nodeOk, since send relies on `places`, `loaded` and
// `sets`. Two transactions are in use: `loaded` for rows of the table, the session's own for the
// rows and locks of the sets.
class ChosenObjects // sends single objects of a loaded table of contents
{
public:
    ChosenObjects(NodeSession& session, std::uint8_t repository, std::uint8_t mountWait)
        : session(session), repository(repository), mountWait(mountWait)
    {
    }
    [[nodiscard]] int open(std::uint32_t handle);
    [[nodiscard]] int send(std::uint64_t id);

private:
    [[nodiscard]] int sendFromSet(const ObjectPosition& at);
    [[nodiscard]] int openSet(const ObjectPosition& at);
    [[nodiscard]] int tell(SsRc rc) const;

    NodeSession& session;
    const std::uint8_t repository, mountWait;
    std::unique_ptr<TbHandle> places;
    TmTxn loaded{HERE}; // sees only the loaded tables
    TocSets sets;
    // Describes the set that was opened last. It stays while further objects come from the same
    // set, which saves reading its row again.
    ArchiveObject set;
    std::optional<BfSetInput> input;
};
} // namespace

int ChosenObjects::open(std::uint32_t handle)
{
    // If the transaction could not be started, nothing else is tried.
    TocRc rc = loaded ? tocOpenPosQuery(handle, session.sess.nodeId, places) : tocNoMemory;
    if (!rc) rc = tocShowSet(handle, session.sess.nodeId, loaded);
    if (!rc) rc = tocGetBaseObjIds(handle, session.sess.nodeId, sets);
    // Answered here, since the table in nodeReasonOfToc has no row for this code.
    if (rc == tocWrongState) return nodeDataUnavailable;
    // Success leaves here as well, as nodeOk. What remains below is a handle without a loaded
    // table.
    if (rc != tocNoSession) return nodeReasonOfToc(session, rc);
    nodeTell(session, SESS_RTRV_FAILED_INTERNAL_ERROR);
    return nodeNoSet;
}

int ChosenObjects::tell(SsRc rc) const
{
    outMsgf(SESS_OBJSET_SEND_FAILED, rc, session.sess.id, set.high, session.sess.sessNum, session.sess.id,
            imDataTypeName(set.setData.value_or(1)));
    // Trouble with the data itself is told apart from a set that cannot be reached, such as one
    // without a device class.
    return rc == ssReadFailed || rc == ssDamaged || rc == ssPastEnd ? nodeReadFailed : nodeDataUnavailable;
}

static bool isSame(const AsSdPlace& a, const AsSdPlace& b)
{
    return a.volume == b.volume && a.position == b.position && a.offset == b.offset;
}

// Opens the set at the place of the object. The set is locked against deletion until the client's transaction ends.
int ChosenObjects::openSet(const ObjectPosition& at)
{
    const BfSetPlace place = bfTakeSetPlace(at.place);
    // The open input serves again only if it reports exactly the volume, position and offset of
    // the wanted object. Another place in the same set needs a new input.
    if (input && set.id == at.set && isSame(input->place().at, place.at)) return nodeOk;
    // Closed before `set` can change, so that an open input and the row in `set` do not belong to
    // different sets.
    input.reset();
    ImSetVolumes volumes;
    ImRc rc = set.id == at.set ? imOk : imGetArchiveRow(*session.txn, at.set, set);
    if (!rc) rc = imLockObjSet(*session.txn, set.high, LockMode::shared);
    if (!rc) rc = imGetObjectSetVolumes(*session.txn, set, volumes);
    if (rc) return rc == imNotFound ? int{nodeNoSet} : nodeReasonOf(session, rc);
    const DevClassPointer devClass = pvrFindDevClass(volumes.deviceClass);
    if (!devClass) return tell(ssNoClass);
    // An input that failed to open is dropped, or the test at the top could take it for a usable
    // one.
    const SsRc failed = input.emplace(devClass, volumes.names, imStreamOf(set).set).open(place);
    if (failed) input.reset();
    return failed ? tell(failed) : int{nodeOk};
}

int ChosenObjects::sendFromSet(const ObjectPosition& at)
{
    // Asked in `loaded`, where the object's row is visible, and before any volume is touched.
    if (const ImRc rc = imRtrv(loaded, {session.sess.nodeId, session.sess.owner}, at.id))
        return nodeReasonOf(session, rc);
    if (const int reason = openSet(at)) return reason;
    ObjectSetSend send;
    send.setNode = session.sess.id;
    send.setName = set.high;
    send.onlyObject = at.id;
    send.filespaceNames = sets[at.set];
    std::vector<std::byte> verb;
    // The counter runs for the whole session. If it goes from 5000 to 7500, this object adds 2500
    // to bytesOut.
    const std::uint64_t before = session.sess.objectBytes;
    // Reads the set verb by verb. smSendObject picks out the object named in onlyObject and ends
    // the loop with objectSetEnd.
    for (;;) {
        if (const SsRc rc = input->next(verb)) return tell(rc);
        const int rc = smSendObject(session.sess, send, verb);
        if (rc == objectSetEnd) break;
        if (rc == objectSetOk) continue;
        // The input now stands somewhere inside the object, so the next one must open the set
        // afresh.
        input.reset();
        return smHasEnded(session.sess) ? int{nodeSessionLost} : send.status ? int{send.status} : int{nodeByClient};
    }
    nodeReportObjRestored(session, at.id, loaded);
    const Locked lock(session.sess.mutex);
    session.sess.backup.out++;
    session.sess.backup.bytesOut += session.sess.objectBytes - before;
    return nodeOk;
}

int ChosenObjects::send(std::uint64_t id)
{
    ObjectPosition at;
    const ImRc rc = imGetObjectPosition(*places, id, at);
    // `places` knows only objects that lie in sets. Anything else is sent from the server's
    // storage, with `loaded` to find its row.
    if (rc == imNotFound)
        return nodeSendObject(session, {.repository = repository, .mountWait = mountWait, .shown = loaded}, id);
    return rc ? nodeReasonOf(session, rc) : sendFromSet(at);
}

static int doObjRtrvEnhanced(NodeSession& session, const Verb& verb)
{
    using namespace vb::ObjRtrvEnhanced;
    ChosenObjects chosen(session, verb[repository], verb[mountWait]);
    // The handle, like the other fields read above, is taken from the verb before the first answer
    // can overwrite the buffer.
    if (const int reason = chosen.open(verb[tocHandle])) return reason;
    const std::span<std::byte> received = verb[objIds];
    const std::vector<std::byte> list(received.begin(), received.end()); // a copy: answers use the same buffer
    if (list.empty()) return nodeNoData;
    if (list.size() % 8) return nodeBadRequest;
    smRestoreOf(session.sess) = {};
    // The first failure ends the request; objects sent before it stay sent and counted.
    for (std::size_t at = 0; at < list.size(); at += 8)
        if (const int reason = chosen.send(be64(&list[at]))) return reason;
    return nodeOk;
}

// LoadToc is accepted at any time, which is why begin cannot count on a transaction of the
// session.
static const NodeVerbs verbs{{VB_LoadToc, NodeRule::always, doLoadToc, VB_LoadTocResp},
                             {VB_ObjRtrvEnhanced, NodeRule::query, doObjRtrvEnhanced}};
