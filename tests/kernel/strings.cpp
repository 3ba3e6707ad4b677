/*
 * Checks text helpers against small examples of input and result. The helpers for lists take one
 * item from the front of a string_view and shorten the view, so pieces() can call them in a loop
 * until nothing is left, and its brackets make blanks and empty items visible.
 */
#include "kernel/strings.h"

TEST(Strings, AbbreviationsNeedTheirMinimum)
{
    EXPECT_TRUE(strAbbrevMatch("FORM", "FORMAT", 4));
    EXPECT_TRUE(strAbbrevMatch("FORMAT", "FORMAT", 6));
    EXPECT_FALSE(strAbbrevMatch("FOR", "FORMAT", 4));
    EXPECT_FALSE(strAbbrevMatch("FORMATS", "FORMAT", 4));
    EXPECT_FALSE(strAbbrevMatch("form", "FORMAT", 1));
    EXPECT_FALSE(strAbbrevMatch("", "FORMAT", 0));
}

TEST(Strings, OnlyLettersOfAsciiChangeTheirCase)
{
    // The characters beside the letters in ASCII show a range that is one too wide.
    EXPECT_EQ(strUpper("a[z`{ü1"), "A[Z`{ü1");
    EXPECT_EQ(strLower("A@Z[Ü1"), "a@z[Ü1");
}

TEST(Strings, WhatANameAndAPrefixMayBe)
{
    EXPECT_TRUE(strIsValidName("A_1.B-+&"));
    for (const char* name : {"", "a", "A B", "Ü"}) EXPECT_FALSE(strIsValidName(name)) << name;
    EXPECT_EQ(strFirstInvalidChar("AB*C?"), '*');
    EXPECT_EQ(strFirstInvalidChar("AB"), 0);
    // A level between dots has 1 to 8 characters: @2345678 has 8, A23456789 below has 9.
    for (const char* prefix : {"A", "#A-1.$B.@2345678"}) EXPECT_TRUE(strIsValidPrefix(prefix)) << prefix;
    for (const char* prefix : {"", ".", "A.", ".A", "A..B", "1A", "-A", "A23456789", "A_B"})
        EXPECT_FALSE(strIsValidPrefix(prefix)) << prefix;
}

template <typename Take> static std::string pieces(std::string_view text, Take take)
{
    std::string result;
    for (std::string_view item; take(text, item);) result += "[" + std::string(item) + "]";
    return result;
}

TEST(Strings, ListsAreTakenApart)
{
    // These helpers have no flag for the end, so an empty item ends the loop.
    const auto words = [](std::string_view& text, std::string_view& item) {
        return !(item = strNextWord(text)).empty();
    };
    const auto tokens = [](std::string_view& text, std::string_view& item) {
        return !(item = strNextToken(text)).empty();
    };
    EXPECT_EQ(pieces(" a\t'b c'  d\n", words), "[a]['b][c'][d]");
    EXPECT_EQ(pieces(" a 'b \" c' \"d'\"e 'f", tokens), "[a][b \" c][d'][e][f]");
    EXPECT_EQ(pieces(" a , b c,,d,", strNextCommaItem), "[a][b c][][d]");
    EXPECT_EQ(pieces("a , 'b,c' ,\"d'\",'', e f ,", psNextListItem), "[a][b,c][d'][][e f]");
    EXPECT_EQ(pieces("", psNextListItem), "");
}

TEST(Strings, PaddingCountsCharacters)
{
    // The ü takes two bytes in UTF-8, so 5 bytes count as 4 characters and 2 blanks are added.
    EXPECT_EQ(padString("über", 6, Pad::left) + "|", "über  |");
    EXPECT_EQ(padString("über", 6, Pad::right), "  über");
    EXPECT_EQ(padString("über", 7, Pad::centre) + "|", " über  |");
    EXPECT_EQ(padString("too long", 3, Pad::right), "too long");
}

TEST(Strings, NumbersAreWholeTexts)
{
    EXPECT_EQ(aToInt64("18446744073709551615"), 18446744073709551615u);
    for (const char* text : {"", "18446744073709551616", "12x", "-1", " 1"}) EXPECT_EQ(aToInt64(text), 0u) << text;
}
