// The memory that the server held during the last day, a sample every half hour: a leak shows there.
#pragma once

#include <cstdint>

class outStreamDesc;

void pkNoteMemory(std::uint64_t nowNs); // takes a sample when it is time for one; clockMonotonicNs
void pkShowMemoryTrend(outStreamDesc* out);
