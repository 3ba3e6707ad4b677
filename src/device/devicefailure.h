// Reports of failed requests to drives, and what they mean for the volume in the drive.
#pragma once

#include "device/pvr.h"
#include "device/scsi/scsidevice.h"

// Reports a failure to the operators, with what the drive says of it, and to the library if the drive may be to blame.
// pvrIoError: the volume is to blame; pvrUnreachable: the volume may work in another drive. `block`: the block that was
// read; `readsOthers`: the drive has just read another block of the volume.
PvrRc pvrReportFailure(const std::string& device, const std::string& volume, const char* operation, int code,
                       const DeviceError& error, std::uint32_t block = 0, bool readsOthers = false);
// Whether another try of the same request can succeed. If so, the failure is reported to the operators.
bool pvrMayPass(const std::string& device, const std::string& volume, const char* operation, int code,
                const DeviceError& error);
// Whether the code only says that the medium must not be written to.
bool pvrIsProtection(int code);
