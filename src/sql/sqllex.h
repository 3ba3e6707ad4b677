// The words of a statement. The whole text is taken apart before parsing starts; every later stage names a token when
// it reports an error.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "sql/sqlstatus.h"

enum class SqlTokenKind : std::uint8_t {
    end,
    word,       // a key word or a name, in upper case
    quotedName, // as written: "a b"
    name2,      // T.C
    name3,      // S.T.C
    nameStar,   // T.*
    name2Star,  // S.T.*
    string,
    nationalString,
    hexString, // the digits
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
    int length = 0; // of what stands in the statement
    std::string text;
    int precision = 0; // numbers: how many digits, and how many of them behind the point
    int scale = 0;
    bool isKeyword = false;
};

// The last token is the end. False: the last token is the bad one, and the status tells what is wrong with it.
bool sqlLex(std::string_view statement, std::vector<SqlToken>& tokens, SqlStatus& status);

// S.T.C taken apart; what is not written is empty.
struct SqlName {
    std::string last, table, schema;
};
SqlName sqlSplitName(const SqlToken& token);

bool sqlIsKeyword(std::string_view upperCaseWord);
