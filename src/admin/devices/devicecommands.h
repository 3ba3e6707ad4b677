// Formats of images, and messages of the commands on paths and data movers.
#pragma once

#include "command/change.h"
#include "kernel/message.h"
#include "nas/na.h"

struct DataFormatRow { // the format of a data mover's images, or of a storage pool
    MoverFormat format;
    const char* name;
    Message<> word;
};
const DataFormatRow* admDataFormat(MoverFormat format); // null: unknown

// Reports answers that all commands on paths and data movers have in common.
[[nodiscard]] AdmRc naReply(const AdmCmdDesc& cmd, NaRc rc);
