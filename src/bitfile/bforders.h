// Finds the places of many objects.
#pragma once

#include <array>
#include <unordered_map>

#include "bitfile/bf.h"

class BfOrders
{
public:
    [[nodiscard]] BfRc find(TmTxnDesc* txn, std::uint64_t id, BfOrder& order); // as bfGetRtrvOrder

private:
    struct Place { // in an aggregate
        std::uint64_t aggregate = 0, offset = 0;
    };
    // Objects stored together have consecutive ids. After a few requests for neighbouring ids, the places of all of
    // them are read at once.
    static constexpr std::uint64_t idsTogether = 64;
    struct Neighbours {
        std::uint32_t asked = 0;
        std::array<Place, idsTogether> places{}; // aggregate 0: the object is in none, or not read yet
    };
    static BfRc read(TmTxnDesc* txn, std::uint64_t first, Neighbours& neighbours);
    BfRc findPlace(TmTxnDesc* txn, std::uint64_t id, Place& place); // bfNotFound: the object is in no aggregate

    std::unordered_map<std::uint64_t, Neighbours> neighbours; // by id / idsTogether
    std::unordered_map<std::uint64_t, BfOrder> known;         // places of aggregates, by id
};
