// Databases with lost and wrong rows: the audit finds the faults.
#include <random>

#include "accounts/accounts.h"
#include "bitfile/bfauditdb.h"
#include "bitfile/bfquery.h"
#include "bitfile/bftables.h"
#include "db/bv.h"
#include "inventory/imdelete.h"
#include "messages/admin.h"
#include "platform/file.h"
#include "storage/disk/ds_private.h"
#include "storage/ssaudit.h"
#include "support/adminclient.h"
#include "support/objects.h"
#include "support/server.h"
#include "support/storedtables.h"

namespace
{
// Searches a list of differences for lost rows, which start with a minus, in the tables that lead
// to stored data. The names are beginnings: "- AF.Vol.S" finds AF.Vol.Segments but lets
// AF.Vol.Clusters and AF.Vol.Partial.Bitfiles pass. Rows that were added do not matter, and an
// empty text gives true.
bool keepsFiles(const std::string& difference)
{
    for (const char* const table :
         {"- DF.Bitfiles", "- DF.Segments", "- DF.Vol", "- AF.Bitfiles", "- AF.Segments", "- AF.Vol.S", "- BF.Super"})
        if (difference.find(table) != difference.npos) return false;
    return true;
}

// For a sequential pool, the audit cannot make these tables again when all their rows are lost.
bool isUnique(const std::string& table) { return table == "SS.Classes" || table == "AS.Segments"; }

// Runs its tests for a disk pool and for a sequential pool. The usual course is to halt the
// server, take a copy of the tables, damage some rows, audit, compare with the copy and restore it
// for the next damage.
class StorageAudit : public testing::TestWithParam<Strategy>
{
protected:
    StorageAudit();
    static bool isOnDisk() { return GetParam() == Strategy::disk; }
    void makePool() const;

    // Both readAll() and restore() go by this list, so a change to a table outside it is neither
    // noticed nor undone. The tests of cached copies and of shredding read their own tables by
    // name.
    static const std::vector<std::string> names;
    static StoredTables readAll() { return readTables(names); }
    static void restore(const StoredTables& before) { restoreTables(before, names); }
    static int audit(bool fixes) // the number of faults left; -1: the audit failed
    {
        // Both audits add to the same control, storage first; when that one fails, the other does
        // not run. With fixes, faults that were mended are not in the result, so 0 after
        // audit(true) means that nothing is left.
        AuditControl control{.name = "AUDITDB", .fix = fixes, .detail = true};
        return ssAudit(control) || bfAudit(control) ? -1 : control.faults;
    }
    void inDatabase(const std::function<void()>& work) const // while the server is halted
    {
        // The inventory is started around the work and stopped after it, since no running server
        // does so here.
        server.workInDatabase([&] {
            EXPECT_EQ(imInit(true), 0);
            work();
            imHalt();
            return 0;
        });
    }
    // Retrieves the file and throws its data away. It shows that the file can be reached and read
    // to its end, but does not compare the content.
    static bool canRead(std::uint64_t id)
    {
        BfSession session;
        return bfRtrv(session, id, {}, {[](auto) { return 0; }}) == bfOk;
    }
    bool canReadAll() const { return std::all_of(files.begin(), files.end(), canRead); }

    TestServer server;
    // The ids that must stay readable; whoever deletes a file also has to take it out here. The
    // order counts: the last entry is the one file left of an aggregate whose first two files were
    // deleted, and the three before it share the aggregate of 400'000 bytes each.
    std::vector<std::uint64_t> files;
};

// A table without rows is missing from the copy that readAll() returns, which is why tests ask
// with contains() before they use at().
const std::vector<std::string> StorageAudit::names{"SS.Globals",
                                                   "SS.Classes",
                                                   "SS.Pools",
                                                   "SS.Pool.Ids",
                                                   "SS.Volume.Names",
                                                   "SS.Volume.Ids",
                                                   "SS.Pool.Contents",
                                                   "DS.Volume.Status",
                                                   "DS.Segments",
                                                   "DS.Overflow",
                                                   "BF.Aggregated.Bitfiles",
                                                   "BF.Super.Bitfiles",
                                                   "BF.Aggregate.Attributes",
                                                   "BF.Attributes",
                                                   "DF.Bitfiles",
                                                   "DF.Damaged",
                                                   "DF.Clusters",
                                                   "DF.MigrCandidates",
                                                   "DF.MigrBitfiles",
                                                   "DF.Segments",
                                                   "DF.Vol.Contents",
                                                   "AS.Volume.Status",
                                                   "AS.Volume.Assignment",
                                                   "AS.Segments",
                                                   "AF.Bitfiles",
                                                   "AF.Segments",
                                                   "AF.Vol.Segments",
                                                   "AF.Vol.Partial.Bitfiles",
                                                   "AF.Clusters",
                                                   "AF.Vol.Clusters",
                                                   "AF.Damaged",
                                                   "Collocation.Groups",
                                                   "Collocation.Group.Ids",
                                                   "Collocation.Group.Member",
                                                   "Collocation.Group.Member.Ids"};

// Brings BACKUPPOOL into the form that the parameter asks for. Node ANN must exist already, as it
// becomes a member of a group, and the pool must still be empty, as the sequential form deletes
// it.
void StorageAudit::makePool() const
{
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    for (const char* const command : // the audit cannot make an empty pool again when its class is not the only one
         {"DELETE STGPOOL YARD", "DELETE STGPOOL TOWER", "DELETE STGPOOL ROOF", "DELETE DEVCLASS WALL"})
        EXPECT_EQ(joe.run(command).rc, RC_OK) << command;
    const std::string classOfFiles =
        "DEFINE DEVCLASS FILES DEVTYPE=FILE MAXCAPACITY=1M DIRECTORY=" + std::string(server.folder / "");
    // The sequential pool takes over the name of the deleted one, so the tests can use BACKUPPOOL
    // in both forms. The class comes first because the new pool refers to it.
    const std::vector<std::string> onDisk{"DEFINE VOLUME BACKUPPOOL one FORMATSIZE=3 WAIT=YES"},
        sequential{classOfFiles, "DELETE STGPOOL BACKUPPOOL", "DEFINE STGPOOL BACKUPPOOL FILES MAXSCRATCH=100"};
    for (const std::string& command : isOnDisk() ? onDisk : sequential)
        EXPECT_EQ(joe.run(command).rc, RC_OK) << command;
    // OTHERS gets no member, so the audit also meets a group to which nobody belongs.
    for (const char* const command :
         {"DEFINE COLLOCGROUP FRIENDS", "DEFINE COLLOCGROUP OTHERS", "DEFINE COLLOCMEMBER FRIENDS ANN"})
        EXPECT_EQ(joe.run(command).rc, RC_OK) << command;
}

// Stores single files and aggregates, and deletes some of the files.
StorageAudit::StorageAudit()
{
    server.addSystemAdmin("JOE", "joes");
    server.add(NodeRegistration{.name = "ANN", .password = "secret"});
    const std::uint32_t node = admGetNodeId("ANN").value_or(0);
    const std::uint32_t fs = addHome(node);
    // Comes after the node and before the first file: makePool() names ANN in a command and may
    // delete the pool.
    makePool();
    int number = 0;
    // The running number gives each object a name of its own; otherwise a new backup would replace
    // the active one of the same name.
    const auto add = [&](std::uint64_t size) {
        return store(BackupObject{node, fs, ImState::active, ImObject::file, "/", std::to_string(number++)}, size);
    };
    std::vector<std::uint64_t> single;
    for (int i = 0; i < 20; i++) {
        single.push_back(add(100));
        // One call for each file keeps these twenty apart from each other, while the files below
        // go three to a call and form aggregates.
        storeData({single.back()}, 100);
    }
    TmTxn txn(HERE);
    for (std::size_t i = 0; i < single.size(); i++) {
        std::uint32_t deleted = 0;
        // Keeps the odd numbers and those above 10. So 0, 2, 4, 6, 8 and 10 are deleted and 14
        // files stay, which leaves gaps among the first ones and an unbroken row at the end.
        if (i % 2 || i > 10)
            files.push_back(single[i]);
        else
            EXPECT_EQ(imDeleteObject(txn, {.id = single[i]}, deleted), imOk);
    }
    EXPECT_EQ(txn.end(), tmOk);
    // Three aggregates of very different size: 120'000, 1'200'000 and 1500 bytes. The order is
    // used elsewhere, where tests pick files by counting from the end.
    for (const std::uint64_t size : {40'000, 400'000, 500}) {
        const std::vector<std::uint64_t> together{add(size), add(size), add(size)};
        storeData(together, size);
        files.insert(files.end(), together.begin(), together.end());
    }
    TmTxn deletes(HERE);
    // Deletes the first two files of the last aggregate. Its third file then lies behind a gap
    // that no neighbour describes, a case for which several tests make an exception.
    for (const auto file : {files.end() - 3, files.end() - 2}) {
        std::uint32_t deleted = 0;
        EXPECT_EQ(imDeleteObject(deletes, {.id = *file}, deleted), imOk);
    }
    EXPECT_EQ(deletes.end(), tmOk);
    // Takes the same two ids out of the list after the commit; the last file moves up and stays
    // files.back().
    files.erase(files.end() - 3, files.end() - 1);
}

} // namespace

// Builds a random database with the server running, then demands two things: an audit of the
// untouched tables changes nothing, and any one table can be emptied without losing the way to the
// files.
TEST_P(StorageAudit, HasNothingToSayAfterAnyMixOfChanges)
{
    const unsigned seed = std::random_device()();
    // Shows the seed when an expectation fails, so that the same sequence can be tried again.
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    const std::uint32_t node = admGetNodeId("ANN").value_or(0);
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    // A larger volume makes room for the random files, which may reach 300'000 bytes each.
    if (isOnDisk()) (void)joe.run("DEFINE VOLUME BACKUPPOOL two FORMATSIZE=30 W=Y");
    for (int round = 0; round < 60; round++) {
        // About four files in five are small, up to 3000 bytes; the others go up to 300'000. The 1
        // in front keeps out files without data.
        const std::uint64_t size = 1 + random() % (random() % 5 ? 3000 : 300'000);
        std::vector<std::uint64_t> together;
        // Between none and five files are stored together, so a round can bring nothing, a single
        // file or an aggregate. Odd rounds store archives and even ones backups.
        for (int i = random() % 6; i > 0; i--) {
            const std::string name = std::to_string(round) + "." + std::to_string(i);
            together.push_back(round % 2
                                   ? store(ArchiveObject{node, 1, ImObject::file, "/", name}, size)
                                   : store(BackupObject{node, 1, ImState::active, ImObject::file, "/", name}, size));
        }
        storeData(together, size);
        files.insert(files.end(), together.begin(), together.end());
        TmTxn txn(HERE);
        for (int i = random() % 4; i > 0 && !files.empty(); i--) {
            std::uint32_t deleted = 0;
            const auto victim = files.begin() + static_cast<std::ptrdiff_t>(random() % files.size());
            ASSERT_EQ(imDeleteObject(txn, {.id = *victim}, deleted), imOk);
            // Takes the victim out of the list at once, so that the same file cannot be drawn
            // twice in a transaction.
            files.erase(victim);
        }
        ASSERT_EQ(txn.end(), tmOk);
    }
    server.halt();
    inDatabase([] {
        const StoredTables before = readAll();
        // An undamaged database must pass with corrections allowed, and must come out of it row
        // for row as it was.
        EXPECT_EQ(audit(true), 0);
        EXPECT_EQ(differenceOf(before, readAll()), "");
        for (const std::string& name : names) {
            SCOPED_TRACE(name);
            if (!before.contains(name) || (!isOnDisk() && isUnique(name))) continue;
            // Empties the whole table, so no neighbouring row can serve as a model and the content
            // must come from other tables. A result with other values is accepted as long as
            // keepsFiles() finds the way to the data.
            for (const StoredRow& row : before.at(name)) removeRow(name, row);
            EXPECT_EQ(audit(true), 0);
            const std::string difference = differenceOf(before, readAll());
            EXPECT_TRUE(keepsFiles(difference)) << difference.substr(0, 2000);
            restore(before);
        }
    });
    server.start();
    EXPECT_TRUE(canReadAll());
}

// Removes one row at a time and demands that the audit first reports it without changing anything,
// then makes it again, and afterwards finds nothing more.
TEST_P(StorageAudit, MakesAnyRowAgainThatIsLost)
{
    server.halt();
    inDatabase([&] {
        const StoredTables before = readAll();
        // Makes sure that the stored files really fill the table that is special to this kind of
        // pool; without rows it would be passed over in silence.
        EXPECT_TRUE(before.contains(isOnDisk() ? "DS.Overflow" : "AF.Vol.Partial.Bitfiles"));
        EXPECT_EQ(audit(false), 0);
        for (const auto& [name, rows] : before)
            for (std::size_t i = 0; i < rows.size(); i++) {
                // Keeps the first three rows and the last four. Of 20 rows, the indexes 0 to 2 and
                // 16 to 19 are tried.
                if (i > 2 && i + 4 < rows.size()) continue; // the middle rows are like the first ones
                const StoredRow& row = rows[i];
                SCOPED_TRACE(name + ": " + textOf(row));
                if (name == "SS.Classes" && row[0].text != "DISK") continue;
                removeRow(name, row);
                const StoredTables damaged = readAll();
                EXPECT_GT(audit(false), 0);
                EXPECT_EQ(differenceOf(damaged, readAll()), "") << "it has changed something";
                EXPECT_EQ(audit(true), 0);
                // The row of the last file says where it lies behind two deleted neighbours. Once
                // lost, its exact values cannot be expected back.
                const bool isPlaceAmongDeleted = name == "BF.Aggregated.Bitfiles" && row[1].number == files.back();
                const std::string difference = differenceOf(before, readAll());
                const bool hasMore = name == "SS.Pools" || name.starts_with("AS.");
                // For these tables a row with other values is good enough if no data is lost by
                // it; elsewhere the result must equal the original. SS.Pools and the AS tables
                // fall under this only with a sequential pool.
                if (name == "SS.Globals" || name == "DS.Overflow" || name == "DS.Volume.Status" ||
                    isPlaceAmongDeleted || (hasMore && !isOnDisk()))
                    EXPECT_TRUE(keepsFiles(difference)) << difference;
                else
                    EXPECT_EQ(difference, "");
                EXPECT_EQ(audit(false), 0);
                restore(before);
                // Checks that the restored tables are in order before the next row goes, so one
                // failure does not spill over into the following rows.
                EXPECT_EQ(audit(true), 0);
            }
    });
    server.start();
    EXPECT_TRUE(canReadAll());
}

// Takes the same kind of entry from two tables at once, the contents of the volume and its
// segments. Neither can be copied from the other, so both have to follow from the remaining
// tables, and exactly.
TEST_P(StorageAudit, MakesAPlaceAgainOfWhichTheVolumeKnowsNothing)
{
    server.halt();
    inDatabase([] {
        const StoredTables before = readAll();
        const auto tables =
            isOnDisk() ? std::pair("DF.Vol.Contents", "DS.Segments") : std::pair("AF.Vol.Segments", "AS.Segments");
        removeRow(tables.first, before.at(tables.first).back());
        removeRow(tables.second, before.at(tables.second).back());
        EXPECT_EQ(audit(true), 0);
        EXPECT_EQ(differenceOf(before, readAll()), "");
    });
}

// When an aggregate's first file is deleted, no object has the aggregate's id any more.
TEST_P(StorageAudit, KeepsDataOfWhichOnlyTheFilesPlacesTell)
{
    server.halt();
    inDatabase([] {
        const StoredTables before = readAll();
        // Empties two whole tables in each round: BF.Super.Bitfiles together with the attributes,
        // then together with the list of bitfiles. What remains are the places of the files in
        // their aggregates.
        for (const char* const other : {"BF.Aggregate.Attributes", isOnDisk() ? "DF.Bitfiles" : "AF.Bitfiles"}) {
            SCOPED_TRACE(other);
            for (const char* const name : {"BF.Super.Bitfiles", other})
                for (const StoredRow& row : before.at(name)) removeRow(name, row);
            EXPECT_EQ(audit(true), 0);
            const std::string difference = differenceOf(before, readAll());
            EXPECT_TRUE(keepsFiles(difference)) << difference.substr(0, 2000);
            restore(before);
        }
    });
}

// Two files of an aggregate have lost a row each; one of them has a copy in another aggregate.
TEST_P(StorageAudit, GivesEachFileItsOwnPlace)
{
    server.halt();
    inDatabase([] {
        std::vector<AggregatedFile> places;
        TmTxn txn(HERE);
        // The test needs the first two places to be neighbours in one aggregate; the assertion
        // below stops it if the order of the table is ever different.
        ASSERT_EQ(aggregatedFiles.list(txn, places), tbOk);
        const AggregatedFile lost = places.at(0), other = places.at(1);
        ASSERT_EQ(lost.aggregate, other.aggregate);
        // The first file loses its place and the second its entry in the list of members. The
        // second also gets a place in an aggregate whose id is 1000 higher, so the audit finds two
        // aggregates for it and must not mix up the files.
        EXPECT_EQ(aggregatedFiles.remove(txn, lost), tbOk);
        EXPECT_EQ(aggregateMembers.remove(txn, {other.aggregate, other.file}), tbOk);
        EXPECT_EQ(aggregatedFiles.insert(txn, {other.file, other.aggregate + 1000, 0, other.length}), tbOk);
        EXPECT_EQ(txn.end(), tmOk);
        (void)audit(true);
        // File and aggregate are the key; fetch fills in offset and length, which are then
        // compared with the values from before the damage.
        AggregatedFile found{lost.file, lost.aggregate};
        TmTxn reads(HERE);
        EXPECT_EQ(aggregatedFiles.fetch(reads, found), tbOk);
        EXPECT_EQ(std::pair(found.offset, found.length), std::pair(lost.offset, lost.length));
        AggregateMember listed{other.aggregate, other.file};
        EXPECT_EQ(aggregateMembers.fetch(reads, listed), tbOk);
    });
}

// Damages several tables at once, at random, and demands that repeated audits come to rest: a
// further run must find the same faults and change nothing.
TEST_P(StorageAudit, OneRunMendsAllThatCanBeMended)
{
    const unsigned seed = std::random_device()();
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    server.halt();
    inDatabase([&] {
        const StoredTables before = readAll();
        for (int round = 0; round < 30; round++) {
            std::string damage;
            for (const auto& [name, rows] : before) {
                // Each table has one chance in six of losing a row. SS.Classes is left out, as a
                // lost class cannot always be made again.
                if (random() % 6 || name == "SS.Classes") continue;
                const StoredRow& row = rows[random() % rows.size()];
                damage += name + ": " + textOf(row).substr(0, 80) + "\n";
                removeRow(name, row);
            }
            SCOPED_TRACE(damage);
            AuditControl control{.name = "AUDITDB", .fix = true, .detail = true};
            (void)auditUntilSound(control, [&] { return ssAudit(control) == 0 && bfAudit(control) == 0; });
            // No correction in the last run means that the tables had settled, even if some faults
            // remain that cannot be mended.
            EXPECT_EQ(control.corrections, 0);
            const StoredTables mended = readAll();
            // Compares with control.faults and not with 0, because two losses together may leave
            // something that one loss alone would not.
            EXPECT_EQ(audit(true), control.faults);
            EXPECT_EQ(differenceOf(mended, readAll()), "");
            restore(before);
            EXPECT_EQ(audit(true), 0);
        }
    });
}

// The entries of one pool are lost while the other pool still has the files. After the audit the
// usual commands must be able to fill the gap, first for the primary pool and then for the copy
// pool.
TEST_P(StorageAudit, LeavesEnoughToReplaceLostCopies)
{
    const auto run = [this](const std::string& command) {
        EXPECT_EQ(AdminClient(server.connect(), asAdmin("JOE"), "joes").run(command).rc, RC_OK) << command;
    };
    run("DEFINE DEVCLASS SAFE DEVTYPE=FILE DIRECTORY=" + std::string(server.folder / ""));
    run("DEFINE STGPOOL COPIES SAFE POOLTYPE=COPY MAXSCRATCH=9");
    run("BACKUP STGPOOL BACKUPPOOL COPIES WAIT=YES");
    // The volume was taken from scratch, so its name is not known beforehand and is asked for.
    const std::string volume = AdminClient(server.connect(), asAdmin("JOE"), "joes")
                                   .run("SELECT VOLUME_NAME FROM VOLUMES WHERE STGPOOL_NAME='COPIES'")
                                   .rows.at(0)
                                   .at(0);
    run("MOVE DATA " + volume + " RECONSTRUCT=YES WAIT=YES"); // one aggregate has another id in this pool from now on
    for (const bool areCopies : {false, true}) {
        server.halt();
        inDatabase([&] {
            // Names each table with the position of the column that holds the pool's number: 0 in
            // the segments, 3 in the contents of volumes.
            static constexpr std::pair<const char*, int> poolIn[] = {
                {"DF.Segments", 0}, {"DF.Vol.Contents", 3}, {"AF.Segments", 0}, {"AF.Vol.Segments", 3}};
            // Copy pools have negative numbers, which the row holds without a sign: 4294967295
            // turns into -1 by the cast. So the first round removes the rows of primary pools and
            // the second those of copy pools. Tables that do not belong to this strategy may have
            // no rows and are passed over.
            for (const auto& [name, column] : poolIn) {
                const StoredTables before = readTables({name});
                for (const StoredRow& row : before.contains(name) ? before.at(name) : StoredRows())
                    if ((static_cast<std::int32_t>(row[column].number) < 0) == areCopies) removeRow(name, row);
            }
            AuditControl control{.name = "AUDITDB", .fix = true};
            EXPECT_TRUE(auditUntilSound(control, [&] { return ssAudit(control) == 0 && bfAudit(control) == 0; }));
        });
        server.start();
        // Nothing has been copied back yet, so the files must be found through the pool whose rows
        // were left alone.
        EXPECT_TRUE(canReadAll());
        run(areCopies ? "BACKUP STGPOOL BACKUPPOOL COPIES WAIT=YES" : "RESTORE STGPOOL BACKUPPOOL WAIT=YES");
        const std::string other = areCopies ? "BACKUPPOOL" : "COPIES";
        // Shuts off the pool that was not damaged. The reading below can then only succeed from
        // the data that was just put back.
        run("UPDATE STGPOOL " + other + " ACCESS=UNAVAILABLE");
        EXPECT_TRUE(canReadAll());
        run("UPDATE STGPOOL " + other + " ACCESS=READWRITE");
    }
    server.halt();
    inDatabase([] { EXPECT_EQ(audit(false), 0); });
    server.start();
}

// Falsifies one number at a time in the first and the last row of each table about stored files.
// Each wrong value must be noticed and put back exactly.
TEST_P(StorageAudit, CorrectsAnyNumberOfStoredFiles)
{
    const auto isOfFiles = [](const std::string& name) {
        return name.starts_with("DF.") || name.starts_with("BF.Aggr") || name.starts_with("BF.Super") ||
               name == "DS.Segments" || name == "DS.Overflow" || name.starts_with("AF.") || name == "AS.Segments" ||
               name.starts_with("SS.Vol") || name == "SS.Pool.Contents";
    };
    server.halt();
    inDatabase([&] {
        const StoredTables before = readAll();
        for (const auto& [name, rows] : before)
            for (const StoredRow& row : {rows.front(), rows.back()})
                for (std::size_t column = 0; isOfFiles(name) && column < row.size(); column++) {
                    // Only numbers are falsified; texts such as names are passed over.
                    if (!row[column].isNumber()) continue;
                    const bool isPlace = name == "BF.Aggregated.Bitfiles" && column > 2;
                    // The audit notices a wrong place in an aggregate only by the neighbouring files, which are deleted
                    // here.
                    if (isPlace && row[1].number == files.back()) continue;
                    SCOPED_TRACE(name + ": " + textOf(row) + "column " + std::to_string(column));
                    // falsify() gets the table, the row and the column and gives back the row to
                    // put in place. The row itself stays unchanged, so it still identifies what to
                    // replace.
                    replaceRow(name, row, falsify(name, row, column));
                    EXPECT_GT(audit(false), 0);
                    EXPECT_EQ(audit(true), 0);
                    EXPECT_EQ(differenceOf(before, readAll()), "");
                    // Goes back to the untouched copy and not to what the audit made, so each
                    // column is tried from the same start.
                    restore(before);
                }
    });
    server.start();
    EXPECT_TRUE(canReadAll());
}

// Repairs run while a transaction holds deletions that are not yet decided. They must neither
// finish the deletions nor take the files for damaged.
TEST_P(StorageAudit, RepairsLeaveWhatIsJustBeingDeleted)
{
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    const auto repair = [&joe] {
        EXPECT_EQ(joe.run("AUDIT VOLUME STGPOOL=BACKUPPOOL FIX=YES").rc, RC_OK);
        EXPECT_EQ(joe.run("REPAIR STGVOLS").rc, RC_OK);
        // The commands leave processes behind. Only when QUERY PROCESS finds none are the repairs
        // finished and the next step may begin.
        EXPECT_TRUE(untilTrue([&joe] { return joe.run("QUERY PROCESS").rc == RC_NOTFOUND; }));
    };
    if (isOnDisk()) (void)joe.run("UPDATE VOLUME one ACCESS=READONLY");
    {
        // This transaction is never ended with end(). It stays open during repair() and is given
        // up when the block closes, so the files exist again afterwards and remain in the list.
        TmTxn txn(HERE);
        for (const std::uint64_t file : files) {
            std::uint32_t deleted = 0;
            ASSERT_EQ(imDeleteObject(txn, {.id = file}, deleted), imOk);
        }
        repair();
    }
    // Repeats the repair after the deletions were given up; anything that the first one had set
    // aside for them would show now.
    repair();
    EXPECT_TRUE(canReadAll());
    server.halt();
    inDatabase([] { EXPECT_EQ(audit(false), 0); });
    server.start();
}

// Each test of StorageAudit runs once for each of the two strategies.
INSTANTIATE_TEST_SUITE_P(Pools, StorageAudit, testing::Values(Strategy::disk, Strategy::sequential));

// A class of its own gives these tests their own list of parameters; in StorageAudit they would
// run for sequential pools as well.
class DiskAudit : public StorageAudit
{
};
INSTANTIATE_TEST_SUITE_P(Disks, DiskAudit, testing::Values(Strategy::disk));
// Damages what has nothing to do with single files: the settings of a pool, the class, the next
// ids to give, and the map of used blocks.
TEST_P(DiskAudit, CorrectsPoolsIdsAndMaps)
{
    const StoragePool pool{"BACKUPPOOL"};
    // Writes one wrong value. The field is passed as a pointer to a member, which serves both to
    // set the value and to name the column to update, so the defaults in the rest of pool do no
    // harm.
    const auto changePool = [&](TmTxnDesc* txn, auto field, auto value) {
        StoragePool wrong = pool;
        wrong.*field = value;
        return storagePools.update(txn, wrong, field);
    };
    // Opens the map of volume 2, the same volume from which the cases below take their blocks.
    const auto mapOf = [](TmTxnDesc* txn) {
        BvHandle* map = nullptr;
        EXPECT_EQ(bvOpen(txn, "DSKV0000000002", map), bvOk);
        return map;
    };
    using Damage = std::function<int(TmTxnDesc*)>;
    const std::pair<const char*, Damage> cases[] = {
        {"a threshold", [&](TmTxnDesc* txn) { return changePool(txn, &StoragePool::highMig, std::uint16_t{101}); }},
        {"a pool that follows itself", [&](TmTxnDesc* txn) { return changePool(txn, &StoragePool::next, 1); }},
        {"a pool that does not exist", [&](TmTxnDesc* txn) { return changePool(txn, &StoragePool::next, 9); }},
        {"an unknown class", [&](TmTxnDesc* txn) { return changePool(txn, &StoragePool::classId, 9U); }},
        {"nobody changed it", [&](TmTxnDesc* txn) { return changePool(txn, &StoragePool::changedBy, ""); }},
        {"the way in which a class is used",
         [](TmTxnDesc* txn) {
             return deviceClasses.update(txn, {.name = "DISK", .strategy = Strategy::sequential},
                                         &DeviceClass::strategy);
         }},
        {"an id that would be given again",
         [](TmTxnDesc* txn) { return storageGlobals.update(txn, {.nextVolume = 2}, &StorageGlobals::nextVolume); }},
        {"a copy pool's id that is a primary pool's",
         [](TmTxnDesc* txn) { return storageGlobals.update(txn, {.nextCopyPool = 2}, &StorageGlobals::nextCopyPool); }},
        {"a free block that holds data",
         [&](TmTxnDesc* txn) {
             // Takes the first content recorded for the volume and marks its first block as free,
             // although the data is still there.
             VolumeContent place;
             const int rc = diskContents.first(txn, place, 2U);
             return rc ? rc : bvResetBits(*mapOf(txn), {place.start, 1});
         }},
        {"a taken block that holds nothing",
         [&](TmTxnDesc* txn) {
             int rc = 0;
             std::uint32_t block = 0;
             // Searches for the first free block, starting with block 1. isSet begins as true only
             // to let the loop start; a free block makes it false, and that block is then marked
             // as taken.
             for (bool isSet = true; isSet && !rc;) rc = bvTestBits(*mapOf(txn), {++block, 1}, isSet);
             return rc ? rc : bvSetBits(*mapOf(txn), {block, 1});
         }},
        {"copies of a volume that is gone",
         [](TmTxnDesc* txn) {
             // Enters the row through the table layer, column by column. Volume 99 does not exist
             // here, and -1U is the number of a copy pool without its sign.
             TbHandle* handle = nullptr;
             const TbRc rc = tbOpen(txn, "AF.Backup.Optimization", handle);
             const std::array<TbColValue, 4> row{99U, -1U, 1U, 0U};
             return rc ? rc : tbInsert(*handle, row);
         }},
    };
    server.halt();
    inDatabase([&] {
        // Nothing is restored between the cases: each one starts from what the audit made of the
        // last. The third audit therefore has to confirm that no fault is carried over.
        for (const auto& [name, damage] : cases) {
            SCOPED_TRACE(name);
            TmTxn txn(HERE);
            ASSERT_EQ(damage(txn), 0);
            ASSERT_EQ(txn.end(), tmOk);
            EXPECT_GT(audit(false), 0);
            EXPECT_EQ(audit(true), 0);
            EXPECT_EQ(audit(false), 0);
        }
    });
    server.start();
    EXPECT_TRUE(canReadAll());
}

// A disk file whose data has moved on may stay as a cached copy, to be thrown out when room is
// needed. If its entry in the list is lost, the audit must put it back.
TEST_P(DiskAudit, FindsCachedCopiesThatNobodyWouldThrowOut)
{
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    // Migration down to 0 moves the files to NEXT, and CACHE=YES leaves their copies on disk,
    // which fills the list. NEXT must exist before BACKUPPOOL can name it.
    for (const std::string& command :
         {"DEFINE DEVCLASS FILES DEVTYPE=FILE DIRECTORY=" + std::string(server.folder / ""),
          std::string("DEFINE STGPOOL NEXT FILES MAXSCRATCH=9"),
          std::string("UPDATE STGPOOL BACKUPPOOL NEXTSTGPOOL=NEXT CACHE=YES"),
          std::string("MIGRATE STGPOOL BACKUPPOOL LOWMIG=0 WAIT=YES")})
        EXPECT_EQ(joe.run(command).rc, RC_OK) << command;
    server.halt();
    inDatabase([] {
        // This table is not in names, so it is read, damaged and compared here separately.
        const std::string table = "DF.CachedBitfiles";
        const StoredTables before = readTables({table});
        ASSERT_TRUE(before.contains(table));
        removeRow(table, before.at(table).front());
        EXPECT_GT(audit(false), 0);
        EXPECT_EQ(audit(true), 0);
        EXPECT_EQ(differenceOf(before, readTables({table})), "");
    });
}

// With manual shredding, deleted files stay on a list until a command overwrites them. The audit
// must respect the list, complete it, and drop entries that name living files.
TEST_P(DiskAudit, LeavesWhatWaitsForItsShredding)
{
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    // Both settings must be made before the deletions, as these decide what goes on the list.
    for (const char* const command : {"SETOPT SHREDDING MANUAL", "UPDATE STGPOOL BACKUPPOOL SHRED=1"})
        EXPECT_EQ(joe.run(command).rc, RC_OK) << command;
    {
        TmTxn txn(HERE);
        for (const std::uint64_t file : {files.front(), files[files.size() - 2]}) { // the second one is in an aggregate
            std::uint32_t deleted = 0;
            ASSERT_EQ(imDeleteObject(txn, {.id = file}, deleted), imOk);
        }
        ASSERT_EQ(txn.end(), tmOk);
    }
    // The same two files as above, the later one first, so that the position of the other does not
    // shift.
    files.erase(files.end() - 2);
    files.erase(files.begin());
    server.halt();
    inDatabase([this] {
        const StoredTables before = readAll();
        // Data that no object names any more is not a fault as long as it waits on the list.
        EXPECT_EQ(audit(true), 0);
        EXPECT_EQ(differenceOf(before, readAll()), "");

        const std::string list = "BF.Shred.Bitfiles";
        const StoredRows rows = readTables({list})[list];
        // Picks an entry with 0 in its third column; the assertion makes sure that there is one
        // before it is used.
        const auto ofFile = std::find_if(rows.begin(), rows.end(), [](const StoredRow& row) { return !row[2].number; });
        ASSERT_NE(ofFile, rows.end());
        removeRow(list, *ofFile);
        EXPECT_GT(audit(false), 0);
        EXPECT_EQ(audit(true), 0);
        // Only the number of rows is compared, so the entry may come back with other values than
        // before.
        EXPECT_EQ(readTables({list})[list].size(), rows.size());

        // Turns the copied entry into one for a file that still exists; files.front() is the next
        // kept file, as the deleted one was erased from the list.
        StoredRow wrong = *ofFile; // names a file that is not deleted
        wrong[3].number = files.front();
        // Replaces the whole list by this one wrong entry, so the entries that belong there are
        // missing at the same time.
        restoreTables({{list, {wrong}}}, {list});
        EXPECT_EQ(audit(true), 0);
    });
    server.start();
    // Overwrites what the list names and must leave it empty. If the wrong entry had stayed, the
    // living file would be lost, which the last line would show.
    EXPECT_EQ(AdminClient(server.connect(), asAdmin("JOE"), "joes").run("SHRED DATA WAIT=YES").rc, RC_OK);
    EXPECT_TRUE(readTables({"BF.Shred.Bitfiles"}).empty());
    EXPECT_TRUE(canReadAll());
}

// The space of a file was marked as free by mistake.
TEST_P(DiskAudit, GivesUpWhatWasWrittenOver)
{
    // Skips the last file and goes back three more: these share the aggregate of 400'000 bytes
    // each. The id is copied at once, because the erase makes the iterator invalid.
    const auto victims = files.end() - 4; // three files in an aggregate
    const std::uint64_t victim = *victims;
    files.erase(victims, victims + 3);
    server.halt();
    inDatabase([] {
        TbRc rc;
        TmTxn txn(HERE);
        BvHandle* map = nullptr;
        ASSERT_EQ(bvOpen(txn, "DSKV0000000002", map), bvOk);
        for (const DiskSegment& segment : diskSegments.scan(txn, rc, 2U)) {
            // Finds the aggregate by its size: with 1'200'000 bytes it is the only segment this
            // large, the next one having 120'000.
            if (segment.size < 900'000) continue;
            // A segment can lie in several ranges. Their blocks are marked as free while the
            // tables still claim them, so new files may be written there.
            for (const DiskRange& range : diskRanges.scan(txn, rc, 2U, segment.start))
                EXPECT_EQ(bvResetBits(*map, {range.start, range.blocks}), bvOk);
        }
        ASSERT_EQ(txn.end(), tmOk);
    });
    server.start();
    const std::uint32_t node = admGetNodeId("ANN").value_or(0);
    // Stores small files until one has hit the victim, at most 20. They join the list, as they are
    // the rightful owners of the space from then on.
    for (int i = 0; i < 20 && canRead(victim); i++) {
        files.push_back(
            store(BackupObject{node, 1, ImState::active, ImObject::file, "/", "new" + std::to_string(i)}, 100));
        storeData({files.back()}, 100);
    }
    EXPECT_FALSE(canRead(victim));
    EXPECT_TRUE(canReadAll());
    server.halt();
    inDatabase([] {
        EXPECT_GT(audit(false), 0);
        AuditControl control{.name = "AUDITDB", .fix = true};
        // Two owners claim the same blocks, and one run may not be enough. The runs are repeated
        // until no fault is left.
        EXPECT_TRUE(auditUntilSound(control, [&] { return ssAudit(control) == 0 && bfAudit(control) == 0; }));
    });
    server.start();
    // The new files must keep their data, and the overwritten one must not come back with theirs.
    EXPECT_TRUE(canReadAll());
    EXPECT_FALSE(canRead(victim));
}

class SequentialAudit : public StorageAudit
{
};
INSTANTIATE_TEST_SUITE_P(Files, SequentialAudit, testing::Values(Strategy::sequential));
// Unlike the other tests, this one damages the tables while the server runs, and first tries the
// commands for volumes before the database audit.
TEST_P(SequentialAudit, MakesVolumesFitToWhatLiesThere)
{
    const std::string table = "AS.Volume.Status", assignments = "AS.Volume.Assignment";
    const std::string volume = server.folder / "empty";
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    // The file is made beforehand, with 1 MiB of zeros, so that DEFINE VOLUME finds it. No file is
    // ever stored in this volume here.
    EXPECT_EQ(fileReplace(volume, std::string(1 << 20, '\0')), 0);
    ASSERT_EQ(joe.run("DEFINE VOLUME BACKUPPOOL " + volume).rc, RC_OK);
    const StoredTables before = readTables({table, assignments});
    // The new volume has the highest row; the assertion below confirms it by its path. empty
    // refers into before, which must therefore live as long as damage() is used.
    const StoredRow& empty = before.at(table).back();
    ASSERT_EQ(empty[1].text, volume);
    // Replaces the row as it was at the start, so the table must hold that row again before each
    // call.
    const auto damage = [&](std::size_t column, std::uint64_t number) {
        StoredRow wrong = empty;
        wrong[column].number = number;
        replaceRow(table, empty, wrong);
    };
    const std::pair<std::size_t, std::uint64_t> wrongValues[] = {{4, 4096}, {5, 100}, {6, 1}, {10, 7}};
    for (const auto& [column, number] : wrongValues) {
        SCOPED_TRACE(column);
        damage(column, number);
        // Three audits of the same volume: the first only reports, the second corrects, and the
        // third must find nothing but an empty volume.
        EXPECT_TRUE(joe.run("AUDIT VOLUME " + volume).says(ADM_AUDITVOL_BAD_VOLINFO_NOFIX));
        EXPECT_TRUE(joe.run("AUDIT VOLUME " + volume + " FIX=YES").says(ADM_AUDITVOL_BAD_VOLINFO_FIX));
        EXPECT_TRUE(joe.run("AUDIT VOLUME " + volume).says(ADM_VOL_EMPTY));
        // Puts back the row that damage() looks for, and undoes whatever else the correction
        // changed in the two tables.
        restoreTables(before, {table, assignments});
    }
    // Two volumes are hit in different ways: the first status row and the last assignment are
    // lost, and one command has to mend both.
    removeRow(table, before.at(table).front());
    removeRow(assignments, before.at(assignments).back());
    EXPECT_EQ(joe.run("REPAIR STGVOLS").rc, RC_OK);
    EXPECT_TRUE(untilTrue([&joe] { return joe.run("QUERY PROCESS").rc == RC_NOTFOUND; }));
    EXPECT_TRUE(canReadAll());
    // The same damage as in the first case, but now it is left for the audit of the whole
    // database.
    damage(4, 4096);
    server.halt();
    inDatabase([] {
        EXPECT_GT(audit(false), 0);
        EXPECT_EQ(audit(true), 0);
        EXPECT_EQ(audit(false), 0);
    });
    server.start();
    EXPECT_TRUE(canReadAll());
}
