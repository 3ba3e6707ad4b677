// A client reports in one of its sessions what all of them have done. That session writes the summary.
#include "node/summary.h"

#include "accounts/actsummary.h"
#include "accounts/node.h"
#include "accounts/settings.h"
#include "kernel/options.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "process/media.h"
#include "session/smaccounting.h"
#include "session/smaffinity.h"

// ---- Kinds of work -------------------------------------------------------------------------------------------------

namespace
{
// Describes one activity by pointers to members, so that the same functions serve all kinds.
// ARCHIVE and RETRIEVE share their counts and differ in `isStored`, which selects the incoming or
// the outgoing half.
struct WorkKind {
    const char* name;
    ObjectReport ClientReports::*report;
    ObjectCounts SmSession::*ofSession;
    ObjectCounts SessionTotals::*ofAll;
    bool isStored;
};
struct Work {
    std::uint32_t objects, failed;
    std::uint64_t bytes;
};
} // namespace

static constexpr WorkKind clientWork[] = {
    {"ARCHIVE", &ClientReports::archive, &SmSession::archive, &SessionTotals::archive, true},
    {"RETRIEVE", &ClientReports::retrieve, &SmSession::archive, &SessionTotals::archive, false},
    {"BACKUP", &ClientReports::backup, &SmSession::backup, &SessionTotals::backup, true},
    {"RESTORE", &ClientReports::restore, &SmSession::backup, &SessionTotals::backup, false},
};
static constexpr WorkKind spaceWork[] = {
    {"HSM-MIGRATE", &ClientReports::migrate, &SmSession::spaceManaged, &SessionTotals::spaceManaged, true},
    {"RECALL", &ClientReports::recall, &SmSession::spaceManaged, &SessionTotals::spaceManaged, false},
};

static Work workIn(const ObjectCounts& counts, const WorkKind& kind)
{
    // With 5 objects in and 2 out in the archive counts, ARCHIVE gets 5 and RETRIEVE gets 2.
    if (kind.isStored) return {counts.in, counts.failedIn, counts.bytesIn};
    return {counts.out, counts.failedOut, counts.bytesOut};
}

// ---- The session that writes the summary ---------------------------------------------------------------------------

// Whether the summary uses the session's own counts in place of the client's report.
static bool countsAreItsReport(const SmSession& sess)
{
    constexpr std::uint8_t programInterface = 3; // fixed: sent
    // One of these is enough: the type of the application, an agent name, a sign-on under another
    // name, or a client without `canUserId`. nodeWriteSessionSummary then fills the reports from
    // the counts.
    return sess.applType == programInterface || !sess.agentName.empty() || !sess.signedOnAs.empty() ||
           !sess.funcMap.has(canUserId);
}

static void reportWork(SmSession& sess, const WorkKind& kind, const Work& work)
{
    // A kind without work is not marked as given, so an idle session does not pass for one that
    // has reported.
    if (!work.objects && !work.bytes && !work.failed) return;
    ObjectReport& report = sess.reports.*kind.report;
    report.isGiven = true;
    // Only the number of affected objects is set; `examined` keeps its value, as the server's
    // counts do not tell it.
    report.affected = work.objects;
}

static bool isReported(const SmSession& sess, std::span<const WorkKind> kinds)
{
    return std::any_of(kinds.begin(), kinds.end(),
                       [&sess](const WorkKind& kind) { return (sess.reports.*kind.report).isGiven; });
}

// ---- Rows ----------------------------------------------------------------------------------------------------------

static std::string entityOf(const SmSession& sess)
{
    // The agent name wins if the option allows it, otherwise the other sign-on name is tried. Node
    // A with agent B gives "A(B)", signed on as C it gives "A (C)", with a space.
    if (!sess.agentName.empty() && options.agentNameInSummary) return sess.id + "(" + sess.agentName + ")";
    if (!sess.signedOnAs.empty()) return sess.id + " (" + sess.signedOnAs + ")";
    return sess.id;
}

static std::string addressOf(const PeerAddress& peer)
{
    return peer.port.empty() ? peer.address : peer.address + ":" + peer.port;
}

static std::uint32_t resultOf(const SmSession& sess)
{
    // The reason for an early end goes before the result of a schedule. A session that ended
    // normally and had no schedule gives 0.
    if (smHasEnded(sess)) return static_cast<std::uint32_t>(sess.termReason.load());
    return sess.schedule.empty() ? 0 : static_cast<std::uint32_t>(sess.scheduleRc);
}

// Cuts off and does not round: 1999 milliseconds are 1 second.
static std::uint32_t seconds(std::uint64_t milliseconds) { return static_cast<std::uint32_t>(milliseconds / 1000); }

static ActivitySummary rowOf(const SmSession& sess, const SessionTotals& totals, const WorkKind& kind)
{
    return {.start = totals.started,
            .number = sess.sessNum,
            .activity = kind.name,
            .entity = entityOf(sess),
            .bytes = workIn(totals.*kind.ofAll, kind).bytes,
            .hasFailed = resultOf(sess),
            .method = sess.methodName,
            .address = addressOf(sess.peer),
            .schedule = sess.summarySchedule};
}

// Adds one row for all sessions of the run. Who leaves after a refusal has failed, even if nothing was stored.
static void addClientWork(const SmSession& sess, const SessionTotals& totals, const WorkKind& kind,
                          std::vector<ActivitySummary>& rows)
{
    const ObjectReport& report = sess.reports.*kind.report;
    const Work work = workIn(totals.*kind.ofAll, kind);
    // Applies only to kinds that store: something was refused and the session has ended. Such a
    // row is written even without a report or any bytes.
    const bool isGivenUp = kind.isStored && (totals.*kind.ofAll).refused && smHasEnded(sess);
    // Otherwise a row needs a report and also bytes or failures. A client that reports 100
    // examined files but sent nothing gets no row.
    if (!isGivenUp && (!report.isGiven || (!work.bytes && !work.failed))) return;
    ActivitySummary row = rowOf(sess, totals, kind);
    row.examined = report.examined;
    // The client's own number is preferred. Where the counts stand in for its report, the total of
    // the whole run is used, since the report then holds the work of this session alone.
    row.affected = countsAreItsReport(sess) ? work.objects : report.affected;
    row.failed = work.failed;
    row.idleSeconds = seconds(totals.idleWaitMs);
    row.commWaitSeconds = seconds(totals.commWaitMs);
    row.mediaWaitSeconds = seconds(totals.mediaWaitMs);
    row.processes = totals.sessions;
    rows.push_back(std::move(row));
}

static void addSpaceWork(const SmSession& sess, const SessionTotals& totals, const WorkKind& kind,
                         std::vector<ActivitySummary>& rows)
{
    const std::uint32_t objects = workIn(sess.*kind.ofSession, kind).objects;
    // Counted objects are enough for a row unless an agent name is set; with one, the work must
    // have been reported.
    if (!(sess.reports.*kind.report).isGiven && (!objects || !sess.agentName.empty())) return;
    ActivitySummary row = rowOf(sess, totals, kind);
    // Objects and waiting times are those of this session, in contrast to addClientWork, which
    // takes them from the totals of the run.
    row.examined = row.affected = objects;
    row.idleSeconds = seconds(sess.idleWaitMs);
    row.commWaitSeconds = seconds(sess.commWaitMs);
    row.mediaWaitSeconds = seconds(mediaWaitedMs({.session = sess.sessNum}));
    row.processes = 1;
    rows.push_back(std::move(row));
}

static std::vector<ActivitySummary> rowsOf(const SmSession& sess, const SessionTotals& totals)
{
    std::vector<ActivitySummary> rows;
    for (const WorkKind& kind : clientWork) addClientWork(sess, totals, kind, rows);
    for (const WorkKind& kind : spaceWork) addSpaceWork(sess, totals, kind, rows);
    return rows;
}

// ---- Begin and end of a session ------------------------------------------------------------------------------------

TermReason nodeJoinRun(SmSession& sess)
{
    // Without the activity summary there is nothing to sum up, so no session joins a run.
    if (!options.activitySummary) return TermReason::none;
    // A session that already has an id joins that run; another one first gets a new id, for which
    // 0 means success. If none can be had, the session goes on without a run and `none` is
    // returned.
    if (sess.affinityId || smNewAffinityId(sess) == 0) return smAddSessionToAffinityCluster(sess);
    outDiagf(HERE, "Session %u: too many runs of clients are summed up now; this one is not.~", sess.sessNum);
    return TermReason::none;
}

static bool movedClientData(const SessionTotals& totals)
{
    return std::any_of(std::begin(clientWork), std::end(clientWork),
                       [&totals](const WorkKind& kind) { return workIn(totals.*kind.ofAll, kind).bytes != 0; });
}

// Passes the traffic of the whole run to the node's record, but the duration of this session only.
// A failure is ignored, so it does not keep the rows from being written.
static void noteAtNode(const SmSession& sess, const SessionTotals& totals)
{
    (void)admUpdateNodeSessionStats(sess.id, {.method = sess.methodName,
                                              .bytesReceived = totals.bytesReceived,
                                              .bytesSent = totals.bytesSent,
                                              .durationMs = (clockMonotonicNs() - sess.startNs) / 1'000'000,
                                              .idleMs = totals.idleWaitMs,
                                              .commMs = totals.commWaitMs,
                                              .mediaMs = totals.mediaWaitMs});
}

static void reportAll(SmSession& sess, const SessionTotals& totals)
{
    // One report of client work is enough to leave all as they are. What the client said is thus
    // never replaced by the server's totals.
    if (isReported(sess, clientWork)) return;
    for (const WorkKind& kind : clientWork) reportWork(sess, kind, workIn(totals.*kind.ofAll, kind));
}

void nodeWriteSessionSummary(SmSession& sess)
{
    // Independent of the activity summary, and done before any wait, so each session that ends
    // gets its accounting line.
    if (admIsAccountingOn()) smWriteAccountingRecord(sess, entityOf(sess));
    // The counts must be added to the run before the wait below, or its totals would lack this
    // session. When the summary is off or adding fails, the work ends here.
    if (!options.activitySummary || smAddSessionStatsToCluster(sess) != 0) return;
    // Has to precede the wait, which is told whether this session has reported.
    if (countsAreItsReport(sess)) {
        for (const WorkKind& kind : clientWork) reportWork(sess, kind, workIn(sess.*kind.ofSession, kind));
        for (const WorkKind& kind : spaceWork) reportWork(sess, kind, workIn(sess.*kind.ofSession, kind));
    }
    SessionTotals totals;
    // False means that this session does not write the summary. Past this line `totals` holds the
    // work of the whole run.
    if (!smAwaitAffinityCluster(sess, isReported(sess, clientWork) || isReported(sess, spaceWork), totals)) return;
    // Comes before the rows are made, because addClientWork leaves out work without a report
    // unless something was refused.
    if (smHasEnded(sess)) reportAll(sess, totals); // the session was ended before its client could report
    if (isReported(sess, clientWork)) noteAtNode(sess, totals);
    std::vector<ActivitySummary> rows = rowsOf(sess, totals);
    // Data was moved but nobody has said what it was. Totals and provisional rows go back to the
    // run, and nothing is written or deleted yet.
    if (rows.empty() && movedClientData(totals)) { // a later session of the client may report what work this was
        reportAll(sess, totals);
        // The rows are made a second time, as reportAll has just marked the kinds with work as
        // given; the first attempt was empty.
        return smReturnAffinityTotals(sess, totals, rowsOf(sess, totals));
    }
    for (ActivitySummary& row : rows) admInsertActivitySummary(std::move(row));
    // The run is removed only after its rows have been handed over, and not on the way out above,
    // where its totals are still needed.
    smDeleteAffinityCluster(sess);
}
