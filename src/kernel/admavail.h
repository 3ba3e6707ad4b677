// The server's state as a whole: when it started, whether it takes sessions, whether it is halting.
#pragma once

#include <cstdint>

#include "kernel/date.h"

enum SessionKinds : unsigned {
    noSessions = 0,
    clientSessions = 1,
    adminSessions = 2,
    serverSessions = 4,
    allSessions = 7,
    systemSessions = 8 // of administrators with system authority; no command disables them
};

bool isStorageAgent();
void admSetStorageAgent(bool agent); // called before anything else starts

Date admGetStartDate();
void admSetStartDate(Date date);
unsigned admGetSessionsEnabled(); // SessionKinds
void admSetSessionsEnabled(unsigned kinds);

// Long-running threads ask this in every cycle. Threads that wait are woken by the halt routine of their component.
bool admIsHalting();
void admWaitForHalt();                           // for the main thread, while the server works
bool admWaitForHalt(std::uint32_t milliseconds); // true: the server halts; false: the time is over

[[nodiscard]] bool admBeginHalt(); // for the halt routine; false: a halt has begun already
void admEndHalt();                 // after all components have stopped: the process may start the server again
