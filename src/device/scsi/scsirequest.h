// Sending commands to one device, with the recovery that its sense data ask for.
#pragma once

#include <array>
#include <functional>
#include <initializer_list>

#include "device/scsi/scsidevice.h"

struct RecoveryAction;

// Devices that this server reaches through somebody else. False: the name is not that of one.
using ScsiOpenRemote = bool (*)(const std::string& name, std::unique_ptr<ScsiLink>& link, int& error);
void scsiSetRemote(ScsiOpenRemote open); // from its start to its end (null)

class ScsiUnit
{
public:
    ScsiUnit() = default;
    ~ScsiUnit();
    ScsiUnit(const ScsiUnit&) = delete;
    ScsiUnit& operator=(const ScsiUnit&) = delete;
    // 0 or the system's error number; ENODEV: it is something else. While somebody else has the device, also on another
    // machine, it is tried again until BUSYOPENTIMEOUT is over. A drive is kept from everybody else then. scsiOptical
    // stands for drives of disks that can be written only once, too.
    [[nodiscard]] int open(const std::string& device, int type, bool waits = true);
    const DeviceIdentity& identity() const { return itsIdentity; }
    const DeviceError& error() const { return itsError; }

    // A completion code; the reply is that of the last try.
    int send(const ScsiCommand& command);
    int send(std::initializer_list<unsigned> cdb, unsigned seconds, std::span<std::byte> in = {},
             std::span<const std::byte> out = {});
    const ScsiReply& reply() const { return itsReply; }
    // Of its sense data: the bytes or elements of the command that were not dealt with; 0 when it says nothing of them.
    std::int32_t left() const;
    unsigned senseByte(std::size_t index) const;
    bool isDeferred() const { return (senseByte(0) & 0x7F) == 0x71; } // of an earlier command; this one was not begun

    std::function<void(bool isNewMedium)> whenReset{}; // what it was set to must be set again

private:
    int openOnce(int type);
    int reserve();
    int execute(const ScsiCommand& command);
    int attempt(const ScsiCommand& command);
    bool isPassing() const; // another try can end otherwise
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
