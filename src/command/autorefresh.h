// Queries that a browser's page gives by itself, again and again: the log does not tell of them.
#pragma once

#include <utility>

class AdmAutoRefresh
{
public:
    explicit AdmAutoRefresh(bool isAutoRefresh) : before(std::exchange(current, isAutoRefresh)) {}
    ~AdmAutoRefresh() { current = before; }
    AdmAutoRefresh(const AdmAutoRefresh&) = delete;
    AdmAutoRefresh& operator=(const AdmAutoRefresh&) = delete;
    static bool isSo() { return current; } // for the commands of this thread

private:
    static inline thread_local bool current;
    const bool before;
};
