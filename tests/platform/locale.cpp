/*
 * Checks that text is converted between character sets, and that characters, cut sequences and
 * names that cannot be converted give an error.
 */
#include "platform/locale.h"

TEST(Locale, CodePagesAreConvertedWholeOrNotAtAll)
{
    std::string result;
    EXPECT_EQ(convertCodePage("gr\u00fcn", "UTF-8", "ISO-8859-1", result), 0);
    EXPECT_EQ(result, "gr\xFCn");
    EXPECT_EQ(convertCodePage(std::string(1000, '\xFC'), "ISO-8859-1", "UTF-8", result), 0);
    // Each byte becomes two in UTF-8, so the output outgrows the input.
    EXPECT_EQ(result.size(), 2000u);
    EXPECT_NE(convertCodePage("\u20ac", "UTF-8", "ISO-8859-1", result), 0); // ISO-8859-1 lacks this character
    EXPECT_NE(convertCodePage("gr\xC3", "UTF-8", "ISO-8859-1", result), 0); // cut inside a character
    EXPECT_NE(convertCodePage("a", "UTF-8", "NO-SUCH-PAGE", result), 0);
}
