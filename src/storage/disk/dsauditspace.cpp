// The audit of segments, and of the volumes' maps of free blocks.
#include "db/audittables.h"
#include "messages/storage.h"
#include "storage/disk/ds_private.h"

// ---- Segments ------------------------------------------------------------------------------------------------------

// Null: the format has no block headers.
static std::optional<std::uint32_t> framesWithHeader(SsFormat format)
{
    // The comparison relies on the order of the formats: those before blocks32K store their data
    // without headers.
    return format < SsFormat::blocks32K ? std::nullopt : std::optional(ssGetFrameSize(format));
}

// Each frame gets its own header and is rounded up to whole blocks by itself, so the shorter last
// frame is counted apart. Two full frames and one byte more take 2 * blocks(frame + header) +
// blocks(1 + header). A size of 0 needs no blocks.
std::uint64_t dsBlocksFor(std::uint64_t size, std::optional<std::uint32_t> frameSize)
{
    const auto blocks = [](std::uint64_t bytes) { return (bytes + blkPageSize - 1) / blkPageSize; };
    // Zero is treated like null, which also keeps the division below from dividing by zero.
    if (!frameSize || !*frameSize) return blocks(size);
    const std::uint64_t rest = size % *frameSize;
    return size / *frameSize * blocks(*frameSize + ssBlockHeader) + (rest ? blocks(rest + ssBlockHeader) : 0);
}

bool dsFindSegment(AuditTables& tables, const SsSegment& place, SsKnownSegment& known)
{
    DiskSegment row{place.volume, place.start, place.offset};
    if (!tables.find(diskSegments, row)) return false;
    // This format stays if the row's frame size is null or fits none of the formats tried below.
    known = {row.size, SsFormat::frames256K};
    for (const SsFormat format : {SsFormat::blocks32K, SsFormat::blocks32KLabels, SsFormat::blocks256K})
        if (row.frameSize == ssGetFrameSize(format)) known.format = format;
    return true;
}

// The ranges of a segment. If only one range has a wrong number, it gets the number that is missing.
static std::vector<DiskRange> readRanges(AuditControl& control, AuditTables& tables, const SsSegment& segment)
{
    std::vector<DiskRange> ranges = tables.all(diskRanges, segment.volume, segment.start);
    std::uint32_t missing = 0;
    while (missing < ranges.size() && ranges[missing].number == missing) missing++;
    if (missing == ranges.size()) return ranges;
    // The rows come in the order of their numbers, so a single wrong number that is too high
    // stands last. If 0, 1, 2, 3 became 0, 2, 3, 7, then `missing` is 1, the rows 2 and 3 pass
    // this test, and the row with 7 gets the number 1.
    for (std::size_t i = missing; i + 1 < ranges.size(); i++)
        if (ranges[i].number != i + 1) return {}; // more than one number is wrong
    if (!control.found(SS_AUDIT_BAD_BITFILE_DATA, SS_AUDIT_BAD_BITFILE_DATA_FIX)) return {};
    DiskRange right = ranges.back();
    right.number = missing;
    tables.replace(diskRanges, ranges.back(), right);
    // Moves the last range to the gap, so that the list is in the order of the corrected numbers.
    std::rotate(ranges.begin() + missing, ranges.end() - 1, ranges.end());
    ranges[missing] = right;
    return ranges;
}

// Checks the row of a segment against the size and format its owner knows. The length of the first
// range follows from the others: if 10 blocks are needed and the further ranges have 4 and 3, the
// first must have 3. False means that the ranges cannot be brought into accord with the size; true
// is also returned if a wrong row was found but not replaced.
bool dsAuditSegment(AuditControl& control, AuditTables& tables, const SsSegment& segment, SsFormat format)
{
    const std::vector<DiskRange> ranges = readRanges(control, tables, segment);
    const auto count = static_cast<std::uint32_t>(ranges.size());
    const std::uint64_t needed = dsBlocksFor(segment.size, framesWithHeader(format));
    std::uint64_t further = 0;
    for (const DiskRange& range : ranges) further += range.blocks;
    // The first range must have at least one block. A segment of size 0 fails here too.
    if (needed <= further) return false;

    DiskSegment row{segment.volume, segment.start, segment.offset};
    const DiskSegment right{row.volume,
                            row.start,
                            row.offset,
                            static_cast<std::int32_t>(needed - further),
                            count,
                            segment.size,
                            framesWithHeader(format)};
    const bool isFound = tables.find(diskSegments, row);
    // Only the amount counts here, since `blocks` can be negative.
    const bool hasAllBlocks = static_cast<std::uint64_t>(std::abs(row.blocks)) + further == needed;
    // Without further ranges on either side, only the first length can be wrong, and it can be
    // computed.
    if (isFound && !hasAllBlocks && (count || row.furtherRanges)) return false; // it is unknown which range is wrong
    if (isFound && hasAllBlocks && row.furtherRanges == count && row.size == right.size &&
        row.frameSize == right.frameSize)
        return true;
    if (control.found(SS_AUDIT_BAD_BITFILE_DATA, SS_AUDIT_BAD_BITFILE_DATA_FIX)) tables.replace(diskSegments, right);
    return true;
}

// ---- Space ---------------------------------------------------------------------------------------------------------

namespace
{
// Audits one volume. run() marks the blocks of all segments and ranges in `taken`, settles blocks
// that are claimed twice or lie beyond the end, and then compares `taken` with the volume's map.
class SpaceAudit
{
public:
    SpaceAudit(AuditControl& control, AuditTables& tables, const SsForget& forget, const DiskVolume& volume)
        : control(control), tables(tables), forget(forget), volume(volume), taken(dsBlocksOf(volume))
    {
    }
    void run();

private:
    void take(const BvRange& range);
    void settleShared();
    SsRc open(TmTxnDesc* txn, BvHandle*& map);
    SsRc checkMap();
    template <typename IsWrong> std::vector<BvRange> findRuns(IsWrong isWrong) const;

    AuditControl& control;
    AuditTables& tables;
    const SsForget& forget;
    const DiskVolume& volume;
    // One entry for each block of the volume: true if a segment or range claims it.
    std::vector<bool> taken;
    std::vector<bool> shared; // empty: all ranges are sound
};
} // namespace

void SpaceAudit::take(const BvRange& range)
{
    // The counter has 64 bits because start + count of a damaged row can exceed 32 bits.
    for (std::uint64_t block = range.start; block < std::uint64_t{range.start} + range.count; block++) {
        // The first conflict gives `shared` its size. A block beyond the end marks no entry, but
        // makes `shared` nonempty, so run() still notices it.
        if (shared.empty() && (block >= taken.size() || taken[block])) shared.resize(taken.size());
        if (block >= taken.size()) return;
        if (taken[block]) shared[block] = true;
        taken[block] = true;
    }
}

// Joins adjacent wrong blocks, so that the map is changed by ranges: blocks 3, 4, 5 and 9 give {3,
// 3} and {9, 1}.
template <typename IsWrong> std::vector<BvRange> SpaceAudit::findRuns(IsWrong isWrong) const
{
    std::vector<BvRange> runs;
    for (std::uint32_t block = 0; block < taken.size(); block++) {
        if (!isWrong(block)) continue;
        if (!runs.empty() && runs.back().start + runs.back().count == block)
            runs.back().count++;
        else
            runs.push_back({block, 1});
    }
    return runs;
}

SsRc SpaceAudit::open(TmTxnDesc* txn, BvHandle*& map)
{
    const std::string name = dsBitVectorName(volume.id);
    BvRc rc = bvOpen(txn, name, map);
    if (rc != bvTooFew) return dsMapRc(HERE, rc, volume.id);
    // Here ssNoVol only says that the map is missing and is not to be created; checkMap() turns it
    // into ssOk.
    if (!control.found(SS_AUDIT_BAD_VOLINFO, SS_AUDIT_BAD_VOLINFO_FIX, volume.name)) return ssNoVol;
    rc = bvCreate(txn, name, dsBlocksOf(volume));
    return dsMapRc(HERE, rc ? rc : bvOpen(txn, name, map), volume.id);
}

SsRc SpaceAudit::checkMap()
{
    TmTxn txn(HERE);
    BvHandle* map = nullptr;
    if (const SsRc rc = open(txn, map)) return rc == ssNoVol ? ssOk : rc;
    BvRc rc = bvOk;
    const auto isSet = [&](std::uint32_t block) {
        bool isOne = false;
        // After the first error the map is not read again and each block counts as not set. The
        // lists are then worthless, so `rc` must be checked before they are used.
        if (!rc) rc = bvTestBits(*map, {block, 1}, isOne);
        return isOne;
    };
    // These blocks are in use, but free in the map, and could be allocated a second time.
    const std::vector<BvRange> lacking = findRuns([&](std::uint32_t block) { return taken[block] && !isSet(block); });
    const std::vector<BvRange> extra = findRuns([&](std::uint32_t block) { return !taken[block] && isSet(block); });
    if (rc) return dsMapRc(HERE, rc, volume.id);
    if (!lacking.empty() && control.found(SS_AUDIT_INTEG, SS_AUDIT_INTEG_FIX, volume.name))
        for (const BvRange& run : lacking)
            if (const BvRc failed = bvSetBits(*map, run)) return dsMapRc(HERE, failed, volume.id);
    if (!extra.empty() &&
        control.found(SS_AUDIT_INVALID_BLOCK_ALLOC_INFO, SS_AUDIT_INVALID_BLOCK_ALLOC_INFO_FIX, volume.name))
        for (const BvRange& run : extra)
            if (const BvRc failed = bvResetBits(*map, run)) return dsMapRc(HERE, failed, volume.id);
    return txn.end() == tmOk ? ssOk : ssInternal;
}

// The next audit frees the remaining blocks of deleted segments.
void SpaceAudit::settleShared()
{
    // Rows are deleted only when the audit may fix and the overwritten segments can be told;
    // otherwise the conflict is just reported.
    const std::vector<DiskSegment> damaged =
        control.fix ? dsFindOverwritten(tables, volume, shared) : std::vector<DiskSegment>();
    if (damaged.empty()) return control.found(SS_AUDIT_MULT_BLOCK_ALLOC_ERROR, volume.name);
    control.found(SS_AUDIT_MULT_BLOCK_ALLOC_ERROR, SS_AUDIT_MULT_BLOCK_ALLOC_ERROR_FIX, volume.name);
    // `taken` keeps the blocks of the segments deleted here, so checkMap() still treats them as
    // used in this audit.
    for (const DiskSegment& segment : damaged) {
        forget(segment.volume, segment.start, segment.offset);
        for (const DiskRange& range : tables.all(diskRanges, segment.volume, segment.start))
            tables.remove(diskRanges, range);
        tables.remove(diskSegments, segment);
    }
}

void SpaceAudit::run()
{
    tables.each(
        diskSegments,
        [this](const DiskSegment& segment) {
            take({segment.start, static_cast<std::uint32_t>(std::abs(segment.blocks))});
        },
        volume.id);
    // Both scans must be complete before conflicts are settled, since a further range can collide
    // with the first range of another segment.
    tables.each(
        diskRanges,
        [this](const DiskRange& range) {
            take({range.start, range.blocks});
        },
        volume.id);
    if (!shared.empty()) settleShared();
    // After a failed scan `taken` may lack blocks in use, and checkMap() would free them in the
    // map.
    if (tables.hasFailed()) return;
    if (const SsRc rc = checkMap()) tables.fail(rc);
}

// The order matters: segments without an owner go first, then the ranges whose segment is gone,
// and only then are the blocks of each volume counted from the rows that remain.
int dsAuditSpace(AuditControl& control, const SsIsOwned& isOwned, const SsForget& forget)
{
    AuditTables tables;
    control.tell(SS_AUDIT_DISK_BEGIN);
    tables.each(diskSegments, [&](const DiskSegment& row) {
        if (!isOwned(row.volume, row.start, row.offset) &&
            control.found(SS_AUDIT_EXTRA_REFERENCE, SS_AUDIT_EXTRA_REFERENCE_FIX))
            tables.remove(diskSegments, row);
    });
    tables.each(diskRanges, [&](const DiskRange& row) {
        DiskSegment segment{row.volume, row.segment, 0};
        if (!tables.find(diskSegments, segment) &&
            control.found(SS_AUDIT_EXTRA_REFERENCE, SS_AUDIT_EXTRA_REFERENCE_FIX))
            tables.remove(diskRanges, row);
    });
    tables.each(diskVolumes, [&](const DiskVolume& volume) { SpaceAudit(control, tables, forget, volume).run(); });
    return tables.end();
}
