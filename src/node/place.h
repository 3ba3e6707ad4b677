// The places of objects' data, for the answers to queries.
#pragma once

#include "bitfile/bforders.h"
#include "node/nodesession.h"

class ObjectPlace
{
public:
    // `hasOrder`: the client wants the order on the volumes, not only the kind of media. `inSets`: the places of
    // objects in backup sets, from a loaded table of contents.
    explicit ObjectPlace(bool hasOrder, TbHandle* inSets = nullptr) : hasOrder(hasOrder), inSets(inSets) {}
    [[nodiscard]] int find(const NodeSession& session, std::uint64_t id); // returns a NodeReason
    std::uint64_t packedOrder() const;                                    // for older clients
    std::uint8_t mediaClass() const { return isSequential ? 0x20 : 0x10; }

    BfOrder order;
    const bool hasOrder;

private:
    TbHandle* const inSets;
    std::uint64_t id = 0;
    bool isSequential = false;
    BfOrders orders;
};
