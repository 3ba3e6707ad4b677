// The schedule manager: one thread looks at the plan whenever a window opens or closes. It runs the server's own
// commands, notes which windows were not used, and plans the next ones.
#pragma once

#include "schedule/cstables.h"

int csStartManager(); // start step; 0, or -1 after a message
void csHalt();        // waits for the commands that still run; their sessions are ended after a while
bool csIsManagerActive();

// Whether the event is of a server command that was interrupted: it has begun, has not ended, and does not run.
bool csIsInterrupted(const ScheduleEvent& event);
