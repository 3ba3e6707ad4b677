// Reading from disk volumes. Each frame's block header tells where it was written: one that lies elsewhere, or is an
// older one, is found here; what the frame holds is tested by whoever gets it.
#include "kernel/bytes.h"
#include "messages/storage.h"
#include "storage/disk/ds_private.h"

namespace
{
class DsInput final : public SsInput
{
public:
    explicit DsInput(tmTxnDesc* txn) : txn(txn) {}
    SsRc open(const SsSegment& segment) override;
    SsRc skipFrames(std::uint64_t count, std::uint32_t size) override;
    SsRc read(std::span<const std::byte>& data) override;

private:
    bool takeBlocks(std::size_t count);
    SsRc transfer();
    SsRc checkHeader(std::uint32_t length) const;

    tmTxnDesc* const txn;
    DsVolumePointer volume;
    std::vector<BvRange> ranges; // what is left of them, from here on
    std::size_t nextRange = 0;
    std::uint64_t left = 0;      // bytes of frames
    std::uint32_t frameSize = 0; // 0: no block headers
    std::vector<std::uint32_t> blocks;
    std::vector<blkDiskElement> elements;
    const std::unique_ptr<std::byte[]> buffer = std::make_unique<std::byte[]>(ssLargestFrame);
};
} // namespace

std::unique_ptr<SsInput> dsRetrieve(tmTxnDesc* txn) { return std::make_unique<DsInput>(txn); }

SsRc DsInput::open(const SsSegment& segment)
{
    DiskSegment row{segment.volume, segment.start, segment.offset};
    if (const SsRc rc = ssFetch(txn, diskSegments, row, ssSegmentMoved)) return rc;
    if (row.size != segment.size) return ssSegmentMoved;
    if (const SsRc rc = dsReadRanges(txn, row, ranges)) return rc;
    nextRange = 0;
    left = row.size;
    frameSize = row.frameSize.value_or(0);
    volume = dsHold(segment.volume);
    if (volume) return ssOk;
    VolumeName name{segment.volume};
    if (ssFetch(txn, volumeNames, name, ssNoVol)) name.name = "(" + std::to_string(segment.volume) + ")";
    outMsgf(SS_VOLREAD_DENIED_OFFLINE, name.name);
    return ssUnavailable;
}

static std::size_t blocksFor(std::size_t bytes) { return (bytes + blkPageSize - 1) / blkPageSize; }

// False: the segment has fewer.
bool DsInput::takeBlocks(std::size_t count)
{
    blocks.clear();
    while (blocks.size() < count && nextRange < ranges.size()) {
        BvRange& range = ranges[nextRange];
        blocks.push_back(range.start++);
        if (--range.count == 0) nextRange++;
    }
    return blocks.size() == count;
}

SsRc DsInput::skipFrames(std::uint64_t count, std::uint32_t size)
{
    const std::size_t blocksOfFrame = blocksFor(size + (frameSize ? ssBlockHeader : 0));
    if (count * size > left) return ssDamaged;
    left -= count * size;
    for (; count > 0; count--)
        if (!takeBlocks(blocksOfFrame)) return ssDamaged;
    return ssOk;
}

SsRc DsInput::transfer()
{
    elements.clear();
    std::byte* to = buffer.get();
    for (const std::uint32_t block : blocks) {
        elements.push_back({block + std::uint64_t{1}, to});
        to += blkPageSize;
    }
    const int error = blkDiskIo(volume->disk, BlkOperation::read, elements);
    if (error == 0) return ssOk;
    outDiagf(HERE, "Error %d reading %zu blocks of volume %s from block %u on.", error, blocks.size(),
             volume->name.c_str(), blocks.front());
    return ssReadFailed;
}

SsRc DsInput::checkHeader(std::uint32_t length) const
{
    const std::byte* const at = buffer.get();
    const bool isAnywhere = be32(at + 8) == 0 && be32(at + 12) == 0;
    if (be32(at) == dsBlockMark && be32(at + 4) == dsBlockVersion && be32(at + 16) == length &&
        (isAnywhere || (be32(at + 8) == volume->id && be32(at + 12) == blocks.front())))
        return ssOk;
    outDiagf(HERE, "Block %u of volume %s does not hold what was written there.", blocks.front(), volume->name.c_str());
    return ssDamaged;
}

SsRc DsInput::read(std::span<const std::byte>& data)
{
    const std::uint32_t header = frameSize ? ssBlockHeader : 0;
    const auto length =
        static_cast<std::uint32_t>(std::min<std::uint64_t>(frameSize ? frameSize : ssLargestFrame, left));
    data = {};
    if (length == 0) return ssOk;
    if (!takeBlocks(blocksFor(header + length))) return ssDamaged;
    if (const SsRc rc = transfer()) return rc;
    if (header)
        if (const SsRc rc = checkHeader(length)) return rc;
    left -= length;
    data = {buffer.get() + header, length};
    return ssOk;
}
