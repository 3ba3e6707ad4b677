// Waits for peers are ended when they take too long: each only once, and never because of another wait.
#include "command/admres.h"

#include <gtest/gtest.h>

#include <memory>

static constexpr std::uint64_t minute = 60'000'000'000;

TEST(ResourceWaits, AreEndedOnceWhenTheirTimeIsOver)
{
    int ended = 0;
    std::unique_ptr<ResourceWait> wait; // destroyed when it is ended; that must not wait for the list of waits
    const auto abort = [&] {
        ended++;
        wait = nullptr;
    };
    const ResourceWait other(
        {.kind = WaitKind::session, .session = 7, .timeoutMinutes = 5, .abort = [&] { ended += 10; }});
    wait = std::make_unique<ResourceWait>(
        ResourceWaiter{.kind = WaitKind::lock, .txn = {0, 9}, .timeoutMinutes = 3, .abort = abort});
    const std::uint64_t now = clockMonotonicNs();
    admResCheckStatus(now + 3 * minute - minute / 2);
    EXPECT_EQ(ended, 0);
    admResCheckStatus(now + 3 * minute);
    EXPECT_EQ(ended, 1);
    admResCheckStatus(now + 5 * minute);
    admResCheckStatus(now + 6 * minute);
    EXPECT_EQ(ended, 11);
    EXPECT_TRUE(admResUpdateSess(7)); // a sign of life from the session
    admResCheckStatus(now + 6 * minute);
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
                              .lockType = 1,
                              .resource = resource,
                              .timeoutMinutes = 1,
                              .abort = [&ended, txn] { ended += std::to_string(txn); }};
    };
    const ResourceWait agentTxn(waiter(WaitKind::agentTxn, 1, "")), lock(waiter(WaitKind::lock, 2, "A"));
    const auto endedLater = [&] {
        admResCheckStatus(clockMonotonicNs() + 2 * minute);
        return std::exchange(ended, {});
    };
    EXPECT_EQ(endedLater(), "12");
    EXPECT_FALSE(admResUpdateSess(7, "OTHER"));
    EXPECT_TRUE(admResUpdateSess(8, "STA")); // from any session of the agent; the wait for a lock is not affected
    EXPECT_EQ(endedLater(), "1");
    {
        const ResourceWait next(waiter(WaitKind::lock, 3, "B"));
    }
    EXPECT_EQ(endedLater(), "");
    {
        const ResourceWait next(waiter(WaitKind::lock, 3, "A"));
    } // another wait for the same lock has ended
    EXPECT_EQ(endedLater(), "2");
}
