// Deletes expired database backups and recovery plans from the volume history, all in one transaction.
#include "inventory/imexpirehistory.h"

#include <set>

#include "accounts/drmsettings.h"
#include "db/icvolhist.h"
#include "device/pvrclass.h" // the volumes' device classes
#include "inventory/im_private.h"
#include "kernel/pkthread.h"
#include "messages/drm.h"
#include "messages/inventory.h"
#include "output/outmsg.h"
#include "process/process.h"
#include "storage/sequential/assdstream.h" // to release the volumes

// A volume's series, which is kept or deleted as a whole.
static std::pair<VolHistType, std::uint64_t> seriesOf(const VolHistRow& entry)
{
    // A plan's own time is its series, so plans with different times are kept or deleted
    // separately.
    if (icIsRecoveryPlan(entry.type)) return {entry.type, entry.time};
    // Backups other than snapshots are filed under backupFull: those with series number 7 form one
    // series, while snapshot 7 is another.
    return {entry.type == VolHistType::dbSnapshot ? entry.type : VolHistType::backupFull, entry.series};
}

// Finds the volumes of old series. Only key columns are filled in.
static TbRc findOld(TmTxnDesc* txn, const DrmSettings& settings, Date now, std::vector<VolHistRow>& found,
                    std::uint32_t& examined)
{
    // Complete only after the whole scan, so the choice of what to keep needs a second loop.
    IcNewestBackups newest;
    TbRc rc;
    TableScan<VolHistRow> entries = volumeHistory.scan(txn, rc);
    // One bit for each key column: 3 key columns would give (1 << 3) - 1 = 7.
    entries.readOnly((1u << volumeHistory.counts.keyColumns) - 1);
    for (const VolHistRow& entry : entries) {
        newest.add(entry);
        if (icIsDatabaseBackup(entry.type) || icIsRecoveryPlan(entry.type)) found.push_back(entry);
    }
    std::set<std::pair<VolHistType, std::uint64_t>> kept;
    for (const VolHistRow& entry : found) {
        const std::uint32_t days = icIsRecoveryPlan(entry.type) ? settings.planDays : settings.dbBackupDays;
        // One volume that is kept keeps its whole series. With 5 days, a volume of the 10th is
        // kept up to and including the 15th; if its series also has a volume of the 12th, both
        // stay until the 17th.
        if (newest.hold(entry) || addDays(timeToDate(entry.time), static_cast<int>(days)) >= now)
            kept.insert(seriesOf(entry));
    }
    examined = static_cast<std::uint32_t>(found.size());
    std::erase_if(found, [&](const VolHistRow& entry) { return kept.contains(seriesOf(entry)); });
    return rc;
}

static bool isOnServer(const VolHistRow& entry, OutStreamDesc* out, std::uint32_t& errors)
{
    // An undefined class gives a message and counts as an error; a class of another type is passed
    // over silently. In both cases the volume's row stays.
    const DevClassPointer devClass = pvrFindDevClass(entry.deviceClass);
    if (devClass) return devClass->type == DeviceType::server;
    outTextLogf(out, DRM_ORM_CLASSNAME_NOT_DEFINED, "EXPIRE INVENTORY", entry.deviceClass, entry.volume);
    errors++;
    return false;
}

ImRc expireVolumeHistory(Date now, const ProcStatus& status, OutStreamDesc* out, ImHistoryCounts& counts)
{
    outTextLogf(out, IMEXP_DB_EXP_STARTED, pkGetThreadContext().process);
    TmTxn txn(HERE);
    DrmSettings settings;
    if (const TbRc rc = admReadDrmSettings(txn, settings)) return imTableRc(HERE, rc);
    if (icLockVolHist(txn) != lockGranted) return imLockConflict; // no backup can add its volumes meanwhile
    std::vector<VolHistRow> old;
    if (const TbRc rc = findOld(txn, settings, now, old, counts.examined)) return imTableRc(HERE, rc);
    std::uint32_t backups = 0, plans = 0;
    for (VolHistRow& entry : old) {
        if (status.isCancelled()) return imOk;
        // Fills in the columns that findOld left out, before the row is judged and removed.
        if (const TbRc rc = volumeHistory.fetch(txn, entry)) return imTableRc(HERE, rc);
        if (!isOnServer(entry, out, counts.errors)) continue;
        if (const TbRc rc = volumeHistory.remove(txn, entry)) return imTableRc(HERE, rc);
        if (asGiveUpSdVolume(txn, entry.deviceClass, entry.volume) != ssOk) return imNoMemory;
        (icIsRecoveryPlan(entry.type) ? plans : backups)++;
    }
    if (backups + plans == 0) return imOk;
    icNoteHistoryChange(txn);
    if (const ImRc rc = imCommit(HERE, txn)) return rc;
    // Set only after the commit, so a cancelled or failed run reports no deletions.
    counts.backups = backups;
    counts.plans = plans;
    return imOk;
}
