// Storing on disk volumes. Blocks are reserved for what is announced, taken frame by frame, and given back when nothing
// comes for them. A frame never lies on two volumes. What a transaction has written is on the disks before it commits.
#include <algorithm>

#include "kernel/bytes.h"
#include "messages/storage.h"
#include "storage/disk/ds_private.h"

static constexpr std::uint32_t blocksOfFrame = ssLargestFrame / blkPageSize;
static constexpr std::uint32_t largeRequest = 5120, busyBlocks = 20'480;

namespace
{
struct DsTxn final : SsStrategyTxn {
    bool prepare() override;
    void noteWritten(const DsVolumePointer& volume)
    {
        if (std::find(written.begin(), written.end(), volume) == written.end()) written.push_back(volume);
    }

    std::vector<DsVolumePointer> written; // held until the transaction ends
};

class DsOutput final : public SsOutput
{
public:
    DsOutput(tmTxnDesc* txn, DsTxn& part, std::int32_t pool) : txn(txn), part(part), pool(pool) {}
    ~DsOutput() override;
    SsRc reserve(std::uint32_t blocks);
    SsRc write(std::span<std::byte> block) override;
    SsRc finish(std::vector<SsSegment>& segments) override;

private:
    struct Use { // of a volume
        DsVolumePointer volume;
        bvHandle* map;
        std::uint32_t left; // blocks reserved there
    };
    SsRc reserveOn(const DsVolumePointer& volume, bool takesBusy, std::uint32_t& wanted);
    SsRc makeRoom(std::uint32_t blocks);
    SsRc endSegment();
    SsRc transfer(std::byte* data);
    void record();

    tmTxnDesc* const txn;
    DsTxn& part;
    const std::int32_t pool;
    std::vector<Use> uses; // the first one takes the data
    std::uint32_t replenished = 0;

    std::vector<BvRange> ranges; // of the segment that is being written
    std::uint64_t size = 0;
    std::vector<SsSegment> done;
    std::vector<std::uint32_t> blocks; // of the last frame
    std::vector<blkDiskElement> elements;
};
} // namespace

// ---- The transaction -----------------------------------------------------------------------------------------------

bool DsTxn::prepare()
{
    for (const DsVolumePointer& volume : written) {
        const int error = blkDiskSync(volume->disk);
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
    const std::uint64_t blocks = (size / ssLargestFrame + 1) * blocksOfFrame;
    if (blocks > INT32_MAX) return ssTooLarge;
    auto made = std::make_unique<DsOutput>(txn, static_cast<DsTxn&>(*part->disk), pool);
    if (const SsRc rc = made->reserve(static_cast<std::uint32_t>(blocks))) return rc;
    output = std::move(made);
    return ssOk;
}

// ---- Space ---------------------------------------------------------------------------------------------------------

DsOutput::~DsOutput()
{
    for (const Use& use : uses) bvUnreserve(*use.map);
}

SsRc DsOutput::reserveOn(const DsVolumePointer& volume, bool takesBusy, std::uint32_t& wanted)
{
    const auto isUsed = [&](const Use& use) { return use.volume->id == volume->id; };
    if (std::any_of(uses.begin(), uses.end(), isUsed)) return ssOk;
    bvHandle* map = nullptr;
    if (const SsRc rc = dsMapRc(HERE, bvOpen(txn, dsBitVectorName(volume->id), map), volume->id)) return rc;
    if (!takesBusy && wanted > largeRequest && bvGetStatus(*map).reserved > busyBlocks) return ssOk;
    std::uint32_t granted = 0;
    if (const SsRc rc = dsMapRc(HERE, bvReserve(*map, wanted, granted), volume->id)) return rc;
    if (granted == 0) return ssOk;
    uses.push_back({volume, map, granted});
    wanted -= std::min(wanted, granted / blocksOfFrame * blocksOfFrame);
    return ssOk;
}

// Large objects go to volumes where little is being written, when there are such.
SsRc DsOutput::reserve(std::uint32_t wanted)
{
    const std::vector<DsVolumePointer> volumes = dsHoldWritable(pool);
    for (const bool takesBusy : {false, true})
        for (const DsVolumePointer& volume : volumes) {
            if (wanted == 0) return ssOk;
            if (const SsRc rc = reserveOn(volume, takesBusy, wanted)) return rc;
        }
    return wanted ? ssNoSpace : ssOk;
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
    for (std::uint32_t step = std::min(replenished++ / 5, 4U) + 1; step-- > 0;)
        if (const SsRc rc = reserve(amounts[step]); rc != ssNoSpace || !uses.empty())
            return rc == ssNoSpace ? ssOk : rc;
    return ssNoSpace;
}

// ---- Writing -------------------------------------------------------------------------------------------------------

void DsOutput::record()
{
    for (const std::uint32_t block : blocks)
        if (!ranges.empty() && ranges.back().start + ranges.back().count == block)
            ranges.back().count++;
        else
            ranges.push_back({block, 1});
}

SsRc DsOutput::transfer(std::byte* data)
{
    elements.clear();
    for (const std::uint32_t block : blocks) {
        elements.push_back({block + std::uint64_t{1}, data});
        data += blkPageSize;
    }
    const DsVolumePointer& volume = uses.front().volume;
    part.noteWritten(volume);
    const int error = blkDiskIo(volume->disk, BlkOperation::write, elements);
    if (error == 0) return ssOk;
    outDiagf(HERE, "Error %d writing %zu blocks to volume %s from block %u on.", error, blocks.size(),
             volume->name.c_str(), blocks.front());
    dsStopWriting(volume);
    return ssWriteFailed;
}

SsRc DsOutput::write(std::span<std::byte> block)
{
    const auto needed = static_cast<std::uint32_t>((block.size() + blkPageSize - 1) / blkPageSize);
    if (const SsRc rc = makeRoom(needed)) return rc;
    Use& use = uses.front();
    if (const SsRc rc = dsMapRc(HERE, bvAlloc(*use.map, needed, blocks), use.volume->id)) return rc;
    use.left -= needed;
    record();
    const std::size_t frameBytes = block.size() - ssBlockHeader;
    putBe32(&block[0], dsBlockMark);
    putBe32(&block[4], dsBlockVersion);
    putBe32(&block[8], use.volume->id);
    putBe32(&block[12], blocks.front());
    putBe32(&block[16], static_cast<std::uint32_t>(frameBytes));
    size += frameBytes;
    return transfer(block.data());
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
