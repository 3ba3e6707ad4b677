// Names too long for their column.
#include <random>

#include "inventory/imlongquery.h"
#include "inventory/inventoryfixture.h"
#include "kernel/unicode.h"

using Names = std::pair<std::string, std::string>;

// Exercises the storing of long names as chains of parts, with short references standing in for
// them. A pair of names goes through insert, which turns it into a reference; resolve finds that
// reference again from the names, and fetch turns it back into them. Each of these calls runs in
// its own transaction and returns the pair as the inventory left it. The tests cover exact bytes,
// use counts, parts laid out by older releases, and the order in which queries list long names.
class LongNameTest : public Inventory
{
protected:
    Names insert(Names names) const
    {
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return imInsertLongName(txn, node, fs, names.first, names.second); }),
                  imOk);
        return names;
    }
    // With an answer other than imOk the caller can still look at the returned pair, to see that
    // it was left alone.
    Names resolve(Names names, ImRc answer = imOk) const
    {
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return imResolveLongName(txn, node, fs, names.first, names.second); }),
                  answer);
        return names;
    }
    Names fetch(Names names) const
    {
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return imFetchLongName(txn, node, fs, names.first, names.second); }),
                  imOk);
        return names;
    }
    ImRc remove(const Names& names) const
    {
        return done([&](TmTxnDesc* txn) { return imDeleteLongName(txn, node, fs, names.first, names.second); });
    }
    // Counts the filespace's parts and checks on the way that the two tables agree: a part found
    // by its parent and text must be found by its id too, with the same text.
    std::size_t countParts() const
    {
        std::size_t count = 0;
        TmTxn txn(HERE);
        TbRc rc;
        for (const NamePart& part : nameParts.scan(txn, rc, node, fs)) {
            NamePartById byId{node, fs, part.id};
            EXPECT_EQ(namePartsById.fetch(txn, byId), 0);
            EXPECT_EQ(byId.text, part.text);
            count++;
        }
        return count;
    }

    // Initialized after the base class, whose constructor sets the `node` that `add` needs.
    const std::uint32_t fs = add("/home");
};

// The cast wraps after 256 values, so 256 bytes hold every value once and 8192 bytes hold them 32
// times, zero bytes included.
static std::string everyByte(std::size_t size)
{
    std::string name;
    for (std::size_t i = 0; i < size; i++) name += static_cast<char>(i);
    return name;
}

TEST_F(LongNameTest, EveryByteComesBack)
{
    const std::string longest(1024, 'x'), tag(unicodeTag);
    // 1024 bytes is the longest name that is stored as it is, without any parts; the names below
    // start at one byte more.
    EXPECT_EQ(insert({longest, "/low"}), Names(longest, "/low")); // fits into its column
    EXPECT_EQ(countParts(), 0u);

    // Many of these pairs differ from another in one byte, in the low name alone or in trailing
    // slashes, so that confusing two of them shows up as a shared reference or as a wrong name.
    const std::vector<Names> all = {{longest + 'a', "/low"},
                                    {longest + 'b', "/low"},
                                    {longest + 'a', "/lox"},
                                    {longest + 'a', ""},
                                    {longest + "a/", "/low"},
                                    {longest + "a//", "/low"},
                                    {longest + 'a' + tag, "/low" + tag},
                                    {longest + "\xC3\xA4" + tag, "/l\xC3\xB6w" + tag},
                                    {longest + longest, std::string(512, '\xFF')},
                                    {longest + longest + std::string(1, '\0'), std::string(1, '\0')},
                                    {everyByte(8192), everyByte(256)}};
    std::vector<Names> references;
    for (const Names& names : all) {
        references.push_back(insert(names));
        EXPECT_TRUE(imIsLongNameReference(references.back().first));
        // The reference must carry the tag exactly when the name does.
        EXPECT_EQ(hasUnicodeTag(references.back().first), hasUnicodeTag(names.first));
        EXPECT_LE(references.back().first.size() + references.back().second.size(), 48u);
    }
    // A set drops duplicates, so equal sizes mean that no two names share a reference.
    EXPECT_EQ(std::set(references.begin(), references.end()).size(), all.size());
    // The references must hold across a restart, in both directions.
    restart();
    for (std::size_t i = 0; i < all.size(); i++) {
        EXPECT_EQ(resolve(all[i]), references[i]) << i;
        EXPECT_EQ(fetch(references[i]), all[i]) << i;
    }
    // A pair that is not a reference comes back unchanged.
    EXPECT_EQ(fetch({"/short", "/low"}), Names("/short", "/low"));
    // Still 1 after eleven long names: the field does not count them.
    EXPECT_EQ(read(fs).longNames, 1);
    resolve({longest + 'c', "/low"}, imNotFound);
    // A stored name that merely begins like the one asked for, \"/low\" for \"/lo\", is no match,
    // and the pair is left as it was.
    EXPECT_EQ(resolve({longest + 'a', "/lo"}, imNotFound), Names(longest + 'a', "/lo"));
}

TEST_F(LongNameTest, ANameGoesWithItsLastUseAndTakesOnlyWhatNobodyNeeds)
{
    const std::string directory(3000, 'd');
    const Names first = insert({directory, "/a"}), second = insert({directory, "/b"});
    // Storing the same name again gives the same reference and adds a use, which is why it takes
    // two removals below to make it go.
    EXPECT_EQ(insert({directory, "/a"}), first);
    // Five parts hold both names. Four remain once the first is gone, so one part belonged to it
    // alone and the directory's parts are shared.
    EXPECT_EQ(countParts(), 5u);
    EXPECT_EQ(remove(first), imOk);
    EXPECT_EQ(resolve({directory, "/a"}), first);
    EXPECT_EQ(remove(first), imOk);
    resolve({directory, "/a"}, imNotFound);
    // The uses are spent, so a third removal finds nothing.
    EXPECT_EQ(remove(first), imNotFound);
    EXPECT_EQ(fetch(second).second, "/b");
    EXPECT_EQ(countParts(), 4u);
    EXPECT_EQ(remove(second), imOk);
    EXPECT_EQ(countParts(), 0u);
    EXPECT_EQ(remove({directory, "/b"}), imOk);  // not a reference
    EXPECT_NE(insert({directory, "/a"}), first); // numbers are not used again
}

// Older releases divided a long name at its directories.
TEST_F(LongNameTest, NamesOfOlderReleasesKeepTheirObjects)
{
    // The path has 1403 bytes, too many for the column, though either directory would fit.
    const std::string d(700, 'd'), e(700, 'e'), tag(unicodeTag), path = "/" + d + "/" + e + "/";
    const Names again = insert({path, "h"});
    constexpr std::uint64_t first = 1026; // the next start would give these ids to new parts
    // A part points to its parent, and `uses` counts the names ending at it, so pure directories
    // have 0. The slash between directories is not stored: \"/\", d, e and \"f\" spell `path` and
    // \"f\", while \"C:\", d, e and \"f\" spell \"C:\" + `path` and \"f\". In a tagged name every
    // part has the tag, but the whole high name has it once, at its end.
    const struct {
        std::uint64_t id, parent;
        std::string text;
        std::uint64_t uses;
    } parts[] = {{first, 0, "/", 0},
                 {first + 1, first, d, 0},
                 {first + 2, first + 1, e, 0},
                 {first + 3, first + 2, "f", 1}, // also a directory
                 {first + 4, first + 3, "/g", 2},
                 {first + 5, first + 2, "h", 1}, // stored again by this release
                 {first + 6, 0, "/" + tag, 0},
                 {first + 7, first + 6, d + tag, 0},
                 {first + 8, first + 7, e + tag, 0},
                 {first + 9, first + 8, "f" + tag, 1},
                 {first + 10, 0, "C:", 0},
                 {first + 11, first + 10, d, 0},
                 {first + 12, first + 11, e, 0},
                 {first + 13, first + 12, "f", 1}};
    ASSERT_EQ(done([&](TmTxnDesc* txn) {
                  // Runs in one transaction with the inserts below. The first failure skips the
                  // remaining steps and, as imInternal, prevents the commit.
                  int rc = longNamesInPieces.remove(txn, {});
                  for (const auto& part : parts) {
                      if (!rc) rc = nameParts.insert(txn, {node, fs, part.parent, part.text, part.id, part.uses});
                      if (!rc) rc = namePartsById.insert(txn, {node, fs, part.id, part.parent, part.text});
                  }
                  return rc ? imInternal : imOk;
              }),
              imOk);
    restart();

    const std::pair<std::uint64_t, Names> expected[] = {{first + 3, {path, "f"}},
                                                        {first + 4, {path + "f/", "/g"}},
                                                        {first + 5, {path, "h"}},
                                                        {first + 9, {path + tag, "f" + tag}},
                                                        {first + 13, {"C:" + path, "f"}}};
    for (const auto& [id, names] : expected) {
        const std::string ownTag = hasUnicodeTag(names.first) ? tag : "";
        // A reference is the mark and the decimal id of the last part, both tagged if the name is:
        // the part `first + 4` gives \"1030\".
        const Names reference(imLongNameMark + ownTag, std::to_string(id) + ownTag);
        EXPECT_EQ(fetch(reference), names);
        // \"h\" exists in both forms. Its old reference can still be fetched, but looking up the
        // name gives the one from this release.
        EXPECT_EQ(resolve(names), names.second == "h" ? again : reference); // new versions must find the old ones
        // The first round takes the only use of \"f\", yet the next must still fetch \"/g\", which
        // lies beneath it.
        EXPECT_EQ(remove(reference), imOk);
    }
    // \"/g\" started with two uses, and the loop took one.
    EXPECT_EQ(remove({imLongNameMark, std::to_string(first + 4)}), imOk);
    EXPECT_EQ(remove(again), imOk);
    // The directories had no uses of their own and must have gone with the last names beneath
    // them.
    EXPECT_EQ(countParts(), 0u);
}

// ---- Queries -------------------------------------------------------------------------------------------------------

class LongNameQueryTest : public LongNameTest
{
protected:
    std::string name()
    {
        // The length is given because the letters include a zero byte.
        static constexpr std::string_view letters("a!/\0\xFF", 5);
        std::string text(1022, 'x'); // so that the names differ where one part ends and the next begins
        // Adds 3 to 7 letters, or 1026 to 1030 in one case out of four, for totals of 1025 to 1029
        // or 2048 to 2052 bytes.
        for (auto size = random() % 5 + (random() % 4 ? 3 : 1026); size; size--) text += letters[random() % 5];
        return text;
    }
    BackupObject anyRow(std::uint64_t id)
    {
        // The columns take few values, so many rows tie on the leading ones and the later ones
        // decide the order. Braces evaluate from left to right, which fixes the order of the
        // draws.
        return {node,
                fs,
                ImState(random() % 2 + 1),
                ImObject(random() % 3 + 1),
                name(),
                std::string(random() % 3, 'l'),
                static_cast<std::uint32_t>(random() % 2),
                id};
    }
    TbBounds boundsOf(const std::array<TbColValue, 8>& low, const std::array<TbColValue, 8>& high)
    {
        const auto columns = [this](const std::array<TbColValue, 8>& key) {
            // Keeps 2 to 8 leading columns, so a bound has at least the node and the filespace and
            // may stop before, at or after the name.
            return TbColumns(key).first(2 + random() % 7);
        };
        return {columns(low), columns(high), random() % 2 == 0, random() % 2 == 0};
    }
    static std::array<TbColValue, 8> keyOf(const BackupObject& row)
    {
        return {row.node, row.fs,  std::uint8_t(row.state), std::uint8_t(row.type),
                row.high, row.low, row.copyGroup,           row.id};
    }

    // Declared before `random`, which is initialized from it.
    const std::uint32_t seed = std::random_device()();
    std::mt19937 random{seed};
};

// A table with short names shows the expected order and bounds.
TEST_F(LongNameQueryTest, LongNamesAreListedAsTheTableWouldHaveThem)
{
    // Puts the seed into failure messages, so that a failing run can be repeated.
    SCOPED_TRACE(seed);
    std::unique_ptr<TbHandle> model;
    ASSERT_EQ(backupObjects.createTemporary(model), tbOk);
    std::vector<BackupObject> rows;
    ASSERT_EQ(done([&](TmTxnDesc* txn) {
                  for (std::uint64_t id = 1; id <= 150; id++) {
                      BackupObject row = anyRow(id);
                      if (!imIsLongName(row.high)) continue;
                      rows.push_back(row);
                      // Cutting equal bytes off the front keeps the order: 1025 bytes become 25.
                      row.high.erase(0, 1000); // all names begin alike
                      EXPECT_EQ(backupObjects.insert(*model, row), 0);
                      row = rows.back();
                      if (const ImRc rc = imInsertLongName(txn, node, fs, row.high, row.low)) return rc;
                      EXPECT_EQ(backupObjects.insert(txn, row), 0);
                      // Adds a row with a short name under the same id. The model has no such row,
                      // so the query must leave it out even where the bounds enclose it.
                      row.high = row.id % 2 ? "/short" : "$";
                      EXPECT_EQ(backupObjects.insert(txn, row), 0);
                  }
                  return imOk;
              }),
              imOk);

    TmTxn txn(HERE);
    for (int attempt = 0; attempt < 60; attempt++) {
        BackupObject low = rows[random() % rows.size()], high = rows[random() % rows.size()];
        if (imCompareBkNameKeys(low, high) > 0) std::swap(low, high);
        const bool backwards = attempt % 2;
        // Copied after the rows are picked but before the bounds are drawn, since only the bounds
        // must be repeated.
        std::mt19937 before = random;
        ImBkNameQuery query;
        ASSERT_EQ(query.open(txn, boundsOf(keyOf(low), keyOf(high)), backwards), imOk);
        std::vector<std::uint64_t> found, expected;
        BackupObject row;
        ImRc rc;
        while (!(rc = query.next(row))) {
            found.push_back(row.id);
            // Shows that the whole name came back: its first 1000 bytes must be the common ones. A
            // reference is far shorter, and `substr` would throw.
            EXPECT_EQ(row.high, rows[0].high.substr(0, 1000) + row.high.substr(1000));
        }
        EXPECT_EQ(rc, imEnd);

        random = before; // draws the same bounds again
        // The bounds are cut just like the names in the model.
        low.high.erase(0, 1000);
        high.high.erase(0, 1000);
        TbRc tableRc;
        for (const BackupObject& each :
             backupObjects.scanBetween(*model, tableRc, boundsOf(keyOf(low), keyOf(high)), backwards))
            expected.push_back(each.id);
        // Ids are unique in the model, so this compares the order as well as the choice of rows.
        ASSERT_EQ(found, expected) << attempt;
    }
}
