// The clocks over those of the system. The wall clock of the process is kept from leaps of the machine's, and has
// besides what tests have added.
#include "platform/clock.h"

#include <cstdlib>
#include <ctime>

static constexpr std::int64_t secondMs = 1000, hourMs = 3600 * secondMs;

static std::atomic<std::int64_t> jumpedSeconds;

static timespec readClock(clockid_t clock)
{
    timespec now;
    clock_gettime(clock, &now);
    return now;
}

static std::int64_t readMs(clockid_t clock)
{
    const timespec now = readClock(clock);
    return std::int64_t{now.tv_sec} * secondMs + now.tv_nsec / 1'000'000;
}

// ---- The wall clock ------------------------------------------------------------------------------------------------

bool WallClock::isNear(std::int64_t begin, std::int64_t other)
{
    return other != unknown && std::abs(begin - other) <= hourMs;
}

bool WallClock::wasWrongAtStart(std::int64_t machineMs, std::int64_t passedMs) const
{
    return ranUntilMs != unknown && passedMs - startedMs < hourMs &&
           std::abs(machineMs - ranUntilMs) < std::abs(beginMs + passedMs - ranUntilMs);
}

std::int64_t WallClock::read(std::int64_t machineMs, std::int64_t passedMs)
{
    const std::int64_t begin = machineMs - passedMs, own = beginMs;
    const bool hasLeapt = own != unknown && !isNear(begin, own), isBack = hasLeapt && isNear(begin, formerBeginMs);
    if (hasLeapt && !isNear(begin, leaptBeginMs)) {
        leaptAtMs = passedMs;
        leaptBeginMs = begin;
    }
    if (hasLeapt && !isBack && !wasWrongAtStart(machineMs, passedMs) && passedMs - leaptAtMs < hourMs)
        return own + passedMs;
    if (hasLeapt) formerBeginMs = isBack ? unknown : own;
    if (own == unknown || std::abs(begin - own) > secondMs) beginMs = begin; // seldom, so that threads can share them
    if (leaptBeginMs != unknown) leaptBeginMs = unknown;
    return machineMs;
}

void WallClock::follow()
{
    leaptBeginMs = unknown;
    beginMs = unknown;
}

std::int64_t WallClock::leapMs() const
{
    const std::int64_t leapt = leaptBeginMs, own = beginMs;
    return leapt == unknown || own == unknown ? 0 : leapt - own;
}

WallClock& clockOfProcess()
{
    static WallClock clock(readMs(CLOCK_BOOTTIME));
    return clock;
}

std::int64_t clockMilliseconds()
{
    return clockOfProcess().read(readMs(CLOCK_REALTIME), readMs(CLOCK_BOOTTIME)) + jumpedSeconds * secondMs;
}

std::int64_t clockSeconds() { return clockMilliseconds() / secondMs; }
void clockJump(std::int64_t seconds) { jumpedSeconds += seconds; }

// ---- What has passed -----------------------------------------------------------------------------------------------

std::int64_t clockPassedSeconds() { return readMs(CLOCK_BOOTTIME) / secondMs; }

std::uint64_t clockMonotonicNs()
{
    const timespec now = readClock(CLOCK_MONOTONIC);
    return static_cast<std::uint64_t>(now.tv_sec) * 1'000'000'000 + static_cast<std::uint64_t>(now.tv_nsec);
}
