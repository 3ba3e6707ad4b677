// A latch for single objects that many threads read and few change. For longer waits, use the Latch of kernel/latch.h.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>

#include "platform/annotations.h"
#include "platform/thread.h"

// While a thread waits for exclusive access, new sharers wait. So a thread must not take a latch that it already holds.
class CAPABILITY("latch") PkRwLatch
{
public:
    PkRwLatch() = default;
    PkRwLatch(const PkRwLatch&) = delete;
    PkRwLatch& operator=(const PkRwLatch&) = delete;

    void acquire() ACQUIRE()
    {
        if (!tryAcquire()) waitAlone();
    }
    [[nodiscard]] bool tryAcquire() TRY_ACQUIRE(true)
    {
        std::uint32_t free = 0;
        return state.compare_exchange_strong(free, alone);
    }
    void release() RELEASE()
    {
        state.fetch_sub(alone);
        wake();
    }
    void acquireShared() ACQUIRE_SHARED()
    {
        if (!tryAcquireShared()) waitShared();
    }
    [[nodiscard]] bool tryAcquireShared() TRY_ACQUIRE_SHARED(true)
    {
        if (state.load(std::memory_order_relaxed) >= waiter) return false;
        if (state.fetch_add(1) < waiter) return true;
        releaseShared();
        return false;
    }
    void releaseShared() RELEASE_SHARED()
    {
        const std::uint32_t before = state.fetch_sub(1);
        if (before > waiter && (before & sharers) == 1) wake(); // the last sharer leaves, and a thread may wait
    }

private:
    void waitAlone();
    void waitShared();
    void rest(std::uint32_t seen, unsigned& looks);
    void wake()
    {
        if (sleepers.load() != 0) state.notify_all();
    }

    // The parts of the state: number of sharers, number of threads that wait for exclusive access, exclusive access.
    static constexpr std::uint32_t sharers = 0xFFFF, waiter = 0x10000, alone = 0x80000000;
    std::atomic<std::uint32_t> state{0};
    std::atomic<std::uint32_t> sleepers{0};
};

// A latch for data that every operation reads and few change. The thread that takes a share must also give it back.
class CAPABILITY("latch") PkCommonLatch
{
public:
    void acquire() ACQUIRE() NO_THREAD_SAFETY_ANALYSIS
    {
        for (Part& part : parts) part.latch.acquire();
    }
    void release() RELEASE() NO_THREAD_SAFETY_ANALYSIS
    {
        for (Part& part : parts) part.latch.release();
    }
    void acquireShared() ACQUIRE_SHARED() NO_THREAD_SAFETY_ANALYSIS { mine().acquireShared(); }
    [[nodiscard]] bool tryAcquireShared() TRY_ACQUIRE_SHARED(true) NO_THREAD_SAFETY_ANALYSIS
    {
        return mine().tryAcquireShared();
    }
    void releaseShared() RELEASE_SHARED() NO_THREAD_SAFETY_ANALYSIS { mine().releaseShared(); }

private:
    struct alignas(64) Part {
        PkRwLatch latch;
    };
    PkRwLatch& mine() { return parts[threadOrdinal() % parts.size()].latch; }
    std::array<Part, 16> parts;
};

inline thread_local int latchesHeld = 0; // by this thread: those that it holds for a scope, and of database pages
struct CountedLatch {
    CountedLatch() { latchesHeld++; }
    ~CountedLatch() { latchesHeld--; }
    CountedLatch(const CountedLatch&) = delete;
    CountedLatch& operator=(const CountedLatch&) = delete;
};

// Hold one of the latches above for a scope.
template <typename RwLatch> class SCOPED_CAPABILITY LatchedShared
{
public:
    explicit LatchedShared(RwLatch& latch) ACQUIRE_SHARED(latch) : latch(latch) { latch.acquireShared(); }
    ~LatchedShared() RELEASE() { latch.releaseShared(); }

private:
    RwLatch& latch;
    const CountedLatch counted{};
};
template <typename RwLatch> class SCOPED_CAPABILITY LatchedAlone
{
public:
    explicit LatchedAlone(RwLatch& latch) ACQUIRE(latch) : latch(latch) { latch.acquire(); }
    ~LatchedAlone() RELEASE() { latch.release(); }

private:
    RwLatch& latch;
    const CountedLatch counted{};
};
