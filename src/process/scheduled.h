// The schedule for which the calling thread works. A schedule runs scripts with the rights of the administrator who
// defined the schedule, so later changes of a script are checked.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <utility>

#include "kernel/date.h"

struct BegunWork { // the processes that a command has begun
    std::atomic<bool> hasFailed = false;
    std::atomic<bool> hasHalted = false;
};

struct ScheduledBy {
    std::string schedule{};
    Date scriptsSeen{}; // when the schedule was last changed; none: scripts are not checked
    std::shared_ptr<BegunWork> work{};
};

class Scheduled
{
public:
    explicit Scheduled(ScheduledBy by) : before(std::exchange(current, std::move(by))) {}
    ~Scheduled() { current = before; }
    Scheduled(const Scheduled&) = delete;
    Scheduled& operator=(const Scheduled&) = delete;
    static const ScheduledBy& by() { return current; }

private:
    static inline thread_local ScheduledBy current;
    const ScheduledBy before;
};
