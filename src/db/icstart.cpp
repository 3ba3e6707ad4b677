// Gets the database ready for its backups: creates or converts the volume history, and settles an interrupted change of
// the log mode.
#include "db/db_private.h"
#include "db/ic.h"
#include "db/icvolhist.h"
#include "db/tmwaits.h"
#include "messages/command.h"
#include "messages/log.h"
#include "messages/output.h"
#include "output/outmsg.h"

// Makes the volume history usable at the start, and recovers from it the time of the last backup
// and, if the header page has no series number, the numbers of the last backups. Rows of the older
// history table move to the new one in transactions of at most 8 rows, so an interrupted move
// loses none and a later start continues it. The new table must exist before rows can move, hence
// openHistory() runs before convertHistory(). icStart() goes on with its next step after one of
// these has reported a failure.
static bool commit(TmTxn& txn)
{
    // Taken before end(), while the transaction is still open.
    const std::string name = tmFormatTsn(tmGetTsn(txn));
    const TmRc rc = txn.end();
    if (rc == tmAborted)
        outMsgf(ADM_TXN_ABORTED, HERE, name);
    else if (rc != tmOk)
        outMsgf(DIAG_TXN_INTERNAL_ERROR, HERE, name);
    return rc == tmOk;
}

// ---- The last backup -----------------------------------------------------------------------------------------------

static std::atomic<std::int64_t> lastBackup{0}; // seconds since 1970

void icNoteLastBackup(std::uint32_t time) { lastBackup = time; }

Date icGetLastBackupDate()
{
    const std::int64_t seconds = lastBackup;
    // 0 means that no backup is known.
    return seconds ? timeToDate(seconds) : noDate;
}

static TbRc findLastBackup(TmTxnDesc* txn)
{
    std::vector<VolHistRow> backups;
    const TbRc rc = icReadBackups(txn, backups);
    // Each row replaces the time of the one before, so the last row in the order of
    // icReadBackups() counts, not the largest time. Snapshots are left out.
    for (const VolHistRow& entry : backups)
        if (entry.type != VolHistType::dbSnapshot) lastBackup = entry.time;
    return rc;
}

static void openHistory()
{
    lastBackup = 0;
    TmTxn txn(HERE);
    const TbRc rc = findLastBackup(txn);
    if (rc == tbNoTable) {
        // A new table has no backups yet, so lastBackup stays 0.
        if (icCreateVolHistTable(txn) != 0) return;
    } else if (rc != tbOk) {
        return tbTell(HERE, rc);
    }
    (void)commit(txn);
}

// Finds the numbers of existing backups for a new header page.
static TbRc findBackups(TmTxnDesc* txn, IcHeader& last)
{
    std::vector<VolHistRow> backups;
    const TbRc rc = icReadBackups(txn, backups);
    for (const VolHistRow& entry : backups) {
        // Snapshots have a series of their own: dumps with series 5 and numbers 0 and 1, and a
        // snapshot of series 2 between them, give series 5, number 1 and snapshot series 2.
        if (entry.type == VolHistType::dbSnapshot) {
            last.snapshotSeries = entry.series;
            continue;
        }
        last.series = entry.series;
        last.number = entry.number;
        last.backupDate = entry.time;
    }
    return rc;
}

static void recallBackups()
try {
    const IcHeader header = icReadHeader();
    if (header.series != 0) return;
    IcHeader last{};
    last.fullRequired = true;
    if (findBackups(TmTxn(HERE), last) != tbOk) return;
    // The header is set only if the history knows more than it does, so an empty history changes
    // nothing.
    if (last.series != 0 || last.snapshotSeries > header.snapshotSeries) (void)icRecallBackups(last);
} catch (const DbPageLost&) { // reported already
}

// ---- The older form ------------------------------------------------------------------------------------------------
//
// The older form of the volume history has the columns 0 date, 1 volume, 2 type, 3 sequence number, 4 device class;
// further columns are not converted.

static constexpr const char* oldTable = "Sequential.Volume.History";
static constexpr int oldColumns = 9;
static constexpr int rowsInTxn = 8; // so few that the move works in a nearly full log or database

static bool convert(const TbRow& old, VolHistRow& entry)
{
    static constexpr VolHistType types[] = {VolHistType::dbDump, VolHistType::stgReuse, VolHistType::stgDelete};
    const std::uint64_t type = old[2].number();
    // The old type is an index into types, so only 0 to 2 can be converted.
    if (type >= std::size(types)) {
        outDiagf(HERE, "Unknown volume type %llu.", static_cast<unsigned long long>(type));
        return false;
    }
    entry.time = static_cast<std::uint32_t>(dateToTime(old[0].date()));
    entry.type = types[type];
    entry.sequence = static_cast<std::uint32_t>(old[3].number());
    entry.volume = old[1].text();
    entry.deviceClass = old[4].text();
    return true;
}

static bool tell(TbRc rc, Message<Here, Int, Text> otherwise, const char* table)
{
    if (rc == tbNoDbSpace)
        outMsgf(IC_VOLHIST_NO_DB_SPACE);
    else if (rc == tbNoLogSpace)
        outMsgf(IC_VOLHIST_NO_LOG_SPACE);
    else if (rc != tbOk)
        outMsgf(otherwise, HERE, rc.code, table);
    return rc == tbOk;
}

static bool moveRow(TmTxnDesc* txn, TbHandle& old, const TbRow& row)
{
    const auto keyColumns = static_cast<std::size_t>(old.counts().keyColumns);
    VolHistRow entry;
    // The row is converted first, so that one of an unknown type is not deleted. Deletion and
    // insertion belong to the caller's transaction, so a commit moves the row as a whole.
    return convert(row, entry) && tell(tbDelete(old, TbColumns(row).first(keyColumns)), DIAG_TB_DELETE, oldTable) &&
           tell(icInsertVolHist(txn, entry), DIAG_TB_INSERT, volumeHistory.name);
}

// Moves some rows to the new table, and drops the old table when it is empty. False: finished or failed.
static bool moveRows(TmTxn& txn)
{
    TbHandle* old;
    TbRc rc = tbOpen(txn, oldTable, old);
    if (rc == tbNoTable) return false;
    if (rc == tbOk) rc = tbSearchBounds(*old, {});
    if (!tell(rc, DIAG_TB_OPEN, oldTable)) return false;
    TbRow row;
    for (int i = 0; i < rowsInTxn; i++) {
        rc = tbFetchNext(*old, row);
        // No row at i = 0 means that the table is empty. 20 rows take five calls: 8, 8 and 4 rows,
        // then the drop, and a last call that finds no table and ends the loop.
        if (rc == tbNotFound && i == 0) return tell(tbDrop(txn, oldTable), DIAG_TB_DELETE, oldTable) && commit(txn);
        if (rc == tbNotFound) break;
        if (!tell(rc, DIAG_TB_FETCH, oldTable) || !moveRow(txn, *old, row)) return false;
    }
    return commit(txn);
}

static void convertHistory()
{
    for (bool mayHaveMore = true; mayHaveMore;) {
        // The transaction lives for one round, as moveRows() commits what it has moved.
        TmTxn txn(HERE);
        mayHaveMore = moveRows(txn);
    }
}

// ---- The start -----------------------------------------------------------------------------------------------------

static void tellUserOfHistory(const ThreadContext& owner)
{
    std::string name = "the server itself";
    if (owner.session) name = "session " + std::to_string(owner.session);
    // The process is named if both numbers are set.
    if (owner.process) name = "process " + std::to_string(owner.process);
    outMsgf(IC_VOLHIST_LOCK_CONFLICT, name);
}

void icStart()
{
    tmOnLongWait(LockType::volumeHistory, tellUserOfHistory);
    tbRegisterTableName(oldTable, oldColumns);
    openHistory();
    recallBackups();
    convertHistory();
    icSettleLogMode();
    icStartHistoryFiles();
}
