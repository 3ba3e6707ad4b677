// Pairs of objects: a difference and its base, or an object and its attributes.
#include "inventory/im_private.h"
#include "inventory/imchange.h"
#include "inventory/imgroups.h"
#include "inventory/imlongname.h"

// ---- The base of a difference --------------------------------------------------------------------------------------

// Calls `visit` for each possible base until it answers true: the active version, then inactive ones by descending id.
template <typename Visit> static ImRc visitVersions(TmTxnDesc* txn, ImObjectDesc& of, Visit visit)
{
    // The scan needs the names as they are stored. An unknown long name gives "not found", which
    // the callers treat as having no base.
    if (const ImRc rc = imResolveLongName(txn, of.node, of.fs, of.high, of.low)) return rc;
    for (const ImState state : {ImState::active, ImState::inactive}) {
        TbRc rc;
        for (const BackupObject& row :
             backupObjects.scanBackwards(txn, rc, of.node, of.fs, state, of.type, of.high, of.low, of.copyGroup))
            if (imStays(row) && visit(row)) return imOk;
        if (rc) return imTableRc(HERE, rc);
    }
    return imOk;
}

ImRc imGetBaseObjectid(TmTxnDesc* txn, ImObjectDesc file, const std::optional<std::string>& token, std::uint64_t& base)
{
    // 0 means that no base was found.
    base = 0;
    file.type = ImObject::file;
    const auto decide = [&](const BackupObject& row) { // true: no older version is considered
        // With a token, the newest version that has one decides, whether it matches or not. If "B"
        // is wanted and the versions have no token, "A" and "B", the search stops at "A" without a
        // base. Without a token, the newest version that is not a difference itself is taken.
        const bool isInQuestion = token ? row.recognitionToken.has_value() : !(imGetGroupMap(row) & imDeltaMember);
        if (isInQuestion && (!token || *token == *row.recognitionToken)) base = row.id;
        return isInQuestion;
    };
    const ImRc rc = visitVersions(txn, file, decide);
    if (rc && rc != imNotFound) return rc;
    return base ? imOk : imNoBase;
}

ImRc imGetImageBaseObjectId(TmTxnDesc* txn, ImObjectDesc image, std::uint64_t& base, std::string& token)
{
    // `base` is both input and output: an id that the caller insists on, or 0 for any.
    const std::uint64_t wanted = std::exchange(base, 0);
    token.clear();
    image.type = ImObject::imageBase;
    const ImRc rc = visitVersions(txn, image, [&](const BackupObject& newest) {
        // Just the newest version is considered. If it is 90 and 80 is wanted, there is no base,
        // even if 80 still exists.
        if (wanted && newest.id != wanted) return true;
        base = newest.id;
        token = newest.recognitionToken.value_or("");
        return true;
    });
    if (rc && rc != imNotFound) return rc;
    return base ? imOk : imNoBase;
}

ImRc imResolveDeltaBase(TmTxnDesc* txn, std::uint64_t id, std::uint64_t& base, std::uint64_t& delta)
{
    BackupObject row;
    // An object that is not a difference is its own base.
    base = id;
    delta = 0;
    if (const ImRc rc = imGetBackupRow(txn, id, row)) return rc;
    // Images show by their type that they are differences, files by their role.
    const bool isDelta =
        row.type == ImObject::imageDelta || (row.type == ImObject::file && imGetGroupMap(row) & imDeltaMember);
    // For file 42 with group id 17 the result is base 17 and difference 42. Without a group id it
    // is 42 and 0.
    if (isDelta && row.groupId) {
        base = *row.groupId;
        delta = id;
    }
    return imOk;
}

ImRc imMarkDeltaBase(TmTxnDesc* txn, std::uint64_t base, bool bypassesToken)
{
    BackupObject row;
    // A base that is gone or no longer stays cannot take new differences. The caller gets the same
    // answer for both.
    if (const ImRc rc = imGetBackupRow(txn, base, row)) return rc == imNotFound ? imNoBase : rc;
    if (!imStays(row)) return imNoBase;
    const std::uint32_t map = imGetGroupMap(row) & ~imWasGrouped;
    // Nothing is written if it is a base already, so the setting for the token is not changed
    // then.
    if (map & imDeltaLeader) return imOk;
    row.groupMap = map | imDeltaLeader;
    if (bypassesToken) row.bypassesToken = std::uint8_t{1};
    // Both columns are written even if only the role is new. The second keeps its value because
    // the row was read above.
    return imTableRc(HERE, backupObjects.update(txn, row, &BackupObject::groupMap, &BackupObject::bypassesToken));
}

// ---- Attributes ----------------------------------------------------------------------------------------------------

ImRc imLinkObjAttrPair(TmTxnDesc* txn, const ImGroupMember& object)
{
    BackupObject row;
    if (const ImRc rc = imGetBackupRow(txn, object.id, row)) return rc;
    // The row was found by its id alone, so its node and filespace still have to be compared.
    if (row.node != object.node || row.fs != object.fs) return imNotEligible;
    // Adds to the roles that the object already has.
    row.groupMap = (imGetGroupMap(row) & ~imWasGrouped) | imAttributeLeader;
    return imTableRc(HERE, backupObjects.update(txn, row, &BackupObject::groupMap));
}

ImRc imGetObjAttr(TmTxnDesc* txn, const ImGroupMember& object, ImObject type, std::uint64_t& attribute)
{
    TbRc rc;
    attribute = 0;
    // An object can have attributes of several types. The first one of the wanted type is
    // returned.
    for (const GroupMember& row : groupMembers.scan(txn, rc, object.node, object.fs, object.id, ImGroup::attribute))
        if (row.memberType == type) {
            attribute = row.member;
            return imOk;
        }
    return rc ? imTableRc(HERE, rc) : imNotFound;
}

ImRc imGetObjAttrPair(TmTxnDesc* txn, const ImGroupMember& either, ImObject type, ImAttributePair& pair)
{
    // Assumes first that the given object is the one with attributes. The second value is filled
    // by the next line.
    pair = {either.id, 0};
    // "Not found" is the one result that goes on, to try the object as an attribute.
    if (const ImRc rc = imGetObjAttr(txn, either, type, pair.attribute); rc != imNotFound) return rc;
    TbRc rc;
    for (const GroupLeader& row : groupLeaders.scan(txn, rc, either.node, either.fs, either.id, ImGroup::attribute)) {
        // The rows by member do not hold the member's type, so the opposite row is fetched for it.
        GroupMember found{row.node, row.fs, row.leader, row.type, row.member};
        const TbRc failed = groupMembers.fetch(txn, found);
        if (failed && failed != tbNotFound) return imTableRc(HERE, failed);
        // Without the opposite row the type is unknown, and the relationship is passed over.
        if (failed || found.memberType != type) continue;
        pair = {row.leader, either.id};
        return imOk;
    }
    return rc ? imTableRc(HERE, rc) : imNotFound;
}
