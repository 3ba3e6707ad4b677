// A database without free pages: whoever deletes rows must be able to take that back, whatever others do meanwhile.
#include <gtest/gtest.h>

#include <random>

#include "db/db.h"
#include "db/db_private.h"
#include "db/table.h"
#include "db/tbtree.h"
#include "kernel/pkthread.h"
#include "support/engine.h"

namespace
{
struct Row {
    std::uint32_t group = 0, id = 0;
    std::string text{};
};
const Table<Row> rows{"Test.Rows", 2, {&Row::group, &Row::id, &Row::text}};

struct FullDatabase : testing::Test {
    TestEngine engine{{1, 1, 129, 9}}; // 8 MB can be used
    std::uint32_t last = 0;            // the highest number of a row

    FullDatabase()
    {
        tmTxn txn(HERE);
        EXPECT_EQ(tbCreate(txn, rows.name, rows.counts), tbOk);
        EXPECT_EQ(txn.end(), tmOk);
        fill();
    }
    void fill() // in ascending order, so that the leaves are full
    {
        for (int rc = tbOk; rc == tbOk;) {
            tmTxn txn(HERE);
            for (int i = 0; i < 500 && rc == tbOk; i++) rc = rows.insert(txn, {++last, 0, std::string(250, 'f')});
            EXPECT_TRUE(rc == tbOk || rc == tbNoDbSpace);
            EXPECT_EQ(txn.end(), tmOk);
        }
    }
    static std::uint32_t count()
    {
        tmTxn txn(HERE);
        std::uint32_t found = 0;
        int rc;
        for (const Row& row : rows.scan(txn, rc)) found += row.id == 0;
        EXPECT_EQ(rc, tbOk);
        return found;
    }
    void removeEach(tmTxnDesc* txn, std::uint32_t step)
    {
        for (std::uint32_t group = step; group < last; group += step) ASSERT_EQ(rows.remove(txn, {group, 0}), tbOk);
    }
};
} // namespace

TEST_F(FullDatabase, AllRowsCanBeDeletedAndComeBack)
{
    const std::uint32_t before = count();
    {
        tmTxn txn(HERE);
        {
            const DbSavePoint savePoint(*dbParticipate(txn));
            removeEach(txn, 1);
        }
        EXPECT_EQ(count(), before);
        removeEach(txn, 1);
    }
    EXPECT_EQ(count(), before);
    EXPECT_EQ(dbVerify(nullptr), 0);
}

TEST_F(FullDatabase, TheRoomOfDeletedRowsIsFreeAfterTheCommit)
{
    const std::uint32_t taken = dbGetUsage().pagesInUse;
    {
        tmTxn txn(HERE);
        removeEach(txn, 1);
        EXPECT_EQ(rows.insert(txn, {last + 1, 0, "x"}), tbNoDbSpace); // its own rollback needs the room
        ASSERT_EQ(txn.end(), tmOk);
    }
    EXPECT_LT(dbGetUsage().pagesInUse, taken / 20);
    EXPECT_EQ(dbVerify(nullptr), 0);
    fill();
    EXPECT_EQ(dbVerify(nullptr), 0);
}

// Others put small rows wherever somebody has just made room.
TEST_F(FullDatabase, ARollbackSucceedsWhileOthersFillEveryGap)
{
    std::atomic<bool> isOver{false};
    std::atomic<int> inserted{0}, refused{0}, failures{0};
    const auto insertRows = [&](std::uint32_t thread) {
        std::mt19937 random(thread);
        while (!isOver) {
            tmTxn txn(HERE);
            for (int i = 0; i < 20; i++) {
                const auto group = static_cast<std::uint32_t>(random() % last);
                const auto id = static_cast<std::uint32_t>(thread + 10 * (random() % 100'000));
                const int rc = rows.insert(txn, {group, id, "gap"});
                inserted += rc == tbOk;
                refused += rc == tbNoDbSpace;
                failures += rc != tbOk && rc != tbNoDbSpace && rc != tbExists;
            }
            failures += txn.end() != tmOk;
        }
        return 0;
    };
    std::vector<ThreadIndex> threads(3);
    for (std::uint32_t i = 0; i < threads.size(); i++)
        ASSERT_EQ(pkCreateThread(
                      "insert", [&, i] { return insertRows(i + 1); }, &threads[i]),
                  0);

    const std::uint32_t before = count();
    for (const std::uint32_t step : {40, 1, 3}) { // one row of a leaf, or all
        tmTxn txn(HERE);
        {
            const DbSavePoint savePoint(*dbParticipate(txn));
            removeEach(txn, step);
            for (const int enough = inserted + refused + 2000; inserted + refused < enough;) pkDelayThread(1);
        }
        removeEach(txn, step);
        for (const int enough = inserted + refused + 2000; inserted + refused < enough;) pkDelayThread(1);
        txn.abort();
        EXPECT_EQ(count(), before);
    }
    isOver = true;
    for (const ThreadIndex thread : threads) pkJoinThread(thread);
    EXPECT_EQ(failures, 0);
    EXPECT_GT(refused, 0);
    EXPECT_EQ(dbVerify(nullptr), 0);
}
