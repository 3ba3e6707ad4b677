// Internals of the buffer pool. Descriptors exist until the pool ends, so a thread may read one without its latch
// and check afterwards, under the latch, whether it is still the right one.
//
// These fields tell what is still to be written to the volume. They change under the page's latch:
//     isDirty      the page has changed since the writer last copied it
//     copy         how far the writer is with writing this copy; it sets `written` without the latch
//     recLsn       the oldest log record that a restart would need for the page; 0: none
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

struct alignas(64) BufDesc {
    PkRwLatch latch;
    std::atomic<PageAddr> page{dbNullPage}; // changes under the latch and its stripe's lock
    std::atomic<std::uint32_t> pins{0};     // threads that wait for the latch; if any, the frame is not reused
    std::atomic<BufDesc*> next{nullptr};
    std::byte* frame = nullptr;

    std::atomic<LogLsn> recLsn{0};
    std::atomic<LogLsn> nextRecLsn{0}; // becomes recLsn when the copy is on the volume
    std::atomic<BufCopy> copy{BufCopy::none};
    std::atomic<bool> isDirty{false};
    std::atomic<bool> isTemporary{false};
    std::atomic<std::uint8_t> uses{0};     // how often the clock replacement still spares the page
    std::atomic<std::uint64_t> version{0}; // changes with each change of the frame's content
};
static_assert(sizeof(BufDesc) == 64);

struct BufTable {
    explicit BufTable(std::uint32_t frames);
    const std::uint32_t size; // a power of two
    const std::unique_ptr<std::atomic<BufDesc*>[]> buckets;
};

struct alignas(64) BufStripe { // a part of the hash table, with its own lock
    PkRwLatch lock;
};

struct alignas(64) BufCounter { // requests of the threads that share the counter
    std::atomic<std::uint64_t> requests{0};
};

struct FreeMemory {
    void operator()(std::byte* memory) const;
};

struct BufBlock { // frames with their descriptors; frames outside the pool are latched
    static constexpr std::uint32_t frameCount = 8192;
    BufBlock();
    const std::unique_ptr<BufDesc[]> descs{new BufDesc[frameCount]};
    std::unique_ptr<std::byte, FreeMemory> frames; // null while no frame of the block is part of the pool
};

struct BufGlobals {
    static constexpr std::uint32_t maxFrames = 1u << 30;

    std::array<BufStripe, 256> stripes;
    std::array<BufCounter, 64> counters;
    std::atomic<BufTable*> table{nullptr};

    std::atomic<std::uint32_t> size{0};  // the wanted number of frames
    std::atomic<std::uint32_t> count{0}; // existing frames
    std::atomic<std::int64_t> dirtyLimit{0};
    alignas(64) std::atomic<std::int64_t> dirtyPages{0};
    alignas(64) std::atomic<std::uint64_t> clockHand{0};
    std::atomic<std::uint64_t> reads{0}, framesTaken{0}, steals{0}, waits{0};

    PkMutex sizeMutex{"size of the buffer pool"};
    std::vector<std::unique_ptr<BufTable>> tables GUARDED_BY(sizeMutex); // the last is used; others may still be read
    std::uint32_t emergencyFrames GUARDED_BY(sizeMutex) = 0, toldEmergency GUARDED_BY(sizeMutex) = 0;
    // Blocks stay until the pool ends, though their frames may be freed.
    std::array<std::unique_ptr<BufBlock>, maxFrames / BufBlock::frameCount> blocks;

    BufDesc& desc(std::uint32_t number) const
    {
        return blocks[number / BufBlock::frameCount]->descs[number % BufBlock::frameCount];
    }
};
extern std::unique_ptr<BufGlobals> BUFV;

// ---- Pages and frames (buf.cpp) ------------------------------------------------------------------------------------
bool bufIsSound(std::byte* page);
bool bufIsInPool(PageAddr page);
BufDesc* bufLatchIfInPool(PageAddr page);        // waits for the exclusive latch; null: the page is not in the pool
BufDesc* bufFindFrame();                         // a reusable frame, latched exclusively and without a page; or null
bool bufEnterPage(BufDesc& desc, PageAddr page); // false: another thread has entered the page before
void bufForgetPage(BufDesc& desc);               // the descriptor is latched exclusively
bool bufClaim(BufDesc& desc);                    // latches the frame exclusively if it can be reused
void bufUseTable(BufTable& table);               // moves all entries to this table, which is then used
void bufSettle(BufDesc& desc);                   // under the latch: brings `copy` and `recLsn` up to date

// ---- The writer (bufwrite.cpp) -------------------------------------------------------------------------------------
[[nodiscard]] int bufStartWriter();
void bufStopWriter();
void bufWakeWriter();
bool bufAwaitFrames(); // waits for the writer; false: it has written no page

// ---- The prefetcher (bufprefetch.cpp) ------------------------------------------------------------------------------
[[nodiscard]] int bufStartPrefetch();
void bufStopPrefetch();

// ---- Size (bufsize.cpp) --------------------------------------------------------------------------------------------
BufDesc* bufAddEmergencyFrame(); // latched exclusively; null: the memory is exhausted
bool bufGiveFramesBack();        // removes surplus frames; false: some are still in use
