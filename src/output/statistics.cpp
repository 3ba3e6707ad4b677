// Running statistics. Mean and variance are updated with each sample.
#include "output/statistics.h"

#include <algorithm>
#include <cmath>

#include "output/stream.h"

void statAddSample(double value, Statistics& statistics)
{
    const bool isFirst = statistics.count++ == 0;
    statistics.minimum = isFirst ? value : std::min(statistics.minimum, value);
    statistics.maximum = isFirst ? value : std::max(statistics.maximum, value);
    const double distance = value - statistics.mean;
    statistics.mean += distance / static_cast<double>(statistics.count);
    statistics.varianceSum += distance * (value - statistics.mean);
}

void outShowStats(OutStreamDesc* out, const Statistics& statistics)
{
    if (statistics.count == 0) return outPrintf(out, "  *** no sampled data ***~");
    const double deviation = std::sqrt(statistics.varianceSum / static_cast<double>(statistics.count));
    outPrintf(out, "  Mean=%3.2f, StdDev=%3.2f, Min=%3.2f, Max=%3.2f, Samples=%llu~", statistics.mean, deviation,
              statistics.minimum, statistics.maximum, static_cast<unsigned long long>(statistics.count));
}
