// Leaves ahead of a scan are requested in pieces; the next piece follows when half of the previous one is used.
#include "db/tbprefetch.h"

#include <array>

#include "db/buf_private.h"
#include "kernel/options.h"

// Walks the tree above the leaves to request pages that a scan will need soon, or to propose a
// neighbouring leaf for joining. The descent latches a child while its parent is still latched. It
// stops at the root if the tree is no higher than the wanted level, so callers that want level 1
// first test for a leaf.
BufPage tbLatchNode(DbObjDesc& table, TbBytes key, int level)
{
    const int columns = key.empty() ? 0 : table.keyColumns;
    BufPage page = bufLatchPage(table.home, BufMode::shared);
    while (TbNode(page.data()).level() > level) {
        const TbNode node(page.data());
        page = bufLatchPage(node.child(node.childIndex(key, columns)), BufMode::shared);
    }
    return page;
}

// Corrects an index outside of the node by moving to its neighbours. False: there is no such entry.
static bool settle(BufPage& page, int& index)
{
    for (;;) {
        const TbNode node(page.data());
        if (index >= 0 && index < node.numRecs()) return true;
        const bool isBefore = index < 0;
        const PageAddr neighbour = isBefore ? node.leftSib() : node.rightSib();
        if (neighbour == dbNullPage) return false;
        // Index 12 in a node of 10 records becomes 2 in its right neighbour.
        if (!isBefore) index -= node.numRecs();
        page.release(); // latches are only taken from left to right
        page = bufLatchPage(neighbour, BufMode::shared);
        // Index -1 becomes the last entry of the left neighbour.
        if (isBefore) index += TbNode(page.data()).numRecs();
    }
}

int tbPrefetch(DbObjDesc& table, TbBytes key, int leavesOut, int step)
{
    if (!options.tablePrefetch) return 0;
    BufPage page = tbLatchNode(table, key, 1);
    if (TbNode(page.data()).isLeaf()) return 0;
    std::array<PageAddr, tbPrefetchLeaves> missing;
    std::size_t count = 0;
    int leaves = 0;
    int index = TbNode(page.data()).childIndex(key, key.empty() ? 0 : table.keyColumns);
    // Skips leaves already requested: from child 5 with 3 leaves out and step 1 it starts at 9.
    // Leaves in the pool count too, since the result measures distance, not reads.
    for (index += step * (leavesOut + 1); leaves < tbPrefetchLeaves && settle(page, index); index += step, leaves++) {
        const PageAddr leaf = TbNode(page.data()).child(index);
        if (!bufIsInPool(leaf)) missing[count++] = leaf;
    }
    page.release();
    if (count > 0) bufPrefetch({missing.data(), count});
    return leaves;
}

void tbReadAhead(DbObjDesc& table, TbPosition& position, int step)
{
    static constexpr int longScan = 4;
    if (position.leavesAhead > 0) position.leavesAhead--;
    if (position.leavesPassed < longScan) position.leavesPassed++;
    // Requests start at the fourth leaf, so short scans cause none.
    if (position.leavesPassed < longScan || position.leavesAhead > tbPrefetchLeaves / 2) return;
    try {
        position.leavesAhead += tbPrefetch(table, position.key(), position.leavesAhead, step);
    } catch (const DbPageLost&) { // reported already
    }
}

void tbJoinBeside(DbObjDesc& table, TbBytes key, int step)
{
    BufPage page = tbLatchNode(table, key, 1);
    if (TbNode(page.data()).isLeaf()) return;
    int index = TbNode(page.data()).childIndex(key, key.empty() ? 0 : table.keyColumns) + step;
    if (!settle(page, index)) return;
    const TbNode node(page.data());
    dbJoinLater(table.name, node.child(index), node.fullKey(index));
}
