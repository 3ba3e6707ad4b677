// Checks a script when it is defined or updated, and again before it runs.
#include <algorithm>

#include "admin/scripts/scriptcheck.h"
#include "admin/servers/servers.h"
#include "command/change.h"
#include "kernel/strings.h"
#include "messages/command.h"

// Loads a stored script and checks labels, conditions, jumps, commands and nested scripts. Loading
// joins the stored rows into commands and refuses any that are too long; the syntax check works
// through these in order and stops at the first error. Last comes the search for cycles, which
// loads the scripts reached by RUN commands in the same transaction.
AdmRc loadScriptLines(const AdmCmdDesc& cmd, TmTxnDesc* txn, std::string_view script,
                      std::vector<ScriptCommand>& commands)
{
    std::vector<StoredCommand> rows;
    if (const AdmAnswer answer = admReadScript(txn, script, rows)) return admReply(cmd, answer);
    ScriptReader reader;
    // Row 0 holds the description, so only rows from 1 on reach the reader.
    for (const StoredCommand& row : rows)
        if (row.line > 0) reader.take(static_cast<int>(row.line), row.text);
    commands = reader.end();
    // The length is checked again on the finished commands, because the reader may build one from
    // several rows that were each short enough.
    const auto isTooLong = [](const ScriptCommand& command) { return command.text.size() > longestScriptCommand; };
    if (std::none_of(commands.begin(), commands.end(), isTooLong)) return RC_OK;
    return admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_CMD_TOO_LONG, script);
}

// Empty text passes. Otherwise the line must yield a command name, and that name must not be
// UPDATE SCRIPT.
static bool mayStandInScript(std::string_view command)
{
    if (command.empty()) return true;
    const std::string name = admNameOfLine(command);
    return !name.empty() && name != "UPDATE SCRIPT";
}

// ---- Scripts that run each other -----------------------------------------------------------------------------------

static void addNested(const std::vector<ScriptCommand>& commands, std::vector<std::string>& scripts)
{
    for (const ScriptCommand& command : commands) admAddRun(command.text, scripts);
}

// Follows RUN commands breadth first, with the list growing while it is read. If A runs B, B runs
// C and C runs A, the list becomes B, C, A, and reaching A is refused. For loops that do not pass
// through the script itself, the end depends on admAddRun not listing a name twice.
static AdmRc checkForCycles(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& script,
                            const std::vector<ScriptCommand>& commands)
{
    std::vector<std::string> reached;
    addNested(commands, reached);
    for (std::size_t i = 0; i < reached.size(); i++) {
        std::vector<ScriptCommand> nested;
        // A copy, because addNested may enlarge the vector and move its strings.
        const std::string name = reached[i];
        if (name == script) return admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_CYCLE);
        if (const AdmRc rc = loadScriptLines(cmd, txn, name, nested)) return rc;
        addNested(nested, reached);
    }
    return RC_OK;
}

// ---- Syntax --------------------------------------------------------------------------------------------------------

using Labels = std::map<std::string, int>; // each label, and the last line that has it

static Labels findLabels(const std::vector<ScriptCommand>& commands)
{
    Labels labels;
    for (const ScriptCommand& command : commands) labels[admReadScriptLine(command.text).label] = command.line;
    return labels;
}

// The name of a script in a RUN command must not contain parameters, or cycles could not be found.
static bool isSound(const std::string& command)
{
    std::string script;
    if (admRunsScript(command, script) && script.find('$') != script.npos) return false;
    return mayStandInScript(command);
}

// A label must not be the name of a server or group, or a parameter, which could be one.
static AdmRc checkLabel(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& label, int number)
{
    std::string_view rest = label;
    // A label such as (A,B) is split, so A and B are each checked.
    for (std::string_view name; strTokenize(rest, "(,)", name);) {
        ServerNameKind kind;
        if (const TbRc rc = admKindOfServerName(txn, std::string(name), kind))
            return admReply(cmd, admAnswerOfTable(rc));
        if (kind != ServerNameKind::unknown || !admScriptParameters(name).empty())
            return admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_LABEL_SERVER, number, label);
    }
    return RC_OK;
}

AdmRc testScriptSyntax(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& script, bool isComplete)
{
    std::vector<ScriptCommand> commands;
    if (const AdmRc rc = loadScriptLines(cmd, txn, script, commands)) return rc;
    Labels labels = findLabels(commands);
    for (const ScriptCommand& command : commands) {
        // While the script may still grow, a command that is not finished is left for a later
        // check.
        if (command.isOpen && !isComplete) continue;
        const int number = command.line;
        const ScriptLine line = admReadScriptLine(command.text);
        if (const AdmRc rc = checkLabel(cmd, txn, line.label, number)) return rc;
        if (line.isConditional && !admConditionIsValid(line.condition))
            return admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_INV_IF, number, line.condition);
        if (line.verb == ScriptVerb::goTo && isComplete && labels[line.text] <= number)
            return admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_LABEL_MISSING, number, line.text, number);
        if (line.verb == ScriptVerb::command && !isSound(line.text))
            return admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_INV_CMD, script, number, admMaskPasswords(line.text));
    }
    return checkForCycles(cmd, txn, script, commands);
}
