// The server's state as a whole.
#pragma once

#include <cstdint>

#include "kernel/date.h"

enum SessionKinds : unsigned {
    noSessions = 0,
    clientSessions = 1,
    adminSessions = 2,
    serverSessions = 4,
    allSessions = 7,
    systemSessions = 8 // of administrators with system authority
};

bool isStorageAgent();
void pkSetStorageAgent(bool agent); // called before anything else starts

Date pkGetStartDate();
void pkSetStartDate(Date date);
unsigned pkGetSessionsEnabled(); // a set of SessionKinds
void pkSetSessionsEnabled(unsigned kinds);

// Long-running threads ask this in every cycle.
bool pkIsHalting();
void pkWaitForHalt();                           // called by the main thread
bool pkWaitForHalt(std::uint32_t milliseconds); // true: the server halts

[[nodiscard]] bool pkBeginHalt(); // false: a halt has begun already
void pkEndHalt();                 // called after all components have stopped
