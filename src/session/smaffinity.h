// Affinity clusters: the sessions that a client opens for one run. What they did is added up, so that one of them can
// write one summary for all. The first gets an id, and the client names it when it opens the others.
#pragma once

#include <array>
#include <cstdint>

#include "command/admtables.h"
#include "command/command.h"
#include "session/session.h"

struct SessionTotals {
    Date started{};
    std::uint64_t bytesSent = 0, bytesReceived = 0;
    ObjectCounts backup{}, archive{}, spaceManaged{};
    std::uint64_t idleWaitMs = 0, commWaitMs = 0, mediaWaitMs = 0; // of sessions that moved data
    std::uint32_t sessions = 0;                                    // that have joined so far
};

int SmNewAffinityId(SESSDESC& sess); // 0, or 22: all ids are taken; then the session has none
// With the id that the session has. Anything but none is the reason for which it must be ended.
[[nodiscard]] TermReason SmAddSessionToAffinityCluster(SESSDESC& sess);

void smShareSchedule(const SESSDESC& sess); // that it carries out now, with those that join later

// Near its end a session adds what it did. Then one of them, the master, waits until it is the last one, takes what all
// did, and writes the summary or gives it back for a later session; all others just leave. When it is cancelled it
// takes what there is by then.
int SmAddSessionStatsToCluster(SESSDESC& sess); // 0, or -1: it is in no cluster
// The last one is the master in any case. False: it is not, or another one is already; then it has left the cluster.
bool smAwaitAffinityCluster(SESSDESC& sess, bool isMaster, SessionTotals& totals);
// The summary is written as it stands unless a later session takes the totals soon.
void smReturnAffinityTotals(SESSDESC& sess, const SessionTotals& totals, std::vector<ActivitySummary> summary);
void SmDeleteAffinityCluster(SESSDESC& sess);  // leaves it, and ends it unless the client has opened another session
int SmValidateAffinityCluster(SESSDESC& sess); // leaves; 0, or -1: it was in none
void smLeaveAffinityCluster(SESSDESC& sess);   // at each session's end

void SmDeleteStaleAffinityClusters(int leastSeconds = 3600); // that have had no session for so long
AdmRc SmShowAffinityClusters(admCmdDesc& cmd);
