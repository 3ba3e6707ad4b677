// What is done when a request to a drive fails.
#pragma once

#include "device/pvr.h"
#include "device/scsi/scsidevice.h"

// Reports a failure to the operators. Returns pvrIoError if the volume is to blame, and pvrUnreachable if it may work
// in another drive. `label`: that of the volume, empty if none was read; `block`: the block to be read; `readsOthers`:
// the drive has just read another block of the volume.
PvrRc pvrReportFailure(const std::string& device, const std::string& label, const char* operation, int code,
                       const DeviceError& error, std::uint32_t block = 0, bool readsOthers = false);
// Whether another try of the same request can succeed. If so, the failure is reported to the operators.
bool pvrMayPass(const std::string& device, const std::string& label, const char* operation, int code,
                const DeviceError& error);
// Whether a request failed with this code because the medium is write-protected.
bool pvrIsProtection(int code);
