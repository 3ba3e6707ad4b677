// Common parts of the benchmarks. Each prints Korb's result, that of another program or method for the same work, and
// the ratio.
#pragma once

#include <algorithm>
#include <vector>

#include "platform/clock.h"

inline double median(std::vector<double>& values)
{
    const auto middle = values.begin() + static_cast<std::ptrdiff_t>(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end());
    return *middle;
}

// The median of several runs.
template <typename Work> double medianSeconds(int runs, Work work)
{
    std::vector<double> seconds;
    for (int run = 0; run < runs; run++) {
        const std::uint64_t start = clockMonotonicNs();
        work();
        seconds.push_back(static_cast<double>(clockMonotonicNs() - start) / 1e9);
    }
    return median(seconds);
}
