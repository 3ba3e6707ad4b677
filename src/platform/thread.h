// Threads as the operating system has them. The rest of the system starts its threads through the thread table.
#pragma once

#include <pthread.h>

#include <cstdint>
#include <functional>
#include <string_view>
#include <vector>

// 0 or the system's error number. The routine must not throw. Each thread is joined or detached, once.
[[nodiscard]] int threadStart(std::function<void()> routine, pthread_t& thread);
void threadJoin(pthread_t thread);
// The calling thread will not be joined. Nobody can say that of another one: it may be gone while he looks at it.
void threadDetach();

// Of the calling thread.
int threadNumber();                        // as top and the debugger show it; never 0
unsigned threadOrdinal();                  // from 0 on: chooses among places that threads should not share
void threadSetName(std::string_view name); // for the debugger, which shows 15 characters
void threadSleep(std::uint32_t milliseconds);
void threadYield();

[[noreturn]] void processLeave(int code); // at once: nothing is destroyed, which running threads may still use

unsigned processorCount();
// Which processors this process may run on, one flag each; 0 or the system's error number.
[[nodiscard]] int processorAffinity(std::vector<bool>& usable);
