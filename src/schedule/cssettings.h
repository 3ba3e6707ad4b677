// The settings for all schedules.
#pragma once

#include "accounts/answer.h"
#include "schedule/cstables.h"

// Start step, after policy: reads the settings. 0, or an error.
int csInit();

SchedulerSettings csGetSettings();
const char* csModeText(SchedulingMode mode);
int csMostSessions(); // number of sessions that may work for schedules

// Reads the settings for a change, and locks them until the transaction ends.
[[nodiscard]] AdmAnswer csGetSettingsForChange(TmTxnDesc* txn, SchedulerSettings& settings);

// Registers a routine that is called after each commit that has changed settings, plans or addresses of clients.
void csAtChange(void (*routine)());
