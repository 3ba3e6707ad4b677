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
    systemSessions = 8 // of administrators with system authority, for as long as the server runs
};

bool isStorageAgent();
void admSetStorageAgent(bool agent); // by the main, before anything else starts

Date admGetStartDate();
void admSetStartDate(Date date);
unsigned admGetSessionsEnabled(); // SessionKinds
void admSetSessionsEnabled(unsigned kinds);

// Long-running threads ask once a cycle. Waits that last end by the halt routine of their own component.
bool admIsHalting();
void admWaitForHalt();                           // the main, while everybody else works
bool admWaitForHalt(std::uint32_t milliseconds); // true: the server halts; false: the time is over

[[nodiscard]] bool admBeginHalt(); // by the halt routine; false: somebody has begun it already
void admEndHalt();                 // by the main, when all has stopped: the process may start the server again
