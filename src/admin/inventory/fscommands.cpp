// Commands on filespaces.
#include "admin/admquery.h"
#include "admin/fsnames.h"
#include "command/change.h"
#include "command/names.h"
#include "inventory/imfsdelete.h"
#include "kernel/convert.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/inventory.h"
#include "messages/node.h"
#include "messages/output.h"
#include "messages/session.h"
#include "output/displayname.h"
#include "session/volumes/volumesession.h"

// ---- QUERY FILESPACE -----------------------------------------------------------------------------------------------

namespace
{
// One row of the QUERY FILESPACE table. It holds references only, so the node and filespace must
// outlive it; queryFilespace builds it inside the callback and passes it straight to put.
struct FsView {
    const Node& node;
    const Filespace& fs;
};
} // namespace

// Divisor for the capacity column. It is a double so that the fraction survives: 1572864 bytes
// show as 1.5.
static constexpr double megabyte = 1 << 20;

using View = const FsView&;
// The columns in display order. Those marked inAll belong to both formats, those marked inLong to
// the detailed one. Each lambda turns the row into a cell, and the admOrNone and admTextOrNone
// helpers deal with values that may be absent.
static constexpr AdmColumn<FsView> columns[] = {
    {{HD_NODE_NAME, 15, alignLeft, 700}, inAll, [](View v) -> Cell { return v.node.name; }},
    {{HD_FILESPACE_NAME, 15, alignLeft, 200}, inAll, [](View v) -> Cell { return outDisplayName(v.fs.name); }},
    {{HD_FILESPACE_ID, 6, alignRight}, inAll, [](View v) -> Cell { return v.fs.id; }},
    {{HD_PLATFORM, 8, alignLeft, 701}, inAll, [](View v) { return admTextOrNone(v.node.platform); }},
    {{HD_FILESPACE_TYPE, 8}, inAll, [](View v) { return admTextOrNone(v.fs.type); }},
    {{HD_UNICODE_FILESPACE, 7}, inAll, [](View v) { return admYesNo(v.fs.isUnicode()); }},
    {{HD_CAPACITY, 10, alignRight},
     inAll,
     [](View v) { return Cell(static_cast<double>(v.fs.capacity) / megabyte, 1); }},
    {{HD_PCTUTIL_ABBREV, 5, alignRight}, inAll, [](View v) { return Cell(admFsPercentUsed(v.fs), 1); }},
    {{HD_BACKUP_START, 10}, inLong, [](View v) { return admOrNone(v.fs.backupStart); }},
    {{HD_BACKUP_END, 10}, inLong, [](View v) { return admOrNone(v.fs.backupEnd); }},
    {{HD_DELETE_OCCURRED, 10}, inLong, [](View v) { return admOrNone(v.fs.deletionDate); }},
    {{HD_FILESPACE_HEXNAME, 30}, inLong, [](View v) { return admTextOrNone(admFsHexName(v.fs)); }},
};

static AdmRc queryFilespace(AdmCmdDesc& cmd)
{
    std::vector<std::string> items;
    AdmFsNames names;
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc = admOperands(
            cmd, 0, {aPatternList(items), aText(names.text, SIZE_MAX)},
            {{"NAMETYPE", aFsNameType(names)}, {"CODETYPE", aFsCodeType(names)}, {"FORMAT", aFormat(format)}}))
        return rc;
    AdmNames wanted;
    // Both name lists are read before the transaction and the table are set up, so a bad operand
    // is answered without any database work.
    if (const AdmRc rc = admReadFsNames(cmd, names)) return rc;
    if (const AdmRc rc = admReadNodeNames(cmd, items, wanted)) return rc;
    TmTxn txn(HERE);

    AdmTable<FsView> table(cmd, columns, format);
    // Declared outside the callback so that the error which stops the walk is still known after
    // it.
    ImRc rc = imOk;
    admForEach(nodeDirectory, wanted, [&](const Node& node) {
        bool isRead = true;
        // The callback's result is kept in isRead as well as returned, since the outer walk over
        // nodes has to stop too when the table takes no more rows.
        rc = admForEachFs(txn, node.id, names, [&](const Filespace& fs) { return isRead = table.put({node, fs}); });
        // Going on after an error would let the next node overwrite rc and lose it.
        return !rc && isRead;
    });
    if (rc) return admReplyIm(cmd, rc);
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

// ---- RENAME FILESPACE ----------------------------------------------------------------------------------------------

static AdmRc renameFs(const AdmCmdDesc& cmd, AdmChange& change, const Node& node, const Filespace& fs,
                      const std::string& newName)
{
    // A filespace of the server's own type can be given one name only, smVolumeFilespace. Any
    // other new name is refused before the database is touched.
    if (fs.type == imServerFsType && newName != smVolumeFilespace)
        return admRefuse(cmd, RC_INVALIDUSE, ADM_FS_NAME_FIXED, node.name, outDisplayName(fs.name));
    const ImRc rc = imUpdateFsName(change, node.id, fs.id, newName);
    if (rc == imNoFs) return admRefuse(cmd, RC_NOTFOUND, ADM_NO_FS_MATCH, node.name);
    change.tell(ADM_FS_RENAMED, node.name, outDisplayName(fs.name), outDisplayName(newName));
    // The name shown depends on the error. When the two names differ in being Unicode, the message
    // gets the existing name; for a name that is taken, empty or too long it gets the new one.
    return admReplyIm(cmd, rc,
                      {{imNameTaken, ADM_FS_EXISTS, RC_EXISTS},
                       {imUnicodeDiffers, ADM_FS_NAME_KIND, RC_SYNTAX},
                       {imNoName, ADM_INV_FILESPACE_NAME, RC_SYNTAX},
                       {imNameTooLong, ADM_INV_FILESPACE_NAME, RC_SYNTAX}},
                      rc == imUnicodeDiffers ? outDisplayName(fs.name) : outDisplayName(newName));
}

static AdmRc renameFilespace(AdmCmdDesc& cmd)
{
    std::string nodeName, newName;
    AdmFsNames names;
    bool isUnicode = false;
    if (const AdmRc rc =
            admOperands(cmd, 3, {aName(nodeName), aText(names.text, SIZE_MAX), aText(newName, SIZE_MAX)},
                        {{"NAMETYPE", aFsNameType(names)},
                         {"NEWNAMETYPE", aWord<bool>(isUnicode, {{"SERVER", 6, false}, {"UNICODE", 3, true}})}}))
        return rc;
    // Brings the new name into its stored form, as NEWNAMETYPE says, before the change begins.
    if (const AdmRc rc = admStoredFsName(cmd, "NEWNAMETYPE", isUnicode, newName)) return rc;
    // An id goes through the id list, and a name is converted to its stored form in names.text.
    // The change below tells the two cases apart by whether names.ids is empty.
    if (names.nameType == FsNameType::id) {
        if (const AdmRc rc = admReadFsNames(cmd, names)) return rc;
    } else if (const AdmRc rc = admStoredFsName(cmd, "NAMETYPE", names.nameType == FsNameType::unicode, names.text)) {
        return rc;
    }
    return admChange(cmd, [&](AdmChange& change) {
        Node node;
        Filespace fs;
        if (const AdmRc rc = admTakeNode(cmd, change, nodeName, node)) return rc;
        // A name must first be looked up to get its id, while a typed id is taken from the list
        // directly. Both paths then read the definition, so an id that does not exist ends in the
        // same "no match" reply as an unknown name.
        ImRc rc = names.ids.empty() ? imGetFsId(change, node.id, names.text, fs.id) : imOk;
        if (!names.ids.empty()) fs.id = names.ids[0];
        if (!rc) rc = imGetFsDefinition(change, node.id, fs.id, fs);
        if (rc == imNoFs) return admRefuse(cmd, RC_NOTFOUND, ADM_NO_FS_MATCH, node.name);
        return rc ? admReplyIm(cmd, rc) : renameFs(cmd, change, node, fs, newName);
    });
}

// ---- DELETE FILESPACE ----------------------------------------------------------------------------------------------

namespace
{
enum class Kind { any, backup, archive, spaceManaged, server };
enum class Data { any, files, images };
// What DELETE FILESPACE was asked to do, once for the whole command. deletionOf turns it into one
// ImFsDeletion for each matching node. The defaults mean all kinds of data, all of it, without
// waiting.
struct Deletion {
    std::string nodePattern{};
    AdmFsNames names{};
    std::string owner{};
    Kind kind = Kind::any;
    Data data = Data::any;
    bool waits = false;
    int percent = 100;
};
} // namespace

static AdmRc readDeletion(AdmCmdDesc& cmd, Deletion& given)
{
    if (const AdmRc rc = admOperands(
            cmd, 2, {aPattern(given.nodePattern), aText(given.names.text, SIZE_MAX)},
            {{"OWNER", aText(given.owner, 64)},
             {"TYPE", aWord<Kind>(given.kind, {{"ANY", 1, Kind::any},
                                               {"BACKUP", 1, Kind::backup},
                                               {"ARCHIVE", 1, Kind::archive},
                                               {"SPACEMANAGED", 1, Kind::spaceManaged},
                                               {"SERVER", 1, Kind::server}})},
             {"DATA",
              aWord<Data>(given.data, {{"ANY", 1, Data::any}, {"FILES", 1, Data::files}, {"IMAGES", 1, Data::images}})},
             {"WAIT", aYesNo(given.waits)},
             {"DELPCT", aNumber(given.percent, 1, 100)},
             {"NAMETYPE", aFsNameType(given.names)},
             {"CODETYPE", aFsCodeType(given.names)}}))
        return rc;
    if (const AdmRc rc = admMayWait(cmd, given.waits)) return rc;
    // DATA concerns backups unless TYPE says otherwise, so DATA=IMAGES without TYPE becomes a
    // deletion of backups and passes the next check. TYPE=ARCHIVE with DATA=IMAGES is refused, but
    // TYPE=ARCHIVE with DATA=FILES is accepted.
    if (given.data != Data::any && given.kind == Kind::any) given.kind = Kind::backup;
    if (given.data == Data::images && given.kind != Kind::backup) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "DATA");
    return admReadFsNames(cmd, given.names);
}

// Finds the filespaces to delete. `isAmbiguous`: the pattern matches several, and one has exactly this name.
static ImRc findFilespaces(const Node& node, const Deletion& given, ImFsDeletion& deletion, bool& isAmbiguous)
{
    // This transaction lasts for the search only. It is gone before the command asks for
    // confirmation or begins a deletion.
    TmTxn txn(HERE);
    std::string only;
    const ImRc rc = admForEachFs(txn, node.id, given.names, [&](const Filespace& fs) {
        deletion.ids.push_back(fs.id);
        only = outDisplayName(fs.name);
        // Compared in display form, because that is the form in which the name was typed.
        isAmbiguous |= given.names.pattern && only == given.names.text;
        return true;
    });
    // A single match is not ambiguous even if its name contains pattern characters. With
    // filespaces "/a*" and "/a1", typing "/a*" matches two, one of them exactly, and the flag
    // stays set; with "/a*" alone it is cleared.
    isAmbiguous &= deletion.ids.size() > 1;
    // Messages show the real name when there is just one filespace, otherwise the text as typed.
    deletion.shownName = deletion.ids.size() == 1 ? only : given.names.text;
    return rc;
}

static ImFsDeletion deletionOf(const Node& node, const Deletion& given)
{
    // Kind::any counts as each of the three data kinds. Kind::server is not covered by it, and so
    // is added separately below.
    const auto has = [&given](Kind kind) { return given.kind == kind || given.kind == Kind::any; };
    ImFsDeletion deletion{node.id, node.name};
    deletion.owner = given.owner;
    const bool isServer = given.kind == Kind::server;
    deletion.backups = has(Kind::backup) || isServer;
    deletion.archives = has(Kind::archive) || isServer;
    deletion.spaceManaged = has(Kind::spaceManaged) || isServer;
    // Each flag is cleared only by the opposite choice, so Data::any leaves both set.
    deletion.files = given.data != Data::images;
    deletion.images = given.data != Data::files;
    deletion.percent = given.percent;
    return deletion;
}

// Collects the deletions for all matching nodes before any of them begins. A refusal on one node
// therefore ends the command with nothing deleted.
static AdmRc findDeletions(const AdmCmdDesc& cmd, const Deletion& given, std::vector<ImFsDeletion>& deletions)
{
    AdmRc rc = RC_OK;
    bool leavesServersOut = false;
    const AdmNames wanted = admNames(given.nodePattern);
    admForEach(nodeDirectory, wanted, [&](const Node& node) {
        const bool isServer = node.type == NodeType::server;
        // Server nodes are handled only with TYPE=SERVER, and that type handles no other nodes.
        // Skipped server nodes are remembered for the message at the end.
        if (isServer != (given.kind == Kind::server)) {
            leavesServersOut |= isServer;
            return true;
        }
        ImFsDeletion deletion = deletionOf(node, given);
        // The administrator's right to the node is checked before its filespaces are read. Each
        // later step runs only while rc is still RC_OK.
        rc = admDemandNode(cmd, node);
        bool isAmbiguous = false;
        if (!rc) rc = admReplyIm(cmd, findFilespaces(node, given, deletion, isAmbiguous));
        if (!rc && isAmbiguous) rc = admRefuse(cmd, RC_SYNTAX, ADM_FS_NAME_AND_PATTERN, given.names.text, node.name);
        // A node without a matching filespace is passed over silently. It matters only if no node
        // has one.
        if (!rc && !deletion.ids.empty()) deletions.push_back(std::move(deletion));
        return rc == RC_OK;
    });
    if (rc || !deletions.empty()) return rc;
    // If a server node was skipped, the reply says so, since TYPE=SERVER may be what was needed.
    return admRefuse(cmd, RC_NOTFOUND, leavesServersOut ? ADM_FS_OF_SERVER : ADM_NO_FS_MATCH, given.nodePattern);
}

static AdmRc deleteFilespace(AdmCmdDesc& cmd)
{
    Deletion given;
    std::vector<ImFsDeletion> deletions;
    if (const AdmRc rc = readDeletion(cmd, given)) return rc;
    if (const AdmRc rc = findDeletions(cmd, given, deletions)) return rc;
    // Asked after the search, so nobody has to confirm a deletion that would find nothing.
    if (const AdmRc rc = admConfirm(cmd, ADM_FS_DELETE_CONF, given.names.text, given.nodePattern)) return rc;
    // A deletion that fails to begin does not hold back the rest. If the second of three fails,
    // the third still begins and the command returns the second's code; of several failures the
    // last one counts.
    AdmRc result = RC_OK;
    for (const ImFsDeletion& deletion : deletions)
        if (const AdmRc rc = admReplyProcess(cmd, imBeginFsDeletion(deletion, cmd.out, given.waits))) result = rc;
    return result;
}

// ---- SHOW ----------------------------------------------------------------------------------------------------------

static AdmRc showVariables(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    imShowGlobalVars(cmd.out);
    return RC_OK;
}

// Ties the command words to their handlers. The handlers are static, so this table is the only way
// to reach them.
static const AdmCommands commands{
    {"QUERY FILESPACE", queryFilespace},
    {"RENAME FILESPACE", renameFilespace},
    {"DELETE FILESPACE", deleteFilespace},
    {"SHOW IMVARS", showVariables},
};
