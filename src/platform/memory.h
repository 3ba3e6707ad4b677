// Memory as the system gives it.
#pragma once

#include <cstddef>

// For much memory that is read here and there: the processor finds a place in it faster when it lies in large pages.
// The system may ignore that.
void memPreferLargePages(void* start, std::size_t bytes);

std::size_t memOfProcess(); // bytes that this process holds in real memory; 0: the system does not tell
