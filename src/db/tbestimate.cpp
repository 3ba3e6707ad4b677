// Computes how the rows of each table would be packed, leaf by leaf.
#include "db/tbestimate.h"

#include "db/tbprefetch.h"
#include "db/tbsplit.h"

using Bytes = std::vector<std::byte>;

namespace
{
class Packing
{
public:
    explicit Packing(TbReorgEstimate& estimate) : estimate(estimate) {}
    void add(const TbNode& leaf);

private:
    TbReorgEstimate& estimate;
    Bytes partition;
    bool hasPage = false;
    std::size_t room = 0;
};
} // namespace

void Packing::add(const TbNode& leaf)
{
    estimate.leafPages++;
    estimate.rows += static_cast<std::uint64_t>(leaf.numRecs());
    const TbBytes key = leaf.partitionKey();
    if (!hasPage || (leaf.numRecs() > 0 && !std::equal(key.begin(), key.end(), partition.begin(), partition.end()))) {
        partition.assign(key.begin(), key.end());
        hasPage = true;
        estimate.partitions++;
        estimate.densePages++;
        room = leaf.capacity();
    }
    for (int i = 0; i < leaf.numRecs(); i++) {
        const TbRecord record = leaf.record(i);
        const std::size_t size = leaf.recordSpace(record.key.size(), record.data.size());
        if (size > room) {
            estimate.densePages++;
            room = leaf.capacity();
        }
        room -= size;
    }
}

// Adds some leaves. lastKey is the last key of the last counted leaf; empty at the beginning. False: the table's end.
static bool addLeaves(DbObjDesc& table, Bytes& lastKey, Packing& packing, TbEstimateStatus& status)
{
    const LatchedShared latch(table.latch);
    tbPrefetch(table, lastKey, lastKey.empty() ? 0 : tbPrefetchLeaves, 1);
    BufPage page = tbLatchNode(table, lastKey, 0);
    bool isCounted = !lastKey.empty();
    for (int leaves = 0;; isCounted = false) {
        const TbNode leaf(page.data());
        if (!isCounted) {
            packing.add(leaf);
            status.items++;
            if (++leaves >= tbPrefetchLeaves && leaf.numRecs() > 0) { // a row's key finds the position again
                lastKey = leaf.fullKey(leaf.numRecs() - 1);
                return true;
            }
        }
        const PageAddr right = leaf.rightSib();
        if (right == dbNullPage) return false;
        page = bufLatchPage(right, BufMode::shared);
    }
}

// Counts a table as far as it can be read.
bool tbEstimateTable(DbObjDesc& table, TbEstimateStatus& status, TbReorgEstimate& estimate)
try {
    estimate.tables++;
    dbReadCounts(table);
    Packing packing(estimate);
    Bytes lastKey;
    while (!status.isCancelled())
        if (!addLeaves(table, lastKey, packing, status)) return true;
    return false;
} catch (const DbPageLost&) {
    return true;
}

// Whether the object is left out: it is no table, or an obsolete one of older databases.
static bool isPassedOver(const DbObjDesc& object)
{
    return object.kind != objTable || object.name == "ServerFree.Attributes";
}

bool tbEstimateReorg(TbEstimateStatus& status, TbReorgEstimate& estimate)
{
    std::vector<std::string> names;
    dbForEachObject([&](const DbObjDesc& object) {
        if (!isPassedOver(object)) names.push_back(object.name);
    });
    status.tables = static_cast<std::uint32_t>(names.size());
    for (const std::string& name : names) {
        if (const std::shared_ptr<DbObjDesc> table = dbOpenObject({}, name)) { // null: dropped or just created
            const bool isWhole = tbEstimateTable(*table, status, estimate);
            dbCloseObject(*table);
            if (!isWhole) return false;
        }
        status.tablesDone++;
    }
    return true;
}
