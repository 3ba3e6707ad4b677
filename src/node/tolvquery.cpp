// Clients of the former protocol level find their objects and get them back, by names and the lower half of the id.
#include "inventory/imarchivequery.h"
#include "inventory/imbackupquery.h"
#include "inventory/imimport.h"
#include "node/askednode.h"
#include "node/place.h"
#include "node/queryend.h"
#include "node/tolv.h"

// Answers queries of the former protocol level and sends back the objects found. A query handler
// settles whose objects are asked for, translates the patterns, and sends one answer per row in a
// short or a long form, which Place chooses from the functions the client has announced. The
// client gets only the lower half of each id, so the retrieve handlers use it with the names to
// find the full id, check access, and then send the data. Queries for the filespace type are
// answered with filespaces dressed up as backups.
static constexpr std::uint8_t filespaceNotes = 4; // a type of objects; fixed: sent

namespace
{
// The texts are views into the row or into strings of the caller, which must live until the answer
// is built. Both kinds of rows fill this struct by position, so a change in the order of the
// fields must be made there too.
struct Object { // the fields that answers about archives and about backups have
    std::uint32_t fs = 0;
    ImObject type = ImObject::any;
    std::string_view high{}, low{}, owner{}, info{};
    std::uint64_t id = 0;
    Date inserted{}, expires{};
};

class Place // where an object's data lies, in the form that the client knows
{
public:
    // `hasOrder` is true if the client asked for the order of retrieval. One Place serves all rows
    // of a query, and find moves it to the next object.
    Place(NodeSession& session, bool hasOrder) : session(session), place(hasOrder) {}
    // Without a wish for the order nothing is looked up, which spares one search per row.
    [[nodiscard]] int find(std::uint64_t id) { return place.hasOrder ? place.find(session, id) : nodeOk; }
    bool isLong() const { return session.sess.funcMap.has(takesLongAnswers); }
    // The short answer has room for the volume alone, so its clients can sort by volume but not
    // within one. The long answer carries the packed order.
    std::uint32_t volume() const { return place.order.volume; }
    std::uint64_t sort() const { return place.packedOrder(); }

private:
    NodeSession& session;
    ObjectPlace place;
};
} // namespace

// The fields with which all forms of answers begin.
static VerbBuilder begin(VerbCode code, const Object& object)
{
    using namespace vb::BackQryResp1;
    // The fields of BackQryResp1 are used for all four answer codes. This works only while these
    // six fields lie in the same places in each of them.
    VerbBuilder answer(code);
    answer.set(fsId, tolvPutShortId(object.fs)).set(objType, smObjTypeToWire(static_cast<std::uint8_t>(object.type)));
    answer.set(hl, object.high).set(ll, object.low).set(owner, tolvTextOut(object.owner));
    // The upper half of the id is dropped: 0x100000005 is sent as 5. The client returns this
    // number when it retrieves the object.
    return answer.set(objIdLow, static_cast<std::uint32_t>(object.id));
}

// ---- Archives ------------------------------------------------------------------------------------------------------

static int sendArchive(NodeSession& session, const ImFoundArchive& archive, const Place& place)
{
    const Object object{archive.fs,   archive.type, archive.high,     archive.low,    archive.owner,
                        archive.info, archive.id,   archive.inserted, archive.expires};
    // After the common fields the two forms differ, so each branch takes its fields from its own
    // namespace.
    if (place.isLong()) {
        using namespace vb::ArchQryRespEnhanced1;
        VerbBuilder answer = begin(VB_ArchQryRespEnhanced1, object);
        answer.set(retrieveSort, place.sort()).set(insertDate, object.inserted).set(expireDate, object.expires);
        return nodeSend(session, answer.set(description, archive.description).set(objInfo, textAsBytes(object.info)));
    }
    using namespace vb::ArchQryResp1;
    VerbBuilder answer = begin(VB_ArchQryResp1, object);
    answer.set(retrieveOrder0, place.volume()).set(insertDate, object.inserted).set(expireDate, object.expires);
    return nodeSend(session, answer.set(description, archive.description).set(objInfo, textAsBytes(object.info)));
}

static int tolvArchiveQuery(NodeSession& session, const Verb& verb)
{
    using namespace vb::ArchQry1;
    AskedNode asked;
    // The node asked about may be another than the session's own. `asked` says whose objects to
    // search, while the query below is still run in the name of the session's node and owner.
    if (const int reason = nodeFindAsked(session, tolvTextIn(verb[vb::ArchQry1::node]), asked)) return reason;
    ImArchiveWanted wanted{asked.id, tolvGetShortId(verb[fsId])};
    // For `any` the list of types keeps its default instead of holding `any` as a type.
    if (const auto type = static_cast<ImObject>(smObjTypeFromWire(verb[objType])); type != ImObject::any)
        wanted.types = {type};
    // The names need only their wildcards changed; node and owner are in EBCDIC as well and go
    // through tolvTextIn.
    wanted.high = tolvWildcardsIn(verb[hl]);
    wanted.low = tolvWildcardsIn(verb[ll]);
    wanted.owner = tolvTextIn(verb[owner]);
    wanted.description = tolvWildcardsIn(verb[description]);
    wanted.insertedFrom = verb[insertFrom];
    wanted.insertedTo = verb[insertTo];
    wanted.expiresFrom = verb[expireFrom];
    wanted.expiresTo = verb[expireTo];
    Place place(session, verb[wantOrder] == 1);
    ImArchiveQuery query(*session.txn, {session.sess.nodeId, session.sess.owner}, std::move(wanted));
    bool hasAnswered = false;
    ImFoundArchive archive;
    ImRc rc;
    // hasAnswered is set after a row has been sent, so it stays false if there was none.
    // nodeEndQuery needs it together with the code that ended the loop.
    for (; !(rc = query.next(archive)); hasAnswered = true) {
        int failed = place.find(archive.id);
        if (!failed) failed = sendArchive(session, archive, place);
        if (failed) return failed;
    }
    return nodeEndQuery(session, rc, hasAnswered);
}

// ---- Backups -------------------------------------------------------------------------------------------------------

static int sendBackup(NodeSession& session, const Object& object, ImState at, const Place& place)
{
    // The number of the enumerator is what the client gets; tolvBackupQuery reads 1 and 2 back the
    // same way.
    const auto stateSent = static_cast<std::uint8_t>(at);
    if (place.isLong()) {
        using namespace vb::BackQryRespEnhanced1;
        VerbBuilder answer = begin(VB_BackQryRespEnhanced1, object);
        answer.set(state, stateSent).set(retrieveSort, place.sort()).set(insertDate, object.inserted);
        return nodeSend(session, answer.set(expireDate, object.expires).set(objInfo, textAsBytes(object.info)));
    }
    using namespace vb::BackQryResp1;
    VerbBuilder answer = begin(VB_BackQryResp1, object);
    answer.set(state, stateSent).set(retrieveOrder0, place.volume()).set(insertDate, object.inserted);
    return nodeSend(session, answer.set(expireDate, object.expires).set(objInfo, textAsBytes(object.info)));
}

// Sends information about a filespace in the form of a backup, with `kind` in the field for the filespace's id.
static int sendNote(NodeSession& session, std::string_view kind, const Object& note)
{
    // Serves only to ask which form the client takes; a filespace has no place in storage.
    const Place place(session, false);
    const VerbCode code = place.isLong() ? VB_BackQryRespEnhanced1 : VB_BackQryResp1;
    VerbBuilder answer(code);
    // A text such as "fsinfo" stands where a backup has its two-byte id, and tells the client how
    // to read the rest.
    answer.set(vb::BackQryResp1::fsId, textAsBytes(kind)).set(vb::BackQryResp1::objType, filespaceNotes);
    // State is set through the short form's fields for both forms, so it must lie in the same
    // place in both. The two fields below do not, hence the branches.
    answer.set(vb::BackQryResp1::hl, note.high).set(vb::BackQryResp1::ll, note.low).set(vb::BackQryResp1::state, 1);
    if (place.isLong())
        answer.set(vb::BackQryRespEnhanced1::expireDate, foreverDate)
            .set(vb::BackQryRespEnhanced1::objInfo, textAsBytes(note.info));
    else
        answer.set(vb::BackQryResp1::expireDate, foreverDate).set(vb::BackQryResp1::objInfo, textAsBytes(note.info));
    return nodeSend(session, answer);
}

// Returns a string of its own, because the array that holds the bytes is gone at the end of the
// statement.
static std::string shortId(std::uint32_t id) { return std::string(bytesAsText(tolvPutShortId(id))); }

static int tolvFilespaceQuery(NodeSession& session, const Verb& verb, const AskedNode& asked)
{
    using namespace vb::BackQry1;
    // The client asks for the id of its next filespace. As this assigns an id, it is allowed only
    // for the session's own node.
    if (nodeTextOf(verb, fsId) == "corrname") {
        if (!asked.isOwn) return nodeNotFound;
        std::uint32_t id = 0;
        if (const ImRc rc = imAssignImportFsId(*session.txn, asked.id, id)) return nodeReasonOf(session, rc);
        // Kept in a variable, since the note only refers to the text. The answer carries it in
        // objInfo, where tolvFilespaceInsert also expects it.
        const std::string next = shortId(id);
        return sendNote(session, "corrname", {.info = next});
    }
    bool hasAnswered = false;
    int failed = nodeOk;
    // The callback returns true to go on and false to stop. A failed sending stops the walk, and
    // its reason is kept in `failed`.
    const ImRc rc = imForEachFs(*session.txn, asked.id, tolvWildcardsIn(verb[hl]), [&](const Filespace& fs) {
        // Filespaces that the asker may not see are passed over, and so are ids above 65535, which
        // do not fit into two bytes.
        if (!asked.shows(fs.id) || fs.id > tolvHighestFs) return true;
        const std::string id = shortId(fs.id);
        failed = sendNote(session, "fsinfo", {.high = fs.name, .low = id, .info = fs.info});
        hasAnswered = true;
        return failed == nodeOk;
    });
    // Tested before `rc`, so that the client's side of the trouble is reported and not the result
    // of a walk that was cut short.
    if (failed) return failed;
    return rc ? nodeReasonOf(session, rc) : hasAnswered ? nodeOk : nodeNotFound;
}

static int tolvBackupQuery(NodeSession& session, const Verb& verb)
{
    using namespace vb::BackQry1;
    AskedNode asked;
    if (const int reason = nodeFindAsked(session, tolvTextIn(verb[vb::BackQry1::node]), asked)) return reason;
    // Branches off before the id is read as a number, because the field may hold "corrname".
    if (verb[objType] == filespaceNotes) return tolvFilespaceQuery(session, verb, asked);
    ImBackupsWanted wanted{asked.id, tolvGetShortId(verb[fsId])};
    wanted.types = static_cast<ImBackupTypes>(smObjTypeFromWire(verb[objType]));
    wanted.high = tolvWildcardsIn(verb[hl]);
    wanted.low = tolvWildcardsIn(verb[ll]);
    wanted.owner = tolvTextIn(verb[owner]);
    // Other values, such as 0, do not narrow the search and leave the default state.
    if (const std::uint8_t only = verb[state]; only == 1 || only == 2) wanted.state = static_cast<ImState>(only);
    Place place(session, verb[wantOrder] == 1);
    ImBackupQuery query(*session.txn, {session.sess.nodeId, session.sess.owner}, std::move(wanted));
    return nodeAnswerAll(session, query, false, [&](const BackupObject& row) {
        // `expires` is left out here because the row does not hold it; the next step works it out
        // for each backup.
        Object object{row.fs, row.type, row.high, row.low, row.owner, row.info, row.id, row.inserted};
        if (const ImRc rc = imGetBackupExpiration(*session.txn, row, object.expires)) return nodeReasonOf(session, rc);
        const int failed = place.find(row.id);
        return failed ? failed : sendBackup(session, object, row.state, place);
    });
}

// ---- Objects -------------------------------------------------------------------------------------------------------

static int tolvSendObjectData(NodeSession& session, std::uint64_t id, ObjectCounts SmSession::*counts)
{
    // `counts` points to the member of the session that is to be raised, archive or backup. The
    // bytes are the growth of the session's counter: from 1000 to 4000 adds 3000. A failed
    // retrieval returns before anything is counted.
    const std::uint64_t before = session.sess.objectBytes;
    if (const int reason = nodeRetrieveBitfile(session, {.id = id})) return reason;
    nodeReportObjRestored(session, id);
    // The counts are changed under the session's mutex, and only after the data has gone out, so
    // the lock is not held while sending.
    const Locked lock(session.sess.mutex);
    (session.sess.*counts).out++;
    (session.sess.*counts).bytesOut += session.sess.objectBytes - before;
    return nodeOk;
}

// Reads the fields that ArchRtrv1 and BackRtrv1 have in the same places.
template <typename Row> static int describe(NodeSession& session, const Verb& verb, Row& like)
{
    using namespace vb::ArchRtrv1;
    AskedNode asked;
    if (const int reason = nodeFindAsked(session, tolvTextIn(verb[vb::ArchRtrv1::node]), asked)) return reason;
    like.node = asked.id;
    like.fs = tolvGetShortId(verb[fsId]);
    like.type = static_cast<ImObject>(smObjTypeFromWire(verb[objType]));
    // Taken as they are, without translating wildcards: a retrieval means one object, not a
    // pattern.
    like.high = verb[hl];
    like.low = verb[ll];
    // The same constant with which tolvnode.cpp stores objects; with another value the search
    // would not match them.
    like.copyGroup = tolvCopyGroup;
    return nodeOk;
}

static int tolvArchiveRetrieve(NodeSession& session, const Verb& verb)
{
    ArchiveObject like;
    if (const int reason = describe(session, verb, like)) return reason;
    std::uint64_t id = 0;
    // The names and the lower half of the id give the full id, which the steps after this use.
    ImRc rc = imFindImportArchive(*session.txn, like, verb[vb::ArchRtrv1::objIdLow], id);
    ImFoundArchive found;
    // Finding the object is not enough: it is tested for the session's node and owner before any
    // data is sent, as `like` may name another node.
    if (!rc) rc = imTestArchiveObject(*session.txn, {session.sess.nodeId, session.sess.owner}, id, found);
    return rc ? nodeReasonOf(session, rc) : tolvSendObjectData(session, id, &SmSession::archive);
}

static int tolvBackupRetrieve(NodeSession& session, const Verb& verb)
{
    BackupObject like;
    if (const int reason = describe(session, verb, like)) return reason;
    std::uint64_t id = 0;
    ImRc rc = imFindImportBackup(*session.txn, like, verb[vb::BackRtrv1::objIdLow], id);
    // For backups imRtrv takes the part that imTestArchiveObject has for archives, and runs before
    // the data is sent.
    if (!rc) rc = imRtrv(*session.txn, {session.sess.nodeId, session.sess.owner}, id);
    return rc ? nodeReasonOf(session, rc) : tolvSendObjectData(session, id, &SmSession::backup);
}

// All four run under NodeRule::query, the retrievals included, since they change nothing in the
// inventory's objects.
static const NodeVerbs verbs{{VB_ArchQry1, NodeRule::query, tolvOnly<tolvArchiveQuery>},
                             {VB_BackQry1, NodeRule::query, tolvOnly<tolvBackupQuery>},
                             {VB_ArchRtrv1, NodeRule::query, tolvOnly<tolvArchiveRetrieve>},
                             {VB_BackRtrv1, NodeRule::query, tolvOnly<tolvBackupRetrieve>}};
