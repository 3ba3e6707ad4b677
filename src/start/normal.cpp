// The normal start, with a console or as a service.
#include "kernel/serverstate.h"
#include "messages/start.h"
#include "output/logfile.h"
#include "output/outmsg.h"
#include "platform/signals.h"
#include "session/methods/ssl.h"
#include "start/startmode.h"

// A failed start gives exit code 1 without running haltSteps() here. Otherwise the call blocks in
// pkWaitForHalt() until a halt is requested.
static int runUntilHalt(const StartRequest& request)
{
    if (startSteps(request)) return 1;
    pkWaitForHalt();
    haltSteps();
    return 0;
}

static bool hasNoOperands(const StartRequest& request)
{
    if (request.words.size() < 2) return true;
    outMsgf(START_BAD_OPERAND, request.words[0], request.words[1]);
    return false;
}

int runWithConsole(StartRequest& request) { return runUntilHalt(request); }

int runAsService(StartRequest& request)
{
    if (!hasNoOperands(request)) return 2;
    request.console = false;
    // Set before runUntilHalt(), which returns only when the server has halted or could not start.
    signalsOnHangup([] {
        outRenewLogs();
        sslRenew();
    });
    return runUntilHalt(request);
}
