// What a test can do at the named points of the code. Passes of a point are counted from the moment at which the test
// first names it.
#pragma once

#include <cstdint>
#include <string>

void pointHold(const std::string& name); // threads that come there wait; one that nobody releases ends the process
void pointRelease(const std::string& name);
// Until so many threads have come there; false: not within this time.
[[nodiscard]] bool pointAwait(const std::string& name, unsigned passes = 1, std::uint32_t milliseconds = 10'000);

void pointFail(const std::string& name, int error, unsigned pass = 1); // that pass answers the error
void pointEnd(const std::string& name, unsigned pass = 1); // the process ends there as if the power had failed
void pointsForget();                                       // releases everybody too
