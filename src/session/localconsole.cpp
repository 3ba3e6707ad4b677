#include "session/localconsole.h"

#include <atomic>
#include <utility>

#include "command/admadmin.h"
#include "command/command.h"
#include "kernel/paths.h"
#include "kernel/pkthread.h"
#include "kernel/product.h"
#include "kernel/strings.h"
#include "output/console.h"
#include "output/outmsg.h"
#include "session/smruncommand.h"

static ThreadIndex sessionThread;

CommandOutcome smRunConsoleCommand(std::string_view text, const std::shared_ptr<AdmSessionState>& session)
{
    CommandOutcome outcome;
    CommandRun run{serverConsole, std::string(text), pkConsoleWidth(), psConsolePuts, session};
    run.isAtConsole = true;
    (void)smExecuteCommand(run, &outcome);
    return outcome;
}

static void runInBackground(const std::string& text)
{
    static std::atomic<unsigned> lastNumber;
    const unsigned number = ++lastNumber;
    const auto run = [text, number] {
        psConsolePuts("[" + std::to_string(number) + "] Started.");
        const auto session = std::make_shared<AdmSessionState>();
        session->mayWait = true;
        smRunConsoleCommand(text, session);
        psConsolePuts("[" + std::to_string(number) + "] Ended.");
        return 0;
    };
    if (pkCreateThread("SmBackgroundCommand", run))
        outDiagf(HERE, "Command \"%s\" discarded.~", admMaskPasswords(text).c_str());
}

static int readConsole()
{
    const std::string prompt = std::string(product.acronym) + ":" + strUpper(psInstanceName()) + "> ";
    const auto session = std::make_shared<AdmSessionState>();
    std::string line, previous;
    while (pkConsoleGetLine(prompt, line)) {
        if (line == "=") line = previous;
        if (!line.empty()) previous = line;
        if (line.starts_with("!"))
            runInBackground(line.substr(1));
        else
            smRunConsoleCommand(line, session);
    }
    return 0;
}

int smStartLocalConsole() { return pkCreateThread("SmLocalConsoleSession", readConsole, &sessionThread); }

void smEndLocalConsole()
{
    if (sessionThread) pkJoinThread(std::exchange(sessionThread, 0));
}
