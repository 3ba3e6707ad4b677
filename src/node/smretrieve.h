// Sends a stored object to the client that has asked for it.
#pragma once

#include "node/node.h"

struct NodeObjectRequest {
    std::uint8_t repository = 0; // the kind of the object, as clients send it
    bool isPartial = false;
    std::uint8_t mountWait = 0; // see nodeWaitsForMounts
    // The transaction that sees a loaded table of contents.
    tmTxnDesc* shown = nullptr;
};
// Sends an object from its pool, if the client may have it. nodeOk says only that the session goes on: the object may
// have been refused.
[[nodiscard]] int nodeSendObject(NodeSession& node, const NodeObjectRequest& request, std::uint64_t id,
                                 const BfRange& range = {});
