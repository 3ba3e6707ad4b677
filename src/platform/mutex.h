// Named mutexes and conditions with scoped locks.
#pragma once

#include <pthread.h>

#include <atomic>
#include <cstdint>
#include <vector>

#include "platform/annotations.h"
#include "platform/lockorder.h"

// A mutex with a rank, its holder, and a name for the displays. A thread that holds it and takes it again is ended.
class CAPABILITY("mutex") pkMutex
{
public:
    explicit pkMutex(const char* name, LockRank rank = LockRank::unranked); // the name must outlive the mutex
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

    const char* const itsName;
    [[maybe_unused]] const LockRank rank;

    pthread_mutex_t handle = PTHREAD_MUTEX_INITIALIZER;
    std::atomic<int> holder{0}; // by threadNumber(); 0: free
    std::atomic<int> waiting{0};
    [[maybe_unused]] pkMutex* takenBefore = nullptr; // the ranked mutex that the holder took before this one

    pkMutex* previous = nullptr;
    pkMutex* next = nullptr;
};

// A condition variable. Callers test their condition in a loop.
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
    [[nodiscard]] bool waitUntil(pkMutex& mutex, std::uint64_t monotonicNs) REQUIRES(mutex);
    void signal();
    void broadcast();

private:
    pthread_cond_t handle;
};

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

// Sets the routine that ends a thread which has misused a mutex. The routine must not return.
void mutexOnFault(void (*endThread)(const char* text));

struct MutexInfo {
    const char* name;
    int holder; // by threadNumber(); 0: free
    int waiting;
};
std::vector<MutexInfo> mutexList();
int conditionCount();
