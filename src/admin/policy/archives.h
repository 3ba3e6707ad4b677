// Archive retention protection, as commands check it.
#pragma once

#include <cstdint>

#include "command/command.h"

class tmTxnDesc;

// For commands that could shorten the retention of the node's archives: refuses the command if the server protects
// archives and the node has some.
[[nodiscard]] AdmRc admDemandNoArchives(const admCmdDesc& cmd, tmTxnDesc* txn, std::uint32_t node);
