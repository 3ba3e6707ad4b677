// Rows in and out of b-trees, and searches. The common case changes one leaf; when that has no room, or is left nearly
// empty, the structure is changed first or afterwards, as a nested action.
#include "db/tbtree.h"

#include "db/tbcol.h"
#include "db/tblog.h"
#include "db/tbprefetch.h"
#include "db/tbsplit.h"
#include "kernel/check.h"
#include "platform/point.h"

static constexpr int needsRoom = 20;

BufMode tbChanging(const dbObjDesc& table) { return table.isTemporary() ? BufMode::temporary : BufMode::exclusive; }

bool tbSharesPartition(const TbNode& node, TbBytes key, const dbObjDesc& table)
{
    return node.partCols() == 0 || (!node.partitionKey().empty() &&
                                    tbCompareKeys(key, node.partitionKey(), node.partCols(), table.order()) == 0);
}

TbBytes tbStoredKey(const TbNode& node, TbBytes key)
{
    return node.partCols() == 0 ? key : key.subspan(static_cast<std::size_t>(tbEncodedLen(key, node.partCols())));
}

// ---- The way down --------------------------------------------------------------------------------------------------

// The leaf to which the key belongs. The child is latched before its parent is given back, so that no change of
// structure comes in between. The floor is the highest key that the leaf before it may hold; empty: there is none.
static bufPage descend(dbObjDesc& table, TbBytes key, int columns, BufMode leafMode,
                       std::vector<std::byte>* floor = nullptr)
{
    if (floor) floor->clear();
    bufPage page = bufLatchPage(table.home, BufMode::shared);
    while (TbNode(page.data()).isLeaf()) { // a tree of one node, unless it grows just now
        if (leafMode == BufMode::shared) return page;
        page.release();
        page = bufLatchPage(table.home, leafMode);
        if (TbNode(page.data()).isLeaf()) return page;
        page.release();
        page = bufLatchPage(table.home, BufMode::shared);
    }
    for (;;) {
        const TbNode node(page.data());
        const int index = node.childIndex(key, columns, table.order());
        KORB_CHECK(index >= 0, "TBUTIL045");
        if (floor && index > 0) {
            const TbBytes before = node.record(index - 1).key;
            floor->assign(before.begin(), before.end());
        }
        const bool reachesLeaves = node.level() == 1;
        page = bufLatchPage(node.child(index), reachesLeaves ? leafMode : BufMode::shared);
        if (reachesLeaves) return page;
    }
}

bufPage tbLatchLeaf(dbObjDesc& table, TbBytes key) { return descend(table, key, table.keyColumns, tbChanging(table)); }

// ---- Changes -------------------------------------------------------------------------------------------------------

static void putRow(dbTxnDesc* txn, dbObjDesc& table, bufPage& page, int index, const TbRecord& row,
                   const DbLogRecord* undone = nullptr)
{
    TbNode node(page.data());
    if (node.numCols() < table.columns) node.setNumCols(table.columns);
    tbLogRow(txn, table, page, actExtInsert, index, row, undone);
    node.insert(index, row.key, row.data);
}

static void takeRow(dbTxnDesc* txn, dbObjDesc& table, bufPage& page, int index, const DbLogRecord* undone = nullptr)
{
    TbNode node(page.data());
    tbLogRow(txn, table, page, actExtDelete, index, node.record(index), undone);
    node.remove(index);
}

static int insertIntoLeaf(dbTxnDesc* txn, dbObjDesc& table, TbBytes key, TbBytes data, const DbLogRecord* undone)
{
    const ObjectShared latch(table);
    bufPage page = descend(table, key, table.keyColumns, tbChanging(table));
    const TbNode node(page.data());
    if (!tbSharesPartition(node, key, table)) return needsRoom;
    const TbNode::Found found = node.search(key, table.keyColumns, table.order());
    if (found.equal) return treeExists;
    const TbBytes stored = tbStoredKey(node, key);
    if (!node.fits(stored.size(), data.size())) return needsRoom;
    const bool isEntitled = !txn || txn->inRollback || dbInRecovery();
    if (!isEntitled && !dbHasUnowedPages() && !dbLendPages(*txn, false)) return treeNoDbSpace;
    if (txn) txn->insertedRows++;
    (void)POINT("tb.insert");
    putRow(txn, table, page, found.index, {stored, data}, undone);
    (void)POINT("tb.inserted");
    return treeOk;
}

// What a row's record and the one that takes it back need, generously.
static bool hasLogRoom(dbTxnDesc* txn, std::size_t rowSize) { return !txn || dbLogRoom(*txn, 2 * rowSize + 512); }

TbTreeRc tbTreeInsert(dbTxnDesc* txn, dbObjDesc& table, TbBytes key, TbBytes data, const DbLogRecord* undone)
{
    const std::optional<DbWork> work = dbWorkFor(txn);
    if (!hasLogRoom(txn, key.size() + data.size())) return treeNoLogSpace;
    for (;;) {
        const int rc = insertIntoLeaf(txn, table, key, data, undone);
        if (rc != needsRoom) return TbTreeRc(rc);
        if (const TbTreeRc split = tbMakeRoom(txn, table, key, data.size())) return split;
    }
}

TbTreeRc tbTreeDelete(dbTxnDesc* txn, dbObjDesc& table, TbBytes key, std::vector<std::byte>* removed,
                      const DbLogRecord* undone)
{
    const std::optional<DbWork> work = dbWorkFor(txn);
    if (!hasLogRoom(txn, tbMaxRecord)) return treeNoLogSpace;
    PageAddr leaf;
    bool isNearlyEmpty;
    {
        const ObjectShared latch(table);
        bufPage page = descend(table, key, table.keyColumns, tbChanging(table));
        const TbNode node(page.data());
        const TbNode::Found found = node.search(key, table.keyColumns, table.order());
        if (!found.equal) return treeNotFound;
        if (removed) {
            const TbBytes data = node.record(found.index).data;
            removed->assign(data.begin(), data.end());
        }
        if (txn && !undone) dbNoteRemoved(*txn, page.address(), true);
        takeRow(txn, table, page, found.index, undone);
        leaf = page.address();
        isNearlyEmpty = page.address() != table.home && tbIsNearlyEmpty(node);
    }
    if (isNearlyEmpty && txn) dbJoinLeaf(*txn, table, leaf, key);
    return treeOk;
}

static int replaceInLeaf(dbTxnDesc* txn, dbObjDesc& table, TbBytes key, const TbReplacement& replacement,
                         std::vector<std::byte>& data, const TbUndoneUpdate* undone)
{
    const ObjectShared latch(table);
    bufPage page = descend(table, key, table.keyColumns, tbChanging(table));
    const TbNode node(page.data());
    const TbNode::Found found = node.search(key, table.keyColumns, table.order());
    if (!found.equal) return treeNotFound;
    const TbRecord old = node.record(found.index);
    replacement(old.data, data);
    if (!undone && std::equal(data.begin(), data.end(), old.data.begin(), old.data.end())) return treeOk;
    const std::size_t freed = node.recordSpace(old.key.size(), old.data.size());
    const std::size_t needed = node.recordSpace(old.key.size(), data.size());
    if (needed > node.freeSpace() + freed) return needsRoom;
    if (txn && !undone) {
        if (needed > freed && !dbHasUnowedPages() && !dbLendPages(*txn, false)) return treeNoDbSpace;
        dbNoteRemoved(*txn, page.address(), needed < freed);
    }
    takeRow(txn, table, page, found.index, undone ? &undone->insertion : nullptr);
    putRow(txn, table, page, found.index, {tbStoredKey(node, key), data}, undone ? &undone->deletion : nullptr);
    return treeOk;
}

TbTreeRc tbTreeReplace(dbTxnDesc* txn, dbObjDesc& table, TbBytes key, const TbReplacement& replacement,
                       const TbUndoneUpdate* undone)
{
    const std::optional<DbWork> work = dbWorkFor(txn);
    if (!hasLogRoom(txn, 2 * tbMaxRecord)) return treeNoLogSpace;
    std::vector<std::byte> data;
    for (;;) {
        const int rc = replaceInLeaf(txn, table, key, replacement, data, undone);
        if (rc != needsRoom) return TbTreeRc(rc);
        if (const TbTreeRc split = tbMakeRoom(txn, table, key, data.size())) return split;
    }
}

// ---- Searches ------------------------------------------------------------------------------------------------------

static void copyRow(const TbNode& node, int index, TbRow& row)
{
    const TbBytes shared = node.partitionKey();
    const TbRecord record = node.record(index);
    row.bytes.assign(shared.begin(), shared.end());
    row.bytes.insert(row.bytes.end(), record.key.begin(), record.key.end());
    row.keySize = row.bytes.size();
    row.bytes.insert(row.bytes.end(), record.data.begin(), record.data.end());
    row.columns = node.numCols();
}

static void fetch(const bufPage& page, int index, TbPosition& position, TbRow& row)
{
    copyRow(TbNode(page.data()), index, row);
    position.leaf = page.address();
    position.index = index;
    position.lsn = page.lsn();
    position.key.assign(row.key().begin(), row.key().end());
}

static bool isEmptied(const TbNode& leaf)
{
    return leaf.numRecs() == 0 && (leaf.leftSib() != dbNullPage || leaf.rightSib() != dbNullPage);
}

static TbTreeRc fetchFrom(bufPage page, int index, TbPosition& position, TbRow& row)
{
    while (index >= TbNode(page.data()).numRecs()) {
        position.passedEmpty |= isEmptied(TbNode(page.data()));
        const PageAddr right = TbNode(page.data()).rightSib();
        if (right == dbNullPage) return treeNotFound;
        page = bufLatchPage(right, BufMode::shared);
        index = 0;
    }
    fetch(page, index, position, row);
    return treeOk;
}

// The row before a place. Latches are taken from left to right only, so the leaf before is reached from the root again.
static TbTreeRc fetchBefore(dbObjDesc& table, bufPage page, int index, std::vector<std::byte> floor,
                            TbPosition& position, TbRow& row)
{
    while (index <= 0) {
        position.passedEmpty |= isEmptied(TbNode(page.data()));
        if (floor.empty()) return treeNotFound;
        page.release();
        std::vector<std::byte> next;
        page = descend(table, floor, table.keyColumns, BufMode::shared, &next);
        index = TbNode(page.data()).numRecs();
        floor = std::move(next);
    }
    fetch(page, index - 1, position, row);
    return treeOk;
}

static TbTreeRc seek(dbObjDesc& table, TbBytes key, int columns, TbSeek seek, TbPosition& position, TbRow& row)
{
    // A marker behind the given columns stands above all rows that begin with them.
    std::vector<std::byte> beyond;
    if (seek == TbSeek::after || seek == TbSeek::atOrBefore) {
        beyond.assign(key.begin(), key.end());
        beyond.resize(key.size() + 1);
        KORB_CHECK(tbSetHighKey(std::span(beyond).last(1), 1) == 1, "TBTREE011");
        key = beyond;
        columns++;
    }
    std::vector<std::byte> floor;
    bufPage page = descend(table, key, columns, BufMode::shared, &floor);
    const int index = std::max(0, TbNode(page.data()).search(key, columns, table.order()).index);
    if (seek == TbSeek::atOrAfter || seek == TbSeek::after) return fetchFrom(std::move(page), index, position, row);
    return fetchBefore(table, std::move(page), index, std::move(floor), position, row);
}

// The last leaf that was passed lies on this side of the row where the scan is now; 0: there is none in the table.
static void noteEmptyLeaf(dbObjDesc& table, TbPosition& position, int step)
{
    if (!std::exchange(position.passedEmpty, false) || table.isTemporary()) return;
    try {
        tbJoinBeside(table, position.key, step);
    } catch (const DbPageLost&) { // the tree is right as it is
    }
}

TbTreeRc tbTreeSeek(dbObjDesc& table, TbBytes key, int columns, TbSeek how, TbPosition& position, TbRow& row)
{
    const ObjectShared latch(table);
    position.leavesPassed = position.leavesAhead = 0;
    position.passedEmpty = false;
    const TbTreeRc rc = seek(table, key, columns, how, position, row);
    const bool isUpwards = how == TbSeek::atOrAfter || how == TbSeek::after;
    if (rc == treeOk) {
        noteEmptyLeaf(table, position, isUpwards ? -1 : 1);
    } else if (columns == 0) {
        position.key.clear();
        noteEmptyLeaf(table, position, 0);
    }
    return rc;
}

// The leaf of a position, when nothing has happened to it since.
static bufPage unchangedLeaf(const TbPosition& position)
{
    bufPage page;
    if (position.leaf < DBV->capacity)
        page = bufLatchPage(position.leaf, BufMode::shared); // it may have become smaller
    if (page && page.lsn() != position.lsn) page.release();
    return page;
}

static TbTreeRc next(dbObjDesc& table, TbPosition& position, TbRow& row)
{
    if (bufPage page = unchangedLeaf(position)) return fetchFrom(std::move(page), position.index + 1, position, row);
    const std::vector<std::byte> key = position.key;
    return seek(table, key, table.keyColumns, TbSeek::after, position, row);
}

TbTreeRc tbTreeNext(dbObjDesc& table, TbPosition& position, TbRow& row)
{
    const ObjectShared latch(table);
    const PageAddr leaf = position.leaf;
    const TbTreeRc rc = next(table, position, row);
    noteEmptyLeaf(table, position, rc == treeOk ? -1 : 1);
    if (position.leaf != leaf) tbReadAhead(table, position, 1);
    return rc;
}

static TbTreeRc previous(dbObjDesc& table, TbPosition& position, TbRow& row)
{
    if (position.index > 0) {
        if (const bufPage page = unchangedLeaf(position)) {
            fetch(page, position.index - 1, position, row);
            return treeOk;
        }
    }
    const std::vector<std::byte> key = position.key;
    return seek(table, key, table.keyColumns, TbSeek::before, position, row);
}

TbTreeRc tbTreePrev(dbObjDesc& table, TbPosition& position, TbRow& row)
{
    const ObjectShared latch(table);
    const PageAddr leaf = position.leaf;
    const TbTreeRc rc = previous(table, position, row);
    noteEmptyLeaf(table, position, rc == treeOk ? 1 : -1);
    if (position.leaf != leaf) tbReadAhead(table, position, -1);
    return rc;
}

TbTreeRc tbTreeFind(dbObjDesc& table, TbBytes key, TbRow& row)
{
    const ObjectShared latch(table);
    const bufPage page = descend(table, key, table.keyColumns, BufMode::shared);
    const TbNode node(page.data());
    const TbNode::Found found = node.search(key, table.keyColumns, table.order());
    if (!found.equal) return treeNotFound;
    copyRow(node, found.index, row);
    return treeOk;
}
