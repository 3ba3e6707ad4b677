// A mutex for reports about a thread that has failed: it may hold any mutex, and others may wait for that. So the
// report goes on without one that its holder does not give back within some seconds.
//
//     if (const TimedLock lock(mutex); lock) ...
#pragma once

#include "platform/mutex.h"

class SCOPED_CAPABILITY TimedLock // takes it unless the calling thread holds it already
{
public:
    explicit TimedLock(pkMutex& mutex) ACQUIRE(mutex);
    ~TimedLock() RELEASE();
    TimedLock(const TimedLock&) = delete;
    TimedLock& operator=(const TimedLock&) = delete;
    explicit operator bool() const { return isHeld; }

private:
    pkMutex& mutex;
    const bool taken, isHeld;
};
