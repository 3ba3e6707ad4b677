// Requests to halt the server. Any thread can make one.
#include "command/halt.h"

#include "kernel/serverstate.h"
#include "messages/start.h"
#include "output/outmsg.h"

int admHaltServer(Message<> cause)
{
    if (!pkBeginHalt()) return -1;
    outMsgf(START_HALTING, cause);
    return 0;
}
