// The database's data for a transaction: its log records, its save points, and the work that waits for its end.
#include <map>

#include "db/db.h"
#include "db/db_private.h"
#include "db/icbackup.h"
#include "db/tm_private.h"
#include "kernel/check.h"
#include "kernel/serverstate.h"
#include "messages/db.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/point.h"
#include "platform/timedlock.h"

// ---- The table of transactions -------------------------------------------------------------------------------------

static std::map<Tsn, DbTxnDesc*> txns GUARDED_BY(DBV->mutex);
// The number of DbHold objects that exist. While it is above 0, dbMayChange() lets no further
// transaction begin to change the database, except during the halt.
static int holds GUARDED_BY(DBV->mutex) = 0;
static DbTxnStats stats GUARDED_BY(DBV->mutex);
// Two kinds of waiters share this: a DbHold waits for changing transactions to leave the table,
// and dbMayChange() waits for the last hold to go. Hence it is broadcast, not signalled.
static PkCondition txnsChanged;

// Belongs to the thread and is copied into a transaction's descriptor when that is made. Nested
// DbVitalWork objects each put back the value they found, so an inner one does not end the outer
// one's effect.
static thread_local bool isVitalWork = false;
DbVitalWork::DbVitalWork() : before(std::exchange(isVitalWork, true)) {}
DbVitalWork::~DbVitalWork() { isVitalWork = before; }

DbTxnDesc::DbTxnDesc(TmTxnDesc* tid) : tid(tid), tsn(tmGetTsn(tid)), started(localDate())
{
    neverWaitsForLog = IcLogRelief::isMine();
    isVital = isVitalWork;
    const Locked lock(DBV->mutex);
    KORB_CHECK(txns.emplace(tsn, this).second, "DBTXN003");
}

static void count(const DbTxnDesc& txn) REQUIRES(DBV->mutex)
{
    // Transactions that logged nothing would pull the figures towards zero, and those met in
    // recovery did not run in the normal way.
    if (txn.logRecs == 0 || dbInRecovery()) return;
    statAddSample(static_cast<double>(clockMonotonicNs() - txn.tid->startedNs) / 1e6, stats.milliseconds);
    statAddSample(txn.logRecs, stats.logRecords);
    statAddSample(static_cast<double>(txn.logBytes), stats.logBytes);
}

DbTxnStats dbGetTxnStats()
{
    const Locked lock(DBV->mutex);
    return stats;
}

DbTxnDesc::~DbTxnDesc()
{
    dbReturnLogRoom(*this);
    dbReturnReserved(*this);
    {
        const Locked lock(DBV->mutex);
        txns.erase(tsn);
        count(*this);
        // A DbHold may be waiting for just this transaction. The entry is already erased here, so
        // the woken thread no longer finds it in mayAnyChange().
        if (holds > 0) txnsChanged.broadcast();
    }
    if (hasEnded && !dbInRecovery()) dbJoinWaiting();
}

DbTxnDesc* dbParticipate(TmTxnDesc* txn)
{
    if (TmParticipant* const anchor = tmGetAnchor(tmPartDb, txn)) return static_cast<DbTxnDesc*>(anchor);
    static PkMutex joining("joining a transaction"); // several threads may begin to work for a transaction at once
    const Locked lock(joining);
    // Another thread may have joined between the first look and the lock. Without this second look
    // the transaction would get two descriptors, and the check DBTXN003 in the constructor would
    // fail.
    if (TmParticipant* const anchor = tmGetAnchor(tmPartDb, txn)) return static_cast<DbTxnDesc*>(anchor);
    auto joined = std::make_unique<DbTxnDesc>(txn);
    DbTxnDesc* const result = joined.get();
    return tmAddParticipant(tmPartDb, txn, std::move(joined)) == tmOk ? result : nullptr;
}

std::vector<DbTxnDesc*> dbRestartTxns()
{
    const Locked lock(DBV->mutex);
    std::vector<DbTxnDesc*> all;
    for (const auto& [tsn, txn] : txns) all.push_back(txn);
    return all;
}

// The visitor runs with both the table's mutex and the transaction's latch held, taken in this
// order, so it must be short and must not take either again. Transactions that have logged nothing
// (minLsn is 0) or have ended are left out.
void dbForEachTxn(const std::function<void(DbTxnDesc&)>& visit)
{
    const Locked lock(DBV->mutex);
    for (const auto& [tsn, txn] : txns) {
        const Locked latch(txn->latch);
        if (txn->minLsn != 0 && !txn->hasEnded) visit(*txn);
    }
}

// Like dbForEachTxn(), but gives up when a lock cannot be had in time. False may come after some
// transactions were visited, so the caller must not take what it gathered as complete.
bool dbForEachTxnSoon(const std::function<void(const DbTxnDesc&)>& visit)
{
    const TimedLock lock(DBV->mutex);
    if (!lock) return false;
    for (const auto& [tsn, txn] : txns) {
        const TimedLock latch(txn->latch);
        if (!latch) return false;
        if (txn->minLsn != 0 && !txn->hasEnded) visit(*txn);
    }
    return true;
}

std::uint64_t dbSumOfTxns(std::uint64_t (*figure)(const DbTxnDesc& txn))
{
    const Locked lock(DBV->mutex);
    std::uint64_t sum = 0;
    for (const auto& [tsn, txn] : txns) sum += figure(*txn);
    return sum;
}

LogLsn dbMinTxnLsn()
{
    LogLsn oldest = logGetHeadLsn(); // read first: later transactions write behind it
    dbForEachTxn([&](const DbTxnDesc& txn) { oldest = std::min(oldest, txn.minLsn); });
    return oldest;
}

// ---- Holding the database ------------------------------------------------------------------------------------------

static bool mayAnyChange() REQUIRES(DBV->mutex)
{
    return std::any_of(txns.begin(), txns.end(), [](const auto& entry) { return entry.second->mayChange.load(); });
}

// Raises holds first, so that no new transaction starts to change anything, then waits for those
// that already do. The limit is one point in time, so repeated wakeups do not extend the 4
// seconds. If changing transactions remain, the hold exists all the same, but isComplete is false.
DbHold::DbHold()
{
    static constexpr std::uint64_t patienceNs = 4'000'000'000;
    const std::uint64_t limit = clockMonotonicNs() + patienceNs;
    const Locked lock(DBV->mutex);
    holds++;
    while (mayAnyChange() && txnsChanged.waitUntil(DBV->mutex, limit)) {
    }
    isComplete = !mayAnyChange();
}

DbHold::~DbHold()
{
    const Locked lock(DBV->mutex);
    if (--holds == 0) txnsChanged.broadcast();
}

bool dbIsHeld()
{
    if (!DBV) return false;
    const Locked lock(DBV->mutex);
    return holds > 0;
}

// Lets go of the mutex during the call, so holds may have changed on return. The loop in
// dbMayChange() therefore tests it again before it waits.
static bool canLeave() REQUIRES(DBV->mutex)
{
    const Unlocked unlocked(DBV->mutex);
    return tmCanLeave();
}

// Waits while a DbHold exists, but not during the halt.
bool dbMayChange(DbTxnDesc& txn, bool waits)
{
    // A transaction that may already change passes even during a hold: the DbHold waits for it to
    // end, so making it wait here would leave both waiting for each other.
    if (txn.mayChange) return true;
    const Locked lock(DBV->mutex);
    while (holds > 0 && !pkIsHalting()) {
        if (!waits || tmIsCondemned(txn.tid)) return false;
        // A wait that times out is the chance to notice that the thread can leave; otherwise it
        // goes round again, which also finds a condemned transaction or the halt.
        if (!txnsChanged.waitFor(DBV->mutex, tmLookAgainMs) && canLeave() && !pkIsHalting()) return false;
    }
    txn.mayChange = true;
    return true;
}

// ---- Work ----------------------------------------------------------------------------------------------------------

void dbSuspendLogWrites() NO_THREAD_SAFETY_ANALYSIS { DBV->works.acquire(); }
void dbResumeLogWrites() NO_THREAD_SAFETY_ANALYSIS { DBV->works.release(); }

// The address of a thread-local variable differs between all living threads, so it serves as the
// thread's identity.
static const void* me()
{
    static thread_local char mine;
    return &mine;
}

// Lets one thread at a time work for the transaction, while that thread may nest further DbWork
// objects. The outermost one also takes a share of works, which dbSuspendLogWrites() takes
// exclusively and so waits until no work is under way.
DbWork::DbWork(DbTxnDesc& txn) NO_THREAD_SAFETY_ANALYSIS : txn(txn)
{
    const Locked lock(txn.latch);
#ifdef KORB_POINTS
    KORB_CHECK(txn.worker == me() || latchesHeld == 0 || dbInRecovery(), "DBTXN185");
#endif
    while (txn.worker && txn.worker != me()) txn.workDone.wait(txn.latch);
    txn.worker = me();
    // Nested work takes no second share, as it could wait behind a suspension that itself waits
    // for the first. If the share is not free at once, the latch is released for the wait; worker
    // is already set, so no other thread slips in.
    if (txn.workDepth++ > 0 || DBV->works.tryAcquireShared()) return;
    const Unlocked unlocked(txn.latch);
    DBV->works.acquireShared();
}

DbWork::~DbWork() NO_THREAD_SAFETY_ANALYSIS
{
    const Locked lock(txn.latch);
    if (--txn.workDepth > 0) return;
    txn.worker = nullptr;
    txn.workDone.signal();
    DBV->works.releaseShared();
}

// Gives back the share of works but stays the transaction's worker, so log writes can be suspended
// during the pause while other threads still cannot work for this transaction.
DbWorkPause::DbWorkPause(DbTxnDesc& txn) NO_THREAD_SAFETY_ANALYSIS
{
    const Locked lock(txn.latch);
    isWorking = txn.worker == me(); // another thread may be working for the transaction
    if (isWorking) DBV->works.releaseShared();
}

DbWorkPause::~DbWorkPause() NO_THREAD_SAFETY_ANALYSIS
{
    if (isWorking) DBV->works.acquireShared();
}

// ---- Taking back ---------------------------------------------------------------------------------------------------

static LogLsn lastLsnOf(DbTxnDesc& txn)
{
    const Locked lock(txn.latch);
    return txn.lastLsn;
}

// Undoes all changes after the save point. Throws DbPageLost and DbNoPageLeft.
static void dbUndoTo(DbTxnDesc& txn, LogLsn savePoint)
{
    LogRecord logged;
    std::vector<std::byte> converted;
    // The newest record is looked up once, so records logged by the undo itself are not visited.
    for (LogLsn lsn = lastLsnOf(txn); lsn > savePoint;) {
        DbLogRecord record;
        if (dbReadLogRecord(txn, lsn, logged) != 0 || logged.owner != logDb || !record.parse(logged, converted)) {
            outDiagf(HERE, "Transaction %s cannot be taken back: its log record %s cannot be read.",
                     tmFormatTsn(txn.tsn).c_str(), logLsnToString(lsn).c_str());
            pkException("DBTXN078");
        }
        if (record.type == recUpdate && (record.flags & recUndo)) dbActions[record.action].undo(txn, record);
        // Jumps over what is already undone or finished. Say updates 10 and 20 are followed by a
        // compensation 30 whose undoNextLsn is 10: the walk goes from 30 to 10 and does not undo
        // 20 again.
        lsn = record.type == recCompensation || record.type == recEndNTA ? record.undoNextLsn : record.prevLsn;
    }
}

DbSavePoint::DbSavePoint(DbTxnDesc& txn) : work(txn), txn(txn), undoBytes(txn.undoBytes)
{
    txn.savePoints.push_back(lastLsnOf(txn));
}

void DbSavePoint::release()
{
    // The level is the depth with this save point still on the stack: 1 for the outermost. Level 0
    // stands for the whole transaction in prepare() and end().
    const int level = static_cast<int>(txn.savePoints.size());
    dbCommitDeallocs(txn, level);
    dbCommitObjects(txn, level);
    txn.savePoints.pop_back();
    isOpen = false;
}

// For an undo that could not be finished: the transaction is condemned and the save point closed,
// so that nothing is thrown out of the destructor.
void DbSavePoint::leaveToTheEnd()
{
    tmCondemn(txn.tid);
    release();
}

DbSavePoint::~DbSavePoint()
{
    if (!isOpen) return;
    const int level = static_cast<int>(txn.savePoints.size());
    // The former value is put back at the end, since this may itself run within a larger rollback.
    const bool inRollback = txn.inRollback.exchange(true);
    try {
        dbUndoTo(txn, txn.savePoints.back());
        dbAbortDeallocs(txn, level);
        dbRollbackObjects(txn, level);
        txn.savePoints.pop_back();
        txn.undoBytes = undoBytes;
    } catch (const DbPageLost&) {
        leaveToTheEnd();
    } catch (const DbNoPageLeft&) {
        leaveToTheEnd();
    }
    txn.inRollback = inRollback;
}

DbNestedAction::DbNestedAction(DbTxnDesc& txn) : work(txn), txn(txn) { txn.savePoints.push_back(lastLsnOf(txn)); }

// Closes the action so that a later undo of the transaction can pass over it: began is the last
// LSN from before the action, where dbUndoTo() goes on after a recEndNTA that carries it. An
// action that logged nothing needs no end record.
DbNestedAction::~DbNestedAction()
{
    const int level = static_cast<int>(txn.savePoints.size());
    if (const LogLsn began = txn.savePoints.back(); lastLsnOf(txn) != began) {
        if (std::uncaught_exceptions() > exceptions) pkException("DBTXN079"); // the restart undoes the action
        dbWriteEndOf(txn, level, began);
        dbFreeDeallocs(txn, level);
    }
    txn.savePoints.pop_back();
}

// ---- The end -------------------------------------------------------------------------------------------------------

// Logs the commit. If pages are still to be freed, the record is a recEndNTA, and a recEnd follows when they are free.
TmVote DbTxnDesc::prepare(TmTxnDesc*)
{
    const DbWork work(*this);
    // Without a log record there is nothing to make durable, so the log is not forced.
    if (lastLsnOf(*this) == 0) {
        dbCommitObjects(*this, 0);
        return TmVote::readOnly;
    }
    dbWriteEndOf(*this, 0, 0);
    (void)POINT("db.commit.beforeForce");
    // The vote may be given only when the end record is on disk; otherwise a crash could lose a
    // transaction already reported as committed.
    logForce(lastLsnOf(*this));
    (void)POINT("db.commit.afterForce");
    return TmVote::commit;
}

void DbTxnDesc::end(TmTxnDesc*, bool aborts)
{
    const DbWork work(*this);
    if (aborts) {
        inRollback = true;
        try {
            dbUndoTo(*this, 0);
        } catch (const DbPageLost& lost) { // the next start continues here
            outMsgf(DB_UNDO_PENDING, tmFormatTsn(tsn), lost.page, dbVolumesOf(lost.page));
            // No end record is written on this way out, and the objects and deallocations stay
            // untouched, because the undo is not complete.
            return tmKeepTxn(tid);
        } catch (const DbNoPageLeft& full) {
            outMsgf(DB_UNDO_NEEDS_SPACE, tmFormatTsn(tsn), full.megabytes);
            return tmKeepTxn(tid);
        }
        dbRollbackObjects(*this, 0);
        dbAbortDeallocs(*this, 0);
        if (lastLsnOf(*this) != 0) dbWriteEnd(*this);
        return;
    }
    dbCommitObjects(*this, 0);
    if (dbFreeDeallocs(*this, 0)) dbWriteEnd(*this);
}
