// Ends sessions that are idle, too slow, or whose peer does not answer.
#pragma once

#include <cstdint>

// Start step, after the session manager's. 0, or -1: there is no thread.
int smMonitorStart();
void smMonitorStop();

void smMonitorPass(std::uint64_t nowNs);
void smMonitorSoon();                    // shortens the present pause between two passes to a second
void smAtMonitorPass(void (*routine)()); // registers a routine that each pass calls; before the monitor starts
std::uint32_t smMonitorPeriodSeconds();
