// Storing on disk volumes. Blocks are reserved for the announced size, and allocated frame by frame.
#include <algorithm>
#include <array>
#include <set>

#include "kernel/options.h"
#include "messages/storage.h"
#include "platform/memory.h"
#include "storage/disk/ds_private.h"
#include "storage/spcpool.h"

// Stores data on the volumes of a pool. dsStore reserves blocks and gives the caller a DsOutput;
// for each frame the caller fills the memory from buffer and passes it to write, which allocates
// blocks, stamps the frame and hands it to the DsTxn that the stores of a transaction share. DsTxn
// gathers frames into runs and writes them in the background, so a failure shows up in a later
// write or in prepare, which also waits until the data is on disk. finish records the last
// segment, and the destructor of DsOutput returns what is left of the reservation.
static constexpr std::uint32_t blocksOfFrame = ssLargestFrame / blkPageSize,
                               bytesOfFrame = ssLargestFrame - ssBlockHeader;
static constexpr std::uint32_t largeRequest = 5120, busyBlocks = 20'480;

// Joins a block to the last range if it follows directly. Blocks 8, 9, 10 and 20 added to the
// range 5 with count 3 give 5 with count 6 and 20 with count 1.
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
    void beginForce() override;
    bool prepare() override;
    void stop() override; // after this call other transactions may get the blocks
    std::byte* buffer();  // for one frame
    bool write(const DsVolumePointer& volume, const std::vector<std::uint32_t>& blocks, std::byte* frame);
    std::uint32_t shredCount = 0; // the highest of all pools that the transaction writes to

    std::uint32_t replenished = 0; // how often blocks were reserved for data that was not announced
    std::uint64_t extraBlocks = 0; // the number of these blocks

private:
    // Frames that are written together.
    struct Run {
        std::vector<SsBuffer> frames{};
        MemPiece whole{};                   // used in place of `frames` by the longest runs
        std::size_t length = 0, filled = 0; // capacity and number of frames
        DsTransfer next{};                  // not yet started
        DsTransfers* by = nullptr;
        std::vector<std::pair<DsVolumePointer, std::uint64_t>> begun{};
    };
    void beginRun();
    void send(Run& run);
    bool isWritten(Run& run);
    bool isForced();
    bool record(const DsVolumePointer& volume, const std::vector<std::uint32_t>& blocks);

    std::vector<DsVolumePointer> written;
    // One more than the number of `transfers`, so that a run can be filled while the others are
    // being written.
    std::array<Run, dsAtOnce + 1> runs;
    std::size_t turn = 0, runCount = 0, frameCount = 0;
    bool hasFailed = false;
    std::vector<DsPlace> unfinished; // must be shredded if the transaction aborts
    std::set<DsRegion> regions;      // the regions of `unfinished`
    DsTransfers transfers[dsAtOnce];
    SsBackground forcing;
    std::size_t framesForced = 0; // frameCount when `forcing` began
};

class DsOutput final : public SsOutput
{
public:
    DsOutput(TmTxnDesc* txn, DsTxn& part, std::int32_t pool) : txn(txn), part(part), pool(pool) {}
    ~DsOutput() override;
    SsRc reserve(std::uint32_t wanted);
    bool leaves(std::uint64_t blocks) const;
    SsRc expect(std::uint64_t bytes) override;
    std::byte* buffer() override { return part.buffer(); }
    SsRc write(std::span<std::byte> block) override;
    SsRc finish(std::vector<SsSegment>& segments) override;

private:
    struct Use {
        DsVolumePointer volume;
        BvHandle* map;
        std::uint32_t left; // reserved and not yet used
    };
    SsRc reserveOn(const DsVolumePointer& volume, bool takesBusy, std::uint32_t& wanted);
    SsRc reserveFree(std::uint32_t& wanted);
    SsRc makeRoom(std::uint32_t needed);
    SsRc endSegment();

    TmTxnDesc* const txn;
    DsTxn& part;
    const std::int32_t pool;
    std::vector<Use> uses; // data is written to the first one

    std::vector<BvRange> ranges; // of the segment that is being written
    std::uint64_t size = 0;
    std::vector<SsSegment> done;
    std::vector<std::uint32_t> blocks; // of the last frame
};
} // namespace

// ---- The transaction -----------------------------------------------------------------------------------------------

void DsTxn::send(Run& run)
{
    if (run.next.pages.empty()) return;
    const DsVolumePointer volume = run.next.volume;
    run.begun.emplace_back(volume, run.by->begin(std::exchange(run.next, {})));
}

bool DsTxn::isWritten(Run& run)
{
    bool isWhole = true;
    // The loop goes on after a failure, so that afterwards no transfer uses the memory of the run
    // and each failing volume is stopped. Emptying `begun` prepares the run for its next use.
    for (const auto& [volume, transfer] : std::exchange(run.begun, {})) {
        if (run.by->await(transfer) == 0) continue;
        dsStopWriting(volume);
        isWhole = false;
    }
    return isWhole;
}

void DsTxn::stop()
{
    // Frames that were not sent are dropped; earlier runs were sent when they became full. The
    // transfers must end before the overwriting, or a late one could put the data back.
    runs[turn].next = {};
    for (DsTransfers& some : transfers) some.awaitAll();
    forcing.awaitAll();
    (void)dsOverwrite(std::exchange(unfinished, {}), shredCount);
}

bool DsTxn::record(const DsVolumePointer& volume, const std::vector<std::uint32_t>& blocks)
{
    for (const std::uint32_t block : blocks) {
        const DsRegion region{volume->id, block / dsBlocksOfRegion};
        // A region that dsEnterRegion refuses also stays in `regions`: its writer has been
        // counted, and the destructor takes it back with dsLeaveRegion.
        if (regions.insert(region).second && dsEnterRegion(region) != ssOk) return false;
    }
    if (unfinished.empty() || unfinished.back().volume != volume) unfinished.push_back({volume});
    append(unfinished.back().ranges, blocks);
    return true;
}

// The run is as long as all earlier ones together, up to a limit: small stores need little memory.
void DsTxn::beginRun()
{
    static constexpr std::size_t longest = 8;
    turn = (turn + 1) % runs.size();
    Run& run = runs[turn];
    // The last transfers of this run may still use its memory, so they are awaited before it is
    // filled again.
    if (!isWritten(run)) hasFailed = true;
    // With 0, 1, 2, 4 and 8 frames written before, the runs get 1, 1, 2, 4 and 8 frames; after
    // that they stay at 8.
    run.length = std::clamp<std::size_t>(frameCount, 1, longest);
    if (run.length == longest && !run.whole) run.whole = memTake(longest * ssLargestFrame);
    run.filled = 0;
    run.by = &transfers[runCount++ % dsAtOnce];
}

std::byte* DsTxn::buffer()
{
    // Only write advances `filled`, so a second call without a write in between returns the same
    // memory. Both numbers are 0 at first, which begins the first run.
    if (runs[turn].filled == runs[turn].length) beginRun();
    Run& run = runs[turn];
    if (run.whole) return reinterpret_cast<std::byte*>(run.whole.get()) + run.filled * ssLargestFrame;
    if (run.filled == run.frames.size()) run.frames.emplace_back();
    return run.frames[run.filled].bytes.get();
}

// Adds a frame to the data to be written. If the transfer fails, a later call or the commit reports it.
bool DsTxn::write(const DsVolumePointer& volume, const std::vector<std::uint32_t>& blocks, std::byte* frame)
{
    if (std::find(written.begin(), written.end(), volume) == written.end()) written.push_back(volume);
    // Comes before the frame is queued: after a kill, the recorded regions must cover whatever has
    // reached the disk.
    if (shredCount && options.shredUnfinishedStores && !record(volume, blocks)) return false;
    Run& run = runs[turn];
    if (run.next.volume != volume) {
        // A transfer goes to one volume. What the run has gathered for the previous one is sent,
        // and the run goes on with a further transfer.
        send(run);
        run.next = {volume, BlkOperation::write};
    }
    run.next.add(blocks, frame);
    frameCount++;
    if (++run.filled == run.length) send(run);
    return !hasFailed;
}

static void tellExtra(std::uint64_t blocks)
{
    static constexpr std::uint64_t blocksOfMegabyte = (1 << 20) / blkPageSize;
    const std::uint32_t session = pkGetThreadContext().session;
    if (session) outMsgf(SS_DS_EXTRA_RESERVE, session, std::to_string(blocks / blocksOfMegabyte));
}

void DsTxn::beginForce()
{
    if (frameCount == framesForced) return;
    for (Run& run : runs) send(run);
    std::array<std::uint64_t, dsAtOnce> last{};
    // Only the transfers begun so far are waited for; framesForced tells isForced whether frames
    // came later.
    for (std::size_t i = 0; i < dsAtOnce; i++) last[i] = transfers[i].last();
    framesForced = frameCount;
    (void)forcing.begin([this, last, volumes = written] {
        int error = 0;
        for (std::size_t i = 0; i < dsAtOnce; i++) (void)transfers[i].await(last[i]);
        for (const DsVolumePointer& volume : volumes)
            if (!error) error = blkDiskSync(volume->direct);
        return error;
    });
}

// A force counts only if no frame was added since. Begun at 40 frames and with 43 in prepare, it
// is not enough, and prepare syncs the volumes itself.
bool DsTxn::isForced() { return forcing.last() && forcing.await(forcing.last()) == 0 && framesForced == frameCount; }

bool DsTxn::prepare()
{
    static constexpr std::uint32_t fewTimes = 20;
    // The runs are all sent before the first is awaited, so that they can be written side by side.
    for (Run& run : runs) send(run);
    for (Run& run : runs)
        if (!isWritten(run)) hasFailed = true;
    if (hasFailed) return false;
    if (replenished > fewTimes) tellExtra(extraBlocks);
    replenished = 0;
    if (isForced()) return true;
    for (const DsVolumePointer& volume : written) {
        const int error = blkDiskSync(volume->direct);
        if (error == 0) continue;
        outDiagf(HERE, "Error %d when data had to be on the disk of volume %s.", error, volume->name.c_str());
        dsStopWriting(volume);
        return false;
    }
    return true;
}

SsRc dsStore(TmTxnDesc* txn, std::int32_t pool, std::uint64_t size, const SsWish& wish,
             std::unique_ptr<SsOutput>& output)
{
    SsTxn* const part = ssGetTxnDesc(txn);
    if (!part) return ssNoMemory;
    if (!part->disk) part->disk = std::make_unique<DsTxn>();
    // Adds a frame even to an exact multiple: 0 bytes need one frame, and bytesOfFrame bytes need
    // two.
    const auto blocksFor = [](std::uint64_t bytes) { return (bytes / bytesOfFrame + 1) * blocksOfFrame; };
    const std::uint64_t blocks = blocksFor(size), together = std::max(blocks, blocksFor(wish.together));
    if (together > INT32_MAX) return blocks > INT32_MAX ? ssTooLarge : ssNoSpace;
    StoragePool row;
    if (const SsRc rc = ssFindPool(txn, pool, row)) return rc;
    auto& disk = static_cast<DsTxn&>(*part->disk);
    disk.shredCount = std::max(disk.shredCount, row.shredCount);
    auto made = std::make_unique<DsOutput>(txn, disk, pool);
    if (const SsRc rc = made->reserve(static_cast<std::uint32_t>(together))) return rc;
    if (together > blocks && !made->leaves(together)) {
        // Gives the larger reservation back before the smaller one is made, so that the two do not
        // compete for blocks.
        made.reset();
        made = std::make_unique<DsOutput>(txn, disk, pool);
        if (const SsRc rc = made->reserve(static_cast<std::uint32_t>(blocks))) return rc;
    }
    output = std::move(made);
    return ssOk;
}

// ---- Space ---------------------------------------------------------------------------------------------------------

DsOutput::~DsOutput()
{
    for (const Use& use : uses) bvUnreserve(*use.map);
}

// Whether the volumes have at least `blocks` free blocks left for other transactions.
bool DsOutput::leaves(std::uint64_t blocks) const
{
    std::uint64_t free = 0;
    for (const Use& use : uses) {
        const BvStatus status = bvGetStatus(*use.map);
        free += status.capacity - status.allocated - status.reserved;
    }
    return free >= blocks;
}

// Reserves blocks on the volume, and subtracts from `wanted` the blocks that whole frames can fill.
SsRc DsOutput::reserveOn(const DsVolumePointer& volume, bool takesBusy, std::uint32_t& wanted)
{
    const auto isThis = [&](const Use& use) { return use.volume->id == volume->id; };
    const auto used = std::find_if(uses.begin(), uses.end(), isThis);
    const std::uint32_t has = used == uses.end() ? 0 : used->left;
    BvHandle* map = nullptr;
    if (const SsRc rc = dsMapRc(HERE, bvOpen(txn, dsBitVectorName(volume->id), map), volume->id)) return rc;
    if (!takesBusy && wanted > largeRequest && bvGetStatus(*map).reserved > busyBlocks) return ssOk;
    std::uint32_t granted = 0;
    // A reservation is stated as a total, so what the store already has here is asked for again
    // along with the rest.
    if (const SsRc rc = dsMapRc(HERE, bvReserve(*map, has + wanted, granted), volume->id)) return rc;
    if (granted <= has) return ssOk;
    if (used == uses.end())
        uses.push_back({volume, map, granted});
    else
        used->left = granted;
    // Only whole frames count, because a frame cannot be split between volumes. With 64 blocks to
    // a frame, going from 70 to 200 blocks gives 3 - 1 = 2 frames, or 128 blocks. Going from 63 to
    // 64 for one wanted block gives a whole frame, and std::min then keeps `wanted` from passing
    // below zero.
    const std::uint32_t frames = granted / blocksOfFrame - has / blocksOfFrame;
    wanted -= std::min(wanted, frames * blocksOfFrame);
    return ssOk;
}

// Reserves free blocks on volumes of the pool, first on the one in use: data that lies on several disks is lost with
// any of them. Large requests then try volumes with few reserved blocks before the others.
SsRc DsOutput::reserveFree(std::uint32_t& wanted)
{
    std::vector<DsVolumePointer> volumes = dsHoldWritable(pool);
    const std::uint32_t inUse = uses.empty() ? 0 : uses.back().volume->id;
    std::stable_partition(volumes.begin(), volumes.end(), [=](const auto& volume) { return volume->id == inUse; });
    for (const bool takesBusy : {false, true})
        for (const DsVolumePointer& volume : volumes) {
            if (wanted == 0) return ssOk;
            if (const SsRc rc = reserveOn(volume, takesBusy || volume->id == inUse, wanted)) return rc;
        }
    // Blocks found so far stay reserved in `uses`, and `wanted` tells the caller how many are
    // still lacking.
    return wanted ? ssNoSpace : ssOk;
}

SsRc DsOutput::reserve(std::uint32_t wanted)
{
    for (;;) {
        const SsRc rc = reserveFree(wanted);
        if (rc != ssNoSpace || !ssFreeCachedSpace || !ssFreeCachedSpace(pool, std::uint64_t{wanted} * blkPageSize))
            return rc;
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

// The more unannounced data comes, the more blocks are reserved at once.
SsRc DsOutput::makeRoom(std::uint32_t needed)
{
    const auto hasRoom = [needed](const Use& use) { return use.left >= needed; };
    if (std::none_of(uses.begin(), uses.end(), hasRoom)) {
        static constexpr std::uint32_t amounts[] = {64, 640, 6400, 64'000, 640'000};
        // The first five calls ask for 64 blocks each, the next five for 640, and those from the
        // 21st on for 640,000. The count belongs to the transaction, so many small stores raise it
        // together.
        const std::uint32_t amount = amounts[std::min(part.replenished++ / 5, 4U)];
        std::uint32_t wanted = amount;
        SsRc rc = reserveFree(wanted);
        part.extraBlocks += amount - wanted;
        // A part of the amount is enough to go on: `wanted` falls only when at least one whole
        // frame was gained.
        if (rc == ssNoSpace && wanted < amount) rc = ssOk;
        // With nothing free at all, the smallest amount is tried again, now also by freeing cached
        // space, and between attempts the store waits for a volume.
        while (rc == ssNoSpace && (rc = reserve(amounts[0])) == ssNoSpace)
            if (const SsRc none = spcStgAwaitVolume(txn, pool, 0)) return none;
        if (rc) return rc;
    }
    // A segment lies on one volume, so it is ended before that volume is given up. The loop stops
    // because some volume has room by now.
    for (; !hasRoom(uses.front()); uses.erase(uses.begin())) {
        if (const SsRc rc = endSegment()) return rc;
        bvUnreserve(*uses.front().map);
    }
    return ssOk;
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
    // The stamp is part of the frame and must be in place before part.write, which can start the
    // transfer.
    pvrPutBlock(block.data(), {use.volume->id, blocks.front(), frameBytes});
    size += frameBytes;
    return part.write(use.volume, blocks, block.data()) ? ssOk : ssWriteFailed;
}

SsRc DsOutput::endSegment()
{
    // A store without data yields no segment.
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
    // Each change of volume has already ended a segment; this adds the last one. On a failure
    // `segments` is left as it was.
    if (const SsRc rc = endSegment()) return rc;
    segments = std::move(done);
    return ssOk;
}
