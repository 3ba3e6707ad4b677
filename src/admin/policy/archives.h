// Archive retention protection, as commands check it.
#pragma once

#include <cstdint>

#include "command/command.h"

class tmTxnDesc;

// Refuses commands that could shorten the retention of existing archives of the node, if the server protects archives.
[[nodiscard]] AdmRc admDemandNoArchives(const admCmdDesc& cmd, tmTxnDesc* txn, std::uint32_t node);
