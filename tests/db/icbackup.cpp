// Backups of the database, and restores from them.
#include "db/icbackup.h"

#include <thread>

#include "db/db.h"
#include "db/db_private.h"
#include "db/icrestore.h"
#include "db/icvolhist.h"
#include "kernel/pkthread.h"
#include "platform/file.h"
#include "platform/pointcontrol.h"
#include "start/engine.h"
#include "support/engine.h"

#include <gtest/gtest.h>

namespace
{
// Writes backups to memory while other threads change the table, restores them over the volumes of
// a halted engine and checks the rows. One object takes the stream of a backup and later gives it
// back to the restore, and its hook lets a test note what was committed while pages were still
// being written. Writers supply a steady mix of commits and rollbacks, and expectRows() knows from
// the key pattern which rows must exist. A restore goes in a fixed order: volumes, pages, log,
// transactions, and at last the database.
struct Stored final : IcOutput, IcInput { // a stream in memory
    bool write(std::span<const std::byte> data) override
    {
        // Recognises the header of a record of pages by its size and its kind in byte 7.
        if (atPages && data.size() == icRecordHeader && data[7] == std::byte{2}) atPages();
        bytes.insert(bytes.end(), data.begin(), data.end());
        // The data is stored even when the call reports failure. With fullAt = 10'000 the write
        // that reaches 10'000 bytes is the first to fail.
        return bytes.size() < fullAt;
    }
    bool read(std::span<std::byte> data) override
    {
        // Gives all the bytes asked for or none, and a failed read does not move the position.
        if (bytes.size() - at < data.size()) return false;
        std::copy_n(bytes.begin() + static_cast<std::ptrdiff_t>(at), data.size(), data.begin());
        at += data.size();
        return true;
    }
    void tellDamaged() override { isDamaged = true; }

    std::function<void()> atPages; // called before each record of pages
    std::vector<std::byte> bytes;
    std::size_t at = 0, fullAt = SIZE_MAX;
    bool isDamaged = false;
};

constexpr const char* tableName = "Test.Rows";
constexpr std::uint32_t writers = 4;

// Text that follows from the key lets a reader check it without a copy. Key 1 gives 20 + 7919 %
// 400 = 339 times 'b'; lengths run from 20 to 419.
std::string textOf(std::uint64_t key) { return std::string(20 + key * 7919 % 400, static_cast<char>('a' + key % 26)); }

int store(std::uint32_t writer, std::uint32_t from, bool commits)
{
    TmTxn txn(HERE);
    TbHandle* table;
    EXPECT_EQ(tbShare(txn, tableName, table), tbOk);
    for (std::uint32_t key = from; key < from + 30; key++) {
        const std::string text = textOf(key);
        const TbColValue row[] = {writer, key, text};
        EXPECT_EQ(tbInsert(*table, row), tbOk);
    }
    // Deletes the first of every three, so 20 of the 30 rows stay: from = 0 leaves 1, 2, 4, 5 and
    // so on up to 29.
    for (std::uint32_t key = from; key < from + 30; key += 3) {
        const TbColValue row[] = {writer, key};
        EXPECT_EQ(tbDelete(*table, row), tbOk);
    }
    // Without a commit the destructor rolls the rows back.
    return commits ? txn.end() : tmOk;
}

class Writers
{
public:
    Writers()
    {
        for (std::uint32_t i = 0; i < writers; i++) threads.emplace_back([this, i] { run(i); });
    }
    ~Writers()
    {
        // Must come before the joins, since the threads run until they see it. Each finishes its
        // round first.
        ends = true;
        for (std::thread& thread : threads) thread.join();
    }
    void awaitMore() const
    {
        // Waits for 50 more committed transactions of 30 keys from each writer, one writer after
        // the other.
        for (const auto& done : committed)
            for (const std::uint32_t enough = done + 50 * 30; done < enough;) pkDelayThread(1);
    }
    std::array<std::atomic<std::uint32_t>, writers> committed{}; // keys of each writer; every third is deleted

private:
    void run(std::uint32_t writer)
    {
        for (std::uint32_t next = 0; !ends; next += 30) {
            EXPECT_EQ(store(writer, next, true), tmOk);
            // Set after the commit has returned, so the number may lag behind the database but is
            // not ahead of it.
            committed[writer] = next + 30;
            // Rolled back: keys from a million up must not turn up after a restore.
            store(writer, next + 1'000'000, false);
        }
    }
    std::atomic<bool> ends{false};
    std::vector<std::thread> threads;
};

using Counts = std::array<std::uint32_t, writers>;

IcRc backUp(IcBackupType type, Stored& stream)
{
    IcProgress progress;
    IcBackup backup(type, progress);
    // An early return leaves the backup without a commit, and its destructor ends it.
    if (const IcRc rc = backup.begin()) return rc;
    if (const IcRc rc = backup.write(stream)) return rc;
    return backup.commit("FILES", {"/vol1"});
}

// Expects at least the rows of the committed keys, and only whole transactions.
void expectRows(const Counts& committed)
{
    TmTxn txn(HERE);
    TbHandle* table;
    ASSERT_EQ(tbOpen(txn, tableName, table), tbOk);
    ASSERT_EQ(tbSearchBounds(*table, {}), tbOk);
    std::array<std::set<std::uint64_t>, writers> found;
    for (TbRow row; tbFetchNext(*table, row) == tbOk;) {
        const std::uint64_t key = row[1].number();
        EXPECT_EQ(row[2].text(), textOf(key));
        found[row[0].number()].insert(key);
    }
    for (std::uint32_t i = 0; i < writers; i++) {
        // Of 60 committed keys 40 rows must exist. There may be more, as writers went on after the
        // count was noted.
        EXPECT_GE(found[i].size(), committed[i] / 3 * 2);
        EXPECT_EQ(found[i].size() % 20, 0u) << "half a transaction";
        std::uint64_t next = 1;
        for (const std::uint64_t key : found[i]) {
            ASSERT_EQ(key, next);
            // Follows the pattern 1, 2, 4, 5, 7, 8: one step after a key with remainder 1, else
            // two. A lost row or one that was rolled back breaks it.
            next += next % 3 == 1 ? 1 : 2;
        }
    }
}

void createTable()
{
    TmTxn txn(HERE);
    ASSERT_EQ(tbCreate(txn, tableName, {3, 2, 0}), tbOk);
    ASSERT_EQ(txn.end(), tmOk);
}

// Restores over the volumes of a halted engine. With `keepsLog` the log brings the database to its latest state.
void restore(std::initializer_list<Stored*> streams, bool keepsLog)
{
    ASSERT_EQ(startVolumesToRestore(keepsLog), 0);
    if (keepsLog) {
        ASSERT_EQ(startLog({}), 0);
    }
    ASSERT_TRUE(dbBeginRestore());
    std::unique_ptr<IcRestore> backup;
    // The full backup comes first and later ones overwrite its pages. Only the last reader is
    // kept, as its content and its log describe the state to reach.
    for (Stored* const stream : streams) {
        stream->at = 0;
        backup = std::make_unique<IcRestore>(*stream);
        ASSERT_TRUE(backup->readContent());
        ASSERT_TRUE(backup->readPages(true));
    }
    if (keepsLog) {
        ASSERT_TRUE(dbFormatMaps(backup->content.databasePages, UINT32_MAX));
    } else {
        // The new log goes on at the LSN where the backup ended, so that new records get higher
        // LSNs than the restored pages carry.
        ASSERT_EQ(logFormat(backup->endLsn), 0);
        ASSERT_EQ(startLog({}), 0);
        dbFormatRestored(backup->content.installId, backup->content.databasePages);
    }
    ASSERT_EQ(startTransactions({}), 0);
    // Called by openDatabase(). Without the old log, the log in the backup has to complete the
    // state; with it, that log is just repeated and the kept one is read on from endLsn.
    const auto bringForward = [&] {
        if (!keepsLog) return backup->readLog(IcRestore::Log::complete);
        if (!backup->readLog(IcRestore::Log::repeat)) return false;
        icOnlineMediaRedo(backup->endLsn);
        return true;
    };
    ASSERT_EQ(openDatabase(bringForward), 0);
    dbEndRestore();
    haltEngine();
}

void restoreAndExpect(std::initializer_list<Stored*> streams, const Counts& committed)
{
    TestEngine other{{.megabytes = 33}};
    other.halt();
    restore(streams, false);
    other.start();
    expectRows(committed);
}
} // namespace

TEST(DatabaseBackup, WhatWasCommittedBeforeItsEndComesBackWhole)
{
    Stored full, changes;
    Counts atFull{}, atChanges{};
    {
        TestEngine engine{{.megabytes = 33}};
        createTable();
        const Writers working;
        const auto note = [&working](Counts& counts) {
            // Runs before each record of pages, so the numbers of the last such record remain.
            // What was committed by then must be in the backup.
            return [&] { std::copy(working.committed.begin(), working.committed.end(), counts.begin()); };
        };
        full.atPages = note(atFull);
        changes.atPages = note(atChanges);
        working.awaitMore();
        // Refused before anything is written, so the same stream can take the full backup next.
        ASSERT_EQ(backUp(IcBackupType::incremental, full), icFullRequired);
        ASSERT_EQ(backUp(IcBackupType::full, full), icOk);
        working.awaitMore();
        ASSERT_EQ(backUp(IcBackupType::incremental, changes), icOk);
        working.awaitMore();
    }
    EXPECT_GT(atFull[0], 0u);
    EXPECT_GT(atChanges[0], atFull[0]);
    restoreAndExpect({&full}, atFull);
    restoreAndExpect({&full, &changes}, atChanges);
}

TEST(DatabaseBackup, WhoHasMarkedAPageAndNotYetChangedItIsAwaited)
{
    Stored full, first, second;
    {
        TestEngine engine{{.megabytes = 33}};
        createTable();
        ASSERT_EQ(backUp(IcBackupType::full, full), icOk);
        // The point is held before the thread starts, or the thread could run past it.
        pointHold("ic.backup.choose");
        std::thread backup([&first] { EXPECT_EQ(backUp(IcBackupType::incremental, first), icOk); });
        ASSERT_TRUE(pointAwait("ic.backup.choose"));
        pointHold("ic.marked");
        std::thread writer([] { EXPECT_EQ(store(0, 0, true), tmOk); });
        ASSERT_TRUE(pointAwait("ic.marked"));
        const std::uint32_t marks = icGetChangedPages();
        pointRelease("ic.backup.choose");
        while (icGetChangedPages() >= marks) pkDelayThread(1);
        pointsForget();
        writer.join();
        backup.join();
        ASSERT_EQ(store(0, 30, true), tmOk);
        ASSERT_EQ(backUp(IcBackupType::incremental, second), icOk);
    }
    restoreAndExpect({&full, &first, &second}, {60});
}

TEST(DatabaseBackup, OneThatFailsLeavesAllToTheNext)
{
    Stored full, failed, changes;
    {
        TestEngine engine{{.megabytes = 33}};
        createTable();
        ASSERT_EQ(store(0, 0, true), tmOk);
        ASSERT_EQ(backUp(IcBackupType::full, full), icOk);
        ASSERT_EQ(store(0, 30, true), tmOk);
        failed.fullAt = 10'000;
        ASSERT_EQ(backUp(IcBackupType::incremental, failed), icOutputFailed);
        EXPECT_FALSE(icIsBackupRunning());
        runAndKill(engine, [] {
            pointEnd("ic.backup.pages");
            Stored lost;
            (void)backUp(IcBackupType::incremental, lost);
        });
        ASSERT_EQ(store(0, 60, true), tmOk);
        // Neither the failed backup nor the killed one may have used up the marks, so this one
        // must contain the keys 30 to 89.
        ASSERT_EQ(backUp(IcBackupType::incremental, changes), icOk);
        EXPECT_EQ(icGetIncrementalCount(), 1u);
    }
    restoreAndExpect({&full, &changes}, {90});
}

TEST(DatabaseBackup, IsNeverTakenForSoundWhenItIsDamaged)
{
    Stored stream;
    TestEngine engine;
    createTable();
    ASSERT_EQ(store(0, 0, true), tmOk);
    ASSERT_EQ(backUp(IcBackupType::full, stream), icOk);
    const auto isSound = [&stream] {
        stream.at = 0;
        IcRestore backup(stream);
        // The steps of restore(), but just to check the stream, as the engine is running on its
        // own database.
        return backup.readContent() && backup.readPages(false) && backup.readLog(IcRestore::Log::check);
    };
    EXPECT_TRUE(isSound());
    // Each of the first 600 bytes is tried, then one in 9973: 600, 10573 and so on. The second
    // flip restores the byte before the next round.
    for (std::size_t at = 0; at < stream.bytes.size(); at += at < 600 ? 1 : 9973) {
        stream.bytes[at] ^= std::byte{0x10};
        EXPECT_FALSE(isSound()) << at;
        stream.bytes[at] ^= std::byte{0x10};
    }
    stream.bytes.pop_back();
    EXPECT_FALSE(isSound());
}

// The database has grown since the backup.
TEST(DatabaseBackup, ItsLogLeadsToTheLatestState)
{
    Stored full;
    TestEngine engine{{.megabytes = 33, .databaseMegabytes = 9}};
    ASSERT_EQ(icSetLogMode(LogMode::rollForward), icOk);
    createTable();
    ASSERT_EQ(backUp(IcBackupType::full, full), icOk);
    const std::string more = engine.makeVolume("more", 13);
    ASSERT_EQ(lvmAddVol(lvDb, more), lvmOk);
    ASSERT_EQ(dbExtend(12), dbOk);
    Counts committed{};
    // `next` is the number in `committed` itself, so it is right when the loop ends. 9 * 256 =
    // 2304 pages are what the 9 megabytes of the backup held, so rows must lie in the added part
    // too.
    for (std::uint32_t& next = committed[0]; dbGetUsage().pagesInUse < 9 * 256; next += 30)
        ASSERT_EQ(store(0, next, true), tmOk);
    const std::uint32_t pages = dbGetUsage().pagesInUse;
    EXPECT_EQ(backUp(IcBackupType::incremental, full), icFullRequired);
    engine.halt();
    // Both database volumes go, so the rows can come only from the backup and the log that was
    // kept.
    ASSERT_EQ(fileRemove(more), 0);
    ASSERT_EQ(fileRemove(engine.folder / "db0"), 0);
    restore({&full}, true);
    engine.start();
    expectRows(committed);
    EXPECT_EQ(dbGetUsage().pagesInUse, pages);
}
