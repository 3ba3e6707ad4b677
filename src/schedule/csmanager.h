// The schedule manager: one thread looks at the plan whenever a window opens or closes. It runs the server's own
// commands, notes which windows nobody has used, and plans the next ones.
#pragma once

#include "schedule/cstables.h"

int csStartManager(); // start step; 0, or not after a message
void csHalt();        // waits for the commands that still run; whoever could keep them has been cancelled
bool csIsManagerActive();

// Whether it is of a command of the server that has begun and does not run: a kill has ended it.
bool csIsInterrupted(const ScheduleEvent& event);
