// Data is put into frames where it arrives, and tested where it has been read: nobody copies it in between.
#include "storage/sstransfer.h"

#include <cstring>

#include "kernel/crc.h"
#include "messages/storage.h"
#include "storage/ss_private.h"

// ---- Storing -------------------------------------------------------------------------------------------------------

static constexpr SsFormat writtenFormat = SsFormat::blocks256K;
static const std::uint32_t frameSize = ssGetFrameSize(writtenFormat);

SsStore::SsStore() = default;
SsStore::~SsStore() = default;

// With the headers that stand in front of the data.
static std::uint64_t storedSize(std::uint64_t size)
{
    return size + (size / ssDataOfFrame(frameSize) + 2) * ssFrameHeader;
}

static SsRc findWritablePool(tmTxnDesc* txn, std::int32_t id, std::uint64_t size, StoragePool& pool)
{
    PoolName name{id};
    if (const SsRc rc = ssFetch(txn, poolNames, name, ssNoPool)) return rc;
    pool.name = name.name;
    if (const SsRc rc = ssFindPool(txn, pool)) return rc;
    if (pool.access != VolumeAccess::readWrite) return ssPoolNotWritable;
    return pool.maxSize && size > pool.maxSize ? ssTooLarge : ssOk;
}

SsRc SsStore::open(tmTxnDesc* txn, std::int32_t poolId, const SsGroup& group, std::uint64_t size)
{
    SsTxn* const joined = ssGetTxnDesc(txn);
    if (!joined) return ssNoMemory;
    if (joined->openStores > 0) {
        outDiagf(HERE, "Another object of the same transaction is still being stored.");
        return ssInternal;
    }
    StoragePool pool;
    if (const SsRc rc = findWritablePool(txn, poolId, storedSize(size), pool)) return rc;
    const StrategyRow* const strategy = ssStrategy(pool.strategy);
    if (!strategy) return ssInternal;
    if (const SsRc rc = strategy->store(txn, poolId, storedSize(size), output)) return rc;
    part = joined;
    part->openStores++;
    buffer = std::make_unique<std::byte[]>(ssLargestFrame);
    bytes = 0;
    frame = {SsFrame::checked, 1, 0, group};
    beginFrame();
    return ssOk;
}

void SsStore::beginFrame()
{
    frame.length = frame.crc = 0;
    used = ssFrameHeader;
}

void SsStore::endFrame()
{
    ssPutFrame(&buffer[ssBlockHeader], frame);
    frame.sequence++;
}

std::span<std::byte> SsStore::room() { return {&buffer[ssBlockHeader + used], frameSize - used}; }

SsRc SsStore::write()
{
    const std::size_t size = ssBlockHeader + used;
    std::memset(&buffer[size], 0, ssLargestFrame - size);
    return output->write({buffer.get(), size});
}

SsRc SsStore::take(std::size_t count)
{
    frame.crc = Crc32Update(frame.crc, room().first(count));
    frame.length += static_cast<std::uint32_t>(count);
    used += static_cast<std::uint32_t>(count);
    bytes += count;
    if (used < frameSize) return ssOk;
    endFrame();
    if (const SsRc rc = write()) return rc;
    beginFrame();
    return ssOk;
}

// The end stands right behind the last byte, in a frame of its own when the last one has no room for it. One that fits
// only in part goes on in the next block.
SsRc SsStore::close(SsStored& stored)
{
    if (bytes == 0) return ssNoData;
    std::byte end[ssFrameHeader];
    std::uint32_t placed = 0;
    if (frame.length > 0) {
        endFrame();
        placed = std::min(frameSize - used, ssFrameHeader);
    }
    ssPutFrame(end, {SsFrame::checked, frame.sequence, 0, frame.group});
    if (placed > 0) {
        std::memcpy(&buffer[ssBlockHeader + used], end, placed);
        used += placed;
        if (const SsRc rc = write()) return rc;
    }
    if (placed < ssFrameHeader) {
        used = ssFrameHeader - placed;
        std::memcpy(&buffer[ssBlockHeader], end + placed, used);
        if (const SsRc rc = write()) return rc;
    }
    stored = {writtenFormat, {}, bytes};
    if (const SsRc rc = output->finish(stored.segments)) return rc;
    output.reset();
    part->openStores--;
    return ssOk;
}

// ---- Retrieving ----------------------------------------------------------------------------------------------------

std::uint64_t ssStoredToDataSize(const SsStored& stored)
{
    const std::uint32_t size = ssGetFrameSize(stored.format);
    std::uint64_t whole = 0;
    for (const SsSegment& segment : stored.segments) whole += segment.size;
    if (size == 0 || whole < 2 * ssFrameHeader) return 0;
    const std::uint64_t frames = whole / size + (whole % size > ssFrameHeader);
    return whole - (frames + 1) * ssFrameHeader;
}

namespace
{
class SegmentReader // the bytes of all segments as one row
{
public:
    SegmentReader(std::unique_ptr<SsInput> input, const std::vector<SsSegment>& segments)
        : input(std::move(input)), segments(segments)
    {
    }

    // Whole segments that lie in front are not even opened.
    SsRc skipFrames(std::uint64_t count, std::uint32_t size)
    {
        while (next < segments.size() && segments[next].size <= count * size) count -= segments[next++].size / size;
        if (next == segments.size()) return ssDamaged;
        if (const SsRc rc = input->open(segments[next++])) return rc;
        isOpen = true;
        return count ? input->skipFrames(count, size) : ssOk;
    }

    // So many bytes side by side, valid until the next call. ssDamaged: there are not as many.
    SsRc take(std::size_t count, std::span<const std::byte>& bytes)
    {
        if (piece.empty())
            if (const SsRc rc = readPiece()) return rc;
        if (piece.size() >= count) {
            bytes = piece.first(count);
            piece = piece.subspan(count);
            return ssOk;
        }
        gathered.clear();
        while (gathered.size() < count) {
            if (piece.empty())
                if (const SsRc rc = readPiece()) return rc;
            const std::size_t more = std::min(count - gathered.size(), piece.size());
            gathered.insert(gathered.end(), piece.begin(), piece.begin() + static_cast<std::ptrdiff_t>(more));
            piece = piece.subspan(more);
        }
        bytes = gathered;
        return ssOk;
    }

private:
    SsRc readPiece()
    {
        for (;;) {
            if (isOpen)
                if (const SsRc rc = input->read(piece); rc || !piece.empty()) return rc;
            if (next == segments.size()) return ssDamaged;
            if (const SsRc rc = input->open(segments[next++])) return rc;
            isOpen = true;
        }
    }

    const std::unique_ptr<SsInput> input;
    const std::vector<SsSegment>& segments;
    std::size_t next = 0;
    bool isOpen = false;
    std::span<const std::byte> piece; // what is left of the last one that was read
    std::vector<std::byte> gathered;
};

class FrameReader
{
public:
    FrameReader(SegmentReader& reader, const SsGroup& group, std::uint32_t size, std::uint32_t sequence)
        : reader(reader), group(group), size(size), sequence(sequence)
    {
    }
    // The next frame's data, tested; none at the group's end.
    SsRc next(std::span<const std::byte>& data)
    {
        SsFrame frame;
        if (const SsRc rc = reader.take(ssFrameHeader, data)) return rc;
        if (!ssReadFrame(data.data(), group, sequence++, size, frame)) return ssDamaged;
        data = {};
        if (frame.length == 0) return ssOk;
        if (const SsRc rc = reader.take(frame.length, data)) return rc;
        if (frame.version == SsFrame::shredded) {
            outMsgf(SS_RETRIEVED_SHREDDED_DATA);
            return ssDamaged;
        }
        if (frame.version != SsFrame::checked || Crc32Update(0, data) == frame.crc) return ssOk;
        outDiagf(HERE, "Frame %u of object %llu does not have its checksum.", frame.sequence,
                 static_cast<unsigned long long>(group.id));
        return ssDamaged;
    }

private:
    SegmentReader& reader;
    const SsGroup& group;
    const std::uint32_t size;
    std::uint32_t sequence;
};
} // namespace

static SsRc readEnd(FrameReader& frames)
{
    std::span<const std::byte> data;
    const SsRc rc = frames.next(data);
    return rc || data.empty() ? rc : ssDamaged;
}

SsRc ssRetrieve(tmTxnDesc* txn, const SsGroup& group, const SsStored& stored, std::uint64_t from, std::uint64_t length,
                const SsSink& sink)
{
    const std::uint64_t whole = ssStoredToDataSize(stored);
    if (whole == 0) return ssDamaged;
    if (from >= whole) return ssBeyondEnd;
    if (length > whole - from) return ssPastEnd;
    const bool toTheEnd = length == 0 || length == whole - from;
    if (length == 0) length = whole - from;

    StoragePool pool{ssPoolName(txn, stored.segments.front().pool)};
    if (const SsRc rc = ssFindPool(txn, pool)) return rc;
    if (pool.access == VolumeAccess::unavailable) {
        outMsgf(SS_RTRV_DENIED_UNAV, pool.name);
        return ssUnavailable;
    }
    const StrategyRow* const strategy = ssStrategy(pool.strategy);
    if (!strategy) return ssInternal;

    const std::uint32_t size = ssGetFrameSize(stored.format);
    const std::uint64_t before = from / ssDataOfFrame(size);
    SegmentReader reader(strategy->retrieve(txn), stored.segments);
    if (const SsRc rc = reader.skipFrames(before, size)) return rc;
    FrameReader frames(reader, group, size, static_cast<std::uint32_t>(before + 1));
    for (std::uint64_t skip = from % ssDataOfFrame(size); length > 0; skip = 0) {
        std::span<const std::byte> data;
        if (const SsRc rc = frames.next(data)) return rc;
        if (data.size() <= skip) return ssDamaged;
        data = data.subspan(skip, std::min<std::uint64_t>(data.size() - skip, length));
        if (sink(data)) return ssSinkFailed;
        length -= data.size();
    }
    return toTheEnd ? readEnd(frames) : ssOk;
}

SsRc ssDealloc(tmTxnDesc* txn, const SsSegment& segment)
{
    StoragePool pool{ssPoolName(txn, segment.pool)};
    if (const SsRc rc = ssFindPool(txn, pool)) return rc;
    const StrategyRow* const strategy = ssStrategy(pool.strategy);
    return strategy ? strategy->dealloc(txn, segment) : ssInternal;
}
