// Changes of stored backups. The changes are made when the transaction commits.
#include "node/nodesession.h"

#include "inventory/imlongname.h"

// ---- Objects as verbs name them ------------------------------------------------------------------------------------

ImObjectDesc nodeObjectOf(std::uint32_t node, const Verb& verb, const NodeObjectFields& fields)
{
    ImObjectDesc object{node, verb[fields.fs]};
    object.type = static_cast<ImObject>(smObjTypeFromWire(verb[fields.type]));
    object.high = verb[fields.high];
    object.low = verb[fields.low];
    return object;
}

ImObjectDesc nodeObjectInGroup(std::uint32_t node, const Verb& verb)
{
    ImObjectDesc object = nodeObjectOf(node, verb);
    object.copyGroup = verb[vb::BackDel::copyGroupId];
    return object;
}

static int change(NodeSession& session, ImChange change)
{
    session.changes->add(std::move(change));
    return nodeOk;
}

// ---- Owners --------------------------------------------------------------------------------------------------------

// A user owns an object if the user owns its newest version.
static int checkVersions(const NodeSession& session, const ImObjectDesc& object, ImObject type,
                         const StoredNames& names)
{
    std::string newest = session.sess.owner;
    for (const ImState state : {ImState::inactive, ImState::active}) {
        TbRc rc;
        for (const BackupObject& row :
             backupObjects.scan(*session.txn, rc, object.node, object.fs, state, type, names.high, names.low))
            newest = row.owner;
        if (rc) return nodeReasonOf(session, imInternal);
    }
    return newest == session.sess.owner ? nodeOk : nodeNotAuthorized;
}

int nodeCheckUser(const NodeSession& session, std::string_view owner)
{
    return session.sess.owner.empty() || session.sess.owner == owner ? nodeOk : nodeNotAuthorized;
}

int nodeCheckOwner(const NodeSession& session, const ImObjectDesc& object)
{
    if (session.sess.owner.empty()) return nodeOk;
    StoredNames names{object.high, object.low};
    const ImRc rc = imResolveLongName(*session.txn, object.node, object.fs, names.high, names.low);
    if (rc) return rc == imNotFound ? nodeOk : nodeReasonOf(session, rc);
    const bool isAny = object.type == ImObject::any;
    const bool isFile = isAny || object.type == ImObject::fileDelta || object.type == ImObject::fileBase;
    const int reason = checkVersions(session, object, isFile ? ImObject::file : object.type, names);
    return reason || !isAny ? reason : checkVersions(session, object, ImObject::directory, names);
}

static int changeOwn(NodeSession& session, const ImObjectDesc& object, ImChange wanted)
{
    const int reason = nodeCheckOwner(session, object);
    return reason ? reason : change(session, std::move(wanted));
}

// ---- Deactivating and rebinding ------------------------------------------------------------------------------------

static int doBackDel(NodeSession& session, const Verb& verb)
{
    const ImObjectDesc object = nodeObjectInGroup(session.sess.nodeId, verb);
    if (const int reason = nodeAdmitChange(session, object)) return reason;
    return changeOwn(session, object, ImBackupDeactivate{object});
}

static int doBackRebind(NodeSession& session, const Verb& verb)
{
    const ImObjectDesc object = nodeObjectInGroup(session.sess.nodeId, verb);
    return changeOwn(session, object, ImBackupRebind{object, verb[vb::BackRebind::mgmtClassId]});
}

// ---- Renaming ------------------------------------------------------------------------------------------------------

static int doBackRename(NodeSession& session, const Verb& verb)
{
    using namespace vb::BackRename;
    return change(session, ImBackupRename{nodeObjectOf(session.sess.nodeId, verb), std::string(verb[newHl]),
                                          std::string(verb[newLl])});
}

static int doBackRenameEnhanced(NodeSession& session, const Verb& verb)
{
    using namespace vb::BackRenameEnhanced;
    const ImObjectDesc from = nodeObjectOf(session.sess.nodeId, verb, {fsId, objType, hl, ll});
    ImObjectDesc to = from;
    to.high = verb[newHl];
    to.low = verb[newLl];
    const bool merges = verb[merge] == 1, isForced = verb[version] >= 1 && verb[forceMerge] == 1;
    if (merges && isForced) return nodeInvalidVerb;
    if (merges || isForced) return change(session, ImBackupMerge{from, to, isForced});
    return change(session, ImBackupRename{from, to.high, to.low});
}

// ---- Attributes ----------------------------------------------------------------------------------------------------

static int changeUpdate(NodeSession& session, const ImBackupUpdate& update)
{
    const int reason = update.owner ? nodeCheckUser(session, *update.owner) : nodeOk;
    return reason ? reason : changeOwn(session, update.object, update);
}

enum UpdateFlag : std::uint16_t { newOwner = 1, newInfo = 2, newAttributeSize = 4, newId = 8, newToken = 16 }; // fixed

static int doBackUpd(NodeSession& session, const Verb& verb)
{
    using namespace vb::BackUpd;
    ImBackupUpdate update{nodeObjectInGroup(session.sess.nodeId, verb)};
    const std::uint16_t flags = verb[updateFlags];
    if (flags & newOwner) update.owner = verb[owner];
    if (flags & newInfo) update.info = nodeTextOf(verb, objInfo);
    return update.owner || update.info ? changeUpdate(session, update) : nodeOk;
}

ImBackupUpdate nodeAttributeUpdateOf(std::uint32_t node, const Verb& verb)
{
    using namespace vb::BackUpdAttr;
    ImBackupUpdate update{nodeObjectInGroup(node, verb)};
    const std::uint16_t flags = verb[updateFlags];
    if (flags & newOwner) update.owner = verb[owner];
    if (flags & newInfo) update.info = nodeTextOf(verb, objInfo);
    if (flags & newAttributeSize) update.attributeSize = verb[attrLength];
    if (flags & newId) update.externalId = nodeTextOf(verb, extObjId);
    if (flags & newToken) update.externalToken = nodeTextOf(verb, extToken);
    return update;
}

static int doBackUpdAttr(NodeSession& session, const Verb& verb)
{
    return changeUpdate(session, nodeAttributeUpdateOf(session.sess.nodeId, verb));
}

static const NodeVerbs verbs{
    {VB_BackDel, NodeRule::update, doBackDel},       {VB_BackRebind, NodeRule::update, doBackRebind},
    {VB_BackRename, NodeRule::update, doBackRename}, {VB_BackRenameEnhanced, NodeRule::update, doBackRenameEnhanced},
    {VB_BackUpd, NodeRule::update, doBackUpd},       {VB_BackUpdAttr, NodeRule::update, doBackUpdAttr},
};
