// Sends a stored object to the client that has asked for it.
#pragma once

#include "node/nodesession.h"

struct NodeObjectRequest {
    std::uint8_t repository = 0; // the kind of the object, as clients send it
    bool isPartial = false;
    std::uint8_t mountWait = 0; // see nodeWaitsForMounts
    // A transaction that sees the objects of a loaded table of contents; null: none is loaded.
    TmTxnDesc* shown = nullptr;
};
// Sends an object from its pool, if the client may have it. nodeOk says only that the session goes on: the object may
// have been refused.
[[nodiscard]] int nodeSendObject(NodeSession& session, const NodeObjectRequest& request, std::uint64_t id,
                                 const BfRange& range = {});
