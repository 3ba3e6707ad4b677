// Runs commands, each on a thread of its own.
#include "session/smruncommand.h"

#include "command/autorefresh.h"
#include "command/command.h"
#include "command/outcome.h"
#include "kernel/atend.h"
#include "kernel/options.h"
#include "kernel/pkthread.h"
#include "kernel/product.h"
#include "messages/kernel.h"
#include "messages/schedule.h"
#include "messages/session.h"
#include "output/console.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "process/process.h"
#include "process/scheduled.h"
#include "session/session.h"

// Shows the command's output. Returns the process that the command has left running; 0: none.
static std::uint32_t showOutput(OutStreamDesc& out, const CommandRun& run)
{
    // Records are read while the command still runs in its own thread. The loop ends at the end
    // record or as soon as outReadRecord returns something other than 0.
    for (StreamRecord record; outReadRecord(out, record) == 0;) {
        switch (record.kind) {
        case RecordKind::text:
        case RecordKind::question:
            run.show(record.text);
            break;
        case RecordKind::table:
            showTable(out, run.width, run.show);
            break;
        case RecordKind::end:
            // The end record carries what the command's thread got from procTakeLastStarted and
            // passed to outCmdComplete.
            return record.value;
        default:
            run.show(outGetMsgText(SESS_OUT_STREAM_INV_DATA));
            outCancelStream(out);
            return 0;
        }
    }
    return 0;
}

void smVersionText(OutStreamDesc* out)
{
    outTextf(out, SERVER_PLATFORM_AND_VERSION, product.platform, product.version, product.release, product.level,
             product.sublevel);
}

static int runCommand(const CommandRun& run, OutStreamDesc& out)
{
    // An empty command never reaches admCommand; the version line is its whole output.
    if (run.text.empty()) {
        smVersionText(&out);
        return RC_OK;
    }
    AdmCmdDesc cmd;
    cmd.out = &out;
    cmd.administrator = run.administrator;
    cmd.text = run.text;
    cmd.impliedCommit = run.impliedCommit;
    cmd.confirms = run.confirms;
    admIsAutoRefresh = run.isAutoRefresh; // this thread runs nothing else
    if (run.session) cmd.session = run.session;
    return admCommand(cmd);
}

static void giveStream(SmSession* peer, const OutStream& out)
{
    if (!peer) return;
    // An abort from another thread reads adminStream in wake under this same mutex.
    const Locked locked(peer->mutex);
    peer->adminStream = out;
}

int smExecuteCommand(const CommandRun& run, CommandOutcome* outcome)
{
    const OutStream out =
        outOpenStream(options.language.get(), run.isAtConsole ? readAtConsole : catchNothing, StreamType::command);
    // The stream is stored before smHasEnded is asked. A later abort finds it in wake and cancels
    // it, and an earlier one is seen by the check. In the other order, an abort between the two
    // steps would be missed.
    giveStream(run.peer, out);
    if (run.peer && smHasEnded(*run.peer)) outCancelStream(*out); // the session ended before it had the stream
    CommandOutcome ended;
    // Scheduled::by() is evaluated here, in the calling thread, and handed to the new one. The
    // reference to ended stays valid because the thread is joined before this function returns.
    const auto execute = [out, run, &ended, by = Scheduled::by()] {
        if (run.peer) pkSetThreadSession(run.peer->sessNum);
        const Scheduled scheduled(by);
        int result = RC_ERROR;
        // Completes the stream however the lambda is left. If runCommand throws, result is still
        // RC_ERROR.
        const AtEnd end([&] { outCmdComplete(*out, result, procTakeLastStarted()); });
        result = runCommand(run, *out);
        ended.hasFailed = admHasFailed(out.get(), result);
        return result;
    };
    ThreadIndex thread = 0;
    // Without a thread this code is returned, and ended.hasFailed keeps its default of true, so
    // both report a failure.
    int rc = RC_NOTHREAD;
    if (pkCreateThread("SmExecuteCommand", execute, &thread) == 0) {
        ended.process = showOutput(*out, run);
        rc = pkJoinThread(thread);
    } else {
        outDiagf(HERE, "Command \"%s\" discarded.~", admMaskPasswords(run.text).c_str());
    }
    // The session gives up the stream before it is closed, so that a later abort finds none to
    // cancel.
    giveStream(run.peer, nullptr);
    outCloseStream(out);
    if (outcome) *outcome = ended;
    return rc;
}

// ---- Schedules -----------------------------------------------------------------------------------------------------

int smRunSchedCommand(const SchedCommand& command, bool& hasFailed)
{
    constexpr int decoration = 3; // around the schedule's name
    // With a console of 80 columns and a name of 7 characters, 80 - 7 - 3 leaves 70. A name of 60
    // would leave 17, so 20 is used.
    const int width = std::max(20, outConsoleWidth() - static_cast<int>(command.schedule.size()) - decoration);
    const auto log = [&command, width](std::string_view lines) {
        for (const std::string& line : formatWrapText(lines, width)) outMsgf(CS_SCHCMD_OUTPUT, command.schedule, line);
    };
    outMsgf(CS_SCHCMD_STARTING, command.schedule, admMaskPasswords(command.text));
    const auto session = std::make_shared<AdmSessionState>();
    session->mayWait = true;
    CommandOutcome outcome;
    const int rc = smExecuteCommand({command.administrator, command.text, width, log, session}, &outcome);
    hasFailed = outcome.hasFailed;
    // A failure outranks a process that was left running. Such a process is reported as started,
    // since its own result is still open.
    if (hasFailed)
        outMsgf(CS_SCHCMD_COMPLETE_FAILURE, command.schedule);
    else if (outcome.process)
        outMsgf(CS_SCHCMD_STARTED_SUCCESS, command.schedule);
    else
        outMsgf(CS_SCHCMD_COMPLETE_SUCCESS, command.schedule);
    return rc;
}
