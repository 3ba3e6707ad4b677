// Reads what is typed at the server's console, runs it and shows the answers. Each command runs on a thread of its own:
// its output is shown while it still writes, and a command that fails badly does not end the session.
#include "session/localconsole.h"

#include <atomic>
#include <utility>

#include "command/command.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "kernel/pkthread.h"
#include "kernel/product.h"
#include "kernel/strings.h"
#include "messages/session.h"
#include "output/console.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "output/tableformat.h"

static ThreadIndex sessionThread;

static void showOutput(outStreamDesc& out)
{
    for (StreamRecord record; outReadRecord(out, record) == 0;) {
        switch (record.kind) {
        case RecordKind::text:
        case RecordKind::question:
            psConsolePuts(record.text);
            break;
        case RecordKind::table:
            showTable(out, pkConsoleWidth(), psConsolePuts);
            break;
        case RecordKind::end:
            return;
        default:
            psConsolePuts(outGetMsgText(SESS_OUT_STREAM_INV_DATA));
            return outCancelStream(out);
        }
    }
}

static int runCommand(std::string_view text, outStreamDesc& out)
{
    if (text.empty()) {
        outVersionText(&out);
        return RC_OK;
    }
    admCmdDesc cmd;
    cmd.out = &out;
    cmd.administrator = "SERVER_CONSOLE";
    cmd.text = text;
    return admCommand(cmd);
}

// Ends the command's output whatever becomes of the command.
struct CommandEnd {
    explicit CommandEnd(outStreamDesc& out) : out(out) {}
    ~CommandEnd() { outCmdComplete(out, rc); }
    outStreamDesc& out;
    int rc = RC_ERROR;
};

int smRunConsoleCommand(std::string_view text)
{
    const OutStream out = outOpenStream(options.language.get(), catchNothing, StreamType::command);
    const auto run = [out, text = std::string(text)] {
        CommandEnd end(*out);
        return end.rc = runCommand(text, *out);
    };
    ThreadIndex thread = 0;
    int rc = RC_NOTHREAD;
    if (pkCreateThread("SmExecuteCommand", run, &thread) == 0) {
        showOutput(*out);
        rc = pkJoinThread(thread);
    }
    outCloseStream(out);
    return rc;
}

static void runInBackground(const std::string& text)
{
    static std::atomic<unsigned> lastNumber;
    const unsigned number = ++lastNumber;
    const auto run = [text, number] {
        psConsolePuts("[" + std::to_string(number) + "] Started.");
        const int rc = smRunConsoleCommand(text);
        psConsolePuts("[" + std::to_string(number) + "] Ended.");
        return rc;
    };
    if (pkCreateThread("SmBackgroundCommand", run)) outDiagf(HERE, "Command \"%s\" discarded.~", text.c_str());
}

static int readConsole()
{
    const std::string prompt = std::string(product.acronym) + ":" + strUpper(psRegGetKeyName()) + "> ";
    std::string line, previous;
    while (pkConsoleGetLine(prompt, line)) {
        if (line == "=") line = previous;
        if (!line.empty()) previous = line;
        if (line.starts_with("!"))
            runInBackground(line.substr(1));
        else
            smRunConsoleCommand(line);
    }
    return 0;
}

int smStartLocalConsole() { return pkCreateThread("SmLocalConsoleSession", readConsole, &sessionThread); }

void smEndLocalConsole()
{
    if (sessionThread) pkJoinThread(std::exchange(sessionThread, 0));
}
