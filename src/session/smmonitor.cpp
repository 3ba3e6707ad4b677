#include "session/smmonitor.h"

#include <algorithm>
#include <utility>

#include "db/tmwaits.h"
#include "kernel/options.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "process/process.h"
#include "session/memtrend.h"
#include "session/resourcewait.h"
#include "session/sm_private.h"
#include "session/smaffinity.h"
#include "session/smcancel.h"
#include "session/smmounts.h"
#include "session/smpartner.h"
#include "session/smunauthenticated.h"
#include "session/smview.h"
#include "session/verbs/verbs.h"

// ---- Time limits ---------------------------------------------------------------------------------------------------

static std::uint64_t idleSeconds() { return static_cast<std::uint64_t>(options.idleTimeoutMinutes) * 60; }

static std::uint64_t commSeconds() { return static_cast<std::uint64_t>(options.commTimeoutSeconds); }

static TermReason overdue(const SmSession& sess, std::uint64_t nowNs)
{
    const SessState state = sess.state; // read first: stateNs is then the begin of this state or of a later one
    const std::uint64_t seconds = smSecondsSince(sess.stateNs, nowNs);
    switch (state) {
    case SessState::idleWait:
        if (sess.isOutbound) return seconds >= commSeconds() ? TermReason::commTimeout : TermReason::none;
        return seconds >= idleSeconds() ? TermReason::idleTimeout : TermReason::none;
    case SessState::sendWait:
    case SessState::recvWait:
        return seconds >= commSeconds() ? TermReason::commTimeout : TermReason::none;
    default:
        return TermReason::none;
    }
}

// A browser's connection serves one request, and is closed when that has not come within the idle timeout.
static bool isOldBrowser(const SmSession& sess, std::uint64_t nowNs)
{
    return sess.methodName.starts_with("HTTP") && sess.state == SessState::recvWait &&
           smSecondsSince(sess.startNs, nowNs) >= idleSeconds() && smGetWho(sess).kind != SessionKind::remoteConsole;
}

// Console sessions only send. While there is nothing to send, only this check notices that the peer has gone.
static bool isLostConsole(const SmSession& sess)
{
    if (sess.state != SessState::run || sess.connection->hasPeer()) return false;
    const SessionKind kind = smGetWho(sess).kind;
    return kind == SessionKind::remoteConsole || kind == SessionKind::mountConsole;
}

// ---- Sessions that may wait longer ---------------------------------------------------------------------------------

// A storage agent's pooled session waits for the agent's server. RESOURCETIMEOUT limits that wait.
static bool waitsForOwnServer(const SmSession& sess, const SessionWho& who)
{
    return who.kind == SessionKind::agentDatabase && sess.isPooled && sess.state == SessState::idleWait;
}

// Servers, storage agents, and programs that export or import may wait longer, once they have signed on.
static bool mayWaitLonger(const SmSession& sess, std::uint64_t nowNs)
{
    const SessionWho who = smGetWho(sess);
    const bool isProgram = who.kind == SessionKind::exportImport && !sess.inTxn;
    const bool isServed = (sess.isOutbound && who.kind != SessionKind::configManager) || who.isExport() || isProgram ||
                          who.kind == SessionKind::serverNode || who.kind == SessionKind::libraryClient ||
                          who.kind == SessionKind::upgrade || !who.agentName.empty();
    return sess.isSignedOn && (waitsForOwnServer(sess, who) || (isServed && smIsPartnerThere(sess, nowNs)));
}

// ---- Throughput ----------------------------------------------------------------------------------------------------

static bool isWaitingForPeer(const SmSession& sess)
{
    const SessState state = sess.state;
    return state == SessState::idleWait || state == SessState::sendWait || state == SessState::recvWait;
}

static bool isTooSlow(const SmSession& sess)
{
    const std::int64_t leastSeconds = options.throughputTimeThresholdMinutes * 60;
    const std::int64_t leastRate = options.throughputDataThresholdKBPerSecond;
    if (leastSeconds == 0 || leastRate == 0 || !isWaitingForPeer(sess)) return false;
    const SessionLoad load = smGetLoad(sess);
    return load.seconds >= leastSeconds && load.kilobytesPerSecond <= leastRate &&
           smGetWho(sess).clientType == ClientType::node;
}

// ---- A pass of the monitor -----------------------------------------------------------------------------------------

static void check(SmSession& sess, std::uint64_t nowNs)
{
    TermReason reason = overdue(sess, nowNs);
    if (isOldBrowser(sess, nowNs)) reason = TermReason::idleTimeout;
    if (reason == TermReason::none && isTooSlow(sess)) reason = TermReason::throughput;
    if (reason == TermReason::none && isLostConsole(sess)) reason = TermReason::severed;
    if (reason == TermReason::none || mayWaitLonger(sess, nowNs)) return;
    TRACE(SESSION, "session %u waits too long or is too slow: %d", sess.sessNum, static_cast<int>(reason));
    smAbortSession(sess, reason);
}

// Ends the sessions and processes whose open transactions keep the recovery log from being emptied. A storage agent's
// session goes on.
static void cancelLogBlockers()
{
    for (const ThreadContext& owner : tmOwnersOfBlockingTxns()) {
        const Session sess = owner.session ? smFindSession(owner.session) : nullptr;
        if (owner.process)
            (void)procInterruptProcess(owner.process);
        else if (sess && !smHasEnded(*sess) && smGetWho(*sess).kind != SessionKind::agentDatabase)
            smCancelSessionPtr(*sess);
    }
}

static std::vector<void (*)()>& passRoutines()
{
    // Filled before the monitor starts.
    static std::vector<void (*)()> routines{cancelLogBlockers, [] { smDeleteStaleAffinityClusters(); }};
    return routines;
}

void smAtMonitorPass(void (*routine)()) { passRoutines().push_back(routine); }

void smMonitorPass(std::uint64_t nowNs)
{
    smReportOmitted(nowNs);
    for (const Session& sess : smSessions())
        if (!smHasEnded(*sess)) check(*sess, nowNs);
    for (void (*const routine)() : passRoutines()) routine();
}

std::uint32_t smMonitorPeriodSeconds()
{
    struct Step {
        std::uint64_t limit;
        std::uint32_t period;
    };
    static constexpr Step steps[] = {{10, 2}, {30, 5}, {60, 15}, {300, 30}};
    const std::uint64_t shortest = std::min(idleSeconds(), commSeconds());
    for (const Step& step : steps)
        if (shortest <= step.limit) return step.period;
    return 60;
}

// ---- The thread ----------------------------------------------------------------------------------------------------

static ThreadIndex monitor; // 0: does not run; used by the main thread alone
static bool isStopping;     // guarded by SMV->mutex

static std::uint64_t nextPassNs; // guarded by SMV->mutex

static void rest() REQUIRES(SMV->mutex)
{
    nextPassNs = clockMonotonicNs() + smMonitorPeriodSeconds() * nsPerSecond;
    while (!isStopping && SMV->changed.waitUntil(SMV->mutex, nextPassNs)) {
    }
}

void smMonitorSoon()
{
    if (!SMV) return;
    const Locked locked(SMV->mutex);
    nextPassNs = std::min(nextPassNs, clockMonotonicNs() + nsPerSecond);
    SMV->changed.broadcast();
}

static int watchSessions()
{
    const Locked locked(SMV->mutex);
    while (!isStopping) {
        smNoteMemory(clockMonotonicNs());
        rest();
        const Unlocked unlocked(SMV->mutex);
        smMonitorPass(clockMonotonicNs());
        smResCheckStatus(); // ends other waits that last too long
    }
    return 0;
}

static void registerParts()
{
    smAtSessionEnd(smRemoveSessMountCount);
    smAtSessionEnd(smLeaveAffinityCluster);
}

int smMonitorStart()
{
    if (monitor) return 0;
    registerParts();
    isStopping = false;
    return pkCreateThread("SmMonitorThread", watchSessions, &monitor);
}

void smMonitorStop()
{
    if (!monitor) return;
    {
        const Locked locked(SMV->mutex);
        isStopping = true;
        SMV->changed.broadcast();
    }
    pkJoinThread(std::exchange(monitor, 0));
}
