/*
 * Keeps the volume history table and answers which volumes hold data, which backups exist and
 * which of them have to stay. New rows go through icInsertVolHist, which finds a free key and
 * requests new text files; icAddBackup builds one row per volume. Only icIsVolumeUsed takes the
 * history lock itself, so callers of the other functions lock first if they rely on entries or
 * change them. IcNewestBackups has to see all rows in add() before hold() can answer.
 */
#include "db/icvolhist.h"

#include <algorithm>

#include "db/icstream.h"
#include "kernel/options.h"
#include "messages/output.h"
#include "output/outmsg.h"

const Table<VolHistRow> volumeHistory{
    "Seq.Volume.History",
    7,
    {&VolHistRow::time, &VolHistRow::type, &VolHistRow::series, &VolHistRow::number, &VolHistRow::stream,
     &VolHistRow::sequence, &VolHistRow::unique, &VolHistRow::volume, &VolHistRow::deviceClass, &VolHistRow::command,
     &VolHistRow::location, &VolHistRow::mediaDate, &VolHistRow::mediaState, nullptr, nullptr}};

const char* icVolHistTypeName(VolHistType type)
{
    // Indexed by the stored number, so the order follows the enum: backupFull is 4 and gives the
    // fifth name. The reader of history files compares with the same names.
    static constexpr const char* names[] = {"DBDUMP",     "STGNEW",      "STGREUSE",  "STGDELETE",
                                            "BACKUPFULL", "BACKUPINCR",  "EXPORT",    "DBSNAPSHOT",
                                            "RPFILE",     "RPFSNAPSHOT", "BACKUPSET", "REMOTE"};
    const auto number = static_cast<std::size_t>(type);
    return number < std::size(names) ? names[number] : "<UNKNOWN>";
}

bool icHoldsData(VolHistType type)
{
    return type != VolHistType::stgNew && type != VolHistType::stgReuse && type != VolHistType::stgDelete;
}

VolHistType icVolHistTypeOf(IcBackupType type)
{
    return type == IcBackupType::full          ? VolHistType::backupFull
           : type == IcBackupType::incremental ? VolHistType::backupIncr
                                               : VolHistType::dbSnapshot;
}

int icCreateVolHistTable(TmTxnDesc* txn)
{
    const TbRc rc = tbCreate(txn, volumeHistory.name, volumeHistory.counts);
    if (rc == tbOk) return 0;
    outMsgf(DIAG_TB_CREATE, HERE, rc.code, volumeHistory.name);
    return -1;
}

TbRc icInsertVolHist(TmTxnDesc* txn, VolHistRow entry)
{
    // The row is a copy, so raising its number leaves the caller's entry as it was. If 0 and 1 are
    // taken, the third try inserts 2; any result but tbExists ends the loop.
    TbRc rc;
    while ((rc = volumeHistory.insert(txn, entry)) == tbExists) entry.unique++;
    icNoteHistoryChange(txn);
    return rc;
}

LockRc icLockVolHist(TmTxnDesc* txn, LockMode mode) { return tmLock(HERE, txn, LockType::volumeHistory, 0, {}, mode); }
void icUnlockVolHist(TmTxnDesc* txn) { tmUnlock(txn, LockType::volumeHistory, 0, {}); }

TbRc icAddBackup(TmTxnDesc* txn, const IcBackupId& id, const std::string& deviceClass,
                 const std::vector<std::string>& volumes, const std::string& location)
{
    VolHistRow entry;
    if (!location.empty()) entry.location = location;
    entry.time = id.date;
    entry.type = icVolHistTypeOf(id.type);
    entry.series = id.series;
    entry.number = id.number;
    entry.stream = 1;
    entry.deviceClass = deviceClass;
    for (const std::string& volume : volumes) {
        entry.sequence++;
        entry.volume = volume;
        if (const TbRc rc = icInsertVolHist(txn, entry)) return rc;
    }
    return tbOk;
}

bool icIsNewerVolume(std::uint32_t id, std::uint32_t known)
{
    const TmTxn txn(HERE);
    // Without a transaction this value stays, and the volume counts as newer.
    TbRc rc = tbNoMemory;
    bool isNewer = false;
    // Distances from the series are compared within the known bits, so that a range may wrap. With
    // series 0x1FE, number 0x203 and known 0xFF, id 0x01 gives 3 < 5 and is newer; id 0x03 gives 5
    // and is not. If no bits are known, one such entry is enough.
    if (txn)
        for (const VolHistRow& entry : volumeHistory.scan(txn, rc))
            isNewer |= entry.volume == icNewerVolumes &&
                       (!known || ((id - entry.series) & known) < ((entry.number - entry.series) & known));
    return rc || isNewer;
}

bool icIsUsedByFile(const std::string& volume)
{
    std::vector<VolHistRow> entries;
    if (options.volumeHistoryFiles.get().empty() || !icReadHistoryFiles(entries)) return false;
    return icUsedVolumes(entries).contains(volume);
}

TbRc icIsVolumeUsed(TmTxnDesc* txn, const std::string& volume, bool& isUsed)
{
    isUsed = true; // until the whole table says no
    if (icLockVolHist(txn, LockMode::shared) != lockGranted) return tbNotAvailable;
    TbRc rc;
    bool isFound = false;
    for (const VolHistRow& entry : volumeHistory.scanBackwards(txn, rc))
        if ((isFound = entry.volume == volume && icHoldsData(entry.type))) break;
    icUnlockVolHist(txn);
    if (rc) tbTell(HERE, rc);
    // A scan that broke off may have missed an entry, so its failure counts as use.
    isUsed = isFound || rc;
    return rc;
}

bool icIsDatabaseBackup(VolHistType type)
{
    return type == VolHistType::backupFull || type == VolHistType::backupIncr || type == VolHistType::dbSnapshot;
}

bool icIsRecoveryPlan(VolHistType type) { return type == VolHistType::rpFile || type == VolHistType::rpfSnapshot; }

void icSortBackups(std::vector<VolHistRow>& entries)
{
    const auto place = [](const VolHistRow& entry) {
        // False sorts before true, which puts snapshots last. The others come as 7/0, 7/1, 8/0,
        // and the volumes of one backup by sequence.
        return std::tuple(entry.type == VolHistType::dbSnapshot, entry.series, entry.number, entry.time,
                          entry.sequence);
    };
    std::stable_sort(entries.begin(), entries.end(),
                     [&place](const VolHistRow& a, const VolHistRow& b) { return place(a) < place(b); });
}

TbRc icReadBackups(TmTxnDesc* txn, std::vector<VolHistRow>& backups)
{
    TbRc rc;
    for (const VolHistRow& entry : volumeHistory.scan(txn, rc))
        if (icIsDatabaseBackup(entry.type)) backups.push_back(entry);
    icSortBackups(backups);
    return rc;
}

void IcNewestBackups::add(const VolHistRow& entry)
{
    const bool isPlan = icIsRecoveryPlan(entry.type);
    // One entry stands for a whole backup: that of its first volume. Entries with a number above 0
    // are passed over.
    if (entry.number != 0 || entry.sequence != 1 || !(isPlan || icIsDatabaseBackup(entry.type))) return;
    VolHistRow& last = newest.try_emplace(entry.type, entry).first->second;
    // For a plan the last entry added wins, hence the need for key order; for a backup the highest
    // series wins, and the later entry if they are equal.
    if (isPlan || entry.series >= last.series) last = entry;
}

bool IcNewestBackups::hold(const VolHistRow& entry, bool isForced, bool deletesLatestPlan) const
{
    if (!icIsDatabaseBackup(entry.type) && !icIsRecoveryPlan(entry.type)) return false;
    const auto last = newest.find(entry.type == VolHistType::backupIncr ? VolHistType::backupFull : entry.type);
    if (last == newest.end()) return !isForced;
    const std::uint64_t latest = last->second.time;
    // With the newest plan at time 100, a plan of time 100 is kept by default and released with
    // deletesLatestPlan; one of time 101 is kept either way.
    if (icIsRecoveryPlan(entry.type)) return deletesLatestPlan ? entry.time > latest : entry.time >= latest;
    // If 8 is the newest full series, backups of series 7 may go, while 8 and above stay,
    // incremental ones included.
    return !isForced && entry.series >= last->second.series;
}
