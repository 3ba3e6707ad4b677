// Pages that rollbacks may need. A rollback may have to split leaves to restore deleted rows.
#include <map>

#include "db/db.h"
#include "db/db_private.h"
#include "db/tbsplit.h"
#include "kernel/pkthread.h"

// ---- Reserved pages ------------------------------------------------------------------------------------------------

// An upper limit for the sum of all reservations.
static std::atomic<std::uint64_t> owed{0};
// Pages for all splits and joins of leaves. A transaction reserves those that were added since its first deletion.
static std::atomic<std::uint64_t> owedForStructure{0};
static std::atomic<std::uint64_t> removingTxns{0};

// For how many deleted rows a transaction reserves pages at a time.
static std::uint64_t rowsOfStep(std::uint64_t rows) { return rows < 64 ? 4 : 64; }
// Restoring a row seldom splits more than one leaf and one node above it. A full leaf that is emptied and filled again
// can become several leaves.
static constexpr std::uint64_t pagesOfRow = 2, pagesOfLeaf = 5;

static void noteStructure(std::uint64_t pages)
{
    owedForStructure += pages;
    owed += pages * removingTxns;
}
void dbNoteLeafSplit() { noteStructure(pagesOfRow); }
void dbNoteLeafJoin() { noteStructure(pagesOfLeaf); }

void dbNoteRemoved(DbTxnDesc& txn, PageAddr leaf, bool leavesGap)
{
    DbTxnDesc::Removed& removed = txn.removed;
    if (removed.rows == 0) {
        removingTxns++;
        removed.structureBefore = owedForStructure.load();
    }
    // `rows` grows before `owed`: otherwise dbCountReservedPages(), called in between, would make `owed` too low.
    const std::uint64_t rows = removed.rows++, step = rowsOfStep(rows);
    if (rows % step == 0) owed += pagesOfLeaf * step;
    const std::uint64_t place = std::uint64_t{leaf} * 2 + leavesGap;
    if (place == removed.lastLeaf) return;
    removed.lastLeaf = place;
    if (!removed.leaves.insert(place).second) return;
    removed.leafCount++;
    removed.leavesWithGaps += leavesGap;
}

void dbReturnReserved(DbTxnDesc& txn)
{
    if (txn.removed.rows.exchange(0) != 0) removingTxns--;
}

// The pages reserved for a transaction.
static std::uint64_t owedTo(const DbTxnDesc& txn)
{
    const std::uint64_t rows = txn.removed.rows;
    if (rows == 0) return 0;
    const std::uint64_t step = rowsOfStep(rows - 1), rowsToCome = (step - rows % step) % step;
    const std::uint64_t forStructure = owedForStructure - txn.removed.structureBefore;
    return std::min(pagesOfRow * (rows + rowsToCome), pagesOfLeaf * txn.removed.leafCount + forStructure) +
           pagesOfLeaf * rowsToCome;
}

std::uint64_t dbCountReservedPages()
{
    static PkMutex counting("owed pages");
    const Locked lock(counting);
    const std::uint64_t before = owed, now = dbSumOfTxns(owedTo);
    owed -= before - now; // keeps reservations that were added meanwhile
    return now;
}

std::uint64_t dbReservedPages()
{
    const std::uint64_t most = owed;
    return most <= dbFreePages() / 2 ? most : dbCountReservedPages();
}

// Transactions that delete rows may also insert rows. These pages are kept free for them, beyond the reserved ones.
static constexpr std::uint64_t forRemoving = 128;
static std::atomic<std::uint64_t> lent{0};

static bool hasUnreservedPages(std::uint64_t beyond = 0)
{
    static constexpr std::uint64_t forOthersAtOnce = 32; // for threads that have just passed this check
    if (removingTxns == 0) return true;
    const std::uint64_t free = dbFreePages(), kept = beyond + forOthersAtOnce;
    return free >= owed + kept || free >= dbCountReservedPages() + kept;
}

bool dbHasUnreservedPages()
{
    const bool has = hasUnreservedPages(forRemoving);
    if (has && lent != 0) lent = 0;
    return has;
}

bool dbLendPages(const DbTxnDesc& txn, bool isForSplit)
{
    if (2 * txn.removed.rows <= txn.insertedRows) return false;
    const bool isOwnGap = !isForSplit && removingTxns == 1;
    return isOwnGap || (lent += pagesOfRow) <= forRemoving;
}

// ---- Shortage of pages ---------------------------------------------------------------------------------------------

static std::uint64_t pagesToUndo(DbTxnDesc& txn)
{
    std::unordered_set<PageAddr> leaves;
    std::uint64_t bytes = 0;
    LogRecord logged;
    std::vector<std::byte> converted;
    for (LogLsn lsn = txn.lastLsn; lsn != 0;) {
        DbLogRecord record;
        if (dbReadLogRecord(txn, lsn, logged) != 0 || !record.parse(logged, converted)) break;
        if (record.type == recUpdate && record.action == actExtDelete) {
            leaves.insert(record.page);
            bytes += record.body.size();
        }
        lsn = record.type == recCompensation || record.type == recEndNTA ? record.undoNextLsn : record.prevLsn;
    }
    return leaves.size() + 2 * bytes / tbNodeArea;
}

std::uint32_t dbMegabytesToUndo(DbTxnDesc& txn)
{
    std::uint64_t pages = 0;
    if (dbInRecovery())
        for (DbTxnDesc* const open : dbRestartTxns()) pages += pagesToUndo(*open);
    else
        pages = pagesToUndo(txn);
    return static_cast<std::uint32_t>(pages / dbSmpPages + 1) * 4;
}

// ---- Joins that wait -----------------------------------------------------------------------------------------------

namespace
{
struct Join {
    std::string table;
    std::vector<std::byte> key; // a search for it ends at the leaf
};
} // namespace

static PkMutex joinsMutex("pages to be joined", LockRank::dbSpace);
static std::map<PageAddr, Join> waiting GUARDED_BY(joinsMutex);
static std::size_t sinceReadAhead GUARDED_BY(joinsMutex) = 0;
static std::atomic<bool> anyWaits{false};

void dbJoinLater(const std::string& table, PageAddr leaf, std::span<const std::byte> key)
{
    const Locked lock(joinsMutex);
    Join& join = waiting[leaf];
    join.table = table;
    join.key.assign(key.begin(), key.end());
    anyWaits = true;
}

static void readJoinsAhead() REQUIRES(joinsMutex)
{
    static constexpr std::size_t step = 512;
    if (waiting.size() < 2 * step || sinceReadAhead++ % step) return;
    std::vector<PageAddr> pages;
    for (auto next = std::next(waiting.begin(), step); pages.size() < step; ++next) pages.push_back(next->first);
    bufPrefetch(pages);
}

static std::pair<PageAddr, Join> takeWaiting()
{
    const Locked lock(joinsMutex);
    if (waiting.empty()) return {dbNullPage, {}};
    readJoinsAhead();
    auto taken = waiting.extract(waiting.begin());
    anyWaits = !waiting.empty();
    return {taken.key(), std::move(taken.mapped())};
}

void dbJoinLeaf(DbTxnDesc& txn, DbObjDesc& table, PageAddr leaf, std::span<const std::byte> key)
{
    const bool isPossible = !dbInRecovery() && hasUnreservedPages(); // a restart may need all log space
    if (!isPossible || tbJoinNodes(txn, table, key) == TbJoined::noRoom) dbJoinLater(table.name, leaf, key);
}

static TbJoined joinNow(DbTxnDesc& txn, const Join& join, int& most)
{
    const std::shared_ptr<DbObjDesc> table = dbFindObject(join.table);
    TbJoined joined = TbJoined::none;
    if (!table || table->kind != objTable) return joined;
    do joined = hasUnreservedPages() ? tbJoinNodes(txn, *table, join.key) : TbJoined::noRoom;
    while (--most > 0 && joined == TbJoined::some);
    return joined;
}

// Joins some of the waiting leaves. False: no leaf waits, or there is no room to join more.
static bool joinSome()
try {
    int most = 5000; // takes some 20 ms
    if (!anyWaits || !hasUnreservedPages() || !DbSpareLog(dbStructureBytes)) return false;
    TmTxn txn(HERE); // ends with an abort, which does not undo joins
    DbTxnDesc* const participant = dbParticipate(txn);
    if (!participant) return false;
    while (most > 0) {
        const auto [leaf, join] = takeWaiting();
        if (leaf == dbNullPage) return false;
        const TbJoined joined = joinNow(*participant, join, most);
        if (joined != TbJoined::none) dbJoinLater(join.table, leaf, join.key);
        if (joined == TbJoined::noRoom) return false;
    }
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

void dbJoinWaiting()
{
    static thread_local bool isJoining = false; // the end of the joining transaction also calls this
    if (isJoining) return;
    isJoining = true;
    (void)joinSome();
    isJoining = false;
}

static std::atomic<bool> stopsJoining{false};
static ThreadIndex joiningThread = -1; // used only by the thread that starts and ends the database

static void joinAll()
{
    while (!stopsJoining && joinSome()) continue;
}

static int joiningRoutine()
{
    joinAll();
    if (!anyWaits || stopsJoining) return 0;
    bufFullFlush(); // frees the log space that the restart has used
    dbCheckpointAndWait();
    joinAll();
    return 0;
}

void dbStartJoining()
{
    stopsJoining = false;
    if (joinSome() || anyWaits) (void)pkCreateThread("DbJoin", joiningRoutine, &joiningThread);
}

void dbStopJoining()
{
    stopsJoining = true;
    if (joiningThread >= 0) pkJoinThread(std::exchange(joiningThread, -1));
}

void dbForgetJoins()
{
    const Locked lock(joinsMutex);
    waiting.clear();
    anyWaits = false;
}
