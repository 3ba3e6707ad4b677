// Changes of backups by clients and imports.
#include <random>
#include <thread>

#include "inventory/imbackupquery.h"
#include "inventory/imchange.h"
#include "inventory/imdelete.h"
#include "inventory/imgroups.h"
#include "inventory/imids.h"
#include "inventory/imimport.h"
#include "inventory/imlonginfo.h"
#include "inventory/imlongname.h"
#include "inventory/inventoryfixture.h"

namespace
{
// What a test sees of a version. The marked state has no value of its own in the row: read()
// derives it from an inactive row for which imHasExpired is true.
enum class Kept { active, inactive, marked };
// Both read() and VersionsModel produce this form. The defaulted comparison covers all four
// fields, so comparing two Files also checks dates and management classes, not just ids.
struct Version {
    std::uint64_t id = 0;
    Date inserted{};
    Kept state = Kept::active;
    std::uint32_t managementClass = 0;
    friend bool operator==(const Version&, const Version&) = default;
};
using Name = std::pair<std::string, std::string>;
using Files = std::map<Name, std::vector<Version>>; // the versions in the order of their ids

// GoogleTest finds this by argument-dependent lookup, so a failed comparison of versions prints
// readable text instead of raw bytes.
void PrintTo(const Version& version, std::ostream* out)
{
    *out << version.id << " of " << dateToTime(version.inserted) << " in " << version.managementClass << ": "
         << (version.state == Kept::active     ? "active"
             : version.state == Kept::inactive ? "inactive"
                                               : "marked");
}
} // namespace

// Stores, imports, merges and deletes backup versions in a test inventory, then checks the rows
// that remain. Most changes go through change(), which applies a list of them in one transaction;
// read() then collects the versions of the fixture's filespace and checks the tables that belong
// to them. The policy built in the constructor decides how many versions stay, so the expected
// states in the tests follow from its classes 20, 21 and 22. The last test applies random changes
// both to the server and to VersionsModel and compares the two.
class BackupVersionsTest : public Inventory
{
protected:
    BackupVersionsTest()
    {
        // The days are derived from the id, so that an expiration date tells which class and which
        // rule it came from: class 20 gets 20 extra days and 60 for an only version, class 21 gets
        // 21 and 63. Class 22 leaves onlyDays at its default.
        const auto add = [this](std::uint32_t id, std::uint16_t existing, std::uint16_t deleted) {
            CopyGroup group;
            group.versionsExisting = existing;
            group.versionsDeleted = deleted;
            group.extraDays = static_cast<std::uint16_t>(id);
            if (id != 22) group.onlyDays = static_cast<std::uint16_t>(id * 3);
            policy->classes[id].backup = group;
        };
        // Class 20 keeps the active version and one inactive one, and one after the file is
        // deleted. Class 21 keeps three besides the active one, but none after a deletion. Class
        // 22 never limits the number. Tests rely on there being no class 23.
        add(20, 2, 1);
        add(21, 4, 0);
        add(22, pmNoLimit, pmNoLimit);
        // Has a part only for versions that are bound to pmGraceClass, which has no entry among
        // the classes.
        policy->backupGraceDays = 10;
    }

    ImRequester requester(Date date) const { return {.node = node, .policy = policy, .date = date}; }
    ImObjectDesc object(const Name& name, ImObject type = ImObject::file) const
    {
        return {node, fs, type, name.first, name.second, 1};
    }
    // The id is taken here and not when the change is applied. An insert that is built first but
    // applied last therefore has the lower id, which some tests need.
    ImBackupInsert insertOf(const Name& name, std::uint32_t managementClass, ImObject type = ImObject::file) const
    {
        // A failed EXPECT lets the helper go on and return its value; an ASSERT would not compile
        // in a function that returns something.
        ImBackupInsert insert{object(name, type)};
        EXPECT_EQ(imAssignObjId(insert.id), imOk);
        insert.managementClass = managementClass;
        // The text depends on the id alone, so read() can check it later without remembering what
        // was sent.
        insert.info = infoOf(insert.id);
        return insert;
    }
    // Only some of these texts fit into the object's row.
    static std::string infoOf(std::uint64_t id) { return std::string(1480 + id % 40, 'i'); }
    // Applies the whole list in a single transaction and returns its result code. Tests that
    // expect a refusal count on none of the list being kept.
    ImRc change(Date date, std::vector<ImChange> all) const
    {
        ImChanges changes(requester(date));
        for (ImChange& one : all) changes.add(std::move(one));
        return done([&](TmTxnDesc* txn) { return changes.apply(txn); });
    }
    // Stores one version in a transaction of its own and returns its id, which stays valid for
    // lookups even after the version has become inactive or marked.
    std::uint64_t store(const Name& name, Date date, std::uint32_t managementClass = 20,
                        ImObject type = ImObject::file) const
    {
        const ImBackupInsert insert = insertOf(name, managementClass, type);
        EXPECT_EQ(change(date, {insert}), imOk);
        return insert.id;
    }

    // Builds the key of the entry from the row and fetches the rest. The fetch is a check in
    // itself: an inactive version without an entry fails the test here.
    static ExpiringObject entryOf(TmTxnDesc* txn, const BackupObject& row)
    {
        ExpiringObject entry = imExpiringEntry(row);
        EXPECT_EQ(expiringObjects.fetch(txn, entry), 0) << row.id;
        return entry;
    }
    // Reads in a new transaction, so it sees what earlier changes have committed. An unknown id
    // fails the test and yields an empty row.
    static BackupObject rowOf(std::uint64_t id)
    {
        BackupObject row;
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return imGetBackupRow(txn, id, row); }), imOk) << id;
        return row;
    }

    // Returns all versions, and checks that each has its rows in the other tables.
    Files read() const
    {
        Files files;
        TmTxn txn(HERE);
        TbRc rc;
        // Counts marked versions too, as they keep their entries until they are deleted.
        std::size_t inactive = 0;
        for (const BackupObject& row : backupObjects.scan(txn, rc, node, fs)) {
            StoredObject stored;
            EXPECT_EQ(imGetObject(txn, row.id, stored), imOk);
            EXPECT_EQ(std::tie(stored.high, stored.low), std::tie(row.high, row.low));
            // The row may hold a shortened form of a long name. The full name has to be fetched
            // before it can serve as a key of the result, or it would not match the name a test
            // used.
            Name name{row.high, row.low};
            EXPECT_EQ(imFetchLongName(txn, node, fs, name.first, name.second), imOk);
            // The scanned row is const, and fetching the info completes it in place, hence the
            // copy.
            BackupObject whole = row;
            EXPECT_EQ(imFetchInfo(txn, whole), imOk);
            // Holds just for versions made by insertOf() whose info was not changed, so tests that
            // set their own info look at single rows instead.
            EXPECT_EQ(whole.info, infoOf(row.id));
            const Kept state = row.state == ImState::active ? Kept::active
                               : imHasExpired(row)          ? Kept::marked
                                                            : Kept::inactive;
            // A deactivation date and the active state exclude each other; this checks both
            // directions.
            EXPECT_EQ(row.deactivated.has_value(), state != Kept::active);
            if (state != Kept::active) {
                entryOf(txn, row);
                inactive++;
            }
            files[name].push_back({row.id, row.inserted, state, row.managementClass});
        }
        // The scan ends its loop on an error as it does at the end of the table. Without this
        // check, a broken scan would look like a short table.
        EXPECT_EQ(rc, 0);
        // Together with entryOf() above, this proves that no entry is left over. The count spans
        // the whole table, so this method suits tests without inactive versions in other
        // filespaces and without group members, which have no entries of their own.
        EXPECT_EQ(count(expiringObjects), inactive);
        // The scan follows the key of the table, while the expected lists and the model are in the
        // order of ids.
        for (auto& [name, versions] : files)
            std::sort(versions.begin(), versions.end(), [](const Version& a, const Version& b) { return a.id < b.id; });
        return files;
    }

    // An id of 0 for the active one means that all versions must be inactive. A name without
    // versions makes at() throw, which fails the test as well.
    void expectAllKept(const Name& name, std::uint64_t active) const // in class 22, which keeps any number
    {
        const Files files = read();
        for (const Version& version : files.at(name)) {
            EXPECT_EQ(version.state, version.id == active ? Kept::active : Kept::inactive) << version.id;
            EXPECT_EQ(version.managementClass, 22u) << version.id;
        }
    }

    const std::uint32_t fs = add("/home");
    // Members are initialized before the constructor's body runs, which is why the body can
    // already fill the policy.
    const std::shared_ptr<Policy> policy = std::make_shared<Policy>();
    const Date noon{126, 3, 1, 12, 0, 0};
};

TEST_F(BackupVersionsTest, ANewVersionTakesThePlaceOfTheActiveOne)
{
    const Name name{"/dir", "/file"};
    // The expected date of a version that arrives with a date before that of the active one: one
    // second after the active one.
    const Date later = addSeconds(noon, 60), behind = addSeconds(later, 1), latest = addSeconds(noon, 120);
    const std::uint64_t first = store(name, noon), second = store(name, later);
    const BackupObject old = rowOf(first);
    // The old version ends at the moment the new one begins, so there is no gap between the two.
    EXPECT_EQ(old.deactivated, later);
    {
        TmTxn txn(HERE);
        EXPECT_EQ(entryOf(txn, old).hasActive, 1);
    }
    // Its date is noon + 30 s, but the active version is from noon + 60 s. It becomes active all
    // the same and is dated noon + 61 s, which keeps the dates in the order of arrival.
    const std::uint64_t east = store(name, addSeconds(noon, 30)), third = store(name, latest); // east: other time zone
    // Class 20 allows one version besides the active one, so of the three replaced ones the two
    // oldest are marked.
    EXPECT_EQ(read(), (Files{{name,
                              {{first, noon, Kept::marked, 20},
                               {second, later, Kept::marked, 20},
                               {east, behind, Kept::inactive, 20},
                               {third, latest, Kept::active, 20}}}}));
    // Has the same date as the active version; an equal date is not moved. The new class also
    // takes over the inactive versions, whereas marked ones stay in class 20. Class 21 allows
    // three besides the active one, so the two that are inactive now both stay.
    const std::uint64_t fourth = store(name, latest, 21);
    EXPECT_EQ(read().at(name), (std::vector<Version>{{first, noon, Kept::marked, 20},
                                                     {second, later, Kept::marked, 20},
                                                     {east, behind, Kept::inactive, 21},
                                                     {third, latest, Kept::inactive, 21},
                                                     {fourth, latest, Kept::active, 21}}));
    // A new date that lies far behind is believed, other than the 30 seconds above: the new
    // version keeps its date and the replaced one is moved back to it.
    const std::uint64_t fifth = store(name, addDays(latest, -300), 21); // the fourth was stored with a wrong clock
    EXPECT_EQ(rowOf(fifth).state, ImState::active);
    EXPECT_EQ(rowOf(fourth).inserted, addDays(latest, -300));
}

TEST_F(BackupVersionsTest, OfTwoThatAreStoredAtTheSameTimeTheOneWhoseDataCameLaterIsActive)
{
    const Name name{"/dir", "/file"};
    store(name, addSeconds(noon, -9), 22);
    // This transaction began at noon and ends at noon + 9 s. Its insert gets its id before the
    // other version is stored, at noon + 5 s, in between.
    ImChanges slow({.node = node, .policy = policy, .date = addSeconds(noon, 9), .begun = noon});
    slow.add(insertOf(name, 20));
    const std::uint64_t newer = store(name, addSeconds(noon, 5), 22);
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return slow.apply(txn); }), imOk);
    // The slow version goes in behind the one that overtook it: it is inactive from the start and
    // takes class 22 from the active version, although it was sent for class 20.
    expectAllKept(name, newer);

    // The same overlap, but now the late version leads a peer group. It is refused rather than
    // stored as an inactive version.
    ImChanges group({.node = node, .policy = policy, .date = addSeconds(noon, 9), .begun = noon});
    ImBackupInsert leader = insertOf(name, 20);
    leader.group.type = ImGroup::peer;
    group.add(std::move(leader));
    store(name, addSeconds(noon, 5));
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return group.apply(txn); }), imStoreConflict) << "its members would go";
}

TEST_F(BackupVersionsTest, DeletionsMakeTheLatestVersionActiveAgain)
{
    const Name name{"/dir", "/file"};
    const std::uint64_t oldest = store(name, addSeconds(noon, -9), 22);
    const std::uint64_t older = store(name, noon, 22), active = store(name, addSeconds(noon, 9), 22);
    const auto remove = [&](std::uint64_t id, const ImRequester& who) {
        ImChanges changes(who);
        changes.add(ImBackupDelete{id});
        return done([&](TmTxnDesc* txn) { return changes.apply(txn); });
    };
    // Another node is refused, and so is another owner on the same node. Both attempts leave the
    // version active, as the successful removal below shows.
    EXPECT_EQ(remove(active, {node + 1}), imWrongOwner);
    EXPECT_EQ(remove(active, {node, "JOE"}), imWrongOwner);
    EXPECT_EQ(remove(active, requester(noon)), imOk);
    // The newest of the remaining inactive versions takes the place of the deleted one.
    EXPECT_EQ(rowOf(older).state, ImState::active);
    EXPECT_EQ(remove(older, requester(noon)), imOk);
    EXPECT_EQ(rowOf(oldest).state, ImState::active);
    EXPECT_EQ(remove(oldest, requester(noon)), imOk);
    EXPECT_EQ(remove(9999, requester(noon)), imNotFound);
    const Files files = read();
    // Deleting a version marks it and leaves its row, so read() still finds all three.
    for (const Version& version : files.at(name)) EXPECT_EQ(version.state, Kept::marked);
    TmTxn txn(HERE);
    // Both were active for a while and then deleted. Once the name has no active version left,
    // their entries must say so.
    for (const std::uint64_t id : {older, oldest}) EXPECT_FALSE(entryOf(txn, rowOf(id)).hasActive);
}

TEST_F(BackupVersionsTest, AFileThatIsGoneIsDeactivatedWhateverItWas)
{
    const Name file{"/dir", "/file"}, both{"/dir", "/both"};
    store(file, noon);
    store(both, noon);
    store(both, noon, 20, ImObject::directory);
    // The type any succeeds even for names that have no versions, and for a name of 2000
    // characters. The second call names a type, and for that a missing active version is an error.
    for (const Name& name : {file, both, Name{"/dir", "/none"}, Name{std::string(2000, 'x'), "/none"}}) {
        EXPECT_EQ(change(noon, {ImBackupDeactivate{object(name, ImObject::any)}}), imOk);
        EXPECT_EQ(change(noon, {ImBackupDeactivate{object(name)}}), imNoActive);
    }
    // Class 20 keeps one version of a deleted file. The file and the directory of the same name
    // are counted apart, so neither is marked.
    for (const auto& [name, versions] : read())
        for (const Version& version : versions) EXPECT_EQ(version.state, Kept::inactive);
}

TEST_F(BackupVersionsTest, NamesBecomeOneOnlyWhenTheirVersionsFitTogether)
{
    const Date later = addSeconds(noon, 9), latest = addSeconds(noon, 18);
    const Name from{"/dir", "/from"}, to{"/dir", "/to"};
    const auto merge = [&](bool isForced, ImObject type = ImObject::file) {
        return change(latest, {ImBackupMerge{object(from, type), object(to, type), isForced}});
    };
    // With no versions at all, the two kinds of merge fail with different codes, and the model has
    // to tell them apart in the same way.
    EXPECT_EQ(merge(false), imNoActive);
    EXPECT_EQ(merge(true), imNotFound);
    store(from, noon, 20, ImObject::imageBase);
    // Images cannot change their names, not even by force.
    EXPECT_EQ(merge(true, ImObject::imageBase), imFixedName);
    const std::uint64_t first = store(from, noon, 22), second = store(to, later, 22);
    // The version that moves was stored first. Without force it would have to be newer than the
    // one it replaces.
    EXPECT_EQ(merge(false), imMergeRefused); // an old version would replace a newer one
    EXPECT_EQ(merge(true), imOk);
    // With force, the dates decide which of the versions is active: the one from noon + 9 s stays,
    // and the one from noon ends at that time.
    EXPECT_EQ(rowOf(second).state, ImState::active);
    EXPECT_EQ(rowOf(first).deactivated, later);

    const std::uint64_t third = store(from, latest, 20);
    // The versions are now in classes 20 and 22. Force does not help against different classes;
    // the rebinding below does.
    EXPECT_EQ(merge(false), imMergeRefused);
    EXPECT_EQ(merge(true), imMergeRefused);
    EXPECT_EQ(change(latest, {ImBackupRebind{object(from), 22}}), imOk);
    EXPECT_EQ(merge(false), imOk);
    // Without force, the moved version simply becomes the next one of the name, and the one before
    // it ends.
    EXPECT_EQ(read().at(to), (std::vector<Version>{{first, noon, Kept::inactive, 22},
                                                   {second, later, Kept::inactive, 22},
                                                   {third, latest, Kept::active, 22}}));
}

TEST_F(BackupVersionsTest, ImagesAndTheirChangesAreVersionsOfOneName)
{
    const Name name{"/dir", "/image"};
    const std::uint64_t base = store(name, noon, 20, ImObject::imageBase);
    // The call is qualified because read() of this class hides the one of the base class, which
    // returns the filespace.
    EXPECT_TRUE(Inventory::read(fs).backupEnd && Inventory::read(fs).imageDate);
    const std::uint64_t change = store(name, addSeconds(noon, 1), 20, ImObject::imageDelta);
    const std::uint64_t next = store(name, addSeconds(noon, 2), 20, ImObject::imageBase);
    store({"/dir", "/other"}, noon, 20, ImObject::image);
    EXPECT_FALSE(Inventory::read(fs).imageDate);
    // Class 20 allows one version besides the active one. The first image is marked although its
    // type differs from that of the change after it, so all three count as versions of one name.
    EXPECT_TRUE(imHasExpired(rowOf(base)));
    EXPECT_FALSE(imHasExpired(rowOf(change)));
    EXPECT_EQ(rowOf(next).state, ImState::active);
}

// Exports read without locks.
TEST_F(BackupVersionsTest, AFileThatIsReplacedIsThereAtAnyMoment)
{
    const Name name{"/dir", "/file"};
    const std::uint64_t first = store(name, noon, 22);
    // Declared before the thread that refers to it, and set before the join; otherwise the reader
    // would never end.
    std::atomic<bool> hasEnded{false};
    std::thread reader([&] {
        while (!hasEnded) {
            const TmTxn txn(HERE);
            // The first call looks the active version up by name and fills in the id that the
            // second one needs. The version may be replaced between the two calls, yet its row has
            // to stay readable.
            BackupObject row{node, fs, ImState::active, ImObject::file, name.first, name.second, 1};
            // A failed ASSERT leaves just the lambda and so ends the reader; the main thread goes
            // on storing and joins it as usual.
            ASSERT_EQ(imGetActiveBackupRow(txn, row), imOk);
            ASSERT_EQ(imGetBackupRow(txn, row.id, row), imOk);
        }
    });
    for (int i = 1; i < 300; i++) store(name, addSeconds(noon, i), 22);
    hasEnded = true;
    reader.join();
    // The first version ended with the first replacement, i = 1. The 298 later ones must not touch
    // its date.
    EXPECT_EQ(rowOf(first).deactivated, addSeconds(noon, 1));
}

TEST_F(BackupVersionsTest, AVersionHasWhatItsClientSent)
{
    const std::uint32_t other = add("/other");
    ImBackupInsert insert = insertOf({std::string(2000, 'x'), "/file"}, 20);
    insert.size = 77;
    insert.info = "info";
    insert.owner = "JOE";
    insert.clientKey = "key of a client";
    // The same long name in a second filespace, without a client key. What is recorded for each
    // filespace can thus be compared below.
    ImBackupInsert elsewhere = insertOf(Name{std::string(2000, 'x'), "/file"}, 20);
    elsewhere.object.fs = other;
    EXPECT_EQ(change(noon, {insert, elsewhere}), imOk);
    // Sets two fields only. The owner stays as it was sent, which the joined text below checks
    // together with the new values.
    ImBackupUpdate update{insert.object};
    update.info = "more";
    update.externalToken = "token";
    EXPECT_EQ(change(noon, {update}), imOk);

    BackupObject row;
    StoredObject stored;
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imGetBackupRow(txn, insert.id, row, &stored); }), imOk);
    EXPECT_EQ(row.info + row.owner + std::string(row.externalToken.text()), "moreJOEtoken");
    EXPECT_EQ(row.externalId, "");
    EXPECT_EQ(row.attributeSize, 0u);
    EXPECT_EQ(stored.size, 77u);
    EXPECT_EQ(stored.clientKey, row.clientKey);
    std::string key;
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imGetObjectEncryptionKey(txn, insert.id, key); }), imOk);
    // The key that the client sent is read back by the id of the object.
    EXPECT_EQ(key, insert.clientKey);
    EXPECT_EQ(Inventory::read(fs).encrypted, 1);
    EXPECT_FALSE(Inventory::read(other).encrypted);
    // Both filespaces received one object with a long name, so each counts its own.
    EXPECT_EQ(Inventory::read(other).longNames, 1);
    EXPECT_EQ(Inventory::read(fs).longNames, 1);
}

TEST_F(BackupVersionsTest, WhatCannotBeKeptIsNotStored)
{
    const Name name{"/dir", "/file"};
    ImBackupInsert nowhere = insertOf(name, 20);
    nowhere.object.fs = 99;
    // Each list starts with an insert that would succeed alone. The count at the end therefore
    // shows that a refused change takes the whole transaction with it. Class 23 does not exist in
    // the policy.
    EXPECT_EQ(change(noon, {insertOf(name, 20), insertOf(name, 23)}), imNoRetention);
    EXPECT_EQ(change(noon, {insertOf(name, 20), nowhere}), imNoFs);
    const Name reserved{imLongNameMark, "1"}; // would be taken for another file's long name
    EXPECT_EQ(change(noon, {insertOf(name, 20), insertOf(reserved, 20)}), imNameTaken);
    // The reserved name is refused as the target of a renaming too, here for a file that the same
    // transaction stores.
    EXPECT_EQ(change(noon, {insertOf(name, 20), ImBackupRename{object(name), reserved.first, reserved.second}}),
              imNameTaken);
    set(&ServerSettings::archiveRetentionProtection, true);
    EXPECT_EQ(change(noon, {insertOf(name, 20)}), imNoBackups);
    EXPECT_EQ(count(backupObjects) + count(storedObjects), 0u);
}

// Versions keep their dates, in whatever order they arrive. The first one was still active when it was exported.
TEST_F(BackupVersionsTest, ImportedVersionsStandAsOnTheirServer)
{
    // Version n was stored n days after noon, so the date of a row tells which version it is,
    // whatever its id.
    const auto dateOf = [this](int version) { return addDays(noon, version); };
    const Date deleted = addSeconds(dateOf(1), 60);
    const auto import = [&](const Name& name, int version, int last, bool isActive) {
        ImBackupImport one{insertOf(name, 22), dateOf(version)};
        // Version 2 ends when version 3 begins, and version 3 ends a day later if the file is
        // gone. Version 0 has no end, as if it had been exported while it was active.
        if (version && (version < last || !isActive)) one.deactivated = dateOf(version + 1);
        if (version == 1) one.deactivated = deleted; // before the next one was stored
        return one;
    };
    // Has to start in ascending order, or next_permutation would not visit all 24 orders.
    std::vector<int> order{0, 1, 2, 3};
    do {
        // The name records the order of arrival, for example "/0123", so a failure shows which
        // order caused it.
        std::string high = "/";
        for (const int version : order) high += static_cast<char>('0' + version);
        for (const bool isActive : {true, false}) {
            const Name name{high, isActive ? "/active" : "/gone"};
            std::vector<ImChange> changes;
            // Ids are assigned in the order of the permutation. They therefore contradict the
            // dates in all orders but the first, and the import has to go by the dates.
            for (const int version : order) changes.push_back(import(name, version, 3, isActive));
            EXPECT_EQ(change(noon, changes), imOk);
        }
    } while (std::next_permutation(order.begin(), order.end()));

    const auto find = [&](const Date& date, bool isActive) {
        bool exists = false;
        // Describes the version to look for by name, type and date. A match fills in the state of
        // the row that was found, which the result below uses.
        BackupObject like{node, fs,  ImState::active, ImObject::file, "/0123", isActive ? "/active" : "/gone", 1,
                          0,    date};
        const auto isOwn = [](std::uint64_t) { return false; };
        const auto look = [&](TmTxnDesc* txn) { return imBackupObjectExists(txn, like, isOwn, exists); };
        EXPECT_EQ(done(look), imOk);
        return std::pair(exists, exists && like.state == ImState::active);
    };
    EXPECT_EQ(find(dateOf(3), true), std::pair(true, true));
    EXPECT_EQ(find(dateOf(3), false), std::pair(true, false));
    // A date that is off by one second is another version.
    EXPECT_EQ(find(addSeconds(dateOf(3), 1), true), std::pair(false, false));

    const Files files = read();
    // 24 orders, each with an active and a deleted file.
    EXPECT_EQ(files.size(), 48u);
    for (const auto& [name, versions] : files) {
        EXPECT_EQ(versions.size(), 4u);
        for (const Version& version : versions) {
            const BackupObject row = rowOf(version.id);
            const bool isActive = version.inserted == dateOf(3) && name.second == "/active";
            // Version 1 keeps its own early end, 60 seconds after it was stored. For version 0,
            // which came without an end, this expects noon + 1 day, the date of version 1.
            const Date end = version.inserted == dateOf(1) ? deleted : addDays(row.inserted, 1);
            EXPECT_EQ(row.deactivated, isActive ? std::nullopt : std::optional(end))
                << name.first << name.second << " " << version.id;
            const TmTxn txn(HERE);
            // The name is tested first because entryOf() needs an inactive row. Under "/gone" all
            // four are inactive, and none of their entries may claim an active version.
            EXPECT_FALSE(name.second == "/gone" && entryOf(txn, row).hasActive == 1);
        }
    }
}

// An import brings them in any order, so their ids say nothing.
TEST_F(BackupVersionsTest, OfOneSecondTheVersionThatLastedStays)
{
    const Name name{"/dir", "/file"};
    // The two inactive versions are both from noon. One lasted a day, the other was replaced in
    // the same second. The one that lasted has the lower id, so neither the date nor the id would
    // choose it.
    const ImBackupImport active{insertOf(name, 20), addDays(noon, 1)},
        lasted{insertOf(name, 20), noon, addDays(noon, 1)}, replaced{insertOf(name, 20), noon, noon};
    EXPECT_EQ(change(noon, {active, lasted, replaced}), imOk); // class 20 keeps one besides the active one
    // One of the two has to go, and their end dates decide: the later end wins.
    EXPECT_FALSE(imHasExpired(rowOf(lasted.backup.id)));
    EXPECT_TRUE(imHasExpired(rowOf(replaced.backup.id)));
}

TEST_F(BackupVersionsTest, AnImportKnowsWhatIsThere)
{
    // Returns the id of the matching version, or 0 if the import would have to bring it. The
    // version sought is always from noon.
    const auto find = [&](const Name& name, ImObject type, Date end, const std::string& info) {
        bool is = false;
        BackupObject like{node, fs, ImState::active, type, name.first, name.second, 1, 0, noon, end, info};
        const auto isOwn = [](auto) { return false; };
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return imBackupObjectExists(txn, like, isOwn, is); }), imOk);
        return is ? like.id : 0;
    };
    const Name file{"/dir", "/file"}, image{"/dir", "/image"}, old{"/dir", "/old"};
    const ImBackupImport base{insertOf(file, 22), noon};
    const auto deltaOf = [&](const ImBackupImport& leader, ImBackupInsert delta) {
        // An end of foreverDate stands for a version that has not ended: the delta below becomes
        // active.
        return ImBackupImport{std::move(delta), noon, foreverDate, "import", {{ImGroup::delta, leader.backup.id, 78}}};
    };
    const ImBackupImport delta = deltaOf(base, insertOf(file, 22));
    EXPECT_EQ(change(noon, {base, delta}), imOk); // of the same second
    // Both versions are from the same second. The base goes inactive although it has no end of its
    // own, because the delta builds on it and comes after it.
    EXPECT_EQ(rowOf(base.backup.id).state, ImState::inactive);
    EXPECT_EQ(rowOf(delta.backup.id).state, ImState::active);
    // With equal dates, the info tells the versions apart. Its length is taken from the id, so the
    // two differ.
    EXPECT_EQ(find(file, ImObject::file, noon, infoOf(base.backup.id)), base.backup.id);
    // With its own info, the delta is found whatever end is given.
    for (const Date end : {noon, addDays(noon, 1), foreverDate})
        EXPECT_EQ(find(file, ImObject::file, end, infoOf(delta.backup.id)), delta.backup.id);
    // With an end that lies later than its start, the info no longer matters, since just one
    // version of that second can have lasted.
    for (const std::string& info : {infoOf(base.backup.id), std::string("new")})
        EXPECT_EQ(find(file, ImObject::file, foreverDate, info), delta.backup.id) << "only that one has lasted";
    // Neither the end nor the info points to a known version, so this one counts as new.
    EXPECT_EQ(find(file, ImObject::file, noon, "other"), 0u) << "another one that was replaced at once";

    const ImBackupImport full{insertOf(image, 22, ImObject::imageBase), addDays(noon, -1)};
    EXPECT_EQ(change(noon, {full, deltaOf(full, insertOf(image, 22, ImObject::imageDelta))}), imOk);
    EXPECT_NE(find(image, ImObject::imageDelta, foreverDate, ""), 0u);

    for (int day = 0; day < 3; day++) {
        store(old, addDays(noon, day));
        // The version from noon is active on day 0 and inactive on day 1. On day 2 class 20 marks
        // it, and a marked version no longer counts as present.
        EXPECT_EQ(find(old, ImObject::file, foreverDate, "") != 0, day < 2)
            << "the third version makes the first one expire";
    }
}

TEST_F(BackupVersionsTest, ANewVersionBelongsToItsGroups)
{
    // Reads the row back right after storing, so the returned copies do not show what later
    // members change in their leaders.
    const auto storeIn = [&](const std::string& name, ImObject type, const ImMembership& group) {
        ImBackupInsert insert = insertOf({"/dir", name}, 22, type);
        insert.group = group;
        insert.recognitionToken = "token";
        EXPECT_EQ(change(noon, {insert}), imOk);
        return rowOf(insert.id);
    };
    // A group without the id of a leader makes the new version the leader itself.
    const BackupObject leader = storeIn("/group", ImObject::file, {ImGroup::peer});
    const BackupObject base = storeIn("/file", ImObject::file, {});
    const BackupObject member = storeIn("/member", ImObject::file, {ImGroup::peer, leader.id});
    // Belongs to two groups at once: to its base as a delta, and to the peer group of the leader.
    const BackupObject delta = storeIn("/file", ImObject::fileDelta, {ImGroup::delta, base.id, leader.id});
    EXPECT_EQ(imGetGroupMap(leader), imPeerLeader);
    // Read again, because the copy in base is from before the delta arrived.
    EXPECT_EQ(imGetGroupMap(rowOf(base.id)), imDeltaLeader);
    EXPECT_FALSE(imHasExpired(rowOf(base.id))); // replaced by the delta, which needs it
    EXPECT_EQ(imGetGroupMap(member), imPeerMember);
    EXPECT_EQ(member.groupId, leader.id);
    EXPECT_EQ(imGetGroupMap(delta), imDeltaMember | imPeerMember);
    // The row has room for one group. The base goes there, and the peer group remains in the table
    // of members.
    EXPECT_EQ(delta.groupId, base.id);
    // The delta is stored as a version of the file, not as a type of its own, and the token sent
    // with it is dropped.
    EXPECT_EQ(delta.type, ImObject::file);
    EXPECT_EQ(delta.recognitionToken, std::nullopt);
    EXPECT_EQ(base.recognitionToken, "token");
    // The member in the peer group, and the delta once in each of its two groups.
    EXPECT_EQ(count(groupMembers), 3u);
    EXPECT_EQ(count(expiringObjects), 1u); // of the base

    store({"/dir", "/member"}, noon, 22);
    EXPECT_EQ(rowOf(member.id).state, ImState::inactive);
    // The member became inactive but got no entry of its own, so the count is unchanged.
    EXPECT_EQ(count(expiringObjects), 1u); // a member expires with its group

    ImBackupInsert own = insertOf({"/dir", "/file"}, 22, ImObject::fileDelta);
    own.group = {ImGroup::delta, base.id};
    own.owner = "JOE";
    EXPECT_EQ(change(noon, {own}), imOk);
    // The delta belongs to JOE while its base has another owner. Deleting the delta leaves the
    // base alone, so the owner's right to his own version is enough.
    ImChanges deletion({.node = node, .owner = own.owner, .policy = policy, .date = noon});
    deletion.add(ImBackupDelete{own.id});
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return deletion.apply(txn); }), imOk) << "nothing of others goes with it";
}

TEST_F(BackupVersionsTest, ImportedMembersWaitForTheirLeaders)
{
    const auto import = [&](const std::string& name, std::vector<ImImportedGroup> groups) {
        ImBackupImport one{insertOf({"/dir", name}, 22), noon, addDays(noon, 1), "import", std::move(groups)};
        // The id is known only after insertOf(). A leader of 1 is a placeholder here and is
        // replaced by the id of the imported version itself.
        for (ImImportedGroup& group : one.groups)
            if (group.leader == 1) group.leader = one.backup.id;
        EXPECT_EQ(change(noon, {one}), imOk);
        return one.backup.id;
    };
    // Its leader is not known yet, hence the 0. The version is kept as one that was grouped, has
    // an entry like an ungrouped one, and waits in unresolvedObjects.
    const std::uint64_t early = import("/early", {{ImGroup::peer, 0, 77}}), other = import("/other", {});
    EXPECT_EQ(imGetGroupMap(rowOf(early)), imWasGrouped);
    EXPECT_EQ(count(unresolvedObjects), 1u);
    EXPECT_EQ(count(expiringObjects), 2u);
    // Brings the same group number, 77, and names the waiting version, which then becomes its
    // member.
    const std::uint64_t leader = import("/leader", {{ImGroup::peer, 1, 77, {early}}});
    const std::uint64_t late = import("/late", {{ImGroup::peer, leader, 77}, {ImGroup::delta, other, 78}});
    EXPECT_EQ(imGetGroupMap(rowOf(early)), imPeerMember);
    EXPECT_EQ(rowOf(early).groupId, leader);
    EXPECT_EQ(imGetGroupMap(rowOf(leader)), imPeerLeader);
    EXPECT_EQ(imGetGroupMap(rowOf(late)), imPeerMember | imDeltaMember);
    // Of two groups, the delta's takes the place in the row.
    EXPECT_EQ(rowOf(late).groupId, other); // a delta cannot be restored without its base
    EXPECT_EQ(imGetGroupMap(rowOf(other)), imDeltaLeader);
    // Two members follow the peer leader, and one follows the base.
    EXPECT_EQ(count(groupMembers), 3u);
    EXPECT_EQ(count(unresolvedObjects), 0u);
    // Still two, but other ones: the early version lost its entry when it became a member, the
    // leader got one, and the late version never had its own.
    EXPECT_EQ(count(expiringObjects), 2u);
    // No object has this id as a leader. A peer is of use without its group and stays; a delta
    // without its base is not, as the last import shows.
    const std::uint64_t left = import("/left", {{ImGroup::peer, 9999, 80}});
    EXPECT_FALSE(imHasExpired(rowOf(left))) << "it stays without its group, which has gone";
    EXPECT_FALSE(imHasExpired(rowOf(import("/left", {{ImGroup::delta, left, 81}}))));
    EXPECT_EQ(imGetGroupMap(rowOf(left)), imDeltaLeader) << "it stays for that";
    // Taken just before the import of a delta without its base, which must add no object.
    const std::size_t rows = count(storedObjects);
    import("/lost", {{ ImGroup::delta, 9999, 79 }});
    EXPECT_EQ(count(storedObjects), rows);
}

TEST_F(BackupVersionsTest, TransactionsThatShareFilespacesWaitForEachOther)
{
    const std::uint32_t other = add("/other");
    // The two threads name the filespaces in opposite orders. If locks were taken in the order of
    // the changes, each thread could hold what the other one waits for.
    const auto storeInBoth = [&](std::uint32_t first, std::uint32_t second) {
        for (int i = 0; i < 20; i++) {
            std::vector<ImChange> changes;
            for (const std::uint32_t in : {first, second}) {
                // The name comes from the first filespace, so the threads never store versions of
                // the same file, and only the filespaces are contended.
                ImBackupInsert insert = insertOf({"/dir", "/file" + std::to_string(first)}, 20);
                insert.object.fs = in;
                changes.push_back(insert);
            }
            EXPECT_EQ(change(noon, changes), imOk);
        }
    };
    std::thread thread([&] { storeInBoth(other, fs); });
    storeInBoth(fs, other);
    thread.join();
    // Two threads, 20 rounds and two filespaces. Versions that class 20 marks keep their rows and
    // count too.
    EXPECT_EQ(count(backupObjects), 80u);
}

TEST_F(BackupVersionsTest, AnOlderVersionThatIsImportedFollowsTheNewestToItsClass)
{
    for (const bool isGone : {false, true}) {
        const Name name{"/dir", isGone ? "/gone" : "/active"};
        store(name, noon, 22);
        const std::uint64_t newest = store(name, addDays(noon, 1), 22);
        if (isGone) {
            EXPECT_EQ(change(addDays(noon, 2), {ImBackupDeactivate{object(name)}}), imOk);
        }
        // Ends before the first stored version begins, so it can be neither the active version nor
        // the newest one.
        ImBackupImport older{insertOf(name, 20), addDays(noon, -2)};
        older.deactivated = addDays(noon, -1);
        EXPECT_EQ(change(addDays(noon, 3), {older}), imOk);
        // All versions must be in class 22, although the import named class 20. This holds even
        // when the newest version is inactive itself.
        expectAllKept(name, isGone ? 0 : newest);
    }
}

// ---- Against a plain model -----------------------------------------------------------------------------------------

class VersionsModel
{
public:
    // Holds the policy by reference, so the policy has to outlive the model and its copies.
    explicit VersionsModel(const Policy& policy) : policy(policy) {}
    Files files{};
    // Written by deactivate() alone, which is also the one place that makes a version inactive, so
    // each inactive version has a date here. Versions that became active again or were marked
    // leave theirs behind.
    std::map<std::uint64_t, Date> ends{}; // when the inactive versions were deactivated

    void store(const Name& name, Version version)
    {
        std::vector<Version>& all = files[name];
        bool rebinds = false;
        if (Version* const active = activeOf(all)) {
            // Has to be found out before push_back, which may move the vector and leave the
            // pointer dangling.
            rebinds = active->managementClass != version.managementClass;
            deactivate(*active, version.inserted);
        }
        all.push_back(version);
        // Without an active version before it, a new one does not change the class of the inactive
        // ones.
        if (rebinds)
            for (Version& one : all)
                if (one.state == Kept::inactive) one.managementClass = version.managementClass;
        limit(all, version.managementClass, true);
    }
    // Looking up an unknown name adds an empty list to files. The test removes such lists before
    // it compares.
    ImRc deactivate(const Name& name, Date date)
    {
        std::vector<Version>& all = files[name];
        Version* const active = activeOf(all);
        if (!active) return imNoActive;
        deactivate(*active, date);
        // Without an active version the smaller limit for deleted files applies: in class 21,
        // which allows none, the version is marked at once.
        limit(all, active->managementClass, false);
        return imOk;
    }
    void remove(std::uint64_t id)
    {
        for (auto& [name, all] : files)
            for (Version& version : all)
                if (version.id == id) {
                    // The successor is sought while the version still counts as active; only the
                    // loss of the active version calls for one. No limit is applied, as a removal
                    // cannot add an inactive version.
                    Version* const next = version.state == Kept::active ? newest(all, Kept::inactive) : nullptr;
                    version.state = Kept::marked;
                    if (next) next->state = Kept::active;
                }
    }
    void rebind(const Name& name, std::uint32_t managementClass, Date date)
    {
        std::vector<Version>& all = files[name];
        Version* const active = activeOf(all);
        const bool isGrace = managementClass == pmGraceClass;
        // The grace class has no copy group, so nothing could remain active in it.
        if (active && isGrace) deactivate(*active, date);
        for (Version& version : all)
            if (version.state != Kept::marked) version.managementClass = managementClass;
        // A new class can allow fewer versions. Five inactive ones that move from class 22 to 21
        // beside an active one shrink to three.
        if (!isGrace) limit(all, managementClass, active);
    }
    ImRc rename(const Name& from, const Name& to)
    {
        // The order of the checks decides which code is expected. A name renamed to itself gets
        // the second one, since it has versions.
        if (!hasVersions(from)) return imNoActive;
        if (hasVersions(to)) return imNameHasVersions;
        move(from, to);
        return imOk;
    }
    ImRc merge(const Name& from, const Name& to)
    {
        if (!hasVersions(from)) return imNotFound;
        if (from == to) return imNameHasVersions;
        // With force, even a name whose versions are all inactive can move, so the newest one
        // speaks for it.
        const std::uint32_t managementClass = standsFor(from)->managementClass;
        if (hasVersions(to) && standsFor(to)->managementClass != managementClass) return imMergeRefused;
        if (!policy.group(managementClass, CopyType::backup)) return imNoRetention;
        move(from, to);
        std::vector<Version>& all = files[to];
        // Marked versions move along but have no say in the dates.
        Date latest = noDate;
        for (const Version& version : all)
            if (version.state != Kept::marked) latest = std::max(latest, version.inserted);
        // Up to two versions are active after the move, one from each name. Both are deactivated
        // first, then the newest of all becomes active again. With versions from noon and noon + 9
        // s, the first one ends at noon + 9 s.
        for (Version& version : all)
            if (version.state == Kept::active) deactivate(version, latest);
        // Never null here, because the source had at least one version that was not marked.
        newest(all, Kept::inactive)->state = Kept::active;
        for (Version& version : all)
            if (version.state == Kept::inactive) version.managementClass = managementClass;
        limit(all, managementClass, true);
        return imOk;
    }

    // Merges two names without force.
    ImRc replace(const Name& from, const Name& to)
    {
        const Version* const moved = activeOf(files[from]);
        if (!moved) return imNoActive;
        // Inactive versions would be left behind, so without force a name may have just its active
        // one. Marked ones do not count.
        if (newest(files[from], Kept::inactive)) return imMergeRefused;
        if (from == to) return imNameHasVersions;
        // A copy, since the pointer refers to the list from which the version is erased below.
        const Version version = *moved;
        // The class must match, and the one already there must have the lower id. Ids decide here,
        // whereas the forced merge goes by dates.
        if (const Version* const other = standsFor(to))
            if (other->managementClass != version.managementClass || !isFirst(*other, version)) return imMergeRefused;
        if (!policy.group(version.managementClass, CopyType::backup)) return imNoRetention;
        // Just the one version leaves; marked ones stay under the old name, unlike in move().
        std::erase(files[from], version);
        std::vector<Version>& all = files[to];
        Version* const active = activeOf(all);
        if (active) deactivate(*active, version.inserted);
        // Keeps the order of ids, which read() has too. The pointer to the active version may
        // dangle afterwards and is merely tested for null.
        all.insert(std::lower_bound(all.begin(), all.end(), version, isFirst), version);
        // Where no active version was replaced, the inactive ones keep their class and their
        // number.
        if (!active) return imOk;
        for (Version& one : all)
            if (one.state == Kept::inactive) one.managementClass = version.managementClass;
        limit(all, version.managementClass, true);
        return imOk;
    }

    // The kept versions that were active at the date.
    std::set<std::uint64_t> versionsOf(Date then) const
    {
        std::set<std::uint64_t> found;
        for (const auto& [name, all] : files) {
            const Version* newest = nullptr;
            for (const Version& version : all) {
                // A version that ended exactly at the date still counts. If its successor began in
                // that second, both qualify and the newer one wins below, so a name has one
                // version at most.
                const bool wasThere =
                    version.state == Kept::active || (version.state == Kept::inactive && ends.at(version.id) >= then);
                if (wasThere && version.inserted <= then && (!newest || newest->inserted <= version.inserted))
                    newest = &version;
            }
            if (newest) found.insert(newest->id);
        }
        return found;
    }
    // Expects a version that is inactive, not marked. In class 20, an old version beside others
    // stays 20 days from its end, while the only one left stays 60.
    Date expirationOf(const std::vector<Version>& all, const Version& inactive) const
    {
        const auto isKept = [](const Version& version) { return version.state != Kept::marked; };
        const bool isOnly = std::count_if(all.begin(), all.end(), isKept) == 1;
        // The last version of a deleted file: none is active and none is newer, with the id
        // deciding between equal dates.
        const bool isLast = std::none_of(all.begin(), all.end(), [&](const Version& other) {
            return isKept(other) && (other.state == Kept::active ||
                                     std::tie(inactive.inserted, inactive.id) < std::tie(other.inserted, other.id));
        });
        const BackupDays days = *policy.backupDays(inactive.managementClass);
        // The last one gets the longer of the two periods, so it is not gone before it could
        // become the only one. In class 20 this is 60 days and not 20.
        const std::uint16_t kept = isOnly ? days.only : isLast ? std::max(days.extra, days.only) : days.extra;
        return kept == pmNoLimit ? noDate : addDays(ends.at(inactive.id), kept);
    }

private:
    static bool isFirst(const Version& a, const Version& b) { return a.id < b.id; }
    void deactivate(Version& version, Date date)
    {
        version.state = Kept::inactive;
        ends[version.id] = date;
    }
    // Of equal dates the later one in the list wins, which is the one with the higher id. The
    // pointer is valid until the list changes.
    static Version* newest(std::vector<Version>& all, Kept state)
    {
        Version* found = nullptr;
        for (Version& version : all)
            if (version.state == state && (!found || found->inserted <= version.inserted)) found = &version;
        return found;
    }
    static Version* activeOf(std::vector<Version>& all) { return newest(all, Kept::active); }
    // The version that represents a name: the active one, else the newest inactive one. Null if
    // there are none or all are marked, which hasVersions() treats as a free name.
    Version* standsFor(const Name& name)
    {
        Version* const active = activeOf(files[name]);
        return active ? active : newest(files[name], Kept::inactive);
    }
    bool hasVersions(const Name& name) { return standsFor(name); }
    // The names must differ, which the callers have checked; otherwise the final erase would drop
    // the versions just moved.
    void move(const Name& from, const Name& to)
    {
        std::vector<Version>& all = files[to];
        all.insert(all.end(), files[from].begin(), files[from].end());
        std::sort(all.begin(), all.end(), isFirst);
        files.erase(from);
    }
    void limit(std::vector<Version>& all, std::uint32_t managementClass, bool hasActive)
    {
        const CopyGroup* const group = policy.group(managementClass, CopyType::backup);
        if (!group) return;
        // The active version takes up one of the existing ones: class 20 allows 2 - 1 = 1 inactive
        // version.
        const int allowed = hasActive ? *group->versionsExisting - 1 : *group->versionsDeleted;
        const auto isInactive = [](const Version& version) { return version.state == Kept::inactive; };
        // Marks one version per round, the oldest first. Of equal dates the one that ended first
        // goes, so the one that lasted stays.
        while (std::count_if(all.begin(), all.end(), isInactive) > allowed) {
            Version* oldest = nullptr;
            for (Version& version : all)
                if (isInactive(version) && (!oldest || std::tie(version.inserted, ends.at(version.id)) <
                                                           std::tie(oldest->inserted, ends.at(oldest->id))))
                    oldest = &version;
            oldest->state = Kept::marked;
        }
    }

    const Policy& policy;
};

// The lambda given to pmSetSource captures nothing, so it needs a variable with static storage to
// reach the policy of the running test.
static PolicyPointer policyInForce;

TEST_F(BackupVersionsTest, AnyChangesLeaveWhatAPlainModelHas)
{
    policyInForce = policy;
    pmSetSource([](std::uint32_t) { return policyInForce; });
    const unsigned seed = std::random_device()();
    // The seed differs in each run. It is printed with a failure, so that the same sequence can be
    // repeated.
    SCOPED_TRACE(seed);
    std::mt19937 random(seed);
    // Yields 0 up to limit - 1, so the limit must not be 0.
    const auto below = [&](std::uint32_t limit) { return static_cast<std::uint32_t>(random() % limit); };
    const std::string longName(1100, 'x');
    // The few names share directories and file names, and some are long, so changes often meet,
    // and long texts are shared and released.
    const Name names[] = {{"/dir", "/a"}, {"/dir", "/b"}, {longName, "/a"}, {longName, "/b"}, {longName + "/c", "/a"}};
    const auto anyName = [&] { return names[below(std::size(names))]; };
    const std::uint32_t classes[] = {20, 21, 22};

    VersionsModel model(*policy);
    // Compares what depends on dates: the end and the expiration of each inactive version, then
    // the versions that a query for a point in time finds.
    const auto compareDates = [&](Date then) {
        TmTxn txn(HERE);
        for (const auto& [name, all] : model.files)
            for (const Version& version : all) {
                if (version.state != Kept::inactive) continue;
                BackupObject row;
                Date expires;
                EXPECT_EQ(imGetBackupRow(txn, version.id, row), imOk);
                EXPECT_EQ(row.deactivated, model.ends.at(version.id)) << version.id;
                EXPECT_EQ(imGetBackupExpiration(txn, row, expires), imOk);
                EXPECT_EQ(expires, model.expirationOf(all, version)) << version.id;
            }
        ImBackupQuery query(txn, {node}, {.node = node, .fs = fs, .pointInTime = then});
        std::set<std::uint64_t> found;
        ImRc rc;
        while (!(rc = query.next())) found.insert(query.row().id);
        EXPECT_EQ(rc, imEnd);
        EXPECT_EQ(found, model.versionsOf(then)) << dateToTime(then);
    };
    Date date = noon;
    for (int i = 0; i < 200 && !HasFailure(); i++) {
        // The changes are tried on a copy, which is dropped if one of them is refused, just as the
        // server drops the whole transaction.
        VersionsModel next = model;
        ImRc expected = imOk;
        std::vector<ImChange> changes;
        // Three times out of four the clock moves by 0 to 2 seconds, which gives versions of the
        // same second; otherwise by up to 100 days. It never goes back, so the model need not move
        // dates.
        date = addSeconds(date, below(4) ? below(3) : below(100 * 86400));
        // One to three changes in a transaction. The list ends with the first one that must fail,
        // as its code is the one expected for the whole.
        for (std::uint32_t left = 1 + below(3); left && !expected; left--) {
            // Both may be the same name, which tests renaming and merging a name to itself.
            const Name name = anyName(), other = anyName();
            const std::uint32_t managementClass = classes[below(std::size(classes))];
            switch (below(10)) {
            case 0:
                changes.push_back(ImBackupDeactivate{object(name)});
                expected = next.deactivate(name, date);
                break;
            case 1:
                changes.push_back(ImBackupRebind{object(name), below(4) ? managementClass : pmGraceClass});
                next.rebind(name, std::get<ImBackupRebind>(changes.back()).managementClass, date);
                break;
            case 2:
                changes.push_back(ImBackupRename{object(name), other.first, other.second});
                expected = next.rename(name, other);
                break;
            case 3: {
                const bool isForced = below(2);
                changes.push_back(ImBackupMerge{object(name), object(other), isForced});
                expected = isForced ? next.merge(name, other) : next.replace(name, other);
                break;
            }
            case 4:
                if (const std::vector<Version>& all = next.files[name]; !all.empty()) {
                    const Version version = all[below(static_cast<std::uint32_t>(all.size()))];
                    // Leaves the switch without a change, so a transaction can be empty; it must
                    // succeed as well.
                    if (version.state == Kept::marked) break; // expired versions are no longer found
                    changes.push_back(ImBackupDelete{version.id});
                    next.remove(version.id);
                }
                break;
            // Half of the draws store a version, mostly in class 20, whose low limit soon makes
            // versions expire.
            default: {
                const ImBackupInsert insert = insertOf(name, below(4) ? 20 : managementClass);
                changes.push_back(insert);
                next.store(name, {insert.id, date, Kept::active, insert.managementClass});
            }
            }
        }
        const ImRc rc = change(date, changes);
        EXPECT_EQ(rc, expected);
        // Assigned member by member, since the reference to the policy leaves the model without an
        // assignment operator.
        if (!expected) std::tie(model.files, model.ends) = std::tie(next.files, next.ends);
        // Mere lookups in the model leave empty lists, while read() returns only names that have
        // rows.
        std::erase_if(model.files, [](const auto& file) { return file.second.empty(); });
        EXPECT_EQ(read(), model.files);
        // Picks a moment from noon to one second after the latest change. The 2 that is added also
        // keeps the limit above 0 while the clock still stands at noon.
        compareDates(addSeconds(noon, below(static_cast<std::uint32_t>(secondsBetween(date, noon)) + 2)));
    }
    pmSetSource(nullptr);
    // The model knows marked versions too, so this deletes all rows there are. The tables must
    // then be empty, or a deletion left something behind.
    for (const auto& [name, versions] : model.files)
        for (const Version& version : versions)
            EXPECT_EQ(done([&](TmTxnDesc* txn) {
                          std::uint32_t deleted;
                          return imDeleteObject(txn, {version.id}, deleted);
                      }),
                      imOk);
    EXPECT_EQ(count(backupObjects) + count(expiringObjects) + count(nameParts) + count(namePartsById), 0u);
    EXPECT_EQ(count(longTexts), 0u);
}
