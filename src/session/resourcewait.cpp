// The list of the waits that RESOURCETIMEOUT limits. A wait's abort routine is called without the list's mutex, because
// it takes locks whose holders may need the mutex.
#include "session/resourcewait.h"

#include <map>
#include <vector>

#include "kernel/options.h"
#include "kernel/pkthread.h"
#include "messages/command.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "platform/mutex.h"

namespace
{
// A wait in the list, with the time from which its minutes count.
struct Entry : ResourceWaiter {
    std::uint64_t sinceNs = 0;
    ThreadIndex thread = -1;
    bool isAborted = false, isPaused = false;

    void restart()
    {
        sinceNs = clockMonotonicNs();
        isAborted = isPaused = false;
    }
    std::uint64_t minutes(std::uint64_t nowNs) const
    {
        // The caller may have read the clock before another thread restarted this wait; the
        // unsigned difference would then be huge, so it counts as 0. Begun minutes are dropped:
        // 119 seconds are 1 minute.
        return nowNs < sinceNs ? 0 : (nowNs - sinceNs) / 60'000'000'000;
    }
    bool waitsForSame(const Entry& other) const
    {
        // A wait without a lock type matches no other, not even one that also has none.
        return lockType != LockType{} && lockType == other.lockType && nameSpace == other.nameSpace &&
               resource == other.resource;
    }
};
} // namespace

static PkMutex mutex("&RESV->mutex");
static std::map<std::uint64_t, Entry> waiters GUARDED_BY(mutex);
static std::uint64_t lastNumber GUARDED_BY(mutex) = 0;

static std::uint64_t add(const ResourceWaiter& waiter)
{
    Entry entry{waiter};
    entry.restart();
    entry.thread = pkGetThreadIndex();
    // The limit is fixed when the wait begins; a later change of the option affects only new
    // waits.
    if (!entry.timeoutMinutes) entry.timeoutMinutes = static_cast<std::uint32_t>(options.resourceTimeoutMinutes);
    const Locked lock(mutex);
    // Numbers are not used twice, so the map keeps the waits in the order in which they were
    // entered.
    waiters.emplace(++lastNumber, std::move(entry));
    return lastNumber;
}

ResourceWait::ResourceWait(const ResourceWaiter& waiter) : number(add(waiter)) {}

ResourceWait::~ResourceWait()
{
    const Locked lock(mutex);
    // Taking the entry out first leaves only the other waits in the loop, while its data stay at
    // hand for the comparison.
    const auto ended = waiters.extract(number);
    for (auto& [other, entry] : waiters)
        if (ended.mapped().waitsForSame(entry)) entry.restart();
}

void ResourceWait::restart()
{
    const Locked lock(mutex);
    // Also ends a pause, and lets a wait that was already aborted be aborted again after another
    // full period.
    waiters.at(number).restart();
}

void ResourceWait::pause()
{
    const Locked lock(mutex);
    waiters.at(number).isPaused = true;
}

bool smResUpdateSess(std::uint32_t session, std::string_view agent)
{
    const auto isMeant = [&](const Entry& entry) {
        // A restart would end the pause, so paused waits are passed over.
        if (entry.isPaused) return false;
        // Waits for a storage agent are matched by its name alone, whatever their session; waits
        // of the other kinds, such as locks, are never restarted here.
        return entry.kind == WaitKind::agentTxn ? entry.agent == agent
                                                : entry.kind == WaitKind::session && entry.session == session;
    };
    bool found = false;
    const Locked lock(mutex);
    for (auto& [number, entry] : waiters) {
        if (!isMeant(entry)) continue;
        entry.restart();
        found = true;
    }
    return found;
}

// ---- Ending waits --------------------------------------------------------------------------------------------------

void smResCheckStatus(std::uint64_t nowNs)
{
    std::vector<std::function<void()>> aborts;
    {
        const Locked lock(mutex);
        for (auto& [number, entry] : waiters) {
            // With a limit of 60, a wait of 59 minutes and 59 seconds goes on, and one of 60
            // minutes is ended. The mark isAborted keeps later passes from calling the routine
            // again.
            if (entry.isAborted || entry.isPaused || entry.minutes(nowNs) < entry.timeoutMinutes) continue;
            // The routine is copied, because the wait can end and its entry vanish once the mutex
            // is released.
            aborts.push_back(entry.abort);
            entry.isAborted = true;
        }
    }
    for (std::size_t i = 0; i < aborts.size(); i++) outMsgf(ADM_RES_TIMEOUT);
    for (const auto& abort : aborts)
        if (abort) abort();
}

// ---- Display -------------------------------------------------------------------------------------------------------

static std::string describe(const ResourceWaiter& waiter)
{
    switch (waiter.kind) {
    case WaitKind::lock:
        return std::string("a lock (") + tmLockTypeName(waiter.lockType) + ")";
    case WaitKind::session:
        return "a session";
    case WaitKind::condition:
        return "a condition";
    case WaitKind::agentTxn:
        return "the next step of storage agent " + waiter.agent;
    default:
        return "a resource";
    }
}

void smResShowWaiters(OutStreamDesc* out)
{
    std::vector<Entry> entries;
    {
        const Locked lock(mutex);
        // Copies the entries, so that the output, which may be slow, does not hold up threads that
        // begin or end a wait.
        for (const auto& [number, entry] : waiters)
            if (!entry.isPaused) entries.push_back(entry);
    }
    outPrintf(out, "RESOURCETIMEOUT is %lld minutes.~", static_cast<long long>(options.resourceTimeoutMinutes.load()));
    if (entries.empty()) outPrintf(out, "Nobody waits.~");
    for (const Entry& entry : entries)
        outPrintf(out, "Thread %d, session %u, transaction %s: waits for %s since %u of %u minutes%s.~", entry.thread,
                  entry.session, tmFormatTsn(entry.txn).c_str(), describe(entry).c_str(),
                  static_cast<unsigned>(entry.minutes(clockMonotonicNs())), entry.timeoutMinutes,
                  entry.isAborted ? "; is being ended" : "");
}
