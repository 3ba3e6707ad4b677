// Checked memory and the pool of pages. The list of live blocks and the pool are split into parts with a mutex each.
#include "kernel/pkmem.h"

#include <cstdint>
#include <cstdlib>
#include <cstring>
#include <map>
#include <new>
#include <utility>

#include "kernel/report.h"
#include "kernel/strings.h"
#include "platform/mutex.h"
#include "platform/thread.h"

// Gives out two kinds of memory: blocks of any size between guard values, and pages of one size
// that are used again. A thread takes from the part that its number selects, which keeps threads
// from waiting for each other. Each block and each chunk records its part, so memory can be freed
// on another thread and still returns to where it came from. The displays at the end visit the
// parts one after the other, locking each only while it is read.
static constexpr std::size_t partCount = 32;

template <typename Part> static Part& mine(Part (&parts)[partCount])
{
    // Thread 37 uses part 5. Threads whose numbers differ by 32 share a part, so the mutex is
    // still needed.
    return parts[static_cast<unsigned>(threadNumber()) % partCount];
}

static std::byte* alignUp(std::byte* address, std::size_t alignment)
{
    // The alignment must be a power of two. For an address ending in 0x05 and an alignment of 16
    // this adds 11; an aligned address stays as it is.
    return address + (-reinterpret_cast<std::uintptr_t>(address) & (alignment - 1));
}

// ---- Checked blocks

namespace
{
struct BlockList;

// Stands in front of the caller's bytes. The inner guard is repeated behind them.
struct alignas(16) BlockHeader {
    static constexpr std::uint64_t guard = 0x1A2B3C4D'1A2B3C4D;

    // What calloc returned, and so what free needs; alignment can put it well before the header.
    void* start;
    // The list of the allocating thread, which the freeing thread must use too.
    BlockList* list;
    BlockHeader* previous;
    BlockHeader* next;
    std::size_t size;
    SourceLine place;
    ThreadIndex thread;
    std::uint64_t outerGuard; // while this is intact, the fields above are valid
    std::uint64_t innerGuard;

    std::byte* bytes() { return reinterpret_cast<std::byte*>(this + 1); }
    bool isWhole()
    {
        // The order matters: `size` is used to find the guard behind the bytes only after the
        // outer guard has proved intact. That guard can be at any address, hence memcmp.
        return outerGuard == guard && innerGuard == guard && std::memcmp(bytes() + size, &guard, sizeof guard) == 0;
    }
};

struct alignas(64) BlockList {
    PkMutex mutex{"memory blocks", LockRank::memory};
    BlockHeader* first GUARDED_BY(mutex) = nullptr;

    void add(BlockHeader* block) EXCLUDES(mutex);
    void remove(BlockHeader* block) EXCLUDES(mutex);
};
} // namespace

static BlockList blockLists[partCount];

void BlockList::add(BlockHeader* block)
{
    const Locked lock(mutex);
    block->list = this;
    block->next = first;
    if (first) first->previous = block;
    first = block;
}

void BlockList::remove(BlockHeader* block)
{
    const Locked lock(mutex);
    // The neighbours belong to the same list, so its mutex covers them as well.
    if (block->next) block->next->previous = block->previous;
    (block->previous ? block->previous->next : first) = block->next;
}

void* pkAllocChecked(SourceLine place, std::size_t size)
{
    static constexpr std::size_t alignedFrom = 32768;
    const std::size_t alignment = size >= alignedFrom ? pkPageSize : alignof(BlockHeader);
    // Leaves room for the header, for the bytes skipped to reach the alignment, and for the guard
    // at the end.
    const std::size_t extra = sizeof(BlockHeader) + alignment + sizeof BlockHeader::guard;
    // Prevents the sum below from overflowing, which would give a block far smaller than asked
    // for.
    if (size > PTRDIFF_MAX - extra) return nullptr;
    void* const start = std::calloc(1, size + extra);
    if (!start) return nullptr;

    // The header's size is added before aligning, so that the header always fits between `start`
    // and the caller's bytes.
    std::byte* const bytes = alignUp(static_cast<std::byte*>(start) + sizeof(BlockHeader), alignment);
    auto* const block = new (bytes - sizeof(BlockHeader)) BlockHeader{
        start, nullptr, nullptr, nullptr, size, place, pkGetThreadIndex(), BlockHeader::guard, BlockHeader::guard};
    std::memcpy(bytes + size, &BlockHeader::guard, sizeof BlockHeader::guard);
    // Comes last, because a display on another thread can check the guards as soon as the block is
    // in the list.
    mine(blockLists).add(block);
    return bytes;
}

static void reportDamage(SourceLine place, const BlockHeader& block)
{
    // With a damaged outer guard, size and place may be garbage, so the other message does without
    // them.
    if (block.outerGuard == BlockHeader::guard)
        pkDiagf(place, "The guards of a block of %zu bytes from %s(%d) are damaged. It is not freed.", block.size,
                block.place.file, block.place.line);
    else
        pkDiagf(place, "A block that is to be freed is damaged or is none. It is not freed.");
}

void pkFreeChecked(SourceLine place, void* bytes)
{
    if (!bytes) return pkDiagf(place, "Attempt to free a block that does not exist.");
    BlockHeader* const block = static_cast<BlockHeader*>(bytes) - 1;
    // A damaged block stays in its list, and pkShowMemory goes on counting it as damaged.
    if (!block->isWhole()) return reportDamage(place, *block);
    // Must precede the next steps, or a display could count the block as damaged or read memory
    // that is already freed.
    block->list->remove(block);
    // The missing guard can reveal a second free. Volatile, or the compiler would leave the write out.
    *static_cast<volatile std::uint64_t*>(&block->innerGuard) = 0;
    std::free(block->start);
}

CheckedBuffer::CheckedBuffer(SourceLine place, std::size_t size)
    : block(static_cast<std::byte*>(pkAllocChecked(place, size))), itsSize(size)
{
    if (!block) throw std::bad_alloc();
}

// ---- The pool of pages

namespace
{
struct PagePool;

// Pages are cut from chunks that are aligned to their size.
struct Chunk {
    // Must be a power of two for `of`, and a multiple of the page size, so that cutting pages ends
    // exactly at the end of the chunk.
    static constexpr std::size_t size = 1 << 20;
    PagePool* pool;

    static Chunk* of(void* page)
    {
        auto* const bytes = static_cast<std::byte*>(page);
        // Clears the low 20 bits: a page at 0x345000 belongs to the chunk at 0x300000. This holds
        // only for pages from the pool.
        return reinterpret_cast<Chunk*>(bytes - (reinterpret_cast<std::uintptr_t>(bytes) & (size - 1)));
    }
};

struct FreePage {
    // Stored in the free page itself, so the list needs no memory of its own, but the page's first
    // bytes are overwritten.
    FreePage* next;
};

struct alignas(64) PagePool {
    PkMutex mutex{"memory pages", LockRank::memory};
    FreePage* firstFree GUARDED_BY(mutex) = nullptr;
    std::byte* nextUncut GUARDED_BY(mutex) = nullptr; // the unused rest of the last chunk
    std::byte* endOfChunk GUARDED_BY(mutex) = nullptr;
    std::size_t pagesInUse GUARDED_BY(mutex) = 0;

    void* take() EXCLUDES(mutex);
    void put(void* page) EXCLUDES(mutex);

private:
    bool grow() REQUIRES(mutex);
};
} // namespace

static PagePool pagePools[partCount];

bool PagePool::grow()
{
    void* const start = std::aligned_alloc(Chunk::size, Chunk::size);
    if (!start) return false;
    new (start) Chunk{this};
    nextUncut = static_cast<std::byte*>(start) + pkPageSize; // the first page holds the chunk's own data
    endOfChunk = static_cast<std::byte*>(start) + Chunk::size;
    return true;
}

void* PagePool::take()
{
    const Locked lock(mutex);
    // Returned pages go out again first, the latest one before the others. They still hold old
    // data.
    if (FreePage* const page = firstFree) {
        firstFree = page->next;
        pagesInUse++;
        return page;
    }
    // Both pointers are null at first, so the first call also gets a chunk here.
    if (nextUncut == endOfChunk && !grow()) return nullptr;
    pagesInUse++;
    return std::exchange(nextUncut, nextUncut + pkPageSize);
}

void PagePool::put(void* page)
{
    const Locked lock(mutex);
    firstFree = new (page) FreePage{firstFree};
    pagesInUse--;
}

// The page returns to the pool that cut it, whichever thread frees it, which keeps each pool's
// count right.
void pkPageFree(void* page) { Chunk::of(page)->pool->put(page); }

PagePointer pkNewPage()
{
    PagePointer page(static_cast<std::byte*>(mine(pagePools).take()));
    if (!page) throw std::bad_alloc();
    return page;
}

// ---- Displays

namespace
{
struct Usage {
    std::size_t blocks = 0, bytes = 0, damaged = 0;
    void add(BlockHeader& block);
};
using UsageByPlace = std::map<std::pair<std::string, int>, Usage>;
} // namespace

void Usage::add(BlockHeader& block)
{
    blocks++;
    bytes += block.size;
    damaged += !block.isWhole();
}

static std::string line(std::size_t bytes, std::size_t count, const char* what)
{
    return strFormat("%12zu bytes in %8zu %s", bytes, count, what);
}

static std::string describe(const Usage& usage, const std::string& of)
{
    const std::string text = line(usage.bytes, usage.blocks, "blocks ") + of + "\n";
    return usage.damaged
               ? text + std::string(13, ' ') + std::to_string(usage.damaged) + " of them have damaged guards\n"
               : text;
}

template <typename Filter> static std::string describeBlocks(Filter isWanted)
{
    UsageByPlace places;
    Usage all;
    for (BlockList& list : blockLists) {
        // Only one list is locked at a time, so the totals are no snapshot while other threads
        // allocate and free.
        const Locked lock(list.mutex);
        for (BlockHeader* block = list.first; block; block = block->next) {
            if (!isWanted(*block)) continue;
            places[{block->place.file, block->place.line}].add(*block);
            all.add(*block);
        }
    }
    std::string text;
    // The map is ordered by file and then by line, and so is the display.
    for (const auto& [place, usage] : places)
        text += describe(usage, "from " + place.first + "(" + std::to_string(place.second) + ")");
    return text + describe(all, "in all");
}

std::string pkShowMemory()
{
    const std::string blocks = describeBlocks([](const BlockHeader&) { return true; });
    std::size_t pages = 0;
    for (PagePool& pool : pagePools) {
        const Locked lock(pool.mutex);
        pages += pool.pagesInUse;
    }
    return blocks + line(pages * pkPageSize, pages, "pages of the page pool");
}

std::string pkShowMemoryByThread(ThreadIndex thread)
{
    // This is the thread that allocated the block, even if another one uses it now.
    return "Thread " + std::to_string(thread) + ": " + pkGetThreadName(thread) + "\n" +
           describeBlocks([thread](const BlockHeader& block) { return block.thread == thread; });
}
