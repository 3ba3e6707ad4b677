// Commands on running and restartable restores.
#include "accounts/node.h"
#include "admin/admquery.h"
#include "admin/fsnames.h"
#include "admin/inventory/restorelist.h"
#include "command/names.h"
#include "kernel/pattern.h"
#include "kernel/unicode.h"
#include "messages/admin.h"
#include "messages/inventory.h"
#include "messages/output.h"
#include "messages/session.h"
#include "output/displayname.h"
#include "session/session.h"

// ---- The list of restores ------------------------------------------------------------------------------------------

std::int64_t AdmRestore::minutes() const { return secondsBetween(localDate(), row.stamp) / 60; }
// Rows are either running or restartable, with no third state. The GUI column of QUERY RESTORE
// makes the same test, so both must change together.
std::string AdmRestore::state() const { return outGetMsgText(imIsRestoreRunning(row) ? RESP_ACTIVE : RESP_RESTART); }

// The tag is taken off before the pattern is decoded and put back behind the result, so that
// outDisplayName still sees whether the name was tagged.
static std::string shownPattern(const std::string& pattern)
{
    const std::string tag(hasUnicodeTag(pattern) ? unicodeTag : "");
    return outDisplayName(decodePattern(withoutUnicodeTag(pattern)) + tag);
}

// Appends to the list without clearing it. The rows are collected first and get their names in a
// second pass within the same transaction. A row whose names cannot be found is dropped without
// failing the call. After false, rows read before the failure are still in the list, without
// names.
bool admReadRestores(std::vector<AdmRestore>& restores)
{
    TmTxn txn(HERE);
    TbRc rc = tbOk;
    for (const RestoreSession& row : restoreSessions.scan(txn, rc)) restores.push_back({row});
    // A scan that fails ends the loop just as the last row does, so only rc tells a short list
    // from a complete one.
    if (rc) return false;
    // Does two jobs: it fills in the names for display, and returns true for a row that is to be
    // dropped.
    const auto cannotBeShown = [&txn](AdmRestore& restore) {
        RestoreSession& row = restore.row;
        restore.nodeName = admNodeNameForId(row.node);
        if (restore.nodeName.empty() || imGetFsName(txn, row.node, row.fs, restore.fsName) != imOk) return true;
        if (imFetchRestoreTexts(txn, row) != imOk) return true;
        restore.fsName = outDisplayName(restore.fsName);
        // Needs the texts of the row, so it must stay behind imFetchRestoreTexts.
        restore.fileSpec = shownPattern(row.high) + shownPattern(row.low);
        return false;
    };
    std::erase_if(restores, cannotBeShown);
    return true;
}

// ---- QUERY RESTORE -------------------------------------------------------------------------------------------------

using View = const AdmRestore&;
// The state has two columns: a text, and for the GUI a number that is 0 for a running restore and
// 1 for a restartable one.
static constexpr AdmColumn<AdmRestore> columns[] = {
    {{HD_SESS_NUM, 6, alignRight}, inAll, [](View v) -> Cell { return v.row.number; }},
    {{HD_REST_STATE, 11}, inAll, [](View v) -> Cell { return v.state(); }},
    {{HD_REST_STATE_GUI, 7}, inGui, [](View v) -> Cell { return imIsRestoreRunning(v.row) ? 0 : 1; }},
    {{HD_REST_MIN, 5, alignRight}, inAll, [](View v) -> Cell { return v.minutes(); }},
    {{HD_NODE_NAME, 25}, inAll, [](View v) -> Cell { return v.nodeName; }},
    {{HD_FILESPACE_NAME, 11}, inAll, [](View v) -> Cell { return v.fsName; }},
    {{HD_FILESPACE_ID, 10, alignRight}, inAll, [](View v) -> Cell { return v.row.fs; }},
    {{HD_FILESPEC, 40}, inLong, [](View v) -> Cell { return v.fileSpec; }},
};

static bool isInFs(const AdmRestore& restore, const AdmFsNames& names)
{
    bool is = false;
    TmTxn txn(HERE);
    // Returns false on a match to end the walk. If the walk went on, the next filespace would
    // overwrite the result.
    const auto compare = [&](const Filespace& fs) { return !(is = fs.id == restore.row.fs); };
    // A walk that fails counts as no match, so the restore is left out of the answer.
    return admForEachFs(txn, restore.row.node, names, compare) == imOk && is;
}

static AdmRc queryRestore(AdmCmdDesc& cmd)
{
    std::vector<std::string> items;
    AdmFsNames names;
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc = admOperands(cmd, 0, {aPatternList(items), aText(names.text, SIZE_MAX)},
                                     {{"FORMAT", aFormat(format)}, {"NAMETYPE", aFsNameType(names)}}))
        return rc;
    AdmNames wanted;
    std::vector<AdmRestore> restores;
    if (const AdmRc rc = admReadFsNames(cmd, names)) return rc;
    if (const AdmRc rc = admReadNodeNames(cmd, items, wanted)) return rc;
    if (!admReadRestores(restores)) return admReply(cmd, admInternal);
    AdmTable<AdmRestore> table(cmd, columns, format);
    // The node name is compared first because isInFs opens a transaction and walks filespaces for
    // each restore it is asked about. The loop ends early only when the table takes no more rows.
    for (const AdmRestore& restore : restores)
        if (wanted.fits(restore.nodeName) && isInFs(restore, names) && !table.put(restore)) break;
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

// ---- CANCEL RESTORE ------------------------------------------------------------------------------------------------

static AdmValue aRestore(std::optional<std::int32_t>& number)
{
    // For ALL the number stays empty, which cancelRestore takes as a match for every row.
    return [&number](std::string_view text) {
        bool isAll = false;
        if (aWord<bool>(isAll, {{"ALL", 2, true}})(text)) return true;
        // Also serves as the count of characters to skip: "-12" is cut to "12" and gives -12,
        // while "12" is read whole.
        const bool isNegative = text.starts_with('-');
        std::uint64_t digits = 0;
        // The range starts at 1, so 0 and "-0" are refused. Its upper end keeps the number within
        // 32 bits with either sign.
        if (!admTakeNumber(text.substr(isNegative), 1, INT32_MAX, digits)) return false;
        number = static_cast<std::int32_t>(isNegative ? -static_cast<std::int64_t>(digits) : digits);
        return true;
    };
}

// The restore is cancelled first, and a failure there returns before any session is touched. Only
// a positive number is looked up as a session, and it is no error if that session is gone.
static AdmRc cancel(const AdmCmdDesc& cmd, const RestoreSession& row)
{
    if (const ImRc rc = imCancelRestore(row)) return admReplyIm(cmd, rc);
    if (row.number > 0)
        if (const Session session = smFindSession(static_cast<std::uint32_t>(row.number)))
            smAbortSession(*session, TermReason::cancelled);
    outTextLogf(cmd.out, SESS_RESTORE_CANCELED, row.number);
    return RC_OK;
}

static AdmRc cancelRestore(AdmCmdDesc& cmd)
{
    std::optional<std::int32_t> number;
    if (const AdmRc rc = admOperands(cmd, 1, {aRestore(number)})) return rc;
    std::vector<RestoreSession> rows;
    {
        // The block ends this transaction before the first restore is cancelled; the rows are
        // copied out for that reason.
        TmTxn txn(HERE);
        TbRc rc;
        for (const RestoreSession& row : restoreSessions.scan(txn, rc))
            if (!number || row.number == *number) rows.push_back(row);
        if (rc) return admReply(cmd, admInternal);
    }
    // Stops at the first failure. Restores cancelled before it stay cancelled.
    for (const RestoreSession& row : rows)
        if (const AdmRc rc = cancel(cmd, row)) return rc;
    if (!rows.empty()) return RC_OK;
    // Also reached for ALL when there are no restores. The message then quotes the word ALL, the
    // last token of the command.
    return admTell(cmd, RC_NOTFOUND, SESS_CANCEL_NOT_FOUND, cmd.tokens.back().text);
}

static const AdmCommands commands{{"QUERY RESTORE", queryRestore}, {"CANCEL RESTORE", cancelRestore}};
