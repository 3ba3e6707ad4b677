// Archives and object sets.
#include <random>

#include "inventory/imaccess.h"
#include "inventory/imarchive.h"
#include "inventory/imarchiveclean.h"
#include "inventory/imarchivequery.h"
#include "inventory/imchange.h"
#include "inventory/imdelete.h"
#include "inventory/imdescription.h"
#include "inventory/imdescriptionquery.h"
#include "inventory/imids.h"
#include "inventory/imimport.h"
#include "inventory/imobjectset.h"
#include "inventory/imretention.h"
#include "inventory/imsorting.h"
#include "inventory/inventoryfixture.h"
#include "kernel/pattern.h"
#include "messages/inventory.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "policy/pmset.h"
#include "process/process.h"
#include "support/server.h"

// Takes archives through storing, renaming, retention, deletion, queries and cleaning up, and
// checks object sets, which are read by the same queries. `insert` stores an archive and returns
// its id, `wanted` builds a filter that is open except for its filespace, and `find` collects what
// a reader may see. The random tests make the same changes to the inventory and to a `Model` in
// memory, and compare the answers of both. Queries by description need a node whose archives are
// sorted by description, so those tests sort or mark the node first. `any` is the pattern that
// leaves a filter open.
static const std::string any(1, anyCharacters);

// The helpers give each insertion and each query its own transaction, so a query sees only what
// earlier steps have finished.
class ArchiveTest : public Inventory
{
protected:
    // An empty owner acts for the whole node and may change the archives of every owner; a given
    // owner is limited to his own.
    ImRequester as(const std::string& owner = {}) const { return {.node = node, .owner = owner, .date = localDate()}; }

    // The request comes from `as()`, so one test can store archives for several owners. The id is
    // assigned before the transaction and is the handle for all later changes.
    std::uint64_t insert(const ImObjectDesc& object, const std::string& owner = "JOE",
                         const std::string& description = "first") const
    {
        ImArchiveInsert archive{object};
        archive.owner = owner;
        archive.description = description;
        archive.info = info;
        archive.managementClass = pmDefaultClass;
        EXPECT_EQ(imAssignObjId(archive.id), imOk);
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return imInsertArchive(txn, as(), archive); }), imOk);
        return archive.id;
    }
    std::uint64_t insert(const std::string& low = "a") const { return insert(file("/dir/", low)); }
    ImObjectDesc file(const std::string& high, const std::string& low) const
    {
        return {node, fs, ImObject::file, high, low, 1};
    }

    // Returns a filter by value, so a test can narrow further fields of its own copy.
    ImArchiveWanted wanted(const std::string& high = any, const std::string& low = any) const
    {
        ImArchiveWanted all{.node = node, .fs = fs, .high = high, .low = low, .owner = any, .description = any};
        return all;
    }
    // Reads until the query gives a code other than zero. Only `imEnd` is a proper end: an error
    // in the middle fails the test instead of passing as a short result.
    static std::vector<ImFoundArchive> find(const ImReader& reader, const ImArchiveWanted& wanted)
    {
        TmTxn txn(HERE);
        ImArchiveQuery query(txn, reader, wanted);
        std::vector<ImFoundArchive> found;
        ImFoundArchive archive;
        ImRc rc;
        while (!(rc = query.next(archive))) found.push_back(archive);
        EXPECT_EQ(rc, imEnd);
        return found;
    }

    const std::uint32_t fs = add("/home");
    const std::string info = std::string(1480, 'i'); // fits into the row only with short names
};

// ---- Changes -------------------------------------------------------------------------------------------------------

TEST_F(ArchiveTest, OnlyItsOwnerChangesAnArchive)
{
    const std::uint64_t id = insert();
    // JO is a beginning of JOE, and JOEY begins with it, so comparing only a part of the name
    // would let one of them in. The first requester has no owner but belongs to another node.
    const ImRequester requesters[] = {
        {.node = node + 1}, {.node = node, .owner = "JO"}, {.node = node, .owner = "JOEY"}};
    for (const ImRequester& other : requesters)
        EXPECT_EQ(done([&](TmTxnDesc* txn) {
                      EXPECT_EQ(imRenameArchive(txn, other, {id, file("/dir/", "b")}), imWrongOwner);
                      EXPECT_EQ(imUpdateArchive(txn, other, {.id = id, .owner = "EVE"}), imWrongOwner);
                      EXPECT_EQ(imUpdateArchiveRetInit(txn, other, id), imWrongOwner);
                      return imDeleteArchive(txn, other, id);
                  }),
                  imWrongOwner);
    // Asks for the whole node, so the owner is no obstacle and the refusal comes from the new
    // name. An archive may get new high and low names, but keeps its type and filespace.
    const auto refuses = [&](const ImObjectDesc& to) {
        return done([&](TmTxnDesc* txn) { return imRenameArchive(txn, as(), {id, to}); });
    };
    ImObjectDesc to = file("/dir/", "b");
    to.type = ImObject::directory;
    EXPECT_EQ(refuses(to), imFixedName);
    to = file("/dir/", "b");
    to.fs++;
    EXPECT_EQ(refuses(to), imFixedName);
    // After all the refused changes the archive must still have its first name and owner.
    EXPECT_EQ(find({node, "JOE"}, wanted("/dir/", "a")).size(), 1u);
}

TEST_F(ArchiveTest, ADeletedArchiveIsGoneForItsClient)
{
    const std::uint64_t id = insert(), held = insert("held");
    const auto remove = [this](std::uint64_t archive) {
        return done([&](TmTxnDesc* txn) { return imDeleteArchive(txn, as("JOE"), archive); });
    };
    // A hold keeps an archive from deletion even by its owner, until it is released.
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imSetArchiveHold(txn, held, true, {}); }), imOk);
    EXPECT_EQ(remove(held), imRetained);
    EXPECT_EQ(remove(id), imOk);
    EXPECT_EQ(remove(id), imOk); // as by a client that got no answer
    EXPECT_EQ(find({node}, wanted()).size(), 1u);
    // Other changes to a deleted archive fail, unlike a repeated deletion, which succeeds.
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imUpdateArchiveRetInit(txn, as(), id); }), imNotFound);
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imUpdateArchive(txn, as(), {.id = id, .owner = "X"}); }), imNotFound);

    TmTxn txn(HERE);
    ImFoundArchive archive;
    EXPECT_EQ(imTestArchiveObject(txn, {node}, id, archive), imNotFound);
    EXPECT_EQ(imTestArchiveObject(txn, {node}, held, archive), imOk);
    ArchiveObject row;
    ExpiringObject entry;
    EXPECT_EQ(imGetArchiveRow(txn, id, row), imOk); // the row stays until the next expiration
    EXPECT_EQ(imGetArchExpObjRow(txn, row, entry), imOk);
    // Deleting leaves the entry among the expiring objects but without a starting date.
    EXPECT_TRUE(entry.since.isNone());
}

TEST_F(ArchiveTest, RetentionBeginsWithTheStoringOrWithAnEvent)
{
    const Date today = localDate();
    // Looks at the first archive found, so the test keeps just one visible at a time; `at` throws
    // if there is none.
    const auto expires = [this] { return find({node}, wanted()).at(0).expires; };
    keepArchives(10, false);
    const std::uint64_t id = insert();
    EXPECT_EQ(daysBetween(expires(), today), 10);
    // The archive is not stored again, yet its expiry changes: the date is worked out from the
    // policy at the time of the query.
    keepArchives(pmKeepForever, false);
    EXPECT_TRUE(expires().isForever());
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imDeleteArchive(txn, as(), id); }), imOk);

    keepArchives(10, true, 30);
    const std::uint64_t waits = insert();
    // This entry is that of the deleted archive. One that waits for its event has no entry yet, so
    // the count rises to 2 only when the event is reported.
    EXPECT_EQ(count(expiringObjects), 1u);
    EXPECT_TRUE(expires().isForever());
    EXPECT_FALSE(find({node}, wanted()).at(0).hasBegun);
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imUpdateArchiveRetInit(txn, as(), waits); }), imOk);
    EXPECT_EQ(count(expiringObjects), 2u);
    EXPECT_TRUE(find({node}, wanted()).at(0).hasBegun);
    // Storing and event both fall on today, and of the 10 and 30 days given above the 30 decide.
    EXPECT_EQ(daysBetween(expires(), today), 30);

    // With zero days the archive expires today. The filter that starts tomorrow leaves it out even
    // before the retention protection is switched on.
    keepArchives(0, false);
    ImArchiveWanted later = wanted();
    later.expiresFrom = addDays(today, 1);
    EXPECT_EQ(find({node}, later).size(), 0u);
    set(&ServerSettings::archiveRetentionProtection, true);
    EXPECT_EQ(find({node}, wanted()).size(), 0u); // it has expired
    TmTxn txn(HERE);
    ImFoundArchive archive;
    // The expired archive is hidden from queries but can still be reached by its id.
    EXPECT_EQ(imTestArchiveObject(txn, {node}, waits, archive), imOk);
}

TEST_F(ArchiveTest, ImportsKeepTheirDatesAndComeOnce)
{
    // The archive was stored 20 days ago and its retention began 15 days ago. The two dates differ
    // so that the test can tell which of them counts.
    const Date stored = addDays(localDate(), -20), begun = addDays(stored, 5);
    const std::string longName = "/" + std::string(1500, 'x');
    // Without a retention date the import waits for an event. The changes are first collected and
    // then applied together in one transaction.
    const auto import = [&](const ImObjectDesc& object, std::optional<Date> retention) {
        ImArchiveImport one{{object}, stored, retention};
        one.archive.owner = "JOE";
        one.archive.managementClass = pmDefaultClass;
        EXPECT_EQ(imAssignObjId(one.archive.id), imOk);
        ImChanges changes(as());
        changes.add(one);
        return done([&](TmTxnDesc* txn) { return changes.apply(txn); });
    };
    // Puts three outcomes into one number: 1 if it exists, 0 if not, and the negated code if the
    // search failed.
    const auto exists = [&](const std::string& high, const Date& date, std::uint32_t of) {
        ArchiveObject like{node, of, ImObject::file, high, "a", 1, 0, date};
        like.owner = "JOE"; // its management class may count differently here
        bool is = false;
        const auto isOwn = [](std::uint64_t) { return false; };
        const ImRc rc = done([&](TmTxnDesc* txn) { return imArchiveObjectExists(txn, like, isOwn, is); });
        return rc ? -rc : int{is};
    };
    keepArchives(30, false);
    // The search must work for a name that fits into the row and for one of 1501 characters.
    for (const std::string& high : {std::string("/dir/"), longName}) {
        EXPECT_EQ(exists(high, stored, fs), 0);
        EXPECT_EQ(import(file(high, "a"), begun), imOk);
        EXPECT_EQ(exists(high, stored, fs), 1);
        // The date is part of what identifies an imported archive, and a difference of one second
        // makes it another one.
        EXPECT_EQ(exists(high, addSeconds(stored, 1), fs), 0);
    }
    EXPECT_EQ(exists("/dir/", stored, fs + 1), -imNoFs);
    EXPECT_EQ(import(file("/dir/", "waits"), {}), imOk);
    // The mark stands for long names in the table, so no client's file may use it as its high
    // name.
    EXPECT_EQ(import(file(imLongNameMark, "1"), {}), imNameTaken);
    EXPECT_EQ(import({node, fs + 1, ImObject::file, "/dir/", "a", 1}, {}), imNoFs);

    const std::vector<ImFoundArchive> found = find({node}, wanted("/dir/"));
    ASSERT_EQ(found.size(), 2u);
    EXPECT_EQ(found[0].inserted, stored);
    // Thirty days count from the beginning of the retention, not from the storing: 15 days ago
    // plus 30 is 15 days from now.
    EXPECT_EQ(found[0].expires, addDays(begun, 30));
    // The policy here needs no event, but an import without a retention date waits for one all the
    // same.
    EXPECT_TRUE(found[1].expires.isForever());
    // The short and the long name came with a date and have entries; the waiting archive has none.
    EXPECT_EQ(count(expiringObjects), 2u);
}

// ---- Queries -------------------------------------------------------------------------------------------------------

TEST_F(ArchiveTest, OthersFindWhatARuleLetsThemRead)
{
    EXPECT_EQ(commit([](TmTxnDesc* txn) { return admRegisterNode(txn, {"BOB", "secret"}); }), admOk);
    const std::uint32_t bob = admGetNodeId("BOB").value_or(0);
    insert("a");
    insert("b");
    EXPECT_EQ(find({bob}, wanted()).size(), 0u);
    // An owner on the same node gets no more than a foreign node without a rule: JOE's archives
    // stay hidden from BOB.
    EXPECT_EQ(find({node, "BOB"}, wanted()).size(), 0u);
    // The rule fits only the low name b. Its owner is left empty, so it covers every owner, and
    // the open `accessOwner` lets TOM read from BOB's node.
    AccessRule rule{
        .node = node, .copy = ImCopy::archive, .high = any, .low = "b", .accessNode = "BOB", .accessOwner = any};
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imAddAuthRule(txn, rule); }), imOk);
    const auto found = find({bob, "TOM"}, wanted());
    ASSERT_EQ(found.size(), 1u);
    EXPECT_EQ(found[0].low, "b");
}

// ---- Directories ---------------------------------------------------------------------------------------------------

TEST_F(ArchiveTest, StatisticsCountDirectoriesWithoutFiles)
{
    // The directory always belongs to JOE with the description "first". Only the file below it
    // varies, which decides whether the directory counts as one without files.
    const auto store = [this](const std::string& high, const std::string& low, const ImObjectDesc& below,
                              const char* owner = "JOE", const char* description = "first") {
        ImObjectDesc directory = file(high, low);
        directory.type = ImObject::directory;
        insert(directory);
        insert(below, owner, description);
    };
    // Every `store` adds one directory and one file, so the number of calls fills three places of
    // the message. The clean-up writes into a stream in memory, and the text is searched for the
    // finished message.
    const auto isTold = [this](unsigned each, unsigned withoutFiles) {
        const OutStream out = outOpenStream("AMENG", catchNothing, StreamType::command);
        EXPECT_EQ(imBeginArchiveCleanup({node, "ANN", "COUNT"}, out.get(), true), procOk);
        // The output is completed before it is read; the loop below stops at the first record that
        // is not text.
        outCmdComplete(*out, 0);
        std::string text;
        for (StreamRecord record; outReadRecord(*out, record) == 0 && record.kind == RecordKind::text;)
            text += record.text;
        outCloseStream(out);
        const std::string no = outGetMsgText(RESP_NO);
        return text.find(outGetMsgText(IM_UPDATEARCH_NODE_STATS, "ANN", 1u, each, each, each, withoutFiles, no)) !=
               text.npos;
    };
    // The first three have files: directly below, in a deeper directory, and with the slash at the
    // other end of the name. The next three have none: /gh only begins like /g, and the last two
    // files differ in owner or description. That gives 3 of 6.
    store("", "/a", file("/a", "/f"));
    store("/b", "/c", file("/b/c/d", "/f"));
    store("/", "e", file("/e/", "f"));
    store("", "/g", file("/gh", "/f"));
    store("", "/i", file("/i", "/f"), "TOM");
    store("", "/j", file("/j", "/f"), "JOE", "second");
    EXPECT_TRUE(isTold(6, 3));
    store("", "/k", file("/" + std::string(1200, 'x'), "/f")); // a long name counts for all directories
    EXPECT_TRUE(isTold(7, 0));
}

TEST_F(ArchiveTest, CleaningUpLeavesOneOfEachDirectory)
{
    // With the held one there are three directories of JOE with "first", two with "second", and
    // one of TOM. The 300 files must survive each clean-up.
    const auto fill = [this] {
        ImObjectDesc directory = file("/", "a");
        directory.type = ImObject::directory;
        for (const char* const description : {"first", "first", "second", "second"})
            insert(directory, "JOE", description);
        insert(directory, "TOM", "second");
        const std::uint64_t held = insert(directory);
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return imSetArchiveHold(txn, held, true, {}); }), imOk);
        for (int i = 0; i < 300; i++) insert(file("/", std::to_string(i)), "JOE", "second");
    };
    const auto left = [this](ImCleanup action) { // lists "owner description" of directories, then of files
        EXPECT_EQ(imBeginArchiveCleanup({node, "ANN", "CLEAN UP", action}, nullptr, false), procOk);
        // The clean-up runs as a process in the background, so the result may be read only after
        // it has ended.
        EXPECT_TRUE(untilTrue([] { return !procIsRunning("CLEAN UP"); }));
        // Directories keep their duplicates here because their number is tested. The files are all
        // alike and shrink to one entry in the set.
        std::multiset<std::string> directories;
        std::set<std::string> files;
        for (const ImFoundArchive& each : find({node}, wanted())) {
            const std::string text = each.owner + " " + each.description;
            if (each.type == ImObject::directory)
                directories.insert(text);
            else
                files.insert(text);
            bool isSorted;
            EXPECT_EQ(done([&](TmTxnDesc* txn) { return imAreArchivesSorted(txn, node, isSorted); }), imOk);
            // The statistics leave the archives sorted by description; each clean-up that changes
            // archives ends this state.
            EXPECT_EQ(isSorted, action == ImCleanup::showStatistics);
        }
        std::string all;
        for (const std::string& each : directories) all += each + ",";
        for (const std::string& each : files) all += " " + each;
        return all;
    };
    fill();
    // Must come before the statistics, which are expected to find the node sorted and leave it so.
    EXPECT_EQ(imSortByDescriptions(node), imOk);
    EXPECT_EQ(left(ImCleanup::showStatistics),
              "JOE first,JOE first,JOE first,JOE second,JOE second,TOM second, JOE second");
    // Directories are duplicates if owner and description agree too: three and two of JOE shrink
    // to one each. The held one cannot be deleted and so is the one that remains of its group.
    EXPECT_EQ(left(ImCleanup::removeDuplicates), "JOE first,JOE second,TOM second, JOE second");
    // Without descriptions JOE's two remaining directories are alike, and one of them goes as
    // well.
    EXPECT_EQ(left(ImCleanup::resetDescriptions), "JOE ,TOM , JOE ");
    EXPECT_EQ(left(ImCleanup::deleteDirectories), "JOE , JOE "); // a held directory stays
}

// ---- Object sets ---------------------------------------------------------------------------------------------------

TEST_F(ArchiveTest, ObjectSetsAreKnownByNameAndDescription)
{
    // The set is dated 40 days back and is to be kept for 10 more days. Stored days count from its
    // date, which gives the 50 below.
    ImObjectSet set{.name = "WEEKLY", .description = "all", .date = addDays(localDate(), -40), .days = 10};
    set.container = 77;
    set.nodes = {
        {.node = node, .id = 77, .filespace = std::string(600, 'x'), .filespaces = {{"/home", fs}, {"/gone", 99}}}};
    const auto insert = [&set] { return done([&set](TmTxnDesc* txn) { return imInsertObjectSet(txn, set); }); };
    ASSERT_EQ(insert(), imOk);
    ArchiveObject found;
    std::vector<std::string> names;
    const auto get = [&](std::optional<std::uint8_t> data) {
        return done(
            [&](TmTxnDesc* txn) { return imGetObjectSetAttrs(txn, node, ImObject::objectSet, "WEEKLY", data, found); });
    };
    // A given data type must match, while an empty one accepts any.
    EXPECT_EQ(get(2), imNotFound);
    EXPECT_EQ(get({}), imOk);
    EXPECT_EQ(found.setDays, 50u);
    // The filespace name of 600 characters is cut to the longest low name.
    EXPECT_EQ(found.low.size(), imLongestLowName);
    EXPECT_EQ(done([&](TmTxnDesc* txn) { return imGetObjectSetFilespaceNames(txn, 77, names); }), imOk);
    // The names come back in sorted order, not in that of the insertion, and "/gone" is kept
    // although the fixture has added only "/home".
    EXPECT_EQ(names, (std::vector<std::string>{"/gone", "/home"}));

    ImArchiveWanted all = wanted("WEEKLY");
    // Object sets lie in a filespace of their own and are found only if their types are asked for.
    all.fs = imObjectSetFs;
    all.types = {ImObject::objectSet, ImObject::objectSetDifference};
    // Any owner on the node finds the set, but another node does not.
    EXPECT_EQ(find({node, "TOM"}, all).size(), 1u);
    EXPECT_EQ(find({node + 1}, all).size(), 0u);
    all.description = "all"; // object sets are always sorted by description
    EXPECT_EQ(find({node}, all).size(), 1u);
    TmTxn txn(HERE);
    ImDescriptionQuery query(txn, {node}, {.node = node, .text = any, .owner = any, .types = all.types});
    ImFoundDescription description;
    EXPECT_EQ(query.next(description), imOk);
    EXPECT_EQ(description.description.text, "all");
    EXPECT_EQ(query.next(description), imEnd);
    // Ends the reading transaction before the next sets are stored.
    txn.abort();

    set.nodes[0].id = 78;
    set.name = std::string(1000, 'n');
    // Name and info share the room in the row: 1000 and 800 characters are too many, 1000 and 600
    // fit.
    set.info = std::string(800, 'i');
    EXPECT_EQ(insert(), imNameTooLong);
    set.info.resize(600);
    EXPECT_EQ(insert(), imOk);
}

// ---- Random changes and queries ------------------------------------------------------------------------------------

namespace
{
// A deleted archive stays in the model, because its row remains in the inventory and still answers
// changes with known codes.
struct Known {
    std::string high, low, owner, description;
    bool isDeleted = false;
};

class Model // knows what the inventory should hold
{
public:
    // The same seed gives the same sequence of draws, so a failed run can be repeated.
    explicit Model(unsigned seed) : random(seed) {}
    std::string one(const std::vector<std::string>& of) { return of[random() % of.size()]; }
    // Mixes short names, names of 1100 characters that differ only at their end, and one that
    // begins like a reference to a long text.
    Known name()
    {
        const std::string longName(1100, 'x');
        // The braces fix the order of the draws from left to right, which a repeated seed depends
        // on.
        return {one({"/", "/a/", "/a/b/", "$x", longName, longName + "/y"}), one({"f", "g", "fg"}), one({"JOE", "TOM"}),
                one({"first", "second", ""})};
    }
    // Asks with exact names, beginnings and open patterns. For example, "/a" with `any` finds
    // "/a/" and "/a/b/" but not "/", and the long name alone must not find the one that goes on
    // with "/y".
    Known question()
    {
        const std::string longName(1100, 'x');
        return {one({any, "/a" + any, "/a/", "$" + any, longName, longName + any, "x" + any}),
                one({any, "f", "f" + any}), one({any, "TOM"}), one({any, "first", ""})};
    }

    std::mt19937 random;
    std::map<std::uint64_t, Known> archives;
};
} // namespace

class RandomArchives : public ArchiveTest
{
protected:
    // Picks one archive, changes it in the inventory and makes the same change in the model. The
    // model must not be empty, or the remainder has no divisor; `run` sees to this by inserting
    // first.
    void change(Model& model)
    {
        const auto at = std::next(model.archives.begin(), model.random() % model.archives.size());
        const std::uint64_t id = at->first;
        Known& known = at->second;
        // A new name is drawn for every kind of change, even for a deletion that does not use it.
        const Known now = model.name();
        const ImRc expected = known.isDeleted ? imNotFound : imOk;
        const unsigned kind = model.random() % 4;
        EXPECT_EQ(done([&](TmTxnDesc* txn) {
                      if (kind == 0) return imRenameArchive(txn, as(), {id, file(now.high, now.low)});
                      if (kind == 1) return imUpdateArchive(txn, as(), {.id = id, .owner = now.owner});
                      if (kind == 2) return imUpdateArchive(txn, as(), {.id = id, .description = now.description});
                      return imDeleteArchive(txn, as(), id);
                  }),
                  kind == 3 ? imOk : expected);
        // A deleted archive refuses new names and owners, and deleting it again changes nothing,
        // so the model stays as it is.
        if (known.isDeleted) return;
        if (kind == 0) known = {now.high, now.low, known.owner, known.description};
        if (kind == 1) known.owner = now.owner;
        if (kind == 2) known.description = now.description;
        if (kind == 3) known.isDeleted = true;
    }

    // The model finds its answer by testing every archive with `matchPattern`, without any index.
    // An empty reader sees the whole node, JOE only his own.
    void ask(Model& model) const
    {
        const Known question = model.question();
        const std::string reader = model.one({"", "JOE"});
        ImArchiveWanted asked = wanted(question.high, question.low);
        asked.owner = question.owner;
        asked.description = question.description;
        std::set<std::uint64_t> expected, found;
        for (const auto& [id, known] : model.archives)
            if (!known.isDeleted && (reader.empty() || reader == known.owner) &&
                matchPattern(known.high, question.high) && matchPattern(known.low, question.low) &&
                matchPattern(known.owner, question.owner) && matchPattern(known.description, question.description))
                expected.insert(id);
        for (const ImFoundArchive& archive : find({node, reader}, asked)) {
            // Fails if the query gives an archive twice, which the comparison of the sets alone
            // would not show.
            EXPECT_TRUE(found.insert(archive.id).second);
            EXPECT_EQ(archive.high, model.archives[archive.id].high);
            EXPECT_EQ(archive.info, info);
        }
        EXPECT_EQ(found, expected);
    }

    // Checks the counters in the description rows against the model and against the entries that
    // exist. Deleted archives count too, because their rows remain until they are removed.
    void compareDescriptions(const Model& model) const
    {
        std::map<std::pair<std::string, std::string>, std::uint32_t> expected, found;
        for (const auto& [id, known] : model.archives) expected[{known.description, known.owner}]++;
        TmTxn txn(HERE);
        TbRc rc;
        for (const ArchiveDescription& each : archiveDescriptions.scan(txn, rc, node)) {
            found[{each.text, each.owner}] = each.objects.value_or(0);
            // The entries of a description may lie in either of two tables, and their sum must
            // equal the stored counter.
            std::uint32_t entries = 0;
            TbRc entryRc;
            for ([[maybe_unused]] const auto& entry : describedArchives.scan(txn, entryRc, node, *each.id)) entries++;
            for ([[maybe_unused]] const auto& entry : describedObjects.scan(txn, entryRc, node, *each.id)) entries++;
            EXPECT_EQ(entries, each.objects);
        }
        // A description row that stayed behind after its last archive moved away would be one too
        // many here.
        EXPECT_EQ(found, expected);
    }

    // Removes the rows themselves, also those of archives that were deleted before. Afterwards no
    // name part, long text or description may be left over; a sum of zero means that every table
    // is empty.
    void removeAll(const Model& model) const
    {
        for (const auto& [id, known] : model.archives)
            EXPECT_EQ(done([id = id](TmTxnDesc* txn) {
                          std::uint32_t deleted;
                          return imDeleteObject(txn, {.id = id}, deleted);
                      }),
                      imOk);
        EXPECT_EQ(count(archiveObjects) + count(storedObjects) + count(expiringObjects) + count(nameParts), 0u);
        // `describedObjects` is left out because one test keeps a marking row there.
        EXPECT_EQ(count(longTexts) + count(archiveDescriptions) + count(describedArchives), 0u);
    }

    // Expects each pair of description and owner once, however many archives share it. A pair
    // whose archives are all deleted must not be found, although its row still exists and counts
    // them.
    void askDescriptions(Model& model) const
    {
        const Known question = model.question();
        const std::string reader = model.one({"", "JOE"});
        std::set<std::pair<std::string, std::string>> expected, found;
        for (const auto& [id, known] : model.archives)
            if (!known.isDeleted && (reader.empty() || reader == known.owner) &&
                matchPattern(known.description, question.description) && matchPattern(known.owner, question.owner))
                expected.insert({known.description, known.owner});
        TmTxn txn(HERE);
        ImDescriptionQuery query(txn, {node, reader},
                                 {.node = node, .text = question.description, .owner = question.owner});
        ImFoundDescription each;
        ImRc rc;
        while (!(rc = query.next(each)))
            EXPECT_TRUE(found.insert({each.description.text, each.description.owner}).second);
        EXPECT_EQ(rc, imEnd);
        EXPECT_EQ(found, expected);
    }

    // Tells when the node is sorted by descriptions: not at all, in the middle of the run, or from
    // its start.
    enum class Sorted { never, later, always };
    // The first 50 steps insert. After that one step in three inserts until there are 150
    // archives, and the others change one. Every fifth step compares a query, so 400 steps make 80
    // comparisons.
    void run(Sorted sorted)
    {
        const unsigned seed = std::random_device()();
        // Prints the seed with each failure; putting it in place of the random one repeats the
        // run.
        SCOPED_TRACE("seed " + std::to_string(seed));
        Model model(seed);
        for (int i = 0; i < 400; i++) {
            if (model.archives.size() < 150 && (i < 50 || model.random() % 3 == 0)) {
                const Known known = model.name();
                model.archives[insert(file(known.high, known.low), known.owner, known.description)] = known;
            } else {
                change(model);
            }
            if (i % 5 == 0) ask(model);
            // Sorts at step 200, when there are already renamed, changed and deleted archives to
            // convert. Queries by description begin with the next step.
            if (sorted == Sorted::later && i == 200) {
                EXPECT_EQ(imSortByDescriptions(node), imOk);
            }
            if (sorted == Sorted::always || (sorted == Sorted::later && i > 200)) askDescriptions(model);
        }
        if (sorted != Sorted::never) compareDescriptions(model);
        removeAll(model);
    }
    // Writes a row straight into a table, past the functions that normally keep the tables
    // consistent.
    static void mark(auto table, auto row)
    {
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return table->insert(txn, row) ? imInternal : imOk; }), imOk);
    }
};

TEST_F(RandomArchives, AreFoundAsTheirClientsHaveLeftThem) { run(Sorted::never); }
TEST_F(RandomArchives, AreFoundByTheirDescriptionsOnceTheyAreSorted)
{
    // Rows that an interrupted conversion has left.
    mark(&archiveDescriptions, ArchiveDescription{node, "first", "JOE", 1, 1});
    // Sorting has to clear these rows away first. If they stayed, the counter of "first" and JOE
    // would no longer agree with its entries and with the model.
    mark(&describedArchives, DescribedArchive{node, 1, fs, 99});
    run(Sorted::later);
}
TEST_F(RandomArchives, KeepTheirNamesInTheEntriesOfOlderNodes)
{
    // The negated number of the node marks it as sorted from the beginning, so `run` can ask by
    // description without sorting first. The subtraction is unsigned and wraps around, which keeps
    // the mark apart from the node's own rows.
    mark(&archiveDescriptions, ArchiveDescription{0 - node});
    mark(&describedObjects, DescribedObject{0 - node});
    run(Sorted::always);
    // After `removeAll` only the marking row is left, so every entry that the run made in this
    // table is gone.
    EXPECT_EQ(count(describedObjects), 1u);
}
