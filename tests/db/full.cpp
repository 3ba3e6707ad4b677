// A database without free pages: a transaction that deletes rows can always be rolled back.
#include <gtest/gtest.h>

#include <random>

#include "db/db.h"
#include "db/db_private.h"
#include "db/table.h"
#include "db/tbtree.h"
#include "kernel/pkthread.h"
#include "platform/file.h"
#include "start/engine.h"
#include "support/engine.h"

namespace
{
// Fills a small database until it refuses a row, then deletes, inserts and rolls back, to see that
// room freed by an open transaction stays available to its rollback. The first fixture stores rows
// with id 0, and the tests give their own rows other ids, so that count() can tell them apart. In
// the second fixture one transaction deletes rows and another fills the gaps before the database
// is reduced, so a rollback or the next start needs room elsewhere. Afterwards dbVerify() has to
// return 0.
struct Row {
    std::uint32_t group = 0, id = 0;
    std::string text{};
};
const Table<Row> rows{"Test.Rows", 2, {&Row::group, &Row::id, &Row::text}};

struct FullDatabase : testing::Test {
    TestEngine engine{{1, 1, 129, 9}}; // 8 MB can be used
    std::uint32_t last = 0;            // the group for which there was no room

    FullDatabase()
    {
        TmTxn txn(HERE);
        EXPECT_EQ(tbCreate(txn, rows.name, rows.counts), tbOk);
        EXPECT_EQ(txn.end(), tmOk);
        fill();
    }
    void fill() // in ascending order, so that the leaves are full
    {
        // Commits up to 500 rows at a time until one is refused. The rows before the refused one
        // are kept, and last has already been counted up for it, so groups 1 to last - 1 are
        // stored. A second call goes on behind the refused group and leaves a gap there.
        for (TbRc rc = tbOk; rc == tbOk;) {
            TmTxn txn(HERE);
            for (int i = 0; i < 500 && rc == tbOk; i++) rc = rows.insert(txn, {++last, 0, std::string(250, 'f')});
            EXPECT_TRUE(rc == tbOk || rc == tbNoDbSpace);
            EXPECT_EQ(txn.end(), tmOk);
        }
    }
    static std::uint32_t count()
    {
        TmTxn txn(HERE);
        std::uint32_t found = 0;
        TbRc rc;
        for (const Row& row : rows.scan(txn, rc)) found += row.id == 0;
        EXPECT_EQ(rc, tbOk);
        return found;
    }
    std::uint32_t insertSome(TmTxnDesc* txn)
    {
        // Each id is new, so keys differ even when groups repeat. With last = 1000, id 1 goes to
        // group 97 and id 11 to 1067 % 1000 = 67, which spreads the rows over the table. The id
        // that was refused is not counted in the result.
        std::uint32_t id = 1;
        TbRc rc;
        while ((rc = rows.insert(txn, {id * 97 % last, id, std::string(1500, 's')})) == tbOk) id++;
        EXPECT_EQ(rc, tbNoDbSpace);
        return id - 1;
    }
    void removeEach(TmTxnDesc* txn, std::uint32_t step)
    {
        // Step 40 removes groups 40, 80 and so on, below last. This needs a table without gaps, as
        // after the first fill(). A failed ASSERT leaves just this function, not the test.
        for (std::uint32_t group = step; group < last; group += step) ASSERT_EQ(rows.remove(txn, {group, 0}), tbOk);
    }
};
} // namespace

TEST_F(FullDatabase, AllRowsCanBeDeletedAndComeBack)
{
    const std::uint32_t before = count();
    {
        TmTxn txn(HERE);
        {
            // Going out of this block rolls back to the save point: the long rows vanish and the
            // deleted ones return, while the transaction stays open.
            const DbSavePoint savePoint(*dbParticipate(txn));
            removeEach(txn, 1);
            EXPECT_GT(insertSome(txn), 20u);
        }
        EXPECT_EQ(count(), before);
        // Deleted again without end(), so the destructor has to roll back the whole transaction.
        removeEach(txn, 1);
    }
    EXPECT_EQ(count(), before);
    EXPECT_EQ(dbVerify(nullptr), 0);
}

TEST_F(FullDatabase, ARowCanBeExchangedForTwo)
{
    TmTxn txn(HERE);
    for (std::uint32_t group = 1; group <= 20; group++) {
        ASSERT_EQ(rows.remove(txn, {group, 0}), tbOk);
        ASSERT_EQ(rows.insert(txn, {group, 1, std::string(250, 'i')}), tbOk);
        ASSERT_EQ(rows.insert(txn, {group, 2, "entry"}), tbOk);
    }
    EXPECT_EQ(txn.end(), tmOk);
    EXPECT_EQ(dbVerify(nullptr), 0);
}

TEST_F(FullDatabase, TheRoomOfDeletedRowsIsFreeAfterTheCommit)
{
    const std::uint32_t taken = dbGetUsage().pagesInUse;
    {
        TmTxn txn(HERE);
        removeEach(txn, 1);
        TmTxn other(HERE);
        // The group is higher than any stored one, so the key cannot exist already and room is the
        // one reason to refuse it.
        EXPECT_EQ(rows.insert(other, {last + 1, 0, "x"}), tbNoDbSpace); // the rollback may need the room
        ASSERT_EQ(txn.end(), tmOk);
    }
    EXPECT_LT(dbGetUsage().pagesInUse, taken / 20);
    EXPECT_EQ(dbVerify(nullptr), 0);
    fill();
    EXPECT_EQ(dbVerify(nullptr), 0);
}

TEST_F(FullDatabase, ARollbackSucceedsWhileOthersFillEveryGap)
{
    std::atomic<bool> isOver{false};
    std::atomic<int> inserted{0}, refused{0}, failures{0};
    const auto insertRows = [&](std::uint32_t thread) {
        std::mt19937 random(thread);
        std::vector<Row> own;
        while (!isOver) {
            TmTxn txn(HERE);
            // Below 200 own rows a round adds up to 20. From 200 on it first deletes them all and
            // then tries 150, so that gaps keep appearing and being filled.
            const std::size_t count = own.size() < 200 ? 20 : 150;
            if (count > 20)
                for (const Row& row : std::exchange(own, {})) failures += rows.remove(txn, row) != tbOk;
            for (std::size_t i = 0; i < count; i++) {
                const auto group = static_cast<std::uint32_t>(random() % last);
                // The last digit of the id is the thread number: thread 2 with a random 57 gives
                // 572. Threads thus cannot meet each other's keys or the rows with id 0, and
                // tbExists can only come from a thread's own earlier row.
                const auto id = static_cast<std::uint32_t>(thread + 10 * (random() % 100'000));
                const TbRc rc = rows.insert(txn, {group, id, "gap"});
                if (rc == tbOk) own.push_back({group, id});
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
    for (const std::uint32_t step : {40, 1, 3}) {
        TmTxn txn(HERE);
        {
            const DbSavePoint savePoint(*dbParticipate(txn));
            removeEach(txn, step);
            // The target is fixed once, at the start of the loop. The others must make 2000 more
            // attempts while the rows are deleted, and then the rollback has to succeed among
            // their new rows.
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
    // Without a refusal the database would not have been full, and the test would have shown
    // nothing.
    EXPECT_GT(refused, 0);
    EXPECT_EQ(dbVerify(nullptr), 0);
}

// ---- A database that is reduced ------------------------------------------------------------------------------------

namespace
{
// A transaction deletes half of the rows of each leaf, another one fills the gaps, and the database is reduced.
struct ReducedDatabase : testing::Test {
    static constexpr std::uint32_t rowCount = 8000; // 4 in a leaf
    TestEngine engine{{1, 4, 65, 13}};

    ReducedDatabase()
    {
        TmTxn txn(HERE);
        EXPECT_EQ(tbCreate(txn, rows.name, rows.counts), tbOk);
        insertEach(txn, 0, 1);
        EXPECT_EQ(txn.end(), tmOk);
    }
    // The middle two of four: of groups 4 to 7, 5 and 6 go while 4 and 7 stay.
    static bool isDeleted(std::uint32_t group) { return group % 4 == 1 || group % 4 == 2; }
    static void insertEach(TmTxnDesc* txn, std::uint32_t id, bool all)
    {
        for (std::uint32_t group = 0; group < rowCount; group++) {
            if (!all && !isDeleted(group)) continue;
            ASSERT_EQ(rows.insert(txn, {group, id, std::string(900, 'r')}), tbOk);
        }
    }
    static void deleteAndFill(TmTxnDesc* txn)
    {
        for (std::uint32_t group = 0; group < rowCount; group++) {
            if (!isDeleted(group)) continue;
            ASSERT_EQ(rows.remove(txn, {group, 0}), tbOk);
        }
        // Commits while the caller's transaction is still open. Its 4000 rows take the gaps, so a
        // rollback has to put back 4000 texts of 900 characters, 3.6 million in all, next to them.
        TmTxn other(HERE);
        insertEach(other, 1, false);
        ASSERT_EQ(other.end(), tmOk);
    }
    static void reduce()
    {
        while (const std::uint32_t pages = dbGetUsage().reduciblePages) ASSERT_EQ(dbReduce(pages / 256), dbOk);
        ASSERT_EQ(dbReduce(4), dbCannotReduce);
    }
    // Returns an open transaction. The database keeps no pages for its rollback.
    static TmTxn& reduceTooFar()
    {
        // Allocated and not deleted, because a destructor would roll it back when the function
        // returns.
        TmTxn& txn = *new TmTxn(HERE);
        deleteAndFill(txn);
        // Has to come before reduce(), which would otherwise leave the reserved pages in place.
        dbReturnReserved(*dbParticipate(txn));
        reduce();
        return txn;
    }
    static void expectAllRows()
    {
        TmTxn txn(HERE);
        std::uint32_t found[2] = {};
        TbRc rc;
        for (const Row& row : rows.scan(txn, rc)) found[row.id]++;
        EXPECT_EQ(rc, tbOk);
        EXPECT_EQ(found[0], rowCount);
        EXPECT_EQ(found[1], rowCount / 2);
        EXPECT_EQ(dbVerify(nullptr), 0);
    }
};
} // namespace

TEST_F(ReducedDatabase, KeepsWhatARollbackNeeds)
{
    {
        TmTxn txn(HERE);
        deleteAndFill(txn);
        reduce();
    }
    expectAllRows();
    // reduce() had gone on until nothing was reducible. What it left for the rollback can be given
    // up now.
    EXPECT_GT(dbGetUsage().reduciblePages, 0u);
}

TEST_F(ReducedDatabase, KeepsWhatAStartNeeds)
{
    testing::internal::CaptureStderr();
    runAndKill(engine, [] {
        TmTxn& txn = *new TmTxn(HERE);
        deleteAndFill(txn);
        reduce();
        // The open transaction does not commit, so the log is written up to its head here.
        // Otherwise the kill could lose its last records.
        logForce(logGetHeadLsn() - 1);
    });
    const std::string told = testing::internal::GetCapturedStderr();
    EXPECT_EQ(told.find("KVQ0374W"), told.npos) << "it had to be made larger again";
    expectAllRows();
}

TEST_F(ReducedDatabase, TakesSpaceOfItsVolumesWhenAStartNeedsIt)
{
    runAndKill(engine, [] { reduceTooFar(); });
    expectAllRows();
}

TEST_F(ReducedDatabase, TellsHowMuchIsNeededWhenItsVolumesAreFull)
{
    testing::internal::CaptureStderr();
    killAfter(engine, [] {
        TmTxn& txn = reduceTooFar();
        for (const char* const volume : {"/db1", "/db2", "/db3"}) {
            ProcessNumber process;
            ASSERT_EQ(lvmDelVol(folderCurrent() + volume, process), lvmOk);
            while (lvmGetVolumeLV(folderCurrent() + volume) != lvNone) pkDelayThread(1);
        }
        txn.abort();
    });
    EXPECT_NE(startEngine(), 0);
    const std::string told = testing::internal::GetCapturedStderr();
    for (const char* const message : {"KVQ0376E", "KVQ0375E"}) EXPECT_NE(told.find(message), told.npos) << told;

    // The engine cannot start yet, so only the volumes are started to add one. They are ended
    // again because engine.start() starts them itself.
    ASSERT_EQ(startVolumes({}), 0);
    ASSERT_EQ(lvmAddVol(lvDb, engine.makeVolume("more", 25)), lvmOk);
    lvmHalt();
    lvmEnd();
    engine.start();
    expectAllRows();
}
