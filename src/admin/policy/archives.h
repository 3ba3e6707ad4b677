// Archive retention protection, as commands check it.
#pragma once

#include <cstdint>

#include "command/command.h"

class tmTxnDesc;

// Refuses the command if the node has archives and the server protects them.
[[nodiscard]] AdmRc admDemandNoArchives(const admCmdDesc& cmd, tmTxnDesc* txn, std::uint32_t node);
