// Displays of sessions, for SHOW SESSIONS and for reports of faults.
#include "kernel/check.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "platform/clock.h"
#include "platform/timedlock.h"
#include "session/sm_private.h"
#include "session/smmounts.h"
#include "session/smview.h"

// Prints sessions in readable form, either all of them on request or, when the server stops on a
// logic fault, those of the failing thread. Both ways lead through showSession, which combines a
// view of the session with counters read from it directly. The path for faults must not hang on a
// lock that is already held, so it uses locks that can give up or that notice the thread's own
// hold.
static void showCounts(OutStreamDesc* out, const char* name, const ObjectCounts& counts)
{
    outPrintf(out, "  %s: %u objects stored (%s bytes), %u fetched (%s bytes)~", name, counts.in,
              outFmtNumber64(counts.bytesIn).c_str(), counts.out, outFmtNumber64(counts.bytesOut).c_str());
}

static void showSession(OutStreamDesc* out, const SmSession& sess)
{
    const SessionView view = smGetView(sess, clockMonotonicNs());
    const SessionWho& who = view.who;
    ObjectCounts backup, archive, spaceManaged;
    {
        // A fault can strike while this thread holds the session's mutex, and a plain lock would
        // then block the report. The counts are copied here and printed after the lock is
        // released.
        const LockedUnlessHeld locked(sess.mutex);
        backup = sess.backup;
        archive = sess.archive;
        spaceManaged = sess.spaceManaged;
    }
    outPrintf(out, "Session %u: %s %s, owner %s, platform %s~", view.number,
              outGetMsgText(smWordFor(who.clientType).text).c_str(), who.name.c_str(), who.owner.c_str(),
              who.platform.c_str());
    outPrintf(out, "  Kind %d, %s by %s, thread %d, state %s for %llu s, reason to end %d~", static_cast<int>(who.kind),
              sess.isOutbound ? "outbound" : "inbound", view.method.c_str(), sess.threadIndex,
              outGetMsgText(view.state.text).c_str(), static_cast<unsigned long long>(view.waitSeconds),
              static_cast<int>(sess.termReason.load()));
    if (!who.agentName.empty())
        outPrintf(out, "  Runs for session %u of storage agent %s~", sess.agentSessNum.load(), who.agentName.c_str());
    showCounts(out, "Backup", backup);
    showCounts(out, "Archive", archive);
    showCounts(out, "Space management", spaceManaged);
    // Read once, so that the test for zero, the divisor and the printed number agree. Four waits
    // of 3,000,000,000 ns in total show as 0.750.
    const std::uint64_t waits = sess.receiveWaits;
    outPrintf(out, "  RecvWaitTime=%.3f  (samples=%llu)~",
              waits ? static_cast<double>(sess.receiveWaitNs) / 1e9 / static_cast<double>(waits) : 0.0,
              static_cast<unsigned long long>(waits));
    outPrintf(out, "  Last verb %s: %s~", view.lastVerbReceived ? "received" : "sent", smGetVerbName(view.lastVerb));
    outPrintf(out, "  Mount points: %d~", smGetSessMountCount(who.id, view.number));
}

void smShowSessions(OutStreamDesc* out)
{
    for (const Session& sess : smSessions()) showSession(out, *sess);
}

static std::vector<Session> sessionsOfThread()
{
    std::vector<Session> own;
    // A fault can come before smInit has made the table.
    if (!SMV) return own;
    // If the mutex cannot be had in time, the list stays empty and the report goes on without
    // sessions.
    if (const TimedLock locked(SMV->mutex); locked)
        for (const Session& sess : SMV->sessTable)
            if (sess->threadIndex == pkGetThreadIndex() || sess->sessNum == pkGetThreadContext().session)
                own.push_back(sess);
    return own;
}

static void reportOwnSessions(OutStreamDesc* out)
{
    for (const Session& sess : sessionsOfThread()) showSession(out, *sess);
}
// Exists for its initializer, which registers the report during static initialization; the comma
// expression only supplies a value to store.
static const bool isReported = (pkAtLogicAbort(reportOwnSessions), true);
