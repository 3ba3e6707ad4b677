// Read-ahead for scans. The caller holds the table's object latch, shared, and no page latch.
#pragma once

#include "db/tbtree.h"

// Latches the node at `level` on the way to the key (empty: the first row), or the root if the tree has fewer levels.
BufPage tbLatchNode(DbObjDesc& table, TbBytes key, int level);

inline constexpr int tbPrefetchLeaves = 32;
// Starts to read the leaves after the key's leaf, except the first `leavesOut`; with step -1 the leaves before it.
// Returns their number.
int tbPrefetch(DbObjDesc& table, TbBytes key, int leavesOut, int step);

// Call it when a scan reaches another leaf.
void tbReadAhead(DbObjDesc& table, TbPosition& position, int step);

// Queues a leaf without rows to be joined with a neighbour. It is `step` leaves from the key's leaf.
void tbJoinBeside(DbObjDesc& table, TbBytes key, int step);
