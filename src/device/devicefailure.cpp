#include "device/devicefailure.h"

#include <algorithm>
#include <cstdio>

#include "device/mms/mms.h"
#include "messages/device.h"
#include "output/outmsg.h"

DeviceFault pvrFaultOf(int code)
{
    static constexpr int ofMedium[] = {
        compEndOfMedium,       compEndOfData, compMediumCorrupted,      compMediumFailure, compWrongMedium,
        compOutOfRange,        compTapemark,  compEraseFailure,         compWrongLength,   compWormIsWritten,
        compDecryptionFailure, compNearEnd,   compDriveOrMediumFailure, compOpticalFailure};
    static constexpr int ofProtection[] = {compWriteProtected, compReadOnly, compLogicallyProtected};
    static constexpr int ofRequest[] = {compIllegalRequest, compUnitAttention,     compNoMedium,         compCleaner,
                                        compCleaned,        compEncryptionFailure, compKeyManagerFailure};
    static constexpr int ofBrokenDrive[] = {compDriveFailure, compHardwareFailure, compEepromFailure};
    const auto isOneOf = [code](const auto& codes) {
        return std::find(std::begin(codes), std::end(codes), code) != std::end(codes);
    };
    if (isOneOf(ofProtection)) return DeviceFault::protection;
    if (isOneOf(ofMedium)) return DeviceFault::medium;
    if (isOneOf(ofRequest)) return DeviceFault::request;
    return isOneOf(ofBrokenDrive) ? DeviceFault::brokenDrive : DeviceFault::drive;
}

static void tellLibrary(const std::string& device, int code)
{
    const DeviceFault fault = pvrFaultOf(code);
    if (fault >= DeviceFault::drive) MmsDriveHasFailed(device, fault == DeviceFault::brokenDrive);
}

static std::string hexadecimal(const std::vector<std::byte>& bytes)
{
    std::string text;
    for (const std::byte one : bytes) {
        char digits[8];
        std::snprintf(digits, sizeof digits, "%s%02X", text.empty() ? "" : ".", std::to_integer<unsigned>(one));
        text += digits;
    }
    return text.empty() ? "**NONE**" : text;
}

static void tellOperators(const std::string& device, const std::string& volume, const char* operation, int code,
                          const DeviceError& error)
{
    static constexpr unsigned mediumError = 3, hardwareError = 4;
    if (error.sense.empty()) return outMountMsgf(MMS_DRIVE_IO_FAILED, device, operation, error.systemError, code);
    const auto number = [](unsigned value) {
        char text[8];
        std::snprintf(text, sizeof text, "%02X", value);
        return std::string(text);
    };
    const std::string completion = std::to_string(code), key = number(error.key()), asc = number(error.asc()),
                      ascq = number(error.ascq()), sense = hexadecimal(error.sense), text = pvrGetDevErrorText(code);
    if (error.key() == mediumError || error.key() == hardwareError)
        return outMountMsgf(PVR_SCSI_HW_ERROR, device, volume, operation, completion, key, asc, ascq, sense, text,
                            error.systemError);
    outMountMsgf(PVR_SCSI_ERROR, device, volume, operation, completion, key, asc, ascq, sense, text, error.systemError,
                 code);
}

void pvrReportFailure(const std::string& device, const std::string& volume, const char* operation, int code,
                      const DeviceError& error)
{
    tellOperators(device, volume, operation, code, error);
    tellLibrary(device, code);
}
