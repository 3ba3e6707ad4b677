// SHOW commands that display what the database has about stored objects.
#include <array>

#include "accounts/node.h"
#include "admin/fsnames.h"
#include "admin/inventory/setselection.h"
#include "command/change.h"
#include "command/names.h"
#include "inventory/imdescription.h"
#include "inventory/imgroups.h"
#include "inventory/imids.h"
#include "inventory/imlongname.h"
#include "kernel/convert.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/inventory.h"
#include "nas/images/nasimage.h"
#include "output/displayname.h"
#include "output/dump.h"
#include "output/format.h"
#include "output/stream.h"
#include "policy/pmset.h"

// Answers SHOW commands by reading object rows in a transaction and printing them as they are
// read, so a command that ends in an error may already have shown some. The archive and version
// commands pass through readWanted and showObjects, which chooses filespaces, fetches long names,
// filters, and hands each row to a print function. SHOW INVOBJECT follows one id from its general
// row to the row of its copy type, then to its expiration entry and any image data. The two group
// commands share showRelationships and differ in the table and the column they match.
static constexpr std::string_view expiresAtOnce = "** EXPIRE IMMEDIATELY **";

// An empty date is shown as the text above rather than as a date.
static std::string shownDate(const Date& date)
{
    return date.isNone() ? std::string(expiresAtOnce) : dateTimeStr(date);
}
static std::string shownFs(const Filespace& fs)
{
    return outDisplayName(fs.name) + (fs.isUnicode() ? " (Unicode)" : "");
}

// A class whose name cannot be found is shown by its number, as in "(mcId=7)", so that the line
// still identifies it.
static std::string className(TmTxnDesc* txn, std::uint32_t id)
{
    const std::string name = pmGetMcName(txn, id);
    return name.empty() ? "(mcId=" + std::to_string(id) + ")" : name;
}

// Reads an object id: one number is its lower half, two numbers are both halves.
static AdmRc readId(AdmCmdDesc& cmd, std::uint64_t& id)
{
    std::uint64_t first = 0;
    std::optional<std::uint64_t> second;
    const AdmRc rc = admOperands(cmd, 1, {aNumber(first, 0, UINT32_MAX), aNumber(second, 0, UINT32_MAX)});
    // Operands 1 and 5 give 4294967301. The id is set even when parsing failed, so callers must
    // look at the return code first.
    id = second ? first << 32 | *second : first;
    return rc;
}

// ---- The objects of a node -----------------------------------------------------------------------------------------

namespace
{
// What the user asked to see. Names left empty match everything. The node id is filled in after
// parsing, from the node name.
struct WantedObjects {
    std::string nodeName{};
    std::uint32_t node = 0;
    AdmFsNames filespaces{};
    std::optional<std::string> high{}, low{};
    std::uint32_t contents = 0; // id of loaded tables of contents; 0: none
};
} // namespace

// Reads the operands shared by the archive and version commands. The one keyword in which they
// differ is passed in as further and parsed along with the rest.
static AdmRc readWanted(AdmCmdDesc& cmd, WantedObjects& wanted, const AdmKeyword& further)
{
    const AdmValue nameType = aWord<FsNameType>(
        wanted.filespaces.nameType,
        {{"SERVER", 1, FsNameType::server}, {"UNICODE", 1, FsNameType::unicode}, {"FSID", 1, FsNameType::id}});
    if (const AdmRc rc = admOperands(cmd, 2,
                                     {aName(wanted.nodeName), aText(wanted.filespaces.text, SIZE_MAX),
                                      aText(wanted.high, SIZE_MAX), aText(wanted.low, SIZE_MAX)},
                                     {{"NAMETYPE", nameType}, further}))
        return rc;
    // The name is resolved to an id here, so showObjects can rely on wanted.node.
    const auto node = admGetNodeId(wanted.nodeName);
    if (!node) return admRefuse(cmd, RC_NOTFOUND, ADM_NODE_NOT_DEFINED, wanted.nodeName);
    wanted.node = *node;
    return admReadFsNames(cmd, wanted.filespaces);
}

// Whether the object has the typed names.
template <typename Row> static bool fits(const Row& row, const std::string& high, const WantedObjects& wanted)
{
    // A typed name matches if it equals either the display form or the stored form of the name.
    // The comparison is exact, without patterns, and a name that was not typed matches any object.
    const auto isLike = [](std::string_view name, const std::optional<std::string>& typed) {
        return !typed || outDisplayName(name) == *typed || name == *typed;
    };
    return isLike(high, wanted.high) && isLike(row.low, wanted.low);
}

// The id is shown in hexadecimal, which is also how findUnnamed expects the filespace of object
// sets to be typed.
static std::string unnamedFs(std::uint32_t id) { return strFormat("(fsId=%x)", id); }

// Whether the command asks for filespaces without a row, such as that of object sets. Their ids begin at `from`.
static bool findUnnamed(TmTxnDesc* txn, const WantedObjects& wanted, std::uint32_t& from)
{
    // The text may be shortened to no fewer than four characters: "3fff" and "3fffff" are
    // accepted, "3ff" is not.
    static constexpr std::string_view ofSets = "3fffffff";
    const std::string& text = wanted.filespaces.text;
    from = imObjectSetFs;
    if (text.size() >= 4 && ofSets.starts_with(text)) return true;
    if (text != "*") return false;
    TbRc rc;
    // For "*" the search starts right after the highest filespace id that has a row. The backward
    // scan meets that one first, so a single step is enough: if it is 12, from becomes 13. A node
    // without filespaces keeps 1.
    from = 1;
    for (const Filespace& fs : filespaces.scanBackwards(txn, rc, wanted.node)) {
        from = fs.id + 1;
        break;
    }
    return !rc;
}

// Calls `show` for each wanted object.
template <typename Row, typename Show>
static AdmRc showObjects(AdmCmdDesc& cmd, const Table<Row>& table, const WantedObjects& wanted, Show show)
{
    // One transaction covers the table of contents, all filespaces and the long names.
    TmTxn txn(HERE);
    if (wanted.contents)
        if (const AdmRc rc = admShowTocSet(cmd, wanted.contents, wanted.node, txn)) return rc;
    // Kept apart so that the reply can tell "no such filespace" from "no such object in it".
    bool hasFs = false, hasObject = false;
    TbRc rc = tbOk;
    ImRc failed = imOk;
    // The row is taken by value because imFetchLongName overwrites its names, which the scan's own
    // row must not suffer. False stops the scan and means that failed is set; an object that
    // merely does not fit returns true.
    const auto showOne = [&](const std::string& fs, Row row) {
        hasFs = true;
        // Must come before the filter, since the row may hold only a reference to its long name
        // and would then never match what was typed.
        if ((failed = imFetchLongName(txn, row.node, row.fs, row.high, row.low))) return false;
        if (!fits(row, row.high, wanted)) return true;
        hasObject = true;
        show(txn, fs, row);
        return true;
    };
    // Two results come out of this walk: its own return code, and failed or rc from the scans
    // inside it. Returning false in the callback only ends the walk, so all three are checked
    // afterwards.
    const ImRc fsFailed = admForEachFs(txn, wanted.node, wanted.filespaces, [&](const Filespace& fs) {
        hasFs = true;
        const std::string name = shownFs(fs);
        for (const Row& row : table.scan(txn, rc, wanted.node, fs.id))
            if (!showOne(name, row)) return false;
        return rc == 0;
    });
    std::uint32_t from = 0;
    // Only archives can lie in filespaces without a row. This pass runs after the named ones and
    // only if nothing has failed so far.
    if (std::is_same_v<Row, ArchiveObject> && !fsFailed && !failed && !rc && findUnnamed(txn, wanted, from)) {
        // The lower limit is node and filespace, the upper one the node alone, so the scan runs
        // from that filespace id to the end of the node.
        const std::array<TbColValue, 2> low{wanted.node, from};
        for (const Row& row : table.scanBetween(txn, rc, {low, TbColumns(low).first(1)}))
            if (!showOne(unnamedFs(row.fs), row)) break;
    }
    // A failed table scan has no inventory code of its own and is reported as imInternal.
    if (fsFailed || failed || rc) return admReplyIm(cmd, fsFailed ? fsFailed : failed ? failed : imInternal);
    if (!hasFs) return admRefuse(cmd, RC_NOTFOUND, ADM_NO_FS_MATCH, wanted.nodeName);
    return hasObject ? RC_OK : admNothingFits(cmd);
}

// Values outside the known groups are shown as "Unknown" and do not stop the display.
static const char* groupName(ImGroup type)
{
    return type == ImGroup::delta       ? "Delta"
           : type == ImGroup::peer      ? "Peer"
           : type == ImGroup::attribute ? "Attr"
                                        : "Unknown";
}

static void showGroups(const AdmCmdDesc& cmd, TmTxnDesc* txn, const BackupObject& row)
{
    std::vector<ImGroupRole> groups;
    // An object whose group map is zero is in no group, which saves the lookup for it.
    if (!imGetGroupMap(row)) return;
    // An error is shown in the output but does not end the command, as the groups are only an
    // addition to the version.
    if (const ImRc rc = imGetAllGroupMemberships(txn, {row.node, row.fs, row.id}, groups))
        outPrintf(cmd.out, "  Error %d obtaining group information~", rc);
    // An object leads a group when the group's leader id is its own id.
    for (const ImGroupRole& group : groups)
        outPrintf(cmd.out, "  %s Group %s, GroupId: %s~", groupName(group.type),
                  group.leader == row.id ? "Leader" : "Member", smFormatId(group.leader).c_str());
}

// Shows a backup version. `isLoaded`: it comes from a loaded table of contents.
static void showVersion(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& fs, const BackupObject& row,
                        bool isLoaded = false)
{
    // A row from a loaded table of contents gets "N/A", and its management class is not looked up.
    outPrintf(cmd.out, "%s : %s %s (MC: %s)~", fs.c_str(), outDisplayName(row.high).c_str(),
              outDisplayName(row.low).c_str(), isLoaded ? "N/A" : className(txn, row.managementClass).c_str());
    // Loaded rows take this branch whatever their state, so an inactive one is shown without a
    // deactivation date.
    if (row.state == ImState::active || isLoaded)
        outPrintf(cmd.out, "%s, Inserted %s~", row.state == ImState::active ? "Active" : "Inactive",
                  dateTimeStr(row.inserted).c_str());
    else
        outPrintf(cmd.out, "Inactive, Inserted %s, Deactivated %s~", dateTimeStr(row.inserted).c_str(),
                  shownDate(row.deactivated.value_or(noDate)).c_str());
    // bypassesToken has three cases: not set, true and false. It must be tested for a value before
    // it is dereferenced.
    outPrintf(cmd.out, "ObjId: %s, GroupMap %08x, objType 0x%02x, bypassRecogToken %s~", smFormatId(row.id).c_str(),
              imGetGroupMap(row), static_cast<unsigned>(row.type),
              !row.bypassesToken   ? "NULL"
              : *row.bypassesToken ? "True"
                                   : "False");
    showGroups(cmd, txn, row);
    outPrintf(cmd.out, "~");
}

static AdmRc showVersions(AdmCmdDesc& cmd)
{
    // A TOCSET number makes showObjects show the loaded set first, and makes showVersion treat the
    // rows as loaded.
    WantedObjects wanted;
    if (const AdmRc rc = readWanted(cmd, wanted, {"TOCSET", aNumber(wanted.contents, 1, UINT32_MAX)})) return rc;
    return showObjects(cmd, backupObjects, wanted, [&](TmTxnDesc* txn, const std::string& fs, const BackupObject& row) {
        showVersion(cmd, txn, fs, row, wanted.contents != 0);
    });
}

static std::string typeName(ImObject type)
{
    switch (type) {
    case ImObject::directory:
        return "DIR";
    case ImObject::file:
        return "FILE";
    case ImObject::objectSet:
        return "OBJSETFULL";
    case ImObject::objectSetDifference:
        return "OBJSETDIFF";
    // Other types are shown by number, as in "objType=7".
    default:
        return "objType=" + std::to_string(static_cast<int>(type));
    }
}

static void showArchive(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& fs, const ArchiveObject& row,
                        bool isDetailed)
{
    outPrintf(cmd.out, "%s : (%s) %s %s (MC: %s)~", fs.c_str(), typeName(row.type).c_str(),
              outDisplayName(row.high).c_str(), outDisplayName(row.low).c_str(),
              className(txn, row.managementClass).c_str());
    if (isDetailed)
        outPrintf(cmd.out, " (%s) dir=%x (%s) (%s)~", smFormatId(row.id).c_str(), row.attribute.value_or(0),
                  row.owner.c_str(), outDisplayName(row.description).c_str());
    outPrintf(cmd.out, "Inserted %s", shownDate(row.inserted).c_str());
    // Object sets get no retention text. For other objects a null retention means that it has not
    // been initiated, which is different from an empty date.
    if (!imIsObjectSet(row.type))
        outPrintf(cmd.out, ", retention initiated %s",
                  row.retention.isNull() ? "(not yet)" : shownDate(row.retention.date()).c_str());
    outPrintf(cmd.out, "~");
    // A hold column without a value counts as not held.
    if (row.hold.value_or(0)) outPrintf(cmd.out, "Object is on Deletion Hold.~");
    outPrintf(cmd.out, "~");
}

static ImRc isSortedNode(std::uint32_t node, bool& is) // whether the node's archives are sorted by description
{
    // The transaction is local to this function, so it has ended before showObjects opens its own.
    const TmTxn txn(HERE);
    return imAreArchivesSorted(txn, node, is);
}

static AdmRc showArchives(AdmCmdDesc& cmd)
{
    WantedObjects wanted;
    bool isDetailed = false;
    if (const AdmRc rc = readWanted(
            cmd, wanted, {"FORMAT", aWord<bool>(isDetailed, {{"STANDARD", 1, false}, {"DETAILED", 1, true}})}))
        return rc;
    bool isSorted = false;
    if (const ImRc rc = isSortedNode(wanted.node, isSorted)) return admReplyIm(cmd, rc);
    // Printed before the search, so the status appears even if no object fits.
    outPrintf(cmd.out, "Conversion status for node %s (%s)~", wanted.nodeName.c_str(), isSorted ? "True" : "False");
    return showObjects(cmd, archiveObjects, wanted,
                       [&](TmTxnDesc* txn, const std::string& fs, const ArchiveObject& row) {
                           showArchive(cmd, txn, fs, row, isDetailed);
                       });
}

// Prints a space-managed object. It has an external id, shown in hexadecimal, and an alias in
// place of the two names of the other kinds.
static void showMigrated(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& fs, const SpaceManagedObject& row)
{
    outPrintf(cmd.out, "%s : ExtObjId %s, Alias %s (MC: %s)~", fs.c_str(), strToHex(row.externalId).c_str(),
              outDisplayName(row.name).c_str(), className(txn, row.managementClass).c_str());
    if (row.state == ImState::active)
        outPrintf(cmd.out, "Active, Inserted %s~~", dateTimeStr(row.inserted).c_str());
    else
        outPrintf(cmd.out, "Inactive, Inserted %s, Deleted %s~~", dateTimeStr(row.inserted).c_str(),
                  dateTimeStr(row.deleted.value_or(noDate)).c_str());
}

static AdmRc showSpaceManaged(AdmCmdDesc& cmd)
{
    WantedObjects wanted;
    // This command has no NAMETYPE and no object names, so it parses its operands itself instead
    // of using readWanted.
    if (const AdmRc rc = admOperands(cmd, 2, {aName(wanted.nodeName), aText(wanted.filespaces.text, SIZE_MAX)}))
        return rc;
    const auto node = admGetNodeId(wanted.nodeName);
    if (!node) return admRefuse(cmd, RC_NOTFOUND, ADM_NODE_NOT_DEFINED, wanted.nodeName);
    if (const AdmRc rc = admReadFsNames(cmd, wanted.filespaces)) return rc;
    TmTxn txn(HERE);
    bool has = false;
    TbRc rc = tbOk;
    // The callback returns false on a scan error so that rc is not overwritten by the scan of the
    // next filespace.
    const ImRc failed = admForEachFs(txn, *node, wanted.filespaces, [&](const Filespace& fs) {
        for (const SpaceManagedObject& row : spaceManagedObjects.scan(txn, rc, *node, fs.id)) {
            has = true;
            showMigrated(cmd, txn, shownFs(fs), row);
        }
        return rc == 0;
    });
    // The result of the walk takes precedence over an error in the inner scan.
    if (failed || rc) return admReplyIm(cmd, failed ? failed : imInternal);
    return has ? RC_OK : admNothingFits(cmd);
}

// ---- One object ----------------------------------------------------------------------------------------------------

static const char* copyName(ImCopy copy)
{
    return copy == ImCopy::backup         ? "Backup"
           : copy == ImCopy::archive      ? "Archive"
           : copy == ImCopy::spaceManaged ? "SpaceMg"
           : copy == ImCopy::objectSet    ? "Object Set"
                                          : "Unknown";
}

// Searches the object's filespace for its row, if fetching the row by its key has failed.
template <typename Row>
static bool findRow(const AdmCmdDesc& cmd, TmTxnDesc* txn, const Table<Row>& table, const StoredObject& object,
                    ImRc missing, Row& row)
{
    // The caller passes the result of its fetch by key as an argument, so that fetch has already
    // run and filled row. Zero means there is nothing left to do.
    if (!missing) return true;
    outPrintf(cmd.out, "Not found by Key - Scanning %s...~", table.name);
    TbRc rc;
    // The key fetch needs only the id, but this scan is limited to the node and filespace recorded
    // in the general row. A row stored under another filespace is not found.
    for (const Row& each : table.scan(txn, rc, object.node, object.fs))
        if (each.id == object.id) {
            row = each;
            return true;
        }
    outPrintf(cmd.out, "Primary row not found!~");
    return false;
}

// Shows the object's own row, and fetches its entry among the expiring objects. False: no entry was fetched.
static bool showOwnRow(const AdmCmdDesc& cmd, TmTxnDesc* txn, const StoredObject& object, const std::string& fs,
                       ExpiringObject& entry)
{
    // Only the one that belongs to the copy type is used. The fetch by key and findRow both write
    // into it.
    BackupObject backup;
    ArchiveObject archive;
    SpaceManagedObject migrated;
    switch (object.copy) {
    case ImCopy::backup:
        outPrintf(cmd.out, "BACKUP OBJECTS ENTRY:~");
        if (!findRow(cmd, txn, backupObjects, object, imGetBackupRow(txn, object.id, backup), backup)) return false;
        (void)imFetchLongName(txn, backup.node, backup.fs, backup.high, backup.low);
        showVersion(cmd, txn, fs, backup);
        // Sets the key fields from which the table fetch finds the entry. The deactivation date is
        // among them, so a version without one is looked up with noDate.
        entry = {backup.node,
                 backup.fs,
                 ImCopy::backup,
                 backup.copyGroup,
                 backup.managementClass,
                 backup.deactivated.value_or(noDate),
                 backup.id};
        // Only an inactive version is looked up by key. For an active one the result is false, and
        // showEntry then searches by id.
        return backup.state == ImState::inactive && expiringObjects.fetch(txn, entry) == tbOk;
    case ImCopy::archive:
    // Object sets are stored as archive objects, so both share this branch.
    case ImCopy::objectSet:
        outPrintf(cmd.out, "ARCHIVE OBJECTS ENTRY:~");
        if (!findRow(cmd, txn, archiveObjects, object, imGetArchiveRow(txn, object.id, archive), archive)) return false;
        (void)imFetchLongName(txn, archive.node, archive.fs, archive.high, archive.low);
        showArchive(cmd, txn, fs, archive, true);
        return imGetArchExpObjRow(txn, archive, entry) == imOk;
    case ImCopy::spaceManaged:
        outPrintf(cmd.out, "SPACEMG OBJECTS ENTRY:~");
        if (findRow(cmd, txn, spaceManagedObjects, object, imGetSpaceMgRow(txn, object.id, migrated), migrated))
            showMigrated(cmd, txn, fs, migrated);
        // No key is built for space-managed objects, so showEntry always does the search by id for
        // them.
        return false;
    default:
        outPrintf(cmd.out, "Invalid copy type %d encountered.~", static_cast<int>(object.copy));
        return false;
    }
}

static AdmRc findEntry(TmTxnDesc* txn, const StoredObject& object, bool& has, ExpiringObject& entry)
{
    TbRc rc;
    // The id is not enough for a direct fetch, so the filespace's entries are read until one has
    // it. has ends up true only if the loop stopped on a match.
    for (const ExpiringObject& each : expiringObjects.scan(txn, rc, object.node, object.fs))
        if ((has = each.id == object.id)) {
            entry = each;
            break;
        }
    return rc ? RC_ERROR : RC_OK;
}

static AdmRc showEntry(const AdmCmdDesc& cmd, TmTxnDesc* txn, const StoredObject& object, bool has,
                       ExpiringObject entry)
{
    outPrintf(cmd.out, "EXPIRING OBJECTS ENTRY:~");
    // The search runs only if the direct fetch gave nothing. Finding no entry is not an error;
    // only a failed scan is.
    if (!has && findEntry(txn, object, has, entry) != RC_OK) return admReply(cmd, admInternal);
    // has is a copy that findEntry may have changed, so it must be tested again here.
    if (has)
        outPrintf(cmd.out, "  Copy Type: %s, MC: %u, CG: %u~  BaseDate: %s, Has Active: %s~", copyName(entry.copy),
                  entry.managementClass, entry.copyGroup, shownDate(entry.since).c_str(),
                  entry.hasActive.value_or(0) == 1 ? "True" : "False");
    else
        outPrintf(cmd.out, "Expiring object entry not found.~");
    return RC_OK;
}

// Layout of image.info: byte 2 tells where the file server's backup variables begin, bytes 3 and 4 their length, bytes
// 16 and 17 who started the backup.
static void showImage(const AdmCmdDesc& cmd, const BackupObject& image)
{
    static constexpr int byClient = 1, fullByServer = 13, deltaByServer = 14;
    // Reading bytes 16 and 17 takes at least 18 bytes. Shorter info is treated as unknown, and
    // none of its fields are read.
    static constexpr std::size_t fixedSize = 18;
    const std::string_view info = image.info;
    const bool isMirror = image.low == nasMirrorLow, isKnown = info.size() >= fixedSize;
    // Zero matches none of the three known values, so short info ends in the "Unknown file type 0"
    // line.
    const int begun = isKnown ? be16(&info[16]) : 0;
    outPrintf(cmd.out, "NAS FILESYSTEM %sIMAGE:~", isMirror ? "SNAPMIRROR " : "");
    if (begun == byClient || begun == fullByServer || begun == deltaByServer)
        outPrintf(cmd.out, "Image backup was %s-initiated.~", begun == byClient ? "client" : "server");
    else
        outPrintf(cmd.out, "Unknown file type %d. Cannot determine how image backup was initiated.~", begun);
    // A mirror image without a token is reported as having none, any other image as missing it.
    if (image.recognitionToken)
        outPrintf(cmd.out, "RecogToken: %s~", image.recognitionToken->c_str());
    else
        outPrintf(cmd.out, "%s recognition token.~", isMirror ? "No" : "Missing");
    // The cast to an unsigned byte keeps offsets above 127 from turning negative.
    const std::size_t at = isKnown ? std::uint8_t(info[2]) : 0, size = isKnown ? be16(&info[3]) : 0;
    // Both limits come from the data itself, so they are checked against its real length before
    // the substring is taken. An offset of 18 and a size of 40 need at least 58 bytes.
    if (size == 0 || at + size > info.size())
        outPrintf(cmd.out, "Backup vars not stored for NAS image.~");
    else
        outPrintf(cmd.out, "Backup vars: %s~",
                  hexDump(std::as_bytes(std::span(info.substr(at, size))), dumpCharacters).c_str());
}

static void showIfImage(const AdmCmdDesc& cmd, TmTxnDesc* txn, const StoredObject& object)
{
    // The tests run from cheap to costly: the backup row is read only for a backup of a NAS node,
    // and its type is looked at only if that read succeeded.
    const auto node = nodeDirectory.find(object.node);
    BackupObject image;
    if (node && node->type == NodeType::nas && object.copy == ImCopy::backup &&
        imGetBackupRow(txn, object.id, image) == imOk &&
        (image.type == ImObject::imageBase || image.type == ImObject::imageDelta))
        showImage(cmd, image);
}

static AdmRc readObject(AdmCmdDesc& cmd, TmTxnDesc* txn, StoredObject& object)
{
    std::uint64_t id = 0;
    // The operands are read before the database is asked, so a syntax error causes no lookup.
    if (const AdmRc rc = readId(cmd, id)) return rc;
    const ImRc rc = imGetObject(txn, id, object);
    return rc == imNotFound ? admNothingFits(cmd) : admReplyIm(cmd, rc);
}

static AdmRc showObject(AdmCmdDesc& cmd)
{
    TmTxn txn(HERE);
    StoredObject object;
    if (const AdmRc rc = readObject(cmd, txn, object)) return rc;
    std::string fs;
    // A filespace without a name is no reason to stop; its number is shown instead, as in
    // "(fsId=5)".
    if (imGetFsName(txn, object.node, object.fs, fs) != imOk) fs = "(fsId=" + std::to_string(object.fs) + ")";
    fs = outDisplayName(fs);
    (void)imFetchLongName(txn, object.node, object.fs, object.high, object.low);
    outPrintf(cmd.out, "OBJECT: %s (%s):~  Node: %s Filespace: %s.~", smFormatId(object.id).c_str(),
              copyName(object.copy), admNodeNameForId(object.node).c_str(), fs.c_str());
    // For space-managed objects the high name holds the external id, which is shown in
    // hexadecimal, and the low name holds the alias.
    if (object.copy == ImCopy::spaceManaged)
        outPrintf(cmd.out, "  ExtObjId %s, Alias %s~", strToHex(object.high).c_str(),
                  outDisplayName(object.low).c_str());
    else
        outPrintf(cmd.out, "  %s %s~", outDisplayName(object.high).c_str(), outDisplayName(object.low).c_str());
    outPrintf(cmd.out, "  Type: %d  CG: %u  Size: %llu  HeaderSize: %d~~", static_cast<int>(object.type),
              object.copyGroup, static_cast<unsigned long long>(object.size), object.headerSize.value_or(0));
    ExpiringObject entry;
    // A false result is not an error. It tells showEntry to look for the entry by scanning.
    const bool hasEntry = showOwnRow(cmd, txn, object, fs, entry);
    const AdmRc rc = showEntry(cmd, txn, object, hasEntry, entry);
    // The image data comes last, and only if the expiration entry could be read or was found to be
    // absent.
    if (!rc) showIfImage(cmd, txn, object);
    return rc;
}

static AdmRc showEncryption(AdmCmdDesc& cmd)
{
    // Other administrators get the same reply as for a command that does not exist, and get it
    // before any operand is read.
    if (!admIsService(cmd)) return admRefuse(cmd, RC_UNKNOWN, ADM_UNKNOWN_CMD);
    TmTxn txn(HERE);
    StoredObject object;
    if (const AdmRc rc = readObject(cmd, txn, object)) return rc;
    // A key that is present but empty counts as not encrypted. The key itself is never printed.
    const bool isEncrypted = object.clientKey && !object.clientKey->empty();
    outPrintf(cmd.out, "Object %s is %sencrypted.~", smFormatId(object.id).c_str(), isEncrypted ? "" : "not ");
    return RC_OK;
}

// ---- Groups and duplicates -----------------------------------------------------------------------------------------

// Shows an object's entries in the table.
template <typename Row, typename Show>
static AdmRc showRelationships(AdmCmdDesc& cmd, const Table<Row>& table, std::uint64_t Row::*self, Show show)
{
    std::uint64_t id = 0;
    if (const AdmRc rc = readId(cmd, id)) return rc;
    TmTxn txn(HERE);
    StoredObject object;
    const ImRc missing = imGetObject(txn, id, object);
    // An unknown object is allowed here, because its group entries may still be in the table after
    // the object has gone.
    if (missing && missing != imNotFound) return admReplyIm(cmd, missing);
    if (missing)
        outPrintf(cmd.out, "Object %s is not known, scanning entire %s table.~", smFormatId(id).c_str(), table.name);
    // For a known object, node, filespace and id form the beginning of the table's key. For an
    // unknown one, node and filespace are not available.
    const std::array key{TbColValue(object.node), TbColValue(object.fs), TbColValue(id)};
    // The same columns serve as both limits, which selects the rows that begin with them. With no
    // columns at all the scan covers the whole table.
    const TbColumns bound = TbColumns(key).first(missing ? 0 : key.size());
    TbRc rc;
    bool has = false;
    for (const Row& row : table.scanBetween(txn, rc, {bound, bound})) {
        // Needed for the scan of the whole table, which also meets the rows of other objects. The
        // member pointer says which column holds the object's own id.
        if (row.*self != id) continue;
        // has is still false for the first match, which is how show knows when to print its
        // heading.
        show(id, row, !has);
        has = true;
    }
    if (rc) return admReply(cmd, admInternal);
    return has ? RC_OK : admNothingFits(cmd);
}

static AdmRc showGroupMembers(AdmCmdDesc& cmd)
{
    // Looks in the table that is keyed by member and lists the leaders.
    return showRelationships(
        cmd, groupLeaders, &GroupLeader::member, [&](std::uint64_t id, const GroupLeader& row, bool isFirst) {
            if (isFirst) outPrintf(cmd.out, "Member %s is in the following groups:~", smFormatId(id).c_str());
            outPrintf(cmd.out, "  %s type=%s~", smFormatId(row.leader).c_str(), groupName(row.type));
        });
}

static AdmRc showGroupLeaders(AdmCmdDesc& cmd)
{
    // The type of the row before. Its starting value does not matter, since the first row prints a
    // heading in any case.
    ImGroup last{};
    return showRelationships(cmd, groupMembers, &GroupMember::leader,
                             [&](std::uint64_t id, const GroupMember& row, bool isFirst) {
                                 // One leader can have groups of several types, so a new heading
                                 // is printed whenever the type changes between rows.
                                 if (isFirst || row.type != last)
                                     outPrintf(cmd.out, "Group %s is a %s group with members:~", smFormatId(id).c_str(),
                                               groupName(row.type));
                                 outPrintf(cmd.out, "  %s~", smFormatId(row.member).c_str());
                                 last = row.type;
                             });
}

static AdmRc showDuplicates(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    TmTxn txn(HERE);
    TbRc rc;
    std::uint64_t inspected = 0, duplicates = 0;
    StoredObject last;
    // The fields that make two objects the same: copy type, node, filespace and both names. The
    // tie holds references, so nothing is copied for the comparison.
    const auto what = [](const StoredObject& row) { return std::tie(row.copy, row.node, row.fs, row.high, row.low); };
    for (const StoredObject& row : storedObjects.scan(txn, rc)) {
        // The count is still 0 for the first row, which keeps it from being compared with the
        // empty last. Only neighbouring ids are compared: equal objects 10, 11 and 12 give two
        // pairs, while 10 and 12 without an 11 give none.
        if (inspected++ && row.id == last.id + 1 && what(row) == what(last)) {
            outPrintf(cmd.out, "Objects %s and %s are duplicates.~", smFormatId(last.id).c_str(),
                      smFormatId(row.id).c_str());
            duplicates++;
        }
        // A copy is needed, as the row of the scan is not kept for the next round.
        last = row;
    }
    if (rc) return admReply(cmd, admInternal);
    outPrintf(cmd.out, "Objects inspected: %s, Duplicates found: %s.~", outFmtNumber64(inspected).c_str(),
              outFmtNumber64(duplicates).c_str());
    return RC_OK;
}

// Ties the command words to the handlers above, which are static and have no other callers.
static const AdmCommands commands{
    {"SHOW ARCHIVES", showArchives},         {"SHOW DUPLICATES", showDuplicates},
    {"SHOW ENCRYPTKEY", showEncryption},     {"SHOW GROUPLEADERS", showGroupLeaders},
    {"SHOW GROUPMEMBERS", showGroupMembers}, {"SHOW INVOBJECT", showObject},
    {"SHOW SPACEMG", showSpaceManaged},      {"SHOW VERSIONS", showVersions},
};
