/*
 * Finds where a stored object lies and packs that into one number by which clients can sort; find
 * must come first, since packedOrder uses what it has kept.
 */
#include "node/smplace.h"

#include "inventory/imbackupquery.h"
#include "messages/session.h"

int ObjectPlace::find(const NodeSession& node, std::uint64_t object)
{
    id = object;
    const bool isFound = bfGetPhysicalBitfile(*node.txn, id, physical) == bfOk &&
                         (!hasOrder || imGetRtrvOrder(*node.txn, id, order) == imOk);
    if (isFound) return nodeOk;
    nodeTell(node, SESS_TXN_FAILED_INTERNAL_ERROR);
    return nodeInternal;
}

std::uint64_t ObjectPlace::packedOrder() const
{
    if (!hasOrder) return 0;
    // Volume 3, position 5 and id 0x10007 give 0x0003000000050007.
    return std::uint64_t{order.volume} << 48 | (order.position & UINT32_MAX) << 16 | (id & UINT16_MAX);
}
