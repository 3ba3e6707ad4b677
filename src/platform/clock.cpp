// The system's clocks, plus the time that tests have added.
#include "platform/clock.h"

#include <atomic>
#include <ctime>

static constexpr std::int64_t secondMs = 1000;

// addedSeconds counts in the wall clock and in the uptime, jumpedSeconds in the wall clock alone.
// The monotonic clock follows neither.
static std::atomic<std::int64_t> jumpedSeconds, addedSeconds;

static timespec readClock(clockid_t clock)
{
    timespec now;
    clock_gettime(clock, &now);
    return now;
}

static std::int64_t readMs(clockid_t clock)
{
    const timespec now = readClock(clock);
    // Cuts off the rest below a millisecond: 5 s and 999'999'999 ns give 5999.
    return std::int64_t{now.tv_sec} * secondMs + now.tv_nsec / 1'000'000;
}

std::int64_t clockMilliseconds() { return readMs(CLOCK_REALTIME) + (jumpedSeconds + addedSeconds) * secondMs; }

std::int64_t clockSeconds() { return clockMilliseconds() / secondMs; }
void clockJump(std::int64_t seconds) { jumpedSeconds += seconds; }

// Leaves out jumpedSeconds, so that a jump of the date does not look like time that has passed.
std::int64_t clockPassedSeconds() { return readMs(CLOCK_BOOTTIME) / secondMs + addedSeconds; }
void clockPass(std::int64_t seconds) { addedSeconds += seconds; }

std::uint64_t clockMonotonicNs()
{
    const timespec now = readClock(CLOCK_MONOTONIC);
    return static_cast<std::uint64_t>(now.tv_sec) * 1'000'000'000 + static_cast<std::uint64_t>(now.tv_nsec);
}
