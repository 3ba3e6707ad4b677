// The clocks over those of the system. The wall clock of the process is the machine's plus what tests have added.
#include "platform/clock.h"

#include <atomic>
#include <ctime>

static std::atomic<std::int64_t> jumpedSeconds;

static timespec readClock(clockid_t clock)
{
    timespec now;
    clock_gettime(clock, &now);
    return now;
}

std::int64_t clockSeconds() { return clockMilliseconds() / 1000; }

std::int64_t clockMilliseconds()
{
    const timespec now = readClock(CLOCK_REALTIME);
    return (now.tv_sec + jumpedSeconds.load(std::memory_order_relaxed)) * 1000 + now.tv_nsec / 1'000'000;
}

std::uint64_t clockMonotonicNs()
{
    const timespec now = readClock(CLOCK_MONOTONIC);
    return static_cast<std::uint64_t>(now.tv_sec) * 1'000'000'000 + static_cast<std::uint64_t>(now.tv_nsec);
}

void clockJump(std::int64_t seconds) { jumpedSeconds += seconds; }
