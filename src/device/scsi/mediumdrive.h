// A drive for removable media of any kind, with the requests that libraries need. Only one thread at a time may use it.
// Every request returns a completion code (device/scsi/scsidevice.h).
#pragma once

#include "device/scsi/scsidevice.h"

class MediumDrive
{
public:
    virtual ~MediumDrive() = default; // leaves the medium where it is
    // 0 or an error number: ENOENT, EBUSY while another program or system has the drive, ENODEV if it is not known.
    [[nodiscard]] static int open(const std::string& device, std::unique_ptr<MediumDrive>& drive);
    virtual const DeviceIdentity& identity() const = 0;
    virtual const DeviceError& error() const = 0; // of the last request

    [[nodiscard]] virtual int testReady() = 0; // compNoMedium: the drive is empty
    [[nodiscard]] virtual int load() = 0;
    [[nodiscard]] virtual int unload() = 0; // then the changer, or a person, can take the medium out
    [[nodiscard]] virtual int protection(bool& isProtected) = 0;
};
