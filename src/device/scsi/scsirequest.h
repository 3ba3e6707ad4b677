// Sends commands to one device, and recovers from errors as its sense data require.
#pragma once

#include <functional>
#include <initializer_list>

#include "device/scsi/scsidevice.h"

struct RecoveryAction;

// Opens a device that this server reaches through a file server. False: the name is not that of such a device.
using ScsiOpenRemote = bool (*)(const std::string& name, std::unique_ptr<ScsiLink>& link, int& error);
void scsiSetRemote(ScsiOpenRemote open); // set while remote devices are available; null: they are not

class ScsiUnit
{
public:
    ScsiUnit() = default;
    ~ScsiUnit();
    ScsiUnit(const ScsiUnit&) = delete;
    ScsiUnit& operator=(const ScsiUnit&) = delete;
    // Opens a device, and reserves it for this server if `type` is that of a drive. Returns 0 or the system's error
    // number. ENODEV: it is not of this type; -1 is any type, and scsiOptical includes drives for write-once disks.
    // With `waits`, a device that another program or system has is tried again for up to BUSYOPENTIMEOUT.
    [[nodiscard]] int open(const std::string& device, int type, bool waits = true);
    const DeviceIdentity& identity() const { return itsIdentity; }
    const DeviceError& error() const { return itsError; }

    // Sends a command, and recovers from errors. Returns a completion code; reply() has the device's answer.
    int send(const ScsiCommand& command);
    int send(std::initializer_list<unsigned> cdb, unsigned seconds, std::span<std::byte> in = {},
             std::span<const std::byte> out = {});
    const ScsiReply& reply() const { return itsReply; }
    // The number in the sense data: how many bytes or blocks were not processed, or a disk's sector. 0: there is none.
    std::int32_t left() const;
    unsigned senseByte(std::size_t index) const;
    bool isDeferred() const { return (senseByte(0) & 0x7F) == 0x71; } // an earlier command failed; this one did nothing

    std::function<void(bool isNewMedium)> whenReset{}; // sets the device's modes again

private:
    int openOnce(int type);
    int reserve();
    int execute(const ScsiCommand& command);
    int attempt(const ScsiCommand& command);
    bool isPassing() const; // another try may succeed
    bool isMoved() const;
    bool recover(const ScsiCommand& command, const RecoveryAction& action);
    int fail(int code);

    std::string name;
    std::unique_ptr<ScsiLink> link;
    DeviceIdentity itsIdentity;
    DeviceError itsError;
    ScsiReply itsReply;
    int systemError = 0; // of the last try
    bool isRecovering = false;
    bool isReserved = false;
};
