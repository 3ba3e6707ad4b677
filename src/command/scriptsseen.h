// A schedule gives the commands of scripts with the rights of its author. He knows them as they were when he defined
// it: each thread that works for the schedule has that date.
#pragma once

#include <utility>

#include "kernel/date.h"

class AdmScriptsSeen
{
public:
    explicit AdmScriptsSeen(Date date) : before(std::exchange(seen, date)) {}
    ~AdmScriptsSeen() { seen = before; }
    AdmScriptsSeen(const AdmScriptsSeen&) = delete;
    AdmScriptsSeen& operator=(const AdmScriptsSeen&) = delete;
    static Date date() { return seen; } // none: somebody runs them who can look at them first

private:
    static inline thread_local Date seen;
    const Date before;
};
