// Queries that a browser's page gives by itself, again and again: the log does not tell of them.
#pragma once

#include <utility>

class AdmUnasked
{
public:
    explicit AdmUnasked(bool isUnasked) : before(std::exchange(current, isUnasked)) {}
    ~AdmUnasked() { current = before; }
    AdmUnasked(const AdmUnasked&) = delete;
    AdmUnasked& operator=(const AdmUnasked&) = delete;
    static bool isSo() { return current; } // for the commands of this thread

private:
    static inline thread_local bool current;
    const bool before;
};
