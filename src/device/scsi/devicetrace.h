// The trace of tape drives and changers: requests and answers, which are kept in memory while DDTRACE asks for them,
// for all devices of a kind ("TAPEDD") or for one by its name.
#pragma once

#include <string>
#include <string_view>
#include <vector>

enum : unsigned { // fixed: what FLAGS of DDTRACE START stands for
    deviceTraceSyslog = 0x02,
    deviceTraceBase = 0x08,
    deviceTraceCalls = 0x30, // also when a command begins
    deviceTraceFull = 0x80,  // all bytes of commands and sense data
};

void deviceTraceStart(const std::string& target, unsigned flags);
void deviceTraceEnd(const std::string& target);                     // what was kept stays until the next start
std::vector<std::string> deviceTraceGet(const std::string& target); // the oldest lines first

// What the drivers are to trace of a device, as the flags above; 0: nothing. `type`: as in platform/scsidevices.h.
unsigned deviceTraceFlags(int type, std::string_view device);
void deviceTraceAdd(int type, const std::string& device, std::string text);
