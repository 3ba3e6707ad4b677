// Checks whether the device of a path is still the right drive or changer, and if not, looks for the right one.
#include <algorithm>
#include <cerrno>

#include "accounts/settings.h"
#include "device/mms/mms.h"
#include "device/scsi/scsidevice.h"
#include "kernel/options.h"
#include "messages/device.h"
#include "messages/nas.h"
#include "nas/nacatalogue.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/scsidevices.h"

void naTakePathOffline(const PathTo& to)
{
    const std::string server = admGetServerName();
    if (naUpdateDevicePath(to, {}, {}) != naOk)
        outMountMsgf(CAN_NOT_UPDATE_PATH_INFO_IN_DB, server, to.library);
    else
        outMountMsgf(MMS_PATH_TAKEN_OFFLINE, server);
}

// Changes the path to the device `found`, if `found` has the serial number.
static NaRc follow(const PathTo& to, const std::string& serial, const std::string& found, std::string& device)
{
    const std::string& name = to.drive.empty() ? to.library : to.drive;
    DeviceIdentity identity;
    TRACE(MMSDRIVE, "SAN discovery found path %s of %s; it was %s.", found.c_str(), name.c_str(), device.c_str());
    if (found == device || scsiIdentify(found, identity) || identity.serial != serial) return naNoPath;
    if (naUpdateDevicePath(to, {}, found) != naOk)
        outMountMsgf(CAN_NOT_UPDATE_PATH_INFO_IN_DB, admGetServerName(), to.library);
    else
        outMountMsgf(UPDATE_WITH_NEW_SAN_DISCOVERED_PATH, admGetServerName(), name, device, found);
    device = found;
    return naOk;
}

// Looks for the drive's new device. One that only does not answer keeps its path, and is tried again for a while.
static NaRc discoverNewPath(const PathTo& to, const std::string& serial, std::string& device, bool answers)
{
    const std::int64_t mode = platformOptions.sanDiscovery;
    std::string found;
    if (mode == sanOn && !pvrCheckNewDevicePath(serial, scsiTape, device, found))
        return follow(to, serial, found, device);
    if (!answers && mode != sanUnscannedPathOff) return naOk;
    if (mode == sanOn) outMountMsgf(PATH_CAN_NOT_BE_DISCOVERED, to.library);
    if (mode == sanOn || mode == sanUnscannedPathOff) naTakePathOffline(to);
    return naNoPath;
}

// Whether the device has replaced the drive: some libraries give a new drive the world-wide name of the old one.
static bool isReplacement(const Drive& drive, const std::string& device, const DeviceIdentity& found)
{
    std::string elsewhere;
    const std::string name = drive.wwn.value_or("");
    const LibraryPointer library = mmsFindLibDesc(drive.library);
    return !name.empty() && name == found.wwn && library && name != library->wwn.value_or("") &&
           pvrCheckNewDevicePath(*drive.serial, scsiTape, device, elsewhere);
}

static NaRc acceptReplacement(const PathTo& to, const std::string& serial)
{
    TmTxn txn(HERE);
    const Drive drive{.library = to.library, .name = to.drive, .serial = serial};
    if (mmsLockUniverse(txn, LockMode::exclusive) != mmsOk) return naLockConflict;
    const TbRc rc = drives.update(txn, drive, &Drive::serial);
    TRACE(MMSDRIVE, "Drive %s was replaced; its serial number is %s now: %d.", to.drive.c_str(), serial.c_str(),
          rc.code);
    return !rc && txn.end() == tmOk ? naOk : naInternal;
}

static bool isElsewhere(int error) // the device is missing or cannot be opened
{
    return error == ENOENT || error == ENXIO || error == ENODEV || error == EBUSY || error == EIO;
}

NaRc naCheckTapeId(const PathTo& to, std::string& device)
{
    DriveView view;
    DeviceIdentity identity;
    if (!mmsFindDriveDesc(to.library, to.drive, view)) return naOk;
    const std::string serial = view.drive->serial.value_or("");
    if (serial.empty() || view.drive->deviceType == static_cast<std::uint32_t>(DeviceType::removableFile)) return naOk;
    const int error = scsiIdentify(device, identity, platformOptions.sanDiscovery != sanOff);
    if (!error && identity.serial == serial) return naOk;
    // The error shows again when the drive is used.
    if (error && (!isElsewhere(error) || platformOptions.sanDiscovery == sanOff)) return naOk;
    if (!error && isReplacement(*view.drive, device, identity)) return acceptReplacement(to, identity.serial);
    if (!error) outMountMsgf(CAN_NOT_FIND_DRIVE_PATH, to.library, to.drive, identity.serial);
    return discoverNewPath(to, serial, device, !error);
}

// Finds a changer that has another device name now. If there is none, the use of the device reports it.
void checkAutoId(const PathTo& to, std::string& device)
{
    DeviceIdentity identity;
    const LibraryPointer library = mmsFindLibDesc(to.library);
    const std::string serial = library ? library->serial.value_or("") : "";
    if (serial.empty() || platformOptions.sanDiscovery != sanOn) return;
    if (device.find(',') != device.npos) return;
    const int error = scsiIdentify(device, identity);
    if (error ? !isElsewhere(error) : identity.serial == serial || identity.serial.empty()) return;
    std::string found;
    if (pvrCheckNewDevicePath(serial, scsiChanger, device, found) == 0) (void)follow(to, serial, found, device);
}

// ---- Drives of library clients -------------------------------------------------------------------------------------

NaRc naUpdateRemotePathInfo(const std::string& server, std::uint32_t destination, const PathTo& to,
                            const std::string& device)
{
    const bool isToDrive = destination == static_cast<std::uint32_t>(PathDestination::drive);
    if (!isToDrive && destination != static_cast<std::uint32_t>(PathDestination::library)) {
        outMsgf(NA_PATH_INVALID_DEST_TYPE, server, to.library, destination);
        return naInternal;
    }
    const PathTo path{to.library, isToDrive ? to.drive : std::string()};
    if (isToDrive && path.drive.empty()) return naNoPath;
    if (device.empty()) {
        if (isToDrive && naUpdateDevicePath(path, {server}, {}) == naOk)
            outMsgf(NA_PATH_TAKEN_OFFLINE, server, path.drive);
        return naOk;
    }
    const bool isOdd = std::any_of(device.begin(), device.end(),
                                   [](unsigned char one) { return one <= ' ' || one == '"' || one == '\''; });
    const NaRc rc = isOdd ? naInternal : naUpdateDevicePath(path, {server}, device);
    if (rc) outMsgf(NA_CAN_NOT_UPDATE_PATH_INFO_IN_DB, isToDrive ? path.drive : path.library, path.library);
    return rc;
}
