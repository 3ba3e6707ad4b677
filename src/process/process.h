// Background processes: numbered pieces of work that QUERY PROCESS shows and CANCEL PROCESS ends.
//
//     struct MigrationStatus : procStatus { std::string text() override; ... };
//     procBeginProcess("MIGRATION", std::make_shared<MigrationStatus>(), [=](procStatus& status) { ...; return true;
//     });
#pragma once

#include <atomic>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "kernel/date.h"
#include "kernel/pkthread.h"

class outStreamDesc;
using ProcessNumber = std::uint32_t;

// What a process tells of itself while it runs. The work counts here; queries and the end message read it.
class procStatus
{
public:
    virtual ~procStatus() = default;
    virtual std::string text() { return {}; } // for QUERY PROCESS; must not wait
    virtual void cancel() {}                  // wakes what the work waits for; called once, from another thread
    virtual bool canCancel() const { return true; }

    // The work asks this between its steps and ends early.
    bool isCancelled() const { return end.load(std::memory_order_relaxed) != End::none; }
    // Not given up: others need what it holds, or the server halts. What can go on later does not begin anew.
    bool isInterrupted() const { return end.load(std::memory_order_relaxed) == End::interrupted; }

    std::atomic<std::uint64_t> items{0};
    std::atomic<std::uint64_t> bytes{0};
    bool countsItems = false, countsBytes = false; // the end message tells them; fixed before the start

private:
    friend struct ProcessTable;
    enum class End : std::uint8_t { none, cancelled, interrupted }; // the first one counts
    std::atomic<End> end{End::none};
};

using procWork = std::function<bool(procStatus&)>; // true: all was done

enum ProcRc {
    procOk = 0,
    procNotFound = 1,
    procCancelPending = 3,
    procCannotCancel = 4,
    procNoThread = 5,
    procFailed = 6 // the work for which the caller has waited
};

// Registers the process, issues its start message and runs the work on a thread of its own. With a foreground stream
// the work runs on the calling thread, is told there too, and is over when this returns: procOk or procFailed. The end
// message comes by itself, whatever ends the work. `number`: of a process that goes on, else 0.
[[nodiscard]] ProcRc procBeginProcess(std::string_view name, std::shared_ptr<procStatus> status, procWork work,
                                      ProcessNumber* number = nullptr, outStreamDesc* foreground = nullptr);
outStreamDesc* procListener(); // who waits for the calling thread's process; null: only the log hears of it
// The last one that the calling thread has begun and left running since it asked before; 0: none. So a command tells
// its issuer for which process to wait.
ProcessNumber procTakeBegun();
ProcRc procCancelProcess(ProcessNumber number);
ProcRc procInterruptProcess(ProcessNumber number); // the same for the sake of others: see isInterrupted
bool procIsActive(ProcessNumber number);           // exists and is not cancelled
bool procIsRunning(std::string_view name);         // one of that name exists and is not cancelled

struct procInfo {
    ProcessNumber number = 0;
    std::string name, text;
    Date started;
    std::uint64_t items = 0, bytes = 0;
    bool isCancelled = false;
};
// The first process with this number or a higher one; false: there is none.
//
//     for (procInfo info; procNextInfo(info.number + 1, info);) ...
bool procNextInfo(ProcessNumber from, procInfo& info);

// The answer of QUERY PROCESS: one process, or all for the number 0. procNotFound after a message.
ProcRc procQueryProcesses(outStreamDesc* out, std::string_view command, ProcessNumber number = 0);

// For the displays: what a thread works on, such as the one that holds a transaction.
void procShowProcesses(outStreamDesc* out, ThreadIndex thread);

// Cancels all processes and waits for their end; tells for which when that takes long. False: some still work when the
// time is over. What begins while the server halts is cancelled already.
[[nodiscard]] bool procHalt(std::uint32_t patienceMs);
