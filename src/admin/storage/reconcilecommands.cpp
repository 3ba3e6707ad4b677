// RECONCILE VOLUMES: compares the volumes that device classes of the type SERVER keep on other servers with what those
// servers have.
#include "admin/admnames.h"
#include "admin/storage/storagecommands.h"
#include "device/pvrclass.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "output/stream.h"

static AdmRc reconcileVolumes(admCmdDesc& cmd)
{
    static constexpr std::uint32_t onServers = 17; // fixed: stored
    std::string pattern = "*";
    bool fixes = false;
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(pattern)}, {{"FIX", 1, aYesNo(fixes)}})) return rc;
    if (pattern.size() > ssLongestName) return admRefuse(cmd, RC_SYNTAX, ADM_INV_DEVCLASS_NAME, pattern);
    const AdmNames wanted = admNames(pattern);
    for (const DevClassPointer& one : pvrAllDevClasses()) {
        if (static_cast<std::uint32_t>(one->type) != onServers || !wanted.fits(one->name)) continue;
        outPrintf(cmd.out, "%s: this server cannot use volumes on other servers, as device class %s needs them.~",
                  cmd.name.c_str(), one->name.c_str());
        return RC_NOTAVAILABLE;
    }
    outTextf(cmd.out, ADM_RECONCILE_NO_DEVCLASS_MATCH, cmd.name);
    return RC_NOTFOUND;
}

static constexpr AdmCommandRow rows[] = {{"RECONCILE VOLUMES", reconcileVolumes}};
static const bool areRegistered = (admRegisterCommands(rows), true);
