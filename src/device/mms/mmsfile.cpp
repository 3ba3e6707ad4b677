// FILE libraries. Each of their virtual drives allows one open volume.
#include "device/mms/mms_private.h"
#include "device/mms/mmsmounted.h"
#include "device/mms/mmsshared.h"
#include "device/pvr.h"
#include "device/pvrbegun.h"
#include "device/pvrlanfree.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/clock.h"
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

// Makes a volume for another server, in a directory that it knows, if there is one.
static MmsRc makeVolume(MmsMount& mount)
{
    DevClass devClass = *mount.devClass;
    std::erase_if(devClass.directories, [&mount](std::string directory) {
        return !pvrTestLanFreePath(mount.client, *mount.devClass, &(directory += '/'));
    });
    if (devClass.directories.empty()) devClass.directories = mount.devClass->directories;
    const auto seed = static_cast<std::uint32_t>(clockSeconds());
    std::string name;
    PvrBegun begun;
    if (pvrFileType.makeScratch(devClass, seed, mmsEndingOf(mount.lastUse), name, begun) != pvrOk) return mmsFailed;
    if (mmsAcquireSharedLibVol(devClass.library, name, mount.owner) != mmsOk) {
        pvrFileType.remove(devClass, name, true);
        return mmsFailed;
    }
    mount.volume = name;
    return mmsOk;
}

static MmsRc mountVolume(const Library&, MmsMount& mount, MmsDrive& drive)
{
    if (const MmsRc rc = drive.acquire(mount)) return rc;
    const MmsRc rc = mount.volume.empty() ? makeVolume(mount) : mmsOk;
    if (rc) drive.release();
    return rc;
}

static void deleteVolume(const std::string& library, const std::string& volume)
{
    (void)mmsDismountIdleVolume(library, volume);
    pvrFileType.remove({}, volume, true);
}

static void dismountVolume(MmsDrive& drive, const std::string& volume)
{
    if (!fileExists(volume)) outMsgf(FILE_VOLUME_MISSING, volume, drive.definition().library);
    drive.tell(DriveState::empty, {});
}

const MmsTypeRow mmsFileType{.type = LibraryType::file,
                             .name = "FILE",
                             .least = 4,
                             .libraryKeywords = libraryKeywords,
                             .driveKeywords = driveKeywords,
                             .completeDrive = completeDrive,
                             .mount = mountVolume,
                             .dismount = dismountVolume,
                             .deleteVolume = deleteVolume};
