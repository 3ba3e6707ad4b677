// What it means for a volume that its drive has refused a request.
#pragma once

#include "device/scsi/scsidevice.h"

enum class DeviceFault { protection, medium, request, drive, brokenDrive };
DeviceFault pvrFaultOf(int code); // request: neither the volume nor the drive is to blame

// To the operators, with all that the drive says of it, and to its library when the drive is to blame.
void pvrReportFailure(const std::string& device, const std::string& volume, const char* operation, int code,
                      const DeviceError& error);
