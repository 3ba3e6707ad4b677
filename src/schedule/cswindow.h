// When schedules run. Times are local. A monthly schedule of the 31st runs on the last day of shorter months.
#pragma once

#include "schedule/cstables.h"

Date csAddTime(Date date, std::uint32_t count, TimeUnit unit);
std::uint32_t csDayOfWeek(Date date); // 0: Sunday

bool csRunsSeveralTimesADay(const Schedule& schedule);
bool csFitsPeriod(const Schedule& schedule); // classic style: whether each window ends before the next begins
// Faults in the enhanced style. csCountsTwice: days of the month are given, and also weeks or days of the week.
// csLacksEndOfMonth: weekdays or weekends lack the first or last week, which they need. csNeverComes: no day fits.
bool csCountsTwice(const Schedule& schedule);
bool csLacksEndOfMonth(const Schedule& schedule);
bool csNeverComes(const Schedule& schedule);

struct ScheduleWindow {
    Date start{}, deadline{}; // forever: the window never closes
    bool isNone() const { return start.isNone(); }
};
// The window that is open at `now`, or the next one. None: the schedule runs no more, or not within four years.
// Windows of one schedule never overlap.
ScheduleWindow CsComputeNextExecution(const Schedule& schedule, Date now);
