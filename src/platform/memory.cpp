#include "platform/memory.h"

#include <sys/mman.h>
#include <unistd.h>

#include <cstdio>
#include <memory>

void memPreferLargePages(void* start, std::size_t bytes) { (void)madvise(start, bytes, MADV_HUGEPAGE); }

std::size_t memOfProcess()
{
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> figures(std::fopen("/proc/self/statm", "re"), std::fclose);
    std::size_t pages = 0;
    if (!figures || std::fscanf(figures.get(), "%*u %zu", &pages) != 1) return 0;
    return pages * static_cast<std::size_t>(sysconf(_SC_PAGESIZE));
}
