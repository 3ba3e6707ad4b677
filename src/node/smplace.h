// Where an object's data lies, as answers tell it. A client that wants many objects back sorts them by it first.
#pragma once

#include "bitfile/bforders.h"
#include "node/node.h"

class ObjectPlace // of one object after the other
{
public:
    // Without the order the client asks for the media alone. With places, those of a loaded table of contents, objects
    // can also lie in sets.
    explicit ObjectPlace(bool hasOrder, tbHandle* inSets = nullptr) : hasOrder(hasOrder), inSets(inSets) {}
    [[nodiscard]] int find(const NodeSession& node, std::uint64_t id); // NodeReason
    std::uint64_t packedOrder() const;                                 // for older clients
    std::uint8_t mediaClass() const { return isSequential ? 0x20 : 0x10; }

    BfOrder order; // zeros where the client does not want it
    const bool hasOrder;

private:
    tbHandle* const inSets;
    std::uint64_t id = 0;
    bool isSequential = false;
    BfOrders orders;
};
