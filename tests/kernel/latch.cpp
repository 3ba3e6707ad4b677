/*
 * Lets threads compete for latches that are held shared or alone, and checks who gets in and in
 * which order. A mutex guards the latches: it is held when a latch is taken or released, and may
 * be given back while the latch is kept.
 */
#include "kernel/latch.h"

#include <atomic>
#include <thread>

#include "kernel/pkthread.h"

class LatchTest : public testing::Test
{
protected:
    LatchTest() { pkInitThreads(); }

    // Call it without the mutex, because the new thread needs it before it sets started, and this
    // loop would otherwise never end.
    ThreadIndex start(char letter, LatchMode mode)
    {
        started = 0;
        ThreadIndex index = 0;
        const auto use = [this, letter, mode] {
            const Locked lock(mutex);
            started = 1; // whoever gets the mutex next finds this thread waiting for the latch
            const LatchHeld held(latch, mode, mutex, HERE);
            // The mutex is held again once the latch is granted, so it guards this string too.
            order += letter;
            return 0;
        };
        EXPECT_EQ(pkCreateThread("latch", use, &index), 0);
        while (!started) std::this_thread::yield();
        return index;
    }

    PkMutex mutex{"&mutex"};
    Latch latch;
    std::string order;
    std::atomic<int> started = 0;
};

TEST_F(LatchTest, WhoWantsItAloneIsNotOvertakenBySharers)
{
    std::vector<ThreadIndex> threads;
    {
        const Locked lock(mutex);
        const LatchHeld shared(latch, latchShared, mutex, HERE);
        const LatchHeld also(latch, latchShared, mutex, HERE);
        {
            // Both shared holds remain while the mutex is free for the new threads to queue up.
            const Unlocked unlocked(mutex);
            threads.push_back(start('X', latchExclusive));
            threads.push_back(start('s', latchShared));
            threads.push_back(start('s', latchShared));
        }
        // The sharers could join the present holders, but X is waiting before them, so nobody has
        // entered yet.
        EXPECT_EQ(order, "");
    }
    for (ThreadIndex thread : threads) pkJoinThread(thread);
    EXPECT_EQ(order, "Xss");
    const Locked lock(mutex);
    EXPECT_FALSE(latch.isHeld());
}

TEST_F(LatchTest, WorkOfManyThreadsWithTheMutexGivenBack)
{
    Latch exclusive;
    int alone = 0, done = 0; // guarded by the exclusive latch
    std::atomic<int> sharers = 0;
    std::atomic<bool> broken = false;
    const auto work = [&] {
        for (int i = 0; i < 200; i++) {
            const Locked lock(mutex);
            const LatchHeld held(exclusive, latchExclusive, mutex, HERE);
            const LatchHeld also(latch, i % 4 ? latchShared : latchExclusive, mutex, HERE);
            // Destructors run backwards: the mutex is taken again first, then the latches are
            // released under it.
            const Unlocked unlocked(mutex);
            broken = broken || ++alone != 1;
            done++;
            alone--;
        }
        for (int i = 0; i < 200; i++) {
            const Locked lock(mutex);
            const LatchHeld held(latch, i % 4 ? latchShared : latchExclusive, mutex, HERE);
            const Unlocked unlocked(mutex);
            // A sharer adds 1 and a lone holder 1000. Seven other threads can never add up to 1000
            // by sharing, so 1000 or more means that someone was alone inside; who wants to be
            // alone must find 0.
            const int before = sharers.fetch_add(i % 4 ? 1 : 1000);
            broken = broken || before >= 1000 || (i % 4 == 0 && before);
            sharers -= i % 4 ? 1 : 1000;
        }
        return 0;
    };
    std::vector<ThreadIndex> threads(8);
    for (ThreadIndex& thread : threads) ASSERT_EQ(pkCreateThread("worker", work, &thread), 0);
    for (ThreadIndex thread : threads) EXPECT_EQ(pkJoinThread(thread), 0);
    EXPECT_FALSE(broken);
    EXPECT_EQ(done, 8 * 200);
}
