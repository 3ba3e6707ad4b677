// Filespaces and virtual filespaces.
#include "inventory/imimport.h"
#include "inventory/imvfs.h"
#include "inventory/inventoryfixture.h"
#include "kernel/pattern.h"
#include "kernel/unicode.h"
#include "session/volumes/volumesession.h"

using FilespaceTest = Inventory;

// The counter is an int because a byte could never reach 256 and the loop would not end. The
// result begins with a zero byte, so code that treats names as C strings would see it as empty.
static std::string allBytes()
{
    std::string name;
    for (int byte = 0; byte < 256; byte++) name += static_cast<char>(byte);
    return name;
}

static std::vector<std::string> namesThatFit(std::uint32_t node, const ImPattern& pattern)
{
    std::vector<std::string> names;
    TmTxn txn(HERE);
    EXPECT_EQ(imForEachFs(txn, node, pattern,
                          [&names](const Filespace& fs) {
                              // The names are collected in a vector rather than a set, so that a
                              // filespace reported twice shows in the size. Returning true asks
                              // for the next one.
                              names.push_back(fs.name);
                              return true;
                          }),
              imOk);
    return names;
}

TEST_F(FilespaceTest, NamesOfAnyBytesLiveThroughRenamesAndRestarts)
{
    const std::string longest(1024, 'x'), tag(unicodeTag);
    // Neighbours in this list are easily mixed up: two names of 1024 bytes that differ in their
    // first and last bytes, one that is the beginning of another, the same name with and without
    // the Unicode tag, and one zero byte beside two. "*" must remain an ordinary name.
    const std::vector<std::string> names = {longest,
                                            longest.substr(1) + 'y',
                                            longest.substr(1),
                                            std::string(1016, 'x') + tag,
                                            "/home\xC3\xA4" + tag,
                                            "/home\xC3\xA4",
                                            allBytes(),
                                            std::string(1, '\0'),
                                            std::string(2, '\0'),
                                            "*",
                                            " "};
    std::vector<std::uint32_t> ids;
    for (const std::string& name : names) ids.push_back(add(name));
    EXPECT_EQ(std::set(ids.begin(), ids.end()).size(), names.size());
    // Adding a name that exists gives the id of its filespace and creates no second one.
    EXPECT_EQ(add(names[0]), ids[0]);
    // After the restart the names and ids must come from what was stored, not from memory.
    restart();
    for (std::size_t i = 0; i < names.size(); i++) {
        EXPECT_EQ(find(names[i]), ids[i]);
        EXPECT_EQ(read(ids[i]).name, names[i]);
        // A name passed as it is fits only itself. Even "*" finds one filespace here, because only
        // encodePattern() turns it into a wildcard.
        EXPECT_EQ(namesThatFit(node, names[i]).size(), 1u) << i;
    }
    // No pattern at all gives every filespace, while an empty string is a pattern that no name
    // fits.
    EXPECT_EQ(namesThatFit(node, {}).size(), names.size());
    EXPECT_EQ(namesThatFit(node, "").size(), 0u);

    // Two filespaces exchange their names.
    const auto rename = [this](std::uint32_t id, const std::string& name) {
        return done([&](TmTxnDesc* txn) { return imUpdateFsName(txn, node, id, name); });
    };
    // The refused renames come first and must change nothing. The name with the tag is also taken,
    // but the difference in Unicode is what gets reported. One byte more than 1024 is too long.
    EXPECT_EQ(rename(ids[0], names[1]), imNameTaken);
    EXPECT_EQ(rename(ids[0], names[4]), imUnicodeDiffers);
    EXPECT_EQ(rename(ids[0], ""), imNoName);
    EXPECT_EQ(rename(ids[0], longest + "x"), imNameTooLong);
    // A name in use is refused, so the exchange needs a third name: the first filespace steps
    // aside, the second takes `longest`, and the first then takes the name that has become free.
    EXPECT_EQ(rename(ids[0], longest.substr(1) + '\xFF'), imOk);
    EXPECT_EQ(rename(ids[1], longest), imOk);
    EXPECT_EQ(rename(ids[0], longest.substr(1) + 'y'), imOk);
    // The new name differs from the old one only by a zero byte at its end, and both must still be
    // told apart after the restart.
    EXPECT_EQ(rename(ids[6], allBytes() + '\0'), imOk);
    restart();
    EXPECT_EQ(find(names[1]), ids[0]);
    EXPECT_EQ(find(names[0]), ids[1]);
    // The name used in between must not lead to a filespace any more.
    EXPECT_EQ(find(longest.substr(1) + '\xFF'), 0u);
    EXPECT_EQ(find(allBytes()), 0u);
    EXPECT_EQ(read(ids[6]).name, allBytes() + '\0');
    EXPECT_TRUE(read(ids[6]).deletionDate); // for a client with the old name all files are gone
}

TEST_F(FilespaceTest, APatternFindsNamesInPieces)
{
    std::set<std::string> all;
    ASSERT_EQ(done([&](TmTxnDesc* txn) {
                  for (int i = 0; i < 350; i++) {
                      Filespace fs{node};
                      // Multiples of 7 go to "/tmp/": 0, 7 and so on up to 343 make 50 names,
                      // which leaves 300 for "/data/".
                      fs.name = (i % 7 ? "/data/" : "/tmp/") + std::to_string(i);
                      all.insert(fs.name);
                      if (const ImRc rc = imAddFs(txn, fs)) return rc;
                  }
                  return imOk;
              }),
              imOk);
    const auto fits = [this](const char* pattern) { return namesThatFit(node, encodePattern(pattern)); };
    EXPECT_EQ(fits("/data/*").size(), 300u);
    // Only "/tmp/7" has a slash right before a final 7; "/data/17" does not fit.
    EXPECT_EQ(fits("*/7").size(), 1u);
    EXPECT_EQ(fits("/tmp/7?").size(), 2u); // 70 and 77
    // A pattern has to fit the whole name, not just its beginning.
    EXPECT_EQ(fits("/tmp").size(), 0u);
    const auto found = fits("*");
    EXPECT_EQ(std::set(found.begin(), found.end()), all);
    // The set above would hide a name that was found twice, for example where one piece ends and
    // the next begins; the size does not.
    EXPECT_EQ(found.size(), all.size());
}

TEST_F(FilespaceTest, WhatATransactionTakesBackWasNeverThere)
{
    Filespace fs{node};
    fs.name = "/home";
    {
        // The transaction ends with its block without being committed, which takes the new
        // filespace back.
        TmTxn txn(HERE);
        ASSERT_EQ(imAddFs(txn, fs), imOk);
        EXPECT_TRUE(imIsFsDefined(txn, node, fs.id));
    }
    TmTxn txn(HERE);
    EXPECT_FALSE(imIsFsDefined(txn, node, fs.id));
    txn.abort();
    EXPECT_EQ(find("/home"), 0u);
    // The id that was taken back is given out again, so nothing may still remember it as defined.
    EXPECT_EQ(add("/other"), fs.id);

    Filespace imported{node, 77};
    imported.name = "/imported";
    {
        TmTxn undone(HERE);
        ASSERT_EQ(imImportFs(undone, imported), imOk);
        EXPECT_TRUE(imIsFsDefined(undone, node, imported.id));
    }
    // The same holds for an import, which brings its own id, 77, instead of getting a new one.
    EXPECT_EQ(done([&](TmTxnDesc* later) { return imIsFsDefined(later, node, imported.id) ? imOk : imNoFs; }), imNoFs);
}

TEST_F(FilespaceTest, NobodyFindsAFilespaceThatIsBeingDeleted)
{
    const std::uint32_t id = add("/home"), other = add("/other");
    const auto isDefined = [this](std::uint32_t asked) {
        TmTxn txn(HERE);
        return imIsFsDefined(txn, node, asked);
    };
    EXPECT_TRUE(isDefined(id));
    imHideFs(node, id);
    // Hiding is counted: after two calls, a single imShowFs() leaves the filespace hidden.
    imHideFs(node, id); // a second deletion
    imShowFs(node, id);
    EXPECT_FALSE(isDefined(id));
    EXPECT_TRUE(isDefined(other));
    EXPECT_EQ(find("/home"), 0u);
    Filespace again{.node = node, .name = "/home"};
    // The name is not free until the deletion is over, so adding it is refused rather than giving
    // the old id or a second filespace.
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imAddFs(txn, again); }), imLockConflict);
    EXPECT_EQ(namesThatFit(node, {}), std::vector<std::string>{"/other"});
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imUpdateFsBackupStart(txn, node, id); }), imNoFs);
    // Removal still reaches the hidden filespace, while the update before it is told that there is
    // none.
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imRemoveFs(txn, node, id); }), imOk);
    // This ends the second hiding. The filespace has been removed by now, so it does not come
    // back.
    imShowFs(node, id);
    EXPECT_FALSE(isDefined(id));
    // A deleted filespace's id is not used for the next one of that name, unlike an id whose
    // transaction was taken back.
    EXPECT_NE(add("/home"), id);
}

TEST_F(FilespaceTest, ABackupDuringWhichObjectsWereDeletedIsNotComplete)
{
    const std::uint32_t id = add("/home");
    const auto update = [&](ImRc (*change)(TmTxnDesc*, std::uint32_t, std::uint32_t)) {
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return change(txn, node, id); }), imOk);
    };
    update(imUpdateFsBackupStart);
    update(imUpdateFsBackupComplete);
    EXPECT_TRUE(read(id).backupEnd);

    ASSERT_EQ(done([&](TmTxnDesc* txn) {
                  Filespace fs{node, id};
                  // The start is set 60 seconds back so that the deletion noted below is later
                  // than it. `backupEnd` is empty in this row and is written too, which clears the
                  // end of the first backup.
                  fs.backupStart = addSeconds(localDate(), -60);
                  EXPECT_EQ(filespaces.update(txn, fs, &Filespace::backupStart, &Filespace::backupEnd), 0);
                  ImTxn* const part = imParticipate(txn);
                  // Entries made here take effect when the transaction ends. A filespace that does
                  // not exist must not make it fail.
                  part->deletedFrom = {{node, id}, {node, id + 1}}; // the second filespace does not exist
                  part->longNamesIn = {{node, id}};
                  return imOk;
              }),
              imOk);
    update(imUpdateFsBackupComplete);
    // Objects were deleted after the start of the backup, so completing it succeeds but records no
    // end.
    EXPECT_FALSE(read(id).backupEnd);
    EXPECT_EQ(read(id).longNames, 1);

    update(imSaveFsIncrImageDate);
    const auto saved = read(id).savedImageDate;
    // The saved date becomes the image date and is cleared, so it cannot be used twice.
    update(imUpdateFsIncrImageDate);
    EXPECT_EQ(read(id).imageDate, saved);
    EXPECT_FALSE(read(id).savedImageDate);
}

TEST_F(FilespaceTest, ObjectsOfAnotherServerAreKeptAsItSays)
{
    const std::uint32_t id = add("/volumes");
    // Gives the days of grace, or -1 for an error and -2 if the local policy applies, so one
    // number covers all three outcomes.
    const auto policyOf = [&](const std::string& type, const std::string& info) {
        EXPECT_EQ(done([&](TmTxnDesc* txn) {
                      Filespace fs{node, id};
                      fs.type = type;
                      fs.info = info;
                      fs.localPolicy = 0;
                      const int rc =
                          filespaces.update(txn, fs, &Filespace::type, &Filespace::info, &Filespace::localPolicy);
                      return rc ? imInternal : imOk;
                  }),
                  imOk);
        TmTxn txn(HERE);
        ImFsPolicy policy;
        const ImRc rc = imIsLocalPolicyUsed(txn, node, id, policy);
        return rc ? -1 : policy.isLocal ? -2 : static_cast<int>(policy.graceDays);
    };
    // The four bytes after the first are a number with the highest byte first: 00 00 01 02 is 1 *
    // 256 + 2 = 258. The length is passed because the text contains zero bytes.
    EXPECT_EQ(policyOf(imServerFsType, std::string("\x01\x00\x00\x01\x02", 5)), 258);
    // Another first byte, or a number that is a byte short, is an error and not a policy with a
    // guessed period.
    EXPECT_EQ(policyOf(imServerFsType, std::string("\x02\x00\x00\x01\x02", 5)), -1);
    EXPECT_EQ(policyOf(imServerFsType, std::string("\x01\x00\x00\x01", 4)), -1);
}

// ---- Virtual filespaces --------------------------------------------------------------------------------------------

TEST_F(FilespaceTest, AVirtualFilespaceAndAFilespaceNeverShareAName)
{
    const auto define = [this](const std::string& name, const std::string& path) {
        return done([&](TmTxnDesc* txn) { return imDefineVirtualFSMapping(txn, {node, name, "/vol", path}); });
    };
    add("/home");
    EXPECT_EQ(define("/home", "/a"), imNameTaken);
    // The name of a mapping may have 64 bytes, far fewer than the 1024 of an ordinary filespace.
    EXPECT_EQ(define(std::string(64, 'v'), "/a"), imOk);
    EXPECT_EQ(define(std::string(65, 'v'), "/b"), imNameTooLong);
    EXPECT_EQ(define(std::string(64, 'v'), "/b"), imNameTaken);
    // The name is free, but "/a" on "/vol" already belongs to the mapping with the long name. One
    // place can have only one mapping.
    EXPECT_EQ(define("/other", "/a"), imMappingExists);
    EXPECT_EQ(define("", "/b"), imNoName);
    EXPECT_EQ(define("/other", "/b"), imOk);

    const auto update = [this](const ImVfsChange& change) {
        return done([&](TmTxnDesc* txn) { return imUpdateVirtualFSMapping(txn, node, "/other", change); });
    };
    // An empty first member leaves the filespace name alone, so this change alone would give two
    // mappings the same place.
    EXPECT_EQ(update({{}, "/a"}), imMappingExists);
    EXPECT_EQ(update({{}, std::string("\x00\xFF", 2), ImPath::hexadecimal}), imOk);
    // Only the filespace name is given; path and path type must survive from the update before, as
    // the block below checks.
    EXPECT_EQ(update({"/vol2"}), imOk);
    {
        TmTxn txn(HERE);
        VirtualFilespace vfs;
        ASSERT_EQ(getVFSEntry(txn, node, "/other", vfs), imOk);
        EXPECT_EQ(vfs.path, std::string("\x00\xFF", 2));
        EXPECT_EQ(vfs.fsName, "/vol2");
        EXPECT_EQ(vfs.pathType, ImPath::hexadecimal);
    }

    // A mapping cannot be deleted while a filespace has its name.
    const std::uint32_t id = add("/other");
    const auto remove = [this](const std::string& name) {
        return done([&](TmTxnDesc* txn) { return imDeleteVirtualFsMapping(txn, node, name); });
    };
    EXPECT_EQ(remove("/other"), imHasFs);
    const auto rename = [&](const std::string& name) {
        return done([&](TmTxnDesc* txn) { return imUpdateFsName(txn, node, id, name); });
    };
    EXPECT_EQ(rename(std::string(64, 'v')), imNameTaken);
    // A filespace that belongs to a mapping is held to the mapping's limit of 64 bytes.
    EXPECT_EQ(rename(std::string(65, 'v')), imNameTooLong);
    EXPECT_EQ(read(id).name, "/other");
    EXPECT_EQ(rename("/new"), imOk);
    // Renaming the filespace has renamed its mapping too: the old name has no mapping now, and the
    // new one is in use.
    EXPECT_EQ(remove("/other"), imNoMapping);
    EXPECT_EQ(remove("/new"), imHasFs);
    EXPECT_EQ(remove(std::string(64, 'v')), imOk);
}

TEST_F(FilespaceTest, ANameIsMadeFreeByANumberBehindIt)
{
    const auto define = [this](const std::string& name) {
        EXPECT_EQ(done([&](TmTxnDesc* txn) {
                      // The name also serves as the path, because two mappings of the same place
                      // would be refused.
                      return imDefineVirtualFSMapping(txn, {node, name, "/vol", name});
                  }),
                  imOk);
    };
    std::string name;
    for (const char* const mapping : {"A", "A001", "A002"}) define(mapping);
    add("A003");
    // Three kinds of names are passed over: A001 and A002 are mappings, A003 is a filespace and
    // A004 is in the caller's list. The first free number is 5.
    EXPECT_EQ(imAutoRenameVirtualFSMapping(node, "A", {"A004"}, name), imOk);
    EXPECT_EQ(name, "A005");
    // The mapping has been renamed, not copied, so "A" no longer exists.
    EXPECT_EQ(imAutoRenameVirtualFSMapping(node, "A", {}, name), imNoMapping);

    // This is 60 + 2 * 2 = 64 bytes. Cutting off just three for the number would leave 61 and
    // split the first umlaut, so the cut goes back to a whole character and the result has 63.
    const std::string longest = std::string(60, 'x') + "\xC3\xA4\xC3\xA4"; // 001 replaces both umlauts
    define(longest);
    EXPECT_EQ(imAutoRenameVirtualFSMapping(node, longest, {}, name), imOk);
    EXPECT_EQ(name, std::string(60, 'x') + "001");
}
