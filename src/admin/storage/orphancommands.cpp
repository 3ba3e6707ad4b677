// REPAIR ORPHANS, a command for support: lists or deletes stored copies that no object refers to.
#include "admin/storage/storagecommands.h"
#include "bitfile/bforphans.h"
#include "inventory/imids.h"
#include "messages/command.h"
#include "output/format.h"
#include "output/stream.h"
#include "platform/mutex.h"
#include "process/process.h"

namespace
{
class OrphanRepair final : public ProcStatus
{
public:
    explicit OrphanRepair(bool repairs)
    {
        search.repairs = repairs;
        search.mustEnd = [this] { return isCancelled(); };
    }
    std::string text() override { return "Copies without an owner: " + std::to_string(search.removed) + "."; }
    bool run();

private:
    BfOrphanSearch search;
};
} // namespace
static constexpr const char* processName = "REPAIR ORPHANS";

bool OrphanRepair::run()
{
    outPrintf(nullptr, "Repair Orphans began at %s.~", dateTimeStr(localDate()).c_str());
    const BfRc rc = bfRepairOrphans(search);
    const std::string now = dateTimeStr(localDate());
    if (rc == bfCancelled) outPrintf(nullptr, "Repair Orphans cancelled at %s.~", now.c_str());
    if (rc && rc != bfCancelled) outPrintf(nullptr, "Repair Orphans aborting due to error %d.~", rc);
    outPrintf(nullptr, "Repair Orphans exit at %s, %u rows %s.~", now.c_str(), search.removed.load(),
              search.repairs ? "deleted" : "to be deleted");
    return rc == bfOk;
}

// ---- The command ---------------------------------------------------------------------------------------------------

static AdmRc begin(const AdmCmdDesc& cmd, bool repairs)
{
    const auto repair = std::make_shared<OrphanRepair>(repairs);
    const auto work = [repair](ProcStatus&) { return repair->run(); };
    ProcessNumber process = 0;
    const ProcRc rc = procBeginProcess(processName, repair, work, &process);
    return admReplyProcess(cmd, rc, process);
}

static AdmRc end(const AdmCmdDesc& cmd)
{
    bool isRunning = false;
    for (ProcInfo process; procNextInfo(process.number + 1, process);)
        if (process.name == processName && procCancelProcess(process.number) == procOk) isRunning = true;
    outPrintf(cmd.out, isRunning ? "Repair Orphans requested to cancel.~" : "Repair Orphans not running.~");
    return RC_OK;
}

static AdmRc reset(const AdmCmdDesc& cmd)
{
    std::uint64_t last = 0;
    if (const BfRc rc = bfResetOrphans(last)) return admBitfileReply(cmd, rc);
    outPrintf(cmd.out, "Repair Orphans: Resetting restart from %s to 0.0.~", smFormatId(last).c_str());
    return RC_OK;
}

static AdmRc repairOrphans(AdmCmdDesc& cmd)
{
    enum class Action { repair, scan, reset, end } action{};
    if (!admIsService(cmd)) return admRefuse(cmd, RC_UNKNOWN, ADM_UNKNOWN_CMD);
    if (const AdmRc rc = admOperands(cmd, 1,
                                     {aWord<Action>(action, {{"REPAIR", 6, Action::repair},
                                                             {"SCAN", 4, Action::scan},
                                                             {"RESET", 5, Action::reset},
                                                             {"END", 3, Action::end}})}))
        return rc;
    static PkMutex mutex("repair of orphans");
    const Locked lock(mutex);
    if (action == Action::end) return end(cmd);
    if (procIsRunning(processName)) {
        outPrintf(cmd.out, "Repair Orphans already in progress.~");
        return action == Action::reset ? RC_ERROR : RC_OK;
    }
    return action == Action::reset ? reset(cmd) : begin(cmd, action == Action::repair);
}

static const AdmCommands commands{{"REPAIR ORPHANS", repairOrphans}};
