// What drives and medium changers have in common: the completion codes of their requests, and their identification.
#pragma once

#include <string>
#include <vector>

#include "device/scsi/tapeformats.h"
#include "platform/scsi.h"

enum CompCode : int { // fixed: shown by messages
    compOk = 0,
    compUnknown = -1,        // the device's sense data are unknown
    compNoSense = 200,       // the device gave no reason
    compDriverFailure = 201, // the device's answer makes no sense
    compManualIntervention = 203,
    compAdapterFailure = 205,
    compReserved = 206,
    compIllegalRequest = 207,
    compAborted = 208,
    compUnitAttention = 210, // the device was reset, or its medium changed: the request was not carried out
    compBusy = 211,

    compPortAccessed = 300, // from here on: mostly codes of changers
    compLoadFailure = 301,
    compChangerFailure = 304,
    compDriveFailure = 305,
    compDriveOrMediumFailure = 306,
    compPortFailure = 307,
    compAuditNeeded = 309,
    compSourceEmpty = 314,
    compDestinationFull = 315,
    compNotEjected = 317,
    compBadElementStatus = 321,

    compEndOfMedium = 400, // from here on: codes of drives
    compEndOfData = 401,
    compMediumCorrupted = 402,
    compMediumFailure = 403,
    compWrongMedium = 404, // the medium does not fit the drive
    compOutOfRange = 406,
    compWriteProtected = 407,
    compCleaner = 408,
    compTapemark = 409, // a tapemark was read instead of a block
    compCleaned = 410,
    compNearEnd = 411,
    compNoMedium = 412,
    compBeginningOfMedium = 413,
    compWormIsWritten = 415,
    compWrongLength = 416,
    compReadOnly = 417,
    compFenced = 419,
    compLogicallyProtected = 420,
    compAlertPending = 421,
    compCleaningRequired = 422,
    compOpticalFailure = 423,
    compEncryptionFailure = 424,
    compDecryptionFailure = 425,
    compKeyManagerFailure = 426,
};
std::string pvrGetDevErrorText(int code);

struct DeviceError { // why a request has failed
    int code = compOk;
    int systemError = 0; // not 0: the device has not answered
    std::vector<std::byte> sense{};
    unsigned key() const { return at(2) & 15; }
    unsigned asc() const { return at(12); }
    unsigned ascq() const { return at(13); }
    unsigned at(std::size_t index) const { return index < sense.size() ? std::to_integer<unsigned>(sense[index]) : 0; }
};

struct DeviceIdentity {
    int type = 31;  // as in platform/scsidevices.h
    int model = -1; // -1: unknown
    TapeModel can{};
    std::string serial{}, wwn{};
    bool hasLoader = false; // the drive can load further cartridges by itself
};
// Identifies the device with this name. Returns 0 or the system's error number. With `waits`, a device that is in use
// (EBUSY) is tried again for up to BUSYOPENTIMEOUT.
[[nodiscard]] int scsiIdentify(const std::string& device, DeviceIdentity& identity, bool waits = true);
// Whether a drive answers: 0 or the system's error number. EBUSY: another system or program has the drive.
[[nodiscard]] int scsiTestDrive(const std::string& device, bool waits = false);
// Lifts a reservation of the device by another system. Returns 0 or the system's error number.
[[nodiscard]] int pvrLunReset(const std::string& device);
// Finds the present name of the device with this serial number; `before` is its earlier name. ENODEV: no such device.
[[nodiscard]] int pvrCheckNewDevicePath(const std::string& serial, int type, const std::string& before,
                                        std::string& device);
