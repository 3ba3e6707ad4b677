/*
 * Lets a test steer threads at named places in the program, in builds with KORB_POINTS. A thread
 * that reaches a point counts its pass, and may then end the process, run a piece of work, wait,
 * or get an error number back. The test sets this up through small changes to a shared table,
 * under one mutex, and each change wakes the waiting threads so that they look again.
 */
#include "platform/point.h"

#ifdef KORB_POINTS
#include <signal.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <utility>

#include "platform/clock.h"
#include "platform/mutex.h"
#include "platform/pointcontrol.h"

namespace
{
struct Point {
    unsigned passes = 0;
    bool holds = false;
    // The key is the pass counted from the creation of the entry.
    std::map<unsigned, int> errors; // by pass
    unsigned endsAt = 0;            // 0: never
    std::function<void()> work{};
};

struct PointTable {
    // Lets threads pass without the mutex as long as no point has been set.
    std::atomic<bool> isUsed{false};
    // Unranked, so a point can be reached whatever ranked mutexes the thread holds.
    PkMutex mutex{"points"};
    PkCondition changed;
    std::map<std::string, Point, std::less<>> points GUARDED_BY(mutex);
};
} // namespace

// Never destroyed: threads pass points until the process is gone.
static PointTable& table()
{
    static PointTable* const table = new PointTable;
    return *table;
}

static constexpr std::uint64_t patienceNs = 60'000'000'000;

[[noreturn]] static void endAsByPowerFailure()
{
    // SIGKILL cannot be caught, so no destructor runs and no buffer is flushed.
    kill(getpid(), SIGKILL);
    for (;;) pause();
}

// The entry is looked up again after each wait: the test may have removed it meanwhile.
static void waitForRelease(PointTable& table, const char* name) REQUIRES(table.mutex)
{
    const std::uint64_t limit = clockMonotonicNs() + patienceNs;
    for (auto found = table.points.find(name); found != table.points.end() && found->second.holds;
         found = table.points.find(name))
        if (!table.changed.waitUntil(table.mutex, limit)) {
            std::fprintf(stderr, "Nobody has released the threads at point %s.\n", name);
            std::abort();
        }
}

int pointReached(const char* name)
{
    PointTable& all = table();
    if (!all.isUsed.load(std::memory_order_acquire)) return 0;
    const Locked lock(all.mutex);
    const auto found = all.points.find(name);
    if (found == all.points.end()) return 0;
    Point& point = found->second;
    const unsigned pass = ++point.passes;
    all.changed.broadcast();
    if (pass == point.endsAt) endAsByPowerFailure();
    const auto error = point.errors.find(pass);
    // Settled before the mutex is released below, since the entry may be gone afterwards.
    const int answer = error == point.errors.end() ? 0 : error->second;
    // Taking the work out of the entry makes it run only once. It runs without the mutex, so it
    // can itself set or reach points.
    if (const std::function<void()> work = std::exchange(point.work, {})) {
        const Unlocked unlocked(all.mutex);
        work();
    }
    waitForRelease(all, name);
    return answer;
}

template <typename Change> static void change(const std::string& name, Change change)
{
    PointTable& all = table();
    const Locked lock(all.mutex);
    // Creates the entry if the name is new.
    change(all.points[name]);
    all.isUsed.store(true, std::memory_order_release);
    all.changed.broadcast();
}

void pointHold(const std::string& name)
{
    change(name, [](Point& point) { point.holds = true; });
}

void pointRelease(const std::string& name)
{
    change(name, [](Point& point) { point.holds = false; });
}

void pointDo(const std::string& name, std::function<void()> work)
{
    change(name, [&](Point& point) { point.work = std::move(work); });
}

void pointFail(const std::string& name, int error, unsigned pass)
{
    // Counts from now: after three passes, `pass` 1 means the fourth.
    change(name, [=](Point& point) { point.errors[point.passes + pass] = error; });
}

void pointEnd(const std::string& name, unsigned pass)
{
    change(name, [=](Point& point) { point.endsAt = point.passes + pass; });
}

bool pointAwait(const std::string& name, unsigned passes, std::uint32_t milliseconds)
{
    // Changes nothing, but creates the entry and turns the table on; otherwise passes would not be
    // counted.
    change(name, [](Point&) {});
    const std::uint64_t limit = clockMonotonicNs() + milliseconds * std::uint64_t{1'000'000};
    PointTable& all = table();
    const Locked lock(all.mutex);
    while (all.points[name].passes < passes)
        if (!all.changed.waitUntil(all.mutex, limit)) return false;
    return true;
}

void pointsForget()
{
    PointTable& all = table();
    const Locked lock(all.mutex);
    all.isUsed = false;
    all.points.clear();
    // Held threads wake, no longer find their entry, and go on.
    all.changed.broadcast();
}
#endif
