// A drive for removable media, for one thread at a time. Requests return completion codes (device/scsi/scsidevice.h).
#pragma once

#include "device/scsi/scsidevice.h"

class MediumDrive
{
public:
    virtual ~MediumDrive() = default;
    // 0 or an error number. EBUSY: another program or system has the drive; ENODEV: the device is not known.
    [[nodiscard]] static int open(const std::string& device, std::unique_ptr<MediumDrive>& drive);
    virtual const DeviceIdentity& identity() const = 0;
    virtual const DeviceError& error() const = 0; // of the last request

    [[nodiscard]] virtual int testReady() = 0; // compNoMedium: the drive is empty
    [[nodiscard]] virtual int load() = 0;
    [[nodiscard]] virtual int unload() = 0;
    [[nodiscard]] virtual int protection(bool& isProtected) = 0;
};
