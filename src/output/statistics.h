// Running statistics; the samples are not kept.
#pragma once

#include <cstdint>

class OutStreamDesc;

struct Statistics {
    std::uint64_t count = 0;
    double mean = 0;
    double varianceSum = 0; // the sum of the squared distances from the mean
    double minimum = 0, maximum = 0;
};

void statAddSample(double value, Statistics& statistics);
void outShowStats(OutStreamDesc* out, const Statistics& statistics); // one line
