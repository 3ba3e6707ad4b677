/*
 * Sorts a failed drive request into a fault of the volume, of the drive or of neither, and tells
 * the operators. The completion code is tried against fixed lists first, and only a code that none
 * of them settles goes on to the question of blame, which weighs the sense data and the block. A
 * retry is decided before this by pvrMayPass, from the same lists, so a code added to one of them
 * changes both the retry and the final result.
 */
#include "device/devicefailure.h"

#include <algorithm>
#include <string_view>

#include "db/tmwaits.h"
#include "device/blame.h"
#include "device/mms/mms.h"
#include "kernel/bytes.h"
#include "kernel/convert.h"
#include "messages/device.h"
#include "output/outmsg.h"

// The array is taken by reference, so its length is deduced and a list can grow without another
// change. Both arguments must yield the same `Code` type.
template <typename Code, std::size_t count> static bool isOneOf(const Code (&codes)[count], Code code)
{
    return std::find(std::begin(codes), std::end(codes), code) != std::end(codes);
}

bool pvrIsProtection(int code)
{
    static constexpr int codes[] = {compWriteProtected, compReadOnly, compLogicallyProtected};
    return isOneOf(codes, code);
}

// These codes condemn the medium in whatever drive it is. They are not tried again, and they end
// in pvrIoError without a question of blame.
static bool isOfMedium(int code)
{
    static constexpr int codes[] = {compEndOfMedium, compMediumCorrupted,   compWrongMedium,
                                    compOutOfRange,  compWrongLength,       compWormIsWritten,
                                    compNearEnd,     compDecryptionFailure, compOpticalFailure};
    return isOneOf(codes, code);
}

// These codes blame neither the volume nor the drive. The request is not repeated and gives
// pvrUnreachable, but the library is not told of a failed drive.
static bool isOfRequest(int code)
{
    static constexpr int codes[] = {compIllegalRequest, compUnitAttention,     compNoMedium,         compCleaner,
                                    compCleaned,        compEncryptionFailure, compKeyManagerFailure};
    return isOneOf(codes, code);
}

// Whether the drive cannot be reached or used for now.
static bool isOfAccess(int code, const DeviceError& error)
{
    static constexpr unsigned cable[] = {0x08, 0x47, 0x4B}; // additional sense codes
    static constexpr int codes[] = {compAdapterFailure, compReserved,     compBusy,
                                    compFenced,         compAlertPending, compCleaningRequired};
    return isOneOf(codes, code) || isOneOf(cable, error.asc());
}

static PvrWork workOf(std::string_view operation)
{
    // LOCATE counts as writing. Any name not listed here, READ among them, counts as reading.
    const bool writes = operation == "WRITE" || operation == "FLUSH" || operation == "LOCATE";
    return writes ? PvrWork::write : PvrWork::read;
}

// The volume in the drive. Without a label that could be read, the library knows which one it has moved there.
static std::string volumeIn(const std::string& device, const std::string& label)
{
    DriveView at;
    if (label.empty()) (void)mmsFindDriveAt(device, at);
    return label.empty() ? at.volume : label;
}

static PvrBlame blame(const std::string& device, const std::string& volume, std::string_view operation,
                      const DeviceError& error, std::uint32_t block, bool readsOthers)
{
    static constexpr unsigned mediumError = 3, mediumFault = 0x51, cartridgeFault = 0x52;
    // Sense key 3 with code 0x52 points to the cartridge, but key 4 with 0x52 does not, unless
    // another block of the volume was just read.
    const bool isOfCartridge =
        readsOthers || (error.key() == mediumError && (error.asc() == mediumFault || error.asc() == cartridgeFault));
    // The block number has a meaning only for a read. For other operations 0 stands for no block.
    if (operation != "READ") block = 0;
    return pvrBlame({device, volume, workOf(operation), block, isOfCartridge, mmsCanReadElsewhere(device)});
}

static void tellOperators(const std::string& device, const std::string& volume, const char* operation, int code,
                          const DeviceError& error)
{
    static constexpr unsigned mediumError = 3, hardwareError = 4;
    // This must come first: without sense bytes there is no key to show, and substr(1) below
    // throws on an empty text.
    if (error.sense.empty()) return outMountMsgf(MMS_DRIVE_IO_FAILED, device, operation, error.systemError, code);
    const std::string completion = std::to_string(code), key = hexNumber(error.key()), asc = hexNumber(error.asc()),
                      ascq = hexNumber(error.ascq()), sense = strToHex(bytesAsText(error.sense), ".").substr(1),
                      text = pvrGetDevErrorText(code);
    if (error.key() == mediumError || error.key() == hardwareError)
        return outMountMsgf(PVR_SCSI_HW_ERROR, device, volume, operation, completion, key, asc, ascq, sense, text,
                            error.systemError);
    outMountMsgf(PVR_SCSI_ERROR, device, volume, operation, completion, key, asc, ascq, sense, text, error.systemError,
                 code);
}

bool pvrMayPass(const std::string& device, const std::string& label, const char* operation, int code,
                const DeviceError& error)
{
    // Nothing is reported when the answer is false, because the caller still has the code and
    // passes it on as the final failure.
    if (isOfMedium(code) || isOfRequest(code) || tmIsUnwanted()) return false;
    tellOperators(device, volumeIn(device, label), operation, code, error);
    return true;
}

PvrRc pvrReportFailure(const std::string& device, const std::string& label, const char* operation, int code,
                       const DeviceError& error, std::uint32_t block, bool readsOthers)
{
    // A cancel may have ended the wait for the drive's answer.
    if (error.systemError && tmIsUnwanted()) return pvrUnreachable;
    const std::string volume = volumeIn(device, label);
    tellOperators(device, volume, operation, code, error);
    // The order of these tests counts. A medium code gives pvrIoError even if its additional sense
    // code is one of the cable codes in isOfAccess.
    if (isOfMedium(code)) return pvrIoError;
    if (isOfRequest(code)) return pvrUnreachable;
    // For a failure of access pvrBlame is not asked at all, so it is not held against the drive or
    // the volume.
    const PvrBlame known =
        isOfAccess(code, error) ? PvrBlame::nobody : blame(device, volume, operation, error, block, readsOthers);
    if (known == PvrBlame::volume) return pvrIoError;
    // The library hears of the drive in any case that gets here, but the second argument is true
    // only if the drive itself is to blame.
    mmsDriveHasFailed(device, known == PvrBlame::drive);
    return pvrUnreachable;
}
