// Changes of a b-tree's structure, and the routines that they share with changes of rows.
#pragma once

#include <optional>

#include "db/tbtree.h"

// Splits the nodes that have no room for a row at the key's place.
[[nodiscard]] TbTreeRc tbMakeRoom(DbTxnDesc* txn, DbObjDesc& table, TbBytes key, std::size_t dataSize);
// Joins the key's leaf with a neighbour if it is nearly empty and both fit into one node. Latches the tree exclusively.
enum class TbJoined { none, some, noRoom }; // noRoom: not now, mostly since the log is nearly full
[[nodiscard]] TbJoined tbJoinNodes(DbTxnDesc& txn, DbObjDesc& table, TbBytes key);

// Both free all nodes below `node`. tbDropNodes is undone with the transaction. tbFreeNodes, for the rollback of a
// table's creation, is permanent.
[[nodiscard]] TbTreeRc tbDropNodes(DbTxnDesc& txn, PageAddr node);
void tbFreeNodes(DbTxnDesc& txn, PageAddr node);
inline bool tbIsNearlyEmpty(const TbNode& node) { return node.usedSpace() < node.capacity() / 3; }

BufMode tbChanging(const DbObjDesc& table); // the latch mode for changing a node of the table
bool tbSharesPartition(const TbNode& node, TbBytes key);
TbBytes tbStoredKey(const TbNode& node, TbBytes key); // without the partition's columns
BufPage tbLatchLeaf(DbObjDesc& table, TbBytes key);   // for changing the leaf that the key belongs to

inline std::optional<DbWork> dbWorkFor(DbTxnDesc* txn)
{
    if (!txn) return std::nullopt;
    return std::optional<DbWork>(std::in_place, *txn);
}
