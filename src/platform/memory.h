// Memory: large blocks directly from the system, and how much is free.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

void memPreferLargePages(void* start, std::size_t bytes);

struct MemFree {
    std::size_t bytes = 0;
    void operator()(char* start) const;
};
using MemPiece = std::unique_ptr<char[], MemFree>;
inline constexpr std::size_t memFromSystem = 132 << 10; // blocks of at least this size are zeroed and start at a page
// Takes a block of memory. From memFromSystem bytes on, it goes back to the system as soon as it is freed.
[[nodiscard]] MemPiece memTake(std::size_t bytes);

template <typename T> struct MemAllocator { // memory by memTake for containers
    using value_type = T;
    MemAllocator() = default;
    template <typename U> MemAllocator(const MemAllocator<U>&) {}
    T* allocate(std::size_t count) { return reinterpret_cast<T*>(memTake(count * sizeof(T)).release()); }
    void deallocate(T* start, std::size_t count) { MemFree{count * sizeof(T)}(reinterpret_cast<char*>(start)); }
    friend bool operator==(const MemAllocator&, const MemAllocator&) { return true; }
};

std::uint64_t memAvailable(); // free memory, or what the control group's limit leaves, if that is less
std::size_t memOfProcess();   // resident memory of this process; 0: unknown
