// The trace: TRACE(SESSION, "session %d signs on as %s", number, name). While its class is off, a trace call costs
// one test of a byte and evaluates nothing.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

#include "kernel/here.h"

enum class TraceClass : std::uint8_t {
#define TRACE_CLASS(name, group) name,
#include "output/traceclasses.def"
#undef TRACE_CLASS
    count
};

extern std::atomic<bool> traceFlags[static_cast<std::size_t>(TraceClass::count)];

inline bool isTraced(TraceClass traceClass)
{
    return traceFlags[static_cast<std::size_t>(traceClass)].load(std::memory_order_relaxed);
}

#define TRACE(traceClass, ...)                                                                                         \
    do {                                                                                                               \
        if (isTraced(TraceClass::traceClass)) [[unlikely]]                                                             \
            trPrintf(HERE, __VA_ARGS__);                                                                               \
    } while (0)

void trPrintf(SourceLine place, const char* format, ...) __attribute__((format(printf, 2, 3)));

// One record that is composed in several calls.
class TraceRecord
{
public:
    explicit TraceRecord(SourceLine place);
    ~TraceRecord();
    TraceRecord(const TraceRecord&) = delete;
    TraceRecord& operator=(const TraceRecord&) = delete;
    void printf(const char* format, ...) __attribute__((format(printf, 2, 3)));

private:
    const SourceLine place;
    const bool isWanted; // false: the trace is off, or limited to other work
    std::string text;
};

// Sets the node and the background process that the calling thread works for; empty: none.
void trSetThreadNode(std::string_view name);
void trSetThreadProcess(std::string_view name);
