// Matches names with patterns. After a mismatch, the last asterisk is tried again with one more character.
#include "kernel/pattern.h"

#include <algorithm>

#include "kernel/report.h"
#include "kernel/unicode.h"

// Encodes typed patterns, compares names with them and derives bounds for table scans. Because
// encoded wildcards are control bytes, an asterisk in a name or an encoded pattern is an ordinary
// character. The matching routines first require equal Unicode tags and then compare what follows
// the tags. Full matches and directory matches both advance through takeCharacter, but only a full
// match goes back after a mismatch.
static constexpr std::string_view wildcards{"\x18\x19", 2};

std::string encodePattern(std::string_view pattern)
{
    std::string result(pattern);
    if (hasUnicodeTag(pattern)) {
        // A tagged text comes back unchanged, with its asterisks and question marks still literal.
        pkDiagf(HERE, "Unicode string passed to EncodePattern.");
        return result;
    }
    std::replace(result.begin(), result.end(), '*', anyCharacters);
    std::replace(result.begin(), result.end(), '?', oneCharacter);
    return result;
}

std::string decodePattern(std::string_view pattern)
{
    std::string result(pattern);
    std::replace(result.begin(), result.end(), anyCharacters, '*');
    std::replace(result.begin(), result.end(), oneCharacter, '?');
    return result;
}

// Removes the first character of the text and of the pattern when they match.
static bool takeCharacter(std::string_view& text, std::string_view& pattern)
{
    if (text.empty() || pattern.empty()) return false;
    if (pattern[0] != oneCharacter && pattern[0] != text[0]) return false;
    // A wildcard must take a whole character, which can have several bytes. Literal characters are
    // compared byte by byte, over several calls if need be.
    text.remove_prefix(pattern[0] == oneCharacter ? characterSize(text) : 1);
    pattern.remove_prefix(1);
    return true;
}

static bool matches(std::string_view text, std::string_view pattern)
{
    std::string_view textBehindAny, patternBehindAny;
    bool anySeen = false;
    while (!text.empty() || !pattern.empty()) {
        if (pattern.starts_with(anyCharacters)) {
            pattern.remove_prefix(1);
            // Remembering the latest asterisk is enough: whatever an earlier one could take in
            // addition, this one can take as well.
            textBehindAny = text;
            patternBehindAny = pattern;
            anySeen = true;
        } else if (!takeCharacter(text, pattern)) {
            // Without text left, a longer stretch for the asterisk cannot help, as it would leave
            // even less for the pattern.
            if (!anySeen || text.empty()) return false;
            // For "abcbd" and "a*bd", the asterisk first takes nothing and "bd" fails at "c". It
            // then takes "b", and then "bc", after which "bd" fits.
            textBehindAny.remove_prefix(characterSize(textBehindAny));
            text = textBehindAny;
            pattern = patternBehindAny;
        }
    }
    return true;
}

bool matchPattern(std::string_view text, std::string_view pattern)
{
    return hasUnicodeTag(text) == hasUnicodeTag(pattern) &&
           matches(withoutUnicodeTag(text), withoutUnicodeTag(pattern));
}

bool textHasWildcards(std::string_view typed) { return patternHasWildcards(encodePattern(typed)); }
bool patternHasWildcards(std::string_view pattern) { return pattern.find_first_of(wildcards) != pattern.npos; }

int patternPrefixLen(std::string_view pattern)
{
    const std::size_t length = std::min(pattern.find_first_of(wildcards), pattern.size());
    // "ab*c" gives 2 and "*c" gives -1. An empty pattern gives 0, since it has no wildcard.
    return length == 0 && !pattern.empty() ? -1 : static_cast<int>(length);
}

PatternPrefixRc patternPrefix(std::string_view pattern, std::size_t columnWidth, std::string& low, std::string& high)
{
    const int length = patternPrefixLen(pattern);
    if (length < 0) return PATTERN_ANY;
    low = high = pattern.substr(0, length);
    if (low.size() == pattern.size()) return PATTERN_EXACT;
    // "AB*" with a width of 5 gives "AB" and "AB" with three bytes FF. The bounds only narrow the
    // scan: for "AB*C" they also let in names that do not match. The larger of the two sizes keeps
    // a long prefix from being cut.
    high.resize(std::max(columnWidth, low.size()), '\xFF');
    return PATTERN_PREFIX;
}

// True: the directory matches the pattern up to a delimiter or an asterisk.
static bool leadsTo(std::string_view directory, std::string_view pattern, std::string_view delimiters)
{
    while (!directory.empty() && delimiters.find(directory.back()) != directory.npos) directory.remove_suffix(1);
    while (!directory.empty() && takeCharacter(directory, pattern)) continue;
    // "/home" leads to "/home/x", because the rest of the pattern begins with a delimiter, but
    // "/home" does not lead to "/homework".
    const bool isAtEdge = pattern.empty() || delimiters.find(pattern[0]) != pattern.npos;
    // An asterisk can also cover deeper folders, so what follows it is not compared.
    return pattern.starts_with(anyCharacters) || (directory.empty() && isAtEdge);
}

static bool matchPath(std::string_view highLevel, std::string_view lowLevel, std::string_view pattern,
                      std::string_view delimiters)
{
    if (hasUnicodeTag(highLevel) != hasUnicodeTag(pattern)) return false;
    // Both tags are removed, or the one of the low level would end up in the middle of the path.
    const std::string directory = std::string(withoutUnicodeTag(highLevel)).append(withoutUnicodeTag(lowLevel));
    return leadsTo(directory, withoutUnicodeTag(pattern), delimiters);
}

bool matchPathPattern(std::string_view highLevel, std::string_view lowLevel, std::string_view pattern)
{
    return matchPath(highLevel, lowLevel, pattern, "/\\");
}

bool matchUniPathPattern(std::string_view highLevel, std::string_view lowLevel, std::string_view pattern,
                         char delimiter)
{
    return matchPath(highLevel, lowLevel, pattern, {&delimiter, 1});
}
