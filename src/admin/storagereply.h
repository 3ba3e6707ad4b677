// Messages and return codes for results of the storage services.
#pragma once

#include "bitfile/bf.h"
#include "command/admchange.h"
#include "storage/ss.h"

// Reports results that are the same for all commands. `replies` are the command's own messages for further results.
[[nodiscard]] AdmRc ssReply(const admCmdDesc& cmd, SsRc rc, std::initializer_list<AdmReply> replies = {},
                            std::string_view object = {});
// As ssReply, for results of the bitfile services.
[[nodiscard]] AdmRc bfReply(const admCmdDesc& cmd, BfRc rc);
