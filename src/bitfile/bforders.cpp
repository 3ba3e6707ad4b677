/*
 * Answers place requests through two caches: `neighbours` leads from an object id to its aggregate
 * and offset, `known` from the aggregate to its order. find() combines both, so further objects of
 * a known aggregate cost no new order lookup. Entries are not refreshed; a full cache is simply
 * emptied.
 */
#include "bitfile/bforders.h"

#include "bitfile/bf_private.h"

BfRc BfOrders::read(TmTxnDesc* txn, std::uint64_t first, Neighbours& neighbours)
{
    TbRc rc;
    const auto low = aggregatedFiles.keyOf(first), high = aggregatedFiles.keyOf(first + idsTogether - 1);
    for (const AggregatedFile& row : aggregatedFiles.scanBetween(txn, rc, {low, high})) {
        Place& place = neighbours.places[row.file % idsTogether];
        // Rows of length 0 are passed over; the first other row of a file stays.
        if (row.length && !place.aggregate) place = {row.aggregate, row.offset};
    }
    return bfTableRc(HERE, rc);
}

BfRc BfOrders::findPlace(TmTxnDesc* txn, std::uint64_t id, Place& place)
{
    static constexpr std::size_t most = 4096;
    static constexpr std::uint32_t some = 4;
    if (neighbours.size() == most) neighbours.clear();
    Neighbours& around = neighbours[id / idsTogether];
    // Id 130 belongs to block 2, ids 128 to 191. The fourth request reads the block; == keeps
    // later ones from repeating that.
    if (++around.asked == some)
        if (const BfRc rc = read(txn, id - id % idsTogether, around)) return rc;
    place = around.places[id % idsTogether];
    if (place.aggregate) return bfOk;
    std::vector<AggregatedFile> places;
    if (const BfRc rc = bfGetSubBitfileInfo(txn, id, LockMode::shared, places)) return rc;
    place = {places[0].aggregate, places[0].offset};
    return bfOk;
}

BfRc BfOrders::find(TmTxnDesc* txn, std::uint64_t id, BfOrder& order)
{
    static constexpr std::size_t most = 1 << 20;
    Place place;
    const BfRc missing = findPlace(txn, id, place);
    if (missing == bfNotFound) return bfGetRtrvOrder(txn, id, order);
    if (missing) return missing;
    if (const auto at = known.find(place.aggregate); at != known.end()) {
        order = at->second;
        // The cached order carries the offset of whichever object filled it.
        order.offset = place.offset;
        return bfOk;
    }
    if (const BfRc rc = bfGetRtrvOrder(txn, id, order)) return rc;
    if (known.size() == most) known.clear();
    known[place.aggregate] = order;
    return bfOk;
}
