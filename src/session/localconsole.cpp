/*
 * Reads the console's commands on a thread of its own and runs them. A plain line runs on the
 * reading thread, so the next prompt waits for its end; a line that starts with "!" gets a new
 * thread and a session of its own. Both ways go through smRunConsoleCommand, which sends the
 * output to the console. The plain commands share one session for as long as the reader runs.
 */
#include "session/localconsole.h"

#include <atomic>
#include <utility>

#include "accounts/admin.h"
#include "accounts/serverdate.h"
#include "accounts/settings.h"
#include "command/command.h"
#include "kernel/pkthread.h"
#include "kernel/product.h"
#include "kernel/strings.h"
#include "messages/command.h"
#include "output/console.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "session/smruncommand.h"

// 0 while there is no thread to join.
static ThreadIndex sessionThread;

CommandOutcome smRunConsoleCommand(std::string_view text, const std::shared_ptr<AdmSessionState>& session)
{
    CommandOutcome outcome;
    CommandRun run{serverConsole, std::string(text), outConsoleWidth(), outConsolePuts, session};
    run.isAtConsole = true;
    (void)smExecuteCommand(run, &outcome);
    return outcome;
}

// The number, from 1 up, ties the two lines of a command together, since the output of other
// commands can come between them.
static void runInBackground(const std::string& text)
{
    static std::atomic<unsigned> lastNumber;
    const unsigned number = ++lastNumber;
    // Captures copies, because the command can outlast this call and the reader's line.
    const auto run = [text, number] {
        outConsolePuts("[" + std::to_string(number) + "] Started.");
        const auto session = std::make_shared<AdmSessionState>();
        session->mayWait = true;
        smRunConsoleCommand(text, session);
        outConsolePuts("[" + std::to_string(number) + "] Ended.");
        return 0;
    };
    if (pkCreateThread("SmBackgroundCommand", run))
        outDiagf(HERE, "Command \"%s\" discarded.~", admMaskPasswords(text).c_str());
}

// The console does at once what it is told. Only while archives are protected it asks about a new date: a wrong one
// would end archives that no command can delete.
static bool asksAbout(std::string_view command)
{
    // The bool serves as an offset: "!ACCEPT DATE" is looked up from position 1, so a command for
    // the background is asked about too.
    if (!admIsArchRetProt() || admNameOfLine(command.substr(command.starts_with("!"))) != "ACCEPT DATE") return false;
    outMsgf(ADM_ACCEPT_DATE_CONF, dateTimeStr(localDate()), dateTimeStr(admGetCountedDate()));
    return true;
}

static int readConsole()
{
    const auto session = std::make_shared<AdmSessionState>();
    std::string line, previous;
    bool isAsked = false; // whether the previous command is meant; a batch may have its next command there
    while (outConsoleGetLine(isAsked ? "Yes or no: " : product.acronym + (":" + admGetServerName()) + "> ", line)) {
        // The exchange makes a question hold for one line only. Without a question the answer is
        // empty, so a typed "y" is then an ordinary command.
        const std::string answer = std::exchange(isAsked, false) ? strUpper(strTrim(line)) : "";
        const bool isMeant = strAbbrevMatch(answer, "YES", 1);
        // After a no, `previous` still holds the command, so "=" asks again. An answer that is
        // neither yes nor no is run as a new command.
        if (strAbbrevMatch(answer, "NO", 1)) continue;
        if (line == "=" || isMeant) line = previous;
        // An empty line leaves the command that "=" repeats as it was.
        if (!line.empty()) previous = line;
        if (!isMeant && asksAbout(line))
            isAsked = true;
        else if (line.starts_with("!"))
            runInBackground(line.substr(1));
        else
            smRunConsoleCommand(line, session);
    }
    return 0;
}

int smStartLocalConsole() { return pkCreateThread("SmLocalConsoleSession", readConsole, &sessionThread); }

void smEndLocalConsole()
{
    // Resetting the index makes a second call do nothing.
    if (sessionThread) pkJoinThread(std::exchange(sessionThread, 0));
}
