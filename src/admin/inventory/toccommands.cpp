// Tables of contents: GENERATE BACKUPSETTOC, LOAD TOC and SHOW commands.
#include "admin/admquery.h"
#include "admin/fsnames.h"
#include "admin/inventory/setselection.h"
#include "command/change.h"
#include "inventory/imbackupquery.h"
#include "inventory/imlock.h"
#include "inventory/imtocsets.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/output.h"
#include "messages/policy.h"
#include "output/displayname.h"
#include "output/stream.h"
#include "policy/pmtables.h"

// Folds the results of the toc functions into return codes. Values without a case of their own,
// such as tocNoSession and tocWrongState, give RC_ERROR here, while tellLoaded tells these two
// apart.
AdmRc admTocResult(TocRc rc)
{
    switch (rc) {
    case tocOk:
        return RC_OK;
    case tocNoMemory:
        return RC_NOMEMORY;
    case tocAborted:
        return RC_NOTXN;
    case tocNoLogSpace:
        return RC_NOLOG;
    case tocNoDbSpace:
        return RC_NODB;
    case tocLockConflict:
        return RC_NOLOCK;
    case tocInUse:
        return RC_INUSE;
    case tocWriteFailed:
    case tocReadFailed:
    case tocDamaged:
        return RC_IOERROR;
    case tocNoThread:
        return RC_NOTHREAD;
    case tocNotFound:
        return RC_NOTFOUND;
    case tocUnavailable:
        return RC_NOTAVAILABLE;
    case tocCancelled:
        return RC_CANCELED;
    case tocNoSpace:
        return RC_NOSTORAGE;
    default:
        return RC_ERROR;
    }
}

// ---- GENERATE BACKUPSETTOC -----------------------------------------------------------------------------------------

// Whether a table is to be made. One of a set that lacks files may lack them only because a drive failed for once.
static ImRc isMissing(const AdmCmdDesc& cmd, TmTxnDesc* txn, const AdmFoundSet& found, bool& is)
{
    std::uint64_t contents = 0;
    // imNotFound isn't a failure here: the set has no table yet, so one is to be made. The return
    // value below becomes imOk for it.
    const ImRc rc = imGetSetContents(txn, found.set.node, found.set.id, contents);
    // The table is tested only if one is recorded. If it is gone, damaged or unreadable, it counts
    // as missing.
    const TocRc failed = rc ? tocOk : tocTest(contents, found.node, cmd.out);
    is = rc == imNotFound || failed == tocNotFound || failed == tocDamaged || failed == tocReadFailed ||
         found.set.hold.value_or(0);
    return rc == imNotFound ? imOk : rc;
}

// Reads the whole part of the set, collects its entries in memory and only then stores the table,
// so a failed reading stores nothing. A damaged set still gets a table of what could be read, and
// the damage is reported afterwards.
static AdmRc makeContents(const AdmCmdDesc& cmd, const AdmFoundSet& found, const std::string& className)
{
    const auto node = nodeDirectory.find(found.node);
    std::optional<TocDestination> destination;
    // With `yes`, admFindTocDestination returns RC_OK only after filling in `destination`, so it
    // can be dereferenced below.
    AdmToc toc = AdmToc::yes;
    if (const AdmRc rc = admFindTocDestination(cmd, *node, found.set.high, found.set.setData.value_or(1), toc,
                                               className, destination))
        return rc;
    TocEntries entries;
    bool isDamaged = false;
    const SsRc unread = admReadSetPart(found, isDamaged, [&entries](const Verb& verb, const BfSetPlace& place) {
        entries.take(verb, place);
        return true;
    });
    if (unread) return admTellSetReading(cmd, unread);
    BfSession storage;
    const TocRc rc = tocStore(storage, {found.set.id, node->id, node->name, *destination}, entries, cmd.out);
    if (rc) return admRefuse(cmd, admTocResult(rc), ADM_CMD_FAILED_SEE_PREV);
    if (!isDamaged) return RC_OK;
    // Opened after the table is stored, only to record that entries are lacking. A failed end()
    // means that the note isn't kept, and is reported as imAborted.
    TmTxn txn(HERE);
    ImRc failed = imNoteLackingEntries(txn, found.set);
    if (!failed && txn.end() != tmOk) failed = imAborted;
    return failed ? admReplyIm(cmd, failed) : admTellSetReading(cmd, ssDamaged);
}

static AdmRc makeMissing(const AdmCmdDesc& cmd, TmTxnDesc* txn, const AdmFoundSet& found, const std::string& className,
                         bool& isMade)
{
    bool is = false;
    if (const ImRc rc = isMissing(cmd, txn, found, is)) return admReplyIm(cmd, rc);
    // An existing table is no failure: with RC_OK generateContents goes on and keeps `failure` as
    // it is.
    if (!is)
        return admRefuse(cmd, RC_OK, ADM_BKSET_TOC_ALREADY_EXISTS, found.node, found.set.high,
                         imDataTypeName(found.set.setData.value_or(1)));
    // Set before the attempt, so it tells that a table was needed, not that it was stored.
    // generateContents learns of a failure from the return value.
    isMade = true;
    return makeContents(cmd, found, className);
}

static AdmRc generateContents(AdmCmdDesc& cmd)
{
    std::string nodeName, className;
    AdmSets wanted;
    // names[0] starts as "*" and is replaced by the typed name, so the selection, the lock and the
    // messages all go by that name.
    if (const AdmRc rc = admOperands(cmd, 2, {aName(nodeName), aName(wanted.names[0], admLongestSetName)},
                                     {{"DATATYPE", aSetData(wanted.data), ADM_INV_ARG_VALUE},
                                      {"TOCMGMTCLASS", aName(className, pmLongestName), PM_INV_MC_NAME}}))
        return rc;
    const auto node = nodeDirectory.find(nodeName);
    if (!node) return admRefuse(cmd, RC_NOTFOUND, ADM_NODE_NOT_DEFINED, nodeName);
    if (const AdmRc rc = admDemandPolicy(cmd, node->domain)) return rc;
    TmTxn txn(HERE);
    std::vector<AdmFoundSet> found;
    ImRc rc = imLockObjSet(txn, wanted.names[0], LockMode::shared); // prevents the set's deletion
    if (!rc) rc = admFindSetsOfNode(txn, *node, wanted, found);
    if (rc) return admReplyIm(cmd, rc);
    if (found.empty()) return admNothingFits(cmd);
    bool isMade = false;
    AdmRc failure = RC_OK; // the other parts of the set get their tables in any case
    // If several parts fail, the code of the last one is returned.
    for (const AdmFoundSet& one : found)
        if (const AdmRc failed = makeMissing(cmd, txn, one, className, isMade)) failure = failed;
    if (failure) return failure;
    // Each part had a usable table already and was reported as such by makeMissing, so nothing was
    // done.
    if (!isMade) return RC_SYNTAX;
    return admTell(cmd, RC_OK, ADM_BKSET_TOC_GENERATED, cmd.name, nodeName, wanted.names[0]);
}

// ---- LOAD TOC ------------------------------------------------------------------------------------------------------

// Reads a list of object ids, such as "17,18". An id can have an upper half, as in "0.17".
static AdmValue aListOfIds(std::vector<std::uint64_t>& ids)
{
    return [&ids](std::string_view text) {
        static constexpr std::size_t most = 50;
        for (std::string_view item; strNextCommaItem(text, item);) {
            const std::size_t point = item.find('.');
            std::uint64_t high = 0, low = 0;
            if (point != item.npos && !admTakeNumber(item.substr(0, point), 0, UINT32_MAX, high)) return false;
            if (!admTakeNumber(item.substr(point == item.npos ? 0 : point + 1), 0, UINT32_MAX, low)) return false;
            // Each half has 32 bits, which is why both are limited to UINT32_MAX: a larger lower
            // half would run into the upper one. 17 stays 17, and 1.5 gives 4294967296 + 5 =
            // 4294967301.
            ids.push_back(high << 32 | low);
        }
        // The limit applies to the whole list: 50 ids pass and 51 are refused, as is a list
        // without any.
        return !ids.empty() && ids.size() <= most;
    };
}

static AdmRc loadContents(AdmCmdDesc& cmd)
{
    TocRequest request;
    // The default, the same as OBJTYPE=TOC.
    request.type = ImObject::tableOfContents;
    std::string filespace;
    if (const AdmRc rc =
            admOperands(cmd, 2, {aName(request.nodeName), aListOfIds(request.objects)},
                        {{"OBJTYPE", aWord<ImObject>(request.type, {{"TOC", 3, ImObject::tableOfContents},
                                                                    {"IMAGE", 2, ImObject::image},
                                                                    {"OBJECTSET", 3, ImObject::objectSet}})},
                         {"FSNAME", aText(filespace, imLongestFsName)},
                         {"MERGE", aYesNo(request.merges)}}))
        return rc;
    const auto node = nodeDirectory.find(request.nodeName);
    if (!node) return admRefuse(cmd, RC_SYNTAX, ADM_NODE_NOT_DEFINED, request.nodeName);
    // Only NAS nodes take FSNAME. As the next check demands it for all types but object sets,
    // other nodes can load only object sets.
    if (!filespace.empty() && node->type != NodeType::nas)
        return admRefuse(cmd, RC_SYNTAX, ADM_NODE_BAD_TYPE, request.nodeName);
    if (const AdmRc rc = admNeed(cmd, {{!filespace.empty() || imIsObjectSet(request.type), "FSNAME"}})) return rc;
    request.node = node->id;
    // The name is looked up in a transaction of its own, which ends with this block, before the
    // loading starts.
    if (!filespace.empty()) {
        TmTxn txn(HERE);
        const ImRc rc = imGetFsId(txn, node->id, filespace, request.fs);
        // A filespace that the node doesn't have is reported as a bad argument, with the typed
        // name and RC_SYNTAX.
        if (rc) return admReplyIm(cmd, rc, {{imNoFs, ADM_INV_ARG, RC_SYNTAX}}, filespace);
        request.filespace = filespace;
    }
    std::uint32_t handle = 0;
    const TocRc rc = tocLoadTocSet(request, cmd.out, handle);
    // SHOW TOCSETCONTENTS takes this number to find the loaded tables again.
    if (!rc) outPrintf(cmd.out, "TOC set handle %u.~", handle);
    return admTocResult(rc);
}

// ---- SHOW commands -------------------------------------------------------------------------------------------------

static AdmRc showVars(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    tocShowVars(cmd.out);
    return RC_OK;
}

static AdmRc showSets(AdmCmdDesc& cmd)
{
    // 0 means that the keyword was not typed, as the accepted numbers start at 1.
    std::uint32_t expired = 0, touched = 0;
    if (const AdmRc rc = admOperands(
            cmd, 0, {}, {{"DELETE", aNumber(expired, 1, UINT32_MAX)}, {"TOUCH", aNumber(touched, 1, UINT32_MAX)}}))
        return rc;
    const TocChange change = expired ? TocChange::expire : touched ? TocChange::touch : TocChange::none;
    // With one keyword typed the other number is 0, so the maximum is the typed one: TOUCH=7 gives
    // max(0, 7) = 7.
    tocShowSets(cmd.out, change, std::max(expired, touched));
    return RC_OK;
}

namespace
{
// One row of SHOW TOCSETCONTENTS. showContents fills it by position, so the order of the fields
// matters.
struct LoadedFile {
    std::string node{}, filespace{}, name{};
    ImState state = ImState::active;
};
} // namespace

static constexpr AdmColumn<LoadedFile> fileColumns[] = {
    {{HD_NODE_NAME, 24, alignLeft, 700}, inAll, [](const LoadedFile& f) -> Cell { return f.node; }},
    {{HD_FILESPACE_NAME, 10, alignLeft, 200}, inAll, [](const LoadedFile& f) -> Cell { return f.filespace; }},
    {{HD_CLIENTFILE_NAME, 36, alignLeft, 960}, inAll, [](const LoadedFile& f) -> Cell { return f.name; }},
    {{HD_STATUS, 6, alignLeft, 818}, inAll, [](const LoadedFile& f) -> Cell {
         // Any state but active is shown as I.
         return f.state == ImState::active ? "A" : "I";
     }}};

// Gives a result of the loaded tables its message and return code. tocOk prints nothing, so the
// callers can simply go on.
static AdmRc tellLoaded(const AdmCmdDesc& cmd, std::uint32_t handle, TocRc rc)
{
    switch (rc) {
    case tocOk:
        return RC_OK;
    case tocNoSession:
        outPrintf(cmd.out, "TOC session not found for TOC set handle %u.~", handle);
        return RC_NOTFOUND;
    case tocWrongState:
        outPrintf(cmd.out, "Invalid state for TOC set %u.  TOC load may be incomplete.~", handle);
        return RC_NOTAVAILABLE;
    default:
        outPrintf(cmd.out, "Error code %d getting bkHandle for TOC set %u.~", rc, handle);
        return RC_ERROR;
    }
}

AdmRc admShowTocSet(const AdmCmdDesc& cmd, std::uint32_t handle, std::uint32_t node, TmTxnDesc* txn)
{
    return tellLoaded(cmd, handle, tocShowSet(handle, node, txn));
}

// The order of the calls matters: the handle gives the owner, the owner's id lets the transaction
// read the loaded tables, and the queries after that have to use this same transaction to see
// them.
static AdmRc showContents(AdmCmdDesc& cmd)
{
    std::uint32_t handle = 0;
    if (const AdmRc rc = admOperands(cmd, 1, {aNumber(handle, 1, UINT32_MAX)})) return rc;
    TocOwner owner;
    TmTxn txn(HERE);
    if (const TocRc rc = tocLoadGetNodeInfo(handle, owner)) return tellLoaded(cmd, handle, rc);
    if (const AdmRc rc = admShowTocSet(cmd, handle, owner.id, txn)) return rc;
    AdmTable<LoadedFile> table(cmd, fileColumns, AdmFormat::standard);
    std::vector<Filespace> filespaces;
    // The filespaces are collected first; the backup queries start when this walk is over.
    ImRc rc = imForEachFs(txn, owner.id, {}, [&filespaces](const Filespace& fs) {
        filespaces.push_back(fs);
        return true;
    });
    // imEnd is how the query of one filespace normally ends, so the loop goes on with the next.
    // Any other error stops it and is reported below.
    for (std::size_t i = 0; i < filespaces.size() && (!rc || rc == imEnd); i++) {
        ImBackupQuery query(txn, {owner.id}, {.node = owner.id, .fs = filespaces[i].id, .types = ImBackupTypes::all});
        while (!(rc = query.next())) {
            const BackupObject& row = query.row();
            // A false from put() ends the output early and isn't treated as an error.
            if (!table.put({owner.name, outDisplayName(filespaces[i].name),
                            outDisplayName(row.high) + outDisplayName(row.low), row.state}))
                return RC_OK;
        }
    }
    if (rc && rc != imEnd) return admReplyIm(cmd, rc);
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

static const AdmCommands commands{{"GENERATE BACKUPSETTOC", generateContents},
                                  {"LOAD TOC", loadContents},
                                  {"SHOW TOCSETCONTENTS", showContents},
                                  {"SHOW TOCSETS", showSets},
                                  {"SHOW TOCVARS", showVars}};
