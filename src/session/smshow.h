// Displays of sessions for diagnosis.
#pragma once

#include "command/command.h"

AdmRc SmShowSessions(admCmdDesc& cmd);
void SmSessionContextReport(outStreamDesc* out); // the sessions that the calling thread runs or works for
