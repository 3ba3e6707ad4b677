/*
 * Checks when waits for a resource are ended and what restarts their time. A wait counts from its
 * construction to its destruction, and smResCheckStatus runs the abort routine of those whose time
 * is over. The tests pass it times in the future instead of sleeping. The abort routines leave
 * their mark in `ended`, so its value shows which waits were ended and how often.
 */
#include "session/resourcewait.h"

#include <gtest/gtest.h>

#include <memory>

static constexpr std::uint64_t minute = 60'000'000'000;

TEST(ResourceWaits, AreEndedOnceWhenTheirTimeIsOver)
{
    int ended = 0;
    std::unique_ptr<ResourceWait> wait; // its abort routine destroys it, which must not deadlock
    const auto abort = [&] {
        ended++;
        wait = nullptr;
    };
    const ResourceWait other(
        {.kind = WaitKind::session, .session = 7, .timeoutMinutes = 5, .abort = [&] { ended += 10; }});
    wait = std::make_unique<ResourceWait>(
        ResourceWaiter{.kind = WaitKind::lock, .txn = {0, 9}, .timeoutMinutes = 3, .abort = abort});
    // Read after both waits were made, so at now + 3 minutes the lock wait is surely over, while
    // the session wait has almost two minutes left.
    const std::uint64_t now = clockMonotonicNs();
    smResCheckStatus(now + 3 * minute - minute / 2);
    EXPECT_EQ(ended, 0);
    smResCheckStatus(now + 3 * minute);
    EXPECT_EQ(ended, 1);
    smResCheckStatus(now + 5 * minute);
    smResCheckStatus(now + 6 * minute);
    // 1 from the lock wait and 10 from the session wait: the check at 6 minutes did not end either
    // a second time. A sign of life from session 7 then restarts its time, which gives 21.
    EXPECT_EQ(ended, 11);
    EXPECT_TRUE(smResUpdateSess(7));
    smResCheckStatus(now + 6 * minute);
    EXPECT_EQ(ended, 21);
}

TEST(ResourceWaits, ASignOfLifeReachesTheRightWaitsAlone)
{
    std::string ended;
    const auto waiter = [&](WaitKind kind, std::uint64_t txn, const char* resource) {
        return ResourceWaiter{.kind = kind,
                              .session = 7,
                              .agent = "STA",
                              .txn = {0, txn},
                              .lockType = LockType{1},
                              .resource = resource,
                              .timeoutMinutes = 1,
                              .abort = [&ended, txn] { ended += std::to_string(txn); }};
    };
    const ResourceWait agentTxn(waiter(WaitKind::agentTxn, 1, "")), lock(waiter(WaitKind::lock, 2, "A"));
    // Looks two minutes ahead, past the timeout of one minute, and empties the string so that each
    // call shows just the waits ended since the last.
    const auto endedLater = [&] {
        smResCheckStatus(clockMonotonicNs() + 2 * minute);
        return std::exchange(ended, {});
    };
    EXPECT_EQ(endedLater(), "12");
    EXPECT_FALSE(smResUpdateSess(7, "OTHER"));
    EXPECT_TRUE(smResUpdateSess(8, "STA")); // any session of the agent is a sign of life
    EXPECT_EQ(endedLater(), "1");
    {
        // This wait is for resource B, so its end does not restart wait 2, which is for A.
        const ResourceWait next(waiter(WaitKind::lock, 3, "B"));
    }
    EXPECT_EQ(endedLater(), "");
    {
        const ResourceWait next(waiter(WaitKind::lock, 3, "A"));
    } // its end restarts the time of other waits for the same lock
    EXPECT_EQ(endedLater(), "2");
}
