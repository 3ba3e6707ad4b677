// Inside of the buffer pool. A descriptor and its frame belong together for good; which page they hold is found through
// a hash table. Descriptors stay where they are until the pool ends, so a thread may look at one that it has not
// latched and find out afterwards, under the latch, whether it is still the right one.
//
// What is in front of a page's volume copy is told by three fields, changed only under its latch:
//     isDirty      changed since the last copy was taken for a write
//     copy         where that copy is
//     recLsn       the oldest record that a restart would need for the page; 0 when the volume has it all
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <vector>

#include "db/buf.h"
#include "platform/mutex.h"
#include "platform/rwlatch.h"

enum class BufCopy : std::uint8_t { none, underway, written };

struct alignas(64) bufDesc {
    pkRwLatch latch;
    std::atomic<PageAddr> page{dbNullPage}; // changes under the latch and its stripe's lock
    std::atomic<std::uint32_t> pins{0};     // who waits for the latch: the page stays meanwhile
    std::atomic<bufDesc*> next{nullptr};    // in the hash table
    std::byte* frame = nullptr;

    std::atomic<logLsn> recLsn{0};
    std::atomic<logLsn> nextRecLsn{0}; // the same for what the copy does not hold
    std::atomic<BufCopy> copy{BufCopy::none};
    std::atomic<bool> isDirty{false};
    std::atomic<bool> isTemporary{false};  // its changes are not logged
    std::atomic<std::uint8_t> uses{0};     // so many turns of the clock it stays; counts down
    std::atomic<std::uint64_t> version{0}; // of what the frame holds: another one with each change and each page
};
static_assert(sizeof(bufDesc) == 64);

struct BufTable {
    explicit BufTable(std::uint32_t frames);
    const std::uint32_t size; // a power of two
    const std::unique_ptr<std::atomic<bufDesc*>[]> buckets;
};

struct alignas(64) BufStripe { // one of the parts of the table that are changed independently
    pkRwLatch lock;
};

struct alignas(64) BufCounter { // of the threads that share a number
    std::atomic<std::uint64_t> requests{0};
};

struct FreeMemory {
    void operator()(std::byte* memory) const;
};

struct BufBlock { // Frames that are not part of the pool are latched, so that nobody takes them.
    static constexpr std::uint32_t frameCount = 8192;
    BufBlock();
    const std::unique_ptr<bufDesc[]> descs{new bufDesc[frameCount]};
    std::unique_ptr<std::byte, FreeMemory> frames; // empty while none of them is part of the pool
};

struct BufGlobals {
    static constexpr std::uint32_t maxFrames = 1u << 30;

    std::array<BufStripe, 256> stripes;
    std::array<BufCounter, 64> counters;
    std::atomic<BufTable*> table{nullptr};

    std::atomic<std::uint32_t> size{0};  // frames, as configured
    std::atomic<std::uint32_t> count{0}; // that exist: the last ones are given back when there are more
    std::atomic<std::int64_t> dirtyLimit{0};
    alignas(64) std::atomic<std::int64_t> dirtyPages{0};
    alignas(64) std::atomic<std::uint64_t> clockHand{0};
    std::atomic<std::uint64_t> reads{0}, framesTaken{0}, steals{0}, waits{0};

    pkMutex sizeMutex{"size of the buffer pool"};
    std::vector<std::unique_ptr<BufTable>> tables GUARDED_BY(sizeMutex); // old ones may still be looked at
    std::uint32_t emergencyFrames GUARDED_BY(sizeMutex) = 0, toldEmergency GUARDED_BY(sizeMutex) = 0;
    // Frame n is n % frameCount of block n / frameCount. A block stays once it is there.
    std::array<std::unique_ptr<BufBlock>, maxFrames / BufBlock::frameCount> blocks;

    bufDesc& desc(std::uint32_t number) const
    {
        return blocks[number / BufBlock::frameCount]->descs[number % BufBlock::frameCount];
    }
};
extern std::unique_ptr<BufGlobals> BUFV;

// ---- Pages and frames (buf.cpp) ------------------------------------------------------------------------------------
bool bufIsInPool(PageAddr page);
bufDesc* bufLatchIfInPool(PageAddr page); // exclusively; can wait for the latch
bufDesc* bufFindFrame();                  // any that can be used again: latched exclusively, without a page; or null
bool bufEnterPage(bufDesc& desc, PageAddr page); // into such a frame; false: somebody else was faster
void bufForgetPage(bufDesc& desc);               // latched exclusively
bool bufClaim(bufDesc& desc);                    // takes this frame, if it can be used again
void bufUseTable(BufTable& table);               // from now on, with all that the old one holds
void bufSettle(bufDesc& desc); // under its latch: draws the conclusions when the copy has reached the volume

// ---- The writer (bufwrite.cpp) -------------------------------------------------------------------------------------
[[nodiscard]] int bufStartWriter();
void bufStopWriter();
void bufWakeWriter();
bool bufAwaitFrames(); // until some may be free; false: there is nothing that the writer could do

// ---- The prefetcher (bufprefetch.cpp) ------------------------------------------------------------------------------
[[nodiscard]] int bufStartPrefetch();
void bufStopPrefetch();

// ---- Size (bufsize.cpp) --------------------------------------------------------------------------------------------
bufDesc* bufAddEmergencyFrame(); // latched exclusively; null: there is no memory left
bool bufGiveFramesBack();        // those that are too many; false: some are still in use
