// Displays of disk volumes.
#include "kernel/pkmem.h"
#include "output/dump.h"
#include "output/stream.h"
#include "storage/disk/ds_private.h"

// Prints the state of disk volumes for an administrator. The list of online volumes comes from
// memory, under the mutex; the other displays read the database in the caller's transaction, and
// the volume's map where they tell of free or allocated blocks. Only the display of blocks reads
// the device itself and so needs the volume to be online.
void dsShowOnline(OutStreamDesc* out)
{
    std::vector<std::string> lines; // output may take long and must not hold the mutex
    {
        const Locked lock(dsMutex);
        for (const auto& [id, volume] : dsOnline)
            lines.push_back(volume->name + "(" + std::to_string(id) + "): PoolId=" + std::to_string(volume->pool) +
                            ", Users=" + std::to_string(volume->users) +
                            (volume->state == DsState::online ? "" : ", being varied"));
    }
    outPrintf(out, lines.empty() ? "~No disk volumes are online.~~" : "~Disk volumes online:~~");
    for (const std::string& line : lines) outPrintf(out, "%s~", line.c_str());
}

SsRc dsShowVolume(OutStreamDesc* out, TmTxnDesc* txn, std::uint32_t id)
{
    DiskVolume row{id};
    BvHandle* map = nullptr;
    if (const SsRc rc = ssFetch(txn, diskVolumes, row, ssNoVol)) return rc;
    if (const SsRc rc = dsOpenMap(txn, id, map)) return rc;
    const BvStatus status = bvGetStatus(*map);
    outPrintf(out, "Volume %s(%u): PoolId=%d, Access=%d, Pages=%u, PendingShred=%u~", row.name.c_str(), id, row.pool,
              static_cast<int>(row.access), row.pages, row.awaitsShredding);
    outPrintf(out, "   Blocks=%u, Allocated=%u, Reserved=%u~", status.capacity, status.allocated, status.reserved);
    return ssOk;
}

SsRc dsShowFreeMap(OutStreamDesc* out, TmTxnDesc* txn, std::uint32_t id)
{
    DsPlace free;
    // The limits span all block numbers, so that the free ranges of the whole volume are returned.
    if (const SsRc rc = dsFindFree(txn, id, {0, UINT32_MAX}, free)) return rc;
    for (const BvRange& range : free.ranges) outPrintf(out, "Free: Start=%u, Blocks=%u~", range.start, range.count);
    outPrintf(out, "%zu free ranges.~", free.ranges.size());
    return ssOk;
}

SsRc dsShowBlocks(OutStreamDesc* out, TmTxnDesc* txn, std::uint32_t id, const DsBlocks& blocks)
{
    DiskVolume row{id};
    if (const SsRc rc = ssFetch(txn, diskVolumes, row, ssNoVol)) return rc;
    // Holds the volume until the function returns, while its disk is read.
    const DsVolumePointer volume = dsHold(id);
    if (!volume) return ssVolNotOnline;
    const PagePointer page = pkNewPage();
    // Cuts the request at the end of the volume without overflow. With 100 blocks, first 90 and
    // count 20 give the end 100; first 150 gives min(20, 0) = 0, so the end is 150 and nothing is
    // shown.
    const std::uint32_t end =
        blocks.first + std::min(blocks.count, dsBlocksOf(row) - std::min(blocks.first, dsBlocksOf(row)));
    for (std::uint32_t block = blocks.first; block < end; block++) {
        // Page 0 of the disk is the label, so block n is page n + 1.
        if (blkDiskRead(volume->direct, block + std::uint64_t{1}, page.get())) return ssReadFailed;
        outPrintf(out, "Block %u of volume %s:~", block, row.name.c_str());
        outMemDump(out, {page.get(), blkPageSize});
    }
    return ssOk;
}
