/*
 * Checks a queue that passes items between threads. It accepts items only while it is open, and
 * after closing it still gives out what it holds before take returns false.
 */
#include "output/handover.h"

#include <memory>

#include "kernel/pkthread.h"

TEST(HandOver, NoItemIsLostWhateverTheResult)
{
    HandOver<std::unique_ptr<int>> queue;
    auto first = std::make_unique<int>(1), second = std::make_unique<int>(2);
    std::unique_ptr<int> taken;
    // put takes its argument by reference and moves from it only on success, so a refused item
    // stays with the caller.
    EXPECT_FALSE(queue.put(first)); // it is not open yet
    ASSERT_TRUE(first);
    queue.open();
    EXPECT_TRUE(queue.put(first));
    queue.close();
    EXPECT_FALSE(queue.put(second));
    ASSERT_TRUE(second);
    EXPECT_EQ(queue.size(), 1u);
    EXPECT_TRUE(queue.take(taken));
    EXPECT_EQ(*taken, 1);
    EXPECT_FALSE(queue.take(taken));
}

TEST(HandOver, ManyThreadsThroughASmallQueue)
{
    static constexpr int producers = 4, each = 500;
    pkInitThreads();
    HandOver<int> queue;
    const auto produce = [&] {
        for (int i = 1; i <= each; i++) {
            int item = i;
            queue.waitForRoom(3);
            if (!queue.put(item)) return 1;
        }
        return 0;
    };
    const auto consume = [&] {
        int sum = 0;
        for (int item; queue.take(item);) sum += item;
        return sum;
    };
    std::vector<ThreadIndex> producing(producers);
    ThreadIndex consuming;
    queue.open();
    ASSERT_EQ(pkCreateThread("consumer", consume, &consuming), 0);
    for (ThreadIndex& thread : producing) ASSERT_EQ(pkCreateThread("producer", produce, &thread), 0);
    for (ThreadIndex thread : producing) EXPECT_EQ(pkJoinThread(thread), 0);
    // Closing ends the consumer's loop once the queue is empty. It must follow the joins, or
    // producers would be refused. The sum is 4 * 500 * 501 / 2 = 501,000.
    queue.close();
    EXPECT_EQ(pkJoinThread(consuming), producers * each * (each + 1) / 2);
}
