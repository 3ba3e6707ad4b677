/*
 * Matches names and paths against patterns with asterisks and question marks. The matchers expect
 * patterns that encodePattern has prepared, in which wildcards are control characters, so a real
 * asterisk in a name is just text. Names and patterns may carry the Unicode tag, and both must
 * agree on it.
 */
#include "kernel/pattern.h"

#include "kernel/unicode.h"

static const std::string tag(unicodeTag);

static bool matches(std::string_view text, std::string_view pattern)
{
    return matchPattern(text, encodePattern(pattern));
}

TEST(Patterns, AsterisksAndQuestionMarks)
{
    // A question mark takes one character, not one byte: ä has two bytes and € three, yet each
    // fills a single one. The last row passes a wildcard that is already encoded.
    const std::tuple<const char*, const char*, bool> cases[] = {
        {"", "", true},           {"", "*", true},
        {"", "?", false},         {"abc", "abc", true},
        {"abc", "ab", false},     {"ab", "abc", false},
        {"abc", "a*", true},      {"abc", "*c", true},
        {"abcbc", "a*bc", true},  {"abcbd", "a*bc", false},
        {"abc", "a?c", true},     {"ac", "a?c", false},
        {"abc", "***", true},     {"abc", "*?*?*?*", true},
        {"ab", "*?*?*?*", false}, {"mississippi", "m*iss*ip*i", true},
        {"äö", "??", true},       {"ä", "??", false},
        {"€", "*??", false},      {"a*b", "a\x18", true},
    };
    for (const auto& [text, pattern, expected] : cases)
        EXPECT_EQ(matches(text, pattern), expected) << text << " " << pattern;
}

TEST(Patterns, ManyAsterisksTakeNoTime)
{
    std::string pattern;
    // Trying each way to spread 500 asterisks over 8000 letters would practically never end, so
    // the matcher must not go back through all of them.
    for (int i = 0; i < 500; i++) pattern += "*a";
    EXPECT_FALSE(matches(std::string(8000, 'a'), pattern + "b"));
    EXPECT_TRUE(matches(std::string(8000, 'a'), pattern));
}

TEST(Patterns, TheUnicodeTagMustAgree)
{
    const std::string any = encodePattern("*");
    EXPECT_TRUE(matchPattern("name" + tag, any + tag));
    EXPECT_FALSE(matchPattern("name" + tag, any));
    EXPECT_FALSE(matchPattern("name", any + tag));
    // A tagged pattern is not encoded; its asterisk stays an ordinary character.
    EXPECT_EQ(encodePattern("a*" + tag), "a*" + tag);
    EXPECT_EQ(decodePattern(encodePattern("a*b?")), "a*b?");
}

TEST(Patterns, PrefixesBoundAScan)
{
    std::string low, high;
    EXPECT_EQ(patternPrefix(encodePattern("*a"), 4, low, high), PATTERN_ANY);
    // The fixed part ab gives the lower bound, and the upper one is filled with FF up to the given
    // length of 4. Exact patterns use the text for both, even if it is longer.
    EXPECT_EQ(patternPrefix(encodePattern("ab?d*"), 4, low, high), PATTERN_PREFIX);
    EXPECT_EQ(low + "," + high, "ab,ab\xFF\xFF");
    EXPECT_EQ(patternPrefix("", 4, low, high), PATTERN_EXACT);
    EXPECT_EQ(patternPrefix("abc" + tag, 4, low, high), PATTERN_EXACT);
    EXPECT_EQ(high, "abc" + tag);
    // A wildcard at the very start gives -1, not 0.
    EXPECT_EQ(patternPrefixLen(encodePattern("?")), -1);
    EXPECT_EQ(patternPrefixLen(encodePattern("a?")), 1);
}

TEST(Patterns, DirectoriesOnTheWayToWhatIsWanted)
{
    // A directory counts if the wanted path is the directory itself or can lie below it. Whole
    // names must agree, so /home/joe/doc does not lead to docs, and a directory below the wanted
    // one is not on the way.
    const std::tuple<const char*, const char*, const char*, bool> cases[] = {
        {"/", "home", "/home/joe/docs", true},
        {"/home", "/joe", "/home/joe/docs/", true},
        {"/home/joe/", "docs", "/home/joe/docs", true},
        {"/home/joe", "/doc", "/home/joe/docs", false},
        {"/home/joe/docs", "/old", "/home/joe/docs", false},
        {"/home", "/jim", "/home/joe/docs", false},
        {"/home", "/jim", "/home/j?m/docs", true},
        {"/home", "/joe", "/home/joe*", true},
        {"/home/joe", "/docs", "/home/*", true},
        {"/", "", "/home", true},
        {"\\dir", "\\sub", "\\dir\\sub\\x", true},
    };
    for (const auto& [highLevel, lowLevel, pattern, expected] : cases) {
        const std::string encoded = encodePattern(pattern);
        EXPECT_EQ(matchPathPattern(highLevel, lowLevel, encoded), expected) << highLevel << lowLevel << " " << pattern;
        // Each pattern starts with its own delimiter, a slash or a backslash.
        const char delimiter = pattern[0];
        EXPECT_EQ(matchUniPathPattern(highLevel + tag, lowLevel + tag, encoded + tag, delimiter), expected) << pattern;
    }
    // With a slash as the delimiter, the backslash belongs to the name c\d, so the directory c is
    // a different one.
    EXPECT_FALSE(matchUniPathPattern("/a/b" + tag, "/c" + tag, "/a/b/c\\d" + tag, '/'));
}
