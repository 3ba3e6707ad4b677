// The parser's result: plain data, names unresolved.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "sql/sqllex.h"
#include "sql/sqlvalue.h"

struct SqlTree;
struct SqlSelectTree;
using SqlTreePtr = std::unique_ptr<SqlTree>;

// Behind each kind: its operands, and the members of SqlTree that it uses.
enum class SqlTreeKind : std::uint8_t {
    literal,     // value, type; if several enumerated types have the value: its name as text, without a type
    null,        // a result of CASE
    column,      // name
    comparison,  // left, right; compare
    quantified,  // left; compare, all, select: also IN and NOT IN with a subquery
    between,     // tested, low, high; negated
    inList,      // tested, the values; negated
    like,        // tested, pattern, perhaps the escape character; negated
    isNull,      // tested; negated
    exists,      // select
    conjunction, // two or more
    disjunction, // two or more
    negation,    // one
    arithmetic,  // left, right; arithmetic; type when an interval qualifier follows
    concat,      // left, right
    power,       // left, right
    minus,       // one
    cast,        // one, or none for NULL; type
    caseOf,      // the compared value when hasComparand, then condition and result in turn, then ELSE when hasElse
    call,        // the arguments; the token is the function's name
    subquery,    // select
    currentDate,
    currentTime,
    currentTimestamp,
    currentTimezone,
    currentUser,
    counter,   // the start value or nothing; descending
    aggregate, // one operand, or none for COUNT(*); aggregate, distinct
    extract,   // one; field
    position,  // the text to find, the text to search
    substring, // text, start, perhaps length
    trim,      // text, perhaps the character; trim
};

enum class SqlAggregate : std::uint8_t { count, sum, average, minimum, maximum, variance, deviation };

struct SqlTree {
    SqlTreeKind kind;
    int token; // index of the token to which errors refer
    int height = 1;
    std::vector<SqlTreePtr> operands;
    union {
        std::uint8_t code = 0;
        SqlCompare compare;
        SqlArithmetic arithmetic;
        SqlAggregate aggregate;
        SqlField field;
        SqlTrim trim;
    };
    bool negated = false;
    bool distinct = false;
    bool descending = false;
    bool all = false; // for quantified: ALL instead of ANY
    bool hasComparand = false;
    bool hasElse = false;
    bool hasType = false;
    SqlName name;
    SqlValue value;
    SqlType type;
    std::unique_ptr<SqlSelectTree> select;

    SqlTree(SqlTreeKind kind, int token);
    ~SqlTree();
};

struct SqlSelectItem {
    SqlTreePtr expression; // empty: a star
    int star = -1;         // the token of *, T.* or S.T.*
    std::string alias;
};

struct SqlTableReference {
    int token;
    std::string schema; // can be empty
    std::string table;
    std::string correlation; // the table's name if no other is given
};

struct SqlSelectTree {
    int token; // SELECT
    bool distinct = false;
    std::vector<SqlSelectItem> items;
    std::vector<SqlTableReference> from;
    SqlTreePtr where;
    std::vector<int> groupBy; // tokens of column names
    SqlTreePtr having;
};

struct SqlSortKey {
    int token; // the name of a column, or the number of a result column
    bool descending = false;
};

struct SqlStatementTree {
    std::unique_ptr<SqlSelectTree> select;
    std::vector<SqlSortKey> orderBy;
    int optimizeLevel = 2;
};
