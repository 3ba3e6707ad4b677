// Displays of sessions for whoever looks into the server's inner life.
#pragma once

#include "command/command.h"
#include "kernel/pkthread.h"

AdmRc SmShowSessions(admCmdDesc& cmd);                               // SHOW SESSIONS
void SmSessionContextReport(ThreadIndex thread, outStreamDesc* out); // the sessions that a thread runs
