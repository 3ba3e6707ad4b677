// Finding objects by their ids, the locks of changes, and nodes in the inventory.
#include "support/objects.h"
#include "inventory/imlongname.h"
#include "inventory/inventoryfixture.h"
#include "kernel/optionchange.h"
#include "kernel/unicode.h"

class ObjectTest : public Inventory
{
protected:
    // Writes the row of the object and, for a backup, an inactive row in the table of backups as
    // well. An archive gets no row in its own table.
    static void put(const StoredObject& object)
    {
        EXPECT_EQ(done([&object](TmTxnDesc* txn) {
                      TbRc rc = storedObjects.insert(txn, object);
                      if (!rc && object.copy == ImCopy::backup)
                          rc = backupObjects.insert(txn, {object.node, object.fs, ImState::inactive, object.type,
                                                          object.high, object.low, object.copyGroup, object.id});
                      return imTableRc(HERE, rc);
                  }),
                  imOk);
    }
};

TEST_F(ObjectTest, AnObjectIsFoundByItsIdWhateverItIs)
{
    // Needs more than 32 bits: cut to 32 bits it would be 7, and the searches would miss it.
    const std::uint64_t id = 0x1'0000'0007;
    put({id, ImCopy::backup, node, 1, ImObject::file, "/home/", "a"});
    put({id + 1, ImCopy::archive, node, 1, ImObject::file, "/home/", "a"});
    TmTxn txn(HERE);
    BackupObject backup;
    ArchiveObject archive;
    EXPECT_EQ(imGetBackupRow(txn, id, backup), imOk);
    EXPECT_EQ(backup.state, ImState::inactive);
    // The id of an archive gets the same answer as an id that isn't there at all.
    EXPECT_EQ(imGetBackupRow(txn, id + 1, backup), imNotFound);
    EXPECT_EQ(imGetBackupRow(txn, id + 2, backup), imNotFound);
    EXPECT_EQ(imGetArchiveRow(txn, id, archive), imNotFound);

    Date inserted, deactivated;
    EXPECT_EQ(imGetBackupDates(txn, id, inserted, deactivated), imOk);
    EXPECT_TRUE(deactivated.isForever());
    // Starts with a value that is wrong on purpose: the call has to reset it even though it fails.
    // The key below is treated in the same way.
    std::uint64_t entries = 1;
    EXPECT_EQ(imGetTocObjectInfo(txn, id, entries), imInternal);
    EXPECT_EQ(entries, 0u);
    std::string key = "of the object before";
    EXPECT_EQ(imGetObjectEncryptionKey(txn, id, key), imOk);
    EXPECT_EQ(key, "");

    // Asked for as a delta, while the row inserted below is a plain file: the search for the
    // active backup has to find it all the same. The inactive row from above doesn't count.
    BackupObject active{node, 1, ImState::active, ImObject::fileDelta, "/home/", "a"};
    EXPECT_EQ(imGetActiveBackupRow(txn, active), imNoActive);
    EXPECT_EQ(backupObjects.insert(txn, {node, 1, ImState::active, ImObject::file, "/home/", "a", 0, 3}), 0);
    EXPECT_EQ(imGetActiveBackupRow(txn, active), imOk);
    EXPECT_EQ(active.id, 3u);
}

TEST_F(ObjectTest, NamesOfAnyBytesFindTheirObjectAgain)
{
    const std::uint32_t fs = add("/home");
    const std::string tag(unicodeTag);
    std::string allBytes;
    for (int byte = 0; byte < 256; byte++) allBytes += static_cast<char>(byte);
    // The first two pairs give the same text when joined, and still have to stay two objects.
    std::vector<StoredNames> names = {{"/dir", "/a"}, {"/dir/", "a"}, {"/dir" + tag, "/a" + tag}, {"", ""}};
    for (const char byte : {'x', '\0', '\xFF'})
        for (const std::size_t size : {1023, 1024, 1025, 5000})
            names.push_back({std::string(size, byte), std::string(512, byte)});
    // This pair and the next differ from the pair of 1024 and 512 x only in the last byte of one
    // part, so a comparison that stops early would mix them up.
    names.push_back({std::string(1024, 'x'), std::string(511, 'x') + 'y'});
    names.push_back({std::string(1023, 'x') + 'y', std::string(512, 'x')});
    names.push_back({std::string(5000, 'x') + tag, allBytes + tag});
    names.push_back({allBytes + allBytes + allBytes + allBytes, allBytes + allBytes});

    std::vector<std::uint64_t> ids;
    for (const auto& [high, low] : names) ids.push_back(store({node, fs, ImState::active, ImObject::file, high, low}));
    // After a restart the names have to be found from what the database holds.
    restart();
    TmTxn txn(HERE);
    for (std::size_t i = 0; i < names.size(); i++) {
        BackupObject byName{node, fs, ImState::active, ImObject::file, names[i].high, names[i].low}, byId;
        // The order matters: names go through `imResolveLongName` before the search by name, and
        // those of a row found by id through `imFetchLongName` before they are compared with the
        // originals.
        EXPECT_EQ(imResolveLongName(txn, node, fs, byName.high, byName.low), imOk);
        EXPECT_EQ(imGetActiveBackupRow(txn, byName), imOk) << i;
        EXPECT_EQ(byName.id, ids[i]) << i;
        EXPECT_EQ(imGetBackupRow(txn, ids[i], byId), imOk) << i;
        EXPECT_EQ(imFetchLongName(txn, node, fs, byId.high, byId.low), imOk);
        EXPECT_EQ(byId.high, names[i].high) << i;
        EXPECT_EQ(byId.low, names[i].low) << i;
    }
}

TEST_F(ObjectTest, AttributesOfAClientNeverReachBeyondWhatItSent)
{
    put({1, ImCopy::backup, node, 1, ImObject::image, "/", "a"});
    // Stores `info` in the row and reads the attributes back. The text "refused" survives only if
    // the call leaves its result alone, which it must do exactly when it fails.
    const auto attributesOf = [this](const std::string& info) {
        TmTxn txn(HERE);
        BackupObject row{node, 1, ImState::inactive, ImObject::image, "/", "a", 0, 1};
        row.info = info;
        EXPECT_EQ(backupObjects.update(txn, row, &BackupObject::info), 0);
        std::string attributes = "refused";
        const ImRc rc = imGetDependentAttribs(txn, 1, attributes);
        EXPECT_EQ(rc == imOk, attributes != "refused");
        return attributes;
    };
    // The size is given because the text has zero bytes. The three bytes abc start at offset 6 and
    // end at 9, the end of the text; with 4 in place of 3 they would end at 10, so the next case
    // is refused. The dot keeps abc from being read as part of a hexadecimal escape.
    EXPECT_EQ(attributesOf(std::string("\0\0\6\0\3.abc", 9)), "abc");
    EXPECT_EQ(attributesOf(std::string("\0\0\6\0\4.abc", 9)), "refused");
    EXPECT_EQ(attributesOf(std::string("\0\0\xFF\xFF\xFF.abc", 9)), "refused");
    EXPECT_EQ(attributesOf("\1\1\1"), "refused");
}

TEST_F(ObjectTest, AnArchiveWaitsForItsRetentionUntilAllAreVerified)
{
    ArchiveObject archive{node, 1, ImObject::file, "/", "a", 1, 7};
    archive.inserted = localDate();
    archive.managementClass = 15;
    ExpiringObject row;
    const auto find = [&] { return done([&](TmTxnDesc* txn) { return imGetArchExpObjRow(txn, archive, row); }); };
    // A table call that returns anything but zero becomes `imInternal`, so that the transaction is
    // reported as failed.
    const auto change = [](auto work) {
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return work(txn) ? imInternal : imOk; }), imOk);
    };
    // One day earlier than the archive's own date, which proves that `row.since` comes from the
    // stored row and not from the archive.
    const Date other = addDays(archive.inserted, -1);
    change([&](TmTxnDesc* txn) { return expiringObjects.insert(txn, {node, 1, ImCopy::archive, 1, 15, other, 7}); });
    restart();
    EXPECT_EQ(find(), imNotFound); // not searched: retentionVerified says that no archive lacks its date
    // Without this row the same search has to look into the table. The restart comes between the
    // change and the search, as it did above.
    change([](TmTxnDesc* txn) { return retentionVerified.remove(txn, {}); });
    restart();
    EXPECT_EQ(find(), imOk);
    EXPECT_EQ(row.since, other);
    EXPECT_FALSE(imIsArchiveDateNone(archive));
    archive.retention = TableValue(noDate);
    EXPECT_TRUE(imIsArchiveDateNone(archive));
}

TEST_F(ObjectTest, LongNamesAreShownWithoutTheirMiddle)
{
    const auto shown = [](const StoredNames& names, std::size_t longest) {
        std::string text;
        EXPECT_EQ(setDisplayName(nullptr, 1, 1, names, longest, ">", text), imOk);
        return text;
    };
    // Seven characters fit exactly into seven, so nothing is left out.
    EXPECT_EQ(shown({"/home", "/a"}, 7), "/home/a");
    EXPECT_EQ(shown({}, 7), "?");
    EXPECT_EQ(shown({"/0123456789012345678901234567890", "/a"}, 22), ">/012...7890/a");
    // The limit counts bytes: the whole name has 15, one more than allowed. The cuts fall between
    // characters, so no two-byte letter is split.
    EXPECT_EQ(shown({"/\xC3\xA4\xC3\xA4\xC3\xA4\xC3\xA4\xC3\xA4\xC3\xA4", "/a"}, 14), ">/\xC3\xA4...\xC3\xA4/a");
    EXPECT_EQ(shown({"/home/", "/a\xC3\xA4z"}, 3).size(), 3u); // not enough room for the last part of the name
}

// ---- Changes -------------------------------------------------------------------------------------------------------

TEST_F(ObjectTest, UpdatesLockAFilespaceOnceAndTheNodeForItsConvertedArchives)
{
    const std::uint32_t home = add("/home"), data = add("/data");
    constexpr LockMode access = LockMode::exclusiveIntentExclusive;
    // Tries the lock from a second transaction, as one's own locks would not be in the way.
    // Filespace 0 asks for the lock of the node; otherwise the name is made of both numbers, such
    // as "5.2" for filespace 2 of node 5.
    const auto isFree = [this](std::uint32_t fs, LockMode mode) {
        TmTxn other(HERE);
        const std::string key = std::to_string(node);
        const auto lock = [&](LockType type, const std::string& name, LockMode asked) {
            return tmLock(HERE, other, type, 0, name, asked, false) == lockGranted;
        };
        return fs ? lock(LockType::filespace, key + "." + std::to_string(fs), mode)
                  : lock(LockType::inventoryNode, key, mode);
    };
    ImTxn* part;
    {
        // The block ends this transaction, so that its locks don't disturb the second half of the
        // test.
        TmTxn txn(HERE);
        EXPECT_EQ(imPrepareUpdate(txn, part, ImCopy::backup, node, 99, 0, access), imNoFs);
        EXPECT_EQ(imPrepareUpdate(txn, part, ImCopy::backup, node, home, 0, access), imOk);
        EXPECT_FALSE(isFree(home, access));
        EXPECT_TRUE(isFree(data, access));
        EXPECT_TRUE(isFree(0, access));
        // As long as the node has no converted archives, an update of archives locks its filespace
        // just like one of backups.
        EXPECT_EQ(imPrepareUpdate(txn, part, ImCopy::archive, node, data, 0, access), imOk);
        EXPECT_FALSE(isFree(data, access));
        EXPECT_EQ(imPrepareUpdate(txn, part, ImCopy::backup, 0, 0, 0, access), imInternal);
    }
    // A row under the negated number of the node marks its archives as converted. From here on
    // their updates lock the node and leave the filespace free.
    ASSERT_EQ(done([this](TmTxnDesc* txn) { return imTableRc(HERE, archiveDescriptions.insert(txn, {0 - node})); }),
              imOk);
    TmTxn txn(HERE);
    EXPECT_EQ(imPrepareUpdate(txn, part, ImCopy::archive, node, home, 0, access), imOk);
    EXPECT_FALSE(isFree(0, access));
    EXPECT_TRUE(isFree(home, access));
    // The lock of the node doesn't replace that of the filespace for backups, even in the same
    // transaction.
    EXPECT_EQ(imPrepareUpdate(txn, part, ImCopy::backup, node, home, 0, access), imOk);
    EXPECT_FALSE(isFree(home, access));
    // The filespace must exist even where only the node is locked.
    EXPECT_EQ(imPrepareUpdate(txn, part, ImCopy::archive, node, 99, 0, access), imNoFs);
}

// ---- Nodes and attributes ------------------------------------------------------------------------------------------

TEST_F(ObjectTest, ANodeStaysAsLongAsItHasData)
{
    const auto remove = [this] { return done([&](TmTxnDesc* txn) { return imDeleteNodeId(txn, node); }); };
    // Starts as the opposite of the expected answer, so that a call that sets nothing is noticed.
    bool isStored = true;
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imIsAnyDataStored(txn, isStored); }), imOk);
    EXPECT_FALSE(isStored);

    const std::uint32_t id = add("/home");
    EXPECT_EQ(remove(), imHasFilespaces);
    // Belongs to the reserved number `imObjectSetFs`, not to a filespace of the node. The node
    // can't be deleted while it is there, but the answer differs from that for filespaces.
    const ArchiveObject set{node, imObjectSetFs, ImObject::objectSetDifference, "SET", "", 0, 5};
    const auto change = [](auto work) {
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return work(txn) ? imInternal : imOk; }), imOk);
    };
    change([&](TmTxnDesc* txn) { return archiveObjects.insert(txn, set); });
    EXPECT_EQ(remove(), imHasSets);
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imIsAnyDataStored(txn, isStored); }), imOk);
    EXPECT_TRUE(isStored);

    change([&](TmTxnDesc* txn) { return archiveObjects.remove(txn, set); });
    change([&](TmTxnDesc* txn) { return imRemoveFs(txn, node, id); });
    // Access rules don't keep a node from being deleted. They go with it, which the search at the
    // end checks.
    for (std::uint32_t number = 1; number < 4; number++)
        change([&](TmTxnDesc* txn) { return accessRules.insert(txn, {node, "JOE", number}); });
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imAddNodeIdAssignment(txn, node); }), imNodeExists);
    EXPECT_EQ(remove(), imOk);
    EXPECT_EQ(remove(), imNoNode);
    TmTxn txn(HERE);
    AccessRule rule;
    EXPECT_EQ(accessRules.first(txn, rule, node), tbNotFound);
}

TEST_F(ObjectTest, ARangeOfObjectsMustMakeSense)
{
    const Date begin{100, 1, 1}, end{100, 1, 2};
    // Sets the shared range under the mutex; the inner block gives the mutex up before
    // `imGetObjectRange` is called.
    const auto answer = [](const ObjectRange& range) {
        {
            const Locked lock(IMV->mutex);
            IMV->range = range;
        }
        ObjectRange got;
        return imGetObjectRange(nullptr, got);
    };
    const std::string key = ObjectRange().key;
    // Each refused range breaks one rule: both dates are set, the numbers start at 1 at least, and
    // neither dates nor numbers run backwards. Equal bounds are fine, as the last case shows.
    EXPECT_EQ(answer({}), imNotFound);
    EXPECT_EQ(answer({key, begin, {}, 1, 2}), imNotFound);
    EXPECT_EQ(answer({key, begin, end, 0, 2}), imNotFound);
    EXPECT_EQ(answer({key, end, begin, 1, 2}), imNotFound);
    EXPECT_EQ(answer({key, begin, end, 2, 1}), imNotFound);
    EXPECT_EQ(answer({key, begin, begin, 1, 1}), imOk);
}

TEST_F(ObjectTest, ThePeriodicExpirationStartsAsSoonAsItHasAnInterval)
{
    const auto livesAfter = [](const char* hours) {
        // The answer only says that no file was changed; the option takes effect in memory all the
        // same.
        EXPECT_EQ(optSetInFile("EXPINTERVAL", hours), OptChange::notInFile); // there is no options file
        const Locked lock(IMV->mutex);
        return IMV->expirationThreadLives;
    };
    {
        const Locked lock(IMV->mutex);
        IMV->expirationRuns = true; // as during an expiration by command
    }
    // An interval of 0 means no periodic expiration, so no thread is started for it.
    EXPECT_FALSE(livesAfter("0"));
    EXPECT_TRUE(livesAfter("7"));
    EXPECT_EQ(options.expirationIntervalHours, 7);
    EXPECT_EQ(optSetInFile("RESTOREINTERVAL", "5"), OptChange::notInFile);
    EXPECT_EQ(options.restoreIntervalMinutes, 5);
    imReleaseExpiration();
}
