// Transactions that a restart rolls back, also when the restart itself is interrupted.
#include <gtest/gtest.h>

#include <csignal>
#include <map>
#include <random>
#include <unistd.h>

#include "db/db_private.h"
#include "db/tb.h"
#include "db/tbtree.h"
#include "log/log.h"
#include "platform/pointcontrol.h"
#include "support/engine.h"

namespace
{
using Rows = std::map<std::pair<std::uint32_t, std::uint32_t>, std::string>;

// `rows` mirrors what the tables should hold. EXPECT_EXIT runs its statement in a child process,
// so changes made there to `rows` are lost with the child, and the parent keeps the committed
// state as its expectation.
struct Undo : testing::Test {
    static constexpr std::uint32_t parts = 3, keys = 700;
    // In Test.Parts, all rows of a leaf belong to the same part.
    static constexpr const char* names[] = {"Test.Rows", "Test.Parts"};

    Undo()
    {
        TmTxn txn(HERE);
        for (int i = 0; i < 2; i++) EXPECT_EQ(tbCreate(txn, names[i], {3, 2, i}), tbOk);
        EXPECT_EQ(txn.end(), tmOk);
    }

    // Changes rows at random. Each of two owners has every second key.
    void change(TmTxnDesc* txn, std::uint32_t owner, int changes)
    {
        TbHandle* tables[2];
        for (int i = 0; i < 2; i++) ASSERT_EQ(tbOpen(txn, names[i], tables[i]), tbOk);
        for (int i = 0; i < changes; i++) {
            // Keys are 0 to 1398 for owner 0 and 1 to 1399 for owner 1. Two open transactions in
            // one thread thus avoid each other's rows; waiting for a row lock there would never
            // end.
            const auto number = static_cast<std::uint32_t>(random() % 2),
                       part = static_cast<std::uint32_t>(random() % parts),
                       key = static_cast<std::uint32_t>(random() % keys * 2 + owner);
            const std::string text(random() % 150, static_cast<char>('a' + random() % 26));
            const TbColValue row[] = {part, key, text};
            Rows& there = rows[number];
            const bool exists = there.contains({part, key});
            if (exists && random() % 2) {
                ASSERT_EQ(tbDelete(*tables[number], {row, 2}), tbOk);
                there.erase({part, key});
                continue;
            }
            ASSERT_EQ(exists ? tbUpdate(*tables[number], {row, 2}, 2, row[2]) : tbInsert(*tables[number], row), tbOk);
            there[{part, key}] = text;
        }
    }
    [[noreturn]] void changeAndEnd(int changes)
    {
        engine.start();
        // Both transactions stay open and take turns, so their log records are mixed. With 6000
        // changes, a turn makes 300 and each transaction 3000.
        TmTxn first(HERE), second(HERE);
        for (int i = 0; i < 10; i++) {
            change(first, 0, changes / 20);
            change(second, 1, changes / 20);
        }
        // Brings the log to disk up to its last record. Without this the kill could lose changes,
        // and the restart would have less to roll back.
        logForce(logGetHeadLsn() - 1);
        // SIGKILL runs no destructors, so neither transaction is aborted here and the engine is
        // not halted.
        kill(getpid(), SIGKILL);
        for (;;) pause();
    }
    void expectRows()
    {
        for (int i = 0; i < 2; i++) {
            TmTxn txn(HERE);
            TbHandle* table;
            ASSERT_EQ(tbOpen(txn, names[i], table), tbOk);
            ASSERT_EQ(tbSearchBounds(*table, {}), tbOk);
            Rows found;
            for (TbRow row; tbFetchNext(*table, row) == tbOk;)
                found[{row[0].number(), row[1].number()}] = row[2].text();
            EXPECT_EQ(found, rows[i]);
        }
        EXPECT_EQ(dbVerify(nullptr), 0);
    }

    TestEngine engine{{1, 1, 33, 33}};
    std::mt19937 random{1};
    Rows rows[2];
};
} // namespace

TEST_F(Undo, GoesOnWhereverItIsCutOff)
{
    {
        TmTxn txn(HERE);
        for (const std::uint32_t owner : {0, 1}) change(txn, owner, 2000);
        ASSERT_EQ(txn.end(), tmOk);
    }
    // The child processes start the engine on the same files, so the parent must have let go of
    // them.
    engine.halt();
    EXPECT_EXIT(changeAndEnd(6000), testing::KilledBySignal(SIGKILL), "");
    const auto restart = [&](unsigned leaves) {
        // Sets the point for the passes 400, 800 and so on up to 39600 (1980 * 20).
        for (unsigned pass = 20; pass < 2000; pass += 20) pointFail("db.undo.full", 1, pass * 20);
        pointEnd("db.undo.leaf", leaves);
        engine.start();
        // Reached only if the restart completes before it is cut off. The exit code then fails the
        // expectation of SIGKILL.
        std::_Exit(0);
    };
    // Each child continues from the files that the one before left behind, so a rollback is cut
    // off several times before the parent finishes it.
    for (const unsigned leaves : {1, 5, 200, 30, 100, 400})
        EXPECT_EXIT(restart(leaves), testing::KilledBySignal(SIGKILL), "");
    engine.start();
    expectRows();
}
