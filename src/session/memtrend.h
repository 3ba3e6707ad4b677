// The memory that the server held during the last day, a sample every half hour.
#pragma once

#include <cstdint>

class OutStreamDesc;

void smNoteMemory(std::uint64_t nowNs); // takes a sample if the last one is half an hour old
void smShowMemoryTrend(OutStreamDesc* out);
