// Brings restored pages up to date with log records: repeats the changes that the pages lack, and undoes the changes of
// transactions that had not ended.
#include "db/db_private.h"
#include "db/ic.h"
#include "kernel/check.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "output/trace.h"

// ---- Repeating -----------------------------------------------------------------------------------------------------

// Whether the record is the first change of a new space map. When the database is extended, the creation of its new
// maps is not logged.
static bool isOfNewMap(const DbLogRecord& record, const BufPage& page)
{
    return record.page % dbSmpPages == 0 && page.lsn() == 0;
}

void icRedoLogRecord(const DbLogRecord& record)
{
    if (record.type > recCompensation || !(record.flags & recRedo) || record.page >= DBV->capacity) return;
    const bool isWhole = dbIsWholePage(record);
    BufPage page = bufLatchPage(record.page, isWhole ? BufMode::fresh : BufMode::exclusive);
    if (!isWhole && page.lsn() >= record.lsn) return;
    if (isOfNewMap(record, page)) putLe64(page.data(), record.updtLsn);
    TRACE(ICLOG, "REDO: Redo of page=%u by Lsn=%s\n", record.page, logLsnToString(record.lsn).c_str());
    if (!dbRedoOnPage(record, page)) pkException("ICLOG106");
}

void icOnlineMediaRedo(LogLsn from)
{
    static constexpr std::uint64_t progressEvery = 4096;
    LogScan scan(from, logGetHeadLsn());
    LogRecord logged;
    std::vector<std::byte> converted;
    for (std::uint64_t count = 1; scan.next(logged); count++) {
        if (count % progressEvery == 0) outMsgf(IC_RESTORE_LOGREC_PROGRESS, count);
        if (logged.owner != logDb) continue;
        DbLogRecord record;
        KORB_CHECK(record.parse(logged, converted), "ICLOG107");
        if (!(record.flags & recMoved)) icRedoLogRecord(record); // moved records are copies of older ones
    }
}

// ---- Taking back ---------------------------------------------------------------------------------------------------

IcRestoredTxns::IcRestoredTxns() { DBV->inRecovery = true; }

// Logs the ends of the transactions. Otherwise the next restart would look for records that only the backup has.
IcRestoredTxns::~IcRestoredTxns()
{
    for (auto& [tsn, txn] : txns) {
        TmTxnDesc* const tid = txn->tid;
        if (txn->lastLsn != 0) dbWriteEnd(*txn);
        txn.reset();
        tmAbort(tid);
    }
    DBV->inRecovery = false;
}

void IcRestoredTxns::undo(const DbLogRecord& record)
{
    if (record.type != recUpdate || !(record.flags & recUndo)) return;
    KORB_CHECK(record.action < actCount && dbActions[record.action].undo, "ICLOG6773");
    std::unique_ptr<DbTxnDesc>& txn = txns[record.tsn];
    if (!txn) {
        TmTxnDesc* tid;
        KORB_CHECK(tmResurrectTxn(record.tsn, tid) == tmOk, "DBTXN6689");
        txn = std::make_unique<DbTxnDesc>(tid);
        txn->inRollback = true;
    }
    TRACE(ICLOG, "UNDO: Undo of page=%u by Lsn=%s.\n", record.page, logLsnToString(record.lsn).c_str());
    dbActions[record.action].undo(*txn, record);
}
