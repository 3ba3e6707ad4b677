// Deleting objects.
#include "inventory/imdelete.h"

#include <atomic>
#include <thread>

#include "inventory/imfsdelete.h"
#include "inventory/imlongname.h"
#include "inventory/imresolve.h"
#include "inventory/imretention.h"
#include "inventory/inventoryfixture.h"
#include "policy/pm_private.h"
#include "policy/pmset.h"
#include "process/process.h"
#include "support/objects.h"
#include "support/server.h"

// Tests the deletion of inventory objects, singly through remove() and by filespace through
// imDeleteFsObjects(), and the holds and retention that stand in its way. Tests store objects,
// delete some, then compare return codes and the rows left. An object is spread over several
// tables, so a leftover or lost row shows in the sum of countRows(), while hasActive() follows the
// mark that an inactive version's expiration entry keeps about an active one. The last test covers
// the names and version numbers shown in messages.
class DeletionTest : public Inventory
{
protected:
    BackupObject backup(ImState state, const std::string& high = "/dir") const
    {
        return {node, fs, state, ImObject::file, high, "/file", 1};
    }
    ArchiveObject archive() const
    {
        ArchiveObject row{node, fs, ImObject::file, "/dir", "/file", 1};
        row.owner = "JOE";
        row.managementClass = pmDefaultClass;
        row.inserted = addDays(localDate(), -1);
        return row;
    }
    static ImRc remove(const ImDeletion& deletion)
    {
        return done([&](TmTxnDesc* txn) {
            // The count starts at 7, so the check fails unless the call itself sets it: to 1 on
            // success and to 0 on failure.
            std::uint32_t deleted = 7;
            const ImRc rc = imDeleteObject(txn, deletion, deleted);
            EXPECT_EQ(deleted, rc ? 0u : 1u);
            return rc;
        });
    }
    static std::size_t countRows()
    {
        // An inactive backup with a short name accounts for 3 rows (stored, backup and expiring)
        // and an active one for 2. The name tables are included to catch parts of long names left
        // behind.
        return count(storedObjects) + count(backupObjects) + count(archiveObjects) + count(expiringObjects) +
               count(nameParts) + count(namePartsById);
    }
    static bool hasActive(std::uint64_t id)
    {
        TmTxn txn(HERE);
        TbRc rc;
        for (const ExpiringObject& row : expiringObjects.scan(txn, rc))
            if (row.id == id) return row.hasActive.value_or(0);
        // Reached when the id has no expiration entry. That fails the test, and the false returned
        // then says nothing about a mark.
        ADD_FAILURE();
        return false;
    }

    ImRc insert(std::uint32_t to, int many, std::size_t infoSize) // active backups without data
    {
        return done([&](TmTxnDesc* txn) {
            for (int i = 0; i < many; i++) {
                // Rows are written directly, so ids are counted here from 1001 on. The id is the
                // low name too, which makes each row a file of its own and not a version of
                // another.
                const std::uint64_t id = ++lastId;
                BackupObject row{node, to, ImState::active, ImObject::file, "/dir", std::to_string(id), 1};
                row.id = id;
                row.info = std::string(infoSize, 'i');
                TbRc rc = backupObjects.insert(txn, row);
                if (!rc) rc = storedObjects.insert(txn, {id, ImCopy::backup, node, to, row.type, row.high, row.low, 1});
                if (rc) return imTableRc(HERE, rc);
            }
            return imOk;
        });
    }

    const std::uint32_t fs = add("/home");
    std::uint64_t lastId = 1000;
};

TEST_F(DeletionTest, ABackupLeavesNothingBehind)
{
    const std::string longName(1100, 'x');
    const std::uint64_t old = store(backup(ImState::inactive, longName)),
                        older = store(backup(ImState::inactive, longName));
    // Three versions share one long name, so its parts may go only with the last of them; the
    // count of 3 further down shows that they did.
    const std::uint64_t active = store(backup(ImState::active, longName)), other = store(backup(ImState::inactive));
    EXPECT_TRUE(hasActive(old) && hasActive(older) && hasActive(other));
    EXPECT_FALSE(read(fs).deletionDate);
    EXPECT_EQ(remove({old}), imOk);
    EXPECT_FALSE(read(fs).deletionDate); // an old version is no loss for the client
    // Losing the active version dates the deletion in the filespace and takes the mark off the
    // file's older version, but not off the other file's.
    EXPECT_EQ(remove({active}), imOk);
    EXPECT_TRUE(read(fs).deletionDate);
    EXPECT_FALSE(hasActive(older)); // now the file's last version
    EXPECT_TRUE(hasActive(other));
    EXPECT_EQ(remove({older}), imOk);
    EXPECT_EQ(remove({older}), imNotFound);
    EXPECT_EQ(countRows(), 3u); // the rows of the other object
    EXPECT_EQ(remove({other}), imOk);
    EXPECT_EQ(countRows(), 0u);
}

TEST_F(DeletionTest, OlderVersionsOfADeletedFileLoseTheMarkOfTheActiveOne)
{
    const std::uint64_t older = store(backup(ImState::inactive)), active = store(backup(ImState::active));
    {
        TmTxn txn(HERE);
        BackupObject row;
        ASSERT_EQ(imGetBackupRow(txn, active, row), imOk);
        // Deactivation keeps the backup, yet the older version must lose its mark just as if the
        // active one had been deleted.
        ASSERT_EQ(imDeactivate(txn, row, localDate(), false), imOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    EXPECT_FALSE(hasActive(older));
}

TEST_F(DeletionTest, AForcedDeletionTakesWhatIsLeft)
{
    const std::uint64_t lost = store(backup(ImState::inactive)), expired = store(backup(ImState::inactive));
    const std::uint64_t file = store(archive());
    // This leaves two kinds of remains: lost and file keep only their stored row, while expired
    // keeps its backup row too but has no expiration entry.
    EXPECT_EQ(done([&](TmTxnDesc* txn) {
                  BackupObject row;
                  ArchiveObject lostArchive = archive();
                  lostArchive.id = file;
                  EXPECT_EQ(imGetBackupRow(txn, lost, row), imOk);
                  EXPECT_EQ(backupObjects.remove(txn, row), 0);
                  EXPECT_EQ(archiveObjects.remove(txn, lostArchive), 0);
                  TbRc rc;
                  for (const ExpiringObject& entry : expiringObjects.scan(txn, rc))
                      EXPECT_EQ(expiringObjects.remove(txn, entry), 0);
                  return imOk;
              }),
              imOk);
    for (const std::uint64_t id : {lost, expired, file}) {
        EXPECT_NE(remove({id}), imOk);
        EXPECT_EQ(remove({.id = id, .isForced = true}), imOk);
    }
    EXPECT_EQ(countRows(), 0u);
    // With force even an id that was not stored succeeds, and remove() sees it counted as one
    // deletion.
    EXPECT_EQ(remove({.id = 99, .isForced = true}), imOk);
}

TEST_F(DeletionTest, AnObjectWhoseDataCannotBeDeletedStays)
{
    const std::uint64_t id = store(backup(ImState::inactive), 100); // the object's data is missing
    EXPECT_NE(remove({id}), imOk);
    // The failure must leave all of the object's rows: stored, backup and expiring.
    EXPECT_EQ(countRows(), 3u);
}

// ---- Filespaces ----------------------------------------------------------------------------------------------------

TEST_F(DeletionTest, AFilespaceLosesItsObjectsInBatches)
{
    const std::uint32_t other = add("/other");
    store(BackupObject{node, other, ImState::active, ImObject::file, "/dir", "/file", 1});
    for (int i = 0; i < 130; i++) store(backup(i % 2 ? ImState::active : ImState::inactive, std::string(1100, 'x')));
    for (int i = 0; i < 64; i++) store(archive());
    const std::uint64_t held = store(archive());
    const auto hold = [&](bool isHeld) {
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return imSetArchiveHold(txn, held, isHeld, {}); }), imOk);
    };
    // The migrated object is put together by hand from three rows and counts as one item.
    const SpaceManagedObject migrated{node, fs, ImState::active, "external", 9999};
    EXPECT_EQ(done([&](TmTxnDesc* txn) {
                  EXPECT_EQ(spaceManagedObjects.insert(txn, migrated), 0);
                  EXPECT_EQ(externalIds.insert(txn, {"external", node, fs}), 0);
                  EXPECT_EQ(storedObjects.insert(txn, {migrated.id, ImCopy::spaceManaged, node, fs, ImObject::file,
                                                       "external", "/file"}),
                            0);
                  return imUpdateFsBackupStart(txn, node, fs);
              }),
              imOk);
    hold(true);
    ProcStatus status;
    ImFsDeletion deletion{node, "ANN", "/home", {fs}};
    // The held archive makes the result imRetained but does not stop the rest: 130 backups, 64
    // archives and the migrated object give 195 items.
    EXPECT_EQ(imDeleteFsObjects(deletion, fs, status), imRetained);
    EXPECT_EQ(status.items, 195u);
    EXPECT_EQ(countRows(), 4u); // rows of the held object and of the other filespace
    EXPECT_EQ(count(externalIds) + count(spaceManagedObjects), 0u);
    EXPECT_FALSE(read(fs).backupStart);
    hold(false);
    EXPECT_EQ(imDeleteFsObjects(deletion, fs, status), imOk);
    // The count goes on from the first run because the status is the same: 195 and the released
    // archive.
    EXPECT_EQ(status.items, 196u);
    EXPECT_EQ(countRows(), 2u);
}

TEST_F(DeletionTest, AFilespaceLosesOnlyWhatIsWanted)
{
    const auto fill = [&] {
        // Four types for two owners make 8 backups, and JOE's archive is the ninth object. Type 21
        // is counted with the files, so that case comes to 6: directory, file and 21, each twice.
        for (const ImObject type : {ImObject::directory, ImObject::file, ImObject::image, static_cast<ImObject>(21)})
            for (const char* owner : {"JOE", "JO"}) {
                BackupObject row = backup(ImState::active);
                row.type = type;
                row.owner = owner;
                store(row);
            }
        store(archive());
    };
    const ImFsDeletion all{node, "ANN", "/home", {fs}};
    ImFsDeletion ofOwner = all, files = all, images = all, archives = all;
    ofOwner.owner = "JO";
    files.images = files.archives = false;
    images.files = images.archives = false;
    archives.backups = false;
    // The owner must match in full: taking JO as the start of a name would select JOE's objects
    // too and give 9 instead of 4.
    const std::pair<ImFsDeletion, unsigned> cases[] = {{ofOwner, 4}, {files, 6}, {images, 2}, {archives, 1}, {all, 9}};
    for (const auto& [deletion, expected] : cases) {
        fill();
        ProcStatus status, rest;
        EXPECT_EQ(imDeleteFsObjects(deletion, fs, status), imOk);
        EXPECT_EQ(status.items, expected);
        // Deleting the rest shows that the selective run left exactly the other objects, and
        // empties the filespace for the next case.
        EXPECT_EQ(imDeleteFsObjects(all, fs, rest), imOk);
        EXPECT_EQ(rest.items, 9 - expected);
    }
    for (int i = 0; i < 300; i++) store(backup(ImState::inactive));
    ProcStatus status;
    ImFsDeletion half = all;
    half.percent = 50;
    EXPECT_EQ(imDeleteFsObjects(half, fs, status), imOk);
    // The limits accept anything less than 75 away from 150, half of 300, so the share need not be
    // exact.
    EXPECT_GT(status.items, 75u);
    EXPECT_LT(status.items, 225u);

    BackupObject older = backup(ImState::inactive), active = backup(ImState::active);
    older.owner = "JOE";
    older.deactivated = localDate();
    active.owner = "JO";
    const std::uint64_t id = store(older);
    store(active);
    // Only JO's active version goes. JOE's older one stays and has to lose its mark although its
    // owner was not selected.
    EXPECT_EQ(imDeleteFsObjects(ofOwner, fs, status), imOk);
    EXPECT_FALSE(hasActive(id)); // it stays inactive
}

TEST_F(DeletionTest, AFullDatabaseGetsRoomAgain)
{
    // Once a batch of 200 no longer fits, single rows are tried until one of them fails too; each
    // round must end with imNoDbSpace and no other error.
    for (const std::uint64_t many : {200, 1, 1}) {
        ImRc rc = imOk;
        while (!rc) rc = insert(fs, many, 1500);
        ASSERT_EQ(rc, imNoDbSpace);
    }
    ProcStatus status;
    // Deletion has to succeed in a database that could not take even a single further row.
    EXPECT_EQ(imDeleteFsObjects({node, "ANN", "/home", {fs}}, fs, status), imOk);
    EXPECT_EQ(count(backupObjects), 0u);
}

TEST_F(DeletionTest, ManyAtOnceLeaveEachOtherRoom)
{
    std::vector<std::uint32_t> all;
    for (int i = 0; i < 32; i++) all.push_back(add("/home" + std::to_string(i)));
    // 50 rounds of 5 rows give each of the 32 filespaces 250 rows, 8000 in all. Inserting them by
    // turns is what mixes the filespaces.
    for (int round = 0; round < 50; round++) // the filespaces share pages
        for (const std::uint32_t one : all) ASSERT_EQ(insert(one, 5, 300), imOk);
    std::atomic<int> failed = 0;
    std::vector<std::thread> threads;
    for (const std::uint32_t one : all)
        threads.emplace_back([this, one, &failed] {
            ProcStatus status;
            failed += imDeleteFsObjects({node, "ANN", "/home", {one}}, one, status) != imOk;
        });
    // The threads refer to the local counter, so they must be joined before it is read or goes out
    // of scope.
    for (std::thread& thread : threads) thread.join();
    EXPECT_EQ(failed, 0);
    EXPECT_EQ(count(backupObjects), 0u);
}

TEST_F(DeletionTest, ABatchThatDoesNotEndIsTakenBack)
{
    const ImFsDeletion deletion{node, "ANN", "/home", {fs}};
    store(backup(ImState::inactive));
    const std::size_t rows = countRows();
    ImRc rc = imOk;
    const auto cancelled = std::make_shared<ProcStatus>();
    const auto work = [&](ProcStatus& status) {
        ProcInfo info;
        // The process looks itself up and cancels itself before the deletion begins, so the
        // outcome does not depend on timing.
        EXPECT_TRUE(procNextInfo(1, info));
        EXPECT_EQ(procCancelProcess(info.number), procOk);
        rc = imDeleteFsObjects(deletion, fs, status);
        return false;
    };
    ProcessNumber number = 0;
    EXPECT_EQ(procBeginProcess("DELETION", cancelled, work, &number), procOk);
    ProcInfo info;
    // The work holds references to locals such as rc, so the test must wait until the process is
    // gone before reading them or returning.
    EXPECT_TRUE(untilTrue([&] { return !procNextInfo(number, info); }));
    EXPECT_EQ(rc, imCancelled);
    EXPECT_EQ(countRows(), rows);

    store(backup(ImState::inactive), 100); // the object's data is missing
    ProcStatus status;
    // The first object could be deleted, but it shares the batch with the failing one. Both stay,
    // no item is counted, and the second object's 3 rows are the only difference.
    EXPECT_EQ(imDeleteFsObjects(deletion, fs, status), imInternal);
    EXPECT_EQ(status.items, 0u);
    EXPECT_EQ(countRows(), rows + 3);
}

// ---- Retention -----------------------------------------------------------------------------------------------------

TEST_F(DeletionTest, AHoldKeepsAnArchive)
{
    const std::uint64_t id = store(archive());
    const auto hold = [&](bool isHeld, const ImOwner& owner = {}) {
        return done([&](TmTxnDesc* txn) { return imSetArchiveHold(txn, id, isHeld, owner); });
    };
    // Releasing an archive that is not held is no error, while holding it twice is.
    EXPECT_EQ(hold(false), imOk);
    EXPECT_EQ(hold(true, {node + 1}), imWrongOwner);
    EXPECT_EQ(hold(true, {node, "JO"}), imWrongOwner);
    EXPECT_EQ(hold(true, {node, "JOE"}), imOk);
    EXPECT_EQ(hold(true), imHeldAlready);
    EXPECT_EQ(remove({id}), imRetained);
    // Force gets past lost rows but not past a hold.
    EXPECT_EQ(remove({.id = id, .isForced = true}), imRetained);
    EXPECT_EQ(hold(false), imOk);
    EXPECT_EQ(remove({id}), imOk);
    EXPECT_EQ(hold(true), imNotFound);
}

TEST_F(DeletionTest, ProtectedArchivesAreKeptForTheirDays)
{
    set(&ServerSettings::archiveRetentionProtection, true);
    const auto daysAgo = [](int days) { return addDays(localDate(), -days); };
    const auto storeOld = [&](int days, bool hasBegun = true) {
        ArchiveObject row = archive();
        row.inserted = daysAgo(days);
        if (hasBegun) row.retention = row.inserted;
        return store(row);
    };
    // Retention runs from the insertion date here. 364 days are too few and 366 enough; with the
    // one day reported as left below, the period is 365.
    const std::uint64_t young = storeOld(364), old = storeOld(366);
    EXPECT_EQ(remove({young}), imRetained);
    EXPECT_EQ(remove({old}), imOk);
    std::uint16_t days = 0;
    // A deleted id in the list does no harm; the young archive decides the result, 365 - 364 = 1.
    const std::uint64_t ids[] = {old, young};
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imGetRemainingArchiveRetention(txn, ids, days); }), imOk);
    EXPECT_EQ(days, 1);
    EXPECT_EQ(remove({.id = young, .ignoresRetention = true}), imOk);

    // Retention now waits for an event: it lasts 0 days after it, but at least 10 from the
    // insertion.
    keepArchives(0, true, 10);
    const auto begin = [&](std::uint64_t id) {
        return done([&](TmTxnDesc* txn) { return imInitArchiveRetention(txn, id, {node}); });
    };
    // The first archive is past the 10 days and lacks only the event. The second is at 9 days and
    // stays kept even after its event.
    const std::uint64_t waits = storeOld(12, false), early = storeOld(9, false);
    EXPECT_EQ(remove({waits}), imRetained);
    EXPECT_EQ(begin(waits), imOk);
    EXPECT_EQ(begin(early), imOk);
    // Repeating the event is accepted and adds no second entry, as the count of 2 for two archives
    // shows.
    EXPECT_EQ(begin(early), imOk);
    EXPECT_EQ(count(expiringObjects), 2u);
    keepArchives(1, true, 10);
    EXPECT_EQ(remove({waits}), imRetained); // for a day after the event
    keepArchives(0, true, 10);
    EXPECT_EQ(remove({early}), imRetained);
    EXPECT_EQ(done([&](TmTxnDesc* txn) {
                  ArchiveObject row;
                  ExpiringObject entry;
                  EXPECT_EQ(imGetArchiveRow(txn, waits, row), imOk);
                  EXPECT_EQ(imGetArchExpObjRow(txn, row, entry), imOk);
                  EXPECT_EQ(expiringObjects.remove(txn, entry), 0);
                  // Moving the event back two seconds saves waiting for time to pass. Its date
                  // stands in both the expiration entry and the archive row, so the two are
                  // changed together.
                  row.retention = entry.since = addSeconds(entry.since, -2);
                  EXPECT_EQ(expiringObjects.insert(txn, entry), 0);
                  EXPECT_EQ(archiveObjects.update(txn, row, &ArchiveObject::retention), 0);
                  return imOk;
              }),
              imOk);
    EXPECT_EQ(remove({waits}), imOk);
}

// ---- Names ---------------------------------------------------------------------------------------------------------

TEST_F(DeletionTest, MessagesNameObjectsAndTheirVersions)
{
    // Versions are counted from the newest, so the first one stored is number 3 of 3 and the next
    // is number 2.
    const std::uint64_t oldest = store(backup(ImState::inactive)), newer = store(backup(ImState::inactive));
    const std::uint64_t active = store(backup(ImState::active)),
                        longNamed = store(backup(ImState::active, std::string(2000, 'x')));
    const std::uint64_t file = store(archive());
    const auto resolve = [](std::uint64_t id) {
        TmTxn txn(HERE);
        ImObjectInfo info;
        EXPECT_EQ(imResolveObjectInfo(txn, id, info), imOk);
        return info;
    };
    const ImObjectInfo info = resolve(oldest);
    EXPECT_EQ(info.node + " " + info.filespace + " " + info.object, "ANN /home /dir/file");
    EXPECT_EQ(info.kind, "Backup (Inactive)");
    EXPECT_EQ(info.version, 3u);
    EXPECT_EQ(info.versions, 3u);
    EXPECT_EQ(resolve(newer).version, 2u);
    EXPECT_EQ(resolve(active).kind, "Backup (Active)");
    EXPECT_EQ(resolve(file).kind, "Archive");
    const std::string shown = resolve(longNamed).object;
    // The 2000 letters and /file exceed the limit of 1536, so the name is shortened, but its end
    // must survive.
    EXPECT_TRUE(shown.starts_with("[KVSOBJ:") && shown.ends_with("x/file") && shown.size() <= 1536) << shown;

    TmTxn txn(HERE);
    ImVersionCounts counts;
    // An archive's id is not found here, as versions are counted among backups.
    EXPECT_EQ(imCountVersionsById(txn, file, counts), imNotFound);
    EXPECT_EQ(imCountVersionsById(txn, oldest, counts), imOk);
    EXPECT_EQ(counts.all, 3u);
    EXPECT_EQ(imBuildDisplayName(txn, node, fs, {"/dir", "/file"}), "/dir /file");
    EXPECT_EQ(imBuildDisplayName(txn, node, fs, {}), "?");
    EXPECT_EQ(imBuildDisplayName(txn, node, fs, {imLongNameMark, "99"}), "?");
    // The filespace goes last because the checks above need its name. Its objects can still be
    // resolved afterwards, with a substitute for that name.
    EXPECT_EQ(imRemoveFs(txn, node, fs), imOk);
    ImObjectNames names;
    EXPECT_EQ(imResolveObject(txn, active, names), imOk);
    EXPECT_EQ(names.filespace, "FsName (1)");
}
