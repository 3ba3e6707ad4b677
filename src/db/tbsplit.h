// Changes of a b-tree's structure, and what they share with the changes of rows.
#pragma once

#include <optional>

#include "db/tbtree.h"

// Splits what stands in the way of a row at the key's place. Others work in other parts of the tree meanwhile.
[[nodiscard]] TbTreeRc tbMakeRoom(dbTxnDesc* txn, dbObjDesc& table, TbBytes key, std::size_t dataSize);
// Joins the leaf to which the key belongs with a neighbour, when it is nearly empty and both fit into one; so on
// upwards. Alone in the tree.
enum class TbJoined { none, some, noRoom }; // the last one: not now, the log is nearly full
[[nodiscard]] TbJoined tbJoinNodes(dbTxnDesc& txn, dbObjDesc& table, TbBytes key);

// Of a table that goes: frees all nodes below this one. The first routine does it in the transaction, and asks for room
// in the log; the second for good, while a rollback takes back that the table was created.
[[nodiscard]] TbTreeRc tbDropNodes(dbTxnDesc& txn, PageAddr node);
void tbFreeNodes(dbTxnDesc& txn, PageAddr node);
inline bool tbIsNearlyEmpty(const TbNode& node) { return node.usedSpace() < node.capacity() / 3; }

BufMode tbChanging(const dbObjDesc& table); // how a node of the table is latched to be changed
bool tbSharesPartition(const TbNode& node, TbBytes key, const dbObjDesc& table);
TbBytes tbStoredKey(const TbNode& node, TbBytes key); // without the partition's columns
bufPage tbLatchLeaf(dbObjDesc& table, TbBytes key);   // to which the key belongs, to be changed

inline std::optional<DbWork> dbWorkFor(dbTxnDesc* txn)
{
    if (!txn) return std::nullopt;
    return std::optional<DbWork>(std::in_place, *txn);
}

class ObjectShared // an object's latch for a scope
{
public:
    explicit ObjectShared(dbObjDesc& object) NO_THREAD_SAFETY_ANALYSIS : latch(object.latch) { latch.acquireShared(); }
    ~ObjectShared() NO_THREAD_SAFETY_ANALYSIS { latch.releaseShared(); }
    ObjectShared(const ObjectShared&) = delete;
    ObjectShared& operator=(const ObjectShared&) = delete;

private:
    pkCommonLatch& latch;
};

class ObjectAlone // the same, while nobody else works in the object
{
public:
    explicit ObjectAlone(dbObjDesc& object) NO_THREAD_SAFETY_ANALYSIS : latch(object.latch) { latch.acquire(); }
    ~ObjectAlone() NO_THREAD_SAFETY_ANALYSIS { latch.release(); }
    ObjectAlone(const ObjectAlone&) = delete;
    ObjectAlone& operator=(const ObjectAlone&) = delete;

private:
    pkCommonLatch& latch;
};
