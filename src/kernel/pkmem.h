// Checked memory, for buffers that devices, volumes and other programs' interfaces work on: zero-filled blocks between
// guards, which the displays know by the line and the thread that took them. Everything else lives in containers.
#pragma once

#include <cstddef>
#include <memory>
#include <span>

#include "kernel/here.h"
#include "kernel/pkthread.h"

inline constexpr std::size_t pkPageSize = 4096;

// Aligned for any type, from 32 KB up to a page. Null: there is no memory left.
[[nodiscard]] void* pkAllocChecked(SourceLine place, std::size_t size);
// Reports a block whose guards are damaged, and leaves it alone. Null is reported too.
void pkFreeChecked(SourceLine place, void* block);

// One page, aligned, not cleared. Null: there is no memory left.
[[nodiscard]] void* pkPageAlloc();
void pkPageFree(void* page);

// A checked block that frees itself. Exhausted memory is std::bad_alloc here.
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
[[nodiscard]] PagePointer pkNewPage(); // exhausted memory is std::bad_alloc

// For the displays, in whole lines.
std::string pkShowMemory();                           // the live blocks, summed up by the lines that took them
std::string pkShowMemoryByThread(ThreadIndex thread); // those that one thread took
