// Device classes and streams without a database, for the start modes that make one.
#include "start/volumeinput.h"

#include "admin/storage/devconfig.h"
#include "messages/log.h"
#include "output/outmsg.h"

bool findDevClass(const std::string& name)
{
    if (pvrFindDevClass(name)) return true;
    if (ssReadDevConfig(name)) return false;
    if (pvrFindDevClass(name)) return true;
    outMsgf(IC_DEVCLASS_NOT_DEFINED);
    return false;
}

bool VolumeInput::read(std::span<std::byte> data)
{
    const SsRc rc = stream.read(data);
    if (rc == ssPastEnd) outMsgf(IC_OUT_OF_REQ_VOLUMES);
    return rc == ssOk;
}
