// RESTORE NODE: restores a file server's filespace or some of its files.
#include "admin/fsnames.h"
#include "admin/images/filers.h"
#include "command/names.h"
#include "inventory/imbackupquery.h"
#include "inventory/imgroups.h"
#include "kernel/convert.h"
#include "kernel/pattern.h"
#include "kernel/pkfile.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "messages/command.h"
#include "messages/inventory.h"
#include "messages/node.h"

namespace
{
struct Operands {
    std::string node{}, source{}, destination{};
    std::optional<std::string> files{};
    TextForm form = TextForm::local;
    // Without PITDATE and PITTIME the limit is the latest possible date, so the newest image is
    // chosen.
    Date pointInTime = latestDate();
    bool isSnapMirror = false, waits = false;
};
} // namespace

static AdmRc readOperands(AdmCmdDesc& cmd, Operands& operands)
{
    if (const AdmRc rc =
            admOperands(cmd, 2,
                        {aName(operands.node), aText(operands.source, imLongestFsName),
                         aText(operands.destination, imLongestFsName)},
                        {{"FILELIST", aText(operands.files, SIZE_MAX)},
                         {"NAMETYPE", aWord<TextForm>(operands.form, {{"SERVER", 6, TextForm::local},
                                                                      {"UNICODE", 3, TextForm::utf8},
                                                                      {"HEXADECIMAL", 3, TextForm::hexadecimal}})},
                         {"PITDATE", aDate(operands.pointInTime)},
                         {"PITTIME", aTime(operands.pointInTime)},
                         {"WAIT", aYesNo(operands.waits)},
                         {"TYPE", aMirrorType(operands.isSnapMirror)}}))
        return rc;
    // From here on the destination is always filled in, and later checks needn't know whether it
    // was typed.
    if (operands.destination.empty()) operands.destination = operands.source;
    // A mirror is restored only as a whole, so a list of files is refused before the node is even
    // opened.
    if (operands.isSnapMirror && operands.files) return admRefuse(cmd, RC_INVALIDUSE, ADM_NASSMT_FILELIST_ERR);
    return admMayWait(cmd, operands.waits);
}

// ---- Files ---------------------------------------------------------------------------------------------------------

static AdmRc addFile(const AdmCmdDesc& cmd, TextForm form, std::string_view typed, NasFile file,
                     std::vector<NasFile>& files)
{
    // Wildcards are looked for only in names typed in the local form. In the other forms such
    // characters are passed on to the conversion like any others.
    const bool isPattern = form == TextForm::local && textHasWildcards(typed);
    // Names are kept in UTF-8 whatever form they were typed in. A name that can't be converted, or
    // that converts to nothing, is refused with the text as typed.
    if (isPattern || psConvertStr(typed, form, TextForm::utf8, file.name) || file.name.empty())
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, typed);
    files.push_back(std::move(file));
    return RC_OK;
}

// Reads an id, as "17" or as two halves: "0.17".
static bool takeHalves(std::string_view text, std::uint64_t& number)
{
    const std::size_t point = text.find('.');
    std::uint64_t high = 0, low = 0;
    if (point == text.npos) return admTakeNumber(text, 0, UINT64_MAX, number);
    // Each half must fit in 32 bits. Otherwise a large low half would spill into the high one when
    // they are joined.
    if (!admTakeNumber(text.substr(0, point), 0, UINT32_MAX, high)) return false;
    if (!admTakeNumber(text.substr(point + 1), 0, UINT32_MAX, low)) return false;
    // "0.17" gives 17, and "1.5" gives 4294967296 + 5 = 4294967301.
    number = high << 32 | low;
    return true;
}

// Reads a line: a name, then optionally the position, the number, and D for a directory.
static AdmRc readLine(const AdmCmdDesc& cmd, TextForm form, std::string_view line, std::vector<NasFile>& files)
{
    NasFile file;
    // Each call takes one word off the front of the line, so the order of these calls is the order
    // of the fields.
    const std::string_view name = strNextToken(line);
    if (name.empty() || name.starts_with('*')) return RC_OK; // an empty line or a comment
    // The position and the number may be left out from the right. Words that are missing leave the
    // defaults of NasFile, but a word that is there must be a valid id.
    for (std::uint64_t* const number : {&file.position, &file.number})
        if (const std::string_view word = strNextToken(line); !word.empty() && !takeHalves(word, *number))
            return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, word);
    // Either case of the letter marks a directory. Any other word, or none, leaves the entry a
    // file and isn't refused.
    file.isFolder = strUpper(strNextToken(line)) == "D";
    return addFile(cmd, form, name, std::move(file), files);
}

// Reads the names from a file on the server, one per line. The first bad line ends the command, so
// a list is never used in part.
static AdmRc readList(const AdmCmdDesc& cmd, TextForm form, const std::string& name, std::vector<NasFile>& files)
{
    static constexpr std::size_t most = 1000;
    // The right to name server files is demanded before the file is opened.
    if (const AdmRc rc = admDemandFiles(cmd)) return rc;
    PkFile file;
    if (name.empty() || file.open(name, "r"))
        return admTell(cmd, RC_IFILEOPEN, ADM_LIST_FILE_OPEN_FAILED, name.empty() ? "(NONE)" : name);
    for (std::string line; file.gets(line);) {
        if (const AdmRc rc = readLine(cmd, form, line, files)) return rc;
        // The check follows the addition, so 1000 names pass and the 1001st is refused. Empty
        // lines and comments add nothing to the vector and don't count.
        if (files.size() <= most) continue;
        return admTell(cmd, RC_SYNTAX, ADM_LIST_FILE_TOO_BIG, name, most);
    }
    // A failure to close also fails the command, even though all lines have been read.
    if (file.close() == 0) return RC_OK;
    return admTell(cmd, RC_IFILEOPEN, ADM_LIST_FILE_OPEN_FAILED, name);
}

static AdmRc readFiles(const AdmCmdDesc& cmd, const Operands& operands, std::vector<NasFile>& files)
{
    static constexpr std::string_view inFile = "FILE:";
    // The prefix is recognised in either case: "file:/tmp/list" reads the names from /tmp/list,
    // while any other text is itself the list of names.
    if (!operands.files) return RC_OK;
    std::string_view rest = *operands.files;
    if (strUpper(rest.substr(0, inFile.size())) == inFile) {
        if (const AdmRc rc = readList(cmd, operands.form, std::string(rest.substr(inFile.size())), files)) return rc;
    } else {
        // Names typed in the command carry no position, number or directory mark; only a list file
        // can supply these.
        for (std::string_view name; psNextListItem(rest, name);)
            if (const AdmRc rc = addFile(cmd, operands.form, name, {}, files)) return rc;
    }
    // An empty list would restore all files.
    return files.empty() ? admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG_VALUE, "FILELIST", *operands.files) : RC_OK;
}

// ---- Source and destination ----------------------------------------------------------------------------------------

static AdmRc checkMirror(const AdmCmdDesc& cmd, const Operands& operands, const NasFiler& filer, bool hasVirtual,
                         const FilerFileSystem& target)
{
    // The two kinds of restore need opposite states of the target: an ordinary one is refused on a
    // restricted file system, and a mirror is refused on one that isn't restricted.
    if (!operands.isSnapMirror)
        return target.isRestricted ? admRefuse(cmd, RC_INVDEST, ADM_NASFS_RESTRICT_ERR, target.name) : RC_OK;
    if (!filer.info.canSnapMirror) return admRefuse(cmd, RC_INVALIDUSE, ADM_NASSMT_NOSUPPORT, filer.mover->name);
    // Set if either the source or the destination is a virtual filespace.
    if (hasVirtual) return admRefuse(cmd, RC_INVALIDUSE, ADM_NASSMT_NOVFS);
    if (target.isRestricted) return RC_OK;
    return admRefuse(cmd, RC_INVDEST, ADM_NASSMT_DESTERR, operands.node, operands.source, operands.destination);
}

static AdmRc findPlaces(const AdmCmdDesc& cmd, TmTxnDesc* txn, const Operands& operands, const NasFiler& filer,
                        NasRestore& restore)
{
    // The source must be a filespace that the server knows for this node, since its id selects the
    // images.
    if (const ImRc rc = imGetFsId(txn, restore.node, operands.source, restore.fs))
        return admReplyIm(cmd, rc, {{imNoFs, ADM_NO_FS_MATCH, RC_SYNTAX}}, operands.node);
    // imNotFound only says that the name isn't a virtual filespace. The place is used below in
    // that case too, so the code must be kept apart from real errors.
    const ImRc noSource = nasFindPlace(txn, restore.node, operands.source, restore.source);
    const ImRc noTarget = nasFindPlace(txn, restore.node, operands.destination, restore.place);
    for (const ImRc rc : {noSource, noTarget})
        if (rc && rc != imNotFound) return admReplyIm(cmd, rc);
    // A name that is both a virtual filespace and a real file system is ambiguous as a
    // destination, so neither is chosen.
    if (!noTarget && filer.find(operands.destination))
        return admRefuse(cmd, RC_SYNTAX, ADM_VFS_NAME_CONFLICT_FAIL, operands.destination);
    // The target must be among the file systems that the file server has just reported. For a
    // virtual destination this is the file system behind it.
    const FilerFileSystem* const system = filer.find(restore.place.fileSystem);
    if (!system) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, restore.place.fileSystem);
    return checkMirror(cmd, operands, filer, !noSource || !noTarget, *system);
}

static AdmRc findImage(const AdmCmdDesc& cmd, TmTxnDesc* txn, const Operands& operands, NasRestore& restore)
{
    ImBackupsWanted wanted{.node = restore.node, .fs = restore.fs};
    wanted.types = operands.isSnapMirror ? static_cast<ImBackupTypes>(ImObject::imageBase) : ImBackupTypes::images;
    wanted.high = encodePattern(nasImageHigh);
    wanted.low = encodePattern(operands.isSnapMirror ? nasMirrorLow : nasImageLow);
    wanted.pointInTime = operands.pointInTime;
    // Pairs compare by date first and then by id, so of two images inserted at the same moment the
    // one with the higher id wins. The zero id of the starting value stands for no image found.
    std::pair<Date, std::uint64_t> newest{};
    ImRc rc;
    {
        // The block ends the query before the same transaction is used to resolve the image's
        // base.
        ImBackupQuery query(txn, {restore.node}, std::move(wanted));
        while (!(rc = query.next())) newest = std::max(newest, std::pair(query.row().inserted, query.row().id));
    }
    if (rc != imEnd) return admReplyIm(cmd, rc);
    if (!newest.second) return admNothingFits(cmd);
    // The newest image may be a delta, which can't be restored without its base. This fills in
    // both ids that the restore works from.
    return admReplyIm(cmd, imResolveDeltaBase(txn, newest.second, restore.base, restore.delta));
}

// The checks run from cheap to costly: operands, node, file list, then the file server. The
// process is started only after the image has been found and the node's row updated.
static AdmRc restoreNode(AdmCmdDesc& cmd)
{
    Operands operands;
    AdmFilerNode node;
    NasFiler filer;
    NasRestore restore;
    if (const AdmRc rc = readOperands(cmd, operands)) return rc;
    if (const AdmRc rc = admOpenFilerNode(cmd, operands.node, node)) return rc;
    if (const AdmRc rc = readFiles(cmd, operands, restore.files)) return rc;
    if (const AdmRc rc = admAskFiler(cmd, node.name, filer)) return rc;
    restore.node = node.open.id;
    restore.nodeName = restore.mover = node.name;
    restore.administrator = cmd.administrator;
    restore.filespace = operands.source;
    restore.isSnapMirror = operands.isSnapMirror;
    // The process gets the command's output only if the command waits for it. Otherwise the
    // command may end first and its output can't be relied on.
    restore.out = operands.waits ? cmd.out : nullptr;
    {
        // The file server has already answered, so this transaction isn't held open during that
        // exchange. It also ends before admChange() starts its own change.
        TmTxn txn(HERE);
        if (const AdmRc rc = findPlaces(cmd, txn, operands, filer, restore)) return rc;
        if (const AdmRc rc = findImage(cmd, txn, operands, restore)) return rc;
    }
    const auto note = [&](AdmChange& change) { return admReply(cmd, admNoteFiler(change, node.name, filer)); };
    if (const AdmRc rc = admChange(cmd, note)) return rc;
    NasProcessPointer process;
    // Only bfOk gives RC_OK, so past this line the process has been started and may be used.
    if (const AdmRc rc = admTellImage(cmd, nasBegin(restore, process), restore, "")) return rc;
    outTextf(cmd.out, ADM_PROCESS_STARTED, cmd.name, nasNumberOf(*process));
    // Without WAIT, success means only that the process has started, not that the restore has
    // worked.
    return operands.waits ? admTellImage(cmd, nasWait(*process), restore, "") : RC_OK;
}

static const AdmCommands commands{{"RESTORE NODE", restoreNode}};
