#pragma once

#include "node/node.h"

struct NodeObjectRequest {
    std::uint8_t repository = 0; // as clients name it
    bool isPartial = false;
    std::uint8_t mountWait = 0; // as verbs have it
    tmTxnDesc* shown = nullptr; // sees the backups among which the client has chosen, also those about to expire
};
// An object in a pool, if the client may have it, with all that belongs around it. nodeOk also when it is told that it
// does not get it.
[[nodiscard]] int nodeSendObject(NodeSession& node, const NodeObjectRequest& request, std::uint64_t id,
                                 const BfRange& range = {});
