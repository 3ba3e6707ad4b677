/*
 * Adds each call's counts to static sums, which have no lock, so calls must not overlap.
 */
#include "client/progress.h"

#include <unistd.h>

#include <cstdint>
#include <cstdio>

#include "platform/clock.h"

void addProgress(std::size_t files, std::size_t bytes)
{
    static const bool isSeen = isatty(STDERR_FILENO) == 1;
    // Starts at the first call, so work under a second shows nothing.
    static std::uint64_t shownNs = clockMonotonicNs();
    static std::size_t allFiles = 0, allBytes = 0;
    allFiles += files;
    allBytes += bytes;
    if (!isSeen || clockMonotonicNs() - shownNs < 1'000'000'000) return;
    shownNs = clockMonotonicNs();
    // Rounds down: 1'999'999 bytes show as 1 MB.
    std::fprintf(stderr, "%zu files, %zu MB\r", allFiles, allBytes / 1'000'000);
}
