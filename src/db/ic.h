// What database backups need in the database itself: which pages changed since the last one, a header page with the
// series, the mode of the recovery log, and how far back that must be kept.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "db/tm.h"
#include "kernel/date.h"
#include "log/log.h"

struct DbLogRecord;
struct dbTxnDesc;

[[nodiscard]] int icFormat(); // the header page and the restart record of a new database; 0, or -1 after a diagnostic
[[nodiscard]] int icInit();   // at the start, before any page is changed; 0, or -1 after a diagnostic
void icStart();               // once tables can be read; what fails has been reported and waits for the next start
Date icGetLastBackupDate();   // as the volume history tells it; noDate: there is none
std::uint32_t icGetChangedPages();     // since that
std::uint32_t icGetIncrementalCount(); // backups of changes since the last full one
bool icIsFullRequired();

enum class LogMode { normal = 1, rollForward = 2 }; // fixed: stored
LogMode icGetLogMode();
enum IcRc {
    icOk = 0,
    icNoLogSpace = 2,
    icFailed = 6,
    icFullRequired = 10, // a backup of changes only is not possible
    icBusy = 11,
    icRecordsMoved = 13, // records of a running transaction are not where a backup looks for them
    icPageLost = 14,     // that has been told
    icOutputFailed = 31,
};
[[nodiscard]] IcRc icSetLogMode(LogMode mode);
[[nodiscard]] IcRc icRequireFullBackup(); // the next one cannot be of changes only
void icSettleLogMode();                   // at the start: a change that was interrupted is finished or given up
bool icRollForwardBackupExists();
enum class IcBackupType : std::uint32_t { full = 1, incremental = 2, snapshot = 3 }; // fixed: stored
std::optional<IcBackupType> icGetRunningBackup();
inline bool icIsBackupRunning() { return icGetRunningBackup().has_value(); }
void icExpectBackup(bool isCalledFor); // by whoever calls for one, until that has ended
bool icIsBackupExpected();             // or runs
logLsn icGetLogPinLsn();               // the oldest record that a backup still needs; the log's head: none

// For the backup that runs.
inline constexpr logLsn icNoRecords = ~logLsn{0};
void icKeepLog(IcBackupType type, logLsn tail); // records from there on; until it lets go, none is moved either
void icLetLogGo();
class tmTxn;
[[nodiscard]] int icCommitBackup(tmTxn& txn, bool isSnapshot); // as TmRc; whose header page names the log's tail

// The newest series of backups, as the recovery log lists it, so that a restore to the latest state needs no other
// list.
struct IcLoggedBackup {
    std::string deviceClass{};
    std::vector<std::string> volumes{};
};
// Where the new list stands; 0: it would be too long.
logLsn icLogBackups(dbTxnDesc& txn, const std::vector<IcLoggedBackup>& backups);
[[nodiscard]] bool icReadLoggedBackups(logLsn list, std::vector<IcLoggedBackup>& backups);
logLsn icGetLoggedBackups(); // the list, as the volumes say it, before the database is open; 0: there is none

// The header page. Writers log their change in the transaction; those that can be taken back say so.
struct IcHeader {
    bool fullRequired;
    logLsn icbuLsn, dumpTailLsn, volHistLsn;
    std::uint32_t series, number, snapshotSeries;
    std::uint32_t backupDate; // seconds since 1970
};
[[nodiscard]] IcHeader icReadHeader(); // this and the next throw DbPageLost
enum class IcField : std::uint32_t {   // fixed: stored in the log
    icbuLsn = 1,
    fullRequired = 2,
    fullRequiredUndo = 3,
    dumpTailLsn = 4,
    dumpTailLsnUndo = 5,
    copyId = 6,
    copyIdUndo = 7,
    volHistLsn = 8,
    volHistLsnUndo = 9,
    backupDate = 10,
    snapshotSeries = 11,
    snapshotSeriesUndo = 12
};
[[nodiscard]] IcRc icUpdateHeader(dbTxnDesc& txn, IcField field, const IcHeader& value); // takes that field of it
// For a page that had to be made anew: the next backups go on with the numbers of these, and the first one is full.
[[nodiscard]] IcRc icRecallBackups(const IcHeader& last);

// The rows of the table of actions.
void icRedoSetIcb(const DbLogRecord& record, std::byte* page);
void icRedoSetIcbRange(const DbLogRecord& record, std::byte* page);
void icUndoSetIcbRange(dbTxnDesc& txn, const DbLogRecord& record);
void icRedoHeader(const DbLogRecord& record, std::byte* page);
void icUndoHeader(dbTxnDesc& txn, const DbLogRecord& record);
std::string icDescribeHeader(const DbLogRecord& record);

// ---- Restores ------------------------------------------------------------------------------------------------------

bool icIsRollForwardLog();             // as the volumes say it, before the database is open
void icBeginRestoredLog(LogMode mode); // a new one: no backup can be rolled forward with it
// The next backups go on with these numbers or with those that the database knows, and the first one is full.
[[nodiscard]] IcRc icEndRestore(const IcHeader& newest);

// The last backup whose pages a restore has written that goes on with the next one.
struct IcRestoredBackup {
    std::uint32_t logEpoch = 0, series = 0, number = 0;
};
IcRestoredBackup icGetRestoredBackup();
void icNoteRestoredBackup(const IcRestoredBackup& backup);

// The record's change, unless the page holds it already. Other records do nothing.
void IcRedoLogRecord(const DbLogRecord& record);
// The same for all of this server's own log from there on.
void IcOnlineMediaRedo(logLsn from);

// Transactions that were open when a backup was taken. Their changes are taken back with the records that the backup
// holds, the newest of all first; the end of this object ends the transactions.
class IcRestoredTxns
{
public:
    IcRestoredTxns();
    ~IcRestoredTxns();
    IcRestoredTxns(const IcRestoredTxns&) = delete;
    IcRestoredTxns& operator=(const IcRestoredTxns&) = delete;
    void undo(const DbLogRecord& record);

private:
    std::map<Tsn, std::unique_ptr<dbTxnDesc>> txns;
};

std::string icFormatIcLogRecord(const DbLogRecord& record); // what follows type and flags of the records of backups
