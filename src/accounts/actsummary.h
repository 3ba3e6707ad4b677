// The summary of what sessions, processes and tape mounts have done.
#pragma once

#include "accounts/tables.h"

// Adds a row in a transaction of its own. Without an end time in `summary`, the activity ends now. Errors are only
// reported.
void admInsertActivitySummary(ActivitySummary summary);

// Reads the row of the process or session with this number and start. TbRc; tbNotFound: there is none.
[[nodiscard]] TbRc admGetActivitySummary(std::uint32_t number, Date start, ActivitySummary& summary);
