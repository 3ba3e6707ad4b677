/*
 * Removes old series of database backups from the volume history and gives up their volumes, if
 * these lie on device classes of type server. ExpireVolumeHistory locks the history, reads the
 * number of days from the settings, lets findOld choose the rows, and removes them in one
 * transaction. The lock comes before the scan, so the choice and the removal see the same history.
 */
#include "drm/drmexpire.h"

#include <algorithm>

#include "db/icvolhist.h"
#include "device/pvrclass.h"
#include "drm/drmsettings.h"
#include "kernel/pkthread.h"
#include "messages/inventory.h"
#include "output/outmsg.h"
#include "storage/sequential/assdstream.h"

// A row whose device class cannot be found counts as local, so it stays in the history.
static bool isElsewhere(const VolHistRow& entry)
{
    const DevClassPointer devClass = pvrFindDevClass(entry.deviceClass);
    return devClass && devClass->type == DeviceType::server;
}

static bool isBackup(const VolHistRow& entry)
{
    return entry.type == VolHistType::backupFull || entry.type == VolHistType::backupIncr ||
           entry.type == VolHistType::dbSnapshot;
}

// A series is as old as its last backup.
static int findOld(tmTxnDesc* txn, std::uint32_t days, std::vector<VolHistRow>& old)
{
    std::map<std::pair<bool, std::uint32_t>, std::vector<VolHistRow>> all; // by whether they are snapshots, and numbers
    std::map<bool, std::uint32_t> newest;
    int rc;
    for (const VolHistRow& entry : volumeHistory.scan(txn, rc)) { // in the order of their times
        if (!isBackup(entry)) continue;
        const bool isSnapshot = entry.type == VolHistType::dbSnapshot;
        all[{isSnapshot, entry.series}].push_back(entry);
        // The scan goes by time, so the last assignment leaves the newest series of each kind.
        newest[isSnapshot] = entry.series;
    }
    const Date now = LocalDate();
    for (const auto& [key, entries] : all)
        if (key.second != newest[key.first] && AddDays(TimeToDate(entries.back().time), static_cast<int>(days)) < now)
            std::copy_if(entries.begin(), entries.end(), std::back_inserter(old), isElsewhere);
    return rc;
}

int ExpireVolumeHistory(outStreamDesc* out, std::uint32_t& deleted)
{
    deleted = 0;
    tmTxn txn(HERE);
    if (!txn) return tbNoMemory;
    DrmSettings settings;
    std::vector<VolHistRow> old;
    int rc = icLockVolHist(txn);
    if (!rc) rc = drmReadSettings(txn, settings);
    if (!rc) rc = findOld(txn, settings.dbBackupDays, old);
    if (rc || old.empty()) return rc;
    outTextLogf(out, IMEXP_DB_EXP_STARTED, static_cast<int>(pkGetThreadContext().process));
    for (const VolHistRow& entry : old) {
        if (!rc) rc = volumeHistory.remove(txn, entry);
        if (!rc) rc = asGiveUpSdVolume(txn, entry.deviceClass, entry.volume);
    }
    if (rc) return rc;
    icNoteHistoryChange(txn);
    rc = txn.end();
    // Set only after the transaction has ended well, so a failure reports 0 volumes.
    if (!rc) deleted = static_cast<std::uint32_t>(old.size());
    return rc;
}
