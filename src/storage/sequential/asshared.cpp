// Writes and reads sequential volumes in a storage agent.
#include "storage/sequential/asshared.h"

#include "device/pvrclass.h"
#include "storage/sequential/as_private.h"

// ---- Writing -------------------------------------------------------------------------------------------------------

namespace
{
// Carries the blocks of an object between the storage layer and mounted volumes, without any
// database access while data flows: callbacks supply the volumes. Writing goes from SsStore
// through SharedOutput, which keeps the open volume and the place of the next block in
// AsSharedOutput, so that the next object continues there. Reading goes from SsReader through
// SharedInput, which looks up each segment's position on the volume in a list given beforehand.
// The server makes such lists from its tables with asDescribeShared().
class SharedOutput final : public SsOutput
{
public:
    // The segments of the previous object are lost here, so the caller must have taken them from
    // `written` before it starts the next store.
    explicit SharedOutput(AsSharedOutput& to) : to(to) { to.written.clear(); }
    SsRc write(std::span<std::byte> block) override;
    SsRc expect(std::uint64_t) override { return ssOk; } // the server has reserved the space
    SsRc finish(std::vector<SsSegment>& segments) override;

private:
    SsRc openNext();
    SsRc endVolume();
    void endSegment();

    AsSharedOutput& to;
    AgentSegment segment;
};
} // namespace

SsRc SharedOutput::openNext()
{
    if (const SsRc rc = to.openNext(to.row, to.volume)) return rc;
    // A volume without data is written from where it was opened; any other is first positioned
    // behind its last data.
    return to.row.isEmpty || to.row.position.empty() ? ssOk : asMapRc(to.volume->seek(to.row.position));
}

// A segment without data is dropped and its number stays free for the next one. The reset sets
// `segment.volume` to 0, which tells write() to begin a new segment.
void SharedOutput::endSegment()
{
    if (segment.size) {
        to.written.push_back(std::move(segment));
        to.row.nextSegment++;
    }
    segment = {};
}

// The row must be complete before noteFull() gets it: endSegment() counts the last segment, and
// the position can only be asked while the volume is open. If the flush fails, the volume is not
// reported as full.
SsRc SharedOutput::endVolume()
{
    endSegment();
    to.row.position = to.volume->position();
    if (const PvrRc rc = to.volume->flush()) return asMapRc(rc);
    to.volume.reset();
    to.noteFull(to.row);
    return ssOk;
}

SsRc SharedOutput::write(std::span<std::byte> block)
{
    for (;;) {
        if (!to.volume)
            if (const SsRc rc = openNext()) return rc;
        // The position is taken before the block is written, since reading must start at the first
        // block of the segment.
        if (!segment.volume) segment = {to.row.id, to.row.nextSegment, 0, 0, to.volume->position()};
        const PvrRc rc = to.volume->write(block);
        if (!rc) break;
        // Only the end of the volume leads to another volume, where the loop writes the same block
        // again.
        if (rc != pvrEndOfVolume) return rc == pvrUnreachable ? ssUnavailable : ssWriteFailed;
        // Determined before endVolume(), which resets the segment and may raise `nextSegment`.
        const bool isNew = to.row.isEmpty && to.row.nextSegment == 1 && !segment.size;
        if (const SsRc failed = endVolume()) return failed;
        if (isNew) return ssNoSpace; // no volume takes data if an empty one does not
    }
    segment.size += block.size() - ssBlockHeader;
    return ssOk;
}

// Ends the last segment and notes where the next object begins. An object that ran over two
// volumes yields two segments, in the order of writing. The flush comes last, and its result
// decides whether the object counts as stored.
SsRc SharedOutput::finish(std::vector<SsSegment>& segments)
{
    endSegment();
    to.row.position = to.volume->position();
    to.row.isEmpty = false;
    for (const AgentSegment& one : to.written)
        segments.push_back({static_cast<std::int32_t>(to.row.pool), one.volume, one.start, one.offset, one.size});
    return asMapRc(to.volume->flush());
}

void asStoreShared(SsStore& store, AsSharedOutput& volumes, std::int32_t pool, const SsGroup& group)
{
    store.openOn(std::make_unique<SharedOutput>(volumes), pool, group);
}

// ---- Reading -------------------------------------------------------------------------------------------------------

namespace
{
class SharedInput final : public SsInput
{
public:
    SharedInput(const AsFindShared& find, const std::vector<AgentSegment>& segments) : find(find), segments(segments) {}
    SsRc open(const SsSegment& segment) override;
    SsRc skipFrames(std::uint64_t count, std::uint32_t frameSize) override;
    SsRc read(std::span<const std::byte>& data) override;

private:
    // Both references point into the Source that asReadShared() creates, which must outlive this
    // input.
    const AsFindShared& find;
    const std::vector<AgentSegment>& segments;
    PvrVolume* volume = nullptr;
    std::uint64_t left = 0; // bytes of frames
    const std::unique_ptr<std::byte[]> buffer = std::make_unique<std::byte[]>(pvrBlockSize);
};
} // namespace

// An SsSegment does not tell the position on the volume, so the matching AgentSegment is looked up
// by volume and start. `left` then limits what skipFrames() and read() may pass.
SsRc SharedInput::open(const SsSegment& wanted)
{
    const auto at = std::find_if(segments.begin(), segments.end(), [&](const AgentSegment& one) {
        return one.volume == wanted.volume && one.start == wanted.start;
    });
    if (at == segments.end()) return ssInternal;
    if (const SsRc rc = find(at->volume, volume)) return rc;
    left = at->size;
    return asMapRc(volume->seek(at->position));
}

SsRc SharedInput::skipFrames(std::uint64_t count, std::uint32_t size)
{
    // With 1000 bytes left, skipping 3 frames of 300 leaves 100; skipping 4 would pass the end of
    // the segment.
    if (count * size > left) return ssDamaged;
    left -= count * size;
    return asMapRc(volume->skip(count));
}

// Reads one block, the last one possibly shorter. Empty data with ssOk means that the segment has
// ended. The data lies in `buffer` and is overwritten by the next call.
SsRc SharedInput::read(std::span<const std::byte>& data)
{
    const std::size_t length = std::min<std::uint64_t>(pvrBlockSize - pvrBlockHeader, left);
    data = {};
    if (length == 0) return ssOk;
    if (const PvrRc rc = volume->read({buffer.get(), pvrBlockHeader + length})) return asMapRc(rc);
    left -= length;
    data = {buffer.get() + pvrBlockHeader, length};
    return ssOk;
}

std::unique_ptr<SsReader> asReadShared(AsFindShared find, std::vector<AgentSegment> segments, SsFormat format,
                                       const SsGroup& group)
{
    struct Source { // lives as long as the reader
        AsFindShared find;
        std::vector<AgentSegment> segments;
    };
    SsStored stored{format};
    // Must be done before `segments` is moved into the source below.
    for (const AgentSegment& one : segments)
        stored.segments.push_back({0, one.volume, one.start, one.offset, one.size});
    const auto source = std::make_shared<const Source>(Source{std::move(find), std::move(segments)});
    const auto makeInput = [source]() -> std::unique_ptr<SsInput> {
        return std::make_unique<SharedInput>(source->find, source->segments);
    };
    return std::make_unique<SsReader>(makeInput, group, std::move(stored));
}

// ---- The server's side ---------------------------------------------------------------------------------------------

static SsRc describeVolume(TmTxnDesc* txn, std::uint32_t id, AgentVolume& volume)
{
    SequentialVolume row{id};
    if (const SsRc rc = ssFetch(txn, sequentialVolumes, row, ssSegmentMoved)) return rc;
    const DevClassPointer devClass = pvrFindDevClass(row.classId);
    // Volumes with any other access are not offered to an agent, even if their data could be
    // found.
    const bool isOnline = row.access == VolumeAccess::readWrite || row.access == VolumeAccess::readOnly;
    if (!isOnline || !devClass) return ssUnavailable;
    volume.id = id;
    volume.name = row.name;
    volume.pool = static_cast<std::uint32_t>(row.pool);
    volume.classId = row.classId;
    volume.className = devClass->name;
    volume.attributes = row.attributes.value_or("");
    asNoteRead(row);
    return ssOk;
}

// Appends to both lists, in the order of the object's segments. After an error the last volume may
// be an entry that was not filled in, so the lists must not be used.
SsRc asDescribeShared(TmTxnDesc* txn, const SsStored& stored, std::vector<AgentSegment>& segments,
                      std::vector<AgentVolume>& volumes)
{
    for (const SsSegment& at : stored.segments) {
        SequentialSegment row{at.volume, at.start, at.offset};
        if (const SsRc rc = ssFetch(txn, sequentialSegments, row, ssSegmentMoved)) return rc;
        segments.push_back({at.volume, at.start, at.offset, row.size, row.position});
        // Compares with the last volume only: segments on volumes 5, 5, 6 give two descriptions,
        // but 5, 6, 5 give three.
        if (!volumes.empty() && volumes.back().id == at.volume) continue;
        if (const SsRc rc = describeVolume(txn, at.volume, volumes.emplace_back())) return rc;
    }
    return ssOk;
}
