// Crashes at rare and unfavourable moments: the next start finds all committed changes and no others.
#include <gtest/gtest.h>

#include "db/bv.h"
#include "db/db.h"
#include "db/db_private.h"
#include "db/table.h"
#include "db/tbtree.h"
#include "kernel/pkthread.h"
#include "log/log.h"
#include "platform/pointcontrol.h"
#include "support/engine.h"

namespace
{
struct Row {
    std::uint32_t number = 0;
    std::string name{}, text{};
};
const Table<Row> rows{"Test.Rows", 2, {&Row::number, &Row::name, &Row::text}};
const Table<Row> others{"Test.Others", 2, {&Row::number, &Row::name, &Row::text}};

struct DatabaseRecovery : testing::Test {
    TestEngine engine{{1, 1, 33, 25}};

    DatabaseRecovery()
    {
        TmTxn txn(HERE);
        for (const TableBase* const table : {&rows, &others})
            EXPECT_EQ(tbCreate(txn, table->name, table->counts), tbOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    ~DatabaseRecovery() override { pointsForget(); }

    // Inserts a row. Two rows fill a leaf, and few leaves fill a node. Row 0 is small.
    static TbRc insert(TmTxnDesc* txn, std::uint32_t number, const Table<Row>& table = rows)
    {
        return table.insert(txn, {number, std::string(number ? 900 : 0, 'n'), std::string(number ? 900 : 0, 't')});
    }
    static void insertCommitted(std::uint32_t from, std::uint32_t to, const Table<Row>& table = rows)
    {
        TmTxn txn(HERE);
        for (std::uint32_t number = from; number < to; number++) ASSERT_EQ(insert(txn, number, table), tbOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    static void expectRows(std::uint32_t from, std::uint32_t to)
    {
        TmTxn txn(HERE);
        TbRc rc;
        for (const Row& row : rows.scan(txn, rc)) EXPECT_EQ(row.number, from++);
        EXPECT_EQ(rc, tbOk);
        EXPECT_EQ(from, to);
        EXPECT_EQ(dbVerify(nullptr), 0);
    }
    static int levels(const Table<Row>& table) { return tbVerifyTree(nullptr, *dbFindObject(table.name)).levels; }

    // Begins an insert on another thread. Its transaction never ends.
    static void insertUpTo(const char* point, std::uint32_t number)
    {
        pointHold(point);
        ThreadIndex thread;
        if (pkCreateThread(
                "insert", [=] { return insert(*new TmTxn(HERE), number); }, &thread) != 0)
            _exit(1);
        if (!pointAwait(point)) _exit(2);
    }
    static void forceLog() { logForce(logGetHeadLsn() - 1); }
};
} // namespace

// A row is inserted while the root above it is being split.
TEST_F(DatabaseRecovery, PutsTreesRightBeforeItLooksForRows)
{
    std::uint32_t count = 1;
    for (; levels(others) < 3; count++) insertCommitted(count, count + 1, others);
    runAndKill(engine, [=] {
        insertCommitted(1, count - 1);
        insertUpTo("tb.insert", 0);
        insertUpTo("tb.growRoot", count - 1);
        (void)pointAwait("tb.inserted", 1, 0);
        pointRelease("tb.insert");
        if (!pointAwait("tb.inserted")) _exit(3);
        forceLog();
    });
    expectRows(1, count - 1);
}

// For one page the last checkpoint names a place in the log that has been freed.
TEST_F(DatabaseRecovery, BeginsWhereTheLogDoes)
{
    runAndKill(engine, [] {
        insertUpTo("buf.beginChange", 1);
        const std::vector<std::byte> unused(60'000, std::byte{recEndCkpt});
        for (int i = 0; i < 40; i++) logWriteRecord(logDb, unused); // the log is freed in megabytes
        bufFullFlush();
        dbCheckpointAndWait();
        (void)pointAwait("tb.inserted", 1, 0);
        pointRelease("buf.beginChange");
        if (!pointAwait("tb.inserted")) _exit(3);
        dbCheckpointAndWait();
    });
    expectRows(0, 0);
}

// The database was reduced and extended again. The log has records of an old space map where a new one is now.
TEST_F(DatabaseRecovery, DoesNotMistakeNewPagesForThoseThatWereGivenBack)
{
    runAndKill(engine, [] {
        {
            TmTxn txn(HERE);
            ASSERT_EQ(bvCreate(txn, "Test.Bits", 60'000'000), bvOk); // needs more pages than a map has
            bufFullFlush();
            dbCheckpointAndWait();
        }
        const std::uint32_t megabytes = dbGetUsage().reduciblePages / 256;
        if (dbReduce(megabytes) != dbOk || dbExtend(megabytes) != dbOk) _exit(1);
        insertCommitted(0, 10);
    });
    expectRows(0, 10);
}

TEST_F(DatabaseRecovery, AfterARefusedExtensionFindsTheOldSize)
{
    for (const std::uint32_t megabytes : {25u, 16'777'213u, 16'777'216u, ~0u})
        EXPECT_EQ(dbExtend(megabytes), dbNoVolumeSpace) << megabytes;
    runAndKill(engine, [] {});
    EXPECT_EQ(lvmGetAllocatedPages(lvDb), 24 * 256u);
}
