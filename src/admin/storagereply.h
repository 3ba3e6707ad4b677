// Messages and return codes for results of the storage services.
#pragma once

#include "bitfile/bf.h"
#include "command/admchange.h"
#include "storage/ss.h"

// Reports a result, with the command's own message if `replies` has one.
[[nodiscard]] AdmRc ssReply(const AdmCmdDesc& cmd, SsRc rc, std::initializer_list<AdmReply> replies = {},
                            std::string_view object = {});
[[nodiscard]] AdmRc bfReply(const AdmCmdDesc& cmd, BfRc rc);
