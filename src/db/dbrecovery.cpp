// Database recovery: repeats the logged changes that are missing on the volumes, then undoes the changes of uncommitted
// transactions.
#include <algorithm>
#include <map>
#include <set>
#include <unordered_map>

#include "db/db_private.h"
#include "db/tbundo.h"
#include "kernel/check.h"
#include "messages/db.h"
#include "output/outmsg.h"
#include "output/trace.h"

// Brings the database to a consistent state after a restart, in passes that share one list of open
// transactions and one of pages. The analysis reads the log from the last checkpoint and fills
// both lists. Redo then repeats what the pages lack, starting at the oldest change listed, which
// may precede the checkpoint. Only then are pages freed and changes undone, as both need pages in
// their latest state. Incomplete structure changes of all transactions are undone before any rows,
// and each transaction leaves the list when nothing of it remains to be undone. This flag stays
// set throughout the passes.
bool dbInRecovery() { return DBV->inRecovery; }

namespace
{
struct OpenTxn {
    TmTxnDesc* tid = nullptr;
    std::unique_ptr<DbTxnDesc> txn;

    OpenTxn() = default;
    OpenTxn(const OpenTxn&) = delete;
    OpenTxn& operator=(const OpenTxn&) = delete;
    ~OpenTxn()
    {
        // The descriptor was made from tid, so it must go before the transaction is aborted.
        txn.reset();
        if (tid) tmAbort(tid);
    }
};

class Recovery
{
public:
    void analyse(LogLsn from, LogLsn head);
    void redo(LogLsn head);
    void freePages();
    void undoStructure();
    void undo();

private:
    OpenTxn& open(const Tsn& tsn, LogLsn lsn);
    void analyse(const DbLogRecord& record);
    void noteChange(const DbLogRecord& record);
    void noteOpenTxn(const DbLogRecord& record);
    void noteDealloc(const DbLogRecord& record);
    void redo(const DbLogRecord& record);
    void prefetch();

    // Transactions whose end has not been read. The nodes of a map stay in place, which OpenTxn
    // needs as it can be neither copied nor moved.
    std::map<Tsn, OpenTxn> txns;
    std::unordered_map<PageAddr, LogLsn> pages; // pages that may lack changes, with the LSN of the first such change
    std::set<PageAddr> lost;                    // pages without a good copy
};
} // namespace

static void forEachRecord(LogLsn from, LogLsn to, auto routine)
{
    if (from >= to) return;
    LogScan scan(from, to);
    LogRecord logged;
    std::vector<std::byte> converted;
    while (scan.next(logged)) {
        if (logged.owner != logDb) continue;
        DbLogRecord record;
        if (!record.parse(logged, converted)) logGiveUp("that record makes no sense", logged.lsn);
        if (!(record.flags & recMoved)) routine(record); // moved records are copies of older ones
    }
}

// ---- Transactions and pages to recover -----------------------------------------------------------------------------

OpenTxn& Recovery::open(const Tsn& tsn, LogLsn lsn)
{
    // Creates an empty entry for an unknown transaction; the missing descriptor shows that it is
    // new. Only then does lsn count, as the first guess for minLsn.
    OpenTxn& opened = txns[tsn];
    if (opened.txn) return opened;
    KORB_CHECK(tmResurrectTxn(tsn, opened.tid) == tmOk, "DBREC8911");
    opened.txn = std::make_unique<DbTxnDesc>(opened.tid);
    opened.txn->inRollback = true;
    opened.txn->minLsn = lsn;
    return opened;
}

// The log holds the distance from the record's page: page 64 with value 5 means page 69.
static PageAddr freedPage(const DbLogRecord& record) { return record.page + record.value; }

void Recovery::noteChange(const DbLogRecord& record)
{
    OpenTxn& opened = open(record.tsn, record.lsn);
    DbTxnDesc& txn = *opened.txn;
    // A page whose release was not confirmed by a recEndNTA is forgotten once its transaction
    // changes something else.
    std::erase_if(txn.deallocs, [](const auto& dealloc) { return !dealloc.isCertain; });
    // Finds where undoing has to start. If 300 was undone by a compensation at 400 that points to
    // 200, undo resumes at 200 and does not take 300 back twice. A change that cannot be undone
    // moves nothing, unless it is the first record seen of the transaction: then its predecessor
    // leads to the older ones.
    if (record.type == recCompensation)
        txn.undoNextLsn = record.undoNextLsn;
    else if (record.flags & recUndo)
        txn.undoNextLsn = record.lsn;
    else if (txn.lastLsn == 0)
        txn.undoNextLsn = record.prevLsn;
    txn.lastLsn = record.lsn;
    // emplace keeps an existing entry, so the LSN of the first change stays.
    if (record.flags & recRedo) pages.emplace(record.page, record.lsn);
    // The page has been freed in the log already, so freePages() must not free it again.
    if (record.action == actDeallocPage && record.type == recUpdate)
        std::erase_if(txn.deallocs, [&](const auto& dealloc) { return dealloc.page == freedPage(record); });
}

void Recovery::noteOpenTxn(const DbLogRecord& record)
{
    DbTxnDesc& txn = *open(record.tsn, record.lsn).txn;
    txn.lastLsn = txn.undoNextLsn = le64(&record.all[16]);
    txn.minLsn = le64(&record.all[24]);
}

void Recovery::noteDealloc(const DbLogRecord& record)
{
    OpenTxn& opened = open(record.tsn, record.lsn);
    const PageAddr page = le32(&record.all[16]);
    // A page is listed once, and the newer record decides whether its release is certain.
    std::erase_if(opened.txn->deallocs, [&](const auto& dealloc) { return dealloc.page == page; });
    opened.txn->deallocs.push_back({0, page, record.all[2] != std::byte{0}});
}

void Recovery::analyse(const DbLogRecord& record)
{
    switch (record.type) {
    case recUpdate:
    case recCompensation:
        return noteChange(record);
    case recEnd:
        // This also aborts the resurrected transaction, through the destructor of OpenTxn.
        txns.erase(record.tsn);
        return;
    case recEndNTA: {
        OpenTxn& opened = open(record.tsn, record.lsn);
        opened.txn->lastLsn = record.lsn;
        // Undo jumps over the finished action: with changes at 200 and 300 and a recEndNTA at 400
        // that points to 100, it goes on at 100 and the two changes stay.
        opened.txn->undoNextLsn = record.undoNextLsn;
        for (DbTxnDesc::Dealloc& dealloc : opened.txn->deallocs) dealloc.isCertain = true;
        return;
    }
    case recTrans:
        return noteOpenTxn(record);
    case recLsnMap:
        open(record.tsn, record.lsn).txn->moves.push_back({le64(&record.all[16]), le64(&record.all[24])});
        return;
    case recDealloc:
        return noteDealloc(record);
    case recDirtyPage: {
        const auto [page, isNew] = pages.emplace(le32(&record.all[4]), le64(&record.all[8]));
        // The lower LSN wins, since redo must not start too late: a page noted at 500 and listed
        // here with 300 gets 300.
        if (!isNew) page->second = std::min(page->second, le64(&record.all[8]));
        return;
    }
    case recBeginCkpt:
    case recEndCkpt:
    case recIcSeries:
    case recIcVolume:
        return;
    }
    logGiveUp("that record is of an unknown type", record.lsn);
}

void Recovery::analyse(LogLsn from, LogLsn head)
{
    outMsgf(DB_LOG_ANALYSIS_PASS);
    forEachRecord(from, head, [&](const DbLogRecord& record) { analyse(record); });
}

// ---- Repeating the changes -----------------------------------------------------------------------------------------

bool dbRedoOnPage(const DbLogRecord& record, BufPage& page)
{
    // updtLsn is the LSN that the page must have before the change. Another one means that the
    // change does not fit these contents, so the page is left alone. A record of the whole page
    // needs no earlier contents.
    if (!dbIsWholePage(record) && record.updtLsn != 0 && record.updtLsn != page.lsn()) {
        outDiagf(HERE, "Error applying update to database page %u; Page Lsn = %s, Log Record Update Lsn = %s.",
                 record.page, logLsnToString(page.lsn()).c_str(), logLsnToString(record.updtLsn).c_str());
        return false;
    }
    if (record.action >= actCount || !dbActions[record.action].redo) logGiveUp("that change is unknown", record.lsn);
    dbActions[record.action].redo(record, page.data());
    page.changed(record.lsn);
    return true;
}

void Recovery::redo(const DbLogRecord& record)
{
    if (record.type > recCompensation || !(record.flags & recRedo)) return;
    const auto wanted = pages.find(record.page);
    // A page that is not listed lacks nothing, and changes before its LSN are on the volume
    // already.
    if (wanted == pages.end() || record.lsn < wanted->second || record.page >= DBV->capacity) return;
    const bool isWhole = dbIsWholePage(record);
    // A whole page replaces whatever was lost, so this comes before the test below, and later
    // records apply again.
    if (isWhole) lost.erase(record.page);
    if (lost.contains(record.page)) return;
    BufPage page;
    try {
        page = bufLatchPage(record.page, isWhole ? BufMode::fresh : BufMode::exclusive);
    } catch (const DbPageLost&) {
        lost.insert(record.page);
        return;
    }
    if (page.lsn() >= record.lsn) {
        // Spares latching the page for changes it has: if its LSN is 700, the record at 500 sets
        // 701 here, and those at 600 and 700 return at the lookup above.
        wanted->second = page.lsn() + 1;
        return;
    }
    if (!dbRedoOnPage(record, page)) lost.insert(record.page); // the volume has an old copy of the page
}

void Recovery::prefetch()
{
    std::vector<PageAddr> wanted;
    for (const auto& [page, lsn] : pages)
        if (page < DBV->capacity) wanted.push_back(page);
    std::sort(wanted.begin(), wanted.end());
    // With 1000 frames and 800 pages only the 500 with the lowest addresses are read ahead, so
    // they do not fill the whole buffer. The others are read when redo latches them.
    wanted.resize(std::min<std::size_t>(wanted.size(), bufGetStats().frames / 2));
    bufPrefetch(wanted);
}

void Recovery::redo(LogLsn head)
{
    outMsgf(DB_LOG_REDO_PASS);
    // Without listed pages this stays at head, and nothing is scanned.
    LogLsn from = head;
    for (const auto& [page, lsn] : pages) from = std::min(from, lsn);
    from = std::max(from, logGetTruncLsn()); // a page can be listed with an LSN slightly before its first change
    prefetch();
    forEachRecord(from, head, [&](const DbLogRecord& record) { redo(record); });
    // Throws only after all records are read, because a later record of the whole page may have
    // restored a lost one.
    if (!lost.empty() && DBV->isStarting) throw DbPageLost(*lost.begin());
}

// ---- Taking back ---------------------------------------------------------------------------------------------------

void Recovery::freePages()
{
    for (auto& [tsn, opened] : txns) {
        DbTxnDesc& txn = *opened.txn;
        // Frees a page only if the log says that its transaction no longer needs it.
        std::erase_if(txn.deallocs, [](const auto& dealloc) { return !dealloc.isCertain; });
        dbRecover([&txn] { dbFreeDeallocs(txn, 0); });
    }
}

// Undoes an incomplete change of a tree's structure, which can block the way to other rows.
static void undoStructureOf(DbTxnDesc& txn)
{
    LogRecord logged;
    std::vector<std::byte> converted;
    while (txn.undoNextLsn != 0) {
        DbLogRecord record;
        if (dbReadLogRecord(txn, txn.undoNextLsn, logged) != 0 || !record.parse(logged, converted))
            logGiveUp("the change there cannot be taken back", txn.undoNextLsn);
        const bool isOfRow = record.action == actExtInsert || record.action == actExtDelete;
        // Stops at the first row change or finished action, going backwards. What is older than
        // that is left to undo(), which continues at the undoNextLsn reached here.
        if (record.type == recEndNTA || (record.type == recUpdate && isOfRow)) return;
        if (record.type == recUpdate && (record.flags & recUndo))
            dbRecover([&] { dbActions[record.action].undo(txn, record); });
        txn.undoNextLsn = record.type == recCompensation ? record.undoNextLsn : record.prevLsn;
    }
}

void Recovery::undoStructure()
{
    for (auto& [tsn, opened] : txns) undoStructureOf(*opened.txn);
}

// Undoes changes of all transactions together, the newest first.
void Recovery::undo()
{
    outMsgf(DB_LOG_UNDO_PASS);
    const LogReadBack readsAhead;
    TbUndo rows;
    LogRecord logged;
    std::vector<std::byte> converted;
    while (!txns.empty()) {
        // With one transaction at 900 and another at 700, the first goes back until it falls below
        // 700, then the other has its turn. The maximum is 0 only when all are finished, so the
        // ends are written last.
        const auto next = std::max_element(txns.begin(), txns.end(), [](const auto& a, const auto& b) {
            return a.second.txn->undoNextLsn < b.second.txn->undoNextLsn;
        });
        DbTxnDesc& txn = *next->second.txn;
        if (txn.undoNextLsn == 0) {
            // Row changes that were collected must be taken back before the log says that the
            // transaction has ended.
            rows.finish();
            dbWriteEnd(txn);
            txns.erase(next);
            continue;
        }
        DbLogRecord record;
        if (dbReadLogRecord(txn, txn.undoNextLsn, logged) != 0 || !record.parse(logged, converted))
            logGiveUp("the change there cannot be taken back", txn.undoNextLsn);
        TRACE(DBTXN, "Undo of %s by %s\n", logLsnToString(record.lsn).c_str(), tmFormatTsn(txn.tsn).c_str());
        if (record.type == recUpdate && (record.flags & recUndo))
            dbRecover([&] {
                // Returns true if the change was taken into the collection. Otherwise the
                // collected ones are finished first, so that this older change is not undone
                // before them.
                if (rows.add(txn, record)) return;
                rows.finish();
                dbActions[record.action].undo(txn, record);
            });
        const bool isDone = record.type == recCompensation || record.type == recEndNTA;
        txn.undoNextLsn = isDone ? record.undoNextLsn : record.prevLsn;
    }
}

void dbRestartRecovery()
{
    const LogLsn checkpoint = dbLastCheckpoint(), head = logGetHeadLsn();
    // The log has to reach beyond the checkpoint, or there is nothing from which the open
    // transactions could be found.
    if (checkpoint >= head) logGiveUp("it ends before that", checkpoint);
    DBV->inRecovery = true;
    Recovery recovery;
    recovery.analyse(checkpoint, head);
    recovery.redo(head);
    recovery.freePages();
    recovery.undoStructure();
    recovery.undo();
    DBV->inRecovery = false;
    outMsgf(DB_RESTART_COMPLETE);
}
