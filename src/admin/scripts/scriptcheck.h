// Checks of command scripts.
#pragma once

#include "command/command.h"
#include "command/scripts.h"

// Reads the script's commands, without its description and comments.
[[nodiscard]] AdmRc loadScriptLines(const AdmCmdDesc& cmd, TmTxnDesc* txn, std::string_view script,
                                    std::vector<ScriptCommand>& commands);
// Reports errors in the script. `isComplete`: jumps to missing labels are errors, too.
[[nodiscard]] AdmRc testScriptSyntax(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& script, bool isComplete);
