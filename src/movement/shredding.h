// Shredding overwrites deleted data: automatically or by the command SHRED DATA, as the option SHREDDING says.
#pragma once

#include "bitfile/bf.h"
#include "process/process.h"

class OutStreamDesc;

int bfStartShredding(); // not 0: it failed, which has been reported
void bfHaltShredding();
bool bfIsShredding();

// Whether SHREDDING can change to this value. bfNotRequired: it has the value already. bfInUse: SHRED DATA is running.
[[nodiscard]] BfRc bfCheckShredMode(OutStreamDesc* out, bool isAutomatic);

struct ShredRequest {
    std::uint32_t minutes = 0;  // limit; 0: none
    bool ignoresErrors = false; // see BfShredding
    bool waits = false;
    OutStreamDesc* out = nullptr;
};
// Begins a process for SHRED DATA. procOk also when no process was begun, after a message.
[[nodiscard]] ProcRc bfShredData(const ShredRequest& request, ProcessNumber& process);
