/*
 * Runs backups and restores of images as server processes and keeps those that would disturb each
 * other apart. begin() takes hold of the node, enters the process in `active` unless another one
 * there conflicts, and starts a thread in work(). That calls run(), notes the result, lets go of
 * node and place and reports the end; leave() then wakes the callers of nasWait(). One mutex
 * guards both lists and is held wherever the process number and the end flag are read or set.
 */
#include "nas/images/nasprocess.h"

#include <algorithm>
#include <deque>

#include "accounts/actsummary.h"
#include "inventory/imdelete.h"
#include "kernel/atend.h"
#include "messages/bitfile.h"
#include "messages/command.h"
#include "movement/moveprocess.h"
#include "output/displayname.h"
#include "output/outmsg.h"
#include "platform/mutex.h"

static PkMutex mutex("work of file servers");
// Shared by all processes, so each end wakes every waiter, and each checks the flag of its own
// process.
static PkCondition oneEnded;
static std::vector<NasProcessPointer> active GUARDED_BY(mutex);

namespace
{
struct Ended {
    ProcessNumber number = 0;
    Date started{};
    BfRc result = bfOk;
};
} // namespace
static std::deque<Ended> lastEnded GUARDED_BY(mutex);

// ---- Processes that exclude each other -----------------------------------------------------------------------------

static bool isInside(std::string_view folder, std::string_view of)
{
    // "/a/b" is inside "/a" because a slash follows the common part, but "/ab" is not. An empty
    // `of` is the whole file system and holds every folder.
    return folder.starts_with(of) && (folder.size() == of.size() || of.empty() || folder[of.size()] == '/');
}

bool NasProcess::conflictsWith(const NasProcess& other) const
{
    const NasPlace &here = common.place, &there = other.common.place;
    if (common.node != other.common.node || here.fileSystem != there.fileSystem) return false;
    if (here.folder == there.folder) return true;
    // Nested folders conflict only if a restore takes part: backups of "/a" and "/a/b" may run
    // together, but a restore to "/a" excludes both.
    return (restores || other.restores) && (isInside(here.folder, there.folder) || isInside(there.folder, here.folder));
}

BfRc NasProcess::admit(const NasProcessPointer& self) const
{
    // Check and entry need the same lock, or two conflicting processes could both find the place
    // free.
    const Locked lock(mutex);
    const auto isBusy = [this](const NasProcessPointer& other) { return conflictsWith(*other); };
    if (std::any_of(active.begin(), active.end(), isBusy)) return bfLockConflict;
    active.push_back(self);
    return bfOk;
}

// ---- The end -------------------------------------------------------------------------------------------------------

void NasProcess::tellEnd() const
{
    static constexpr MoveEnd<Text, Int> ends[] = {{bfOk, BF_PROCESS_ENDED},
                                                  {bfNoSpace, BF_PROCESS_NO_SPACE},
                                                  {bfNotWritable, BF_PROCESS_NO_SPACE},
                                                  {bfNoPool, BF_PROCESS_NO_SPACE},
                                                  {bfTooLarge, BF_PROCESS_FAILED_EXCLUDED},
                                                  {bfMoved, BF_PROCESS_RTRV_PREEMPTED},
                                                  {bfReadFailed, BF_PROCESS_INPUT_ERROR},
                                                  {bfDamaged, BF_PROCESS_INPUT_ERROR},
                                                  {bfSourceFailed, BF_PROCESS_NDMP_ERROR},
                                                  {bfSinkFailed, BF_PROCESS_NDMP_ERROR},
                                                  {bfWriteFailed, BF_PROCESS_TRANSFER_INTERRUPT},
                                                  {bfCancelled, BF_PROCESS_CANCELLED},
                                                  {bfUnavailable, BF_PROCESS_MEDIA_INACCESSIBLE},
                                                  {bfNoMountPoint, BF_PROCESS_MP_NOT_AVAILABLE},
                                                  {bfNoDrive, BF_PROCESS_MP_NOT_AVAILABLE},
                                                  {bfLockConflict, BF_PROCESS_LOCK_CONFLICT},
                                                  {bfNoMemory, BF_PROCESS_NO_MEMORY},
                                                  {bfNoThread, BF_PROCESS_NO_THREAD},
                                                  {bfNoLogSpace, BF_PROCESS_NO_LOG_SPACE},
                                                  {bfNoDbSpace, BF_PROCESS_NO_DB_SPACE},
                                                  {bfAborted, BF_PROCESS_TXN_ABORTED}};
    // bfNotFound gets its message even if isToldAlready is set.
    if (result == bfNotFound)
        outTextLogf(common.out, ADM_NO_MATCH, words.name);
    else if (!isToldAlready)
        outTextLogf(common.out, bfMessageOf(result, ends, BF_PROCESS_INTERNAL_ERROR), words.name, number);
}

void NasProcess::noteResult() const
{
    static constexpr std::size_t most = 100;
    const Locked lock(mutex);
    lastEnded.push_back({number, started, result});
    // The 101st result pushes out the oldest, for which nasResultOf() then finds nothing.
    if (lastEnded.size() > most) lastEnded.pop_front();
}

std::optional<BfRc> nasResultOf(ProcessNumber number, const Date& started)
{
    const Locked lock(mutex);
    for (const Ended& one : lastEnded)
        if (one.number == number && one.started == started) return one.result;
    return std::nullopt;
}

void NasProcess::summarize() const
{
    ActivitySummary row;
    row.start = started;
    row.number = number;
    row.activity = words.name;
    row.entity = common.nodeName;
    row.examined = row.affected = items;
    row.failed = result ? 1 : 0;
    row.bytes = bytes;
    row.processes = 1;
    row.hasFailed = result ? 1 : 0;
    admInsertActivitySummary(std::move(row));
}

void NasProcess::letGo()
{
    // Runs twice in a normal process, from work() and from leave(). The second run does nothing,
    // as the node's name is cleared and the entry is gone.
    use = {};
    const Locked lock(mutex);
    std::erase_if(active, [this](const NasProcessPointer& one) { return one.get() == this; });
}

void NasProcess::leave()
{
    // Must come before the lock, since letGo() takes the same mutex itself.
    letGo();
    const Locked lock(mutex);
    hasEnded = true;
    oneEnded.broadcast();
}

bool NasProcess::work()
{
    // Runs on every way out, even if run() throws; otherwise nasWait() would wait forever.
    const AtEnd end([this] { leave(); });
    result = bfInternal; // stays if run() throws
    {
        const Locked lock(mutex);
        number = pkGetThreadContext().process;
    }
    outTextLogf(common.out, words.started, common.nodeName, outDisplayName(common.filespace), number);
    result = run();
    // An error after a cancel counts as the cancel, but a process that still succeeded keeps its
    // success.
    if (isCancelled() && result) result = bfCancelled;
    const bool hadData = result != bfNoData;
    // Having nothing to move is a success for the noted result and the summary; `hadData` keeps
    // the difference for the message.
    if (!hadData) result = bfOk;
    // Comes before letGo(), so that the result can be found by the time the process leaves
    // `active`.
    noteResult();
    summarize();
    letGo(); // before the end is reported, so that the next process can begin at once
    if (hadData)
        tellEnd();
    else
        outTextLogf(common.out, BF_NAS_PROCESS_NO_DATA, common.nodeName, outDisplayName(common.filespace));
    return !result;
}

// ---- The begin -----------------------------------------------------------------------------------------------------

BfRc NasProcess::begin(const NasProcessPointer& self)
{
    NodeOpen node;
    if (use.begin(common.nodeName, node) != admOk) return bfLockConflict;
    started = localDate();
    if (const BfRc rc = admit(self)) return rc;
    const std::string description = outGetMsgText(words.description);
    ProcessNumber begun = 0;
    if (procBeginProcess(
            description, self, [self](ProcStatus&) { return self->work(); }, &begun) == procOk) {
        const Locked lock(mutex);
        if (!number) number = begun; // the process's own thread may have set it already
        return bfOk;
    }
    // Undoes the entry in `active` and the hold on the node, and marks the process as ended.
    leave();
    return bfNoThread;
}

BfRc nasWait(const NasProcess& process)
{
    const Locked lock(mutex);
    while (!process.hasEnded) oneEnded.wait(mutex);
    // work() sets the result without the lock, but before leave() sets hasEnded under it, so the
    // value is final here.
    return process.result;
}

// The caller must hold the mutex.
NasRunning NasProcess::describe() const
{
    return {
        number,        started, common.nodeName, common.administrator, common.filespace, common.place.path(), restores,
        isCancelled(), bytes};
}

NasRunning nasDescribe(const NasProcess& process)
{
    const Locked lock(mutex);
    return process.describe();
}

std::vector<NasRunning> nasListRunning()
{
    std::vector<NasRunning> all;
    const Locked lock(mutex);
    for (const NasProcessPointer& process : active)
        if (process->number) all.push_back(process->describe());
    return all;
}

ProcessNumber nasNumberOf(const NasProcess& process)
{
    const Locked lock(mutex);
    return process.number;
}

BfRc nasResultOf(ImRc rc)
{
    return rc == imStoreConflict ? bfLockConflict : rc == imAborted ? bfAborted : imBfRcOf(rc);
}
