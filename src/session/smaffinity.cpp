// The table of affinity clusters. A cluster outlives its sessions, since the client may open another for the same run.
#include "session/smaffinity.h"

#include <algorithm>
#include <map>
#include <utility>

#include "accounts/actsummary.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "process/media.h"

namespace
{
// Groups the sessions of one client run into clusters, sums their traffic and lets one session,
// the master, collect the sum. A session gets an id from smNewAffinityId or states one, joins with
// smAddSessionToAffinityCluster, and must add its figures with smAddSessionStatsToCluster before
// it leaves, because the master may take the totals once the last worker is gone. The master waits
// in smAwaitAffinityCluster and hands totals and summary rows back with smReturnAffinityTotals.
// One mutex guards the table. smDeleteStaleAffinityClusters removes old clusters without members
// and stores their rows.
struct AffinityCluster {
    std::uint32_t nodeId = 0;
    std::string nodeName;
    Date lastUsed;
    std::vector<std::uint32_t> members;
    std::uint32_t master = 0; // the session that writes the summary
    std::string schedule;
    Date scheduleDate;
    SessionTotals totals;
    std::vector<ActivitySummary> summary; // written when the cluster is deleted
};

struct AffinityTable {
    PkMutex mutex{"&SMV->affinityListMutex"};
    PkCondition workersDone;
    // A map keeps its entries in place while others come and go, so a pointer from find stays good
    // until that very entry is erased.
    std::map<std::uint16_t, AffinityCluster> clusters GUARDED_BY(mutex);
    std::uint16_t lastId GUARDED_BY(mutex) = 0;

    // Goes by the id alone, whether or not the session has joined; findOwn also asks for
    // membership.
    AffinityCluster* find(const SmSession& sess) REQUIRES(mutex)
    {
        const auto entry = clusters.find(sess.affinityId);
        return entry == clusters.end() ? nullptr : &entry->second;
    }
    AffinityCluster* findOwn(const SmSession& sess) REQUIRES(mutex) // null when the session is no member
    {
        AffinityCluster* const cluster = find(sess);
        const bool isMember = cluster && std::count(cluster->members.begin(), cluster->members.end(), sess.sessNum);
        return isMember ? cluster : nullptr;
    }
    std::uint16_t freeId() REQUIRES(mutex) // 0: all ids are in use
    {
        // The 65536 steps visit each 16-bit value once, including 0, which is skipped because it
        // means "no id". The search continues after the last id given: from 65535 it wraps to 0,
        // skips it and tries 1. An id just released is thus not handed out again at once.
        for (unsigned tries = 0; tries < 65536; tries++)
            if (++lastId != 0 && !clusters.count(lastId)) return lastId;
        return 0;
    }
    void leave(AffinityCluster& cluster, const SmSession& sess) REQUIRES(mutex);
};
} // namespace
static AffinityTable table;

// ---- Ids -----------------------------------------------------------------------------------------------------------

void smDeleteStaleAffinityClusters(int leastSeconds)
{
    const Date now = localDate();
    // The rows are gathered under the mutex but inserted after its release, so that storing them
    // does not hold up other sessions.
    std::vector<ActivitySummary> summary;
    {
        const Locked locked(table.mutex);
        std::erase_if(table.clusters, [&](const auto& entry) {
            const AffinityCluster& cluster = entry.second;
            // Matters only when no minimum age is asked for. Otherwise a cluster fresh from
            // smNewAffinityId, with no members yet, would vanish before its session joins.
            const bool signsOn = !leastSeconds && !cluster.totals.sessions; // its first session has not joined yet
            // A cluster last used at 10:00:00 goes at 10:10:00 or later if leastSeconds is 600,
            // provided that it has no members.
            const bool isOver =
                cluster.members.empty() && !signsOn && addSeconds(cluster.lastUsed, leastSeconds) <= now;
            if (isOver) summary.insert(summary.end(), cluster.summary.begin(), cluster.summary.end());
            return isOver;
        });
    }
    for (ActivitySummary& row : summary) admInsertActivitySummary(std::move(row));
}

static AffinityCluster newCluster(const SmSession& sess)
{
    AffinityCluster cluster;
    cluster.nodeId = sess.nodeId;
    cluster.nodeName = sess.id;
    cluster.totals.started = cluster.lastUsed = localDate();
    return cluster;
}

int smNewAffinityId(SmSession& sess)
{
    constexpr int allTaken = 22;
    const Locked locked(table.mutex);
    // With no free id the session is left with 0, which the other functions treat as belonging to
    // no cluster.
    sess.affinityId = table.freeId();
    if (sess.affinityId == 0) return allTaken;
    // The entry is made under the same lock as the choice of the id; otherwise freeId could give
    // the same id to two sessions.
    table.clusters.emplace(sess.affinityId, newCluster(sess));
    TRACE(ACCNT, "session %u gets the affinity id %u", sess.sessNum, sess.affinityId);
    return 0;
}

// ---- Joining -------------------------------------------------------------------------------------------------------

// The sessions of one run work for the same schedule, but the client names it in one of them only.
static void shareSchedule(SmSession& sess, AffinityCluster& cluster)
{
    if (sess.kind != SessionKind::node && sess.kind != SessionKind::scheduledNode) return;
    // The session's mutex is taken while the table's is held. Code that takes them in the opposite
    // order could deadlock with this.
    const Locked locked(sess.mutex);
    // The first session to bring a schedule supplies it for the cluster; those that join later
    // take it over below.
    if (cluster.schedule.empty()) {
        cluster.schedule = sess.summarySchedule;
        cluster.scheduleDate = sess.scheduleDate;
        return;
    }
    if (sess.summarySchedule.empty()) sess.summarySchedule = cluster.schedule;
    // A session that has a schedule of its own keeps it, along with its date.
    if (!sess.schedule.empty()) return;
    sess.schedule = cluster.schedule;
    if (!cluster.scheduleDate.isNone()) sess.scheduleDate = cluster.scheduleDate;
}

void smShareSchedule(const SmSession& sess)
{
    const Locked locked(table.mutex);
    AffinityCluster* const cluster = table.findOwn(sess);
    if (!cluster) return;
    // Overwrites what the cluster had, unlike shareSchedule. Sessions that join later receive it;
    // those already in the cluster are not changed.
    cluster->schedule = sess.schedule;
    cluster->scheduleDate = sess.scheduleDate;
}

TermReason smAddSessionToAffinityCluster(SmSession& sess)
{
    constexpr std::size_t mostMembers = 100;
    const Locked locked(table.mutex);
    if (sess.affinityId == 0) {
        outDiagf(HERE, "Session %u has no affinity id.~", sess.sessNum);
        return TermReason::internal;
    }
    // The client may state an id whose cluster has been deleted meanwhile, so a missing entry is
    // created again for this session's node.
    AffinityCluster& cluster = table.clusters.try_emplace(sess.affinityId, newCluster(sess)).first->second;
    if (cluster.nodeId != sess.nodeId) {
        outDiagf(HERE, "Session %u of node %s (%s) claims to belong to sessions of node %s.~", sess.sessNum,
                 sess.id.c_str(), sess.platform.c_str(), cluster.nodeName.c_str());
        // The id belongs to another node's cluster. Clearing it keeps later calls for this
        // session, such as adding figures or leaving, away from that cluster.
        sess.affinityId = 0;
        return TermReason::protocol;
    }
    if (cluster.members.size() >= mostMembers) {
        outDiagf(HERE, "Session %u: node %s has %zu sessions for one run already.~", sess.sessNum, sess.id.c_str(),
                 mostMembers);
        return TermReason::internal;
    }
    cluster.members.push_back(sess.sessNum);
    // Counts the sessions that joined and does not go down when they leave, unlike the size of
    // members.
    cluster.totals.sessions++;
    cluster.lastUsed = localDate();
    shareSchedule(sess, cluster);
    TRACE(ACCNT, "session %u joins affinity cluster %u as number %zu", sess.sessNum, sess.affinityId,
          cluster.members.size());
    return TermReason::none;
}

// ---- Leaving -------------------------------------------------------------------------------------------------------

static void add(ObjectCounts& to, const ObjectCounts& counts)
{
    to.in += counts.in;
    to.out += counts.out;
    to.refused += counts.refused;
    to.failedIn += counts.failedIn;
    to.failedOut += counts.failedOut;
    to.bytesIn += counts.bytesIn;
    to.bytesOut += counts.bytesOut;
}

static void add(SessionTotals& to, const SessionTotals& totals)
{
    // The start time is not merged; callers that need it set it themselves.
    to.bytesSent += totals.bytesSent;
    to.bytesReceived += totals.bytesReceived;
    add(to.backup, totals.backup);
    add(to.archive, totals.archive);
    add(to.spaceManaged, totals.spaceManaged);
    to.idleWaitMs += totals.idleWaitMs;
    to.commWaitMs += totals.commWaitMs;
    to.mediaWaitMs += totals.mediaWaitMs;
    to.sessions += totals.sessions;
}

static SessionTotals totalsOf(const SmSession& sess)
{
    // The number of sessions is left out on purpose of this sum, since joining the cluster has
    // counted the session already.
    SessionTotals totals{.bytesSent = sess.bytesSent,
                         .bytesReceived = sess.bytesReceived,
                         .backup = sess.backup,
                         .archive = sess.archive,
                         .spaceManaged = sess.spaceManaged};
    bool movedData = false;
    for (const ObjectCounts* const counts : {&sess.backup, &sess.archive, &sess.spaceManaged})
        movedData |= counts->bytesIn || counts->bytesOut;
    // Waiting times count only for a session that moved object data. One that merely stood by
    // would otherwise swell the waits of the whole run.
    if (!movedData) return totals;
    totals.idleWaitMs = sess.idleWaitMs;
    totals.commWaitMs = sess.commWaitMs;
    totals.mediaWaitMs = mediaWaitedMs({.session = sess.sessNum});
    return totals;
}

int smAddSessionStatsToCluster(SmSession& sess)
{
    // Computed before the table is locked, so the mutex is held just for the addition.
    const SessionTotals totals = totalsOf(sess);
    const Locked locked(table.mutex);
    AffinityCluster* const cluster = table.find(sess);
    if (!cluster) return -1;
    add(cluster->totals, totals);
    return 0;
}

void AffinityTable::leave(AffinityCluster& cluster, const SmSession& sess)
{
    std::erase(cluster.members, sess.sessNum);
    // Frees the role, so that another session can become master later.
    if (cluster.master == sess.sessNum) cluster.master = 0;
    // The waiting master tests the number of members again at each wake-up.
    workersDone.broadcast();
}

bool smAwaitAffinityCluster(SmSession& sess, bool isMaster, SessionTotals& totals)
{
    const Locked locked(table.mutex);
    AffinityCluster* const cluster = table.findOwn(sess);
    if (!cluster) return false;
    // A session leaves at once if there is a master, or if it does not claim the role and others
    // remain. With members 7 and 8, neither claiming it, 8 leaves and gets false; 7 is then alone,
    // becomes master and gets true.
    if (cluster->master || (!isMaster && cluster->members.size() > 1)) {
        table.leave(*cluster, sess);
        return false;
    }
    cluster->master = sess.sessNum;
    // wait releases the mutex, so workers can add their figures and leave. A cancelled master
    // stops waiting, and its totals may then lack those of workers still running.
    while (cluster->members.size() > 1 && sess.termReason != TermReason::cancelled)
        table.workersDone.wait(table.mutex); // a cluster with members is never deleted
    // The cluster starts again from empty totals, so figures that arrive from now on are not lost
    // or counted twice when the master returns its own.
    totals = std::exchange(cluster->totals, {.started = localDate()});
    cluster->summary.clear();
    return true;
}

// The comma expression registers the callback during static initialization and then yields true.
// Without the wake-up a cancelled master would sleep on until some worker left. The callback takes
// the mutex so that its broadcast cannot fall between the master's test and its wait.
static const bool isWoken = (smAtAbort([](SmSession&) {
                                 const Locked locked(table.mutex);
                                 table.workersDone.broadcast();
                             }),
                             true);

void smReturnAffinityTotals(SmSession& sess, const SessionTotals& totals, std::vector<ActivitySummary> summary)
{
    const Locked locked(table.mutex);
    AffinityCluster* const cluster = table.findOwn(sess);
    if (!cluster) return;
    // Restores the original start, which smAwaitAffinityCluster replaced and add does not carry
    // over.
    cluster->totals.started = totals.started;
    // Added, not assigned, because other sessions may have put figures into the cluster meanwhile.
    add(cluster->totals, totals);
    cluster->summary = std::move(summary);
    for (ActivitySummary& row : cluster->summary) row.end = localDate();
    cluster->lastUsed = localDate();
    // The master stays a member up to here, which keeps the cluster from being deleted while it
    // works on the summary.
    table.leave(*cluster, sess);
}

void smDeleteAffinityCluster(SmSession& sess)
{
    const Locked locked(table.mutex);
    AffinityCluster* const cluster = table.findOwn(sess);
    if (!cluster) return;
    table.leave(*cluster, sess);
    // Other members keep the cluster alive. The id serves as the key here, so it is cleared only
    // afterwards.
    if (cluster->members.empty()) table.clusters.erase(sess.affinityId);
    sess.affinityId = 0;
}

int smValidateAffinityCluster(SmSession& sess)
{
    const Locked locked(table.mutex);
    AffinityCluster* const cluster = table.findOwn(sess);
    if (!cluster) return -1;
    // Beyond the check, this takes the session off the list. The cluster itself stays, even if it
    // is empty now.
    table.leave(*cluster, sess);
    return 0;
}

void smLeaveAffinityCluster(SmSession& sess)
{
    if (smValidateAffinityCluster(sess) == 0 || sess.affinityId == 0) return;
    const Locked locked(table.mutex);
    const AffinityCluster* const cluster = table.find(sess);
    // Covers a session that received an id but never joined: its cluster has no members and has
    // counted none. The lookup is made afresh, since the mutex was free after the call above.
    const bool neverUsed = cluster && cluster->members.empty() && cluster->totals.sessions == 0;
    if (neverUsed) table.clusters.erase(sess.affinityId);
}

// ---- SHOW AFFINITYCLUSTER ------------------------------------------------------------------------------------------

static void show(OutStreamDesc* out, std::uint16_t id, const AffinityCluster& cluster)
{
    outPrintf(out, "Affinity cluster %u of node %s, created %s, last used %s~", id, cluster.nodeName.c_str(),
              dateTimeStr(cluster.totals.started).c_str(), dateTimeStr(cluster.lastUsed).c_str());
    const SessionTotals& totals = cluster.totals;
    outPrintf(out, "  Sessions: %u, now %zu:", totals.sessions, cluster.members.size());
    for (const std::uint32_t member : cluster.members) outPrintf(out, " %u", member);
    outPrintf(out, "~  Bytes sent: %s, received: %s~", outFmtNumber64(totals.bytesSent).c_str(),
              outFmtNumber64(totals.bytesReceived).c_str());
    struct {
        const char* name;
        const ObjectCounts& counts;
    } const kinds[] = {
        {"Backup", totals.backup}, {"Archive", totals.archive}, {"Space management", totals.spaceManaged}};
    for (const auto& [name, counts] : kinds)
        outPrintf(out, "  %s: %s bytes stored (%u objects failed), %s bytes fetched (%u objects failed)~", name,
                  outFmtNumber64(counts.bytesIn).c_str(), counts.failedIn, outFmtNumber64(counts.bytesOut).c_str(),
                  counts.failedOut);
    outPrintf(out, "  Waits in ms: idle %s, communication %s, media %s~", outFmtNumber64(totals.idleWaitMs).c_str(),
              outFmtNumber64(totals.commWaitMs).c_str(), outFmtNumber64(totals.mediaWaitMs).c_str());
}

void smShowAffinityClusters(OutStreamDesc* out, bool deletesEmpty)
{
    std::map<std::uint16_t, AffinityCluster> clusters;
    {
        const Locked locked(table.mutex);
        // Works on a copy, so that slow output does not block the sessions.
        clusters = table.clusters;
    }
    for (const auto& [id, cluster] : clusters) show(out, id, cluster);
    if (deletesEmpty) {
        // Zero asks for no minimum age, but still spares clusters whose first session has yet to
        // join.
        smDeleteStaleAffinityClusters(0);
        outPrintf(out, "Those without sessions are deleted now.~");
    }
    // Counts the clusters listed above, including those that were deleted just now.
    outPrintf(out, "%zu affinity clusters~", clusters.size());
}
