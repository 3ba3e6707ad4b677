// Threads. Every thread of the system has a name, stands in one table for the displays, and runs through one entry
// that ends its work cleanly when an assertion fails or the memory is exhausted.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

using ThreadIndex = int; // place in the thread table; the main thread is 0

int pkInitThreads(); // the calling thread becomes "main"
// Gives the other threads a moment to end; how many still run. As long as some do, the process must leave without
// destroying global objects.
int pkTermThreads(std::uint32_t milliseconds = 2000);

// Starts a thread; 0, or -1 after a diagnostic when none can be had. Whoever starts a thread joins or detaches it by
// its index, which is set before the thread runs; without `index` it is detached from the start.
// The routine's result is what a joiner gets; -1 when the thread's work ended by an internal error.
[[nodiscard]] int pkCreateThread(std::string_view name, std::function<int()> routine, ThreadIndex* index = nullptr);
void pkDetachThread(ThreadIndex index); // nobody will join it; its entry is free when it ends
int pkJoinThread(ThreadIndex index);    // waits for its end; -1: there is no such thread to join

// Rests; true as soon as the server halts. While it halts, no rest is longer than 10 ms: who must wait for something
// then waits on a condition. The caller holds no mutex.
bool pkDelayThread(std::uint32_t milliseconds);
void pkYieldThread();

ThreadIndex pkGetThreadIndex();                 // of the calling thread; -1: a thread that the table does not know
std::string pkGetThreadName(ThreadIndex index); // empty: there is no such thread

// What the calling thread works for: these numbers stand before its messages in the log, and the trace can be
// focused on them. 0 is none.
struct ThreadContext {
    std::uint32_t session = 0;
    std::uint32_t process = 0;
};
ThreadContext pkGetThreadContext();
void pkSetThreadSession(std::uint32_t session);
void pkSetThreadProcess(std::uint32_t process);

// For the displays.
std::string pkShowThreads(bool full); // in whole lines; full: also what they work for and which mutexes they hold
int pkxNumMtx();
int pkxNumCnd();
std::vector<std::string> pkxGetInfoMtx(bool all); // a line a mutex; not all: only those that are held
unsigned psGetNumProcessors();
[[nodiscard]] int psGetAffinityMask(std::vector<bool>& usable); // a flag a processor; 0 or the system's error number
