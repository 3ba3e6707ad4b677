// For whoever goes through a table leaf by leaf: which leaves come next, or were passed, stands in the level above
// them. The caller holds the table's object latch, shared, and no page.
#pragma once

#include "db/tbtree.h"

// The node of that level, or the lowest above it, on the way to the key; an empty key leads to the first one.
bufPage tbLatchNode(dbObjDesc& table, TbBytes key, int level);

inline constexpr int tbPrefetchLeaves = 32;
// Has that many leaves read that follow the one of the key, after leaving out some; step -1: that precede it. How many
// there were; 0 when the option is off.
int tbPrefetch(dbObjDesc& table, TbBytes key, int leavesOut, int step);

// A scan has come to another leaf. It gets its leaves read ahead as soon as it looks like a long one.
void tbReadAhead(dbObjDesc& table, TbPosition& position, int step);

// A scan has passed a leaf without rows, which a stop of the server may have left behind: it is joined later. It lies
// so many leaves behind the one of the key.
void tbJoinBeside(dbObjDesc& table, TbBytes key, int step);
