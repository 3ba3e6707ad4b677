// Sends the objects of a restore to the client, in transactions that the server begins and ends.
#pragma once

#include "inventory/imrestore.h"
#include "node/nodesession.h"

struct RestoreLimits {
    std::uint32_t txnBytes = 0;
    std::uint32_t confirmSize = 0; // the client is asked about objects of at least this size
    bool confirmsAll = false, describesMigrated = false;
    std::uint8_t mountWait = 0; // see nodeWaitsForMounts
};
// Sends the objects of a restore. 0: the restore is complete, and the client has confirmed it. `objects`: how many
// objects this session has tried to send.
[[nodiscard]] int nodeSendRestore(NodeSession& session, ImRestoreShare& share, const RestoreLimits& limits,
                                  std::uint32_t& objects);

// Tells the client when the restore began, and how many volumes it needs that were not reported yet.
[[nodiscard]] int nodeSendProgress(NodeSession& session, Date restore, std::uint16_t newVolumes);

std::uint8_t nodeRestoreTypeToWire(std::uint8_t objectClass);

// Ends a transaction of a restore. nodeOk: the client has stored all its objects; nodeByClient: it has not.
[[nodiscard]] int nodeEndRestored(NodeSession& session);
