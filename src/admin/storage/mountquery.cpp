// QUERY MOUNT and DISMOUNT VOLUME.
#include "admin/storage/storagecommands.h"
#include "command/admnames.h"
#include "device/mms/mmsmounted.h"
#include "device/pvr.h"
#include "device/pvrmanager.h"
#include "messages/device.h"

static void tell(outStreamDesc* out, Message<Text, Text, Text> state, const DevClass& devClass,
                 const std::string& volume, bool writes)
{
    const PvrTypeRow* const type = pvrTypeOf(devClass);
    outTextf(out, state, type ? type->name : "?", volume, writes ? "R/W" : "R/O");
}

static AdmRc queryMount(admCmdDesc& cmd)
{
    std::string name = "*";
    if (const AdmRc rc = admOperands(cmd, 0, {aText(name, SIZE_MAX)})) return rc;
    const VolumeNames names(name);
    int count = 0;
    const auto isWanted = [&](const std::string& volume) {
        const bool isOne = name == "*" || names.fits(volume);
        if (isOne) count++;
        return isOne;
    };
    for (const PvrMount& mount : pvrListMounts()) {
        const bool isIdle = mount.keeper && pvrUsesLibrary(*mount.devClass); // MmsListMounted() also lists it
        if (isIdle || !isWanted(mount.volume)) continue;
        if (mount.volume.empty())
            outTextf(cmd.out, OPER_MP_RESERVED, mount.devClass->name);
        else
            tell(cmd.out, OPER_MOUNTED_IN_USE, *mount.devClass, mount.volume, mount.mode != PvrMode::read);
    }
    for (const MmsMounted& one : MmsListMounted())
        if (one.isIdle && isWanted(one.volume)) tell(cmd.out, OPER_MOUNTED_IDLE, *one.devClass, one.volume, one.writes);
    for (const PvrLentVolume& one : pvrListLentVolumes())
        if (isWanted(one.volume))
            tell(cmd.out, one.isIdle ? OPER_MOUNTED_IDLE : OPER_MOUNTED_IN_USE, *one.devClass, one.volume, one.writes);
    if (count == 0) return admNothingFits(cmd);
    outTextf(cmd.out, OPER_NUM_VOLS_MOUNTED, count);
    return RC_OK;
}

static AdmRc dismountVolume(admCmdDesc& cmd)
{
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(name, SIZE_MAX)})) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthOperator)) return rc;
    const VolumeNames names(name);
    for (const MmsMounted& one : MmsListMounted()) {
        if (!one.isIdle || !names.fits(one.volume) || MmsDismountIdleVolume(one.devClass->library, one.volume))
            continue;
        outTextf(cmd.out, OPER_CMD_ACCEPTED);
        return RC_OK;
    }
    for (const PvrLentVolume& one : pvrListLentVolumes()) {
        if (!one.isIdle || !names.fits(one.volume) || pvrTakeBackVolume(one.devClass->library, one.volume)) continue;
        outTextf(cmd.out, OPER_CMD_ACCEPTED);
        return RC_OK;
    }
    for (const PvrMount& mount : pvrListMounts())
        if (names.fits(mount.volume)) return admRefuse(cmd, RC_NOTFOUND, OPER_VOLUME_NOT_IDLE, mount.volume);
    return admRefuse(cmd, RC_NOTFOUND, OPER_VOLUME_NOT_FOUND, name);
}

static constexpr AdmCommandRow rows[] = {{"QUERY MOUNT", queryMount}, {"DISMOUNT VOLUME", dismountVolume}};
static const bool areRegistered = (admRegisterCommands(rows), true);
