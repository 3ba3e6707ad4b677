// FILE libraries. Their drives are virtual: each stands for the right to have one volume of the class open, on this
// server or on a storage agent. The files themselves belong to the device type.
#include "device/mms/mms_private.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/file.h"

static constexpr const char* libraryKeywords[] = {"SHARED"};
static constexpr const char* driveKeywords[] = {"ONLINE", "CLEARDRIVEOWNER", "SERIAL"};

static MmsRc completeDrive(Drive& drive, const char*&)
{
    static constexpr std::uint32_t fileModel = 999;
    drive.deviceType = static_cast<std::uint32_t>(DeviceType::file);
    drive.model = fileModel;
    return mmsOk;
}

static MmsRc mountVolume(const Library&, MmsMount& mount, MmsDrive& drive) { return drive.acquire(mount); }

static void dismountVolume(MmsDrive& drive, const std::string& volume)
{
    if (!fileExists(volume)) outMsgf(FILE_VOLUME_MISSING, volume, drive.definition().library);
    drive.tell(DriveState::empty, {});
}

const MmsTypeRow mmsFileType{.type = LibraryType::file,
                             .name = "FILE",
                             .least = 4,
                             .isBuilt = true,
                             .libraryKeywords = libraryKeywords,
                             .driveKeywords = driveKeywords,
                             .completeDrive = completeDrive,
                             .mount = mountVolume,
                             .dismount = dismountVolume};
