// What holds for all schedules, and the start of the scheduler's tables.
#pragma once

#include "command/admanswer.h"
#include "schedule/cstables.h"

// Start step of a server, after policy: reads the settings, and makes them in a new database. 0, or not after a
// message.
int csInit();

SchedulerSettings csGetSettings(); // a copy
const char* csModeText(SchedulingMode mode);
int csMostSessions(); // that may work for schedules at a time

// For a change: keeps everybody else from changing them until the transaction ends. Others see it when that commits.
[[nodiscard]] AdmAnswer csGetSettingsForChange(tmTxnDesc* txn, SchedulerSettings& settings);

// Whoever plans looks again after each commit that has changed settings or windows. One for each purpose.
void csAtChange(void (*routine)());
