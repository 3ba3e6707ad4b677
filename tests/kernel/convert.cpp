/*
 * Converts strings between ASCII and EBCDIC and between the local, unicode, hexadecimal and utf8
 * forms, and compares the resulting bytes. The EBCDIC calls work in place. A tag at the end of a
 * name marks it as Unicode, and the plain EBCDIC calls then leave it alone.
 */
#include "kernel/convert.h"

#include "kernel/unicode.h"
#include "output/displayname.h"

static const std::string tag(unicodeTag);

TEST(Convert, EbcdicComesBackByteForByte)
{
    std::string label = "VOL1AB0012 .*", wildcards = "\x18\x19", all;
    cvtAsciiToEbcdic(label);
    cvtAsciiToEbcdic(wildcards);
    EXPECT_EQ(label, "\xE5\xD6\xD3\xF1\xC1\xC2\xF0\xF0\xF1\xF2\x40\x4B\x5C");
    EXPECT_EQ(wildcards, "\x18\x19");
    // With each of the 256 byte values, zero included, the round trip works only if both tables
    // are exact inverses.
    for (int byte = 0; byte < 256; byte++) all += static_cast<char>(byte);
    std::string converted = all;
    cvtAsciiToEbcdic(converted);
    cvtEbcdicToAscii(converted);
    EXPECT_EQ(converted, all);
}

TEST(Convert, TaggedNamesAreLeftAloneUnlessAllIsWanted)
{
    std::string name = "A" + tag;
    cvtAsciiToEbcdic(name);
    cvtEbcdicToAscii(name);
    EXPECT_EQ(name, "A" + tag);
    // The tag is converted along with the name, so the next call no longer sees a tagged name and
    // turns everything back.
    cvtAsciiToEbcdicAll(name);
    EXPECT_EQ(name[0], '\xC1');
    cvtEbcdicToAscii(name);
    EXPECT_EQ(name, "A" + tag);
}

// Needs a locale with UTF-8, or the C locale.
TEST(Convert, NamesTakeEveryForm)
{
    // In UTF-8 ü is C3 BC and b is 62, hence C3BC62. A lone FC is not UTF-8, and C3B ends in half
    // a byte.
    const std::tuple<std::string, TextForm, TextForm, std::string> cases[] = {
        {"\u00fcber", TextForm::local, TextForm::unicode, "\u00fcber" + tag},
        {"\u00fcber" + tag, TextForm::unicode, TextForm::local, "\u00fcber"},
        {"\u00fcb" + tag, TextForm::unicode, TextForm::hexadecimal, "C3BC62"},
        {"c3BC62", TextForm::hexadecimal, TextForm::unicode, "\u00fcb" + tag},
        {tag, TextForm::unicode, TextForm::local, ""},
        {"\xFC"
         "ber",
         TextForm::local, TextForm::unicode, ""},
        {"C3B", TextForm::hexadecimal, TextForm::utf8, ""},
        {"XY", TextForm::hexadecimal, TextForm::utf8, ""},
    };
    for (const auto& [text, from, to, expected] : cases) {
        std::string result = text;
        // An empty expectation means failure, except for the bare tag, which is a valid empty
        // name.
        const bool isPossible = !expected.empty() || text == tag;
        EXPECT_EQ(psConvertStr(result, from, to, result), isPossible ? 0 : 9) << text;
        EXPECT_EQ(result, isPossible ? expected : "...");
    }
    EXPECT_EQ(outDisplayName("\xFC"), "\xFC");
    EXPECT_EQ(outDisplayName("\u00fc" + tag), "\u00fc");
    EXPECT_EQ(outDisplayName("\xFC" + tag), "...");
}
