// Queries of backups.
#include <random>

#include "db/buf.h"
#include "inventory/imbackupquery.h"
#include "inventory/imbackupscan.h"
#include "inventory/imgroupquery.h"
#include "inventory/inventoryfixture.h"
#include "kernel/pattern.h"
#include "kernel/unicode.h"
#include "policy/policy.h"
#include "support/objects.h"

// Turns small numbers into dates that keep their order, so at(5) is three hours after at(2). The
// tests can then draw dates at random and still reason about them as numbers.
static Date at(std::uint64_t hour) { return addSeconds(Date{120, 1, 1}, static_cast<std::int64_t>(hour) * 3600); }

// Keeps every object that keep() stores in a plain list as well, so that a test can work out the
// right answer by looping over `stored` and compare it with that of the query.
class BackupQueryTest : public Inventory
{
protected:
    BackupObject file(const std::string& high, const std::string& low, ImObject type = ImObject::file) const
    {
        return {node, fs, ImState::active, type, high, low, 1};
    }
    // The id is written into the copy in the list, not into the caller's object. A further call
    // may move the list, so references into it must not be held across calls.
    std::uint64_t keep(const BackupObject& object)
    {
        stored.push_back(object);
        return stored.back().id = store(object);
    }
    // Each version replaces the one before it, or comes an hour after the file was deleted.
    void keepHistory(BackupObject name)
    {
        std::uint64_t hour = random() % 4;
        // Makes one to four versions, from the oldest to the newest. Only the last can be active,
        // and in half of the cases it is inactive too, as for a deleted file.
        for (auto versions = random() % 4 + 1; versions; versions--) {
            name.inserted = at(hour);
            name.state = versions == 1 && random() % 2 ? ImState::active : ImState::inactive;
            name.owner = random() % 3 ? "JOE" : "JIM";
            // The hour moves on before it becomes the date. A version inserted at 2 that lives 3
            // hours ends at 5, and the next one is inserted at 5 or 6.
            if (name.state == ImState::inactive) name.deactivated = at(hour += random() % 3 + 1);
            // The same object is reused for all versions, so the date of the version before would
            // otherwise stay in the active one.
            if (name.state == ImState::active) name.deactivated.reset();
            keep(name);
            hour += random() % 2;
        }
    }
    std::string anyOf(std::initializer_list<const char*> texts) { return texts.begin()[random() % texts.size()]; }
    std::string anyHigh()
    {
        const std::string high = anyOf({"/", "/a", "/a/", "/a/b", "/b", "$$", "/a/long"});
        // The text "/a/long" has 7 characters, so with the filling the length is 1022 to 1025, or
        // 1024 more than that. Names thus fall on both sides of 1024 and of 2048.
        return high.ends_with("long") ? high + std::string(1015 + random() % 4 + random() % 2 * 1024, 'x') : high;
    }
    // Derives a pattern from a text that exists, so that queries often find something. From "/a/b"
    // may come "/a*" or the whole text, while an empty pattern, returned in one case of three,
    // sets no condition at all.
    ImPattern anyPattern(const std::string& text)
    {
        std::string pattern = text.substr(0, random() % (text.size() + 1));
        if (pattern != text) pattern += anyOf({"*", "?", "*?"});
        if (random() % 3 == 0) return {};
        return encodePattern(random() % 3 ? pattern : text);
    }
    void keepManyHistories()
    {
        std::set<std::string> names;
        for (int i = 0; i < 70; i++) {
            // Few different parts are combined, so that many names share a beginning and some
            // differ only in where they are split: "/a" with "/b" and "/a/b" with an empty low
            // part read the same when joined.
            BackupObject name = file(anyHigh(), anyOf({"/a", "/b", "", "/ab"}), ImObject(random() % 2 + 1));
            if (random() % 8 == 0)
                name.type = anyOf({"", "i"}).empty() ? ImObject::groupBase : ImObject::tableOfContents;
            name.managementClass = static_cast<std::uint32_t>(random() % 2 + 7);
            // A name and type drawn a second time is skipped. Two histories of one name would
            // overlap and could leave it with two active versions.
            if (names.insert(name.high + ":" + name.low + std::to_string(int(name.type))).second) keepHistory(name);
        }
    }

    // Returns the ids in the order of the query, which callers rely on when they check the order.
    // The loop ends at the first answer that is not 0, and that must be the expected one.
    static std::vector<std::uint64_t> read(ImBackupQuery& query, ImRc answer = imEnd)
    {
        std::vector<std::uint64_t> found;
        ImRc rc;
        while (!(rc = query.next())) found.push_back(query.row().id);
        EXPECT_EQ(rc, answer);
        return found;
    }
    // Reads with pauses in which others can lock the filespace, unless a point in time is wanted.
    std::vector<std::uint64_t> readWithPauses(const ImBackupsWanted& wanted)
    {
        // A query for a point in time must keep its lock during a pause, so the other transaction
        // is refused. Any other query gives way and lets it in.
        const ImRc answer = wanted.pointInTime.isNone() ? imOk : imLockConflict;
        std::vector<std::uint64_t> found;
        TmTxn txn(HERE);
        ImBackupQuery query(txn, {node}, wanted);
        ImRc rc;
        while (!(rc = query.next())) {
            found.push_back(query.row().id);
            if (random() % 3) continue;
            query.pause();
            // The other transaction leaves its scope before the next call of next(), since its
            // exclusive lock would be in the way of the query.
            TmTxn other(HERE);
            EXPECT_EQ(imLockFs(other, node, fs, LockMode::exclusive, false), answer);
        }
        EXPECT_EQ(rc, imEnd);
        // At the end the lock is given up in either case, so that even after a query for a point
        // in time another can have the filespace.
        EXPECT_TRUE(query.pause());
        TmTxn other(HERE);
        EXPECT_EQ(imLockFs(other, node, fs, LockMode::exclusive, false), imOk);
        // The pauses are tested for what is found, not for its order, and the caller compares with
        // a sorted list.
        std::sort(found.begin(), found.end());
        return found;
    }
    std::vector<std::uint64_t> ask(const ImBackupsWanted& wanted, ImReader reader = {})
    {
        // A reader without a node stands for the node of the fixture, so most tests need not name
        // one.
        if (!reader.node) reader.node = node;
        TmTxn txn(HERE);
        ImBackupQuery query(txn, reader, wanted);
        return read(query);
    }
    ImBackupsWanted here(ImBackupsWanted wanted = {}) const
    {
        wanted.node = node;
        wanted.fs = fs;
        return wanted;
    }

    const std::uint32_t fs = add("/home");
    std::vector<BackupObject> stored;
    // Members are initialised in the order of their declaration, so the seed has to stand before
    // the generator that uses it.
    const std::uint32_t seed = std::random_device()();
    std::mt19937 random{seed};
};

// ---- Against a plain list ------------------------------------------------------------------------------------------

static bool fits(const BackupObject& row, const ImBackupsWanted& wanted)
{
    const auto matches = [](const std::string& text, const ImPattern& pattern) {
        return !pattern || matchPattern(text, *pattern);
    };
    return matches(row.high, wanted.high) && matches(row.low, wanted.low) && matches(row.owner, wanted.owner) &&
           (!wanted.state || row.state == *wanted.state) && imIsOfTypes(row.type, wanted.types) &&
           (!wanted.managementClass || row.managementClass == wanted.managementClass) &&
           row.inserted >= wanted.insertedFrom && (wanted.insertedTo.isNone() || row.inserted <= wanted.insertedTo);
}

// Both ends count. If a version is deactivated at 5 and the next is inserted at 5, both existed at
// 5, and the caller has to drop the older one with isNewerVersion().
static bool existed(const BackupObject& row, const Date& then)
{
    return row.inserted <= then && (!row.deactivated || *row.deactivated >= then);
}

// The id decides and not the date, because two versions can have been inserted at the same hour.
// It relies on ids that grow with each object stored.
static bool isNewerVersion(const BackupObject& a, const BackupObject& b)
{
    return a.type == b.type && a.high == b.high && a.low == b.low && a.id > b.id;
}

TEST_F(BackupQueryTest, GoesOnAfterAPauseWithWhatIsThereThen)
{
    const std::uint64_t first = keep(file("/", "/a")), next = keep(file("/", "/b"));
    keep(file("/", "/c"));
    TmTxn txn(HERE);
    ImBackupQuery query(txn, {node}, here());
    EXPECT_EQ(query.next(), imOk);
    EXPECT_EQ(query.row().id, first);
    // The pause lets keep() work in the same filespace. The new version of "/a" comes after the
    // query has passed that name, so the query goes on with "/b" and does not return "/a" twice.
    query.pause();
    keep(file("/", "/a"));
    EXPECT_EQ(query.next(), imOk);
    EXPECT_EQ(query.row().id, next) << "one active version stands for its name";
    query.pause();
    EXPECT_EQ(done([this](TmTxnDesc* other) { return imRemoveFs(other, node, fs); }), imOk);
    // The filespace is gone, but the query must not answer with imEnd, which would tell the caller
    // that it has seen everything.
    EXPECT_EQ(query.next(), imLockConflict) << "a part is not the whole";
}

// Asks 300 random queries and compares each with a loop over the list: first what is found, also
// with pauses, then the order, and last whether a query can go on from the middle.
TEST_F(BackupQueryTest, FindsWhatAPlainListSays)
{
    SCOPED_TRACE(seed);
    keepManyHistories();
    for (int attempt = 0; attempt < 300; attempt++) {
        const BackupObject& like = stored[random() % stored.size()];
        ImBackupsWanted wanted = here();
        // The first value stands twice in the list and so comes up in a third of the queries.
        wanted.types = ImBackupTypes(std::array{0, 0, 1, 2, 97, 99}[random() % 6]);
        wanted.high = anyPattern(like.high);
        wanted.low = anyPattern(like.low);
        if (random() % 2) wanted.state = like.state;
        if (random() % 4 == 0) wanted.owner = "JOE";
        if (random() % 4 == 0) wanted.managementClass = 7;
        if (random() % 4 == 0) wanted.insertedFrom = at(random() % 8);
        if (random() % 4 == 0) wanted.insertedTo = random() % 2 ? at(random() % 12) : foreverDate;
        const bool hasTime = random() % 2;
        if (hasTime) wanted.pointInTime = at(random() % 14);
        // When a query for all types reads them one by one, it leaves out tables of contents.
        const bool isInPasses = hasTime || (wanted.high && patternPrefixLen(*wanted.high) >= 0);

        std::vector<BackupObject> expected;
        for (const BackupObject& row : stored) {
            if (!fits(row, wanted) || (isInPasses && row.type == ImObject::tableOfContents)) continue;
            // A newer version replaces an older one whatever its state, so the condition on the
            // state is taken out before the two are compared. If inactive versions are wanted and
            // the newest at that time is active, the older one must not take its place.
            ImBackupsWanted ofAnyState = wanted;
            ofAnyState.state.reset();
            const auto replaces = [&](const BackupObject& other) {
                return isNewerVersion(other, row) && existed(other, wanted.pointInTime) && fits(other, ofAnyState);
            };
            // For a point in time, a row counts only if it existed then and no newer version that
            // also fits existed as well.
            if (hasTime && (!existed(row, wanted.pointInTime) || std::any_of(stored.begin(), stored.end(), replaces)))
                continue;
            expected.push_back(row);
        }
        const std::vector<std::uint64_t> found = ask(wanted);
        std::vector<std::uint64_t> ids = found;
        // The sorted copy serves to compare the sets, while `found` keeps the order for the checks
        // below.
        std::sort(ids.begin(), ids.end());
        std::vector<std::uint64_t> expectedIds;
        for (const BackupObject& row : expected) expectedIds.push_back(row.id);
        std::sort(expectedIds.begin(), expectedIds.end());
        ASSERT_EQ(ids, expectedIds) << attempt;
        ASSERT_EQ(readWithPauses(wanted), expectedIds) << attempt;

        const auto find = [&](std::uint64_t id) {
            // The search always succeeds, because the ids found have just been shown to be those
            // expected.
            return *std::find_if(expected.begin(), expected.end(),
                                 [id](const BackupObject& row) { return row.id == id; });
        };
        for (std::size_t i = 1; i < found.size(); i++) {
            const BackupObject before = find(found[i - 1]), after = find(found[i]);
            if (before.state == after.state && before.type == after.type) {
                // Within one state and type the names must be in strict order. A query for a point
                // in time reads them the other way round, so the comparison gives 1 rather than
                // -1.
                ASSERT_EQ(imCompareBkNameKeys(before, after), hasTime ? 1 : -1) << attempt;
            } else {
                // Where the state changes, its order is reversed for a point in time as well.
                // Where only the type changes, any order is accepted.
                ASSERT_TRUE(before.state == after.state || (before.state < after.state) != hasTime);
            }
        }

        // A query can go on from any row of its result.
        if (found.empty()) continue;
        const std::size_t place = random() % found.size();
        const BackupObject last = find(found[place]);
        TmTxn txn(HERE);
        ImBackupQuery rest(txn, {node}, wanted);
        // The place is given by state, type and name, without an id. The new query may therefore
        // start with versions of that name which came before the chosen row.
        rest.goOnAt({last.state, last.type, last.high, last.low});
        const std::vector<std::uint64_t> again = read(rest);
        ASSERT_GE(again.size(), found.size() - place);
        ASSERT_LE(again.size(), found.size() - place + 4) << "other versions of the name";
        // Compared from the end, since extra rows can only be at the start. With 10 rows and place
        // 7, the last 3 must agree, and the new query may return 3 to 7 rows.
        ASSERT_TRUE(std::equal(again.rbegin(), again.rbegin() + std::ptrdiff_t(found.size() - place), found.rbegin()));
    }
}

TEST_F(BackupQueryTest, TellsWhatHasChangedBetweenTwoDates)
{
    SCOPED_TRACE(seed);
    keepManyHistories();
    const auto isCurrent = [](const BackupObject& row, const Date& then) {
        // Unlike existed(), this leaves out a version that is deactivated at the very moment. If
        // one version ends at 5 and the next begins at 5, only the next is current, so a name has
        // one version at most.
        return row.inserted <= then && (!row.deactivated || *row.deactivated > then);
    };
    for (int attempt = 0; attempt < 60; attempt++) {
        ImChangesWanted wanted{node, fs};
        wanted.types = random() % 2 ? ImBackupTypes::files : ImBackupTypes(2);
        const auto hour = random() % 10;
        wanted.from = at(hour);
        // The second date is one to six hours after the first, never the same.
        wanted.to = at(hour + random() % 6 + 1);
        wanted.removed = random() % 4;
        wanted.stored = random() % 4;
        std::multiset<std::string> expected, found;
        std::set<std::string> before, after;
        for (const BackupObject& row : stored) {
            if (!imIsOfTypes(row.type, wanted.types)) continue;
            const std::string name = std::to_string(int(row.type)) + row.high + ":" + row.low;
            if (isCurrent(row, wanted.from)) before.insert(name);
            if (!isCurrent(row, wanted.to)) continue;
            after.insert(name);
            // Only a version that is current at the second date counts as stored. Between 2 and 5,
            // one that was inserted at 3 and replaced at 4 is not reported, but its successor is.
            if (wanted.stored && row.inserted >= wanted.from) expected.insert(name + std::to_string(row.id));
        }
        for (const std::string& name : before)
            if (wanted.removed && !after.count(name)) expected.insert(name + "0");

        TmTxn txn(HERE);
        ImBackupScan scan(txn, {node}, wanted);
        ImRc rc;
        while (!(rc = scan.next()))
            found.insert(std::to_string(int(scan.row().type)) + scan.row().high + ":" + scan.row().low +
                         std::to_string(scan.row().id));
        EXPECT_EQ(rc, imEnd);
        EXPECT_TRUE(scan.pause());
        // Multisets are compared, so a change that is reported twice is noticed too.
        ASSERT_EQ(found, expected) << attempt;
    }
}

// ---- Cost ----------------------------------------------------------------------------------------------------------

TEST_F(BackupQueryTest, AFolderIsListedAsFastAmongManyAsAlone)
{
    for (int i = 0; i < 20; i++) keep(file("/dir/", "file" + std::to_string(i)));
    // Measures a query by the number of buffer requests it makes, which, unlike time, does not
    // depend on the machine.
    const auto cost = [this] {
        const std::uint64_t before = bufGetStats().requests;
        EXPECT_EQ(ask(here({.high = "/dir/", .low = encodePattern("*"), .owner = encodePattern("*")})).size(), 20u);
        return bufGetStats().requests - before;
    };
    const std::uint64_t alone = cost();
    EXPECT_EQ(done([this](TmTxnDesc* txn) {
                  for (std::uint64_t id = 1'000'000; id < 1'010'000; id++) {
                      // The names sort on both sides of "/dir/", half in "/dia/" and half in
                      // "/dis/". A query that read beyond its folder in either direction would
                      // meet thousands of these rows.
                      BackupObject other =
                          file(id % 2 ? "/dia/" : "/dis/", std::to_string(id), ImObject(id % 3 ? 2 : 1));
                      other.id = id;
                      other.state = ImState(id % 5 ? 1 : 2);
                      if (backupObjects.insert(txn, other)) return imInternal;
                  }
                  return imOk;
              }),
              imOk);
    // The allowance is a fixed number, so the cost may not grow with the ten thousand rows around
    // the folder.
    EXPECT_LE(cost(), alone + 40) << alone; // the tree is higher now
}

// ---- Rights of readers ---------------------------------------------------------------------------------------------

TEST_F(BackupQueryTest, UsersAndOtherNodesSeeOnlyWhatTheyMay)
{
    EXPECT_EQ(commit([](TmTxnDesc* txn) { return admRegisterNode(txn, {"BOB", "secret"}); }), admOk);
    // Three kinds of reader: a user of the node that owns the backups, a user of another node, and
    // that other node as a whole.
    const ImReader joe{node, "JOE"}, bob{*admGetNodeId("BOB"), "ANY"}, bobsNode{bob.node};
    BackupObject ofJoe = file("/joe", "/a"), ofJim = file("/jim", "/a"), folder = file("/", "jim", ImObject::directory);
    ofJoe.owner = "JOE";
    ofJim.owner = folder.owner = "JIM";
    for (BackupObject* const each : {&ofJoe, &ofJim, &folder}) each->id = keep(*each);
    // Asks for the three objects in two ways, by retrieving each and by a query, and checks that
    // both give the same rights. The ids in the array below must stand in the same order as the
    // objects in the loop.
    const auto see = [&](const ImReader& reader) {
        TmTxn txn(HERE);
        std::vector<ImRc> answers; // must agree with the query
        for (const BackupObject& each : {folder, ofJim, ofJoe}) answers.push_back(imRtrv(txn, reader, each.id));
        const auto found = ask(here(), reader);
        std::size_t allowed = 0;
        for (std::size_t i = 0; i < answers.size(); i++) {
            const std::uint64_t id = std::array{folder.id, ofJim.id, ofJoe.id}[i];
            EXPECT_EQ(answers[i], std::count(found.begin(), found.end(), id) ? imOk : imNotAuthorized);
            allowed += answers[i] == imOk;
        }
        // The query must not return anything besides the objects that can be retrieved.
        EXPECT_EQ(found.size(), allowed);
        return found;
    };
    using Ids = std::vector<std::uint64_t>;
    const auto scan = [&](const ImReader& reader) {
        TmTxn txn(HERE);
        ImBackupScan changes(txn, reader, {node, fs, ImBackupTypes::files, at(0), at(1)});
        return changes.next();
    };
    EXPECT_EQ(see({node}).size(), 3u);
    // JOE sees the directory although it belongs to JIM, but not JIM's file.
    EXPECT_EQ(see(joe), (Ids{folder.id, ofJoe.id}));
    EXPECT_EQ(see(bob), Ids{});
    EXPECT_EQ(scan({node}), imEnd);
    // The scan for changes is all or nothing: JOE may see some of the objects, and still the scan
    // is refused rather than cut down to them.
    EXPECT_EQ(scan(joe), imNotAuthorized);

    AccessRule rule{node, ""};
    rule.copy = ImCopy::backup;
    rule.low = rule.accessOwner = encodePattern("*");
    rule.accessNode = "BOB";
    // Adds a rule to those that are already there, so the rights of BOB grow with each call.
    const auto allow = [&](const std::string& owner, const std::string& high) {
        rule.owner = owner;
        rule.high = encodePattern(high);
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return imAddAuthRule(txn, rule); }), imOk);
    };
    allow("JIM", "/j*");
    // The pattern "/j*" fits "/jim" but not "/", so the file is visible and the directory is not.
    EXPECT_EQ(see(bob), Ids{ofJim.id});
    allow("JIM", "*");
    EXPECT_EQ(see(bob), (Ids{folder.id, ofJim.id}));
    EXPECT_EQ(scan(bobsNode), imNotAuthorized) << "JIM's alone";
    allow("", "*");
    EXPECT_EQ(see(bob).size(), 3u);
    // An empty owner in the rule covers the files of all owners. Only then does BOB's node have a
    // right to the whole filespace, which the scan asks for.
    EXPECT_EQ(scan(bobsNode), imEnd);

    ofJoe.deactivated = noDate; // as when the client deletes this backup
    ofJoe.state = ImState::inactive;
    const std::uint64_t deleted = keep(ofJoe);
    // The deleted backup is a fourth row in the table, but it must neither be listed nor be found
    // by its id.
    EXPECT_EQ(see({node}).size(), 3u);
    TmTxn txn(HERE);
    EXPECT_EQ(imRtrv(txn, {node}, deleted), imNotFound);
    EXPECT_EQ(imRtrv(txn, {node}, 999), imNotFound);
}

TEST_F(BackupQueryTest, NothingIsFoundInAFilespaceThatIsBeingDeleted)
{
    keep(file("/dir", "/a"));
    // Hiding leaves the rows in place. The query ends normally without a result, and after
    // imShowFs() the same file is found again.
    imHideFs(node, fs);
    EXPECT_TRUE(ask(here()).empty());
    imShowFs(node, fs);
    EXPECT_EQ(ask(here()).size(), 1u);
}

// ---- Directories on the way ----------------------------------------------------------------------------------------

TEST_F(BackupQueryTest, ARestoreGetsTheDirectoriesAboveItsFiles)
{
    // The second round adds the tag to every name while the rows of the first are still there, so
    // names with and without the tag must not be mixed up.
    for (const std::string& tag : {std::string(), std::string(unicodeTag)}) {
        std::vector<std::uint64_t> way;
        // A path can be split in two ways, with the delimiter at the end of the high part or at
        // the start of the low part, and both must be recognised. "/ab" is in the list because it
        // begins like "/a" but is not above "/a/b/".
        for (const auto& [high, low, isOnWay] : {std::tuple("/", "a", true),
                                                 {"/a/", "b", true},
                                                 {"/a/", "c", false},
                                                 {"/", "ab", false},
                                                 {"", "/a", true},
                                                 {"/a", "/b", true},
                                                 {"/a/b/", "d", true},
                                                 {"/a/b/x/", "d", true},
                                                 {"/a/b", "/d", true},
                                                 {"/b/", "b", false}}) {
            const std::uint64_t id = keep(file(high + tag, low + tag, ImObject::directory));
            if (isOnWay) way.push_back(id);
        }
        const std::uint64_t wanted = keep(file("/a/b/x/" + tag, "f" + tag));
        // This file has the right low part but lies outside "/a/b/", so it must not be found.
        keep(file("/a/" + tag, "f" + tag));
        way.push_back(wanted);
        // The delimiter is what asks for the directories. The low part "f" restricts the files
        // alone, for none of the directories has that name.
        auto found = ask(here({.high = encodePattern("/a/b/*") + tag, .low = "f" + tag, .pathDelimiter = '/'}));
        std::sort(found.begin(), found.end());
        EXPECT_EQ(found, way);
    }
}

// ---- Expiration ----------------------------------------------------------------------------------------------------

TEST_F(BackupQueryTest, PolicyTellsWhenAVersionExpires)
{
    const PolicyPointer policy = pmOpenDomain(node);
    ASSERT_TRUE(policy);
    const BackupDays days = *policy->backupDays(pmDefaultClass);
    // If both periods were equal, the checks below could not tell which of them was used.
    ASSERT_NE(days.extra, days.only);
    const std::string longHigh(2000, 'x');
    for (const std::string& high : {std::string("/dir"), longHigh}) {
        BackupObject old = file(high, "/a");
        old.state = ImState::inactive;
        old.deactivated = at(5);
        // For such a class the periods of the default class must apply, and those are the ones
        // read above.
        old.managementClass = 999; // a class that does not exist
        old.id = keep(old);
        const auto expires = [&] {
            Date date;
            TmTxn txn(HERE);
            EXPECT_EQ(imGetBackupExpiration(txn, old, date), imOk);
            return date;
        };
        EXPECT_EQ(expires(), addDays(at(5), days.only)); // the only version of a deleted file
        const BackupObject newest = file(high, "/a");
        keep(newest);
        // With an active version in place, the old one is no longer the last of its file, so the
        // other period counts from the same date.
        EXPECT_EQ(expires(), addDays(at(5), days.extra));
        // Only the copy in hand is changed. The answer follows the state of the object passed in,
        // and an active version has no date of expiration.
        old.state = ImState::active;
        EXPECT_EQ(expires(), noDate);
    }
}

// ---- Groups --------------------------------------------------------------------------------------------------------

class BackupGroupTest : public BackupQueryTest
{
protected:
    // Writes the membership twice, once to be found by the leader and once by the member. The
    // group map in the backup's own row is not touched, so a test that needs it must set it before
    // keep().
    void join(std::uint64_t leader, ImGroup type, std::uint64_t member, ImObject memberType = ImObject::file) const
    {
        EXPECT_EQ(done([&](TmTxnDesc* txn) {
                      const bool failed = groupMembers.insert(txn, {node, fs, leader, type, member, memberType}) ||
                                          groupLeaders.insert(txn, {node, fs, member, type, leader});
                      return failed ? imInternal : imOk;
                  }),
                  imOk);
    }
    std::vector<std::uint64_t> members(ImMembersWanted wanted) const
    {
        wanted.node = node;
        TmTxn txn(HERE);
        ImGroupMemberQuery query(txn, {node}, wanted);
        std::vector<std::uint64_t> found;
        ImRc rc;
        while (!(rc = query.next())) found.push_back(query.row().id);
        EXPECT_EQ(rc, imEnd);
        return found;
    }
    using Ids = std::vector<std::uint64_t>;
};

TEST_F(BackupGroupTest, MembersAreFoundByTheirLeaders)
{
    const std::uint64_t first = keep(file("/g", "1", ImObject::groupBase)),
                        second = keep(file("/g", "2", ImObject::groupBase));
    const std::uint64_t a = keep(file("/a", "a")), b = keep(file("/b" + std::string(2000, 'x'), "b")),
                        folder = keep(file("/", "a", ImObject::directory));
    for (const std::uint64_t member : {a, b, folder}) join(first, ImGroup::peer, member);
    join(second, ImGroup::peer, a);
    // No object has this id, and the query must pass over the member without an error.
    join(first, ImGroup::peer, 999'999);
    EXPECT_EQ(members({.leader = first}), (Ids{a, b, folder}));
    EXPECT_EQ(members({.fs = fs, .leader = first, .types = ImBackupTypes::files, .high = encodePattern("/b*")}),
              Ids{b});
    EXPECT_EQ(members({.fs = fs + 1, .leader = first}), Ids{});
    EXPECT_EQ(members({.leader = a}), Ids{});
    // Without a leader the query lists the leaders themselves.
    EXPECT_EQ(members({}), (Ids{first, second}));
    EXPECT_EQ(members({.fs = fs, .state = ImState::inactive}), Ids{});
    // Node and filespace share one number, with the node in the upper 32 bits: node 3 and
    // filespace 5 give 3 * 4294967296 + 5 = 12884901893.
    const std::uint64_t place = std::uint64_t{node} << 32 | fs;
    EXPECT_EQ(done([&](TmTxnDesc* txn) { // the first group is being deleted
                  return groupMembers.insert(txn, {0, 0, place, ImGroup{}, first}) ? imInternal : imOk;
              }),
              imOk);
    EXPECT_EQ(members({}), Ids{second});
    // The members' rows are still there, but a group marked for deletion must look empty.
    EXPECT_EQ(members({.leader = first}), Ids{});
}

TEST_F(BackupGroupTest, ABackupTellsItsGroups)
{
    BackupObject base = file("/a", "image", ImObject::imageBase), delta = base;
    base.info = "of the base";
    base.groupMap = imDeltaLeader | imAttributeLeader;
    base.id = keep(base);
    delta.type = ImObject::imageDelta;
    // The map says that the backup belongs to two groups, and the rows written by join() below
    // have to agree with it.
    delta.groupMap = imDeltaMember | imPeerMember;
    delta.groupId = base.id;
    delta.id = keep(delta);
    const std::uint64_t contents = keep(file("/a", "toc", ImObject::tableOfContents));
    join(base.id, ImGroup::delta, delta.id);
    join(base.id, ImGroup::attribute, contents, ImObject::tableOfContents);
    // The leader 777 is no stored object, yet the membership must be reported.
    join(777, ImGroup::peer, delta.id);
    const auto groupsOf = [](const BackupObject& object) {
        ImBackupGroups groups;
        TmTxn txn(HERE);
        EXPECT_EQ(imGetBackupGroups(txn, object, groups), imOk);
        return groups;
    };
    const ImBackupGroups ofDelta = groupsOf(delta), ofBase = groupsOf(base);
    // The table of contents belongs to the base. The delta has none itself and only tells that its
    // base has one.
    EXPECT_TRUE(ofDelta.isDelta && !ofDelta.isLeader && !ofDelta.hasContents && ofDelta.baseHasContents);
    EXPECT_EQ(ofDelta.type, ImGroup::delta);
    EXPECT_EQ(ofDelta.base, base.id);
    EXPECT_EQ(ofDelta.baseInfo, base.info);
    ASSERT_EQ(ofDelta.all.size(), 2u);
    // The peer group comes first although it was joined last, so the order is not that of the
    // calls.
    EXPECT_EQ(ofDelta.all[0].leader, 777u);
    EXPECT_TRUE(!ofBase.isDelta && ofBase.isLeader && ofBase.hasContents && !ofBase.base);
    // For the base, the two entries are the groups it leads, one of deltas and one of attributes.
    EXPECT_EQ(ofBase.all.size(), 2u);
    // An object without a group map belongs to no group, so no type is given.
    EXPECT_FALSE(groupsOf(file("/a", "b")).type);
}
