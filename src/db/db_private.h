// What the files of the engine share: transactions of the database, their log records, save points, pages, objects.
//
// A change of a page is made in this order:
//
//     if (!dbLogRoom(txn, bytes)) return dbNoLogSpace;         // before anything is latched: it can wait
//     bufPage page = bufLatchPage(address, BufMode::exclusive);
//     dbLogChange(txn, page, {action, value}, body);           // the page gets the record's LSN
//     ... change page.data() ...
//
// Locks are taken in this order: the transaction's work, an object's latch, page latches from the root of a tree down
// and within a level from left to right, a space map page, then short mutexes: space maps, transaction table, the
// transaction's own.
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

enum DbFull { dbNoDbSpace = 4, dbNoLogSpace = 5 }; // as the table interface answers them

// ---- Log records (dblog.cpp) ---------------------------------------------------------------------------------------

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

struct DbLogRecord { // as read; the body stays in its buffer
    logLsn lsn = 0;
    DbRecordType type = recUpdate;
    std::uint8_t flags = 0;
    std::uint16_t action = 0;
    Tsn tsn;
    PageAddr page = dbNullPage;
    logLsn prevLsn = 0, undoNextLsn = 0, updtLsn = 0;
    std::uint32_t value = 0;
    std::span<const std::byte> all;  // the record from its type on
    std::span<const std::byte> body; // behind the header; a checkpoint's records have none of it
    [[nodiscard]] bool parse(const LogRecord& record, std::vector<std::byte>& converted); // false: not sound
};

void dbPutTsn(std::byte* at, const Tsn& tsn); // 12 bytes of a record
// Repeats a record's change on its page, which is latched and older than the record. False: the page does not hold what
// the record changed.
[[nodiscard]] bool dbRedoOnPage(const DbLogRecord& record, bufPage& page);

struct dbTxnDesc;

// What each action's owner provides. One constant table of them, by action (dbactions.cpp).
struct DbActionRow {
    const char* name = nullptr; // null: no such action
    void (*redo)(const DbLogRecord& record, std::byte* page) = nullptr;
    // Takes the change back and logs that as a compensation; latches what it needs.
    void (*undo)(dbTxnDesc& txn, const DbLogRecord& record) = nullptr;
    std::string (*describe)(const DbLogRecord& record) = nullptr;
};
extern const std::array<DbActionRow, actCount> dbActions;
std::string dbDescribeLogRecord(const LogRecord& record);

struct DbChange {
    DbAction action;
    std::uint32_t value = 0;
    bool canUndo = true;
    const DbLogRecord* undone = nullptr; // set: this is the compensation of that record
};
// Logs a change of an exclusively latched page, which then holds the record's LSN, and marks the page for the next
// incremental backup.
void dbLogChange(dbTxnDesc& txn, bufPage& page, const DbChange& change, LogPieces body = {});
// A new page as it stands, or a page's content before it is cleared: all but trailing zeros.
void dbLogPageImage(dbTxnDesc& txn, bufPage& page, DbAction action, const DbLogRecord* undone = nullptr);

// ---- Transactions of the database (dbtxn.cpp) ----------------------------------------------------------------------

struct dbObjDesc;

class DbOpen // what a transaction holds open until its end
{
public:
    virtual ~DbOpen() = default;
    virtual void close(bool /*aborts*/) {}
    virtual const dbObjDesc* object() const = 0;
};

struct dbTxnDesc final : tmParticipant {
    explicit dbTxnDesc(tmTxnDesc* tid); // enters the table of transactions; its end leaves it
    ~dbTxnDesc() override;
    TmVote prepare(tmTxnDesc*) override;
    void end(tmTxnDesc*, bool aborts) override;

    // Fixed.
    tmTxnDesc* const tid;
    const Tsn tsn;
    const Date started;

    // Orders the transaction's records; held while one is written, so that a checkpoint sees either all of it or
    // nothing.
    pkMutex latch{"database transaction", LockRank::dbTxn};
    logLsn minLsn = 0, lastLsn = 0; // its first and its last record
    std::uint32_t logRecs = 0;
    std::uint64_t logBytes = 0;
    bool commitLogged = false;
    bool hasEnded = false; // its End is in the log: for a restart it does not exist any more
    struct Dealloc {
        int savePoint;
        PageAddr page;
        bool isCertain = false; // whatever happens now, the page is going to be free
    };
    std::vector<Dealloc> deallocs; // pages that are free when the transaction has committed
    struct LsnMove {               // a record that was written again at the log's head
        logLsn from, to;
    };
    std::vector<LsnMove> moves;

    // Work for the transaction is done by one thread at a time; see DbWork.
    const void* worker = nullptr;
    int workDepth = 0;
    pkCondition workDone;

    // The worker's.
    std::atomic<bool> inRollback{false};
    std::atomic<bool> mayChange{false};                       // the database; see dbMayChange
    bool neverWaitsForLog = false, isVital = false;           // see DbVitalWork
    std::atomic<std::uint64_t> undoBytes{0}, grantedBytes{0}; // what a rollback will log; log space kept back for it
    int pageReserves = 0;
    std::uint32_t insertedRows = 0;
    struct Removed { // rows that were deleted or replaced, and the leaves they were in: the room that a rollback needs
        std::atomic<std::uint32_t> rows{0}, leafCount{0}, leavesWithGaps{0};
        std::atomic<std::uint64_t> structureBefore{0};
        std::unordered_set<std::uint64_t> leaves; // twice the page, and 1 for a leaf that others can fill
        std::uint64_t lastLeaf = 0;
    } removed;
    logLsn undoNextLsn = 0;         // at a restart: the next record to take back
    logLsn takenBackLsn = 0;        // the deletion of an update, which has been taken back with its insertion
    std::vector<logLsn> savePoints; // where each open save point or nested action began
    struct ObjectChange {
        int savePoint;
        std::shared_ptr<dbObjDesc> object;
        bool created; // else destroyed
    };
    std::vector<ObjectChange> objects;
    struct Open {
        int savePoint;
        std::unique_ptr<DbOpen> object;
    };
    std::map<std::string, std::shared_ptr<dbObjDesc>, std::less<>> shown; // in place of the stored tables
    std::vector<Open> opens;
    tbOpenTables tables; // of these
};

// A row cannot come back: there is no page for it, neither in the database nor on its volumes. Thrown before anything
// is changed, like DbPageLost.
struct DbNoPageLeft : std::exception {
    explicit DbNoPageLeft(std::uint32_t megabytes) : megabytes(megabytes) {}
    const char* what() const noexcept override { return "the database has no page left"; }
    const std::uint32_t megabytes; // that are enough
};

dbTxnDesc* dbParticipate(tmTxnDesc* txn); // null after a message: it cannot take part
std::vector<dbTxnDesc*> dbRestartTxns();  // all there are; only while nobody begins or ends one
// Throws DbPageLost and DbNoPageLeft; what was taken back by then stays so.
void dbUndoTo(dbTxnDesc& txn, logLsn savePoint);
// What the rest of the rollback may need; at a restart, that of all transactions.
std::uint32_t dbMegabytesToUndo(dbTxnDesc& txn);
void dbWriteEnd(dbTxnDesc& txn);
void dbLogUndone(dbTxnDesc& txn, logLsn undoNext); // a rollback goes on with that record
// The commit, or the end of a nested action with the record that a rollback goes on with. Before it stand the pages
// that are free then, so that a restart can free them.
void dbWriteEndOf(dbTxnDesc& txn, int savePoint, logLsn undoNext);
[[nodiscard]] int dbReadLogRecord(dbTxnDesc& txn, logLsn lsn, LogRecord& record); // wherever it was moved to

// For the checkpoint and the displays: each transaction that has written anything, with its latch held.
void dbForEachTxn(const std::function<void(dbTxnDesc&)>& visit);
// For the report about a thread that may hold the mutexes itself. False: others held one for too long.
bool dbForEachTxnSoon(const std::function<void(const dbTxnDesc&)>& visit);
std::uint64_t dbSumOfTxns(std::uint64_t (*figure)(const dbTxnDesc& txn)); // no transaction's latch is held
struct DbTxnStats { // of those that have written to the log, since the start
    Statistics milliseconds, logRecords, logBytes;
};
DbTxnStats dbGetTxnStats();
logLsn dbMinTxnLsn(); // the first record of the oldest transaction; the log's head: there is none

// Before a transaction's first change: waits as long as somebody holds the database. False: it may not change anything.
[[nodiscard]] bool dbMayChange(dbTxnDesc& txn, bool waits = true);

// Holds back all changes, after those under way.
void dbSuspendLogWrites();
void dbResumeLogWrites();
void dbSetTxnDelay(int milliseconds); // before each change, while the log is nearly full

// One operation for a transaction at a time, since a save point or nested action covers all records behind its
// beginning. Other threads that work for it wait; the same thread may begin again within its work.
class DbWork
{
public:
    explicit DbWork(dbTxnDesc& txn);
    ~DbWork();
    DbWork(const DbWork&) = delete;
    DbWork& operator=(const DbWork&) = delete;

private:
    dbTxnDesc& txn;
};

class DbWorkPause // within it, where the log tells all that has been done
{
public:
    explicit DbWorkPause(const dbTxnDesc& txn);
    ~DbWorkPause();
    DbWorkPause(const DbWorkPause&) = delete;
    DbWorkPause& operator=(const DbWorkPause&) = delete;

private:
    const bool isWorking;
};

// Work that is taken back whole unless it is released. No latch is held at its beginning and end. When a page is lost
// that this needs, the transaction can only abort.
class DbSavePoint
{
public:
    explicit DbSavePoint(dbTxnDesc& txn);
    ~DbSavePoint();
    DbSavePoint(const DbSavePoint&) = delete;
    DbSavePoint& operator=(const DbSavePoint&) = delete;
    void release();

private:
    void leaveToTheEnd(); // of the transaction: what could not be taken back

    const DbWork work;
    dbTxnDesc& txn;
    const std::uint64_t undoBytes; // before it
    bool isOpen = true;
};

// Changes of structure that stay when the transaction around them is rolled back. They cannot fail in their middle: log
// and new pages are reserved before, and all others are latched. A restart takes an unfinished one back, page by page;
// so the pages that it changed stay latched until it has ended.
class DbNestedAction
{
public:
    explicit DbNestedAction(dbTxnDesc& txn);
    ~DbNestedAction(); // ends it
    DbNestedAction(const DbNestedAction&) = delete;
    DbNestedAction& operator=(const DbNestedAction&) = delete;

private:
    const DbWork work;
    dbTxnDesc& txn;
    const int exceptions = std::uncaught_exceptions();
};

// Whether the log has room for so many more bytes of this transaction's records and for their rollback. Can wait for a
// checkpoint. Room that was asked for once stays the transaction's; one that is rolling back always has it.
[[nodiscard]] bool dbLogRoom(dbTxnDesc& txn, std::size_t bytes);
class DbSpareLog // room for what may as well be left undone, also in a rollback; it never waits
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
void dbReturnLogRoom(dbTxnDesc& txn); // all of it, at the transaction's end
// Waits until the log is kept from later on than when it had no room. False: there is none.
[[nodiscard]] bool dbReclaimLog(const dbTxnDesc& txn, logLsn keptFrom);
inline constexpr std::size_t dbStructureBytes = 64 * 1024; // what a change of a tree's structure logs at most

bool dbInRecovery();

// ---- Pages (dballoc.cpp) -------------------------------------------------------------------------------------------

[[nodiscard]] int dbSpaceMapOpen();                            // at the start; 0, or -1 after a message
[[nodiscard]] int dbAllocPage(dbTxnDesc& txn, PageAddr& page); // 0, or dbNoDbSpace; never with a page reserve
void dbDeallocPage(dbTxnDesc& txn, bufPage& page);             // cleared now, free after the commit
void dbCommitDeallocs(dbTxnDesc& txn, int savePoint); // of a released save point: they wait on with the one around it
void dbAbortDeallocs(dbTxnDesc& txn, int savePoint);  // of one that was taken back
void dbLogDealloc(const dbTxnDesc& txn, PageAddr page, bool isCertain); // the latch is held
bool dbFreeDeallocs(dbTxnDesc& txn, int savePoint); // others can take the pages now; false: there were none
void dbMarkChanged(dbTxnDesc& txn, bufPage& page);  // for the next incremental backup; dbLogChange does it
// The map page of a group, exclusively. One that is lost is replaced: then all pages of the group count as taken.
bufPage dbLatchMap(dbTxnDesc& txn, std::uint32_t group);
void dbLogMap(dbTxnDesc& txn, bufPage& map); // as it stands now; memory follows it
void dbSetAuditNeeded(bool isNeeded);        // kept on the volumes: a map was replaced, and every start says so
[[nodiscard]] bool dbIsAuditNeeded();

struct DbSpace {
    std::uint32_t free, leastFree, reducible; // pages
    std::uint32_t availableTemp, allocatedTemp, usedTemp;
};
DbSpace dbGetSpace();
void dbResetLeastFree();
void dbAddGroups(std::uint32_t groups);                  // at the database's end; their map pages are formatted
[[nodiscard]] bool dbRemoveGroups(std::uint32_t groups); // false: they are not empty, or too little would be left
// Takes further space that the volumes offer, for a rollback that has no page left. False: there is none, or it cannot
// be had now.
[[nodiscard]] bool dbExtendFor(dbTxnDesc& txn);
// For displays: nobody writes texts while holding a latch. Null: the page cannot be read.
PagePointer dbCopyPage(PageAddr address);
// Taken, and yet nothing was ever written there: a lost map was replaced by one in which all are taken.
bool dbWasNeverWritten(PageAddr address);
void dbFormatSmp(std::byte* page, std::uint32_t group); // an empty map; of group 0 with the pages at fixed addresses

// The rows of the table of actions.
void dbRedoAlloc(const DbLogRecord& record, std::byte* page);
void dbRedoDealloc(const DbLogRecord& record, std::byte* page);
void dbRedoImage(const DbLogRecord& record, std::byte* page);
void dbRedoClear(const DbLogRecord& record, std::byte* page);
void dbUndoAlloc(dbTxnDesc& txn, const DbLogRecord& record);
void dbUndoImage(dbTxnDesc& txn, const DbLogRecord& record);
std::string dbDescribeBit(const DbLogRecord& record);
std::string dbDescribeImage(const DbLogRecord& record);

std::uint64_t dbFreePages(); // without those that temporary tables keep others from

// Pages that rollbacks may need (dbreserved.cpp).
std::uint64_t dbReservedPages();      // or more, as long as free ones abound
std::uint64_t dbCountReservedPages(); // exactly; looks at every transaction
[[nodiscard]] bool
dbHasUnreservedPages(); // false: the database is full; rows may leave, but take no more room than before
// For a row or a split, when the database is full: who deletes rows may have that, and for each put two others.
[[nodiscard]] bool dbLendPages(const dbTxnDesc& txn, bool isForSplit);
void dbNoteRemoved(dbTxnDesc& txn, PageAddr leaf, bool leavesGap); // about to happen; the leaf is latched
void dbNoteLeafSplit();
void dbNoteLeafJoin();
void dbReturnReserved(dbTxnDesc& txn); // at the transaction's end
// Joins a nearly empty leaf with a neighbour; when pages or the log are scarce, as soon as transactions end that leave
// enough of them. The key leads to the leaf.
void dbJoinLeaf(dbTxnDesc& txn, dbObjDesc& table, PageAddr leaf, std::span<const std::byte> key);
void dbJoinLater(const std::string& table, PageAddr leaf, std::span<const std::byte> key);
void dbJoinWaiting();  // some of them
void dbStartJoining(); // what the restart has emptied
void dbStopJoining();
void dbForgetJoins();

class DbPageReserve // 16 pages that nobody else can take, for a change of structure
{
public:
    explicit DbPageReserve(dbTxnDesc& txn);
    ~DbPageReserve();
    DbPageReserve(const DbPageReserve&) = delete;
    DbPageReserve& operator=(const DbPageReserve&) = delete;
    explicit operator bool() const { return granted; } // false: the database is full

private:
    dbTxnDesc& txn;
    const bool granted;
};

// Pages of temporary tables come in slots of 16, from groups at the database's end that only memory knows of.
class DbTempPages
{
public:
    DbTempPages() = default;
    ~DbTempPages(); // gives them all back
    DbTempPages(const DbTempPages&) = delete;
    DbTempPages& operator=(const DbTempPages&) = delete;
    [[nodiscard]] bool reserve(std::uint32_t pages); // so many can then be taken; false: the database is full
    PageAddr take();
    std::uint32_t count() const;

private:
    struct Block {
        PageAddr first;
        std::uint32_t size, left;
    };
    std::vector<Block> blocks;
};

// ---- Objects (dbobj.cpp) -------------------------------------------------------------------------------------------

struct dbObjDesc { // a table or a bit vector
    dbObjDesc(std::string name, DbObjectType kind, PageAddr home) : name(std::move(name)), kind(kind), home(home) {}
    const std::string name;
    const DbObjectType kind;
    const PageAddr home; // a table's root, a bit vector's first page; it never moves
    // Shared by everything but what joins nodes of a tree or changes the object as a whole.
    pkCommonLatch latch;

    // Guarded by the directory's mutex.
    Tsn changedBy; // the transaction that creates or destroys it
    bool created = false, destroyed = false;
    int opens = 0;

    // Of a table; fixed once it is known.
    std::uint8_t keyColumns = 0, partitionColumns = 0;
    std::atomic<std::uint8_t> columns{0}; // can grow
    std::unique_ptr<bool[]> descending;   // by key column; null: all ascend
    std::span<const bool> order() const { return {descending.get(), descending ? keyColumns : 0u}; }
    std::unique_ptr<DbTempPages> temporaryPages; // null: a persistent object
    std::shared_ptr<void> state;                 // of its kind: what a bit vector keeps in memory

    bool isTemporary() const { return temporaryPages != nullptr; }
};
enum DbObjRc { objOk = 0, objNoDbSpace = 4, objNoLogSpace = 5, objExists = 10, objNotFound = 11, objInUse = 12 };
[[nodiscard]] int dbLoadObjectDirectory(); // 0, or -1 after a message
void dbReadCounts(dbObjDesc& table);       // unless they are known: its root can be lost for a time
void dbForEachObject(const std::function<void(const dbObjDesc&)>& visit);
[[nodiscard]] DbObjRc dbCreateObject(dbTxnDesc& txn, const std::string& name, DbObjectType kind, PageAddr home,
                                     std::shared_ptr<dbObjDesc>& object);
[[nodiscard]] DbObjRc dbDestroyObject(dbTxnDesc& txn, const std::string& name, std::shared_ptr<dbObjDesc>& object);
// Null: there is none, or another transaction is creating or destroying it. The caller gives it back by dbCloseObject.
std::shared_ptr<dbObjDesc> dbOpenObject(Tsn tsn, const std::string& name);
void dbCloseObject(dbObjDesc& object);
std::shared_ptr<dbObjDesc> dbFindObject(const std::string& name); // also one that is being created or destroyed
bool dbIsSettled(const dbObjDesc& object, Tsn tsn);               // false: another transaction creates or destroys it
// The ends of save points and, with 0, of the transaction: created and destroyed objects, and those that are open.
void dbCommitObjects(dbTxnDesc& txn, int savePoint);
void dbRollbackObjects(dbTxnDesc& txn, int savePoint);
void dbKeepOpen(dbTxnDesc& txn, std::unique_ptr<DbOpen> object);

// ---- Checkpoints and recovery --------------------------------------------------------------------------------------

struct DbRestart { // restart record 2, 72 bytes
    std::uint32_t installId = 0, version = 20, formatCapacity = 0, capacity = 0, newCapacity = 0, formatDate = 0,
                  resizeDate = 0;
    logLsn checkpoint = 0;
    std::uint8_t access = 0;
    std::uint32_t loadedDump = 0; // while one is loaded: when it was made
};
[[nodiscard]] bool dbReadRestart(DbRestart& record); // false after a message: of another version, or none at all
void dbWriteRestart(const DbRestart& record);        // is on all volumes when it returns

struct DbGlobals {
    pkMutex mutex{"&DBV->mutex", LockRank::database};
    std::atomic<std::uint32_t> capacity{0};                     // pages
    pkMutex restartMutex{"restart record", LockRank::database}; // held while the record is written
    DbRestart restart GUARDED_BY(restartMutex);
    std::atomic<bool> inRecovery{false};
    bool isStarting = true; // false: it is only brought forward, as far as its pages are whole
    std::atomic<bool> maintenance{false};
    pkCommonLatch works;                        // shared by every operation; alone while changes are suspended
    std::atomic<std::uint32_t> changedPages{0}; // since the last backup
    std::atomic<logLsn> icbuLsn{0}; // pages changed since are marked for the next incremental backup already
};
extern std::unique_ptr<DbGlobals> DBV;

// A recovery's step. One that lacks a page ends the start; when there is none, it is done in another way, or not at
// all.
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

void dbRestartRecovery();         // before anybody else works with the database; throws DbPageLost and LogLost
void dbTellNeeded(PageAddr page); // that the database cannot be started without it
std::string dbVolumesOf(PageAddr page);
// What the record tells leaves nothing of what the page held before: that need not be read.
inline bool dbIsWholePage(const DbLogRecord& record)
{
    const bool isMap = record.page % dbSmpPages == 0; // what memory knows of it follows the change
    return (record.action == actInitPage || record.action == actResetPage) && !isMap;
}
[[nodiscard]] int dbStartCheckpoints();
void dbStopCheckpoints();
void dbNoteLogged(logLsn lsn); // asks for a checkpoint when enough was logged since the last
logLsn dbLastCheckpoint();
