// Checkpoints: log records that list the open transactions and the changed pages for a restart. After a checkpoint the
// log can be truncated.
#include "db/db.h"
#include "db/db_private.h"
#include "db/ic.h"
#include "kernel/pkthread.h"
#include "messages/db.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/point.h"

namespace
{
// `asked` numbers the requests, and `finished` is the number up to which they are served. The
// thread has work while the two differ. The mutex guards both counters, `ending` and the
// listeners.
struct Checkpoints {
    PkMutex mutex{"checkpoints"};
    PkCondition wanted, done;
    std::uint64_t asked = 0, finished = 0; // counters, so that a request during a checkpoint leads to another one
    bool ending = false;
    ThreadIndex thread = -1;
};
Checkpoints checkpoints;
constexpr LogLsn never = ~LogLsn{0};
// The value `never` also means that the due checkpoint has been requested already. takeCheckpoint
// sets a real LSN again.
std::atomic<LogLsn> nextAt{never}; // the LSN at which the next checkpoint is due
std::vector<void (*)()> listeners;
} // namespace

void dbOnCheckpoint(void (*routine)())
{
    const Locked lock(checkpoints.mutex);
    listeners.push_back(routine);
}

static void tellListeners()
{
    // The listeners run from a copy and without the mutex, so that one of them can request a
    // checkpoint, which locks the same mutex.
    std::vector<void (*)()> all;
    {
        const Locked lock(checkpoints.mutex);
        all = listeners;
    }
    for (void (*const listener)() : all) listener();
}

// ---- One checkpoint ------------------------------------------------------------------------------------------------

static LogLsn writeMark(DbRecordType type)
{
    // The other three bytes are zero. Four bytes are the least that DbLogRecord::parse accepts.
    const std::byte mark[4] = {std::byte{type}};
    return logWriteRecord(logDb, mark);
}

static void writeMove(const Tsn& tsn, const DbTxnDesc::LsnMove& move)
{
    std::byte record[32] = {std::byte{recLsnMap}};
    dbPutTsn(record + 4, tsn);
    putLe64(record + 16, move.from);
    putLe64(record + 24, move.to);
    logWriteRecord(logDb, record);
}

// Writes a checkpoint's records for a transaction under its latch.
static void writeTxn(DbTxnDesc& txn)
{
    std::byte record[40] = {std::byte{recTrans}, std::byte{0}, std::byte{2}};
    dbPutTsn(record + 4, txn.tsn);
    putLe64(record + 16, txn.lastLsn);
    putLe64(record + 24, txn.minLsn);
    putLe64(record + 32, txn.lastLsn);
    logWriteRecord(logDb, record);
    for (const DbTxnDesc::LsnMove& move : txn.moves) writeMove(txn.tsn, move);
    for (const DbTxnDesc::Dealloc& dealloc : txn.deallocs) // a rollback may still need pages that are not certain
        if (dealloc.isCertain) dbLogDealloc(txn, dealloc.page, true);
}

// The interval between checkpoints.
static std::uint64_t bytesBetween()
{
    // An eighth of the usable log, within limits: 80 MiB of log give 10 MiB, 1 GiB would give 128
    // MiB and is cut to 64 MiB, and 1 MiB would give 128 KiB and is raised to 256 KiB.
    static constexpr std::uint64_t most = 64 * 1024 * 1024, least = 256 * 1024;
    return std::clamp(std::uint64_t{logQuerySpace().usablePages} * lvmPageSize / 8, least, most);
}

// The log must be kept from the lowest of three LSNs: that of the changed pages, that of the open
// transactions and the pin. Whichever is lowest holds back truncation alone.
static LogLsn oldestNeeded() { return std::min({bufMinRecLsn(), dbMinTxnLsn(), icGetLogPinLsn()}); }

// Whether to take a checkpoint. When the log is full, all changed pages are written first, to free log space.
static bool wouldAllowTruncation()
{
    if (logCanSpare(0)) return true;
    bufFullFlush();
    // Segments are compared, not LSNs: an advance within the same segment counts as no gain, and
    // the checkpoint is skipped.
    return logSegmentOf(oldestNeeded()) > logSegmentOf(logGetTruncLsn());
}

static void takeCheckpoint()
{
    // This comes before the early return, because dbNoteLogged has set `nextAt` to `never`.
    // Otherwise a skipped checkpoint would be the last one that the growth of the log triggers.
    nextAt = logGetHeadLsn() + bytesBetween();
    if (!wouldAllowTruncation()) return;
    // Fixed before the first record is written. If transactions end during the checkpoint, only
    // the next one can truncate further.
    const LogLsn keep = oldestNeeded();
    const LogLsn begin = writeMark(recBeginCkpt);
    bufCheckpoint();
    dbForEachTxn(writeTxn);
    // The records must be on disk up to the end mark before the restart record refers to them.
    // Otherwise a crash in between could leave it pointing at an incomplete checkpoint.
    logForce(writeMark(recEndCkpt));
    (void)POINT("db.checkpoint.beforeRestartRecord");
    {
        const Locked lock(DBV->restartMutex);
        DBV->restart.checkpoint = begin;
        dbWriteRestart(DBV->restart);
    }
    (void)POINT("db.checkpoint.beforeTruncate");
    // Truncation comes after the restart record is written. Until then a restart would begin at
    // the previous checkpoint and might need the log that is cut here.
    logTruncate(keep);
    TRACE(DBCKPT, "Checkpoint at %s complete, the log is kept from %s.\n", logLsnToString(begin).c_str(),
          logLsnToString(keep).c_str());
}

static int checkpointThread()
{
    logSetCkptThread();
    const Locked lock(checkpoints.mutex);
    for (;;) {
        // A request that is still open is served even when `ending` is set; the thread returns
        // only once both counters are equal.
        while (!checkpoints.ending && checkpoints.asked == checkpoints.finished)
            checkpoints.wanted.wait(checkpoints.mutex);
        if (checkpoints.asked == checkpoints.finished) return 0;
        // Remembered before the mutex is released. If `asked` is 5 here and a request raises it to
        // 6 during the checkpoint, `finished` becomes 5 and the loop runs once more.
        const std::uint64_t served = checkpoints.asked;
        {
            const Unlocked unlocked(checkpoints.mutex);
            takeCheckpoint();
            tellListeners(); // also after a skipped checkpoint, since listeners can free log space
        }
        checkpoints.finished = served;
        checkpoints.done.broadcast();
    }
}

int dbStartCheckpoints()
{
    checkpoints.ending = false;
    // No lock is needed here, as the thread that shares the counters is only created below.
    checkpoints.asked = checkpoints.finished = 0;
    nextAt = logGetHeadLsn() + bytesBetween();
    return pkCreateThread("dbCheckpointThread", checkpointThread, &checkpoints.thread);
}

void dbStopCheckpoints()
{
    {
        const Locked lock(checkpoints.mutex);
        if (checkpoints.thread < 0) return;
        checkpoints.ending = true;
        checkpoints.wanted.signal();
    }
    // Joined without the mutex, since the thread must lock it again to see `ending` and return.
    pkJoinThread(checkpoints.thread);
    checkpoints.thread = -1;
    listeners.clear();
}

// The signal may precede the increment because the mutex is held over both: the woken thread can
// only look at the counters afterwards. The result is the value that `finished` must reach for
// this request.
static std::uint64_t ask()
{
    const Locked lock(checkpoints.mutex);
    checkpoints.wanted.signal();
    return ++checkpoints.asked;
}

void dbRequestCheckpoint() { ask(); }

// A request made while a checkpoint runs waits for the following one, because the running one may
// have missed the caller's latest changes. The return doesn't prove that a checkpoint was written:
// a skipped one raises `finished` too.
void dbCheckpointAndWait()
{
    const std::uint64_t asked = ask();
    const Locked lock(checkpoints.mutex);
    while (checkpoints.finished < asked && checkpoints.thread >= 0) checkpoints.done.wait(checkpoints.mutex);
}

void dbNoteLogged(LogLsn lsn)
{
    // The plain load keeps the usual case cheap. If several threads pass the LSN together, the
    // exchange gives the old value to one of them, and only that one makes the request.
    if (lsn >= nextAt.load(std::memory_order_relaxed) && nextAt.exchange(never) != never) dbRequestCheckpoint();
}

// ---- Room in a full log --------------------------------------------------------------------------------------------

static constexpr std::uint32_t mostRecordsMoved = 10'000;
static constexpr std::uint64_t mostBytesMoved = 512 * 1024;
static constexpr std::uint64_t bytesOfMove = 200; // the move is logged now and by the next checkpoint

// Writes a transaction's records again at the log's head. They are still found by their old LSNs.
static void moveRecords(DbTxnDesc& txn) REQUIRES(txn.latch)
{
    // The new places are collected here and reach the transaction only at the end. If a record
    // can't be read, `txn.moves` and `txn.minLsn` remain as they were, and the old records stay in
    // force.
    std::vector<DbTxnDesc::LsnMove> moved;
    LogRecord record;
    // A record may have been moved before. The chain of prevLsn still names its first LSN, so the
    // current place is looked up for reading, while the new entry again starts from the first LSN.
    const auto placeOf = [&](LogLsn lsn) {
        for (const DbTxnDesc::LsnMove& move : txn.moves)
            if (move.from == lsn) return move.to;
        return lsn;
    };
    for (LogLsn lsn = txn.lastLsn; lsn != 0;) {
        std::vector<std::byte> converted;
        DbLogRecord parsed;
        if (logReadRecord(placeOf(lsn), record) != 0 || !parsed.parse(record, converted)) return;
        const LogLsn previous = parsed.prevLsn;
        // This works for packed records too, since packing leaves type and flags in the first two
        // bytes.
        record.body[1] |= std::byte{recMoved};
        moved.push_back({lsn, logWriteRecord(logDb, record.body)});
        lsn = previous;
    }
    for (const DbTxnDesc::LsnMove& move : moved) writeMove(txn.tsn, move);
    // The copies and their map must be on disk before `minLsn` rises, because a checkpoint may
    // then truncate the originals.
    logForce(logGetHeadLsn() - 1);
    // The walk goes from the newest record to the oldest, so the first copy has the lowest new
    // LSN. If records at 300, 200 and 100 are copied to 1000, 1100 and 1200, `minLsn` becomes
    // 1000.
    txn.minLsn = moved.front().to;
    txn.moves = std::move(moved);
}

// Moves the records of the transactions that hold back the log most. True means that a move was
// tried, not that it helped; reclaim measures the gain itself.
static bool compressLog()
{
    if (icGetLogMode() != LogMode::normal || icIsBackupRunning()) return false;
    const LogLsn scanned = std::min(bufMinRecLsn(), dbLastCheckpoint());
    const LogLsn oldest = dbMinTxnLsn();
    bool hasMoved = false;
    dbForEachTxn([&](DbTxnDesc& txn) NO_THREAD_SAFETY_ANALYSIS {
        // Only transactions at the oldest LSN matter, as moving others frees nothing. Their last
        // record must also lie before both the changed pages' lowest LSN and the last checkpoint.
        if (txn.minLsn != oldest || txn.lastLsn >= scanned || txn.inRollback) return;
        if (txn.logRecs > mostRecordsMoved || txn.logBytes > mostBytesMoved) return;
        // For 1,000 records with 100,000 bytes the log must spare 100,000 + 1,000 * 200 = 300,000
        // bytes; else moving would make the shortage worse.
        if (!logCanSpare(txn.logBytes + txn.logRecs * bytesOfMove)) return;
        outMsgf(DB_LOGCOMP_STARTED);
        moveRecords(txn);
        outMsgf(DB_LOGCOMP_ENDED);
        hasMoved = true;
    });
    return hasMoved;
}

// Whether only backups keep the log from truncation.
static bool isKeptForBackups()
{
    const std::uint64_t first = logSegmentOf(logKeptFrom());
    bool isNeeded = false;
    // Transactions that never wait for the log are left out. Any other one that reaches into the
    // first kept segment means that the end of a backup alone would free nothing.
    dbForEachTxn([&](const DbTxnDesc& txn) { isNeeded |= !txn.neverWaitsForLog && logSegmentOf(txn.minLsn) <= first; });
    const bool isForRunning = icIsBackupRunning() && logSegmentOf(icGetLogPinLsn()) <= first;
    return !isNeeded && (isForRunning || icGetLogMode() == LogMode::rollForward);
}

// Waits for the end of a backup, which frees log space. True: a backup has ended since the caller read `wasExpected`.
static bool awaitBackup(DbTxnDesc& txn, bool wasExpected)
{
    static constexpr int patienceMs = 60'000, stepMs = 20, lookMs = 1000;
    if (txn.neverWaitsForLog) return false;
    const bool isKept = isKeptForBackups();
    if (isKept && !wasExpected) dbCheckpointAndWait();
    // Nothing is expected any more. If the caller saw a backup before its attempt, it has ended
    // since and another attempt is worthwhile; if not, there is nothing to wait for.
    if (!icIsBackupExpected()) return wasExpected;
    if (!isKept) return false;
    const DbWorkPause pause(txn); // otherwise the backup would wait for this thread
    // `ms` adds up the delays and not the time that really passed: at most 3,000 steps of 20 ms,
    // with a checkpoint requested at 0, 1000, 2000 and so on.
    for (int ms = 0; icIsBackupExpected(); ms += stepMs) {
        if (ms >= patienceMs || tmIsCondemned(txn.tid) || pkDelayThread(stepMs)) return false;
        if (ms % lookMs == 0) dbRequestCheckpoint(); // a checkpoint's listeners cancel a backup without progress
    }
    return true;
}

// Tries ever more costly means, and stops as soon as the log is kept from a later LSN than
// `keptFrom`: a checkpoint, then writing all changed pages, then moving old records. Each needs a
// checkpoint after it, since only that truncates the log.
static bool reclaim(DbTxnDesc& txn, LogLsn keptFrom)
{
    static PkMutex reclaiming("reclaiming of log space");
    const auto hasGained = [=] { return logKeptFrom() > keptFrom; };
    const Locked lock(reclaiming);
    // Another thread may have gained space while this one waited for the mutex.
    if (hasGained()) return true;
    TRACE(LOGCOMP, "Tsn=%s needs log space: %s\n", tmFormatTsn(txn.tsn).c_str(), logShowLsns().c_str());
    dbCheckpointAndWait();
    if (hasGained()) return true;
    bufFullFlush();
    dbCheckpointAndWait();
    if (hasGained()) return true;
    if (!compressLog()) return false;
    dbCheckpointAndWait();
    return hasGained();
}

bool dbReclaimLog(DbTxnDesc& txn, LogLsn keptFrom)
{
    bool wasExpected;
    do {
        // Read before the attempt, so that a backup that ends during reclaim is noticed by
        // awaitBackup and leads to one more attempt.
        wasExpected = icIsBackupExpected();
        if (reclaim(txn, keptFrom)) return true;
    } while (awaitBackup(txn, wasExpected));
    return logKeptFrom() > keptFrom;
}

LogLsn dbLastCheckpoint()
{
    const Locked lock(DBV->restartMutex);
    return DBV->restart.checkpoint;
}

// ---- The restart record --------------------------------------------------------------------------------------------

bool dbReadRestart(DbRestart& record)
{
    std::byte bytes[72];
    lvmReadRestartRecord(restartDb, bytes);
    record.installId = le32(bytes + 4);
    record.version = le32(bytes + 8);
    record.formatCapacity = le32(bytes + 12);
    record.capacity = le32(bytes + 16);
    record.newCapacity = le32(bytes + 20);
    record.formatDate = le32(bytes + 24);
    record.resizeDate = le32(bytes + 28);
    record.checkpoint = le64(bytes + 32);
    record.access = std::uint8_t(bytes[40]);
    record.loadedDump = le32(bytes + 44);
    // The fields are filled in even if the result is false. A message is written here only for a
    // known record with another version.
    if (!lvmIsRestartRecordKnown(bytes, 1)) return false;
    if (record.version == DbRestart().version) return true;
    outMsgf(DB_RESTART_UNKNOWN, record.version, DbRestart().version);
    return false;
}

void dbWriteRestart(const DbRestart& record)
{
    // Zeroed first, so that the bytes without a field, such as 41 to 43, have a fixed content. The
    // offsets must match those in dbReadRestart.
    std::byte bytes[72] = {};
    putLe16(bytes, 1);
    putLe16(bytes + 2, 72);
    putLe32(bytes + 4, record.installId);
    putLe32(bytes + 8, record.version);
    putLe32(bytes + 12, record.formatCapacity);
    putLe32(bytes + 16, record.capacity);
    putLe32(bytes + 20, record.newCapacity);
    putLe32(bytes + 24, record.formatDate);
    putLe32(bytes + 28, record.resizeDate);
    putLe64(bytes + 32, record.checkpoint);
    bytes[40] = std::byte{record.access};
    putLe32(bytes + 44, record.loadedDump);
    lvmWriteRestartRecord(restartDb, bytes);
}
