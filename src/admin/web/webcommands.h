// The commands about the definitions of the web interface.
#pragma once

#include "command/command.h"

AdmRc idAudit(admCmdDesc& cmd); // DAUDIT
