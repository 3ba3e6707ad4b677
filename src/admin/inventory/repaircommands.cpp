// REPAIR BACKDEAC: when old backup versions were deactivated, node by node. Whoever repeats it finds less to do.
#include "admin/admchange.h"
#include "admin/admnames.h"
#include "command/admnode.h"
#include "inventory/imbackdates.h"
#include "kernel/process.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "output/stream.h"

namespace
{
enum class RepairWay { all, showNodes };

struct DateRepair { // the process outlives the command, unless that waits
    std::string command{};
    std::vector<std::string> nodes{};
    bool fixes = false;
    outStreamDesc* out = nullptr;

    bool run(procStatus& status) const;
};
} // namespace

bool DateRepair::run(procStatus& status) const
{
    bool isDone = true;
    for (const std::string& node : nodes) {
        ImDateCounts counts;
        const ImRc rc = imCheckBackupDates(admGetNodeId(node).value_or(0), fixes, status, counts);
        outPrintf(out, "%s: node %s has %u old versions. %u of them had a wrong date%s~", command.c_str(), node.c_str(),
                  counts.versions, counts.wrong, fixes ? ", which is corrected." : ".");
        if (rc == imCancelled) return false;
        if (rc) outPrintf(out, "%s: node %s could not be examined to its end: %d.~", command.c_str(), node.c_str(), rc);
        isDone = isDone && !rc;
    }
    return isDone;
}

static AdmRc repairDates(admCmdDesc& cmd)
{
    DateRepair repair{.command = cmd.name};
    std::vector<std::string> items;
    RepairWay way = RepairWay::all;
    bool waits = false;
    if (const AdmRc rc =
            admOperands(cmd, 1,
                        {aPatternList(items),
                         aWord<RepairWay>(way, {{"FORCE", 1, RepairWay::all}, {"SHOWNODES", 2, RepairWay::showNodes}})},
                        {{"WAIT", 1, aYesNo(waits)}, {"FIX", 3, aYesNo(repair.fixes)}}))
        return rc;
    if (const AdmRc rc = admFindNodes(cmd, items, repair.nodes)) return rc;
    if (way == RepairWay::showNodes) {
        for (const std::string& node : repair.nodes) outPrintf(cmd.out, "%s~", node.c_str());
        return RC_OK;
    }
    if (procIsRunning(cmd.name)) return admRefuse(cmd, RC_NOLOCK, ADM_CMD_LOCK_CONFLICT);
    repair.out = waits ? cmd.out : nullptr;
    const auto isDone = std::make_shared<bool>(true);
    const auto work = [repair, isDone](procStatus& status) { return *isDone = repair.run(status); };
    if (procBeginProcess(cmd.name, std::make_shared<procStatus>(), work, nullptr, repair.out))
        return admRefuse(cmd, RC_NOTHREAD, ADM_NO_THREAD);
    return !waits || *isDone ? RC_OK : RC_ERROR;
}

static constexpr AdmCommandRow rows[] = {{"REPAIR BACKDEAC", repairDates}};
static const bool areRegistered = (admRegisterCommands(rows), true);
