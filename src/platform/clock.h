// The clocks. Everything that asks for the time asks here, so that a test can jump a month ahead.
#pragma once

#include <cstdint>

std::int64_t clockSeconds();          // wall clock, seconds since 1970
std::int64_t clockMilliseconds();     // wall clock
std::uint64_t clockMonotonicNs();     // never goes back; for intervals
std::int64_t clockPassedSeconds();    // since the machine was started, its sleep included, whatever the wall clock says
void clockPass(std::int64_t seconds); // for tests: so much time passes in this process, added up over calls
void clockJump(std::int64_t seconds); // for tests: the wall clock of this process is set ahead, added up over calls
