// Client nodes ask the scheduler for their next work, and report its begin and end.
#pragma once

#include "schedule/cstables.h"
#include "session/session.h"

struct PendingSchedule {
    Schedule schedule{};
    Date token{}; // the window's start, by which the client names this run
    std::uint32_t minutesToStart = 0, minutesToEnd = 0;
};
inline constexpr std::uint32_t csWithoutEnd = 0xFFFFFFFF;

// Gives the next window of the node; tbNotFound: there is none.
[[nodiscard]] TbRc csGetPendingSchedule(std::uint32_t node, PendingSchedule& next);
// Notes that the client begins a run. tbExists: the client has already reported the end of this run.
[[nodiscard]] TbRc csStartScheduledOp(const SmSession& sess, const std::string& schedule, Date token);
struct ScheduleResult {
    std::uint32_t node = 0;
    std::string schedule{};
    Date token{};
    bool isSuccess = false;
    std::int32_t rc = 0;
};
[[nodiscard]] TbRc csReportResults(const ScheduleResult& result);

// Count the sessions that work for client schedules. 0: the new session is accepted.
int csStartSession();
void csEndSession();
int csFreeSessions(); // how many more would be accepted

// Whether a session of the event's node works for the event's window now.
bool csIsSchedOpRunning(const ScheduleEvent& event);
