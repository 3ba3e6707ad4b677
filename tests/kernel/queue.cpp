/*
 * Checks that a bounded queue neither loses nor doubles elements, first in one thread with
 * elements that can be moved but not copied, then with eight threads and three places. After
 * terminate() the queue refuses new elements but still gives out those it holds, so the second
 * test joins the producers, terminates the queue and then joins the consumers.
 */
#include "kernel/queue.h"

#include <memory>

#include "kernel/pkthread.h"

TEST(Queue, NoElementIsLostWhateverTheResult)
{
    queueDesc<std::unique_ptr<int>> queue(1);
    auto first = std::make_unique<int>(1), second = std::make_unique<int>(2);
    std::unique_ptr<int> taken;
    EXPECT_EQ(queue.enqueue(std::move(first)), QUE_OK);
    EXPECT_EQ(queue.tryEnqueue(std::move(second)), QUE_FULL);
    // A refused element stays with the caller in spite of std::move.
    ASSERT_TRUE(second);
    queue.terminate();
    EXPECT_EQ(queue.enqueue(std::move(second)), QUE_TERMINATED);
    ASSERT_TRUE(second);
    EXPECT_EQ(queue.count(), 1u);
    EXPECT_EQ(queue.dequeue(taken), QUE_OK);
    EXPECT_EQ(*taken, 1);
    EXPECT_EQ(queue.dequeue(taken), QUE_TERMINATED);
}

TEST(Queue, ManyThreadsThroughASmallQueue)
{
    static constexpr int producers = 4, consumers = 4, each = 500;
    pkInitThreads();
    queueDesc<int> queue(3);
    const auto produce = [&] {
        for (int i = 1; i <= each; i++)
            if (queue.enqueue(i) != QUE_OK) return 1;
        return 0;
    };
    const auto consume = [&] {
        int sum = 0;
        for (int element; queue.dequeue(element) == QUE_OK;) sum += element;
        return sum;
    };
    std::vector<ThreadIndex> producing(producers), consuming(consumers);
    for (ThreadIndex& thread : consuming) ASSERT_EQ(pkCreateThread("consumer", consume, &thread), 0);
    for (ThreadIndex& thread : producing) ASSERT_EQ(pkCreateThread("producer", produce, &thread), 0);
    for (ThreadIndex thread : producing) EXPECT_EQ(pkJoinThread(thread), 0);
    queue.terminate();
    int sum = 0;
    for (ThreadIndex thread : consuming) sum += pkJoinThread(thread);
    // Each producer sends 500 * 501 / 2 = 125250, so the four make 501000.
    EXPECT_EQ(sum, producers * each * (each + 1) / 2);
}
