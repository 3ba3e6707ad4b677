// Routines of the commands on the database as a whole.
#pragma once

#include "command/operands.h"
#include "db/ic.h"
#include "db/icstream.h"
#include "device/pvrclass.h"
#include "process/process.h"
#include "storage/sequential/assdstream.h"

class AdmProcessOutput final : public IcOutput // writes to volumes until the process is cancelled
{
public:
    AdmProcessOutput(AsSdOutput& stream, const ProcStatus& status) : stream(stream), status(status) {}
    bool write(std::span<const std::byte> data) override
    {
        rc = status.isCancelled() ? ssCancelled : stream.write(data);
        return rc == ssOk;
    }
    SsRc rc = ssOk;

private:
    AsSdOutput& stream;
    const ProcStatus& status;
};

// Finds a device class for database backups, or reports why it cannot be used.
[[nodiscard]] AdmRc admFindBackupClass(const AdmCmdDesc& cmd, const std::string& name, DevClassPointer& devClass);
// Runs DISPLAY DBBACKUPVOLUMES. If the server was started only for this, `findClass` defines the named device class.
AdmRc admDisplayBackupVolumes(AdmCmdDesc& cmd, bool (*findClass)(const std::string&) = nullptr);
std::optional<Message<>> admRunningBackup(); // the type of the running backup; null: none
// Backs the database up in a background process, which calls `atEnd` at its end. 0: no process could be started.
ProcessNumber admStartBackup(IcBackupType type, const DevClassPointer& devClass, void (*atEnd)());
void admEndWaitingBackup(); // cancels a backup that waits for its next volume while the log is nearly full
void admEndHolds();         // at the halt: ends all holds of QUIESCE TXNS
