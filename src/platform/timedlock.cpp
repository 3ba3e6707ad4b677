/*
 * Tries up to 250 times, 10 ms apart, so for about 2.5 s, to take a mutex, but takes nothing if
 * the calling thread already holds it, and then leaves the release to the outer holder.
 */
#include "platform/timedlock.h"

#include "platform/thread.h"

static bool acquireSoon(PkMutex& mutex) NO_THREAD_SAFETY_ANALYSIS
{
    static constexpr int tries = 250;
    for (int i = 0; i < tries && !mutex.heldByMe(); i++) {
        if (mutex.tryAcquire()) return true;
        threadSleep(10);
    }
    return false;
}

TimedLock::TimedLock(PkMutex& mutex) NO_THREAD_SAFETY_ANALYSIS : mutex(mutex),
                                                                 taken(acquireSoon(mutex)),
                                                                 isHeld(mutex.heldByMe())
{
}

TimedLock::~TimedLock() NO_THREAD_SAFETY_ANALYSIS
{
    if (taken) mutex.release();
}
