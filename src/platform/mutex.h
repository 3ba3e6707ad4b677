// Mutual exclusion: named mutexes and conditions with scoped locks. They lie over <pthread.h>, since <mutex>
// costs every file that includes it half a second.
#pragma once

#include <pthread.h>

#include <atomic>
#include <cstdint>
#include <vector>

#include "platform/annotations.h"
#include "platform/lockorder.h"

// A mutex that knows its rank, its holder, and its name for the displays: what it guards.
// A thread must not take a mutex that it already holds: it is ended as one that breaks the lock order.
class CAPABILITY("mutex") pkMutex
{
public:
    explicit pkMutex(const char* name, LockRank rank = LockRank::unranked); // the name must live as long
    ~pkMutex();
    pkMutex(const pkMutex&) = delete;
    pkMutex& operator=(const pkMutex&) = delete;

    void acquire() ACQUIRE();
    void release() RELEASE();
    [[nodiscard]] bool tryAcquire() TRY_ACQUIRE(true); // false also when the calling thread holds it
    bool heldByMe() const;
    const char* name() const { return itsName; }

private:
    friend class pkCondition;
    friend struct MutexList;
    void waitForHolder();
    void checkOrder() const;
    void noteTaken();
    void noteReleased();

    // Fixed after creation.
    const char* const itsName;
    [[maybe_unused]] const LockRank rank;

    pthread_mutex_t handle = PTHREAD_MUTEX_INITIALIZER;
    std::atomic<int> holder{0}; // the system's number of the thread; 0: free
    std::atomic<int> waiting{0};
    [[maybe_unused]] pkMutex* takenBefore = nullptr; // by the same thread; belongs to the holder

    // The list of all mutexes, for the displays.
    pkMutex* previous = nullptr;
    pkMutex* next = nullptr;
};

// A condition variable. Callers test what they wait for in a loop. Nobody may wait on it any more when it is destroyed.
class pkCondition
{
public:
    pkCondition();
    ~pkCondition();
    pkCondition(const pkCondition&) = delete;
    pkCondition& operator=(const pkCondition&) = delete;

    void wait(pkMutex& mutex) REQUIRES(mutex);
    // False: the time is over.
    [[nodiscard]] bool waitFor(pkMutex& mutex, std::uint32_t milliseconds) REQUIRES(mutex);
    [[nodiscard]] bool waitUntil(pkMutex& mutex, std::uint64_t monotonicNs) REQUIRES(mutex); // for loops with one limit
    void signal();                                                                           // wakes one waiter
    void broadcast();                                                                        // wakes all of them

private:
    pthread_cond_t handle;
};

// Holds a mutex for a scope.
class SCOPED_CAPABILITY Locked
{
public:
    explicit Locked(pkMutex& mutex) ACQUIRE(mutex) : mutex(mutex) { mutex.acquire(); }
    ~Locked() RELEASE() { mutex.release(); }
    Locked(const Locked&) = delete;
    Locked& operator=(const Locked&) = delete;

private:
    pkMutex& mutex;
};

// The same, for routines that are called with and without the mutex held.
class SCOPED_CAPABILITY LockedUnlessHeld
{
public:
    explicit LockedUnlessHeld(pkMutex& mutex) ACQUIRE(mutex) NO_THREAD_SAFETY_ANALYSIS : mutex(mutex),
                                                                                         taken(!mutex.heldByMe())
    {
        if (taken) mutex.acquire();
    }
    ~LockedUnlessHeld() RELEASE() NO_THREAD_SAFETY_ANALYSIS
    {
        if (taken) mutex.release();
    }
    LockedUnlessHeld(const LockedUnlessHeld&) = delete;
    LockedUnlessHeld& operator=(const LockedUnlessHeld&) = delete;

private:
    pkMutex& mutex;
    const bool taken;
};

// Gives a held mutex back for a scope, for the call of something that may wait or that takes it itself.
class Unlocked
{
public:
    explicit Unlocked(pkMutex& mutex) NO_THREAD_SAFETY_ANALYSIS : mutex(mutex) { mutex.release(); }
    ~Unlocked() NO_THREAD_SAFETY_ANALYSIS { mutex.acquire(); }
    Unlocked(const Unlocked&) = delete;
    Unlocked& operator=(const Unlocked&) = delete;

private:
    pkMutex& mutex;
};

// What a thread that breaks the lock order is ended with. The routine gets what happened and must not return; without
// one the process ends.
void mutexOnFault(void (*endThread)(const char* text));

struct MutexInfo {
    const char* name;
    int holder; // the system's number of the thread; 0: free
    int waiting;
};
std::vector<MutexInfo> mutexList(); // all that exist now
int conditionCount();
