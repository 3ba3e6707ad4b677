// The command line: flags first, then a start mode with its operands.
#include "start/auditdb.h"
#include "start/diagnose.h"
#include "start/dumpdb.h"
#include "start/engine.h"
#include "start/instance.h"
#include "start/restoredb.h"
#include "start/startmode.h"
#include "start/storageserver.h"
#include "start/upgrade.h"

#include "accounts/admin.h"
#include "command/operands.h"
#include "kernel/product.h"
#include "kernel/strings.h"
#include "messages/command.h"
#include "messages/kernel.h"
#include "messages/start.h"
#include "output/outmsg.h"
#include "output/stream.h"

// This table serves both to find a mode and to print the help. findMode() takes the first entry
// that fits, so the least lengths must keep similar words apart: EXT is enough for EXTEND, while
// EXTRACTDB needs EXTR.
static constexpr StartMode startModes[] = {
    {"", 0, "", "starts it with its console", runWithConsole},
    {"SERVICE", 3, "", "starts it without a console, for a service manager", runAsService},
    {"INSTALL", 3, " PATH=folder", "sets it up in a folder of its own", runInstall},
    {"FORMAT", 3, " count volume... count volume...",
     "makes its log and its database, each on so many volumes: file, file=megabytes or FILE:list", runFormat},
    {"EXTEND", 3, " LOG|DB volume megabytes",
     "gives its log or database more room, on a volume that it has or a new one", runExtend},
    {"RESTORE", 3,
     " DB TODATE=date TOTIME=time SOURCE=DBBACKUP|DBSNAPSHOT PREVIEW=YES|NO EXPANSIONPREFIX=path | DB DBVOL=volume | "
     "DB "
     "DEVCLASS=class VOLUMENAMES=volume,... COMMIT=YES|NO",
     "brings its database back from backups: to its latest state, to that of a date, or to that of these volumes",
     runRestoreDb},
    {"DUMPDB", 4, " DEVCLASS=class VOLUMENAMES=volume,... SCRATCH=YES|NO TABLE=table",
     "saves all of its database that can still be read, however damaged that is, or one table of it, on volumes of a "
     "device class, or without one in the file VOLUMENAMES",
     runDumpDb},
    {"UNLOADDB", 6, " DEVCLASS=class VOLUMENAMES=volume,... SCRATCH=YES|NO TABLE=table",
     "writes its sound database in the order of the keys, to make it compact", runUnloadDb},
    {"LOADDB", 4, " DEVCLASS=class VOLUMENAMES=volume,... TABLE=table",
     "loads what these two have written into a database that FORMAT has just made, or one table in place of the one "
     "that the database has",
     runLoadDb},
    {"AUDITDB", 5, " ALL|ADMIN|STORAGE|INVENTORY FIX=YES|NO DETAIL=YES|NO",
     "checks its database, and with FIX=YES puts it right", runAuditDb},
    {"DISPLAY", 4, " DBBACKUPVOLUMES DEVCLASS=class VOLUMENAMES=volume,...",
     "reads volumes, and shows which backups of its database they hold", runDisplay},
    {"RUNFILE", 4, " file", "starts it for the commands of a file, and stops it again", runCommandFile},
    {"DIAGNOSE", 4, " 0 DBPAGE=page LOGPAGE=page | 1 | 2 LSN=lsn | 3 COUNT=pages",
     "shows what its volumes hold when it does not start: 0 how they are used, or a page; 1 the checkpoints of its "
     "log; "
     "2 when pages were changed last; 3 its last messages",
     runDiagnose},
    {"SETSTORAGESERVER", 4, " keyword=value...",
     "tells a storage agent its server, and asks for the passwords that are not given", runSetStorageServer},
    {"PREPAREDB", 4, "", "checks its database before an upgrade", runPrepareDb},
    {"EXTRACTDB", 4,
     " HLADDRESS=address LLADDRESS=port | DEVCLASS=class MANIFEST=file VOLUMENAMES=volume,... SCRATCH=YES|NO",
     "moves its database to an upgraded server", runExtractDb},
};

namespace
{
struct Flag {
    const char* name;
    // A pointer to a member lets readCommandLine() store a value and showHelp() print it without a
    // case for each flag.
    std::string StartRequest::*field;
    const char* value;
};
} // namespace

static constexpr Flag flags[] = {
    {"-k", &StartRequest::key, "its name in the registry"},
    {"-r", &StartRequest::registryFile, "the registry file"},
    {"-c", &StartRequest::clusterBase, "the base name of its cluster"},
};

// Compares the word as it was typed, so -K is not a flag, whereas start modes are found in either
// case.
static const Flag* findFlag(const std::string& word)
{
    for (const Flag& flag : flags)
        if (word == flag.name) return &flag;
    return nullptr;
}

bool readCommandLine(const std::vector<std::string>& arguments, StartRequest& request)
{
    // The caller must pass at least the name of the program.
    request.program = arguments[0];
    std::size_t next = 1;
    // Flags and their values come in pairs, and the first word in the place of a flag that is none
    // ends the loop. With "-k ONE FORMAT 1", next goes from 1 to 3, and the words left for the
    // mode are FORMAT and 1.
    for (const Flag* flag; next < arguments.size() && (flag = findFlag(arguments[next])); next += 2) {
        if (next + 1 == arguments.size()) {
            outMsgf(START_FLAG_NEEDS_VALUE, flag->name, flag->value);
            return false;
        }
        // The value is taken as it is, even if it looks like a flag. If a flag is given twice, the
        // last value stays.
        request.*flag->field = arguments[next + 1];
    }
    request.words.assign(arguments.begin() + static_cast<std::ptrdiff_t>(next), arguments.end());
    return true;
}

// Puts back the quotes that the shell has taken from a word with blanks.
static std::string asTyped(const std::string& word)
{
    // A word with quotes of its own is left alone, since a second pair would change its meaning.
    if (word.find(' ') == word.npos || word.find_first_of("\"'") != word.npos) return word;
    // Without '=' find() gives npos, and npos + 1 wraps around to 0, so the whole word is quoted.
    // With PATH=/my data the value starts at 5, and only /my data gets quotes.
    const std::size_t value = word.find('=') + 1;
    return word.substr(0, value) + pkQuote(word.substr(value));
}

AdmRc readModeCommand(const StartRequest& request, AdmCmdDesc& cmd)
{
    cmd.administrator = serverConsole; // a user who can start the program has the console's rights
    // The words become one line again, because admSplitCommand() works on the text of a command.
    // The caller has set cmd.name before.
    for (const std::string& word : request.words) cmd.text += asTyped(word) + " ";
    return admSplitCommand(cmd);
}

// For modes whose verb is followed by an object. cmd.name must hold both with one blank between
// them, such as RESTORE DB; the second word typed is then compared with the part after the blank.
// A missing or wrong object is reported here and gives RC_SYNTAX.
AdmRc readModeCommand(const StartRequest& request, AdmCmdDesc& cmd, unsigned leastObject)
{
    if (const AdmRc rc = readModeCommand(request, cmd)) return rc;
    const std::size_t blank = cmd.name.find(' ');
    const std::string verb = cmd.name.substr(0, blank);
    if (cmd.tokens.size() < 2)
        outMsgf(ADM_MISSING_ARG, verb);
    else if (admFits(cmd.tokens[1].text, cmd.name.c_str() + blank + 1, leastObject))
        return RC_OK;
    else
        outMsgf(START_BAD_OPERAND, verb, cmd.tokens[1].text);
    return RC_SYNTAX;
}

static const StartMode* findMode(const std::string& word)
{
    // An empty word fits only an entry whose own word is empty; strAbbrevMatch() is not asked
    // about it.
    for (const StartMode& mode : startModes)
        if (word.empty() ? !*mode.word : strAbbrevMatch(word, mode.word, mode.least)) return &mode;
    return nullptr;
}

static void show(const StartMode& mode)
{
    outPrintf(nullptr, "  %s%s~      %s~", *mode.word ? mode.word : "(none)", mode.operands, mode.help);
}

// Runs the text as a HELP command and turns its result into 0 or 1 for the program's end.
static int explain(const std::string& message)
{
    AdmCmdDesc command;
    command.text = "HELP " + message;
    return admCommand(command) == RC_OK ? 0 : 1;
}

static int showHelp(const StartRequest& request)
{
    if (request.words.size() > 1) {
        std::string topic = request.words[1], object = request.words.size() > 2 ? " " + request.words[2] : "";
        for (std::size_t i = 2; i < request.words.size(); i++) topic += " " + request.words[i];
        const StartMode* const asked = findMode(strUpper(request.words[1]));
        const bool isWhole = asked && strUpper(request.words[1]) == asked->word; // abbreviations are taken for commands
        // The object carries a leading blank because the operand texts begin with one. HELP
        // RESTORE DB gives " DB", which starts the operands of RESTORE, so the mode is shown; HELP
        // RESTORE NODE does not fit and goes to explain(). Without an object the comparison holds
        // for each mode.
        if (!isWhole || !std::string_view(asked->operands).starts_with(strUpper(object))) return explain(topic);
        show(*asked);
        return 0;
    }
    // Leaves the name without its folder. If there is no slash, npos + 1 is 0 and the name stays
    // whole.
    const std::string program = request.program.substr(request.program.rfind('/') + 1);
    outPrintf(nullptr, "%s~%s [flags] [start mode]~",
              outGetMsgText(PROGRAM_VERSION, product.version, product.release, product.level).c_str(), program.c_str());
    for (const Flag& flag : flags)
        outPrintf(nullptr, "  %s ...  %s (%s)~", flag.name, flag.value, (request.*flag.field).c_str());
    for (const StartMode& mode : startModes) show(mode);
    outPrintf(nullptr, "  HELP number~      explains a message~");
    return 0;
}

int runStartMode(StartRequest& request)
{
    const std::string word = request.words.empty() ? "" : strUpper(request.words[0]);
    // These words are compared in full and before the modes. --VERSION needs no code of its own,
    // as the first line of the general help names the version.
    for (const char* const question : {"HELP", "--HELP", "-H", "--VERSION"})
        if (word == question) return showHelp(request);
    if (const StartMode* const mode = findMode(word)) return mode->run(request);
    outMsgf(START_BAD_MODE, request.words[0]);
    // The modes also give 2 when their operands are wrong.
    return 2;
}
