// Where many objects lie, for one who reads them in that order, or tells others. Most lie together in aggregates, each
// of which is looked up once.
#pragma once

#include <array>
#include <unordered_map>

#include "bitfile/bf.h"

class BfOrders
{
public:
    [[nodiscard]] BfRc find(tmTxnDesc* txn, std::uint64_t id, BfOrder& order); // as bfGetRtrvOrder

private:
    struct Place { // in an aggregate
        std::uint64_t aggregate = 0, offset = 0;
    };
    // What is stored together has ids that follow each other, but is asked for in the order of names. Who asks for some
    // of them asks for most.
    static constexpr std::uint64_t idsTogether = 64;
    struct Neighbours {
        std::uint32_t asked = 0;
        std::array<Place, idsTogether> places{}; // no aggregate: it lies alone, or is not known yet
    };
    static BfRc read(tmTxnDesc* txn, std::uint64_t first, Neighbours& neighbours);
    BfRc findPlace(tmTxnDesc* txn, std::uint64_t id, Place& place); // bfNotFound: it lies alone

    std::unordered_map<std::uint64_t, Neighbours> neighbours; // by their ids, without the last digits
    std::unordered_map<std::uint64_t, BfOrder> known;         // aggregates
};
