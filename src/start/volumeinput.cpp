/*
 * Finds a device class for a start mode among those already defined, or else by reading the device
 * configuration and looking again. Finding one that is a server or has a shared library also
 * initializes sessions. Reads pass straight to the stream, and running past its end becomes a
 * message about missing volumes.
 */
#include "start/volumeinput.h"

#include <utility>

#include "admin/deviceconfig/devconfig.h"
#include "device/mms/mms.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "session/methods/tcp.h"
#include "session/session.h"

// Whether another server has the volumes or manages their library.
static bool needsSessions(const DevClass& devClass)
{
    const LibraryPointer library = mmsFindLibDesc(devClass.library);
    return devClass.type == DeviceType::server || (library && library->type == LibraryType::shared);
}

static bool prepare(const DevClassPointer& devClass)
{
    static bool hasSessions = false;
    // The exchange comes last, so a class that needs no sessions leaves the flag unset for a later
    // one.
    if (devClass && needsSessions(*devClass) && !std::exchange(hasSessions, true)) {
        (void)smInit(true);
        if (!smIsCommMethodRegistered(commTcp)) (void)smRegisterCommMethod(commTcp, tcpOpen);
    }
    return devClass != nullptr;
}

bool findDevClass(const std::string& name)
{
    if (prepare(pvrFindDevClass(name))) return true;
    if (ssReadDevConfig(name)) return false;
    if (prepare(pvrFindDevClass(name))) return true;
    outMsgf(IC_DEVCLASS_NOT_DEFINED);
    return false;
}

static bool tell(SsRc rc)
{
    if (rc == ssPastEnd) outMsgf(IC_OUT_OF_REQ_VOLUMES);
    return rc == ssOk;
}

bool VolumeInput::read(std::span<std::byte> data) { return tell(stream.read(data)); }

bool VolumeInput::look(std::size_t size, const Use& use) { return tell(stream.look(size, use)); }
