// Storing on disk volumes. Blocks are reserved for what is announced, taken frame by frame, and given back when nothing
// comes for them. A frame never lies on two volumes. What a transaction has written is on the disks before it commits.
#include <algorithm>
#include <set>

#include "kernel/options.h"
#include "messages/storage.h"
#include "storage/disk/ds_private.h"

static constexpr std::uint32_t blocksOfFrame = ssLargestFrame / blkPageSize,
                               bytesOfFrame = ssLargestFrame - ssBlockHeader;
static constexpr std::uint32_t largeRequest = 5120, busyBlocks = 20'480;

static void append(std::vector<BvRange>& ranges, const std::vector<std::uint32_t>& blocks)
{
    for (const std::uint32_t block : blocks)
        if (!ranges.empty() && ranges.back().start + ranges.back().count == block)
            ranges.back().count++;
        else
            ranges.push_back({block, 1});
}

namespace
{
struct DsTxn final : SsStrategyTxn {
    ~DsTxn() override
    {
        for (const DsRegion& region : regions) dsLeaveRegion(region);
    }
    bool prepare() override;
    void stop() override; // its blocks may be somebody else's a moment later
    std::byte* buffer();
    bool write(const DsVolumePointer& volume, const std::vector<std::uint32_t>& blocks);
    std::uint32_t shredCount = 0; // of the pools to which it writes, the highest one

private:
    struct Frame {
        SsBuffer buffer{};
        DsTransfers* by = nullptr;
        std::uint64_t transfer = 0; // the last one from there
        DsVolumePointer volume{};
    };
    bool isWritten(Frame& frame);
    bool record(const DsVolumePointer& volume, const std::vector<std::uint32_t>& blocks);

    std::vector<DsVolumePointer> written; // held until the transaction ends
    std::vector<Frame> frames;            // used in turns
    std::size_t turn = 0;
    bool hasFailed = false;
    std::vector<DsPlace> unfinished; // what is to be shredded if the transaction aborts
    std::set<DsRegion> regions;      // where that is
    DsTransfers transfers[dsAtOnce];
};

class DsOutput final : public SsOutput
{
public:
    DsOutput(tmTxnDesc* txn, DsTxn& part, std::int32_t pool) : txn(txn), part(part), pool(pool) {}
    ~DsOutput() override;
    SsRc reserve(std::uint32_t wanted);
    SsRc expect(std::uint64_t bytes) override;
    std::byte* buffer() override { return part.buffer(); }
    SsRc write(std::span<std::byte> block) override;
    SsRc finish(std::vector<SsSegment>& segments) override;

private:
    struct Use { // of a volume
        DsVolumePointer volume;
        bvHandle* map;
        std::uint32_t left; // blocks reserved there
    };
    SsRc reserveOn(const DsVolumePointer& volume, bool takesBusy, std::uint32_t& wanted);
    SsRc reserveFree(std::uint32_t& wanted);
    SsRc makeRoom(std::uint32_t blocks);
    SsRc endSegment();

    tmTxnDesc* const txn;
    DsTxn& part;
    const std::int32_t pool;
    std::vector<Use> uses; // the first one takes the data
    std::uint32_t replenished = 0;

    std::vector<BvRange> ranges; // of the segment that is being written
    std::uint64_t size = 0;
    std::vector<SsSegment> done;
    std::vector<std::uint32_t> blocks; // of the last frame
};
} // namespace

// ---- The transaction -----------------------------------------------------------------------------------------------

bool DsTxn::isWritten(Frame& frame)
{
    if (!frame.volume) return true;
    const DsVolumePointer volume = std::exchange(frame.volume, nullptr);
    if (frame.by->await(frame.transfer) == 0) return true;
    dsStopWriting(volume);
    return false;
}

void DsTxn::stop()
{
    for (DsTransfers& some : transfers) some.awaitAll();
    (void)dsOverwrite(std::exchange(unfinished, {}), shredCount);
}

bool DsTxn::record(const DsVolumePointer& volume, const std::vector<std::uint32_t>& blocks)
{
    for (const std::uint32_t block : blocks) {
        const DsRegion region{volume->id, block / dsBlocksOfRegion};
        if (regions.insert(region).second && dsEnterRegion(region)) return false;
    }
    if (unfinished.empty() || unfinished.back().volume != volume) unfinished.push_back({volume});
    append(unfinished.back().ranges, blocks);
    return true;
}

std::byte* DsTxn::buffer()
{
    if (turn == frames.size() && turn < dsFramesAtOnce) frames.emplace_back();
    if (turn == frames.size()) turn = 0;
    if (!isWritten(frames[turn])) hasFailed = true;
    return frames[turn].buffer.bytes.get();
}

// What fails is told at a later call, or at the end.
bool DsTxn::write(const DsVolumePointer& volume, const std::vector<std::uint32_t>& blocks)
{
    if (std::find(written.begin(), written.end(), volume) == written.end()) written.push_back(volume);
    if (shredCount && options.shredUnfinishedStores && !record(volume, blocks)) return false;
    Frame& frame = frames[turn++];
    frame.volume = volume;
    frame.by = &transfers[turn % dsAtOnce];
    frame.transfer = frame.by->begin({volume, BlkOperation::write, blocks, frame.buffer.bytes.get()});
    return !hasFailed;
}

bool DsTxn::prepare()
{
    for (Frame& frame : frames)
        if (!isWritten(frame)) hasFailed = true;
    if (hasFailed) return false;
    for (const DsVolumePointer& volume : written) {
        const int error = blkDiskSync(volume->direct);
        if (error == 0) continue;
        outDiagf(HERE, "Error %d when data had to be on the disk of volume %s.", error, volume->name.c_str());
        dsStopWriting(volume);
        return false;
    }
    return true;
}

SsRc dsStore(tmTxnDesc* txn, std::int32_t pool, std::uint64_t size, std::unique_ptr<SsOutput>& output)
{
    SsTxn* const part = ssGetTxnDesc(txn);
    if (!part) return ssNoMemory;
    if (!part->disk) part->disk = std::make_unique<DsTxn>();
    const std::uint64_t blocks = (size / bytesOfFrame + 1) * blocksOfFrame;
    if (blocks > INT32_MAX) return ssTooLarge;
    StoragePool row{ssPoolName(txn, pool)};
    if (const SsRc rc = ssFindPool(txn, row)) return rc;
    auto& disk = static_cast<DsTxn&>(*part->disk);
    disk.shredCount = std::max(disk.shredCount, row.shredCount);
    auto made = std::make_unique<DsOutput>(txn, disk, pool);
    if (const SsRc rc = made->reserve(static_cast<std::uint32_t>(blocks))) return rc;
    output = std::move(made);
    return ssOk;
}

// ---- Space ---------------------------------------------------------------------------------------------------------

DsOutput::~DsOutput()
{
    for (const Use& use : uses) bvUnreserve(*use.map);
}

// What it has there already is extended.
SsRc DsOutput::reserveOn(const DsVolumePointer& volume, bool takesBusy, std::uint32_t& wanted)
{
    const auto isThis = [&](const Use& use) { return use.volume->id == volume->id; };
    const auto used = std::find_if(uses.begin(), uses.end(), isThis);
    const std::uint32_t has = used == uses.end() ? 0 : used->left;
    bvHandle* map = nullptr;
    if (const SsRc rc = dsMapRc(HERE, bvOpen(txn, dsBitVectorName(volume->id), map), volume->id)) return rc;
    if (!takesBusy && wanted > largeRequest && bvGetStatus(*map).reserved > busyBlocks) return ssOk;
    std::uint32_t granted = 0;
    if (const SsRc rc = dsMapRc(HERE, bvReserve(*map, has + wanted, granted), volume->id)) return rc;
    if (granted <= has) return ssOk;
    if (used == uses.end())
        uses.push_back({volume, map, granted});
    else
        used->left = granted;
    const std::uint32_t frames = granted / blocksOfFrame - has / blocksOfFrame;
    wanted -= std::min(wanted, frames * blocksOfFrame);
    return ssOk;
}

// Large objects go to volumes where little is being written, when there are such.
SsRc DsOutput::reserveFree(std::uint32_t& wanted)
{
    const std::vector<DsVolumePointer> volumes = dsHoldWritable(pool);
    for (const bool takesBusy : {false, true})
        for (const DsVolumePointer& volume : volumes) {
            if (wanted == 0) return ssOk;
            if (const SsRc rc = reserveOn(volume, takesBusy, wanted)) return rc;
        }
    return wanted ? ssNoSpace : ssOk;
}

SsRc DsOutput::reserve(std::uint32_t wanted)
{
    for (;;) {
        const SsRc rc = reserveFree(wanted);
        if (rc != ssNoSpace || !ssGiveWay || !ssGiveWay(pool, std::uint64_t{wanted} * blkPageSize)) return rc;
    }
}

SsRc DsOutput::expect(std::uint64_t bytes)
{
    const std::uint64_t blocks = (bytes + bytesOfFrame - 1) / bytesOfFrame * blocksOfFrame;
    if (blocks > INT32_MAX) return ssNoSpace;
    std::uint64_t left = 0;
    for (const Use& use : uses) left += use.left / blocksOfFrame * blocksOfFrame;
    return left < blocks ? reserve(static_cast<std::uint32_t>(blocks - left)) : ssOk;
}

// More came than was announced: the more often, the more is reserved for the next time.
SsRc DsOutput::makeRoom(std::uint32_t needed)
{
    while (!uses.empty() && uses.front().left < needed) {
        if (const SsRc rc = endSegment()) return rc;
        bvUnreserve(*uses.front().map);
        uses.erase(uses.begin());
    }
    if (!uses.empty()) return ssOk;
    static constexpr std::uint32_t amounts[] = {64, 640, 6400, 64'000, 640'000};
    for (std::uint32_t step = std::min(replenished++ / 5, 4U) + 1; step-- > 0;) {
        std::uint32_t wanted = amounts[step];
        const SsRc rc = reserveFree(wanted);
        if (rc != ssNoSpace || !uses.empty()) return rc == ssNoSpace ? ssOk : rc;
    }
    return reserve(amounts[0]);
}

// ---- Writing -------------------------------------------------------------------------------------------------------

SsRc DsOutput::write(std::span<std::byte> block)
{
    const auto needed = static_cast<std::uint32_t>((block.size() + blkPageSize - 1) / blkPageSize);
    if (const SsRc rc = makeRoom(needed)) return rc;
    Use& use = uses.front();
    if (const SsRc rc = dsMapRc(HERE, bvAlloc(*use.map, needed, blocks), use.volume->id)) return rc;
    use.left -= needed;
    append(ranges, blocks);
    const auto frameBytes = static_cast<std::uint32_t>(block.size() - ssBlockHeader);
    pvrPutBlock(block.data(), {use.volume->id, blocks.front(), frameBytes});
    size += frameBytes;
    return part.write(use.volume, blocks) ? ssOk : ssWriteFailed;
}

SsRc DsOutput::endSegment()
{
    if (ranges.empty()) return ssOk;
    const std::uint32_t volume = uses.front().volume->id, start = ranges.front().start;
    const DiskSegment row{volume, start, 0, 0, 0, size, ssGetFrameSize(SsFormat::blocks256K)};
    if (const SsRc rc = dsInsertSegment(txn, row, ranges)) return rc;
    done.push_back({pool, volume, start, 0, size});
    ranges.clear();
    size = 0;
    return ssOk;
}

SsRc DsOutput::finish(std::vector<SsSegment>& segments)
{
    if (const SsRc rc = endSegment()) return rc;
    segments = std::move(done);
    return ssOk;
}
