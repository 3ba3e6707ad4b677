// Runs administrative commands for consoles, browsers, schedules and imports.
#pragma once

#include <memory>
#include <string>

#include "output/tableformat.h"

struct AdmSessionState;
struct SmSession;

struct CommandRun {
    std::string administrator{}, text{};
    int width = 80; // of the lines in which tables are shown
    ShowLines show{};
    std::shared_ptr<AdmSessionState> session{}; // state that this command shares with other commands
    bool impliedCommit = true;                  // false: the transaction stays open for the session's next command
    bool confirms = false;                      // a command that needs a confirmation only asks for it
    bool isAutoRefresh = false;                 // given by a browser's page, not by its user
    bool isAtConsole = false;                   // the output goes where the server's messages are shown
    SmSession* peer = nullptr;                  // the session that reads the output; the command ends with it
};
struct CommandOutcome {
    bool hasFailed = true;
    std::uint32_t process = 0; // the process that the command has left running; 0: none
};
void smVersionText(OutStreamDesc* out); // the program's version in one line
// Runs a command. The result is the command's return code.
int smExecuteCommand(const CommandRun& run, CommandOutcome* outcome = nullptr);

struct SchedCommand {
    std::string schedule, administrator, text;
};
// Runs a schedule's command, and logs its output and how it ended. The result is the command's return code.
int smRunSchedCommand(const SchedCommand& command, bool& hasFailed);
