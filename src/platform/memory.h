// Memory as the system gives it.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

// For much memory that is read here and there: the processor finds a place in it faster when it lies in large pages.
// The system may ignore that.
void memPreferLargePages(void* start, std::size_t bytes);

// For much memory that is needed for a short time. The system has a large piece back as soon as it is given back, where
// the heap of each thread would keep it. Exhausted memory is std::bad_alloc.
struct MemFree {
    std::size_t bytes = 0;
    void operator()(char* start) const;
};
using MemPiece = std::unique_ptr<char[], MemFree>;
inline constexpr std::size_t memFromSystem = 132 << 10; // from this size on it is cleared, and begins a page
[[nodiscard]] MemPiece memTake(std::size_t bytes);

template <typename T> struct MemAllocator { // the same for a container
    using value_type = T;
    MemAllocator() = default;
    template <typename U> MemAllocator(const MemAllocator<U>&) {}
    T* allocate(std::size_t count) { return reinterpret_cast<T*>(memTake(count * sizeof(T)).release()); }
    void deallocate(T* start, std::size_t count) { MemFree{count * sizeof(T)}(reinterpret_cast<char*>(start)); }
    friend bool operator==(const MemAllocator&, const MemAllocator&) { return true; }
};

std::uint64_t memAvailable(); // bytes that can still be had, as the system estimates it; UINT64_MAX: it does not tell
std::size_t memOfProcess();   // bytes that this process holds in real memory; 0: the system does not tell
