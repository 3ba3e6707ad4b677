// The audit of blocks that belong to several segments. At most one of these segments still has its data.
#include "db/audittables.h"
#include "kernel/crc.h"
#include "storage/disk/ds_private.h"

namespace
{
class SharedBlocks
{
public:
    SharedBlocks(AuditTables& tables, const DiskVolume& volume, const std::vector<bool>& shared)
        : tables(tables), volume(volume), shared(shared)
    {
    }
    bool open();
    bool findDamaged(std::vector<DiskSegment>& damaged); // false: the volume cannot be read

private:
    bool readRanges(const DiskSegment& segment);
    bool readFrame(std::uint32_t length);
    bool isWhole(const DiskSegment& segment);
    bool isRight(std::uint32_t length, SsFrame& expected) const;

    AuditTables& tables;
    const DiskVolume& volume;
    const std::vector<bool>& shared;
    BlkDisk disk;
    bool hasFailed = false;

    std::vector<std::uint32_t> blocks; // of the segment, in the order of its data
    std::size_t next = 0;              // index of the next frame's first block
    std::uint32_t first = 0;           // first block of the frame that was read last
    SsBuffer frame;
};
} // namespace

bool SharedBlocks::open()
{
    return blkDiskOpen(volume.name, BlkCache::use, disk) == 0 && dsCheckLabel(disk, volume) == DsLabel::good;
}

// True: some of the segment's blocks also belong to other segments.
bool SharedBlocks::readRanges(const DiskSegment& segment)
{
    bool isConcerned = false;
    next = 0;
    blocks.clear();
    const auto add = [&](std::uint32_t start, std::uint32_t count) {
        for (std::uint64_t block = start; block < std::uint64_t{start} + count && block < shared.size(); block++) {
            isConcerned = isConcerned || shared[block];
            blocks.push_back(static_cast<std::uint32_t>(block));
        }
    };
    add(segment.start, static_cast<std::uint32_t>(std::abs(segment.blocks)));
    if (segment.furtherRanges)
        for (const DiskRange& range : tables.all(diskRanges, segment.volume, segment.start))
            add(range.start, range.blocks);
    return isConcerned;
}

bool SharedBlocks::readFrame(std::uint32_t length)
{
    const std::size_t end = next + (ssBlockHeader + length + blkPageSize - 1) / blkPageSize;
    if (end > blocks.size()) return false;
    std::vector<BlkDiskElement> pages;
    first = blocks[next];
    for (; next < end; next++)
        pages.push_back({blocks[next] + std::uint64_t{1}, frame.bytes.get() + pages.size() * blkPageSize});
    hasFailed = blkDiskIo(disk, BlkOperation::read, pages) != 0;
    return !hasFailed;
}

bool SharedBlocks::isRight(std::uint32_t length, SsFrame& expected) const
{
    PvrBlock block;
    SsFrame found;
    const std::byte* const at = frame.bytes.get();
    const bool isBlock = pvrReadBlock(at, block) && block.bytes == length;
    const bool isAnywhere = block.volume == 0 && block.number == 0; // older headers do not tell their place
    if (!isBlock || !(isAnywhere || (block.volume == volume.id && block.number == first))) return false;
    if (length < ssFrameHeader) return true; // the rest of the closing header, which did not fit before
    if (!ssIdentifyFrame(at + ssBlockHeader, found) || found.length > length - ssFrameHeader) return false;
    if (expected.sequence == 0) expected = found;
    const bool isNext = found.group == expected.group && found.sequence == expected.sequence++;
    const std::span<const std::byte> data(at + ssBlockHeader + ssFrameHeader, found.length);
    return isNext && (found.version != SsFrame::checked || crc32Update(0, data) == found.crc);
}

// Segments without block headers count as intact.
bool SharedBlocks::isWhole(const DiskSegment& segment)
{
    SsFrame expected;
    const std::uint32_t size = segment.frameSize.value_or(0);
    if (size <= ssFrameHeader || size > ssLargestFrame - ssBlockHeader) return true;
    for (std::uint64_t left = segment.size; left > 0;) {
        const auto length = static_cast<std::uint32_t>(std::min<std::uint64_t>(size, left));
        if (!readFrame(length) || !isRight(length, expected)) return false;
        left -= length;
    }
    return true;
}

bool SharedBlocks::findDamaged(std::vector<DiskSegment>& damaged)
{
    tables.each(
        diskSegments,
        [&](const DiskSegment& segment) {
            if (!hasFailed && readRanges(segment) && !isWhole(segment)) damaged.push_back(segment);
        },
        volume.id);
    return !hasFailed;
}

std::vector<DiskSegment> dsFindOverwritten(AuditTables& tables, const DiskVolume& volume,
                                           const std::vector<bool>& shared)
{
    std::vector<DiskSegment> damaged;
    SharedBlocks blocks(tables, volume, shared);
    if (blocks.open() && blocks.findDamaged(damaged)) return damaged;
    outDiagf(HERE, "Volume %s cannot be read, so nobody can tell whose data lies there.", volume.name.c_str());
    return {};
}
