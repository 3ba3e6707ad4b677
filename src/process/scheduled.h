// What a schedule has begun. Each thread that works for it knows its name, for the records of what was done. A schedule
// gives the commands of scripts with the rights of its author; he knows them as they were when he defined it.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <utility>

#include "kernel/date.h"

struct BegunWork {                       // for whoever waits for the processes that a command has begun
    std::atomic<bool> hasFailed = false; // one of them
    std::atomic<bool> hasHalted = false; // the command has ended the server
};

struct ScheduledBy {
    std::string schedule{};
    Date scriptsSeen{}; // none: somebody runs them who can look at them first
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
