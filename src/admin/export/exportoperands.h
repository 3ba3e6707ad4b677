// Operands of EXPORT, RESTART EXPORT and IMPORT.
#pragma once

#include "admin/admoperand.h"
#include "command/change.h"
#include "export/xi.h"
#include "kernel/strings.h"

AdmKeyword xiFileDataKeyword(XiFileData& to);

bool xiHasKeyword(const AdmCmdDesc& cmd, const char* name);

// Reads the operands that come into `parms`, and refuses those who may not export or import.
[[nodiscard]] AdmRc xiReadOperands(AdmCmdDesc& cmd, XiParms& parms, const std::vector<AdmKeyword>& keywords);

// Reads and checks the operands of an export, and reports errors.
[[nodiscard]] AdmRc xiReadExport(AdmCmdDesc& cmd, XiParms& parms);

// Finds the device class and the full names of the volumes, and reports errors.
[[nodiscard]] AdmRc xiFindClass(const AdmCmdDesc& cmd, const std::string& name, AsSdVolumes& volumes);
