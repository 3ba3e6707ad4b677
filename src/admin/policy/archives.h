// Archive retention protection, as commands check it.
#pragma once

#include <cstdint>

#include "command/command.h"

class TmTxnDesc;

// Refuses the command if the node has archives and the server protects them.
[[nodiscard]] AdmRc admDemandNoArchives(const AdmCmdDesc& cmd, TmTxnDesc* txn, std::uint32_t node);
