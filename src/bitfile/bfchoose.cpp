// The order in which the copies of an object are read.
#include <tuple>

#include "bitfile/bf_private.h"
#include "kernel/options.h"
#include "storage/sequential/as.h"

// Collects the committed copies of the given places and sorts them so that the best one to read
// comes first. bfFindCandidates() finds the copies, rankOf() derives a Rank from each copy's
// damage, pool and volumes, and the keys of the ranks are compared field by field. The smallest
// key wins, so in each field a lower value must mean a better copy.
static constexpr int speedOfDisks = 1;

namespace
{
struct Rank {
    bool isDamaged = false;
    VolumeAccess access = VolumeAccess::readWrite; // most restricted access of the pool and the sequential volumes
    int speed = speedOfDisks;
    std::size_t volumes = 0;
    bool isInCopyPool = false;
    auto key() const { return std::tie(isDamaged, access, speed, volumes, isInCopyPool); }
};
} // namespace

// Reading needs no write permission, so a read-only pool or volume ranks like a writable one.
static VolumeAccess asRead(VolumeAccess access)
{
    return access == VolumeAccess::readOnly ? VolumeAccess::readWrite : access;
}

// The rank by speed of a copy on sequential volumes; 0 is the fastest.
static int speedOf(PoolType type, AsDistance distance)
{
    const bool isActive = type == PoolType::activeData;
    // With a distance value of 1, active data gets 1 + 1 + 2 + 0 = 4 and another pool 5, so the
    // pool type decides only between equal distances.
    return isActive && distance == AsDistance::file ? 0 : speedOfDisks + 1 + 2 * static_cast<int>(distance) + !isActive;
}

static Rank rankOf(TmTxnDesc* txn, const BfCopy& copy)
{
    const std::int32_t id = copy.cluster.pool;
    const PoolType type = poolTypeOf(id);
    StoragePool pool;
    Rank rank{copy.isDamaged};
    rank.access = ssFindPool(txn, id, pool) != ssOk ? VolumeAccess::destroyed : asRead(pool.access);
    rank.isInCopyPool = type == PoolType::copy;
    // A disk copy keeps speedOfDisks and 0 volumes; by speed, only active data on file volumes
    // comes before it.
    if (copy.cluster.strategy == Strategy::disk) return rank;
    std::set<std::uint32_t> volumes;
    AsDistance distance = AsDistance::file;
    for (const SsSegment& segment : copy.stored.segments) {
        if (!volumes.insert(segment.volume).second) continue;
        VolumeAccess access;
        distance = std::max(distance, asDistanceOf(txn, segment.volume, access));
        rank.access = std::max(rank.access, asRead(access));
    }
    rank.speed = speedOf(type, distance);
    if (!options.ignoreVolumeCountCheck) rank.volumes = volumes.size();
    return rank;
}

BfRc bfFindCandidates(TmTxnDesc* txn, const std::vector<AggregatedFile>& places, std::vector<BfCandidate>& found,
                      bool waits)
{
    found.clear();
    for (const AggregatedFile& place : places) {
        std::vector<BfCopy> copies;
        if (const BfRc rc = bfFindCommitted(txn, place.aggregate, copies, waits)) return rc;
        for (BfCopy& copy : copies) found.push_back({place, std::move(copy)});
    }
    if (found.size() < 2) return bfOk;
    std::vector<std::pair<Rank, BfCandidate>> ranked;
    for (BfCandidate& one : found) ranked.emplace_back(rankOf(txn, one.copy), std::move(one));
    // Copies with equal keys stay in the order in which they were found.
    std::stable_sort(ranked.begin(), ranked.end(),
                     [](const auto& a, const auto& b) { return a.first.key() < b.first.key(); });
    for (std::size_t i = 0; i < found.size(); i++) found[i] = std::move(ranked[i].second);
    return bfOk;
}
