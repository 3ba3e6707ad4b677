// Lists active backups for an incremental backup, and the changes of backups between two dates.
#include "inventory/imbackupscan.h"
#include "inventory/imgroupquery.h"
#include "inventory/imgroups.h"
#include "messages/session.h"
#include "node/backupquery.h"
#include "node/queryend.h"
#include "output/outmsg.h"

// ---- Active backups ------------------------------------------------------------------------------------------------

static int sendActive(NodeSession& session, const BackupObject& backup)
{
    using namespace vb::BackActiveQryResp;
    VerbBuilder answer(VB_BackActiveQryResp);
    answer.set(hl, backup.high)
        .set(ll, backup.low)
        .set(copyGroupId, backup.copyGroup)
        .set(mgmtClassId, backup.managementClass)
        .set(owner, backup.owner)
        .set(insertDate, backup.inserted)
        .set(constant31, 1)
        .set(objInfo, std::as_bytes(std::span(backup.info)));
    return nodeSend(session, answer);
}

// Lists the active backups of a node. The type, the filespace and the date limit come from the
// verb, and the query sends one answer through sendActive for each row it finds. A nonzero return
// from nodeFindBackups ends the verb before a query is opened.
static int doBackActiveQry(NodeSession& session, const Verb& verb)
{
    using namespace vb::BackActiveQry;
    std::uint32_t own;
    if (const int rc = nodeFindBackups(session, "", own)) return rc;
    // The query below gets a node but no owner, so it cannot narrow its rows to one owner. A
    // session that is tied to an owner must therefore be turned away before it.
    if (!session.sess.owner.empty()) {
        outDiagf(HERE, "Fast-path active backup query attempted by non-superuser at node %s.~",
                 session.sess.id.c_str());
        return nodeInternal;
    }
    ImBackupsWanted wanted{.node = own, .fs = verb[fsId]};
    wanted.types = static_cast<ImBackupTypes>(smObjTypeFromWire(verb[objType]));
    wanted.state = ImState::active;
    wanted.insertedTo = verb[asOfDate];
    ImBackupQuery query(*session.txn, {own}, std::move(wanted));
    return nodeAnswerAll(session, query, false, [&](const auto& found) { return sendActive(session, found); });
}

// ---- Changes in a time ---------------------------------------------------------------------------------------------

static int fail(const NodeSession& session)
{
    nodeTell(session, SESS_TXN_FAILED_INTERNAL_ERROR);
    return nodeInternal;
}

// Builds one answer in stages: kind and name first, then id, restore order and info for a stored
// version, then the type and group fields for clients that have canSubfiles. A removed backup
// skips the middle stage, so its groups stay as ImBackupGroups initializes them.
static int sendChange(NodeSession& session, const ImBackupScan& scan)
{
    using namespace vb::PITReconQryRespEnh; // the older form begins with the same fields
    enum : std::uint8_t { isRemoved = 1, isVersion = 2 };
    const bool takesGroups = session.sess.funcMap.has(canSubfiles);
    const BackupObject& backup = scan.row();
    VerbBuilder answer(takesGroups ? VB_PITReconQryRespEnh : VB_PITReconQryResp);
    answer.set(kind, scan.isRemoved() ? isRemoved : isVersion).set(hl, backup.high).set(ll, backup.low);
    ImBackupGroups groups;
    if (!scan.isRemoved()) {
        if (const ImRc rc = imGetBackupGroups(*session.txn, backup, groups)) return nodeReasonOf(session, rc);
        // The older answer has no way to say that a version is a delta, so the verb is refused
        // here instead of presenting the delta as a whole object.
        if (groups.isDelta && !takesGroups) return nodeRefuseOldClient(session);
        BfOrder order;
        if (imGetRtrvOrder(*session.txn, backup.id, order) != imOk) return fail(session);
        answer.set(objId, backup.id)
            .set(retrieveOrder0, order.volume)
            .set(retrieveOrder1, order.position)
            .set(retrieveOrder2, order.offset)
            .set(objInfo, std::as_bytes(std::span(backup.info)));
    }
    if (!takesGroups) return nodeSend(session, answer);

    // Only a delta of a file gets the type fileDelta. Deltas of other types go out under their own
    // type.
    const bool isFileDelta = groups.isDelta && backup.type == ImObject::file;
    answer.set(objType, smObjTypeToWire(static_cast<std::uint8_t>(isFileDelta ? ImObject::fileDelta : backup.type)));
    const std::optional<ImGroup> type = imGroupMapType(imGetGroupMap(backup));
    if (!type) return nodeSend(session, answer);
    // This is the order of the group's base, not of the object itself. For a backup that is not a
    // delta it is sent as BfOrder initializes it.
    BfOrder order;
    if (groups.isDelta && imGetRtrvOrder(*session.txn, groups.base, order) != imOk) return fail(session);
    answer.set(groupType, smGroupTypeToWire(static_cast<std::uint8_t>(*type)))
        .set(baseObjId, backup.groupId.value_or(0))
        .set(baseOrder0, order.volume)
        .set(baseOrder1, order.position)
        .set(baseOrder2, order.offset)
        .set(baseObjInfo, std::as_bytes(std::span(groups.baseInfo)));
    return nodeSend(session, answer);
}

static int doPITReconQry(NodeSession& session, const Verb& verb)
{
    using namespace vb::PITReconQry;
    ImChangesWanted wanted{.fs = verb[fsId]};
    if (const int rc = nodeFindBackups(session, verb[vb::PITReconQry::node], wanted.node)) return rc;
    wanted.types = static_cast<ImBackupTypes>(smObjTypeFromWire(verb[objType]));
    wanted.from = verb[date1];
    wanted.to = verb[date2];
    // State 1 asks for stored versions alone and state 2 for removed ones alone. Any other value,
    // such as 0 or 3, leaves both flags true and yields both kinds.
    wanted.removed = verb[state] != 1;
    wanted.stored = verb[state] != 2;
    // An empty or reversed time, for example date1 equal to date2, is answered like a time without
    // changes, and no scan is opened.
    if (wanted.from >= wanted.to) return nodeNotFound;
    ImBackupScan scan(*session.txn, {session.sess.nodeId, session.sess.owner}, std::move(wanted));
    // sendChange takes the scan instead of the row because it also has to ask whether the current
    // row is a removal.
    const int rc = nodeAnswerAll(session, scan, false, [&](const BackupObject&) { return sendChange(session, scan); });
    return rc == nodeNotAuthorized ? int{nodeNotFound} : rc;
}

static const NodeVerbs verbs{{VB_BackActiveQry, NodeRule::query, doBackActiveQry},
                             {VB_PITReconQry, NodeRule::query, doPITReconQry}};
