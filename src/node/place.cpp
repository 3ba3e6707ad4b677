#include "node/place.h"

#include "inventory/imbackupquery.h"
#include "inventory/imtoc.h"

int ObjectPlace::find(const NodeSession& session, std::uint64_t object)
{
    id = object;
    ObjectPosition inSet;
    if (inSets && imGetObjectPosition(*inSets, id, inSet) == imOk) {
        isSequential = true;
        order = {inSet.order1, inSet.orders2And3, inSet.orders4And5};
        return nodeOk;
    }
    BfOrder found;
    if (const ImRc rc = imGetRtrvOrder(*session.txn, id, found, &orders)) return nodeReasonOf(session, rc);
    isSequential = found.volume != 0;
    if (hasOrder) order = found;
    return nodeOk;
}

std::uint64_t ObjectPlace::packedOrder() const
{
    if (!hasOrder) return 0;
    return std::uint64_t{order.volume} << 48 | (order.position & UINT32_MAX) << 16 | (id & UINT16_MAX);
}
