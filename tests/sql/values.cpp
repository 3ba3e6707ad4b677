/*
 * Checks how SQL values are read from texts and shown again, and how they compare, convert,
 * calculate and are stored. Many tests run a table of cases through small helpers that parse the
 * operands, call one function and turn result and value into a text, so that expectations are
 * plain strings such as "fails" or "0.33333". The helpers share settings(), which cuts instead of
 * rounding unless a test asks otherwise. Further tests draw random operands and ask SQLite the
 * same question, after bringing differences such as overflow to one form.
 */
#include <sqlite3.h>

#include <random>

#include "kernel/date.h"
#include "kernel/unicode.h"
#include "sql/sqlvalue.h"

// ---- Support -------------------------------------------------------------------------------------------------------

namespace
{
// Type 0 is YESNO with three values; another number means SHORT, which has the first two. Names
// are looked up without regard to case and just among the values of the asked type, so UNCERTAIN
// is 2 in type 0 and gives -1 in type 1.
struct YesNo final : SqlEnumTexts { // two types with the same first two values
    static constexpr std::string_view values[] = {"NO", "YES", "UNCERTAIN"};

    std::string_view typeText(int type) const override { return type == 0 ? "YESNO" : "SHORT"; }
    std::string_view valueText(int, int ordinal) const override { return values[ordinal]; }
    int valueCount(int type) const override { return type == 0 ? 3 : 2; }
    int findTypeValue(int type, std::string_view name) const override
    {
        for (int i = 0; i < valueCount(type); i++)
            if (strncasecmp(values[i].data(), name.data(), std::max(values[i].size(), name.size())) == 0) return i;
        return -1;
    }
};
} // namespace

static const YesNo yesNo;

// The fixed moment makes conversions repeatable that need a current date: the time 10:11 becomes
// the timestamp 2024-03-01 10:11. The settings keep a pointer to yesNo, which is static and so
// outlives them.
static SqlSettings settings(bool rounds = false, SqlDateFormat format = SqlDateFormat::iso)
{
    return {rounds, format, true, {{2024, 3, 1}, {}}, &yesNo};
}

static SqlType interval(SqlTypeCode code, int digits = 2, int fraction = 0)
{
    return SqlType::make(code, digits, fraction);
}
static const SqlType daySecond = interval(SqlTypeCode::dayToSecond, 2, 6),
                     yearMonth = interval(SqlTypeCode::yearToMonth), days = interval(SqlTypeCode::day, 5),
                     hours = interval(SqlTypeCode::hour, 5), months = interval(SqlTypeCode::month, 5),
                     yesNoType = SqlType::enumerated(0);

// For operands that have to be valid. A text that is cut counts as a failure here too, so a wrong
// operand shows up by itself and not as a puzzling result later.
static SqlValue value(std::string_view text, const SqlType& type)
{
    SqlValue parsed;
    EXPECT_EQ(sqlParse(text, parsed, type, settings()), SqlResult::ok) << text;
    return parsed;
}

// Brings result code and value into one string. A cut value is shown with "..." behind it; when
// there is no result, the value is not looked at, since it may hold anything.
static std::string shown(SqlResult result, const SqlValue& value, const SqlType& type, const SqlSettings& with)
{
    if (result == SqlResult::divisionByZero) return "by zero";
    if (result == SqlResult::failed) return "fails";
    return sqlText(value, type, with) + (result == SqlResult::cut ? "..." : "");
}

static std::string read(std::string_view text, const SqlType& type, const SqlSettings& with = settings())
{
    SqlValue value;
    const SqlResult result = sqlParse(text, value, type, with);
    return shown(result, value, type, with);
}

// `rounds` applies to the conversion alone. The source is parsed and the target shown with the
// default settings, so a rounded digit can only stem from sqlConvert.
static std::string converted(std::string_view text, const SqlType& from, const SqlType& to, bool rounds = false)
{
    SqlValue target;
    const SqlResult result = sqlConvert(value(text, from), from, target, to, settings(rounds));
    return shown(result, target, to, settings());
}

static std::string calculated(std::string_view a, const SqlType& typeOfA, char operation, std::string_view b,
                              const SqlType& typeOfB, const SqlType& type, bool rounds = false)
{
    SqlValue result = value(a, typeOfA); // the result can be one of the operands
    // The position of the character becomes the enumerator, + being 0 and % being 4. The string
    // must keep the order of SqlArithmetic, and `operation` must be one of its five characters, or
    // the cast gives a meaningless value.
    const auto arithmetic = static_cast<SqlArithmetic>(std::string_view("+-*/%").find(operation));
    // `result` is the left operand and the target at once, so sqlCalculate must not write the
    // target before it has read the operand.
    const SqlResult code = sqlCalculate(arithmetic, result, value(b, typeOfB), result, type, settings(rounds));
    return shown(code, result, type, settings());
}

static int compared(std::string_view a, const SqlType& typeOfA, std::string_view b, const SqlType& typeOfB)
{
    const SqlValue left = value(a, typeOfA), right = value(b, typeOfB);
    const int order = sqlCompare(left, right);
    EXPECT_EQ(order > 0, sqlCompare(right, left) < 0);
    // Equal values need equal hashes, or a search by hash would miss matches such as 5 and 5.00. A
    // floating number against an exact one is exempt: 0.5 as DOUBLE and as DECIMAL compare equal,
    // but their hashes may differ.
    EXPECT_TRUE(order != 0 || typeOfA.isReal() != typeOfB.isReal() || sqlHash(left) == sqlHash(right));
    // sqlCompare promises a sign and no particular number, so the result is brought to -1, 0 or 1
    // for the tables.
    return (order > 0) - (order < 0);
}

static constexpr SqlType decimal52 = SqlType::decimal(5, 2), decimal310 = SqlType::decimal(31);

// ---- Texts that are values -----------------------------------------------------------------------------------------

struct Read {
    const char* text;
    SqlType type;
    // The string that shown() makes, so "fails" and a trailing "..." are outcomes and not texts of
    // values.
    const char* expected;
};

TEST(SqlValues, AreReadFromTextsAndShown)
{
    const Read cases[] = {
        {" true ", sqlBoolean, "TRUE"},
        {"T", sqlBoolean, "fails"},
        {"", sqlBoolean, "fails"},
        {"32767", sqlSmallint, "32767"},
        {"32767.5", sqlSmallint, "fails"},
        {"-32768.9", sqlSmallint, "fails"},
        {"-12.9", sqlSmallint, "-12"},
        {"2.5E3", sqlInteger, "2500"},
        {"-2147483648", sqlInteger, "-2147483648"},
        {"1e", sqlInteger, "fails"},
        {"1E00005", sqlInteger, "100000"},
        {"1E12345", sqlInteger, "fails"},
        {"1.2.3", sqlInteger, "fails"},
        {"+", sqlInteger, "fails"},
        {"123.456", decimal52, "123.45"},
        {"1234.5", decimal52, "fails"},
        {"-.5", decimal52, "-0.50"},
        {"0", decimal52, "0.00"},
        {".05", SqlType::decimal(2, 2), ".05"},
        {"1234567890123456789012345678901", decimal310, "1234567890123456789012345678901"},
        {"12345678901234567890123456789012", decimal310, "fails"},
        {"1E-40", decimal52, "0.00"},
        {"1E31", decimal310, "fails"},
        {"1234.5", sqlDouble, "+1.23450000000000E+003"},
        {"-0.001", sqlDouble, "-1.00000000000000E-003"},
        {"0", sqlDouble, "+0.00000000000000E+000"},
        {"1.7976931348623157E308", sqlDouble, "+1.79769313486231E+308"},
        {"1.8E308", sqlDouble, "fails"},
        {"1E-308", sqlDouble, "fails"},
        {"ab", SqlType::character(5), "ab   "},
        {"abcdefg", SqlType::character(5), "abcde..."},
        {"abcde   ", SqlType::varchar(5), "abcde"},
        {"abc\u00E4", SqlType::varchar(4), "abc..."},
        {"2000-02-29", sqlDateType, "2000-02-29"},
        {"02/29/2000", sqlDateType, "2000-02-29"},
        {"29.02.2000", sqlDateType, "2000-02-29"},
        {"00-1-5", sqlDateType, "2000-01-05"},
        {"51-1-5", sqlDateType, "1951-01-05"},
        {"2000-2-30", sqlDateType, "fails"},
        {"2000-02/01", sqlDateType, "fails"},
        {"2000-02-01x", sqlDateType, "fails"},
        {"2000-02-01 ", sqlDateType, "2000-02-01"},
        {"7:5", sqlTimeType, "07:05:00"},
        {"24:00", sqlTimeType, "00:00:00"},
        {"24:00:01", sqlTimeType, "fails"},
        {"12.30.15", sqlTimeType, "12:30:15"},
        {"12:30:15.5", sqlTimeType, "12:30:15"},
        {"12:30:15x", sqlTimeType, "fails"},
        {"12am", sqlTimeType, "00:00:00"},
        {"12 PM", sqlTimeType, "12:00:00"},
        {"0 pm", sqlTimeType, "fails"},
        {"13 PM", sqlTimeType, "fails"},
        {"2000-12-31-23.59.58.123456", sqlTimestamp, "2000-12-31 23:59:58.123456"},
        {"2000-12-31 23:59:58.12", sqlTimestamp, "2000-12-31 23:59:58.120000"},
        {"31.12.2000", sqlTimestamp, "2000-12-31 00:00:00.000000"},
        {"2000-12-31 ", sqlTimestamp, "2000-12-31 00:00:00.000000"},
        {"2000-12-31T10:00", sqlTimestamp, "fails"},
        {"1 02:03:04.5", daySecond, "1 02:03:04.500000"},
        {"-1 02:03:04", daySecond, "-1 02:03:04.000000"},
        {"1 02:03", daySecond, "fails"},
        {"1 24:00:00", daySecond, "fails"},
        {"3-6", yearMonth, "3-06"},
        {"3-12", yearMonth, "fails"},
        {"3-06", interval(SqlTypeCode::year), "fails"},
        {"1.1234567", interval(SqlTypeCode::second, 2, 3), "1.123"},
        {"100", interval(SqlTypeCode::hour, 2), "fails"},
        {"100", interval(SqlTypeCode::hour, 3), "100"},
        {"-25:30", interval(SqlTypeCode::hourToMinute), "-25:30"},
        {" yes ", yesNoType, "YES"},
        {"maybe", yesNoType, "fails"},
    };
    for (const Read& each : cases)
        EXPECT_EQ(read(each.text, each.type), each.expected) << each.text << " as " << sqlTypeText(each.type, &yesNo);

    // With rounding, a half goes away from zero: -0.005 becomes -0.01. Rounding can also carry
    // through all fields of an interval, as in the last line, where 23:59:59.9999999 with three
    // fraction digits becomes a full day.
    EXPECT_EQ(read("123.456", decimal52, settings(true)), "123.46");
    EXPECT_EQ(read("-0.005", decimal52, settings(true)), "-0.01");
    EXPECT_EQ(read("1.23456", interval(SqlTypeCode::second, 2, 3), settings(true)), "1.235");
    EXPECT_EQ(read("0 23:59:59.9999999", interval(SqlTypeCode::dayToSecond, 2, 3), settings(true)), "1 00:00:00.000");
}

TEST(SqlValues, EveryDateFormatIsReadAgain)
{
    // The times cover the edges of a 12-hour clock: just after midnight, after 1 PM and noon. The
    // fractions 250 and 999999 show whether leading zeros are kept and all six digits used.
    const SqlMoment moments[] = {
        {{2000, 1, 5}, {0, 15, 0, 0}}, {{2000, 12, 31}, {13, 5, 9, 250}}, {{1, 1, 1}, {12, 0, 0, 999999}}};
    // The first index is the number of the SqlDateFormat, the second that of the moment. In the
    // second format the hour after midnight is written as 00 with AM, while noon is 12 with PM.
    const char* texts[][3] = {
        {"2000-01-05 00:15:00.000000", "2000-12-31 13:05:09.000250", "0001-01-01 12:00:00.999999"},
        {"01/05/2000 00:15:00.000000 AM", "12/31/2000 01:05:09.000250 PM", "01/01/0001 12:00:00.999999 PM"},
        {"05.01.2000 00.15.00.000000", "31.12.2000 13.05.09.000250", "01.01.0001 12.00.00.999999"},
    };
    for (int format = 0; format < 3; format++)
        for (int i = 0; i < 3; i++) {
            const SqlSettings with = settings(false, static_cast<SqlDateFormat>(format));
            SqlValue value;
            value.setTimestamp(moments[i]);
            const std::string text = sqlText(value, sqlTimestamp, with);
            EXPECT_EQ(text, texts[format][i]);
            // Timestamps fill their display width exactly, 26 characters in the first format and
            // 29 in the second, where a blank and AM or PM are added.
            EXPECT_EQ(text.size(), sqlDisplayWidth(sqlTimestamp, with.dateFormat));
            EXPECT_EQ(read(text, sqlTimestamp, with), text);
        }
}

// ---- Types ---------------------------------------------------------------------------------------------------------

TEST(SqlTypes, KeepWithinTheirLimitsAndTellTheirNamesAndWidths)
{
    // SqlType::make brings lengths into their limits instead of refusing them: NUMERIC(40,2)
    // becomes NUMERIC(31,2), and a scale of 9 is lowered to the 5 digits of its DECIMAL. Exact
    // numbers and intervals store two digits in a byte, with half a byte for the sign: five digits
    // take 3 bytes. DAY(2) TO SECOND(6) has 2 + 2 + 2 + 2 + 6 = 14 digits and takes 8.
    const struct {
        SqlTypeCode code;
        int length, scale;
        const char* text;
        int width, storedLength;
    } cases[] = {
        {SqlTypeCode::integer, 0, 0, "INTEGER", 11, 4},
        {SqlTypeCode::smallint, 0, 0, "SMALLINT", 6, 2},
        {SqlTypeCode::numeric, 40, 2, "NUMERIC(31,2)", 33, 16},
        {SqlTypeCode::decimal, 5, 9, "DECIMAL(5,5)", 7, 3},
        {SqlTypeCode::character, 300, 0, "CHAR(250)", 250, 250},
        {SqlTypeCode::varchar, 5000, 0, "VARCHAR(2000)", 2000, 2000},
        {SqlTypeCode::dayToHour, 0, 0, "INTERVAL DAY(2) to HOUR", 6, 3},
        {SqlTypeCode::dayToSecond, 2, 6, "INTERVAL DAY(2) TO SECOND(6)", 19, 8},
        {SqlTypeCode::second, 2, 0, "INTERVAL SECOND(2,0)", 3, 2},
        {SqlTypeCode::year, 4, 6, "INTERVAL YEAR(4)", 5, 3},
        {SqlTypeCode::enumerated, 0, 0, "ENUMERATED(YESNO)", 18, 4},
        {SqlTypeCode::enumerated, -1, 0, "ENUMERATED(Unresolved)", 18, 4},
        {SqlTypeCode::doublePrecision, 0, 0, "DOUBLE", 22, 8},
    };
    for (const auto& each : cases) {
        const SqlType type = SqlType::make(each.code, each.length, each.scale);
        EXPECT_EQ(sqlTypeText(type, &yesNo), each.text);
        EXPECT_EQ(sqlDisplayWidth(type, SqlDateFormat::iso), each.width) << each.text;
        EXPECT_EQ(sqlStoredLength(type), each.storedLength) << each.text;
    }
    EXPECT_EQ(sqlDisplayWidth(sqlTimeType, SqlDateFormat::usa), 11);
}

TEST(SqlTypes, TheCommonTypeHoldsBoth)
{
    // For exact numbers the common type keeps the larger scale and the larger count of digits
    // before the point. SMALLINT has up to 5 of them, so with DECIMAL(3,2) the result is
    // DECIMAL(7,2). Where the sum exceeds 31 digits, the scale is kept and the digits before the
    // point give way. Intervals take the widest span of fields, but months and days have nothing
    // in common.
    const struct {
        SqlType a, b;
        const char* common;
    } cases[] = {
        {sqlSmallint, sqlInteger, "INTEGER"},
        {sqlSmallint, SqlType::decimal(3, 2), "DECIMAL(7,2)"},
        {SqlType::decimal(31, 0), SqlType::decimal(31, 10), "DECIMAL(31,10)"},
        {SqlType::decimal(3, 2), {SqlTypeCode::numeric, 1, 3}, "NUMERIC(4,2)"},
        {SqlType::decimal(3, 2), {SqlTypeCode::real}, "REAL"},
        {{SqlTypeCode::floating}, sqlDouble, "DOUBLE"},
        {SqlType::character(10), SqlType::varchar(4), "VARCHAR(10)"},
        {interval(SqlTypeCode::dayToHour, 2), interval(SqlTypeCode::minute, 7), "INTERVAL DAY(7) to MINUTE"},
        {yesNoType, yesNoType, "ENUMERATED(YESNO)"},
        {yesNoType, SqlType::enumerated(1), "none"},
        {sqlDateType, sqlTimestamp, "none"},
        {yearMonth, days, "none"},
        {sqlInteger, SqlType::varchar(4), "none"},
        {{}, {}, "none"},
    };
    for (const auto& each : cases) {
        // The common type must not depend on the order of the operands, so each pair is also tried
        // the other way round.
        for (const auto& [a, b] : {std::pair(each.a, each.b), std::pair(each.b, each.a)}) {
            SqlType common;
            EXPECT_EQ(sqlCommonType(a, b, common) ? sqlTypeText(common, &yesNo) : "none", each.common);
        }
    }
}

// ---- Comparing and converting --------------------------------------------------------------------------------------

TEST(SqlValues, CompareByWhatTheyMean)
{
    const SqlType char3 = SqlType::character(3), varchar = SqlType::varchar(40);
    // 10 to the power of 30 against a number with 30 decimals cannot be brought to one scale
    // within 31 digits, so this comparison needs another way. Bytes compare as unsigned, which
    // puts \x80 after a. The two long texts agree in their first 18 bytes. Blanks are padded when
    // one side is CHAR, but not between two VARCHAR values, where "ab" is less than "ab " with its
    // blank.
    const struct {
        const char* a;
        SqlType typeOfA;
        const char* b;
        SqlType typeOfB;
        int order;
    } cases[] = {
        {"5", sqlInteger, "5.00", decimal52, 0},
        {"-5", decimal52, "-3", sqlInteger, -1},
        {"-5", decimal52, "-3", SqlType::decimal(3, 1), -1},
        {"0", decimal52, "0.001", SqlType::decimal(4, 3), -1},
        {"0", decimal52, "-0.001", SqlType::decimal(4, 3), 1},
        {"1000000000000000000000000000000", decimal310, "1", SqlType::decimal(31, 30), 1},
        {"-1000000000000000000000000000000", decimal310, "-1", SqlType::decimal(31, 30), -1},
        {"0.5", decimal52, "0.5", sqlDouble, 0},
        {"2", sqlInteger, "2.5", sqlDouble, -1},
        {"ab", char3, "ab", varchar, 0},
        {"ab", varchar, "ab ", varchar, -1},
        {"ab", char3, "ab\t", varchar, 1},
        {"\x80", varchar, "a", varchar, 1},
        {"a text beyond sixteen", varchar, "a text beyond sixty", varchar, -1},
        {"true", sqlBoolean, "false", sqlBoolean, 1},
        {"2000-01-01", sqlDateType, "1999-12-31", sqlDateType, 1},
        {"24", hours, "1", days, 0},
        {"-2", days, "-25", hours, -1},
        {"1.5", interval(SqlTypeCode::second, 2, 3), "1.5", interval(SqlTypeCode::second, 2, 6), 0},
        {"uncertain", yesNoType, "yes", yesNoType, 1},
    };
    for (const auto& each : cases)
        EXPECT_EQ(compared(each.a, each.typeOfA, each.b, each.typeOfB), each.order) << each.a << " and " << each.b;

    SqlValue zero, null;
    zero.setInteger(0);
    // Unlike a comparison in a condition, sqlOrder has a place for null: before the numbers, and
    // equal to another null.
    EXPECT_LT(sqlOrder(null, zero), 0);
    EXPECT_EQ(sqlOrder(null, SqlValue()), 0);
}

TEST(SqlValues, BecomeOtherTypes)
{
    const SqlType char10 = SqlType::character(10), varchar = SqlType::varchar(40);
    // Days count from 0001-01-01 as 1, so 0001-12-31 is 365, and 3652059 is the last date; 0 and
    // 3652060 lie outside. Fractions are cut toward zero, even from a DOUBLE just short of -3. A
    // single field converts to and from numbers, an interval of several fields does not. Values of
    // enumerated types go over by name, so UNCERTAIN has no counterpart in SHORT.
    const struct {
        const char* text;
        SqlType from, to;
        const char* expected;
    } cases[] = {
        {" 12 ", char10, sqlInteger, "12"},
        {"1e3", char10, sqlInteger, "1000"},
        {"40000", varchar, sqlSmallint, "fails"},
        {"40000", sqlInteger, sqlSmallint, "fails"},
        {"12.99", decimal52, sqlInteger, "12"},
        {"-2.9999999999999996", sqlDouble, sqlInteger, "-2"},
        {"3e9", sqlDouble, sqlInteger, "fails"},
        {"1234.5", sqlDouble, decimal52, "fails"},
        {"0.1", sqlDouble, decimal52, "0.10"},
        {"123", sqlInteger, SqlType::decimal(4, 2), "fails"},
        {"12.5", decimal52, sqlDouble, "+1.25000000000000E+001"},
        {"12.5", decimal52, varchar, "12.50"},
        {"2000-12-31", sqlTimestamp, char10, "2000-12-31..."},
        {"2000-12-31 10:11:12.5", sqlTimestamp, sqlDateType, "2000-12-31"},
        {"2000-12-31 10:11:12.5", sqlTimestamp, sqlTimeType, "10:11:12"},
        {"10:11", sqlTimeType, sqlTimestamp, "2024-03-01 10:11:00.000000"},
        {"0001-12-31", sqlDateType, sqlInteger, "365"},
        {"9999-12-31", sqlDateType, sqlSmallint, "fails"},
        {"3652059", sqlInteger, sqlDateType, "9999-12-31"},
        {"3652060", sqlInteger, sqlDateType, "fails"},
        {"0", sqlInteger, sqlDateType, "fails"},
        {"1", sqlInteger, sqlBoolean, "fails"},
        {"90", interval(SqlTypeCode::minute, 3), interval(SqlTypeCode::hourToMinute), "1:30"},
        {"90", interval(SqlTypeCode::minute, 3), hours, "1"},
        {"90", interval(SqlTypeCode::minute, 3), months, "fails"},
        {"1.5", decimal52, interval(SqlTypeCode::second, 2, 3), "1.500"},
        {"7", sqlInteger, daySecond, "fails"},
        {"42", days, sqlInteger, "42"},
        {"1 02:03:04", daySecond, sqlInteger, "fails"},
        {"1", sqlInteger, yesNoType, "YES"},
        {"3", sqlInteger, yesNoType, "fails"},
        {"yes", yesNoType, SqlType::enumerated(1), "YES"},
        {"uncertain", yesNoType, SqlType::enumerated(1), "fails"},
        {"yes", SqlType::enumerated(-1), yesNoType, "YES"}, // several types have this value
        {"uncertain", yesNoType, sqlDouble, "+2.00000000000000E+000"},
    };
    for (const auto& each : cases)
        EXPECT_EQ(converted(each.text, each.from, each.to), each.expected)
            << each.text << " from " << sqlTypeText(each.from, &yesNo) << " to " << sqlTypeText(each.to, &yesNo);
    EXPECT_EQ(converted("12.50", decimal52, sqlInteger, true), "13");

    // A failed conversion must leave the target as it was, here 7. Null is no failure: it converts
    // to every type tried here with ok and makes the target null.
    SqlValue kept = value("7", sqlInteger);
    EXPECT_EQ(sqlConvert(value("nine", varchar), varchar, kept, sqlInteger, settings()), SqlResult::failed);
    EXPECT_EQ(kept.integer(), 7);
    EXPECT_EQ(sqlConvert(SqlValue(), varchar, kept, sqlInteger, settings()), SqlResult::ok);
    EXPECT_TRUE(kept.isNull());
}

// ---- Calculating ---------------------------------------------------------------------------------------------------

TEST(SqlValues, AreCalculatedWith)
{
    const SqlType decimal105 = SqlType::decimal(10, 5), dayHour = interval(SqlTypeCode::dayToHour);
    // The remainder takes the sign of the left operand: -7 % 2 is -1. The smallest INTEGER divided
    // by -1 does not fit, yet its remainder is 0. Adding months stays within the month reached:
    // March 31 less one month is February 29 in 2000. A DATE takes whole days from hours, so 47
    // hours are one day. A TIME wraps around at midnight and drops the fraction. Intervals
    // calculate in their smallest field: 1 02 is 26 hours, times 3 is 78, or 3 06.
    const struct {
        const char* a;
        SqlType typeOfA;
        char operation;
        const char* b;
        SqlType typeOfB, type;
        const char* expected;
    } cases[] = {
        {"7", sqlInteger, '%', "-2", sqlInteger, sqlInteger, "1"},
        {"-7", sqlInteger, '%', "2", sqlInteger, sqlInteger, "-1"},
        {"5", sqlInteger, '%', "0", sqlInteger, sqlInteger, "by zero"},
        {"-2147483648", sqlInteger, '/', "-1", sqlInteger, sqlInteger, "fails"},
        {"-2147483648", sqlInteger, '%', "-1", sqlInteger, sqlInteger, "0"},
        {"200", sqlSmallint, '*', "200", sqlSmallint, sqlSmallint, "fails"},
        {"2147483647", sqlInteger, '+', "1", sqlInteger, sqlInteger, "fails"},
        {"1", sqlInteger, '/', "3", sqlInteger, decimal105, "0.33333"},
        {"-2", sqlInteger, '/', "3", sqlInteger, decimal105, "-0.66666"},
        {"1", decimal52, '/', "0", decimal52, decimal105, "by zero"},
        {"9999999999999999999999999999999", decimal310, '/', "0.7", SqlType::decimal(2, 1), SqlType::decimal(31),
         "fails"},
        {"7000000000000000000000000000000", decimal310, '/', "7000000000000000000000000000001", decimal310,
         SqlType::decimal(31, 31), ".9999999999999999999999999999998"},
        {"1.25", decimal52, '*', "-0.5", decimal52, decimal105, "-0.62500"},
        {"1.25", decimal52, '-', "3", sqlInteger, decimal105, "-1.75000"},
        {"999.99", decimal52, '+', "0.01", decimal52, decimal52, "fails"},
        {"1e200", sqlDouble, '*', "1e200", sqlDouble, sqlDouble, "fails"},
        {"7.5", decimal52, '%', "2", sqlInteger, sqlDouble, "+1.50000000000000E+000"},
        {"2000-03-31", sqlDateType, '-', "1", months, sqlDateType, "2000-02-29"},
        {"2000-02-29", sqlDateType, '+', "1-0", yearMonth, sqlDateType, "2001-02-28"},
        {"9999-12-31", sqlDateType, '+', "1", days, sqlDateType, "fails"},
        {"0001-01-01", sqlDateType, '-', "1", months, sqlDateType, "fails"},
        {"2000-03-01", sqlDateType, '-', "47", hours, sqlDateType, "2000-02-29"},
        {"1999-12-31 23:59:59", sqlTimestamp, '+', "0 00:00:01.5", daySecond, sqlTimestamp,
         "2000-01-01 00:00:00.500000"},
        {"2000-01-31 10:00", sqlTimestamp, '+', "1", months, sqlTimestamp, "2000-02-29 10:00:00.000000"},
        {"0001-01-01", sqlTimestamp, '-', "0 00:00:00.000001", daySecond, sqlTimestamp, "fails"},
        {"23:59:59", sqlTimeType, '+', "1 00:00:02.9", daySecond, sqlTimeType, "00:00:01"},
        {"00:00:01", sqlTimeType, '-', "25", hours, sqlTimeType, "23:00:01"},
        {"10:00", sqlTimeType, '+', "1", months, sqlTimeType, "fails"},
        {"2000-01-01", sqlDateType, '*', "1", days, sqlDateType, "fails"},
        {"1 02", dayHour, '*', "3", sqlInteger, dayHour, "3 06"},
        {"1 02", dayHour, '/', "4", sqlInteger, dayHour, "0 06"},
        {"1 02", dayHour, '/', "0", sqlInteger, dayHour, "by zero"},
        {"1 02", dayHour, '*', "3.00", decimal52, dayHour, "fails"},
        {"50 00", dayHour, '+', "50 00", dayHour, dayHour, "fails"},
        {"1 02", dayHour, '-', "27", hours, dayHour, "-0 01"},
        {"1 02", dayHour, '+', "1", months, dayHour, "fails"},
    };
    for (const auto& each : cases)
        EXPECT_EQ(calculated(each.a, each.typeOfA, each.operation, each.b, each.typeOfB, each.type), each.expected)
            << each.a << " and " << each.b;
    EXPECT_EQ(calculated("2", sqlInteger, '/', "3", sqlInteger, decimal105, true), "0.66667");
    EXPECT_EQ(calculated("1", sqlInteger, '/', "3", sqlInteger, decimal105, true), "0.33333");

    for (const char* number : {"-32768", "-5", "32767"}) {
        SqlValue negated = value(number, sqlSmallint);
        const SqlResult result = sqlNegate(negated, sqlSmallint);
        // SMALLINT has no 32768, so the smallest value cannot be negated. For that case the next
        // line puts in 32768 itself and compares nothing of the value.
        EXPECT_EQ(result == SqlResult::ok, number != std::string("-32768"));
        EXPECT_EQ(result == SqlResult::ok ? negated.integer() : 32768, -std::stoi(number));
    }
}

TEST(SqlValues, DifferencesOfDatesAreIntervals)
{
    // The difference is counted in whole units of the wanted type and cut toward zero: half a day
    // is 12 hours but 0 months, and 14 months and a bit give 14. From the first to the last date
    // are 3,652,058 days, which fit into DAY(7) but not into the five digits of `days`.
    const struct {
        const char *a, *b;
        SqlType from, type;
        const char* expected;
    } cases[] = {
        {"2000-01-02", "2000-01-01 12:00", sqlTimestamp, hours, "12"},
        {"2000-01-02", "2000-01-01 12:00", sqlTimestamp, months, "0"},
        {"2000-01-01", "2001-03-02 12:00", sqlTimestamp, months, "-14"},
        {"2000-03-01", "2000-02-28", sqlDateType, days, "2"},
        {"0001-01-01", "9999-12-31", sqlDateType, interval(SqlTypeCode::day, 7), "-3652058"},
        {"0001-01-01", "9999-12-31", sqlDateType, days, "fails"},
        {"10:00", "11:30", sqlTimeType, interval(SqlTypeCode::hourToMinute), "-1:30"},
        {"10:00", "11:30", sqlTimeType, months, "fails"},
    };
    for (const auto& each : cases) {
        SqlValue result;
        const SqlResult code =
            sqlDifference(value(each.a, each.from), value(each.b, each.from), result, each.type, settings());
        EXPECT_EQ(shown(code, result, each.type, settings()), each.expected) << each.a << " - " << each.b;
    }
}

TEST(SqlValues, GiveTheirFields)
{
    // A field is taken as it stands in its type, not worked out anew: 42 months give month 42 and
    // year 0. A field that the type lacks is 0. Each field of a negative interval would carry the
    // sign, as the seconds here show.
    const struct {
        const char* text;
        SqlType type;
        SqlField field;
        const char* expected;
    } cases[] = {
        {"2000-12-31 10:20:30.00025", sqlTimestamp, SqlField::second, "30.000250"},
        {"2000-12-31 10:20:30.00025", sqlTimestamp, SqlField::year, "2000"},
        {"2000-12-31 10:20:30.00025", sqlTimestamp, SqlField::hour, "10"},
        {"10:20:30", sqlTimeType, SqlField::second, "30"},
        {"10:20:30", sqlTimeType, SqlField::month, "0"},
        {"-30 02:03:04.5", daySecond, SqlField::second, "-4.500000"},
        {"30 02:03:04.5", daySecond, SqlField::day, "30"},
        {"30 02:03:04.5", daySecond, SqlField::minute, "3"},
        {"30-06", yearMonth, SqlField::month, "6"},
        {"42", months, SqlField::month, "42"},
        {"42", months, SqlField::year, "0"},
    };
    for (const auto& each : cases) {
        SqlValue field;
        sqlExtract(value(each.text, each.type), each.type, each.field, field);
        // The scale comes from the extracted value itself, so the text also shows whether it has a
        // fraction: seconds of a timestamp have six decimals, those of a time none.
        EXPECT_EQ(sqlText(field, SqlType::decimal(20, static_cast<std::uint8_t>(field.scale())), settings()),
                  each.expected)
            << each.text;
    }
}

// ---- Values of columns ---------------------------------------------------------------------------------------------

TEST(SqlValues, KeepTheirTextsApart)
{
    const std::string longText(100, 'x');
    SqlValue column, copy, reference, moved;
    column.setText(longText);
    copy = column;
    // refer shares the text of `column` instead of copying it, as the equal addresses show. The
    // reference is valid just as long as `column` keeps that text.
    reference.refer(column);
    EXPECT_EQ(reference.text().data(), column.text().data());
    moved = SqlValue(reference); // copies the text
    column.setText("short");
    column.setNull();
    // Changing `column` from long to short, to null and back to long must not reach `copy`, which
    // has a text of its own. The new text is one shorter, so that an old length would be noticed.
    column.setText(longText.substr(1));
    EXPECT_EQ(copy.text(), longText);
    EXPECT_EQ(column.text().size(), 99);

    // The new text is a part of the old text of the same value. setText must therefore not release
    // or overwrite its storage before the part is copied. This is tried with a long text and then
    // with a short one.
    moved.setText(moved.text().substr(90));
    EXPECT_EQ(moved.text(), "xxxxxxxxxx");
    reference.setText("abc");
    reference.setText(reference.text().substr(1));
    EXPECT_EQ(reference.text(), "bc");
    // After the move the long text belongs to `reference`. Giving the source a new value must not
    // disturb it.
    reference = std::move(copy);
    copy.setInteger(5);
    EXPECT_EQ(reference.text(), longText);
    reference.setDecimal(SqlDecimal(-1) << 100);
    EXPECT_EQ(reference.number(), SqlDecimal(-1) << 100);
}

TEST(SqlValues, OfACursorAreBroughtToTheirColumns)
{
    // sqlFit returns no result to check, so a value that does not fit its column is adjusted or
    // left alone. 97.3999 loses its further decimals, a text is cut or padded, and 3,000,000,000
    // stays as it is although it is too large for an INTEGER.
    const auto fitted = [](const SqlType& type, auto set) {
        SqlValue value;
        set(value);
        sqlFit(value, type, settings());
        return sqlText(value, type, settings());
    };
    EXPECT_EQ(fitted(SqlType::decimal(4, 1), [](SqlValue& v) { v.setReal(97.3999); }), "97.3");
    EXPECT_EQ(fitted(SqlType::decimal(4, 1), [](SqlValue& v) { v.setInteger(100); }), "100.0");
    EXPECT_EQ(fitted(sqlInteger, [](SqlValue& v) { v.setInteger(3'000'000'000); }), "3000000000");
    EXPECT_EQ(fitted(sqlInteger, [](SqlValue& v) { v.setNull(); }), "");
    EXPECT_EQ(fitted(SqlType::varchar(4), [](SqlValue& v) { v.setText("abc\u00E4"); }), "abc");
    EXPECT_EQ(fitted(SqlType::character(4), [](SqlValue& v) { v.setText("ab"); }), "ab  ");
    EXPECT_EQ(fitted(SqlType::varchar(9), [](SqlValue& v) { v.setText("\u00C4" + std::string(unicodeTag)); }),
              "\u00C4");
    EXPECT_EQ(fitted(sqlTimestamp,
                     [](SqlValue& v) {
                         // Years in a Date count from 1900, so 100 means 2000.
                         v.setTimestamp(Date{100, 12, 31, 23, 59, 58});
                     }),
              "2000-12-31 23:59:58.000000");
    EXPECT_EQ(fitted(sqlTimestamp,
                     [](SqlValue& v) {
                         // Parts beyond their range are lowered to the largest that is valid:
                         // month 13 to 12, day 40 to 31 and hour 25 to 23.
                         v.setTimestamp(SqlMoment{{2000, 13, 40}, {25}});
                     }),
              "2000-12-31 23:00:00.000000");
}

TEST(SqlValues, HaveAStoredForm)
{
    // Integers are stored with the lowest byte first, so 258, which is 0x0102, gives 0201. Exact
    // numbers have one digit in each half byte and end with C for plus or D for minus; -1.25 as
    // DECIMAL(5,2) is 00125 and then D. A zero in front fills up the first byte where the digits
    // would not come out even.
    const struct {
        const char* text;
        SqlType type;
        const char* bytes;
    } cases[] = {
        {"258", sqlSmallint, "0201"},
        {"-2", sqlInteger, "FEFFFFFF"},
        {"-1.25", decimal52, "00125D"},
        {"0", SqlType::decimal(1), "0C"},
        {"1", sqlDouble, "000000000000F03F"},
        {"2000-12-31", sqlDateType, "14000C1F"},
        {"2000-12-31 23:59:58.123456", sqlTimestamp, "14000C1F173B3A0C2238"},
        {"1 02:03:04.5", daySecond, "001020304500000C"},
        {"yes", yesNoType, "01000000"},
    };
    for (const auto& each : cases) {
        const std::string stored = sqlStoredForm(value(each.text, each.type), each.type);
        SqlValue expected;
        // Turns the readable digits into bytes, because the stored form contains zeros and cannot
        // be written as a plain literal. VARCHAR(20) is wide enough for the longest form, the 10
        // bytes of a timestamp.
        EXPECT_EQ(sqlParseHex(each.bytes, expected, SqlType::varchar(20)), SqlResult::ok);
        EXPECT_EQ(stored, expected.text()) << each.text;
        EXPECT_EQ(stored.size(), sqlStoredLength(each.type)) << each.text;
    }
    SqlValue hex;
    // An odd number of digits is filled up with a zero at the end: 414 is read as 41 40, which is
    // A@.
    EXPECT_EQ(sqlParseHex("414", hex, SqlType::varchar(10)), SqlResult::ok);
    EXPECT_EQ(hex.text(), "A@");
    EXPECT_EQ(sqlParseHex("4G", hex, SqlType::varchar(10)), SqlResult::failed);
    EXPECT_EQ(sqlParseHex("41424344", hex, SqlType::character(2)), SqlResult::cut);
    EXPECT_EQ(hex.text(), "AB");
}

// ---- The calendar --------------------------------------------------------------------------------------------------

TEST(SqlDates, EndWithTheCalendar)
{
    // sqlAddMonths tells whether the result is within the years 1 to 9999, and leaves the date
    // unchanged if not. The huge counts at the end would overflow if they were added or negated
    // carelessly.
    const struct {
        SqlDate date;
        std::int64_t months;
        SqlDate expected;
        bool isDate;
    } cases[] = {
        {{2000, 1, 31}, 1, {2000, 2, 29}, true},
        {{9999, 11, 15}, 1, {9999, 12, 15}, true},
        {{9999, 11, 15}, 2, {9999, 11, 15}, false},
        {{1, 2, 1}, -1, {1, 1, 1}, true},
        {{1, 2, 1}, -2, {1, 2, 1}, false},
        {{2000, 1, 1}, 2147483647, {2000, 1, 1}, false},
        {{2000, 1, 1}, INT64_MIN, {2000, 1, 1}, false},
    };
    for (const auto& each : cases) {
        SqlDate date = each.date;
        EXPECT_EQ(sqlAddMonths(date, each.months), each.isDate);
        EXPECT_EQ(date, each.expected) << each.months;
    }
    EXPECT_FALSE(sqlIsDate({1900, 2, 29}));
    EXPECT_FALSE(sqlIsDate({0, 1, 1}));
    // Invalid dates still get a number, that of the nearest valid parts: February 30 counts as
    // February 28 in 2001, and year 0, month 13, day 40 as 0001-12-31.
    EXPECT_EQ(sqlDateOfDay(sqlDayNumber({2001, 2, 30})), (SqlDate{2001, 2, 28}));
    EXPECT_EQ(sqlDateOfDay(sqlDayNumber({0, 13, 40})), (SqlDate{1, 12, 31}));
    EXPECT_EQ(sqlDayName({1995, 12, 31}), std::string("Sunday"));
    EXPECT_EQ(sqlDateOfMoment({{1800, 1, 1}, {}}), noDate); // before every valid date
    EXPECT_EQ(sqlDateOfMoment({{2156, 1, 1}, {}}), foreverDate);
}

TEST(SqlDates, EveryDayHasItsNumber)
{
    // Not a valid date, but the day before the first one. It lets day 1 pass the same check as the
    // others, because 31 is the last day of its month.
    SqlDate before{0, 12, 31};
    for (int day = 1; day <= sqlLastDay; day++) {
        const SqlDate date = sqlDateOfDay(day);
        // A day either follows in its month or is a first after a last. Together with date >
        // before this rules out repeated and skipped days within a month, and leap days in wrong
        // years.
        const bool isNext = date.day == before.day + 1 || (date.day == 1 && before.day == sqlDaysInMonth(before));
        ASSERT_TRUE(isNext && date > before && sqlDayNumber(date) == day) << day;
        before = date;
    }
    EXPECT_EQ(before, (SqlDate{9999, 12, 31}));
}

// ---- Comparison with SQLite ----------------------------------------------------------------------------------------

namespace
{
class Sqlite
{
public:
    Sqlite() { EXPECT_EQ(sqlite3_open(":memory:", &db), SQLITE_OK); }
    ~Sqlite() { sqlite3_close(db); }

    // Returns the first column of the first row as text. The arguments are bound as texts too, so
    // a query that needs integers for a division has to cast them. SQLite answers null when
    // dividing by zero, and this becomes the "by zero" that shown() uses.
    std::string ask(const char* query, const std::vector<std::string>& arguments)
    {
        sqlite3_stmt* statement = nullptr;
        EXPECT_EQ(sqlite3_prepare_v2(db, query, -1, &statement, nullptr), SQLITE_OK) << sqlite3_errmsg(db);
        for (std::size_t i = 0; i < arguments.size(); i++)
            sqlite3_bind_text(statement, static_cast<int>(i + 1), arguments[i].data(),
                              static_cast<int>(arguments[i].size()), SQLITE_TRANSIENT);
        EXPECT_EQ(sqlite3_step(statement), SQLITE_ROW) << sqlite3_errmsg(db);
        const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(statement, 0));
        // The text belongs to the statement, so it has to be copied before sqlite3_finalize.
        const std::string answer = text ? text : "by zero";
        sqlite3_finalize(statement);
        return answer;
    }

private:
    sqlite3* db = nullptr;
};

class SqlSameAsSqlite : public testing::Test
{
protected:
    static constexpr int rounds = 3000;

    int number(int low, int high) { return std::uniform_int_distribution(low, high)(random); }
    // Picks up to `longest` letters, possibly none. A letter listed twice comes twice as often,
    // and one letter may have several bytes.
    std::string word(const std::vector<const char*>& letters, int longest)
    {
        std::string text;
        for (int length = number(0, longest); length > 0; length--)
            text += letters[number(0, static_cast<int>(letters.size()) - 1)];
        return text;
    }

    // The seed differs from run to run. The trace adds it to the message of a failure, so that the
    // same operands can be had again by putting this seed in. Both `trace` and `random` need it,
    // so it must be declared first.
    const unsigned seed = std::random_device()();
    testing::ScopedTrace trace{__FILE__, __LINE__, seed};
    std::mt19937 random{seed};
    Sqlite sqlite;
};
} // namespace

TEST_F(SqlSameAsSqlite, Integers)
{
    static constexpr const char* queries[] = {"SELECT ?1 + ?2", "SELECT ?1 - ?2", "SELECT ?1 * ?2",
                                              "SELECT CAST(?1 AS INTEGER) / CAST(?2 AS INTEGER)",
                                              "SELECT CAST(?1 AS INTEGER) % CAST(?2 AS INTEGER)"};
    for (int i = 0; i < rounds; i++) {
        const int operation = number(0, 4);
        // One round in four uses the whole range, where sums and products often overflow. In the
        // others even 40,000 * 40,000 = 1,600,000,000 fits, so plain results are tested as well.
        const int largest = number(0, 3) == 0 ? 2147483647 : 40000;
        const std::string a = std::to_string(number(-largest, largest)), b = std::to_string(number(-largest, largest));
        std::string expected = sqlite.ask(queries[operation], {a, b});
        // SQLite calculates with 64 bits, which hold every product of two such numbers. A result
        // outside 32 bits must be refused by sqlCalculate. The first condition keeps std::stoll
        // away from "by zero", at which it would throw.
        if (expected != "by zero" && std::stoll(expected) != static_cast<int>(std::stoll(expected))) expected = "fails";
        EXPECT_EQ(calculated(a, sqlInteger, "+-*/%"[operation], b, sqlInteger, sqlInteger), expected) << a << ' ' << b;
    }
}

TEST_F(SqlSameAsSqlite, Texts)
{
    for (int i = 0; i < rounds; i++) {
        const std::string text = word({"a", "b", "\u00E4"}, 8);
        // % is listed twice and so is drawn more often. The escape character ! can stand before a
        // wildcard, before a letter or at the end. All letters are lower case, because LIKE in
        // SQLite ignores the case of ASCII letters.
        const std::string pattern = word({"a", "b", "\u00E4", "%", "_", "%", "!"}, 7);
        const bool isLike = sqlLike(text, pattern, '!');
        EXPECT_EQ(sqlite.ask("SELECT ?1 LIKE ?2 ESCAPE '!'", {text, pattern}), isLike ? "1" : "0")
            << text << ' ' << pattern;

        const std::string other = word({"a", " ", "b"}, 5), blanks = "  " + other + ' ';
        EXPECT_EQ(sqlite.ask("SELECT TRIM(?1)", {blanks}), sqlTrim(blanks));
        // Both operands are VARCHAR, which compares without padding, as SQLite does. A CHAR type
        // would differ from it for texts that end with blanks.
        EXPECT_EQ(sqlite.ask("SELECT ?1 < ?2", {text, other}),
                  compared(text, SqlType::varchar(20), other, SqlType::varchar(20)) < 0 ? "1" : "0");
    }
}

TEST_F(SqlSameAsSqlite, Days)
{
    for (int i = 0; i < rounds; i++) {
        // 400 years have 146,097 days, so the first number possible is 0401-01-01.
        const int day = number(146'098, sqlLastDay); // later than the year 300, in which SQLite has a wrong leap day
        const SqlDate date = sqlDateOfDay(day);
        std::string text;
        sqlAppendDate(text, date, SqlDateFormat::iso);
        ASSERT_EQ(sqlDayNumber(date), day);
        EXPECT_EQ(sqlite.ask("SELECT DATE('0001-01-01', ?1 || ' days')", {std::to_string(day - 1)}), text);
        // STRFTIME counts the weekdays from Sunday as 0, sqlDayOfWeek from Monday. Adding 1 and
        // taking the remainder turns its Sunday, 6, into 0.
        const std::string numbers =
            std::to_string(sqlDayOfYear(date)) + ' ' + std::to_string((sqlDayOfWeek(date) + 1) % 7);
        EXPECT_EQ(sqlite.ask("SELECT CAST(STRFTIME('%j', ?1) AS INTEGER) || ' ' || STRFTIME('%w', ?1)", {text}),
                  numbers);
    }
}

TEST_F(SqlSameAsSqlite, FloatingNumbers)
{
    for (int i = 0; i < rounds; i++) {
        // With exponents up to 290 and five digits before the point, the numbers stay within the
        // range of a double, so parsing must succeed each time.
        const std::string text = std::to_string(number(-99999, 99999)) + '.' + std::to_string(number(0, 999999999)) +
                                 'E' + std::to_string(number(-290, 290));
        double real = 0;
        ASSERT_TRUE(sqlParseReal(text, real));
        // 17 digits after the point are enough to get the same double back, and the ! lets SQLite
        // print more than its usual 16 digits. EXPECT_DOUBLE_EQ still allows a difference in the
        // last bits.
        EXPECT_DOUBLE_EQ(std::stod(sqlite.ask("SELECT PRINTF('%!.17e', CAST(?1 AS REAL))", {text})), real) << text;
    }
}

TEST(SqlTexts, ManyPercentSignsTakeNoLonger)
{
    // 41 percent signs against 2000 letters without a b: a matcher that went back to every earlier
    // % would try an immense number of combinations before giving up. Going back to the latest %
    // is enough, because an earlier one could not lead any further.
    std::string pattern;
    for (int i = 0; i < 40; i++) pattern += "%a";
    EXPECT_FALSE(sqlLike(std::string(2000, 'a'), pattern + "%b"));
    EXPECT_TRUE(sqlLike(std::string(2000, 'a'), pattern));
    // An underscore stands for a whole character, here one of two bytes.
    EXPECT_TRUE(sqlLike("\u00E4b", "_b"));
    // LIKE does not pad: an empty pattern does not match a blank. An escape character with nothing
    // behind it makes the pattern match nothing, as the next line shows.
    EXPECT_FALSE(sqlLike(" ", ""));
    EXPECT_FALSE(sqlLike("a", "a!", '!'));
}
