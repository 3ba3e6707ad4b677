// The inventory's services for modules that know nodes and bitfiles, but not objects.
#pragma once

#include "accounts/node.h"
#include "bitfile/bfinventory.h"

BfInventory& imServices();
[[nodiscard]] AdmAnswer imAddNode(TmTxnDesc* txn, std::uint32_t node); // creates a new node's counters
