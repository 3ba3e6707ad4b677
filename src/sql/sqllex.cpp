// Splits a statement into tokens, unquoted names in upper case. A dotted name is one token.
#include "sql/sqllex.h"

#include <algorithm>
#include <cctype>
#include <iterator>

// Turns a statement into a list of tokens that record their kind, text and place in the source.
// sqlLex() runs a Lexer, whose run() skips spaces and lets readToken() choose a reader by the
// first characters. The readers share `next`, the position in the text, and leave it behind what
// they took. The first error ends the work, and its token, the last in the list, gives the status
// the place to report. sqlSplitName() later takes dotted names apart.
static constexpr std::size_t maximumName = 18;

// The cast is needed because std::isspace() is undefined for negative values, which bytes above
// 127 can be as char.
static bool isSpace(char c) { return std::isspace(static_cast<unsigned char>(c)) != 0; }
static bool isDigit(char c) { return c >= '0' && c <= '9'; }
static bool isNameStart(char c)
{
    // An underscore or digit can continue a name but not start one.
    return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z') || c == '$' || c == '#' || c == '@';
}
static bool isNamePart(char c) { return isNameStart(c) || isDigit(c) || c == '_'; }
static char upper(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c; }

namespace
{
class Lexer
{
public:
    Lexer(std::string_view text, std::vector<SqlToken>& tokens) : text(text), tokens(tokens) {}
    SqlCode run();

private:
    // Past the end this gives a null character, which belongs to no class of characters, so the
    // readers can look ahead without checking the length.
    char at(std::size_t distance = 0) const { return next + distance < text.size() ? text[next + distance] : '\0'; }
    SqlCode readToken(SqlToken& token);
    SqlCode readQuoted(SqlToken& token, SqlTokenKind kind, char delimiter);
    SqlCode readNumber(SqlToken& token);
    SqlCode readName(SqlToken& token);
    SqlCode readNamePart(SqlToken& token);
    SqlCode badName(SqlToken& token, char joint);
    bool readSymbol(SqlToken& token);

    std::string_view text;
    std::vector<SqlToken>& tokens;
    std::size_t next = 0;
};
} // namespace

SqlCode Lexer::run()
{
    for (;;) {
        while (next < text.size() && isSpace(text[next])) ++next;
        // The reference stays valid because no token is added before this one is finished.
        SqlToken& token = tokens.emplace_back();
        token.position = static_cast<int>(next);
        if (next == text.size()) return sqlOk;
        const SqlCode code = readToken(token);
        // The length counts source characters and can differ from the size of the text: 'a''b' has
        // length 6 but the text a'b.
        token.length = static_cast<int>(next) - token.position;
        if (code != sqlOk) {
            token.kind = SqlTokenKind::end;
            return code;
        }
    }
}

SqlCode Lexer::readToken(SqlToken& token)
{
    const char first = upper(at());
    // This must come before the test for names, which would take the X or N as a word.
    if ((first == 'X' || first == 'N') && at(1) == '\'') {
        // Steps onto the quote, where readQuoted() expects to start.
        ++next;
        const SqlCode code =
            readQuoted(token, first == 'X' ? SqlTokenKind::hexString : SqlTokenKind::nationalString, '\'');
        if (code != sqlOk || first == 'N') return code;
        const auto isHex = [](unsigned char c) { return std::isxdigit(c) != 0; };
        // Checks the digits only, not their number: an empty string or an odd count passes.
        return std::all_of(token.text.begin(), token.text.end(), isHex) ? sqlOk : sqlBadString;
    }
    if (first == '\'') return readQuoted(token, SqlTokenKind::string, '\'');
    if (first == '"') return readQuoted(token, SqlTokenKind::quotedName, '"');
    if (isNameStart(first)) return readName(token);
    // A point starts a number only if a digit follows.
    if (isDigit(first) || (first == '.' && isDigit(at(1)))) return readNumber(token);
    if (readSymbol(token)) return sqlOk;
    while (next < text.size() && !isSpace(text[next])) token.text += text[next++];
    return sqlBadToken;
}

// Starts on the opening delimiter and leaves `next` behind the closing one. Without a closing one,
// the token extends to the end of the statement.
SqlCode Lexer::readQuoted(SqlToken& token, SqlTokenKind kind, char delimiter)
{
    token.kind = kind;
    for (++next; next < text.size(); ++next) {
        if (text[next] != delimiter) {
            token.text += text[next];
        } else if (at(1) == delimiter) {
            // A doubled delimiter stands for one: this takes the first, and the loop steps over
            // the second.
            token.text += text[next++];
        } else {
            ++next;
            return sqlOk;
        }
    }
    return sqlNoDelimiter;
}

// Counts the digits for the type of the literal: 12.50 adds 4 to the precision and 2 to the scale.
// Leading zeros count, too, but exponent digits do not.
SqlCode Lexer::readNumber(SqlToken& token)
{
    const std::size_t begin = next;
    token.kind = SqlTokenKind::integer;
    while (isDigit(at())) ++next, ++token.precision;
    if (at() == '.') {
        token.kind = SqlTokenKind::decimal;
        for (++next; isDigit(at()); ++next) ++token.precision, ++token.scale;
    }
    bool isBad = false;
    if (upper(at()) == 'E') {
        token.kind = SqlTokenKind::real;
        ++next;
        if (at() == '+' || at() == '-') ++next;
        isBad = !isDigit(at());
        while (isDigit(at())) ++next;
    }
    // Takes all that is attached to the number, such as in 12abc or 1.2.3, so that the error
    // covers the whole of it.
    for (; isNamePart(at()) || at() == '.'; ++next) isBad = true;
    token.text = text.substr(begin, next - begin);
    if (isBad) return sqlBadNumber;

    constexpr std::string_view largest = "2147483647";
    const std::string_view digits =
        std::string_view(token.text).substr(std::min(token.text.find_first_not_of('0'), token.text.size()));
    // Without leading zeros, texts of equal length sort like their numbers, so no conversion can
    // overflow. 2147483647 remains an integer and 2147483648 becomes a decimal.
    const bool isLarge = digits.size() > largest.size() || (digits.size() == largest.size() && digits > largest);
    if (token.kind == SqlTokenKind::integer && isLarge) token.kind = SqlTokenKind::decimal;
    return sqlOk;
}

// ---- Names ---------------------------------------------------------------------------------------------------------

SqlCode Lexer::readNamePart(SqlToken& token)
{
    const std::size_t begin = next;
    while (isNamePart(at())) token.text += upper(text[next++]);
    // The limit holds for each part of a dotted name, not for the whole: 18 characters pass, 19
    // fail. The part is read to its end first, so the error shows all of it.
    return next - begin > maximumName ? sqlNameTooLong : sqlOk;
}

// Takes the rest of an invalid name, so that the message shows all of it.
SqlCode Lexer::badName(SqlToken& token, char joint)
{
    while (isNamePart(at()) || at() == joint) token.text += text[next++];
    return sqlBadName;
}

SqlCode Lexer::readName(SqlToken& token)
{
    token.kind = SqlTokenKind::word;
    if (const SqlCode code = readNamePart(token); code != sqlOk) return code;
    // A word before a point or colon is part of a longer name and therefore no key word.
    token.isKeyword = at() != '.' && at() != ':' && sqlIsKeyword(token.text);
    if (at() == ':') {
        // Only two colons with a name behind them are valid; a single one makes the name bad.
        if (at(1) != ':' || !isNameStart(at(2))) return badName(token, ':');
        token.text += "::";
        next += 2;
        token.kind = SqlTokenKind::enumLiteral;
        if (const SqlCode code = readNamePart(token); code != sqlOk) return code;
        return at() == ':' ? badName(token, ':') : sqlOk;
    }
    for (int joints = 1; at() == '.'; ++joints) {
        // Two points are the most, as in A.B.C. A third one is an error even before a star.
        if (joints > 2) return badName(token, '.');
        if (at(1) == '*') {
            next += 2;
            token.text += ".*";
            // A.* gives nameStar and A.B.* gives name2Star. The star ends the name.
            token.kind = joints == 1 ? SqlTokenKind::nameStar : SqlTokenKind::name2Star;
            return sqlOk;
        }
        if (!isNameStart(at(1))) return badName(token, '.');
        token.text += text[next++];
        token.kind = joints == 1 ? SqlTokenKind::name2 : SqlTokenKind::name3;
        if (const SqlCode code = readNamePart(token); code != sqlOk) return code;
    }
    return sqlOk;
}

// The last part always comes first in the result: A.B.C gives C, B, A, and A.B gives B, A and an
// empty part. A quoted name stays whole, since its points are ordinary characters.
SqlName sqlSplitName(const SqlToken& token)
{
    const std::string& text = token.text;
    const std::size_t first = text.find('.'), last = text.rfind('.');
    if (token.kind == SqlTokenKind::quotedName || last == text.npos) return {text, {}, {}};
    if (first == last) return {text.substr(last + 1), text.substr(0, last), {}};
    return {text.substr(last + 1), text.substr(first + 1, last - first - 1), text.substr(0, first)};
}

// ---- Symbols and key words -----------------------------------------------------------------------------------------

bool Lexer::readSymbol(SqlToken& token)
{
    struct Symbol {
        std::string_view text;
        SqlTokenKind kind;
    };
    using enum SqlTokenKind;
    // The first match wins, so longer symbols must precede those they begin with: with "<" before
    // "<=", the latter would become two tokens.
    static constexpr Symbol symbols[] = {
        {"**", power},        {"||", concat},       {"==", equal},     {"<>", notEqual},  {"^=", notEqual},
        {"!=", notEqual},     {"<=", lessEqual},    {"^>", lessEqual}, {"!>", lessEqual}, {">=", greaterEqual},
        {"^<", greaterEqual}, {"!<", greaterEqual}, {"+", plus},       {"-", minus},      {"*", star},
        {"/", slash},         {"%", percent},       {"=", equal},      {"<", less},       {">", greater},
        {",", comma},         {"(", open},          {")", close},
    };
    for (const Symbol& symbol : symbols) {
        if (text.substr(next, symbol.text.size()) != symbol.text) continue;
        token.kind = symbol.kind;
        token.text = symbol.text;
        next += symbol.text.size();
        return true;
    }
    return false;
}

// Expects the word in upper case, as readNamePart() writes it. The binary search needs the list in
// byte order, where an underscore follows the letters; a word in the wrong place may not be found.
bool sqlIsKeyword(std::string_view word)
{
    static constexpr std::string_view keywords[] = {
        "ALL",
        "AND",
        "ANY",
        "AS",
        "ASC",
        "AVG",
        "BETWEEN",
        "BOOLEAN",
        "BOTH",
        "BY",
        "CASE",
        "CAST",
        "CHAR",
        "CHARACTER",
        "CONCAT",
        "COUNT",
        "COUNTER",
        "CURRENT",
        "CURRENT_DATE",
        "CURRENT_TIME",
        "CURRENT_TIMESTAMP",
        "CURRENT_TIMEZONE",
        "CURRENT_USER",
        "DATE",
        "DAY",
        "DAYS",
        "DEC",
        "DECIMAL",
        "DESC",
        "DISTINCT",
        "DOUBLE",
        "DOUBLE_PRECISION",
        "ELSE",
        "END",
        "ESCAPE",
        "EXISTS",
        "EXTRACT",
        "FALSE",
        "FLOAT",
        "FOR",
        "FROM",
        "GROUP",
        "HAVING",
        "HOUR",
        "HOURS",
        "IN",
        "INT",
        "INTEGER",
        "INTERVAL",
        "IS",
        "LEADING",
        "LIKE",
        "MAX",
        "MEAN",
        "MIN",
        "MINUTE",
        "MINUTES",
        "MONTH",
        "MONTHS",
        "NOOPT",
        "NOOPTIMIZE",
        "NOT",
        "NULL",
        "NUMERIC",
        "OPT",
        "OPTIMIZE",
        "OR",
        "ORDER",
        "POSITION",
        "PRECISION",
        "REAL",
        "SECOND",
        "SECONDS",
        "SELECT",
        "SMALLINT",
        "SOME",
        "STDDEV",
        "SUBSTRING",
        "SUM",
        "THEN",
        "TIME",
        "TIMESTAMP",
        "TIMEZONE",
        "TO",
        "TRAILING",
        "TRIM",
        "TRUE",
        "USER",
        "VAR",
        "VARCHAR",
        "VARIANCE",
        "WHEN",
        "WHERE",
        "YEAR",
        "YEARS",
    };
    return std::binary_search(std::begin(keywords), std::end(keywords), word);
}

bool sqlLex(std::string_view statement, std::vector<SqlToken>& tokens, SqlStatus& status)
{
    const SqlCode code = Lexer(statement, tokens).run();
    // There is a last token even on failure, because run() adds each token before reading it.
    return code == sqlOk || status.setToken(code, tokens.back());
}
