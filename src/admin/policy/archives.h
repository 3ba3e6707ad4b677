// Archive retention protection, as commands check it.
#pragma once

#include <cstdint>

#include "command/command.h"

class tmTxnDesc;

// Refuses a command that could let the node's archives expire earlier, if there are any and the server protects them.
[[nodiscard]] AdmRc admDemandNoArchives(const admCmdDesc& cmd, tmTxnDesc* txn, std::uint32_t node);
