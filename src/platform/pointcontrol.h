// How a test controls the named points of the code.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

void pointHold(const std::string& name); // threads wait at the point for its release; after a minute the process ends
void pointRelease(const std::string& name);
// Waits until threads have reached the point `passes` times since the test first named it. False: the time is over.
[[nodiscard]] bool pointAwait(const std::string& name, unsigned passes = 1, std::uint32_t milliseconds = 10'000);

void pointDo(const std::string& name, std::function<void()> work);     // the next thread there does it, and goes on
void pointFail(const std::string& name, int error, unsigned pass = 1); // pass 1 is the next one
void pointEnd(const std::string& name, unsigned pass = 1);             // the process kills itself at that pass
void pointsForget();                                                   // releases all waiting threads
