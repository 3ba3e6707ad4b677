// The system's clocks.
#pragma once

#include <cstdint>

inline constexpr std::uint64_t nsPerSecond = 1'000'000'000, nsPerMinute = 60 * nsPerSecond;

std::int64_t clockSeconds();      // wall clock, seconds since 1970
std::int64_t clockMilliseconds(); // wall clock
std::uint64_t clockMonotonicNs();
std::int64_t clockPassedSeconds();    // uptime of the machine, including the time that it slept
void clockPass(std::int64_t seconds); // for tests: adds to this process's wall clock and uptime
void clockJump(std::int64_t seconds); // for tests: sets this process's wall clock ahead
