// The database's support for backups: the marks of changed pages, a header page with the current series, the mode of
// the recovery log, and the log records that a backup still needs.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "db/tm.h"
#include "kernel/date.h"
#include "log/log.h"

struct DbLogRecord;
struct DbTxnDesc;

[[nodiscard]] int icFormat(); // writes header page and restart record of a new database; 0, or -1 after a diagnostic
// Reads the restart record and the header page, at the start before any page is changed. 0, or -1 after a message.
[[nodiscard]] int icInit();
// Opens or creates the volume history, and settles an interrupted change of the log mode. Call it when tables can be
// read.
void icStart();
Date icGetLastBackupDate();        // of the last full or incremental backup; noDate: there was no backup
std::uint32_t icGetChangedPages(); // since the last full or incremental backup
std::uint32_t icGetIncrementalCount();
bool icIsFullRequired();

enum class LogMode { normal = 1, rollForward = 2 }; // fixed: stored
LogMode icGetLogMode();
enum IcRc {
    icOk = 0,
    icNoLogSpace = 2,
    icFailed = 6,
    icFullRequired = 10, // an incremental backup is not possible
    icBusy = 11,
    icRecordsMoved = 13, // records of an open transaction were moved in the log
    icPageLost = 14,     // reported already
    icOutputFailed = 31,
};
[[nodiscard]] IcRc icSetLogMode(LogMode mode);
[[nodiscard]] IcRc icRequireFullBackup();
void icSettleLogMode(); // completes a change of the log mode that has begun
bool icRollForwardBackupExists();
enum class IcBackupType : std::uint32_t { full = 1, incremental = 2, snapshot = 3 }; // fixed: stored
std::optional<IcBackupType> icGetRunningBackup();
inline bool icIsBackupRunning() { return icGetRunningBackup().has_value(); }
bool icExpectBackup(bool isCalledFor); // says whether the caller will start a backup soon; returns the last answer
bool icIsBackupExpected();             // also true while a backup runs
LogLsn icGetLogPinLsn();               // the oldest record that a backup still needs; the log's head when there is none

inline constexpr LogLsn icNoRecords = ~LogLsn{0}; // for icKeepLog: the backup needs no records yet
void icKeepLog(IcBackupType type, LogLsn tail);   // notes that a backup runs and needs the log from `tail` on
void icReleaseLog();
class TmTxn;
[[nodiscard]] int icCommitBackup(TmTxn& txn, bool isSnapshot); // TmRc

// The newest series of backups, listed in the recovery log.
struct IcLoggedBackup {
    std::string deviceClass{};
    std::vector<std::string> volumes{};
};
// Writes the list to the log, and returns its LSN. 0: the list is too long, or the log is full.
LogLsn icLogBackups(DbTxnDesc& txn, const std::vector<IcLoggedBackup>& backups);
[[nodiscard]] bool icReadLoggedBackups(LogLsn list, std::vector<IcLoggedBackup>& backups);
LogLsn icGetLoggedBackups(); // LSN of the list, read from the volumes before the database is open; 0: none

// The header page. A rollback undoes only changes of backupDate and of fields whose IcField ends with Undo.
struct IcHeader {
    bool fullRequired;
    LogLsn icbuLsn, dumpTailLsn, volHistLsn;
    std::uint32_t series, number, snapshotSeries;
    std::uint32_t backupDate; // seconds since 1970
};
[[nodiscard]] IcHeader icReadHeader(); // this and icUpdateHeader throw DbPageLost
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
[[nodiscard]] IcRc icUpdateHeader(DbTxnDesc& txn, IcField field, const IcHeader& value);
// Writes the numbers and the date of the last backups to the header page.
[[nodiscard]] IcRc icRecallBackups(const IcHeader& last);

// How logged changes of marks and header page are repeated, undone and described.
void icRedoSetIcb(const DbLogRecord& record, std::byte* page);
void icRedoSetIcbRange(const DbLogRecord& record, std::byte* page);
void icUndoSetIcbRange(DbTxnDesc& txn, const DbLogRecord& record);
void icRedoHeader(const DbLogRecord& record, std::byte* page);
void icUndoHeader(DbTxnDesc& txn, const DbLogRecord& record);
std::string icDescribeHeader(const DbLogRecord& record);

// ---- Restores ------------------------------------------------------------------------------------------------------

bool icIsRollForwardLog();             // reads the mode from the volumes, before the database is open
void icBeginRestoredLog(LogMode mode); // writes the restart record for a restored database's new log
// Ends a restore. The next backup must be full, and its series is above those in `newest` and in the database.
[[nodiscard]] IcRc icEndRestore(const IcHeader& newest);

// The last backup that was restored to the volumes.
struct IcRestoredBackup {
    std::uint32_t logEpoch = 0, series = 0, number = 0;
};
IcRestoredBackup icGetRestoredBackup();
void icNoteRestoredBackup(const IcRestoredBackup& backup);

// Repeats the record's change if its page may lack it.
void icRedoLogRecord(const DbLogRecord& record);
// Repeats all changes of this server's own log from this LSN on.
void icOnlineMediaRedo(LogLsn from);

// Transactions that were open when a backup was taken. Their changes are undone with records from the backup, the
// newest first. The destructor ends the transactions.
class IcRestoredTxns
{
public:
    IcRestoredTxns();
    ~IcRestoredTxns();
    IcRestoredTxns(const IcRestoredTxns&) = delete;
    IcRestoredTxns& operator=(const IcRestoredTxns&) = delete;
    void undo(const DbLogRecord& record);

private:
    std::map<Tsn, std::unique_ptr<DbTxnDesc>> txns;
};

std::string icFormatIcLogRecord(const DbLogRecord& record); // describes a record of the list of backups
