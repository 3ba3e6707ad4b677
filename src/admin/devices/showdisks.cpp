// SHOW FIXWORMLABELS writes missing labels on optical disks. SHOW FIXOPTICALINFO corrects their formats in the tables.
#include <map>

#include "command/operands.h"
#include "device/mms/scsi/scsidisks.h"
#include "device/tapetypes.h"
#include "output/stream.h"
#include "storage/sequential/as.h"

static AdmRc fixLabels(AdmCmdDesc& cmd)
{
    std::string library;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(library)})) return rc;
    scsiFixWormLabels(cmd.out, library);
    return RC_OK;
}

static AdmRc fixFormats(AdmCmdDesc& cmd)
{
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(name)})) return rc;
    const DevClassPointer devClass = pvrFindDevClass(name);
    std::vector<AsVolumeContent> contents;
    if (!devClass || !isOpticalType(devClass->type) || asListContents(devClass->id, contents) != ssOk) {
        outPrintf(cmd.out, "Unable to obtain attributes for device class %s.~", name.c_str());
        return RC_ERROR;
    }
    std::map<std::string, std::uint32_t> ids;
    std::vector<std::string> volumes;
    for (const AsVolumeContent& one : contents) {
        ids[one.name] = one.id;
        volumes.push_back(one.name);
    }
    scsiFixOpticalInfo(cmd.out, devClass->library, volumes, [&](const std::string& volume, std::uint32_t format) {
        if (asCorrectFormat(ids[volume], format))
            outPrintf(cmd.out, "Changing to %.8X for volume %s.~", format, volume.c_str());
    });
    return RC_OK;
}

static const AdmCommands commands{{"SHOW FIXWORMLABELS", fixLabels}, {"SHOW FIXOPTICALINFO", fixFormats}};
