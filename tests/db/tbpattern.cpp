#include "db/tbpattern.h"

#include "kernel/unicode.h"

TEST(ColumnPatterns, AValueFitsOneItemOfTheList)
{
    const std::string tag(unicodeTag);
    const std::tuple<std::string, tbNames, std::string, bool> cases[] = {
        {"A*, B?1", tbNames::plain, "ALPHA", true},
        {"A*, B?1", tbNames::plain, "BX1", true},
        {"A*, B?1", tbNames::plain, "BX2", false},
        {"", tbNames::plain, "A", false},
        {"*", tbNames::plain, "A" + tag, false},
        {"*", tbNames::unicode, "A" + tag, true},
        {"*", tbNames::unicode, "A", false},
        {"x,\u00fc?e*", tbNames::unicode, "\u00fcber" + tag, true},
        {"\u00fc?a*", tbNames::unicode, "\u00fcber" + tag, false},
    };
    for (const auto& [list, names, value, expected] : cases)
        EXPECT_EQ(tbPatterns(list, names).match(value), expected) << list << " " << value;
}
