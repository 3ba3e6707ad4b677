// The commands on definitions of the web interface.
#pragma once

#include "command/command.h"

AdmRc idAudit(admCmdDesc& cmd); // DAUDIT
