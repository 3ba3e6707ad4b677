// How commands tell what the storage services have answered.
#pragma once

#include "bitfile/bf.h"
#include "command/admchange.h"
#include "storage/ss.h"

// The answers that any command can get; the others are the command's own.
[[nodiscard]] AdmRc ssReply(const admCmdDesc& cmd, SsRc rc, std::initializer_list<AdmReply> replies = {},
                            std::string_view object = {});
// The same for answers of the bitfile services.
[[nodiscard]] AdmRc bfReply(const admCmdDesc& cmd, BfRc rc);
