// The server's state as a whole. It can be read with any mutex held.
#include "kernel/serverstate.h"

#include <atomic>

#include "platform/clock.h"
#include "platform/mutex.h"

static std::atomic<bool> storageAgent;
static std::atomic<unsigned> sessionsEnabled{noSessions};

static PkMutex dateMutex("start date"); // no other mutex is taken while this is held
static Date startDate GUARDED_BY(dateMutex);

static PkMutex haltMutex("halt", LockRank::availability);
static PkCondition haltBegun;
// Atomic, so pkIsHalting needs no mutex. Changing it under haltMutex keeps a waiter from missing
// the broadcast between its test and its wait.
static std::atomic<bool> halting; // changed under haltMutex

bool isStorageAgent() { return storageAgent; }
void pkSetStorageAgent(bool agent) { storageAgent = agent; }

Date pkGetStartDate()
{
    const Locked lock(dateMutex);
    return startDate;
}

void pkSetStartDate(Date date)
{
    const Locked lock(dateMutex);
    startDate = date;
}

unsigned pkGetSessionsEnabled() { return sessionsEnabled; }
void pkSetSessionsEnabled(unsigned kinds) { sessionsEnabled = kinds; }

bool pkIsHalting() { return halting; }

void pkWaitForHalt()
{
    const Locked lock(haltMutex);
    while (!halting) haltBegun.wait(haltMutex);
}

bool pkWaitForHalt(std::uint32_t milliseconds)
{
    // A fixed point in time, so an early wakeup does not restart the period.
    const std::uint64_t limit = clockMonotonicNs() + milliseconds * std::uint64_t{1'000'000};
    const Locked lock(haltMutex);
    // When the time is up the flag is read once more, so a halt that began meanwhile still counts.
    while (!halting)
        if (!haltBegun.waitUntil(haltMutex, limit)) return halting;
    return true;
}

bool pkBeginHalt()
{
    const Locked lock(haltMutex);
    // Of several callers only the first finds false here and wakes the waiters; the others learn
    // that a halt is under way.
    if (halting.exchange(true)) return false;
    haltBegun.broadcast();
    return true;
}

void pkEndHalt()
{
    // Wakes nobody, since the waiters wait only for the flag to become true.
    const Locked lock(haltMutex);
    halting = false;
}
