// The start modes DUMPDB, UNLOADDB and LOADDB.
#include "start/dumpdb.h"

#include <map>
#include <set>

#include "db/buf.h"
#include "db/bv.h"
#include "db/db.h"
#include "db/db_private.h"
#include "db/ic.h"
#include "db/tb.h"
#include "messages/log.h"
#include "platform/file.h"
#include "platform/filefaults.h"
#include "platform/pointcontrol.h"
#include "start/engine.h"
#include "support/startmodes.h"

namespace
{
// rowCount has no common factor with 7919, which lets insert reach each number once, and is a
// multiple of the 1000 rows that fill passes per call.
constexpr std::uint32_t rowCount = 12'000, blocks = 100'000;

using Rows = std::map<std::string, std::string>; // all columns as text, by the key
// A snapshot to compare before and after a dump and load. rows and pages have the same keys, so a
// test can pick a page to damage and then tell which rows went with it.
struct Content {
    Rows rows;
    std::map<std::string, std::uint32_t> pages; // the page of each row
    std::uint32_t pagesInUse = 0, installId = 0;
    std::uint32_t bitPage = 0; // the second page of the bit vector
    std::uint32_t root = 0;    // root page of Test.Shared
};

std::string textOf(const TbColValue& column)
{
    // The type is part of the text, so values of different types differ even where number and text
    // agree.
    return std::to_string(static_cast<int>(column.type())) + ":" + std::to_string(column.number()) +
           std::string(column.text()) + "|";
}

void read(const char* name, Content& content)
{
    TmTxn txn(HERE);
    TbHandle* table;
    ASSERT_EQ(tbOpen(txn, name, table), tbOk);
    ASSERT_EQ(tbSearchBounds(*table, {}), tbOk);
    TbRow row;
    TbRc rc;
    while ((rc = tbFetchNext(*table, row)) == tbOk) {
        // The table name leads the key, which keeps the rows of both tables apart in one map and
        // lets tests select a table by prefix.
        std::string key = name, all;
        for (std::size_t i = 0; i < row.size(); i++) {
            all += textOf(row[i]);
            if (static_cast<int>(i) < table->counts().keyColumns) key += textOf(row[i]);
        }
        content.rows[key] = all;
        content.pages[key] = table->page();
    }
    // Any other code means that the scan broke off early and the snapshot is incomplete.
    EXPECT_EQ(rc, tbNotFound);
}

void create()
{
    TmTxn txn(HERE);
    BvHandle* vector;
    ASSERT_EQ(tbCreate(txn, "Test.Kinds", {8, 2, 0}), tbOk);
    ASSERT_EQ(tbCreate(txn, "Test.Shared", {3, 2, 1}), tbOk);
    ASSERT_EQ(bvCreate(txn, "Test.Bits", blocks), bvOk);
    ASSERT_EQ(bvOpen(txn, "Test.Bits", vector), bvOk);
    EXPECT_EQ(bvSetBits(*vector, {10, 5}), bvOk);
    // A range is first bit and count, so this sets 40,000 to 59,999. All of them lie on the second
    // page of the vector, which covers 32,128 to 64,255.
    EXPECT_EQ(bvSetBits(*vector, {40'000, 20'000}), bvOk);
    ASSERT_EQ(txn.end(), tmOk);
}

void insert(std::uint32_t first, std::uint32_t count)
{
    const std::string text(1955, 't'); // makes some rows as long as a table takes them
    TmTxn txn(HERE);
    TbHandle *kinds, *shared;
    ASSERT_EQ(tbOpen(txn, "Test.Kinds", kinds), tbOk);
    ASSERT_EQ(tbOpen(txn, "Test.Shared", shared), tbOk);
    for (std::uint32_t i = first; i < first + count; i++) {
        // Spreads the inserts over the whole key range: i = 1 gives 7919, i = 2 gives 3838. Over
        // all 12,000 values of i no number repeats.
        const std::uint32_t number = i * 7919 % rowCount;
        const std::string name = "row " + std::to_string(number);
        const Date date{124, 2, 29, 23, 59, static_cast<std::uint8_t>(i % 60)};
        const auto small = static_cast<std::uint8_t>(i);
        const auto middle = static_cast<std::uint16_t>(i);
        // Each 600th row gets all 1955 characters, the others 600 - i % 600: 599 for i = 1, down
        // to 1 for i = 599.
        const std::string_view part = std::string_view(text).substr(i % 600 ? 1355 + i % 600 : 0);
        const TbColValue row[] = {number, name, small, middle, std::uint64_t{i} << 33, nullptr, date, part};
        // The first key column has just the values 0 to 11, each shared by 1000 rows.
        const TbColValue other[] = {number / 1000, number, name};
        ASSERT_EQ(tbInsert(*kinds, row), tbOk);
        ASSERT_EQ(tbInsert(*shared, other), tbOk);
    }
    ASSERT_EQ(txn.end(), tmOk);
}

void fill()
{
    create();
    for (std::uint32_t first = 0; first < rowCount; first += 1000) insert(first, 1000);
}

// Updates each hundredth row, 120 in all, and commits. The factor makes calls distinguishable: row
// 200 gets 400 with factor 2 and 600 with 3.
void change(std::uint64_t factor = 1) // on many pages
{
    TmTxn txn(HERE);
    TbHandle* kinds;
    ASSERT_EQ(tbOpen(txn, "Test.Kinds", kinds), tbOk);
    for (std::uint32_t number = 0; number < rowCount; number += 100) {
        const std::string name = "row " + std::to_string(number);
        const TbColValue key[] = {number, name};
        ASSERT_EQ(tbUpdate(*kinds, key, 4, number * factor), tbOk);
    }
    ASSERT_EQ(txn.end(), tmOk);
}

Content readAll()
{
    Content content;
    read("Test.Kinds", content);
    read("Test.Shared", content);
    content.pagesInUse = dbGetUsage().pagesInUse;
    content.installId = dbGetInstallId();
    content.root = dbFindObject("Test.Shared")->home;
    // Bytes 40 to 43 of the vector's home page hold the number of its second page.
    content.bitPage = le32(dbCopyPage(dbFindObject("Test.Bits")->home).get() + 40);
    return content;
}

// A failed call gives false as well, so a negative check means something only beside a positive
// one on the same vector.
bool areSet(BvRange range)
{
    TmTxn txn(HERE);
    BvHandle* vector;
    bool allSet = false;
    return bvOpen(txn, "Test.Bits", vector) == bvOk && bvTestBits(*vector, range, allSet) == bvOk && allSet;
}

// Each test starts from a halted server with one full backup, the node ANN, two filled tables, a
// bit vector and the snapshot before. The tests damage or change the database, dump it, load the
// dump and compare readAll with before, less the rows that had to be lost.
class DumpDb : public StartModes
{
protected:
    DumpDb()
    {
        addNode("ANN");
        // The backup needs the running server, while the work with inDatabase follows after the
        // halt.
        backUp();
        server.halt();
        EXPECT_EQ(inDatabase(fill), 0);
        EXPECT_EQ(inDatabase([] { EXPECT_EQ(icSetLogMode(LogMode::rollForward), icOk); }), 0);
        EXPECT_EQ(inDatabase([this] { before = readAll(); }), 0);
        EXPECT_EQ(before.rows.size(), 2 * rowCount);
    }
    void backUp()
    {
        // Drops earlier messages, so that says cannot be satisfied by a previous backup.
        server.forget();
        run("BACKUP DB DEVCLASS=FILES TYPE=FULL");
        EXPECT_TRUE(server.says(IC_FULL_BACKUP_COMPLETE));
    }
    // The inner function returns 0 whatever work finds, so another result comes from
    // workInDatabase itself. Tests call it with empty work to see whether the database starts at
    // all.
    int inDatabase(const std::function<void()>& work) const
    {
        return server.workInDatabase([&] {
            work();
            return 0;
        });
    }
    std::vector<std::string> dumped() const
    {
        std::vector<std::string> names;
        EXPECT_EQ(folderList(volumes, names), 0);
        std::erase_if(names, [](const std::string& name) { return !name.ends_with(".DMP"); });
        return names;
    }
    // Passes the dump files in the order of dumped, as in VOLUMENAMES=A.DMP,B.DMP. With end and
    // pass the load is cut off at that point, and start then gives -1.
    int load(const char* end = nullptr, unsigned pass = 1)
    {
        std::string all;
        for (const std::string& name : dumped()) all += (all.empty() ? "VOLUMENAMES=" : ",") + name;
        return start(runLoadDb, {"LOADDB", "DEVCLASS=FILES", all}, end, pass);
    }
    // Page 2 is hit at byte (256 + 2) * 4096 + 2000 = 1,058,768. The page number is widened first,
    // as the product can exceed 32 bits.
    void spoilPage(std::uint32_t page) const { spoil(inHome("db"), (256 + std::uint64_t{page}) * 4096 + 2000); }

    Content before;
};
} // namespace

TEST_F(DumpDb, SavesAllOfADamagedDatabaseButItsBadPages)
{
    // A set, because spoiling a page a second time would repair it.
    std::set<std::uint32_t> lost;
    std::size_t place = 0;
    // Takes the rows at places 100, 6100, 12,100 and 18,100 of 24,000, two from each table.
    for (const auto& [key, page] : before.pages)
        if (place++ % 6000 == 100) lost.insert(page);
    ASSERT_EQ(lost.size(), 4u);
    lost.insert(before.bitPage);
    for (const std::uint32_t page : lost) spoilPage(page);
    spoilPage(2); // the directory, so that the database cannot start
    EXPECT_NE(inDatabase([] {}), 0);
    // The dump returns 1 because of the bad pages, yet what it wrote must be loadable.
    EXPECT_EQ(start(runDumpDb, {"DUMPDB", "DEVCLASS=FILES"}), 1);
    EXPECT_TRUE(says("KVQ4002E DUMPDB ended with error -15")) << told;
    for (const std::uint32_t page : lost)
        EXPECT_TRUE(says("damaged database page " + std::to_string(page) + " is skipped")) << told;

    formatAnew();
    // A load cut off at pass 300 leaves a database that does not start; the same load run again
    // from the beginning must succeed.
    EXPECT_EQ(load("load.record", 300), -1) << told;
    EXPECT_NE(inDatabase([] {}), 0) << "half of it";
    EXPECT_EQ(load(), 0) << told;
    EXPECT_TRUE(says("KVQ4405W") && !says("KVQ4035W")) << told;

    Content after;
    EXPECT_EQ(inDatabase([&] {
                  after = readAll();
                  // Bits 10 to 14 are on the intact first page, and 64,256 is the first bit of the
                  // third. The second page was spoiled, so all its 32,128 bits must come back set,
                  // not just the 20,000 that were.
                  EXPECT_TRUE(areSet({10, 5}) && !areSet({15, 1}) && !areSet({64'256, 1}));
                  EXPECT_TRUE(areSet({32'128, 32'128})) << "blocks of which nothing is known are not free";
              }),
              0);
    // Nothing has changed the tables since the snapshot, so its page numbers still tell which rows
    // were on the lost pages.
    std::erase_if(before.rows, [&](const auto& row) { return lost.contains(before.pages[row.first]); });
    EXPECT_TRUE(after.rows == before.rows) << after.rows.size() << " rows of " << before.rows.size();
    EXPECT_EQ(after.installId, before.installId) << "volumes of disk pools know it by that";
    server.start();
    EXPECT_TRUE(has("ANN"));
}

TEST_F(DumpDb, SavesWhatHadCommittedBeforeAKillAndNothingElse)
{
    // Gives the database a second volume, which is later taken away before the last dump.
    ASSERT_EQ(start(runExtend, {"EXTEND", "DB", "db2=5", "4"}), 0) << told;
    EXPECT_EQ(inDatabase([] { change(2); }), 0);
    EXPECT_EQ(inDatabase([this] { before = readAll(); }), 0);
    const auto work = [](StartRequest& request) {
        return workInDatabase(request, [] {
            // Committed, but the change(2) below commits the values of the snapshot again. A dump
            // that misses those last log records would show 600 instead of 400 in row 200.
            change(3);
            TmTxn txn(HERE);
            TbHandle* kinds;
            if (tbOpen(txn, "Test.Kinds", kinds) != tbOk) return 1;
            // Rows 50, 150 and so on are not among those that change touches, so change(2) can
            // commit while this transaction is open.
            for (std::uint32_t number = 50; number < rowCount; number += 100) {
                const std::string name = "row " + std::to_string(number);
                const TbColValue gone[] = {number, name}, added[] = {number, "new", {}, {}, {}, {}, {}, {}};
                if (tbDelete(*kinds, gone) != tbOk || tbInsert(*kinds, added) != tbOk) return 1;
            }
            // Brings the uncommitted deletes and inserts to disk, so the dump has to undo them.
            bufFullFlush();
            change(2);
            // Ends the process without destructors: the open transaction is neither committed nor
            // rolled back, as after a kill.
            _exit(7);
        });
    };
    ASSERT_EQ(start(work, {"WORK"}), 7) << told;
    // The key goes on with the name column, so only its beginning is known here; lower_bound finds
    // row 5000 by that.
    const std::uint32_t lost = before.pages.lower_bound("Test.Kinds" + textOf(std::uint32_t{5000}))->second;
    lose({"dbpgshdw.bdt"}); // the page shadow can hold a copy of the page
    spoilPage(lost);
    spoilPage(2); // the directory, so that the database cannot start
    EXPECT_NE(inDatabase([] {}), 0);
    // Writes to the matching file fail for lack of space from pass 9 on. The dump must warn with
    // KVQ4014W and still reach its end, with the same error -15 as the bad pages alone cause.
    fileFail({.operation = FileOperation::write, .name = "(deleted)", .error = ENOSPC, .pass = 9, .lasts = true});
    EXPECT_EQ(start(runDumpDb, {"DUMPDB", "VOLUMENAMES=old"}), 1);
    EXPECT_TRUE(says("KVQ4014W") && says("KVQ4002E DUMPDB ended with error -15")) << told;
    filesForgetFaults();
    EXPECT_EQ(start(runDumpDb, {"DUMPDB", "VOLUMENAMES=damaged"}), 1);
    EXPECT_TRUE(!says("KVQ4014W") && says("KVQ4002E DUMPDB ended with error -15")) << told;
    // Without this volume the dump must still yield the same rows as the one named damaged, which
    // the loop below checks.
    lose({"db2"});
    EXPECT_EQ(start(runDumpDb, {"DUMPDB", "VOLUMENAMES=missing"}), 1);
    EXPECT_TRUE(!says("KVQ4014W") && says("KVQ4002E DUMPDB ended with error -15")) << told;
    std::erase_if(before.rows, [&](const auto& row) { return before.pages[row.first] == lost; });
    for (const std::string dump : {"damaged", "missing"}) {
        formatAnew();
        EXPECT_EQ(start(runLoadDb, {"LOADDB", "VOLUMENAMES=" + dump}), 0) << told;
        Content after;
        EXPECT_EQ(inDatabase([&] { after = readAll(); }), 0);
        EXPECT_TRUE(after.rows == before.rows) << dump << after.rows.size() << " rows of " << before.rows.size();
    }
}

TEST_F(DumpDb, UnloadedAndLoadedItIsCompact)
{
    spoilPage(before.root);
    EXPECT_EQ(start(runUnloadDb, {"UNLOADDB", "DEVCLASS=FILES"}), 1);
    EXPECT_TRUE(says("KVQ4002E UNLOADDB ended with error -15") && says("KVQ4034W 1 bad pages")) << told;
    // Otherwise dumped would hand the files of this failed run to load together with those of the
    // next.
    for (const std::string& name : dumped()) EXPECT_EQ(fileRemove(volumes + "/" + name), 0);
    spoilPage(before.root); // the second call repairs the page

    ASSERT_EQ(start(runUnloadDb, {"UNLOADDB", "DEVCLASS=FILES"}), 0) << told;
    // The database still has its old content, and a load into it is refused.
    EXPECT_EQ(load(), 1);
    EXPECT_TRUE(says("KVQ4020E")) << told;
    formatAnew("db=5");
    const std::vector<std::string> names = dumped();
    ASSERT_GE(names.size(), 2u);
    // Damages the second dump volume. The load must name that volume, and the same call further
    // down makes it whole again.
    spoil(volumes + "/" + names[1], 300'000);
    EXPECT_EQ(load(), 1);
    EXPECT_TRUE(says("KVQ1366E Volume " + volumes + "/" + names[1])) << told;
    spoil(volumes + "/" + names[1], 300'000);
    EXPECT_EQ(load(), 1);
    EXPECT_TRUE(says("KVQ4019E")) << told;
    // The database of db=5 is too small for the content. It can be extended although the failed
    // load left it unable to start.
    EXPECT_EQ(start(runExtend, {"EXTEND", "DB", "db2=17", "16"}), 0) << told;
    EXPECT_NE(inDatabase([] {}), 0) << "half of it";
    EXPECT_EQ(load(), 0) << told;
    EXPECT_TRUE(says("KVQ4404I")) << told;
    Content after;
    EXPECT_EQ(inDatabase([&] { after = readAll(); }), 0);
    EXPECT_TRUE(after.rows == before.rows) << after.rows.size() << " rows of " << before.rows.size();
    // The rows came in scattered order, the load packs them closer: from 1000 pages fewer than 800
    // must remain. Multiplying first matters, as 8 / 10 alone is 0.
    EXPECT_LT(after.pagesInUse, before.pagesInUse * 8 / 10);
    server.start();
    EXPECT_EQ(icGetLogMode(), LogMode::rollForward);
    backUp();
    // The constructor's backup was the first series, so the count must survive unloading and
    // loading.
    EXPECT_EQ(icReadHeader().series, 2u) << "no number comes twice";
}

TEST_F(DumpDb, OneTableGoesThroughAFile)
{
    ASSERT_EQ(start(runDumpDb, {"DUMPDB", "TABLE=Test.Kinds", "VOLUMENAMES=kinds"}), 0) << told;
    // The count may be printed with or without a separator.
    EXPECT_TRUE(says("KVQ4036I 12,000") || says("KVQ4036I 12000")) << told;
    // db is the database's own volume, so overwriting it would destroy the data being dumped.
    EXPECT_EQ(start(runDumpDb, {"DUMPDB", "TABLE=Test.Kinds", "VOLUMENAMES=db"}), 1) << "it never overwrites anything";
    EXPECT_EQ(start(runDumpDb, {"DUMPDB", "TABLE=Test.Kind", "VOLUMENAMES=none"}), 1);
    EXPECT_TRUE(says("KVQ4008E") && !fileExists(inHome("none"))) << told;
    EXPECT_EQ(inDatabase([] {
                  TmTxn txn(HERE);
                  TbHandle* table;
                  TbRow row;
                  EXPECT_EQ(tbOpen(txn, "Test.Kinds", table), tbOk);
                  EXPECT_EQ(tbSearchBounds(*table, {}), tbOk);
                  // Removes the first 500 rows by their two key columns, so the comparison at the
                  // end shows that the load brings them back.
                  for (int i = 0; i < 500 && tbFetchNext(*table, row) == tbOk; i++)
                      EXPECT_EQ(tbDelete(*table, TbColumns(row).first(2)), tbOk);
                  EXPECT_EQ(txn.end(), tmOk);
              }),
              0);
    EXPECT_EQ(start(runLoadDb, {"LOADDB", "TABLE=Test.Shared", "VOLUMENAMES=kinds"}), 1);
    EXPECT_TRUE(says("KVQ4008E")) << told;
    spoil(inHome("kinds"), 300'000);
    EXPECT_EQ(start(runLoadDb, {"LOADDB", "TABLE=Test.Kinds", "VOLUMENAMES=kinds"}), 1);
    EXPECT_TRUE(says("KVQ1366E Volume kinds")) << told;
    spoil(inHome("kinds"), 300'000);
    EXPECT_EQ(start(runLoadDb, {"LOADDB", "TABLE=Test.Kinds", "VOLUMENAMES=kinds"}, "load.record", 300), -1) << told;
    // Even a half loaded single table keeps the whole database from starting. Only the same load,
    // with the same TABLE, may complete it.
    EXPECT_NE(inDatabase([] {}), 0) << "half of it";
    EXPECT_EQ(start(runLoadDb, {"LOADDB", "VOLUMENAMES=kinds"}), 1) << "that is another load";
    EXPECT_EQ(start(runLoadDb, {"LOADDB", "TABLE=Test.Kinds", "VOLUMENAMES=kinds"}), 0) << told;
    Content after;
    EXPECT_EQ(inDatabase([&] { after = readAll(); }), 0);
    // Only the dumped table is compared; Test.Shared was not part of this dump.
    const auto isKind = [](const auto& row) { return row.first.starts_with("Test.Kinds"); };
    std::erase_if(after.rows, [&](const auto& row) { return !isKind(row); });
    std::erase_if(before.rows, [&](const auto& row) { return !isKind(row); });
    EXPECT_TRUE(after.rows == before.rows) << after.rows.size() << " rows of " << before.rows.size();
    server.start();
    EXPECT_TRUE(has("ANN"));
}

TEST_F(DumpDb, AWorkingServerIsDumped)
{
    server.start();
    // Set before the dump starts, so it cannot run past the point. Awaiting it ensures that BOB
    // and the changed rows come while the dump is under way.
    pointHold("dump.pages");
    run("XDUMP DB DEVCLASS=FILES");
    EXPECT_TRUE(pointAwait("dump.pages"));
    addNode("BOB"); // changes during the dump are not in it
    change();
    bufFullFlush();
    // Releases the held dump, which could not report its end otherwise.
    pointsForget();
    EXPECT_TRUE(server.says(DL_DUMP_ENDED_PROC));
    server.halt();
    formatAnew();
    EXPECT_EQ(load(), 0) << told;
    EXPECT_TRUE(says("KVQ4404I")) << told;
    Content after;
    EXPECT_EQ(inDatabase([&] { after = readAll(); }), 0);
    // before dates from the constructor, so equality shows that the values set by change stayed
    // out.
    EXPECT_TRUE(after.rows == before.rows) << after.rows.size() << " rows of " << before.rows.size();
    server.start();
    EXPECT_TRUE(has("ANN") && !has("BOB"));
}
