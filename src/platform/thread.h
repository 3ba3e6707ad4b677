// Threads of the operating system. All other code starts threads through the thread table (kernel/pkthread.h).
#pragma once

#include <pthread.h>

#include <cstdint>
#include <functional>
#include <string_view>
#include <vector>

// Starts a thread. 0 or the system's error number. The routine must not throw. Join or detach each thread once.
[[nodiscard]] int threadStart(std::function<void()> routine, pthread_t& thread);
void threadJoin(pthread_t thread);
void threadDetach(); // the calling thread

// Of the calling thread.
int threadNumber();                        // the number in top and in the debugger; never 0
unsigned threadOrdinal();                  // numbers the threads from 0
void threadSetName(std::string_view name); // the debugger shows the first 15 characters
void threadSleep(std::uint32_t milliseconds);
void threadYield();

[[noreturn]] void processLeave(int code); // exits at once, without destroying objects

unsigned processorCount();
// Finds out which processors the calling thread may use. 0 or the system's error number.
[[nodiscard]] int processorAffinity(std::vector<bool>& usable);
