// Segments of disk volumes in the database, and the recreation of a volume's map of free blocks.
#include <algorithm>

#include "storage/disk/ds_private.h"

// Keeps segments as rows and derives the map of free blocks from them when it is lost. The first
// range of a segment is in its own row, further ranges are rows of the second table, numbered from
// 0 and tied to the segment by volume and start. Inserting, reading and deleting all depend on
// this split. dsRecreateMap() creates a missing map, in which fillMap() allocates all blocks and
// then frees those that no row claims.
const Table<DiskSegment> diskSegments{"DS.Segments",
                                      3,
                                      {&DiskSegment::volume, &DiskSegment::start, &DiskSegment::offset,
                                       &DiskSegment::blocks, &DiskSegment::furtherRanges, &DiskSegment::size,
                                       &DiskSegment::frameSize},
                                      1};
const Table<DiskRange> diskRanges{
    "DS.Overflow",
    3,
    {&DiskRange::volume, &DiskRange::segment, &DiskRange::number, &DiskRange::start, &DiskRange::blocks},
    1};

// `ranges` must not be empty. The start of the first range becomes part of the segment's key, so
// it must be set before the lock and the rows of further ranges use it. Three ranges give
// furtherRanges = 2 and rows with the numbers 0 and 1.
SsRc dsInsertSegment(TmTxnDesc* txn, DiskSegment segment, std::span<const BvRange> ranges)
{
    segment.start = ranges.front().start;
    segment.blocks = static_cast<std::int32_t>(ranges.front().count);
    segment.furtherRanges = static_cast<std::uint32_t>(ranges.size() - 1);
    if (const SsRc rc = ssLockSegment(txn, segment.volume, segment.start, segment.offset)) return rc;
    for (std::uint32_t number = 0; number < segment.furtherRanges; number++) {
        const BvRange& range = ranges[number + 1];
        const DiskRange row{segment.volume, segment.start, number, range.start, range.count};
        if (const SsRc rc = ssInsert(txn, diskRanges, row)) return rc;
    }
    return ssInsert(txn, diskSegments, segment);
}

// Returns the first range followed by the further ones. On ssDamaged, `ranges` still holds what
// was found, which dsDeallocSeg() makes use of.
SsRc dsReadRanges(TmTxnDesc* txn, const DiskSegment& segment, std::vector<BvRange>& ranges)
{
    ranges = {{segment.start, static_cast<std::uint32_t>(std::abs(segment.blocks))}};
    if (segment.furtherRanges == 0) return ssOk;
    TbRc rc;
    for (const DiskRange& row : diskRanges.scan(txn, rc, segment.volume, segment.start))
        ranges.push_back({row.start, row.blocks});
    if (rc) return ssTableRc(HERE, rc);
    if (ranges.size() == segment.furtherRanges + std::size_t{1}) return ssOk;
    DiskSegment again = segment; // read again: without a lock, the segment may be gone
    if (const SsRc gone = ssFetch(txn, diskSegments, again, ssSegmentMoved)) return gone;
    outDiagf(HERE, "Segment %u of volume %u has %zu ranges, but should have %u.", segment.start, segment.volume,
             ranges.size() - 1, segment.furtherRanges);
    return ssDamaged;
}

SsRc dsDeallocSeg(TmTxnDesc* txn, const SsSegment& given)
{
    DiskSegment segment{given.volume, given.start, given.offset};
    if (const SsRc rc = ssFetch(txn, diskSegments, segment, ssNoSegment)) return rc;
    std::vector<BvRange> ranges;
    // A damaged segment can be deleted as well; the blocks of the ranges that were found are
    // freed.
    if (const SsRc rc = dsReadRanges(txn, segment, ranges); rc && rc != ssDamaged) return rc;
    BvHandle* map = nullptr;
    if (const SsRc rc = dsMapRc(HERE, bvOpen(txn, dsBitVectorName(segment.volume), map), segment.volume)) return rc;
    for (const BvRange& range : ranges)
        if (const SsRc rc = dsMapRc(HERE, bvDealloc(*map, range), segment.volume)) return rc;
    if (const SsRc rc = ssRemove(txn, diskSegments, segment)) return rc; // readers must not find an incomplete segment
    // ranges[0] is in the segment's row, so there is one row fewer than ranges.
    for (std::uint32_t number = 0; number + 1 < ranges.size(); number++)
        if (const SsRc rc = ssRemove(txn, diskRanges, {segment.volume, segment.start, number})) return rc;
    return ssOk;
}

// ---- The map -------------------------------------------------------------------------------------------------------

// Allocates all blocks in portions, since bvAlloc lists each block.
static SsRc takeAll(BvHandle& map, std::uint32_t volume, std::uint32_t blocks)
{
    static constexpr std::uint32_t mostAtOnce = 1 << 20;
    std::uint32_t granted = 0;
    std::vector<std::uint32_t> taken;
    BvRc rc = bvReserve(map, blocks, granted);
    // `left` falls by the number of blocks listed in `taken`. 2,500,000 blocks are allocated as
    // 1,048,576, 1,048,576 and 402,848.
    for (std::uint32_t left = granted; !rc && left > 0; left -= static_cast<std::uint32_t>(taken.size()))
        rc = bvAlloc(map, std::min(left, mostAtOnce), taken);
    // A new map must grant all blocks; fewer would leave fillMap() freeing blocks that were not
    // allocated.
    return rc ? dsMapRc(HERE, rc, volume) : granted == blocks ? ssOk : ssInternal;
}

static SsRc findTaken(TmTxnDesc* txn, std::uint32_t volume, std::vector<BvRange>& taken)
{
    TbRc rc;
    for (const DiskSegment& row : diskSegments.scan(txn, rc, volume))
        taken.push_back({row.start, static_cast<std::uint32_t>(std::abs(row.blocks))});
    if (rc) return ssTableRc(HERE, rc);
    for (const DiskRange& row : diskRanges.scan(txn, rc, volume)) taken.push_back({row.start, row.blocks});
    // fillMap() finds the gaps in one pass and needs the ranges in the order of their starts.
    std::sort(taken.begin(), taken.end(),
              [](const BvRange& one, const BvRange& next) { return one.start < next.start; });
    return ssTableRc(HERE, rc);
}

static SsRc fillMap(TmTxnDesc* txn, BvHandle& map, const DiskVolume& volume)
{
    std::vector<BvRange> taken;
    if (const SsRc rc = findTaken(txn, volume.id, taken)) return rc;
    if (const SsRc rc = takeAll(map, volume.id, dsBlocksOf(volume))) return rc;
    // An empty range at the end of the volume makes the loop free the blocks after the last
    // segment as well.
    taken.push_back({dsBlocksOf(volume), 0});
    std::uint32_t next = 0;
    // Frees the gaps between the ranges. With 10 blocks and the ranges {2, 3} and {7, 1}, it frees
    // {0, 2}, {5, 2} and {8, 2}.
    for (const BvRange& range : taken) {
        if (range.start > next)
            if (const BvRc rc = bvDealloc(map, {next, range.start - next})) return dsMapRc(HERE, rc, volume.id);
        // The maximum keeps `next` from going back when a range lies within an earlier one;
        // otherwise blocks in use would be freed.
        next = std::max(next, range.start + range.count);
    }
    return ssOk;
}

// Does nothing to a map that exists. `isMissing` tells whether the map was missing, even if its
// recreation then fails; it is not set if the volume's row cannot be read.
SsRc dsRecreateMap(std::uint32_t id, bool& isMissing)
{
    TmTxn txn(HERE);
    DiskVolume volume{id};
    BvHandle* map = nullptr;
    if (const SsRc rc = ssFetch(txn, diskVolumes, volume, ssNoVol)) return rc;
    const BvRc missing = bvOpen(txn, dsBitVectorName(id), map);
    isMissing = missing == bvTooFew;
    if (!isMissing) return dsMapRc(HERE, missing, id);
    if (const SsRc rc = dsMapRc(HERE, bvCreate(txn, dsBitVectorName(id), dsBlocksOf(volume)), id)) return rc;
    if (const SsRc rc = dsOpenMap(txn, id, map)) return rc;
    if (const SsRc rc = fillMap(txn, *map, volume)) return rc;
    // Creating and filling share one transaction, so that a half-filled map is never committed.
    return txn.end() == tmOk ? ssOk : ssInternal;
}
