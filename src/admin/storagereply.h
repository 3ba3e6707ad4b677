// Messages and return codes for results of the storage services.
#pragma once

#include "bitfile/bf.h"
#include "command/change.h"
#include "storage/ss.h"

// Reports a result, with the command's own message if `replies` has one.
[[nodiscard]] AdmRc admStorageReply(const AdmCmdDesc& cmd, SsRc rc, std::initializer_list<AdmReply> replies = {},
                                    std::string_view object = {});
[[nodiscard]] AdmRc admBitfileReply(const AdmCmdDesc& cmd, BfRc rc);
