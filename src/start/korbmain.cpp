// The process from its first step to its last.
#include "start/korbmain.h"

#include <exception>

#include "command/halt.h"
#include "kernel/check.h"
#include "kernel/pkthread.h"
#include "kernel/serverstate.h"
#include "messages/start.h"
#include "output/outmsg.h"
#include "output/repository.h"
#include "platform/signals.h"
#include "platform/thread.h"
#include "start/startmode.h"

// Runs the process from its first step to its exit code. enterKorbMain() holds signals back, loads
// the messages and calls runSafely(), which turns a LogicError or a standard exception into
// exitFailed. Inside it run() reads the command line and carries out the start mode, while a
// SignalThread turns signals into a halt. kvsInitializeServer() passes through all this twice in
// one process, to install an instance and then to format it, and shutdownKorb() asks for the halt
// by a call.
enum ExitCode : int { exitNormal = 0, exitFailed = 1, exitBadCommandLine = 2 };

namespace
{
// The thread that turns signals into a halt, for as long as this object lives.
class SignalThread
{
public:
    SignalThread() { isRunning = pkCreateThread("Signals", serve, &thread) == 0; }
    ~SignalThread()
    {
        if (!isRunning) return;
        // Lets signalsServe() return; without it the join would not end.
        signalsRelease();
        pkJoinThread(thread);
    }

private:
    static int serve()
    {
        signalsServe([] { admHaltServer(START_CAUSE_SIGNAL); });
        return 0;
    }
    ThreadIndex thread = 0;
    bool isRunning;
};
} // namespace

static int run(StartRequest& request, const std::vector<std::string>& arguments)
{
    // Made first and so destroyed last: signals are served until the start mode has returned.
    const SignalThread signalThread;
    if (!readCommandLine(arguments, request)) return exitBadCommandLine;
    return runStartMode(request);
}

static int runSafely(StartRequest& request, const std::vector<std::string>& arguments)
{
    try {
        return run(request, arguments);
    } catch (const LogicError&) { // has been reported
    } catch (const std::exception& error) {
        outConsolef("The server ends by an exception: %s.~", error.what());
    }
    return exitFailed;
}

int enterKorbMain(InstanceKind kind, std::vector<std::string> arguments)
{
    // Comes before the first thread is made, so that signals wait for the SignalThread.
    signalsHold();
    pkSetStorageAgent(kind == InstanceKind::storageAgent);
    if (const std::string fault = outLoadMessages(psMessageFileName()); !fault.empty()) {
        outConsolef("%s~", fault.c_str());
        return exitFailed;
    }
    pkInitThreads();
    StartRequest request;
    request.kind = kind;
    request.key = kind == InstanceKind::server ? "server1" : "agent1";
    const int code = runSafely(request, arguments);
    if (pkTermThreads()) processLeave(code); // threads that still run use objects that would be destroyed now
    pkEndHalt();
    return code;
}

int kvsInitializeServer(const std::string& registryFile, const std::string& name, const std::string& folder)
{
    const auto run = [&](std::vector<std::string> words) {
        words.insert(words.begin(), {"korbserver", "-r", registryFile, "-k", name});
        return enterKorbMain(InstanceKind::server, words);
    };
    if (const int rc = run({"INSTALL", "PATH=" + folder})) return rc;
    // One log volume of 65 MB and one database volume of 129 MB, both made here.
    return run({"FORMAT", "1", "log1.vol=65", "1", "db1.vol=129"});
}

int shutdownKorb() { return admHaltServer(START_CAUSE_CALL); }
