// The option SHREDUNFINISHED: each region of a volume in a shredding pool is recorded in the database before a
// transaction writes there. After a kill, the free blocks of a volume's recorded regions are overwritten before anybody
// stores there.
#include <algorithm>

#include "kernel/serverstate.h"
#include "storage/disk/ds_private.h"

static constexpr std::size_t mostIdle = 16; // regions that stay recorded without a writer

namespace
{
struct NotedRegion {
    std::uint64_t group = 0; // always 0, like `segment`; the key ends with `region`
    std::uint32_t segment = 0;
    std::uint32_t volume = 0, region = 0;
    std::uint32_t start = 0, blocks = 0;
};
struct Use {
    int writers = 0;
    bool isNoted = false; // the region's row is committed
};
} // namespace
static const Table<NotedRegion> notedRegions{"DS.InFlight.Segments",
                                             4,
                                             {&NotedRegion::group, &NotedRegion::segment, &NotedRegion::volume,
                                              &NotedRegion::region, &NotedRegion::start, &NotedRegion::blocks, nullptr,
                                              nullptr, nullptr}};

static PkMutex mutex("unfinished disk regions");
static std::map<DsRegion, Use> uses GUARDED_BY(mutex);

// Serializes the recording and the deletion of a region's row.
static SsRc lockRegion(TmTxnDesc* txn, const DsRegion& region)
{
    return ssLockSegment(txn, region.first, region.second, UINT32_MAX);
}

static SsRc note(const DsRegion& region)
{
    TmTxn txn(HERE);
    if (const SsRc rc = lockRegion(txn, region)) return rc;
    const NotedRegion row{0, 0, region.first, region.second, region.second * dsBlocksOfRegion, dsBlocksOfRegion};
    const TbRc rc = notedRegions.insert(txn, row);
    if (rc == tbExists) return ssOk;
    if (rc) return ssTableRc(HERE, rc);
    return txn.end() == tmOk ? ssOk : ssInternal;
}

static bool isUsed(const DsRegion& region)
{
    const Locked lock(mutex);
    return uses[region].writers > 0 || uses[region].isNoted; // recorded again meanwhile
}

static void forget(const DsRegion& region)
{
    TmTxn txn(HERE);
    if (lockRegion(txn, region) != ssOk || isUsed(region)) return;
    const TbRc rc = notedRegions.remove(txn, {0, 0, region.first, region.second});
    if (rc || txn.end() != tmOk) outDiagf(HERE, "Region %u of volume %u stays noted.", region.second, region.first);
}

void dsForgetIdleRegions(std::size_t most)
{
    std::vector<DsRegion> idle;
    {
        const Locked lock(mutex);
        for (const auto& [region, use] : uses)
            if (use.isNoted && use.writers == 0) idle.push_back(region);
        if (idle.size() <= most) return;
        for (const DsRegion& region : idle) uses[region].isNoted = false;
    }
    for (const DsRegion& region : idle) forget(region);
}

SsRc dsEnterRegion(const DsRegion& region)
{
    {
        const Locked lock(mutex);
        Use& use = uses[region];
        use.writers++;
        if (use.isNoted) return ssOk;
    }
    dsForgetIdleRegions(mostIdle);
    const SsRc rc = note(region);
    const Locked lock(mutex);
    uses[region].isNoted = rc == ssOk;
    return rc;
}

void dsLeaveRegion(const DsRegion& region)
{
    const Locked lock(mutex);
    uses[region].writers--;
}

// ---- What is left --------------------------------------------------------------------------------------------------

SsRc dsFindFree(TmTxnDesc* txn, std::uint32_t volume, BvRange range, DsPlace& free)
{
    BvHandle* map = nullptr;
    if (const SsRc rc = dsOpenMap(txn, volume, map)) return rc;
    const std::uint32_t capacity = bvGetStatus(*map).capacity, start = std::min(range.start, capacity);
    const std::uint32_t end = start + std::min(range.count, capacity - start);
    for (std::uint32_t block = start; block < end; block++) {
        bool isTaken = false;
        if (const SsRc rc = dsMapRc(HERE, bvTestBits(*map, {block, 1}, isTaken), volume)) return rc;
        if (isTaken) continue;
        if (free.ranges.empty() || free.ranges.back().start + free.ranges.back().count != block)
            free.ranges.push_back({block, 0});
        free.ranges.back().count++;
    }
    return ssOk;
}

void dsShredUnfinished(const DsVolumePointer& volume)
{
    dsForgetIdleRegions(0); // so that only regions of a killed server are noted
    std::vector<NotedRegion> rows;
    (void)ssTableRc(HERE, notedRegions.list(TmTxn(HERE), rows, 0, 0, volume->id));
    for (const NotedRegion& row : rows) {
        const DsRegion region{row.volume, row.region};
        if (pkIsHalting() || dsEnterRegion(region) != ssOk) continue;
        TmTxn txn(HERE);
        StoragePool pool;
        DsPlace place{volume};
        if (ssFindPool(txn, volume->pool, pool) || dsFindFree(txn, row.volume, {row.start, row.blocks}, place))
            continue;
        txn.abort(); // the server can halt while the volume is written
        if (dsOverwrite({&place, 1}, pool.shredCount) == 0) dsLeaveRegion(region); // else the next start tries again
    }
}
