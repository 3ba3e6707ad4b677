// When schedules run. Times are local.
#pragma once

#include "schedule/cstables.h"

Date csAddTime(Date date, std::uint32_t count, TimeUnit unit);

bool csRunsSeveralTimesADay(const Schedule& schedule);
bool csFitsPeriod(const Schedule& schedule); // classic style: whether a window fits into the period
// Faults in the enhanced style.
bool csCountsTwice(const Schedule& schedule);     // both days of the month and weeks or days of the week are given
bool csLacksEndOfMonth(const Schedule& schedule); // WEEKDAY or WEEKEND needs FIRST or LAST as the only week
bool csNeverComes(const Schedule& schedule);      // no day of the next four years fits

struct ScheduleWindow {
    Date start{}, deadline{};
    bool isNone() const { return start.isNone(); }
};
// The window that is open at `now`, or the next one. None: the schedule runs no more, or not within four years.
ScheduleWindow csComputeNextExecution(const Schedule& schedule, Date now);
