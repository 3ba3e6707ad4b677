// QUERY TOC: lists the files in an image.
#include "admin/admquery.h"
#include "admin/fsnames.h"
#include "admin/images/filers.h"
#include "admin/inventory/setselection.h"
#include "command/names.h"
#include "inventory/imbackupquery.h"
#include "inventory/imgroups.h"
#include "kernel/convert.h"
#include "kernel/pattern.h"
#include "kernel/unicode.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/drm.h"
#include "messages/inventory.h"
#include "messages/nas.h"
#include "messages/output.h"
#include "output/displayname.h"
#include "output/format.h"
#include "session/assignid.h"

namespace
{
struct Operands {
    std::string node{}, filespace{};
    std::optional<Date> date{}, time{};
    std::optional<AdmFormat> format{};
    // Optional so that readOperands can see whether DEBUG was given at all.
    std::optional<bool> isDebug{};
};
} // namespace

// Lets a reader for a plain Date fill an optional one. The value is created from the current local
// date and then handed to the reader, so the optional is set only if the keyword is given.
static AdmValue anOptional(std::optional<Date>& to, AdmValue (*value)(Date&))
{
    return [&to, value](std::string_view text) { return value(to.emplace(localDate()))(text); };
}

static AdmRc readOperands(AdmCmdDesc& cmd, Operands& operands)
{
    // The output belongs to an administrator's session, so the server console is turned away
    // before its operands are read.
    if (cmd.administrator == serverConsole) return admRefuse(cmd, RC_SYNTAX, DRM_QRPFC_NOT_ALLOWED);
    if (const AdmRc rc = admOperands(cmd, 2, {aName(operands.node), aText(operands.filespace, imLongestFsName)},
                                     {{"CREATIONDATE", anOptional(operands.date, aDate), ADM_INV_CREATION_DATE},
                                      {"CREATIONTIME", anOptional(operands.time, aTime), ADM_INV_CREATION_TIME},
                                      {"FORMAT", aShortFormat(operands.format)},
                                      {"DEBUG", aYesNo(operands.isDebug)}}))
        return rc;
    // findImage needs both parts to form one moment and reads the time without testing it again.
    if (operands.date.has_value() != operands.time.has_value()) // fixed: scripts know this odd return code
        return admRefuse(cmd, RC_NOAUTH, ADM_DATE_TIME_BOTH_REQUIRED);
    // This tests whether both were given, not their values: even DEBUG=NO can't be combined with
    // FORMAT.
    if (operands.format && operands.isDebug) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "DEBUG");
    return RC_OK;
}

// ---- The table -----------------------------------------------------------------------------------------------------

static std::string nameOf(const TocFile& file) { return file.path + file.name; }

// Sizes below 1,048,576 are shown as the plain number, larger ones in megabytes: 1,572,864 becomes
// 1.5.
static Cell sizeOf(const TocFile& file)
{
    static constexpr std::uint64_t megabyte = 1 << 20;
    if (file.size < megabyte) return Cell::list({Cell(file.size)});
    return Cell::list({Cell(static_cast<double>(file.size) / megabyte, 2), RESP_MBYTES});
}

// Zero stands for an unknown time and gives an empty cell rather than the start of the epoch.
static Cell dateOf(std::uint32_t seconds) { return seconds ? Cell(timeToDate(seconds)) : Cell(); }

using F = const TocFile&;
// DEBUG=YES makes showContents choose the gui format, which is what brings these columns out.
static constexpr unsigned inDebug = inGui; // this query has no format for programs
// Names in a table of contents carry no Unicode tag, so the first column adds it for
// outDisplayName. The hexadecimal columns show the bytes without it.
static constexpr AdmColumn<TocFile> columns[] = {
    {{HD_OBJECT_NAME, 42}, inAll, [](F f) -> Cell { return outDisplayName(nameOf(f) + std::string(unicodeTag)); }},
    {{HD_HEX_OBJECT_NAME, 42}, inLong, [](F f) -> Cell { return strToHex(nameOf(f)); }},
    {{HD_OBJECT_TYPE, 12}, inAll, [](F f) -> Cell { return f.isDirectory ? RESP_DIRECTORY : RESP_FILE; }},
    {{HD_OBJECT_SIZE, 12, alignRight}, inAll, sizeOf},
    {{HD_OBJECT_MOD_DATE, 20, alignCentre}, inAll, [](F f) { return dateOf(f.modified); }},
    {{HD_OBJECT_CHANGE_DATE, 20, alignCentre}, inDebug, [](F f) { return dateOf(f.changed); }},
    {{HD_OBJECT_ACCESS_DATE, 20, alignCentre}, inDebug, [](F f) { return dateOf(f.accessed); }},
    {{HD_OBJECT_FH_INFO, 42}, inDebug, [](F f) -> Cell { return smFormatId(f.position); }},
    {{HD_NDMP_NODE_ID, 42}, inDebug, [](F f) -> Cell { return smFormatId(f.number); }},
    {{HD_HEX_TOKEN_NAME, 42}, inDebug, [](F f) { return admTextOrNone(strToHex(f.tokenPath + f.token)); }},
};

// Prints the files as they are read, with a heading before the first and a summary after the last.
// `count` drives both.
static AdmRc showContents(const AdmCmdDesc& cmd, const Operands& operands, std::uint64_t contents, const Date& made)
{
    const std::string fsName = outDisplayName(operands.filespace);
    // DEBUG=NO counts as if DEBUG were missing and leaves the standard format, since FORMAT can't
    // be given with it.
    const AdmFormat format =
        operands.isDebug.value_or(false) ? AdmFormat::gui : operands.format.value_or(AdmFormat::standard);
    std::uint64_t count = 0;
    TocRc rc;
    {
        // The inner block ends the table's life before the summary or a refusal is written.
        AdmTable<TocFile> table(cmd, columns, format);
        rc = tocReadToc(contents, operands.node, operands.filespace, cmd.out, [&](const TocFile& file) {
            // Written with the first file, so a read that finds nothing or fails at once leaves no
            // heading behind.
            if (!count++) outTextf(cmd.out, QUERY_TOC, dateTimeStr(made), fsName, operands.node);
            return table.put(file);
        });
    }
    if (rc == tocEmpty) return admRefuse(cmd, RC_NOTFOUND, TOC_READ_NO_ENTRY, operands.node, fsName);
    // Also written when the read fails after some files; the failure itself is reported by the
    // return value.
    if (count) outTextf(cmd.out, TOC_QUERY_SUMMARY, cmd.name, outFmtNumber64(count));
    return admTocResult(rc);
}

// ---- The image -----------------------------------------------------------------------------------------------------

static AdmRc findImage(const AdmCmdDesc& cmd, TmTxnDesc* txn, std::uint32_t node, const Operands& operands,
                       BackupObject& image)
{
    // Limits the search to images of one node. The filespace id is filled in by the next call.
    ImBackupsWanted wanted{.node = node, .types = ImBackupTypes::images};
    if (const ImRc rc = imGetFsId(txn, node, operands.filespace, wanted.fs))
        return admReplyIm(cmd, rc, {{imNoFs, ADM_NO_FS_MATCH, RC_SYNTAX}}, operands.node);
    // The fixed names under which images are stored, encoded because the query takes patterns.
    wanted.high = encodePattern(nasImageHigh);
    wanted.low = encodePattern(nasImageLow);
    if (operands.date) {
        // Joins the day from CREATIONDATE with the time from CREATIONTIME. Both ends of the range
        // are the same, so the image must have been inserted in exactly that second: 13:45:10
        // doesn't find one from 13:45:11.
        Date made = *operands.date;
        made.hour = operands.time->hour;
        made.minute = operands.time->minute;
        made.second = operands.time->second;
        wanted.insertedFrom = wanted.insertedTo = made;
    } else
        wanted.state = ImState::active;
    ImBackupQuery query(txn, {node}, std::move(wanted));
    // Only the first match is used, even if the query has more.
    const ImRc rc = query.next();
    if (rc == imEnd) return admNothingFits(cmd);
    if (rc) return admReplyIm(cmd, rc);
    image = query.row();
    return RC_OK;
}

// Goes from the node to the image, from the image to the id of its table of contents, and from
// there to the listing.
static AdmRc queryContents(AdmCmdDesc& cmd)
{
    Operands operands;
    AdmFilerNode node;
    BackupObject image;
    std::uint64_t contents = 0;
    if (const AdmRc rc = readOperands(cmd, operands)) return rc;
    if (const AdmRc rc = admOpenFilerNode(cmd, operands.node, node)) return rc;
    {
        // The transaction covers only the lookups and ends before showContents, so it isn't held
        // open while the table of contents is read and printed.
        TmTxn txn(HERE);
        if (const AdmRc rc = findImage(cmd, txn, node.open.id, operands, image)) return rc;
        const ImRc rc = imGetObjAttr(txn, {image.node, image.fs, image.id}, ImObject::tableOfContents, contents);
        // The image exists but has no table of contents; the answer is the same as for a missing
        // image.
        if (rc == imNotFound) return admNothingFits(cmd);
        if (rc) return admReplyIm(cmd, rc);
    }
    return showContents(cmd, operands, contents, image.inserted);
}

static const AdmCommands commands{{"QUERY TOC", queryContents}};
