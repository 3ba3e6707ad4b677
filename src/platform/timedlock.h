// A lock for reports: a failed thread may hold any mutex, so a report waits some seconds, then omits the data.
//
//     if (const TimedLock lock(mutex); lock) ...
#pragma once

#include "platform/mutex.h"

class SCOPED_CAPABILITY TimedLock // takes the mutex unless the calling thread holds it
{
public:
    explicit TimedLock(PkMutex& mutex) ACQUIRE(mutex);
    ~TimedLock() RELEASE();
    TimedLock(const TimedLock&) = delete;
    TimedLock& operator=(const TimedLock&) = delete;
    explicit operator bool() const { return isHeld; }

private:
    PkMutex& mutex;
    const bool taken, isHeld;
};
