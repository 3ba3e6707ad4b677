// Expressions: the results of functions, operators and conditions.
#include <gtest/gtest.h>

#include "sql/sql.h"

// Checks what SQL expressions yield by running each one in a real query. An expression becomes the
// only column of a select on a catalog table, and its value comes back as text, or its error as a
// number, to be compared with a table of cases. Conditions take the same path inside a CASE. The
// moment is fixed, so that the current date and time have known values.
static const SqlMoment now{{2024, 3, 25}, {23, 5, 1, 500000}};

// Returns the value of an expression as text, "null", or the code of its error. A text ends with "|".
static std::string valueOf(const std::string& expression)
{
    // Created at the first call and shared by all later ones. NO belongs to both types, and YES
    // only to ANSWER.
    static const std::unique_ptr<SqlDb> db =
        SqlDb::create("T", now, {{"ANSWER", {"NO", "YES"}}, {"WISH", {"NO", "SOON"}}});
    SqlQuery query(*db, "T");
    // One row, whose columns the expressions can use.
    const std::string statement = "select " + expression + " from enumtypes where typeindex=1";
    // The first step that fails stops the chain, and its code is returned below. Errors of parsing
    // and of calculating therefore look alike to the cases.
    if (query.prepare(statement) && query.open(nullptr, now, 60, "ANN") && query.fetch()) {
        const SqlValue& value = query.value(0);
        const std::string text = sqlText(value, query.columnType(0), query.settings());
        // The end mark makes trailing blanks visible and tells an empty text, "|", from no text at
        // all.
        return value.isNull() ? "null" : query.columnType(0).isText() ? text + '|' : text;
    }
    return std::to_string(query.status().code);
}

static void expectAll(std::initializer_list<std::pair<const char*, const char*>> cases)
{
    for (const auto& [expression, expected] : cases) EXPECT_EQ(valueOf(expression), expected) << expression;
}

// SELECT cannot return a condition, but CASE can test it.
static std::string truthOf(const std::string& condition)
{
    // A condition that is unknown stays unknown when negated, so neither branch is taken and ELSE
    // answers. Errors come through as their codes.
    return valueOf("case when " + condition + " then 'true' when not (" + condition +
                   ") then 'false' else 'unknown' end");
}

TEST(SqlExpressions, Calculate)
{
    // Integers stay integers: 7/2 is 3, and going past 2147483647 is an error, not a wider number.
    // A power is a floating-point number. Adding a month to 31 January stops at the last day of
    // February, the 29th in 2024. The difference of the two timestamps is 24 hours because the
    // fixed moment is 23:05:01.5 on 25 March.
    expectAll({
        {"7/2", "3"},
        {"7%3", "1"},
        {"mod(7,3)", "1"},
        {"2**10", "+1.02400000000000E+003"},
        {"1/0", "-400"},
        {"1%0", "-403"},
        {"2147483647+1", "-403"},
        {"1+'a'", "-315"},
        {"-(-5)", "5"},
        {"abs(-2.50)", "2.50"},
        {"sign(-7)", "-1"},
        {"sqrt(-1)", "-404"},
        {"log(0)", "-404"},
        {"exp(1000)", "-402"},
        {"null", "-301"},
        {"typeindex+1.5", "2.5"},
        {"cast(null as integer)+1", "null"},
        {"date '2024-02-28' + interval '2' day", "2024-03-01"},
        {"interval '1' month + date '2024-01-31'", "2024-02-29"},
        {"date '2024-03-01' - date '2024-02-01'", "29"},
        {"date '2024-03-01' - '2024-02-01'", "29"},
        {"'2024-02-01' - date '2024-03-01'", "-29"},
        {"(current timestamp - timestamp '2024-03-24 23:05:01.5') hours", "24"},
        {"date '2024-03-01' + interval '1' hour", "-339"},
        {"interval '1' day * 2.5", "-317"},
        {"2 * interval '3' day", "6"},
        {"interval '1' day - date '2024-03-01'", "-315"},
    });
}

TEST(SqlExpressions, WorkOnTexts)
{
    // Positions count from 1, and those outside the text still use up the length: substr from 0
    // for 3 covers 0, 1 and 2 and gives "ab", and from -1 only position 1 is left. left and right
    // fill up with one character, so '**' is refused. A char(10) keeps its blanks and has length
    // 10, and an integer has 32 bits.
    expectAll({
        {"'ab' || 'c'", "abc|"},
        {"typename || 1", "-324"},
        {"upper('straße') || lower('ABC')", "STRAßE"
                                            "abc|"},
        {"substr('abcdef',0,3)", "ab|"},
        {"substr('abcdef',-1,3)", "a|"},
        {"substr('abcdef',3,100)", "cdef|"},
        {"substring('abc' from 4)", "|"},
        {"substr('abc',2,-1)", "|"},
        {"substr('abc',1.5)", "-317"},
        {"left('abc',5,'*')", "abc**|"},
        {"right('abc',5,'*')", "**abc|"},
        {"right('abcdef',2)", "ef|"},
        {"left(typename,typeindex)", "W|"},
        {"left('abc',2,'**')", "-410"},
        {"length(cast('ab' as char(10)))", "10"},
        {"length(typename)", "4"},
        {"char_length(5)", "-324"},
        {"bit_length(5)", "32"},
        {"trim('  ab ')", "ab|"},
        {"trim(leading 'x' from 'xxaxx')", "axx|"},
        {"posstr('abcabc','ca')", "3"},
        {"position('x' in 'abc')", "0"},
        {"hex(typename)", "57495348|"},
        {"user", "ANN|"},
    });
}

TEST(SqlExpressions, WorkOnDates)
{
    // The week starts with Sunday as day 1, and days are counted from 1 at 0001-01-01. The last
    // case packs two results into one number: quarter 1 times 100 plus week 13 is 113.
    expectAll({
        {"current_date", "2024-03-25"},
        {"dayname(current date)", "Monday|"},
        {"dayofweek('2024-03-24')", "1"},
        {"days('0001-01-01')", "1"},
        {"dayname('2024-03-24 12:00:00')", "-407"},
        {"days(time '12:00:00')", "-330"},
        {"year('2024-03-24 12:00:00')", "2024"},
        {"second(current timestamp)", "1.500000"},
        {"hour(current date)", "-339"},
        {"extract(month from 5)", "-325"},
        {"timestamp('2024-01-31','12:30:00')", "2024-01-31 12:30:00.000000"},
        {"timestamp(current date,'noon')", "-401"},
        {"formatdatetime(current date,'usa')", "03/25/2024|"},
        {"formatdatetime(current date,'x')", "-404"},
        {"quarter(current date)*100+week(current date)", "113"},
    });
}

TEST(SqlExpressions, ConvertTypes)
{
    // Extra decimals are cut off, not rounded: 12.345 becomes 12.34. A bare value name works if a
    // single type has it or the other side names the type, but in no=no neither side tells which
    // type is meant. substr takes two or three arguments, and one or four are separate errors.
    expectAll({
        {"cast('12' as integer)", "12"},
        {"cast('x' as integer)", "-401"},
        {"cast(true as integer)", "-315"},
        {"cast(5 as interval day)", "5"},
        {"cast(5 as interval day to hour)", "-332"},
        {"char('abcdef',3)", "abc|"},
        {"char('abc',typeindex)", "-333"},
        {"decimal('12.345',5,2)", "12.34"},
        {"int('7')+smallint(2)", "9"},
        {"answer('yes')", "YES"},
        {"case when answer('yes')=yes then 1 end", "1"},
        {"case when no=no then 1 end", "-316"},
        {"nothing(1)", "-348"},
        {"substr('a')", "-349"},
        {"substr('a',1,2,3)", "-350"},
    });
}

TEST(SqlExpressions, Choose)
{
    // The type of a CASE comes from all its branches, so the integer 1 is shown as 1.0 beside 2.5.
    // A null operand matches no WHEN and goes to ELSE. Without ELSE the result is null, but a CASE
    // with nothing except null has no type and is refused.
    expectAll({
        {"case typeindex when 0 then 'a' when 1 then 'b' end", "b|"},
        {"case cast(null as integer) when 1 then 'a' else 'b' end", "b|"},
        {"case when typeindex=1 then 1 else 2.5 end", "1.0"},
        {"case when typeindex=1 then 1 else 'x' end", "-315"},
        {"case when typeindex=1 then null end", "-338"},
        {"case when typeindex=5 then 1 end", "null"},
        {"coalesce(cast(null as date),'2024-01-02')", "2024-01-02"},
        {"nullif(5,5)", "null"},
        {"nullif(5,cast(null as integer))", "5"},
    });
}

TEST(SqlConditions, KnowWhatIsUnknown)
{
    // One part that is false decides a BETWEEN or AND even if the other is unknown: 5 is above 3
    // whatever the lower bound, but below 7 the bound matters. The texts of the CASE share the
    // length of 'unknown', so "true" is expected with 3 blanks behind it and "false" with 2.
    for (const auto& [condition, truth] : std::initializer_list<std::pair<const char*, const char*>>{
             {"5 between cast(null as integer) and 3", "false"},
             {"5 between cast(null as integer) and 7", "unknown"},
             {"2 not between 1 and 3", "false"},
             {"1 in (1,cast(null as integer))", "true"},
             {"3 not in (1,cast(null as integer))", "unknown"},
             {"cast(null as integer) is null", "true"},
             {"cast(null as integer)=1 and 1=2", "false"},
             {"cast(null as integer)=1 or 1=1", "true"},
             {"cast(null as integer)=1 or 1=2", "unknown"},
             {"'abc' like 'a_c'", "true"},
             {"'abc' like 'A%'", "false"},
             {"'a%b' like 'a!%b' escape '!'", "true"},
             {"'axb' like 'a!%b' escape '!'", "false"},
             {"'' like '_'", "false"},
             {"date '2024-03-25'='2024-03-25'", "true"},
             {"'b  '='b'", "true"},
         })
        EXPECT_EQ(truthOf(condition), std::string(truth) + std::string(7 - std::string_view(truth).size(), ' ') + '|')
            << condition;
    // An escape of two characters, a text that is no date and a comparison of unlike types are
    // errors, not unknown conditions.
    EXPECT_EQ(truthOf("'a' like 'a' escape '!!'"), "-410");
    EXPECT_EQ(truthOf("current date='tomorrow'"), "-401");
    EXPECT_EQ(truthOf("1='a'"), "-315");
}
