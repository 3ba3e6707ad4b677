// What the commands on paths and data movers share.
#pragma once

#include "command/admchange.h"
#include "kernel/message.h"
#include "nas/na.h"

struct DataFormatRow { // of a data mover's images, or of what a storage pool takes
    MoverFormat format;
    const char* name;
    Message<> word;
};
const DataFormatRow* admDataFormat(MoverFormat format); // null: there is none

// How the catalogue's answers are told that any of these commands can get.
[[nodiscard]] AdmRc naReply(const admCmdDesc& cmd, NaRc rc);
