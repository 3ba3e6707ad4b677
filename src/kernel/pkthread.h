// Threads. An assertion that fails, or exhausted memory, ends only the thread that it happens in.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

using ThreadIndex = int; // place in the thread table; the main thread is 0

int pkInitThreads(); // the calling thread becomes "main"
// Gives other threads time to end, and returns how many still run. If any, exit without destroying global objects.
int pkTermThreads(std::uint32_t milliseconds = 2000);

// Starts a thread. 0, or -1 with a diagnostic. With `index`, the caller must join or detach the thread.
[[nodiscard]] int pkCreateThread(std::string_view name, std::function<int()> routine, ThreadIndex* index = nullptr);
void pkDetachThread(ThreadIndex index);
int pkJoinThread(ThreadIndex index); // returns the routine's result; -1: an exception ended it, or no such thread

// Sleeps. True: the server halts; then the sleep ends at once. The caller must hold no mutex.
bool pkDelayThread(std::uint32_t milliseconds);

ThreadIndex pkGetThreadIndex();                 // the calling thread; -1: a thread that is not in the table
std::string pkGetThreadName(ThreadIndex index); // empty: no such thread

// The session and process that a thread works for. 0: none.
struct ThreadContext {
    std::uint32_t session = 0;
    std::uint32_t process = 0;
};
ThreadContext pkGetThreadContext();
void pkSetThreadSession(std::uint32_t session);
void pkSetThreadProcess(std::uint32_t process);

// For the displays.
std::string pkShowThreads(bool full); // full: with session, process and held mutexes
int pkxNumMtx();
std::vector<std::string> pkxGetInfoMtx(bool all); // a line for each mutex; not all: only the held ones
