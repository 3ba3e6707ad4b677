// Access rules between nodes, long texts, clients' keys, imported filespaces, and the search for objects by date.
#include "db/tm_private.h"
#include "inventory/imaccess.h"
#include "inventory/imimport.h"
#include "inventory/imlongtext.h"
#include "inventory/imrange.h"
#include "inventory/inventoryfixture.h"
#include "kernel/pattern.h"
#include "kernel/pkthread.h"
#include "kernel/unicode.h"
#include "support/objects.h"
#include "support/server.h"

// Checks which rules let one node read another's files, and how long texts, wrapped keys, imported
// ids and date spans behave at their limits. The tests build a rule and a matching access, pass
// both to the inventory through `done`, and compare the return codes. What one call has stored
// must be visible to the next, so the order of calls inside a test matters. `fs` is added anew for
// each test, and `check` leaves the rule that it found in `granted`.
class AccessTest : public Inventory
{
protected:
    // The patterns go through `encodePattern`, so a `*` here is a wildcard. `fs` keeps its
    // default, which makes the rule count for all filespaces until a test sets it.
    AccessRule rule(const std::string& high, const std::string& accessNode = "BOB") const
    {
        AccessRule rule{node, "JOE"};
        rule.copy = ImCopy::backup;
        rule.high = encodePattern(high);
        rule.low = encodePattern("*");
        rule.accessNode = encodePattern(accessNode);
        rule.accessOwner = encodePattern("*");
        return rule;
    }
    // The rule is passed by reference because the call writes the assigned number into it; later
    // deletions need that number.
    static ImRc define(AccessRule& rule)
    {
        return done([&](TmTxnDesc* txn) { return imAddAuthRule(txn, rule); });
    }
    // These are plain names, not patterns. The default 1 is the id that `fs` has, so a rule
    // limited to `fs` fits this access.
    ImAccess access(const std::string& high, std::uint32_t ofFs = 1) const
    {
        return {node, ofFs, "JOE", high, "/file", ImCopy::backup, "BOB", "ANY"};
    }
    ImRc check(const ImAccess& access)
    {
        return done([&](TmTxnDesc* txn) { return imCheckAuthorization(txn, access, granted); });
    }
    // Counts rows, so a text that is stored in several pieces counts once for each piece.
    static std::size_t countLongTexts()
    {
        TmTxn txn(HERE);
        TbRc rc;
        std::size_t count = 0;
        for ([[maybe_unused]] const LongText& piece : longTexts.scan(txn, rc)) count++;
        return count;
    }

    const std::uint32_t fs = add("/home");
    std::optional<AccessRule> granted;
};

TEST_F(AccessTest, OnlyARuleThatFitsAllowsToRead)
{
    AccessRule wide = rule("/dir*"), narrow = rule("/x");
    EXPECT_EQ(check(access("/dir/a")), imNotAuthorized);
    EXPECT_EQ(define(wide), imOk);
    EXPECT_EQ(define(wide), imRuleExists);
    // No filespace 99 exists, and the refusal must come before a number is taken: the next
    // accepted rule gets `wide.number + 1`.
    narrow.fs = 99;
    EXPECT_EQ(define(narrow), imNoFs);
    narrow.fs = fs;
    EXPECT_EQ(define(narrow), imOk);
    EXPECT_EQ(narrow.number, wide.number + 1); // a refused rule takes no number

    EXPECT_EQ(check(access("/dir/a", 7)), imOk); // the rule is for all filespaces
    EXPECT_EQ(check(access("/x")), imOk);
    EXPECT_EQ(check(access("/x", 7)), imNotAuthorized);
    EXPECT_EQ(check(access("/other")), imNotAuthorized);
    // Changes a single field of an access that `wide` allows, so a refusal can only come from that
    // field.
    const auto differs = [this](auto ImAccess::*field, const auto& value) {
        ImAccess other = access("/dir/a");
        other.*field = value;
        return check(other) == imNotAuthorized;
    };
    EXPECT_TRUE(differs(&ImAccess::owner, "JIM"));
    // BOBBY begins with BOB. A pattern without a wildcard has to match the whole name.
    EXPECT_TRUE(differs(&ImAccess::accessNode, "BOBBY"));
    EXPECT_TRUE(differs(&ImAccess::copy, ImCopy::archive));
    EXPECT_TRUE(differs(&ImAccess::node, node + 1));

    AccessRule forAll = rule("/all");
    // A rule with an empty owner covers the files of every owner, so JIM's file is readable
    // although `rule` starts with JOE.
    forAll.owner.clear();
    EXPECT_EQ(define(forAll), imOk);
    ImAccess ofJim = access("/all");
    ofJim.owner = "JIM";
    EXPECT_EQ(check(ofJim), imOk);
}

TEST_F(AccessTest, ARightEndsWithItsRule)
{
    AccessRule given = rule("/dir");
    EXPECT_EQ(define(given), imOk);
    EXPECT_EQ(check(access("/dir")), imOk);
    EXPECT_TRUE(granted);
    // Deletion names a rule by node, owner and number. An unknown number answers
    // `imNotAuthorized`, and the existing rule stays.
    const auto remove = [&](std::uint32_t number) {
        return done([&](TmTxnDesc* txn) { return imDeleteAuthRule(txn, node, "JOE", number); });
    };
    EXPECT_EQ(remove(given.number + 1), imNotAuthorized);
    EXPECT_EQ(remove(given.number), imOk);
    EXPECT_EQ(check(access("/dir")), imNotAuthorized);
}

// The waiting transaction belongs to another thread, so its list is read under `tmMutex`.
static bool isWaiting(const TmTxnDesc* txn)
{
    const Locked lock(tmMutex);
    return !txn->waits.empty();
}

// A reader that meets an uncommitted rule must wait for its end. After the abort it has to decide
// as if the rule had never been there.
TEST_F(AccessTest, ARuleThatIsTakenBackHasLetNobodyIn)
{
    AccessRule undone = rule("/dir");
    TmTxn definer(HERE), reader(HERE);
    ASSERT_EQ(imAddAuthRule(definer, undone), imOk);
    EXPECT_EQ(imCheckAuthorization(definer, access("/dir"), granted), imOk); // a transaction sees its own rule
    // Starts with a code that the test does not expect, so a thread that never sets it is noticed.
    ImRc answer = imInternal;
    ThreadIndex thread;
    const auto read = [&] {
        // The thread has its own result, because `granted` belongs to the test's thread.
        std::optional<AccessRule> none;
        return answer = imCheckAuthorization(reader, access("/dir"), none);
    };
    ASSERT_EQ(pkCreateThread("reader", read, &thread), 0);
    // The abort must come after the reader has begun to wait. Otherwise the reader could start
    // later, find no rule and pass without any waiting.
    EXPECT_TRUE(untilTrue([&] { return isWaiting(reader); }));
    definer.abort();
    // `answer` is written by the other thread and may be read only after the join.
    pkJoinThread(thread);
    EXPECT_EQ(answer, imNotAuthorized);
    EXPECT_EQ(check(access("/dir")), imNotAuthorized);
}

TEST_F(AccessTest, PatternsCanBeLongAndLookLikeReferences)
{
    const std::string longName = "/" + std::string(1500, 'x');
    // The long pattern has 1502 characters: a slash, 1500 times x and the wildcard. In pieces of
    // 512 that makes three. The imitation must be stored as a long text as well, or it would later
    // be taken for a reference.
    AccessRule longRule = rule(longName + "*"), imitation = rule("$$KVS_LONGOBJ$$:0.1"), plain = rule("$");
    EXPECT_EQ(define(longRule), imOk);
    EXPECT_EQ(define(longRule), imRuleExists);
    EXPECT_EQ(define(imitation), imOk);
    EXPECT_EQ(define(plain), imOk);
    EXPECT_EQ(countLongTexts(), 4u); // three pieces of the long text, and `imitation`
    // After the restart the patterns must be put together again from what the database holds.
    restart();
    EXPECT_EQ(check(access(longName + "/a")), imOk);
    EXPECT_EQ(check(access("$$KVS_LONGOBJ$$:0.1")), imOk);
    std::vector<AccessRule> rules;
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imGetAuthRules(txn, {node}, rules); }), imOk);
    ASSERT_EQ(rules.size(), 3u);
    // The list holds the full pattern, not the reference that stands in the row.
    EXPECT_EQ(rules[0].high, longRule.high);
    for (const AccessRule& each : rules)
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return imDeleteAuthRule(txn, node, each.owner, each.number); }), imOk);
    EXPECT_EQ(countLongTexts(), 0u);
}

// `first` belongs to one filespace and goes with it, while `second` counts for all filespaces and
// stays until the node is deleted. Hiding the filespace only takes its rule out of the list. The
// pieces of the long pattern must go with the rule.
TEST_F(AccessTest, RulesGoWithTheirFilespaceAndTheirNode)
{
    AccessRule first = rule(std::string(1500, 'x')), second = rule("/y");
    first.fs = fs;
    EXPECT_EQ(define(first), imOk);
    EXPECT_EQ(define(second), imOk);
    std::vector<AccessRule> rules;
    imHideFs(node, fs);
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imGetAuthRules(txn, {node}, rules); }), imOk);
    EXPECT_EQ(rules.size(), 1u);
    imShowFs(node, fs);
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imRemoveFs(txn, node, fs); }), imOk);
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imDeleteNodeId(txn, node); }), imOk);
    EXPECT_EQ(countLongTexts(), 0u);
}

// ---- Long texts and keys -------------------------------------------------------------------------------------------

TEST_F(AccessTest, LongTextsComeBackWhateverTheirLength)
{
    const ImTextOwner owner{node, fs, ImLongText::restoreHigh};
    std::set<std::string> references;
    // The sizes lie around the piece length of 512: 512 bytes fit into one piece, 513 need two,
    // and 5000 need ten. The empty text takes a row too.
    for (const std::size_t size : {0, 1, 512, 513, 5000}) {
        const std::string text(size, '\xFE');
        std::string reference, found;
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return imInsertLongObject(txn, owner, text, reference); }), imOk);
        EXPECT_TRUE(references.insert(reference).second && imIsLongObject(reference));
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return imFindMatchingLongObject(txn, owner, text, found); }), imOk);
        EXPECT_EQ(found, reference);
        // `found` goes in as a reference and comes back as the text, in the same string.
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return imFetchLongObject(txn, owner, found); }), imOk);
        EXPECT_EQ(found, text);
    }
    EXPECT_EQ(countLongTexts(), 1u + 1 + 1 + 2 + 10);
    // Works on a copy, because the functions replace the string that they get.
    const auto answer = [&](auto work, const std::string& text) {
        std::string result = text;
        return done([&](TmTxnDesc* txn) { return work(txn, owner, result); });
    };
    EXPECT_EQ(answer(deleteLongObject, *references.begin()), imOk);
    // The reference is well formed but its pieces are gone, which is an error and not an ordinary
    // text.
    EXPECT_EQ(answer(imFetchLongObject, *references.begin()), imInternal);
    // None of these is a complete reference. Fetching leaves them as ordinary texts and succeeds,
    // but deleting has nothing to delete and fails.
    for (const char* const text :
         {"", "$", "$$KVS_LONGOBJ$$", "$$KVS_LONGOBJ$$:", "$$KVS_LONGOBJ$$:1", "$$KVS_LONGOBJ$$:.1"}) {
        EXPECT_EQ(answer(imFetchLongObject, text), imOk) << text;
        EXPECT_EQ(answer(deleteLongObject, text), imInternal) << text;
    }
}

TEST_F(AccessTest, AClientsKeyOpensOnlyForItsNode)
{
    // The length is given because the key contains a zero byte, at which a plain literal would
    // end.
    const std::string key("0123456789abcdef\0\xFF", 18);
    std::string wrapped, opened;
    EXPECT_EQ(imWrapEncryptionKey(node, key, wrapped), 0);
    EXPECT_EQ(wrapped.find("0123"), std::string::npos);
    EXPECT_EQ(imUnwrapEncryptionKey(node, wrapped, opened), 0);
    EXPECT_EQ(opened, key);
    // With another node's number the unwrapping may fail or may yield a different key; both are
    // accepted.
    EXPECT_TRUE(imUnwrapEncryptionKey(node + 1, wrapped, opened) || opened != key);
    EXPECT_EQ(imUnwrapEncryptionKey(node, "\x07" + key, opened), -1);
    EXPECT_EQ(imUnwrapEncryptionKey(node, "", opened), -1);
}

// ---- Imports and dates ---------------------------------------------------------------------------------------------

TEST_F(AccessTest, ImportedFilespacesHaveIdsWithoutReservedBytes)
{
    // A byte of 0x00, 0x2A or 0x3F is raised by one, but leading zero bytes stay. So 0x2A00
    // becomes 0x2B01, and 42 becomes 43 without a change to its upper bytes.
    EXPECT_EQ(imSkipReservedFsIdBytes(42), 43u);
    EXPECT_EQ(imSkipReservedFsIdBytes(256), 257u);
    EXPECT_EQ(imSkipReservedFsIdBytes(0x3F3F3F3F), 0x40404040u);
    EXPECT_EQ(imSkipReservedFsIdBytes(0x01020304), 0x01020304u);
    EXPECT_EQ(imSkipReservedFsIdBytes(0x2A00), 0x2B01u);

    Filespace imported{node};
    imported.name = "/volumes" + std::string(unicodeTag);
    EXPECT_EQ(done([&](TmTxnDesc* txn) {
                  if (const ImRc rc = imAssignImportFsId(txn, node, imported.id)) return rc;
                  return imImportFs(txn, imported);
              }),
              imOk);
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imImportFs(txn, imported); }), imExists);
    EXPECT_EQ(read(imported.id).renamePrompt, 0);
    EXPECT_EQ(find(imported.name), imported.id);

    const std::string longName(2000, 'x');
    const std::uint64_t old = store(BackupObject{node, fs, ImState::inactive, ImObject::file, longName, "/a"});
    std::uint64_t id = 0;
    TmTxn txn(HERE);
    // `like` is active while the stored object is inactive: the state does not keep an import from
    // finding it.
    const BackupObject like{node, fs, ImState::active, ImObject::file, longName, "/a"};
    EXPECT_EQ(imFindImportBackup(txn, like, static_cast<std::uint32_t>(old), id), imOk);
    EXPECT_EQ(id, old);
    EXPECT_EQ(imFindImportBackup(txn, like, 77, id), imNotFound);
}

TEST_F(AccessTest, ASpanOfTimeIsFoundAmongTheObjects)
{
    const auto at = [](int day) { return Date{120, 5, static_cast<std::uint8_t>(day)}; };
    std::vector<std::uint64_t> ids;
    // The position in this list is the index into `ids`, and the dates do not rise with the ids.
    // Odd days become archives and even days backups, so a span has to be found across both
    // tables.
    for (const int day : {1, 4, 5, 6, 7, 2, 2, 2, 2, 2, 9, 3, 3}) { // the older ones between the others are imported
        ArchiveObject archive{node, fs, ImObject::file, "/dir", std::to_string(ids.size())};
        BackupObject backup{node, fs, ImState::active, ImObject::file, "/dir", archive.low};
        archive.inserted = backup.inserted = at(day);
        ids.push_back(day % 2 ? store(archive) : store(backup));
    }
    const auto range = [&](const Date& begin, const Date& end) {
        ImObjectSpan span;
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return imSetObjectRange(txn, begin, end, span); }), imOk);
        return std::pair(span.first.id, span.last.id);
    };
    EXPECT_EQ(range(at(5), at(7)), std::pair(ids[2], ids[4]));
    EXPECT_EQ(range(addSeconds(at(5), 1), addSeconds(at(7), -1)), std::pair(ids[3], ids[3]));
    // Five objects share this date, and the span must reach from the first to the last of them.
    EXPECT_EQ(range(at(2), at(2)), std::pair(ids[5], ids[9]));
    // If the range has no object, the next object is found, or else the last one.
    EXPECT_EQ(range(addSeconds(at(5), 1), addSeconds(at(6), -1)), std::pair(ids[3], ids[3]));
    EXPECT_EQ(range({100, 1, 1}, {100, 1, 2}), std::pair(ids[0], ids[0]));
    EXPECT_EQ(range(at(10), at(20)), std::pair(ids[12], ids[12]));
    // The last object in the span is that of day 9 at index 10. The two after it have day 3 and
    // lie outside.
    EXPECT_EQ(range(at(5), at(20)), std::pair(ids[2], ids[10]));
    restart();
    ObjectRange stored;
    EXPECT_EQ(imGetObjectRange(nullptr, stored), imOk);
    // `imSetObjectRange` also stores the last span that it found, and this outlives a restart. The
    // upper bound is exclusive, hence the added one.
    EXPECT_EQ(stored.low, ids[2]);
    EXPECT_EQ(stored.high, ids[10] + 1);
}
