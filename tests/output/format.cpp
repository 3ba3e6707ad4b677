/*
 * Checks how dates, times and numbers are written under the format options. These are global and
 * take effect at the next call, so the tests that change them set format 1 again at the end.
 */
#include "output/format.h"

#include "kernel/options.h"

TEST(Formats, DatesAndTimesFollowTheirOptions)
{
    const Date date{124, 3, 5, 23, 5, 9};
    const char* const expected[] = {"03/05/2024 23:05:09", "05/03/2024 23.05.09", "2024-03-05 23h05m09",
                                    "05.03.2024 11:05:09 PM"};
    for (int format = 1; format <= 4; format++) {
        options.dateFormat = options.timeFormat = format;
        EXPECT_EQ(dateTimeStr(date), expected[format - 1]);
    }
    options.dateFormat = options.timeFormat = 1;
    EXPECT_EQ(dateTimeStr(noDate) + fmtDateStr(foreverDate) + fmtTimeStr(noDate), "");
}

TEST(Formats, NumbersAreGrouped)
{
    EXPECT_EQ(outFmtNumber(0), "0");
    EXPECT_EQ(outFmtNumber(999), "999");
    EXPECT_EQ(outFmtNumber(1000), "1,000");
    EXPECT_EQ(outFmtNumber64(18446744073709551615u), "18,446,744,073,709,551,615");
    EXPECT_EQ(outFmtNumber(1234567, 9), "1,234,567");
    // "1,234,567" needs nine characters. In a width of eight the field is filled with plus signs
    // instead of showing a shortened number.
    EXPECT_EQ(outFmtNumber(1234567, 8), "++++++++");
    EXPECT_EQ(outFmtNumber(123456, 0, 2), "1,234.56");
    EXPECT_EQ(outFmtNumber(5, 0, 2), "0.05");
    // Rounding comes before grouping and before the sign is chosen, so -0.001 becomes 0.00 without
    // a minus.
    EXPECT_EQ(outFmtFloat(-1234.996, 2), "-1,235.00");
    EXPECT_EQ(outFmtFloat(-0.001, 2), "0.00");
    const char* const expected[] = {"1,234.56", "1.234,56", "1 234,56", "1 234.56", "1'234.56", "1234.56"};
    for (int format = 1; format <= 6; format++) {
        options.numberFormat = format;
        EXPECT_EQ(outFmtFloat(1234.56, 2), expected[format - 1]);
    }
    options.numberFormat = 1;
}
