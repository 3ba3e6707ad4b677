// The commands on definitions of the web interface.
#pragma once

#include "command/command.h"

AdmRc idAudit(AdmCmdDesc& cmd); // DAUDIT
