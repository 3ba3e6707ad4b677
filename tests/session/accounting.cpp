// What is counted for sessions: their waits for media, their mount points, and what those of one run did together.
#include "kernel/pkthread.h"
#include "platform/clock.h"
#include "session/smaffinity.h"
#include "session/smmedia.h"
#include "session/smmounts.h"

// ---- Media ---------------------------------------------------------------------------------------------------------

struct MediaStep {
    std::uint64_t atSecond;
    MediaEvent event;
    MediaRecord record;
    const char* entries; // afterwards: pool and state of each
    std::uint64_t waitedSeconds;
    bool isWaiting;
};

TEST(Media, WaitsCountOnceAndWorkDoesNot)
{
    using enum MediaEvent;
    const MediaRecord both{.pool = 2, .forInput = true, .forOutput = true}, output{.pool = 2, .forOutput = true};
    const MediaRecord first{.pool = 1, .volume = "A"}, second{.pool = 2, .volume = "B"};
    const std::vector<MediaStep> courses[] = {
        {{10, beginMountPointWait, both, "2:1 ", 0, true}, {15, endMountPointWait, both, "", 5, false}},
        {
            // a volume in use is no wait, however long
            {10, beginMountPointWait, output, "2:1 ", 0, true},
            {14, useOutput, second, "2:7 ", 4, false},
            {15, endMountPointWait, output, "2:7 ", 4, false},
            {3600, beginOutputMount, second, "2:3 ", 4, true},
            {3602, useOutput, second, "2:7 ", 6, false},
            {3603, endOutputMount, second, "", 6, false},
        },
        {
            // two waits at a time are one
            {10, beginInputMount, first, "1:2 ", 0, true},
            {12, beginInputAccess, second, "1:2 2:4 ", 2, true},
            {15, endInputMount, first, "2:4 ", 5, true},
            {20, endInputAccess, second, "", 10, false},
            {99, releaseInput, second, "", 10, false},
        },
        {
            {10, useInput, first, "1:6 ", 0, false},
            {11, beginOutputAccess, second, "2:5 1:6 ", 0, true},
            {13, releaseOutput, second, "1:6 ", 2, false},
            {14, releaseInput, first, "", 2, false},
        },
    };
    constexpr std::uint64_t second1 = 1'000'000'000;
    for (const std::vector<MediaStep>& course : courses) {
        smMediaWaits waits;
        for (const MediaStep& step : course) {
            SCOPED_TRACE(step.atSecond);
            EXPECT_EQ(waits.note(step.event, step.record, step.atSecond * second1), nullptr);
            std::string entries;
            for (const MediaWait& entry : waits.pools)
                entries += std::to_string(entry.pool) + ":" + std::to_string(static_cast<int>(entry.state)) + " ";
            EXPECT_EQ(entries, step.entries);
            EXPECT_EQ(waits.waitedMs(step.atSecond * second1), step.waitedSeconds * 1000);
            EXPECT_EQ(waits.isWaiting(), step.isWaiting);
        }
    }
}

TEST(Media, ASecondWaitForTheSameChangesNothing)
{
    SESSDESC sess(1);
    SmMediaEvent(sess, MediaEvent::beginInputMount, {.pool = 1, .volume = "A"});
    testing::internal::CaptureStderr();
    SmMediaEvent(sess, MediaEvent::beginInputAccess, {.pool = 1, .volume = "B"});
    EXPECT_NE(testing::internal::GetCapturedStderr().find("already"), std::string::npos);
    EXPECT_TRUE(SmInMediaWait(sess));
    EXPECT_EQ(smGetMediaWaits(sess).pools.at(0).input, "A");
}

// ---- Mount points --------------------------------------------------------------------------------------------------

TEST(Mounts, ANodeHasItsLimitOverAllSessions)
{
    SESSDESC first(1), second(2), other(3);
    first.id = second.id = "ANN";
    other.id = "ANNA";
    for (SESSDESC* const sess : {&first, &second, &other}) sess->maxMountPoints = 5;
    EXPECT_TRUE(smIncrementMountCount(first, 2) && smIncrementMountCount(second, 2) && smIncrementMountCount(other));
    EXPECT_FALSE(smIncrementMountCount(first, 2));
    EXPECT_TRUE(smIncrementMountCount(second, -1)); // at least one
    EXPECT_EQ(smGetNodeMountCount("ANN"), 5);
    EXPECT_FALSE(smIncrementMountCount(first));
    first.maxMountPoints = 0xFFFF;
    EXPECT_TRUE(smIncrementMountCount(first));
    smRemoveSessMountCount(first);
    EXPECT_EQ(smGetNodeMountCount("ANN"), 3);
    EXPECT_EQ(smGetSessMountCount("ANN", 2), 3);
    for (int i = 0; i < 4; i++) smDecrementMountCount(second);
    EXPECT_EQ(smGetNodeMountCount("ANN"), 0);
    EXPECT_EQ(smGetNodeMountCount("ANNA"), 1);
    smRemoveSessMountCount(other);
}

TEST(Mounts, WhatIsTakenForOneNodeIsGivenBackWhileWorkingForAnother)
{
    SESSDESC sess(7);
    sess.maxMountPoints = 9;
    sess.id = "TARGET";
    EXPECT_TRUE(smIncrementMountCount(sess, 2));
    sess.id = "AGENT";
    EXPECT_TRUE(smIncrementMountCount(sess));
    smDecrementMountCount(sess);
    EXPECT_EQ(smGetNodeMountCount("TARGET"), 2) << "its own come first";
    smDecrementMountCount(sess);
    EXPECT_EQ(smGetNodeMountCount("TARGET"), 1);
    smRemoveSessMountCount(sess);
    EXPECT_EQ(smGetNodeMountCount("TARGET") + smGetNodeMountCount("AGENT"), 0);
}

// ---- Affinity clusters ---------------------------------------------------------------------------------------------

struct Member : SESSDESC {
    Member(std::uint32_t number, std::uint16_t affinity, std::uint32_t node = 1) : SESSDESC(number)
    {
        affinityId = affinity;
        nodeId = node;
        id = "NODE" + std::to_string(node);
        kind = SessionKind::node;
    }
    ~Member() { smLeaveAffinityCluster(*this); }
};

TEST(Affinity, OnlySessionsOfTheSameNodeBelongTogether)
{
    Member first(1, 0);
    EXPECT_EQ(SmAddSessionToAffinityCluster(first), TermReason::internal); // without an id
    ASSERT_EQ(SmNewAffinityId(first), 0);
    Member stranger(2, first.affinityId, 2), friendly(3, first.affinityId);
    EXPECT_EQ(SmAddSessionToAffinityCluster(stranger), TermReason::protocol) << "not even before the first one joins";
    EXPECT_EQ(stranger.affinityId, 0);

    first.summarySchedule = "NIGHTLY";
    first.scheduleDate = LocalDate();
    EXPECT_EQ(SmAddSessionToAffinityCluster(first), TermReason::none);
    EXPECT_EQ(SmAddSessionToAffinityCluster(friendly), TermReason::none);
    EXPECT_EQ(friendly.schedule, "NIGHTLY");
    EXPECT_EQ(friendly.scheduleDate, first.scheduleDate);
    SmDeleteAffinityCluster(first); // the other one is still there
    EXPECT_EQ(SmValidateAffinityCluster(friendly), 0);
    EXPECT_EQ(SmValidateAffinityCluster(friendly), -1);
    SmDeleteAffinityCluster(first);
    EXPECT_EQ(SmAddSessionStatsToCluster(first), -1);
}

TEST(Affinity, AHundredSessionsAreTheMost)
{
    std::vector<std::unique_ptr<Member>> members;
    members.push_back(std::make_unique<Member>(1, 0));
    ASSERT_EQ(SmNewAffinityId(*members[0]), 0);
    for (std::uint32_t i = 2; i <= 100; i++) members.push_back(std::make_unique<Member>(i, members[0]->affinityId));
    for (const auto& member : members) EXPECT_EQ(SmAddSessionToAffinityCluster(*member), TermReason::none);
    Member late(101, members[0]->affinityId);
    EXPECT_EQ(SmAddSessionToAffinityCluster(late), TermReason::internal);
    members.pop_back();
    EXPECT_EQ(SmAddSessionToAffinityCluster(late), TermReason::none);
    members.resize(1);
    smLeaveAffinityCluster(late);
    SmDeleteAffinityCluster(*members[0]);
}

TEST(Affinity, IdsAreUsedAgainButNeverTwiceAtATime)
{
    Member kept(1, 0);
    ASSERT_EQ(SmNewAffinityId(kept), 0);
    ASSERT_EQ(SmAddSessionToAffinityCluster(kept), TermReason::none);
    for (int i = 0; i < 65535; i++) {
        Member passing(2, 0); // ends before it joins
        ASSERT_EQ(SmNewAffinityId(passing), 0);
        ASSERT_NE(passing.affinityId, 0);
        ASSERT_NE(passing.affinityId, kept.affinityId);
    }

    std::vector<std::unique_ptr<Member>> members;
    for (int i = 0; i < 65534; i++) {
        members.push_back(std::make_unique<Member>(3, 0));
        ASSERT_EQ(SmNewAffinityId(*members.back()), 0);
    }
    Member last(4, 0);
    EXPECT_EQ(SmNewAffinityId(last), 22);
    EXPECT_EQ(last.affinityId, 0);
    testing::internal::CaptureStderr();
    kept.bytesSent = 5;
    smLeaveAffinityCluster(kept);
    clockJump(8 * 86400); // then its run is over for sure
    EXPECT_EQ(SmNewAffinityId(last), 0);
    clockJump(-8 * 86400);
    EXPECT_NE(testing::internal::GetCapturedStderr().find("NODE1"), std::string::npos);
}

TEST(Affinity, OneSessionSumsUpWhatAllDid)
{
    Member master(1, 0);
    ASSERT_EQ(SmNewAffinityId(master), 0);
    Member worker(2, master.affinityId), idle(3, master.affinityId);
    for (Member* const member : {&master, &worker, &idle}) {
        EXPECT_EQ(SmAddSessionToAffinityCluster(*member), TermReason::none);
        member->bytesReceived = 100;
        member->commWaitMs = 7;
    }
    worker.backup.bytesIn = 1000;
    worker.backup.failedIn = 2;
    master.backup.bytesIn = 500;
    EXPECT_EQ(SmAddSessionStatsToCluster(master), 0);

    SessionTotals totals;
    ThreadIndex thread = -1;
    ASSERT_EQ(pkCreateThread(
                  "master", [&] { return smAwaitAffinityCluster(master, true, totals) ? 1 : 0; }, &thread),
              0);
    for (Member* const member : {&worker, &idle}) {
        EXPECT_EQ(SmAddSessionStatsToCluster(*member), 0);
        EXPECT_EQ(SmValidateAffinityCluster(*member), 0);
    }
    EXPECT_EQ(pkJoinThread(thread), 1);
    EXPECT_EQ(totals.sessions, 3u);
    EXPECT_EQ(totals.bytesReceived, 300u);
    EXPECT_EQ(totals.backup.bytesIn, 1500u);
    EXPECT_EQ(totals.backup.failedIn, 2u);
    EXPECT_EQ(totals.commWaitMs, 14u) << "whoever moved no data only waited for the others";
    SmDeleteAffinityCluster(master);
}
