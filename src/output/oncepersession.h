// What many files have in common, such as a volume that cannot be read, is told once a session or process.
#pragma once

#include <set>
#include <string>

#include "kernel/pkthread.h"

inline bool outIsNews(const std::string& about) // for the session or process that the calling thread works for
{
    thread_local ThreadContext whose;
    thread_local std::set<std::string> told;
    const ThreadContext now = pkGetThreadContext();
    if (now.session != whose.session || now.process != whose.process) told.clear();
    whose = now;
    return told.insert(about).second;
}
