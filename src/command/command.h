// Administrative commands.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "accounts/answer.h"
#include "command/rc.h"
#include "kernel/commandwords.h"

class AdmCmdTxn;
class OutStreamDesc;
struct AdmSqlSession;

// The state of a session between its commands. The commands of a session run one at a time.
struct AdmSessionState {
    std::shared_ptr<AdmCmdTxn> txn{};     // the open transaction; null: none
    std::shared_ptr<AdmSqlSession> sql{}; // the session's SELECT settings and cursors; null: default settings
    bool mustAcceptDate = false;          // the session began while the date was in doubt, and has not accepted it
    bool mayWait = false;                 // WAIT=YES is allowed even for the server's console
};

struct AdmCmdDesc {
    OutStreamDesc* out = nullptr;
    std::string administrator;
    std::string text;
    std::string name;             // as messages call the command: "QUERY NODE"
    std::vector<AdmToken> tokens; // at least one, the verb
    bool impliedCommit = true;    // false: the command's transaction stays open for the next one
    bool confirms = false;        // true: a command that needs a confirmation only asks for it
    bool isRegistration = false;  // the administrator is another server, which may only define itself
    std::shared_ptr<AdmSessionState> session = std::make_shared<AdmSessionState>();
};

// Runs one command line.
AdmRc admCommand(AdmCmdDesc& cmd);

// Checks a command that a schedule will run later. RC_UNKNOWN: the command does not exist; the caller must report it.
AdmRc admCheckCommand(AdmCmdDesc& cmd, bool& maySchedule);

struct AdmCommandRow {
    const char* name;              // a literal
    AdmRc (*handler)(AdmCmdDesc&); // the tokens begin with the words of the command
};
struct AdmCommands { // registers the handlers of a source file, before any command runs
    AdmCommands(std::initializer_list<AdmCommandRow> rows);
};

// The full name of a command. Empty: no such command is available.
std::string admResolveCmdName(std::string_view verb, std::string_view object);

// The full name of the command in a line. Empty: the line has no known command.
std::string admNameOfLine(std::string_view text);

// Runs a command on other servers. `cmd.text` does not contain their names.
extern AdmRc (*const admRunElsewhere)(AdmCmdDesc& cmd, std::string_view servers);
AdmRc admRoute(AdmCmdDesc& cmd, const std::string& servers);
std::string admTakeServers(std::string& text); // takes the servers' names out of the command, and returns them

// RC_OK: the command's administrator has the right, such as admAuthOperator. Otherwise, reports that it is missing.
[[nodiscard]] AdmRc admDemand(const AdmCmdDesc& cmd, AdmAnswer (*right)(std::string_view administrator));
// Whether the command comes from the server's console or from the administrator whom the option SERVICEADMIN names.
bool admIsService(const AdmCmdDesc& cmd);

std::string admMaskPasswords(std::string_view text);

AdmRc admHelp(AdmCmdDesc& cmd);
AdmRc admHalt(AdmCmdDesc& cmd);
