// Entries of the expiration table that do not fit their objects.
#include "inventory/imexptable.h"
#include "inventory/imimport.h"
#include "inventory/imobjectset.h"
#include "inventory/inventoryfixture.h"
#include "policy/policy.h"
#include "process/process.h"
#include "support/objects.h"
#include "support/server.h"

// Fills the expiration table with damaged entries and checks what the cleanup, the repair and an
// import make of them. The member initializers store objects first, and the constructor then
// spoils chosen rows in one transaction, so each test starts from the same damage. The tests read
// the table through entries() and mostly compare it with right(), which describes the corrected
// table. exists() asks for the ids separately, because an entry can go while its object stays.
class ExpirationRepairTest : public Inventory
{
protected:
    ExpirationRepairTest()
    {
        change([&](TmTxnDesc* txn) {
            // The entry is taken out as storing left it and put back with the next class number,
            // so wrongClass is still listed once, but under a class that is not its own.
            ExpiringObject entry = entryOf(wrongClass);
            EXPECT_EQ(expiringObjects.remove(txn, entry), 0);
            entry.managementClass++;
            EXPECT_EQ(expiringObjects.insert(txn, entry), 0);

            // An active backup gets an entry, although right() expects none for it.
            entry = {node, fs, ImCopy::backup, 1, pmDefaultClass, old, active};
            EXPECT_EQ(expiringObjects.insert(txn, entry), 0);

            entry = entryOf(wrongKind);
            EXPECT_EQ(expiringObjects.remove(txn, entry), 0);
            entry.copy = ImCopy::archive;
            EXPECT_EQ(expiringObjects.insert(txn, entry), 0);

            EXPECT_EQ(expiringObjects.insert(txn, {node, fs, ImCopy::backup, 1, pmDefaultClass, old, 9999}), 0);
            // withoutRow loses its row but keeps its id and its entry. withoutId, one step later,
            // loses its id but keeps its row and its entry.
            EXPECT_EQ(backupObjects.remove(txn, rowOf(withoutRow)), 0);
            EXPECT_EQ(storedObjects.remove(txn, {withoutId}), 0);

            // The archive, and after it the object set, keep their entries, but the date moves
            // from today to 999 days back. Believing that date would mean expiring them far too
            // early.
            entry = {node, fs, ImCopy::archive, 1, pmDefaultClass, today, archive};
            EXPECT_EQ(expiringObjects.remove(txn, entry), 0);
            entry.since = old;
            EXPECT_EQ(expiringObjects.insert(txn, entry), 0);

            entry = {node, imObjectSetFs, ImCopy::objectSet, 0, 0, today, set};
            EXPECT_EQ(expiringObjects.remove(txn, entry), 0);
            entry.since = old;
            EXPECT_EQ(expiringObjects.insert(txn, entry), 0);

            // The cleanup does not correct this entry's `hasActive`.
            EXPECT_EQ(expiringObjects.update(txn, entryOf(withoutId), &ExpiringObject::hasActive), 0);
        });
    }
    template <typename Work> static void change(Work work)
    {
        // The lambda returns imOk whatever the work finds, so the work has to report its failures
        // by expectations of its own.
        EXPECT_EQ(done([&](TmTxnDesc* txn) {
                      work(txn);
                      return imOk;
                  }),
                  imOk);
    }
    std::uint64_t backup(const std::string& name, ImState state = ImState::inactive,
                         ImObject type = ImObject::file) const
    {
        BackupObject row{node, fs, state, type, "/dir", name, 1, 0, today};
        row.managementClass = pmDefaultClass;
        // Only inactive backups get a date of deactivation. It is the date that right() expects in
        // their entries.
        if (state == ImState::inactive) row.deactivated = today;
        return store(row);
    }
    std::uint64_t storeArchive() const
    {
        ArchiveObject row{node, fs, ImObject::file, "/dir", "/archive", 1, 0, today};
        row.managementClass = pmDefaultClass;
        row.retention = today;
        return store(row);
    }
    std::uint64_t storeSet() const
    {
        ImObjectSet sets{.name = "WEEKLY", .date = today, .nodes = {{.node = node}}};
        // The id has to be assigned before the insertion, since the set is inserted with it and
        // the caller needs it afterwards.
        EXPECT_EQ(imAssignObjId(sets.nodes[0].id), imOk);
        EXPECT_EQ(done([&sets](TmTxnDesc* txn) { return imInsertObjectSet(txn, sets); }), imOk);
        return sets.nodes[0].id;
    }
    ExpiringObject entryOf(std::uint64_t id) const { return {node, fs, ImCopy::backup, 1, pmDefaultClass, today, id}; }
    BackupObject rowOf(std::uint64_t id) const
    {
        // The name is fixed, so this row fits only the object stored as "/withoutRow".
        return {node, fs, ImState::inactive, ImObject::file, "/dir", "/withoutRow", 1, id};
    }

    using Entries = std::set<std::tuple<std::uint64_t, ImCopy, std::uint32_t, Date, bool>>; // the last: hasActive
    static Entries entries()
    {
        Entries all;
        TmTxn txn(HERE);
        TbRc rc;
        for (const ExpiringObject& row : expiringObjects.scan(txn, rc))
            all.insert({row.id, row.copy, row.managementClass, row.since, row.hasActive == 1});
        // The result is checked after the loop, because a scan that failed halfway would otherwise
        // look like a short table.
        EXPECT_EQ(rc, 0);
        return all;
    }
    Entries right(std::initializer_list<std::uint64_t> backups) const
    {
        // The archive, the set, `older` and `differential` belong in each corrected table. The
        // last two have `hasActive` set, because "/active" and "/image" also have an active
        // version; the backups passed in have none.
        Entries all{{archive, ImCopy::archive, pmDefaultClass, today, false},
                    {set, ImCopy::objectSet, 0, today, false},
                    {older, ImCopy::backup, pmDefaultClass, today, true},
                    {differential, ImCopy::backup, pmDefaultClass, today, true}};
        for (const std::uint64_t id : backups) all.insert({id, ImCopy::backup, pmDefaultClass, today, false});
        return all;
    }
    static bool exists(std::uint64_t id)
    {
        StoredObject object;
        return done([&](TmTxnDesc* txn) { return imGetObject(txn, id, object); }) == imOk;
    }
    static void repair(const ImExpirationRepair& wanted)
    {
        ProcessNumber process = 0;
        EXPECT_EQ(imRepairExpiration(wanted, process), procOk);
        ProcInfo info;
        // Waits until no process is found at all, so that the table is read only after the repair
        // has ended.
        EXPECT_TRUE(untilTrue([&info] { return !procNextInfo(1, info); }));
    }

    const std::uint32_t fs = add("/home");
    // Members are initialized in the order of their declaration: backup() and the other helpers
    // use `fs` and `today`, so both must stand before the ids.
    const Date today = localDate(), old = addDays(today, -999);
    const std::uint64_t sound = backup("/sound"), wrongClass = backup("/wrongClass"), wrongKind = backup("/wrongKind"),
                        active = backup("/active", ImState::active), older = backup("/active"),
                        full = backup("/image", ImState::active, ImObject::imageBase),
                        differential = backup("/image", ImState::inactive, ImObject::imageDelta),
                        withoutRow = backup("/withoutRow"), withoutId = backup("/withoutId"), archive = storeArchive(),
                        set = storeSet();
};

TEST_F(ExpirationRepairTest, TheCleanupDeletesOnlyWhatIsLostAnyway)
{
    EXPECT_EQ(imVerifyExpirationTable(0, INT32_MAX), ImExpirationRc::ok);
    {
        // The verification goes on after its call has returned. The wait gives up the mutex
        // meanwhile and ends when no run is left.
        const Locked lock(IMV->mutex);
        while (IMV->expirationRuns) IMV->expirationChanges.wait(IMV->mutex);
    }
    EXPECT_EQ(entries(), right({sound, wrongClass, wrongKind, withoutId}));
    // These three had misleading entries: one for an active backup, one with a date long past, one
    // of the wrong kind. Only the entries were to be corrected, not the objects deleted.
    EXPECT_TRUE(exists(active) && exists(archive) && exists(wrongKind));
    EXPECT_FALSE(exists(withoutRow));

    ImRank rank = ImRank::only; // what expiration goes by when the entry does not tell
    BackupObject image;
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imGetBackupRow(txn, differential, image); }), imOk);
    // `rank` starts as a different value, so `older` can only come from this call.
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imRankOf(txn, image, rank); }), imOk);
    EXPECT_EQ(rank, ImRank::older);
}

TEST_F(ExpirationRepairTest, TheRepairCorrectsOnlyWhatItIsAskedFor)
{
    const Entries before = entries();
    // Without `fix` the first two repairs change nothing, and the third is for another node.
    repair({.isOfArchives = false});
    repair({.isOfArchives = true});
    repair({.fix = true, .nodes = {node + 1}});
    EXPECT_EQ(entries(), before);
    repair({.fix = true, .nodes = {node}});
    // The repair of backups has left the archive's date alone; the next one, for archives,
    // corrects it.
    EXPECT_TRUE(entries().contains({archive, ImCopy::archive, pmDefaultClass, old, false}));
    repair({.isOfArchives = true, .fix = true, .events = ImEventDates::unused});
    EXPECT_EQ(entries(), right({sound, wrongClass, wrongKind, withoutId}));
    // Unlike the cleanup, the repair keeps the id of `withoutRow`, though its entry is gone.
    for (const std::uint64_t id : {active, archive, wrongKind, withoutRow, full}) EXPECT_TRUE(exists(id));
}

TEST_F(ExpirationRepairTest, AnImportKeepsOlderVersionsOfAnActiveImage)
{
    change([](TmTxnDesc* txn) {
        CopyGroup group{"STANDARD", pmActiveSet, "STANDARD", CopyType::backup};
        EXPECT_EQ(copyGroups.fetch(txn, group), 0);
        // With a limit of 0 for deleted files, `differential` would have to go if its image
        // counted as deleted. `full` is still active, so its entry has to stay as it is.
        group.versionsDeleted = 0;
        EXPECT_EQ(copyGroups.update(txn, group, &CopyGroup::versionsDeleted), 0);
    });
    const Entries before = entries();
    EXPECT_EQ(imLimitGone(differential, true), imOk);
    EXPECT_EQ(entries(), before);
}

TEST_F(ExpirationRepairTest, ArchivesGetTheDateOfTheirEntry)
{
    const auto retention = [this] {
        ArchiveObject row;
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return imGetArchiveRow(txn, archive, row); }), imOk);
        return row.retention;
    };
    change([&](TmTxnDesc* txn) {
        // The row passed here has no retention date, and only that field is written, so the
        // archive loses the date that storeArchive() gave it.
        EXPECT_EQ(archiveObjects.update(txn, {node, fs, ImObject::file, "/dir", "/archive", 1, archive},
                                        &ArchiveObject::retention),
                  0);
        EXPECT_EQ(retentionVerified.remove(txn, {}), 0);
    });
    restart();
    repair({.isOfArchives = true, .fix = true, .events = ImEventDates::restored});
    // The constructor dated the entry 999 days back while the row had today's date, so `old` shows
    // that the date was taken from the entry.
    EXPECT_EQ(retention().date(), old);
    const Locked lock(IMV->mutex);
    EXPECT_TRUE(IMV->retentionIsVerified);
}
