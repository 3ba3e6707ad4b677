// What it means for a volume that its drive has refused a request.
#pragma once

#include "device/pvr.h"
#include "device/scsi/scsidevice.h"

// To the operators, with all that the drive says of it; if the drive is to blame, its library is told. pvrIoError: it
// is the volume's fault; pvrUnreachable: not as far as is known, and another drive may do. `block`: that was read;
// `readsOthers`: the drive has just read another one there.
PvrRc pvrReportFailure(const std::string& device, const std::string& volume, const char* operation, int code,
                       const DeviceError& error, std::uint32_t block = 0, bool readsOthers = false);
// The same request can do better. The operators are told.
bool pvrMayPass(const std::string& device, const std::string& volume, const char* operation, int code,
                const DeviceError& error);
// Nothing has failed: the medium is not to be written to.
bool pvrIsProtection(int code);
