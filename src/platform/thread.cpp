/*
 * Starts, names, numbers and pauses threads through pthreads and Linux calls. A routine reaches
 * its new thread on the heap: threadStart allocates it, and runRoutine takes it over and frees it
 * after the run. Both numbers of a thread are kept in thread-local variables, so each is
 * determined once per thread.
 */
#include "platform/thread.h"

#include <sched.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <ctime>
#include <memory>
#include <new>
#include <string>

using Routine = std::function<void()>;

static void* runRoutine(void* start)
{
    const std::unique_ptr<Routine> routine(static_cast<Routine*>(start));
    (*routine)();
    return nullptr;
}

int threadStart(Routine routine, pthread_t& thread)
{
    std::unique_ptr<Routine> start(new (std::nothrow) Routine(std::move(routine)));
    if (!start) return ENOMEM;
    const int error = pthread_create(&thread, nullptr, runRoutine, start.get());
    if (error == 0) start.release(); // the new thread frees this object
    return error;
}

void threadJoin(pthread_t thread) { pthread_join(thread, nullptr); }

void threadDetach() { pthread_detach(pthread_self()); }

int threadNumber()
{
    static thread_local int number;
    if (number == 0) number = gettid();
    return number;
}

unsigned threadOrdinal()
{
    static std::atomic<unsigned> threads{0};
    // Numbers follow the order of the threads' first calls here, not the order of their starts.
    static thread_local const unsigned mine = threads++;
    return mine;
}

void threadSetName(std::string_view name)
{
    // The system refuses a longer name as a whole, hence the cut.
    pthread_setname_np(pthread_self(), std::string(name.substr(0, 15)).c_str());
}

void threadSleep(std::uint32_t milliseconds)
{
    // 2500 ms become 2 s and 500,000,000 ns. After a signal nanosleep leaves the remaining time in
    // the same variable, so the loop sleeps only that.
    timespec rest{static_cast<time_t>(milliseconds / 1000), static_cast<long>(milliseconds % 1000) * 1'000'000};
    while (nanosleep(&rest, &rest) != 0 && errno == EINTR) {
    }
}

void threadYield() { sched_yield(); }

unsigned processorCount() { return static_cast<unsigned>(sysconf(_SC_NPROCESSORS_CONF)); }

int processorAffinity(std::vector<bool>& usable)
{
    cpu_set_t set;
    if (sched_getaffinity(0, sizeof set, &set) != 0) return errno;
    usable.resize(processorCount());
    for (unsigned i = 0; i < usable.size(); i++) usable[i] = CPU_ISSET(i, &set);
    return 0;
}

void processLeave(int code) { _exit(code); }
