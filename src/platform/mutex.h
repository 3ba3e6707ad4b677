// Named mutexes and conditions with scoped locks.
#pragma once

#include <pthread.h>

#include <atomic>
#include <cstdint>
#include <vector>

#include "platform/annotations.h"
#include "platform/lockorder.h"

// A mutex with a rank, its holder, and a name for the displays. A thread that holds it and takes it again is ended.
class CAPABILITY("mutex") PkMutex
{
public:
    explicit PkMutex(const char* name, LockRank rank = LockRank::unranked); // the name must outlive the mutex
    ~PkMutex();
    PkMutex(const PkMutex&) = delete;
    PkMutex& operator=(const PkMutex&) = delete;

    void acquire() ACQUIRE();
    void release() RELEASE();
    [[nodiscard]] bool tryAcquire() TRY_ACQUIRE(true); // false also when the calling thread holds it
    bool heldByMe() const;
    const char* name() const { return itsName; }

private:
    friend class PkCondition;
    friend struct MutexList;
    void waitForHolder();
    void checkOrder() const;
    void noteTaken();
    void noteReleased();

    const char* const itsName;
    [[maybe_unused]] const LockRank rank;

    pthread_mutex_t handle = PTHREAD_MUTEX_INITIALIZER;
    std::atomic<int> holder{0}; // by threadNumber(); 0: free
    std::atomic<int> waiting{0};
    [[maybe_unused]] PkMutex* takenBefore = nullptr; // the ranked mutex that the holder took before this one

    PkMutex* previous = nullptr;
    PkMutex* next = nullptr;
};

// A condition variable. Callers test their condition in a loop.
class PkCondition
{
public:
    PkCondition();
    ~PkCondition();
    PkCondition(const PkCondition&) = delete;
    PkCondition& operator=(const PkCondition&) = delete;

    void wait(PkMutex& mutex) REQUIRES(mutex);
    // False: the time is over.
    [[nodiscard]] bool waitFor(PkMutex& mutex, std::uint32_t milliseconds) REQUIRES(mutex);
    [[nodiscard]] bool waitUntil(PkMutex& mutex, std::uint64_t monotonicNs) REQUIRES(mutex);
    void signal();
    void broadcast();

private:
    pthread_cond_t handle;
};

class SCOPED_CAPABILITY Locked
{
public:
    explicit Locked(PkMutex& mutex) ACQUIRE(mutex) : mutex(mutex) { mutex.acquire(); }
    ~Locked() RELEASE() { mutex.release(); }
    Locked(const Locked&) = delete;
    Locked& operator=(const Locked&) = delete;

private:
    PkMutex& mutex;
};

class SCOPED_CAPABILITY LockedUnlessHeld
{
public:
    explicit LockedUnlessHeld(PkMutex& mutex) ACQUIRE(mutex) NO_THREAD_SAFETY_ANALYSIS : mutex(mutex),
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
    PkMutex& mutex;
    const bool taken;
};

class Unlocked
{
public:
    explicit Unlocked(PkMutex& mutex) NO_THREAD_SAFETY_ANALYSIS : mutex(mutex) { mutex.release(); }
    ~Unlocked() NO_THREAD_SAFETY_ANALYSIS { mutex.acquire(); }
    Unlocked(const Unlocked&) = delete;
    Unlocked& operator=(const Unlocked&) = delete;

private:
    PkMutex& mutex;
};

// Sets the routine that ends a thread which has misused a mutex. The routine must not return.
void mutexOnFault(void (*endThread)(const char* text));

struct MutexInfo {
    const char* name;
    int holder; // by threadNumber(); 0: free
    int waiting;
};
std::vector<MutexInfo> mutexList();
int conditionCount();
