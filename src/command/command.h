// Administrative commands.
#pragma once

#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "command/admanswer.h"
#include "command/rc.h"

class AdmCmdTxn;
class outStreamDesc;
struct AdmSqlSession;

// A word of a command as it was typed, without its quotes. KEYWORD=value is one token.
struct admToken {
    std::string text;
    std::string value;
    bool isKeyword = false;
};

// The state of a session between its commands. Only one command at a time works with it.
struct AdmSessionState {
    std::shared_ptr<AdmCmdTxn> txn{};     // the open transaction; null: none
    std::shared_ptr<AdmSqlSession> sql{}; // its SELECT settings and cursors; null: default settings
    bool mustAcceptDate = false;          // the session began with the server's date in doubt, and has not accepted it
    bool mayWait = false;                 // allows WAIT=YES to the server's console
};

struct admCmdDesc {
    outStreamDesc* out = nullptr;
    std::string administrator;
    std::string text;
    std::string name;             // as messages call the command: "QUERY NODE"
    std::vector<admToken> tokens; // at least one, the verb
    bool impliedCommit = true;    // false: its transaction stays open for the next command
    bool confirms = false;        // a command that must be confirmed asks, and does nothing yet
    bool isRegistration = false;  // the administrator is a server, which may define itself and nothing else
    std::shared_ptr<AdmSessionState> session = std::make_shared<AdmSessionState>();
};

inline constexpr int admCommandLimit = 1500; // characters, with single blanks and without quotes
enum class TokenRc { ok, noClosingQuote, missingValue, missingKeyword, tooLong, tooManyTokens };

// Splits a command line. Of a SELECT statement only the first word is a token.
TokenRc admTokenizeCommand(std::string_view text, std::vector<admToken>& tokens);
std::string admQuote(std::string_view text, char quote = '"'); // makes the text one word of a command

// Runs one command line.
AdmRc admCommand(admCmdDesc& cmd);

// Checks a command that a schedule is to give later. RC_UNKNOWN: it does not exist, which the caller reports.
AdmRc admCheckCommand(admCmdDesc& cmd, bool& maySchedule);

struct AdmCommandRow {
    const char* name;
    AdmRc (*handler)(admCmdDesc&); // the tokens begin with the words of the command
};
void admRegisterCommands(std::span<const AdmCommandRow> rows); // before any command runs; the rows are not copied

// The full name of a command that is available; empty: there is none.
std::string admResolveCmdName(std::string_view verb, std::string_view object);

// The full name of the command that a line gives; empty: there is none.
std::string admNameOfLine(std::string_view text);

// Runs a command on other servers.
extern AdmRc (*const admRunElsewhere)(admCmdDesc& cmd, std::string_view servers); // cmd.text is without their names
AdmRc admRoute(admCmdDesc& cmd, const std::string& servers);
std::string admTakeServers(std::string& text); // takes the servers' names off the command; empty: it has none

// Checks a right of the command's administrator, such as admAuthOperator: RC_OK, or another code after a message.
[[nodiscard]] AdmRc admDemand(const admCmdDesc& cmd, AdmAnswer (*right)(std::string_view administrator));
// Whether the command comes from the server's console or the administrator in SERVICEADMIN.
bool admIsService(const admCmdDesc& cmd);

std::string admMaskPasswords(std::string_view text);

AdmRc AdmHelp(admCmdDesc& cmd);
AdmRc AdmHalt(admCmdDesc& cmd);
