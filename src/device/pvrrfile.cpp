// REMOVABLEFILE volumes: each is a file on a removable medium. The medium's label names the volume and its file.
#include "db/db.h"
#include "device/labelledmedia.h"
#include "device/mms/mmsmounted.h"
#include "device/pvrfile.h"
#include "kernel/strings.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/file.h"
#include "platform/medium.h"

static constexpr const char* typeName = "REMOVABLEFILE";

static std::string pathOf(const std::string& device, const std::string& volume) { return device + "/" + volume; }

// Judges a file by its first block header, without changing it. A missing file, or one that the
// FILE type measures with pvrOk, counts as nothing.
static PvrHolds whatIsIn(const std::string& path)
{
    std::uint64_t bytes = 0;
    std::byte first[pvrBlockHeader] = {};
    std::size_t got = 0;
    PvrBlock header;
    File file;
    if (!fileExists(path) || pvrFileType.measure({}, path, bytes) == pvrOk) return PvrHolds::nothing;
    // Whatever cannot be opened, read or recognised counts as someone else's data, so doubt never
    // makes a file look empty.
    if (file.open(path, fileRead) || file.readAt(0, first, got) || !pvrReadBlock(first, header))
        return PvrHolds::othersData;
    return pvrOwnerOf(header, dbGetInstallId());
}

// Prepares the medium for a new volume.
static PvrRc empty(const DevClass& devClass, const PvrRequest& request, PvrFilePlace& place)
{
    // Asks before anything is deleted; a refusal leaves the old file as it was.
    if (const PvrRc rc = pvrMayOverwrite(whatIsIn(place.path), request, typeName)) return rc;
    if (const int error = fileRemove(place.path); error && error != ENOENT) {
        outMsgf(PVR_UNABLE_TO_OPEN_FILE_ON_DRIVE, request.device, place.path);
        return pvrNoVolume;
    }
    // Comes after the removal, so that the old file's space counts as free. The smaller limit
    // wins: with 700 MB free and a class capacity of 650 MB, the volume gets 650 MB.
    if (folderFreeBytes(request.device, place.capacity) == 0)
        place.capacity = std::min(place.capacity, devClass.capacity);
    return pvrOk;
}

static PvrRc openVolume(const DevClass& devClass, const PvrRequest& request, std::unique_ptr<PvrVolume>& volume)
{
    PvrFilePlace place{pathOf(request.device, request.name), typeName};
    // The server's id comes from the database, which may be missing when volumes are only read.
    if (request.mode != PvrMode::read) place.server = dbGetInstallId();
    // A request that discards goes straight to pvrOpenFile: no old file is removed, and none has
    // to exist.
    if (request.mode == PvrMode::writeEmpty && !request.discards) {
        if (const PvrRc rc = empty(devClass, request, place)) return rc;
    } else if (!request.discards && !fileExists(place.path)) {
        outMsgf(PVR_UNABLE_TO_FIND_REMOVABLE_FILE, request.device, place.path);
        return pvrNoVolume;
    }
    return pvrOpenFile(request, place, volume);
}

// Looks at no medium: whatever the name, the answer is the class's capacity along with
// pvrNoVolume.
static PvrRc measure(const DevClass& devClass, const std::string&, std::uint64_t& bytes)
{
    bytes = devClass.capacity;
    return pvrNoVolume;
}

// Labels are put in upper case as fullName() does with names, so that the two can be compared and
// lead to the same path. A medium without a label (ENODATA) gives pvrWrongBlock, any other failure
// pvrNoVolume.
static PvrRc readLabel(const std::string& device, std::string& label)
{
    const int error = mediumLabel(device, label);
    label = strUpper(label);
    return !error ? pvrOk : error == ENODATA ? pvrWrongBlock : pvrNoVolume;
}

// Deletes a scratch volume's file, if its medium is in a drive.
static void removeVolume(const DevClass& devClass, const std::string& name, bool isScratch)
{
    // A volume that is not scratch gets no device here, which keeps its file; the library is told
    // to delete the volume in either case.
    const std::string device = isScratch ? mmsDeviceOf(devClass.library, name) : std::string();
    std::string label;
    // The label is read again, since the drive must hold this very medium: if it says VOL2 while
    // VOL1 is to go, no file is touched.
    const bool isThere = !device.empty() && readLabel(device, label) == pvrOk && label == name;
    const int error = isThere ? fileRemove(pathOf(device, name)) : 0;
    if (error && error != ENOENT) outDiagf(HERE, "Error %d deleting the file of volume %s.", error, name.c_str());
    mmsDeleteVolume(devClass.library, name);
}

static PvrHolds whatIsInDrive(const std::string& device)
{
    std::string label;
    // The label gives the file's name, so without a readable one nothing can be said about the
    // contents.
    return readLabel(device, label) == pvrOk ? whatIsIn(pathOf(device, label)) : PvrHolds::unknown;
}

static std::string fullName(const DevClass&, const std::string& name) { return strUpper(name); }

// A folder is a drive, unless it stands for a device that has told its type.
static DeviceType identify(const std::string& device, const DeviceIdentity& found)
{
    return found.type == DeviceIdentity().type && folderExists(device) ? DeviceType::removableFile : DeviceType::none;
}

const PvrTypeRow pvrRemovableFileType{.type = DeviceType::removableFile,
                                      .name = typeName,
                                      .attributes = pvrFileAttributes,
                                      .open = openVolume,
                                      .makeScratch = pvrMountScratch,
                                      .measure = measure,
                                      .remove = removeVolume,
                                      .fullName = fullName,
                                      .move = pvrMoveInFile,
                                      .isMadeByWriting = true,
                                      .readLabel = readLabel,
                                      .identify = identify,
                                      .whatIsIn = whatIsInDrive,
                                      .blocksBefore = pvrBlocksInFile};
