// The trace of changers and drives, recorded in memory. A target is a kind of devices ("TAPEDD") or a device's name.
#pragma once

#include <string>
#include <string_view>
#include <vector>

enum : unsigned { // the values of FLAGS in DDTRACE START
    deviceTraceSyslog = 0x02,
    deviceTraceBase = 0x08,
    deviceTraceCalls = 0x30, // also records the beginning of each command
    deviceTraceFull = 0x80,  // all bytes of commands and sense data
};

void deviceTraceStart(const std::string& target, unsigned flags);
void deviceTraceEnd(const std::string& target);                     // what was recorded stays
std::vector<std::string> deviceTraceGet(const std::string& target); // the oldest lines first

// What is to be traced of a device, as the flags above. `type`: as in platform/scsidevices.h.
unsigned deviceTraceFlags(int type, std::string_view device);
void deviceTraceAdd(int type, const std::string& device, std::string text);
