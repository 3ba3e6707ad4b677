// Tables of contents: the files of images beside the backups of their filespace.
#include "inventory/imtoc.h"

#include "inventory/imchange.h"
#include "inventory/imdelete.h"
#include "inventory/imgroups.h"
#include "inventory/imids.h"
#include "inventory/imlongname.h"
#include "inventory/inventoryfixture.h"
#include "support/objects.h"

// Checks tables of contents in two forms: temporary tables that list the backups of a filespace or
// the files of an image, and stored objects that go with the image or set they describe. The
// constructor creates the temporary tables; the first test fills them from stored backups, the
// second object by object. The third test works on stored objects alone. Rows are dated through
// at(), so the minute alone tells which of two versions is newer.
class ContentsTest : public Inventory
{
protected:
    // The members declared below are initialised before this body runs, so tables is already
    // constructed when it is filled in.
    ContentsTest() { EXPECT_EQ(imCreateTocTempTables(tables), imOk); }
    static Date at(int minute) { return {126, 1, 1, 0, static_cast<std::uint8_t>(minute), 0}; }
    BackupObject backup(const std::string& high, int minute, ImState state = ImState::active) const
    {
        BackupObject row{node, fs, state, ImObject::file, high, "/a", 1};
        row.inserted = at(minute);
        // An inactive version ends one minute after its insertion: the one of minute 1 ends at
        // minute 2, before the active version of minute 3 begins.
        if (state == ImState::inactive) row.deactivated = at(minute + 1);
        return row;
    }
    std::map<std::uint64_t, BackupObject> shown()
    {
        TbRc rc;
        std::map<std::uint64_t, BackupObject> rows;
        for (const BackupObject& row : backupObjects.scanBetween(*tables.backupObjects, rc, {})) rows[row.id] = row;
        EXPECT_EQ(rc, 0);
        return rows;
    }

    const std::uint32_t fs = add("/home");
    ImTocTables tables;
};

TEST_F(ContentsTest, ShowTheBackupsOfAFilespace)
{
    const std::string longName = "/" + std::string(1500, 'x');
    const std::uint64_t old = store(backup("/dir", 1, ImState::inactive)), active = store(backup("/dir", 3));
    BackupObject marked = backup("/gone", 1, ImState::inactive);
    // An inactive version without a deactivation date must come out with the date of all ones
    // checked below.
    marked.deactivated = noDate;
    const std::uint64_t gone = store(marked), withLongName = store(backup(longName, 1));
    const std::uint64_t group = store(backup("/group", 1));
    // Membership is recorded twice, in the member's own row and as an entry under the group's
    // leader, and the temporary tables must carry over both.
    EXPECT_EQ(done([&](TmTxnDesc* txn) {
                  BackupObject row;
                  EXPECT_EQ(imGetBackupRow(txn, active, row), imOk);
                  EXPECT_EQ(imSetGroupMap(txn, row, imPeerMember), imOk);
                  return imSetGroupMembers(txn, {node, fs, active}, ImObject::file, group, ImGroup::peer);
              }),
              imOk);
    // The 9 is the filespace number that copied rows must carry in place of fs; long names and
    // group members are looked up under it too.
    const auto prime = [&](const std::string& name) {
        return done([&](TmTxnDesc* txn) { return imPrimeBackupTemp(txn, tables, node, name, 9); });
    };
    // An unknown filespace is no error and yields no rows.
    EXPECT_EQ(prime("/none"), imOk);
    EXPECT_EQ(shown().size(), 0u);
    for (int i = 0; i < 2; i++) EXPECT_EQ(prime("/home"), imOk); // a second call changes nothing

    std::map<std::uint64_t, BackupObject> rows = shown();
    ASSERT_EQ(rows.size(), 5u);
    EXPECT_EQ(rows[old].state, ImState::inactive);
    EXPECT_EQ(rows[active].state, ImState::active);
    EXPECT_EQ(rows[active].fs, 9u);
    EXPECT_EQ(rows[active].groupMap, imPeerMember);
    EXPECT_EQ(rows[gone].deactivated, (Date{1, 1, 1, 1, 1, 1}));
    std::string high = rows[withLongName].high, low = rows[withLongName].low;
    EXPECT_EQ(imFetchLongNameTemp({tables.nameParts.get(), tables.namePartsById.get(), node, 9}, high, low), imOk);
    EXPECT_EQ(high, longName);
    GroupMember member{node, 9, group, ImGroup::peer, active};
    EXPECT_EQ(groupMembers.fetch(*tables.groupMembers, member), tbOk);
}

TEST_F(ContentsTest, HaveTheFilesOfImages)
{
    // Each insertion moves lastId on by one, so the short name gets ids 1 to 3 and the long one 4
    // to 6.
    std::uint64_t lastId = 0;
    const std::string longName = "/" + std::string(1500, 'x');
    for (const std::string& high : {std::string("/dir"), longName}) {
        ImTocObject file{.node = node, .fs = fs, .high = high, .low = "/a"};
        const std::uint64_t first = lastId + 1;
        // Minute 4 arrives after minute 5 but is older, so it must go in as inactive and leave
        // minute 5 active.
        for (const int minute : {3, 5, 4}) {
            file.inserted = at(minute);
            // The shift puts the value beyond 32 bits, so a truncated place would come back as 0.
            file.place1 = static_cast<std::uint64_t>(minute) << 40;
            const StoredNames tokens{"T", minute == 5 ? "5" : ""};
            EXPECT_EQ(insertTempTocObject(tables, file, tokens, lastId), imOk);
        }
        const auto find = [&](std::uint64_t id, ImState state, StoredNames& tokens) {
            ImTocObject found{.node = node, .fs = fs, .state = state, .high = high, .low = "/a", .id = id};
            const ImRc rc = imGetBackupObjectTemp(tables, found, tokens);
            EXPECT_EQ(found.high, high);
            return rc ? 0 : found.place1 >> 40;
        };
        StoredNames tokens;
        EXPECT_EQ(find(first, ImState::inactive, tokens), 3u);
        EXPECT_EQ(tokens.high, "");
        EXPECT_EQ(find(first + 1, ImState::active, tokens), 5u);
        EXPECT_EQ(tokens.low, "5");
        EXPECT_EQ(find(first + 2, ImState::inactive, tokens), 4u);
        // The id exists, but the state has to match as well.
        EXPECT_EQ(find(first + 2, ImState::active, tokens), 0u);
    }
}

TEST_F(ContentsTest, GoWithWhatTheyDescribe)
{
    const std::uint64_t image = store(backup("/image", 1));
    ArchiveObject setRow{node, imObjectSetFs, ImObject::objectSet, "SET", "/home", 1};
    const std::uint64_t set = store(setRow);
    const auto insert = [&](std::uint32_t of, std::uint64_t leader, int minute) {
        ImBackupInsert contents{{node, of, ImObject::tableOfContents, "/image", "/toc", 1}};
        contents.group.leader = leader;
        contents.managementClass = pmDefaultClass;
        EXPECT_EQ(imAssignObjId(contents.id), imOk);
        EXPECT_EQ(done([&](TmTxnDesc* txn) {
                      return imInsertBackupToc(txn, {.node = node, .date = at(minute)}, contents, 77);
                  }),
                  imOk);
        return contents.id;
    };
    const auto isThere = [](std::uint64_t id) {
        BackupObject row;
        return done([&](TmTxnDesc* txn) { return imGetBackupRow(txn, id, row); }) == imOk;
    };
    const std::uint64_t old = insert(fs, image, 2), contents = insert(fs, image, 3);
    // The names equal those of the image's contents, but the other filespace keeps the two apart.
    const std::uint64_t ofSet = insert(imObjectSetFs, set, 3);
    {
        // The block ends this transaction before the deletions start.
        TmTxn txn(HERE);
        std::uint64_t entries = 0, found = 0;
        BackupObject row;
        EXPECT_EQ(imGetTocObjectInfo(txn, contents, entries), imOk);
        EXPECT_EQ(entries, 77u);
        EXPECT_EQ(imGetBackupRow(txn, old, row), imOk);
        EXPECT_EQ(row.state, ImState::inactive);
        EXPECT_EQ(imGetObjAttr(txn, {node, fs, image}, ImObject::tableOfContents, found), imOk);
    }
    // Becoming inactive has given the first contents no entry here, unlike an ordinary inactive
    // backup.
    EXPECT_EQ(count(expiringObjects), 0u);
    std::uint32_t deleted = 0;
    TmSteps steps(HERE);
    // Deleting the image takes both of its contents, the inactive one included, but not those led
    // by the set.
    EXPECT_EQ(imDeleteWithDependents(steps, {.id = image}, deleted), imOk);
    EXPECT_EQ(steps.end(), tmOk);
    EXPECT_FALSE(isThere(old) || isThere(contents));
    EXPECT_TRUE(isThere(ofSet));
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imDeleteObject(txn, {.id = set, .isForced = true}, deleted); }), imOk);
    EXPECT_FALSE(isThere(ofSet));
}
