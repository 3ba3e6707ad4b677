/*
 * Runs a group of processes over a pool as one unit, and tells the displays what a pool is busy
 * with. begin() registers the run in a map, or joins the one already there, and starts the
 * processes. Each process reports its result to leave(), and the last one calls ended(), removes
 * the run from the map, wakes the waiting commands and calls gone(). One mutex guards the map and
 * the counters of the runs, but is not held during ended(), gone() or the work itself.
 */
#include "movement/poolrun.h"

#include "kernel/strings.h"
#include "messages/bitfile.h"
#include "messages/output.h"
#include "output/outmsg.h"

static PkMutex mutex("runs over pools");
static PkCondition runEnded;
// The key is the pool and its copy pool. Runs without a copy pool have 0 there, so a migration and
// a reclamation of one pool compete for the same entry.
static std::map<std::pair<std::int32_t, std::int32_t>, std::shared_ptr<PoolRun>> runs GUARDED_BY(mutex);

static std::map<std::int32_t, PoolActivity> lastMigrations GUARDED_BY(mutex);

bool PoolRun::isTimeOver() const
{
    return work.minutes && clockMonotonicNs() - startedNs >= work.minutes * nsPerMinute;
}

unsigned PoolRun::seconds() const { return static_cast<unsigned>((clockMonotonicNs() - startedNs) / nsPerSecond); }

std::string PoolRun::minutesText() const
{
    return work.minutes ? std::to_string(work.minutes) : outGetMsgText(RESP_NO);
}

// A process that got no thread is counted too, since beginProcess() adds it to `members` first.
MoveFigures PoolRun::figures() const
{
    MoveFigures sum{0, 0, 0, 0, 0};
    for (const PoolProcessPointer& process : members) {
        sum.files += process->items;
        sum.bytes += process->bytes;
        sum.badFiles += process->badFiles;
        sum.badBytes += process->badBytes;
        sum.rebuilt += process->rebuilt;
        sum.waitedNs += process->done.waitedNs;
        sum.processes++;
    }
    return sum;
}

void PoolRun::noteTransfer(Transfer what, const std::string& partner) const
{
    TransferStats stats;
    for (const PoolProcessPointer& process : members) stats.add(process->done);
    stats.processes = static_cast<std::uint32_t>(members.size());
    stats.partner = partner;
    stats.started = started;
    stats.seconds = seconds();
    bfNoteTransfer(what, pool, std::move(stats));
}

// ---- For the displays ----------------------------------------------------------------------------------------------

void PoolRun::note(PoolActivity& activity) const
{
    activity.migratedBytes = 0;
    for (const PoolProcessPointer& process : members) activity.migratedBytes += process->bytes;
    activity.migrationSeconds = seconds();
}

PoolActivity bfGetPoolActivity(std::int32_t pool)
{
    const Locked lock(mutex);
    // Starts from the last finished migration, whose figures are replaced below if one is running.
    PoolActivity activity = lastMigrations[pool];
    activity.isRestoring = runs.count({pool, pool}) > 0;
    const auto found = runs.find({pool, 0});
    if (found == runs.end()) return activity;
    activity.isReclaiming = found->second->busyRc == bfReclaiming;
    activity.isMigrating = !activity.isReclaiming;
    if (activity.isMigrating) found->second->note(activity);
    return activity;
}

// ---- The end -------------------------------------------------------------------------------------------------------

// Ends one process of the run. The last one ends the run.
void PoolRun::leave(BfRc rc)
{
    {
        const Locked lock(mutex);
        // Keeps the first failure. Running out of time is not one.
        if (!result && rc != bfTimeOver) result = rc;
        if (--running > 0) return; // no process joins the run after that
    }
    // Called without the mutex, but with the run still in the map, so the pool stays refused to
    // others meanwhile.
    ended(result);
    std::vector<PoolProcessPointer> over; // released outside the mutex: each holds this run
    {
        const Locked lock(mutex);
        // This and the next line need `members`, so they must come before the swap. The swap also
        // breaks the cycle in which run and processes own each other.
        if (busyRc == bfMigrating) note(lastMigrations[pool]);
        hasBad = figures().badFiles > 0;
        over.swap(members);
        runs.erase(key);
        runEnded.broadcast();
    }
    gone(result);
}

// ---- The begin -----------------------------------------------------------------------------------------------------

ProcRc PoolRun::beginProcess(const std::shared_ptr<PoolRun>& self, ProcessNumber& number, bool isForeground)
{
    const PoolProcessPointer process = makeProcess(self);
    {
        const Locked lock(mutex);
        members.push_back(process);
    }
    const std::string name = strUpper(outGetMsgText(processName()));
    const auto all = [self, process, name](ProcStatus&) {
        {
            const Locked lock(mutex);
            // The first process to get going, which need not be the first one started.
            if (!self->first) self->first = pkGetThreadContext().process;
        }
        BfRc rc = bfInternal;
        try {
            rc = process->work();
        } catch (...) {
            // Without this, `running` would not reach 0 after an exception, and the run would stay
            // registered with its waiters blocked.
            self->leave(rc);
            throw;
        }
        if (rc && process->isInterrupted())
            outTextLogf(self->listener(), BF_PROCESS_RTRV_PREEMPTED, name, pkGetThreadContext().process);
        self->leave(rc);
        return (rc == bfOk || rc == bfTimeOver) && process->badFiles == 0;
    };
    return procBeginProcess(name, process, all, &number, isForeground ? work.out : nullptr);
}

BfRc PoolRun::join(std::shared_ptr<PoolRun>& run, std::uint32_t& processes)
{
    const Locked lock(mutex);
    for (const auto& [pools, other] : runs)
        if (pools.first == run->pool && other->excludes(*run)) return other->busyRc;
    std::shared_ptr<PoolRun>& current = runs[run->key];
    if (!current) current = run;
    // With `running` at 0 the last process is already ending the run, so it is too late to join.
    const bool takesMore =
        run->isAutomatic() && current->busyRc == run->busyRc && current->running > 0 && current->running < processes;
    if (current != run && !takesMore) return current->busyRc;
    // If 4 processes are wanted and 1 is running, 3 are added. They are counted before they start,
    // so that an early end of one cannot end the run.
    processes -= current->running;
    current->running += processes;
    run = current;
    return bfOk;
}

BfRc PoolRun::begin(const std::shared_ptr<PoolRun>& wanted, std::uint32_t processes)
{
    std::shared_ptr<PoolRun> run = wanted;
    if (const BfRc rc = join(run, processes)) return rc;
    while (processes-- > 0) {
        ProcessNumber number = 0;
        const ProcRc rc = run->beginProcess(run, number, wanted->work.waits && processes == 0);
        // The process never ran, so it has to be signed off here.
        if (rc == procNoThread) run->leave(bfNoThread);
        // Uses the list of `wanted`, which the caller knows; `run` may be another run that was
        // joined.
        if (number && !wanted->work.waits) wanted->work.begun->push_back(number);
    }
    if (!wanted->work.waits) return bfOk;
    const Locked lock(mutex);
    for (;;) {
        const auto found = runs.find(run->key);
        // Compares the run as well, because a new one may have taken the key before this thread
        // wakes.
        if (found == runs.end() || found->second != run) break;
        runEnded.wait(mutex);
    }
    return run->result ? run->result : run->hasBad ? bfDamaged : bfOk;
}
