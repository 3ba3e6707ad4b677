// Paths in the device configuration files.
#pragma once

#include "command/command.h"

AdmRc admDefinePathFromConfig(AdmCmdDesc& cmd);
