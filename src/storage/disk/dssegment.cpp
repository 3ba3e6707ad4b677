// Segments as the database knows them: their blocks, in the order of the data.
#include "messages/storage.h"
#include "storage/disk/ds_private.h"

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

SsRc dsInsertSegment(tmTxnDesc* txn, DiskSegment segment, std::span<const BvRange> ranges)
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

SsRc dsReadRanges(tmTxnDesc* txn, const DiskSegment& segment, std::vector<BvRange>& ranges)
{
    ranges = {{segment.start, static_cast<std::uint32_t>(std::abs(segment.blocks))}};
    if (segment.furtherRanges == 0) return ssOk;
    int rc;
    for (const DiskRange& row : diskRanges.scan(txn, rc, segment.volume, segment.start))
        ranges.push_back({row.start, row.blocks});
    if (rc) return ssTableRc(HERE, rc, DIAG_TB_FETCH, diskRanges);
    if (ranges.size() == segment.furtherRanges + std::size_t{1}) return ssOk;
    DiskSegment again = segment; // who only reads has no lock on it
    if (const SsRc gone = ssFetch(txn, diskSegments, again, ssSegmentMoved)) return gone;
    outDiagf(HERE, "Segment %u of volume %u has %zu ranges, but should have %u.", segment.start, segment.volume,
             ranges.size() - 1, segment.furtherRanges);
    return ssDamaged;
}

SsRc dsDeallocSeg(tmTxnDesc* txn, const SsSegment& given)
{
    DiskSegment segment{given.volume, given.start, given.offset};
    if (const SsRc rc = ssFetch(txn, diskSegments, segment, ssNoSegment)) return rc;
    std::vector<BvRange> ranges;
    if (const SsRc rc = dsReadRanges(txn, segment, ranges); rc && rc != ssDamaged) return rc;
    bvHandle* map = nullptr;
    if (const SsRc rc = dsMapRc(HERE, bvOpen(txn, dsBitVectorName(segment.volume), map), segment.volume)) return rc;
    for (const BvRange& range : ranges)
        if (const SsRc rc = dsMapRc(HERE, bvDealloc(*map, range), segment.volume)) return rc;
    if (const SsRc rc = ssRemove(txn, diskSegments, segment)) return rc; // first: a reader never finds it without them
    for (std::uint32_t number = 0; number + 1 < ranges.size(); number++)
        if (const SsRc rc = ssRemove(txn, diskRanges, {segment.volume, segment.start, number})) return rc;
    return ssOk;
}
