// What the commands EXPORT, IMPORT and those on exports to other servers share.
#pragma once

#include "admin/admoperand.h"
#include "command/admchange.h"
#include "export/xi.h"
#include "kernel/strings.h"

AdmKeyword xiFileDataKeyword(XiFileData& to);

// Whether the command has this keyword, however it was shortened.
bool xiHasKeyword(const admCmdDesc& cmd, const char* name);

// The operands of an export, checked. RC_OK, or after a message.
[[nodiscard]] AdmRc xiReadExport(admCmdDesc& cmd, XiParms& parms);

// A class whose volumes can hold an export, and volumes as it names them. RC_OK, or after a message.
[[nodiscard]] AdmRc xiFindClass(const admCmdDesc& cmd, const std::string& name, AsSdVolumes& volumes);
