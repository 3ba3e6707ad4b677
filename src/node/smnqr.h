// The objects of a restore on their way to the client, in transactions that the server begins and ends. The client is
// told of each object before its data, and may then decline it.
#pragma once

#include "inventory/imrestore.h"
#include "node/node.h"

struct RestoreLimits { // as the client wants it
    std::uint32_t txnBytes = 0;
    std::uint32_t confirmSize = 0; // from which on an object is large
    bool confirmsAll = false, describesMigrated = false;
    std::uint8_t mountWait = 0; // as verbs have it
};
// 0: all is sent, which the client has confirmed. Counts the objects that went out, also without data.
[[nodiscard]] int nodeSendRestore(NodeSession& node, ImRestoreShare& share, const RestoreLimits& limits,
                                  std::uint32_t& objects);

// Tells the client by which time it can name the restore, and how many volumes are needed that have been found since.
// Older clients do not want to know.
[[nodiscard]] int nodeSendProgress(NodeSession& node, Date restore, std::uint16_t newVolumes);

// What a restore brings, as clients say it.
std::uint8_t nodeRestoreTypeToWire(std::uint8_t objectClass);

// Ends a transaction with the client, for all restores: it says whether it has everything in place, or nodeByClient.
[[nodiscard]] int nodeEndRestored(NodeSession& node);
