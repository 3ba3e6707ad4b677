// Runs administrative commands for consoles and schedules.
#pragma once

#include <memory>
#include <string>

#include "output/tableformat.h"

struct AdmSessionState;
struct SESSDESC;

struct CommandRun {
    std::string administrator{}, text{};
    int width = 80;                             // of the lines in which tables are shown
    ShowLines show{};                           // gets the output while the command still runs
    std::shared_ptr<AdmSessionState> session{}; // null: no other command belongs to it
    bool impliedCommit = true;                  // false: its transaction stays open for the next command of the session
    bool isAutoRefresh = false;                 // given by a browser's page, not by its user
    bool isAtConsole = false;                   // the output goes where the server's messages are shown, too
    SESSDESC* peer = nullptr;                   // the session that reads the output; the command ends with it
};
struct CommandOutcome {
    bool hasFailed = true;
    std::uint32_t process = 0; // the process that the command has left running; 0: none
};
void outVersionText(outStreamDesc* out); // the program's version in one line; the answer to an empty command
// The command's return code.
int smExecuteCommand(const CommandRun& run, CommandOutcome* outcome = nullptr);

struct SchedCommand {
    std::string schedule, administrator, text;
};
// The command's output and what came of it go to the log. The command's return code.
int SmRunSchedCommand(const SchedCommand& command, bool& hasFailed);
