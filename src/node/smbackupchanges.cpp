// Changes of stored backups. The changes are made when the transaction commits.
#include "node/node.h"

#include "inventory/imlongname.h"

// ---- Objects as verbs name them ------------------------------------------------------------------------------------

ImObjectDesc nodeObjectOf(std::uint32_t node, const Verb& verb, const NodeObjectFields& fields)
{
    // `fields` says where the verb keeps each value, so verbs with another layout, such as
    // VB_BackRenameEnhanced, share this routine. The copy group is left at its default;
    // nodeObjectInGroup adds it.
    ImObjectDesc object{node, verb[fields.fs]};
    object.type = static_cast<ImObject>(smObjTypeFromWire(verb[fields.type]));
    object.high = verb[fields.high];
    object.low = verb[fields.low];
    return object;
}

// Reads the copy group at its place in VB_BackDel, also for VB_BackRebind, VB_BackUpd and
// VB_BackUpdAttr. This holds as long as these verbs keep that field at the same place.
ImObjectDesc nodeObjectInGroup(std::uint32_t node, const Verb& verb)
{
    ImObjectDesc object = nodeObjectOf(node, verb);
    object.copyGroup = verb[vb::BackDel::copyGroupId];
    return object;
}

static int change(NodeSession& node, ImChange change)
{
    node.changes->add(std::move(change));
    return nodeOk;
}

// ---- Owners --------------------------------------------------------------------------------------------------------

// A user owns an object if the user owns its newest version.
static int checkVersions(const NodeSession& node, const ImObjectDesc& object, ImObject type, const StoredNames& names)
{
    // Starts with the session's own user, so that an object without stored versions passes.
    std::string newest = node.sess.owner;
    // Each row overwrites the owner found before it, so the active state has to come last. If ann
    // owns the inactive versions and bob the active one, bob remains, and ann's session is
    // refused.
    for (const ImState state : {ImState::inactive, ImState::active}) {
        TbRc rc;
        for (const BackupObject& row :
             backupObjects.scan(*node.txn, rc, object.node, object.fs, state, type, names.high, names.low))
            newest = row.owner;
        // Tested after the loop, because a scan that broke off looks like one that ended, and the
        // owner found so far would decide.
        if (rc) return nodeReasonOf(node, imInternal);
    }
    return newest == node.sess.owner ? nodeOk : nodeNotAuthorized;
}

// A session without an owner is not bound to one user and passes for every name.
int nodeCheckUser(const NodeSession& node, std::string_view owner)
{
    return node.sess.owner.empty() || node.sess.owner == owner ? nodeOk : nodeNotAuthorized;
}

// Looks the object up by the names under which it is stored, and works on copies, so that the
// caller's `object` keeps the names that the client sent.
int nodeCheckOwner(const NodeSession& node, const ImObjectDesc& object)
{
    if (node.sess.owner.empty()) return nodeOk;
    StoredNames names{object.high, object.low};
    const ImRc rc = imResolveLongName(*node.txn, object.node, object.fs, names.high, names.low);
    // A name that the inventory does not know belongs to nobody else, so the check passes, and the
    // change itself meets the missing object at the commit.
    if (rc) return rc == imNotFound ? nodeOk : nodeReasonOf(node, rc);
    const bool isAny = object.type == ImObject::any;
    // Deltas and bases are checked by the versions of type file.
    const bool isFile = isAny || object.type == ImObject::fileDelta || object.type == ImObject::fileBase;
    const int reason = checkVersions(node, object, isFile ? ImObject::file : object.type, names);
    // Type any can mean a file and a directory of the same name, and both must pass. If ann owns
    // the file and bob the directory, neither may change them together.
    return reason || !isAny ? reason : checkVersions(node, object, ImObject::directory, names);
}

// The owner is checked while the verb is served, the change is made later. A refusal leaves the
// queue as it was.
static int changeOwn(NodeSession& node, const ImObjectDesc& object, ImChange wanted)
{
    const int reason = nodeCheckOwner(node, object);
    return reason ? reason : change(node, std::move(wanted));
}

// ---- Deactivating and rebinding ------------------------------------------------------------------------------------

static int doBackDel(NodeSession& node, const Verb& verb)
{
    const ImObjectDesc object = nodeObjectInGroup(node.sess.nodeId, verb);
    if (const int reason = nodeAdmitChange(node, object)) return reason;
    return changeOwn(node, object, ImBackupDeactivate{object});
}

static int doBackRebind(NodeSession& node, const Verb& verb)
{
    const ImObjectDesc object = nodeObjectInGroup(node.sess.nodeId, verb);
    return changeOwn(node, object, ImBackupRebind{object, verb[vb::BackRebind::mgmtClassId]});
}

// ---- Renaming ------------------------------------------------------------------------------------------------------

static int doBackRename(NodeSession& node, const Verb& verb)
{
    using namespace vb::BackRename;
    // The new names become strings of their own, as the change waits for the commit, while the
    // next verb uses the verb's buffer again.
    return change(
        node, ImBackupRename{nodeObjectOf(node.sess.nodeId, verb), std::string(verb[newHl]), std::string(verb[newLl])});
}

static int doBackRenameEnhanced(NodeSession& node, const Verb& verb)
{
    using namespace vb::BackRenameEnhanced;
    const ImObjectDesc from = nodeObjectOf(node.sess.nodeId, verb, {fsId, objType, hl, ll});
    // The target keeps the filespace and type of the source; a rename changes the two names and
    // nothing else.
    ImObjectDesc to = from;
    to.high = verb[newHl];
    to.low = verb[newLl];
    // forceMerge is read from version 1 on. A verb of version 0 without `merge` is therefore a
    // plain rename, whatever stands in that place.
    const bool merges = verb[merge] == 1, isForced = verb[version] >= 1 && verb[forceMerge] == 1;
    if (merges && isForced) return nodeInvalidVerb;
    if (merges || isForced) return change(node, ImBackupMerge{from, to, isForced});
    return change(node, ImBackupRename{from, to.high, to.low});
}

// ---- Attributes ----------------------------------------------------------------------------------------------------

static int changeUpdate(NodeSession& node, const ImBackupUpdate& update)
{
    // A session bound to a user may name just that user as the new owner. changeOwn then checks
    // the present owner as well.
    const int reason = update.owner ? nodeCheckUser(node, *update.owner) : nodeOk;
    return reason ? reason : changeOwn(node, update.object, update);
}

// Bits that one verb can combine: 5 changes the owner and the attribute size.
enum UpdateFlag : std::uint16_t { newOwner = 1, newInfo = 2, newAttributeSize = 4, newId = 8, newToken = 16 }; // fixed

static int doBackUpd(NodeSession& node, const Verb& verb)
{
    using namespace vb::BackUpd;
    ImBackupUpdate update{nodeObjectInGroup(node.sess.nodeId, verb)};
    const std::uint16_t flags = verb[updateFlags];
    if (flags & newOwner) update.owner = verb[owner];
    if (flags & newInfo) update.info = nodeTextOf(verb, objInfo);
    // With neither flag set there is nothing to change; the verb succeeds without a check of the
    // owner and without a queued change.
    return update.owner || update.info ? changeUpdate(node, update) : nodeOk;
}

// Fills just the fields whose flag is set. It does not look at owners: that is left to the caller,
// as changeUpdate does it for doBackUpdAttr.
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

static int doBackUpdAttr(NodeSession& node, const Verb& verb)
{
    return changeUpdate(node, nodeAttributeUpdateOf(node.sess.nodeId, verb));
}

// Constructing the table enters the handlers into the map that smnode.cpp searches.
// NodeRule::update admits them inside a transaction, before or after other changes but not after
// filespace verbs, and counts them against its limit.
static const NodeVerbs verbs{
    {VB_BackDel, NodeRule::update, doBackDel},       {VB_BackRebind, NodeRule::update, doBackRebind},
    {VB_BackRename, NodeRule::update, doBackRename}, {VB_BackRenameEnhanced, NodeRule::update, doBackRenameEnhanced},
    {VB_BackUpd, NodeRule::update, doBackUpd},       {VB_BackUpdAttr, NodeRule::update, doBackUpdAttr},
};
