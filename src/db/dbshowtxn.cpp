// Displays for service: transactions, the reasons why the recovery log cannot be truncated, and the state of database
// backups.
#include <algorithm>
#include <optional>

#include "db/db.h"
#include "db/db_private.h"
#include "db/dbshow.h"
#include "db/ic.h"
#include "db/tm_private.h"
#include "kernel/check.h"
#include "output/format.h"
#include "output/stream.h"
#include "platform/clock.h"
#include "process/process.h"

static const char* flag(bool value) { return value ? "True" : "False"; }
static unsigned long long number(std::uint64_t value) { return value; }
static std::string text(LogLsn lsn) { return logLsnToString(lsn); }
static std::string dateText(std::uint32_t seconds) { return seconds ? dateTimeStr(timeToDate(seconds)) : "none"; }

// ---- Transactions --------------------------------------------------------------------------------------------------

namespace
{
struct TxnFigures {
    explicit TxnFigures(const DbTxnDesc& txn) REQUIRES(txn.latch)
        : tsn(txn.tsn), started(txn.started), owner(tmOwnerText(*txn.tid)), process(txn.tid->owner.process),
          creator(txn.tid->creator), isCondemned(txn.tid->mustAbort), commits(txn.commitLogged), records(txn.logRecs),
          bytes(txn.logBytes), undoBytes(txn.undoBytes), reserve(txn.grantedBytes), minLsn(txn.minLsn),
          lastLsn(txn.lastLsn), deallocs(txn.deallocs)
    {
    }
    Tsn tsn;
    Date started;
    std::string owner;
    std::uint32_t process;
    SourceLine creator;
    bool isCondemned, commits;
    std::uint32_t records;
    std::uint64_t bytes, undoBytes, reserve;
    LogLsn minLsn, lastLsn;
    std::vector<DbTxnDesc::Dealloc> deallocs;
};
} // namespace

static void showTxn(OutStreamDesc* out, const TxnFigures& txn)
{
    outPrintf(out,
              "~Tsn=%s --> %s, Creator=%s(%d), Elapsed=%lld (secs), mustAbort=%s, Committing=%s,~"
              "  TotLogRecs=%u, TotLogBytes=%llu, UndoLogBytes=%llu, LogReserve=%llu, MinLsn=%s, LastLsn=%s~",
              tmFormatTsn(txn.tsn).c_str(), txn.owner.c_str(), txn.creator.file, txn.creator.line,
              static_cast<long long>(secondsBetween(localDate(), txn.started)), flag(txn.isCondemned),
              flag(txn.commits), txn.records, number(txn.bytes), number(txn.undoBytes), number(txn.reserve),
              text(txn.minLsn).c_str(), text(txn.lastLsn).c_str());
    if (txn.deallocs.empty()) return;
    outPrintf(out, "  Deallocated pages:");
    for (const DbTxnDesc::Dealloc& dealloc : txn.deallocs)
        outPrintf(out, " Page=%u (sp=%d),", dealloc.page, dealloc.savePoint);
    outPrintf(out, "~");
}

static std::vector<TxnFigures> copyTxns()
{
    std::vector<TxnFigures> txns;
    dbForEachTxn([&](const DbTxnDesc& txn) NO_THREAD_SAFETY_ANALYSIS { txns.emplace_back(txn); });
    return txns;
}

void dbShowTxnTable(OutStreamDesc* out)
{
    if (!DBV) return; // on a storage agent
    const std::vector<TxnFigures> txns = copyTxns();
    outPrintf(out, "Database Transaction Table:~");
    for (const TxnFigures& txn : txns) showTxn(out, txn);
    if (txns.empty()) outPrintf(out, "  No transactions found.~");
    outPrintf(out, "End Database Transaction Table.~~");
}

static void dbTxnContextReport(OutStreamDesc* out)
{
    if (!DBV) return;
    std::vector<TxnFigures> own;
    const bool isComplete = dbForEachTxnSoon([&](const DbTxnDesc& txn) NO_THREAD_SAFETY_ANALYSIS {
        if (tmIsOfThread(*txn.tid)) own.emplace_back(txn);
    });
    for (const TxnFigures& txn : own) showTxn(out, txn);
    if (!isComplete) outPrintf(out, "Changes of the database cannot be shown: a thread does not give a mutex back.~");
}
static const bool isReported = (pkAtLogicAbort(dbTxnContextReport), true);

void dbShowTxnStats(OutStreamDesc* out)
{
    const DbTxnStats stats = dbGetTxnStats();
    outPrintf(out, "~Database Transaction Statistics:~~  Sampled transaction duration (ms):~");
    outShowStats(out, stats.milliseconds);
    outPrintf(out, "~  Sampled transaction log records written:~");
    outShowStats(out, stats.logRecords);
    outPrintf(out, "~  Sampled transaction log space consumed (bytes):~");
    outShowStats(out, stats.logBytes);
}

// ---- Variables -----------------------------------------------------------------------------------------------------

static DbRestart copyRestart()
{
    const Locked lock(DBV->restartMutex);
    return DBV->restart;
}

void dbShowGlobals(OutStreamDesc* out)
{
    const DbSpace space = dbGetSpace();
    const DbRestart restart = copyRestart();
    const std::uint32_t capacity = DBV->capacity;
    outPrintf(out, "~Database Service Global Variables:~~");
    outPrintf(out,
              "TxnCount=%zu, SmpCount=%u, FreePages=%u, LwmFreePages=%u, ReduciblePages=%u, availableTempPages=%u, "
              "allocatedTempPages=%u, usedTempPages=%u, ChangedPages=%u, InRecovery=%s, OpInProgress=%s.~",
              copyTxns().size(), capacity / dbSmpPages, space.free, space.leastFree, space.reducible,
              space.availableTemp, space.allocatedTemp, space.usedTemp, DBV->changedPages.load(), flag(DBV->inRecovery),
              flag(DBV->maintenance));
    outPrintf(out, "~Database Restart Record:~~");
    outPrintf(out,
              "CkptLsn=%s, InstallId=%.8X, DbVersId=%u, FmtCapacity=%u, Capacity=%u, NewCapacity=%u, FmtDate=%s, "
              "ResizeDate=%s~",
              text(restart.checkpoint).c_str(), restart.installId, restart.version, restart.formatCapacity,
              restart.capacity, restart.newCapacity, dateText(restart.formatDate).c_str(),
              dateText(restart.resizeDate).c_str());
}

// ---- Pins of the log -----------------------------------------------------------------------------------------------

namespace
{
struct Holders { // what keeps the log from being truncated
    const LogLsn keptFrom, head = logGetHeadLsn();
    LogLsn lastBackup = 0, runningBackup = 0; // the oldest record that each backup needs; 0: none
    std::optional<TxnFigures> txn;

    explicit Holders(LogLsn keptFrom) : keptFrom(keptFrom)
    {
        for (const TxnFigures& each : copyTxns())
            if (!txn || each.minLsn < txn->minLsn) txn = each;
        if (icRollForwardBackupExists())
            lastBackup = icGetLogPinLsn();
        else if (icIsBackupRunning())
            runningBackup = icGetLogPinLsn();
    }
    // The log is truncated by whole segments.
    bool pins(LogLsn lsn) const { return lsn != 0 && logSegmentOf(lsn) <= logSegmentOf(keptFrom); }
    bool isPinned() const { return logSegmentOf(keptFrom) < logSegmentOf(head); }

    // Reasons that the end of a transaction would not remove come first.
    LogPin answer() const
    {
        if (!isPinned()) return logNotPinned;
        if (pins(lastBackup)) return pinnedByLastBackup;
        if (pins(runningBackup)) return pinnedByRunningBackup;
        return txn && pins(txn->minLsn) ? pinnedByTxn : freedAtNextCheckpoint;
    }
};
} // namespace

static LogPin condemn(const TxnFigures& pinning)
{
    LogPin answer = logNotPinned;
    dbForEachTxn([&](const DbTxnDesc& txn) {
        if (txn.tsn != pinning.tsn || txn.minLsn != pinning.minLsn) return;
        answer = tmEvict(*txn.tid) && !txn.commitLogged ? pinCancelStarted : pinCancelPending;
    });
    if (answer != logNotPinned) tmLockAbort(pinning.tsn);
    if (answer == pinCancelStarted) tmUsers.endBlockingOwners();
    return answer;
}

static const char* explain(LogPin answer)
{
    switch (answer) {
    case logNotPinned:
        return "The recovery log is not pinned.";
    case pinnedByLastBackup:
        return "The recovery log is pinned by the last data base backup.  Space will not be freed until data base "
               "backup is run again.";
    case pinnedByRunningBackup:
        return "The recovery log is pinned by a data base backup that is currently running.";
    case freedAtNextCheckpoint:
        return "The recovery log is not pinned.  Space in the recovery log will be freed at the next checkpoint.";
    case pinnedByDirtyPage:
        return "The recovery log is pinned by a page in the data base buffer pool that has not been written yet.";
    case pinnedByTxn:
        return "The recovery log is pinned by an outstanding transaction:";
    case pinCancelStarted:
        return "The transaction will be aborted.";
    case pinCancelPending:
        return "The transaction is being ended already.";
    }
    return "";
}

static std::string textOrNone(LogLsn lsn) { return lsn ? text(lsn) : "none"; }

LogPin dbShowLogPinned(OutStreamDesc* out, bool cancels)
{
    const Holders holders(logKeptFrom());
    const LogLsn dirtyPage = bufMinRecLsn();
    LogPin answer = holders.answer();
    if (answer == freedAtNextCheckpoint && holders.pins(dirtyPage)) answer = pinnedByDirtyPage;
    outPrintf(out,
              "Dirty page Lsn=%s, Last DB backup Lsn=%s, Transaction table Lsn=%s, Running DB backup Lsn=%s, "
              "Log truncation Lsn=%s~%s~",
              textOrNone(dirtyPage >= holders.head ? 0 : dirtyPage).c_str(), textOrNone(holders.lastBackup).c_str(),
              textOrNone(holders.txn ? holders.txn->minLsn : 0).c_str(), textOrNone(holders.runningBackup).c_str(),
              text(logGetTruncLsn()).c_str(), explain(answer));
    if (answer == pinnedByDirtyPage) bufShowStats(out);
    if (answer != pinnedByTxn) return answer;
    showTxn(out, *holders.txn);
    procShowProcess(out, holders.txn->process);
    if (!cancels) return answer;
    const LogPin cancelled = condemn(*holders.txn);
    outPrintf(out, "%s~", explain(cancelled));
    return cancelled;
}

bool dbCancelLogPinning(LogLsn keptFrom)
{
    static constexpr std::uint64_t pauseNs = 200'000'000;
    static std::atomic<std::uint64_t> nextCheckpoint{0};
    const Holders holders(keptFrom);
    if (holders.answer() == pinnedByTxn) return condemn(*holders.txn) == pinCancelStarted;
    const std::uint64_t now = clockMonotonicNs();
    if (std::uint64_t due = nextCheckpoint; due <= now && nextCheckpoint.compare_exchange_strong(due, now + pauseNs))
        dbRequestCheckpoint();
    return false;
}

// ---- Database backups ----------------------------------------------------------------------------------------------

void icShowGlobals(OutStreamDesc* out)
{
    std::byte record[80];
    lvmReadRestartRecord(restartIc, record);
    outPrintf(out, "Image Copy Global Variables:~~");
    outPrintf(out, "IcbuLsn=%s, backupRunning=%s, lastBackup=%s, changedPages=%u~~", text(DBV->icbuLsn).c_str(),
              flag(icIsBackupRunning()), dateTimeStr(icGetLastBackupDate()).c_str(), DBV->changedPages.load());
    outPrintf(out, "Image Copy Restart Record:~~");
    outPrintf(out,
              "VolHistLsn=%s, DumpTailLsn=%s, LogMode=%s, ModeChanges=%s, PrevEpoch=%.8X, PrevRestoreId=%u.%u, "
              "PrevTailLsn=%s~",
              textOrNone(le64(record + 32)).c_str(), textOrNone(le64(record + 40)).c_str(),
              icGetLogMode() == LogMode::normal ? "Normal" : "RollForward", flag(le32(record + 28) != 0),
              le32(record + 8), le32(record + 12), le32(record + 16), textOrNone(le64(record + 20)).c_str());
}

void icShowHeaderPage(OutStreamDesc* out)
try {
    const IcHeader header = icReadHeader();
    outPrintf(out,
              "fullBackupReq=%s, icbuLsn=%s, dumpTailLsn=%s, volHistLsn=%s, backupId=%u.%u, snapshotBackupId=%u.0, "
              "lastBackupDate=%s~",
              flag(header.fullRequired), textOrNone(header.icbuLsn).c_str(), textOrNone(header.dumpTailLsn).c_str(),
              textOrNone(header.volHistLsn).c_str(), header.series, header.number, header.snapshotSeries,
              dateText(header.backupDate).c_str());
} catch (const DbPageLost& lost) {
    outPrintf(out, "Page %u cannot be read.~", lost.page);
}

// Reads a record of the log's list of backups; false after a message.
static bool readHistory(OutStreamDesc* out, LogLsn lsn, DbRecordType type, LogRecord& record)
{
    const bool isThere = logReadRecord(lsn, record) == 0 && record.owner == logDb && record.body.size() >= 24 &&
                         DbRecordType(record.body[0]) == type;
    if (!isThere) outPrintf(out, "There is no record of database backups at Lsn=%s.~", text(lsn).c_str());
    return isThere;
}

static void showBackup(OutStreamDesc* out, int index, LogLsn lsn)
{
    static constexpr std::byte listsLsns{2};
    LogRecord record;
    if (!readHistory(out, lsn, recIcVolume, record)) return;
    outPrintf(out, "Image Copy Operation %d (Lsn=%s):~", index, text(lsn).c_str());
    outWriteText(out, dbDescribeLogRecord(record) + "\n\n");
    if ((record.body[1] & listsLsns) == std::byte{0}) return;
    const std::size_t first = 24 + std::size_t{le32(&record.body[12])}, count = le32(&record.body[20]);
    for (std::size_t i = 0; i < count && first + 8 * (i + 1) <= record.body.size(); i++) {
        LogRecord names;
        if (!readHistory(out, le64(&record.body[first + 8 * i]), recIcVolume, names)) return;
        outWriteText(out, dbDescribeLogRecord(names) + "\n\n");
    }
}

void icShowVolHistory(OutStreamDesc* out)
try {
    static constexpr std::size_t firstLsn = 24, seriesSize = 288;
    const LogLsn lsn = icReadHeader().volHistLsn;
    LogRecord series;
    if (lsn == 0) {
        outPrintf(out, "No volume history available.~");
        return;
    }
    if (!readHistory(out, lsn, recIcSeries, series)) return;
    outPrintf(out, "Volume History Record (Lsn=%s):~", text(lsn).c_str());
    outWriteText(out, dbDescribeLogRecord(series) + "\n\n");
    int index = 0;
    for (std::size_t at = firstLsn; at + 8 <= std::min(series.body.size(), seriesSize); at += 8)
        if (const LogLsn backup = le64(&series.body[at])) showBackup(out, ++index, backup);
} catch (const DbPageLost& lost) {
    outPrintf(out, "Page %u cannot be read.~", lost.page);
}
