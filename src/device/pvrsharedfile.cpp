// FILE volumes in a library of another server, which makes and deletes the files.
#include "device/mms/mms.h"
#include "device/pvrfile.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/file.h"

// Opens only existing files.
static PvrRc openVolume(const DevClass&, const PvrRequest& request, std::unique_ptr<PvrVolume>& volume)
{
    PvrRequest existing = request;
    if (request.mode == PvrMode::writeEmpty) existing.mode = PvrMode::write;
    return pvrOpenFile(existing, {request.device, pvrFileType.name}, volume);
}

// The volume's label is the file's name without the directory.
static PvrRc readLabel(const std::string& path, std::string& label)
{
    File file;
    const int error = file.open(path, fileRead);
    label = path.substr(path.rfind('/') + 1);
    if (error) outMsgf(PVR_FILE_OPEN_FAILURE, fileErrorText(error), label, path);
    return error ? pvrFailed : pvrOk;
}

// Refuses to define a volume: the other server makes all volumes of its library.
static PvrRc measure(const DevClass&, const std::string&, std::uint64_t&) { return pvrFailed; }

static void removeVolume(const DevClass& devClass, const std::string& name, bool)
{
    mmsDeleteVolume(devClass.library, name);
}

static std::string fullName(const DevClass&, const std::string& name) { return name; }

const PvrTypeRow pvrSharedFileType{.type = DeviceType::file,
                                   .name = "FILE",
                                   .attributes = pvrFileAttributes,
                                   .open = openVolume,
                                   .makeScratch = pvrMountScratch,
                                   .measure = measure,
                                   .remove = removeVolume,
                                   .fullName = fullName,
                                   .move = pvrMoveInFile,
                                   .readLabel = readLabel,
                                   .blocksBefore = pvrBlocksInFile};
