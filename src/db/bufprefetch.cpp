// Reading ahead. A page is entered in the pool, latched, before its read begins: whoever wants it waits for this read,
// and no old image can come back over a newer one.
#include <deque>

#include "db/buf_private.h"
#include "kernel/pkthread.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/point.h"

namespace
{
struct Prefetch {
    pkMutex mutex{"&BUFV->preFetchMutex"};
    pkCondition wanted{"&BUFV->preFetchRequired"};
    std::deque<PageAddr> pages GUARDED_BY(mutex);
    bool ends GUARDED_BY(mutex) = false;
    std::vector<ThreadIndex> threads; // of whoever starts and ends the pool
};
Prefetch prefetch;
} // namespace

// Null: the page is there, or no frame is free, which is no reason to wait here.
static bufDesc* enter(PageAddr page) NO_THREAD_SAFETY_ANALYSIS
{
    if (bufIsInPool(page)) return nullptr;
    bufDesc* const desc = bufFindFrame();
    if (!desc || bufEnterPage(*desc, page)) return desc;
    desc->latch.release();
    return nullptr;
}

// Pages that cannot be read are left to those who need them.
static void readAhead(std::span<const PageAddr> wanted) NO_THREAD_SAFETY_ANALYSIS
{
    std::array<bufDesc*, lvmMaxBatch> descs;
    std::array<lvmPage, lvmMaxBatch> pages;
    std::size_t count = 0;
    for (const PageAddr page : wanted) {
        bufDesc* const desc = enter(page);
        if (!desc) continue;
        descs[count] = desc;
        pages[count++] = {page, desc->frame};
    }
    if (count == 0) return;
    TRACE(BUF, "Reading %zu pages ahead, from page %u on\n", count, pages[0].page);
    (void)POINT("buf.prefetch");
    lvmReadAhead(lvDb, {pages.data(), count});
    for (std::size_t i = 0; i < count; i++) {
        if (!pages[i].buffer) bufForgetPage(*descs[i]);
        descs[i]->uses = 1;
        descs[i]->latch.release();
    }
    BUFV->reads += count;
}

static std::size_t takePages(std::span<PageAddr> taken) REQUIRES(prefetch.mutex)
{
    const std::size_t count = std::min(taken.size(), prefetch.pages.size());
    const auto end = prefetch.pages.begin() + static_cast<std::ptrdiff_t>(count);
    std::copy(prefetch.pages.begin(), end, taken.begin());
    prefetch.pages.erase(prefetch.pages.begin(), end);
    return count;
}

static int prefetchThread()
{
    std::array<PageAddr, lvmMaxBatch> taken;
    const Locked lock(prefetch.mutex);
    while (!prefetch.ends) {
        if (const std::size_t count = takePages(taken)) {
            const Unlocked unlocked(prefetch.mutex);
            readAhead({taken.data(), count});
        } else {
            prefetch.wanted.wait(prefetch.mutex);
        }
    }
    return 0;
}

void bufPrefetch(std::span<const PageAddr> pages)
{
    const Locked lock(prefetch.mutex);
    prefetch.pages.insert(prefetch.pages.end(), pages.begin(), pages.end());
    pages.size() > lvmMaxBatch ? prefetch.wanted.broadcast() : prefetch.wanted.signal();
}

int bufStartPrefetch()
{
    static constexpr int readers = 4;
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
