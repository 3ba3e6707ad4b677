// RECREATE BITVECTORS: makes a new map of free blocks for each disk volume that has lost its map.
#include "admin/storage/storagecommands.h"
#include "output/outmsg.h"
#include "process/process.h"
#include "storage/disk/ds.h"

namespace
{
// The background process behind RECREATE BITVECTORS. recreateMaps collects the disk volumes and
// starts the process, run() works through them, and text() builds the progress line from the
// counters that run() raises.
class MapRepair final : public ProcStatus
{
public:
    std::string text() override
    {
        return "Recreate bitvectors in progress.  " + std::to_string(checked) + " bit vectors checked, " +
               std::to_string(items) + " bit vectors fixed.";
    }
    bool run(const std::vector<PoolVolume>& volumes);

private:
    // Atomic, so text() can read it while run() is still counting.
    std::atomic<std::uint32_t> checked{0};
};
} // namespace

// A failure on one volume does not stop the others, but makes the result false; a cancel ends the
// loop at the next volume. Of five volumes, say one is gone, one fails and two of the rest lacked
// a map: checked is 4, items is 2 and the result is false.
bool MapRepair::run(const std::vector<PoolVolume>& volumes)
{
    bool isDone = true;
    for (const PoolVolume& volume : volumes) {
        if (isCancelled()) return false;
        bool isMissing = false;
        const SsRc rc = dsRecreateMap(volume.id, isMissing);
        // The volume no longer exists, which is neither a failure nor a check.
        if (rc == ssNoVol) continue;
        checked++;
        if (rc) outDiagf(HERE, "The free map of volume %s is not mended, result %d.", volume.name.c_str(), rc);
        if (rc) isDone = false;
        // Maps that were already present count as checked but not as fixed.
        if (!rc && isMissing) items++;
    }
    return isDone;
}

static AdmRc recreateMaps(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    std::vector<PoolVolume> volumes;
    {
        // The inner block ends the transaction before the process starts; the process works on the
        // copied list.
        TbRc rc;
        TmTxn txn(HERE);
        for (const PoolVolume& volume : poolVolumes.scan(txn, rc))
            if (volume.strategy == Strategy::disk) volumes.push_back(volume);
        if (rc) return admReply(cmd, admAnswerOfTable(rc));
    }
    const auto repair = std::make_shared<MapRepair>();
    repair->countsItems = true;
    // The work owns the volume list and a share of the repair object, so both live on after this
    // command has returned.
    const auto work = [repair, volumes = std::move(volumes)](ProcStatus&) { return repair->run(volumes); };
    ProcessNumber number = 0;
    const ProcRc failed = procBeginProcess("RECREATE BITVECTORS", repair, work, &number);
    // The process number is printed only after a successful start.
    if (const AdmRc rc = admReplyProcess(cmd, failed)) return rc;
    outPrintf(cmd.out, "%s: Recreate Bitvectors started as process %u.~", cmd.name.c_str(), number);
    return RC_OK;
}

static const AdmCommands commands{{"RECREATE BITVECTORS", recreateMaps}};
