/*
 * Supplies memory blocks and estimates how much more the process can take. Small blocks come from
 * the C++ heap and large ones from mmap(), and the deleter picks the matching way back by the
 * block's size. The estimate combines the machine's figures with the control group limits, all
 * read from text files of the kernel.
 */
#include "platform/memory.h"

#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <new>
#include <string>

#include "platform/file.h"

void memPreferLargePages(void* start, std::size_t bytes) { (void)madvise(start, bytes, MADV_HUGEPAGE); }

static constexpr std::size_t largePage = 2 << 20;

MemPiece memTake(std::size_t bytes)
{
    if (bytes < memFromSystem) return {static_cast<char*>(::operator new(bytes)), {bytes}};
    void* const start = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (start == MAP_FAILED) throw std::bad_alloc();
    if (bytes >= largePage) memPreferLargePages(start, bytes); // large pages are allocated much faster
    return {static_cast<char*>(start), {bytes}};
}

void MemFree::operator()(char* start) const
{
    // `bytes` must be the size given to memTake(), because it alone tells which of the two ways
    // the block was allocated.
    if (bytes < memFromSystem)
        ::operator delete(start);
    else
        munmap(start, bytes);
}

// The lowest memory limit of this process's control group and of the groups above it.
static std::uint64_t limitOfGroups()
{
    std::string text, group;
    unsigned long long limit;
    std::uint64_t least = UINT64_MAX;
    const std::size_t at = fileReadAll("/proc/self/cgroup", text) ? std::string::npos : text.find("0::/");
    if (at != std::string::npos) group = text.substr(at + 3, text.find('\n', at) - at - 3);
    // Goes up one group at a time: "/a/b", "/a", then the empty name for the root. A file that is
    // absent or says "max" sets no limit.
    for (;; group.resize(group.rfind('/'))) {
        if (fileReadAll("/sys/fs/cgroup" + group + "/memory.max", text) == 0 &&
            std::sscanf(text.c_str(), "%llu", &limit) == 1)
            least = std::min<std::uint64_t>(least, limit);
        if (group.empty()) return least;
    }
}

std::uint64_t memAvailable()
{
    std::string text;
    unsigned long long ofMachineKB;
    std::uint64_t available = UINT64_MAX;
    const std::size_t at = fileReadAll("/proc/meminfo", text) ? std::string::npos : text.find("MemAvailable:");
    if (at != std::string::npos && std::sscanf(&text[at], "MemAvailable: %llu", &ofMachineKB) == 1)
        available = ofMachineKB * 1024;
    const std::uint64_t limit = limitOfGroups(); // assumes that other processes of the group use little
    // A process already above the limit gets 0, as the inner minimum keeps the subtraction from
    // wrapping around.
    return std::min(available, limit - std::min<std::uint64_t>(limit, memOfProcess()));
}

std::size_t memOfProcess()
{
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> figures(std::fopen("/proc/self/statm", "re"), std::fclose);
    std::size_t pages = 0;
    // The first figure, the total size, is skipped; the second is the number of resident pages.
    if (!figures || std::fscanf(figures.get(), "%*u %zu", &pages) != 1) return 0;
    return pages * static_cast<std::size_t>(sysconf(_SC_PAGESIZE));
}
