// The schedule manager: one thread looks at the plan whenever a window opens or closes.
#pragma once

#include "schedule/cstables.h"

int csStartManager(); // 0, or -1 after a message
void csHalt();        // waits for the commands that still run; their sessions are ended after a while
bool csIsManagerActive();

// Whether the event is of a server command that was interrupted.
bool csIsInterrupted(const ScheduleEvent& event);
