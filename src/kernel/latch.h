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

enum LatchMode { latchShared = 0, latchExclusive = 1, latchSharedNoWait = 2, latchExclusiveNoWait = 3 };

// Held by many sharers or by one thread alone.
class Latch
{
public:
    // False: another thread holds the latch, and the mode does not wait. The mutex is released during a wait.
    [[nodiscard]] bool acquire(LatchMode mode, pkMutex& mutex, SourceLine requester) REQUIRES(mutex);
    void release(); // under the mutex

private:
    bool isFreeFor(bool exclusive) const;
    void waitFor(bool exclusive, pkMutex& mutex, SourceLine requester) REQUIRES(mutex);

    // The members below are guarded by the caller's mutex.
    int count = 0; // number of sharers; -1: held exclusively
    int waitingExclusive = 0;
    SourceLine holder{}; // the source line that got the latch last
    pkCondition exclusiveFree;
    pkCondition sharedFree;
};

// A latch that one thread holds at a time.
class XLatch
{
public:
    void acquire(pkMutex& mutex, SourceLine requester) REQUIRES(mutex); // releases the mutex during a wait
    void release();                                                     // under the mutex
    bool isHeld() const { return held; }                                // under the mutex

private:
    bool held = false;
    SourceLine holder{};
    pkCondition notHeld;
};

// Holds a latch for a scope. At the end of the scope the mutex may be held or not.
class LatchHeld
{
public:
    LatchHeld(Latch& latch, LatchMode mode, pkMutex& mutex, SourceLine requester) REQUIRES(mutex)
        : latch(latch), mutex(mutex), held(latch.acquire(mode, mutex, requester))
    {
    }
    ~LatchHeld();
    LatchHeld(const LatchHeld&) = delete;
    LatchHeld& operator=(const LatchHeld&) = delete;
    explicit operator bool() const { return held; }

private:
    Latch& latch;
    pkMutex& mutex;
    const bool held;
};

class XLatchHeld
{
public:
    XLatchHeld(XLatch& latch, pkMutex& mutex, SourceLine requester) REQUIRES(mutex) : latch(latch), mutex(mutex)
    {
        latch.acquire(mutex, requester);
    }
    ~XLatchHeld();
    XLatchHeld(const XLatchHeld&) = delete;
    XLatchHeld& operator=(const XLatchHeld&) = delete;

private:
    XLatch& latch;
    pkMutex& mutex;
};

std::string latchShowMonitor(); // which threads wait for a latch
