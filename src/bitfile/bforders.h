// Where many objects lie, for one who reads them in that order. Most lie together in aggregates, each of which is
// looked up once.
#pragma once

#include <unordered_map>

#include "bitfile/bf.h"

class BfOrders
{
public:
    [[nodiscard]] BfRc find(tmTxnDesc* txn, std::uint64_t id, BfOrder& order); // as bfGetRtrvOrder

private:
    std::unordered_map<std::uint64_t, BfOrder> known; // aggregates
};
