// The process table.
#include "process/process.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "kernel/atend.h"
#include "kernel/serverstate.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/export.h"
#include "messages/kernel.h"
#include "messages/server.h"
#include "output/format.h"
#include "output/instrument.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "output/table.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "platform/mutex.h"
#include "platform/point.h"
#include "process/media.h"
#include "process/procoutcome.h"
#include "process/scheduled.h"

namespace
{
struct Process {
    Process(std::string_view name, std::shared_ptr<ProcStatus> status, OutStreamDesc* foreground)
        : name(name), status(std::move(status)), foreground(foreground)
    {
    }
    const std::string name;
    const std::shared_ptr<ProcStatus> status;
    OutStreamDesc* const foreground;
    const std::shared_ptr<BegunWork> work = Scheduled::by().work; // null: no command waits for the process
    const Date started = localDate();
    ProcessNumber number = 0;

    Message<> ground() const { return foreground ? RESP_FOREGROUND : RESP_BACKGROUND; }
};
using ProcessPointer = std::shared_ptr<Process>;
} // namespace

struct ProcessTable {
    PkMutex mutex{"processes", LockRank::processes};
    PkCondition processEnded;
    std::vector<ProcessPointer> processes GUARDED_BY(mutex); // by number
    ProcessNumber lastNumber GUARDED_BY(mutex) = 0;

    void add(const ProcessPointer& process);
    void remove(const ProcessPointer& process, bool success);
    ProcessPointer findFrom(ProcessNumber number);
    std::vector<ProcessPointer> all();
    bool has(const std::shared_ptr<BegunWork>& work) const REQUIRES(mutex);
    using End = ProcStatus::End;
    ProcRc cancel(ProcStatus& status, End end);
};

static ProcessTable& table = *new ProcessTable; // never destroyed: processes may run until the very end

void ProcessTable::add(const ProcessPointer& process)
{
    const Locked lock(mutex);
    process->number = ++lastNumber;
    if (pkIsHalting()) process->status->end = End::interrupted; // procHalt has missed this process
    processes.push_back(process);
}

void ProcessTable::remove(const ProcessPointer& process, bool success)
{
    const Locked lock(mutex);
    if (!success && process->work && !process->foreground)
        process->work->hasFailed = true; // the caller of a foreground process gets the result
    std::erase(processes, process);
    processEnded.broadcast();
}

ProcessPointer ProcessTable::findFrom(ProcessNumber number)
{
    const Locked lock(mutex);
    const auto found = std::find_if(processes.begin(), processes.end(),
                                    [=](const ProcessPointer& process) { return process->number >= number; });
    return found == processes.end() ? nullptr : *found;
}

std::vector<ProcessPointer> ProcessTable::all()
{
    const Locked lock(mutex);
    return processes;
}

bool ProcessTable::has(const std::shared_ptr<BegunWork>& work) const
{
    return std::any_of(processes.begin(), processes.end(),
                       [&work](const ProcessPointer& process) { return process->work == work; });
}

ProcRc ProcessTable::cancel(ProcStatus& status, End end)
{
    End none = End::none;
    if (!status.end.compare_exchange_strong(none, end)) return procCancelPending;
    status.cancel();
    return procOk;
}

static ProcessPointer findProcess(ProcessNumber number)
{
    const ProcessPointer process = table.findFrom(number);
    return process && process->number == number ? process : nullptr;
}

static void tellStart(const Process& process)
{
    outTextLogf(process.foreground, PROC_STARTED, process.number, process.name, process.ground(),
                fmtTimeStr(process.started));
}

static thread_local std::string outcome; // empty: success or failure, by the result of the work
void procSetOutcome(std::string text) { outcome = std::move(text); }

static void tellEnd(const Process& process, bool success)
{
    const ProcStatus& status = *process.status;
    const Int number = process.number;
    const Message<> ground = process.ground();
    std::string state = std::exchange(outcome, {});
    if (state.empty()) state = outGetMsgText(success ? RESP_PROC_SUCCESS : RESP_PROC_FAILURE);
    const std::string time = fmtTimeStr(localDate()), bytes = outFmtNumber64(status.bytes);
    OutStreamDesc* const out = process.foreground;
    if (!success)
        outTextLogf(out, PROC_COMPLETED_ERROR, number, process.name, ground, state, time);
    else if (status.countsItems && status.countsBytes)
        outTextLogf(out, PROC_COMPLETED_COUNT_ALL, number, process.name, ground, status.items.load(), bytes, state,
                    time);
    else if (status.countsItems)
        outTextLogf(out, PROC_COMPLETED_COUNT_ITEMS, number, process.name, ground, status.items.load(), state, time);
    else if (status.countsBytes)
        outTextLogf(out, PROC_COMPLETED_COUNT_BYTES, number, process.name, ground, bytes, state, time);
    else
        outTextLogf(out, PROC_COMPLETED, number, process.name, ground, state, time);
}

static thread_local OutStreamDesc* listener = nullptr;
OutStreamDesc* procListener() { return listener; }

static int runProcess(const ProcessPointer& process, const ProcWork& work)
{
    bool success = false;
    const std::uint32_t before = pkGetThreadContext().process;
    OutStreamDesc* const listenerBefore = std::exchange(listener, process->foreground);
    pkSetThreadProcess(process->number);
    trSetThreadProcess(process->name);
    const AtEnd end([&] {
        mediaForget({.process = process->number});
        tellEnd(*process, success);
        trSetThreadProcess({});
        pkSetThreadProcess(before);
        listener = listenerBefore;
        table.remove(process, success);
    });
    (void)POINT("proc.begins");
    const std::shared_ptr<void> drives = mediaKeepDrives();
    success = work(*process->status);
    return success ? 0 : -1;
}

static thread_local ProcessNumber lastBegun = 0;
ProcessNumber procTakeLastStarted() { return std::exchange(lastBegun, 0); }

ProcRc procBeginProcess(std::string_view name, std::shared_ptr<ProcStatus> status, ProcWork work, ProcessNumber* number,
                        OutStreamDesc* foreground)
{
    const ProcessPointer process = std::make_shared<Process>(name, std::move(status), foreground);
    table.add(process);
    if (number) *number = 0;
    tellStart(*process);
    if (foreground) return runProcess(process, work) == 0 ? procOk : procFailed;
    if (pkCreateThread(name, [process, work = std::move(work), by = Scheduled::by()] {
            const Scheduled scheduled(by);
            instrSetThreadDetail("Process ID " + std::to_string(process->number));
            return runProcess(process, work);
        }) == 0) {
        lastBegun = process->number;
        if (number) *number = lastBegun;
        return procOk;
    }
    tellEnd(*process, false);
    table.remove(process, false);
    return procNoThread;
}

bool procAreAtWork(const std::shared_ptr<BegunWork>& work)
{
    const Locked lock(table.mutex);
    return table.has(work);
}

bool procWaitForSuccess(const std::shared_ptr<BegunWork>& work)
{
    const Locked lock(table.mutex);
    while (table.has(work)) table.processEnded.wait(table.mutex);
    return !work->hasFailed;
}

static ProcRc endProcess(ProcessNumber number, ProcessTable::End end)
{
    const ProcessPointer process = findProcess(number);
    return process ? table.cancel(*process->status, end) : procNotFound;
}

ProcRc procCancelProcess(ProcessNumber number) { return endProcess(number, ProcessTable::End::cancelled); }
ProcRc procInterruptProcess(ProcessNumber number) { return endProcess(number, ProcessTable::End::interrupted); }

bool procIsActive(ProcessNumber number)
{
    const ProcessPointer process = findProcess(number);
    return process && !process->status->isCancelled();
}

bool procIsRunning(std::string_view name)
{
    const std::vector<ProcessPointer> all = table.all();
    return std::any_of(all.begin(), all.end(), [=](const ProcessPointer& process) {
        return process->name == name && !process->status->isCancelled();
    });
}

std::string ProcStatus::text() { return items ? outGetMsgText(PROC_STAT_ITEMS, items.load()) : std::string(); }

bool procNextInfo(ProcessNumber from, ProcInfo& info)
{
    const ProcessPointer process = table.findFrom(from);
    if (!process) return false;
    ProcStatus& status = *process->status;
    std::string text = status.text(), media = mediaText({.process = process->number});
    if (!text.empty() && !media.empty()) text += "\n";
    info = {process->number,     process->name,       text + media,        process->started,
            status.items.load(), status.bytes.load(), status.isCancelled()};
    return true;
}

static void showProcess(OutputTable& answer, const ProcInfo& info)
{
    std::string text = info.text;
    if (info.isCancelled) text += (text.empty() ? "" : " ") + outGetMsgText(PROC_CANCEL_ACCEPTED, info.number);
    answer.row(info.number, info.name, text);
}

ProcRc procQueryProcesses(OutStreamDesc* out, std::string_view command, ProcessNumber number)
{
    ProcInfo info;
    if (!procNextInfo(number, info) || (number && info.number != number)) {
        if (number)
            outTextf(out, PROC_NOT_FOUND, command, number);
        else
            outTextf(out, ADM_NO_MATCH, command);
        return procNotFound;
    }
    static constexpr Column columns[] = {
        {HD_PROCESS_NUM, 8, alignRight}, {HD_PROCESS_NAME, 20}, {HD_PROCESS_STATUS, 48}};
    OutputTable answer(out, columns);
    do showProcess(answer, info);
    while (!number && procNextInfo(info.number + 1, info));
    return procOk;
}

void procShowProcess(OutStreamDesc* out, ProcessNumber number)
{
    if (const ProcessPointer process = findProcess(number))
        outPrintf(out, "Process %u (%s)%s: %s~", process->number, process->name.c_str(),
                  process->status->isCancelled() ? ", cancelled" : "", process->status->text().c_str());
}

static void tellWaits()
{
    for (const ProcessPointer& process : table.all())
        outMsgf(PROC_HALT_WAITS, process->number, process->name, process->status->text());
}

bool procHalt(std::uint32_t patienceMs)
{
    static constexpr std::uint64_t millisecondNs = 1'000'000, quietNs = 2'000 * millisecondNs;
    for (const ProcessPointer& process : table.all()) table.cancel(*process->status, ProcessTable::End::interrupted);
    const std::uint64_t began = clockMonotonicNs(), limit = began + patienceMs * millisecondNs;
    std::uint64_t tellAt = began + quietNs;
    const Locked lock(table.mutex);
    while (!table.processes.empty()) {
        if (table.processEnded.waitUntil(table.mutex, std::min(limit, tellAt))) continue;
        if (clockMonotonicNs() >= limit) return false;
        tellAt += 15 * quietNs;
        const Unlocked unlocked(table.mutex);
        tellWaits();
    }
    return true;
}
