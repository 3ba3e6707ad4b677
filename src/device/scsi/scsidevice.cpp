/*
 * Answers questions about a device by opening it for a moment, and turns completion codes into
 * text. Identification and the drive test each open a ScsiUnit that lives no longer than the
 * attempt, so its destructor gives up a reservation before they return. The search by serial
 * number sends no command itself but goes through the lists of virtual and real devices.
 */
#include "device/scsi/scsidevice.h"

#include <cerrno>

#include "device/scsi/scsirequest.h"
#include "device/virtual/virtuallibrary.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/file.h"
#include "platform/scsidevices.h"

int scsiIdentify(const std::string& device, DeviceIdentity& identity, bool waits)
{
    ScsiUnit opened;
    // Type -1 accepts a device of whatever type and reserves nothing. On failure `identity` keeps
    // its old contents.
    const int error = opened.open(device, -1, waits);
    if (!error) identity = opened.identity();
    return error;
}

int scsiTestDrive(const std::string& device, bool waits)
{
    int error = 0;
    // ENODEV is what `open` returns for a device of another type, so it alone leads to the next
    // round. Success or another error, such as EBUSY, is the answer. A device that is neither tape
    // nor optical ends with ENODEV.
    for (const int type : {scsiTape, scsiOptical}) {
        ScsiUnit opened;
        if (error = opened.open(device, type, waits); error != ENODEV) break;
    }
    return error;
}

int pvrCheckNewDevicePath(const std::string& serial, int type, const std::string& before, std::string& device)
{
    std::vector<ScsiDevice> devices = virtualList(before);
    for (ScsiDevice& one : scsiListDevices()) devices.push_back(std::move(one));
    for (const ScsiDevice& one : devices) {
        // An empty serial number matches nothing, or devices that tell none would be taken for one
        // another.
        if (one.type != type || one.serial != serial || one.name.empty() || serial.empty()) continue;
        // If the earlier name still leads to the device, for instance as a link, that name is kept
        // instead of the one it resolves to.
        device = fileResolve(before) == one.name ? before : one.name;
        return 0;
    }
    return ENODEV;
}

static constexpr std::pair<int, Message<>> deviceErrors[] = {
    {200, PVR_DIAG_NO_SENSE},
    {201, PVR_DIAG_DEVICE_DRIVER_FAILURE},
    {202, PVR_DIAG_EEPROM_FAILURE},
    {203, PVR_DIAG_MANUAL_INTERVENTION},
    {204, PVR_DIAG_RECOVERED_ERROR},
    {205, PVR_DIAG_SCSI_ADAPTER_ERROR},
    {206, PVR_DIAG_SCSI_ERROR},
    {207, PVR_DIAG_ILLEGAL_REQUEST},
    {208, PVR_DIAG_COMMAND_ABORTED},
    {209, PVR_DIAG_HARDWARE_MICROCODE},
    {210, PVR_DIAG_UNIT_ATTENTION},
    {211, PVR_DIAG_SCSI_BUSY},
    {300, PVR_DIAG_CARTRIDGE_ENTRY_EXIT},
    {301, PVR_DIAG_CARTRIDGE_LOAD_FAILURE},
    {302, PVR_DIAG_CARTRIDGE_IN_FAILED_DRIVE},
    {303, PVR_DIAG_CAROUSEL_NOT_LOADED},
    {304, PVR_DIAG_CHANGER_FAILURE},
    {305, PVR_DIAG_DRIVE_FAILURE},
    {306, PVR_DIAG_DRIVE_OR_MEDIA_FAILURE},
    {307, PVR_DIAG_ENTRY_EXIT_FAILURE},
    {308, PVR_DIAG_ENTRY_EXIT_NOT_PRESENT},
    {309, PVR_DIAG_LIBRARY_AUDIT},
    {310, PVR_DIAG_LIBRARY_FULL},
    {311, PVR_DIAG_MEDIA_EXPORT},
    {312, PVR_DIAG_SLOT_FAILURE},
    {313, PVR_DIAG_SLOT_OR_MEDIA_FAILURE},
    {314, PVR_DIAG_SOURCE_EMPTY},
    {315, PVR_DIAG_DESTINATION_FULL},
    {316, PVR_DIAG_CLEANER_INST},
    {317, PVR_DIAG_MEDIA_NOT_EJECTED},
    {318, PVR_DIAG_IOPORT_NOT_CONFIG},
    {319, PVR_DIAG_FIRST_DEST_EMPTY},
    {400, PVR_DIAG_END_PHYSICAL_MEDIA},
    {402, PVR_DIAG_MEDIA_CORRUPTED},
    {403, PVR_DIAG_MEDIA_FAILURE},
    {404, PVR_DIAG_MEDIA_INCOMPATIBILITY},
    {406, PVR_DIAG_SECTOR_OUT_OF_RANGE},
    {407, PVR_DIAG_WRITE_PROTECT},
    {408, PVR_DIAG_CLEAN_MEDIA},
    {409, PVR_DIAG_MEDIA_FAULT},
    {410, PVR_DIAG_CLEANING_COMPLETE},
    {412, PVR_DIAG_MEDIA_NOT_PRESENT},
    {414, PVR_DIAG_ERASE_FAILURE},
    {415, PVR_DIAG_WRITE_TO_WRITTEN_WORM},
    {416, PVR_DIAG_WRONG_LENGTH_BLOCK},
    {417, PVR_DIAG_OPEN_READ_ONLY},
    {418, PVR_DIAG_OPEN_WRITE_ONLY},
    {419, PVR_DIAG_VOLUME_FENCED},
    {420, PVR_DIAG_LOGICAL_WRITE_PROTECT},
    {421, PVR_DIAG_TAPE_ALERT_PENDING},
    {422, PVR_DIAG_CLEANING_REQUIRED},
    {423, PVR_DIAG_OPTICAL_MEDIA_ERROR},
    {424, PVR_DIAG_ENCRYPTION_ERROR},
    {425, PVR_DIAG_DECRYPTION_ERROR},
    {426, PVR_DIAG_EXT_ENCRYPTION_ERROR},
};

std::string pvrGetDevErrorText(int code)
{
    // Codes without a row, such as compEndOfData (401) or compNearEnd (411), get the general text
    // below.
    for (const auto& [known, text] : deviceErrors)
        if (known == code) return outGetMsgText(text);
    return outGetMsgText(PVR_DIAG_NO_DESCRIPTION);
}
