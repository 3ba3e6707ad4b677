// The times at which schedules run.
#include <gtest/gtest.h>

#include "output/format.h"
#include "schedule/cswindow.h"

// Checks csComputeNextExecution, which takes a schedule and a moment and gives the window that is
// open then or else the next one. The helpers build schedules, and on, with and until can be
// nested to change single properties. The first test compares a table of schedules with the
// windows expected, the second follows long chains of windows from one deadline to the next, and
// the third repeats the table form across a change to summer time. A window includes its start but
// not its deadline: one that ends at 21:00 is over at 21:00.
static Date at(int year, int month, int day, int hour = 0, int minute = 0, int second = 0)
{
    // The year is stored in one byte as its distance from 1900, so 2024 becomes 124 and years
    // before 1900 or after 2155 do not fit.
    return {static_cast<std::uint8_t>(year - 1900), static_cast<std::uint8_t>(month),
            static_cast<std::uint8_t>(day),         static_cast<std::uint8_t>(hour),
            static_cast<std::uint8_t>(minute),      static_cast<std::uint8_t>(second)};
}

static DaySet setOf(std::size_t bytes, std::initializer_list<unsigned> bits)
{
    DaySet set(bytes, '\0');
    for (const unsigned bit : bits) csAdd(set, bit);
    return set;
}

static Schedule every(std::uint32_t period, TimeUnit unit, Date start)
{
    // What is not set here keeps its default; the cases rely on a window of one hour on any day of
    // the week.
    Schedule schedule{"D", "S"};
    schedule.start = start;
    schedule.period = period;
    schedule.periodUnits = unit;
    return schedule;
}

static Schedule on(std::initializer_list<unsigned> months, std::initializer_list<unsigned> days,
                   std::initializer_list<unsigned> weeks, std::initializer_list<unsigned> weekdays)
{
    // The start supplies the time of day, so these windows open at 20:00, and none opens before
    // 2024.
    Schedule schedule = every(0, TimeUnit::bySets, at(2024, 1, 1, 20));
    schedule.dayOfWeek = csDaysBySets;
    schedule.months = setOf(2, months);
    // A day counted from the beginning of the month is written as 31 plus its number, so 31 + 5 is
    // the 5th; csLastDay is the last day.
    schedule.daysOfMonth = setOf(8, days);
    schedule.weeksOfMonth = setOf(1, weeks);
    schedule.daysOfWeek = setOf(2, weekdays);
    return schedule;
}

// Changes a copy. The duration is overwritten even when it is not given, and a schedule made by on
// must get csDaysBySets again, or its sets of days would no longer apply.
static Schedule with(Schedule schedule, std::uint32_t dayOfWeek, std::uint32_t duration = 1,
                     TimeUnit units = TimeUnit::hours)
{
    schedule.dayOfWeek = dayOfWeek;
    schedule.duration = duration;
    schedule.durationUnits = units;
    return schedule;
}

static Schedule until(Schedule schedule, Date expiration)
{
    schedule.expiration = expiration;
    return schedule;
}

TEST(ScheduleWindows, FollowFromTheSchedule)
{
    // The expected result when no window is left: the schedule ran once, has expired, names a day
    // that does not exist, or has reached the end of the calendar.
    const Date never{};
    // A window that would overlap the next is cut one minute before it: with 10 hours every 6
    // hours, the one from 06:00 ends at 11:59, and at 11:59:30 the next is that of 12:00. Months
    // are counted from the original start, so a schedule from 31 January runs on 29 February and
    // again on 31 March, not on the 29th. On the last day of 2154 the window from 23:00 would end
    // beyond the calendar, so none is given.
    const struct {
        const char* what;
        Schedule schedule;
        Date now, start, deadline;
    } cases[] = {
        {"a day's window is closed", every(1, TimeUnit::days, at(2024, 3, 4, 20)), at(2024, 3, 5, 21, 30),
         at(2024, 3, 6, 20), at(2024, 3, 6, 21)},
        {"it is open", every(1, TimeUnit::days, at(2024, 3, 4, 20)), at(2024, 3, 5, 20, 59), at(2024, 3, 5, 20),
         at(2024, 3, 5, 21)},
        {"weekdays from a Saturday", with(every(1, TimeUnit::days, at(2024, 3, 2, 8)), csWeekday), at(2024, 3, 1),
         at(2024, 3, 4, 8), at(2024, 3, 4, 9)},
        {"every day, but only on Mondays", with(every(1, TimeUnit::days, at(2024, 3, 1, 8)), 1, 3, TimeUnit::days),
         at(2024, 3, 8), at(2024, 3, 11, 8), at(2024, 3, 14, 8)},
        {"once and over", every(0, TimeUnit::once, at(2024, 3, 4, 20)), at(2024, 3, 4, 21), never, never},
        {"once, without end", with(every(0, TimeUnit::once, at(2024, 3, 4)), csAnyDay, 0, TimeUnit::indefinite),
         at(2030, 1, 1), at(2024, 3, 4), foreverDate},
        {"windows longer than the period", with(every(6, TimeUnit::hours, at(2024, 3, 4)), csAnyDay, 10),
         at(2024, 3, 4, 7), at(2024, 3, 4, 6), at(2024, 3, 4, 11, 59)},
        {"the minute between two such", with(every(6, TimeUnit::hours, at(2024, 3, 4)), csAnyDay, 10),
         at(2024, 3, 4, 11, 59, 30), at(2024, 3, 4, 12), at(2024, 3, 4, 17, 59)},
        {"every ten seconds", every(10, TimeUnit::seconds, at(1970, 1, 1)), at(2024, 3, 4, 0, 0, 5), at(2024, 3, 4),
         at(2024, 3, 4, 0, 0, 10)},
        {"every five seconds of a Friday",
         with(every(5, TimeUnit::seconds, at(2024, 3, 6, 10)), 5, 1, TimeUnit::seconds), at(2024, 3, 8, 10, 0, 7),
         at(2024, 3, 8, 10, 0, 10), at(2024, 3, 8, 10, 0, 11)},
        {"monthly from the 31st", every(1, TimeUnit::months, at(2024, 1, 31, 8)), at(2024, 2, 1), at(2024, 2, 29, 8),
         at(2024, 2, 29, 9)},
        {"and later", every(1, TimeUnit::months, at(2024, 1, 31, 8)), at(2024, 3, 1), at(2024, 3, 31, 8),
         at(2024, 3, 31, 9)},
        {"yearly from the 29th of February", every(1, TimeUnit::years, at(2024, 2, 29, 8)), at(2028, 1, 1),
         at(2028, 2, 29, 8), at(2028, 2, 29, 9)},
        {"from long before the reference day", with(every(1, TimeUnit::weeks, at(1950, 1, 1, 8)), csSunday),
         at(2024, 3, 5), at(2024, 3, 10, 8), at(2024, 3, 10, 9)},
        {"expired before the next one", until(every(1, TimeUnit::weeks, at(2024, 3, 4, 8)), at(2024, 3, 10, 23, 59)),
         at(2024, 3, 5), never, never},
        {"the end of the calendar", every(1, TimeUnit::days, at(2154, 12, 31, 23)), at(2154, 12, 31, 23, 59, 59), never,
         never},

        {"the last day of February", on({2}, {csLastDay}, {csAny}, {csAny}), at(2025, 1, 1), at(2025, 2, 28, 20),
         at(2025, 2, 28, 21)},
        {"the 31st", on({csAny}, {31 + 31}, {csAny}, {csAny}), at(2024, 4, 1), at(2024, 5, 31, 20),
         at(2024, 5, 31, 21)},
        {"the 31st of February", on({2}, {31 + 31}, {csAny}, {csAny}), at(2024, 4, 1), never, never},
        {"no month at all is any", on({}, {1 + 31}, {csAny}, {csAny}), at(2024, 4, 2), at(2024, 5, 1, 20),
         at(2024, 5, 1, 21)},
        {"the first weekday, a Monday the 3rd", on({csAny}, {csAny}, {csFirstWeek}, {csOnWeekdays}), at(2024, 5, 31),
         at(2024, 6, 3, 20), at(2024, 6, 3, 21)},
        {"the first weekday was a Thursday", on({csAny}, {csAny}, {csFirstWeek}, {csOnWeekdays}), at(2024, 8, 3),
         at(2024, 9, 2, 20), at(2024, 9, 2, 21)},
        {"the last weekend day", on({csAny}, {csAny}, {csLastWeek}, {csOnWeekends}), at(2024, 8, 1),
         at(2024, 8, 31, 20), at(2024, 8, 31, 21)},
        {"the third Friday and Sunday", on({csAny}, {csAny}, {3}, {csSun, csSun + 5}), at(2024, 3, 16),
         at(2024, 3, 17, 20), at(2024, 3, 17, 21)},
        {"a window of three days that meets the next",
         with(on({csAny}, {csAny}, {csAny}, {csSun, csSun + 1}), csDaysBySets, 3, TimeUnit::days), at(2024, 3, 10, 21),
         at(2024, 3, 10, 20), at(2024, 3, 11, 19, 59)},
    };
    for (const auto& one : cases) {
        const ScheduleWindow window = csComputeNextExecution(one.schedule, one.now);
        // The text comes first so that a failure shows readable times; the line after it compares
        // the dates themselves.
        EXPECT_EQ(fmtDateStr(window.start), fmtDateStr(one.start)) << one.what;
        EXPECT_EQ(window.start, one.start) << one.what;
        EXPECT_EQ(window.deadline, one.deadline) << one.what;
    }
}

// Later windows stay the same when the schedule begins later.
TEST(ScheduleWindows, DoNotDependOnTheWayToThem)
{
    const Schedule cases[] = {with(every(5, TimeUnit::days, at(2020, 1, 1, 7)), csWeekday),
                              with(every(7, TimeUnit::hours, at(2020, 1, 1, 7)), csAnyDay, 2),
                              with(every(3, TimeUnit::weeks, at(2020, 1, 1, 7)), csWeekend, 2, TimeUnit::days),
                              on({csAny}, {csAny}, {csFirstWeek}, {csOnWeekdays}), on({1, 6}, {31 + 5}, {}, {})};
    for (const Schedule& schedule : cases) {
        // The start moves by one whole period, which keeps the later windows in place: with 5
        // days, 1 January becomes 6 January. A single day would shift them. Schedules by sets take
        // just the time of day from their start, so there one day is enough.
        Schedule later = schedule;
        later.start = schedule.isEnhanced() ? addDays(schedule.start, 1)
                                            : csAddTime(schedule.start, schedule.period, schedule.periodUnits);
        // 30 days lie beyond the later start as well, which is at most three weeks after the
        // first.
        ScheduleWindow window = csComputeNextExecution(schedule, addDays(schedule.start, 30));
        for (int i = 0; i < 300; i++) {
            const ScheduleWindow next = csComputeNextExecution(schedule, window.deadline);
            if (next.isNone()) break; // the end of the calendar
            // The deadline is outside its window, so asking at that moment must lead to a later
            // window and not to the same one again.
            ASSERT_GE(next.start, window.deadline);
            EXPECT_EQ(csComputeNextExecution(later, window.deadline).start, next.start);
            // Asking at the very start of a window must give that window, not the one after it.
            EXPECT_EQ(csComputeNextExecution(schedule, next.start).start, next.start);
            window = next;
        }
        // The loop stores no empty window, so this checks that the first calculation found one.
        EXPECT_FALSE(window.isNone());
    }
}

// On 25 March 2029 the time from 02:00 to 03:00 does not exist.
TEST(ScheduleWindows, GoWithTheClocksInSpring)
{
    // At 01:59 the next start would be 02:10, which the clocks skip, so each case expects 03:10,
    // and the deadline is counted from there. The durations are short enough for the window before
    // to be closed: with quarters of an hour it runs from 01:55 to 01:58, whereas five minutes
    // would keep it open at 01:59.
    const Date start = at(2029, 3, 1, 2, 10), night = at(2029, 3, 25, 1, 59);
    const struct {
        const char* what;
        Schedule schedule;
        Date start, deadline;
    } cases[] = {
        {"a day's window comes an hour later", with(every(1, TimeUnit::days, start), csAnyDay, 15, TimeUnit::minutes),
         at(2029, 3, 25, 3, 10), at(2029, 3, 25, 3, 25)},
        {"so does one of each second hour", with(every(2, TimeUnit::hours, start), csAnyDay, 5, TimeUnit::minutes),
         at(2029, 3, 25, 3, 10), at(2029, 3, 25, 3, 15)},
        {"an hourly one is the next one", with(every(1, TimeUnit::hours, start), csAnyDay, 5, TimeUnit::minutes),
         at(2029, 3, 25, 3, 10), at(2029, 3, 25, 3, 15)},
        {"as is one of each quarter", with(every(15, TimeUnit::minutes, start), csAnyDay, 3, TimeUnit::minutes),
         at(2029, 3, 25, 3, 10), at(2029, 3, 25, 3, 13)},
    };
    // Central European time with its rules written out, so the test does not depend on the time
    // zone of the machine: summer time begins on the last Sunday of March at 02:00.
    setenv("TZ", "CET-1CEST,M3.5.0,M10.5.0/3", 1);
    for (const auto& one : cases) {
        const ScheduleWindow window = csComputeNextExecution(one.schedule, night);
        EXPECT_EQ(window.start, one.start) << one.what;
        EXPECT_EQ(window.deadline, one.deadline) << one.what;
    }
    // The variable holds for the whole process, so it must go before other tests run. The loop
    // uses EXPECT, which goes on after a failure; ASSERT would return with the variable still set.
    unsetenv("TZ");
}
