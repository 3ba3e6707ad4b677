#include "platform/clock.h"

#include <gtest/gtest.h>

static constexpr std::int64_t minute = 60'000, hour = 60 * minute, year = 365 * 24 * hour, start = 50 * year;

struct ClockTest : testing::Test {
    WallClock clock{0};
    std::int64_t passed = 0;
    std::int64_t after(std::int64_t ms, std::int64_t aheadMs) // what it shows, less the right time
    {
        passed += ms;
        return clock.read(start + passed + aheadMs, passed) - start - passed;
    }
};

TEST_F(ClockTest, LeapsCountWhenTheyHaveLastedForAnHour)
{
    EXPECT_EQ(after(0, 0), 0);
    EXPECT_EQ(after(minute, -59 * minute), -59 * minute); // somebody has set it
    EXPECT_EQ(after(minute, 0), 0);
    EXPECT_EQ(after(minute, year), 0);
    EXPECT_EQ(clock.leapMs(), year);
    EXPECT_EQ(after(minute, 0), 0);
    EXPECT_EQ(clock.leapMs(), 0);
    EXPECT_EQ(after(minute, -2 * hour), 0);
    EXPECT_EQ(after(59 * minute, year), 0); // another one: its hour begins
    EXPECT_EQ(after(59 * minute, year), 0);
    EXPECT_EQ(after(minute, year), year);
    EXPECT_EQ(clock.leapMs(), 0);
    EXPECT_EQ(after(minute, 0), 0); // back where it was
    EXPECT_EQ(after(minute, year), 0);
    clock.follow();
    EXPECT_EQ(after(minute, year), year);
}

TEST_F(ClockTest, AWrongStartIsMendedAtOnce)
{
    clock.hasRunUntil(start - 3 * hour);
    EXPECT_EQ(after(0, year), year);
    EXPECT_EQ(after(minute, 0), 0);
    EXPECT_EQ(after(minute, 2 * year), 0); // from here on it was right
    EXPECT_EQ(after(2 * hour, 0), 0);
    EXPECT_EQ(after(minute, -5 * hour), 0); // nearer, but long after the start
}
