// Mutexes and conditions over pthreads. The pthread objects are never destroyed: at the end of the process threads may
// still wait on global ones.
#include "platform/mutex.h"

#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <ctime>

#include "platform/clock.h"
#include "platform/relax.h"
#include "platform/thread.h"

// A part of the list of all mutexes.
struct alignas(64) MutexList {
    // Guards `first` and the links of the mutexes in this part.
    pthread_mutex_t lock = PTHREAD_MUTEX_INITIALIZER;
    PkMutex* first = nullptr;

    static MutexList& of(const PkMutex* mutex);
    void add(PkMutex* mutex);
    void remove(PkMutex* mutex);
    void copyTo(std::vector<MutexInfo>& infos);
};

namespace
{
struct ListLock {
    explicit ListLock(MutexList& list) : lock(list.lock) { pthread_mutex_lock(&lock); }
    ~ListLock() { pthread_mutex_unlock(&lock); }
    pthread_mutex_t& lock;
};
} // namespace

static constexpr unsigned listBits = 6;
// Initialized at compile time, so that constructors of global mutexes in other files can already
// add themselves.
static constinit MutexList lists[1 << listBits];
static std::atomic<int> conditions;
static std::atomic<void (*)(const char*)> onFault;

MutexList& MutexList::of(const PkMutex* mutex)
{
    // The multiplication spreads nearby addresses, and the shift by 58 keeps the top six bits, an
    // index from 0 to 63.
    return lists[reinterpret_cast<std::uintptr_t>(mutex) * 0x9E3779B97F4A7C15u >> (64 - listBits)];
}

void MutexList::add(PkMutex* mutex)
{
    const ListLock held(*this);
    mutex->next = first;
    if (first) first->previous = mutex;
    first = mutex;
}

void MutexList::remove(PkMutex* mutex)
{
    const ListLock held(*this);
    if (mutex->next) mutex->next->previous = mutex->previous;
    (mutex->previous ? mutex->previous->next : first) = mutex->next;
}

// Each part is copied under its own lock, so the whole list is no picture of a single moment.
// Holders may change during the copy.
void MutexList::copyTo(std::vector<MutexInfo>& infos)
{
    const ListLock held(*this);
    for (const PkMutex* mutex = first; mutex; mutex = mutex->next)
        infos.push_back({mutex->itsName, mutex->holder, mutex->waiting});
}

std::vector<MutexInfo> mutexList()
{
    std::vector<MutexInfo> infos;
    for (MutexList& list : lists) list.copyTo(infos);
    return infos;
}

int conditionCount() { return conditions; }

void mutexOnFault(void (*endThread)(const char* text)) { onFault = endThread; }

// Set while a thread is being ended for a fault.
static thread_local bool endingThread;

[[noreturn]] static void fault(const char* format, const char* held, const char* wanted)
{
    char text[400];
    std::snprintf(text, sizeof text, format, held, wanted);
    // A second fault while `endThread` runs skips it and aborts the process. The destructor clears
    // the mark if `endThread` leaves by unwinding the stack.
    struct Ending {
        Ending() { endingThread = true; }
        ~Ending() { endingThread = false; }
    };
    if (const auto endThread = onFault.load(); endThread && !endingThread) {
        const Ending ending;
        endThread(text);
    }
    std::fprintf(stderr, "%s\n", text);
    std::abort();
}

PkMutex::PkMutex(const char* name, LockRank rank) : itsName(name), rank(rank) { MutexList::of(this).add(this); }

PkMutex::~PkMutex() { MutexList::of(this).remove(this); }

void PkMutex::acquire() NO_THREAD_SAFETY_ANALYSIS
{
    // Checked before the lock is tried, so a wrong order shows even when the mutex is free.
    checkOrder();
    if (pthread_mutex_trylock(&handle) != 0) waitForHolder();
    noteTaken();
}

// The order is not checked, since a thread that does not wait here cannot cause a deadlock here.
// The mutex still counts in later checks.
bool PkMutex::tryAcquire() NO_THREAD_SAFETY_ANALYSIS
{
    if (pthread_mutex_trylock(&handle) != 0) return false;
    noteTaken();
    return true;
}

void PkMutex::release() NO_THREAD_SAFETY_ANALYSIS
{
    // The holder is cleared before the unlock; afterwards it could wipe out the number of the next
    // holder.
    noteReleased();
    pthread_mutex_unlock(&handle);
}

// Relaxed order is enough: a thread's own number is stored and cleared only by that thread.
bool PkMutex::heldByMe() const { return holder.load(std::memory_order_relaxed) == threadNumber(); }

void PkMutex::waitForHolder()
{
    if (heldByMe()) fault("A thread that holds mutex %s takes %s again.", itsName, itsName);
    // Most mutexes are released sooner than a thread can sleep and wake.
    static constexpr int looksBeforeSleep = 500;
    for (int looks = 0; looks < looksBeforeSleep; looks++) {
        relaxThread();
        // Reading the holder first avoids a costly attempt to lock while the mutex is plainly
        // taken.
        if (holder.load(std::memory_order_relaxed) == 0 && pthread_mutex_trylock(&handle) == 0) return;
    }
    // Counts only threads that go to sleep, not those still looking.
    waiting.fetch_add(1, std::memory_order_relaxed);
    pthread_mutex_lock(&handle);
    waiting.fetch_sub(1, std::memory_order_relaxed);
}

#ifdef KORB_POINTS
static thread_local PkMutex* lastTaken; // the last of the ranked mutexes that this thread holds

void PkMutex::checkOrder() const
{
    if (rank == LockRank::unranked) return;
    // Looks at all held mutexes, because after tryAcquire() the last one need not have the highest
    // rank. A thread that holds `log` may take `lvm`, but not `database` or a second mutex of rank
    // `log`. This mutex itself is passed over: a condition's wait checks while still holding it,
    // and waitForHolder() reports taking it twice.
    for (const PkMutex* held = lastTaken; held; held = held->takenBefore)
        if (held != this && held->rank >= rank)
            fault("A thread that holds mutex %s takes %s: against the lock order.", held->itsName, itsName);
}

void PkMutex::noteTaken()
{
    holder.store(threadNumber(), std::memory_order_relaxed);
    if (rank == LockRank::unranked) return;
    takenBefore = lastTaken;
    lastTaken = this;
}

void PkMutex::noteReleased()
{
    if (!heldByMe()) fault("A thread gives back mutex %s without holding it.", itsName, "");
    holder.store(0, std::memory_order_relaxed);
    if (rank == LockRank::unranked) return;
    // Mutexes may be released in any order. If A, B and C were taken and B is released, C's
    // `takenBefore` then points to A.
    PkMutex** link = &lastTaken;
    while (*link != this) link = &(*link)->takenBefore;
    *link = takenBefore;
}
#else
void PkMutex::checkOrder() const {}
// The holder is kept in this build too, because heldByMe() and the list of mutexes need it.
void PkMutex::noteTaken() { holder.store(threadNumber(), std::memory_order_relaxed); }
void PkMutex::noteReleased() { holder.store(0, std::memory_order_relaxed); }
#endif

PkCondition::PkCondition()
{
    pthread_condattr_t attributes;
    pthread_condattr_init(&attributes);
    // Time limits are on the monotonic clock, so setting the machine's time neither shortens nor
    // lengthens a wait.
    pthread_condattr_setclock(&attributes, CLOCK_MONOTONIC);
    pthread_cond_init(&handle, &attributes);
    conditions.fetch_add(1, std::memory_order_relaxed);
}

PkCondition::~PkCondition() { conditions.fetch_sub(1, std::memory_order_relaxed); }

// A wait takes the mutex again, so the lock order is checked.
void PkCondition::wait(PkMutex& mutex)
{
    mutex.checkOrder();
    // pthread_cond_wait() unlocks the mutex itself, so the records are changed before it and
    // restored after it.
    mutex.noteReleased();
    pthread_cond_wait(&handle, &mutex.handle);
    mutex.noteTaken();
}

bool PkCondition::waitFor(PkMutex& mutex, std::uint32_t milliseconds)
{
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    const std::uint64_t nowNs =
        static_cast<std::uint64_t>(now.tv_sec) * nsPerSecond + static_cast<std::uint64_t>(now.tv_nsec);
    // The product needs 64 bits: in 32 bits it would overflow from 4295 ms on.
    return waitUntil(mutex, nowNs + milliseconds * std::uint64_t{1'000'000});
}

bool PkCondition::waitUntil(PkMutex& mutex, std::uint64_t monotonicNs)
{
    const timespec limit{static_cast<time_t>(monotonicNs / nsPerSecond), static_cast<long>(monotonicNs % nsPerSecond)};
    mutex.checkOrder();
    mutex.noteReleased();
    const int rc = pthread_cond_timedwait(&handle, &mutex.handle, &limit);
    // The mutex is taken again even when the time is over.
    mutex.noteTaken();
    // True does not prove a signal, since a wait can also end without one.
    return rc != ETIMEDOUT;
}

void PkCondition::signal() { pthread_cond_signal(&handle); }

void PkCondition::broadcast() { pthread_cond_broadcast(&handle); }
