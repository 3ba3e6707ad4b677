// Queries and changes of migrated files. These files belong to the node itself: sessions of its users have no access.
#include "inventory/imspacemgquery.h"
#include "node/place.h"
#include "node/queryend.h"
#include "output/outmsg.h"

// Turns requests about migrated files into changes of the inventory or into answers. The handlers
// for deleting, rebinding and updating build a change whose key comes from here, always with the
// session's own node, and `change` adds it to the session's list. The handlers for queries read
// the inventory in the session's transaction and send each file through `answer`, which picks the
// old or the new form. A session with an owner is one of a user, and `change`, `find` and
// doMigrQryAll turn it away.
static ImSpaceMgKey fileOf(const NodeSession& session, const Verb& verb, VerbNumber<std::uint32_t> fs,
                           VerbBlock externalId)
{
    return {session.sess.nodeId, verb[fs], std::string(nodeTextOf(verb, externalId))};
}

// ---- Changes -------------------------------------------------------------------------------------------------------

template <typename Change> static int change(NodeSession& session, Change change)
{
    if (!session.sess.owner.empty()) return nodeNotAuthorized;
    // Nothing is changed in the inventory yet; the change only joins the list of this session.
    // `nodeOk` therefore means that it was accepted, not that it was done.
    session.changes->add(std::move(change));
    return nodeOk;
}

static int doMigrDel(NodeSession& session, const Verb& verb)
{
    return change(session, ImSpaceMgDelete{fileOf(session, verb, vb::MigrDel::fsId, vb::MigrDel::extObjId)});
}

static int doMigrRebind(NodeSession& session, const Verb& verb)
{
    ImSpaceMgUpdate update;
    update.file = fileOf(session, verb, vb::MigrRebind::fsId, vb::MigrRebind::extObjId);
    update.managementClass = verb[vb::MigrRebind::mgmtClassId];
    return change(session, std::move(update));
}

static int doMigrUpd(NodeSession& session, const Verb& verb)
{
    enum : std::uint16_t { info = 1, alias = 2 }; // fixed: sent
    // The bits can be combined: 1 changes the info, 2 the name, 3 both.
    const std::uint16_t flags = verb[vb::MigrUpd::updateFlags];
    ImSpaceMgUpdate update;
    update.file = fileOf(session, verb, vb::MigrUpd::fsId, vb::MigrUpd::extObjId);
    // A field whose bit is missing stays unset, which is not the same as empty: with the bit set,
    // an empty text is still a change.
    if (flags & info) update.info = nodeTextOf(verb, vb::MigrUpd::objInfo);
    if (flags & alias) update.name = verb[vb::MigrUpd::alias];
    // When neither bit is set there is nothing to do, and the client gets `nodeOk` without a
    // change being added.
    return update.info || update.name ? change(session, std::move(update)) : nodeOk;
}

// ---- Questions -----------------------------------------------------------------------------------------------------

namespace
{
// Holds the places of fields, not their values, so that `answer` can fill both forms with the same
// statements.
struct AnswerFields { // the fields that both forms of the answer have
    VerbCode code;
    VerbNumber<std::uint32_t> fs, managementClass;
    VerbNumber<std::uint8_t> state, mediaClass;
    VerbDate inserted;
    VerbBlock externalId, info;
    VerbText name;
};
} // namespace

static int answer(NodeSession& session, const SpaceManagedObject& file, ObjectPlace& place)
{
    namespace Old = vb::MigrQryResp;
    namespace New = vb::MigrQryRespEnhanced2;
    // Filled by position. Several neighbours have the same type, so a wrong order would compile
    // and send values in each other's fields.
    static constexpr AnswerFields oldForm{VB_MigrQryResp, Old::fsId,     Old::mgmtClassId, Old::state, Old::mediaClass,
                                          Old::migrDate,  Old::extObjId, Old::objInfo,     Old::alias};
    static constexpr AnswerFields newForm{
        VB_MigrQryRespEnhanced2, New::fsId,     New::mgmtClassId, New::state, New::mediaClass,
        New::migrDate,           New::extObjId, New::objInfo,     New::alias};
    // Comes first, since the order and the media class sent below are read from `place`. On
    // failure nothing is sent for this file.
    if (const int reason = place.find(session, file.id)) return reason;
    // The new form carries the order in three parts, the old one packed into a single field.
    const bool isNew = session.sess.funcMap.has(takesWholeOrder);
    const AnswerFields& to = isNew ? newForm : oldForm;
    VerbBuilder answer(to.code);
    if (isNew)
        answer.set(New::retrieveOrder0, place.order.volume)
            .set(New::retrieveOrder1, place.order.position)
            .set(New::retrieveOrder2, place.order.offset);
    else
        answer.set(Old::retrieveOrder, place.packedOrder());
    answer.set(to.fs, file.fs).set(to.managementClass, file.managementClass).set(to.mediaClass, place.mediaClass());
    // `active` is sent as 1 and every other state as 2.
    answer.set(to.state, file.state == ImState::active ? 1 : 2).set(to.inserted, file.inserted);
    answer.set(to.externalId, textAsBytes(file.externalId))
        .set(to.info, textAsBytes(file.info))
        .set(to.name, file.name);
    return nodeSend(session, answer);
}

static int doMigrQryAll(NodeSession& session, const Verb& verb)
{
    if (!session.sess.owner.empty()) {
        outDiagf(HERE, "User %s of node %s asks for all its migrated files.", session.sess.owner.c_str(),
                 session.sess.id.c_str());
        // Unlike `change` and `find`, this refusal is logged and answered as an internal error.
        return nodeInternal;
    }
    ImSpaceMgQuery query(*session.txn, session.sess.nodeId, verb[vb::MigrQryAll::fsId]);
    // One place serves all files, and `answer` looks it up anew for each.
    ObjectPlace place(verb[vb::MigrQryAll::wantOrder] == 1);
    bool hasAnswered = false;
    SpaceManagedObject file;
    ImRc rc;
    while (!(rc = query.next(file))) {
        if (const int reason = answer(session, file, place)) return reason;
        hasAnswered = true;
    }
    // A filespace that does not exist is no failure of the query: the client just learns that
    // nothing was found.
    if (rc == imNoFs && !hasAnswered) return nodeNotFound;
    return nodeEndQuery(session, rc, hasAnswered);
}

static int find(const NodeSession& session, const std::string& externalId, SpaceManagedObject& file)
{
    if (!session.sess.owner.empty()) return nodeNotAuthorized;
    // The file is found by the external id alone, without a filespace. An owner that does not
    // match is told to the client as missing authority, not as a missing file.
    switch (const ImRc rc = imRtrvSpaceMg(*session.txn, session.sess.nodeId, externalId, file)) {
    case imOk:
        return nodeOk;
    case imNotFound:
        return nodeNotFound;
    case imWrongOwner:
        return nodeNotAuthorized;
    default:
        return nodeEndQuery(session, rc, false);
    }
}

static int doMigrQryItem(NodeSession& session, const Verb& verb)
{
    SpaceManagedObject file;
    const int reason = find(session, std::string(nodeTextOf(verb, vb::MigrQryItem::extObjId)), file);
    ObjectPlace place(false);
    // `file` is filled only when `find` succeeded, so its reason decides before anything is sent.
    return reason ? reason : answer(session, file, place);
}

static const NodeVerbs verbs{{VB_MigrDel, NodeRule::update, doMigrDel},
                             {VB_MigrRebind, NodeRule::update, doMigrRebind},
                             {VB_MigrUpd, NodeRule::update, doMigrUpd},
                             {VB_MigrQryAll, NodeRule::query, doMigrQryAll},
                             {VB_MigrQryItem, NodeRule::query, doMigrQryItem}};
