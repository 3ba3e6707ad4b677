/*
 * Allocates checked blocks and pages, damages the guards around them, and reads the displays of
 * live memory. A block remembers the source line and the thread it came from. Damage is undone
 * before a block is released for good, since a damaged one is not freed and would show up in later
 * displays.
 */
#include "kernel/pkmem.h"

#include <cstdint>
#include <cstring>

#include "output/handover.h"

TEST(CheckedMemory, BlocksAreAlignedAndCleared)
{
    // Fills blocks of the same sizes with FF and frees them, so that memory used again is not zero
    // by chance.
    for (std::size_t size : {0, 1, 100, 32767, 32768, 1 << 20}) {
        const CheckedBuffer dirty(HERE, size);
        std::memset(dirty.data(), 0xff, size);
    }
    for (std::size_t size : {0, 1, 100, 32767, 32768, 1 << 20}) {
        const CheckedBuffer buffer(HERE, size);
        // Blocks from 32768 bytes on start at a page boundary of 4096, smaller ones at a multiple
        // of 16.
        EXPECT_EQ(reinterpret_cast<std::uintptr_t>(buffer.data()) % (size >= 32768 ? 4096 : 16), 0u) << size;
        for (std::byte byte : buffer.bytes()) ASSERT_EQ(byte, std::byte{0}) << size;
    }
    // Adding the guards to this size would overflow; the plain call returns null, while the buffer
    // class throws.
    EXPECT_EQ(pkAllocChecked(HERE, SIZE_MAX - 8), nullptr);
    EXPECT_THROW(CheckedBuffer(HERE, SIZE_MAX / 2), std::bad_alloc);
}

TEST(CheckedMemory, ADamagedBlockIsNotFreed)
{
    // These are the bytes just before the block and just behind its 100 bytes, so both guards are
    // tried.
    for (int damagedAt : {-1, 100}) {
        auto* const block = static_cast<std::uint8_t*>(pkAllocChecked(HERE, 100));
        block[damagedAt] ^= 1;
        pkFreeChecked(HERE, block);
        block[5] = 1; // the address sanitizer ends the test here if the block was freed
        block[damagedAt] ^= 1;
        // The guard is whole again, and this time the block is really freed.
        pkFreeChecked(HERE, block);
    }
    pkFreeChecked(HERE, nullptr);
}

TEST(CheckedMemory, TheDisplaysSumUpLiveBlocks)
{
    pkInitThreads();
    const std::string before = pkShowMemory();
    {
        CheckedBuffer buffers[3];
        for (CheckedBuffer& buffer : buffers) buffer = CheckedBuffer(SourceLine{"place.cpp", 7}, 1000);
        // Byte 1000 is the first one behind the buffer.
        buffers[1].data()[1000] ^= std::byte{1};
        const std::string all = pkShowMemory();
        EXPECT_NE(all.find("3000 bytes in        3 blocks from place.cpp(7)"), std::string::npos) << all;
        EXPECT_NE(all.find("1 of them have damaged guards"), std::string::npos) << all;
        EXPECT_NE(pkShowMemoryByThread(pkGetThreadIndex()).find("place.cpp(7)"), std::string::npos);
        EXPECT_EQ(pkShowMemoryByThread(999).find("place.cpp(7)"), std::string::npos);
        buffers[1].data()[1000] ^= std::byte{1};
    }
    EXPECT_EQ(pkShowMemory(), before);
}

TEST(CheckedMemory, ManyThreadsAllocateAndFreeForEachOther)
{
    struct Pair {
        CheckedBuffer buffer;
        PagePointer page;
    };
    static constexpr int threads = 8, rounds = 500;
    pkInitThreads();
    std::vector<HandOver<Pair>> queues(threads);
    for (HandOver<Pair>& queue : queues) queue.open();
    // Each thread fills its own queue and empties that of its neighbour, so memory is freed by
    // another thread than the one that allocated it. The return value tells which step failed.
    const auto work = [&](std::size_t me) {
        for (int round = 0; round < rounds; round++) {
            Pair mine{{HERE, 64u * static_cast<unsigned>(round % 9)}, pkNewPage()};
            std::memset(mine.page.get(), static_cast<int>(me), pkPageSize);
            // Putting comes before taking; the other way round, all eight would wait for one
            // another.
            if (!queues[me].put(mine)) return 1;
            Pair theirs;
            const std::size_t from = (me + 1) % threads;
            if (!queues[from].take(theirs)) return 2;
            // Any other number in the page would mean that two threads were given the same one.
            for (std::size_t i = 0; i < pkPageSize; i += 512)
                if (theirs.page[i] != static_cast<std::byte>(from)) return 3;
        }
        return 0;
    };
    std::vector<ThreadIndex> indexes(threads);
    // The index is captured by copy, because the loop goes on while the threads run.
    for (std::size_t i = 0; i < threads; i++)
        ASSERT_EQ(pkCreateThread(
                      "memory", [&, i] { return work(i); }, &indexes[i]),
                  0);
    for (ThreadIndex index : indexes) EXPECT_EQ(pkJoinThread(index), 0);
}
