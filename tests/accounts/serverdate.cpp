#include "accounts/serverdate.h"

#include "accountsfixture.h"
#include "platform/clock.h"

static constexpr std::int64_t hour = 3600, day = 24 * hour;

static std::string look() { return admIsDateBehind() ? "behind" : admCheckServerDate() ? "right" : "ahead"; }

static std::string lookAfter(std::int64_t leap)
{
    clockJump(leap);
    const std::string found = look();
    clockJump(-leap);
    return found;
}

TEST_F(Administration, ADateThatHasBeenRightForAnHourCounts)
{
    EXPECT_EQ(lookAfter(26 * day), "right");
    EXPECT_EQ(lookAfter(28 * day), "ahead");
    EXPECT_EQ(lookAfter(-365 * day), "right"); // the server may have been set up with a wrong clock
    admWatchServerDate();
    restart();
    EXPECT_EQ(lookAfter(-365 * day), "right");

    clockPass(hour);
    admWatchServerDate();
    EXPECT_EQ(lookAfter(23 * hour), "right");
    EXPECT_EQ(lookAfter(2 * day), "ahead");
    EXPECT_EQ(lookAfter(-2 * day), "behind");
    clockPass(40 * day);
    EXPECT_EQ(look(), "right");
    clockPass(-40 * day);

    restart();
    EXPECT_EQ(lookAfter(26 * day), "right"); // the server may have been halted that long
    EXPECT_EQ(lookAfter(28 * day), "ahead");
    EXPECT_EQ(lookAfter(-2 * day), "behind");

    clockJump(-2 * day);
    EXPECT_NEAR(static_cast<double>(secondsFromTo(localDate(), admGetCountedDate())), 2 * day, 3);
    clockPass(2 * hour);
    admWatchServerDate(); // stores no date while the date is in doubt
    EXPECT_EQ(look(), "behind");
    EXPECT_EQ(admAcceptServerDate(), admOk);
    EXPECT_EQ(look(), "right");
    restart();
    EXPECT_EQ(look(), "right");

    clockJump(26 * day); // from now on the server never runs for a whole hour
    admNoteHalt();
    restart();
    EXPECT_EQ(lookAfter(26 * day), "right");
    EXPECT_EQ(lookAfter(-26 * day), "right");
    EXPECT_EQ(lookAfter(-28 * day), "behind");
    clockJump(hour);
    admNoteHalt();
    restart();
    EXPECT_EQ(lookAfter(-2 * day), "behind"); // the second halt has confirmed the date that the first one noted
    clockPass(-3 * hour);
    clockJump(-24 * day - hour);
}
