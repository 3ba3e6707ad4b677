// Queries and changes of archives. Other servers store volumes here, each as an archive.
#include <algorithm>

#include "bitfile/bfquery.h"
#include "inventory/imarchive.h"
#include "inventory/imarchivequery.h"
#include "inventory/imlongname.h"
#include "kernel/bytes.h"
#include "node/askednode.h"
#include "node/place.h"
#include "node/queryend.h"

static bool isServer(const SmSession& sess) { return sess.kind == SessionKind::serverNode; }

// ---- Volumes of other servers --------------------------------------------------------------------------------------

// Offsets in the information of a volume's archive; fixed: stored.
enum VolumeInfo : std::size_t { volumeSize = 1, volumeIsDamaged = 9, volumeIsMarked = 10, volumeMarkDate = 34 };

static bool isMarked(std::string_view info) { return info.size() > volumeIsMarked && info[volumeIsMarked] == 1; }

// Enters the size and the state of the volume, if the information has fields for them.
static ImRc describeVolume(TmTxnDesc* txn, std::uint64_t id, std::string& info)
{
    StoredObject object;
    BfObjectState state;
    if (const ImRc rc = imGetObject(txn, id, object)) return rc;
    if (info.size() <= volumeIsDamaged) return imOk;
    if (const BfRc rc = bfGetObjectState(txn, id, state); rc && rc != bfNotFound) return imInternal;
    const std::uint64_t header = object.headerSize.value_or(0);
    putBe64(info.data() + volumeSize, state.size - std::min(state.size, header));
    info[volumeIsDamaged] = state.isDamaged;
    return imOk;
}

static void dateMark(std::string& info)
{
    if (info.size() < volumeMarkDate + verbDateSize) return;
    smDateToVerb(isMarked(info) ? localDate() : noDate, reinterpret_cast<std::byte*>(info.data()) + volumeMarkDate);
}

// ---- The question --------------------------------------------------------------------------------------------------

static std::vector<ImObject> typesOf(std::uint8_t wire)
{
    enum : std::uint8_t { filesAndDirectories = 0, objectSets = 23, allArchives = 99 };
    switch (const std::uint8_t type = smObjTypeFromWire(wire)) {
    case filesAndDirectories:
        return {ImObject::directory, ImObject::file};
    case objectSets:
        return {ImObject::objectSet, ImObject::objectSetDifference};
    case allArchives:
        return {ImObject::directory, ImObject::file, ImObject::image, ImObject::objectSet,
                ImObject::objectSetDifference};
    default:
        return {static_cast<ImObject>(type)};
    }
}

static constexpr std::uint8_t withMarkedVolumes = 4; // an object type in queries: volumes, even if marked for deletion

static ImArchiveWanted readQuestion(const Verb& verb, std::uint32_t node)
{
    ImArchiveWanted wanted{.node = node};
    wanted.fs = verb[vb::ArchQry::fsId];
    const std::uint8_t type = verb[vb::ArchQry::objType];
    wanted.types = typesOf(type == withMarkedVolumes ? 1 : type);
    wanted.high = verb[vb::ArchQry::hl];
    wanted.low = verb[vb::ArchQry::ll];
    wanted.owner = verb[vb::ArchQry::owner];
    wanted.description = verb[vb::ArchQry::description];
    wanted.copyGroup = verb[vb::ArchQry::copyGroupId];
    wanted.managementClass = verb[vb::ArchQry::mgmtClassId];
    wanted.insertedFrom = verb[vb::ArchQry::insertFrom];
    wanted.insertedTo = verb[vb::ArchQry::insertTo];
    wanted.expiresFrom = verb[vb::ArchQry::expireFrom];
    wanted.expiresTo = verb[vb::ArchQry::expireTo];
    return wanted;
}

// ---- The answers ---------------------------------------------------------------------------------------------------

namespace
{
struct AnswerFields { // the fields of both forms of the answer
    VerbCode code;
    VerbNumber<std::uint32_t> fs, copyGroup, managementClass;
    VerbNumber<std::uint64_t> id;
    VerbNumber<std::uint8_t> type, mediaClass, constant;
    VerbDate inserted, expires;
    VerbText high, low, owner, description;
    VerbBlock info;
};
} // namespace

static VerbBuilder describe(const AnswerFields& to, const ImFoundArchive& archive, const ObjectPlace& place)
{
    VerbBuilder answer(to.code);
    answer.set(to.fs, archive.fs).set(to.copyGroup, archive.copyGroup).set(to.managementClass, archive.managementClass);
    answer.set(to.id, archive.id).set(to.type, smObjTypeToWire(static_cast<std::uint8_t>(archive.type)));
    answer.set(to.mediaClass, place.mediaClass()).set(to.constant, 1);
    answer.set(to.inserted, archive.inserted).set(to.expires, archive.expires);
    answer.set(to.high, archive.high).set(to.low, archive.low).set(to.owner, archive.owner);
    answer.set(to.description, archive.description).set(to.info, std::as_bytes(std::span(archive.info)));
    return answer;
}

static VerbBuilder answerFor(const SmSession& sess, const ImFoundArchive& archive, const ObjectPlace& place)
{
    namespace Old = vb::ArchQryResp;
    namespace New = vb::ArchQryRespEnhanced2;
    static constexpr AnswerFields oldForm{VB_ArchQryResp,  Old::fsId,        Old::copyGroupId, Old::mgmtClassId,
                                          Old::objId,      Old::objType,     Old::mediaClass,  Old::constant64,
                                          Old::insertDate, Old::expireDate,  Old::hl,          Old::ll,
                                          Old::owner,      Old::description, Old::objInfo};
    static constexpr AnswerFields newForm{VB_ArchQryRespEnhanced2,
                                          New::fsId,
                                          New::copyGroupId,
                                          New::mgmtClassId,
                                          New::objId,
                                          New::objType,
                                          New::mediaClass,
                                          New::constant76,
                                          New::insertDate,
                                          New::expireDate,
                                          New::hl,
                                          New::ll,
                                          New::owner,
                                          New::description,
                                          New::objInfo};
    if (!sess.funcMap.has(takesWholeOrder))
        return describe(oldForm, archive, place).set(Old::retrieveOrder, place.packedOrder());
    return describe(newForm, archive, place)
        .set(New::retrieveOrder0, place.order.volume)
        .set(New::retrieveOrder1, place.order.position)
        .set(New::retrieveOrder2, place.order.offset)
        .set(New::retentionRuns, archive.hasBegun ? 1 : 2)
        .set(New::held, archive.isHeld() ? 2 : 1);
}

static int doArchQry(NodeSession& session, const Verb& verb)
{
    AskedNode asked;
    if (const int reason = nodeFindAsked(session, verb[vb::ArchQry::node], asked, nodeNoNode)) return reason;
    const bool hidesMarked = isServer(session.sess) && verb[vb::ArchQry::objType] != withMarkedVolumes;
    ObjectPlace place(verb[vb::ArchQry::wantOrder] == 1);
    ImArchiveQuery query(*session.txn, {session.sess.nodeId, session.sess.owner}, readQuestion(verb, asked.id));
    bool hasAnswered = false;
    ImFoundArchive archive;
    ImRc rc;
    while (!(rc = query.next(archive))) {
        if (hidesMarked && isMarked(archive.info)) continue;
        if (isServer(session.sess) && (rc = describeVolume(*session.txn, archive.id, archive.info))) break;
        if (const int reason = place.find(session, archive.id)) return reason;
        VerbBuilder answer = answerFor(session.sess, archive, place);
        if (const int reason = nodeSend(session, answer)) return reason;
        hasAnswered = true;
    }
    return nodeEndQuery(session, rc, hasAnswered);
}

// ---- Changes -------------------------------------------------------------------------------------------------------

static int doArchRename(NodeSession& session, const Verb& verb)
{
    const std::string high(verb[vb::ArchRename::newHl]), low(verb[vb::ArchRename::newLl]);
    if (imIsLongNameReference(high)) return nodeBadRequest;
    const auto type = static_cast<ImObject>(smObjTypeFromWire(verb[vb::ArchRename::objType]));
    session.changes->add(ImArchiveRename{verb[vb::ArchRename::objId],
                                         {session.sess.nodeId, verb[vb::ArchRename::fsId], type, high, low}});
    return nodeOk;
}

static int doArchUpd(NodeSession& session, const Verb& verb)
{
    enum : std::uint16_t { owner = 1, info = 2, description = 4, beginOfRetention = 8 }; // fixed: sent
    const std::uint16_t flags = verb[vb::ArchUpd::updateFlags];
    ImArchiveUpdate change{verb[vb::ArchUpd::objId]};
    if (flags & owner) change.owner = verb[vb::ArchUpd::owner];
    if (flags & description) change.description = verb[vb::ArchUpd::description];
    if (flags & info) {
        change.info = nodeTextOf(verb, vb::ArchUpd::objInfo);
        if (isServer(session.sess)) dateMark(*change.info);
    }
    if (flags & (owner | info | description)) {
        const ImRequester requester{.node = session.sess.nodeId, .owner = session.sess.owner, .date = session.date};
        ImRc rc = imCheckDate();
        if (!rc) rc = imUpdateArchive(*session.txn, requester, change);
        if (rc) return rc == imWrongOwner ? int{nodeMayNotDelete} : nodeReasonOf(session, rc);
    }
    if (flags & beginOfRetention) session.changes->add(ImArchiveBeginRetention{change.id});
    return nodeOk;
}

static const NodeVerbs verbs{{VB_ArchQry, NodeRule::query, doArchQry},
                             {VB_ArchRename, NodeRule::update, doArchRename},
                             {VB_ArchUpd, NodeRule::update, doArchUpd}};
