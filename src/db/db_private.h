// Shared by the engine's files.
//
// A change of a page is made in this order:
//
//     if (!dbLogRoom(txn, bytes)) return dbNoLogSpace;         // before any latch, since it can wait
//     BufPage page = bufLatchPage(address, BufMode::exclusive);
//     dbLogChange(txn, page, {action, value}, body);           // sets the page's LSN
//     ... change page.data() ...
//
// The order of locks: DbWork, an object's latch, page latches from a tree's root downwards and from left to right in a
// level, the latch of a space map, then the mutexes of space maps, transaction table and one transaction.
#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <string>
#include <unordered_set>
#include <vector>

#include "db/buf.h"
#include "db/tbopen.h"
#include "db/tm.h"
#include "kernel/date.h"
#include "kernel/pkmem.h"
#include "output/statistics.h"
#include "platform/mutex.h"
#include "platform/rwlatch.h"

enum DbFull { dbNoDbSpace = 4, dbNoLogSpace = 5 }; // the same numbers as in TbRc

// ---- Log records (dblog.cpp) ---------------------------------------------------------------------------------------

// A transaction writes recUpdate for each change, and for each one taken back a recCompensation, which tells where the
// undo goes on. recEndNTA ends a nested top action, such as a split: an undo jumps over it. recEnd ends the
// transaction.
//
// A commit that frees pages is: recDealloc for each, recEndNTA with undoNextLsn 0, the frees, recEnd. Outside of
// checkpoints a recDealloc counts only with the recEndNTA behind it. recMoved marks a copy at the log's head, and
// recLsnMap tells of which record.
enum DbRecordType : std::uint8_t { // fixed: stored
    recUpdate = 1,
    recCompensation = 2,
    recEnd = 4,
    recEndNTA = 5,
    recBeginCkpt = 6,
    recEndCkpt = 7,
    recTrans = 8,
    recLsnMap = 9,
    recDealloc = 10,
    recDirtyPage = 11,
    recIcSeries = 12,
    recIcVolume = 13
};
enum DbRecordFlags : std::uint8_t { // fixed: stored
    recRedo = 0x80,
    recUndo = 0x40,
    recPacked = 0x10, // see dblog.cpp
    recLongHeader = 0x02,
    recMoved = 0x01
};
enum DbAction : std::uint16_t { // fixed: stored
    actAllocPage = 1,
    actDeallocPage = 2,
    actInitPage = 3,
    actResetPage = 4,
    actSetIcb = 5,
    actSetIcbRange = 6,
    actUpdIcHdrPage = 7,
    actExtInsert = 0x10,
    actIntInsert = 0x11,
    actExtDelete = 0x12,
    actIntDelete = 0x13,
    actPartInsert = 0x14,
    actPartDelete = 0x15,
    actUpdLevel = 0x16,
    actUpdLeftSib = 0x17,
    actUpdRightSib = 0x18,
    actAddColumns = 0x19,
    actSetRange = 32,
    actResetRange = 33,
    actCount = 34
};
inline constexpr std::size_t dbRecordHeader = 56;

struct DbLogRecord { // a parsed record, which refers to the original's bytes
    LogLsn lsn = 0;
    DbRecordType type = recUpdate;
    std::uint8_t flags = 0;
    std::uint16_t action = 0;
    Tsn tsn;
    PageAddr page = dbNullPage;
    LogLsn prevLsn = 0, undoNextLsn = 0, updtLsn = 0;
    std::uint32_t value = 0;
    std::span<const std::byte> all;  // the record from its type on
    std::span<const std::byte> body; // the bytes after the header; some types have no header
    [[nodiscard]] bool parse(const LogRecord& record, std::vector<std::byte>& converted); // false: invalid record
};

void dbPutTsn(std::byte* at, const Tsn& tsn); // writes 12 bytes of a record
// Repeats a logged change on a latched page that lacks it. False: the page lacks an earlier change, too.
[[nodiscard]] bool dbRedoOnPage(const DbLogRecord& record, BufPage& page);

struct DbTxnDesc;

struct DbActionRow {
    const char* name = nullptr; // null: no such action
    void (*redo)(const DbLogRecord& record, std::byte* page) = nullptr;
    // Undoes the change, and logs this as a compensation. Latches the pages that it needs.
    void (*undo)(DbTxnDesc& txn, const DbLogRecord& record) = nullptr;
    std::string (*describe)(const DbLogRecord& record) = nullptr;
};
extern const std::array<DbActionRow, actCount> dbActions;
std::string dbDescribeLogRecord(const LogRecord& record);

struct DbChange {
    DbAction action;
    std::uint32_t value = 0;
    bool canUndo = true;
    const DbLogRecord* undone = nullptr; // not null: this change is the compensation of that record
};
// Logs a change of an exclusively latched page, which gets the new LSN and a mark for the next incremental backup.
void dbLogChange(DbTxnDesc& txn, BufPage& page, const DbChange& change, LogPieces body = {});
// Logs the content of a new page, or of a page that will be cleared.
void dbLogPageImage(DbTxnDesc& txn, BufPage& page, DbAction action, const DbLogRecord* undone = nullptr);

// ---- Transactions of the database (dbtxn.cpp) ----------------------------------------------------------------------

struct DbObjDesc;

class DbOpen // an object that a transaction keeps open until its end
{
public:
    virtual ~DbOpen() = default;
    virtual void close(bool /*aborts*/) {}
    virtual const DbObjDesc* object() const = 0;
};

struct DbTxnDesc final : TmParticipant {
    explicit DbTxnDesc(TmTxnDesc* tid); // enters the transaction table; the destructor leaves it
    ~DbTxnDesc() override;
    TmVote prepare(TmTxnDesc*) override;
    void end(TmTxnDesc*, bool aborts) override;

    TmTxnDesc* const tid;
    const Tsn tsn;
    const Date started;

    // Orders the transaction's records. Held while a record is written.
    PkMutex latch{"database transaction", LockRank::dbTxn};
    LogLsn minLsn = 0, lastLsn = 0;
    std::uint32_t logRecs = 0;
    std::uint64_t logBytes = 0;
    bool commitLogged = false;
    bool hasEnded = false; // the End record is in the log
    struct Dealloc {
        int savePoint;
        PageAddr page;
        bool isCertain = false; // the log says that the page will be freed
    };
    std::vector<Dealloc> deallocs;
    struct LsnMove { // a record that was written again at the log's head
        LogLsn from, to;
    };
    std::vector<LsnMove> moves;

    // Only one thread at a time works for the transaction; see DbWork.
    const void* worker = nullptr;
    int workDepth = 0;
    PkCondition workDone;

    // The members below are changed only by the working thread.
    std::atomic<bool> inRollback{false};
    std::atomic<bool> mayChange{false};                       // the transaction has passed dbMayChange
    bool neverWaitsForLog = false, isVital = false;           // see IcLogRelief and DbVitalWork
    std::atomic<std::uint64_t> undoBytes{0}, grantedBytes{0}; // size of a rollback's log records; reserved log space
    int pageReserves = 0;
    std::uint32_t insertedRows = 0;
    struct Removed { // deleted and replaced rows and their leaves, from which the pages for a rollback are estimated
        std::atomic<std::uint32_t> rows{0}, leafCount{0}, leavesWithGaps{0};
        std::atomic<std::uint64_t> structureBefore{0};
        std::unordered_set<std::uint64_t> leaves; // page number times 2; plus 1 if space was freed in the leaf
        std::uint64_t lastLeaf = 0;
    } removed;
    LogLsn undoNextLsn = 0;         // at a restart: the next record to undo
    LogLsn takenBackLsn = 0;        // a rollback skips this record: the update that it belongs to is undone already
    std::vector<LogLsn> savePoints; // the LSN before each open save point or nested action
    struct ObjectChange {
        int savePoint;
        std::shared_ptr<DbObjDesc> object;
        bool created;
    };
    std::vector<ObjectChange> objects;
    struct Open {
        int savePoint;
        std::unique_ptr<DbOpen> object;
    };
    std::map<std::string, std::shared_ptr<DbObjDesc>, std::less<>> shown; // temporary tables that replace stored ones
    std::vector<Open> opens;
    TbOpenTables tables;
};

// Thrown when a rollback finds no free page for restoring a row.
struct DbNoPageLeft : std::exception {
    explicit DbNoPageLeft(std::uint32_t megabytes) : megabytes(megabytes) {}
    const char* what() const noexcept override { return "the database has no page left"; }
    const std::uint32_t megabytes;
};

DbTxnDesc* dbParticipate(TmTxnDesc* txn); // null after a message
std::vector<DbTxnDesc*> dbRestartTxns();  // all transactions; call it only while none begins or ends
// The space in the database that the rest of the rollback may need.
std::uint32_t dbMegabytesToUndo(DbTxnDesc& txn);
void dbWriteEnd(DbTxnDesc& txn);
void dbLogUndone(DbTxnDesc& txn, LogLsn undoNext); // logs that the rollback continues with record `undoNext`
// Logs the commit or, for a nested action, its end. A rollback continues with the record `undoNext`.
void dbWriteEndOf(DbTxnDesc& txn, int savePoint, LogLsn undoNext);
[[nodiscard]] int dbReadLogRecord(DbTxnDesc& txn, LogLsn lsn, LogRecord& record); // also finds records that were moved

// Calls the routine for each open transaction that has written to the log, with the transaction's latch held.
void dbForEachTxn(const std::function<void(DbTxnDesc&)>& visit);
// Like dbForEachTxn, for reports of a failed thread, which may hold the mutexes. False: a mutex was not free in time.
bool dbForEachTxnSoon(const std::function<void(const DbTxnDesc&)>& visit);
std::uint64_t dbSumOfTxns(std::uint64_t (*figure)(const DbTxnDesc& txn)); // does not latch the transactions
struct DbTxnStats { // for transactions that have written to the log, since the start
    Statistics milliseconds, logRecords, logBytes;
};
DbTxnStats dbGetTxnStats();
LogLsn dbMinTxnLsn(); // the first record of the oldest transaction; the log's head when there is none

// Call it before a transaction's first change: waits while a DbHold exists. False: the transaction may change nothing.
[[nodiscard]] bool dbMayChange(DbTxnDesc& txn, bool waits = true);

// Holds back new changes, and waits for the end of changes that have begun.
void dbSuspendLogWrites();
void dbResumeLogWrites();
void dbSetTxnDelay(int milliseconds); // delay before a transaction gets more log space, while the log is nearly full

// Allows one operation at a time for a transaction. Other threads that work for the transaction wait. The same thread
// may nest these objects. The outermost one begins before any latch is taken: else its thread could hold the latch and
// wait for a backup of the database, which waits for another thread that works already and needs the latch. The debug
// build ends a thread that breaks this.
class DbWork
{
public:
    explicit DbWork(DbTxnDesc& txn);
    ~DbWork();
    DbWork(const DbWork&) = delete;
    DbWork& operator=(const DbWork&) = delete;

private:
    DbTxnDesc& txn;
};

class DbWorkPause // lets dbSuspendLogWrites go on while the working thread waits; no change may be half done
{
public:
    explicit DbWorkPause(DbTxnDesc& txn);
    ~DbWorkPause();
    DbWorkPause(const DbWorkPause&) = delete;
    DbWorkPause& operator=(const DbWorkPause&) = delete;

private:
    bool isWorking;
};

// Undoes all changes of its scope unless it is released. No latch may be held at its begin and end.
class DbSavePoint
{
public:
    explicit DbSavePoint(DbTxnDesc& txn);
    ~DbSavePoint();
    DbSavePoint(const DbSavePoint&) = delete;
    DbSavePoint& operator=(const DbSavePoint&) = delete;
    void release();

private:
    void leaveToTheEnd(); // leaves the rest of the undo to the transaction's end

    const DbWork work;
    DbTxnDesc& txn;
    const std::uint64_t undoBytes; // the transaction's undoBytes before the save point
    bool isOpen = true;
};

// An action that changes a tree's structure, and is kept when the transaction is rolled back. Before it begins, log
// space and new pages must be reserved, and all other pages latched. Changed pages stay latched until it has ended.
class DbNestedAction
{
public:
    explicit DbNestedAction(DbTxnDesc& txn);
    ~DbNestedAction();
    DbNestedAction(const DbNestedAction&) = delete;
    DbNestedAction& operator=(const DbNestedAction&) = delete;

private:
    const DbWork work;
    DbTxnDesc& txn;
    const int exceptions = std::uncaught_exceptions();
};

// Reserves log space for `bytes` of the transaction's records, and for their rollback. Can wait for checkpoints and
// backups. False: no change may begin.
[[nodiscard]] bool dbLogRoom(DbTxnDesc& txn, std::size_t bytes);
class DbSpareLog // log space for optional work, also during a rollback; never waits
{
public:
    explicit DbSpareLog(std::uint64_t bytes);
    ~DbSpareLog();
    DbSpareLog(const DbSpareLog&) = delete;
    DbSpareLog& operator=(const DbSpareLog&) = delete;
    explicit operator bool() const { return granted; }

private:
    const std::uint64_t bytes;
    const bool granted;
};
void dbReturnLogRoom(DbTxnDesc& txn);
// Waits until the log no longer keeps the records at `keptFrom`. False: they are still needed.
[[nodiscard]] bool dbReclaimLog(DbTxnDesc& txn, LogLsn keptFrom);
inline constexpr std::size_t dbStructureBytes = 64 * 1024; // the most that a change of a tree's structure logs

bool dbInRecovery();

// ---- Pages (dballoc.cpp) -------------------------------------------------------------------------------------------

[[nodiscard]] int dbSpaceMapOpen();                            // at the start; 0, or -1 after a message
[[nodiscard]] int dbAllocPage(DbTxnDesc& txn, PageAddr& page); // 0, or dbNoDbSpace; always 0 with a DbPageReserve
void dbDeallocPage(DbTxnDesc& txn, BufPage& page);             // the page is cleared now, and freed by dbFreeDeallocs
void dbCommitDeallocs(DbTxnDesc& txn, int savePoint);          // gives a save point's freed pages to the enclosing one
void dbAbortDeallocs(DbTxnDesc& txn, int savePoint); // forgets the freed pages of a save point that was undone
void dbLogDealloc(const DbTxnDesc& txn, PageAddr page, bool isCertain); // under the transaction's latch
bool dbFreeDeallocs(DbTxnDesc& txn, int savePoint); // lets other transactions use the pages; false: there were none
void dbMarkChanged(DbTxnDesc& txn, BufPage& page);  // for the next incremental backup
// Latches a group's map page exclusively. A lost map is replaced; all pages of its group then count as taken.
BufPage dbLatchMap(DbTxnDesc& txn, std::uint32_t group);
void dbLogMap(DbTxnDesc& txn, BufPage& map); // logs the whole map, and counts its free pages anew
void dbSetAuditNeeded(bool isNeeded);        // stored on the volumes
[[nodiscard]] bool dbIsAuditNeeded();

struct DbSpace {
    std::uint32_t free, leastFree, reducible; // pages
    std::uint32_t availableTemp, allocatedTemp, usedTemp;
};
DbSpace dbGetSpace();
void dbAddGroups(std::uint32_t groups); // adds groups, whose maps are on the volumes, at the database's end
[[nodiscard]] bool dbRemoveGroups(std::uint32_t groups); // false: they are not empty, or too little space would remain
// Extends the database within its volumes.
[[nodiscard]] bool dbExtendFor(DbTxnDesc& txn);
// Copies a page for displays, which must not write texts with a latch held. Null: the page cannot be read.
PagePointer dbCopyPage(PageAddr address);
bool dbWasNeverWritten(PageAddr address);
void dbFormatSmp(std::byte* page, std::uint32_t group); // makes a map in which only pages at fixed addresses are taken

// How logged changes of space maps and whole pages are repeated, undone and described.
void dbRedoAlloc(const DbLogRecord& record, std::byte* page);
void dbRedoDealloc(const DbLogRecord& record, std::byte* page);
void dbRedoImage(const DbLogRecord& record, std::byte* page);
void dbRedoClear(const DbLogRecord& record, std::byte* page);
void dbUndoAlloc(DbTxnDesc& txn, const DbLogRecord& record);
void dbUndoImage(DbTxnDesc& txn, const DbLogRecord& record);
std::string dbDescribeBit(const DbLogRecord& record);
std::string dbDescribeImage(const DbLogRecord& record);

std::uint64_t dbFreePages(); // free pages outside the groups of temporary tables

// Pages that are reserved for rollbacks (dbreserved.cpp).
std::uint64_t dbReservedPages();      // a fast estimate, which is never too low
std::uint64_t dbCountReservedPages(); // exact
[[nodiscard]] bool dbHasUnreservedPages();
// Whether a transaction that deletes rows may still insert rows, or make them longer, when the database is full.
[[nodiscard]] bool dbLendPages(const DbTxnDesc& txn, bool isForSplit);
// Call it before a row is deleted or replaced, with the leaf latched. leavesGap: the change frees space in the leaf.
void dbNoteRemoved(DbTxnDesc& txn, PageAddr leaf, bool leavesGap);
void dbNoteLeafSplit();
void dbNoteLeafJoin();
void dbReturnReserved(DbTxnDesc& txn); // call it at the transaction's end
// Joins a nearly empty leaf, where a search for `key` ends, with a neighbour. Postpones this if space is scarce.
void dbJoinLeaf(DbTxnDesc& txn, DbObjDesc& table, PageAddr leaf, std::span<const std::byte> key);
void dbJoinLater(const std::string& table, PageAddr leaf, std::span<const std::byte> key);
void dbJoinWaiting();  // joins some of the leaves whose join was postponed
void dbStartJoining(); // joins leaves that the restart has emptied
void dbStopJoining();
void dbForgetJoins();

class DbPageReserve // reserves 16 pages for a change of structure
{
public:
    explicit DbPageReserve(DbTxnDesc& txn);
    ~DbPageReserve();
    DbPageReserve(const DbPageReserve&) = delete;
    DbPageReserve& operator=(const DbPageReserve&) = delete;
    explicit operator bool() const { return granted; }

private:
    DbTxnDesc& txn;
    const bool granted;
};

// Pages of temporary tables are allocated in slots of 16, from groups at the database's end.
class DbTempPages
{
public:
    DbTempPages() = default;
    ~DbTempPages();
    DbTempPages(const DbTempPages&) = delete;
    DbTempPages& operator=(const DbTempPages&) = delete;
    [[nodiscard]] bool reserve(std::uint32_t pages); // for calls of take(); false: the database is full
    PageAddr take();

private:
    struct Block {
        PageAddr first;
        std::uint32_t size, left;
    };
    std::vector<Block> blocks;
};

// ---- Objects (dbobj.cpp) -------------------------------------------------------------------------------------------

struct DbObjDesc {
    DbObjDesc(std::string name, DbObjectType kind, PageAddr home) : name(std::move(name)), kind(kind), home(home) {}
    const std::string name;
    const DbObjectType kind;
    const PageAddr home; // a table's root or a bit vector's first page; never moves
    // Held exclusively by operations that join nodes of a tree or change the whole object, and shared by all others.
    PkCommonLatch latch;

    // Guarded by the directory's mutex.
    Tsn changedBy; // the transaction that creates or destroys it
    bool created = false, destroyed = false;
    int opens = 0;

    // The members up to `temporaryPages` are for tables only. Once they are known, only `columns` changes.
    std::uint8_t keyColumns = 0, partitionColumns = 0;
    std::atomic<std::uint8_t> columns{0}; // can increase
    std::unique_ptr<DbTempPages> temporaryPages;
    std::shared_ptr<void> state; // for bit vectors: the vector in memory

    bool isTemporary() const { return temporaryPages != nullptr; }
};
enum DbObjRc { objOk = 0, objNoDbSpace = 4, objNoLogSpace = 5, objExists = 10, objNotFound = 11, objInUse = 12 };
[[nodiscard]] int dbLoadObjectDirectory(); // 0, or -1 after a message
void dbReadCounts(DbObjDesc& table);       // reads the numbers of columns
void dbForEachObject(const std::function<void(const DbObjDesc&)>& visit);
[[nodiscard]] DbObjRc dbCreateObject(DbTxnDesc& txn, const std::string& name, DbObjectType kind, PageAddr home,
                                     std::shared_ptr<DbObjDesc>& object);
[[nodiscard]] DbObjRc dbDestroyObject(DbTxnDesc& txn, const std::string& name, std::shared_ptr<DbObjDesc>& object);
// Null: the object does not exist, is being destroyed, or is being created by another transaction.
std::shared_ptr<DbObjDesc> dbOpenObject(Tsn tsn, const std::string& name);
void dbCloseObject(DbObjDesc& object);
std::shared_ptr<DbObjDesc> dbFindObject(const std::string& name); // also an object that is being created or destroyed
bool dbIsSettled(const DbObjDesc& object, Tsn tsn);               // false: another transaction creates or destroys it
// Confirm or undo the creation and destruction of objects, at the end of a save point or, with 0, the transaction.
void dbCommitObjects(DbTxnDesc& txn, int savePoint);
void dbRollbackObjects(DbTxnDesc& txn, int savePoint);
void dbKeepOpen(DbTxnDesc& txn, std::unique_ptr<DbOpen> object);

// ---- Checkpoints and recovery --------------------------------------------------------------------------------------

struct DbRestart { // restart record 2, 72 bytes
    std::uint32_t installId = 0, version = 20, formatCapacity = 0, capacity = 0, newCapacity = 0, formatDate = 0,
                  resizeDate = 0;
    LogLsn checkpoint = 0;
    std::uint8_t access = 0;
    std::uint32_t loadedDump = 0; // `dump` of dbBeginLoad
};
[[nodiscard]] bool dbReadRestart(DbRestart& record); // false after a message: unknown version, or no record
void dbWriteRestart(const DbRestart& record);        // the record is on all volumes when this returns

struct DbGlobals {
    PkMutex mutex{"&DBV->mutex", LockRank::database};
    std::atomic<std::uint32_t> capacity{0};                     // pages
    PkMutex restartMutex{"restart record", LockRank::database}; // held while the record is written
    DbRestart restart GUARDED_BY(restartMutex);
    std::atomic<bool> inRecovery{false};
    bool isStarting = true; // false during dbBringForward()
    std::atomic<bool> maintenance{false};
    PkCommonLatch works;                        // shared by all changes; exclusive while changes are suspended
    std::atomic<std::uint32_t> changedPages{0}; // since the last backup
    std::atomic<LogLsn> icbuLsn{0}; // pages with this LSN or a later one are marked for the next incremental backup
};
extern std::unique_ptr<DbGlobals> DBV;

// Runs a step of the recovery. If the step needs a page that is lost, a start of the database fails, whereas
// dbBringForward runs `other` instead.
template <typename Step, typename Other> auto dbRecover(const Step& step, const Other& other)
{
    try {
        return step();
    } catch (const DbPageLost&) {
        if (DBV->isStarting) throw;
    }
    return other();
}
template <typename Step> void dbRecover(const Step& step)
{
    dbRecover(step, [] {});
}

void dbRestartRecovery(); // before any other use of the database; throws DbPageLost and LogLost
std::string dbVolumesOf(PageAddr page);
// Whether the record can be repeated without the page's old content, which a space map needs to count free pages.
inline bool dbIsWholePage(const DbLogRecord& record)
{
    const bool isMap = record.page % dbSmpPages == 0;
    return (record.action == actInitPage || record.action == actResetPage) && !isMap;
}
[[nodiscard]] int dbStartCheckpoints();
void dbStopCheckpoints();
void dbNoteLogged(LogLsn lsn); // requests a checkpoint when enough was logged since the last one
LogLsn dbLastCheckpoint();
