/*
 * Checks how the condition of a script line is compared with a return code, by name, by severity
 * or by number, and which texts count as a condition at all.
 */
#include "command/rc.h"

TEST(CommandReturnCodes, ConditionsOfScriptsMatchNamesSeveritiesAndNumbers)
{
    // Code 11 matches both its own name and the severity WARNING; zero never matches, not even
    // itself.
    struct {
        const char* condition;
        int code;
        bool matches;
    } const cases[] = {
        {"RC_NOTFOUND", 11, true},
        {"RC_OK, WARNING", 11, true},
        {"WARNINGS", 11, false}, // only whole words count
        {"ERROR", 35, false},
        {"4 WARNING", 11, false}, // a leading number counts alone
        {"4 WARNING", 4, true},
        {"0", 0, false},
        {"", 0, false},
        {"99", 99, true},
    };
    for (const auto& test : cases)
        EXPECT_EQ(admConditionMatches(test.condition, test.code), test.matches)
            << test.condition << " and " << test.code;
}

TEST(CommandReturnCodes, OnlyKnownWordsMakeACondition)
{
    for (const char* valid : {"OK", "RC_NOTFOUND,ERROR", "12 anything"})
        EXPECT_TRUE(admConditionIsValid(valid)) << valid;
    // Names need a comma between them and must be in upper case.
    for (const char* invalid : {"", " , ", "0", "RC_NOTFOUND RC_NOSUCH", "error"})
        EXPECT_FALSE(admConditionIsValid(invalid)) << invalid;
}
