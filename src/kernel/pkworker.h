// The thread of a component, from the component's start to its halt. Its routine looks at mustEnd() under the mutex
// before each wait, and ends when that is true.
//
//     static PkWorker worker(mutex, wanted);
//     int start() { return worker.start("Expiration", expire); }
//     void halt() { worker.halt(); }
#pragma once

#include <atomic>
#include <utility>

#include "kernel/pkthread.h"
#include "platform/mutex.h"

class PkWorker
{
public:
    PkWorker(PkMutex& mutex, PkCondition& awaited) : mutex(mutex), awaited(awaited) {}

    [[nodiscard]] int start(std::string_view name, std::function<int()> routine) // 0, or -1 with a diagnostic
    {
        isHalting = false;
        return pkCreateThread(name, std::move(routine), &thread);
    }
    void halt() // waits for the thread's end
    {
        if (thread < 0) return;
        {
            const Locked lock(mutex);
            isHalting = true;
            awaited.broadcast();
        }
        (void)pkJoinThread(std::exchange(thread, -1));
    }
    bool mustEnd() const { return isHalting; }

private:
    PkMutex& mutex;
    PkCondition& awaited;
    std::atomic<bool> isHalting = false; // set under the mutex
    ThreadIndex thread = -1;             // only used by the thread that starts and halts the component
};
