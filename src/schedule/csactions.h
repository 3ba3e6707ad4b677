// The schedules of DEFINE CLIENTACTION, which client nodes run once. Their names are "@" and a number.
#pragma once

#include <vector>

#include "accounts/answer.h"
#include "schedule/cstables.h"

[[nodiscard]] AdmAnswer csNextActionName(std::string& name); // a name that was never used before
Schedule csMakeAction(const std::string& domain);            // with a window that opens now

struct AwaitedEvent {
    std::string domain{}, schedule{};
    Date start{};
    std::vector<std::uint32_t> nodes{};
};
// Waits until each node has used its window or missed it, or until the administrator who waits is gone. Returns the
// highest return code that a node has reported.
int csWaitForScheduleEvents(const std::vector<AwaitedEvent>& events, class OutStreamDesc* out);

[[nodiscard]] AdmAnswer csDelGenSchedules(std::uint32_t& count); // deletes actions older than clientActionDays
