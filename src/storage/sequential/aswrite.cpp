// Writing to sequential volumes. A frame never spans two volumes: if it does not fit, it begins the object's next
// segment on the next volume.
#include <deque>

#include "device/mms/mmsmounted.h"
#include "kernel/options.h"
#include "messages/storage.h"
#include "platform/clock.h"
#include "platform/point.h"
#include "storage/sequential/as_private.h"
#include "storage/ssbackground.h"

namespace
{
class AsOutput final : public SsOutput
{
public:
    AsOutput(TmTxnDesc* txn, AsTxn& part, std::int32_t pool) : txn(txn), part(part), pool(pool), before(part.mark()) {}
    ~AsOutput() override; // drops the data unless finished
    std::byte* buffer() override { return next.bytes.get(); }
    SsRc write(std::span<std::byte> block) override;
    SsRc flush() override;
    SsRc expect(std::uint64_t bytes) override;
    SsRc finish(std::vector<SsSegment>& segments) override;
    SsRc finishLater(std::vector<SsSegment>& segments) override;
    bool goesOn(std::int32_t nextPool, std::uint64_t size) const override;
    SsRc end() override;
    bool canUndo() const override { return !hasOthers; }

private:
    struct Block { // a block that is being written
        SsBuffer buffer;
        std::size_t size = 0; // 0: a flush of the earlier blocks
        std::uint64_t transfer = 0;
        std::string position{};                 // its place on the volume
        std::vector<SsSegment>* ended{nullptr}; // the object that ends here; null: none
        bool endsClip = false;                  // not a block, but the end of a clip: see PvrVolume::keepsPieces()
    };
    // Blocks on their way to a volume. After leave(), a thread keeps them until all are written.
    struct Way {
        std::deque<Block> blocks{};
        int stopped = pvrOk; // the error because of which the other blocks were not written
        std::unique_ptr<PvrVolume> volume{};
        SsBackground transfers;
    };
    std::uint64_t onItsWay() const; // bytes of blocks being written
    SsRc begin(Block& block);
    std::optional<int> await(std::uint64_t transfer);
    void leave();
    SsRc settle();
    SsRc changeVolume();
    SsRc changeSide();
    SsRc beginAgain();
    void endSegment();
    SsRc endObject(std::vector<SsSegment>& segments);
    void noteClip();
    SsRc awaitObject(std::vector<SsSegment>& segments);

    TmTxnDesc* const txn;
    AsTxn& part;
    const std::int32_t pool;
    AsTxn::Mark before;
    SequentialSegment segment; // the segment on the current volume, as far as it is written
    std::vector<SequentialSegment> done;
    bool isFinished = false;
    bool hasOthers = false; // objects before this one were written through this output
    const std::shared_ptr<bool> isWanted = std::make_shared<bool>(false); // false: delete stored clips

    SsBuffer next;
    std::vector<SsBuffer> unused;
    const bool mayBeLeft = poolTypeOf(pool) != PoolType::primary;
    std::shared_ptr<Way> way = std::make_shared<Way>();
};
} // namespace

// Reserves space and opens the output. To avoid deadlocks, a transaction that already has volumes waits for others only
// if no other pool can take the object.
SsRc asStore(TmTxnDesc* txn, std::int32_t pool, std::uint64_t size, const SsWish& wish,
             std::unique_ptr<SsOutput>& output)
{
    AsTxn* const whole = asGetTxn(txn);
    if (!whole) return ssNoMemory;
    AsTxn& part = whole->partOf(pool);
    if (wish.together > size)
        if (const SsRc rc = part.expect(pool, wish.together)) return rc;
    SsRc rc;
    while ((rc = part.expect(pool, size, wish.insists)) == ssVolInUse && (wish.insists || !whole->hasVolumes())) {
        if (!whole->mountPoint.take()) return ssMountRefused;
        if (const SsRc failed = part.awaitRoom(pool)) return failed;
    }
    if (!rc && !whole->mountPoint.take()) rc = ssMountRefused;
    if (!rc) rc = part.openOutput(pool);
    if (rc) {
        part.endExpected();
        return rc;
    }
    output = std::make_unique<AsOutput>(txn, part, pool);
    return ssOk;
}

SsRc AsOutput::expect(std::uint64_t bytes) { return part.expect(pool, bytes + onItsWay()); }

std::uint64_t AsOutput::onItsWay() const
{
    std::uint64_t bytes = 0;
    for (const Block& block : way->blocks)
        if (block.size) bytes += pvrBlockSize - pvrBlockHeader; // the largest size that a block can have on the volume
    return bytes;
}

AsOutput::~AsOutput()
{
    if (!await(way->transfers.last())) leave();
    part.endExpected();
    if (isFinished) return;
    if (hasOthers)
        part.failOutput(false);
    else
        part.undo(std::move(before));
}

// The answer of a transfer. Null: not finished in time. Only copy pools have a time limit.
std::optional<int> AsOutput::await(std::uint64_t transfer)
{
    static constexpr std::uint64_t minuteNs = 60'000'000'000;
    if (!mayBeLeft) return way->transfers.await(transfer);
    const auto minutes = static_cast<std::uint64_t>(options.resourceTimeoutMinutes);
    return way->transfers.awaitFor(transfer, clockMonotonicNs() + minutes * minuteNs);
}

// Leaves a slow volume to a thread. The volume stays open until its transfers have ended.
void AsOutput::leave()
{
    way->volume = part.takeOutput();
    way->volume->leaveToOthers();
    const auto rest = [left = std::move(way)] {
        left->transfers.awaitAll();
        return 0;
    };
    if (pkCreateThread("AsSlowVolume", rest)) outDiagf(HERE, "A slow volume of pool %d has to be awaited.", pool);
    way = std::make_shared<Way>();
}

// Begins to write a block. The writing thread only uses the volume object, not the transaction.
SsRc AsOutput::begin(Block& block)
{
    if (const SsRc rc = part.openOutput(pool)) return rc;
    block.transfer = way->transfers.begin([&stopped = way->stopped, &volume = part.output(), &block] {
        (void)POINT("as.write");
        if (stopped) return stopped;
        if (block.endsClip) return stopped = volume.endPiece(block.position);
        block.position = volume.position();
        return stopped = block.size ? volume.write({block.buffer.bytes.get(), block.size}) : volume.flush();
    });
    return ssOk;
}

// Waits for the oldest block. At the end of a volume or side, the remaining blocks are written to the next one.
SsRc AsOutput::settle()
{
    Block& oldest = way->blocks.front();
    const std::optional<int> rc = await(oldest.transfer);
    if (!rc) leave();
    if (rc.value_or(pvrIoError)) {
        way->transfers.awaitAll();
        way->stopped = pvrOk;
        if (rc == pvrEndOfVolume) return changeVolume();
        if (rc == pvrEndOfSide) return changeSide();
        part.failOutput(rc.value_or(pvrIoError) == pvrIoError);
        return ssWriteFailed;
    }
    if (oldest.size) {
        const SequentialVolume& row = part.current().row;
        const PvrTypeRow* const type = pvrTypeOf(*part.output().devClass);
        if (type && type->blocksBefore) part.current().row.position = type->move(oldest.position, 1);
        if (!segment.volume) segment = {row.id, row.nextSegment, 0, std::move(oldest.position), 0};
        const std::uint64_t bytes = oldest.size - ssBlockHeader;
        segment.size += bytes;
        part.current().added += bytes;
        part.current().row.written += bytes;
        unused.push_back(std::move(oldest.buffer));
    } else if (oldest.endsClip) {
        segment.position = std::move(oldest.position);
        noteClip();
    } else {
        part.current().flushed = part.current().added;
    }
    std::vector<SsSegment>* const ended = oldest.ended;
    way->blocks.pop_front();
    return ended ? endObject(*ended) : ssOk;
}

SsRc AsOutput::changeVolume()
{
    const SequentialVolume& row = part.current().row;
    if (row.isScratch && !row.written) return ssNoSpace; // no volume takes data if a new one does not
    endSegment();
    if (const SsRc rc = part.endOutput()) return rc;
    return beginAgain();
}

// A segment never spans both sides.
SsRc AsOutput::changeSide()
{
    endSegment();
    part.current().row.lastOfSideA = part.current().row.nextSegment - 1;
    return beginAgain();
}

SsRc AsOutput::beginAgain()
{
    for (Block& block : way->blocks)
        if (const SsRc rc = begin(block)) return rc;
    return ssOk;
}

SsRc AsOutput::write(std::span<std::byte> block)
{
    static constexpr std::size_t most = 4;
    way->blocks.push_back({std::move(next), block.size()});
    if (const SsRc rc = begin(way->blocks.back())) return rc;
    while (way->blocks.size() >= most)
        if (const SsRc rc = settle()) return rc;
    if (unused.empty()) unused.emplace_back();
    next = std::move(unused.back());
    unused.pop_back();
    return ssOk;
}

SsRc AsOutput::flush()
{
    way->blocks.push_back({{nullptr}});
    return begin(way->blocks.back());
}

// The device deletes the clip in another thread, since the ending transaction still holds locks.
static void forgetClip(const DevClassPointer& devClass, std::uint32_t volume, const std::string& position)
{
    mmsDoLater([devClass, volume, position] {
        if (const PvrRc rc = pvrTypeOf(*devClass)->forget(*devClass, position))
            outMsgf(SS_CENTERA_OBJECT_DELETE_FAILURE, position, static_cast<int>(volume), rc);
    });
}

// Deletes the stored clip at the end of the transaction unless the object is kept.
void AsOutput::noteClip()
{
    ssGetTxnDesc(txn)->atEnd([devClass = part.output().devClass, volume = segment.volume, position = segment.position,
                              isWanted = isWanted](bool aborts) {
        if (aborts || !*isWanted) forgetClip(devClass, volume, position);
    });
}

void AsOutput::endSegment()
{
    if (segment.size) {
        segment.writer = asWriterNow(part.current().row);
        done.push_back(segment);
        part.current().row.nextSegment++;
    }
    segment = {};
}

SsRc AsOutput::endObject(std::vector<SsSegment>& segments)
{
    endSegment();
    for (const SequentialSegment& one : done) {
        if (const SsRc rc = ssLockSegment(txn, one.volume, one.start, one.offset)) return rc;
        if (const SsRc rc = ssInsert(txn, sequentialSegments, one)) return rc;
        segments.push_back({pool, one.volume, one.start, one.offset, one.size});
    }
    done.clear();
    return ssOk;
}

SsRc AsOutput::finish(std::vector<SsSegment>& segments)
{
    if (const SsRc rc = awaitObject(segments)) return rc;
    return end();
}

SsRc AsOutput::finishLater(std::vector<SsSegment>& segments)
{
    hasOthers = true;
    return awaitObject(segments);
}

SsRc AsOutput::awaitObject(std::vector<SsSegment>& segments)
{
    if ((segment.volume || !way->blocks.empty()) && part.output().keepsPieces()) {
        way->blocks.push_back({{nullptr}});
        way->blocks.back().endsClip = true;
        if (const SsRc rc = begin(way->blocks.back())) return rc;
    }
    if (way->blocks.empty()) return endObject(segments);
    std::vector<SsSegment>*& ended = way->blocks.back().ended;
    if (!ended) ended = &segments; // else the last block ends the previous object, and this one has no data
    return ssOk;
}

SsRc AsOutput::end()
{
    while (!way->blocks.empty())
        if (const SsRc rc = settle()) return rc;
    isFinished = *isWanted = true;
    return ssOk;
}

bool AsOutput::goesOn(std::int32_t nextPool, std::uint64_t size) const
{
    if (nextPool != pool || size + onItsWay() > part.roomLeft()) return false;
    const SequentialVolume& row = part.current().row;
    return row.pool == pool && asFitsCluster(txn, row);
}

// After the commit, deletes the segment's clip, if it has one. Positions on other devices begin with a zero byte.
static SsRc forgetLater(TmTxnDesc* txn, const SequentialSegment& segment)
{
    if (segment.position.empty() || segment.position.front() == '\0') return ssOk;
    SequentialVolume row{segment.volume};
    if (const SsRc rc = ssFetch(txn, sequentialVolumes, row, ssSegmentMoved)) return rc;
    const DevClassPointer devClass = pvrFindDevClass(row.classId);
    const PvrTypeRow* const type = devClass ? pvrTypeOf(*devClass) : nullptr;
    if (!type || !type->forget) return ssOk;
    ssGetTxnDesc(txn)->atEnd([devClass, volume = segment.volume, position = segment.position](bool aborts) {
        if (!aborts) forgetClip(devClass, volume, position);
    });
    return ssOk;
}

SsRc asDeallocSeg(TmTxnDesc* txn, const SsSegment& given)
{
    AsTxn* const whole = asGetTxn(txn);
    if (!whole) return ssNoMemory;
    SequentialSegment segment{given.volume, given.start, given.offset};
    if (const SsRc rc = ssFetch(txn, sequentialSegments, segment, ssNoSegment)) return rc;
    if (const SsRc rc = ssRemove(txn, sequentialSegments, segment)) return rc;
    whole->noteFreed(segment.volume, segment.size);
    return forgetLater(txn, segment);
}

SsRc asChangeVolLogOcc(TmTxnDesc* txn, std::uint32_t volume, std::int64_t bytes)
{
    if (bytes == 0) return ssOk;
    AsTxn* const whole = asGetTxn(txn);
    if (!whole) return ssNoMemory;
    whole->noteWanted(volume, bytes);
    return ssOk;
}
