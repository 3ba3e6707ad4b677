// Empty pages of b-trees are freed, and a dropped table leaves no page behind.
#include <gtest/gtest.h>

#include "db/db.h"
#include "db/db_private.h"
#include "db/table.h"
#include "db/tbtree.h"
#include "log/log.h"
#include "platform/pointcontrol.h"
#include "support/engine.h"

namespace
{
struct Row {
    std::uint32_t group = 0, id = 0;
    std::string text{};
};
const Table<Row> rows{"Test.Rows", 2, {&Row::group, &Row::id, &Row::text}};
const Table<Row> others{"Test.Others", 2, {&Row::group, &Row::id, &Row::text}};
// The constructor commits few rows for each test; many is for the transactions that get undone, so
// that their pages would show clearly in the page count.
constexpr std::uint32_t few = 1000, many = 10'000;

struct Leaves : testing::Test {
    TestEngine engine{{1, 1, 65, 65}};
    // Static because static helpers and the captureless work of runAndKill() read it; the
    // constructor sets it anew for each test.
    static inline std::uint32_t before = 0; // pages in use

    Leaves()
    {
        TmTxn txn(HERE);
        create(txn, rows);
        insert(txn, rows, 1, few);
        // EXPECT, not ASSERT: a fatal assertion returns from its function, which a constructor
        // does not allow.
        EXPECT_EQ(txn.end(), tmOk);
        before = taken();
    }
    // This body runs before the engine member is destroyed, so the engine comes down without armed
    // points.
    ~Leaves() override { pointsForget(); }

    static void create(TmTxnDesc* txn, const Table<Row>& table)
    {
        EXPECT_EQ(tbCreate(txn, table.name, table.counts), tbOk);
    }
    static void insert(TmTxnDesc* txn, const Table<Row>& table, std::uint32_t group, std::uint32_t count)
    {
        for (std::uint32_t id = 0; id < count; id++)
            ASSERT_EQ(table.insert(txn, {group, id, std::string(100, 'x')}), tbOk);
    }
    // Counts only group 1, so the row {0, 0} of changeSomething() does not show. The code in rc is
    // complete only after the loop.
    static std::uint32_t scan(TmTxnDesc* txn)
    {
        std::uint32_t found = 0;
        TbRc rc;
        for (const Row& row : rows.scan(txn, rc)) found += row.group == 1;
        EXPECT_EQ(rc, tbOk);
        return found;
    }
    static std::uint32_t taken() { return dbGetUsage().pagesInUse; }
    // A transaction that is still open when the process ends.
    static TmTxn& openTxn() { return *new TmTxn(HERE); }
    static void forceLog() { logForce(logGetHeadLsn() - 1); }

    // Deletes all rows while the log has no room for freeing their pages.
    static void removeAll()
    {
        // Arms one failure for each pass from 1 to 1000, as many as there are rows to delete.
        for (unsigned pass = 1; pass <= few; pass++) pointFail("db.log.spare", 1, pass);
        TmTxn txn(HERE);
        for (std::uint32_t id = 0; id < few; id++) ASSERT_EQ(rows.remove(txn, {1, id}), tbOk);
        ASSERT_EQ(txn.end(), tmOk);
        EXPECT_EQ(taken(), before);
    }
    static void changeSomething()
    {
        TmTxn txn(HERE);
        ASSERT_EQ(rows.insert(txn, {0, 0, ""}), tbOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
};
} // namespace

TEST_F(Leaves, OfUnfinishedTransactionsAreFreeAfterTheStart)
{
    runAndKill(engine, [] {
        TmTxn& txn = openTxn();
        insert(txn, rows, 2, many);
        create(txn, others);
        insert(txn, others, 1, many);
        // The records must be in the log before the kill, or the next start would have nothing to
        // undo.
        forceLog();
    });
    EXPECT_EQ(taken(), before);
    EXPECT_EQ(dbVerify(nullptr), 0);
    TmTxn txn(HERE);
    // Group 2 is not counted here; that its rows are gone shows in the page count above.
    EXPECT_EQ(scan(txn), few);
}

TEST_F(Leaves, AreFreeWhenTheLogHasRoomAgain)
{
    removeAll();
    pointsForget();
    changeSomething();
    EXPECT_LT(taken(), before / 2);
    EXPECT_EQ(dbVerify(nullptr), 0);
}

TEST_F(Leaves, LeftEmptyByAHaltAreFreedByTheNextScan)
{
    removeAll();
    pointsForget();
    // The points are forgotten already, so nothing but the emptied pages is carried over into the
    // new start.
    engine.halt();
    engine.start();
    EXPECT_GT(taken(), before / 2);
    {
        TmTxn txn(HERE);
        EXPECT_EQ(scan(txn), 0u);
    }
    changeSomething();
    EXPECT_LT(taken(), before / 2);
    EXPECT_EQ(dbVerify(nullptr), 0);
}

TEST_F(Leaves, GoWithTheirTableAndComeBackWithIt)
{
    removeAll();
    {
        // This transaction is left without end(), so the drop is undone at the closing brace and
        // the pages must be back.
        TmTxn txn(HERE);
        ASSERT_EQ(tbDrop(txn, rows.name), tbOk);
    }
    EXPECT_EQ(taken(), before);
    EXPECT_EQ(dbVerify(nullptr), 0);
    TmTxn txn(HERE);
    ASSERT_EQ(tbDrop(txn, rows.name), tbOk);
    ASSERT_EQ(txn.end(), tmOk);
    EXPECT_LT(taken(), before / 2);
    EXPECT_EQ(dbVerify(nullptr), 0);
}

TEST_F(Leaves, OfATableWhoseCreationIsUndoneAreFreedWithoutMerging)
{
    {
        TmTxn txn(HERE);
        create(txn, others);
        insert(txn, others, 1, many);
        // Armed only after the inserts, so that the failures meet the undo at the closing brace,
        // with one pass for each row.
        for (unsigned pass = 1; pass <= many; pass++) pointFail("db.log.spare", 1, pass);
    }
    EXPECT_EQ(taken(), before);
    EXPECT_EQ(dbVerify(nullptr), 0);
}
