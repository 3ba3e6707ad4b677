// Reading from disk volumes. The caller checks a frame's object, sequence number and checksum.
#include "messages/storage.h"
#include "output/oncepersession.h"
#include "storage/disk/ds_private.h"

// Delivers a segment of a disk volume frame by frame and reads further frames in the background
// meanwhile. open() checks the segment's row, loads its ranges and holds the volume; skipFrames()
// can then pass over frames without reading them. Each read() lets readAhead() fill the queue
// `ahead`, waits for the oldest frame and hands out its data; an empty span with ssOk is the end.
// `ranges`, `nextRange` and `left` are the common position, which moves on when the reading of a
// frame begins, not when its data is delivered.
static constexpr std::size_t framesAtOnce = 8;

namespace
{
class DsInput final : public SsInput
{
public:
    explicit DsInput(TmTxnDesc* txn) : txn(txn) {}
    SsRc open(const SsSegment& segment) override;
    SsRc skipFrames(std::uint64_t count, std::uint32_t size) override;
    SsRc read(std::span<const std::byte>& data) override;

private:
    struct Frame {
        SsBuffer buffer{};
        std::vector<std::uint32_t> blocks{};
        std::uint32_t length = 0;   // without block header
        SsBackground* by = nullptr; // null: the frame has been read
        // What begin() returned; await() needs it to find this transfer.
        std::uint64_t transfer = 0;
        int error = 0;
        Sum sum{};

        std::span<const std::byte> data(std::uint32_t header) const { return {buffer.bytes.get() + header, length}; }
    };
    bool takeBlocks(std::size_t count, std::vector<std::uint32_t>& blocks);
    bool readAhead();
    SsRc checkHeader(const Frame& frame) const;

    TmTxnDesc* const txn;
    DsVolumePointer volume;
    std::vector<BvRange> ranges;
    std::size_t nextRange = 0;
    std::uint64_t left = 0;      // bytes of frames whose reading has not begun
    std::uint32_t frameSize = 0; // 0: no block headers

    std::deque<std::unique_ptr<Frame>> ahead;
    // Its buffer is reused by the next read(), so the span handed out is valid only until then.
    std::unique_ptr<Frame> current; // the frame whose data the caller has
    std::size_t wanted = 1;         // frames to read ahead
    std::size_t turn = 0;
    SsBackground transfers[dsAtOnce]; // declared last: must end before the buffers are freed
};
} // namespace

std::unique_ptr<SsInput> dsRetrieve(TmTxnDesc* txn) { return std::make_unique<DsInput>(txn); }

SsRc DsInput::open(const SsSegment& segment)
{
    DiskSegment row{segment.volume, segment.start, segment.offset};
    if (const SsRc rc = ssFetch(txn, diskSegments, row, ssSegmentMoved)) return rc;
    // Another size means that this place now holds a different segment than the caller looked for.
    if (row.size != segment.size) return ssSegmentMoved;
    if (const SsRc rc = dsReadRanges(txn, row, ranges)) return rc;
    nextRange = 0;
    left = row.size;
    frameSize = row.frameSize.value_or(0);
    volume = dsHold(segment.volume);
    if (volume) return ssOk;
    VolumeName name{segment.volume};
    if (ssFetch(txn, volumeNames, name, ssNoVol) != ssOk) name.name = "(" + std::to_string(segment.volume) + ")";
    if (outIsFirstReport(name.name)) outMsgf(SS_VOLREAD_DENIED_OFFLINE, name.name);
    return ssUnavailable;
}

static std::size_t blocksFor(std::size_t bytes) { return (bytes + blkPageSize - 1) / blkPageSize; }

// Uses up the ranges from the front. With {10, 2} and {50, 3}, a request for 3 blocks gives 10, 11
// and 50 and leaves {51, 2}. False means that the ranges end too early for the segment's size.
bool DsInput::takeBlocks(std::size_t count, std::vector<std::uint32_t>& blocks)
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
    // Each frame begins in a new block, so the rounding must be done for each frame, as in
    // readAhead(); otherwise the next frame would be read from the wrong place.
    const std::size_t blocksOfFrame = blocksFor(size + (frameSize ? ssBlockHeader : 0));
    if (count * size > left) return ssDamaged;
    left -= count * size;
    std::vector<std::uint32_t> skipped;
    for (; count > 0; count--)
        if (!takeBlocks(blocksOfFrame, skipped)) return ssDamaged;
    return ssOk;
}

bool DsInput::readAhead()
{
    while (left > 0 && ahead.size() < wanted) {
        // Only the first new frame can take over the buffer of `current`; the move leaves null, so
        // the others get their own.
        std::unique_ptr<Frame> frame = current ? std::move(current) : std::make_unique<Frame>();
        frame->length =
            static_cast<std::uint32_t>(std::min<std::uint64_t>(frameSize ? frameSize : ssLargestFrame, left));
        const std::uint32_t header = frameSize ? ssBlockHeader : 0;
        if (!takeBlocks(blocksFor(header + frame->length), frame->blocks)) return false;
        left -= frame->length;
        DsTransfer transfer{volume};
        transfer.add(frame->blocks, frame->buffer.bytes.get());
        // The reference to the frame stays valid when the pointer moves into `ahead`, since the
        // frame itself stays where it is. The sum is computed here too, so that this work is also
        // done in the background.
        auto get = [transfer = std::move(transfer), &to = *frame, header] {
            const int error = transfer.run();
            to.sum = error ? Sum{} : sumOf(to.data(header));
            return error;
        };
        frame->by = wanted == 1 ? nullptr : &transfers[turn++ % dsAtOnce]; // the first frame is often the only one
        if (frame->by)
            frame->transfer = frame->by->begin(std::move(get));
        else
            frame->error = get();
        ahead.push_back(std::move(frame));
    }
    // The number of frames grows with each call, 1, 2, 4, 8, so a short segment causes no needless
    // reads.
    wanted = std::min(wanted * 2, framesAtOnce);
    return true;
}

// The length must match in any case. The place is compared only if the header tells one, with the
// first block of the frame.
SsRc DsInput::checkHeader(const Frame& frame) const
{
    PvrBlock header;
    const bool isBlock = pvrReadBlock(frame.buffer.bytes.get(), header) && header.bytes == frame.length;
    const bool isAnywhere = header.volume == 0 && header.number == 0; // older headers do not tell their place
    const bool isHere = header.volume == volume->id && header.number == frame.blocks.front();
    return isBlock && (isAnywhere || isHere) ? ssOk : ssDamaged;
}

SsRc DsInput::read(std::span<const std::byte>& data)
{
    data = {};
    if (!readAhead()) return ssDamaged;
    if (ahead.empty()) return ssOk;
    current = std::move(ahead.front());
    ahead.pop_front();
    // `error` and `sum` belong to the background transfer until await() returns.
    if (current->by) current->error = current->by->await(current->transfer);
    if (current->error) return ssReadFailed;
    if (frameSize)
        if (const SsRc rc = checkHeader(*current)) return rc;
    sum = current->sum;
    data = current->data(frameSize ? ssBlockHeader : 0);
    return ssOk;
}
