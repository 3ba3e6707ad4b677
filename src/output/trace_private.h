// The state of the trace, for the trace records and the TRACE commands.
#pragma once

#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "output/tracecontrol.h"
#include "output/tracefile.h"
#include "platform/mutex.h"

struct Focus {
    bool operator==(const Focus&) const = default;
    TraceFocus kind;
    std::string value;
};

struct Trace {
    std::string timeText() REQUIRES(mutex);
    int writeToFile(std::string record) REQUIRES(mutex); // 0, or the error of the first of several failures in a row

    std::atomic<bool> isBegun{false}; // from the begin of a trace until its file is closed
    std::atomic<bool> isActive{false};
    std::atomic<bool> isFocused{false};

    PkMutex mutex{"trace", LockRank::trace};
    std::shared_ptr<TraceFile> file GUARDED_BY(mutex); // null: the trace goes to the console
    TraceForm form GUARDED_BY(mutex) = TraceForm::plain;
    std::uint64_t missing GUARDED_BY(mutex) = 0; // records that could not be written since the last written one
    std::vector<Focus> focuses GUARDED_BY(mutex);

    std::int64_t second GUARDED_BY(mutex) = 0; // the second that secondText shows
    std::string secondText GUARDED_BY(mutex);
};

extern Trace& trace;
