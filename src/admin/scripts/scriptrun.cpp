// RUN executes the commands of a script in turn, or at the same time between PARALLEL and SERIAL.
#include <algorithm>
#include <atomic>

#include "accounts/admin.h"
#include "accounts/lock.h"
#include "admin/scripts/scriptcheck.h"
#include "command/change.h"
#include "command/outcome.h"
#include "kernel/atend.h"
#include "kernel/pkthread.h"
#include "kernel/serverstate.h"
#include "messages/command.h"
#include "output/stream.h"
#include "output/streamerror.h"
#include "platform/point.h"
#include "process/scheduled.h"

// ---- Parallel commands ---------------------------------------------------------------------------------------------

static constexpr int mostAtOnce = 16, mostInAll = 256;

static std::atomic<int> threadsInAll{0};

static bool takeThread()
{
    if (threadsInAll.fetch_add(1) < mostInAll) return true;
    threadsInAll--;
    return false;
}

static AdmCmdDesc lineOf(const AdmCmdDesc& run, const std::string& text)
{
    AdmCmdDesc line;
    line.out = run.out;
    line.administrator = run.administrator;
    line.text = text;
    line.name = run.name;
    line.session->mayWait = run.session->mayWait;
    line.session->mustAcceptDate = run.session->mustAcceptDate;
    return line;
}

static int runLine(AdmCmdDesc& line, bool isVerbose)
{
    const AdmRc rc = admCommand(line);
    if (!isVerbose) return rc;
    outTextf(line.out, ADMC_SCRIPT_RC, line.name, rc);
    const AdmRcRow known = admRcName(rc);
    if (!known.name.empty()) outTextf(line.out, ADMC_SCRIPT_RC_NAME, line.name, known.name, known.severity);
    return rc;
}

static int runAsBlock(AdmCmdDesc& line, bool isVerbose)
{
    const OutputBlock block(line.out);
    line.out = block.out();
    return runLine(line, isVerbose);
}

namespace
{
class ThreadGroup
{
public:
    ThreadGroup() = default;
    ~ThreadGroup() { wait(); }
    ThreadGroup(const ThreadGroup&) = delete;
    ThreadGroup& operator=(const ThreadGroup&) = delete;

    bool isFull() const { return threads.size() == mostAtOnce; }
    bool start(const AdmCmdDesc& run, const std::string& text, bool isVerbose); // false: no thread is available
    void add(int rc) { worst = std::max(worst, std::pair(admConditionMatches("ERROR", rc), rc)); }
    int wait(); // the worst return code: the highest of an error, or else of a warning

private:
    std::vector<ThreadIndex> threads{};
    std::pair<bool, int> worst{false, RC_OK}; // whether it is an error, and the return code
};
} // namespace

bool ThreadGroup::start(const AdmCmdDesc& run, const std::string& text, bool isVerbose)
{
    if (!takeThread()) return false;
    const auto work = [line = lineOf(run, text), isVerbose, context = pkGetThreadContext(), outer = TmWithin::outer(),
                       by = Scheduled::by()]() mutable {
        const TmWithin within(outer);
        const Scheduled scheduled(by);
        pkSetThreadSession(context.session);
        pkSetThreadProcess(context.process);
        return runAsBlock(line, isVerbose);
    };
    threads.push_back(-1);
    if (pkCreateThread("AdmCmdSubThread", work, &threads.back()) == 0) return true;
    threads.pop_back();
    threadsInAll--;
    return false;
}

int ThreadGroup::wait()
{
    for (const ThreadIndex thread : threads) {
        const int rc = pkJoinThread(thread);
        add(rc < 0 ? RC_ERROR : rc);
        threadsInAll--;
    }
    threads.clear();
    return worst.second;
}

// ---- One run -------------------------------------------------------------------------------------------------------

namespace
{
struct RunOperands {
    std::string script{};
    std::vector<std::string> parameters{};
    bool previews = false, isVerbose = false;
};

class ScriptRun
{
public:
    ScriptRun(const AdmCmdDesc& cmd, const RunOperands& given) : cmd(cmd), given(given) {}
    AdmRc checkParameters(const std::vector<ScriptCommand>& commands) const;
    int run(const std::vector<ScriptCommand>& commands);

private:
    bool mustStop() const { return pkIsHalting() || (cmd.out && outStreamIsCancelled(*cmd.out)); }
    bool isReached(const ScriptLine& line, int number);
    void obey(const ScriptLine& line, int number);
    void give(std::string text, int number);
    void giveAtOnce(const std::string& text, int number);
    void closeLast();
    void take(int rc);
    void beginParallel(int number);
    void endParallel(int number);

    template <typename... I> void explain(Message<Text, I...> message, const std::type_identity_t<I>&... inserts) const
    {
        if (given.isVerbose) outTextf(cmd.out, message, cmd.name, inserts...);
    }

    const AdmCmdDesc& cmd;
    const RunOperands& given;
    int lastRc = RC_OK;
    bool isLookedAfter = false; // an IF has handled the last command's result
    bool hasFailed = false;     // an earlier command's failure was not handled
    std::string target{};       // label to jump to
    bool hasEnded = false;
    std::unique_ptr<ThreadGroup> parallel{};
    const std::shared_ptr<AdmSessionState> session = lineOf(cmd, {}).session;
};
} // namespace

AdmRc ScriptRun::checkParameters(const std::vector<ScriptCommand>& commands) const
{
    for (const ScriptCommand& command : commands) {
        const std::string shown = admMaskPasswords(admReadScriptLine(command.text).text);
        for (const std::size_t number : admScriptParameters(command.text)) {
            if (number == 0) return admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_INV_PARM, given.script, command.line, shown);
            if (number > given.parameters.size())
                return admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_PARM_MISSING, given.script, command.line,
                                 static_cast<long long>(number), shown);
        }
    }
    return RC_OK;
}

void ScriptRun::closeLast() { hasFailed |= admHasFailed(cmd.out, lastRc) && !isLookedAfter; }

void ScriptRun::take(int rc)
{
    lastRc = rc;
    isLookedAfter = false;
}

// Returns the last command's code, or RC_CANCELED.
int ScriptRun::run(const std::vector<ScriptCommand>& commands)
{
    (void)admHasFailed(cmd.out, RC_OK); // forgets earlier errors
    for (const ScriptCommand& command : commands) {
        (void)POINT("script.line");
        if (hasEnded) break;
        if (mustStop()) return RC_CANCELED;
        const ScriptLine line = admReadScriptLine(command.text);
        if (isReached(line, command.line)) obey(line, command.line);
    }
    if (parallel) endParallel(commands.back().line);
    if (hasFailed && cmd.out) outNoteError(*cmd.out);
    return lastRc;
}

bool ScriptRun::isReached(const ScriptLine& line, int number)
{
    if (!target.empty()) {
        if (line.label != target) return false;
        explain(ADMC_SCRIPT_LABEL_FOUND, line.label, number);
        target.clear();
    }
    if (!line.isConditional) return true;
    const bool holds = admConditionMatches(line.condition, lastRc);
    // A test for success before GOTO or EXIT handles a failure by the lines that follow.
    isLookedAfter |= holds || (line.verb != ScriptVerb::command && admConditionMatches(line.condition, RC_OK));
    explain(holds ? ADMC_SCRIPT_IF_TRUE : ADMC_SCRIPT_IF_FALSE, number, line.condition);
    return holds;
}

void ScriptRun::obey(const ScriptLine& line, int number)
{
    switch (line.verb) {
    case ScriptVerb::exit:
        explain(ADMC_SCRIPT_EXIT, number);
        hasEnded = true;
        break;
    case ScriptVerb::goTo:
        explain(ADMC_SCRIPT_GOTO, number, line.text);
        target = line.text;
        break;
    case ScriptVerb::parallel:
        beginParallel(number);
        break;
    case ScriptVerb::serial:
        if (parallel) endParallel(number);
        break;
    case ScriptVerb::command:
        if (!line.text.empty()) give(admFillIn(line.text, given.parameters), number);
    }
}

// Runs a command of the script. A preview only runs RUN commands.
void ScriptRun::give(std::string text, int number)
{
    std::string nested;
    const bool runsScript = admRunsScript(text, nested);
    if (runsScript && given.previews) text += " PREVIEW=YES";
    if (runsScript && given.isVerbose) text += " VERBOSE=YES";
    explain(ADMC_SCRIPT_LINE, given.script, number, admMaskPasswords(text));
    if (given.previews && !runsScript) return;
    if (parallel) return giveAtOnce(text, number);
    AdmCmdDesc line = lineOf(cmd, text);
    line.session = session;
    closeLast();
    take(runLine(line, given.isVerbose));
}

// ---- PARALLEL and SERIAL -------------------------------------------------------------------------------------------

void ScriptRun::beginParallel(int number)
{
    if (given.previews || parallel) return;
    if (given.isVerbose) outTextf(cmd.out, ADMC_SCRIPT_PARALLEL, given.script, number);
    closeLast();
    parallel = std::make_unique<ThreadGroup>();
}

void ScriptRun::endParallel(int number)
{
    if (given.isVerbose) outTextf(cmd.out, ADMC_SCRIPT_SERIAL, given.script, number);
    take(parallel->wait());
    parallel.reset();
}

void ScriptRun::giveAtOnce(const std::string& text, int number)
{
    const bool isFull = parallel->isFull();
    if (isFull || threadsInAll >= mostInAll) {
        outTextf(cmd.out, isFull ? ADM_SCRIPT_THREADS_FULL : ADM_SCRIPT_GROUPS_FULL, given.script,
                 isFull ? mostAtOnce : mostInAll);
        parallel->wait();
    }
    if (parallel->start(cmd, text, given.isVerbose)) return;
    outTextf(cmd.out, ADMC_SCRIPT_NO_THREAD, given.script, number);
    AdmCmdDesc line = lineOf(cmd, text);
    parallel->add(runAsBlock(line, given.isVerbose));
}

// ---- The command ---------------------------------------------------------------------------------------------------

static AdmRc readOperands(AdmCmdDesc& cmd, RunOperands& given)
{
    const auto begin = cmd.tokens.begin() + std::min<std::ptrdiff_t>(2, std::ssize(cmd.tokens));
    const auto end = std::find_if(begin, cmd.tokens.end(), [](const AdmToken& token) { return token.isKeyword; });
    for (auto token = begin; token != end; ++token) given.parameters.push_back(token->text);
    cmd.tokens.erase(begin, end);
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(given.script)},
                                     {{"PREVIEW", aYesNo(given.previews)}, {"VERBOSE", aYesNo(given.isVerbose)}}))
        return rc;
    given.isVerbose |= given.previews;
    if (admIsObjectName(given.script, longestScriptName)) return RC_OK;
    return admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_INV_NAME, given.script);
}

// Refuses a scheduled script if an administrator without system authority has changed it since the last change of the
// schedule.
static AdmRc demandKnown(const AdmCmdDesc& cmd, const std::vector<StoredCommand>& rows)
{
    const Date seen = Scheduled::by().scriptsSeen;
    if (seen.isNone()) return RC_OK;
    for (const StoredCommand& row : rows) {
        if (row.changed < seen || row.changedBy == cmd.administrator || row.changedBy == serverConsole) continue;
        const AdmAnswer answer = admAuthSystem(row.changedBy);
        if (!answer) continue;
        if (answer != admNotAuthorized && answer != admNoAdmin) return admReply(cmd, answer);
        outPrintf(cmd.out,
                  "%s: Script %s is not run: since the schedule was defined, administrator %s has changed it, who "
                  "lacks system authority. Look at the script; UPDATE SCHEDULE then accepts it as it is.~",
                  cmd.name.c_str(), row.script.c_str(), row.changedBy.c_str());
        return RC_NOAUTH;
    }
    return RC_OK;
}

// Registers the script as running.
static AdmRc begin(const AdmCmdDesc& cmd, const std::string& script, std::optional<RunningScript>& running)
{
    return admChange(cmd, [&](AdmChange& change) {
        std::vector<StoredCommand> rows;
        if (const AdmAnswer answer = admLock(change, LockType::command, script, LockMode::shared))
            return admReply(cmd, answer);
        if (const AdmAnswer answer = admReadScript(change, script, rows)) return admReply(cmd, answer);
        if (rows.empty()) return admRefuse(cmd, RC_NOTFOUND, ADMC_SCRIPT_NOT_DEFINED, script);
        if (const AdmRc rc = demandKnown(cmd, rows)) return rc;
        running.emplace(script);
        return RC_OK;
    });
}

static int runScript(const AdmCmdDesc& cmd, const RunOperands& given)
{
    std::vector<ScriptCommand> commands;
    const auto load = [&](AdmChange& change) {
        const AdmRc rc = testScriptSyntax(cmd, change, given.script, true);
        return rc ? rc : loadScriptLines(cmd, change, given.script, commands);
    };
    if (const AdmRc rc = admChange(cmd, load)) return rc;
    if (commands.empty()) return admRefuse(cmd, RC_NOTAVAILABLE, ADMC_SCRIPT_EMPTY, given.script);
    ScriptRun run(cmd, given);
    if (const AdmRc rc = run.checkParameters(commands)) return rc;
    return run.run(commands);
}

static AdmRc doRunScript(AdmCmdDesc& cmd)
{
    static constexpr int deepest = 50;
    static thread_local int depth = 0; // counts the scripts that run within each other on this thread
    depth++;
    const AtEnd end([] { depth--; });
    RunOperands given;
    std::optional<RunningScript> running;
    if (const AdmRc rc = readOperands(cmd, given)) return rc;
    if (depth > deepest) return admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_TOO_DEEP, given.script);
    if (const AdmRc rc = begin(cmd, given.script, running)) return rc;
    if (given.isVerbose) outTextf(cmd.out, ADMC_SCRIPT_STARTED, cmd.name, given.script);
    const int rc = runScript(cmd, given);
    if (!admHasFailed(cmd.out, rc))
        return admTell(cmd, RC_OK, given.previews ? ADMC_SCRIPT_PREV_ENDED : ADMC_SCRIPT_ENDED, cmd.name, given.script);
    outTextf(cmd.out, given.previews ? ADMC_SCRIPT_PREV_FAILED : ADMC_SCRIPT_FAILED, cmd.name, given.script);
    return admHasFailed(nullptr, rc) ? static_cast<AdmRc>(rc) : RC_ERROR; // a failure that `rc` does not tell
}

static const AdmCommands commands{{"RUN", doRunScript}};
