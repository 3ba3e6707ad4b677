// Command scripts: commands under a name, which RUN gives one after the other. Their lines are rows of a table; line 0
// is the description. A script that runs cannot be changed.
#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "command/admanswer.h"
#include "command/admmanaged.h"
#include "command/admtables.h"
#include "command/command.h"
#include "command/scriptline.h"

inline constexpr std::size_t longestScriptName = 30, longestScriptCommand = 1500;

// ---- Rows ----------------------------------------------------------------------------------------------------------

// No rows: there is no such script.
[[nodiscard]] AdmAnswer admReadScript(tmTxnDesc* txn, std::string_view script, std::vector<StoredCommand>& rows);
[[nodiscard]] AdmAnswer admPutScriptLine(tmTxnDesc* txn, StoredCommand row); // new, or in place of that line
[[nodiscard]] AdmAnswer admDeleteScriptRows(tmTxnDesc* txn, const std::vector<StoredCommand>& rows);
[[nodiscard]] AdmAnswer admRenameAuthor(tmTxnDesc* txn, const std::string& name, const std::string& newName);
// Whether one is meant of the lines that a command gives: itself, and those of the scripts that it leads to.
bool admGivesLine(tmTxnDesc* txn, const std::string& command, const std::function<bool(const StoredCommand&)>& isMeant);

// ---- Commands ------------------------------------------------------------------------------------------------------

// The script's commands, without its description and comments.
[[nodiscard]] AdmRc LoadScriptLines(const admCmdDesc& cmd, tmTxnDesc* txn, std::string_view script,
                                    std::vector<ScriptCommand>& commands);
// Says what is wrong with a script. Labels are checked when it is complete: before it runs.
[[nodiscard]] AdmRc TestScriptSyntax(const admCmdDesc& cmd, tmTxnDesc* txn, const std::string& script, bool isComplete);
bool admCheckScriptLine(std::string_view command); // whether it may stand in a script
// Takes the name of the script that a command runs; false: it runs none, or one of another server.
bool admCheckScriptName(std::string_view command, std::string& script);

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

// The names of all scripts that fit one of the patterns, each once.
[[nodiscard]] AdmAnswer admMatchScripts(tmTxnDesc* txn, const std::vector<std::string>& patterns,
                                        std::vector<std::string>& names);
// A line that came with a profile. These do not wait for whoever changes the script: admLockConflict.
[[nodiscard]] AdmAnswer admAddScriptLine(tmTxnDesc* txn, const std::string& script, std::uint32_t line,
                                         const std::string& text);
[[nodiscard]] AdmAnswer admDeleteScriptObj(tmTxnDesc* txn, const std::string& script, CcDeletion reason, CcFate& fate);
