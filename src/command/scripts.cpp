// The stored lines of command scripts, and the register of running scripts.
#include "command/scripts.h"

#include <algorithm>
#include <set>

#include "accounts/lock.h"
#include "command/command.h"
#include "kernel/strings.h"
#include "platform/mutex.h"

// ---- Rows ----------------------------------------------------------------------------------------------------------

AdmAnswer admReadScript(TmTxnDesc* txn, std::string_view script, std::vector<StoredCommand>& rows)
{
    rows.clear();
    return admAnswerOfTable(storedCommands.list(txn, rows, script));
}

AdmAnswer admPutScriptLine(TmTxnDesc* txn, StoredCommand row)
{
    row.changed = latestDate();
    TbRc rc = storedCommands.insert(txn, row);
    if (rc == tbExists)
        rc = storedCommands.update(txn, row, &StoredCommand::text, &StoredCommand::changed, &StoredCommand::changedBy);
    return admAnswerOfTable(rc);
}

AdmAnswer admDeleteScriptRows(TmTxnDesc* txn, const std::vector<StoredCommand>& rows)
{
    for (const StoredCommand& row : rows)
        if (const TbRc rc = storedCommands.remove(txn, row)) return admAnswerOfTable(rc);
    return admOk;
}

AdmAnswer admRenameAuthor(TmTxnDesc* txn, const std::string& name, const std::string& newName)
{
    std::set<std::string> scripts;
    TbRc rc;
    for (const StoredCommand& row : storedCommands.scan(txn, rc))
        if (row.changedBy == name) scripts.insert(row.script);
    for (const std::string& script : scripts) {
        std::vector<StoredCommand> rows;
        if (const AdmAnswer answer = admLock(txn, LockType::command, script)) return answer;
        if (const AdmAnswer answer = admReadScript(txn, script, rows)) return answer;
        for (StoredCommand& row : rows)
            if (!rc && row.changedBy == name) {
                row.changedBy = newName;
                rc = storedCommands.update(txn, row, &StoredCommand::changedBy);
            }
    }
    return admAnswerOfTable(rc);
}

// ---- Scripts that run each other -----------------------------------------------------------------------------------

bool admRunsScript(std::string_view command, std::string& script)
{
    std::string text(command);
    std::vector<AdmToken> tokens;
    if (!admTakeServers(text).empty() || admNameOfLine(text) != "RUN") return false;
    (void)pkTokenizeCommand(text, tokens); // cannot fail, as the command has a name
    script = tokens.size() > 1 ? strUpper(tokens[1].text) : "";
    return true;
}

void admAddRun(const std::string& command, std::vector<std::string>& scripts)
{
    std::string script;
    if (!admRunsScript(admReadScriptLine(command).text, script)) return;
    if (std::find(scripts.begin(), scripts.end(), script) == scripts.end()) scripts.push_back(script);
}

bool admGivesLine(TmTxnDesc* txn, const std::string& command, const std::function<bool(const StoredCommand&)>& isMeant)
{
    std::vector<std::string> reached;
    std::vector<StoredCommand> rows{{{}, 1, command, {}, {}}}; // the command, as line 1 of a script without a name
    for (std::size_t i = 0;; i++) {
        for (const StoredCommand& row : rows) {
            if (isMeant(row)) return true;
            if (row.line > 0) admAddRun(row.text, reached);
        }
        if (i == reached.size()) return false;
        (void)admReadScript(txn, reached[i], rows);
    }
}

// ---- Running -------------------------------------------------------------------------------------------------------

static PkMutex runningMutex("running scripts");
static std::multiset<std::string> running GUARDED_BY(runningMutex);

RunningScript::RunningScript(const std::string& name) : name(name)
{
    const Locked locked(runningMutex);
    running.insert(name);
}

RunningScript::~RunningScript()
{
    const Locked locked(runningMutex);
    running.erase(running.find(name));
}

bool admScriptIsRunning(const std::string& name)
{
    const Locked locked(runningMutex);
    return running.contains(name);
}

// ---- For the configuration manager ---------------------------------------------------------------------------------

static AdmAnswer lockNow(TmTxnDesc* txn, const std::string& script)
{
    constexpr bool waits = false;
    if (const AdmAnswer answer = admLock(txn, LockType::command, script, LockMode::exclusive, waits)) return answer;
    return admScriptIsRunning(script) ? admLockConflict : admOk;
}

AdmAnswer admAddScriptLine(TmTxnDesc* txn, const std::string& script, std::uint32_t line, const std::string& text)
{
    if (const AdmAnswer answer = lockNow(txn, script)) return answer;
    return admPutScriptLine(txn, {script, line, text, {}, admConfigManager});
}

AdmAnswer admDeleteScriptObj(TmTxnDesc* txn, const std::string& script, CcDeletion, CcFate& fate)
{
    std::vector<StoredCommand> rows;
    if (const AdmAnswer answer = lockNow(txn, script)) return answer;
    if (const AdmAnswer answer = admReadScript(txn, script, rows)) return answer;
    fate = rows.empty() ? ccAbsent : ccGone;
    return admDeleteScriptRows(txn, rows);
}
