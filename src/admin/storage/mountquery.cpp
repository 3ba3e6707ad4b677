// QUERY MOUNT.
#include "admin/admnames.h"
#include "admin/admoperand.h"
#include "admin/admquery.h"
#include "device/pvr.h"
#include "kernel/pattern.h"
#include "messages/device.h"
#include "output/outmsg.h"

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
    const std::string pattern = EncodePattern(name);
    int count = 0;
    for (const PvrMount& mount : pvrListMounts()) {
        if (name != "*" && !MatchPattern(mount.volume, pattern)) continue;
        tell(cmd.out, mount);
        count++;
    }
    if (count == 0) return admNothingFits(cmd);
    outTextf(cmd.out, OPER_NUM_VOLS_MOUNTED, count);
    return RC_OK;
}

static constexpr AdmCommandRow rows[] = {{"QUERY MOUNT", queryMount}};
static const bool areRegistered = (admRegisterCommands(rows), true);
