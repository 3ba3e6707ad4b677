// Latches: locks on single objects, for work that releases the mutex guarding the object. A latch is taken and released
// under this mutex.
//
//     const Locked lock(mutex);
//     const LatchHeld latch(descriptor.latch, latchShared, mutex, HERE);
//     {
//         const Unlocked unlocked(mutex);
//         ...
//     }
//
// A thread must not take a latch that it already holds.
#pragma once

#include "kernel/here.h"
#include "platform/mutex.h"

enum LatchMode { latchShared, latchExclusive };

// Held by many sharers or by one thread alone.
class Latch
{
public:
    void acquire(LatchMode mode, PkMutex& mutex, SourceLine requester) REQUIRES(mutex); // releases the mutex in a wait
    void release();                                                                     // under the mutex
    bool isHeld() const { return count != 0; }                                          // under the mutex

private:
    bool isFreeFor(LatchMode mode) const;

    // The members below are guarded by the caller's mutex.
    int count = 0; // number of sharers; -1: held exclusively
    int waitingExclusive = 0;
    SourceLine holder{}; // the source line that got the latch last
    PkCondition exclusiveFree;
    PkCondition sharedFree;
};

// Holds a latch for a scope. At the end of the scope the mutex may be held or not.
class LatchHeld
{
public:
    LatchHeld(Latch& latch, LatchMode mode, PkMutex& mutex, SourceLine requester) REQUIRES(mutex)
        : latch(latch), mutex(mutex)
    {
        latch.acquire(mode, mutex, requester);
    }
    ~LatchHeld();
    LatchHeld(const LatchHeld&) = delete;
    LatchHeld& operator=(const LatchHeld&) = delete;

private:
    Latch& latch;
    PkMutex& mutex;
};

std::string latchShowMonitor(); // which threads wait for a latch
