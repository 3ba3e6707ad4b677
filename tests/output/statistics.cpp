/*
 * Checks the line that outShowStats writes for a set of samples, by reading it back from a stream.
 */
#include "output/statistics.h"

#include "output/stream.h"

static std::string shown(const Statistics& statistics)
{
    const OutStream stream = outOpenStream("AMENG", catchNothing, StreamType::command);
    outShowStats(stream.get(), statistics);
    StreamRecord record;
    EXPECT_EQ(outReadRecord(*stream, record), 0);
    outCloseStream(stream);
    return record.text;
}

TEST(Statistics, FiguresOfTheSamplesAreShown)
{
    Statistics statistics;
    EXPECT_EQ(shown(statistics), "  *** no sampled data ***");
    // The deviations -6, -3, 3 and 6 give 90 / 4 = 22.5, whose root is 4.74. The large base would
    // expose rounding errors in sums of squares.
    for (const double value : {1e9 + 4, 1e9 + 7, 1e9 + 13, 1e9 + 16}) statAddSample(value, statistics);
    EXPECT_EQ(shown(statistics), "  Mean=1000000010.00, StdDev=4.74, Min=1000000004.00, Max=1000000016.00, Samples=4");
}
