// Archive retention protection, as commands meet it.
#pragma once

#include <cstdint>

#include "command/command.h"

class tmTxnDesc;

// For commands that could shorten the retention of a node's archives. While the server protects archives and the node
// has some, they are refused.
[[nodiscard]] AdmRc admDemandNoArchives(const admCmdDesc& cmd, tmTxnDesc* txn, std::uint32_t node);
