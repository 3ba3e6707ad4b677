// The schedule for which the calling thread works. Its name goes into the activity summary. Schedules run scripts with
// the rights of the administrator who defined them, so later changes of a script are checked.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <utility>

#include "kernel/date.h"

struct BegunWork {                       // the processes that a command has begun, for a caller that waits for them
    std::atomic<bool> hasFailed = false; // at least one process has failed
    std::atomic<bool> hasHalted = false; // the command has halted the server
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
