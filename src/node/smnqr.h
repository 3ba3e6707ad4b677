// The objects of a restore on their way to the client, in transactions that the server begins and ends. The client is
// told of each object before its data, and may then decline it.
#pragma once

#include "inventory/imrestore.h"
#include "node/node.h"

struct RestoreLimits { // how the client wants its restore
    std::uint32_t txnBytes = 0;
    std::uint32_t confirmSize = 0; // objects of at least this size are large
    bool confirmsAll = false, describesMigrated = false;
    std::uint8_t mountWait = 0; // see nodeWaitsForMounts
};
// Sends the objects of a restore, which several sessions can share. 0: all objects are sent, and the client has
// confirmed them. `objects`: how many this session has sent, also those without data.
[[nodiscard]] int nodeSendRestore(NodeSession& node, ImRestoreShare& share, const RestoreLimits& limits,
                                  std::uint32_t& objects);

// Tells the client the date at which the restore began, with which it can restart the restore, and how many volumes the
// restore needs besides those reported before. Older clients are not told.
[[nodiscard]] int nodeSendProgress(NodeSession& node, Date restore, std::uint16_t newVolumes);

// The number by which verbs tell the type of a restore's objects.
std::uint8_t nodeRestoreTypeToWire(std::uint8_t objectClass);

// Ends a transaction of a restore. nodeOk: the client has everything in place; nodeByClient: it has not.
[[nodiscard]] int nodeEndRestored(NodeSession& node);
