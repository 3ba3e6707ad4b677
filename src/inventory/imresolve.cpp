// Names and versions of objects, for messages.
#include "inventory/imresolve.h"

#include "accounts/node.h"
#include "inventory/im_private.h"
#include "inventory/imfs.h"
#include "inventory/imlongname.h"
#include "kernel/unicode.h"
#include "messages/export.h"
#include "messages/inventory.h"
#include "output/displayname.h"
#include "output/outmsg.h"
#include "policy/pmdomain.h"
#include "policy/pmset.h"

// ---- Names ---------------------------------------------------------------------------------------------------------

static constexpr std::size_t longestShownName = 1536;

// An id for which no name is found gives the number itself, so node 7 becomes "(7)" and a message
// can still tell nodes apart.
static std::string nodeName(std::uint32_t node)
{
    const std::string name = admNodeNameForId(node);
    return name.empty() ? "(" + std::to_string(node) + ")" : name;
}

static std::string filespaceName(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs)
{
    std::string name;
    // Every failure of the lookup, not only a missing filespace, ends in the substitute text: id 3
    // gives "FsName (3)". The error code is dropped here, so callers cannot tell the two cases
    // apart.
    return imGetFsName(txn, node, fs, name) != imOk ? "FsName (" + std::to_string(fs) + ")" : outDisplayName(name);
}

static std::string kindOf(ImCopy copy)
{
    switch (copy) {
    case ImCopy::backup:
        return outGetMsgText(RESP_BACKUP_CG);
    case ImCopy::archive:
        return outGetMsgText(RESP_ARCHIVE_CG);
    case ImCopy::spaceManaged:
        return outGetMsgText(RESP_SPACEMG);
    default:
        return outGetMsgText(RESP_UNKNOWN);
    }
}

// Makes the prefix that identifies the object when its long name is shortened.
static std::string placeOf(const StoredObject& object)
{
    // An ordinary name needs no prefix. For a long name, node 5 and filespace 2 give
    // "[KVSOBJ:5.2." followed by the stored low name without its tag and "]:".
    if (!imIsLongNameReference(object.high)) return {};
    return "[KVSOBJ:" + std::to_string(object.node) + "." + std::to_string(object.fs) + "." +
           std::string(withoutUnicodeTag(object.low)) + "]:";
}

// Only backups and archives go through the long-name lookup. Space-managed files show their low
// name alone, and other kinds keep "?" with imOk. If the lookup fails, `name` is still "?" and the
// error is returned.
static ImRc objectName(TmTxnDesc* txn, const StoredObject& object, std::string& name)
{
    name = object.copy == ImCopy::spaceManaged ? outDisplayName(object.low) : "?";
    if (object.copy != ImCopy::backup && object.copy != ImCopy::archive) return imOk;
    std::string shown;
    const ImRc rc = setDisplayName(txn, object.node, object.fs, {object.high, object.low}, longestShownName,
                                   placeOf(object), shown);
    if (!rc) name = outDisplayName(shown);
    return rc;
}

// The result reports only on the object's name. The other members are filled in before it and have
// their own substitutes, so they can be used even after an error.
ImRc imResolveObject(TmTxnDesc* txn, const StoredObject& object, ImObjectNames& names)
{
    names.copy = object.copy;
    names.fs = object.fs;
    names.node = nodeName(object.node);
    names.filespace = filespaceName(txn, object.node, object.fs);
    names.kind = kindOf(object.copy);
    return objectName(txn, object, names.object);
}

ImRc imResolveObject(TmTxnDesc* txn, std::uint64_t id, ImObjectNames& names)
{
    StoredObject object;
    const ImRc rc = imGetObject(txn, id, object);
    // If the object cannot be read, `names` stays as the caller passed it.
    return rc ? rc : imResolveObject(txn, object, names);
}

std::string imBuildDisplayName(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, const StoredNames& names)
{
    if (imIsLongNameReference(names.high)) {
        std::string name;
        // The copy type must be backup or archive here, or objectName would skip the lookup and
        // return "?". The id is unknown at this point and is set to 0.
        const StoredObject object{0, ImCopy::backup, node, fs, ImObject::any, names.high, names.low};
        (void)objectName(txn, object, name); // "?" on failure
        return name;
    }
    std::string high = outDisplayName(names.high), low = outDisplayName(names.low);
    if (high.empty() && low.empty()) return "?";
    // A space separates the two parts only if both have text, so a lone part gets no stray blank.
    return high.empty() || low.empty() ? high + low : high + " " + low;
}

// Never fails: each name that is missing causes its own message and is replaced by the same
// placeholder, so one call can issue up to four messages.
ImPolicyNames imResolveMsgNames(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, std::uint32_t managementClass)
{
    static constexpr const char* unknown = "(?Unknown?)";
    // The filespace name starts empty, since it comes from a call that can fail and is read
    // further down.
    ImPolicyNames names{admNodeNameForId(node), {}, pmDomainNameForNode(node), pmGetMcName(txn, managementClass)};
    if (names.domain.empty()) {
        outMsgf(IMEXP_NO_DOMAIN, node);
        names.domain = unknown;
    }
    if (names.node.empty()) {
        outMsgf(IMEXP_NO_NODENAME, node);
        names.node = unknown;
    }
    if (imGetFsName(txn, node, fs, names.filespace) != imOk) {
        outMsgf(IMEXP_NO_FSNAME, node, fs);
        names.filespace = unknown;
    }
    if (names.managementClass.empty()) {
        outMsgf(IMEXP_NO_MC, managementClass);
        names.managementClass = unknown;
    }
    names.filespace = outDisplayName(names.filespace);
    return names;
}

// ---- Versions ------------------------------------------------------------------------------------------------------

// All versions of the same file, the active one first, then by descending id.
static ImRc readVersions(TmTxnDesc* txn, const BackupObject& of, std::vector<BackupObject>& versions)
{
    // The state precedes the names in the scan's key, so each state needs its own scan. Active
    // comes first because findVersion numbers versions by their position here. The state of `of`
    // itself plays no part.
    for (const ImState state : {ImState::active, ImState::inactive}) {
        TbRc rc;
        for (const BackupObject& row :
             backupObjects.scanBackwards(txn, rc, of.node, of.fs, state, of.type, of.high, of.low, of.copyGroup))
            versions.push_back(row);
        if (rc) return imTableRc(HERE, rc);
    }
    return imOk;
}

// Archives have no state in the key, so one backward scan gives the whole order. As with backups,
// rows of another copy group do not count as versions of the same file.
static ImRc readVersions(TmTxnDesc* txn, const ArchiveObject& of, std::vector<ArchiveObject>& versions)
{
    TbRc rc;
    for (const ArchiveObject& row :
         archiveObjects.scanBackwards(txn, rc, of.node, of.fs, of.type, of.high, of.low, of.copyGroup))
        versions.push_back(row);
    return imTableRc(HERE, rc);
}

// Numbers the versions from 1 in the order of readVersions. With active id 40 and inactive ids 38
// and 31, id 31 becomes version 3 of 3. `info.version` must be 0 on entry, since a remaining 0
// means that the row was not among them.
template <typename Row> static ImRc findVersion(TmTxnDesc* txn, const Row& row, ImObjectInfo& info)
{
    std::vector<Row> versions;
    if (const ImRc rc = readVersions(txn, row, versions)) return rc;
    info.versions = static_cast<std::uint32_t>(versions.size());
    for (std::uint32_t i = 0; i < info.versions; i++)
        if (versions[i].id == row.id) info.version = i + 1;
    return info.version ? imOk : imNotFound;
}

ImRc imResolveObjectInfo(TmTxnDesc* txn, std::uint64_t id, ImObjectInfo& info)
{
    // Clears values from an earlier call; findVersion relies on the zero version.
    info = {};
    if (const ImRc rc = imResolveObject(txn, id, info)) return rc;
    BackupObject backup;
    ArchiveObject archive;
    switch (info.copy) {
    case ImCopy::backup:
        if (const ImRc rc = imGetBackupRow(txn, id, backup)) return rc;
        // Must follow imResolveObject, which sets the plain kind that is extended here.
        info.kind += " (" + outGetMsgText(backup.state == ImState::active ? RESP_ACTIVE : RESP_INACTIVE) + ")";
        return findVersion(txn, backup, info);
    case ImCopy::archive:
        if (const ImRc rc = imGetArchiveRow(txn, id, archive)) return rc;
        return findVersion(txn, archive, info);
    case ImCopy::spaceManaged:
        // Space-managed files are not searched for versions; each counts as its own only one.
        info.version = info.versions = 1;
        return imOk;
    default:
        return imInternal;
    }
}

ImRc imCountVersionsById(TmTxnDesc* txn, std::uint64_t id, ImVersionCounts& counts)
{
    counts = {};
    BackupObject row;
    // Any failure to read the backup row is reported as imNotFound, with both counts at 0, while
    // errors of the version scan below are passed on unchanged.
    if (imGetBackupRow(txn, id, row) != imOk) return imNotFound;
    std::vector<BackupObject> versions;
    if (const ImRc rc = readVersions(txn, row, versions)) return rc;
    counts.all = static_cast<std::uint32_t>(versions.size());
    // The active version counts as not older without a comparison of ages; only inactive ones are
    // compared with the given row.
    for (const BackupObject& version : versions)
        if (version.state == ImState::active || !imIsOlder(version, row)) counts.notOlder++;
    return imOk;
}
