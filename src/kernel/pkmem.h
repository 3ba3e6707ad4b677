// Checked memory, for buffers that devices, volumes and interfaces of other programs use: zeroed blocks between guards.
#pragma once

#include <cstddef>
#include <memory>
#include <span>

#include "kernel/here.h"
#include "kernel/pkthread.h"

inline constexpr std::size_t pkPageSize = 4096;

// Aligned for any type, and from 32 KB on to a page. Null: the memory is exhausted.
[[nodiscard]] void* pkAllocChecked(SourceLine place, std::size_t size);
// A block with damaged guards is reported and not freed.
void pkFreeChecked(SourceLine place, void* block);

void pkPageFree(void* page); // a page of pkNewPage

// A checked block that frees itself. Throws std::bad_alloc when the memory is exhausted.
class CheckedBuffer
{
public:
    CheckedBuffer() = default;
    CheckedBuffer(SourceLine place, std::size_t size);
    std::byte* data() const { return block.get(); }
    std::size_t size() const { return block ? itsSize : 0; }
    std::span<std::byte> bytes() const { return {data(), size()}; }

private:
    struct Free {
        void operator()(std::byte* block) const { pkFreeChecked(HERE, block); }
    };
    std::unique_ptr<std::byte[], Free> block;
    std::size_t itsSize = 0;
};

// A page that frees itself.
struct PageFree {
    void operator()(std::byte* page) const { pkPageFree(page); }
};
using PagePointer = std::unique_ptr<std::byte[], PageFree>;
[[nodiscard]] PagePointer pkNewPage(); // aligned, not cleared; throws std::bad_alloc when the memory is exhausted

std::string pkShowMemory(); // the live blocks by the lines that allocated them, and the pages
std::string pkShowMemoryByThread(ThreadIndex thread);
