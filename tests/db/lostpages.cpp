// Volumes of the database that fail while it runs, and pages of which no copy is good.
#include <algorithm>
#include <array>
#include <cerrno>
#include <map>
#include <random>
#include <set>
#include <unistd.h>

#include "db/audit.h"
#include "db/buf.h"
#include "db/bv.h"
#include "db/db.h"
#include "db/db_private.h"
#include "db/dbshow.h"
#include "db/dbsmp.h"
#include "db/icbackup.h"
#include "db/icvolhist.h"
#include "db/tb.h"
#include "db/tbtree.h"
#include "kernel/pkmem.h"
#include "kernel/pkthread.h"
#include "platform/file.h"
#include "platform/filefaults.h"
#include "start/engine.h"
#include "support/engine.h"

namespace
{
using Bytes = std::vector<std::byte>;

// Runs the work and returns what it wrote to stderr. Calls cannot be nested, as googletest allows
// one capture of stderr at a time. A fatal assertion inside the work leaves only the lambda, so
// the capture is still ended.
std::string told(const std::function<void()>& work)
{
    testing::internal::CaptureStderr();
    work();
    return testing::internal::GetCapturedStderr();
}

// Matches may overlap, because the search goes on one character after the last match: "aa" is
// counted twice in "aaa".
int countOf(const std::string& text, const std::string& part)
{
    int count = 0;
    for (std::size_t at = 0; (at = text.find(part, at)) != text.npos; at++) count++;
    return count;
}

// Each test starts with the even keys 0 to 1998 in rows and key 7 in others. Odd keys are free, so
// a test can insert between existing rows and still expect 1000 rows once its change is undone.
struct LostPages : testing::Test {
    static constexpr const char *rows = "Test.Rows", *others = "Test.Others";
    static constexpr std::uint64_t rowCount = 1000;

    LostPages()
    {
        for (const char* const name : {rows, others}) {
            TmTxn txn(HERE);
            EXPECT_EQ(tbCreate(txn, name, {2, 1, 0}), tbOk);
            EXPECT_EQ(txn.end(), tmOk);
        }
        TmTxn txn(HERE);
        for (std::uint64_t key = 0; key < 2 * rowCount; key += 2) EXPECT_EQ(insert(txn, key), tbOk);
        EXPECT_EQ(insert(txn, 7, others), tbOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    // Runs before the engine member is destroyed, so that the engine is taken down without
    // injected file errors.
    ~LostPages() override { filesForgetFaults(); }

    void mirror()
    {
        LvmNewCopy added;
        ASSERT_EQ(lvmAddCopy(lvDb, engine.makeVolume("mirror", 13), engine.folder / "db0", false, added), lvmOk);
        // Polls until no process is listed any more; the copy is expected to be in step only then.
        for (ProcInfo info; procNextInfo(0, info);) pkDelayThread(1);
        ASSERT_EQ(stateOfMirror(), LvmCopyState::synced);
    }
    // Only for tests that have called mirror(), since it asks for the second copy.
    static LvmCopyState stateOfMirror() { return lvmQueryVolumes(lvDb)[0].copies.at(1).state; }

    // ---- Rows
    static std::string textOf(std::uint64_t key) { return std::to_string(key) + std::string(100, 'x'); }
    // The text is derived from the key, so fetch() and scan() can check the content of a row
    // without knowing who inserted it.
    static TbRc insert(TmTxnDesc* txn, std::uint64_t key, const char* name = rows)
    {
        TbHandle* table;
        if (const TbRc rc = tbShare(txn, name, table)) return rc;
        const std::string text = textOf(key);
        const TbColValue row[] = {key, text};
        return tbInsert(*table, row);
    }
    static TbRc remove(TmTxnDesc* txn, std::uint64_t key)
    {
        TbHandle* table;
        if (const TbRc rc = tbShare(txn, rows, table)) return rc;
        const TbColValue column[] = {key};
        return tbDelete(*table, column);
    }
    // Uses a transaction of its own, even when the caller has one open.
    static TbRc fetch(std::uint64_t key, const char* name = rows)
    {
        TmTxn txn(HERE);
        TbHandle* table;
        if (const TbRc rc = tbShare(txn, name, table)) return rc;
        const TbColValue column[] = {key};
        TbRow row;
        const TbRc rc = tbFetch(*table, column, row);
        if (rc == tbOk) {
            EXPECT_EQ(row[1].text(), textOf(key));
        }
        return rc;
    }
    // Returns the code that ended the loop: tbNotFound means that the scan came to the end of the
    // table. With any other code, keys holds just the rows that were read before the failure.
    static TbRc scan(std::set<std::uint64_t>& keys)
    {
        keys.clear();
        TmTxn txn(HERE);
        TbHandle* table;
        if (const TbRc rc = tbOpen(txn, rows, table)) return rc;
        EXPECT_EQ(tbSearchBounds(*table, {}), tbOk);
        TbRow row;
        TbRc rc;
        while ((rc = tbFetchNext(*table, row)) == tbOk) {
            EXPECT_EQ(row[1].text(), textOf(row[0].number()));
            keys.insert(row[0].number());
        }
        return rc;
    }
    static void expectAllRows()
    {
        std::set<std::uint64_t> keys;
        EXPECT_EQ(scan(keys), tbNotFound);
        EXPECT_EQ(keys.size(), rowCount);
    }
    static int faults() { return dbVerify(nullptr); }

    // ---- Pages
    static PageAddr leafOf(std::uint64_t key)
    {
        // Seeks the first row at or after the key, so the key need not exist. The seek reads the
        // pages on its way into the pool; call this while they are still good, and empty the pool
        // afterwards.
        const std::shared_ptr<DbObjDesc> table = dbFindObject(rows);
        Bytes encoded(20);
        const TbColValue column[] = {key};
        encoded.resize(static_cast<std::size_t>(tbEncodeCols(column, encoded)));
        TbPosition position;
        TbEncodedRow row;
        EXPECT_EQ(tbTreeSeek(*table, encoded, 1, TbSeek::atOrAfter, row, &position), treeOk);
        return position.leaf;
    }
    // Writes and discards all pages. The page shadow has copies of the last write; an unused page replaces them.
    static void emptyPool()
    {
        // The flush must come first, as discarding a changed page would lose the change.
        bufFullFlush();
        bufDiscardPages(0, DBV->capacity);
        const PagePointer unused = pkNewPage();
        std::fill_n(unused.get(), lvmPageSize, std::byte{});
        // Overwrites the last page of the database with zeros, so no test may come to keep data
        // there.
        EXPECT_EQ(lvmWritePage(lvDb, DBV->capacity - 1, unused.get()), lvmOk);
    }
    // The database begins 256 pages into the volume: page 3 is at 259 * lvmPageSize. The product
    // is formed in 64 bits.
    static std::uint64_t positionOf(PageAddr page) { return std::uint64_t{256 + page} * lvmPageSize; }
    // Reads the file itself, past the pool and the volume manager. A change that is still in the
    // pool is not seen, hence emptyPool() before it.
    Bytes read(const char* volume, PageAddr page) const
    {
        File file;
        Bytes bytes(lvmPageSize);
        std::size_t got = 0;
        EXPECT_EQ(file.open(engine.folder / volume, fileRead), 0);
        EXPECT_EQ(file.readAt(positionOf(page), bytes, got), 0);
        return bytes;
    }
    void write(const char* volume, PageAddr page, const Bytes& bytes) const
    {
        File file;
        ASSERT_EQ(file.open(engine.folder / volume, fileWrite), 0);
        ASSERT_EQ(file.writeAt(positionOf(page), bytes), 0);
    }
    // Flips one bit, so the page is sure to differ from before. A second call for the same page
    // would flip it back and return the damaged content as the good one.
    Bytes damage(const char* volume, PageAddr page) const // returns the good content
    {
        const Bytes good = read(volume, page);
        Bytes bad = good;
        bad[1000] ^= std::byte{0x10};
        write(volume, page, bad);
        return good;
    }

    TestEngine engine;
};
} // namespace

// ---- One copy ------------------------------------------------------------------------------------------------------

TEST_F(LostPages, ADamagedCopyIsMendedFromTheOther)
{
    mirror();
    const PageAddr leaf = leafOf(1000);
    emptyPool();
    // Brings the pages above the leaf back into the pool, so that the loop below reads only the
    // leaf from the volumes.
    EXPECT_EQ(fetch(1000), tbOk);
    for (const char* const volume : {"mirror", "db0"}) {
        const Bytes good = damage(volume, leaf);
        const std::string messages = told([&] {
            for (int i = 0; i < 2; i++) { // the copies are read in turns
                bufDiscardPages(leaf, 1);
                EXPECT_EQ(fetch(1000), tbOk);
                EXPECT_EQ(fetch(1001), tbNotFound);
            }
        });
        // One message for two reads: the first read of the bad copy reports and mends it, and
        // nothing is left to report after that.
        EXPECT_EQ(countOf(messages, engine.folder / volume), 1) << messages;
        EXPECT_EQ(read(volume, leaf), good);
    }
    expectAllRows();
}

TEST_F(LostPages, ACopyThatDisappearsIsBroughtBackInStep)
{
    // Two ways to lose the mirror. The first fails its reads and writes with ENODEV. The second
    // cuts the file to 1 MiB, which is 256 pages of 4 KiB, so it ends just where page 0 of the
    // database would begin.
    const struct {
        const char* what;
        std::function<void(const std::string&)> fail;
    } cases[] = {{"no answer",
                  [](const std::string& path) {
                      fileFail({FileOperation::read, path, ENODEV, 1, true});
                      fileFail({FileOperation::write, path, ENODEV, 1, true});
                  }},
                 {"cut short", [](const std::string& path) { EXPECT_EQ(truncate(path.c_str(), 1 << 20), 0); }}};
    mirror();
    const std::string path = engine.folder / "mirror";
    std::uint64_t key = 1;
    for (const auto& fault : cases) {
        SCOPED_TRACE(fault.what);
        emptyPool();
        fault.fail(path);
        const std::string messages = told([&] {
            expectAllRows();
            TmTxn txn(HERE);
            // A change made while the mirror is failing, which the mirror has to catch up with
            // later.
            EXPECT_EQ(insert(txn, key), tbOk);
            EXPECT_EQ(txn.end(), tmOk);
            emptyPool();
            EXPECT_EQ(fetch(key), tbOk);
        });
        EXPECT_GE(countOf(messages, path), 1) << messages;
        // The faults must go before the volume is varied on, or its reads and writes would fail
        // again.
        filesForgetFaults();
        // A copy that was not taken offline needs no vary on; the check after this block holds for
        // both cases.
        if (stateOfMirror() == LvmCopyState::offline) {
            ProcessNumber process;
            EXPECT_EQ(lvmVaryOn(path, process), lvmOk);
            for (ProcInfo info; procNextInfo(0, info);) pkDelayThread(1);
        }
        EXPECT_EQ(stateOfMirror(), LvmCopyState::synced);
        // Writes the changed pages out, since the comparison below reads the two files directly.
        emptyPool();
        const PageAddr leaf = leafOf(key);
        EXPECT_EQ(read("mirror", leaf), read("db0", leaf));
        TmTxn txn(HERE);
        // Takes the key out again, because expectAllRows() wants exactly 1000 rows in the next
        // case.
        EXPECT_EQ(remove(txn, key), tbOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
}

// ---- All copies ----------------------------------------------------------------------------------------------------

TEST_F(LostPages, OnlyWhatNeedsTheLostPageFails)
{
    mirror();
    const PageAddr leaf = leafOf(1000);
    emptyPool();
    // The content stays valid to the end of the test, as each change to this leaf is refused while
    // it is lost.
    const Bytes good = damage("db0", leaf);
    damage("mirror", leaf);
    const auto work = [&] {
        EXPECT_EQ(fetch(1000), tbNotAvailable);
        EXPECT_EQ(fetch(1001), tbNotAvailable) << "nobody can tell that it is not there";
        EXPECT_EQ(fetch(0), tbOk);
        EXPECT_EQ(fetch(1998), tbOk);
        std::set<std::uint64_t> keys;
        EXPECT_EQ(scan(keys), tbNotAvailable);
        // The scan stops at the lost leaf. 500 keys lie below 1000, so at most 500 are found.
        // Those that share the leaf with 1000 are missing too, but a text has over 100 bytes and a
        // page of 4 KiB holds no more than about 40 rows, so more than 400 remain.
        EXPECT_GT(keys.size(), 400u);
        EXPECT_LT(keys.size(), rowCount / 2 + 1);
        TmTxn txn(HERE);
        EXPECT_EQ(insert(txn, 1001), tbNotAvailable);
        EXPECT_EQ(remove(txn, 1000), tbNotAvailable);
        // Key 1 is in another leaf. It is inserted and removed again, so that the work can be
        // repeated with the same result.
        EXPECT_EQ(insert(txn, 1), tbOk);
        EXPECT_EQ(remove(txn, 1), tbOk);
        EXPECT_EQ(txn.end(), tmOk) << "the caller may do without the row";
        // The checkpoint must come to its end although a page is lost.
        dbCheckpointAndWait();
    };
    std::string messages = told([&] {
        work();
        work();
    });
    // The work ran twice and met the page many times, but the loss is told once, and so is the bad
    // copy on each volume.
    EXPECT_EQ(countOf(messages, "page " + std::to_string(leaf) + " could not be read: no volume"), 1) << messages;
    for (const char* const volume : {"db0", "mirror"})
        EXPECT_EQ(countOf(messages, engine.folder / volume), 1) << messages;

    messages = told([&] {
        engine.halt();
        engine.start();
        work();
    });
    // After a new start the loss is told again, and again only once.
    EXPECT_EQ(countOf(messages, "no volume has a good copy"), 1) << messages;
    (void)told([] { EXPECT_GT(faults(), 0); });

    // Only the mirror gets its good content back. In verify mode the scan below is expected to
    // mend db0 from it, where an ordinary read might be served by the mirror alone.
    write("mirror", leaf, good);
    lvmSetReadMode(lvDb, LvmReadMode::verify);
    (void)told([] { expectAllRows(); });
    EXPECT_EQ(read("db0", leaf), good);
    EXPECT_EQ(faults(), 0);
}

TEST_F(LostPages, APageWithARowOutsideItIsLostUntilItIsRepaired)
{
    const PageAddr leaf = leafOf(1000);
    // Brings the volume up to date and leaves no copy of the leaf in the pool, so that the altered
    // page is the one that gets read.
    emptyPool();
    const PagePointer page = pkNewPage();
    ASSERT_EQ(lvmReadPage(lvDb, leaf, page.get()), lvmOk);
    const std::uint32_t at = 68 + 4 * le16(page.get() + 64); // the place of the first row
    std::array<std::byte, 4> sound;
    std::copy_n(page.get() + at, 4, sound.begin());
    // The offset 0xFFF0 is 65520, far beyond a page of 4 KiB. The page is written with
    // lvmWritePage(), so the volume manager still takes it for a good copy and the fault has to be
    // found in the content.
    putLe16(page.get() + at, 0xFFF0);
    ASSERT_EQ(lvmWritePage(lvDb, leaf, page.get()), lvmOk);
    (void)told([&] {
        std::set<std::uint64_t> keys;
        EXPECT_EQ(scan(keys), tbNotAvailable);
        EXPECT_EQ(fetch(1000), tbNotAvailable);
        EXPECT_EQ(fetch(0), tbOk);
        // The first of the two words is what the page must hold now, the second what it shall
        // hold. The page does not hold the sound word, so the patch is refused and the next fetch
        // shows that nothing changed.
        EXPECT_EQ(dbPatchPage(nullptr, leaf, at, sound, sound), -1);
        EXPECT_EQ(fetch(1000), tbNotAvailable);
        // The buffer still has the word that was written above, so this one matches and the patch
        // is made. The row can be fetched without a new start.
        EXPECT_EQ(dbPatchPage(nullptr, leaf, at, PageWord(page.get() + at, 4), sound), 0);
        EXPECT_EQ(fetch(1000), tbOk);
    });
}

TEST_F(LostPages, ATableWithoutItsRootLeavesTheOthersAlone)
{
    const PageAddr root = dbFindObject(rows)->home;
    emptyPool();
    const Bytes good = damage("db0", root);
    (void)told([&] {
        // The start must succeed with the root lost; only the table it belongs to is not
        // available.
        engine.halt();
        engine.start();
        EXPECT_EQ(fetch(0), tbNotAvailable);
        EXPECT_EQ(fetch(7, others), tbOk);
    });
    // The good root is put back while the engine runs, and the table must work again without
    // another start.
    write("db0", root, good);
    expectAllRows();
}

TEST_F(LostPages, BitsOfALostPageAreNotTouched)
{
    static constexpr const char* name = "Test.Vector";
    static constexpr std::uint32_t bitsOfPage = 32'128;
    {
        TmTxn txn(HERE);
        // Twice the bits of one page, so that the vector has a second page which can be lost
        // alone.
        ASSERT_EQ(bvCreate(txn, name, 2 * bitsOfPage), bvOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    const auto isSet = [](std::uint32_t bit) {
        TmTxn txn(HERE);
        BvHandle* vector;
        bool set = false;
        EXPECT_EQ(bvOpen(txn, name, vector), bvOk);
        EXPECT_EQ(bvTestBits(*vector, {bit, 1}, set), bvOk);
        return set;
    };
    const PageAddr home = dbFindObject(name)->home;
    EXPECT_FALSE(isSet(5));
    PageAddr second;
    {
        // In a block of its own, so that the latch is gone before emptyPool() discards the page.
        const BufPage page = bufLatchPage(home, BufMode::shared);
        second = le32(page.data() + 40);
    }
    emptyPool();
    const Bytes good = damage("db0", second);
    (void)told([&] {
        TmTxn txn(HERE);
        BvHandle* vector;
        ASSERT_EQ(bvOpen(txn, name, vector), bvOk);
        // The range is bits 32119 to 32138: nine on the first page, up to 32127, and eleven on the
        // lost one. The first nine cannot stay set alone, so the transaction can only be aborted.
        EXPECT_EQ(bvSetBits(*vector, {bitsOfPage - 9, 20}), bvInvalid);
        EXPECT_EQ(txn.end(), tmAborted) << "half of the bits had been set";
        EXPECT_FALSE(isSet(bitsOfPage - 9));
        engine.halt();
        engine.start();
        TmTxn later(HERE);
        // Above, the vector could be opened with its second page lost; after a start the open
        // itself is refused.
        EXPECT_EQ(bvOpen(later, name, vector), bvInvalid);
    });
    write("db0", second, good);
    // The first bit of the second page: it can be read again and was never set.
    EXPECT_FALSE(isSet(bitsOfPage));
}

// Makes a space map whose count does not fit its bits. It goes through lvmWritePage(), so the page
// itself reads as a good copy.
static void miscount(PageAddr map)
{
    const PagePointer page = pkNewPage();
    ASSERT_EQ(lvmReadPage(lvDb, map, page.get()), lvmOk);
    DbSmp(page.get()).setZeroBits(500);
    ASSERT_EQ(lvmWritePage(lvDb, map, page.get()), lvmOk);
}

// Returns the number of faults that the audit leaves in its control block. The audit itself must
// end with 0 even when it finds some.
static int audit(bool fix)
{
    AuditControl control{.name = "AUDITDB", .fix = fix};
    EXPECT_EQ(dbAudit(control), 0);
    return control.faults;
}

// All pages of the new map count as taken until an audit.
TEST_F(LostPages, ALostSpaceMapIsReplacedAndMadeAnewByAnAudit)
{
    for (const char* const how : {"lost while it runs", "lost at the start", "with a wrong count"}) {
        SCOPED_TRACE(how);
        emptyPool();
        // Both cases that begin with "lost" damage page 0, the space map; the third gives it a
        // wrong count.
        if (*how == 'l')
            damage("db0", 0);
        else
            miscount(0);
        std::string messages = told([&] {
            // Compares the text, not the pointers. Only the first case goes on without a restart,
            // so there the loss has to be noticed by the running engine.
            if (how != std::string_view("lost while it runs")) {
                engine.halt();
                engine.start();
            }
            TmTxn txn(HERE);
            // The odd keys go between the existing rows and double their number, which takes new
            // pages and so needs the map. The abort then restores the 1000 rows.
            for (std::uint64_t key = 1; key < 2 * rowCount; key += 2) ASSERT_EQ(insert(txn, key), tbOk);
            txn.abort();
        });
        EXPECT_EQ(countOf(messages, "A damaged space map of the database was replaced"), 1) << messages;
        EXPECT_GT(leafOf(1000), 0u);
        expectAllRows();
        EXPECT_EQ(faults(), 1) << "pages that are taken and belong to nothing";
        // The new map counts its pages as taken, so little space is free until the audit with fix
        // has made it right.
        EXPECT_LT(dbGetSpace().free, 2048u);

        const auto restart = [&] {
            engine.halt();
            engine.start();
        };
        messages = told([&] {
            // Without fix the audit only counts the fault. The map stays as it is, so the next
            // start replaces it once more and says so.
            EXPECT_EQ(audit(false), 1);
            restart();
        });
        EXPECT_EQ(countOf(messages, "A damaged space map of the database was replaced"), 1) << messages;
        messages = told([&] {
            // With fix the map is made right for good: the restart after it has nothing to
            // replace.
            EXPECT_EQ(audit(true), 0);
            restart();
        });
        EXPECT_EQ(countOf(messages, "A damaged space map of the database was replaced"), 0) << messages;
        EXPECT_EQ(faults(), 0);
        EXPECT_GT(dbGetSpace().free, 2048u);
    }
}

// Pages that seem to be free may belong to the part of the table that cannot be read.
TEST_F(LostPages, AnAuditFreesNothingWhileATableIsDamaged)
{
    const PageAddr root = dbFindObject(rows)->home;
    emptyPool();
    const Bytes good = damage("db0", root);
    // Taken after the damage and before the audit, so that a difference could only come from the
    // audit.
    const std::uint32_t free = dbGetSpace().free;
    (void)told([] { EXPECT_GT(audit(true), 0); });
    EXPECT_EQ(dbGetSpace().free, free);
    write("db0", root, good);
    EXPECT_EQ(faults(), 0);
}

// The output takes everything and keeps nothing, since only the return code and the message matter
// here.
TEST_F(LostPages, NoBackupLeavesOneOut)
{
    struct : IcOutput {
        bool write(std::span<const std::byte>) override { return true; }
    } output;
    const PageAddr leaf = leafOf(1000);
    emptyPool();
    const Bytes good = damage("db0", leaf);
    const auto backUp = [&] {
        IcProgress progress;
        IcBackup backup(IcBackupType::full, progress);
        // A failure of begin() becomes icFailed, so icPageLost can only come from writing the
        // pages.
        return backup.begin() != icOk ? icFailed : backup.write(output);
    };
    const std::string messages = told([&] {
        EXPECT_EQ(backUp(), icPageLost);
        // A page of zeros instead of a damaged one: the backup must not pass over it as unused.
        write("db0", leaf, Bytes(lvmPageSize));
        EXPECT_EQ(backUp(), icPageLost) << "no page that is taken is empty";
    });
    // One message for both failed backups.
    EXPECT_EQ(countOf(messages, "KVQ0248E Database page " + std::to_string(leaf)), 1) << messages;
    write("db0", leaf, good);
    EXPECT_EQ(backUp(), icOk);
}

// The header page only describes the last backups.
TEST_F(LostPages, TheHeaderOfBackupsIsMadeAnew)
{
    {
        TmTxn txn(HERE);
        IcHeader header{};
        header.series = 7;
        header.number = 2;
        ASSERT_EQ(icUpdateHeader(*dbParticipate(txn), IcField::copyIdUndo, header), icOk);
        ASSERT_EQ(icUpdateHeader(*dbParticipate(txn), IcField::fullRequired, header), icOk);
        // The volume history is the other place that knows the series. It holds 6 and 7, and the
        // header made anew must go on with 7.
        for (const std::uint32_t series : {6, 7}) {
            VolHistRow backup;
            backup.time = 1000 + series;
            backup.type = VolHistType::backupFull;
            backup.series = series;
            ASSERT_EQ(icInsertVolHist(txn, backup), tbOk);
        }
        ASSERT_EQ(txn.end(), tmOk);
    }
    for (const bool isOld : {false, true}) {
        emptyPool();
        // In the first pass the page is damaged. In the second it is written with lvmWritePage(),
        // so it reads as a good copy and is replaced because of its content.
        if (isOld) {
            const PagePointer page = pkNewPage();
            ASSERT_EQ(lvmReadPage(lvDb, dbIchpPage, page.get()), lvmOk);
            putLe16(page.get() + 40, 1);
            ASSERT_EQ(lvmWritePage(lvDb, dbIchpPage, page.get()), lvmOk);
        } else {
            damage("db0", dbIchpPage);
        }
        const std::string messages = told([&] {
            engine.halt();
            engine.start();
        });
        EXPECT_EQ(countOf(messages, "KVQ0363W"), 1) << messages;
        EXPECT_TRUE(icReadHeader().fullRequired);
        EXPECT_EQ(icReadHeader().series, 7u);
        expectAllRows();
        EXPECT_EQ(faults(), 0);
    }
}

// ---- Rollbacks and restarts ----------------------------------------------------------------------------------------

TEST_F(LostPages, ARollbackThatNeedsALostPageKeepsItsLocks)
{
    TmTxnDesc* txn;
    // Begun by hand and not as a TmTxn, because the test calls tmAbort() itself and the
    // transaction is still unfinished when the engine halts.
    ASSERT_EQ(tmBegin(HERE, txn), tmOk);
    ASSERT_EQ(tmLock(HERE, txn, LockType{1}, 1, "rows", LockMode::exclusive), lockGranted);
    // Keys at the beginning, in the middle and at the end of the table. Only the leaf of 1001 gets
    // lost, so the undo meets good pages and a lost one.
    for (const std::uint64_t key : {1, 1001, 1999}) ASSERT_EQ(insert(txn, key), tbOk);
    // Looked up after the inserts, as an insert may split a leaf and move the key to another page.
    const PageAddr leaf = leafOf(1001);
    emptyPool();
    const Bytes good = damage("db0", leaf);
    std::string messages = told([&] { tmAbort(txn); });
    EXPECT_EQ(countOf(messages, "cannot be undone: no volume has a good copy of database page " + std::to_string(leaf)),
              1)
        << messages;
    {
        TmTxn other(HERE);
        // The changes could not be undone, so the lock must still keep others away from them. Work
        // on another table goes on as usual.
        EXPECT_EQ(tmLock(HERE, other, LockType{1}, 1, "rows", LockMode::shared, false), lockConflict);
        EXPECT_EQ(insert(other, 8, others), tbOk);
        EXPECT_EQ(other.end(), tmOk);
    }
    engine.halt();
    // Tried twice, since a start that failed must leave everything as it was for the next one.
    for (int i = 0; i < 2; i++) {
        messages = told([&] { EXPECT_NE(startEngine(), 0); });
        EXPECT_EQ(countOf(messages, "it needs page " + std::to_string(leaf) +
                                        ", and no volume has a good copy of it (" + (engine.folder / "db0") + ")"),
                  1)
            << messages;
    }
    write("db0", leaf, good);
    engine.start();
    // The start with the good page finishes the undo: 1, 1001 and 1999 are gone, while row 8 of
    // the other transaction was committed and stays.
    expectAllRows();
    EXPECT_EQ(fetch(8, others), tbOk);
    EXPECT_EQ(faults(), 0);
}

TEST_F(LostPages, ASavePointThatNeedsALostPageLeavesOnlyTheAbort)
{
    TmTxn txn(HERE);
    PageAddr leaf;
    Bytes good;
    {
        // The destructor of the save point undoes the three inserts at the end of the block, when
        // the leaf is already lost.
        const DbSavePoint savePoint(*dbParticipate(txn));
        for (const std::uint64_t key : {1, 1001, 1999}) ASSERT_EQ(insert(txn, key), tbOk);
        leaf = leafOf(1001);
        emptyPool();
        good = damage("db0", leaf);
        // told() cannot be used, because the messages come from the destructor at the closing
        // brace. The capture is ended right after it.
        testing::internal::CaptureStderr();
    }
    (void)testing::internal::GetCapturedStderr();
    write("db0", leaf, good);
    // The row is still there, as it could not be undone. The transaction can therefore not be
    // committed, and its abort removes the row now that the page is good.
    EXPECT_EQ(fetch(1001), tbOk);
    EXPECT_EQ(txn.end(), tmAborted);
    expectAllRows();
}

// The restart does without a lost page that was freed, but not without one that still has rows.
TEST_F(LostPages, ARestartNeedsOnlyWhatTheLogCannotTell)
{
    const PageAddr changed = leafOf(1000), freed = leafOf(200);
    emptyPool();
    // The content with row 1000 still in it, used below as a copy that is sound but too old.
    const Bytes old = read("db0", changed);
    {
        TmTxn txn(HERE);
        ASSERT_EQ(remove(txn, 1000), tbOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    // The removal of row 1000 is written to its page before the checkpoint, so that the restart,
    // which begins from there, no longer finds it in the log.
    emptyPool();
    dbCheckpointAndWait();
    std::set<std::uint64_t> wanted;
    filesKeepUnsynced(engine.folder / "journal");
    {
        TmTxn txn(HERE);
        ASSERT_EQ(insert(txn, 1001), tbOk);
        // Removes 100 rows around key 200. A leaf holds no more than about 40 of them, so all rows
        // of that leaf lie within 100 to 298 and it becomes empty.
        for (std::uint64_t key = 100; key < 300; key += 2) ASSERT_EQ(remove(txn, key), tbOk);
        for (std::uint64_t key = 3000; key < 3300; key++) ASSERT_EQ(insert(txn, key), tbOk);
        ASSERT_EQ(txn.end(), tmOk);
        // Scanned after the commit; this is what the restart has to bring back.
        ASSERT_EQ(scan(wanted), tbNotFound);
    }
    // The order matters: power goes first, so that the halt cannot put the files in order, and the
    // unsynced part of the journal is dropped once the engine is down.
    filesCutPower();
    engine.halt();
    filesLoseUnsynced(engine.folder / "journal");

    damage("db0", freed);
    const Bytes good = damage("db0", changed);
    // Twice with the damaged page, then with the old one. Each start must fail and name this page,
    // although the freed leaf is damaged too.
    for (int i = 0; i < 3; i++) {
        if (i == 2) write("db0", changed, old); // lacks a change that was made before the last checkpoint
        const std::string messages = told([&] { EXPECT_NE(startEngine(), 0); });
        EXPECT_EQ(countOf(messages, "it needs page " + std::to_string(changed) + ","), 1) << messages;
    }
    // Only this page is repaired. The freed leaf stays damaged and the start must do without it.
    write("db0", changed, good);
    (void)told([&] { engine.start(); });
    std::set<std::uint64_t> keys;
    EXPECT_EQ(scan(keys), tbNotFound);
    EXPECT_EQ(keys, wanted);
    EXPECT_EQ(faults(), 0);
}

// Pages are lost and repaired while rows are changed at random. A change that was refused must change nothing.
TEST_F(LostPages, NothingIsHalfDoneWhateverIsLost)
{
    const unsigned seed = std::random_device{}();
    // The seed differs from run to run; a failure shows it, so that the run can be repeated.
    SCOPED_TRACE(testing::Message() << "seed " << seed);
    std::mt19937 random(seed);
    // What the table must hold: it follows just the changes that were accepted.
    std::set<std::uint64_t> model;
    ASSERT_EQ(scan(model), tbNotFound);
    int refused = 0;
    (void)told([&] {
        for (int round = 0; round < 30; round++) {
            emptyPool();
            std::map<PageAddr, Bytes> lost;
            for (int i = 0; i < 12; i++) {
                const PageAddr page = 3 + random() % 100;
                // A page that is drawn twice is damaged once, as a second damage() would undo the
                // first and spoil the saved content.
                if (!lost.contains(page)) lost[page] = damage("db0", page);
            }
            TmTxn txn(HERE);
            for (int i = 0; i < 300; i++) {
                const std::uint64_t key = random() % 3000;
                const bool isThere = model.contains(key);
                // Keys up to 2999 are drawn, and the model decides whether the row is removed or
                // inserted. So tbNotAvailable is the only refusal that can be right.
                const TbRc rc = isThere ? remove(txn, key) : insert(txn, key);
                if (rc != tbNotAvailable) {
                    ASSERT_EQ(rc, tbOk) << key;
                    isThere ? (void)model.erase(key) : (void)model.insert(key);
                } else {
                    refused++;
                }
                // Happens six times in a round, at 0, 50 and so on to 250. Without it pages would
                // stay in the pool and few changes would meet a lost one.
                if (i % 50 == 0) emptyPool();
            }
            ASSERT_EQ(txn.end(), tmOk);
            // The changes must be on the volume before the loop looks at the pages there.
            emptyPool();
            for (const auto& [page, good] : lost) // a page that can be read was freed and is in use again
                if (lvmReadPage(lvDb, page, pkNewPage().get()) != lvmOk) write("db0", page, good);
            std::set<std::uint64_t> keys;
            ASSERT_EQ(scan(keys), tbNotFound) << round;
            ASSERT_EQ(keys, model) << round;
            ASSERT_EQ(faults(), 0) << round;
        }
    });
    // Of 9000 changes at least this many must have met a lost page, or the test has shown little.
    EXPECT_GT(refused, 100);
}
