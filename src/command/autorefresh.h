// Marks commands that a web page repeats by itself.
#pragma once

#include <utility>

class AdmAutoRefresh
{
public:
    explicit AdmAutoRefresh(bool isAutoRefresh) : before(std::exchange(current, isAutoRefresh)) {}
    ~AdmAutoRefresh() { current = before; }
    AdmAutoRefresh(const AdmAutoRefresh&) = delete;
    AdmAutoRefresh& operator=(const AdmAutoRefresh&) = delete;
    static bool isAutoRefreshed() { return current; }

private:
    static inline thread_local bool current;
    const bool before;
};
