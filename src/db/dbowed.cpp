// Pages that rollbacks may need. Where a transaction deleted rows others may put theirs meanwhile, and putting the old
// ones back then splits leaves. So free pages are owed to the open transactions: while there are no more of them than
// that, nobody else takes a page, fills a gap in a leaf or joins leaves. Rows that are deleted in this state find their
// gaps as they left them.
#include <unordered_map>

#include "db/db_private.h"
#include "db/tbsplit.h"
#include "db/tbtree.h"

// ---- What is owed --------------------------------------------------------------------------------------------------

// Never less than what is owed to all. It only grows, in steps, so that transactions seldom meet there; it is counted
// anew when pages seem to be scarce.
static std::atomic<std::uint64_t> owed{0};
// A transaction is owed what came after its first row.
static std::atomic<std::uint64_t> owedForStructure{0};
static std::atomic<std::uint64_t> removingTxns{0};

// Small transactions count exactly enough for a full database to take theirs, large ones seldom touch the sum.
static std::uint64_t rowsOfStep(std::uint64_t rows) { return rows < 64 ? 4 : 64; }
// A row that comes back splits one leaf at most, and seldom a node above. A leaf that was full and is filled again
// whatever the order of its rows becomes five at most.
static constexpr std::uint64_t pagesOfRow = 2, pagesOfLeaf = 5;

static void noteStructure(std::uint64_t pages)
{
    owedForStructure += pages;
    owed += pages * removingTxns;
}
void dbNoteLeafSplit() { noteStructure(pagesOfRow); } // rows that are missing may now belong to either leaf
void dbNoteLeafJoin() { noteStructure(pagesOfLeaf); } // the leaf can be emptied once more

void dbNoteRemoved(dbTxnDesc& txn, PageAddr leaf, bool leavesGap)
{
    dbTxnDesc::Removed& removed = txn.removed;
    if (removed.rows == 0) {
        removingTxns++;
        removed.structureBefore = owedForStructure.load();
    }
    // The sum follows the rows: who counts it anew in between finds either both or the row.
    const std::uint64_t rows = removed.rows++, step = rowsOfStep(rows);
    if (rows % step == 0) owed += pagesOfLeaf * step;
    const std::uint64_t place = std::uint64_t{leaf} * 2 + leavesGap;
    if (place == removed.lastLeaf) return;
    removed.lastLeaf = place;
    if (!removed.leaves.insert(place).second) return;
    removed.leafCount++;
    removed.leavesWithGaps += leavesGap;
}

void dbReturnOwed(dbTxnDesc& txn)
{
    if (txn.removed.rows.exchange(0) != 0) removingTxns--;
}

// With the rows that were added to the sum and have not come yet.
static std::uint64_t owedTo(const dbTxnDesc& txn)
{
    const std::uint64_t rows = txn.removed.rows;
    if (rows == 0) return 0;
    const std::uint64_t step = rowsOfStep(rows - 1), rowsToCome = (step - rows % step) % step;
    const std::uint64_t forStructure = owedForStructure - txn.removed.structureBefore;
    return std::min(pagesOfRow * (rows + rowsToCome), pagesOfLeaf * txn.removed.leafCount + forStructure) +
           pagesOfLeaf * rowsToCome;
}

static std::uint64_t countOwed()
{
    static pkMutex counting("&dbOwedCounting");
    const Locked lock(counting);
    const std::uint64_t before = owed, now = dbSumOfTxns(owedTo);
    owed -= before - now; // what others have added meanwhile stays
    return now;
}

std::uint64_t dbOwedPages()
{
    const std::uint64_t most = owed;
    return most <= dbFreePages() / 2 ? most : countOwed();
}

bool dbHasUnowedPages()
{
    static constexpr std::uint64_t forOthersAtOnce = 32; // who looked at the same time and has not changed it yet
    if (removingTxns == 0) return true;
    const std::uint64_t free = dbFreePages();
    return free >= owed + forOthersAtOnce || free >= countOwed() + forOthersAtOnce;
}

// ---- Joins that wait -----------------------------------------------------------------------------------------------

namespace
{
struct Join {
    std::shared_ptr<dbObjDesc> table;
    std::vector<std::byte> key;
};
using Joins = std::unordered_map<PageAddr, Join>; // by the leaf
} // namespace

static pkMutex joinsMutex("&DBV->joinsMutex", LockRank::dbSpace);
static Joins waiting GUARDED_BY(joinsMutex);
static std::atomic<bool> anyWaits{false};

static void wait(PageAddr leaf, Join join)
{
    const Locked lock(joinsMutex);
    waiting.insert_or_assign(leaf, std::move(join));
    anyWaits = true;
}

static Joins takeWaiting()
{
    const Locked lock(joinsMutex);
    anyWaits = false;
    return std::exchange(waiting, {});
}

void dbForgetJoins() { takeWaiting(); }

void dbJoinLeaf(dbTxnDesc& txn, dbObjDesc& table, PageAddr leaf, std::span<const std::byte> key)
{
    if (dbInRecovery()) return; // the tree is right as it is
    if (dbHasUnowedPages()) return tbJoinNodes(txn, table, key);
    if (auto object = dbFindObject(table.name)) wait(leaf, {std::move(object), {key.begin(), key.end()}});
}

// The table may have been dropped meanwhile.
static void joinNow(dbTxnDesc& txn, const Join& join)
{
    const std::shared_ptr<dbObjDesc> table = dbOpenObject(txn.tsn, join.table->name);
    if (!table) return;
    if (table == join.table) tbJoinNodes(txn, *table, join.key);
    dbCloseObject(*table);
}

void dbJoinWaiting()
{
    static thread_local bool isJoining = false; // the end of the transaction below comes here, too
    if (!anyWaits || isJoining || !dbHasUnowedPages()) return;
    isJoining = true;
    try {
        tmTxn txn(HERE); // aborts: joins stay all the same, and nobody waits for the log
        dbTxnDesc* const participant = txn ? dbParticipate(txn) : nullptr;
        for (auto& [leaf, join] : takeWaiting()) {
            if (participant && dbHasUnowedPages())
                joinNow(*participant, join);
            else
                wait(leaf, std::move(join));
        }
    } catch (const std::bad_alloc&) { // the trees are right as they are
    }
    isJoining = false;
}
