// Affinity clusters: the sessions that a client opens for one run. What they did is added up, so that one of them can
// write one summary for all. The first gets an id, and the client names it when it opens the others.
#pragma once

#include <array>
#include <cstdint>

#include "command/command.h"
#include "session/session.h"

struct SessionTotals {
    std::uint64_t bytesSent = 0, bytesReceived = 0;
    ObjectCounts backup, archive, spaceManaged;
    std::uint64_t idleWaitMs = 0, commWaitMs = 0, mediaWaitMs = 0; // of sessions that moved data
    std::uint32_t sessions = 0;                                    // that have joined so far
};

int SmNewAffinityId(SESSDESC& sess); // 0, or 22: all ids are taken; then the session has none
// With the id that the session has. Anything but none is the reason for which it must be ended.
[[nodiscard]] TermReason SmAddSessionToAffinityCluster(SESSDESC& sess);

// Near its end a session adds what it did. Then one of them, the master, waits until it is the last one, writes the
// summary, and ends the cluster or leaves it for a later session; all others just leave.
int SmAddSessionStatsToCluster(SESSDESC& sess);                     // 0, or -1: it is in no cluster
bool smAwaitAffinityCluster(SESSDESC& sess, SessionTotals& totals); // false: another session is the master already
void SmDeleteAffinityCluster(SESSDESC& sess);                       // its cluster, which others have left
int SmValidateAffinityCluster(SESSDESC& sess);                      // leaves; 0, or -1: it was in none
void smLeaveAffinityCluster(SESSDESC& sess);                        // at each session's end

void SmDeleteStaleAffinityClusters();
AdmRc SmShowAffinityClusters(admCmdDesc& cmd);
