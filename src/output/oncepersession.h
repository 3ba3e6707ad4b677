// Keeps a thread from repeating a message in one session or process.
#pragma once

#include <set>
#include <string>

#include "kernel/pkthread.h"

inline bool outIsFirstReport(const std::string& about)
{
    thread_local ThreadContext whose;
    thread_local std::set<std::string> told;
    const ThreadContext now = pkGetThreadContext();
    if (now.session != whose.session || now.process != whose.process) told.clear();
    whose = now;
    return told.insert(about).second;
}
