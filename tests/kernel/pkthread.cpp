/*
 * Runs small routines on kernel threads and checks what joining them gives: the routine's own
 * result, or -1 after an exception or for a thread that cannot be joined. The fixture starts the
 * thread layer before each test and expects it to end with 0. Tests that detach threads call
 * pkTermThreads() themselves, since it is what waits for detached threads.
 */
#include "kernel/pkthread.h"

#include <atomic>
#include <stdexcept>
#include <thread>

#include "kernel/check.h"
#include "kernel/serverstate.h"
#include "platform/mutex.h"

class ThreadTest : public testing::Test
{
protected:
    ThreadTest() { pkInitThreads(); }
    ~ThreadTest() override { EXPECT_EQ(pkTermThreads(), 0); }
};

static int runAndJoin(std::function<int()> routine)
{
    ThreadIndex index = 0;
    // -99 stands for a thread that was not created, which -1 would hide.
    return pkCreateThread("test", std::move(routine), &index) == 0 ? pkJoinThread(index) : -99;
}

TEST_F(ThreadTest, AnErrorEndsOnlyTheWorkOfItsThread)
{
    EXPECT_EQ(runAndJoin([] { return 42; }), 42);
    EXPECT_EQ(runAndJoin([]() -> int {
                  KORB_CHECK(pkGetThreadIndex() == 0, "TEST001");
                  return 1;
              }),
              -1);
    EXPECT_EQ(runAndJoin([]() -> int { throw std::bad_alloc(); }), -1);
    EXPECT_EQ(runAndJoin([]() -> int { throw std::runtime_error("broken"); }), -1);
    EXPECT_EQ(runAndJoin([]() -> int { throw 7; }), -1);
    // A second lock by the same thread must end the routine, not block it, and unwinding has to
    // release the first one, or tryAcquire() below fails.
    PkMutex mutex("&mutex");
    EXPECT_EQ(runAndJoin([&] {
                  const Locked lock(mutex), again(mutex);
                  return 1;
              }),
              -1);
    EXPECT_TRUE(mutex.tryAcquire());
    mutex.release();
}

TEST_F(ThreadTest, EachThreadIsJoinedOnceOrDetached)
{
    EXPECT_EQ(pkJoinThread(0), -1);
    EXPECT_EQ(pkJoinThread(1000), -1);
    EXPECT_EQ(runAndJoin([] { return pkJoinThread(pkGetThreadIndex()); }), -1);

    ThreadIndex index = 0;
    ASSERT_EQ(pkCreateThread(
                  "joined", [] { return 5; }, &index),
              0);
    EXPECT_EQ(pkGetThreadName(index), "joined");
    EXPECT_EQ(pkJoinThread(index), 5);
    EXPECT_EQ(pkJoinThread(index), -1);
    EXPECT_EQ(pkGetThreadName(index), "");

    // Keeps the thread running while it is detached, so that the failing join is not due to its
    // end.
    std::atomic<bool> go = false;
    ASSERT_EQ(pkCreateThread(
                  "detached",
                  [&] {
                      while (!go) std::this_thread::yield();
                      return 0;
                  },
                  &index),
              0);
    pkDetachThread(index);
    EXPECT_EQ(pkJoinThread(index), -1);
    go = true;
    EXPECT_EQ(pkTermThreads(), 0);
    EXPECT_EQ(pkGetThreadName(index), "");
}

TEST_F(ThreadTest, ManyThreadsComeAndGo)
{
    std::atomic<int> ran = 0;
    const auto parent = [&] {
        // Of 50 children 17 detach themselves, 17 are detached by the parent and 16 are joined,
        // where i % 3 is 0, 1 and 2.
        for (int i = 0; i < 50; i++) {
            const auto child = [&ran, i] {
                pkSetThreadSession(static_cast<std::uint32_t>(i));
                if (i % 3 == 0) pkDetachThread(pkGetThreadIndex());
                ran++;
                return static_cast<int>(pkGetThreadContext().session);
            };
            ThreadIndex index = 0;
            if (pkCreateThread("child", child, i % 3 ? &index : nullptr) != 0) return 1;
            if (i % 3 == 1) pkDetachThread(index);
            if (i % 3 == 2 && pkJoinThread(index) != i) return 2;
        }
        return 0;
    };
    std::vector<ThreadIndex> parents(8);
    for (ThreadIndex& index : parents) ASSERT_EQ(pkCreateThread("parent", parent, &index), 0);
    for (ThreadIndex index : parents) EXPECT_EQ(pkJoinThread(index), 0);
    // Waits for the detached children, which still use `ran`.
    EXPECT_EQ(pkTermThreads(), 0);
    EXPECT_EQ(ran, 8 * 50);
}

TEST_F(ThreadTest, TheHaltEndsEveryRest)
{
    static constexpr std::uint32_t anHour = 3'600'000;
    // False means that the whole time has passed, true that a halt cut it short.
    EXPECT_FALSE(pkDelayThread(1));
    std::vector<ThreadIndex> resting(4);
    for (ThreadIndex& index : resting)
        ASSERT_EQ(pkCreateThread(
                      "resting", [] { return pkDelayThread(anHour) ? 1 : 0; }, &index),
                  0);
    EXPECT_TRUE(pkBeginHalt());
    EXPECT_FALSE(pkBeginHalt());
    for (ThreadIndex index : resting) EXPECT_EQ(pkJoinThread(index), 1);
    EXPECT_TRUE(pkDelayThread(anHour));
    pkEndHalt();
}
