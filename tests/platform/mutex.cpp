/*
 * Checks the mutexes, their conditions, the list that shows holders and waiters, and the faults
 * raised for misuse. The fixture installs a handler that throws, so that a fault which would
 * otherwise hang or end the thread becomes a text to compare. With KORB_POINTS defined the order
 * of lock ranks is tested too.
 */
#include "platform/mutex.h"

#include <stdexcept>

#include "platform/thread.h"

struct MutexFault : std::runtime_error {
    using std::runtime_error::runtime_error;
};

class MutexTest : public testing::Test
{
protected:
    MutexTest()
    {
        // The exception leaves the acquire before Locked is constructed, so no destructor releases
        // a mutex that was not taken.
        mutexOnFault([](const char* text) { throw MutexFault(text); });
    }
    ~MutexTest() override { mutexOnFault(nullptr); }

    // Returns an empty text if the action ran without a fault.
    static std::string faultOf(const std::function<void()>& action)
    {
        try {
            action();
            return {};
        } catch (const MutexFault& fault) {
            return fault.what();
        }
    }
};

TEST_F(MutexTest, ThreadsTakeTurns)
{
    static constexpr int players = 8, rounds = 200;
    PkMutex mutex("&mutex");
    PkCondition turnChanged;
    int turn = 0;
    std::vector<pthread_t> threads(players);
    for (int player = 0; player < players; player++) {
        // `player` is copied because the loop goes on changing it. The rest is shared by reference
        // and lives until the joins below.
        const auto play = [&, player] {
            for (int round = 0; round < rounds; round++) {
                const Locked lock(mutex);
                while (turn % players != player) turnChanged.wait(mutex);
                turn++;
                // Wakes all waiters: a single one might not be the next player and would go back
                // to sleep, leaving everybody waiting.
                turnChanged.broadcast();
            }
        };
        ASSERT_EQ(threadStart(play, threads[static_cast<std::size_t>(player)]), 0);
    }
    for (pthread_t thread : threads) threadJoin(thread);
    EXPECT_EQ(turn, players * rounds);
}

TEST_F(MutexTest, TimedWaitEndsAndHoldsTheMutexAgain)
{
    PkMutex mutex("&mutex");
    PkCondition condition;
    const Locked lock(mutex);
    EXPECT_FALSE(condition.waitFor(mutex, 5));
    EXPECT_TRUE(mutex.heldByMe());
}

TEST_F(MutexTest, DisplayTellsHolderAndWaiters)
{
    PkMutex mutex("&shownMutex");
    const auto shown = [] {
        for (const MutexInfo& info : mutexList())
            if (std::string(info.name) == "&shownMutex") return info;
        return MutexInfo{};
    };
    EXPECT_EQ(shown().holder, 0);
    pthread_t waiter;
    {
        // The block frees the mutex before the join, as the waiter cannot end without it.
        const Locked lock(mutex);
        ASSERT_EQ(threadStart([&] { const Locked waiting(mutex); }, waiter), 0);
        while (shown().waiting == 0) threadYield();
        EXPECT_EQ(shown().holder, threadNumber());
    }
    threadJoin(waiter);
    EXPECT_EQ(shown().waiting, 0);
}

TEST_F(MutexTest, TakingAMutexTwiceEndsTheThreadInPlaceOfHangingIt)
{
    PkMutex mutex("&mutex");
    const Locked lock(mutex);
    EXPECT_FALSE(mutex.tryAcquire());
    EXPECT_EQ(faultOf([&] { const Locked again(mutex); }), "A thread that holds mutex &mutex takes &mutex again.");
}

#ifdef KORB_POINTS
TEST_F(MutexTest, OnlyMutexesOfHigherRankAreTaken)
{
    // `high` and `peer` have the same rank, to show that an equal rank is refused like a lower
    // one.
    PkMutex low("&low", LockRank::options), high("&high", LockRank::console), peer("&peer", LockRank::console);
    PkMutex unranked("&unranked");
    PkCondition condition;
    const Locked first(low);
    const Locked second(high);
    const std::string order = ": against the lock order.";

    EXPECT_EQ(faultOf([&] { const Locked lock(peer); }), "A thread that holds mutex &high takes &peer" + order);
    // A wait acquires its mutex again.
    EXPECT_EQ(faultOf([&] { condition.wait(low); }), "A thread that holds mutex &high takes &low" + order);
    // The order is checked before the wait gives up its mutex, so `low` is still held.
    EXPECT_TRUE(low.heldByMe());
    EXPECT_EQ(faultOf([&] { const Locked lock(unranked); }), "");
    // An attempt that does not wait cannot cause a deadlock.
    ASSERT_TRUE(peer.tryAcquire());
    // Now `low` and `peer` are held, so `high` meets its equal from the other side.
    high.release();
    EXPECT_EQ(faultOf([&] { high.acquire(); }), "A thread that holds mutex &peer takes &high" + order);
    peer.release();
    // `second` releases `high` at the end of the test, so it must be held again by then.
    high.acquire();
}
#endif
