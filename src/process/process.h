// Background processes: numbered pieces of work that QUERY PROCESS shows and CANCEL PROCESS ends.
//
//     struct MigrationStatus : ProcStatus { std::string text() override; ... };
//     procBeginProcess("MIGRATION", std::make_shared<MigrationStatus>(), [=](ProcStatus& status) { return ...; });
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "kernel/date.h"
#include "kernel/pkthread.h"

class OutStreamDesc;
using ProcessNumber = std::uint32_t;

class ProcStatus
{
public:
    virtual ~ProcStatus() = default;
    virtual std::string text(); // for QUERY PROCESS; must not wait
    virtual void cancel() {}    // wakes the work when it waits; called at most once, from another thread

    // The work calls this between its steps and ends early when it is true.
    bool isCancelled() const { return end.load(std::memory_order_relaxed) != End::none; }
    // Whether the process ends because of a halt, or because other work needs its resources.
    bool isInterrupted() const { return end.load(std::memory_order_relaxed) == End::interrupted; }

    std::atomic<std::uint64_t> items{0};
    std::atomic<std::uint64_t> bytes{0};
    bool countsItems = false, countsBytes = false; // the end message shows these counts; fixed before the start

private:
    friend struct ProcessTable;
    enum class End : std::uint8_t { none, cancelled, interrupted }; // only the first change counts
    std::atomic<End> end{End::none};
};

using ProcWork = std::function<bool(ProcStatus&)>; // true: the work was completed

enum ProcRc { procOk = 0, procNotFound = 1, procCancelPending = 3, procNoThread = 5, procFailed = 6 };

// Registers the process and runs the work on a thread of its own. With a foreground stream the work runs on the calling
// thread, and the result is procOk or procFailed. `number` gets the number of a process that runs in the background,
// else 0.
[[nodiscard]] ProcRc procBeginProcess(std::string_view name, std::shared_ptr<ProcStatus> status, ProcWork work,
                                      ProcessNumber* number = nullptr, OutStreamDesc* foreground = nullptr);
OutStreamDesc* procListener(); // the foreground stream of the calling thread's process; null: none
// The last process that the calling thread has begun in the background since the previous call; 0: none.
ProcessNumber procTakeLastStarted();
ProcRc procCancelProcess(ProcessNumber number);
ProcRc procInterruptProcess(ProcessNumber number); // cancels with isInterrupted() true
bool procIsActive(ProcessNumber number);           // exists and is not cancelled
bool procIsRunning(std::string_view name);         // a process of that name exists and is not cancelled

struct ProcInfo {
    ProcessNumber number = 0;
    std::string name, text;
    Date started;
    std::uint64_t items = 0, bytes = 0;
    bool isCancelled = false;
};
// The first process with this number or a higher one; false: there is none.
//
//     for (ProcInfo info; procNextInfo(info.number + 1, info);) ...
bool procNextInfo(ProcessNumber from, ProcInfo& info);

// The answer of QUERY PROCESS: one process, or all for the number 0. procNotFound after a message.
ProcRc procQueryProcesses(OutStreamDesc* out, std::string_view command, ProcessNumber number = 0);

void procShowProcess(OutStreamDesc* out, ProcessNumber number); // writes nothing if there is no such process

// Cancels all processes, and waits for their end. False: some run when the time is over.
[[nodiscard]] bool procHalt(std::uint32_t patienceMs);
