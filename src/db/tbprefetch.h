// Read-ahead for scans: the level above the leaves lists the next and the previous leaves. The caller holds the table's
// object latch, shared, and no page latch.
#pragma once

#include "db/tbtree.h"

// Latches the node at `level` on the way to the key, or the root of a lower tree. An empty key leads to the first node.
bufPage tbLatchNode(dbObjDesc& table, TbBytes key, int level);

inline constexpr int tbPrefetchLeaves = 32;
// Starts to read the leaves after the key's leaf, except the first `leavesOut`; with step -1 the leaves before it.
// Returns their number; 0 also when the option TABLEPREFETCH is off.
int tbPrefetch(dbObjDesc& table, TbBytes key, int leavesOut, int step);

// Call it when a scan reaches another leaf. The next leaves are read ahead as soon as the scan seems to be a long one.
void tbReadAhead(dbObjDesc& table, TbPosition& position, int step);

// Queues a leaf without rows, which an interruption may have left behind, to be joined with a neighbour. A scan has
// just passed it; it is `step` leaves from the key's leaf.
void tbJoinBeside(dbObjDesc& table, TbBytes key, int step);
