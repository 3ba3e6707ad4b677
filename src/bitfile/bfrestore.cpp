// Finds the copies from which lost bitfiles can be restored.
#include "bitfile/bf_private.h"
#include "bitfile/bfcopy.h"

bool bfLiesOnLost(const BfCopy& copy, const BfLost& lost)
{
    const std::vector<SsSegment>& segments = copy.stored.segments;
    return std::any_of(segments.begin(), segments.end(),
                       [&lost](const SsSegment& segment) { return lost.volumes.count(segment.volume) > 0; });
}

bool bfIsLost(const BfCopy& copy, const BfLost& lost) { return copy.isDamaged || bfLiesOnLost(copy, lost); }

const BfCopy* bfPrimaryIn(const std::vector<BfCopy>& copies, std::int32_t pool)
{
    for (const BfCopy& copy : copies)
        if (copy.cluster.pool == pool && !copy.isCached) return &copy;
    return nullptr;
}

// ---- Good copies ---------------------------------------------------------------------------------------------------

bool bfIsSource(const BfCopy& copy, const BfLost& lost)
{
    const std::int32_t pool = copy.cluster.pool;
    const PoolType type = lost.isInActivePools ? PoolType::activeData : PoolType::copy;
    if (lost.isOffsite) return !bfLiesOnLost(copy, lost);
    if (lost.otherFormats.count(pool)) return false;
    if (copy.isCached) return !lost.copyPool && !lost.isInActivePools && !bfLiesOnLost(copy, lost);
    return lost.copyPool ? pool == lost.copyPool : poolTypeOf(pool) == type;
}

BfRc bfFindWhole(TmTxnDesc* txn, std::uint64_t id, const BfLost& lost, const BfUnreadable& without, BfCopy& good)
{
    std::vector<BfCandidate> found;
    if (const BfRc rc = bfFindCandidates(txn, {{id, id}}, found, false)) return rc;
    for (BfCandidate& one : found) {
        if (!bfIsSource(one.copy, lost) || without.count({one.copy.cluster.pool, id})) continue;
        if (!bfCanReadCopy(txn, one.copy)) continue;
        good = std::move(one.copy);
        return bfOk;
    }
    return bfNotFound;
}

// ---- Lost bitfiles -------------------------------------------------------------------------------------------------

static void addSource(const BfCandidate& from, BfRestorable& found)
{
    const std::vector<SsSegment>& segments = from.copy.stored.segments;
    if (found.sources.empty() && !segments.empty())
        found.order = {segments[0].volume, (std::uint64_t{segments[0].start} << 32) + segments[0].offset, 0};
    found.sources.merge(bfVolumesOf(from.copy, from.place));
}

// Notes the volumes from which a file can be restored. Damaged copies count, too.
static BfRc describeSource(TmTxnDesc* txn, const std::vector<AggregatedFile>& places, const BfLost& lost,
                           BfRestorable& found, BfUsage& restorable)
{
    BfVolumes away;
    std::vector<BfCandidate> candidates;
    if (const BfRc rc = bfFindCandidates(txn, places, candidates, false)) return rc;
    for (const BfCandidate& one : candidates) {
        if (!bfIsSource(one.copy, lost)) continue;
        if (bfAreVolumesReadable(txn, one.copy, one.place)) {
            addSource(one, found);
            bfAdd(restorable, {1, one.place.length, 0});
            return bfOk;
        }
        away.merge(bfVolumesOf(one.copy, one.place));
    }
    found.away.merge(away);
    return bfOk;
}

static BfRc describeSources(TmTxnDesc* txn, std::uint64_t id, const BfLost& lost, BfRestorable& found)
{
    BfCopy whole;
    BfUsage restorable;
    std::vector<AggregatedFile> all;
    const BfRc rc = bfFindWhole(txn, id, lost, {}, whole);
    if (!rc) addSource({{}, whole}, found);
    if (rc != bfNotFound) return rc;
    if (const BfRc failed = bfReadAggregate(txn, id, all)) return failed;
    if (all.empty()) return describeSource(txn, {{id, id}}, lost, found, restorable);
    for (const AggregatedFile& file : all) {
        std::vector<AggregatedFile> places;
        if (const BfRc failed = bfFindPlaces(txn, file.file, places)) return failed;
        if (const BfRc failed = describeSource(txn, places, lost, found, restorable)) return failed;
    }
    if (!restorable.files) return bfOk;
    found.files = static_cast<std::uint32_t>(restorable.files);
    found.size = restorable.bytes;
    return bfOk;
}

BfRc bfFindRestorable(TmTxnDesc* txn, std::int32_t pool, const BfLost& lost, std::uint64_t id, BfRestorable& found)
{
    found = {};
    std::vector<BfCopy> copies;
    if (const BfRc rc = bfFindCommitted(txn, id, copies, false)) return rc;
    const auto copy =
        std::find_if(copies.begin(), copies.end(), [pool](const BfCopy& one) { return one.cluster.pool == pool; });
    if (copy == copies.end() || !bfIsLost(*copy, lost)) return bfNotFound;
    Aggregate row{id, 0, 0, 1};
    if (const BfRc rc = bfFetch(txn, aggregates, row); rc && rc != bfNotFound) return rc;
    found.node = copy->cluster.node;
    found.group = copy->cluster.group;
    found.size = copy->stored.bytes;
    found.files = row.files;
    found.isCached = copy->isCached;
    for (const SsSegment& segment : copy->stored.segments) found.volumes.insert(segment.volume);
    return copy->isCached ? bfOk : describeSources(txn, id, lost, found);
}

BfRc bfFindDamaged(TmTxnDesc* txn, std::int32_t pool, std::vector<std::uint64_t>& bitfiles)
{
    for (const Table<DamagedCopy>* const table : {&damagedDiskCopies, &damagedSequentialCopies}) {
        TbRc rc;
        for (const DamagedCopy& row : table->scan(txn, rc))
            if (row.pool == pool) bitfiles.push_back(row.id);
        if (rc) return bfTableRc(HERE, rc);
    }
    return bfOk;
}
