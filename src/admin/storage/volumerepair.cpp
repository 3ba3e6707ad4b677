// REPAIR STGVOLS and REPAIR VOLSEG free the space on volumes that belongs to no file.
#include "admin/storage/storagecommands.h"
#include "bitfile/bfaudit.h"
#include "command/names.h"
#include "messages/storage.h"
#include "output/outmsg.h"
#include "process/process.h"

// ---- Progress ------------------------------------------------------------------------------------------------------

namespace
{
struct RepairState {
    std::string key = "SSGAKEY_REPAIR_STGVOL"; // fixed
    std::uint32_t highestVolume = 0;
    std::uint32_t last = 0; // the last volume tried
};
} // namespace
static const Table<RepairState> repairStates{
    "SS.Globals",
    1,
    {&RepairState::key, &RepairState::highestVolume, &RepairState::last, nullptr, nullptr, nullptr, nullptr, nullptr}};

static int keepState(const RepairState& state)
{
    TmTxn txn(HERE);
    const TbRc failed = repairStates.remove(txn, state);
    if (failed && failed != tbNotFound) return failed;
    if (const TbRc rc = repairStates.insert(txn, state)) return rc;
    return txn.end();
}

static int dropState()
{
    TmTxn txn(HERE);
    const TbRc rc = repairStates.remove(txn, {});
    return rc ? rc : static_cast<int>(txn.end());
}

// ---- The process ---------------------------------------------------------------------------------------------------

namespace
{
class VolumeRepair final : public ProcStatus
{
public:
    VolumeRepair(std::vector<PoolVolume> volumes, bool isOfAll) : volumes(std::move(volumes)), isOfAll(isOfAll) {}
    std::string text() override;
    bool run();

    const std::vector<PoolVolume> volumes; // in the order of their ids
    const bool isOfAll;

private:
    void repair(const PoolVolume& volume);
    unsigned total() const { return static_cast<unsigned>(volumes.size()); }

    std::atomic<std::uint32_t> done{0}, repaired{0}, failed{0};
};
} // namespace

std::string VolumeRepair::text()
{
    const std::size_t now = std::min<std::size_t>(done + failed, volumes.size() - 1);
    std::string text =
        outGetMsgText(REPAIRSTGVOL_STATUS, volumes[now].name, done.load(), total(), repaired.load(), failed.load());
    return isCancelled() ? text + " " + outGetMsgText(REPAIRSTGVOL_CANCEL_PENDING) : text;
}

void VolumeRepair::repair(const PoolVolume& volume)
{
    std::uint32_t removed = 0;
    const SsLease lease(volume.id, VolumeWork::audit);
    const BfRc rc = lease ? bfRepairVolume(volume, removed) : bfLockConflict;
    if (rc) {
        failed++;
        return outMsgf(rc == bfLockConflict ? SS_REPAIR_ORPHANSEG_RETRY : REPAIRSTGVOL_VOL_FAILED, volume.name);
    }
    done++;
    if (removed) repaired++;
    outMsgf(removed ? REPAIRSTGVOL_VOL_REPAIRED : REPAIRSTGVOL_VOL_DONE, volume.name);
}

bool VolumeRepair::run()
{
    const auto process = static_cast<int>(pkGetThreadContext().process);
    outMsgf(REPAIRSTGVOL_PROC_STARTED, process, total());
    for (const PoolVolume& volume : volumes) {
        if (isCancelled()) {
            outMsgf(REPAIRSTGVOL_PROC_ENDED_WITH_WARNING, process, done.load(), total(), repaired.load());
            return false;
        }
        repair(volume);
        if (isOfAll && keepState({.highestVolume = volumes.back().id, .last = volume.id}))
            outDiagf(HERE, "The next repair will not know that it can begin behind volume %s.", volume.name.c_str());
    }
    if (isOfAll) (void)dropState();
    if (failed)
        outMsgf(REPAIRSTGVOL_PROC_ENDED_WITH_FAILURES, process, done.load(), total(), repaired.load(), failed.load());
    else
        outMsgf(REPAIRSTGVOL_PROC_ENDED, process, done.load(), total(), repaired.load());
    return !failed;
}

// ---- The command ---------------------------------------------------------------------------------------------------

static AdmRc reset(const AdmCmdDesc& cmd)
{
    const int rc = dropState();
    outTextLogf(cmd.out, rc ? REPAIRSTGVOL_RESET_ERROR : REPAIRSTGVOL_RESET);
    return rc && rc != tbNotFound ? admReply(cmd, admInternal) : RC_OK;
}

static AdmRc findAll(const AdmCmdDesc& cmd, std::vector<PoolVolume>& volumes)
{
    RepairState state;
    TmTxn txn(HERE);
    TbRc rc = repairStates.fetch(txn, state);
    if (rc && rc != tbNotFound) return admReply(cmd, admAnswerOfTable(rc));
    for (const PoolVolume& volume : poolVolumes.scan(txn, rc)) volumes.push_back(volume);
    std::sort(volumes.begin(), volumes.end(), [](const auto& one, const auto& next) { return one.id < next.id; });
    const auto next =
        std::find_if(volumes.begin(), volumes.end(), [&](const PoolVolume& volume) { return volume.id > state.last; });
    if (next != volumes.end()) volumes.erase(volumes.begin(), next);
    return admReply(cmd, admAnswerOfTable(rc));
}

static AdmRc repairVolumes(AdmCmdDesc& cmd)
{
    static constexpr const char* process = "REPAIR STGVOL";
    std::string name;
    bool resets = false;
    std::vector<PoolVolume> volumes(1);
    if (const AdmRc rc =
            admOperands(cmd, 0, {}, {{"VOLNAME", aText(name, ssLongestVolName)}, {"RESET", aYesNo(resets)}}))
        return rc;
    if (procIsRunning(process)) {
        outPrintf(cmd.out, "%s: storage volumes are already being repaired.~", cmd.name.c_str());
        return RC_INUSE;
    }
    if (resets) return reset(cmd);
    if (name.empty()) {
        volumes.clear();
        if (const AdmRc rc = findAll(cmd, volumes)) return rc;
    } else {
        TmTxn txn(HERE);
        if (const AdmRc rc = ssFindVolume(cmd, txn, name, volumes.front())) return rc;
    }
    if (volumes.empty()) return admNothingFits(cmd);
    const auto repair = std::make_shared<VolumeRepair>(std::move(volumes), name.empty());
    const auto work = [repair](ProcStatus&) { return repair->run(); };
    ProcessNumber number = 0;
    const ProcRc rc = procBeginProcess(process, repair, work, &number);
    return admReplyProcess(cmd, rc, number);
}

// ---- REPAIR VOLSEG -------------------------------------------------------------------------------------------------

static AdmRc repairSegments(AdmCmdDesc& cmd)
{
    std::string name;
    PoolVolume volume;
    std::uint32_t removed = 0;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(name, ssLongestVolName)})) return rc;
    if (const AdmRc rc = ssFindVolume(cmd, TmTxn(HERE), name, volume)) return rc;
    const bool isSequential = volume.strategy == Strategy::sequential;
    const SsLease lease(volume.id, VolumeWork::audit);
    if (isSequential) outTextf(cmd.out, SS_REPAIR_ORPHANSEG_ATTEMPT, volume.name);
    if (!lease) return admTell(cmd, RC_OK, SS_REPAIR_ORPHANSEG_RETRY, volume.name);
    if (!isSequential || bfRepairVolume(volume, removed) != bfOk)
        return admTell(cmd, RC_ERROR, SS_REPAIR_ORPHANSEG_FAILURE, volume.name);
    return admTell(cmd, RC_OK, removed ? SS_REPAIR_ORPHANSEG_SUCCESS : SS_REPAIR_ORPHANSEG_NOTPOSSIBLE, volume.name);
}

static const AdmCommands commands{{"REPAIR STGVOLS", repairVolumes}, {"REPAIR VOLSEG", repairSegments}};
