// Start, end, size and figures of the buffer pool. The pool can be larger than configured: after it was made smaller,
// and when all frames were in use at once.
#include <algorithm>
#include <bit>
#include <cstdlib>
#include <new>

#include "db/buf_private.h"
#include "kernel/options.h"
#include "messages/db.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "output/trace.h"
#include "platform/memory.h"

// Keeps the pool's frames as one numbered sequence that grows and shrinks only at its end. `size`
// is the wanted number of frames and `count` the existing one; while `count` is larger, the
// surplus waits until its frames can be claimed. Growing adds the frames first and then raises
// `size`, whereas shrinking lowers `size` first and takes the frames away afterwards, in
// bufGiveFramesBack(). These changes run under sizeMutex. The displays read the atomics without
// it, so their figures can be from slightly different moments.
static constexpr std::uint32_t pageKB = lvmPageSize / 1024;

// ---- Memory --------------------------------------------------------------------------------------------------------

BufTable::BufTable(std::uint32_t frames)
    : size(std::max(1024u, std::bit_ceil(2 * frames))), buckets(new std::atomic<BufDesc*>[size]())
{
}

// Matches the std::aligned_alloc in makeBlock(); `delete` would not.
void FreeMemory::operator()(std::byte* memory) const { std::free(memory); }

// Latches the new descriptors so that addFrame() can hand one out latched without acquiring it.
// bufClaim() restores this state when a frame is removed.
BufBlock::BufBlock() NO_THREAD_SAFETY_ANALYSIS
{
    for (std::uint32_t i = 0; i < frameCount; i++) descs[i].latch.acquire();
}

static std::uint64_t availableFrames() { return memAvailable() / lvmPageSize; }
// Rounds down per log page: if a page has 4096 bytes, 4096 / 4 / 40 gives 25 frames for each page
// of the log.
static std::uint32_t mostFrames() { return lvmGetAllocatedPages(lvLog) * (lvmPageSize / 4 / bufBytesInLog); }

// ---- Frames --------------------------------------------------------------------------------------------------------

static bool makeBlock(std::unique_ptr<BufBlock>& block)
{
    // std::aligned_alloc wants a size that is a multiple of the alignment; 8192 frames fulfil this
    // for page sizes that are multiples of 256 bytes.
    static constexpr std::size_t largePage = 1 << 21, size = BufBlock::frameCount * lvmPageSize;
    // A block that lost its memory keeps its latched descriptors, so just the memory is allocated
    // again.
    if (!block) block = std::make_unique<BufBlock>();
    if (block->frames) return true;
    block->frames.reset(static_cast<std::byte*>(std::aligned_alloc(largePage, size)));
    if (block->frames) memPreferLargePages(block->frames.get(), size);
    return block->frames != nullptr;
}

// Adds a frame, latched exclusively. Null: the memory is exhausted.
static BufDesc* addFrame() REQUIRES(BUFV->sizeMutex)
{
    const std::uint32_t number = BUFV->count;
    if (number == BufGlobals::maxFrames) return nullptr;
    std::unique_ptr<BufBlock>& block = BUFV->blocks[number / BufBlock::frameCount];
    // Only the first frame of a block allocates. The others find the memory there, because
    // removeFrames() frees it when the block's first frame goes.
    if (number % BufBlock::frameCount == 0 && !makeBlock(block)) return nullptr;
    BufDesc& desc = BUFV->desc(number);
    desc.frame = block->frames.get() + number % BufBlock::frameCount * lvmPageSize;
    // Raised last: the displays walk the descriptors below `count` without the mutex.
    BUFV->count = number + 1;
    return &desc;
}

static void setSize(std::uint32_t frames)
{
    BUFV->size = frames;
    // At least 1, so that a pool of fewer than four frames does not get a limit of 0.
    BUFV->dirtyLimit = std::max(1u, frames / 4);
}

// Frames that exist beyond `size` are reused: with a size of 1000 and 1100 frames, growing to 1200
// adds 100. On failure `size` is unchanged and frames already added stay as surplus for
// bufGiveFramesBack().
static bool grow(std::uint32_t frames) REQUIRES(BUFV->sizeMutex) NO_THREAD_SAFETY_ANALYSIS
{
    if (frames > BUFV->count && frames - BUFV->count > availableFrames()) return false;
    frames = std::min(frames, mostFrames());
    while (BUFV->count < frames) {
        BufDesc* const desc = addFrame();
        if (!desc) return false;
        desc->latch.release();
    }
    // A table has at least twice as many buckets as frames: 3000 frames get 8192 buckets, which
    // then serve up to 8192 frames before a larger table is made. Shrinking the pool keeps the
    // table.
    if (BUFV->tables.empty() || BUFV->tables.back()->size < frames) {
        BUFV->tables.push_back(std::make_unique<BufTable>(frames));
        bufUseTable(*BUFV->tables.back());
    }
    setSize(frames);
    return true;
}

// Leaves `size` alone, which makes the new frame surplus from the start. The counter also includes
// attempts that find no memory.
BufDesc* bufAddEmergencyFrame()
try {
    BufDesc* added;
    {
        const Locked lock(BUFV->sizeMutex);
        BUFV->emergencyFrames++;
        added = addFrame();
    }
    // Called after the mutex is released, since bufGiveFramesBack() needs it.
    bufWakeWriter(); // the writer removes the frame later
    return added;
} catch (const std::bad_alloc&) {
    return nullptr;
}

// Removes surplus frames from the end. False: a frame is still in use.
static bool removeFrames() REQUIRES(BUFV->sizeMutex)
{
    while (BUFV->count > BUFV->size) {
        const std::uint32_t last = BUFV->count - 1;
        // A claimed frame stays latched, as addFrame() expects. One frame in use at the end also
        // holds back the surplus frames before it.
        if (!bufClaim(BUFV->desc(last))) return false;
        BUFV->count = last;
        // When `count` falls from 8193 to 8192, `last` is 8192, the first frame of block 1, and
        // that block's memory is freed.
        if (last % BufBlock::frameCount == 0) BUFV->blocks[last / BufBlock::frameCount]->frames.reset();
    }
    return true;
}

bool bufGiveFramesBack()
{
    std::uint32_t toTell = 0;
    {
        const Locked lock(BUFV->sizeMutex);
        if (!removeFrames()) return false;
        // Taken only when the surplus is gone, so the number covers the whole shortage. A message
        // appears just for a new maximum: after shortages of 5, 3 and 8 frames, the first and the
        // last are told.
        const std::uint32_t emergency = std::exchange(BUFV->emergencyFrames, 0);
        if (emergency > BUFV->toldEmergency) toTell = BUFV->toldEmergency = emergency;
    }
    if (toTell) outMsgf(DB_BUFPOOL_EMERGENCY, toTell, toTell * pageKB);
    return true;
}

// ---- Start and end -------------------------------------------------------------------------------------------------

static void stop()
{
    // The prefetch threads use BUFV and its frames, so they are joined before it is destroyed.
    // bufInit() also comes here after a start that failed partway, when threads may not have been
    // started.
    bufStopPrefetch();
    bufStopWriter();
    BUFV.reset();
}

static bool start(std::uint32_t frames)
{
    BUFV = std::make_unique<BufGlobals>();
    {
        const Locked lock(BUFV->sizeMutex);
        if (!grow(frames)) return false;
    }
    // Causes the page fault for the first 2 MB of frames now, before several threads cause it at once.
    BUFV->desc(0).frame[0] = {};
    // The threads start last because they need the frames and the table.
    return bufStartWriter() == 0 && bufStartPrefetch() == 0;
}

int bufInit(std::uint32_t frames)
{
    try {
        if (start(frames)) return 0;
    } catch (const std::bad_alloc&) {
    }
    stop();
    outMsgf(DB_BUFPOOL_NO_MEMORY, frames * pageKB);
    return -1;
}

void bufEnd()
{
    if (!BUFV) return;
    // Must come before stop(), which destroys the frames with their changes.
    bufFullFlush();
    stop();
}

// ---- Changing the size ---------------------------------------------------------------------------------------------

static bool resize(std::uint32_t frames)
try {
    const Locked lock(BUFV->sizeMutex);
    if (frames > BUFV->size) return grow(frames);
    // Changes only the target; giveAllBack() removes the frames.
    setSize(frames);
    bufWakeWriter();
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

// Removes surplus frames, whose changed pages must be written first. False: some are still in use.
static bool giveAllBack()
{
    static constexpr int patience = 10;
    for (int i = 0; i < patience; i++) {
        if (bufGiveFramesBack()) return true;
        // If the writer wrote nothing, further rounds would hardly free a frame. The last attempt
        // below uses what the final wait has brought.
        if (!bufAwaitFrames()) break;
    }
    return bufGiveFramesBack();
}

int bufChangeEmptyList(std::uint32_t sizeKB)
{
    // Rounds up without adding to sizeKB first, which could overflow. With 4 KB pages, 10 KB gives
    // 3 frames, and 0 gives 1.
    const std::uint32_t frames = std::max(1u, sizeKB / pageKB + (sizeKB % pageKB != 0));
    TRACE(BUF, "The buffer pool changes from %u to %u frames\n", BUFV->size.load(), frames);
    // giveAllBack() also runs after a failed resize(), to remove the frames that were added before
    // the memory ran out.
    const bool isDone = resize(frames), areAllBack = giveAllBack();
    if (!isDone) return 3;
    // Reports the existing frames, which can differ from the request through the log's cap or
    // frames still in use.
    outMsgf(BUFPOOL_SIZE_SET, BUFV->count * pageKB);
    return areAllBack ? 0 : 97;
}

void bufAdjustBufPoolSize()
{
    static constexpr double wantedHitPercent = 98, growthOfPercent = 0.005;
    const BufStats stats = bufGetStats();
    if (!options.selfTuneBufPoolSize || stats.requests == 0 || stats.hitPercent >= wantedHitPercent) return;
    // Half a percent more frames for each point below 98: 10000 frames at 90 percent grow by 10000
    // * 8 * 0.005 = 400.
    const double growth = stats.frames * (wantedHitPercent - stats.hitPercent) * growthOfPercent;
    const std::uint64_t most = availableFrames() / 2;
    const auto added = static_cast<std::uint32_t>(std::min<std::uint64_t>(static_cast<std::uint64_t>(growth), most));
    const std::uint32_t wanted = std::min(stats.frames + added, mostFrames());
    // Skips the change when growth rounds down to 0 or the log's cap is reached.
    if (wanted > stats.frames) (void)bufChangeEmptyList(wanted * pageKB);
}

// ---- Figures -------------------------------------------------------------------------------------------------------

static double percentOf(std::uint64_t part, std::uint64_t all)
{
    return all ? static_cast<double>(part) * 100 / static_cast<double>(all) : 0;
}

BufStats bufGetStats()
{
    std::uint64_t requests = 0;
    for (const BufCounter& counter : BUFV->counters) requests += counter.requests;
    const std::uint64_t reads = BUFV->reads, waits = BUFV->waits;
    // The minimum keeps the unsigned subtraction from wrapping. 1000 requests with 50 reads give
    // 950 hits, 95 percent.
    const std::uint64_t hits = requests - std::min(reads, requests); // read-ahead pages may not be requested yet
    return {BUFV->size, requests, reads, waits, percentOf(hits, requests), percentOf(waits, requests)};
}

void bufResetStats()
{
    for (BufCounter& counter : BUFV->counters) counter.requests = 0;
    // `dirtyPages` and `clockHand` stay, since they are working state of the pool and not figures.
    BUFV->reads = BUFV->framesTaken = BUFV->steals = BUFV->waits = 0;
}

void bufShowStats(OutStreamDesc* out)
{
    const BufStats stats = bufGetStats();
    const auto line = [&](const char* title, unsigned long long count) {
        outPrintf(out, "   %-30s %8llu  %8.2f%%~", title, count, percentOf(count, stats.requests));
    };
    outPrintf(out, "~Database Buffer Pool Statistics:~~");
    outPrintf(out, "   %-30s %8llu~", "Total Buffer Latch Requests:", static_cast<unsigned long long>(stats.requests));
    line("Times Scavenging Required:", BUFV->framesTaken);
    line("Times Scavenging by Stealing:", BUFV->steals);
    line("Times Scavenging by Waiting:", stats.waits);
    line("Times Read Required:", stats.reads);
    outPrintf(out, "~   %-30s %8.2f%%~~", "Cache Hit Percentage:", stats.hitPercent);
}

void bufShowGlobals(OutStreamDesc* out)
{
    const std::uint32_t size = BUFV->size, count = BUFV->count;
    outPrintf(out, "~Database buffer pool global variables:~~");
    // NumEmergency is the whole surplus, including frames left over from shrinking, not the
    // counter `emergencyFrames`.
    outPrintf(out, "  BufPoolSize=%u, NumEmergency=%u, DpDirty=%lld, DirtyLimit=%lld, HashSize=%u, MinRecLsn=%s.~",
              size, count > size ? count - size : 0, static_cast<long long>(BUFV->dirtyPages),
              static_cast<long long>(BUFV->dirtyLimit), BUFV->table.load()->size,
              logLsnToString(bufMinRecLsn()).c_str());
}

// Takes no latches, so a line can mix two states of a page that changes meanwhile. A frame removed
// during the loop still has its descriptor.
void bufShowDirtyPages(OutStreamDesc* out)
{
    outPrintf(out, "~Database Buffer Pool - Dirty Pages Table:~~");
    for (std::uint32_t i = 0; i < BUFV->count; i++) {
        const BufDesc& desc = BUFV->desc(i);
        const LogLsn recLsn = desc.recLsn;
        if (recLsn == 0 && !desc.isDirty) continue;
        outPrintf(out, "  PageAddr %u: Dirty=%d, Temp=%d, Writing=%d, RecLsn=%s.~", desc.page.load(),
                  desc.isDirty.load(), desc.isTemporary.load(), desc.copy == BufCopy::underway,
                  logLsnToString(recLsn).c_str());
    }
}

void bufShowCleanPages(OutStreamDesc* out)
{
    outPrintf(out, "~Database Buffer Pool - Clean Pages:~~");
    std::uint32_t pages = 0;
    for (std::uint32_t i = 0; i < BUFV->count && !(out && outStreamIsCancelled(*out)); i++) {
        const BufDesc& desc = BUFV->desc(i);
        const PageAddr page = desc.page;
        // The opposite of the test in bufShowDirtyPages(), and frames without a page are left out
        // too.
        if (page == dbNullPage || desc.recLsn != 0 || desc.isDirty) continue;
        outPrintf(out, "  PageAddr %u: Temp=%d, Uses=%u.~", page, desc.isTemporary.load(), desc.uses.load());
        pages++;
    }
    outPrintf(out, "~Number of clean pages: %u.~", pages);
}
