// Names in several scripts: patterns find them among backups and archives.
#include <random>

#include "inventory/imarchivequery.h"
#include "inventory/imbackupquery.h"
#include "inventory/imchange.h"
#include "inventory/imids.h"
#include "inventory/inventoryfixture.h"
#include "kernel/pattern.h"
#include "kernel/unicode.h"

namespace
{
using Characters = std::vector<std::string>; // of a text, or of a pattern
// One-character strings, so that a wildcard can stand as an element of a pattern and be compared
// with `pattern[at]` directly.
const std::string any(1, anyCharacters), one(1, oneCharacter);

std::string join(const Characters& text)
{
    std::string all;
    for (const std::string& character : text) all += character;
    return all;
}

// A simple match: `fits` has the lengths of text that match the part of the pattern read so far.
bool matches(const Characters& text, const Characters& pattern)
{
    // The common beginning is skipped: a character equal in both leaves just one length that fits,
    // so the table starts with `fits[same]` alone. This keeps long names with a few wildcards at
    // their end fast.
    std::size_t same = 0;
    while (same < text.size() && same < pattern.size() && text[same] == pattern[same]) same++;
    std::vector<char> fits(text.size() + 1), next; // not bool, for speed
    fits[same] = true;
    // Text a, b against the pattern any, b: `fits` starts as 1,0,0; the wildcard makes it 1,1,1;
    // then b leaves 0,0,1, because only the length 2 ends in b. The last entry is set, so the text
    // matches.
    for (std::size_t at = same; at < pattern.size(); at++) {
        next.assign(text.size() + 1, 0);
        char isAny = 0;
        for (std::size_t end = same; end <= text.size(); end++) {
            // Set before the wildcard is looked at, so that it also matches no characters at all.
            if (fits[end]) isAny = 1;
            if (pattern[at] == any)
                next[end] = isAny;
            else if (end > same && fits[end - 1])
                next[end] = pattern[at] == one || pattern[at] == text[end - 1];
        }
        fits.swap(next);
        if (std::find(fits.begin(), fits.end(), 1) == fits.end()) return false;
    }
    // The pattern has to use up the whole text, not just a beginning of it.
    return fits.back();
}

// The names are held without the tag, which `stored` appends; the two ids are filled in by `keep`.
struct Object {
    bool isUnicode = false;
    Characters high{}, low{};
    std::string info{};
    std::uint64_t backup = 0, archive = 0;
};
} // namespace

class AnyNames : public Inventory
{
protected:
    std::size_t below(std::size_t limit) { return random() % limit; }

    // Gives up to six characters, as an accented letter may overshoot the size drawn. In one of
    // four cases the text is filled up with x to `longest` bytes.
    Characters text(std::size_t longest)
    {
        // Each string is one character of a name, whatever its number of bytes. The last alphabet
        // has a zero byte and a byte that never occurs in UTF-8.
        static const std::vector<Characters> alphabets{{"a", "b", "/"},
                                                       {"\xC3\xA4", "\xC3\xB6", "a", "/"},
                                                       {"\xD0\xB6", "\xD1\x8F", "/"},
                                                       {"\xE6\xBC\xA2", "\xE5\xAD\x97", "/", "a"},
                                                       {"\xF0\x9F\x90\x8C", "e\xCC\x81", "/"},
                                                       {std::string(1, '\0'), "\xFF", "$", "/"}};
        const Characters& alphabet = alphabets[below(alphabets.size())];
        Characters all;
        for (std::size_t size = below(6); all.size() < size;) {
            const std::string& next = alphabet[below(alphabet.size())];
            if (next.size() == 3 && next[0] == 'e') { // a letter with an accent counts as two characters
                all.push_back("e");
                all.push_back(next.substr(1));
            } else {
                all.push_back(next);
            }
        }
        if (below(4)) return all;
        // The room is counted in bytes, not in characters, and each x adds just one.
        for (std::size_t size = join(all).size(); size < longest; size++) all.push_back("x");
        return all;
    }
    // Derives the pattern from a text in such a way that it matches this text, so each search of
    // the test has at least one object to find.
    Characters pattern(Characters text)
    {
        // Only the last 0 to 3 characters of a long text may be replaced. With 1000 characters and
        // a 3 drawn, the first 997 stay as they are.
        const std::size_t exact = text.size() > 40 ? text.size() - below(4) : 0; // the part in front of the wildcards
        Characters all(text.begin(), text.begin() + static_cast<std::ptrdiff_t>(exact));
        for (std::size_t at = exact; at < text.size(); at++) switch (below(6)) {
            case 0:
                all.push_back(one);
                break;
            case 1:
                all.push_back(any);
                // Together with the step of the loop the wildcard replaces 1 to 4 characters.
                // Running past the end is harmless, as the loop then stops.
                at += below(4);
                break;
            case 2:
                // Here the wildcard stands for nothing, since the character itself follows.
                all.push_back(any);
                [[fallthrough]];
            default:
                all.push_back(text[at]);
            }
        if (below(3) == 0) all = {any};
        return all;
    }
    static std::string stored(const Characters& text, bool isUnicode)
    {
        return join(text).append(isUnicode ? unicodeTag : "");
    }

    // Stores one backup and one archive under the same names in one transaction. The ids go back
    // into `object`, and have to be copied before the inserts are moved away.
    void keep(Object& object)
    {
        const ImObjectDesc name{
            node, fs, ImObject::file, stored(object.high, object.isUnicode), stored(object.low, object.isUnicode), 1};
        ImBackupInsert backup{name};
        ImArchiveInsert archive{name};
        EXPECT_EQ(imAssignObjId(backup.id), imOk);
        EXPECT_EQ(imAssignObjId(archive.id), imOk);
        backup.managementClass = archive.managementClass = pmDefaultClass;
        backup.info = archive.info = object.info;
        backup.owner = archive.owner = std::string(64, 'o');
        archive.description = std::string(255, 'd');
        object.backup = backup.id;
        object.archive = archive.id;
        ImChanges changes({node, "", pmOpenDomain(node)});
        changes.add(std::move(backup));
        changes.add(std::move(archive));
        EXPECT_EQ(done([&](TmTxnDesc* txn) { return changes.apply(txn); }), imOk);
    }

    using Found = std::map<std::uint64_t, std::string>; // the client's information, by id
    Found findBackups(const std::string& high, const std::string& low) const
    {
        // The rows are collected by id, so their order doesn't matter. The loop stops at any code
        // but zero, and only `imEnd` means that the search was complete.
        TmTxn txn(HERE);
        ImBackupQuery query(txn, {node}, {.node = node, .fs = fs, .high = high, .low = low});
        Found found;
        ImRc rc;
        while (!(rc = query.next())) found[query.row().id] = query.row().info;
        EXPECT_EQ(rc, imEnd);
        return found;
    }
    Found findArchives(const std::string& high, const std::string& low) const
    {
        TmTxn txn(HERE);
        ImArchiveQuery query(txn, {node},
                             {.node = node, .fs = fs, .high = high, .low = low, .owner = any, .description = any});
        Found found;
        ImFoundArchive archive;
        ImRc rc;
        while (!(rc = query.next(archive))) found[archive.id] = archive.info;
        EXPECT_EQ(rc, imEnd);
        return found;
    }

    const std::uint32_t fs = add("/home");
    // Must stay in front of `random`, which is initialized from it; members are initialized in the
    // order of their declaration.
    const std::uint32_t seed = std::random_device()();
    std::mt19937 random{seed};
};

TEST_F(AnyNames, AreFoundByAnyPattern)
{
    SCOPED_TRACE(seed);
    constexpr std::size_t tagSize = unicodeTag.size(), limits[] = {1024, 1025, 2048, 8192};
    std::map<std::pair<std::string, std::string>, Object> objects;
    while (objects.size() < 120) {
        Object object{below(2) == 0};
        // The tag takes its room from the text, so that a filled name has exactly the intended
        // length once it is stored.
        const std::size_t tag = object.isUnicode ? tagSize : 0;
        object.high = text(limits[below(4)] - tag);
        object.low = text(imLongestLowName - tag);
        object.info = std::string(std::array{0, 5, 600, 1536}[below(4)], 'i');
        if (below(10) == 0) object.info = "$$KVS_LONGOBJ$$:0.1"; // looks like a reference to a long text
        const std::pair names{stored(object.high, object.isUnicode), stored(object.low, object.isUnicode)};
        // Short texts often repeat, the empty one above all. Such a pair of names is drawn again,
        // not stored twice; `keep` gets the element in the map, so that the ids land there.
        const auto [place, isNew] = objects.emplace(names, object);
        if (isNew) keep(place->second);
    }
    for (int i = 0; i < 200 && !HasFailure(); i++) {
        const Object& like = std::next(objects.begin(), static_cast<std::ptrdiff_t>(below(objects.size())))->second;
        const Characters high = pattern(like.high), low = pattern(like.low);
        Found backups, archives;
        for (const auto& [names, object] : objects) {
            // The tag is the end of a stored name and of a stored pattern, so names with it are
            // expected only for patterns with it.
            if (object.isUnicode != like.isUnicode || !matches(object.high, high) || !matches(object.low, low))
                continue;
            backups[object.backup] = archives[object.archive] = object.info;
        }
        const std::string wantedHigh = stored(high, like.isUnicode), wantedLow = stored(low, like.isUnicode);
        EXPECT_EQ(findBackups(wantedHigh, wantedLow), backups) << decodePattern(wantedHigh) << " " << wantedLow;
        EXPECT_EQ(findArchives(wantedHigh, wantedLow), archives) << decodePattern(wantedHigh) << " " << wantedLow;
    }
}
