// Read-ahead. A page is entered in the pool, latched, before its read begins.
#include <deque>

#include "db/buf_private.h"
#include "kernel/pkthread.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "platform/point.h"

static constexpr int fewestReaders = 4, readers = 8;

namespace
{
struct Prefetch {
    PkMutex mutex{"pages to be read ahead"};
    PkCondition wanted;
    std::deque<PageAddr> pages GUARDED_BY(mutex);
    // `most` grows while the disk answers quickly.
    int reading GUARDED_BY(mutex) = 0, most GUARDED_BY(mutex) = fewestReaders;
    bool ends GUARDED_BY(mutex) = false;
    std::vector<ThreadIndex> threads; // used only by the thread that starts and ends the pool
};
Prefetch prefetch;
} // namespace

// Enters a page that is to be read, latched exclusively. Null: it is in the pool already, or no frame is free.
static BufDesc* enter(PageAddr page) NO_THREAD_SAFETY_ANALYSIS
{
    if (bufIsInPool(page)) return nullptr;
    BufDesc* const desc = bufFindFrame();
    if (!desc || bufEnterPage(*desc, page)) return desc;
    desc->latch.release();
    return nullptr;
}

// Reads pages. False: there was nothing to read.
static bool readAhead(std::span<const PageAddr> wanted) NO_THREAD_SAFETY_ANALYSIS
{
    std::array<BufDesc*, lvmMaxBatch> descs;
    std::array<LvmPage, lvmMaxBatch> pages;
    std::size_t count = 0;
    for (const PageAddr page : wanted) {
        BufDesc* const desc = enter(page);
        if (!desc) continue;
        descs[count] = desc;
        pages[count++] = {page, desc->frame};
    }
    if (count == 0) return false;
    TRACE(BUF, "Reading %zu pages ahead, from page %u on\n", count, pages[0].page);
    (void)POINT("buf.prefetch");
    lvmReadAhead(lvDb, {pages.data(), count});
    for (std::size_t i = 0; i < count; i++) {
        if (!pages[i].buffer || !bufIsSound(descs[i]->frame)) bufForgetPage(*descs[i]);
        descs[i]->uses = 1;
        descs[i]->latch.release();
    }
    BUFV->reads += count;
    return true;
}

// Takes consecutive pages, which the disk reads in one piece. Another thread takes the following ones.
static std::size_t takePages(std::span<PageAddr> taken) REQUIRES(prefetch.mutex)
{
    std::size_t count = 0;
    const auto follows = [&](PageAddr page) { return page == taken[count - 1] + 1 || page + 1 == taken[count - 1]; };
    while (count < taken.size() && !prefetch.pages.empty() && (count == 0 || follows(prefetch.pages.front()))) {
        taken[count++] = prefetch.pages.front();
        prefetch.pages.pop_front();
    }
    if (!prefetch.pages.empty()) prefetch.wanted.signal();
    return count;
}

static int prefetchThread()
{
    static constexpr std::uint64_t soonNs = 5'000'000; // a faster read has not moved a disk's arm
    std::array<PageAddr, lvmMaxBatch> taken;
    const Locked lock(prefetch.mutex);
    while (!prefetch.ends) {
        if (prefetch.pages.empty() || prefetch.reading >= prefetch.most) {
            prefetch.wanted.wait(prefetch.mutex);
            continue;
        }
        const std::size_t count = takePages(taken);
        const std::uint64_t begin = clockMonotonicNs();
        bool isRead;
        prefetch.reading++;
        {
            const Unlocked unlocked(prefetch.mutex);
            isRead = readAhead({taken.data(), count});
        }
        prefetch.reading--;
        const int change = !isRead ? 0 : clockMonotonicNs() - begin < soonNs ? 1 : -1;
        prefetch.most = std::clamp(prefetch.most + change, fewestReaders, readers);
    }
    return 0;
}

void bufPrefetch(std::span<const PageAddr> pages)
{
    const Locked lock(prefetch.mutex);
    prefetch.pages.insert(prefetch.pages.end(), pages.begin(), pages.end());
    while (prefetch.pages.size() > BUFV->size / 2) prefetch.pages.pop_front(); // scans are past the oldest pages
    prefetch.wanted.signal();
}

int bufStartPrefetch()
{
    {
        const Locked lock(prefetch.mutex);
        prefetch.ends = false;
        prefetch.pages.clear();
    }
    for (int i = 0; i < readers; i++) {
        ThreadIndex thread;
        if (pkCreateThread("DbBufferPreFetcher", prefetchThread, &thread) != 0) return -1;
        prefetch.threads.push_back(thread);
    }
    return 0;
}

void bufStopPrefetch()
{
    {
        const Locked lock(prefetch.mutex);
        prefetch.ends = true;
        prefetch.wanted.broadcast();
    }
    for (const ThreadIndex thread : prefetch.threads) pkJoinThread(thread);
    prefetch.threads.clear();
}
