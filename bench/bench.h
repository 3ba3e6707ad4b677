// What the benchmarks share: each prints Korb's figure beside that of a peer on the same work, and the ratio.
#pragma once

#include <algorithm>
#include <vector>

#include "platform/clock.h"

// Seconds that the work takes, as the median of several runs.
template <typename Work> double medianSeconds(int runs, Work work)
{
    std::vector<double> seconds;
    for (int run = 0; run < runs; run++) {
        const std::uint64_t start = clockMonotonicNs();
        work();
        seconds.push_back(static_cast<double>(clockMonotonicNs() - start) / 1e9);
    }
    std::nth_element(seconds.begin(), seconds.begin() + runs / 2, seconds.end());
    return seconds[runs / 2];
}
