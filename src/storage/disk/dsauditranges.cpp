// The audit of block ranges: gives ranges without a segment to segments that lack a range, and corrects wrong ranges.
#include "db/audittables.h"
#include "messages/storage.h"
#include "storage/disk/ds_private.h"

// A lost range is adopted only if it has the number that the segment lacks and exactly the blocks
// that its size still requires. With furtherRanges 3, rows 0 and 2 present, 80 blocks known and
// 100 needed, the range must be number 1 with 20 blocks.
static void adoptRanges(AuditControl& control, AuditTables& tables)
{
    std::vector<DiskRange> lost;
    tables.each(diskRanges, [&](const DiskRange& range) {
        DiskSegment segment{range.volume, range.segment, 0};
        if (!tables.find(diskSegments, segment)) lost.push_back(range);
    });
    if (lost.empty()) return;
    tables.each(diskSegments, [&](const DiskSegment& row) {
        if (row.furtherRanges == 0) return;
        const std::vector<DiskRange> ranges = tables.all(diskRanges, row.volume, row.start);
        std::uint64_t blocks = static_cast<std::uint64_t>(std::abs(row.blocks));
        std::uint32_t missing = 0;
        for (const DiskRange& range : ranges) {
            blocks += range.blocks;
            // Counts up while the numbers follow one another from 0, and so stops at the first
            // gap. This relies on the rows coming in the order of their key.
            missing += range.number == missing;
        }
        const auto fits = [&](const DiskRange& range) {
            return range.number == missing && range.blocks + blocks == dsBlocksFor(row.size, row.frameSize);
        };
        // Two missing ranges or two candidates would leave a choice, so nothing is changed then.
        if (ranges.size() + 1 != row.furtherRanges || std::count_if(lost.begin(), lost.end(), fits) != 1) return;
        const DiskRange found = *std::find_if(lost.begin(), lost.end(), fits);
        if (control.found(SS_AUDIT_BAD_BITFILE_DATA, SS_AUDIT_BAD_BITFILE_DATA_FIX))
            tables.replace(diskRanges, found, {row.volume, row.start, missing, found.start, found.blocks});
    });
}

namespace
{
// Repairs the ranges of one volume. `users` and `lost` must be filled from all its segments before
// repair() looks at the first, because a block is free for one segment only if no other uses it.
class RangeRepair
{
public:
    RangeRepair(AuditControl& control, AuditTables& tables, const DiskVolume& volume)
        : control(control), tables(tables), volume(volume)
    {
    }
    void run();

private:
    using Ranges = std::vector<BvRange>;
    Ranges rangesOf(const DiskSegment& segment);
    bool isInOrder();
    bool isTaken(std::uint32_t block) const;
    void use(const Ranges& ranges, int more);
    bool isRight(const DiskSegment& segment, const Ranges& ranges) const;
    void findLost();
    void repair(const DiskSegment& segment);
    void write(const DiskSegment& segment, std::size_t which, const BvRange& right);

    AuditControl& control;
    AuditTables& tables;
    const DiskVolume& volume;
    BvHandle* map = nullptr;
    std::vector<std::uint8_t> users; // number of segments that use each block
    Ranges lost;                     // allocated blocks that belong to no segment
};
} // namespace

RangeRepair::Ranges RangeRepair::rangesOf(const DiskSegment& segment)
{
    // Index 0 is the range in the segment's own row, so index i > 0 is row i - 1 of diskRanges.
    // write() depends on this order.
    Ranges ranges{{segment.start, static_cast<std::uint32_t>(std::abs(segment.blocks))}};
    if (segment.furtherRanges)
        for (const DiskRange& range : tables.all(diskRanges, segment.volume, segment.start))
            ranges.push_back({range.start, range.blocks});
    return ranges;
}

void RangeRepair::use(const Ranges& ranges, int more)
{
    // Wrong rows may point beyond the volume: the 64-bit sum cannot wrap, and blocks past the end
    // are ignored.
    for (const BvRange& range : ranges)
        for (std::uint64_t block = range.start; block < std::uint64_t{range.start} + range.count; block++)
            if (block < users.size()) users[block] = static_cast<std::uint8_t>(users[block] + more);
}

bool RangeRepair::isTaken(std::uint32_t block) const
{
    bool isSet = false;
    return bvTestBits(*map, {block, 1}, isSet) == bvOk && isSet;
}

static bool doOverlap(std::vector<BvRange> ranges)
{
    // Once sorted by start, only neighbours need comparing: 5 blocks from 10 end before 15, so a
    // next range from 14 overlaps.
    std::sort(ranges.begin(), ranges.end(), [](const auto& one, const auto& other) { return one.start < other.start; });
    const auto meets = [](const BvRange& one, const BvRange& next) {
        return std::uint64_t{one.start} + one.count > next.start;
    };
    return std::adjacent_find(ranges.begin(), ranges.end(), meets) != ranges.end();
}

// Whether the segment could have these ranges. `users` must not include the segment itself.
bool RangeRepair::isRight(const DiskSegment& segment, const Ranges& ranges) const
{
    std::uint64_t blocks = 0;
    for (const BvRange& range : ranges) {
        blocks += range.count;
        bool areTaken = false;
        // This check must precede the others, which would otherwise reach past the end of `users`.
        if (range.count == 0 || std::uint64_t{range.start} + range.count > users.size()) return false;
        if (bvTestBits(*map, range, areTaken) != bvOk || !areTaken) return false;
        const auto first = users.begin() + range.start;
        if (std::any_of(first, first + range.count, [](std::uint8_t count) { return count > 0; })) return false;
    }
    // `users` leaves out this segment, so it cannot show ranges that overlap each other;
    // doOverlap() does.
    return blocks == dsBlocksFor(segment.size, segment.frameSize) && !doOverlap(ranges);
}

void RangeRepair::findLost()
{
    for (std::uint32_t block = 0; block < users.size(); block++) {
        if (users[block] || !isTaken(block)) continue;
        // Joins adjacent blocks: 5, 6, 7 and 9 become the runs 5 to 7 and 9.
        if (!lost.empty() && lost.back().start + lost.back().count == block)
            lost.back().count++;
        else
            lost.push_back({block, 1});
    }
}

void RangeRepair::write(const DiskSegment& segment, std::size_t which, const BvRange& right)
{
    if (!control.found(SS_AUDIT_BAD_BITFILE_DATA, SS_AUDIT_BAD_BITFILE_DATA_FIX)) return;
    if (which > 0) {
        DiskRange range = tables.all(diskRanges, segment.volume, segment.start)[which - 1];
        range.start = right.start;
        range.blocks = right.count;
        return tables.replace(diskRanges, range);
    }
    // The start is part of the key that the further ranges refer to, so for the first range just
    // the length is corrected.
    DiskSegment row = segment;
    row.blocks = static_cast<std::int32_t>(right.count);
    tables.replace(diskSegments, row);
}

// Corrects one range, if there is exactly one way to make the segment consistent.
void RangeRepair::repair(const DiskSegment& segment)
{
    const Ranges ranges = rangesOf(segment);
    // Takes the segment itself out of the counts, or its own blocks would seem to be used by
    // another. The end of the method adds the same ranges again.
    use(ranges, -1);
    if (!isRight(segment, ranges)) {
        std::uint64_t blocks = 0;
        for (const BvRange& range : ranges) blocks += range.count;
        std::vector<std::pair<std::size_t, BvRange>> ways;
        for (std::size_t i = 0; i < ranges.size(); i++) {
            // The length that range i needs if the others are right: with 50 blocks required and
            // ranges of 20, 10 and 25, the last must have 20. If the others already exceed the
            // requirement, the subtraction wraps to a huge number, which look() rejects.
            const std::uint64_t count = dsBlocksFor(segment.size, segment.frameSize) - (blocks - ranges[i].count);
            Ranges changed = ranges;
            const auto look = [&](std::uint32_t start) {
                changed[i] = {start, static_cast<std::uint32_t>(count)};
                if (count <= users.size() && isRight(segment, changed)) ways.emplace_back(i, changed[i]);
            };
            look(ranges[i].start);
            // Capped, because a wrong start can lie past the end of `users`, and the walk down
            // reads the entry before it.
            std::uint32_t first = std::min<std::uint32_t>(ranges[i].start, static_cast<std::uint32_t>(users.size()));
            while (first > 0 && !users[first - 1] && isTaken(first - 1)) first--; // the start may be slightly too high
            if (i > 0 && first != ranges[i].start) look(first);
            // A lost run is a candidate only if its length fits exactly. The first range is left
            // out, as its start is the segment's key.
            for (const BvRange& run : lost)
                if (i > 0 && run.count == count && run.start != ranges[i].start) look(run.start);
        }
        if (ways.size() == 1) write(segment, ways.front().first, ways.front().second);
    }
    use(ranges, 1);
}

bool RangeRepair::isInOrder()
{
    bool isGood = true;
    std::vector<bool> taken(dsBlocksOf(volume));
    tables.each(
        diskSegments,
        [&](const DiskSegment& segment) {
            std::uint64_t blocks = 0;
            for (const BvRange& range : rangesOf(segment)) {
                const std::uint64_t end = std::uint64_t{range.start} + range.count;
                bool isMarked = false;
                isGood = isGood && end <= taken.size() && bvTestBits(*map, range, isMarked) == bvOk && isMarked;
                for (std::uint64_t block = range.start; isGood && block < end; block++) {
                    isGood = !taken[block];
                    taken[block] = true;
                }
                blocks += range.count;
            }
            isGood = isGood && blocks == dsBlocksFor(segment.size, segment.frameSize);
        },
        volume.id);
    return isGood;
}

void RangeRepair::run()
{
    if (bvOpen(tables.txn(), dsBitVectorName(volume.id), map) != bvOk) return; // reported by dsAuditSpace
    // A consistent volume needs just this one pass. After a failed read the counts could be
    // incomplete and make a used block look lost.
    if (isInOrder() || tables.hasFailed()) return;
    users.resize(dsBlocksOf(volume));
    tables.each(
        diskSegments, [this](const DiskSegment& segment) { use(rangesOf(segment), 1); }, volume.id);
    findLost();
    tables.each(
        diskSegments, [this](const DiskSegment& segment) { repair(segment); }, volume.id);
}

void dsRestoreRanges(AuditControl& control, AuditTables& tables)
{
    // Adoption comes first, so that an adopted range counts for its segment when the volumes are
    // checked, and its blocks are not taken for lost.
    adoptRanges(control, tables);
    tables.each(diskVolumes, [&](const DiskVolume& volume) { RangeRepair(control, tables, volume).run(); });
}
