// A thread polls a taken latch for some microseconds, then sleeps until its release.
#include "platform/rwlatch.h"

#include "platform/relax.h"

void PkRwLatch::rest(std::uint32_t seen, unsigned& looks)
{
    static constexpr unsigned looksBeforeSleep = 1000;
    if (++looks < looksBeforeSleep) return relaxThread();
    sleepers.fetch_add(1);
    state.wait(seen); // returns at once when the state has changed meanwhile
    sleepers.fetch_sub(1);
}

void PkRwLatch::waitAlone() NO_THREAD_SAFETY_ANALYSIS
{
    unsigned looks = 0;
    std::uint32_t seen = state.fetch_add(waiter) + waiter;
    while ((seen & (alone | sharers)) || !state.compare_exchange_weak(seen, seen - waiter + alone)) {
        if (seen & (alone | sharers)) rest(seen, looks);
        seen = state.load();
    }
}

void PkRwLatch::waitShared() NO_THREAD_SAFETY_ANALYSIS
{
    unsigned looks = 0;
    while (!tryAcquireShared()) {
        const std::uint32_t seen = state.load();
        if (seen >= waiter) rest(seen, looks);
    }
}
