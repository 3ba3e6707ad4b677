// The database as a whole, for commands.
#pragma once

#include "command/operands.h"
#include "db/ic.h"
#include "db/icstream.h"
#include "device/pvrclass.h"
#include "process/process.h"
#include "storage/sequential/assdstream.h"

class AdmProcessOutput final : public IcOutput // to volumes, until the process is cancelled
{
public:
    AdmProcessOutput(AsSdOutput& stream, const procStatus& status) : stream(stream), status(status) {}
    bool write(std::span<const std::byte> data) override
    {
        rc = status.isCancelled() ? ssCancelled : stream.write(data);
        return rc == ssOk;
    }
    SsRc rc = ssOk;

private:
    AsSdOutput& stream;
    const procStatus& status;
};

// That database backups can go to; RC_OK.
[[nodiscard]] AdmRc admFindBackupClass(const admCmdDesc& cmd, const std::string& name, DevClassPointer& devClass);
// DISPLAY DBBACKUPVOLUMES. A start mode has to find the device class first.
AdmRc admDisplayBackupVolumes(admCmdDesc& cmd, bool (*findClass)(const std::string&) = nullptr);
std::optional<Message<>> admRunningBackup(); // the word for its type
// In the background; the process then tells what becomes of it. 0: none could be begun.
ProcessNumber admStartBackup(IcBackupType type, const DevClassPointer& devClass, void (*atEnd)());
void admEndWaitingBackup(); // one that holds a nearly full log while it waits for its next volume
void admEndHolds();         // halt step: whatever halts now may need the database
