// Performance instrumentation. Each thread has counters of its own, so that counting takes no lock.
#include "output/instrument.h"

#include <memory>
#include <vector>

#include "kernel/listfile.h"
#include "kernel/numbers.h"
#include "kernel/paths.h"
#include "kernel/pkthread.h"
#include "kernel/strings.h"
#include "output/stream.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/mutex.h"

// start and instrStop change this flag with the collection locked; Instrumented reads it without
// the lock at each operation.
std::atomic<bool> instrActive;

static constexpr const char* categoryNames[] = {
    // in the order of InstrCategory
    "File read",
    "File write",
    "File flush",
    "Disk read",
    "Disk write",
    "Tape position",
    "Tape flush",
    "Tape read",
    "Tape unload",
    "Tape write",
    "Network receive",
    "Network send",
    "Shared memory read",
    "Shared memory write",
    "Pipe receive",
    "Pipe send",
    "SSL receive",
    "SSL send",
    "CRC",
    "Buffer pool wait",
    "Thread wait",
};
// instrEnd and the report use the category as an index, so a new category needs its name at the
// same place. This check finds a wrong number of names, not a wrong order.
static_assert(std::size(categoryNames) == instrCategoryCount);

namespace
{
using Counter = std::atomic<std::uint64_t>; // changed by one thread, read by any

struct Operations {
    Counter count{0}, ns{0}, bytes{0};
};

// Created by join in the thread that is counted, so index and name are those of the calling
// thread. The collection shares the ownership, which keeps the figures for the report after the
// thread has ended.
struct ThreadFigures {
    const ThreadIndex index = pkGetThreadIndex();
    const std::string name = pkGetThreadName(index);
    const std::uint64_t beginNs = clockMonotonicNs();
    Counter endNs{0}; // 0: the thread still uses these figures
    Operations operations[instrCategoryCount];
    std::string detail; // guarded by the mutex of the collection
};
using FiguresPointer = std::shared_ptr<ThreadFigures>;

struct Collection {
    PkMutex mutex{"instrumentation"};
    std::atomic<unsigned> run{0}; // counts the measurements that were started
    std::vector<FiguresPointer> threads GUARDED_BY(mutex);
    std::size_t maxThreads GUARDED_BY(mutex) = 0;
    unsigned leftOut GUARDED_BY(mutex) = 0;
    std::uint64_t beginNs GUARDED_BY(mutex) = 0, endNs GUARDED_BY(mutex) = 0;
};

struct ThreadPart {
    ~ThreadPart() { leave(); }
    void join();
    void leave()
    {
        if (figures) figures->endNs = clockMonotonicNs();
        figures.reset();
        // A measurement that was started has at least number 1, so 0 differs from it and the next
        // instrBegin joins again.
        run = 0;
    }

    unsigned run = 0;
    FiguresPointer figures; // null: the thread is not counted
    std::string detail;
};
} // namespace

static Collection& collection = *new Collection; // never destroyed: threads may work until the process is gone
static thread_local ThreadPart mine;

void ThreadPart::join()
{
    auto created = std::make_shared<ThreadFigures>();
    const Locked lock(collection.mutex);
    // Set even if the thread is then left out, so that instrBegin finds the same number and does
    // not take the mutex again at its next operation.
    run = collection.run;
    figures.reset();
    if (collection.threads.size() >= collection.maxThreads) {
        collection.leftOut++;
        return;
    }
    created->detail = detail;
    collection.threads.push_back(created);
    figures = std::move(created);
}

std::uint64_t instrBegin()
{
    if (mine.run != collection.run) mine.join();
    return clockMonotonicNs();
}

static void add(Counter& counter, std::uint64_t value)
{
    // Load and store can be separate because only the owning thread adds to its counters; with two
    // writers, additions would get lost.
    counter.store(counter.load(std::memory_order_relaxed) + value, std::memory_order_relaxed);
}

void instrEnd(InstrCategory category, std::uint64_t beginNs, std::uint64_t bytes)
{
    // Null if the thread was left out or has left its figures since instrBegin; the operation is
    // then not counted.
    if (!mine.figures) return;
    Operations& operations = mine.figures->operations[category];
    add(operations.count, 1);
    add(operations.ns, clockMonotonicNs() - beginNs);
    add(operations.bytes, bytes);
}

void instrSetThreadDetail(std::string_view text)
{
    // Work under another detail gets figures of its own: the old ones get an end time and stay in
    // the report, and the next instrBegin joins with the new detail. A first detail is added to
    // the figures that the thread already has. Each new set takes one of the maxThreads places.
    if (!mine.detail.empty() && mine.detail != text) mine.leave();
    mine.detail = text;
    if (!mine.figures) return;
    const Locked lock(collection.mutex);
    mine.figures->detail = text;
}

static bool start(unsigned maxThreads)
{
    const Locked lock(collection.mutex);
    if (instrActive) return false;
    collection.run++;
    collection.threads.clear();
    collection.maxThreads = maxThreads;
    collection.leftOut = 0;
    collection.beginNs = clockMonotonicNs();
    return instrActive = true;
}

int instrStart(OutStreamDesc* out, unsigned maxThreads)
{
    if (maxThreads < instrFewestThreads || maxThreads > instrMostThreads) {
        outPrintf(out, "Instrumentation takes from %u to %u threads.~", instrFewestThreads, instrMostThreads);
        return -1;
    }
    if (start(maxThreads)) return 0;
    outPrintf(out, "Instrumentation is active already.~");
    return -1;
}

void instrStop()
{
    const Locked lock(collection.mutex);
    // The exchange lets a second stop keep the end time of the first.
    if (instrActive.exchange(false)) collection.endNs = clockMonotonicNs();
}

void instrClear()
{
    const Locked lock(collection.mutex);
    // Threads that still hold figures of this measurement go on counting in them, but no report
    // shows them any more.
    collection.threads.clear();
}

static double seconds(std::uint64_t ns) { return static_cast<double>(ns) / 1e9; }

static std::string describe(const char* name, const Operations& operations)
{
    const std::uint64_t count = operations.count;
    const double time = seconds(operations.ns), megabytes = int64ToMB(operations.bytes);
    // 4 operations with 2 seconds and 100 MB give an average of 500 ms and 50 MB/s. The caller
    // skips operations with a count of 0, by which the average could not be divided.
    return strFormat("  %-20s %10llu %12.3f %12.3f %10.1f\n", name, static_cast<unsigned long long>(count), time,
                     time * 1000 / static_cast<double>(count), time > 0 ? megabytes / time : 0);
}

static std::string describe(const ThreadFigures& thread, std::uint64_t endNs)
{
    std::string lines;
    for (std::size_t i = 0; i < instrCategoryCount; i++)
        if (thread.operations[i].count) lines += describe(categoryNames[i], thread.operations[i]);
    if (lines.empty()) return {};
    const std::string life =
        strFormat(": %.3f seconds\n", seconds((thread.endNs ? thread.endNs.load() : endNs) - thread.beginNs));
    return "\nThread " + std::to_string(thread.index) + ' ' + thread.name +
           (thread.detail.empty() ? "" : ", " + thread.detail) + life + lines;
}

// isReport looks for this text at the start of what it is given, so report must go on beginning
// with it.
static constexpr const char* reportTitle = "Instrumentation of";

static std::string report()
{
    const Locked lock(collection.mutex);
    const std::uint64_t endNs = instrActive ? clockMonotonicNs() : collection.endNs;
    std::string lines =
        strFormat("%s %.3f seconds\n  %-20s %10s %12s %12s %10s\n", reportTitle, seconds(endNs - collection.beginNs),
                  "Operation", "Count", "Seconds", "Average ms", "MB/s");
    for (const FiguresPointer& thread : collection.threads) lines += describe(*thread, endNs);
    if (collection.leftOut) lines += "\n" + std::to_string(collection.leftOut) + " more threads were left out.\n";
    return lines;
}

// The text is complete and the mutex free again before the output begins, so a slow stream does
// not hold up threads that join.
void instrReport(OutStreamDesc* out) { outWriteText(out, report()); }

int instrReportFile(const std::string& fileName, OutStreamDesc* out)
{
    const auto isReport = [](std::string_view start) { return start.starts_with(reportTitle); };
    const int error = psWriteList(psInInstance(fileName), report(), isReport);
    if (error)
        outPrintf(out, "The report cannot be written to %s: %s.~", fileName.c_str(), fileErrorText(error).c_str());
    return error ? -1 : 0;
}
