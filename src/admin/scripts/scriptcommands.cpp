// DEFINE, UPDATE, DELETE, COPY and RENAME SCRIPT. A script may be run by administrators with more authority than its
// author, so only the administrator who last changed it, and those with system authority, may change or delete it.
#include <algorithm>

#include "accounts/lock.h"
#include "admin/scripts/scriptcheck.h"
#include "command/change.h"
#include "kernel/pkfile.h"
#include "messages/command.h"

// Maintains stored command scripts as rows with line numbers, where row 0 is the description. The
// commands check their operands first; then, within one change, they lock the script names, read
// the rows, check the right to change them or that a name is free, and write. DEFINE and UPDATE
// end by checking the syntax of the rows just written, and that result becomes the result of the
// change.
static constexpr std::size_t longestDescription = 255;
// The highest line is the largest signed 32-bit number, since loadScriptLines converts line
// numbers to int.
static constexpr std::uint32_t highestLine = 2147483647, lineStep = 5;

using Rows = std::vector<StoredCommand>;

// Names are parsed as pattern operands, so this check must follow to hold them to the rules for
// object names.
static AdmRc checkName(const AdmCmdDesc& cmd, const std::string& name)
{
    return admIsObjectName(name, longestScriptName) ? RC_OK : admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_INV_NAME, name);
}

static AdmRc checkDescription(const AdmCmdDesc& cmd, const std::optional<std::string>& description)
{
    // The operand is parsed with the limit for commands, so the limit of 255 needs this test and
    // has its own message. A missing description passes.
    const bool isTooLong = description && description->size() > longestDescription;
    return isTooLong ? admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_DESC_TOO_LONG) : RC_OK;
}

// ---- Finding a script ----------------------------------------------------------------------------------------------

static AdmRc lockScript(const AdmCmdDesc& cmd, AdmChange& change, const std::string& name)
{
    // The lock comes first, so that what is found out about the script afterwards still holds when
    // the rows are written.
    if (const AdmAnswer answer = admLock(change, LockType::command, name)) return admReply(cmd, answer);
    return admScriptIsRunning(name) ? admRefuse(cmd, RC_ERROR, ADMC_SCRIPT_RUNNING, name) : RC_OK;
}

static AdmRc readScript(const AdmCmdDesc& cmd, AdmChange& change, const std::string& name, Rows& rows)
{
    if (const AdmAnswer answer = admReadScript(change, name, rows)) return admReply(cmd, answer);
    // A script exists only through its rows, so no rows means it is not defined.
    return rows.empty() ? admRefuse(cmd, RC_NOTFOUND, ADMC_SCRIPT_NOT_DEFINED, name) : RC_OK;
}

static AdmRc demandAuthor(const AdmCmdDesc& cmd, const std::string& name, const Rows& rows)
{
    Date last{};
    for (const StoredCommand& row : rows) last = std::max(last, row.changed);
    const auto isHisOrOlder = [&](const StoredCommand& row) {
        return row.changed < last || row.changedBy == cmd.administrator;
    };
    if (cmd.administrator == serverConsole || std::all_of(rows.begin(), rows.end(), isHisOrOlder)) return RC_OK;
    const AdmAnswer answer = admAuthSystem(cmd.administrator);
    // An administrator with system authority leaves here with the good answer, and a failed check
    // with its error. Only a plain lack of authority goes on to the message about the owner.
    if (answer != admNotAuthorized) return admReply(cmd, answer);
    outTextLogf(cmd.out, ADMC_SCRIPT_NOT_OWNER, cmd.name, cmd.administrator, name);
    return RC_NOAUTH;
}

static AdmRc openForChange(const AdmCmdDesc& cmd, AdmChange& change, const std::string& name, Rows& rows)
{
    // The order matters: the rows are read under the lock, and the author is judged from these
    // rows, which must not be empty.
    if (const AdmRc rc = lockScript(cmd, change, name)) return rc;
    if (const AdmRc rc = readScript(cmd, change, name, rows)) return rc;
    return demandAuthor(cmd, name, rows);
}

static AdmRc demandFreeName(const AdmCmdDesc& cmd, AdmChange& change, const std::string& name)
{
    Rows rows;
    // Locks the name even though no script should have it yet, so that two commands cannot both
    // find it free and then both write it.
    if (const AdmRc rc = lockScript(cmd, change, name)) return rc;
    if (const AdmAnswer answer = admReadScript(change, name, rows)) return admReply(cmd, answer);
    return rows.empty() ? RC_OK : admRefuse(cmd, RC_EXISTS, ADMC_SCRIPT_EXISTS, name);
}

static AdmRc putRows(const AdmCmdDesc& cmd, AdmChange& change, const std::string& name, const Rows& rows)
{
    // Only line and text are taken from the rows. The script name comes from the argument and the
    // author is the current administrator, so copied or rewritten rows count as his.
    for (const StoredCommand& row : rows)
        if (const AdmAnswer answer = admPutScriptLine(change, {name, row.line, row.text, {}, cmd.administrator}))
            return admReply(cmd, answer);
    return RC_OK;
}

// ---- DEFINE and UPDATE ---------------------------------------------------------------------------------------------

static AdmRc readFile(const AdmCmdDesc& cmd, const std::string& name, Rows& rows)
{
    PkFile file;
    if (file.open(name, "r")) return admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_FILE_OPEN, name);
    // Lines of a file are numbered 1, 6, 11 and so on, which leaves room to insert others between
    // them. Empty lines are stored and numbered too.
    std::uint32_t line = 1;
    for (std::string text; file.gets(text); line += lineStep) {
        if (text.size() > longestScriptCommand) return admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_CMD_TOO_LONG, name);
        rows.push_back({{}, line, text, {}, {}});
    }
    if (file.close()) return admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_FILE_OPEN, name);
    // The number moves past 1 only once a line has been read, so 1 here means an empty file.
    return line > 1 ? RC_OK : admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_FILE_EMPTY, name);
}

static AdmRc admDefineScript(AdmCmdDesc& cmd)
{
    std::string name;
    std::optional<std::string> command, description, file;
    std::optional<std::uint32_t> line;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(name), aText(command, longestScriptCommand)},
                                     {{"LINE", aNumber(line, 1, highestLine), ADMC_SCRIPT_INV_LINE},
                                      {"DESCRIPTION", aText(description, longestScriptCommand)},
                                      {"FILE", aText(file, 1024)}}))
        return rc;
    if (const AdmRc rc = checkName(cmd, name)) return rc;
    if (const AdmRc rc = checkDescription(cmd, description)) return rc;
    if (file && command) return admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_FILE_AND_CMD);
    if (file && line) return admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_FILE_AND_LINE);
    // A description alone is enough to define a script: it is stored as row 0, and commands can be
    // added later.
    if (!file && !command && !description) return admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_NOTHING_GIVEN);

    Rows rows;
    // The file is read before the change begins, so no lock on the script is held meanwhile.
    if (file)
        if (const AdmRc rc = readFile(cmd, *file, rows)) return rc;
    if (command) rows.push_back({{}, line.value_or(1), *command, {}, {}});
    if (description) rows.push_back({{}, 0, *description, {}, {}});
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = demandFreeName(cmd, change, name)) return rc;
        if (const AdmRc rc = putRows(cmd, change, name, rows)) return rc;
        change.tell(ADMC_SCRIPT_DEFINED, cmd.name, name);
        // Jumps to labels that are still missing are accepted here, as UPDATE SCRIPT may add the
        // lines later.
        return testScriptSyntax(cmd, change, name, false);
    });
}

static std::uint32_t nextLine(const Rows& rows)
{
    const std::uint32_t highest = rows.back().line;
    return highest == 0 ? 1 : highest == 1 ? lineStep : highest + lineStep;
}

static AdmRc admUpdateScript(AdmCmdDesc& cmd)
{
    std::string name;
    std::optional<std::string> command, description;
    std::optional<std::uint32_t> line;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(name), aText(command, longestScriptCommand)},
                                     {{"LINE", aNumber(line, 1, highestLine), ADMC_SCRIPT_INV_LINE},
                                      {"DESCRIPTION", aText(description, longestScriptCommand)}}))
        return rc;
    if (const AdmRc rc = checkName(cmd, name)) return rc;
    if (const AdmRc rc = checkDescription(cmd, description)) return rc;
    if (!command && !description) return admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_NOTHING_GIVEN);
    return admChange(cmd, [&](AdmChange& change) {
        Rows rows, changed;
        if (const AdmRc rc = openForChange(cmd, change, name, rows)) return rc;
        // Without LINE the command goes to the end of the script. Only the new rows are written;
        // the others keep their author and date.
        if (command) changed.push_back({{}, line.value_or(nextLine(rows)), *command, {}, {}});
        if (description) changed.push_back({{}, 0, *description, {}, {}});
        if (const AdmRc rc = putRows(cmd, change, name, changed)) return rc;
        change.tell(ADMC_SCRIPT_UPDATED, cmd.name, name);
        // Reads the script again within the change, so the check covers the old rows together with
        // the new ones.
        return testScriptSyntax(cmd, change, name, false);
    });
}

// ---- DELETE --------------------------------------------------------------------------------------------------------

// When an administrator without system authority deletes a line, marks the remaining lines as changed by that
// administrator: schedules of other administrators then refuse the script.
static AdmRc noteChange(const AdmCmdDesc& cmd, AdmChange& change, const std::string& name, const Rows& left)
{
    // A failed authority check counts as no authority, so in doubt the rows are marked.
    const bool isTrusted = cmd.administrator == serverConsole || admAuthSystem(cmd.administrator) == admOk;
    return isTrusted ? RC_OK : putRows(cmd, change, name, left);
}

static AdmRc admDeleteScript(AdmCmdDesc& cmd)
{
    std::string name;
    std::uint32_t line = 0;
    if (const AdmRc rc =
            admOperands(cmd, 1, {aPattern(name)}, {{"LINE", aNumber(line, 1, highestLine), ADMC_SCRIPT_INV_LINE}}))
        return rc;
    return admChange(cmd, [&](AdmChange& change) {
        Rows rows, left;
        if (const AdmRc rc = openForChange(cmd, change, name, rows)) return rc;
        // 0 means that no LINE was given, since the operand accepts only 1 and above. The
        // description in row 0 therefore cannot be deleted by itself.
        if (line) {
            const auto others =
                std::partition(rows.begin(), rows.end(), [line](auto& row) { return row.line == line; });
            if (others == rows.begin()) return admRefuse(cmd, RC_NOTFOUND, ADMC_SCRIPT_LINE_NOT_DEFINED, name, line);
            left.assign(others, rows.end());
            rows.erase(others, rows.end());
            change.tell(ADMC_SCRIPT_LINE_DELETED, cmd.name, name, line);
        } else {
            // Here left stays empty, so noteChange has no rows to mark after the whole script is
            // deleted.
            if (const AdmRc rc = admConfirm(cmd, ADMC_SCRIPT_DELETE_CONF, name)) return rc;
            change.tell(ADMC_SCRIPT_DELETED, cmd.name, name);
        }
        if (const AdmAnswer answer = admDeleteScriptRows(change, rows)) return admReply(cmd, answer);
        return noteChange(cmd, change, name, left);
    });
}

// ---- COPY and RENAME -----------------------------------------------------------------------------------------------

static AdmRc lockBoth(const AdmCmdDesc& cmd, AdmChange& change, const std::string& from, const std::string& to)
{
    // Both locks are taken in the order of the names, whichever is the source. Otherwise COPY A B
    // and COPY B A could each hold one lock and wait for the other.
    for (const std::string& name : {std::min(from, to), std::max(from, to)})
        if (const AdmAnswer answer = admLock(change, LockType::command, name)) return admReply(cmd, answer);
    return RC_OK;
}

static AdmRc copyScript(AdmCmdDesc& cmd, bool renames)
{
    std::string from, to;
    if (const AdmRc rc = admOperands(cmd, 2, {aPattern(from), aPattern(to)})) return rc;
    if (const AdmRc rc = checkName(cmd, from)) return rc;
    if (const AdmRc rc = checkName(cmd, to)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        Rows rows;
        if (const AdmRc rc = lockBoth(cmd, change, from, to)) return rc;
        // A rename removes the old script and so needs the right to change it. A copy only needs
        // the source to exist.
        if (const AdmRc rc = (renames ? openForChange : readScript)(cmd, change, from, rows)) return rc;
        // Must come before the deletion: if both names are the same, the script's own rows are
        // found here and the command is refused with nothing deleted.
        if (const AdmRc rc = demandFreeName(cmd, change, to)) return rc;
        if (renames)
            if (const AdmAnswer answer = admDeleteScriptRows(change, rows)) return admReply(cmd, answer);
        change.tell(renames ? ADMC_SCRIPT_RENAMED : ADMC_SCRIPT_COPIED, cmd.name, from, to);
        // Line numbers and the description are kept, but the administrator who gave the command
        // becomes the author of every row.
        return putRows(cmd, change, to, rows);
    });
}

static AdmRc admCopyScript(AdmCmdDesc& cmd) { return copyScript(cmd, false); }
static AdmRc admRenameScript(AdmCmdDesc& cmd) { return copyScript(cmd, true); }

static const AdmCommands commands{{"DEFINE SCRIPT", admDefineScript},
                                  {"UPDATE SCRIPT", admUpdateScript},
                                  {"DELETE SCRIPT", admDeleteScript},
                                  {"COPY SCRIPT", admCopyScript},
                                  {"RENAME SCRIPT", admRenameScript}};
