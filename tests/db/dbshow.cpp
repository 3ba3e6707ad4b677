// The database's diagnostic displays, the estimate of a reorganisation, and scans that read ahead.
#include "db/dbshow.h"

#include "db/buf_private.h"
#include "db/bv.h"
#include "db/db.h"
#include "db/ic.h"
#include "db/tb.h"
#include "db/tbestimate.h"
#include "db/tbprefetch.h"
#include "kernel/options.h"
#include "kernel/pkthread.h"
#include "output/stream.h"
#include "platform/pointcontrol.h"
#include "support/engine.h"
#include "support/server.h"

namespace
{
constexpr const char* rows = "Test.Rows";

// A failed ASSERT in this and the next helpers leaves just the helper; the calling test goes on.
void create(const char* name, TbHandle::Counts counts)
{
    TmTxn txn(HERE);
    ASSERT_EQ(tbCreate(txn, name, counts), tbOk);
    ASSERT_EQ(txn.end(), tmOk);
}

// The row may have fewer values than the table has columns, as the entries of Activity.Log show.
void insert(TmTxnDesc* txn, const char* name, std::initializer_list<TbColValue> row)
{
    TbHandle* table;
    ASSERT_EQ(tbShare(txn, name, table), tbOk);
    ASSERT_EQ(tbInsert(*table, {row.begin(), row.size()}), tbOk);
}

void fill(int count)
{
    create(rows, {2, 1, 0});
    const std::string text(300, 'x');
    TmTxn txn(HERE);
    for (int i = 0; i < count; i++) {
        // Starting at ten million gives every key eight digits, so the order of the texts is that
        // of the numbers and all rows have the same size.
        const std::string key = std::to_string(10'000'000 + i);
        insert(txn, rows, {key, text});
    }
    ASSERT_EQ(txn.end(), tmOk);
}

// Keeps a table open for a scope. It must end before the engine is halted, hence the inner blocks
// in the tests that restart.
class OpenTable
{
public:
    explicit OpenTable(const char* name) : table(dbOpenObject({}, name)) {}
    ~OpenTable() { dbCloseObject(*table); }
    operator DbObjDesc&() const { return *table; }

private:
    const std::shared_ptr<DbObjDesc> table;
};

// Lists the leaves from left to right. An empty key at level 0 leads to the leftmost one, and the
// right siblings give the rest.
std::vector<PageAddr> leavesOf(DbObjDesc& table)
{
    std::vector<PageAddr> leaves;
    BufPage page = tbLatchNode(table, {}, 0);
    for (;;) {
        leaves.push_back(page.address());
        const PageAddr right = TbNode(page.data()).rightSib();
        if (right == dbNullPage) return leaves;
        // The right neighbour is latched before the assignment lets go of the current page, so the
        // chain cannot change between the two.
        page = bufLatchPage(right, BufMode::shared);
    }
}

// Runs a display against a stream of its own and returns its text, with a newline after each
// record. The command is completed before reading, so the loop meets a record of another kind at
// the end and stops.
std::string shown(const std::function<void(OutStreamDesc*)>& write)
{
    const OutStream out = outOpenStream("AMENG", catchNothing, StreamType::command);
    write(out.get());
    outCmdComplete(*out, 0);
    std::string text;
    for (StreamRecord record; outReadRecord(*out, record) == 0 && record.kind == RecordKind::text;)
        text += record.text + '\n';
    outCloseStream(out);
    return text;
}

testing::AssertionResult has(const std::string& text, const std::string& part)
{
    if (text.find(part) != text.npos) return testing::AssertionSuccess();
    return testing::AssertionFailure() << part << " is not in:\n" << text.substr(0, 2000);
}

// The text must have at least four characters, since four are copied without a check.
std::array<std::byte, 4> word(std::string_view text)
{
    std::array<std::byte, 4> bytes;
    std::memcpy(bytes.data(), text.data(), 4);
    return bytes;
}
} // namespace

// ---- Objects and pages ---------------------------------------------------------------------------------------------

TEST(DatabaseDisplays, TheScanFindsADamagedTableAndARepairMendsIt)
{
    TestEngine engine;
    create(rows, {1, 1, 0});
    {
        TmTxn txn(HERE);
        for (const char* const key : {"aaaa", "bbbb", "cccc"}) insert(txn, rows, {key});
        ASSERT_EQ(bvCreate(txn, "DSKV0000000001", 1000), bvOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    // Starts at a value that no scan returns, so a scan that did not run cannot pass for a good
    // one.
    int bad = -1;
    const auto scan = [&](OutStreamDesc* out) { bad = dbShowScan(out); };
    // The second table is Seq.Volume.History, which the engine has from the start.
    EXPECT_TRUE(has(shown(scan), "Scanned 2 table objects and 1 bitvector objects.  Found 0 bad objects."));
    EXPECT_EQ(bad, 0);

    const PageAddr page = dbFindObject(rows)->home;
    std::uint32_t offset;
    {
        const BufPage latched = bufLatchPage(page, BufMode::shared);
        const std::string_view bytes(reinterpret_cast<char*>(latched.data()), lvmPageSize);
        // The offset is searched for in the page itself, so the test does not depend on the layout
        // of a node.
        offset = static_cast<std::uint32_t>(bytes.find("bbbb"));
    }
    const auto patch = [&](std::uint32_t at, const char* expected, const char* value) {
        int rc = 1;
        shown([&](OutStreamDesc* out) { rc = dbPatchPage(out, page, at, word(expected), word(value)); });
        return rc;
    };
    // A patch names the word it expects to find. Here that is wrong by one letter, and the page
    // must stay as it is.
    EXPECT_EQ(patch(offset, "bbbc", "zzzz"), -1);
    EXPECT_EQ(patch(4086, "bbbb", "zzzz"), -1);
    EXPECT_EQ(patch(offset, "bbbb", "zzzz"), 0);
    // The volume is read directly, which shows that the patch did not stay in the pool.
    EXPECT_EQ(std::memcmp(lvmReadImages(lvDb, page)[0].bytes + offset, "zzzz", 4), 0);
    EXPECT_TRUE(has(shown(scan), "has a record out of order"));
    EXPECT_EQ(bad, 1);
    // After the restart the page comes from the volume again. The second patch expects zzzz, so it
    // succeeds only if the damage outlived the halt.
    engine.halt();
    engine.start();
    EXPECT_EQ(patch(offset, "zzzz", "bbbb"), 0);
    shown(scan);
    EXPECT_EQ(bad, 0);
}

TEST(DatabaseDisplays, EachKindOfPageIsShown)
{
    TestEngine engine;
    create(rows, {1, 1, 0});
    {
        TmTxn txn(HERE);
        ASSERT_EQ(bvCreate(txn, "DSKV0000000001", 1000), bvOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    // The last page is valid though unused; the one after it is the first address to be refused.
    const PageAddr last = DBV->capacity - 1;
    const std::pair<PageAddr, const char*> cases[] = {
        {0, "smpNum=0"},
        {1, "fullBackupReq=True"},
        {dbDirectoryRoot, "$Object_Directory$"},
        {dbFindObject("DSKV0000000001")->home, "Free      0 for 1000"},
        {last, "is unused"},
        {last + 1, "Invalid page address"},
    };
    const auto show = [](PageAddr page) { return shown([=](OutStreamDesc* out) { dbShowPage(out, page); }); };
    for (const auto& [page, expected] : cases) EXPECT_TRUE(has(show(page), expected)) << page;

    // Pages 0 to 2 have fixed uses. Two tables and a bit vector of one page each follow.
    const auto bit = [](int number) { return shown([=](OutStreamDesc* out) { dbShowSmpBit(out, 0, number); }); };
    // Page 5 is the bit vector, the last one in use, so 6 is the first free bit. One map page has
    // bits 0 to 1023.
    EXPECT_TRUE(has(bit(5), "Alloc=On"));
    EXPECT_TRUE(has(bit(6), "Alloc=Off"));
    EXPECT_TRUE(has(bit(1023), "Alloc=Off"));
    EXPECT_TRUE(has(bit(1024), "Bit offset 1024 is invalid."));
    const std::string lsns = shown([](OutStreamDesc* out) { dbShowAllPageLsns(out, false); });
    // Five lines stand for pages 1 to 5, and one for each group of dbSmpPages pages; that of the
    // first group is page 0.
    EXPECT_EQ(std::count(lsns.begin(), lsns.end(), '\n'), 5 + DBV->capacity / dbSmpPages);
    const auto bits = [](PageAddr page) {
        return shown([=](OutStreamDesc* out) { dbShowBitVector(out, "DSKV0000000001", page); });
    };
    // The vector's only page is 5; page 4 belongs to Test.Rows and is refused.
    EXPECT_TRUE(has(bits(5), "Capacity=1000"));
    EXPECT_TRUE(has(bits(4), "is not part of"));
    EXPECT_TRUE(has(shown([](OutStreamDesc* out) { dbShowObjectDirectory(out); }),
                    "DSKV0000000001(5), Seq.Volume.History(3), Test.Rows(4)"));
}

TEST(DatabaseDisplays, VolumesTellTheNewestLogEntriesAndTheCheckpoints)
{
    TestEngine engine;
    create("Activity.Log", {19, 2, 0});
    const Date date{126, 1, 2, 3, 4, 5};
    const auto log = [&](std::uint16_t sequence, const std::string& text) {
        TmTxn txn(HERE);
        insert(txn, "Activity.Log", {date, sequence, std::uint32_t{0}, text});
        ASSERT_EQ(txn.end(), tmOk);
    };
    const std::string filler(1500, 'x');
    for (std::uint16_t i = 0; i < 20; i++) log(static_cast<std::uint16_t>(10 * i), filler);
    // Sequence 95 falls between 90 and 100, so the newest entry is not the last one in key order.
    // A display that simply took the end of the table would miss it.
    log(95, "The newest one.");
    bufFullFlush();
    const std::string text = shown([](OutStreamDesc* out) { dbShowActivityLogPages(out, 1); });
    EXPECT_TRUE(has(text, "The newest one."));
    // Finding the heading at the same place from both ends means that it occurs once, so one page
    // was shown.
    EXPECT_EQ(text.find("++ Displaying"), text.rfind("++ Displaying"));
    EXPECT_GT(text.size(), 2 * filler.size()) << "its neighbours too";
    EXPECT_LT(text.size(), 5 * filler.size());

    dbCheckpointAndWait();
    EXPECT_TRUE(has(shown(dbShowCheckpointRecords),
                    "BEGIN CKPT type checkpoint record, Lsn=" + logLsnToString(dbLastCheckpoint())));
}

// ---- Transactions and the log --------------------------------------------------------------------------------------

TEST(DatabaseDisplays, WhoPinsTheLogIsFoundAndCondemned)
{
    TestEngine engine;
    create(rows, {2, 1, 0});
    // Changed pages also keep the log in use. They are written first and the checkpoint then
    // records this, so that what still pins the log is a transaction.
    const auto settle = [] {
        bufFullFlush();
        dbCheckpointAndWait();
    };
    const auto show = [](OutStreamDesc* out) { EXPECT_EQ(dbShowLogPinned(out, false), pinnedByTxn); };
    EXPECT_TRUE(has(shown(dbShowTxnTable), "No transactions found"));

    // The first transaction makes a change and stays open, which pins the log from there on; the
    // other one merely takes a lock later.
    TmTxn pinning(HERE), other(HERE);
    insert(pinning, rows, {"first", "row"});
    const std::string number = "Tsn=" + tmFormatTsn(tmGetTsn(pinning));
    EXPECT_TRUE(has(shown(dbShowTxnTable), number));
    EXPECT_FALSE(dbCancelLogPinning()) << "there is nothing to be gained yet";
    const std::string filler(1500, 'x');
    // Inserts 1500 rows of 1500 characters, over 2 MB of log behind the open transaction. The keys
    // repeat after 100 rounds, so the table stays small, and the delete finds nothing in the first
    // 100.
    for (int i = 0; i < 1500; i++) {
        TmTxn txn(HERE);
        const std::string key = std::to_string(i % 100);
        TbHandle* table;
        ASSERT_EQ(tbOpen(txn, rows, table), tbOk);
        (void)tbDelete(*table, std::array<TbColValue, 1>{key});
        ASSERT_EQ(tbInsert(*table, std::array<TbColValue, 2>{key, filler}), tbOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    settle();
    EXPECT_TRUE(has(shown(show), number));

    // The transaction that pins the log waits for a lock.
    ASSERT_EQ(tmLock(HERE, other, LockType{1}, 0, "key", LockMode::exclusive), lockGranted);
    // The thread's function captures nothing, so what it shares with the test must be static. A
    // negative answer means that the lock request has not returned yet.
    static std::atomic<int> answer;
    answer = -1;
    static TmTxnDesc* waiter;
    waiter = pinning;
    ThreadIndex thread;
    ASSERT_EQ(pkCreateThread(
                  "waiter", [] { return answer = tmLock(HERE, waiter, LockType{1}, 0, "key", LockMode::exclusive); },
                  &thread),
              0);
    // The first call condemns the transaction; further calls return false, even while its thread
    // is still waiting for the lock.
    EXPECT_TRUE(dbCancelLogPinning());
    while (answer < 0) EXPECT_FALSE(dbCancelLogPinning()) << "only once";
    pkJoinThread(thread);
    // The other transaction still holds the lock, so the wait can end only because the waiter was
    // condemned.
    EXPECT_EQ(answer, lockAborted);
    EXPECT_EQ(pinning.end(), tmAborted);
    settle();
    // The other transaction is still open here but has changed nothing, so it does not pin the
    // log.
    shown([](OutStreamDesc* out) { EXPECT_EQ(dbShowLogPinned(out, true), logNotPinned); });
}

TEST(DatabaseDisplays, TheHistoryOfBackupsIsReadFromTheLog)
{
    TestEngine engine;
    EXPECT_EQ(shown(icShowVolHistory), "No volume history available.\n");
    // Takes the record by value, sets the type in its first byte and returns the LSN, which the
    // next record needs as its link.
    const auto write = [](std::vector<std::byte> record, std::uint8_t type) {
        record[0] = std::byte{type};
        return logWriteRecord(logDb, record);
    };
    // Three records form a chain: series points to list at byte 24, and list to names at byte 27,
    // behind the three letters of the class. The volume's name is at byte 39 of names, with its
    // length at 27.
    std::vector<std::byte> names(24 + 3 + 12 + 4), list(24 + 3 + 8), series(288);
    for (std::vector<std::byte>* const record : {&names, &list}) {
        putLe32(&(*record)[12], 3);
        putLe32(&(*record)[20], 1);
        std::memcpy(&(*record)[24], "CLS", 3);
    }
    putLe16(&names[27], 4);
    std::memcpy(&names[39], "VOL1", 4);
    list[1] = std::byte{2};
    // The chain is written from its far end, because the LSN of a record is known only after it
    // was written. The header comes last and points to series.
    putLe64(&list[27], write(names, recIcVolume));
    putLe64(&series[24], write(list, recIcVolume));
    IcHeader header = icReadHeader();
    header.volHistLsn = write(series, recIcSeries);
    TmTxn txn(HERE);
    ASSERT_EQ(icUpdateHeader(*dbParticipate(txn), IcField::volHistLsn, header), icOk);
    ASSERT_EQ(txn.end(), tmOk);
    EXPECT_TRUE(has(shown(icShowVolHistory), "]=VOL1"));
}

// ---- The estimate --------------------------------------------------------------------------------------------------

TEST(ReorganisationEstimate, PacksTheRowsThatAreLeft)
{
    TestEngine engine;
    fill(3000);
    {
        TmTxn txn(HERE);
        TbHandle* table;
        ASSERT_EQ(tbOpen(txn, rows, table), tbOk);
        // Removes every second row, so the leaves stay about half full and the estimate has
        // something to gain.
        for (int i = 0; i < 3000; i += 2) {
            const std::string key = std::to_string(10'000'000 + i);
            ASSERT_EQ(tbDelete(*table, std::array<TbColValue, 1>{key}), tbOk);
        }
        ASSERT_EQ(txn.end(), tmOk);
    }
    // The last column count makes the first column choose the partition, so five rows give five
    // partitions.
    create("Test.Parts", {2, 2, 1});
    {
        TmTxn txn(HERE);
        for (std::uint32_t part = 0; part < 5; part++) insert(txn, "Test.Parts", {part, std::uint32_t{1}});
        ASSERT_EQ(txn.end(), tmOk);
    }
    TbEstimateStatus status;
    TbReorgEstimate table, all;
    const OpenTable open(rows);
    ASSERT_TRUE(tbEstimateTable(open, status, table));
    EXPECT_EQ(table.rows, 1500u);
    EXPECT_EQ(table.leafPages, leavesOf(open).size());
    // A row takes 324 bytes here: 12 for the key of eight characters, 304 for the text of 300, and
    // 8 more. The division below rounds up: with 12 rows to a page, 1511 / 12 gives 125 pages.
    const std::size_t rowsOfPage = tbNodeArea / (12 + 304 + 8);
    EXPECT_EQ(table.densePages, (1500 + rowsOfPage - 1) / rowsOfPage);

    ASSERT_TRUE(tbEstimateReorg(status, all));
    // The third table is the engine's own, empty one. That makes 1 + 5 + 1 partitions and 1500 + 5
    // rows, and the six small partitions need one page each.
    EXPECT_EQ(all.tables, 3u);
    EXPECT_EQ(all.rows, 1505u);
    EXPECT_EQ(all.partitions, 7u);
    EXPECT_EQ(all.densePages, table.densePages + 6);
}

// ---- Reading ahead -------------------------------------------------------------------------------------------------

TEST(TablePrefetch, ALongScanFindsItsNextLeavesInThePool)
{
    TestEngine engine;
    fill(4000);
    std::vector<PageAddr> leaves;
    {
        const OpenTable table(rows);
        leaves = leavesOf(table);
    }
    ASSERT_GT(leaves.size(), 300u) << "under several nodes";
    for (const int step : {1, -1}) {
        // The restart empties the pool, so a leaf found there later was brought in by this scan.
        engine.halt();
        engine.start();
        const OpenTable table(rows);
        TbPosition position;
        TbEncodedRow row;
        pointsForget();
        (void)pointAwait("buf.prefetch", 1, 0); // passes are counted from here on
        ASSERT_EQ(tbTreeSeek(table, {}, 0, step > 0 ? TbSeek::atOrAfter : TbSeek::atOrBefore, row, &position), treeOk);
        // Counts the leaves in the direction of the scan, so the checks below serve both ways.
        const auto leaf = [&](int number) { return step > 0 ? leaves[number] : leaves[leaves.size() - 1 - number]; };
        // Walks on to the fifth leaf, by which time the scan must have started to read ahead.
        while (position.leaf != leaf(4))
            ASSERT_EQ(step > 0 ? tbTreeNext(table, position, row) : tbTreePrev(table, position, row), treeOk);
        ASSERT_TRUE(pointAwait("buf.prefetch"));
        // Reading ahead goes on in the background, so each leaf is waited for. The one after the
        // last must be absent, which shows that the scan keeps to its limit.
        for (int i = 5; i < 5 + tbPrefetchLeaves; i++)
            EXPECT_TRUE(untilTrue([&] { return bufIsInPool(leaf(i)); })) << i;
        EXPECT_FALSE(bufIsInPool(leaf(5 + tbPrefetchLeaves)));
    }
    pointsForget();
}

TEST(TablePrefetch, FollowsTheLeavesOverTheirNodes)
{
    TestEngine engine;
    fill(4000);
    const OpenTable table(rows);
    const std::vector<PageAddr> leaves = leavesOf(table);
    const int count = static_cast<int>(leaves.size());
    for (int i = 0; i < count; i++) {
        // The key is copied out in a block of its own, so the leaf is no longer latched when
        // tbPrefetch goes through the tree.
        std::vector<std::byte> key;
        {
            const BufPage page = bufLatchPage(leaves[i], BufMode::shared);
            key = TbNode(page.data()).fullKey(0);
        }
        // Forward, three leaves after the current one are skipped. With 300 leaves, number 295 has
        // four to its right, so one is left to read, and from 296 on there is none.
        EXPECT_EQ(tbPrefetch(table, key, 3, 1), std::clamp(count - 4 - i, 0, tbPrefetchLeaves)) << i;
        // Backward with nothing skipped, the i leaves to the left count, up to the limit.
        EXPECT_EQ(tbPrefetch(table, key, 0, -1), std::min(i, tbPrefetchLeaves)) << i;
    }
    options.tablePrefetch = false;
    EXPECT_EQ(tbPrefetch(table, {}, 0, 1), 0);
}
