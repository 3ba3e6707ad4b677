// Statements are parsed into words and trees.
#include "sql/sqlparse.h"

#include <gtest/gtest.h>

#include <random>

#include "sql/sqldb.h"

// Checks that statements are split into tokens and built into trees, or refused with a code and
// the place of the error. The tests hand a text to Parsed, which runs both steps, and then read
// its verdict, its status or its tree. This catalog supplies the names of enumerated types and
// values and is shared by the tests. Nothing is opened or fetched. Very deep and random statements
// check that parsing ends in an answer for bad input too.
static SqlDb& catalog()
{
    // NO is in two types, YES and W in one each, which the tests of value names below depend on.
    static const std::unique_ptr<SqlDb> db =
        SqlDb::create("TEST", {}, {{"SEVERITY", {"I", "W"}}, {"ANSWER", {"NO", "YES"}}, {"CHOICE", {"NO", "CLIENT"}}});
    return *db;
}

// Holds everything that parsing one statement leaves behind. The parser runs only if the tokens
// could be made, so after a failure the tree may be incomplete and the status tells why.
struct Parsed {
    SqlRun run;
    SqlStatementTree tree;
    bool isSound;
    explicit Parsed(std::string_view statement)
    {
        // Set before parsing, because a bare word such as yes can be a literal only if the
        // enumerated types are known.
        run.settings.enums = &catalog();
        isSound = sqlLex(statement, run.tokens, run.status) && sqlParseStatement(run, catalog(), tree);
    }
};

TEST(SqlStatements, AreTakenWhole)
{
    // The catalog declares no table t or u, yet these statements pass: parsing checks the form of
    // a statement and leaves it open whether its tables and columns exist.
    for (const char* statement : {
             "select * from t",
             "select a, t.b c, s.t.d as \"e f\", 5 count from s.t, u as v where a=1 and (b<2 or not c is null) group "
             "by a, t.b "
             "having count(*)>1 order by 2 desc, a optimize(1)",
             "select distinct t.*, s.t.* from t, s.t order by a asc nooptimize",
             "select (a-b) days, 3 hours, -(a)**2%5||'x', + b from t where (a)=(1) and ((a+1)*2>3)",
             "select (select max(x) from u), case a when 1 then null else 'b' end, case when a=1 then 2 end from t",
             "select cast(null as decimal(5,2)), cast(a as interval day to second(3)), severity(b), severity::w from t",
             "select trim(leading 'x' from a), trim(a), substring(a from 2 for 3), position('x' in a), extract(year "
             "from d) from t",
             "select date '2024-03-25', interval -'1' day, current date, current_timestamp, user, counter(5 desc), "
             "x'4142' from t",
             "select avg(distinct a), left(a,2), month(d), date(x) from t where a in (1,2) and b not in (select c from "
             "u)",
             "select a from t where a = any (select b from u) and exists (select * from u) and b like 'x!%' escape '!'",
             "select w, i severity_i from t no where w between 1 and 2", // columns may be named like enumerated values
         })
        EXPECT_TRUE(Parsed(statement).isSound) << statement << "\n" << Parsed(statement).run.status.code;
}

TEST(SqlStatements, TellWhereTheyAreWrong)
{
    struct Case {
        const char* statement;
        SqlCode code;
        const char* word; // the place of the error
    };
    // An error at the end of the statement has an empty word. A lone column or number is no
    // condition, so "where b" and "a=1 and 5" fail only when the next token is not a comparison.
    // Bad tokens are reported whole, such as 1x or a name of 19 characters, and a date literal is
    // checked here already, not when the query runs.
    for (const Case& wrong : std::initializer_list<Case>{
             {"select from t", sqlAtKeyword, "from"},
             {"select a from", sqlAtEnd, ""},
             {"select a from t where", sqlAtEnd, ""},
             {"select a from t where b", sqlAtEnd, ""},
             {"select a from t where b group by a", sqlAtKeyword, "group"},
             {"select a=1 from t", sqlAtOperator, "="},
             {"select (a=1)+2 from t", sqlAtOperator, "="},
             {"select a,,b from t", sqlAtPunctuation, ","},
             {"select a from t where a=1 and 5", sqlAtEnd, ""},
             {"select a b c from t", sqlAtName, "c"},
             {"select a 'c' from t", sqlAtLiteral, "'c'"},
             {"select severity from t", sqlAtEnumType, "severity"},
             {"select a from t where a=1x", sqlBadNumber, "1x"},
             {"select a from t where a='x", sqlNoDelimiter, "'x"},
             {"select a..b from t", sqlBadName, "a..b"},
             {"select a23456789012345678_ from t", sqlNameTooLong, "a23456789012345678_"},
             {"select x'0g' from t", sqlBadString, "x'0g'"},
             {"select a from t; drop", sqlBadToken, ";"},
             {"select date '2024-13-01' from t", sqlAssignmentError, "'2024-13-01'"},
             {"select nothing::w from t", sqlBadEnumType, "nothing::w"},
             {"select cast(a as nothing) from t", sqlBadEnumType, "nothing"},
             {"select a from t order by 1.5", sqlAtLiteral, "1.5"},
         }) {
        const Parsed parsed(wrong.statement);
        const SqlStatus& status = parsed.run.status;
        EXPECT_FALSE(parsed.isSound) << wrong.statement;
        EXPECT_EQ(status.code, wrong.code) << wrong.statement;
        // The position and length in the status must cut exactly the offending word out of the
        // statement.
        EXPECT_EQ(std::string_view(wrong.statement).substr(status.position, status.length), wrong.word)
            << wrong.statement;
    }
}

TEST(SqlStatements, HaveNumbersAndTextsOfTheirOwnTypes)
{
    // 2147483647 is the largest integer. The next number has its leading zeros counted and becomes
    // a decimal of 13 digits. A point alone gives a decimal, an exponent a double.
    const Parsed parsed("select 2147483647, 0002147483648, .5, 1.5e+3, 'it''s', yes, no, -interval '1' day from t");
    ASSERT_TRUE(parsed.isSound);
    const auto type = [&](int item) { return parsed.tree.select->items[item].expression->type; };
    EXPECT_EQ(type(0), sqlInteger);
    EXPECT_EQ(type(1), SqlType::decimal(13));
    EXPECT_EQ(type(2), SqlType::decimal(1, 1));
    EXPECT_EQ(type(3), sqlDouble);
    EXPECT_EQ(parsed.tree.select->items[4].expression->value.text(), "it's");
    // YES is found in ANSWER alone, which is type 1. For NO the type stays open as -1 until
    // something beside it decides.
    EXPECT_EQ(type(5), SqlType::enumerated(1));
    EXPECT_EQ(type(6), SqlType::enumerated(-1)) << "two types have it";
}

// Too many levels end the statement, not the server.
TEST(SqlStatements, CannotBeNestedTooDeeply)
{
    const auto repeat = [](std::string_view text, int times) {
        std::string all;
        for (int i = 0; i < times; i++) all += text;
        return all;
    };
    // These statements are never closed, which does not matter: the depth limit is reached long
    // before the end of the text, so its code is the one reported.
    for (const char* open : {"(", "abs(", "-(", "case when 1=1 then ", "(select a from t where a=", "cast("})
        EXPECT_EQ(Parsed("select " + repeat(open, 1000) + "1").run.status.code, sqlTooDeep) << open;
    // A long sum needs no parentheses to be too deep, because every + takes the whole sum before
    // it as its left side. The 10,000 conditions joined by OR below are still accepted.
    EXPECT_EQ(Parsed("select 1" + repeat("+1", 50000) + " from t").run.status.code, sqlTooDeep);
    EXPECT_TRUE(Parsed("select a from t where a=1" + repeat(" or a=1", 10000)).isSound);
    // Repeated NOT does not get as far as the depth limit, since the statement already fails at a
    // keyword.
    EXPECT_EQ(Parsed("select a from t where " + repeat("not ", 1000) + "a=1").run.status.code, sqlAtKeyword);
}

TEST(SqlStatements, OfRandomWordsEndInAnAnswer)
{
    // Apart from sound words there are some that cannot become tokens, such as the brace, the byte
    // 0x80 and the quotes that may stay open.
    static constexpr const char* words[] = {
        "select", "from",    "where",    "(",    ")",    ",",    "a",        "t.b", "'x'",      "1",
        "2.5",    "*",       "+",        "-",    "=",    "and",  "or",       "not", "in",       "case",
        "when",   "then",    "end",      "cast", "as",   "date", "interval", "day", "group",    "by",
        "order",  "count",   "distinct", "null", "is",   "like", "w",        "no",  "severity", "{",
        "\x80",   "between", "exists",   "any",  "trim", "for",  "t.*",      "'",   "\""};
    // The seed is fixed and the generator is defined by the standard, so a failing statement comes
    // up again in the next run.
    std::mt19937 random(20240325);
    for (int i = 0; i < 20000; i++) {
        std::string statement = "select ";
        // Adds 0 to 29 words, so a bare "select " is tried as well.
        for (unsigned left = random() % 30; left > 0; left--) (statement += words[random() % std::size(words)]) += ' ';
        const Parsed parsed(statement);
        // The returned verdict and the status must agree: a refusal without a code would hide the
        // error, and a code without a refusal would let a bad tree through.
        ASSERT_EQ(parsed.isSound, !parsed.run.status.failed()) << statement;
        const SqlStatus& status = parsed.run.status;
        // The place of the error has to lie within the statement, or showing the wrong word would
        // read past its end.
        ASSERT_LE(status.position + status.length, static_cast<int>(statement.size())) << statement;
    }
}
