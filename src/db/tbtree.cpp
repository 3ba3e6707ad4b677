// Changes and finds rows.
#include "db/tbtree.h"

#include "db/tbcol.h"
#include "db/tblog.h"
#include "db/tbprefetch.h"
#include "db/tbsplit.h"
#include "kernel/check.h"
#include "platform/point.h"

// An additional result of insertIntoLeaf and replaceInLeaf, which therefore return int. It must
// differ from each TbTreeRc value and does not reach callers outside: tbTreeInsert and
// tbTreeReplace answer it by calling tbMakeRoom without any latch held and then search again from
// the root.
static constexpr int needsRoom = 20;

BufMode tbChanging(const DbObjDesc& table) { return table.isTemporary() ? BufMode::temporary : BufMode::exclusive; }

bool tbSharesPartition(const TbNode& node, TbBytes key)
{
    // A leaf that has partition columns but no partition key yet matches no key. An insert then
    // asks for room, and tbMakeRoom gives the empty leaf its partition.
    return node.partCols() == 0 ||
           (!node.partitionKey().empty() && tbCompareKeys(key, node.partitionKey(), node.partCols()) == 0);
}

TbBytes tbStoredKey(const TbNode& node, TbBytes key)
{
    // With one partition column, key (5, 7) is stored as (7), and copyRow puts the 5 back in
    // front. The columns are cut off unchecked, so the leaf must share the key's partition.
    return node.partCols() == 0 ? key : key.subspan(static_cast<std::size_t>(tbEncodedLen(key, node.partCols())));
}

// ---- From the root to a leaf ---------------------------------------------------------------------------------------

// Latches the leaf that the key belongs to. Each child is latched before its parent is released. `floor` gets the
// highest key that the previous leaf may contain; empty: no previous leaf.
static BufPage descend(DbObjDesc& table, TbBytes key, int columns, BufMode leafMode,
                       std::vector<std::byte>* floor = nullptr)
{
    // Cleared first, so `key` must not lie in the same vector.
    if (floor) floor->clear();
    BufPage page = bufLatchPage(table.home, BufMode::shared);
    while (TbNode(page.data()).isLeaf()) { // a tree of one node; it can grow before it is latched again
        if (leafMode == BufMode::shared) return page;
        // The latch is given up before it is taken in another mode, so the root can stop being a
        // leaf in between. It is therefore tested again, and if it has grown, the descent starts
        // anew with a shared latch.
        page.release();
        page = bufLatchPage(table.home, leafMode);
        if (TbNode(page.data()).isLeaf()) return page;
        page.release();
        page = bufLatchPage(table.home, BufMode::shared);
    }
    for (;;) {
        const TbNode node(page.data());
        const int index = node.childIndex(key, columns);
        // The last entry on the right edge of the tree is bounded by the highest key, so each key
        // has a child.
        KORB_CHECK(index >= 0, "TBUTIL045");
        // The entry before the chosen one bounds everything to the left. A lower level overwrites
        // it with a closer bound; at index 0 the bound from above stays. With entries 100 and 200
        // and key 150 it is 100, and a child with entries 120 and 160 makes it 120.
        if (floor && index > 0) {
            const TbBytes before = node.record(index - 1).key;
            floor->assign(before.begin(), before.end());
        }
        // Determined before `page` is replaced, because `node` refers to the page that is then
        // released.
        const bool reachesLeaves = node.level() == 1;
        page = bufLatchPage(node.child(index), reachesLeaves ? leafMode : BufMode::shared);
        if (reachesLeaves) return page;
    }
}

BufPage tbLatchLeaf(DbObjDesc& table, TbBytes key) { return descend(table, key, table.keyColumns, tbChanging(table)); }

// ---- Changes -------------------------------------------------------------------------------------------------------

static void putRow(DbTxnDesc* txn, DbObjDesc& table, BufPage& page, int index, const TbRecord& row,
                   const DbLogRecord* undone = nullptr)
{
    TbNode node(page.data());
    // The row may have more columns than the node was made for, so the node's count is raised
    // before the row goes in.
    if (node.numCols() < table.columns) node.setNumCols(table.columns);
    tbLogRow(txn, table, page, actExtInsert, index, row, undone);
    node.insert(index, row.key, row.data);
}

static void takeRow(DbTxnDesc* txn, DbObjDesc& table, BufPage& page, int index, const DbLogRecord* undone = nullptr)
{
    TbNode node(page.data());
    // The record is a view into the page and must be logged before it is removed.
    tbLogRow(txn, table, page, actExtDelete, index, node.record(index), undone);
    node.remove(index);
}

static int insertIntoLeaf(DbTxnDesc* txn, DbObjDesc& table, TbBytes key, TbBytes data, const DbLogRecord* undone)
{
    const LatchedShared latch(table.latch);
    BufPage page = descend(table, key, table.keyColumns, tbChanging(table));
    const TbNode node(page.data());
    // The search result is of no use in a leaf of another partition, so this comes first. All
    // refusals come before the first change, which lets the caller repeat the call.
    if (!tbSharesPartition(node, key)) return needsRoom;
    const TbNode::Found found = node.search(key, table.keyColumns);
    if (found.equal) return treeExists;
    const TbBytes stored = tbStoredKey(node, key);
    if (!node.fits(stored.size(), data.size())) return needsRoom;
    // Temporary tables do not use the database's pages this way, and a rollback or recovery must
    // not be refused for lack of space while it puts a row back.
    const bool isEntitled = !txn || txn->inRollback || dbInRecovery();
    if (!isEntitled && !dbHasUnreservedPages() && !dbLendPages(*txn, false)) return treeNoDbSpace;
    if (txn) txn->insertedRows++;
    (void)POINT("tb.insert");
    putRow(txn, table, page, found.index, {stored, data}, undone);
    (void)POINT("tb.inserted");
    return treeOk;
}

// Whether the log has room for a row's record and its undo.
static bool hasLogRoom(DbTxnDesc* txn, std::size_t rowSize) { return !txn || dbLogRoom(*txn, 2 * rowSize + 512); }

TbTreeRc tbTreeInsert(DbTxnDesc* txn, DbObjDesc& table, TbBytes key, TbBytes data, const DbLogRecord* undone)
{
    const std::optional<DbWork> work = dbWorkFor(txn);
    // Checked before any latch is taken, for the row's size in both the record and its undo.
    if (!hasLogRoom(txn, key.size() + data.size())) return treeNoLogSpace;
    // After tbMakeRoom nothing is latched, and another thread may use the new room first. One
    // split may also not be enough, so this repeats until the row fits or there is an error.
    for (;;) {
        const int rc = insertIntoLeaf(txn, table, key, data, undone);
        if (rc != needsRoom) return TbTreeRc(rc);
        if (const TbTreeRc failed = tbMakeRoom(txn, table, key, data.size())) return failed;
    }
}

TbTreeRc tbTreeDelete(DbTxnDesc* txn, DbObjDesc& table, TbBytes key, std::vector<std::byte>* removed,
                      const DbLogRecord* undone)
{
    const std::optional<DbWork> work = dbWorkFor(txn);
    // The row's size is not known before the search, so the largest possible one is assumed.
    if (!hasLogRoom(txn, tbMaxRecord)) return treeNoLogSpace;
    // Carried out of the block, so that the join is asked for after the latches are released.
    // tbJoinNodes takes the table's latch alone, which cannot be had while this call holds it
    // shared.
    PageAddr leaf;
    bool isNearlyEmpty;
    {
        const LatchedShared latch(table.latch);
        BufPage page = descend(table, key, table.keyColumns, tbChanging(table));
        const TbNode node(page.data());
        const TbNode::Found found = node.search(key, table.keyColumns);
        if (!found.equal) return treeNotFound;
        // Copied now, because the data lies in the page and is gone after takeRow.
        if (removed) {
            const TbBytes data = node.record(found.index).data;
            removed->assign(data.begin(), data.end());
        }
        if (txn && !undone) dbNoteRemoved(*txn, page.address(), true);
        takeRow(txn, table, page, found.index, undone);
        leaf = page.address();
        // Tested after the removal. The root is left out, as it has no neighbour to join with.
        isNearlyEmpty = page.address() != table.home && tbIsNearlyEmpty(node);
    }
    if (isNearlyEmpty && txn) dbJoinLeaf(*txn, table, leaf, key);
    return treeOk;
}

static int replaceInLeaf(DbTxnDesc* txn, DbObjDesc& table, TbBytes key, const TbReplacement& replacement,
                         std::vector<std::byte>& data, const TbUndoneUpdate* undone)
{
    const LatchedShared latch(table.latch);
    BufPage page = descend(table, key, table.keyColumns, tbChanging(table));
    const TbNode node(page.data());
    const TbNode::Found found = node.search(key, table.keyColumns);
    if (!found.equal) return treeNotFound;
    const TbRecord old = node.record(found.index);
    // Runs again on every retry, with the row as it is then, so the replacement must build `data`
    // from its argument alone. The caller owns `data`, since it needs the size for tbMakeRoom.
    replacement(old.data, data);
    // An unchanged row is neither logged nor written. An undo goes on even then, because its two
    // steps pass on the log records that they undo.
    if (!undone && std::equal(data.begin(), data.end(), old.data.begin(), old.data.end())) return treeOk;
    const std::size_t freed = node.recordSpace(old.key.size(), old.data.size());
    const std::size_t needed = node.recordSpace(old.key.size(), data.size());
    // The old row's space counts as free. If it takes 100 bytes, the new one 130 and 20 are free,
    // 130 is more than 120 and a split is needed; with 30 free it fits.
    if (needed > node.freeSpace() + freed) return needsRoom;
    if (txn && !undone) {
        // Only a row that grows can use up more space, so others are not refused.
        if (needed > freed && !dbHasUnreservedPages() && !dbLendPages(*txn, false)) return treeNoDbSpace;
        dbNoteRemoved(*txn, page.address(), needed < freed);
    }
    // Removing first frees the space that the new row may need, and leaves `index` as its right
    // place. `old` is not valid any more after this, which is why the stored key is taken from
    // `key`. In an undo the removal answers the update's insertion, and the insertion its
    // deletion.
    takeRow(txn, table, page, found.index, undone ? &undone->insertion : nullptr);
    putRow(txn, table, page, found.index, {tbStoredKey(node, key), data}, undone ? &undone->deletion : nullptr);
    return treeOk;
}

TbTreeRc tbTreeReplace(DbTxnDesc* txn, DbObjDesc& table, TbBytes key, const TbReplacement& replacement,
                       const TbUndoneUpdate* undone)
{
    const std::optional<DbWork> work = dbWorkFor(txn);
    // Both the old and the new row are logged, and neither size is known yet.
    if (!hasLogRoom(txn, 2 * tbMaxRecord)) return treeNoLogSpace;
    std::vector<std::byte> data;
    for (;;) {
        const int rc = replaceInLeaf(txn, table, key, replacement, data, undone);
        if (rc != needsRoom) return TbTreeRc(rc);
        if (const TbTreeRc failed = tbMakeRoom(txn, table, key, data.size())) return failed;
    }
}

// ---- Searches ------------------------------------------------------------------------------------------------------

static void copyRow(const TbNode& node, int index, TbEncodedRow& row)
{
    // Puts the partition's columns, the stored key and the data one behind the other, so the
    // reader gets the complete key and a row that no longer depends on the page.
    const TbBytes shared = node.partitionKey();
    const TbRecord record = node.record(index);
    row.keySize = shared.size() + record.key.size();
    row.bytes.resize(row.keySize + record.data.size());
    auto at = row.bytes.begin();
    for (const TbBytes part : {shared, record.key, record.data}) at = std::copy(part.begin(), part.end(), at);
}

static bool isEmptied(const TbNode& leaf)
{
    // An empty leaf without neighbours is the only leaf of an empty table, and there is nothing to
    // join it with.
    return leaf.numRecs() == 0 && (leaf.leftSib() != dbNullPage || leaf.rightSib() != dbNullPage);
}

namespace
{
// The page stays latched as long as the Place holds it, so callers release it before they start
// other work on the tree. `passedEmpty` is set even if no row was found.
struct Place { // the position of a row; without a page: no row
    BufPage page{};
    int index = 0;
    bool passedEmpty = false;
};
} // namespace

static Place findFrom(BufPage page, int index)
{
    bool passedEmpty = false;
    // Goes right until a leaf has a row at the index. The next leaf is latched before this one is
    // released, so no split or change can slip in between.
    while (index >= TbNode(page.data()).numRecs()) {
        passedEmpty |= isEmptied(TbNode(page.data()));
        const PageAddr right = TbNode(page.data()).rightSib();
        if (right == dbNullPage) return {{}, 0, passedEmpty};
        page = bufLatchPage(right, BufMode::shared);
        index = 0;
    }
    return {std::move(page), index, passedEmpty};
}

// Finds the previous row. Latches are only taken from left to right, so the previous leaf is searched from the root.
static Place findBefore(DbObjDesc& table, BufPage page, int index, std::vector<std::byte> floor)
{
    bool passedEmpty = false;
    // `index` is the place where the key would be, so the wanted row is the one before it. At 0
    // the leaf has no such row and the previous leaf is needed.
    while (index <= 0) {
        passedEmpty |= isEmptied(TbNode(page.data()));
        page.release();
        // An empty floor means that this was the first leaf.
        if (floor.empty()) return {{}, 0, passedEmpty};
        std::vector<std::byte> next;
        // The floor is the highest key the previous leaf may contain, so a descent with it ends
        // there, even if that leaf was split meanwhile. `next` is a separate vector, since descend
        // clears it while still reading `floor`.
        page = descend(table, floor, table.keyColumns, BufMode::shared, &next);
        // One past the last row, so the final subtraction gives the last row, and an empty leaf
        // continues the loop.
        index = TbNode(page.data()).numRecs();
        floor = std::move(next);
    }
    return {std::move(page), index - 1, passedEmpty};
}

static Place seek(DbObjDesc& table, TbBytes key, int columns, TbSeek seek)
{
    // A marker after the given columns is above all rows that begin with them.
    std::vector<std::byte> beyond;
    // For key (5) and one column the marker gives (5, highest): `after` then finds the first row
    // beyond group 5, and `atOrBefore` its last row. The other two ways search with the key
    // itself, which is below all rows of its group. Without columns the marker alone is above all
    // rows.
    if (seek == TbSeek::after || seek == TbSeek::atOrBefore) {
        beyond.assign(key.begin(), key.end());
        beyond.resize(key.size() + 1);
        KORB_CHECK(tbSetHighKey(std::span(beyond).last(1), 1) == 1, "TBTREE011");
        key = beyond;
        columns++;
    }
    std::vector<std::byte> floor;
    BufPage page = descend(table, key, columns, BufMode::shared, &floor);
    // The search gives a negative index if the key is below the leaf's partition; all rows are
    // then above it, as with 0.
    const int index = std::max(0, TbNode(page.data()).search(key, columns).index);
    if (seek == TbSeek::atOrAfter || seek == TbSeek::after) return findFrom(std::move(page), index);
    return findBefore(table, std::move(page), index, std::move(floor));
}

// Queues an empty leaf to be joined. `step`: the direction from the key's leaf to it; 0: the table has no rows.
static void noteEmptyLeaf(DbObjDesc& table, TbBytes key, int step)
{
    // Only tables of the database are joined. For the others an empty leaf simply stays.
    if (table.isTemporary()) return;
    try {
        // The caller must have released its page latch, as this descends the tree again. The
        // search already has its result, so a lost page must not make it fail.
        tbJoinBeside(table, key, step);
    } catch (const DbPageLost&) { // reported already
    }
}

static void takeLeaf(const Place& place, TbPosition& position)
{
    // One buffer for each position, used again for every leaf of the scan.
    if (!position.copy) position.copy = std::make_unique_for_overwrite<std::byte[]>(lvmPageSize);
    std::memcpy(position.copy.get(), place.page.data(), lvmTrailerAt);
    // Taken under the same latch as the copy, so a later isCurrent refers to exactly the copied
    // state.
    position.seen = BufSeen(place.page);
    position.leaf = place.page.address();
    position.index = place.index;
}

TbTreeRc tbTreeSeek(DbObjDesc& table, TbBytes key, int columns, TbSeek how, TbEncodedRow& row, TbPosition* position)
{
    const LatchedShared latch(table.latch);
    Place place = seek(table, key, columns, how);
    const bool isFound{place.page};
    if (isFound) copyRow(TbNode(place.page.data()), place.index, row);
    if (isFound && position) {
        takeLeaf(place, *position);
        // A new search breaks the sequence of leaves, so read-ahead starts to count anew.
        position->leavesPassed = position->leavesAhead = 0;
    }
    place.page.release();
    const bool isUpwards = how == TbSeek::atOrAfter || how == TbSeek::after;
    // The empty leaf was passed before the row was reached: going upwards it lies to the left of
    // the row's leaf, going downwards to the right.
    if (place.passedEmpty && isFound) noteEmptyLeaf(table, row.key(), isUpwards ? -1 : 1);
    // Only a search without key columns covers the whole table. With columns, finding nothing does
    // not show that the table is empty.
    if (place.passedEmpty && !isFound && columns == 0) noteEmptyLeaf(table, {}, 0);
    return isFound ? treeOk : treeNotFound;
}

// ---- Scans ---------------------------------------------------------------------------------------------------------

static bool isWithin(const TbEncodedLimits& limits, const TbNode& leaf, int index, const DbObjDesc& table)
{
    // Limits count the table's columns, but the stored key lacks the partition's. With two key
    // columns, one of them in the partition, limit column 1 is column 0 of the stored key, and
    // limit column 3 is column 1 of the data.
    const int keyColumns = table.keyColumns - leaf.partCols(), column = limits.column - leaf.partCols();
    // The column belongs to the partition and is not stored in the record. The row counts as
    // within, so the limits are only a preselection that the reader has to complete.
    if (column < 0) return true;
    const TbRecord record = leaf.record(index);
    const TbBytes columns = column < keyColumns ? record.key : record.data;
    const int before = tbEncodedLen(columns, column < keyColumns ? column : column - keyColumns);
    if (before < 0) return true; // the reader gets the error
    const TbBytes value = columns.subspan(static_cast<std::size_t>(before));
    // Both limits are inclusive, and an empty one leaves its side open.
    return (limits.low.empty() || tbCompareKeys(value, limits.low, 1) >= 0) &&
           (limits.high.empty() || tbCompareKeys(value, limits.high, 1) <= 0);
}

// Copies the first row within the limits, beginning at the position; if there is none, the last row that was checked.
static void copyWanted(const DbObjDesc& table, TbPosition& position, int step, TbEncodedRow& row)
{
    const TbNode leaf(position.copy.get());
    const int last = step > 0 ? leaf.numRecs() - 1 : 0;
    const auto isWanted = [&](const TbEncodedLimits& limits) { return isWithin(limits, leaf, position.index, table); };
    std::uint64_t read = 1;
    // Stops at the last row in the scan's direction without testing it. The scan therefore always
    // has a row to stand on, and the next step moves on to another leaf.
    for (; position.index != last && !std::all_of(position.limits.begin(), position.limits.end(), isWanted); read++)
        position.index += step;
    bufCountRequests(read);
    copyRow(leaf, position.index, row);
}

static bool stepInLeaf(const DbObjDesc& table, TbPosition& position, int step, TbEncodedRow& row)
{
    const int index = position.index + step;
    // Works on the copy without a latch. If the page has changed since it was copied, the copy may
    // lack new rows or still have removed ones, so the slower way through the tree is taken.
    if (index < 0 || index >= TbNode(position.copy.get()).numRecs() || !position.seen.isCurrent()) return false;
    position.index = index;
    copyWanted(table, position, step, row);
    return true;
}

static TbTreeRc stepTo(DbObjDesc& table, Place place, int step, TbPosition& position, TbEncodedRow& row)
{
    const bool isFound{place.page};
    // Compared before takeLeaf overwrites the position's leaf.
    const bool isOtherLeaf = isFound && place.page.address() != position.leaf;
    if (isFound) takeLeaf(place, position);
    // Released before the empty leaf is queued and leaves are read ahead, as both need the caller
    // to hold no page latch.
    place.page.release();
    if (isFound) copyWanted(table, position, step, row);
    // The key is that of the new row if one was found, and the empty leaf lies behind it.
    // Otherwise the position has not moved and the empty leaf lies ahead.
    if (place.passedEmpty) noteEmptyLeaf(table, position.key(), isFound ? -step : step);
    if (isOtherLeaf) tbReadAhead(table, position, step);
    return isFound ? treeOk : treeNotFound;
}

// Latches the position's leaf if it has not changed since it was copied.
static BufPage unchangedLeaf(const TbPosition& position)
{
    BufPage page;
    if (position.leaf < DBV->capacity) // the database may have been reduced
        page = bufLatchPage(position.leaf, BufMode::shared);
    // Tested only after latching, so a leaf found unchanged also stays so while the caller uses
    // it. Otherwise the empty result sends the caller through the tree.
    if (page && !position.seen.isCurrent()) page.release();
    return page;
}

TbTreeRc tbTreeNext(DbObjDesc& table, TbPosition& position, TbEncodedRow& row)
{
    if (stepInLeaf(table, position, 1, row)) return treeOk;
    const LatchedShared latch(table.latch);
    BufPage page = unchangedLeaf(position);
    // An unchanged leaf still leads to its right neighbour, which saves the descent. If it has
    // changed, the index may belong to another row, so the position's key is searched instead.
    Place place = page ? findFrom(std::move(page), position.index + 1)
                       : seek(table, position.key(), table.keyColumns, TbSeek::after);
    return stepTo(table, std::move(place), 1, position, row);
}

TbTreeRc tbTreePrev(DbObjDesc& table, TbPosition& position, TbEncodedRow& row)
{
    if (stepInLeaf(table, position, -1, row)) return treeOk;
    const LatchedShared latch(table.latch);
    // There is no short way through the left link, since latches are taken from left to right; the
    // previous leaf is found from the root.
    return stepTo(table, seek(table, position.key(), table.keyColumns, TbSeek::before), -1, position, row);
}

TbTreeRc tbTreeFind(DbObjDesc& table, TbBytes key, TbEncodedRow& row)
{
    const LatchedShared latch(table.latch);
    const BufPage page = descend(table, key, table.keyColumns, BufMode::shared);
    const TbNode node(page.data());
    const TbNode::Found found = node.search(key, table.keyColumns);
    if (!found.equal) return treeNotFound;
    // Copied while `page` is still latched, so the row cannot change halfway.
    copyRow(node, found.index, row);
    return treeOk;
}
