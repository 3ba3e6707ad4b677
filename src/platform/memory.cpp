#include "platform/memory.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cstdio>
#include <new>

void memPreferLargePages(void* start, std::size_t bytes) { (void)madvise(start, bytes, MADV_HUGEPAGE); }

static constexpr std::size_t largestOfHeap = 128 << 10, largePage = 2 << 20;

MemPiece memTake(std::size_t bytes)
{
    if (bytes <= largestOfHeap) return {static_cast<char*>(::operator new(bytes)), {bytes}};
    void* const start = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (start == MAP_FAILED) throw std::bad_alloc();
    if (bytes >= largePage) memPreferLargePages(start, bytes); // the system hands these out much faster
    return {static_cast<char*>(start), {bytes}};
}

void MemFree::operator()(char* start) const
{
    if (bytes <= largestOfHeap)
        ::operator delete(start);
    else
        munmap(start, bytes);
}

std::size_t memOfProcess()
{
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> figures(std::fopen("/proc/self/statm", "re"), std::fclose);
    std::size_t pages = 0;
    if (!figures || std::fscanf(figures.get(), "%*u %zu", &pages) != 1) return 0;
    return pages * static_cast<std::size_t>(sysconf(_SC_PAGESIZE));
}
