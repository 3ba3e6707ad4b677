// The summary: a row for every process, session and tape mount that has ended.
#pragma once

#include "command/admtables.h"

// In a transaction of its own; without an end it has ended now. What goes wrong is told, and harms nobody. Nothing
// happens while the summary is off.
void admInsertActivitySummary(ActivitySummary summary);

// The one with this number that began then. TbRc: tbNotFound.
[[nodiscard]] int admGetActivitySummary(std::uint32_t number, Date start, ActivitySummary& summary);
