// Which copy is read when there are several. Those that need no help come first: of an active-data pool, on disk, then
// on the fewest volumes. Whatever is offline, elsewhere or destroyed is tried after all others, and the damaged ones
// last: of an aggregate most objects can still be read.
#include <tuple>

#include "bitfile/bf_private.h"
#include "kernel/options.h"
#include "storage/sequential/as.h"

namespace
{
struct Rank {
    bool isDamaged = false;
    VolumeAccess access = VolumeAccess::readWrite; // of the worst of its volumes, or of its pool
    int speed = 0;
    std::size_t volumes = 0;
    bool isInCopyPool = false;
    auto key() const { return std::tie(isDamaged, access, speed, volumes, isInCopyPool); }
};
} // namespace

static VolumeAccess asRead(VolumeAccess access)
{
    return access == VolumeAccess::readOnly ? VolumeAccess::readWrite : access;
}

static Rank rankOf(tmTxnDesc* txn, const BfCopy& copy)
{
    const std::int32_t id = copy.cluster.pool;
    const PoolType type = poolTypeOf(id);
    StoragePool pool;
    Rank rank{copy.isDamaged};
    rank.access = ssFindPool(txn, id, pool) ? VolumeAccess::destroyed : asRead(pool.access);
    rank.speed = type == PoolType::activeData ? 0 : copy.cluster.strategy == Strategy::disk ? 1 : 2;
    rank.isInCopyPool = type == PoolType::copy;
    if (copy.cluster.strategy == Strategy::disk) return rank;
    std::set<std::uint32_t> volumes;
    for (const SsSegment& segment : copy.stored.segments)
        if (volumes.insert(segment.volume).second)
            rank.access = std::max(rank.access, asRead(asGetVolAccess(txn, segment.volume)));
    if (!options.ignoreVolumeCountCheck) rank.volumes = volumes.size();
    return rank;
}

BfRc bfFindCandidates(tmTxnDesc* txn, const std::vector<AggregatedFile>& places, std::vector<BfCandidate>& found,
                      bool waits)
{
    std::vector<BfCandidate> all;
    for (const AggregatedFile& place : places) {
        std::vector<BfCopy> copies;
        if (const BfRc rc = bfFindCommitted(txn, place.aggregate, copies, waits)) return rc;
        for (BfCopy& copy : copies) all.push_back({place, std::move(copy)});
    }
    found.clear();
    if (all.size() < 2) {
        found = std::move(all);
        return bfOk;
    }
    std::vector<std::pair<Rank, std::size_t>> ranks;
    for (std::size_t i = 0; i < all.size(); i++) ranks.push_back({rankOf(txn, all[i].copy), i});
    std::stable_sort(ranks.begin(), ranks.end(),
                     [](const auto& a, const auto& b) { return a.first.key() < b.first.key(); });
    for (const auto& [rank, index] : ranks) found.push_back(std::move(all[index]));
    return bfOk;
}
