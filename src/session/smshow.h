// Displays of sessions for diagnosis.
#pragma once

#include "command/command.h"

AdmRc smShowSessions(admCmdDesc& cmd);
void smSessionContextReport(outStreamDesc* out); // the sessions that the calling thread runs or works for
