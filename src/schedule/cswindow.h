// When schedules run. Times are local. A monthly schedule of the 31st runs on the last day of shorter months.
#pragma once

#include "schedule/cstables.h"

Date csAddTime(Date date, std::uint32_t count, TimeUnit unit);
std::uint32_t csDayOfWeek(Date date); // 0: Sunday

bool csRunsSeveralTimesADay(const Schedule& schedule);
bool csFitsPeriod(const Schedule& schedule); // in the classic style: each window ends before the next begins
// Faults of schedules in the enhanced style. csCountsTwice: days are given by their number in the month and by week or
// weekday. csLacksEndOfMonth: weekdays or weekends without the first or last week. csNeverComes: no day fits.
bool csCountsTwice(const Schedule& schedule);
bool csLacksEndOfMonth(const Schedule& schedule);
bool csNeverComes(const Schedule& schedule);

struct ScheduleWindow {
    Date start{}, deadline{}; // forever: the window never closes
    bool isNone() const { return start.isNone(); }
};
// The window that is open at `now`, or the next one. None: the schedule has run for the last time, has expired by the
// window's start, or names no day that comes within four years. Windows of one schedule never overlap.
ScheduleWindow CsComputeNextExecution(const Schedule& schedule, Date now);
