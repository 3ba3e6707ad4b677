/*
 * Calculates with dates, differences and the server clock, and then reads the dates and times that
 * users type. Tests that depend on the present put the clock at a fixed moment first. The clock,
 * the server time offsets and the formats in the options are shared by the whole process, so each
 * test puts back what it moved or set.
 */
#include "kernel/date.h"

#include "kernel/options.h"
#include "platform/clock.h"

// Years count from 1900, so 124 is 2024. The time is two seconds before midnight, and a small step
// already crosses a leap day and a month.
static constexpr Date leapDay{124, 2, 29, 23, 59, 58};

static std::string iso(Date date)
{
    char text[40];
    std::snprintf(text, sizeof text, "%d-%02d-%02d %02d:%02d:%02d", date.fullYear(), date.month, date.day, date.hour,
                  date.minute, date.second);
    return text;
}

// Holds the clock at half past midnight on 1 March 2024 for as long as it lives. The clock keeps
// running, so the tests compare no seconds of the present.
struct FirstOfMarch {
    // The distance is taken before the jump and kept, so that the destructor can go back by the
    // same amount without losing the time that has passed.
    const std::int64_t jump = dateToTime({124, 3, 1, 0, 30, 0}) - clockSeconds();
    FirstOfMarch() { clockJump(jump); }
    ~FirstOfMarch() { clockJump(-jump); }
};

TEST(Dates, SumsCarryThroughTheCalendar)
{
    EXPECT_EQ(iso(addSeconds(leapDay, 2)), "2024-03-01 00:00:00");
    EXPECT_EQ(iso(addSeconds({124, 3, 1, 0, 0, 0}, -1)), "2024-02-29 23:59:59");
    EXPECT_EQ(iso(addDays(leapDay, 366)), "2025-03-01 23:59:58");
    // A day that the target month lacks becomes its last day, and the time stays: 29 February plus
    // 12 months is 28 February.
    EXPECT_EQ(iso(addMonths(leapDay, 12)), "2025-02-28 23:59:58");
    EXPECT_EQ(iso(addMonths({124, 1, 31, 1, 2, 3}, -2)), "2023-11-30 01:02:03");
    EXPECT_EQ(lengthOfMonth(2000, 2), 29);
    EXPECT_EQ(lengthOfMonth(2100, 2), 28);
}

TEST(Dates, NoneAndForeverStayAndEverythingElseIsCutToTheCalendar)
{
    for (const Date date : {noDate, foreverDate}) {
        EXPECT_EQ(addDays(date, 1), date);
        EXPECT_EQ(addMonths(date, -1), date);
        // Differences are otherwise not negative, so -1 can stand for one that does not exist.
        EXPECT_EQ(secondsBetween(leapDay, date), -1);
    }
    // 65535 days are about 179 years, which would lead to 2203. Sums stop at the ends of the years
    // 1901 to 2154, so they stay distinct from noDate and foreverDate.
    EXPECT_EQ(iso(addDays(leapDay, 65535)), "2154-12-31 23:59:59"); // the longest retention
    EXPECT_EQ(iso(addDays(leapDay, -65535)), "1901-01-01 00:00:00");
    EXPECT_LT(noDate, addDays(leapDay, -65535));
    EXPECT_GT(foreverDate, addDays(leapDay, 65535));
}

TEST(Dates, DifferencesAreThoseOfTheCalendar)
{
    // From 29 February to 1 March of the next year are 366 days, less the 86398 seconds already
    // gone on the first.
    EXPECT_EQ(secondsBetween({125, 3, 1, 0, 0, 0}, leapDay), 366 * 86400 - 86398);
    EXPECT_EQ(secondsBetween(leapDay, {124, 3, 1, 0, 0, 0}), 2);
    // Calendar days count here, not spans of 24 hours: two seconds across midnight make one day.
    // In the other order the result is 0, whereas secondsBetween ignores the order.
    EXPECT_EQ(daysBetween({124, 3, 1, 0, 0, 0}, leapDay), 1);
    EXPECT_EQ(daysBetween(leapDay, {124, 3, 1, 0, 0, 0}), 0);
}

TEST(Dates, OnlyDaysOfTheCalendarAreValid)
{
    EXPECT_TRUE(isValidDate(leapDay));
    // The first seven have just one field out of range each; years 0 and 255 are outside the
    // calendar as well.
    for (const Date date :
         {Date{123, 2, 29, 0, 0, 0}, Date{124, 0, 1, 0, 0, 0}, Date{124, 13, 1, 0, 0, 0}, Date{124, 1, 0, 0, 0, 0},
          Date{124, 1, 1, 24, 0, 0}, Date{0, 1, 1, 0, 0, 0}, Date{255, 1, 1, 0, 0, 0}, noDate, foreverDate})
        EXPECT_FALSE(isValidDate(date)) << iso(date);
    // The second argument admits noDate, the third foreverDate.
    EXPECT_TRUE(isValidDate(noDate, true, false));
    EXPECT_TRUE(isValidDate(foreverDate, false, true));
}

TEST(Dates, TheClockOfTheServerIsFollowed)
{
    const FirstOfMarch now;
    EXPECT_EQ(iso(localDate()).substr(0, 16), "2024-03-01 00:30");
    EXPECT_EQ(timeToDate(dateToTime(leapDay)), leapDay);
    const Date before = gmtDate();
    // The first amount moves local time, the second GMT, each in seconds.
    moveServerTime(-3600, 86400);
    EXPECT_EQ(iso(localDate()).substr(0, 16), "2024-02-29 23:30");
    EXPECT_EQ(iso(applyServerTimeOffset(leapDay)), "2024-02-29 22:59:58");
    EXPECT_EQ(daysBetween(gmtDate(), before), 1);
    moveServerTime(3600, -86400);
}

TEST(DateOperands, DaysAreReadInTheFormatInForceAndCountedFromToday)
{
    const FirstOfMarch now;
    // BOTM counts from the first of this month, so +9 gives the 10th, and EOLM from the last day
    // of the month before. The form with the year first is read in each format tried, but a year
    // of two digits is not.
    const std::tuple<int, const char*, const char*> cases[] = {
        {1, "02/29/2024", "2024-02-29"},
        {2, "29/02/2024", "2024-02-29"},
        {4, " 1.3.2024 ", "2024-03-01"},
        {1, "2024-02-29", "2024-02-29"},
        {0, "2024-02-29", "2024-02-29"},
        {1, "today", "2024-03-01"},
        {1, "TODAY-1", "2024-02-29"},
        {1, "Today + 31", "2024-04-01"},
        {1, "-7", "2024-02-23"},
        {1, "BOTM+9", "2024-03-10"},
        {1, "EOLM", "2024-02-29"},
        {1, "eolm-1", "2024-02-28"},
        {1, "29/02/2024", ""},
        {1, "02/30/2024", ""},
        {1, "02/29/24", ""},
        {1, "2024-02-29x", ""},
        {1, "", ""},
        {1, "TODAY-", ""},
        {1, "TODAY+-1", ""},
        {1, "YESTERDAY", ""},
        {1, "TODAY+99999999999", ""},
    };
    for (const auto& [format, text, expected] : cases) {
        options.dateFormat = format;
        // The odd time must survive, because parseDate may set only the day.
        Date date{1, 1, 1, 4, 5, 6};
        const int rc = parseDate(text, date);
        EXPECT_EQ(rc ? "" : iso(date), *expected ? expected + std::string(" 04:05:06") : "") << text;
    }
    options.dateFormat = 1;
}

TEST(DateOperands, TimesAreReadInTheFormatInForceAndCountedFromNow)
{
    const FirstOfMarch now;
    // A number without a colon counts hours: NOW+2 is 02:30. With one it is hours and minutes, so
    // 00:30 less 0:31 is 23:59 on the day before.
    const std::tuple<int, const char*, const char*> cases[] = {
        {1, "10:00", "2024-03-01 10:00"},
        {1, "23:05:09", "2024-03-01 23:05"},
        {2, "23.05.09", "2024-03-01 23:05"},
        {3, "23h05m09", "2024-03-01 23:05"},
        {4, "11:05:09 pm", "2024-03-01 23:05"},
        {4, "11:05 PM", "2024-03-01 23:05"},
        {2, "23:05", "2024-03-01 23:05"},
        {1, "NOW", "2024-03-01 00:30"},
        {1, "now-0:31", "2024-02-29 23:59"},
        {1, "NOW+2", "2024-03-01 02:30"},
        {1, "-1:00", "2024-02-29 23:30"},
        {1, "24:00", ""},
        {1, "10", ""},
        {1, "NOW-", ""},
        {1, "NOW-1:", ""},
        {1, "LATER", ""},
        {1, "10:00:60", ""},
        {1, "", ""},
    };
    for (const auto& [format, text, expected] : cases) {
        options.timeFormat = format;
        Date date{124, 3, 1, 0, 0, 0};
        const int rc = parseTime(text, date);
        EXPECT_EQ(rc ? "" : iso(date).substr(0, 16), expected) << text;
    }
    options.timeFormat = 1;
    // Without a day there is nothing to carry into: going back over midnight changes the hour, and
    // the date stays none.
    Date timeOnly;
    EXPECT_EQ(parseTime("NOW-1", timeOnly), 0);
    EXPECT_EQ(timeOnly.hour, 23);
    EXPECT_TRUE(timeOnly.isNone());
}
