// Restarts of the engine, and what database backups and restores need of it.
#include "db/ic.h"

#include <sys/wait.h>
#include <unistd.h>

#include <set>

#include "db/db.h"
#include "db/db_private.h"
#include "db/dbsmp.h"
#include "db/icvolhist.h"
#include "log/log_private.h"
#include "log/lvm_private.h"
#include "platform/file.h"
#include "platform/pointcontrol.h"
#include "start/engine.h"
#include "support/engine.h"

namespace
{
// Kills and restarts the engine at chosen moments and compares what the tables, the header page
// and the marks of changed pages hold afterwards. Work that has to be cut off runs in a function
// given to runAndKill() or killAfter(); the first leaves a running engine behind, after the second
// the test starts it itself. Further tests carry an older history table over, replay the log on
// pages that were put back, and describe log records cut short at every length. Helpers open their
// own transactions unless they are given one, and a transaction without end() is rolled back.
constexpr const char* rows = "Test.Rows";

void createRows()
{
    TmTxn txn(HERE);
    ASSERT_EQ(tbCreate(txn, rows, {2, 1, 0}), tbOk);
    ASSERT_EQ(txn.end(), tmOk);
}

// Stores the keys from `from` up to but not including `to`, all with the same text of 300
// characters. The caller decides whether they are committed.
void insertRows(TmTxnDesc* txn, std::uint32_t from, std::uint32_t to)
{
    TbHandle* table;
    ASSERT_EQ(tbShare(txn, rows, table), tbOk);
    const std::string text(300, 'x');
    for (; from < to; from++) {
        const TbColValue row[] = {from, text};
        ASSERT_EQ(tbInsert(*table, row), tbOk);
    }
}

std::set<std::uint64_t> keysOf(const char* name)
{
    std::set<std::uint64_t> keys;
    TmTxn txn(HERE);
    TbHandle* table;
    // A table that cannot be opened gives an empty set, just as an empty table does. Callers that
    // expect rows therefore compare the number or the keys.
    if (tbOpen(txn, name, table) != tbOk || tbSearchBounds(*table, {}) != tbOk) return keys;
    for (TbRow row; tbFetchNext(*table, row) == tbOk;) keys.insert(row[0].number());
    return keys;
}
} // namespace

TEST(DatabaseRestart, PagesThatWereNeverWrittenAreNoFault)
{
    TestEngine engine;
    testing::internal::CaptureStderr();
    runAndKill(engine, [] {
        createRows();
        TmTxn txn(HERE);
        insertRows(txn, 0, 2000);
        // Leaves the process at once, without the destructors of the test that it shares its state
        // with.
        if (txn.end() != tmOk) _exit(1);
    });
    const std::string told = testing::internal::GetCapturedStderr();
    // Matches any message whose number begins with 024.
    EXPECT_EQ(told.find("KVQ024"), told.npos) << told;
    EXPECT_EQ(keysOf(rows).size(), 2000u);
}

// Changes a byte of the log page that `lsn` belongs to. A second call changes it back.
static void spoilLog(const std::string& volume, LogLsn lsn)
{
    File file;
    ASSERT_EQ(file.open(volume, fileRead | fileWrite), 0);
    std::vector<std::byte> page(lvmPageSize);
    std::size_t got = 0;
    // Reads page by page behind the volume's own area until the LSN in the first 8 bytes belongs
    // to the wanted page. The buffer starts as zeros, so the wanted page must not be the one that
    // LSN 0 belongs to. At the end of the file the short read fails the assertion.
    for (std::uint64_t at = lvmAreaPages * lvmPageSize; logPageLsn(le64(page.data())) != logPageLsn(lsn);
         at += lvmPageSize) {
        ASSERT_EQ(file.readAt(at, page, got), 0);
        ASSERT_EQ(got, page.size());
        if (logPageLsn(le64(page.data())) != logPageLsn(lsn)) continue;
        // Flips one bit, so 0x41 becomes 0x40 and the next call makes it 0x41 again. The byte lies
        // behind the LSN, so the second call still finds the page.
        page[1000] ^= std::byte{1};
        ASSERT_EQ(file.writeAt(at, page), 0);
    }
}

// The log is damaged where an open transaction began.
TEST(DatabaseRestart, ADamagedLogIsToldAndNothingIsLostByTheAttempt)
{
    TestEngine engine;
    createRows();
    const std::string log = engine.folder / "log0", place = engine.folder / "place";
    killAfter(engine, [&] {
        TmTxn open(HERE);
        insertRows(open, 0, 1);
        // The transaction has stored one row so far, so this LSN lies near its beginning, and a
        // start has to read back to it to undo the row.
        const LogLsn first = dbParticipate(open)->lastLsn;
        // Commits 500 rows at a time until the head of the log is four segments past that LSN. The
        // open transaction stays open throughout.
        for (std::uint32_t row = 1; logSegmentOf(logGetHeadLsn()) < logSegmentOf(first) + 4; row += 500) {
            TmTxn txn(HERE);
            insertRows(txn, row, row + 500);
            if (txn.end() != tmOk) _exit(1);
        }
        spoilLog(log, first);
        // The test runs in another process and cannot see the variable, so the LSN goes through a
        // file.
        if (fileReplace(place, std::to_string(first))) _exit(2);
        // A kill runs no destructor, so `open` is still unfinished in the log when the next start
        // reads it.
        kill(getpid(), SIGKILL);
    });
    std::string first;
    ASSERT_EQ(fileReadAll(place, first), 0);
    testing::internal::CaptureStderr();
    EXPECT_NE(startEngine(), 0);
    const std::string told = testing::internal::GetCapturedStderr();
    EXPECT_NE(told.find("KVQ0315S"), told.npos) << told;
    // Takes the damage back. The next start can succeed only if the failed one has left the log
    // and the database usable.
    spoilLog(log, std::stoull(first));
    engine.start();
    const std::set<std::uint64_t> keys = keysOf(rows);
    EXPECT_GT(keys.size(), 5000u);
    // Row 0 belonged to the transaction that was open at the kill.
    EXPECT_FALSE(keys.contains(0));
}

// ---- Marks ---------------------------------------------------------------------------------------------------------

// The first space map covers all pages of these tests.
static std::set<int> markedPages()
{
    const BufPage map = bufLatchPage(0, BufMode::shared);
    std::set<int> marked;
    for (int page = 0; page < static_cast<int>(dbSmpPages); page++)
        if (DbSmp(map.data()).isChanged(page)) marked.insert(page);
    return marked;
}

static void resetMarks(DbTxnDesc& txn) // as a backup does in IcBackup::chooseGroup()
{
    BufPage map = bufLatchPage(0, BufMode::exclusive);
    std::vector<std::byte> body(384);
    // The first 128 bytes of the body are the old marks, which a rollback needs to restore them;
    // the other 256 stay zero.
    std::copy_n(map.data() + 200, 128, body.begin());
    DbLogRecord record;
    record.body = body;
    const std::span<const std::byte> pieces[] = {body};
    // Logged before the page is changed, and both under the exclusive latch, so nobody can set a
    // mark between the copy and the reset. The change itself is made by the function that a redo
    // uses.
    dbLogChange(txn, map, {actSetIcbRange, 0, true}, pieces);
    icRedoSetIcbRange(record, map.data());
}

// Resets the marks, and notes a backup in the header page. Pages are marked only after a first backup.
static void backUp()
{
    TmTxn txn(HERE);
    DbTxnDesc& participant = *dbParticipate(txn);
    // The marks and the header change in one transaction, so both last or neither does.
    resetMarks(participant);
    IcHeader header = icReadHeader();
    header.icbuLsn = logGetHeadLsn();
    ASSERT_EQ(icUpdateHeader(participant, IcField::icbuLsn, header), icOk);
    ASSERT_EQ(txn.end(), tmOk);
    EXPECT_TRUE(markedPages().empty());
}

TEST(DatabaseBackupMarks, AfterABackupEachPageIsMarkedWithItsFirstChange)
{
    TestEngine engine;
    createRows();
    backUp();
    {
        TmTxn txn(HERE);
        insertRows(txn, 0, 1000);
        ASSERT_EQ(txn.end(), tmOk);
    }
    const std::set<int> before = markedPages();
    EXPECT_GT(before.size(), 50u);
    // The counter in memory has to agree with the bits on the page, here and after the restart
    // below.
    EXPECT_EQ(DBV->changedPages, before.size());
    {
        TmTxn txn(HERE);
        // Rolled back at the end of the block, which must bring back the very same marks.
        resetMarks(*dbParticipate(txn));
        EXPECT_TRUE(markedPages().empty());
    }
    EXPECT_EQ(markedPages(), before) << "the backup did not commit";
    backUp();
    EXPECT_EQ(DBV->changedPages, 0u);
    runAndKill(engine, [] {
        TmTxn txn(HERE);
        insertRows(txn, 5000, 5001);
        // The first row writes at least two records, since its page has to be marked as well. The
        // second row goes to the page that is marked already and adds exactly one.
        const std::uint32_t first = dbParticipate(txn)->logRecs;
        insertRows(txn, 5001, 5002);
        if (first < 2 || dbParticipate(txn)->logRecs != first + 1) _exit(1); // only the first change marks the page
        if (txn.end() != tmOk) _exit(2);
    });
    const std::set<int> after = markedPages();
    EXPECT_TRUE(after.contains(0)) << "the map page itself";
    EXPECT_GE(after.size(), 2u);
    // A single pair of neighbouring rows touches few pages. A higher number would mean that marks
    // from before the backup had returned.
    EXPECT_LT(after.size(), 6u);
    EXPECT_EQ(DBV->changedPages, after.size());
}

// ---- The header page -----------------------------------------------------------------------------------------------

static void changeHeader(TmTxnDesc* txn, std::uint32_t series)
{
    IcHeader header = icReadHeader();
    header.series = header.snapshotSeries = series;
    header.icbuLsn = series;
    // Each call stores the field it names. This one covers series, which follows the transaction;
    // the two below stay even when it is rolled back.
    ASSERT_EQ(icUpdateHeader(*dbParticipate(txn), IcField::copyIdUndo, header), icOk);
    ASSERT_EQ(icUpdateHeader(*dbParticipate(txn), IcField::snapshotSeries, header), icOk);
    ASSERT_EQ(icUpdateHeader(*dbParticipate(txn), IcField::icbuLsn, header), icOk);
}

static void expectHeader(std::uint32_t series, std::uint32_t lasting)
{
    const IcHeader header = icReadHeader();
    EXPECT_EQ(header.series, series);
    EXPECT_EQ(header.snapshotSeries, lasting);
    EXPECT_EQ(header.icbuLsn, lasting);
    // The copy in memory must not differ from the header page, also after a rollback or a restart.
    EXPECT_EQ(DBV->icbuLsn, lasting);
    EXPECT_TRUE(header.fullRequired);
}

TEST(DatabaseBackupHeader, SomeFieldsFollowTheTransactionAndOthersStay)
{
    TestEngine engine;
    {
        TmTxn txn(HERE);
        changeHeader(txn, 1);
        ASSERT_EQ(txn.end(), tmOk);
    }
    expectHeader(1, 1);
    {
        TmTxn txn(HERE);
        changeHeader(txn, 2);
    }
    // Series 2 was rolled back to 1, while the other fields keep the 2.
    expectHeader(1, 2);
    runAndKill(engine, [] {
        TmTxn committed(HERE);
        changeHeader(committed, 3);
        if (committed.end() != tmOk) _exit(1);
        TmTxn open(HERE);
        changeHeader(open, 4);
        logForce(logGetHeadLsn() - 1);
    });
    // The committed 3 is the last lasting series, but the other fields keep the 4 of the
    // transaction that did not commit.
    expectHeader(3, 4);
}

// ---- The mode of the log -------------------------------------------------------------------------------------------

static void noteBackup()
{
    TmTxn txn(HERE);
    IcHeader header = icReadHeader();
    // Leaves the header as after a full backup whose log begins at the present head, without
    // writing one.
    header.fullRequired = false;
    header.dumpTailLsn = header.volHistLsn = logGetHeadLsn();
    DbTxnDesc& participant = *dbParticipate(txn);
    for (const IcField field : {IcField::fullRequired, IcField::dumpTailLsn, IcField::volHistLsn})
        ASSERT_EQ(icUpdateHeader(participant, field, header), icOk);
    ASSERT_EQ(txn.end(), tmOk);
}

static void changeModeAndDieAt(TestEngine& engine, const char* point, LogMode mode)
{
    runAndKill(engine, [=] {
        // The process ends when it reaches the point. Getting past icSetLogMode() means that the
        // point was missed, and _exit(1) reports that.
        pointEnd(point);
        (void)icSetLogMode(mode);
        _exit(1);
    });
    // The restarted engine has recovered the header page, and this call settles the mode from it.
    icStart();
}

TEST(DatabaseLogMode, AChangeThatWasInterruptedIsSettledByTheStart)
{
    TestEngine engine;
    icStart();
    noteBackup();
    EXPECT_EQ(icGetLogMode(), LogMode::normal);
    ASSERT_EQ(icSetLogMode(LogMode::rollForward), icOk);
    EXPECT_EQ(icGetLogMode(), LogMode::rollForward);
    EXPECT_TRUE(icReadHeader().fullRequired);
    EXPECT_FALSE(icRollForwardBackupExists());
    // While maintenance is going on the mode cannot be changed; the call returns instead of
    // waiting.
    ASSERT_TRUE(dbBeginMaintenance());
    EXPECT_EQ(icSetLogMode(LogMode::normal), icBusy);
    dbEndMaintenance();

    noteBackup();
    const LogLsn tail = icReadHeader().dumpTailLsn;
    // The commit was not yet in the log, so the change is undone and the backup still counts, with
    // the log kept from its tail on.
    changeModeAndDieAt(engine, "db.commit.beforeForce", LogMode::normal);
    EXPECT_EQ(icGetLogMode(), LogMode::rollForward);
    EXPECT_TRUE(icRollForwardBackupExists());
    EXPECT_EQ(icGetLogPinLsn(), tail);

    // Now the commit lasts. The start has to finish the change, and the log from before the tail's
    // successor is no longer pinned.
    changeModeAndDieAt(engine, "db.commit.afterForce", LogMode::normal);
    EXPECT_EQ(icGetLogMode(), LogMode::normal) << "the header page has changed already";
    EXPECT_FALSE(icRollForwardBackupExists());
    EXPECT_GT(icGetLogPinLsn(), tail);

    // The same point has the other outcome in this direction: the mode stays normal, although the
    // header already asks for a full backup.
    changeModeAndDieAt(engine, "db.commit.afterForce", LogMode::rollForward);
    EXPECT_EQ(icGetLogMode(), LogMode::normal);
    EXPECT_TRUE(icReadHeader().fullRequired);
}

// ---- The volume history --------------------------------------------------------------------------------------------

static constexpr const char* oldHistory = "Sequential.Volume.History";

static void insertOldHistory(int count, std::uint16_t firstType)
{
    TmTxn txn(HERE);
    ASSERT_EQ(tbCreate(txn, oldHistory, {9, 2, 0}), tbOk);
    TbHandle* table;
    ASSERT_EQ(tbOpen(txn, oldHistory, table), tbOk);
    const Date date{100, 1, 2, 3, 4, 5};
    for (int i = 0; i < count; i++) {
        const std::string name = "VOL" + std::to_string(100 + i);
        // Only the first entry, VOL100, gets firstType; the others are of type 2. Date and name
        // form the key, so entries of the same second differ by their names.
        const TbColValue row[] = {date, name, i ? std::uint16_t{2} : firstType, std::uint32_t{0}, "TAPES"};
        ASSERT_EQ(tbInsert(*table, row), tbOk);
    }
    ASSERT_EQ(txn.end(), tmOk);
}

TEST(VolumeHistory, TheOlderTableIsCarriedOverWhole)
{
    TestEngine engine;
    insertOldHistory(20, 1);
    icStart();
    EXPECT_EQ(icGetLastBackupDate(), noDate);
    {
        TmTxn txn(HERE);
        TbHandle* old;
        // The old table is gone once its entries have been carried over, which also lets the test
        // create it again below.
        EXPECT_EQ(tbOpen(txn, oldHistory, old), tbNoTable);
        std::set<std::string> names;
        TbRc rc;
        for (const VolHistRow& entry : volumeHistory.scan(txn, rc)) {
            names.insert(entry.volume);
            EXPECT_EQ(entry.type, entry.volume == "VOL100" ? VolHistType::stgReuse : VolHistType::stgDelete);
            EXPECT_EQ(timeToDate(entry.time), (Date{100, 1, 2, 3, 4, 5}));
            EXPECT_EQ(entry.deviceClass, "TAPES");
        }
        EXPECT_EQ(rc, tbOk);
        EXPECT_EQ(names.size(), 20u) << "all of the same second";

        // The four entries get the times 1'000'000'000 to 1'000'000'003 in this order. The last
        // backup is then the incremental one at 1'000'000'001, because snapshots and exports do
        // not count.
        std::uint32_t time = 1'000'000'000;
        for (const VolHistType type :
             {VolHistType::backupFull, VolHistType::backupIncr, VolHistType::dbSnapshot, VolHistType::exported}) {
            VolHistRow entry;
            entry.time = time++;
            entry.type = type;
            ASSERT_EQ(icInsertVolHist(txn, entry), tbOk);
        }
        ASSERT_EQ(txn.end(), tmOk);
    }
    // Type 3 in the first entry has no counterpart, so the table has to stay.
    insertOldHistory(3, 3);
    icStart();
    EXPECT_EQ(icGetLastBackupDate(), timeToDate(1'000'000'001));
    TmTxn txn(HERE);
    TbHandle* old;
    EXPECT_EQ(tbOpen(txn, oldHistory, old), tbOk) << "an unknown type is not thrown away";
}

// ---- Restores ------------------------------------------------------------------------------------------------------

using Pages = std::map<PageAddr, std::vector<std::byte>>;

static Pages readPages() // all pages in use
{
    Pages pages;
    const BufPage map = bufLatchPage(0, BufMode::shared);
    for (PageAddr address = 0; address < dbSmpPages; address++) {
        if (!DbSmp(map.data()).isAllocated(static_cast<int>(address))) continue;
        // Page 0 is the map and is latched already, so its bytes are taken from there instead of
        // latching it a second time.
        const BufPage page = address ? bufLatchPage(address, BufMode::shared) : BufPage();
        const std::byte* const bytes = address ? page.data() : map.data();
        // The rest of the page behind dbLoggedTo is left out, because redo cannot be expected to
        // reproduce it.
        pages[address].assign(bytes, bytes + dbLoggedTo);
    }
    return pages;
}

static void putBack(const Pages& pages)
{
    // Pages that came into use after the copy are not touched. Page 0 is among those put back, so
    // the map no longer shows them as allocated.
    for (const auto& [address, bytes] : pages) {
        BufPage page = bufLatchPage(address, BufMode::exclusive);
        std::copy(bytes.begin(), bytes.end(), page.data());
        page.changed(page.lsn());
    }
}

// Returns the transaction's undo records, the newest first.
static std::vector<LogRecord> undoRecords(TmTxnDesc* txn)
{
    std::vector<LogRecord> records;
    std::vector<std::byte> converted;
    for (LogLsn lsn = dbParticipate(txn)->lastLsn; lsn != 0;) {
        DbLogRecord record;
        LogRecord& logged = records.emplace_back();
        if (logReadRecord(lsn, logged) != 0 || !record.parse(logged, converted)) break;
        // The end of a nested top action leads past the records inside it, which must stay even
        // when the transaction is undone. Other records lead to the one before them.
        lsn = record.type == recEndNTA ? record.undoNextLsn : record.prevLsn;
    }
    return records;
}

TEST(Restore, ThePagesOfABackupAreBroughtForwardAndOpenTransactionsTakenBack)
{
    TestEngine engine;
    createRows();
    const Pages backup = readPages();
    // Taken right after the pages, with no change in between, so a redo from here misses nothing.
    const LogLsn from = logGetHeadLsn();
    LogLsn end;
    Pages wanted;
    std::vector<LogRecord> undo;
    {
        TmTxn txn(HERE);
        insertRows(txn, 0, 2000);
        ASSERT_EQ(txn.end(), tmOk);
        TmTxn open(HERE);
        insertRows(open, 3000, 3030);
        // The end of the log, the pages and the undo records are all taken while `open` is
        // unfinished. Its rollback writes further records behind `end`.
        end = logGetHeadLsn();
        wanted = readPages();
        undo = undoRecords(open);
    }
    const std::set<std::uint64_t> committed = keysOf(rows);
    ASSERT_EQ(committed.size(), 2000u);

    putBack(backup);
    EXPECT_TRUE(keysOf(rows).empty());
    // Reads on to the present end of the log, so it repeats the 30 rows of `open` and their
    // rollback too.
    icOnlineMediaRedo(from);
    EXPECT_EQ(keysOf(rows), committed);

    putBack(backup);
    std::vector<std::byte> converted;
    DbLogRecord record;
    {
        LogScan scan(from, end);
        for (LogRecord logged; scan.next(logged);)
            if (logged.owner == logDb && record.parse(logged, converted)) icRedoLogRecord(record);
    }
    // The redo stopped at `end`, before the rollback, so the pages equal those of that moment and
    // 2000 + 30 rows are there.
    EXPECT_TRUE(readPages() == wanted);
    EXPECT_EQ(keysOf(rows).size(), 2030u);
    {
        IcRestoredTxns txns;
        // The newest record comes first, as each undo expects the page as its own change left it.
        for (const LogRecord& logged : undo) {
            ASSERT_TRUE(record.parse(logged, converted));
            txns.undo(record);
        }
    }
    EXPECT_EQ(keysOf(rows), committed);
}

// ---- Texts ---------------------------------------------------------------------------------------------------------

TEST(DatabaseBackupRecords, AreShownAsFarAsTheyGo)
{
    LogRecord series{0, logDb, std::vector<std::byte>(288)};
    series.body[0] = std::byte{recIcSeries};
    putLe32(&series.body[8], 7);
    putLe32(&series.body[12], 2);
    putLe32(&series.body[16], 3);
    // All other bytes are zero, and only the LSN that was set appears in the text.
    putLe64(&series.body[32], 0x123456);
    EXPECT_EQ(dbDescribeLogRecord(series), "Type=ImageCopySeries, Flags=00, SeriesId=7.2, IcCount=3, VolCount=0, "
                                           "Lsn[1]=" +
                                               logLsnToString(0x123456));

    LogRecord volumes{0, logDb, std::vector<std::byte>(24)};
    volumes.body[0] = std::byte{recIcVolume};
    // The length of the class name, the number of streams and the number of items. The name
    // follows, then 12 bytes and a name for each volume.
    putLe32(&volumes.body[12], 3);
    putLe32(&volumes.body[16], 2);
    putLe32(&volumes.body[20], 3);
    const auto append = [&](std::string_view text) {
        for (const char byte : text) volumes.body.push_back(std::byte(byte));
    };
    append("LTO");
    for (const auto& [name, stream] : {std::pair{"A1", 1}, {"B22", 1}, {"C", 2}}) {
        std::byte head[12] = {};
        putLe16(head, static_cast<std::uint16_t>(std::strlen(name)));
        putLe16(head + 2, static_cast<std::uint16_t>(stream));
        putLe32(head + 8, 99);
        volumes.body.insert(volumes.body.end(), head, head + 12);
        append(name);
    }
    const std::string whole = dbDescribeLogRecord(volumes);
    EXPECT_TRUE(whole.ends_with("ClassName=LTO, StreamCount=2, ItemCount=3, Volume[1,1]=A1 (0,99), "
                                "Volume[1,2]=B22 (0,99), Volume[2,1]=C (0,99)"))
        << whole;
    // The body has 24 + 3 + 14 + 15 + 13 = 69 bytes, so 68 down to 0 are tried. Each cut loses
    // part of the last volume at least, and the text has to become shorter.
    while (!volumes.body.empty()) { // shrunk, so that the address sanitizer sees reads beyond the end
        volumes.body.pop_back();
        volumes.body.shrink_to_fit();
        EXPECT_LT(dbDescribeLogRecord(volumes).size(), whole.size());
    }
}
