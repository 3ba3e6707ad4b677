// The summary of what sessions, processes and tape mounts have done.
#pragma once

#include "command/admtables.h"

// Adds a row in a transaction of its own; a row without an end time gets the present time. An error is only reported.
// Does nothing while the summary is off.
void admInsertActivitySummary(ActivitySummary summary);

// The row of the process or session with this number that began at this time. TbRc: tbNotFound.
[[nodiscard]] int admGetActivitySummary(std::uint32_t number, Date start, ActivitySummary& summary);
