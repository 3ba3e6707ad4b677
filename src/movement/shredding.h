// Who overwrites deleted data: a thread, as soon as there is some, or the command SHRED DATA, as the option SHREDDING
// says.
#pragma once

#include "bitfile/bf.h"
#include "process/process.h"

class outStreamDesc;

int bfStartShredding(); // start step; 0, or not after a message
void bfHaltShredding();
bool bfIsShredding(); // at the moment

// Whether the option can change to this now. After a message: bfNotRequired, it is so already; bfInUse, somebody shreds
// by the command.
[[nodiscard]] BfRc bfCheckShredMode(outStreamDesc* out, bool isAutomatic);

struct ShredRequest {
    std::uint32_t minutes = 0;  // 0: as long as it takes
    bool ignoresErrors = false; // see BfShredding
    bool waits = false;
    outStreamDesc* out = nullptr;
};
// procOk also when nothing was to begin, after a message.
[[nodiscard]] ProcRc bfShredData(const ShredRequest& request, ProcessNumber& process);
