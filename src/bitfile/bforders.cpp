#include "bitfile/bforders.h"

#include "bitfile/bf_private.h"

BfRc BfOrders::find(tmTxnDesc* txn, std::uint64_t id, BfOrder& order)
{
    static constexpr std::size_t most = 1 << 20;
    std::vector<AggregatedFile> places;
    const BfRc found = bfGetSubBitfileInfo(txn, id, LockMode::shared, places);
    if (found == bfNotFound || (!found && places.empty())) return bfGetRtrvOrder(txn, id, order);
    if (found) return found;
    if (const auto at = known.find(places[0].aggregate); at != known.end()) {
        order = at->second;
        order.offset = places[0].offset;
        return bfOk;
    }
    if (const BfRc rc = bfGetRtrvOrder(txn, id, order)) return rc;
    if (known.size() == most) known.clear();
    known[places[0].aggregate] = order;
    return bfOk;
}
