// Command scripts, for RUN. Lines are rows of a table; line 0 is the description.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/answer.h"
#include "accounts/managed.h"
#include "accounts/tables.h"
#include "command/scriptline.h"

inline constexpr std::size_t longestScriptName = 30, longestScriptCommand = 1500;

// ---- Rows ----------------------------------------------------------------------------------------------------------

// Reads all lines of the script. No rows: the script does not exist.
[[nodiscard]] AdmAnswer admReadScript(TmTxnDesc* txn, std::string_view script, std::vector<StoredCommand>& rows);
[[nodiscard]] AdmAnswer admPutScriptLine(TmTxnDesc* txn, StoredCommand row); // adds or replaces the line
[[nodiscard]] AdmAnswer admDeleteScriptRows(TmTxnDesc* txn, const std::vector<StoredCommand>& rows);
[[nodiscard]] AdmAnswer admRenameAuthor(TmTxnDesc* txn, const std::string& name, const std::string& newName);
// Whether `isMeant` holds for the command, or for any line of the scripts that it runs.
bool admGivesLine(TmTxnDesc* txn, const std::string& command, const std::function<bool(const StoredCommand&)>& isMeant);
// Gives the name of the script that the command runs. False: the command runs no script, or a script on another server.
bool admRunsScript(std::string_view command, std::string& script);
void admAddRun(const std::string& line, std::vector<std::string>& scripts); // adds the script that the line runs, once

class RunningScript // while it exists, the script cannot be changed
{
public:
    explicit RunningScript(const std::string& name);
    ~RunningScript();
    RunningScript(const RunningScript&) = delete;
    RunningScript& operator=(const RunningScript&) = delete;

private:
    const std::string name;
};
bool admScriptIsRunning(const std::string& name);

// ---- For the configuration manager ---------------------------------------------------------------------------------

// Stores a line that was received with a profile. Does not wait: admLockConflict if the script is locked or runs.
[[nodiscard]] AdmAnswer admAddScriptLine(TmTxnDesc* txn, const std::string& script, std::uint32_t line,
                                         const std::string& text);
[[nodiscard]] AdmAnswer admDeleteScriptObj(TmTxnDesc* txn, const std::string& script, CcDeletion reason, CcFate& fate);
