// Archive retention protection, as commands check it.
#pragma once

#include <cstdint>

#include "command/command.h"

class tmTxnDesc;

// Refuses a command that could end archives of the node earlier, if the server protects archives and the node has any.
[[nodiscard]] AdmRc admDemandNoArchives(const admCmdDesc& cmd, tmTxnDesc* txn, std::uint32_t node);
