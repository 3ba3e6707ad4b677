// What it means for a volume that its drive has refused a request.
#pragma once

#include "device/scsi/scsidevice.h"

enum class DeviceFault { protection, medium, drive };
DeviceFault pvrFaultOf(int code); // drive: the volume is not to blame

// To the operators, with all that the drive says of it.
void pvrReportFailure(const std::string& device, const std::string& volume, const char* operation, int code,
                      const DeviceError& error);
