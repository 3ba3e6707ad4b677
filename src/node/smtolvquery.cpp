// Clients of the former protocol level find their objects and get them back, by names and the lower half of the id.
#include "inventory/imarchivequery.h"
#include "inventory/imbackupquery.h"
#include "inventory/imimport.h"
#include "node/smaskednode.h"
#include "node/smplace.h"
#include "node/smqueryend.h"
#include "node/smtolv.h"

// Answers queries for archives and backups and sends single objects back, through the handlers
// that the `verbs` table registers. A query turns the fields of the verb into a wanted record,
// runs it in the session's transaction and sends one answer for each row, in the long or the short
// form that the client's function map selects. A retrieve first finds the whole id from names and
// the lower half of the id, then checks the access, and only then sends the data and counts it. A
// backup query for the type below asks about filespaces instead.
static constexpr std::uint8_t filespaceNotes = 4; // a type of objects; fixed: sent

namespace
{
struct Object { // the fields that answers about archives and about backups have
    std::uint32_t fs = 0;
    ImObject type = ImObject::any;
    // These are views and own nothing: the row or string behind them must live until the answer
    // has been built from this record.
    std::string_view high{}, low{}, owner{}, info{};
    std::uint64_t id = 0;
    Date inserted{}, expires{};
};

class Place // where an object's data lies, in the form that the client knows
{
public:
    Place(NodeSession& node, bool hasOrder) : node(node), place(hasOrder) {}
    // Has to be called for each object before `volume` and `sort`, because one Place serves all
    // rows of a query. When the client did not ask for the order, nothing is looked up and the
    // result is `nodeOk`.
    [[nodiscard]] int find(std::uint64_t id) { return place.hasOrder ? place.find(node, id) : nodeOk; }
    bool isLong() const { return node.sess.funcMap.has(takesLongAnswers); }
    std::uint32_t volume() const { return place.order.volume; }
    std::uint64_t sort() const { return place.packedOrder(); }

private:
    NodeSession& node;
    ObjectPlace place;
};
} // namespace

// The fields with which all forms of answers begin.
static VerbBuilder begin(VerbCode code, const Object& object)
{
    using namespace vb::BackQryResp1;
    // The fields of BackQryResp1 are set for archive answers and long forms too. That holds only
    // while all these verbs have them in the same places.
    VerbBuilder answer(code);
    answer.set(fsId, tolvPutShortId(object.fs)).set(objType, smObjTypeToWire(static_cast<std::uint8_t>(object.type)));
    answer.set(hl, object.high).set(ll, object.low).set(owner, tolvTextOut(object.owner));
    // The cast keeps the lower 32 bits: id 4294967301, which is 2^32 + 5, is sent as 5. Two
    // objects can thus show the same number, so a retrieve must send the names along with it.
    return answer.set(objIdLow, static_cast<std::uint32_t>(object.id));
}

// ---- Archives ------------------------------------------------------------------------------------------------------

static int sendArchive(NodeSession& node, const ImFoundArchive& archive, const Place& place)
{
    // Filled by position, so the order must be that of the fields of Object. Four neighbours are
    // texts, and the compiler would not notice if two of them were swapped.
    const Object object{archive.fs,   archive.type, archive.high,     archive.low,    archive.owner,
                        archive.info, archive.id,   archive.inserted, archive.expires};
    // The forms differ in how they tell the place: the long one has the packed order, the short
    // one just the volume.
    if (place.isLong()) {
        using namespace vb::ArchQryRespEnhanced1;
        VerbBuilder answer = begin(VB_ArchQryRespEnhanced1, object);
        answer.set(retrieveSort, place.sort()).set(insertDate, object.inserted).set(expireDate, object.expires);
        return nodeSend(node, answer.set(description, archive.description).set(objInfo, textAsBytes(object.info)));
    }
    using namespace vb::ArchQryResp1;
    VerbBuilder answer = begin(VB_ArchQryResp1, object);
    answer.set(retrieveOrder0, place.volume()).set(insertDate, object.inserted).set(expireDate, object.expires);
    return nodeSend(node, answer.set(description, archive.description).set(objInfo, textAsBytes(object.info)));
}

static int tolvArchiveQuery(NodeSession& node, const Verb& verb)
{
    using namespace vb::ArchQry1;
    AskedNode asked;
    if (const int reason = nodeFindAsked(node, tolvTextIn(verb[vb::ArchQry1::node]), asked)) return reason;
    ImArchiveWanted wanted{asked.id, tolvGetShortId(verb[fsId])};
    // For `any` the list of types stays as it was built, instead of naming `any` as a type to look
    // for.
    if (const auto type = static_cast<ImObject>(smObjTypeFromWire(verb[objType])); type != ImObject::any)
        wanted.types = {type};
    // Names and description may hold wildcards of the client and are translated as patterns; the
    // owner is taken as plain text.
    wanted.high = tolvWildcardsIn(verb[hl]);
    wanted.low = tolvWildcardsIn(verb[ll]);
    wanted.owner = tolvTextIn(verb[owner]);
    wanted.description = tolvWildcardsIn(verb[description]);
    wanted.insertedFrom = verb[insertFrom];
    wanted.insertedTo = verb[insertTo];
    wanted.expiresFrom = verb[expireFrom];
    wanted.expiresTo = verb[expireTo];
    Place place(node, verb[wantOrder] == 1);
    // The query is given both the asking session, by node and owner, and in `wanted` the node
    // whose archives are asked for. The two may differ.
    ImArchiveQuery query(*node.txn, {node.sess.nodeId, node.sess.owner}, std::move(wanted));
    bool hasAnswered = false;
    ImFoundArchive archive;
    ImRc rc;
    // The flag is set in the loop's step, so only after a row has been sent. Whatever ends the
    // loop, the last row or a failure, is in `rc` for nodeEndQuery to sort out.
    for (; !(rc = query.next(archive)); hasAnswered = true) {
        int failed = place.find(archive.id);
        if (!failed) failed = sendArchive(node, archive, place);
        if (failed) return failed;
    }
    return nodeEndQuery(node, rc, hasAnswered);
}

// ---- Backups -------------------------------------------------------------------------------------------------------

static int sendBackup(NodeSession& node, const Object& object, ImState at, const Place& place)
{
    const auto stateSent = static_cast<std::uint8_t>(at);
    if (place.isLong()) {
        using namespace vb::BackQryRespEnhanced1;
        VerbBuilder answer = begin(VB_BackQryRespEnhanced1, object);
        answer.set(state, stateSent).set(retrieveSort, place.sort()).set(insertDate, object.inserted);
        return nodeSend(node, answer.set(expireDate, object.expires).set(objInfo, textAsBytes(object.info)));
    }
    using namespace vb::BackQryResp1;
    VerbBuilder answer = begin(VB_BackQryResp1, object);
    answer.set(state, stateSent).set(retrieveOrder0, place.volume()).set(insertDate, object.inserted);
    return nodeSend(node, answer.set(expireDate, object.expires).set(objInfo, textAsBytes(object.info)));
}

// Sends information about a filespace in the form of a backup, with `kind` in the field for the filespace's id.
static int sendNote(NodeSession& node, std::string_view kind, const Object& note)
{
    // Made only to learn which form the client takes; a filespace has no place, so `find` is not
    // called.
    const Place place(node, false);
    const VerbCode code = place.isLong() ? VB_BackQryRespEnhanced1 : VB_BackQryResp1;
    VerbBuilder answer(code);
    answer.set(vb::BackQryResp1::fsId, textAsBytes(kind)).set(vb::BackQryResp1::objType, filespaceNotes);
    answer.set(vb::BackQryResp1::hl, note.high).set(vb::BackQryResp1::ll, note.low).set(vb::BackQryResp1::state, 1);
    if (place.isLong())
        answer.set(vb::BackQryRespEnhanced1::expireDate, foreverDate)
            .set(vb::BackQryRespEnhanced1::objInfo, textAsBytes(note.info));
    else
        answer.set(vb::BackQryResp1::expireDate, foreverDate).set(vb::BackQryResp1::objInfo, textAsBytes(note.info));
    return nodeSend(node, answer);
}

// Returns a string of its own, which callers must keep in a variable while an Object points to it.
static std::string shortId(std::uint32_t id) { return std::string(bytesAsText(tolvPutShortId(id))); }

static int tolvFilespaceQuery(NodeSession& node, const Verb& verb, const AskedNode& asked)
{
    using namespace vb::BackQry1;
    // The word stands in the field that otherwise holds a filespace id. It asks for an id from
    // imAssignImportFsId, which goes back as the info of a note.
    if (nodeTextOf(verb, fsId) == "corrname") {
        if (!asked.isOwn) return nodeNotFound;
        std::uint32_t id = 0;
        if (const ImRc rc = imAssignImportFsId(*node.txn, asked.id, id)) return nodeReasonOf(node, rc);
        const std::string next = shortId(id);
        return sendNote(node, "corrname", {.info = next});
    }
    bool hasAnswered = false;
    int failed = nodeOk;
    const ImRc rc = imForEachFs(*node.txn, asked.id, tolvWildcardsIn(verb[hl]), [&](const Filespace& fs) {
        // Returning true goes on with the next filespace. Those that the session may not see, or
        // whose id is above the highest of this protocol level, are passed over and do not count
        // as answers.
        if (!asked.shows(fs.id) || fs.id > tolvHighestFs) return true;
        const std::string id = shortId(fs.id);
        failed = sendNote(node, "fsinfo", {.high = fs.name, .low = id, .info = fs.info});
        hasAnswered = true;
        // A note that could not be sent stops the walk.
        return failed == nodeOk;
    });
    // Looked at before `rc`, because a failure to send has ended the walk from inside and is the
    // true cause.
    if (failed) return failed;
    return rc ? nodeReasonOf(node, rc) : hasAnswered ? nodeOk : nodeNotFound;
}

static int tolvBackupQuery(NodeSession& node, const Verb& verb)
{
    using namespace vb::BackQry1;
    AskedNode asked;
    if (const int reason = nodeFindAsked(node, tolvTextIn(verb[vb::BackQry1::node]), asked)) return reason;
    // Must come before the type is read as a kind of backup: notes share the verb, but not the
    // meaning of its fields.
    if (verb[objType] == filespaceNotes) return tolvFilespaceQuery(node, verb, asked);
    ImBackupsWanted wanted{asked.id, tolvGetShortId(verb[fsId])};
    wanted.types = static_cast<ImBackupTypes>(smObjTypeFromWire(verb[objType]));
    wanted.high = tolvWildcardsIn(verb[hl]);
    wanted.low = tolvWildcardsIn(verb[ll]);
    wanted.owner = tolvTextIn(verb[owner]);
    // Only 1 and 2 narrow the search to a state. With another value, such as 0, the default of
    // `wanted` remains.
    if (const std::uint8_t only = verb[state]; only == 1 || only == 2) wanted.state = static_cast<ImState>(only);
    Place place(node, verb[wantOrder] == 1);
    ImBackupQuery query(*node.txn, {node.sess.nodeId, node.sess.owner}, std::move(wanted));
    return nodeAnswerAll(node, query, false, [&](const BackupObject& row) {
        // The expiration date is left out here, as a backup's row does not supply it; the next
        // call works it out from the row.
        Object object{row.fs, row.type, row.high, row.low, row.owner, row.info, row.id, row.inserted};
        if (const ImRc rc = imGetBackupExpiration(*node.txn, row, object.expires)) return nodeReasonOf(node, rc);
        const int failed = place.find(row.id);
        return failed ? failed : sendBackup(node, object, row.state, place);
    });
}

// ---- Objects -------------------------------------------------------------------------------------------------------

static int tolvSendObjectData(NodeSession& node, std::uint64_t id, ObjectCounts SmSession::*counts)
{
    // The session's byte counter runs on over all objects, so the size of this one is a
    // difference: 5000 before and 12000 after make 7000.
    const std::uint64_t before = node.sess.objectBytes;
    if (const int reason = smRetrieveBitfile(node, {.id = id})) return reason;
    smReportObjRestored(node, id);
    // Reached only after success, so a failed retrieve is not counted. The session's mutex guards
    // both counters, which `counts` selects for archives or backups.
    const Locked lock(node.sess.mutex);
    (node.sess.*counts).out++;
    (node.sess.*counts).bytesOut += node.sess.objectBytes - before;
    return nodeOk;
}

// Reads the fields that ArchRtrv1 and BackRtrv1 have in the same places.
template <typename Row> static int describe(NodeSession& node, const Verb& verb, Row& like)
{
    using namespace vb::ArchRtrv1;
    AskedNode asked;
    if (const int reason = nodeFindAsked(node, tolvTextIn(verb[vb::ArchRtrv1::node]), asked)) return reason;
    like.node = asked.id;
    like.fs = tolvGetShortId(verb[fsId]);
    like.type = static_cast<ImObject>(smObjTypeFromWire(verb[objType]));
    // The names are taken as they are, without translating wildcards, because a retrieve means one
    // object.
    like.high = verb[hl];
    like.low = verb[ll];
    like.copyGroup = tolvCopyGroup;
    return nodeOk;
}

static int tolvArchiveRetrieve(NodeSession& node, const Verb& verb)
{
    ArchiveObject like;
    if (const int reason = describe(node, verb, like)) return reason;
    std::uint64_t id = 0;
    ImRc rc = imFindImportArchive(*node.txn, like, verb[vb::ArchRtrv1::objIdLow], id);
    ImFoundArchive found;
    // The id came from what the client sent, so this asks whether the session may have that
    // object. Without this step the data would go out on a match of names alone.
    if (!rc) rc = imTestArchiveObject(*node.txn, {node.sess.nodeId, node.sess.owner}, id, found);
    return rc ? nodeReasonOf(node, rc) : tolvSendObjectData(node, id, &SmSession::archive);
}

static int tolvBackupRetrieve(NodeSession& node, const Verb& verb)
{
    BackupObject like;
    if (const int reason = describe(node, verb, like)) return reason;
    std::uint64_t id = 0;
    ImRc rc = imFindImportBackup(*node.txn, like, verb[vb::BackRtrv1::objIdLow], id);
    // The same check of access for backups; `id` is whole by now and no longer the half that the
    // client sent.
    if (!rc) rc = imRtrv(*node.txn, {node.sess.nodeId, node.sess.owner}, id);
    return rc ? nodeReasonOf(node, rc) : tolvSendObjectData(node, id, &SmSession::backup);
}

static const NodeVerbs verbs{{VB_ArchQry1, NodeRule::query, tolvOnly<tolvArchiveQuery>},
                             {VB_BackQry1, NodeRule::query, tolvOnly<tolvBackupQuery>},
                             {VB_ArchRtrv1, NodeRule::query, tolvOnly<tolvArchiveRetrieve>},
                             {VB_BackRtrv1, NodeRule::query, tolvOnly<tolvBackupRetrieve>}};
