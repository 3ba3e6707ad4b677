// What the inventory does for those who know nodes and bitfiles, but not the objects that these belong to.
#pragma once

#include "bitfile/bfinventory.h"
#include "command/admnode.h"

BfInventory& imServices();
[[nodiscard]] AdmAnswer imAddNode(tmTxnDesc* txn, std::uint32_t node); // together with the node itself
