// Operands of EXPORT, RESTART EXPORT and IMPORT.
#pragma once

#include "admin/admoperand.h"
#include "command/admchange.h"
#include "export/xi.h"
#include "kernel/strings.h"

AdmKeyword xiFileDataKeyword(XiFileData& to);

// Whether the command has this keyword, however it was shortened.
bool xiHasKeyword(const admCmdDesc& cmd, const char* name);

// Reads and checks the operands of an export. Refusals have been reported.
[[nodiscard]] AdmRc xiReadExport(admCmdDesc& cmd, XiParms& parms);

// Finds the device class, which must suit exports, and the full names of the volumes. Refusals have been reported.
[[nodiscard]] AdmRc xiFindClass(const admCmdDesc& cmd, const std::string& name, AsSdVolumes& volumes);
