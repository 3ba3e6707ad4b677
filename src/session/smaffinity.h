// Affinity clusters: the sessions that a client opens for one run. Their work is added up, so that one session can
// write the summary for all.
#pragma once

#include <cstdint>

#include "accounts/tables.h"
#include "session/session.h"

struct SessionTotals {
    Date started{};
    std::uint64_t bytesSent = 0, bytesReceived = 0;
    ObjectCounts backup{}, archive{}, spaceManaged{};
    std::uint64_t idleWaitMs = 0, commWaitMs = 0, mediaWaitMs = 0; // of sessions that moved data
    std::uint32_t sessions = 0;                                    // number of sessions that have joined so far
};

int smNewAffinityId(SmSession& sess); // 0, or 22: all ids are taken
// Adds the session to the cluster of its affinity id. The result is none, or the reason for which the session must end.
[[nodiscard]] TermReason smAddSessionToAffinityCluster(SmSession& sess);

void smShareSchedule(const SmSession& sess); // sessions that join the cluster later get this session's schedule

// Near its end each session adds its totals to the cluster. One session is the master: it waits until the others have
// left, takes the totals of all, and writes the summary or returns the totals.
int smAddSessionStatsToCluster(SmSession& sess); // 0, or -1: the session is in no cluster
// True: the session is the master, by request or as the last member, and gets the totals. False: it has left.
bool smAwaitAffinityCluster(SmSession& sess, bool isMaster, SessionTotals& totals);
// The master leaves and returns the totals. Its summary is written after an hour if no later session takes the totals.
void smReturnAffinityTotals(SmSession& sess, const SessionTotals& totals, std::vector<ActivitySummary> summary);
void smDeleteAffinityCluster(SmSession& sess);  // leaves the cluster, and deletes it if no other session is in it
int smValidateAffinityCluster(SmSession& sess); // leaves the cluster; 0, or -1: the session was in none
void smLeaveAffinityCluster(SmSession& sess);   // at each session's end

void smDeleteStaleAffinityClusters(int leastSeconds = 3600); // deletes empty clusters that are unused for so long
void smShowAffinityClusters(OutStreamDesc* out, bool deletesEmpty);
