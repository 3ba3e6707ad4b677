// The objects that are being stored and retrieved, for displays.
#pragma once

#include <atomic>
#include <optional>
#include <vector>

#include "kernel/pkthread.h"
#include "storage/sstransfer.h"

struct SsActivity {
    std::uint32_t number = 0; // counted from the server's start
    bool isStored = false;    // false: retrieved
    std::int32_t pool = 0;
    std::uint64_t group = 0, bytes = 0;
    ThreadContext user{};
    std::optional<SsSegment> segment{};
};
std::vector<SsActivity> ssListActivities(); // by time of their beginning

class SsActive // an object is in the list as long as this exists
{
public:
    SsActive(bool isStored, std::int32_t pool, std::uint64_t group);
    ~SsActive();
    SsActive(const SsActive&) = delete;
    SsActive& operator=(const SsActive&) = delete;
    void count(std::uint64_t bytes) { moved.fetch_add(bytes, std::memory_order_relaxed); }
    void read(const SsSegment& segment);
    std::uint32_t volume() const { return activity.segment ? activity.segment->volume : 0; } // SsReader's thread only

private:
    friend std::vector<SsActivity> ssListActivities();
    SsActivity activity; // the list's mutex guards its segment
    std::atomic<std::uint64_t> moved{0};
};
