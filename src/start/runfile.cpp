// The start mode RUNFILE: starts the server for the commands of a file and stops it when they are done. Each command
// begins when the previous command and all its processes have ended.
#include "admin/database/backuptrigger.h"
#include "command/command.h"
#include "command/halt.h"
#include "command/scriptline.h"
#include "kernel/paths.h"
#include "kernel/pkfile.h"
#include "kernel/serverstate.h"
#include "messages/command.h"
#include "messages/start.h"
#include "output/outmsg.h"
#include "process/procoutcome.h"
#include "session/localconsole.h"
#include "start/startmode.h"

static bool readCommands(const std::string& name, std::vector<ScriptCommand>& commands)
{
    const std::string path = pkIsAbsolutePath(name) ? name : folderCurrent() + "/" + name;
    PkFile file;
    ScriptReader reader;
    int error = file.open(path, "r"), line = 0;
    for (std::string text; !error && file.gets(text);) reader.take(++line, text);
    if (!error) error = file.close();
    if (error) outMsgf(ADMC_SCRIPT_FILE_OPEN, "RUNFILE", path);
    commands = reader.end();
    return !error;
}

static bool giveCommands(const std::vector<ScriptCommand>& commands)
{
    const auto session = std::make_shared<AdmSessionState>();
    session->mayWait = true;
    bool isGood = true;
    for (const ScriptCommand& command : commands) {
        if (pkIsHalting()) return false;
        const auto work = std::make_shared<BegunWork>();
        const Scheduled scheduled({{}, {}, work});
        const CommandOutcome outcome = smRunConsoleCommand(command.text, session);
        isGood &= procWaitForSuccess(work) && !outcome.hasFailed;
    }
    return isGood;
}

int runCommandFile(StartRequest& request)
{
    const std::vector<std::string>& words = request.words;
    if (words.size() != 2) {
        outMsgf(START_RUNFILE_SYNTAX);
        return 2;
    }
    request.console = false;
    admDeferBackups();
    std::vector<ScriptCommand> commands;
    if (!readCommands(words[1], commands) || startSteps(request)) return 1;
    const bool isGood = giveCommands(commands);
    admHaltServer(START_CAUSE_FILE);
    haltSteps();
    return isGood ? 0 : 1;
}
