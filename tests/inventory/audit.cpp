// Audits of an inventory in which rows are lost or wrong.
#include "inventory/imaudit.h"

#include <random>

#include "accounts/accounts.h"
#include "bitfile/bfauditdb.h"
#include "inventory/im_private.h"
#include "inventory/imaccess.h"
#include "inventory/imbackdates.h"
#include "inventory/imchange.h"
#include "inventory/imdelete.h"
#include "inventory/imfs.h"
#include "inventory/imgroups.h"
#include "inventory/imids.h"
#include "inventory/imlongname.h"
#include "kernel/convert.h"
#include "kernel/pattern.h"
#include "policy/policy.h"
#include "process/process.h"
#include "support/adminclient.h"
#include "support/objects.h"
#include "support/server.h"
#include "support/storedtables.h"

namespace
{
// Each test gets a running server with one node, ANN, and an inventory that the constructor fills.
// A test damages rows, lets the audit run and compares the tables with a copy read before the
// damage. Whatever needs the server or a client has to come before inDatabase(), because that
// halts the server and does not start it again.
class InventoryAudit : public testing::Test
{
protected:
    InventoryAudit();

    static const std::vector<std::string> names;
    // An audit that fails without counting a fault gives -1 rather than 0. So a test that expects
    // 0 and a test that expects more than 0 both notice it.
    static int audit(bool fixes) // the number of faults left; -1: none, but the audit failed
    {
        AuditControl control{.name = "AUDITDB", .fix = fixes, .detail = true};
        const bool isSound = auditUntilSound(control, [&control] { return imAudit(control) == 0; });
        return isSound ? 0 : control.faults ? control.faults : -1;
    }
    // Gives `work` the tables as they are before it touches them. An ASSERT that fails inside
    // `work` returns from `work` alone, so imHalt() still runs and the inventory that imInit() has
    // opened is closed.
    void inDatabase(const std::function<void(const StoredTables& before)>& work)
    {
        server.halt();
        server.workInDatabase([&] {
            EXPECT_EQ(imInit(true), 0);
            work(readTables(names));
            imHalt();
            return 0;
        });
    }
    void expectMended(const StoredTables& before, const std::string& lossy);

    // Applies one change in a transaction of its own. end() is reached only if apply() has
    // accepted the change, and its result is then returned in place of the first one, so 0 means
    // that both steps have succeeded.
    ImRc change(ImChange one) const
    {
        TmTxn txn(HERE);
        ImChanges changes({.node = node, .policy = pmOpenDomain(node)});
        changes.add(std::move(one));
        const ImRc rc = changes.apply(txn);
        return rc ? rc : static_cast<ImRc>(txn.end());
    }
    // Adds one version of a file together with its data. A second call with the same name makes a
    // newer version and so gives the older one a date of deactivation. `group` holds the kind of
    // group and, for a member, the id of the leader, which must therefore be backed up first.
    std::uint64_t backUp(const std::string& high, const std::string& low, const ImMembership& group = {},
                         ImObject type = ImObject::file) const
    {
        ImBackupInsert insert{{node, fs, type, high, low, 1}};
        EXPECT_EQ(imAssignObjId(insert.id), imOk);
        insert.size = 100;
        insert.managementClass = pmDefaultClass;
        insert.headerSize = 0xFFFF;
        insert.group = group;
        EXPECT_EQ(change(insert), imOk);
        // The data must follow, because an audit that mends deletes objects whose data is gone, as
        // DeletesOnlyWhatHasLostItsData shows. Without this line the inventory would not be sound
        // from the start.
        storeData({insert.id}, insert.size);
        return insert.id;
    }
    // Works like backUp(), but the row carries a description in place of a group. The tests of the
    // description tables depend on that text.
    std::uint64_t archive(const std::string& high, const std::string& low, const std::string& description) const
    {
        ImArchiveInsert insert{{node, fs, ImObject::file, high, low, 1}};
        EXPECT_EQ(imAssignObjId(insert.id), imOk);
        insert.size = 100;
        insert.managementClass = pmDefaultClass;
        insert.headerSize = 0xFFFF;
        insert.description = description;
        EXPECT_EQ(change(insert), imOk);
        storeData({insert.id}, insert.size);
        return insert.id;
    }

    TestServer server;
    std::uint32_t node = 0, fs = 0;
    // The name has 1 + 1500 + 1 = 1502 characters. Objects with it are there so that the audit
    // also meets names that imFetchLongName() has to complete.
    const std::string longHigh = "/" + std::string(1500, 'x') + "/";
};

// These are the tables that are read before and after an audit, and that restoreTables() puts
// back. A change in a table that is not listed here goes unnoticed by the comparisons.
const std::vector<std::string> InventoryAudit::names{"Object.Ids",
                                                     "Backup.Objects",
                                                     "Archive.Objects",
                                                     "SpaceMan.Objects",
                                                     "SpaceManExt.Objects",
                                                     "Expiring.Objects",
                                                     "Group.Leaders",
                                                     "Group.Members2",
                                                     "NameTree",
                                                     "NameTree.Inverted",
                                                     "Filespaces",
                                                     filespaceNames.name,
                                                     "NodeId.Assignment",
                                                     "Authorization.Rules",
                                                     "Archive.Descriptions",
                                                     "Arch.Objs.ByDescription",
                                                     imAttributes.name};

// Fills the inventory so that the tests find rows to damage. CorrectsAnyNumberThatOthersTell takes
// the first and the last row of its tables, and other tests draw a row at random, so a table left
// empty here would break them.
InventoryAudit::InventoryAudit()
{
    server.add(AdminRegistration{.name = "JOE", .password = "joes"});
    server.add(NodeRegistration{.name = "ANN", .password = "secret"});
    node = admGetNodeId("ANN").value_or(0);
    Filespace space{node};
    space.name = "/home";
    AccessRule rule{node, "", 0, ImCopy::backup};
    {
        TmTxn txn(HERE);
        Administrator joe;
        EXPECT_EQ(admLockAdmin(txn, "JOE", joe), admOk);
        EXPECT_EQ(systemAdmins.insert(txn, {joe.id, localDate(), "test"}), 0);
        EXPECT_EQ(imAddFs(txn, space), imOk);
        EXPECT_EQ(imAddAuthRule(txn, rule), imOk);
        // The subtraction is unsigned and wraps around: node 2 would give 4294967294, which no
        // small node id can equal.
        EXPECT_EQ(archiveDescriptions.insert(txn, {0 - node}), 0); // marks the node's archives as sorted by description
        EXPECT_EQ(admSetDeltaStored(txn, "ANN"), admOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    // The id is known only after imAddFs() has filled it in, and backUp() and archive() read it
    // from `fs`, so this must come before their first call.
    fs = space.id;
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    // WAIT=YES holds the command until the volume is ready, since the calls below store data at
    // once.
    EXPECT_EQ(joe.run("DEFINE VOLUME BACKUPPOOL one FORMATSIZE=30 WAIT=YES").rc, RC_OK);
    for (const char* const low : {"a", "b"})
        for (int version = 0; version < 2; version++) {
            // Two names, two versions and two high parts make eight backups. The first version of
            // each name becomes inactive when the second arrives, which is how rows get into
            // Expiring.Objects.
            backUp("/", low);
            backUp(longHigh, low);
        }
    const std::uint64_t leader = backUp("/", "group", {ImGroup::peer});
    backUp("/", "member", {ImGroup::peer, leader});
    // The inner call runs first, so the base exists and has an id before the delta names it as its
    // leader. This delta is also the reason why the node has to be marked as one that stores
    // differences.
    backUp("/", "a", {ImGroup::delta, backUp("/", "base")}, ImObject::fileDelta);
    archive("/", "a", "first");
    // This archive shares its description with the next one, so that one description stands for
    // two objects and the other for a single one.
    archive(longHigh, "a", "second");
    archive("/", "b", "second");
    const SpaceManagedObject migrated{node, fs, ImState::active, "external", 0, {}, {}, "", "/home/migrated", 1};
    storeData({store(migrated, 100)}, 100);
}

// The audit must restore the damaged rows, with all their values if `lossy` is empty.
void InventoryAudit::expectMended(const StoredTables& before, const std::string& lossy)
{
    const StoredTables damaged = readTables(names);
    // The audit without fixes must report the damage and leave it as it is. An audit that fails
    // without counting gives -1 and does not pass here.
    EXPECT_GT(audit(false), 0);
    EXPECT_EQ(differenceOf(damaged, readTables(names)), "") << "it has changed something";
    EXPECT_EQ(audit(true), 0);
    const StoredTables now = readTables(names);
    // Any text in `lossy` switches off the comparison of values for all tables, not just for the
    // one it names. The numbers of rows are still compared below, table by table.
    EXPECT_EQ(lossy.empty() ? differenceOf(before, now) : "", "");
    for (const auto& [name, rows] : before) EXPECT_EQ(now.at(name).size(), rows.size()) << name;
    EXPECT_EQ(audit(false), 0);
    // Puts the old values back even where the audit could not, so that the next damage starts from
    // the same state and faults do not add up over the loops.
    restoreTables(before, names);
}
} // namespace

// Removes one row at a time, from every table in turn, and expects the audit to make it again from
// what the other rows tell.
TEST_F(InventoryAudit, MakesAnyRowAgainThatIsLost)
{
    inDatabase([this](const StoredTables& before) {
        EXPECT_EQ(before.size(), names.size());
        // If the inventory had a fault before any damage, all the results below would be
        // meaningless, so the test stops here.
        ASSERT_EQ(audit(false), 0);
        for (const auto& [name, rows] : before)
            for (const StoredRow& row : rows) {
                const bool isMark = name == imAttributes.name && row[0].text != ImAttributes().key;
                if (name == accessRules.name || isMark) continue; // no other row shows that this one is missing
                SCOPED_TRACE(name + ": " + textOf(row).substr(0, 200));
                removeRow(name, row);
                // Rows of these tables hold values that are found nowhere else. The audit can make
                // such a row again, but not with all its old values, so only the number of rows is
                // checked for them.
                const bool hasMore = name == imAttributes.name || name == "Backup.Objects" ||
                                     name == "Archive.Objects" || name == "SpaceMan.Objects";
                expectMended(before, hasMore || name == "Filespaces" ? name : "");
            }
    });
}

// Falsifies one number at a time and expects the exact old value back. With 5 for
// SpaceMan.Objects, for example, columns 0 to 4 are tried, and those from 5 on are left alone
// because no other row tells their values.
TEST_F(InventoryAudit, CorrectsAnyNumberThatOthersTell)
{
    const std::map<std::string, std::size_t> told{
        // by table: how many of its first columns can be restored from other rows
        {"Object.Ids", 8},        {"Backup.Objects", 8},          {"Archive.Objects", 7},
        {"SpaceMan.Objects", 5},  {"SpaceManExt.Objects", 3},     {"Expiring.Objects", 7},
        {"Group.Leaders", 5},     {"Group.Members2", 5},          {"NameTree", 6},
        {"Filespaces", 2},        {"NameTree.Inverted", 5},       {filespaceNames.name, 3},
        {"NodeId.Assignment", 1}, {"Arch.Objs.ByDescription", 4}, {"Archive.Descriptions", 6}};
    inDatabase([&](const StoredTables& before) {
        for (const auto& [name, columns] : told)
            for (const StoredRow& row : {before.at(name).front(), before.at(name).back()})
                for (std::size_t column = 0; column < columns; column++) {
                    // Text is not falsified, so a column that counts in the table above may still
                    // be passed over here.
                    if (!row[column].isNumber()) continue;
                    SCOPED_TRACE(name + ": " + textOf(row).substr(0, 200) + "column " + std::to_string(column));
                    replaceRow(name, row, falsify(name, row, column));
                    expectMended(before, "");
                }
    });
}

// If one row about an object's data is lost, it is restored.
TEST_F(InventoryAudit, DeletesOnlyWhatHasLostItsData)
{
    const std::vector<std::string> ofData{"DF.Bitfiles", "DF.Segments", "DF.Vol.Contents", "DS.Segments"};
    const auto countObjects = [] { return readTables({"Object.Ids"})["Object.Ids"].size(); };
    inDatabase([&](const StoredTables& before) {
        const StoredTables data = readTables(ofData);
        // The other three tables still tell of this object, so the audit must restore the row and
        // keep the object.
        removeRow("DF.Bitfiles", data.at("DF.Bitfiles").front());
        EXPECT_GT(audit(false), 0);
        EXPECT_EQ(audit(true), 0);
        EXPECT_EQ(countObjects(), before.at("Object.Ids").size());
        EXPECT_EQ(differenceOf(data, readTables(ofData)), "");

        // Now the first row goes from all four tables, and nothing is left to restore the data
        // from. The object itself must go, which makes exactly one row less in Object.Ids.
        for (const std::string& name : ofData) removeRow(name, readTables({name})[name].front());
        EXPECT_EQ(audit(true), 0);
        EXPECT_EQ(countObjects(), before.at("Object.Ids").size() - 1);
        EXPECT_EQ(audit(false), 0);
    });
}

// The first file of an aggregate has the aggregate's id, but not its data.
TEST_F(InventoryAudit, DeletesAllFilesOfAggregatesThatHaveLostTheirPlaces)
{
    const std::string places = "BF.Aggregated.Bitfiles", members = "BF.Super.Bitfiles";
    for (const char* const high : {"/one/", "/other/"}) {
        std::vector<std::uint64_t> ids;
        for (const char* const low : {"x", "y", "z"})
            ids.push_back(store(BackupObject{node, fs, ImState::active, ImObject::file, high, low, 1}, 100));
        // Storing three ids in one call puts them into one aggregate. The fixture stores its
        // objects one by one, so the six rows expected below come from these two calls alone.
        storeData(ids, 100);
    }
    inDatabase([&](const StoredTables& before) {
        const StoredTables whole = readTables({places, members});
        ASSERT_EQ(whole.at(places).size(), 6u);
        for (const StoredRow& row : whole.at(places)) removeRow(places, row);
        for (std::size_t i = 0; i < 3; i++) removeRow(members, whole.at(members)[i]); // one aggregate loses these, too
        // All six files must go, both those of the aggregate that still has its member rows and
        // those of the one that has lost them as well.
        EXPECT_EQ(audit(true), 0);
        EXPECT_EQ(readTables({"Object.Ids"})["Object.Ids"].size(), before.at("Object.Ids").size() - 6);
        EXPECT_EQ(audit(false), 0);
    });
}

// The rows that have the files' sizes are lost, too, as when neighbouring pages of the database are damaged.
TEST_F(InventoryAudit, DeletesFilesThatHaveLostTheirPlaceAndTheirSize)
{
    std::vector<std::uint64_t> ids;
    for (const char* const low : {"x", "y", "z"})
        ids.push_back(store(BackupObject{node, fs, ImState::active, ImObject::file, "/one/", low, 1}, 100));
    storeData(ids, 100);
    inDatabase([&](const StoredTables& before) {
        for (const auto& [name, rows] : readTables({"BF.Aggregated.Bitfiles", "Object.Ids"}))
            for (const StoredRow& row : rows)
                if (std::max(row[0].number, row[1].number) >= ids[1]) removeRow(name, row);
        AuditControl control{.name = "AUDITDB", .fix = true};
        // The audit of the stored data runs first, so that the inventory is then compared with
        // tables that are already mended.
        EXPECT_EQ(bfAudit(control), 0);
        EXPECT_EQ(audit(true), 0);
        EXPECT_EQ(readTables({"Object.Ids"})["Object.Ids"].size(), before.at("Object.Ids").size() - 2);
    });
}

TEST_F(InventoryAudit, DeletesWhatAnImportHasLeftUnfinished)
{
    const std::uint64_t left = backUp("/", "imported");
    inDatabase([&](const StoredTables& before) {
        {
            TmTxn txn(HERE);
            BackupObject row;
            ASSERT_EQ(imGetBackupRow(txn, left, row), imOk);
            // This value alone in the group map is what marks the backup as left over from an
            // import. Its data and its other rows are in order, so the audit counts exactly one
            // fault.
            row.groupMap = imWasGrouped;
            EXPECT_EQ(backupObjects.update(txn, row, &BackupObject::groupMap), 0);
            EXPECT_EQ(txn.end(), tmOk);
        }
        EXPECT_EQ(audit(false), 1);
        EXPECT_EQ(audit(true), 0);
        const StoredTables now = readTables(names);
        EXPECT_EQ(now.at("Object.Ids").size(), before.at("Object.Ids").size() - 1);
        EXPECT_EQ(now.at("Backup.Objects").size(), before.at("Backup.Objects").size() - 1);
    });
}

TEST_F(InventoryAudit, MarksNodesThatStoreDifferences)
{
    inDatabase([](const StoredTables&) {
        {
            TmTxn txn(HERE);
            Node ann;
            ASSERT_EQ(admLockNode(txn, "ANN", ann), admOk);
            // The fixture has stored a delta for ANN, so a node without this flag contradicts its
            // own backups. That is one fault, and mending it sets the flag again.
            ann.hasSubfiles = false;
            EXPECT_EQ(admUpdateNode(txn, ann, &Node::hasSubfiles), admOk);
            EXPECT_EQ(txn.end(), tmOk);
        }
        EXPECT_EQ(audit(false), 1);
        EXPECT_EQ(audit(true), 0);
        EXPECT_TRUE(nodeDirectory.find("ANN")->hasSubfiles);
    });
}

// Here the server keeps running, and the audit is a command that works as a background process.
// Nothing is restored between the rounds, so each one starts from what the last mending has left.
TEST_F(InventoryAudit, MendsDescriptionsWhileOthersWork)
{
    const std::string entries = "Arch.Description.Objects", descriptions = "Archive.Descriptions";
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    // The command returns before its work is done. The loop asks until no process is left, since
    // the tables may not be compared earlier.
    const auto mend = [&joe](const std::string& fix) {
        EXPECT_EQ(joe.run("AUDIT ARCHDESCRIPTIONS ANN FIX=" + fix).rc, RC_OK);
        while (joe.run("QUERY PROCESS").rc != RC_NOTFOUND) continue;
    };
    ASSERT_EQ(joe.run("CONVERT ARCHIVE ANN REORG=YES WAIT=YES").rc, RC_OK);
    const StoredTables before = readTables({entries, descriptions});
    ASSERT_EQ(before.at(entries).size(), 4u); // with the mark of the node
    for (const auto& [name, rows] : before)
        for (const StoredRow& row : rows) {
            SCOPED_TRACE(name + ": " + textOf(row).substr(0, 200));
            removeRow(name, row);
            const StoredTables damaged = readTables({entries, descriptions});
            mend("NO");
            EXPECT_EQ(differenceOf(damaged, readTables({entries, descriptions})), "");
            mend("YES");
            const StoredTables now = readTables({entries, descriptions});
            // The entries must come back with all their values, while for the descriptions only
            // the number of rows is compared.
            EXPECT_EQ(differenceOf({*before.find(entries)}, {*now.find(entries)}), "");
            EXPECT_EQ(now.at(descriptions).size(), before.at(descriptions).size());
        }
    inDatabase([](const StoredTables&) { EXPECT_EQ(audit(false), 0); });
}

TEST_F(InventoryAudit, MendsManyFaultsAtOnceWithoutLosingData)
{
    const unsigned seed = std::random_device()();
    // The seed appears in the message of a failure. Put in place of the random one, it repeats the
    // same damage.
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    std::vector<std::string> damaged = names;
    std::erase(damaged, imAttributes.name); // not restored: it holds the highest id in use
    inDatabase([&](const StoredTables& before) {
        for (int round = 0; round < 100; round++) {
            std::string damage;
            for (const auto& [name, rows] : before) {
                // A table is hit with a chance of one in four, so about four of the fifteen that
                // are left lose a row in each round.
                if (random() % 4 || name == accessRules.name || name == imAttributes.name) continue;
                const StoredRow& row = rows[random() % rows.size()];
                damage += name + ": " + textOf(row).substr(0, 60) + "\n";
                removeRow(name, row);
            }
            SCOPED_TRACE(damage);
            EXPECT_EQ(audit(true), 0);
            EXPECT_EQ(audit(false), 0);
            const StoredTables now = readTables(names);
            // A round may cost up to two objects, when the rows lost together were the last that
            // told of them. With 16 objects before, 14 are still accepted and 13 are not.
            EXPECT_GE(now.at("Object.Ids").size() + 2, before.at("Object.Ids").size());
            if (now.at("Object.Ids").size() < before.at("Object.Ids").size()) return; // lost data is not restored
            restoreTables(before, damaged);
        }
    });
}

TEST_F(InventoryAudit, WrongDatesOfOldVersionsAreThoseOfTheNextOnes)
{
    const auto run = [this](const std::string& command) {
        // The text is appended as it stands, so an option must begin with a blank, as " FIX=YES"
        // does.
        return AdminClient(server.connect(), asAdmin("JOE"), "joes")
            .run("REPAIR BACKDEAC ANN FORCE WAIT=YES" + command)
            .rc;
    };
    const auto readVersion = [](std::uint64_t id) {
        TmTxn txn(HERE);
        BackupObject row;
        EXPECT_EQ(imGetBackupRow(txn, id, row), imOk);
        return row;
    };
    const std::uint64_t first = backUp("/", "dated"), second = backUp("/", "dated");
    const BackupObject right = readVersion(first);
    for (const int days : {-3, 4}) {
        // Each round starts from the right row. That works because the repair at the end of the
        // first round has brought back the very date, and with it the expiring entry, that the
        // second round removes.
        BackupObject wrong = right;
        wrong.deactivated = addDays(*right.deactivated, days);
        TmTxn txn(HERE);
        // The entry is computed from the row and must move with the date. Otherwise the row and
        // Expiring.Objects would contradict each other, which is a different fault from the one
        // tested here.
        EXPECT_EQ(expiringObjects.remove(txn, imExpiringEntry(right)), 0);
        EXPECT_EQ(expiringObjects.insert(txn, imExpiringEntry(wrong)), 0);
        EXPECT_EQ(backupObjects.update(txn, wrong, &BackupObject::deactivated), 0);
        EXPECT_EQ(txn.end(), tmOk);
        EXPECT_EQ(run(""), RC_OK);
        // Without FIX=YES the command only looks, and the wrong date must still be there.
        EXPECT_EQ(readVersion(first).deactivated, wrong.deactivated);
        EXPECT_EQ(run(" FIX=YES"), RC_OK);
        EXPECT_EQ(readVersion(first).deactivated, readVersion(second).inserted);
    }
    inDatabase([](const StoredTables&) { EXPECT_EQ(audit(false), 0); });
}

// After a merge the versions of both files alternate.
TEST_F(InventoryAudit, DatesStayRightWhenTwoFilesBecomeOne)
{
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    // The merged file has four versions, and a limit of nine keeps all of them. The new limit has
    // to be activated before it counts.
    EXPECT_EQ(joe.run("UPDATE COPYGROUP STANDARD STANDARD STANDARD VEREXISTS=9").rc, RC_OK);
    EXPECT_EQ(joe.run("ACTIVATE POLICYSET STANDARD STANDARD").rc, RC_OK);
    const Date today = localDate();
    for (const char* const name : {"joined", "other"}) {
        // Counted in days from today, "joined" gets versions of -40 and -20, and "other" gets -30
        // and -10. Merged, the order is -40, -30, -20, -10, so the version of -40, once replaced
        // at -20, must now end at -30.
        const int first = name[0] == 'j' ? -40 : -30;
        const std::uint64_t ids[] = {backUp("/", name), backUp("/", name)};
        TmTxn txn(HERE);
        BackupObject old, active;
        ASSERT_EQ(imGetBackupRow(txn, ids[0], old), imOk);
        ASSERT_EQ(imGetBackupRow(txn, ids[1], active), imOk);
        // The entry has to be removed before the dates change, because it is found by the values
        // that the row still has.
        EXPECT_EQ(expiringObjects.remove(txn, imExpiringEntry(old)), 0);
        old.inserted = addDays(today, first);
        active.inserted = addDays(today, first + 20);
        old.deactivated = active.inserted;
        EXPECT_EQ(expiringObjects.insert(txn, imExpiringEntry(old)), 0);
        EXPECT_EQ(backupObjects.update(txn, old, &BackupObject::inserted, &BackupObject::deactivated), 0);
        EXPECT_EQ(backupObjects.update(txn, active, &BackupObject::inserted), 0);
        ASSERT_EQ(txn.end(), tmOk);
    }
    const auto nameOf = [this](const char* low) { return ImObjectDesc{node, fs, ImObject::file, "/", low, 1}; };
    ASSERT_EQ(change(ImBackupMerge{nameOf("other"), nameOf("joined"), true}), imOk);
    ProcStatus status;
    ImDateCounts counts;
    EXPECT_EQ(imCheckBackupDates(node, false, status, counts), imOk);
    EXPECT_EQ(counts.wrong, 0u);
}

TEST_F(InventoryAudit, NamesInEbcdicAreConvertedWithAllThatTellsOfThem)
{
    const auto inEbcdic = [](std::string name) {
        cvtAsciiToEbcdic(name);
        return name;
    };
    const std::string high = inEbcdic("/old/"), longName = inEbcdic(longHigh), low = inEbcdic("file");
    // The list is evaluated from left to right, so the first two are an older and a newer version
    // of one name, and ids[2] is the one with the long name.
    const std::uint64_t ids[] = {backUp(high, low), backUp(high, low), backUp(longName, low),
                                 archive(high, low, "text")};
    {
        TmTxn txn(HERE);
        Node ann;
        ASSERT_EQ(admLockNode(txn, "ANN", ann), admOk);
        ann.platform = "ZPXOS";
        Filespace space{node, fs};
        space.type = "YTB";
        AccessRule rule{node, "", 0, ImCopy::backup, fs, high, low}, anywhere = rule;
        // The wildcard is put before bytes that are already in EBCDIC. The conversion must change
        // those bytes and leave the wildcard alone, as the last check of the rules shows.
        anywhere.high.insert(0, 1, anyCharacters);
        EXPECT_EQ(admUpdateNode(txn, ann, &Node::platform), admOk);
        EXPECT_EQ(filespaces.update(txn, space, &Filespace::type), 0);
        EXPECT_EQ(imAddAuthRule(txn, rule), imOk);
        EXPECT_EQ(imAddAuthRule(txn, anywhere), imOk);
        ASSERT_EQ(txn.end(), tmOk);
    }
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    for (int round = 0; round < 2; round++) { // the second one finds nothing to convert
        EXPECT_EQ(joe.run("CONVERT ZPXFILESPACE").rc, RC_OK);
        while (joe.run("QUERY PROCESS").rc != RC_NOTFOUND) continue;
    }
    // The conversion must not leave the node locked when its process ends.
    EXPECT_FALSE(nodeDirectory.find("ANN")->isLocked);
    for (const std::uint64_t id : ids) {
        TmTxn txn(HERE);
        StoredObject object;
        ASSERT_EQ(imGetObject(txn, id, object), imOk);
        // Completes a high part that is too long for the row and leaves a short one as it is, so
        // both kinds can be compared in the same way.
        EXPECT_EQ(imFetchLongName(txn, node, fs, object.high, object.low), imOk);
        EXPECT_EQ(object.high, id == ids[2] ? longHigh : "/old/");
        EXPECT_EQ(object.low, "file");
    }
    TmTxn txn(HERE);
    std::vector<AccessRule> rules;
    EXPECT_EQ(imGetAuthRules(txn, {.node = node, .fs = fs}, rules), imOk);
    ASSERT_EQ(rules.size(), 2u);
    EXPECT_EQ(rules[0].high + rules[0].low, "/old/file");
    EXPECT_EQ(rules[1].high + rules[1].low, anyCharacters + std::string("/old/file"));
    // The transaction would otherwise still be open when inDatabase() halts the server.
    txn.abort();
    inDatabase([](const StoredTables&) { EXPECT_EQ(audit(false), 0); });
}

// Applies 300 random changes and then expects that an audit with fixes finds nothing to alter. The
// changes may be refused, for the lists keep the ids of objects that have been deleted meanwhile.
TEST_F(InventoryAudit, HasNothingToSayAfterAnyMixOfChanges)
{
    const unsigned seed = std::random_device()();
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    const auto any = [&random](std::size_t count) { return random() % count; };
    std::vector<std::uint64_t> leaders{backUp("/", "leader", {ImGroup::peer})}, backups, archives;
    for (int round = 0; round < 300; round++) {
        // One name in three is long and loses up to 99 characters at its start, so its length lies
        // between 1403 and 1502. With just five low parts, names often meet again and get several
        // versions.
        const std::string high = any(3) ? "/" : longHigh.substr(any(100)), low(1, static_cast<char>('a' + any(5)));
        const ImObjectDesc name{node, fs, ImObject::file, high, low, 1};
        // While a list is empty the id is 0, which stands for no object, and the change has to
        // cope with that.
        const std::uint64_t backup = backups.empty() ? 0 : backups[any(backups.size())],
                            archived = archives.empty() ? 0 : archives[any(archives.size())],
                            leader = leaders[any(leaders.size())];
        switch (any(12)) { // a refused change must change nothing
        case 0:
            (void)change(ImBackupDeactivate{name});
            break;
        case 1:
            (void)change(ImBackupDelete{backup});
            break;
        case 2:
            (void)change(ImGroupAssign{.leader = leader, .members = {backup}, .removes = any(3) == 0});
            break;
        case 3:
            leaders.push_back(backUp("/", "leader" + low, {ImGroup::peer}));
            break;
        case 4:
            (void)change(ImBackupRename{name, longHigh, low + low});
            break;
        case 5:
            (void)change(ImBackupRebind{name, any(2) ? pmDefaultClass : pmGraceClass});
            break;
        case 6:
            (void)change(ImArchiveDelete{archived});
            break;
        case 7:
            (void)change(ImArchiveRename{archived, {node, fs, ImObject::file, longHigh, low, 1}});
            break;
        case 8:
            archives.push_back(archive(high, low, low));
            break;
        case 9: {
            TmSteps steps(HERE);
            std::uint32_t deleted;
            const std::uint64_t id = any(2) ? backup : archived;
            // The steps are completed only if the deletion has succeeded.
            if (imDeleteWithDependents(steps, {.id = id, .ignoresRetention = true}, deleted) == imOk) (void)steps.end();
            break;
        }
        default:
            backups.push_back(backUp(high, low));
        }
    }
    inDatabase([](const StoredTables& before) {
        // The audit may mend here on purpose. The comparison then shows any row it has touched,
        // even if it reports a sound inventory.
        EXPECT_EQ(audit(true), 0);
        EXPECT_EQ(differenceOf(before, readTables(names)), "");
    });
}
