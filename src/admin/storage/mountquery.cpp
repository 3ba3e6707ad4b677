// QUERY MOUNT and DISMOUNT VOLUME.
#include "admin/admnames.h"
#include "admin/storage/storagecommands.h"
#include "device/pvr.h"
#include "messages/device.h"

static void tell(outStreamDesc* out, const PvrMount& mount)
{
    if (mount.volume.empty()) return outTextf(out, OPER_MP_RESERVED, mount.devClass->name);
    const PvrTypeRow* const type = pvrTypeOf(*mount.devClass);
    outTextf(out, OPER_MOUNTED_IN_USE, type ? type->name : "?", mount.volume,
             mount.mode == PvrMode::read ? "R/O" : "R/W");
}

static AdmRc queryMount(admCmdDesc& cmd)
{
    std::string name = "*";
    if (const AdmRc rc = admOperands(cmd, 0, {aText(name, SIZE_MAX)})) return rc;
    const VolumeNames names(name);
    int count = 0;
    for (const PvrMount& mount : pvrListMounts()) {
        if (name != "*" && !names.fits(mount.volume)) continue;
        tell(cmd.out, mount);
        count++;
    }
    if (count == 0) return admNothingFits(cmd);
    outTextf(cmd.out, OPER_NUM_VOLS_MOUNTED, count);
    return RC_OK;
}

// No device type here keeps a volume mounted that nobody uses, so there is none that could be taken out.
static AdmRc dismountVolume(admCmdDesc& cmd)
{
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(name, SIZE_MAX)})) return rc;
    const VolumeNames names(name);
    for (const PvrMount& mount : pvrListMounts())
        if (names.fits(mount.volume)) return admRefuse(cmd, RC_NOTFOUND, OPER_VOLUME_NOT_IDLE, mount.volume);
    return admRefuse(cmd, RC_NOTFOUND, OPER_VOLUME_NOT_FOUND, name);
}

static constexpr AdmCommandRow rows[] = {{"QUERY MOUNT", queryMount}, {"DISMOUNT VOLUME", dismountVolume}};
static const bool areRegistered = (admRegisterCommands(rows), true);
