// What the server counts for sessions: media waits, mount points, and sums over the sessions of one client.
#include <regex>

#include "kernel/pkthread.h"
#include "platform/clock.h"
#include "process/media.h"
#include "session/smaffinity.h"
#include "session/smmounts.h"

// ---- Media ---------------------------------------------------------------------------------------------------------

TEST(Media, WaitsAtTheSameTimeCountOnceAndWorkDoesNot)
{
    // The same session without and with a process number, because waits are looked up by both.
    static constexpr ThreadContext session{.session = 77}, process{.session = 77, .process = 3};
    // Polls until the counted time is greater than the given one. It has no time limit, so a wait
    // that isn't counted makes the test hang rather than fail.
    const auto untilWaitedMore = [](std::uint64_t than) {
        while (mediaWaitedMs(session) <= than) pkDelayThread(1);
    };
    // The notes below name no session. They are found under 77 because this thread works for it,
    // and the last line of the test sets the thread back to 0.
    pkSetThreadSession(session.session);
    {
        const MediaNote use({MediaState::outputInUse, "POOL", "VOL1"});
        EXPECT_FALSE(mediaIsAwaited(session));
        const std::uint64_t beganNs = clockMonotonicNs();
        MediaNote first({MediaState::outputAccessWait, "POOL", "VOL2"});
        {
            const MediaNote second({MediaState::mountPointWait, "POOL", "CLASS", "OTHERS"});
            untilWaitedMore(20);
            const std::uint64_t waited = mediaWaitedMs(session);
            // Both waits run at once. If they were added up, 21 ms would be reached after about 11
            // ms, and the count would exceed the time that has really passed.
            EXPECT_LE(waited, (clockMonotonicNs() - beganNs) / 1'000'000);
        }
        // The second wait ended with its block, but the first one still runs.
        EXPECT_TRUE(mediaIsAwaited(session));
        // The waits were noted for the session without a process, so process 3 of the same session
        // isn't waiting.
        EXPECT_FALSE(mediaIsAwaited(process));
        // Session 5 is given twice but named once in the text, and a holder with a process is
        // named by its process, not by its session 6.
        first.tellHolders({{.session = 5}, {.session = 5}, {.session = 6, .process = 9}});
        EXPECT_EQ(std::regex_replace(mediaText(session), std::regex("\\d+ seconds"), "N seconds"),
                  "Waiting for access to output volume VOL2 (N seconds). In use by process 9, session 5.\n"
                  "Output volume: VOL1.");
    }
    // With the notes gone the count stands still but is kept, until mediaForget sets it back to 0.
    const std::uint64_t waited = mediaWaitedMs(session);
    pkDelayThread(5);
    EXPECT_EQ(mediaWaitedMs(session), waited);
    mediaForget(session);
    EXPECT_EQ(mediaWaitedMs(session), 0U);
    pkSetThreadSession(0);
}

// ---- Mount points --------------------------------------------------------------------------------------------------

TEST(Mounts, ANodeHasItsLimitOverAllSessions)
{
    SmSession first(1), second(2), other(3);
    // Two sessions share one node, and the other node's name merely begins alike, so names have to
    // be compared as a whole.
    first.id = second.id = "ANN";
    other.id = "ANNA";
    for (SmSession* const sess : {&first, &second, &other}) sess->maxMountPoints = 5;
    EXPECT_TRUE(smIncrementMountCount(first, 2) && smIncrementMountCount(second, 2) && smIncrementMountCount(other));
    // ANN holds 2 + 2 = 4 of 5, so two more are refused. Nothing is taken in part: the single one
    // in the next line still fits.
    EXPECT_FALSE(smIncrementMountCount(first, 2));
    EXPECT_TRUE(smIncrementMountCount(second, -1)); // -1 counts as one
    EXPECT_EQ(smGetSessMountCount("ANN", 1) + smGetSessMountCount("ANN", 2), 5);
    EXPECT_FALSE(smIncrementMountCount(first));
    // The limit is taken from the session that asks: first gets a sixth mount point although
    // second still has a limit of 5.
    first.maxMountPoints = 0xFFFF;
    EXPECT_TRUE(smIncrementMountCount(first));
    // Gives back the 2 + 1 = 3 of this session. The 2 + 1 = 3 of second stay, although the node is
    // the same.
    smRemoveSessMountCount(first);
    EXPECT_EQ(smGetSessMountCount("ANN", 1), 0);
    EXPECT_EQ(smGetSessMountCount("ANN", 2), 3);
    // One call more than there are mount points, to show that the count stops at 0 and doesn't
    // wrap around.
    for (int i = 0; i < 4; i++) smDecrementMountCount(second);
    EXPECT_EQ(smGetSessMountCount("ANN", 2), 0);
    EXPECT_EQ(smGetSessMountCount("ANNA", 3), 1);
    smRemoveSessMountCount(other);
}

TEST(Mounts, WhatIsTakenForOneNodeIsGivenBackWhileWorkingForAnother)
{
    SmSession sess(7);
    sess.maxMountPoints = 9;
    sess.id = "TARGET";
    EXPECT_TRUE(smIncrementMountCount(sess, 2));
    // The session changes its node while it still holds two mount points for TARGET.
    sess.id = "AGENT";
    EXPECT_TRUE(smIncrementMountCount(sess));
    smDecrementMountCount(sess);
    EXPECT_EQ(smGetSessMountCount("TARGET", 7), 2) << "its own come first";
    // Nothing is left under AGENT after the first decrement, so this one is taken from TARGET: 2
    // becomes 1.
    smDecrementMountCount(sess);
    EXPECT_EQ(smGetSessMountCount("TARGET", 7), 1);
    // Clears what the session holds under both names, although its id is now AGENT.
    smRemoveSessMountCount(sess);
    EXPECT_EQ(smGetSessMountCount("TARGET", 7) + smGetSessMountCount("AGENT", 7), 0);
}

// ---- Affinity clusters ---------------------------------------------------------------------------------------------

struct Member : SmSession {
    Member(std::uint32_t number, std::uint16_t affinity, std::uint32_t node = 1) : SmSession(number)
    {
        affinityId = affinity;
        nodeId = node;
        id = "NODE" + std::to_string(node);
        kind = SessionKind::node;
    }
    // Runs before the SmSession part is destroyed, so a cluster keeps no member that is gone, even
    // when an ASSERT leaves the test early.
    ~Member() { smLeaveAffinityCluster(*this); }
};

TEST(Affinity, OnlySessionsOfTheSameNodeBelongTogether)
{
    Member first(1, 0);
    EXPECT_EQ(smAddSessionToAffinityCluster(first), TermReason::internal); // the id is still missing
    ASSERT_EQ(smNewAffinityId(first), 0);
    // Both claim the id given to node 1, but stranger belongs to node 2.
    Member stranger(2, first.affinityId, 2), friendly(3, first.affinityId);
    EXPECT_EQ(smAddSessionToAffinityCluster(stranger), TermReason::protocol) << "not even before the first one joins";
    EXPECT_EQ(stranger.affinityId, 0);

    // The schedule and its date are set before first joins, and friendly finds them as its own
    // after joining.
    first.summarySchedule = "NIGHTLY";
    first.scheduleDate = localDate();
    EXPECT_EQ(smAddSessionToAffinityCluster(first), TermReason::none);
    EXPECT_EQ(smAddSessionToAffinityCluster(friendly), TermReason::none);
    EXPECT_EQ(friendly.schedule, "NIGHTLY");
    EXPECT_EQ(friendly.scheduleDate, first.scheduleDate);
    first.schedule = "WEEKLY";
    // Passes on the changed schedule, so that late, who joins afterwards, gets WEEKLY and not
    // NIGHTLY.
    smShareSchedule(first);
    Member late(4, first.affinityId);
    EXPECT_EQ(smAddSessionToAffinityCluster(late), TermReason::none);
    EXPECT_EQ(late.summarySchedule, "WEEKLY");
    EXPECT_EQ(smValidateAffinityCluster(late), 0);
    smDeleteAffinityCluster(first);
    // The order matters: after the deletion the first validation of this member still succeeds,
    // and the next one reports that it has no cluster.
    EXPECT_EQ(smValidateAffinityCluster(friendly), 0);
    EXPECT_EQ(smValidateAffinityCluster(friendly), -1);
    smDeleteAffinityCluster(first);
    EXPECT_EQ(smAddSessionStatsToCluster(first), -1);
}

TEST(Affinity, AHundredSessionsAreTheMost)
{
    std::vector<std::unique_ptr<Member>> members;
    members.push_back(std::make_unique<Member>(1, 0));
    ASSERT_EQ(smNewAffinityId(*members[0]), 0);
    for (std::uint32_t i = 2; i <= 100; i++) members.push_back(std::make_unique<Member>(i, members[0]->affinityId));
    for (const auto& member : members) EXPECT_EQ(smAddSessionToAffinityCluster(*member), TermReason::none);
    Member late(101, members[0]->affinityId);
    // The refusal leaves the id in late, which is why the second attempt below can use it.
    EXPECT_EQ(smAddSessionToAffinityCluster(late), TermReason::internal);
    // Destroys the hundredth member, whose destructor leaves the cluster and so makes room for
    // one.
    members.pop_back();
    EXPECT_EQ(smAddSessionToAffinityCluster(late), TermReason::none);
    members.resize(1);
    smLeaveAffinityCluster(late);
    smDeleteAffinityCluster(*members[0]);
}

TEST(Affinity, IdsAreUsedAgainButNeverTwiceAtATime)
{
    Member kept(1, 0);
    ASSERT_EQ(smNewAffinityId(kept), 0);
    ASSERT_EQ(smAddSessionToAffinityCluster(kept), TermReason::none);
    // Ids have 16 bits and 0 is none, so 65535 exist and kept has one. These 65535 rounds need one
    // more than the 65534 others, so an id must come back after passing is destroyed.
    for (int i = 0; i < 65535; i++) {
        Member passing(2, 0);
        ASSERT_EQ(smNewAffinityId(passing), 0);
        ASSERT_NE(passing.affinityId, 0);
        ASSERT_NE(passing.affinityId, kept.affinityId);
    }

    std::vector<std::unique_ptr<Member>> members;
    // Takes the 65534 ids that kept leaves over, so that none remains for last.
    for (int i = 0; i < 65534; i++) {
        members.push_back(std::make_unique<Member>(3, 0));
        ASSERT_EQ(smNewAffinityId(*members.back()), 0);
    }
    Member last(4, 0);
    EXPECT_EQ(smNewAffinityId(last), 22);
    EXPECT_EQ(last.affinityId, 0);
    smLeaveAffinityCluster(kept);
    smDeleteStaleAffinityClusters();
    // An empty cluster still holds its id until it is old enough for the cleanup.
    EXPECT_EQ(smNewAffinityId(last), 22);
    clockJump(3601); // after an hour without use a cluster is deleted
    smDeleteStaleAffinityClusters();
    EXPECT_EQ(smNewAffinityId(last), 0);
    // Sets the clock back for the tests that follow.
    clockJump(-3601);
}

TEST(Affinity, OneSessionSumsUpWhatAllDid)
{
    Member master(1, 0);
    ASSERT_EQ(smNewAffinityId(master), 0);
    Member worker(2, master.affinityId), idle(3, master.affinityId);
    for (Member* const member : {&master, &worker, &idle}) {
        EXPECT_EQ(smAddSessionToAffinityCluster(*member), TermReason::none);
        member->bytesReceived = 100;
        member->commWaitMs = 7;
    }
    worker.backup.bytesIn = 1000;
    worker.backup.failedIn = 2;
    master.backup.bytesIn = 500;
    EXPECT_EQ(smAddSessionStatsToCluster(master), 0);

    SessionTotals totals;
    ThreadIndex thread = -1;
    // The master waits for the others, so it needs its own thread while this one reports for
    // worker and idle. The thread writes to totals, which may therefore be read only after the
    // join.
    ASSERT_EQ(pkCreateThread(
                  "master", [&] { return smAwaitAffinityCluster(master, true, totals) ? 1 : 0; }, &thread),
              0);
    for (Member* const member : {&worker, &idle}) {
        EXPECT_EQ(smAddSessionStatsToCluster(*member), 0);
        EXPECT_EQ(smValidateAffinityCluster(*member), 0);
    }
    EXPECT_EQ(pkJoinThread(thread), 1);
    // Three times 100 bytes received make 300, and 500 + 1000 backed up make 1500. The waits of
    // master and worker make 7 + 7 = 14, without the 7 of idle.
    EXPECT_EQ(totals.sessions, 3u);
    EXPECT_EQ(totals.bytesReceived, 300u);
    EXPECT_EQ(totals.backup.bytesIn, 1500u);
    EXPECT_EQ(totals.backup.failedIn, 2u);
    EXPECT_EQ(totals.commWaitMs, 14u) << "whoever moved no data only waited for the others";
    smDeleteAffinityCluster(master);
}
