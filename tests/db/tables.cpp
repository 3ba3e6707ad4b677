// Tables as components use them, on the whole engine.
#include "db/table.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>

#include "db/db.h"
#include "db/db_private.h"
#include "db/dbshow.h"
#include "db/tblimits.h"
#include "db/tbtree.h"
#include "kernel/pkthread.h"
#include "support/engine.h"
#include "support/server.h"
#include "support/store.h"

namespace
{
enum class Kind : std::uint8_t { backup = 1, archive = 2 };
// The defaults let a test name just the key, as in {7, 1}, and have fetch fill in the rest.
struct Filespace {
    std::uint32_t node = 0, id = 0;
    std::string name{};
    Kind kind = Kind::backup;
    std::optional<Date> lastBackup{};
    std::uint64_t bytes = 0;
    // Of lastBackup only the presence is compared, so two rows with different dates can be equal.
    bool operator==(const Filespace& other) const
    {
        return node == other.node && id == other.id && name == other.name && kind == other.kind &&
               bytes == other.bytes && lastBackup.has_value() == other.lastBackup.has_value();
    }
};
// The order of the members is the order of the columns, and the first two are the key. The nullptr
// keeps the place of column 4, which no field holds, so bytes is column 6; tests that use column
// numbers depend on this.
const Table<Filespace> filespaces{"Test.Filespaces",
                                  2,
                                  {&Filespace::node, &Filespace::id, &Filespace::name, &Filespace::kind, nullptr,
                                   &Filespace::lastBackup, &Filespace::bytes},
                                  1};

// Commits on its own, so the table outlives whatever the transactions of the test do later. It
// must run before a test uses filespaces.
void create(const TableBase& table)
{
    TmTxn txn(HERE);
    ASSERT_EQ(tbCreate(txn, table.name, table.counts), tbOk);
    ASSERT_EQ(txn.end(), tmOk);
}

// Scans by the first key column alone, so the ids come in ascending order. The scan reports its
// outcome through rc, which is valid only after the loop.
std::vector<std::uint32_t> idsOf(TmTxnDesc* txn, std::uint32_t node)
{
    std::vector<std::uint32_t> ids;
    TbRc rc;
    for (const Filespace& found : filespaces.scan(txn, rc, node)) ids.push_back(found.id);
    EXPECT_EQ(rc, tbOk);
    return ids;
}
} // namespace

// ---- Rows, locally and through a storage agent ---------------------------------------------------------------------

struct Rows : StoreTest {
    Rows() { create(filespaces); }
    // By now the transactions of the test body have left their scopes, so the check sees the table
    // without open changes.
    ~Rows() override { expectSound(); }
};
INSTANTIATE_TEST_SUITE_P(Stores, Rows, allStores, storeName);

// Being a type of its own, it can run with answeringStores instead of allStores, and still gets
// the table and the final check from Rows.
struct Refusals : Rows {
};
INSTANTIATE_TEST_SUITE_P(Stores, Refusals, answeringStores, storeName);

TEST_P(Rows, TypedRowsComeBackAsTheyWentIn)
{
    // The size needs more than 32 bits, so a column cut to 32 bits would show.
    const Filespace first{7, 1, "/home", Kind::archive, localDate(), 5'000'000'000};
    {
        TmTxn txn(HERE);
        ASSERT_EQ(filespaces.insert(txn, first), tbOk);
        for (std::uint32_t id = 2; id <= 300; id++) ASSERT_EQ(filespaces.insert(txn, {7, id, "x"}), tbOk);
        // A row right behind those of node 7, where a scan of node 7 has to stop.
        ASSERT_EQ(filespaces.insert(txn, {8, 1, "other"}), tbOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    // What is read below was committed before the restart, not left over in the first transaction.
    restart();

    TmTxn txn(HERE);
    Filespace found{7, 1};
    ASSERT_EQ(filespaces.fetch(txn, found), tbOk);
    EXPECT_EQ(found, first);
    found = {7, 301};
    EXPECT_EQ(filespaces.fetch(txn, found), tbNotFound);
    EXPECT_EQ(idsOf(txn, 7).size(), 300u);
    EXPECT_EQ(idsOf(txn, 8), std::vector<std::uint32_t>{1});

    Filespace changed{7, 2, "renamed", Kind::archive, localDate(), 9};
    // Just the named fields are written. The 9 in bytes is not among them, so the row keeps its 0.
    ASSERT_EQ(filespaces.update(txn, changed, &Filespace::name, &Filespace::lastBackup), tbOk);
    found = {7, 2};
    ASSERT_EQ(filespaces.fetch(txn, found), tbOk);
    EXPECT_EQ(found.name, "renamed");
    EXPECT_TRUE(found.lastBackup);
    EXPECT_EQ(found.bytes, 0u);
    ASSERT_EQ(filespaces.remove(txn, changed), tbOk);
    EXPECT_EQ(filespaces.fetch(txn, changed), tbNotFound);
    // Takes back both the update and the removal, so the next transaction finds the name x again.
    txn.abort();

    TmTxn after(HERE);
    found = {7, 2};
    ASSERT_EQ(filespaces.fetch(after, found), tbOk);
    EXPECT_EQ(found.name, "x");
}

TEST_P(Rows, CanBeDeletedWhileTheirTableIsScanned)
{
    TmTxn txn(HERE);
    // Ids are spread over five nodes, and names of 0 to 99 characters give rows of many lengths.
    for (std::uint32_t id = 0; id < 2000; id++)
        ASSERT_EQ(filespaces.insert(txn, {id % 5, id, std::string(id % 100, 'n')}), tbOk);
    TbRc rc;
    std::size_t rows = 0;
    for (const Filespace& found : filespaces.scan(txn, rc)) {
        // Removes the very row on which the scan stands. The scan must still find its way to the
        // next one, which the count of 2000 proves.
        if (found.id % 3 != 0) {
            ASSERT_EQ(filespaces.remove(txn, found), tbOk);
        }
        rows++;
    }
    EXPECT_EQ(rc, tbOk);
    EXPECT_EQ(rows, 2000u);
    rows = 0;
    for (const Filespace& found : filespaces.scanBackwards(txn, rc)) {
        EXPECT_EQ(found.id % 3, 0u);
        rows++;
    }
    // The multiples of 3 from 0 to 1998 are 667.
    EXPECT_EQ(rows, 667u);
}

TEST(OlderTables, GetTheColumnsThatHaveComeSince)
{
    const TestEngine engine;
    TmTxn txn(HERE);
    TbHandle* table;
    // Made by hand with the first three columns only, where the declaration has seven.
    ASSERT_EQ(tbCreate(txn, filespaces.name, {3, 2, 1}), tbOk);
    ASSERT_EQ(tbOpen(txn, filespaces.name, table), tbOk);
    ASSERT_EQ(tbInsert(*table, std::vector<TbColValue>{7u, 1u, "old"}), tbOk);
    // The table exists already, so this has to add the missing columns to it while the old row
    // stays as it is.
    ASSERT_EQ(tbCreateDeclared(txn), tbOk);
    ASSERT_EQ(filespaces.insert(txn, {.node = 7, .id = 2, .name = "new", .bytes = 9}), tbOk);
    TbRc rc;
    std::string found;
    for (const Filespace& one : filespaces.scan(txn, rc)) found += one.name + std::to_string(one.bytes) + " ";
    // The old row has no value for bytes and reads as 0.
    EXPECT_EQ(found, "old0 new9 ");
}

TEST_P(Refusals, HaveTheirCodes)
{
    TmTxn txn(HERE);
    TbHandle* table;
    EXPECT_EQ(tbOpen(txn, "No.Such.Table", table), tbNoTable);
    EXPECT_EQ(tbOpen(txn, std::string(30, 'x'), table), tbNameTooLong);
    // The name alone is below 2000 characters, but the row is too long together with its other
    // columns.
    EXPECT_EQ(filespaces.insert(txn, {1, 1, std::string(1990, 'x')}), tbRowTooLong);
    ASSERT_EQ(filespaces.insert(txn, {1, 1, "a"}), tbOk);
    EXPECT_EQ(filespaces.insert(txn, {1, 1, "b"}), tbExists);
    EXPECT_EQ(filespaces.update(txn, {1, 2, "b"}, &Filespace::name), tbNotFound);
    // The id is part of the key, and key columns cannot be updated.
    EXPECT_EQ(filespaces.update(txn, {1, 1, "b"}, &Filespace::id), tbBadColumns);
    EXPECT_EQ(filespaces.remove(txn, {1, 1}), tbOk);
    EXPECT_EQ(filespaces.remove(txn, {1, 1}), tbNotFound);

    // Shortens the name by one character at a time until the row is accepted, which leaves the
    // longest row that fits while bytes is 0.
    Filespace full{1, 3, std::string(1990, 'x')};
    while (filespaces.insert(txn, full) == tbRowTooLong) full.name.pop_back();
    full.name = "short";
    // The largest number may need more room than the 0 it replaces. It is named before the shorter
    // name, so an update that measured the row after each column could refuse it.
    full.bytes = UINT64_MAX;
    EXPECT_EQ(filespaces.update(txn, full, &Filespace::bytes, &Filespace::name), tbOk) << "the whole row fits";
    Filespace found{1, 3};
    EXPECT_EQ(filespaces.fetch(txn, found), tbOk);
    EXPECT_EQ(found, full);
    // The refusals above have not spoiled the transaction; it can still commit.
    EXPECT_EQ(txn.end(), tmOk);
}

TEST_P(Rows, AreFoundByPartsOfTheirKeysAndBetweenBounds)
{
    TmTxn txn(HERE);
    for (std::uint32_t id = 10; id <= 50; id += 10) ASSERT_EQ(filespaces.insert(txn, {1, id, "x"}), tbOk);
    ASSERT_EQ(filespaces.insert(txn, {3, 1, "y"}), tbOk);
    TbHandle* table;
    ASSERT_EQ(tbOpen(txn, filespaces.name, table), tbOk);
    EXPECT_EQ(table->counts().columns, 7);
    TbRow row;
    // The first key lies between the rows 20 and 30. The second gives only one of the two key
    // columns, for a node that has no rows.
    const TbColValue key[] = {std::uint32_t{1}, std::uint32_t{25}}, other[] = {std::uint32_t{2}},
                     last[] = {std::uint32_t{1}, std::uint32_t{40}};
    ASSERT_EQ(table->fetch(TbHandle::Match::floor, key, row), tbOk);
    EXPECT_EQ(row[1].number(), 20u);
    ASSERT_EQ(table->fetch(TbHandle::Match::ceiling, key, row), tbOk);
    EXPECT_EQ(row[1].number(), 30u);
    // No row has node 2, so the next higher one is that of node 3.
    ASSERT_EQ(table->fetch(TbHandle::Match::ceiling, other, row), tbOk);
    EXPECT_EQ(row[2].text(), "y");
    // Unlike ceiling, this takes only a row that begins with the given part of the key.
    EXPECT_EQ(tbAbbrev(*table, other, row), tbNotFound);

    // From 25 up to but not including 40, only the row 30 is left.
    ASSERT_EQ(tbSearchBounds(*table, {.low = key, .high = last, .highExclusive = true}), tbOk);
    ASSERT_EQ(tbFetchNext(*table, row), tbOk);
    EXPECT_EQ(row[1].number(), 30u);
    EXPECT_EQ(tbFetchNext(*table, row), tbNotFound);
    // The scan has run past its end, so one step back gives the last row within the bounds again.
    ASSERT_EQ(tbFetchPrev(*table, row), tbOk);
    EXPECT_EQ(row[1].number(), 30u);

    // Deleting needs the exact key; no neighbour is taken for 25.
    ASSERT_EQ(tbDelete(*table, key, &row), tbNotFound);
    ASSERT_EQ(tbDelete(*table, last, &row), tbOk);
    EXPECT_EQ(row[2].text(), "x");
}

// A scan goes on from the last row that it gave.
TEST_P(Rows, AreScannedBothWaysWhileTheyComeAndGo)
{
    constexpr std::uint32_t low = 20, high = 180, most = 200;
    // A fixed seed makes each run take the same steps, so a step number in a failure can be found
    // again.
    std::mt19937 random(1);
    std::set<std::uint32_t> model;
    TmTxn txn(HERE);
    TbHandle* table;
    ASSERT_EQ(tbOpen(txn, filespaces.name, table), tbOk);
    const TbColValue first[] = {std::uint32_t{1}, low}, last[] = {std::uint32_t{1}, high};
    ASSERT_EQ(tbSearchBounds(*table, {.low = first, .high = last}), tbOk);
    TbRow row;
    std::uint32_t place = low - 1; // the last id that the scan gave, or one outside the bounds
    bool forward = true;
    for (int step = 0; step < 4000; step++) {
        const std::uint32_t id = random() % most;
        // The first 200 steps only fill the table; later about one step in 20 changes it. Ids
        // below 20 and above 180 change too and must stay unseen.
        if (step < 200 || random() % 20 == 0) {
            // An id that is present is removed, one that is absent is inserted, in the set and the
            // table alike.
            const bool isNew = model.insert(id).second;
            if (!isNew) model.erase(id);
            ASSERT_EQ(isNew ? filespaces.insert(txn, {1, id, "x"}) : filespaces.remove(txn, {1, id}), tbOk);
            continue;
        }
        // Forwards this is the first id above place, backwards the first one not below it, from
        // which the next line steps back. With ids 30 and 50 and place 50, going backwards finds
        // 50 here and then 30. The row at place itself may have been removed meanwhile.
        auto expected = model.lower_bound(forward ? place + 1 : place);
        const bool exists =
            forward ? expected != model.end() && *expected <= high : expected != model.begin() && *--expected >= low;
        ASSERT_EQ(forward ? tbFetchNext(*table, row) : tbFetchPrev(*table, row), exists ? tbOk : tbNotFound) << step;
        ASSERT_TRUE(!exists || row[1].number() == *expected) << step;
        // After the end, place lies just outside the bounds, so that turning round gives the
        // outermost row within them.
        place = exists ? *expected : forward ? high + 1 : low - 1;
        // Turns seldom after a row but often at an end, so the scan covers long stretches and also
        // repeats calls beyond the end.
        if (random() % (exists ? 100 : 3) == 0) forward = !forward;
    }
}

TEST_P(Rows, WithinTheLimitsOfAScanAreAllFound)
{
    constexpr std::uint32_t count = 1200;
    TmTxn txn(HERE);
    // Since 7 and 1000 have no common factor, ids 0 to 999 give each value of bytes once, and the
    // last 200 ids repeat those of 0 to 199.
    for (std::uint32_t id = 0; id < count; id++)
        ASSERT_EQ(filespaces.insert(txn, {id % 3, id, std::string(id % 100, 'n'), {}, {}, id * 7 % 1000}), tbOk);
    TbHandle* table;
    ASSERT_EQ(tbOpen(txn, filespaces.name, table), tbOk);
    const std::string name(42, 'n');
    // Expected are 4 ids; the 12 ids 42, 142 up to 1142 for the name; 10 values from 990 on plus
    // the repeated 994 of id 142; and 9 values up to 8 plus the repeated 0, 7, 1 and 8.
    const std::pair<TbLimits, std::size_t> cases[] = {
        {{1, 500u, 503u}, 4}, {{2, name, name}, 12}, {{6, std::uint64_t{990}}, 11}, {{6, {}, std::uint64_t{8}}, 13}};
    for (const auto& [limits, expected] : cases)
        for (const bool backwards : {false, true}) {
            ASSERT_EQ(tbSearchBounds(*table, {}), tbOk);
            // Limits are set on a scan that has its bounds already. They allow it to pass over
            // rows but do not oblige it to, so the loop sorts out the others itself.
            tbSetScanLimits(*table, {&limits, 1});
            std::set<std::uint64_t> wanted;
            std::size_t others = 0;
            TbRow row;
            while (!(backwards ? tbFetchPrev(*table, row) : tbFetchNext(*table, row))) {
                const TbColValue& value = row[static_cast<std::size_t>(limits.column)];
                const bool isWanted = value.type() == TbColType::text
                                          ? value.text() == name
                                          : value.number() >= limits.low.number() &&
                                                (limits.high.isNull() || value.number() <= limits.high.number());
                // Ids are unique, so a failing insert means that the scan gave a row twice.
                if (isWanted)
                    EXPECT_TRUE(wanted.insert(row[1].number()).second);
                else
                    others++;
            }
            EXPECT_EQ(wanted.size(), expected);
            // Locally less than a fifth of the rows, 240, may come without being wanted, which
            // shows that the limits save work. Through an agent nothing is demanded.
            EXPECT_TRUE(agent || others < count / 5) << others;
        }
}

// ---- Rows of the local database ------------------------------------------------------------------------------------

TEST(Tables, AScanFindsEachRowThatStaysWhileOthersChangeItsLeaves)
{
    constexpr std::uint32_t count = 3000; // the row of every third id stays
    const TestEngine engine;
    create(filespaces);
    {
        TmTxn txn(HERE);
        for (std::uint32_t id = 0; id < count; id += 3) ASSERT_EQ(filespaces.insert(txn, {1, id, "stays"}), tbOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    std::atomic<bool> isDone{false};
    std::atomic<int> failures{0};
    std::vector<ThreadIndex> threads(2);
    for (std::uint32_t number = 0; number < threads.size(); number++) {
        const auto change = [&, number] {
            std::mt19937 random(number);
            while (!isDone) {
                TmTxn txn(HERE);
                for (int i = 0; i < 100; i++) {
                    // Thread 0 gets ids with remainder 1, thread 1 those with remainder 2. For
                    // example 5 * 3 + 1 + 1 is 17, with remainder 2. So the threads never touch
                    // each other's rows or those that stay.
                    const auto id = static_cast<std::uint32_t>(random() % (count / 3) * 3 + number + 1);
                    // Changing lengths make the leaves fill and empty in uneven steps under the
                    // scans.
                    const Filespace row{1, id, std::string(random() % 300, 'x')};
                    // Without asking first, a row is inserted, or removed if it was there.
                    if (filespaces.insert(txn, row) == tbExists) failures += filespaces.remove(txn, row) != tbOk;
                }
                failures += txn.end() != tmOk;
            }
            return 0;
        };
        ASSERT_EQ(pkCreateThread("change", change, &threads[number]), 0);
    }
    for (int pass = 0; pass < 100; pass++) {
        TmTxn txn(HERE);
        TbRc rc;
        std::uint32_t next = 0;
        for (const Filespace& row : filespaces.scan(txn, rc)) {
            if (row.id % 3 != 0) continue;
            // Compares with the id that is due and sets the next one, so a row that is missed or
            // comes twice fails here.
            EXPECT_EQ(row.id, std::exchange(next, row.id + 3));
        }
        EXPECT_EQ(next, count);
        // Starts from 3000, which the pass forwards has left in next, and counts down to 0.
        for (const Filespace& row : filespaces.scanBackwards(txn, rc)) {
            if (row.id % 3 != 0) continue;
            EXPECT_EQ(row.id, next -= 3);
        }
        EXPECT_EQ(next, 0u);
    }
    isDone = true;
    // The threads use the locals of this test, so they must end before it returns; only then is
    // the count of failures final.
    for (const ThreadIndex thread : threads) pkJoinThread(thread);
    EXPECT_EQ(failures, 0);
}

TEST(Tables, RowsThatAscendAtSeveralPlacesOfAGroupFillTheLeaves)
{
    TestEngine engine({1, 1, 33, 33});
    create(filespaces);
    {
        TmTxn txn(HERE);
        // Each client ascends in its own range, client 3 from 30'000 on, so seven of the eight
        // places lie in the middle of the group and not at its end.
        for (std::uint32_t i = 0; i < 1000; i++)
            for (std::uint32_t client = 0; client < 8; client++)
                ASSERT_EQ(filespaces.insert(txn, {1, client * 10'000 + i, std::string(80, 'f')}), tbOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    const TbTreeFigures figures = tbVerifyTree(nullptr, *dbFindObject(filespaces.name));
    EXPECT_EQ(figures.faults, 0);
    EXPECT_EQ(figures.rows, 8000u);
    // Leaves that were split in halves would stay about half full, because rows that ascend do not
    // return to the lower half.
    EXPECT_GT(figures.leafFill.mean, 0.9);
}

TEST(Tables, RefusalsOfTablesHaveTheirCodes)
{
    TestEngine engine;
    create(filespaces);
    TmTxn txn(HERE);
    TbHandle* table;
    EXPECT_EQ(tbCreate(txn, filespaces.name, filespaces.counts), tbTableExists);
    // No columns at all, 51 columns, more key columns than columns, and counts whose last two
    // exceed the first together.
    for (const TbHandle::Counts& bad : {TbHandle::Counts{0, 0, 0}, {51, 1, 0}, {3, 4, 0}, {3, 2, 2}})
        EXPECT_EQ(tbCreate(txn, "Bad", bad), tbBadColumns);
    ASSERT_EQ(filespaces.insert(txn, {1, 1, "a"}), tbOk);
    EXPECT_EQ(tbDrop(txn, filespaces.name), tbNotEmpty);
    EXPECT_EQ(filespaces.remove(txn, {1, 1}), tbOk);
    EXPECT_EQ(tbDrop(txn, filespaces.name), tbOk);
    EXPECT_EQ(tbDrop(txn, filespaces.name), tbNoTable);
    // The drop is taken back with the rest, so the table can be opened again below.
    txn.abort();

    TmTxn after(HERE);
    EXPECT_EQ(tbOpen(after, filespaces.name, table), tbOk);
    after.abort();
    EXPECT_EQ(dbVerify(nullptr), 0);
}

TEST(Tables, TellWhatHasFailed)
{
    const TestEngine engine;
    // A result carries its code, the message of the operation that failed and the name of the
    // table; all three are compared.
    const auto expect = [](TbRc rc, TbCode code, Message<Here, Int, Text> failure) {
        EXPECT_EQ(rc, code);
        EXPECT_EQ(rc.failure.number, failure.number);
        EXPECT_STREQ(rc.table, filespaces.name);
    };
    Filespace row{1, 1};
    {
        // This transaction must be over before the table is created, which happens in a
        // transaction of its own.
        TmTxn txn(HERE);
        expect(filespaces.fetch(txn, row), tbNoTable, DIAG_TB_FETCH);
        expect(filespaces.insert(txn, row), tbNoTable, DIAG_TB_INSERT);
    }
    create(filespaces);
    TmTxn txn(HERE);
    ASSERT_EQ(filespaces.insert(txn, row), tbOk);
    expect(filespaces.insert(txn, row), tbExists, DIAG_TB_INSERT);
    row.id = 2;
    expect(filespaces.update(txn, row, &Filespace::name), tbNotFound, DIAG_TB_UPDATE);
    expect(filespaces.remove(txn, row), tbNotFound, DIAG_TB_DELETE);
}

// A reader without a lock always finds the row, old or new.
TEST(Tables, ARowIsThereWhileItsUpdateIsTakenBack)
{
    TestEngine engine;
    create(filespaces);
    const std::string name(1000, 'f');
    std::uint32_t last = 0;
    // Ids count up from 0, so the first call makes the row that is read and updated, and the later
    // ones put their rows behind it.
    const auto insertNext = [&](TmTxnDesc* txn, const std::string& text) {
        ASSERT_EQ(filespaces.insert(txn, {1, last++, text}), tbOk);
    };
    {
        TmTxn txn(HERE);
        insertNext(txn, name);
        ASSERT_EQ(txn.end(), tmOk);
    }
    std::atomic<bool> isOver{false};
    std::atomic<int> reads{0}, misses{0};
    ThreadIndex reader;
    const auto read = [&] {
        while (!isOver) {
            TmTxn txn(HERE);
            Filespace row{1, 0};
            misses += filespaces.fetch(txn, row) != tbOk;
            reads++;
        }
        return 0;
    };
    ASSERT_EQ(pkCreateThread("read", read, &reader), 0);
    // Goes on until there are enough rounds and enough reads, so a slow start of the reader cannot
    // make the test pass without reads.
    while (last < 500 || reads < 500) {
        // The update shortens the row, and the other transaction can fill the room this frees and
        // commit. As txn is never ended, it is rolled back at the end of the round and needs the
        // room for 1000 characters again.
        TmTxn txn(HERE), other(HERE);
        ASSERT_EQ(filespaces.update(txn, {1, 0, "short"}, &Filespace::name), tbOk);
        insertNext(other, std::string(90, 'g'));
        ASSERT_EQ(other.end(), tmOk);
    }
    isOver = true;
    pkJoinThread(reader);
    EXPECT_EQ(misses, 0) << "of " << reads;
    TmTxn txn(HERE);
    Filespace row{1, 0};
    ASSERT_EQ(filespaces.fetch(txn, row), tbOk);
    // The long name is back after the last rollback.
    EXPECT_EQ(row.name, name);
    txn.abort();
    EXPECT_EQ(dbVerify(nullptr), 0);
}

// The rollback to the save point undoes only the second insert.
TEST(Tables, ARowThatWasDeletedBeforeASavePointStaysDeleted)
{
    TestEngine engine;
    create(filespaces);
    TmTxn txn(HERE);
    ASSERT_EQ(filespaces.insert(txn, {1, 1, "first"}), tbOk);
    ASSERT_EQ(filespaces.remove(txn, {1, 1}), tbOk);
    {
        // Leaving this block rolls back to the save point. The delete came before it and must stay
        // in force, so neither the second row nor the first may appear.
        const DbSavePoint savePoint(*dbParticipate(txn));
        ASSERT_EQ(filespaces.insert(txn, {1, 1, "second"}), tbOk);
    }
    Filespace row{1, 1};
    EXPECT_EQ(filespaces.fetch(txn, row), tbNotFound);
}

TEST(Tables, ATemporaryTableIsSorted)
{
    TestEngine engine;
    // Measured before the tables exist, to be compared when both handles are gone.
    const std::uint64_t before = dbGetSpace().usedTemp;
    {
        std::unique_ptr<TbHandle> table, clone;
        ASSERT_EQ(tbCreateTempTable({3, 2, 0}, table), tbOk);
        std::mt19937 random(1);
        std::map<std::pair<std::uint32_t, std::string>, std::uint32_t> model;
        // 20'000 draws from 300'000 possible keys give some duplicates. The table refuses them
        // with tbExists, and the map keeps its first value too.
        for (int i = 0; i < 20'000; i++) {
            const std::uint32_t number = random() % 300;
            // Numbers as text sort by character, so 10 comes before 9, in the map as in the table.
            const std::string text = std::to_string(random() % 1000);
            const TbColValue row[] = {number, text, static_cast<std::uint32_t>(i)};
            const bool isNew = model.emplace(std::pair(number, text), i).second;
            ASSERT_EQ(tbInsert(*table, row), isNew ? tbOk : tbExists);
        }
        // The rows are written through one handle and read through the other.
        ASSERT_EQ(tbOpenTempClone(*table, clone), tbOk);
        ASSERT_EQ(tbSearchBounds(*clone, {}), tbOk);
        TbRow row;
        for (const auto& [key, value] : model) {
            ASSERT_EQ(tbFetchNext(*clone, row), tbOk);
            ASSERT_EQ(row[0].number(), key.first);
            ASSERT_EQ(row[1].text(), key.second);
            ASSERT_EQ(row[2].number(), value);
        }
        EXPECT_EQ(tbFetchNext(*clone, row), tbNotFound);
        EXPECT_GT(dbGetSpace().usedTemp, before);
    }
    // The block has destroyed both handles, and with them the space in use must be given back.
    EXPECT_EQ(dbGetSpace().usedTemp, before);
}

// ---- Full -----------------------------------------------------------------------------------------------------------

static TbRc fill(TmTxnDesc* txn, std::uint32_t node, std::uint32_t& id)
{
    // Ends only with a refusal. The id is then that of the refused row, so a caller that starts
    // from 0 has the number of rows inserted.
    for (;; id++)
        if (const TbRc rc = filespaces.insert(txn, {node, id, std::string(900, 'f')})) return rc;
}

TEST(Full, ADatabaseThatIsFullRefusesRowsUntilItIsExtended)
{
    TestEngine engine({1, 1, 65, 9}); // 8 MB can be used
    create(filespaces);
    std::uint32_t id = 0;
    TbRc rc = tbOk;
    while (rc == tbOk) {
        TmTxn txn(HERE);
        // Commits in batches of 100, so that just the last batch is lost when space runs out. The
        // refused row is counted in id as well.
        for (int i = 0; i < 100 && rc == tbOk; i++, id++) rc = filespaces.insert(txn, {1, id, std::string(900, 'f')});
        if (rc == tbOk) {
            ASSERT_EQ(txn.end(), tmOk);
        }
    }
    EXPECT_EQ(rc, tbNoDbSpace);
    {
        TmTxn reader(HERE);
        // At most 100 attempts belong to the batch that was rolled back; the rows of all earlier
        // ones must be there.
        EXPECT_GE(idsOf(reader, 1).size(), id - 101);
    }
    // Extending needs free space in the volumes, and there is none until one is added.
    EXPECT_EQ(dbExtend(4), dbNoVolumeSpace);
    ASSERT_EQ(lvmAddVol(lvDb, engine.makeVolume("more", 13)), lvmOk);
    ASSERT_EQ(dbExtend(12), dbOk);
    TmTxn txn(HERE);
    EXPECT_EQ(filespaces.insert(txn, {2, 1, std::string(900, 'f')}), tbOk);
    EXPECT_EQ(txn.end(), tmOk);
    EXPECT_EQ(dbVerify(nullptr), 0);
}

TEST(Full, ALogThatIsFullRefusesRowsUntilItIsExtended)
{
    TestEngine engine({1, 1, 9, 65});
    create(filespaces);
    std::uint32_t id = 0;
    {
        // This row exists before the log is full, as the vital changes below update it.
        TmTxn txn(HERE);
        ASSERT_EQ(filespaces.insert(txn, {2, 0, "vital"}), tbOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    {
        TmTxn txn(HERE); // one transaction cannot be larger than the log
        EXPECT_EQ(fill(txn, 1, id), tbNoLogSpace);
        TmTxn reader(HERE);
        // The reader sees rows that are not committed yet, since the transaction that fills the
        // log is still open.
        EXPECT_EQ(idsOf(reader, 1).size(), id);
        int changes = 0; // vital changes succeed for a while, but leave room for checkpoints and rollbacks
        for (int failed = tbOk; failed == tbOk && changes < 5000; changes++) {
            // The mark lasts for one round and covers both the update and its commit.
            const DbVitalWork vital;
            TmTxn small(HERE);
            // The letter alternates, so each update really changes the row.
            failed = filespaces.update(small, {2, 0, std::string(900, changes % 2 ? 'a' : 'b')}, &Filespace::name);
            if (!failed) failed = small.end();
        }
        // More than 100 changes show that vital work has a reserve, and stopping before 5000 shows
        // that the reserve has an end.
        EXPECT_GT(changes, 100);
        EXPECT_LT(changes, 5000);
    }
    ProcessNumber process;
    ASSERT_EQ(lvmAddVol(lvLog, engine.makeVolume("more", 65)), lvmOk);
    // The log may be extended by a process of its own, so its end is awaited before the log is
    // filled again.
    ASSERT_EQ(logExtend(64, process, nullptr), logSizeOk);
    while (process && procIsActive(process)) pkDelayThread(5);
    TmTxn txn(HERE);
    // The first transaction has been rolled back, so its ids are free again. One transaction now
    // writes 1000 rows more than the log could take before.
    for (std::uint32_t i = 0; i < id + 1000; i++)
        ASSERT_EQ(filespaces.insert(txn, {1, i, std::string(900, 'f')}), tbOk);
    EXPECT_EQ(txn.end(), tmOk);
    EXPECT_EQ(dbVerify(nullptr), 0);
}

// First a checkpoint frees what it can of the log.
TEST(Full, WhoeverHoldsTheLogIsEndedWhenItMustBeEmptied)
{
    TestEngine engine({1, 1, 129, 65}); // so large that no checkpoint runs automatically
    create(filespaces);
    // Writes about 2.7 MB of names and commits them, so that these rows themselves do not hold the
    // log.
    const auto writeMegabytes = [](std::uint32_t node) {
        TmTxn txn(HERE);
        for (std::uint32_t id = 0; id < 3000; id++)
            ASSERT_EQ(filespaces.insert(txn, {node, id, std::string(900, 'f')}), tbOk);
        ASSERT_EQ(txn.end(), tmOk);
    };
    writeMegabytes(1);
    // Stays open with a change between the two large transactions, and so keeps the log from being
    // emptied beyond it.
    TmTxn txn(HERE);
    ASSERT_EQ(filespaces.insert(txn, {2, 1, "x"}), tbOk);
    writeMegabytes(3);
    EXPECT_FALSE(dbCancelLogPinning());
    // Asked again until the checkpoint is over and the holder itself has to be ended.
    EXPECT_TRUE(untilTrue([] { return dbCancelLogPinning(); }));
    EXPECT_TRUE(tmIsCondemned(txn));
}

// ---- Concurrent changes ---------------------------------------------------------------------------------------------

TEST_P(Rows, OfEightThreadsChangeAtOnceAndStayApart)
{
    const int rounds = agent ? 15 : 150; // an agent sends requests to its server in each round
    std::vector<ThreadIndex> threads(8);
    std::atomic<int> failures{0};
    // Each thread has its own node, so no other thread can make its operations fail, though all
    // work in the same table at once.
    for (std::uint32_t node = 0; node < threads.size(); node++) {
        const auto work = [&failures, node, rounds] {
            std::mt19937 random(node);
            // Holds what this thread has committed, as id and bytes.
            std::map<std::uint32_t, std::uint64_t> mine;
            for (int round = 0; round < rounds; round++) {
                TmTxn txn(HERE);
                // Changes go to a copy first, which replaces the model only when the commit has
                // been done.
                auto changed = mine;
                for (int i = 0; i < 40; i++) {
                    const std::uint32_t id = random() % 2000;
                    const Filespace row{node, id, std::string(random() % 120, 'x'), Kind::backup, {}, random()};
                    const bool exists = changed.contains(id), leaves = exists && random() % 2;
                    // The model decides which operation must succeed: an existing row is removed
                    // or updated by chance, a missing one is inserted.
                    const TbRc rc = leaves   ? filespaces.remove(txn, row)
                                    : exists ? filespaces.update(txn, row, &Filespace::bytes, &Filespace::name)
                                             : filespaces.insert(txn, row);
                    failures += rc != tbOk;
                    if (leaves)
                        changed.erase(id);
                    else
                        changed[id] = row.bytes;
                }
                // Leaves the round without end(), so the table goes back to the state that mine
                // still describes.
                if (random() % 4 == 0) continue; // aborts
                failures += txn.end() != tmOk;
                mine = std::move(changed);
            }
            TmTxn txn(HERE);
            std::map<std::uint32_t, std::uint64_t> found;
            TbRc rc;
            for (const Filespace& row : filespaces.scan(txn, rc, node)) found[row.id] = row.bytes;
            // A row lost, left over after an abort or holding an old value makes the two maps
            // differ.
            failures += rc != tbOk || found != mine;
            return 0;
        };
        ASSERT_EQ(pkCreateThread("work", work, &threads[node]), 0);
    }
    for (const ThreadIndex thread : threads) pkJoinThread(thread);
    EXPECT_EQ(failures, 0);
}
