// Threads. Every thread has a name and an entry in one table for the displays. It runs through one entry routine that
// ends its work cleanly when an assertion fails or the memory is exhausted.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

using ThreadIndex = int; // place in the thread table; the main thread is 0

int pkInitThreads(); // the calling thread becomes "main"
// Gives the other threads time to end, and returns how many still run. If any, exit without destroying global objects.
int pkTermThreads(std::uint32_t milliseconds = 2000);

// Starts a thread; 0, or -1 after a diagnostic when the system has none. The caller must join or detach the thread by
// its index, which is set before the thread runs; without `index` the thread is detached from the start. The routine's
// result goes to the joining thread; -1 when the work ended by an internal error.
[[nodiscard]] int pkCreateThread(std::string_view name, std::function<int()> routine, ThreadIndex* index = nullptr);
void pkDetachThread(ThreadIndex index); // the thread will not be joined; its entry is freed when it ends
int pkJoinThread(ThreadIndex index);    // waits for the end of the thread; -1: no such thread can be joined

// Sleeps; true as soon as the server halts. During a halt a sleep is at most 10 ms, so use a condition to wait for
// something. The caller must hold no mutex.
bool pkDelayThread(std::uint32_t milliseconds);
void pkYieldThread();

ThreadIndex pkGetThreadIndex();                 // the calling thread; -1: a thread that is not in the table
std::string pkGetThreadName(ThreadIndex index); // empty: no such thread

// The session and process that the calling thread works for. The log shows these numbers before the thread's messages,
// and the trace can be limited to them. 0: none.
struct ThreadContext {
    std::uint32_t session = 0;
    std::uint32_t process = 0;
};
ThreadContext pkGetThreadContext();
void pkSetThreadSession(std::uint32_t session);
void pkSetThreadProcess(std::uint32_t process);

// For the displays.
std::string pkShowThreads(bool full); // text in whole lines; full: with session, process and held mutexes
int pkxNumMtx();
int pkxNumCnd();
std::vector<std::string> pkxGetInfoMtx(bool all); // a line for each mutex; not all: only the held ones
unsigned psGetNumProcessors();
[[nodiscard]] int psGetAffinityMask(std::vector<bool>& usable); // a flag per processor; 0 or the system's error number
