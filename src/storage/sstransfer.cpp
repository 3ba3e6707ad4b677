// Stores and retrieves objects with little copying.
#include "storage/sstransfer.h"

#include <cstring>

#include "kernel/crc.h"
#include "messages/storage.h"
#include "output/instrument.h"
#include "storage/spcpool.h"
#include "storage/ss_private.h"
#include "storage/ssactive.h"

// ---- Storing -------------------------------------------------------------------------------------------------------

static constexpr SsFormat writtenFormat = SsFormat::blocks256K;
// Used for writing only. SsReader takes the frame size from the format kept in SsStored, so an
// object is read with the size it was written with.
static const std::uint32_t frameSize = ssGetFrameSize(writtenFormat);

static std::uint32_t checksumOf(std::uint32_t before, std::span<const std::byte> data)
{
    const Instrumented timing(instrCrc, data.size());
    return crc32Update(before, data);
}

SsStore::SsStore() = default;
SsStore::~SsStore() = default;

// Rounds up to a multiple of 4096: 4096 stays, 4097 becomes 8192.
static std::size_t wholePages(std::size_t size)
{
    constexpr std::size_t page = 4096;
    return (size + page - 1) / page * page;
}

// An upper bound: a header for each full frame, one for a partly filled last frame, one for the
// end mark. Data for two and a half frames gives 2 + 2 = 4 headers. If the last frame is full, one
// header too many is counted.
std::uint64_t ssStoredSize(std::uint64_t size) { return size + (size / ssDataOfFrame(frameSize) + 2) * ssFrameHeader; }

// `size` must include the frame headers, as from ssStoredSize(). An object of exactly maxSize
// still fits.
SsRc ssFindWritablePool(TmTxnDesc* txn, std::int32_t id, std::uint64_t size, StoragePool& pool)
{
    if (const SsRc rc = ssFindPool(txn, id, pool)) return rc;
    if (pool.access != VolumeAccess::readWrite) return ssPoolNotWritable;
    return pool.maxSize && size > pool.maxSize ? ssTooLarge : ssOk;
}

static SsRc tellNoSpace(const std::string& pool, SsRc rc)
{
    if (rc == ssNoSpace && !pool.empty()) spcStgCheckTrigger(pool, spcNoRoom);
    return rc;
}

// Drops `largest` and `staysInPool`, which matter only for the checks in open().
static SsWish framed(const SsWish& wish) { return {ssStoredSize(wish.together), wish.insists}; }

SsRc SsStore::open(TmTxnDesc* inTxn, std::int32_t poolId, const SsGroup& group, std::uint64_t size, const SsWish& wish)
{
    txn = inTxn;
    SsTxn* const joined = ssGetTxnDesc(txn);
    if (!joined) return ssNoMemory;
    // A transaction stores one object at a time. The count also stays above 0 after a store that
    // was neither closed, dropped nor undone, and after a failed ssFinishStores(), so open()
    // refuses then, too.
    if (joined->openStores > 0) {
        outDiagf(HERE, "Another object of the same transaction is still being stored.");
        return ssInternal;
    }
    StoragePool pool;
    const std::uint64_t largest = wish.largest ? wish.largest : size;
    if (const SsRc rc = wish.staysInPool ? ssFindPool(txn, poolId, pool)
                                         : ssFindWritablePool(txn, poolId, ssStoredSize(largest), pool))
        return rc;
    const StrategyRow* const strategy = ssStrategy(pool.strategy);
    if (!strategy) return ssInternal;
    poolName = pool.name;
    // An output left by closeLater() is taken over if it can go on in this pool, and the move
    // empties lastOutput. Otherwise it is finished before the strategy makes a new one.
    if (joined->lastOutput && joined->lastOutput->goesOn(poolId, ssStoredSize(size)))
        output = std::move(joined->lastOutput);
    else if (ssFinishStores(txn) != ssOk)
        return ssWriteFailed; // an earlier store failed, so other pools do not help
    else if (const SsRc rc = strategy->store(txn, poolId, ssStoredSize(size), framed(wish), output))
        return rc;
    // Only now is the store counted, so every refusal above leaves openStores as it was. From here
    // ended(), drop() or undo() must count it down again.
    part = joined;
    part->openStores++;
    begin(poolId, group);
    return ssOk;
}

// `part` and poolName stay unset: no triggers are checked, no open store is counted, and
// closeLater() acts like close(). drop() and undo() need `part`, so they are only for stores begun
// with open().
void SsStore::openOn(std::unique_ptr<SsOutput> made, std::int32_t pool, const SsGroup& group)
{
    output = std::move(made);
    begin(pool, group);
}

void SsStore::begin(std::int32_t pool, const SsGroup& group)
{
    active = std::make_unique<SsActive>(true, pool, group.id);
    buffer = output->buffer();
    bytes = 0;
    // Sequence numbers start at 1, as SsFrameReader expects.
    frame = {SsFrame::checked, 1, 0, group};
    beginFrame();
}

// Adds `used` because the current frame has not been passed to the output yet.
SsRc SsStore::expect(std::uint64_t size) { return output->expect(used + ssStoredSize(size)); }

void SsStore::beginFrame()
{
    frame.length = frame.crc = 0;
    used = ssFrameHeader;
}

void SsStore::endFrame()
{
    // The header is written last, when length and checksum are known; beginFrame() has left space
    // for it. The block header in front of it is up to the output.
    ssPutFrame(&buffer[ssBlockHeader], frame);
    frame.sequence++;
}

std::span<std::byte> SsStore::room() { return {&buffer[ssBlockHeader + used], frameSize - used}; }

SsRc SsStore::write()
{
    const std::size_t size = ssBlockHeader + used;
    // Clears the rest of the last page, so that no bytes of an earlier frame remain there.
    // writeCopies() copies up to the same limit, so the buffer must reach that far.
    std::memset(&buffer[size], 0, wholePages(size) - size);
    active->count(frame.length);
    // Must come before output->write(), after which the buffer is no longer ours; a new one is
    // fetched below.
    writeCopies(size);
    const SsRc rc = output->write({buffer, size});
    if (!poolName.empty()) spcStgCheckTrigger(poolName, size);
    buffer = output->buffer();
    return tellNoSpace(poolName, rc);
}

SsRc SsStore::take(std::size_t count)
{
    // Must come before `used` grows, because room() starts at `used`. `count` must not exceed the
    // size of room().
    frame.crc = checksumOf(frame.crc, room().first(count));
    frame.length += static_cast<std::uint32_t>(count);
    used += static_cast<std::uint32_t>(count);
    bytes += count;
    if (used < frameSize) return ssOk;
    endFrame();
    if (const SsRc rc = write()) return rc;
    beginFrame();
    return ssOk;
}

// Writes the end mark behind the object's last byte. What the last frame has no room for goes into the next block.
SsRc SsStore::writeEnd()
{
    if (bytes == 0) return ssNoData;
    std::byte end[ssFrameHeader];
    std::uint32_t placed = 0;
    // If the length is 0, take() has already written the last frame, and the whole end mark goes
    // into a block of its own. Otherwise at least one byte is free behind the data: with 10 bytes
    // free, the first 10 bytes of the end mark go there and the rest into the next block.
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
        // This block has no frame header of its own; the rest of the end mark starts directly
        // behind the block header.
        used = ssFrameHeader - placed;
        std::memcpy(&buffer[ssBlockHeader], end + placed, used);
        if (const SsRc rc = write()) return rc;
    }
    return ssOk;
}

// The lambda copies pool name and size because it runs at the end of the transaction, when this
// store may be gone. Errors in close() return before this call, so the store still counts as open.
void SsStore::ended()
{
    output.reset();
    active.reset();
    if (!part) return;
    // The bytes are counted again after the transaction, since sequential pools do not show new data before its end.
    part->atEnd([pool = poolName, size = bytes](bool) { spcStgCheckTrigger(pool, size); });
    part->openStores--;
}

SsRc SsStore::close(SsStored& stored)
{
    if (const SsRc rc = writeEnd()) return rc;
    stored = {writtenFormat, {}, bytes};
    if (const SsRc rc = finish(stored.segments)) return rc;
    ended();
    return ssOk;
}

SsRc SsStore::closeLater(SsStored& stored)
{
    // Copies need the order of steps in finish(), and without `part` nothing could keep the
    // output, so both cases close at once.
    if (!part || !copied.empty()) return close(stored);
    if (const SsRc rc = writeEnd()) return rc;
    stored = {writtenFormat, {}, bytes};
    if (const SsRc rc = output->finishLater(stored.segments)) return rc;
    // Must come before ended(), which destroys the output it still finds here.
    part->lastOutput = std::move(output);
    ended();
    return ssOk;
}

// Further calls return ssOk even after a failure, as lastOutput is gone by then; the raised count
// is what remains of the error.
SsRc ssFinishStores(TmTxnDesc* txn)
{
    auto* const part = static_cast<SsTxn*>(tmGetAnchor(tmPartSs, txn));
    if (!part || !part->lastOutput) return ssOk;
    const SsRc rc = part->lastOutput->end();
    if (rc) part->openStores++; // never decremented, so the transaction cannot commit
    part->lastOutput.reset();
    return rc;
}

SsRc SsStore::drop(TmTxnDesc* txn)
{
    std::vector<SsSegment> segments;
    // The segments are known only once the output is finished, and ssGiveBack() needs them. If
    // either step fails, the store stays counted as open.
    if (const SsRc rc = output->finish(segments)) return rc;
    if (const SsRc rc = ssGiveBack(txn, segments)) return rc;
    output.reset();
    active.reset();
    part->openStores--;
    return ssOk;
}

// Unlike drop(), it neither finishes the output nor frees segments, but relies on canUndo(). On
// false nothing has changed.
bool SsStore::undo()
{
    if (!output->canUndo()) return false;
    output.reset();
    active.reset();
    part->openStores--;
    return true;
}

// ---- Copies --------------------------------------------------------------------------------------------------------

SsRc SsStore::addCopy(std::int32_t poolId, std::uint64_t size, const SsWish& wish)
{
    StoragePool pool;
    if (const SsRc rc = ssFindWritablePool(txn, poolId, ssStoredSize(size), pool)) return rc;
    const StrategyRow* const strategy = ssStrategy(pool.strategy);
    if (!strategy) return ssInternal;
    std::unique_ptr<SsOutput> copy;
    // Lack of space is reported to the trigger only on the last attempt, since the caller may
    // still try another pool.
    if (const SsRc rc = strategy->store(txn, poolId, ssStoredSize(size), framed(wish), copy))
        return wish.insists ? tellNoSpace(pool.name, rc) : rc;
    // Both lists grow together and only after success, so one index serves for both.
    copied.push_back({poolId});
    copyOutputs.push_back({pool.name, std::move(copy)});
    return ssOk;
}

bool SsStore::hasLostCopy() const
{
    return std::any_of(copied.begin(), copied.end(), [](const SsCopied& copy) { return copy.rc != ssOk; });
}

// The first error is kept: the output becomes null, and later steps skip it. The object itself
// goes on in its main pool.
void SsStore::noteCopy(std::size_t which, SsRc rc)
{
    if (!rc) return;
    copied[which].rc = tellNoSpace(copyOutputs[which].poolName, rc);
    copyOutputs[which].output.reset();
}

// Writes the frame to the copy pools, too. Each output adds its own block header.
void SsStore::writeCopies(std::size_t size)
{
    for (std::size_t i = 0; i < copied.size(); i++) {
        SsOutput* const copy = copyOutputs[i].output.get();
        if (!copy) continue;
        std::byte* const block = copy->buffer();
        // The frame has the same place in both buffers, behind the space for the block header.
        // Copying whole pages takes along the zeros set by write().
        std::memcpy(block, buffer, wholePages(size));
        noteCopy(i, copy->write({block, size}));
    }
}

SsRc SsStore::finish(std::vector<SsSegment>& segments)
{
    // All outputs are flushed before one is finished. If the main pool fails at its flush, no copy
    // has been given segments yet.
    for (std::size_t i = 0; i < copied.size(); i++)
        if (SsOutput* const copy = copyOutputs[i].output.get()) noteCopy(i, copy->flush());
    if (!copied.empty())
        if (const SsRc rc = output->flush()) return rc;
    for (std::size_t i = 0; i < copied.size(); i++)
        if (SsOutput* const copy = copyOutputs[i].output.get()) {
            // noteCopy() destroys the output after an error, so `copy` must not be used below;
            // only the stored rc counts.
            noteCopy(i, copy->finish(copied[i].segments));
            if (!copied[i].rc) spcStgCheckTrigger(copyOutputs[i].poolName, bytes);
        }
    return output->finish(segments);
}

// ---- Retrieving ----------------------------------------------------------------------------------------------------

std::uint64_t ssStoredToDataSize(const SsStored& stored)
{
    const std::uint32_t size = ssGetFrameSize(stored.format);
    std::uint64_t whole = 0;
    for (const SsSegment& segment : stored.segments) whole += segment.size;
    if (size == 0 || whole < 2 * ssFrameHeader) return 0;
    // A remainder no longer than a header belongs to the end mark, not to another data frame. Were
    // a frame 1000 bytes and a header 50, 1200 bytes of data would take 1000 + 300 + 50 = 1350;
    // this gives 1 + 1 = 2 frames, and 1350 - 3 * 50 = 1200.
    const std::uint64_t frames = whole / size + (whole % size > ssFrameHeader);
    return whole - (frames + 1) * ssFrameHeader;
}

// Gives an empty Sum unless the piece starts with a frame header and holds all data of that frame.
// SegmentReader::sumOf() then calculates the checksum itself.
SsInput::Sum SsInput::sumOf(std::span<const std::byte> data)
{
    SsFrame frame;
    if (data.size() <= ssFrameHeader || !ssIdentifyFrame(data.data(), frame)) return {};
    data = data.subspan(ssFrameHeader);
    return frame.length > data.size() ? Sum{} : Sum{frame.length, checksumOf(0, data.first(frame.length))};
}

namespace
{
// Hides where segments and pieces end: readPiece() opens segments as needed, and take() hands out
// the bytes in a row.
class SegmentReader // the contiguous bytes of all segments
{
public:
    SegmentReader(std::unique_ptr<SsInput> input, const std::vector<SsSegment>& segments, SsActive& active)
        : input(std::move(input)), segments(segments), active(active)
    {
    }

    // Does not open segments that are skipped as a whole.
    SsRc skipFrames(std::uint64_t count, std::uint32_t size)
    {
        while (next < segments.size() && segments[next].size <= count * size) count -= segments[next++].size / size;
        // `count` is now what remains inside this segment: skipping 10 frames past a segment of 4
        // leaves 6. Skipped segments must consist of whole frames, or the division would lose the
        // position.
        if (const SsRc rc = openNext()) return rc;
        return count ? input->skipFrames(count, size) : ssOk;
    }

    // The next `count` contiguous bytes, valid until the next call. ssDamaged: there are fewer.
    SsRc take(std::size_t count, std::span<const std::byte>& bytes)
    {
        if (piece.empty())
            if (const SsRc rc = readPiece()) return rc;
        if (piece.size() >= count) {
            bytes = piece.first(count);
            piece = piece.subspan(count);
            return ssOk;
        }
        // The bytes are spread over several pieces, like an end mark split between two blocks.
        // Each part is copied before the next piece is read, which replaces `piece`.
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

    // The input's sum covers only the first frame of a piece, so both address and length must
    // match. Gathered data and later frames are summed here.
    std::uint32_t sumOf(std::span<const std::byte> data) const // of the data taken last
    {
        const bool isKnown = data.data() == whole + ssFrameHeader && data.size() == input->sum.bytes;
        return isKnown ? input->sum.crc : checksumOf(0, data);
    }

private:
    SsRc openNext()
    {
        if (next == segments.size()) return ssDamaged;
        const SsSegment& segment = segments[next++];
        if (const SsRc rc = input->open(segment)) return rc;
        active.read(segment);
        isOpen = true;
        return ssOk;
    }

    SsRc readPiece()
    {
        // An empty piece without an error means that the segment is used up. When no segment is
        // left, openNext() ends the loop with ssDamaged, since the end mark should have come
        // before.
        for (;;) {
            if (isOpen) {
                const SsRc rc = input->read(piece);
                whole = piece.data();
                if (rc || !piece.empty()) return rc;
            }
            if (const SsRc rc = openNext()) return rc;
        }
    }

    const std::unique_ptr<SsInput> input;
    const std::vector<SsSegment>& segments;
    SsActive& active;
    std::size_t next = 0;
    bool isOpen = false;
    std::span<const std::byte> piece; // the unread rest of the last piece
    const std::byte* whole = nullptr; // the beginning of that piece
    std::vector<std::byte> gathered;
};

} // namespace

class SsFrameReader
{
public:
    SsFrameReader(std::unique_ptr<SsInput> input, const SsStored& stored, const SsGroup& group, SsActive& active)
        : reader(std::move(input), stored.segments, active), group(group), size(ssGetFrameSize(stored.format)),
          active(active)
    {
    }
    SsRc skip(std::uint64_t count) // only before the first next()
    {
        // Keeps the check in next() in step: after skipping 5 frames, sequence 6 is expected.
        sequence += static_cast<std::uint32_t>(count);
        return reader.skipFrames(count, size);
    }
    // The data of the next frame, checked; empty at the end of the group. ssDamaged also if the group was moved
    // meanwhile, and others use its place.
    SsRc next(std::span<const std::byte>& data)
    {
        SsFrame frame;
        if (const SsRc rc = reader.take(ssFrameHeader, data)) return rc;
        if (!ssReadFrame(data.data(), group, sequence++, size, frame)) return ssDamaged;
        // Until here `data` holds the header; the caller must see it empty at the end mark.
        data = {};
        if (frame.length == 0) return ssOk;
        if (const SsRc rc = reader.take(frame.length, data)) return rc;
        active.count(frame.length);
        if (frame.version == SsFrame::shredded) {
            outMsgf(SS_RETRIEVED_SHREDDED_DATA);
            return ssDamaged;
        }
        // Only frames of the version `checked` are compared with their checksum; others pass
        // without it.
        return frame.version != SsFrame::checked || reader.sumOf(data) == frame.crc ? ssOk : ssDamaged;
    }

private:
    SegmentReader reader;
    const SsGroup& group;
    const std::uint32_t size;
    SsActive& active;
    std::uint32_t sequence = 1;
};

// `group` is declared before `stored`, so writtenAs is read before the parameter is moved from.
// The later members use this->stored for the same reason; keep the order of declaration.
SsReader::SsReader(TmTxnDesc* txn, const SsGroup& group, SsStored stored)
    : txn(txn), group{group.server, stored.writtenAs.value_or(group.id)}, stored(std::move(stored)),
      frameSize(ssGetFrameSize(this->stored.format)), whole(ssStoredToDataSize(this->stored))
{
}
SsReader::SsReader(MakeInput makeInput, const SsGroup& group, SsStored stored)
    : SsReader(nullptr, group, std::move(stored))
{
    this->makeInput = std::move(makeInput);
    const std::int32_t pool = this->stored.segments.empty() ? 0 : this->stored.segments.front().pool;
    active = std::make_unique<SsActive>(false, pool, group.id);
}
SsReader::~SsReader() = default;

std::uint32_t SsReader::lastVolume() const { return active ? active->volume() : 0; }

SsRc SsReader::open()
{
    // Also covers an object without segments, so front() below has an element.
    if (whole == 0) return ssDamaged;
    StoragePool pool;
    if (const SsRc rc = ssFindPool(txn, stored.segments.front().pool, pool)) return rc;
    const StrategyRow* const strategy = ssStrategy(pool.strategy);
    if (!active) active = std::make_unique<SsActive>(false, pool.id, group.id);
    if (!strategy) return ssInternal;
    // Set last, so a failed open() is tried again by the next read(). Each call makes a new input,
    // which moveTo() needs to start over.
    makeInput = [strategy, txn = txn] { return strategy->retrieve(txn); };
    return ssOk;
}

SsRc SsReader::moveTo(std::uint64_t wanted)
{
    // After frame 4, frame 4 again uses the data at hand and frame 5 is simply the next one; 3 or
    // 9 needs a new reader that skips from the beginning. `frames` is tested as well because
    // `frame` is 0 before anything was read.
    if (frames && wanted == frame) return ssOk;
    if (!frames || wanted != frame + 1) {
        frames = std::make_unique<SsFrameReader>(makeInput(), stored, group, *active);
        if (const SsRc rc = frames->skip(wanted)) return rc;
    }
    frame = wanted;
    return frames->next(data);
}

SsRc SsReader::readEnd()
{
    const SsRc rc = frames->next(data);
    const bool isEnd = data.empty();
    // The input stands behind the end mark now, so a later read() has to start with a new one.
    frames.reset();
    return rc || isEnd ? rc : ssDamaged;
}

SsRc SsReader::read(std::uint64_t from, std::uint64_t length, const SsSink& sink)
{
    if (!makeInput)
        if (const SsRc rc = open()) return rc;
    // Must come first: it keeps whole - from above 0, and comparing that with `length` avoids an
    // overflow of from + length.
    if (from >= whole) return ssBeyondEnd;
    if (length > whole - from) return ssPastEnd;
    if (length == 0) length = whole - from;
    const std::uint64_t end = from + length, dataOfFrame = ssDataOfFrame(frameSize);
    while (from < end) {
        if (const SsRc rc = moveTo(from / dataOfFrame)) {
            // moveTo() has already set `frame`, though its data is missing. Without the reset, a
            // repeated read() would take the old data for this frame.
            frames.reset();
            return rc;
        }
        const std::uint64_t skip = from % dataOfFrame;
        // The frame is shorter than the segments' sizes promise, or the end mark came too early.
        if (data.size() <= skip) return ssDamaged;
        const auto piece = data.subspan(skip, std::min<std::uint64_t>(data.size() - skip, end - from));
        if (sink(piece)) return ssSinkFailed;
        from += piece.size();
    }
    // The end mark is checked only if the reading reaches the last byte.
    return end == whole ? readEnd() : ssOk;
}

SsRc ssKeepSegment(TmTxnDesc* txn, const SsSegment& segment)
{
    return ssLockSegment(txn, segment.volume, segment.start, segment.offset);
}

SsRc ssDealloc(TmTxnDesc* txn, const SsSegment& segment)
{
    StoragePool pool;
    if (const SsRc rc = ssFindPool(txn, segment.pool, pool)) return rc;
    const StrategyRow* const strategy = ssStrategy(pool.strategy);
    return strategy ? strategy->dealloc(txn, segment) : ssInternal;
}

// The pool of the first segment decides for all, so they must lie in one pool. If shredding fails,
// no segment is freed.
SsRc ssGiveBack(TmTxnDesc* txn, std::span<const SsSegment> segments)
{
    if (segments.empty()) return ssOk;
    StoragePool pool;
    if (const SsRc rc = ssFindPool(txn, segments.front().pool, pool)) return rc;
    if (pool.shredCount) {
        SsTxn* const part = ssGetTxnDesc(txn); // the transaction may still be writing the object
        if (!part || (part->disk && !part->disk->prepare())) return ssWriteFailed;
        if (const SsRc rc = ssShred(txn, segments, pool.shredCount, false)) return rc;
    }
    for (const SsSegment& segment : segments)
        if (const SsRc rc = ssDealloc(txn, segment)) return rc;
    return ssOk;
}
