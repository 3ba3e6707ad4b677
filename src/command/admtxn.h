// The transaction in which a command changes things. One that its session keeps open takes several commands, until
// COMMIT or ROLLBACK: each sees what those before it have changed, and nobody else does before it has lasted.
#pragma once

#include "command/command.h"
#include "db/tm.h"

class AdmCmdTxn
{
public:
    AdmCmdTxn() : txn(HERE) {}
    explicit operator bool() const { return static_cast<bool>(txn); }
    operator tmTxnDesc*() const { return txn; }
    [[nodiscard]] TmRc end(); // commits, and then does what had to wait for that

    bool hasFailed = false;      // a command of it has: its changes can only be undone, all together
    bool changesDevices = false; // or servers, which the device configuration files list

private:
    tmTxn txn;
};

// Who writes the device configuration files. They are written when a transaction has committed that changes them.
void admOnDeviceChange(void (*write)());
void admTellDeviceChange(); // one that has lasted already

// A command that begins joins the open transaction of its session, or begins it. RC_OK: it can run.
[[nodiscard]] AdmRc admJoinTxn(admCmdDesc& cmd);
// When it has ended with this code: the code that its issuer gets.
[[nodiscard]] AdmRc admLeaveTxn(admCmdDesc& cmd, AdmRc rc);

// For the scope of a command its thread sees what the transaction has changed. Without one: what everybody sees. A
// command can give others that have transactions of their own; the first one waits for them.
class AdmSight
{
public:
    explicit AdmSight(std::shared_ptr<const AdmCmdTxn> txn);
    ~AdmSight();
    AdmSight(const AdmSight&) = delete;
    AdmSight& operator=(const AdmSight&) = delete;
    static tmTxnDesc* txn(); // null: none

private:
    const std::shared_ptr<const AdmCmdTxn> seen;
    const AdmCmdTxn* const before;
    const tmWithin within;
};

AdmRc AdmCommit(admCmdDesc& cmd);
AdmRc AdmRollback(admCmdDesc& cmd);
