// Splits and joins nodes. All old nodes are latched before the first change, and stay latched until the nested action
// ends.
#include "db/tbsplit.h"

#include <algorithm>
#include <deque>

#include "db/tbcol.h"
#include "db/tblog.h"
#include "kernel/check.h"
#include "platform/point.h"

using Bytes = std::vector<std::byte>;

namespace
{
// `above` leads to the parent's Level and is used to climb when a separator must be added. It is
// null for the highest node latched on the path and for neighbours latched sideways. Code that
// splits takes a null `above` on the path to mean the root, so a path that starts lower may only
// be used while the nodes on it need no split at its top.
struct Level { // a latched node
    BufPage page;
    Level* above;
    TbNode node() const { return TbNode(page.data()); }
};

// Holds the latches of one structure change. latchPath collects the nodes first, then makeRoom or
// join changes them, and the pages stay latched until the object is destroyed, except those that
// releaseAbove gives back early. Each change is logged just before it is made to the page.
class Tree
{
public:
    Tree(DbTxnDesc* txn, DbObjDesc& table) : txn(txn), table(table) {}

    // Latches the nodes on the way to the key exclusively, from `fromLevel` down, and neighbours that a split changes.
    Level& latchPath(TbBytes key, int fromLevel);
    // A result of false comes before the first change, so the caller can drop this object and
    // begin again with the path from the root.
    [[nodiscard]] bool makeRoom(Level& leaf, TbBytes key, std::size_t dataSize); // false: more levels must be latched
    // Needs the whole path from the root and the table's latch held alone, because it also latches
    // left neighbours. True if at least the leaf was joined.
    bool join(Level& leaf);

private:
    Level& latched(BufPage page, Level* above) { return levels.emplace_back(Level{std::move(page), above}); }
    Level& latched(PageAddr page, Level* above);
    Level& newNode(const TbNode& like, Level* above);
    void takePartition(Level& leaf, TbBytes key);
    void dropPartition(Level& leaf);
    void move(Level& from, int first, int count, Level& to);
    void link(Level& left, Level& right);
    Level& growRoot(Level& root);
    void collapseRoot(Level& root);
    Level& splitInner(Level& node, PageAddr child);
    Level& withRoom(Level& node, std::size_t keySize, PageAddr child);
    void addRight(Level& left, const Bytes& separator, Level& right);
    bool joinWithRight(Level& left, int index); // index: the node's position in its parent
    bool joinWithLeft(Level& right, int index);
    void releaseAbove(const Level& node);

    DbTxnDesc* const txn; // null: a temporary table
    DbObjDesc& table;
    // A deque, because emplace_back leaves the addresses of existing elements valid and `above`
    // points to them. The first element is the highest node of the path, which makeRoom compares
    // with the table's root.
    std::deque<Level> levels;
};
} // namespace

// Looks among the nodes already held first, so link gets the right neighbour that latchPath took
// instead of latching the same page twice. A node found this way keeps its old `above`; the
// argument counts only for a newly latched one.
Level& Tree::latched(PageAddr address, Level* above)
{
    // Levels whose page was released by releaseAbove stay in the list with an empty page and must
    // be skipped.
    for (Level& level : levels)
        if (level.page && level.page.address() == address) return level;
    return latched(bufLatchPage(address, tbChanging(table)), above);
}

// ---- Single steps --------------------------------------------------------------------------------------------------

Level& Tree::latchPath(TbBytes key, int fromLevel)
{
    // The upper part of the path is only read, with shared latches, each child being latched
    // before its parent is let go. With `fromLevel` 1 and a root at level 3, the root and a node
    // at level 2 are read, and the node at level 1 and the leaf are latched for changing.
    BufPage page = bufLatchPage(table.home, BufMode::shared);
    while (TbNode(page.data()).level() > fromLevel + 1) {
        const TbNode node(page.data());
        page = bufLatchPage(node.child(node.childIndex(key, table.keyColumns)), BufMode::shared);
    }
    Level* level = nullptr;
    // The child is latched while its parent is still held, so no split can come between choosing
    // the child and latching it. A `fromLevel` of 255 is above every node's level, so neither this
    // branch nor the loop before it applies.
    if (TbNode(page.data()).level() == fromLevel + 1) {
        const TbNode node(page.data());
        const PageAddr child = node.child(node.childIndex(key, table.keyColumns));
        level = &latched(child, nullptr);
    }
    page.release();
    // Reached if the tree is too low or the whole path is wanted. The root never leaves its page,
    // so the table's home page is the right start even if the tree grew since the release above.
    if (!level) level = &latched(table.home, nullptr); // the whole way from the root
    while (!level->node().isLeaf()) {
        const PageAddr child = level->node().child(level->node().childIndex(key, table.keyColumns));
        level = &latched(child, level);
        // A split puts a new node between this one and its right neighbour, whose left link then
        // changes. The neighbour is latched now so that link needs no further latch later. The
        // first node of the path gets none: it is the root, which has no neighbour, or a node that
        // this path will not split.
        if (const PageAddr next = level->node().rightSib(); next != dbNullPage) latched(next, nullptr);
    }
    return *level;
}

// The node gets the kind, level and column counts of `like`, but no partition key, records or
// links; the callers add those. For a transaction the page comes from the database, otherwise from
// the temporary table's own supply.
Level& Tree::newNode(const TbNode& like, Level* above)
{
    PageAddr address = dbNullPage;
    if (txn)
        KORB_CHECK(dbAllocPage(*txn, address) == 0, "TBINS038"); // the caller has reserved the pages
    else
        address = table.temporaryPages->take();
    Level& made = latched(bufLatchPage(address, txn ? BufMode::fresh : BufMode::temporaryFresh), above);
    TbNode::format(made.page.data(), like.isLeaf() ? pageLeaf : pageInner, table.name, like.level(), !txn,
                   like.inWords());
    // Inner nodes get no partition columns: their entries hold complete keys, which descents
    // compare directly.
    made.node().setColumns(like.numCols(), like.keyCols(), like.isLeaf() ? like.partCols() : std::uint8_t{0});
    if (txn && like.isLeaf()) dbNoteLeafSplit();
    // The image is logged after formatting and before any record arrives. Later changes to the
    // node are logged one by one on top of it.
    if (txn)
        dbLogPageImage(*txn, made.page, actInitPage);
    else
        made.page.changedTemporary();
    return made;
}

// Must come before records are moved into the leaf, since stored keys lack the partition's
// columns. An empty key leaves the leaf as it is.
void Tree::takePartition(Level& leaf, TbBytes key)
{
    if (key.empty()) return;
    tbLogPartition(txn, leaf.page, actPartInsert, key);
    leaf.node().setPartitionKey(key);
}

// The key is a view into the page, so it is logged before setPartitionKey overwrites it. Records
// still in the leaf would lose their first key columns, so they must have been moved out already.
void Tree::dropPartition(Level& leaf)
{
    const TbBytes key = leaf.node().partitionKey();
    if (key.empty()) return;
    tbLogPartition(txn, leaf.page, actPartDelete, key);
    leaf.node().setPartitionKey({});
}

// Appends the records to the end of `to`, so they must be above everything that is there, and for
// leaves both nodes must have the same partition key, because the stored keys are copied
// unchanged.
void Tree::move(Level& from, int first, int count, Level& to)
{
    if (count == 0) return;
    TbNode source = from.node(), target = to.node();
    std::vector<TbRecord> records;
    for (int i = first; i < first + count; i++) records.push_back(source.record(i));
    // The target may have been made for rows with fewer columns; its count has to cover the widest
    // row that it receives.
    if (target.numCols() < source.numCols()) target.setNumCols(source.numCols());
    tbLogRecords(txn, to.page, actIntInsert, target.numRecs(), records);
    for (const TbRecord& record : records) target.insert(target.numRecs(), record.key, record.data);
    tbLogRecords(txn, from.page, actIntDelete, first, records);
    // Comes last: `records` only refers to bytes in the source page, and removing them earlier
    // would spoil both the copies and the log records.
    source.remove(first, count);
}

// Links a new node between a node and its right neighbour.
void Tree::link(Level& left, Level& right)
{
    // Read before the left node's link is overwritten, as it is the only way to the neighbour.
    const PageAddr next = left.node().rightSib();
    tbLogSibling(txn, right.page, actUpdLeftSib, left.page.address());
    right.node().setLeftSib(left.page.address());
    if (next != dbNullPage) {
        tbLogSibling(txn, right.page, actUpdRightSib, next);
        right.node().setRightSib(next);
        Level& neighbour = latched(next, nullptr);
        tbLogSibling(txn, neighbour.page, actUpdLeftSib, right.page.address());
        neighbour.node().setLeftSib(right.page.address());
    }
    tbLogSibling(txn, left.page, actUpdRightSib, right.page.address());
    left.node().setRightSib(right.page.address());
}

// Moves the root's records to a new node below it, which is returned. The root stays in its page.
Level& Tree::growRoot(Level& root)
{
    // Made while the root still has its old level, which the child takes over. The root's page
    // keeps its address, so nothing that refers to the table has to change.
    Level& child = newNode(root.node(), &root);
    if (root.node().isLeaf()) {
        takePartition(child, root.node().partitionKey());
    }
    move(root, 0, root.node().numRecs(), child);
    (void)POINT("tb.growRoot");
    // The root is about to become an inner node, which has no partition. Its records are gone by
    // now, so no stored key depends on it.
    dropPartition(root);
    const auto level = static_cast<std::uint8_t>(root.node().level() + 1);
    tbLogLevel(txn, root.page, level);
    root.node().setLevel(level);
    // Nodes that were below the root now have their entries in the new child. Without this, a
    // later addRight would look for them in the root and abort.
    for (Level& other : levels)
        if (other.above == &root && &other != &child) other.above = &child;

    // The only entry gets the highest possible value in each key column, so every key finds a
    // child. Later splits leave this bound with the rightmost node.
    Bytes highest(table.keyColumns);
    KORB_CHECK(tbSetHighKey(highest, table.keyColumns) == table.keyColumns, "TBINS061");
    std::byte address[4];
    putLe32(address, child.page.address());
    const TbRecord entry{highest, address};
    tbLogRecords(txn, root.page, actIntInsert, 0, {&entry, 1});
    root.node().insert(0, entry.key, entry.data);
    return child;
}

// ---- Splits --------------------------------------------------------------------------------------------------------

// The record at which half of the used space is reached.
static int middleOf(const TbNode& node)
{
    // With six records of 100 bytes and 600 bytes used, half is 300: the loop stops after three
    // records and returns 3, so records 3 to 5 move.
    const std::size_t half = node.usedSpace() / 2;
    std::size_t size = 0;
    int at = 0;
    // Stops before the last record, so a node with two or more records gives at least one to the
    // new node, even if its last record is the largest.
    while (at < node.numRecs() - 1 && size < half) {
        const TbRecord record = node.record(at++);
        size += node.recordSpace(record.key.size(), record.data.size());
    }
    // At least one record stays, because splitInner takes the separator from the record before the
    // split.
    return std::max(at, 1);
}

// Compares addresses instead of keys, so it works without knowing a key of the child. A missing
// entry means that the path and the tree disagree, and going on would damage the tree.
static int entryOf(const TbNode& node, PageAddr child)
{
    for (int i = 0; i < node.numRecs(); i++)
        if (node.child(i) == child) return i;
    pkLogicAbort("the parent knows its child", HERE, "TBINS082");
}

// Replaces the parent's entry for the left node by entries for both nodes.
void Tree::addRight(Level& left, const Bytes& separator, Level& right)
{
    // Making room may split the parent, and then the parents above it. The returned node is the
    // half that has the left node's entry, so the index can only be looked up afterwards. Room for
    // one separator is enough, as the old entry's key is used again.
    Level& parent = withRoom(*left.above, separator.size(), left.page.address());
    TbNode node = parent.node();
    const int index = entryOf(node, left.page.address());
    const TbBytes old = node.record(index).key;
    // A copy, since the old key is a view into the page and the entry is removed before the key is
    // inserted again.
    const Bytes upTo(old.begin(), old.end());
    std::byte leftAddress[4], rightAddress[4];
    putLe32(leftAddress, left.page.address());
    putLe32(rightAddress, right.page.address());

    const TbRecord before{upTo, leftAddress};
    tbLogRecords(txn, parent.page, actIntDelete, index, {&before, 1});
    node.remove(index);
    // The left node is now bounded by the separator and the right one inherits the old bound. An
    // entry 100 for page A becomes 40 for A and 100 for B if the separator is 40.
    const TbRecord after[] = {{separator, leftAddress}, {upTo, rightAddress}};
    tbLogRecords(txn, parent.page, actIntInsert, index, after);
    node.insert(index, after[0].key, after[0].data);
    node.insert(index + 1, after[1].key, after[1].data);
    // The entries may have landed in another half than the parent known before, so both nodes are
    // pointed to the one actually used.
    left.above = right.above = &parent;
}

// Splits an inner node and returns the half with the child.
Level& Tree::splitInner(Level& node, PageAddr child)
{
    // A root cannot get a sibling. Its entries first move to a child, which is then split below
    // the root.
    Level& left = node.above ? node : growRoot(node);
    const int at = middleOf(left.node());
    // The highest key that stays on the left, copied before entries move.
    const Bytes separator = left.node().fullKey(at - 1);
    Level& right = newNode(left.node(), left.above);
    // Must be determined before the move: afterwards the left node may no longer have the child's
    // entry, and entryOf would abort.
    const bool goesRight = entryOf(left.node(), child) >= at;
    move(left, at, left.node().numRecs() - at, right);
    link(left, right);
    // Adds an entry one level up and may therefore call splitInner again for the parent. This goes
    // on upwards until a node has room or the root grows, so all nodes that can be split must be
    // latched.
    addRight(left, separator, right);
    return goesRight ? right : left;
}

// Splits until the half that holds `child` can take one more entry; the 4 is the size of a child's
// address. The result can be another node than the one passed in.
Level& Tree::withRoom(Level& node, std::size_t keySize, PageAddr child)
{
    Level* level = &node;
    while (!level->node().fits(keySize, 4)) level = &splitInner(*level, child);
    return *level;
}

namespace
{
// A plan only, made before anything changes so that makeRoom can check whether the separator fits
// into the parent. `at` may equal the number of records, which gives an empty new node, or 0,
// which empties the old one. At most one of the two flags is set.
struct LeafSplit {
    int at = 0;                   // the first record of the new node
    Bytes separator;              // the highest key that the old node may contain
    bool leavesPartition = false; // the old node gets the partition columns of the new key
    bool newPartition = false;    // the new node gets the partition columns of the new key
};

// Rows are in one group if all key columns but the last are equal. A table with one key column has
// no groups.
bool areOneGroup(TbBytes a, TbBytes b, const DbObjDesc& table)
{
    return table.keyColumns > 1 && tbCompareKeys(a, b, table.keyColumns - 1) == 0;
}

// A bound above all keys that begin with the key's first columns.
Bytes groupEnd(TbBytes key, int columns)
{
    // Keeps the encoded first columns and adds one column with the highest value. For key (5, 7)
    // and one column the result is (5, highest): above every key that begins with 5 and below
    // those that begin with 6.
    const TbBytes group = key.first(static_cast<std::size_t>(tbEncodedLen(key, columns)));
    Bytes end(group.begin(), group.end());
    end.push_back({});
    KORB_CHECK(tbSetHighKey(std::span(end).last(1), 1) == 1, "TBINS062");
    return end;
}

// Keeps the type, so the result encodes like the column's other values. Zero wraps to the type's
// largest number; endBefore notices that, because the result is then not below the next key. Other
// types give a default value, which has to pass the same comparisons.
TbColValue oneBelow(const TbColValue& value)
{
    const std::uint64_t number = value.number() - 1;
    switch (value.type()) {
    case TbColType::u8:
        return static_cast<std::uint8_t>(number);
    case TbColType::u16:
        return static_cast<std::uint16_t>(number);
    case TbColType::u32:
        return static_cast<std::uint32_t>(number);
    case TbColType::u64:
        return number;
    default:
        return {};
    }
}

// The highest key below `next`, the key of the next row. Empty: there is no such key, or the new key is above it.
Bytes endBefore(const Bytes& next, TbBytes key, const DbObjDesc& table)
{
    // The columns before the last one are taken over as they are; only the last is decoded and
    // lowered.
    const auto shared = static_cast<std::size_t>(tbEncodedLen(next, table.keyColumns - 1));
    TbColValue last;
    if (tbDecodeCols(TbBytes(next).subspan(shared), {&last, 1}, {}) < 0) return {};
    const TbColValue below = oneBelow(last);
    Bytes end(next.begin(), next.begin() + static_cast<std::ptrdiff_t>(shared));
    // Working space for one encoded column, cut to the size really written further down.
    end.resize(shared + 9);
    const int size = tbEncodeCols({&below, 1}, std::span(end).subspan(shared));
    end.resize(shared + static_cast<std::size_t>(std::max(size, 0)));
    const auto compare = [&](TbBytes a, TbBytes b) { return tbCompareKeys(a, b, table.keyColumns); };
    // For a new key (5, 11) and a next row (5, 20) the bound is (5, 19), so 12 to 19 can follow in
    // the old node. Both comparisons are needed: the first keeps the new key within the bound, the
    // second keeps the next row out.
    return compare(key, end) <= 0 && compare(end, next) < 0 ? end : Bytes();
}
} // namespace

// Decides where to split a leaf. Rows are often inserted in ascending order, in the whole table or within a group with
// equal first columns. In that case only the rows behind the new one move.
static LeafSplit planSplit(const TbNode& leaf, TbBytes key, const DbObjDesc& table)
{
    // The caller has ruled out an empty leaf of another partition and a leaf with enough room.
    // After the split the new key's place may still be too full, in which case the caller's loop
    // comes here again.
    const int records = leaf.numRecs();
    LeafSplit split;
    // A leaf holds rows of one partition only. If its partition is 5 and the new key's is 3, all
    // rows move right and the old node becomes partition 3, bounded by (3, highest). If the new
    // one is 8, the rows stay, bounded by (5, highest), and the new node is empty.
    if (!tbSharesPartition(leaf, key)) {
        const bool isBelow = leaf.search(key, table.keyColumns).index < 0;
        split.at = isBelow ? 0 : records;
        split.leavesPartition = isBelow;
        split.newPartition = !isBelow;
        split.separator = groupEnd(isBelow ? key : leaf.partitionKey(), leaf.partCols());
        return split;
    }
    const TbNode::Found found = leaf.search(key, table.keyColumns);
    const int place = found.index;
    const bool continuesGroup = place > 0 && areOneGroup(leaf.fullKey(place - 1), key, table);
    // The new row belongs behind all others. Nothing moves and the separator is the last old key,
    // so the row goes to the new, empty node and the old one stays full: with rows 1 to 100 and
    // new key 101, the separator is 100.
    if (place == records && place > 0 && (continuesGroup || leaf.partCols() > 0 || leaf.rightSib() == dbNullPage)) {
        split.at = records;
    } else if (continuesGroup && !areOneGroup(leaf.fullKey(place), key, table)) {
        // The next row begins another group, so that row and those behind it move. The separator
        // is the end of the new key's group, which leaves the new row and its successors in the
        // old node with the space gained.
        split.at = place;
        split.separator = groupEnd(key, table.keyColumns - 1);
        return split;
    } else if (continuesGroup && leaf.isNewest(place - 1)) {
        // The next row exists here: a place behind the last row with a continued group was handled
        // by the first case. The rows from it onwards make way for further numbers of the same
        // group.
        split.at = place;
        split.separator = endBefore(leaf.fullKey(place), key, table);
        if (!split.separator.empty()) return split;
        // No usable bound below the next row, so this becomes an ordinary split; the separator is
        // set at the end.
        split.at = middleOf(leaf);
    } else {
        // Whether rows are inserted in descending order. An old row that grows does not count.
        const bool isDescending = place == 0 && leaf.isNewest(0) && !found.equal;
        // For descending keys `at` is 0: all rows move right and the old node is left empty for
        // the new key. A single record is put on the side of the new key's place, since a middle
        // split would always leave it on the left.
        split.at = isDescending || records == 1 ? place : middleOf(leaf);
    }
    // With `at` 0 the old node has no record to take a bound from. The new key itself becomes the
    // bound, so the next descent for it still ends in the old node.
    split.separator = split.at > 0 ? leaf.fullKey(split.at - 1) : Bytes(key.begin(), key.end());
    return split;
}

// Once the parent has room, no change can reach the nodes above it, so other threads may use them
// again.
void Tree::releaseAbove(const Level& node)
{
    for (Level* level = node.above; level; level = level->above) level->page.release();
}

bool Tree::makeRoom(Level& found, TbBytes key, std::size_t dataSize)
{
    const int partitionColumns = found.node().partCols();
    const TbBytes partition = key.first(static_cast<std::size_t>(tbEncodedLen(key, partitionColumns)));
    // An empty leaf has no stored keys that depend on its partition, so it can simply take the new
    // one without a split.
    if (found.node().numRecs() == 0 && !tbSharesPartition(found.node(), key)) {
        dropPartition(found);
        takePartition(found, partition);
        return true;
    }
    // The caller released its latch before asking for room, so the state it saw may be outdated.
    if (tbSharesPartition(found.node(), key) && found.node().fits(tbStoredKey(found.node(), key).size(), dataSize))
        return true; // another thread has made room meanwhile

    // Planned before latches are given up, because the separator's length decides whether the
    // parent must be split too.
    const LeafSplit split = planSplit(found.node(), key, table);
    if (found.above && found.above->node().fits(split.separator.size(), 4))
        releaseAbove(*found.above);
    else if (levels.front().page.address() != table.home)
        return false;
    // Only a leaf that is the root has no parent here. Its records keep their order in the new
    // child, so the plan's indexes still hold.
    Level& leaf = found.above ? found : growRoot(found);
    Level& right = newNode(leaf.node(), leaf.above);
    // Set before the move, so that the stored keys arrive in a node that already has their first
    // columns.
    takePartition(right, split.newPartition ? partition : leaf.node().partitionKey());
    move(leaf, split.at, leaf.node().numRecs() - split.at, right);
    // Here `at` is 0 and the rows have left, so the old node's partition can change without
    // altering any stored key.
    if (split.leavesPartition) {
        dropPartition(leaf);
        takePartition(leaf, partition);
    }
    link(leaf, right);
    addRight(leaf, split.separator, right);
    return true;
}

TbTreeRc tbMakeRoom(DbTxnDesc* txn, DbObjDesc& table, TbBytes key, std::size_t dataSize)
{
    // Taken from the temporary table's supply before any latch, so that newNode does not run out
    // in the middle of a split.
    static constexpr std::uint32_t mostNewNodes = 16;
    std::optional<DbPageReserve> pages;
    if (txn) {
        if (!dbLogRoom(*txn, dbStructureBytes)) return treeNoLogSpace;
        if (!pages.emplace(*txn)) return treeNoDbSpace;
    } else if (!table.temporaryPages->reserve(mostNewNodes)) {
        return treeNoDbSpace;
    }
    // Shared is enough, as the page latches protect the nodes. It keeps out tbJoinNodes, which
    // takes this latch alone.
    const LatchedShared latch(table.latch);
    for (const int fromLevel : {1, 255}) { // usually the leaf's parent has room for one more entry
        Tree tree(txn, table);
        Level& leaf = tree.latchPath(key, fromLevel);
        // Declared after `tree`, so it is destroyed first: the nested action ends while all
        // changed pages are still latched. It starts after latchPath, when waiting for the path is
        // over.
        std::optional<DbNestedAction> action;
        if (txn) action.emplace(*txn);
        if (tree.makeRoom(leaf, key, dataSize)) break;
    }
    return treeOk;
}

// ---- Joins ---------------------------------------------------------------------------------------------------------

// Takes over the records of the right neighbour under the same parent, and frees that node.
bool Tree::joinWithRight(Level& left, int index)
{
    Level& parent = *left.above;
    // The neighbour must have the same parent, since only one parent's entries are replaced. The
    // last child has none on its right.
    if (index + 1 >= parent.node().numRecs()) return false;
    const PageAddr address = parent.node().child(index + 1);
    Level& right = latched(address, &parent);
    const TbBytes a = left.node().partitionKey(), b = right.node().partitionKey();
    // Stored keys can only be mixed if they lack the same columns. An empty node has no keys, so
    // its partition does not matter.
    const bool isAlike =
        std::equal(a.begin(), a.end(), b.begin(), b.end()) || left.node().numRecs() == 0 || right.node().numRecs() == 0;
    const bool staysEmpty = left.node().numRecs() == 0;
    // An empty left node gives up its own partition key, so the whole capacity counts, not just
    // the present free space.
    const std::size_t room = staysEmpty ? right.node().capacity() : left.node().freeSpace();
    if (!isAlike || right.node().usedSpace() > room || left.node().inWords() != right.node().inWords()) return false;
    const PageAddr next = right.node().rightSib();
    // Latched before the nested action starts. If a page is lost here, DbPageLost leaves this join
    // without any change made, which tbJoinNodes relies on.
    Level* const neighbour = next == dbNullPage ? nullptr : &latched(next, nullptr);
    const DbNestedAction action(*txn);
    if (staysEmpty) {
        dropPartition(left);
        takePartition(left, b);
    }
    move(right, 0, right.node().numRecs(), left);

    tbLogSibling(txn, left.page, actUpdRightSib, next);
    left.node().setRightSib(next);
    if (neighbour) {
        tbLogSibling(txn, neighbour->page, actUpdLeftSib, left.page.address());
        neighbour->node().setLeftSib(left.page.address());
    }

    TbNode node = parent.node();
    // Both keys are copied because the entries are removed from the page before one of the keys is
    // inserted again.
    const Bytes leftKey = node.fullKey(index), rightKey = node.fullKey(index + 1);
    std::byte leftAddress[4], rightAddress[4];
    putLe32(leftAddress, left.page.address());
    putLe32(rightAddress, address);
    const TbRecord before[] = {{leftKey, leftAddress}, {rightKey, rightAddress}};
    tbLogRecords(txn, parent.page, actIntDelete, index, before);
    node.remove(index, 2);
    // The remaining node covers both ranges: entries 40 for A and 100 for B become 100 for A.
    const TbRecord after{rightKey, leftAddress};
    tbLogRecords(txn, parent.page, actIntInsert, index, {&after, 1});
    node.insert(index, after.key, after.data);
    if (left.node().isLeaf()) dbNoteLeafJoin();
    // Freed last, when its records have been taken over and neither the parent nor a neighbour
    // refers to it.
    dbDeallocPage(*txn, right.page);
    return true;
}

// Moves the content of a root's only child into the root.
void Tree::collapseRoot(Level& root)
{
    // The opposite of growRoot: the tree gets one level lower while the root keeps its page, and
    // the child's page is freed.
    Level& child = latched(root.node().child(0), &root);
    const DbNestedAction action(*txn);
    // Needed for the log record, and copied because the entry leaves the page.
    const Bytes key = root.node().fullKey(0);
    std::byte address[4];
    putLe32(address, child.page.address());
    const TbRecord entry{key, address};
    tbLogRecords(txn, root.page, actIntDelete, 0, {&entry, 1});
    root.node().remove(0);
    const std::uint8_t level = child.node().level();
    tbLogLevel(txn, root.page, level);
    // The root takes the child's level before its records, so a child at level 0 makes it a leaf
    // again, which then also needs the partition key.
    root.node().setLevel(level);
    if (root.node().isLeaf()) {
        takePartition(root, child.node().partitionKey());
    }
    move(child, 0, child.node().numRecs(), root);
    dbDeallocPage(*txn, child.page);
}

// Turns the pair round, so the left node survives and the right one is freed. This latches from
// right to left, which is only possible because tbJoinNodes holds the table's latch alone.
bool Tree::joinWithLeft(Level& right, int index)
{
    return index > 0 && joinWithRight(latched(right.above->node().child(index - 1), right.above), index - 1);
}

// Joins upwards from the leaf.
bool Tree::join(Level& leaf)
{
    Level* level = &leaf;
    // Each join removes an entry from the parent, which may then be nearly empty itself, so the
    // loop goes on there. It ends at the root or at the first node that cannot be joined.
    for (; level->above && tbIsNearlyEmpty(level->node()); level = level->above) {
        const int index = entryOf(level->above->node(), level->page.address());
        const bool isEmpty = level->node().numRecs() == 0;
        // An empty node goes to the left first: no records have to move and only its page is
        // freed.
        if (isEmpty && joinWithLeft(*level, index)) continue;
        // A node with rows tries the right side first and then the left. For an empty node the
        // left was tried already.
        if (!joinWithRight(*level, index) && (isEmpty || !joinWithLeft(*level, index))) break;
    }
    while (!level->above && !level->node().isLeaf() && level->node().numRecs() == 1) collapseRoot(*level);
    // The loop only climbs after a successful join, so another level than the leaf's means that
    // something changed.
    return level != &leaf;
}

TbJoined tbJoinNodes(DbTxnDesc& txn, DbObjDesc& table, TbBytes key)
{
    const DbSpareLog room(dbStructureBytes);
    if (!room || !dbMayChange(txn, false)) return TbJoined::noRoom;
    const DbWork work(txn);
    // Taken before any page latch. It waits for all searches and changes of the table, which hold
    // it shared, and so allows latches in any direction.
    const LatchedAlone alone(table.latch);
    if (!dbIsSettled(table, txn.tsn)) return TbJoined::none;
    Tree tree(&txn, table);
    try {
        // The whole path is latched, as joins can reach the root and collapse it.
        return tree.join(tree.latchPath(key, 255)) ? TbJoined::some : TbJoined::none;
    } catch (const DbPageLost&) { // the tree is consistent
        return TbJoined::none;
    }
}

// ---- The end of a table --------------------------------------------------------------------------------------------

TbTreeRc tbDropNodes(DbTxnDesc& txn, PageAddr address)
{
    int level;
    // The addresses are copied so that the node's latch can be released before the recursion and
    // the log check. The node itself keeps its entries and is not freed.
    std::vector<PageAddr> children;
    {
        const BufPage page = bufLatchPage(address, BufMode::shared);
        const TbNode node(page.data());
        level = node.level();
        for (int i = 0; level > 0 && i < node.numRecs(); i++) children.push_back(node.child(i));
    }
    for (const PageAddr child : children) {
        // Nodes below a child are freed before the child, because only its entries lead to them.
        // At level 1 the children are leaves with nothing below.
        if (level > 1)
            if (const TbTreeRc rc = tbDropNodes(txn, child)) return rc;
        // Checked for each page, so a large table does not need room for everything at once. If it
        // fails, earlier pages are freed already and the rollback of the transaction brings them
        // back.
        if (!dbLogRoom(txn, 2 * lvmPageSize + 512)) return treeNoLogSpace;
        BufPage page = bufLatchPage(child, BufMode::exclusive);
        dbDeallocPage(txn, page);
    }
    return treeOk;
}

// Frees the children of one node at a time, so that an interrupted run leaves a valid tree for the next restart.
void tbFreeNodes(DbTxnDesc& txn, PageAddr address)
try {
    BufPage page = bufLatchPage(address, BufMode::exclusive);
    TbNode node(page.data());
    if (node.isLeaf()) return;
    std::vector<TbRecord> entries;
    for (int i = 0; i < node.numRecs(); i++) {
        // The recursion empties the child's own subtree first. A lost page ends only the call that
        // met it, and this loop continues with the next child.
        if (node.level() > 1) tbFreeNodes(txn, node.child(i));
        // The entries are views into this page. They stay valid for the log record because the
        // page is unchanged until the final remove.
        entries.push_back(node.record(i));
    }
    // Freeing the children and removing their entries form one action, so no restart finds an
    // entry for a page that is already freed. A node whose entries are gone has nothing left to do
    // in a later run.
    const DbNestedAction action(txn);
    for (int i = 0; i < node.numRecs(); i++) {
        BufPage child = bufLatchPage(node.child(i), BufMode::fresh);
        dbDeallocPage(txn, child);
    }
    tbLogRecords(&txn, page, actIntDelete, 0, entries);
    node.remove(0, node.numRecs());
} catch (const DbPageLost&) { // pages below the lost page cannot be found any more
}
