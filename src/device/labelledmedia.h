// The common part of tapes and disks in drives. `Loaded` is a LoadedTape or a LoadedDisk.
#pragma once

#include "device/bydevice.h"
#include "device/mms/mms.h"
#include "device/mms/mmsvolumes.h"
#include "device/pvr.h"
#include "device/pvrblock.h"
#include "kernel/strings.h"
#include "messages/device.h"
#include "output/outmsg.h"

struct TapeType;
// Makes the rows of device types whose media the server labels. `complete` adds what is special to tapes or disks.
std::vector<PvrTypeRow> pvrLabelledMedia(std::span<const TapeType> types, void (*complete)(PvrTypeRow& row));

bool pvrFitsLabel(const std::string& name); // whether a label has room for the name; false after a message
template <typename Loaded> PvrRc pvrReadLabel(const std::string& device, std::string& label)
{
    const std::shared_ptr<Loaded> medium = Loaded::all().in(device);
    const Locked lock(medium->mutex);
    const PvrRc rc = medium->look();
    label = rc ? "" : strUpper(medium->name());
    return rc;
}

template <typename Loaded> bool pvrFits(const DevClass& devClass, const std::string& device)
{
    const std::shared_ptr<Loaded> medium = Loaded::all().in(device);
    const Locked lock(medium->mutex);
    const PvrRc rc = medium->look();
    const bool isThere = !rc || rc == pvrBlank || rc == pvrWrongBlock;
    return isThere && medium->medium().isWorm == devClass.isWorm;
}

// Whose data begin with this block. `own`: this server's installation id. What it has written after the backup from
// which its database was restored is not its own any more.
PvrHolds pvrOwnerOf(const PvrBlock& first, std::uint32_t own);
// Whether a medium can be used as new.
inline bool pvrIsFree(PvrHolds holds)
{
    return holds == PvrHolds::nothing || (holds == PvrHolds::ownData && mmsKnowsVolumes());
}
template <typename Loaded, PvrHolds (*whatIsOn)(Loaded&)> PvrHolds pvrWhatIsIn(const std::string& device)
{
    const std::shared_ptr<Loaded> medium = Loaded::all().in(device);
    const Locked lock(medium->mutex);
    const PvrHolds holds = medium->look() == pvrOk ? whatIsOn(*medium) : PvrHolds::unknown;
    return holds != PvrHolds::nothing && medium->medium().isWorm ? PvrHolds::unknown : holds; // it cannot be removed
}
// Checks that the request may write the medium from its beginning. Errors are reported.
[[nodiscard]] inline PvrRc pvrMayOverwrite(PvrHolds holds, const PvrRequest& request, const char* typeName)
{
    if (holds == PvrHolds::unknown && request.drive && !request.drive->works()) return pvrUnreachable;
    if (holds == PvrHolds::nothing || (holds != PvrHolds::othersData && !request.mustBeBlank)) return pvrOk;
    outMsgf(PVR_OTHERS_DATA, typeName, request.name);
    return pvrNoVolume;
}

// Checks that the medium can be used for the request. Errors are reported.
template <typename Medium>
PvrRc pvrCheckMedium(const Medium& medium, const DevClass& devClass, const PvrRequest& request, const char* typeName)
{
    if (request.mode == PvrMode::read) return pvrOk;
    if (medium.isWorm != devClass.isWorm) {
        outMsgf(PVR_MEDIA_DEVTYPE_INCOMPATIBLE, request.name, devClass.name, devClass.library);
        return pvrNoVolume;
    }
    if (!medium.isProtected) return pvrOk;
    outMsgf(PVR_WRITE_PROTECT_ERROR, typeName, request.name);
    return pvrIoError;
}
