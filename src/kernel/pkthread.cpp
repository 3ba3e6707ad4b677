// The thread table and the entry routine of all threads.
#include "kernel/pkthread.h"

#include <atomic>
#include <exception>
#include <memory>
#include <new>

#include "kernel/check.h"
#include "kernel/report.h"
#include "kernel/serverstate.h"
#include "messages/output.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/mutex.h"
#include "platform/stack.h"
#include "platform/thread.h"

namespace
{
// Shared by the table and the running thread's closure, so the record outlives its removal from
// the table until its last user is done.
struct Thread {
    explicit Thread(std::string_view name) : name(name) {}

    // Not changed once the thread runs.
    const std::string name;
    ThreadIndex index = 0;

    // Set by the thread, read by other threads.
    std::atomic<pthread_t> handle{};
    std::atomic<int> number{0}; // thread number of the system
    std::atomic<std::uint32_t> session{0}, process{0};

    // Guarded by the table's mutex.
    bool ended = false;
    // Nobody will join it: runThread itself gives the table place back.
    bool detached = false;
    // A caller of pkJoinThread has claimed it; other joins and detaches then find nothing.
    bool joining = false;
    int result = -1;
};
using ThreadPointer = std::shared_ptr<Thread>;

// An index is a position in `threads`. A removed thread leaves a null there, which a later thread
// fills, so indexes are reused and the others never shift.
struct ThreadTable {
    PkMutex mutex{"threads", LockRank::threads};
    PkCondition threadEnded;
    std::vector<ThreadPointer> threads GUARDED_BY(mutex){std::make_shared<Thread>("main")};

    void add(const ThreadPointer& thread) REQUIRES(mutex);
    void remove(const Thread& thread) REQUIRES(mutex) { threads[static_cast<std::size_t>(thread.index)].reset(); }
    ThreadPointer findUnclaimed(ThreadIndex index) REQUIRES(mutex);
    int countOthers() REQUIRES(mutex);
};
} // namespace

static ThreadTable& table = *new ThreadTable; // never destroyed: threads may run until the process is gone
// Null in a thread that has not passed through enter(), and again once runThread is done.
static thread_local Thread* self;

void ThreadTable::add(const ThreadPointer& thread)
{
    // With places main, null, C the new thread gets index 1. Without a gap the search stops at the
    // end, and the index is the old size, where push_back then puts it.
    const auto place = std::find(threads.begin(), threads.end(), nullptr);
    thread->index = static_cast<ThreadIndex>(place - threads.begin());
    if (place == threads.end())
        threads.push_back(thread);
    else
        *place = thread;
}

// The thread, if it can still be joined or detached.
ThreadPointer ThreadTable::findUnclaimed(ThreadIndex index)
{
    // Index 0 is refused too: the main thread is never joined or detached here.
    if (index <= 0 || static_cast<std::size_t>(index) >= threads.size()) return nullptr;
    const ThreadPointer& thread = threads[static_cast<std::size_t>(index)];
    return thread && !thread->detached && !thread->joining ? thread : nullptr;
}

int ThreadTable::countOthers()
{
    // Leaves out the caller, the main thread and threads that have ended. A thread that is in the
    // table but has not run yet counts.
    return static_cast<int>(std::count_if(threads.begin(), threads.end(), [](const ThreadPointer& thread) {
        return thread && thread.get() != self && thread->index != 0 && !thread->ended;
    }));
}

// Ends a thread that breaks the rules of mutexes. The thread can hold any mutex, so only the console gets the report.
static void endForMutexFault(const char* text)
{
    pkReporter().lastWords(text + stackText());
    // Unwinds to runWork, which ends the thread with -1 and adds no second report.
    throw LogicError("PKMUTEX001");
}

// Must run on the thread that it describes, since the handle and the number are those of the
// caller.
static void enter(Thread& thread)
{
    self = &thread;
    thread.handle = pthread_self();
    thread.number = threadNumber();
}

int pkInitThreads()
{
    const Locked lock(table.mutex);
    enter(*table.threads.front());
    mutexOnFault(endForMutexFault);
    return 0;
}

int pkTermThreads(std::uint32_t milliseconds)
{
    // Widened before the multiplication: 5000 ms are 5,000,000,000 ns, too many for 32 bits. The
    // limit is a point in time, so repeated wakeups do not prolong the wait.
    const std::uint64_t limit = clockMonotonicNs() + milliseconds * std::uint64_t{1'000'000};
    const Locked lock(table.mutex);
    while (table.countOthers() && table.threadEnded.waitUntil(table.mutex, limit)) {
    }
    return table.countOthers();
}

// Turns exceptions into the result -1. The handler for std::bad_alloc must precede the one for
// std::exception, its base class.
static int runWork(std::function<int()> routine)
{
    try {
        return routine();
    } catch (const LogicError&) { // has been reported
    } catch (const std::bad_alloc&) {
        pkMsgf(DIAG_MEMALLOC, HERE, self->name, 0);
    } catch (const std::exception& error) {
        pkDiagf(HERE, "Thread %s ended by an exception: %s.", self->name.c_str(), error.what());
    }
    return -1;
}

// Also catches what is not derived from std::exception. An exception that left the thread's
// routine would end the whole process.
static int runWorkToTheEnd(std::function<int()> routine)
{
    try {
        return runWork(std::move(routine));
    } catch (...) { // the report itself has failed
        pkReporter().lastWords("Thread " + self->name + " ended by an error that could not be reported.");
        return -1;
    }
}

static void runThread(Thread& thread, std::function<int()> routine)
{
    // Comes first, because the error handlers below read self->name.
    enter(thread);
    threadSetName(thread.name);
    const std::string who = "Thread " + std::to_string(thread.index) + " " + thread.name;
    pkReporter().thread(HERE, who + " starts");
    const int result = runWorkToTheEnd(std::move(routine));
    pkReporter().thread(HERE, who + " ends with " + std::to_string(result));

    // Held to the end of the function, so others see the result, the end and the free place
    // together.
    const Locked lock(table.mutex);
    thread.result = result;
    thread.ended = true;
    // If not detached, the record stays in the table with its result until pkJoinThread or
    // pkDetachThread collects it.
    if (thread.detached) {
        threadDetach();
        table.remove(thread);
    }
    // Wakes pkTermThreads, which counts again.
    table.threadEnded.broadcast();
    self = nullptr;
}

int pkCreateThread(std::string_view name, std::function<int()> routine, ThreadIndex* index)
{
    const auto thread = std::make_shared<Thread>(name);
    thread->detached = !index;
    // The closure's own pointer keeps the record alive when runThread removes a detached thread
    // from the table.
    std::function<void()> run = [thread, routine = std::move(routine)]() mutable {
        runThread(*thread, std::move(routine));
    };
    {
        // Added before the start, because runThread reads its index at once.
        const Locked lock(table.mutex);
        table.add(thread);
    }
    // Also stored before the start, so the caller's variable is set when the routine begins.
    if (index) *index = thread->index;

    pthread_t handle;
    if (const int error = threadStart(std::move(run), handle)) {
        pkDiagf(HERE, "Unable to create new Thread %s: %s.", thread->name.c_str(), fileErrorText(error).c_str());
        // The thread never ran, so its place is freed here. The index -1 makes a later join or
        // detach do nothing.
        const Locked lock(table.mutex);
        table.remove(*thread);
        if (index) *index = -1;
        return -1;
    }
    // Set here as well as in enter(): the caller may join before the new thread has got that far.
    thread->handle = handle;
    return 0;
}

// A running thread is only marked, and cleans up after itself. One that has ended did not detach
// itself, so it is joined here to release what the system keeps for it.
void pkDetachThread(ThreadIndex index)
{
    const Locked lock(table.mutex);
    const ThreadPointer thread = table.findUnclaimed(index);
    if (!thread) return;
    thread->detached = true;
    if (!thread->ended) return;
    // Can be done with the mutex held: runThread sets `ended` in its last locked section and does
    // not take the mutex again.
    threadJoin(thread->handle);
    table.remove(*thread);
}

int pkJoinThread(ThreadIndex index)
{
    // A thread that joined itself would wait for its own end.
    if (index == pkGetThreadIndex()) return -1;
    const Locked lock(table.mutex);
    const ThreadPointer thread = table.findUnclaimed(index);
    if (!thread) return -1;
    // Claims the thread before the mutex is released, so no second caller joins the same handle.
    thread->joining = true;
    {
        // The ending thread needs the mutex to store its result; holding it here would block both.
        const Unlocked unlocked(table.mutex);
        threadJoin(thread->handle);
    }
    // The place becomes free only after the join. The local pointer still holds the record for the
    // result.
    table.remove(*thread);
    return thread->result;
}

bool pkDelayThread(std::uint32_t milliseconds)
{
    static constexpr std::uint32_t longestWhileHalting = 10;
    // During a halt pkWaitForHalt returns at once, and a loop around this call would spin. So it
    // sleeps briefly instead: 10 ms for a wish of 1000, 5 for 5.
    if (!pkIsHalting()) return pkWaitForHalt(milliseconds);
    threadSleep(std::min(milliseconds, longestWhileHalting));
    return true;
}

ThreadIndex pkGetThreadIndex() { return self ? self->index : -1; }

std::string pkGetThreadName(ThreadIndex index)
{
    // Needs no mutex, since the name is constant and the record belongs to the running thread.
    if (self && index == self->index) return self->name;
    const Locked lock(table.mutex);
    if (index < 0 || static_cast<std::size_t>(index) >= table.threads.size()) return {};
    const ThreadPointer& thread = table.threads[static_cast<std::size_t>(index)];
    return thread ? thread->name : std::string();
}

ThreadContext pkGetThreadContext() { return self ? ThreadContext{self->session, self->process} : ThreadContext{}; }

void pkSetThreadSession(std::uint32_t session)
{
    if (self) self->session = session;
}

void pkSetThreadProcess(std::uint32_t process)
{
    if (self) self->process = process;
}

static std::string describe(const Thread& thread, bool full, const std::vector<MutexInfo>& mutexes)
{
    std::string text = "Thread " + std::to_string(thread.index) + ": " + thread.name + " (system thread " +
                       std::to_string(thread.number) + ")";
    if (!full) return text;
    if (thread.session) text += ", session " + std::to_string(thread.session);
    if (thread.process) text += ", process " + std::to_string(thread.process);
    if (thread.ended) text += ", has ended";
    for (const MutexInfo& mutex : mutexes)
        if (mutex.holder && mutex.holder == thread.number) text += std::string(", holds mutex ") + mutex.name;
    return text;
}

static std::vector<std::string> describeThreads(bool full)
{
    // Taken before the table is locked, so this display's own hold on the table's mutex is not
    // listed.
    const std::vector<MutexInfo> mutexes = mutexList();
    std::vector<std::string> lines;
    const Locked lock(table.mutex);
    for (const ThreadPointer& thread : table.threads)
        if (thread) lines.push_back(describe(*thread, full, mutexes));
    return lines;
}

std::string pkShowThreads(bool full)
{
    const std::vector<std::string> lines = describeThreads(full);
    std::string text;
    for (const std::string& line : lines) text += line + "\n";
    return text + std::to_string(lines.size()) + " threads";
}

int pkxNumMtx() { return static_cast<int>(mutexList().size()); }

std::vector<std::string> pkxGetInfoMtx(bool all)
{
    std::vector<std::string> lines;
    for (const MutexInfo& mutex : mutexList()) {
        if (!mutex.holder && !all) continue;
        std::string line = std::string(mutex.name) + ": ";
        line += mutex.holder ? "held by system thread " + std::to_string(mutex.holder) : "free";
        if (mutex.waiting) line += ", " + std::to_string(mutex.waiting) + " waiting";
        lines.push_back(line);
    }
    return lines;
}
