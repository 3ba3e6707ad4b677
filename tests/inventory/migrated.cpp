// Files that have migrated from their clients.
#include "inventory/imchange.h"
#include "inventory/imids.h"
#include "inventory/imspacemgquery.h"
#include "inventory/inventoryfixture.h"
#include "policy/pmset.h"

// Stores, changes, imports, lists and deletes files that are known by an external id. The
// constructor first switches the default management class to automatic space management, and the
// helpers then build a request for the fixture's node and run it in a transaction. They return the
// inventory's answer instead of checking it, so the tests can expect refusals too. Results are
// read back through the external id, or straight from the tables where several rows must agree.
class MigratedFiles : public Inventory
{
protected:
    MigratedFiles()
    {
        EXPECT_EQ(commit([](TmTxnDesc* txn) {
                      ManagementClass one{"STANDARD", pmActiveSet, "STANDARD"};
                      EXPECT_EQ(managementClasses.fetch(txn, one), 0);
                      one.technique = SpaceTechnique::automatic;
                      EXPECT_EQ(managementClasses.update(txn, one, &ManagementClass::technique), 0);
                      return admOk;
                  }),
                  admOk);
    }
    ImRequester requester() const { return {.node = node, .date = localDate()}; }
    ImSpaceMgKey key(const std::string& externalId) const { return {node, fs, externalId}; }

    ImRc insert(const std::string& externalId, std::uint64_t size = 7,
                std::uint32_t managementClass = pmDefaultClass) const
    {
        ImSpaceMgInsert file{key(externalId)};
        file.size = size;
        file.managementClass = managementClass;
        file.name = "/home/" + externalId;
        file.info = "info";
        // The id is taken before the transaction that stores the file begins.
        EXPECT_EQ(imAssignObjId(file.id), imOk);
        return done([&](TmTxnDesc* txn) { return imInsertSpaceMg(txn, requester(), file); });
    }
    ImRc update(const ImSpaceMgUpdate& change) const
    {
        return done([&](TmTxnDesc* txn) { return imUpdateSpaceMg(txn, requester(), change); });
    }
    // The parameter takes the place of the fixture's `node`, so a test can ask on behalf of
    // another one.
    static ImRc find(std::uint32_t node, const std::string& externalId, SpaceManagedObject& file)
    {
        return done([&](TmTxnDesc* txn) { return imRtrvSpaceMg(txn, node, externalId, file); });
    }

    const std::uint32_t fs = add("/home");
};

TEST_F(MigratedFiles, AreKnownByTheirExternalIds)
{
    // The explicit length keeps the zero byte and what follows it.
    const std::string withAnyByte("a\0\xFF", 3);
    EXPECT_EQ(insert(withAnyByte), imOk);
    EXPECT_EQ(insert(withAnyByte), imFileExists);
    EXPECT_EQ(insert("empty", 0), imInternal);
    EXPECT_EQ(insert("b", 7, 99), imNoRetention);
    SpaceManagedObject file;
    // The refused insert of \"b\" above must have left nothing behind.
    EXPECT_EQ(find(node, "b", file), imNotFound);
    // A file of another node is reported as such, not as missing.
    EXPECT_EQ(find(node + 1, withAnyByte, file), imWrongOwner);
    ASSERT_EQ(find(node, withAnyByte, file), imOk);
    EXPECT_EQ(file.info, "info");

    EXPECT_EQ(update({.file = key("b"), .info = "new"}), imNotFound);
    EXPECT_EQ(update({.file = key(withAnyByte), .managementClass = 99}), imNoRetention);
    EXPECT_EQ(update({.file = {node + 1, fs, withAnyByte}, .info = "new"}), imWrongOwner);
    // Fields left out of the request stay as they are: the name changes, and `info` is still
    // \"info\" below.
    EXPECT_EQ(update({.file = key(withAnyByte), .name = "/home/new"}), imOk);
    EXPECT_EQ(find(node, withAnyByte, file), imOk);
    EXPECT_EQ(file.name, "/home/new");
    EXPECT_EQ(file.info, "info");
    // Only the second pair fits into a row.
    for (const auto& [name, info] : {std::pair<std::size_t, std::size_t>(1024, 1536), {9, 1400}, {1024, 1400}}) {
        // Name and info come to 2560, 1409 and 2424 bytes, so the file outgrows its row, returns
        // to it and outgrows it again. Each step must leave both values complete.
        EXPECT_EQ(update({.file = key(withAnyByte), .info = std::string(info, 'i'), .name = std::string(name, 'n')}),
                  imOk);
        EXPECT_EQ(find(node, withAnyByte, file), imOk);
        EXPECT_EQ(file.info + file.name, std::string(info, 'i') + std::string(name, 'n'));
    }
    EXPECT_EQ(update({.file = key(withAnyByte), .name = "/home/new"}), imOk);
    StoredObject object;
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imGetObject(txn, file.id, object); }), imOk);
    // The new name must reach the row in the table of stored objects as well, found there by the
    // file's id.
    EXPECT_EQ(object.low, "/home/new");

    set(&ServerSettings::archiveRetentionProtection, true);
    // With retention protection on, a new file is refused; the import in the next test is not.
    EXPECT_EQ(insert("c"), imNoBackups);
}

TEST_F(MigratedFiles, AreImportedOnce)
{
    const Date stored{120, 2, 3, 4, 5, 6};
    // Builds a fresh request with a new object id at every call, so a repeated import can collide
    // only by its external id.
    const auto import = [&](std::uint32_t of) {
        ImSpaceMgImport one{{{node, of, "id"}}, stored};
        one.file.size = 7;
        one.file.managementClass = pmDefaultClass;
        EXPECT_EQ(imAssignObjId(one.file.id), imOk);
        ImChanges changes(requester());
        changes.add(one);
        return done([&](TmTxnDesc* txn) { return changes.apply(txn); });
    };
    const std::uint32_t other = add("/other");
    set(&ServerSettings::archiveRetentionProtection, true);
    EXPECT_EQ(import(fs), imOk);
    EXPECT_EQ(import(fs), imNameHasVersions);
    // The same external id is refused in another filespace of the node too.
    EXPECT_EQ(import(other), imNameHasVersions);
    SpaceManagedObject file;
    EXPECT_EQ(find(node, "id", file), imOk);
    // The file keeps the date it was imported with, not the date of the import.
    EXPECT_EQ(file.inserted, stored);
    EXPECT_EQ(count(spaceManagedObjects), 1u);
}

TEST_F(MigratedFiles, AreListedWholeWhileOthersStoreMore)
{
    for (int i = 0; i < 150; i++) EXPECT_EQ(insert(std::to_string(1000 + i)), imOk);
    TmTxn txn(HERE);
    // Both queries share one transaction, which stays open while the insert below commits in
    // another.
    ImSpaceMgQuery query(txn, node, fs), inactive(txn, node, fs, ImState::inactive);
    std::vector<std::string> found;
    SpaceManagedObject file;
    ImRc rc;
    while (!(rc = query.next(file))) {
        found.push_back(file.externalId);
        if (found.size() != 50) continue;
        // \"2\" sorts after \"1149\", so it still lies ahead of the query at the 50th file and
        // must be listed: 151 files, with \"1149\" as the 150th.
        EXPECT_EQ(insert("2"), imOk); // the query does not lock the filespace
    }
    EXPECT_EQ(rc, imEnd);
    ASSERT_EQ(found.size(), 151u);
    EXPECT_EQ(found[149], "1149");
    // All files are active, so the query for inactive ones ends at once.
    EXPECT_EQ(inactive.next(file), imEnd);
}

TEST_F(MigratedFiles, GoWithAllTheirRows)
{
    EXPECT_EQ(done([this](TmTxnDesc* txn) {
                  // Writes the three rows of one file directly, tied together by the object id 7
                  // and the external id \"a\".
                  EXPECT_EQ(spaceManagedObjects.insert(txn, {node, fs, ImState::active, "a", 7}), 0);
                  EXPECT_EQ(externalIds.insert(txn, {"a", node, fs}), 0);
                  EXPECT_EQ(storedObjects.insert(txn, {7, ImCopy::spaceManaged, node, fs, ImObject::file, "a"}), 0);
                  return imOk;
              }),
              imOk);
    const auto remove = [this](const ImSpaceMgKey& file) {
        return done([&](TmTxnDesc* txn) { return imDeleteSpaceMg(txn, requester(), file); });
    };
    EXPECT_EQ(remove({node + 1, fs, "a"}), imWrongOwner);
    EXPECT_EQ(remove(key("a")), imOk);
    // Shows that the file's own row is gone; the fetches below look for the other two.
    EXPECT_EQ(remove(key("a")), imNotFound);
    TmTxn txn(HERE);
    StoredObject object{7};
    ExternalId external{"a"};
    EXPECT_EQ(storedObjects.fetch(txn, object), tbNotFound);
    EXPECT_EQ(externalIds.fetch(txn, external), tbNotFound);
}
