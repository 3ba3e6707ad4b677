// Latches: locks on single objects, for work during which the mutex that guards them is given back. They are taken and
// given back under that mutex, always the same one for a latch.
//
//     const Locked lock(mutex);
//     const LatchHeld latch(descriptor.latch, latchShared, mutex, HERE);
//     {
//         const Unlocked unlocked(mutex);
//         ...
//     }
//
// A thread does not ask for a latch that it holds.
#pragma once

#include "kernel/here.h"
#include "platform/mutex.h"

enum LatchMode { latchShared = 0, latchExclusive = 1, latchSharedNoWait = 2, latchExclusiveNoWait = 3 };

// Held by any number of sharers or by one thread alone. As long as somebody waits to hold it alone, no more sharers get
// it.
class Latch
{
public:
    // False only without waiting. The mutex is given back while this waits.
    [[nodiscard]] bool acquire(LatchMode mode, pkMutex& mutex, SourceLine requester) REQUIRES(mutex);
    void release(); // under the mutex

private:
    bool isFreeFor(bool exclusive) const;
    void waitFor(bool exclusive, pkMutex& mutex, SourceLine requester) REQUIRES(mutex);

    // All guarded by the callers' mutex.
    int count = 0; // of sharers; -1: held alone
    int waitingExclusive = 0;
    SourceLine holder{}; // the last one who got it
    pkCondition exclusiveFree;
    pkCondition sharedFree;
};

// Held by one thread; remembers by which line.
class XLatch
{
public:
    void acquire(pkMutex& mutex, SourceLine requester) REQUIRES(mutex); // gives the mutex back while it waits
    void release();                                                     // under the mutex
    bool isHeld() const { return held; }                                // under the mutex

private:
    bool held = false;
    SourceLine holder{};
    pkCondition notHeld;
};

// Hold a latch for a scope, which may end with or without the mutex held.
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
    explicit operator bool() const { return held; } // false: it was not free, and the mode does not wait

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

std::string latchShowMonitor(); // in whole lines: which threads wait for a latch now, and who held it
