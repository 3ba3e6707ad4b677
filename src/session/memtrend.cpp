/*
 * Keeps a short history of the process's memory and prints it as a bar chart. smNoteMemory may be
 * called at any rate, since it drops calls that come before the next sample is due. Both functions
 * share the samples under one mutex.
 */
#include "session/memtrend.h"

#include <algorithm>
#include <deque>

#include "output/stream.h"
#include "platform/memory.h"
#include "platform/mutex.h"

static constexpr std::uint64_t period = 30 * 60 * 1'000'000'000ull;
// 50 samples, half an hour apart, reach back about a day.
static constexpr std::size_t mostSamples = 50, longestBar = 30;

static PkMutex mutex("memory trend");
static std::deque<std::size_t> samples GUARDED_BY(mutex); // megabytes, the newest in front
static std::uint64_t nextNs GUARDED_BY(mutex) = 0;

void smNoteMemory(std::uint64_t nowNs)
{
    const Locked lock(mutex);
    if (nowNs < nextNs) return;
    nextNs = nowNs + period;
    samples.push_front(memOfProcess() >> 20);
    if (samples.size() > mostSamples) samples.pop_back();
}

void smShowMemoryTrend(OutStreamDesc* out)
{
    // A copy, so that slow output does not hold up smNoteMemory.
    std::deque<std::size_t> shown;
    {
        const Locked lock(mutex);
        shown = samples;
    }
    if (shown.empty()) return outPrintf(out, "No memory trend data available.~");
    // At least 1, or samples of 0 megabytes would lead to a division by zero.
    const std::size_t most = std::max<std::size_t>(1, *std::max_element(shown.begin(), shown.end()));
    // The largest sample gets 30 stars; with 400 as the largest, 200 gets 200 * 30 / 400 = 15.
    for (std::size_t i = 0; i < shown.size(); i++)
        outPrintf(out, "t-%.2zu %10zuMb %s~", i, shown[i], std::string(shown[i] * longestBar / most, '*').c_str());
}
