// The server's state as a whole. It can be read with any mutex held.
#include "kernel/admavail.h"

#include <atomic>

#include "platform/clock.h"
#include "platform/mutex.h"

static std::atomic<bool> storageAgent;
static std::atomic<unsigned> sessionsEnabled{noSessions};

static PkMutex dateMutex("start date"); // no other mutex is taken while this is held
static Date startDate GUARDED_BY(dateMutex);

static PkMutex haltMutex("halt", LockRank::availability);
static PkCondition haltBegun;
// Readers test this without the mutex. Changes are made under it so that a halt cannot begin
// between a waiter's test and its wait, where the broadcast would be lost.
static std::atomic<bool> halting; // changed under haltMutex

bool isStorageAgent() { return storageAgent; }
void admSetStorageAgent(bool agent) { storageAgent = agent; }

Date admGetStartDate()
{
    const Locked lock(dateMutex);
    return startDate;
}

void admSetStartDate(Date date)
{
    const Locked lock(dateMutex);
    startDate = date;
}

unsigned admGetSessionsEnabled() { return sessionsEnabled; }
void admSetSessionsEnabled(unsigned kinds) { sessionsEnabled = kinds; }

bool admIsHalting() { return halting; }

void admWaitForHalt()
{
    const Locked lock(haltMutex);
    while (!halting) haltBegun.wait(haltMutex);
}

bool admWaitForHalt(std::uint32_t milliseconds)
{
    // The factor has 64 bits because 5000 milliseconds, as nanoseconds, already exceed 32 bits.
    // The limit is a fixed point in time, so waking early does not prolong the wait.
    const std::uint64_t limit = clockMonotonicNs() + milliseconds * std::uint64_t{1'000'000};
    const Locked lock(haltMutex);
    // After a timeout the flag is read once more, as a halt may have begun meanwhile.
    while (!halting)
        if (!haltBegun.waitUntil(haltMutex, limit)) return halting;
    return true;
}

bool admBeginHalt()
{
    const Locked lock(haltMutex);
    // The exchange lets just one caller begin the halt; others get false until admEndHalt.
    if (halting.exchange(true)) return false;
    haltBegun.broadcast();
    return true;
}

void admEndHalt()
{
    const Locked lock(haltMutex);
    halting = false;
}
