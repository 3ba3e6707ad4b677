// The tokens of a statement. All later stages report errors by token.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "sql/sqlstatus.h"

enum class SqlTokenKind : std::uint8_t {
    end,
    word,       // a keyword or a name, in upper case
    quotedName, // "a b"; the text is as written, without the quotes
    name2,      // T.C
    name3,      // S.T.C
    nameStar,   // T.*
    name2Star,  // S.T.*
    string,
    nationalString,
    hexString, // only the digits
    integer,
    decimal,
    real,
    enumLiteral, // TYPE::VALUE
    plus,
    minus,
    star,
    slash,
    percent,
    power,
    concat,
    equal,
    notEqual,
    less,
    greater,
    lessEqual,
    greaterEqual,
    comma,
    open,
    close,
};

struct SqlToken {
    SqlTokenKind kind = SqlTokenKind::end;
    int position = 0;
    int length = 0; // in the statement
    std::string text;
    int precision = 0; // of a number: all its digits
    int scale = 0;     // of a number: its digits after the decimal point
    bool isKeyword = false;
};

// The last token is `end`. False: the last token is invalid, and the status has the reason.
bool sqlLex(std::string_view statement, std::vector<SqlToken>& tokens, SqlStatus& status);

// The parts of S.T.C; missing ones are empty.
struct SqlName {
    std::string last, table, schema;
};
SqlName sqlSplitName(const SqlToken& token);

bool sqlIsKeyword(std::string_view upperCaseWord);
