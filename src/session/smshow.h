// Displays of sessions for diagnosis.
#pragma once

#include "command/command.h"

AdmRc smShowSessions(AdmCmdDesc& cmd);
void smSessionContextReport(OutStreamDesc* out); // the sessions that the calling thread runs or works for
