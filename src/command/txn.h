// The transaction of a command. A session can keep one open for several commands.
#pragma once

#include "command/command.h"
#include "db/tm.h"

class AdmCmdTxn : public TmTxn
{
public:
    AdmCmdTxn() : TmTxn(HERE) {}
    [[nodiscard]] TmRc end(); // commits, and writes the device configuration files if changesDevices is set

    bool hasFailed = false;      // the transaction can only be rolled back
    bool changesDevices = false; // something that the device configuration files record
};

// Sets the routine that writes the device configuration files.
void admOnDeviceChange(void (*write)());
void admTellDeviceChange();

// Joins a command to its session's open transaction. If there is none, begins one unless `impliedCommit` is set.
[[nodiscard]] AdmRc admJoinTxn(AdmCmdDesc& cmd);
// Called when the command has ended with this code; returns the code for its issuer.
[[nodiscard]] AdmRc admLeaveTxn(AdmCmdDesc& cmd, AdmRc rc);

AdmRc admCommit(AdmCmdDesc& cmd);
AdmRc admRollback(AdmCmdDesc& cmd);
