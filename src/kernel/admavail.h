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
void admSetStorageAgent(bool agent); // called before anything else starts

Date admGetStartDate();
void admSetStartDate(Date date);
unsigned admGetSessionsEnabled(); // a set of SessionKinds
void admSetSessionsEnabled(unsigned kinds);

// Long-running threads ask this in every cycle.
bool admIsHalting();
void admWaitForHalt();                           // called by the main thread
bool admWaitForHalt(std::uint32_t milliseconds); // true: the server halts

[[nodiscard]] bool admBeginHalt(); // false: a halt has begun already
void admEndHalt();                 // called after all components have stopped
