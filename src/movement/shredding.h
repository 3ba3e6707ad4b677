// Shredding overwrites deleted data: automatically or by the command SHRED DATA, as the option SHREDDING says.
#pragma once

#include "bitfile/bf.h"
#include "process/process.h"

class outStreamDesc;

int bfStartShredding(); // start step; 0, or not after a message
void bfHaltShredding();
bool bfIsShredding();

// Whether SHREDDING can change to this value. After a message: bfNotRequired, no change; bfInUse, SHRED DATA runs.
[[nodiscard]] BfRc bfCheckShredMode(outStreamDesc* out, bool isAutomatic);

struct ShredRequest {
    std::uint32_t minutes = 0;  // limit; 0: none
    bool ignoresErrors = false; // see BfShredding
    bool waits = false;
    outStreamDesc* out = nullptr;
};
// Begins a process for SHRED DATA. procOk also when no process was begun, after a message.
[[nodiscard]] ProcRc bfShredData(const ShredRequest& request, ProcessNumber& process);
