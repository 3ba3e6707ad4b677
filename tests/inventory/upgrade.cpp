// Databases of older releases are converted.
#include "inventory/imupgrade.h"

#include <set>

#include "inventory/imgroups.h"
#include "inventory/inventoryfixture.h"
#include "support/objects.h"

using Members = std::set<std::pair<std::uint64_t, std::uint64_t>>; // leader and member

class UpgradeTest : public Inventory
{
protected:
    // The counter gives each backup a name of its own: "/1", "/2" and so on. A group map makes the
    // backup a leader; without one it is an ordinary object.
    std::uint64_t backup(std::optional<std::uint32_t> groupMap = {}) const
    {
        BackupObject row{node, fs, ImState::active, ImObject::file, "/dir", "/" + std::to_string(++number), 1};
        row.groupMap = groupMap;
        return store(row);
    }
    static void change(auto work)
    {
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return work(txn) ? imInternal : imOk; }), imOk);
    }
    // Builds a table of an older release by its name. The number of columns is taken from the
    // first row, so `rows` must not be empty and all rows need the same length.
    static void put(const char* name, const std::vector<std::vector<TbColValue>>& rows)
    {
        change([&](TmTxnDesc* txn) {
            TbHandle* table = nullptr;
            const int count = static_cast<int>(rows[0].size());
            EXPECT_EQ(tbCreate(txn, name, {count, count, 0}), tbOk);
            EXPECT_EQ(tbOpen(txn, name, table), tbOk);
            for (const auto& row : rows) EXPECT_EQ(tbInsert(*table, row), tbOk);
            return 0;
        });
    }
    static bool exists(const char* table)
    {
        TmTxn txn(HERE);
        TbHandle* handle;
        return tbOpen(txn, table, handle) == tbOk;
    }
    static bool exists(std::uint64_t id)
    {
        TmTxn txn(HERE);
        StoredObject object;
        return imGetObject(txn, id, object) == imOk;
    }
    // Reads the memberships from both tables, the one by leader and the one by member. They have
    // to agree, so a conversion that fills only one of them fails here.
    Members members(ImGroup type) const
    {
        Members byLeader, byMember;
        TmTxn txn(HERE);
        TbRc rc;
        for (const GroupMember& row : groupMembers.scan(txn, rc, node, fs))
            if (row.type == type) byLeader.emplace(row.leader, row.member);
        for (const GroupLeader& row : groupLeaders.scan(txn, rc, node, fs))
            if (row.type == type) byMember.emplace(row.leader, row.member);
        EXPECT_EQ(byLeader, byMember);
        return byLeader;
    }

    const std::uint32_t fs = add("/home");
    mutable int number = 0;
};

TEST_F(UpgradeTest, MembersFollowTheirLeader)
{
    // `single` is a leader in the old table only, as its backup has no group map, and `gone` has
    // no backup at all. `ending` is marked by a row with member 0.
    const std::uint64_t delta = backup(imDeltaLeader), peer = backup(imPeerLeader), single = backup();
    const std::uint64_t ending = backup(imPeerLeader), shared = backup(), gone = 1'000'000;
    std::vector<std::uint64_t> ids;
    for (int i = 0; i < 4; i++) ids.push_back(backup());
    // A row in which leader and member are the same, like the first, gives no membership. `shared`
    // is in two groups, one that stays and one that ends.
    std::vector<std::vector<TbColValue>> rows = {
        {delta, delta},   {peer, ids[0]},   {peer, shared}, {single, ids[1]}, {ending, std::uint64_t{0}},
        {ending, ids[2]}, {ending, shared}, {gone, ids[3]}};
    Members expected;
    for (std::uint64_t member = 2'000'000; member < 2'000'600; member++) { // more than fit in one transaction
        rows.push_back({delta, member});
        expected.emplace(delta, member);
    }
    put("Group.Members", rows);
    // The restart does the conversion, so the old table has to be filled before it.
    restart();
    EXPECT_EQ(members(ImGroup::delta), expected);
    EXPECT_EQ(members(ImGroup::peer), (Members{{peer, ids[0]}, {peer, shared}}));

    EXPECT_EQ(imRemoveOldGroups(), imOk);
    EXPECT_FALSE(exists("Group.Members"));
    // `shared` is kept by its other group, and `ids[1]` stays as an object of its own because its
    // leader still exists.
    for (const std::uint64_t id : {delta, peer, single, shared, ids[0], ids[1]}) EXPECT_TRUE(exists(id)) << id;
    // The members that had only an ended or missing leader are deleted, and so is the leader of
    // the ended group.
    for (const std::uint64_t id : {ending, ids[2], ids[3]}) EXPECT_FALSE(exists(id)) << id;
    // Both steps can be repeated after the old table is gone.
    EXPECT_EQ(imUpgrade(), imOk);
    EXPECT_EQ(imRemoveOldGroups(), imOk);
}

TEST_F(UpgradeTest, AGroupIsGivenUpOnlyWhenItsLeaderIsReallyGone)
{
    const std::uint64_t leader = 10, member = 11;
    // Dropping the table makes reading the leader fail, which is not the same as finding no row.
    const auto tableOfBackups = [](bool exists) {
        change([exists](TmTxnDesc* txn) {
            return exists ? tbCreate(txn, backupObjects.name, backupObjects.counts) : tbDrop(txn, backupObjects.name);
        });
    };
    put("Group.Members", {{leader, member}});
    change([&](TmTxnDesc* txn) {
        return storedObjects.insert(txn, {leader, ImCopy::backup, node, fs, ImObject::file, "/dir", "/a"});
    });
    tableOfBackups(false);
    // The conversion has to stop with an error and keep the old rows: the second run below still
    // makes the group from them.
    EXPECT_EQ(imUpgrade(), imInternal);
    tableOfBackups(true);
    change([&](TmTxnDesc* txn) {
        BackupObject row{node, fs, ImState::active, ImObject::file, "/dir", "/a", 0, leader};
        row.groupMap = imDeltaLeader;
        return backupObjects.insert(txn, row);
    });
    EXPECT_EQ(imUpgrade(), imOk);
    EXPECT_EQ(members(ImGroup::delta), (Members{{leader, member}}));
}

TEST_F(UpgradeTest, LostMembersComeBackToALeaderThatIsStillThere)
{
    const std::uint64_t leader = backup(2), abandoned = backup(2), member = backup(), lost = backup(),
                        orphan = backup();
    // A typed zero, as the columns for node and filespace have 32 bits. Rows with zeros there are
    // the lost members.
    const std::uint32_t none = 0;
    // `leader` also has rows with its real node and filespace, so `lost` returns to it.
    // `abandoned` has none, so it is deleted together with `orphan`, although its backup exists.
    put("Backup.Groups", {{node, fs, leader, leader},
                          {node, fs, leader, member},
                          {none, none, leader, lost},
                          {none, none, abandoned, orphan}});
    EXPECT_EQ(imUpgrade(), imOk);
    EXPECT_EQ(members(ImGroup::peer), (Members{{leader, member}, {leader, lost}}));
    EXPECT_EQ(imRemoveOldGroups(), imOk);
    EXPECT_FALSE(exists("Backup.Groups"));
    EXPECT_TRUE(exists(leader) && exists(member) && exists(lost));
    EXPECT_FALSE(exists(abandoned) || exists(orphan));
}

TEST_F(UpgradeTest, FilespacesAreFoundByTheirNames)
{
    for (int i = 0; i < 300; i++) add("/fs" + std::to_string(i));
    const std::uint32_t twin = add("/twin");
    // Produces an old database: two filespaces share a name, and the table of names is empty. The
    // names are collected first, so that no row is removed during the scan.
    change([&](TmTxnDesc* txn) {
        Filespace fs{node, twin};
        fs.name = "/fs7"; // two filespaces with one name
        TbRc rc = filespaces.update(txn, fs, &Filespace::name);
        std::vector<FilespaceName> names;
        for (const FilespaceName& name : filespaceNames.scan(txn, rc)) names.push_back(name);
        for (const FilespaceName& name : names) rc = rc ? rc : filespaceNames.remove(txn, name);
        return rc;
    });
    // Without the table of names nothing is found; the restart fills it again from the filespaces.
    EXPECT_EQ(find("/fs299"), 0u);
    restart();
    EXPECT_EQ(find("/home"), fs);
    EXPECT_EQ(read(find("/fs299")).name, "/fs299");
    const std::uint32_t first = find("/fs7");
    // Once the twin has its own name again, "/fs7" must still lead to the other filespace, so the
    // renaming may not take that entry away.
    change([&](TmTxnDesc* txn) { return imUpdateFsName(txn, node, twin, "/twin"); });
    EXPECT_EQ(find("/fs7"), first);
    EXPECT_EQ(find("/twin"), twin);
}

TEST_F(UpgradeTest, ObjectSetsAreKeptForEverAsBefore)
{
    const auto days = [this](const char* name) {
        TmTxn txn(HERE);
        ArchiveObject set;
        EXPECT_EQ(archiveObjects.first(txn, set, node, imObjectSetFs, ImObject::objectSet, std::string(name)), 0);
        return set.setDays;
    };
    // Puts both sets back to their old days, sets the mark of the conversion to `before` and
    // upgrades. The result of the removal is dropped because the first call has nothing to remove.
    const auto convert = [this](std::optional<std::uint16_t> before) {
        change([&](TmTxnDesc* txn) {
            for (const auto& [name, kept] : {std::pair("LONG", 10000u), {"SHORT", 9999u}}) {
                ArchiveObject set{node, imObjectSetFs, ImObject::objectSet, name};
                set.setDays = kept;
                static_cast<void>(archiveObjects.remove(txn, set));
                if (const TbRc rc = archiveObjects.insert(txn, set)) return rc;
            }
            ImAttributes attributes;
            attributes.setsConverted = before;
            return imAttributes.update(txn, attributes, &ImAttributes::setsConverted);
        });
        EXPECT_EQ(imUpgrade(), imOk);
    };
    // Without the mark, 10000 days become 32767, while 9999 is just below the border and stays.
    convert({});
    EXPECT_EQ(days("LONG"), 32767u);
    EXPECT_EQ(days("SHORT"), 9999u);
    convert(1); // as if an administrator had changed the days after the conversion
    EXPECT_EQ(days("LONG"), 10000u);
}
