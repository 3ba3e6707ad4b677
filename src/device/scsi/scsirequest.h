// Sends commands to one device, and recovers from errors.
#pragma once

#include <functional>
#include <initializer_list>

#include "device/scsi/scsidevice.h"

struct RecoveryAction;

// Opens a device that this server reaches through a file server. False: the device is not remote.
using ScsiOpenRemote = bool (*)(const std::string& name, std::unique_ptr<ScsiLink>& link, int& error);
void scsiSetRemote(ScsiOpenRemote open); // set while remote devices are available

class ScsiUnit
{
public:
    ScsiUnit() = default;
    ~ScsiUnit();
    ScsiUnit(const ScsiUnit&) = delete;
    ScsiUnit& operator=(const ScsiUnit&) = delete;
    // Opens a device, and reserves it for this server if `type` is that of a drive; -1 is any type. Returns 0 or the
    // system's error number. ENODEV: the device is not of this type. With `waits`, a device that is in use (EBUSY) is
    // tried again for up to BUSYOPENTIMEOUT.
    [[nodiscard]] int open(const std::string& device, int type, bool waits = true);
    const DeviceIdentity& identity() const { return itsIdentity; }
    const DeviceError& error() const { return itsError; }
    // Adds a tape drive's recording densities to `all` or, with `ofMedium`, those of the cartridge in it. Returns a
    // completion code.
    int densities(bool ofMedium, std::vector<TapeDensity>& all);

    // Sends a command, and recovers from errors. Returns a completion code.
    int send(const ScsiCommand& command);
    int send(std::initializer_list<unsigned> cdb, unsigned seconds, std::span<std::byte> in = {},
             std::span<const std::byte> out = {});
    const ScsiReply& reply() const { return itsReply; }
    // The number in the sense data: how many bytes or blocks were not processed, or a disk's sector.
    std::int32_t left() const;
    unsigned senseByte(std::size_t index) const;
    bool isDeferred() const { return (senseByte(0) & 0x7F) == 0x71; } // an earlier command failed; this one did nothing

    std::function<void(bool isNewMedium)> whenReset{}; // sets the device's modes again

private:
    int openOnce(int type);
    int reserve();
    int execute(const ScsiCommand& command);
    int attempt(const ScsiCommand& command);
    bool isPassing() const; // a retry may succeed
    bool isMoved() const;
    bool recover(const ScsiCommand& command, const RecoveryAction& action);
    int fail(int code);

    std::string name;
    std::unique_ptr<ScsiLink> link;
    DeviceIdentity itsIdentity;
    DeviceError itsError;
    ScsiReply itsReply;
    int systemError = 0;
    bool isRecovering = false;
    bool isReserved = false;
};
