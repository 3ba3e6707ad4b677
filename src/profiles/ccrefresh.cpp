/*
 * Runs one thread that makes the outgoing calls: refreshes from the configuration manager, and
 * notices to managed servers. Other threads leave requests in the variables under `mutex` and
 * signal `wanted`; the thread picks them up, and releases the mutex while it talks to a server.
 * Halting waits on `ended` until the thread has cleared isRunning.
 */
#include "profiles/ccrefresh.h"

#include <atomic>
#include <map>

#include "kernel/options.h"
#include "kernel/pkthread.h"
#include "messages/schedule.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/mutex.h"
#include "profiles/ccexchange.h"

// Retries come on top of the first attempt, so an unreachable server is tried four times in all.
static constexpr int retryMinutes = 15, mostRetries = 3;

namespace
{
struct Call { // a call to another server that is still to be made
    std::uint64_t atNs = 0;
    int retries = 0;
};
} // namespace

static PkMutex mutex("&CCV->mutex");
static PkCondition wanted, ended;
static bool isRunning GUARDED_BY(mutex), isHalting GUARDED_BY(mutex), isDue GUARDED_BY(mutex);
static int retries GUARDED_BY(mutex), pauses GUARDED_BY(mutex);
// Atomic because ccWasRefreshPaused reads it without the mutex.
static std::atomic<bool> isOvertaken;
static std::uint64_t refreshAtNs GUARDED_BY(mutex); // 0: no periodic refresh
static std::map<std::string, Call> calls GUARDED_BY(mutex);

static CcRole roleNow()
{
    CcRole role;
    TmTxn txn(HERE);
    if (ccReadRole(txn, role) != tbOk) return {};
    return role;
}

static ServRc refresh(const std::string& manager)
{
    ServerSession server;
    if (const ServRc rc = ccOpenSession(manager, server)) return rc;
    outMsgf(CC_REFRESH_STARTED, manager);
    const ServRc rc = ccRefreshConfig(*server, manager);
    if (!rc) outMsgf(CC_REFRESH_ENDED, manager);
    return rc;
}

static std::uint64_t nextRefresh(const CcRole& role)
{
    return role.manager.empty() || !role.refreshMinutes ? 0 : clockMonotonicNs() + role.refreshMinutes * nsPerMinute;
}

static void refreshNow() REQUIRES(mutex)
{
    // Read before isDue is cleared. A retry counts as asked for, so that it takes place even if
    // there is no periodic refresh.
    const bool isAsked = isDue || retries;
    // Cleared before the mutex is released, so that a request or pause that arrives during the
    // refresh sets them again and is not lost.
    isDue = isOvertaken = false;
    CcRole role;
    ServRc rc = servOk;
    {
        const Unlocked unlocked(mutex);
        role = roleNow();
        if (!role.manager.empty() && (isAsked || role.refreshMinutes)) rc = refresh(role.manager);
    }
    const bool triesAgain = rc == servUnreachable && retries++ < mostRetries;
    if (triesAgain) {
        // Changes the local copy only, to bring the next attempt forward: a period of 60 minutes
        // or of 0 becomes 15, one of 10 stays.
        if (!role.refreshMinutes || role.refreshMinutes > retryMinutes) role.refreshMinutes = retryMinutes;
        outMsgf(CC_REFRESH_FAILED_RETRY, role.manager, role.refreshMinutes);
    }
    if (rc && !triesAgain) outMsgf(CC_REFRESH_FAILED, role.manager);
    if (!triesAgain) retries = 0;
    refreshAtNs = nextRefresh(role);
    isDue |= isOvertaken;
}

static void call(const std::string& name) REQUIRES(mutex)
{
    // Taken out of the map before the mutex is released, so that ccDoNotify can enter a new call
    // to the same server meanwhile.
    auto one = calls.extract(name);
    int rc = servOk;
    {
        const Unlocked unlocked(mutex);
        rc = ccNotifyServer(name);
    }
    if (rc == servUnreachable && one.mapped().retries++ < mostRetries) {
        one.mapped().atNs = clockMonotonicNs() + retryMinutes * nsPerMinute;
        calls.insert(std::move(one)); // does nothing if there is a newer call to the server
        return outMsgf(CC_NOTIFY_FAILED_RETRY, name, retryMinutes);
    }
    if (rc) outMsgf(CC_NOTIFY_FAILED, name);
}

static std::string nextCall() REQUIRES(mutex)
{
    for (const auto& [name, one] : calls)
        if (one.atNs <= clockMonotonicNs()) return name;
    return {};
}

static int ccRefreshThread()
{
    static constexpr std::uint32_t lookMs = 1000;
    const Locked lock(mutex);
    // Notices go before refreshes, and pauses do not hold them back. The wait is limited because
    // nothing signals when a retry or periodic refresh falls due.
    while (!isHalting) {
        if (const std::string name = nextCall(); !name.empty())
            call(name);
        else if (!pauses && (isDue || (refreshAtNs && clockMonotonicNs() >= refreshAtNs)))
            refreshNow();
        else
            (void)wanted.waitFor(mutex, lookMs);
    }
    isRunning = false;
    ended.broadcast();
    return 0;
}

int ccStartRefresh()
{
    const CcRole role = roleNow();
    // Held until isRunning is set, so that the new thread cannot clear it first.
    const Locked lock(mutex);
    isHalting = false;
    refreshAtNs = nextRefresh(role);
    isDue = refreshAtNs && !options.configRefreshSkipsFirst;
    isRunning = pkCreateThread("CcRefreshThread", ccRefreshThread) == 0;
    return isRunning ? 0 : -1;
}

void ccHaltRefresh()
{
    const Locked lock(mutex);
    isHalting = true;
    wanted.broadcast();
    while (isRunning) ended.wait(mutex);
}

void ccDoRefresh()
{
    const Locked lock(mutex);
    isDue = true;
    retries = 0;
    wanted.broadcast();
}

CcRefreshPause::CcRefreshPause()
{
    const Locked lock(mutex);
    pauses++;
    // A pause does not stop a refresh that is already running, but makes refreshNow repeat it.
    isOvertaken = true;
}

CcRefreshPause::~CcRefreshPause()
{
    const Locked lock(mutex);
    pauses--;
    wanted.broadcast();
}

bool ccWasRefreshPaused() { return isOvertaken; }

void ccDoNotify(const std::vector<std::string>& servers)
{
    const Locked lock(mutex);
    // A fresh entry has time 0 and no retries, so it is due at once, even if a retry was waiting.
    for (const std::string& name : servers) calls[name] = {};
    wanted.broadcast();
}
