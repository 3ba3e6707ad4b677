// Shows the status of a statement as a message, with the part of the statement around the wrong token.
#include "sql/sqlstatus.h"

#include <algorithm>

#include "messages/sql.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "sql/sqllex.h"

// Records what went wrong in a statement and later writes it for the user. set() keeps the first
// error, with the place of its token in bytes and up to five inserts, each cut to this limit.
// sqlReportResult() then finds the message of the code, writes it with its inserts and, if there
// is a place, adds a ruler and at most 63 characters of the statement. Places are converted from
// bytes to characters before that part is chosen, so that the marker also fits text that is not
// ASCII.
static constexpr std::size_t maximumInsert = 32; // bytes

// Whether a byte begins a character of UTF-8.
static bool beginsCharacter(char c) { return (c & 0xC0) != 0x80; }

// Never splits a character. With 31 ASCII characters and then one of two bytes, byte 32 is the
// second byte of that character, so the result ends after 31 bytes.
static std::string cut(std::string_view text)
{
    if (text.size() <= maximumInsert) return std::string(text);
    // The byte at `end` is the first one left out. It exists, since the text is longer than the
    // limit.
    std::size_t end = maximumInsert;
    while (end > 0 && !beginsCharacter(text[end])) --end;
    return std::string(text.substr(0, end));
}

bool SqlStatus::set(SqlCode newCode, const SqlToken* token, std::string_view insert1, std::string_view insert2,
                    std::string_view insert3, std::string_view insert4, std::string_view insert5)
{
    // sqlEnd is positive too and counts as a warning here: only an error or sqlOk replaces it.
    if (code < 0 || (code > 0 && newCode > 0)) return false;
    code = newCode;
    // Without a token the length becomes 0, and sqlReportResult() then shows no place.
    position = token ? token->position : 0;
    length = token ? token->length : 0;
    const std::string_view texts[] = {insert1, insert2, insert3, insert4, insert5};
    // Overwrites all five, so that no insert of a replaced warning remains. Those not given become
    // empty.
    std::transform(std::begin(texts), std::end(texts), inserts, cut);
    return false;
}

bool SqlStatus::setToken(SqlCode newCode, const SqlToken& token) { return set(newCode, &token, token.text); }

// ---- Messages ------------------------------------------------------------------------------------------------------

namespace
{
// The constructor takes the number of inserts from the type of the message, so a row cannot
// disagree with the declaration of its message.
struct MessageOfCode {
    SqlCode code;
    std::uint16_t number;
    std::size_t inserts;
    template <typename... I>
    constexpr MessageOfCode(SqlCode code, Message<I...> message)
        : code(code), number(message.number), inserts(sizeof...(I))
    {
    }
};
// Searched by code, so the order is free. A code without a row is reported as -999, unless
// sqlReportResult() returns before the search.
constexpr MessageOfCode messages[] = {
    {sqlStringCut, SQL_STRING_TRUNCATED},
    {sqlConcatCut, SQL_CONCAT_TRUNCATED},
    {sqlNoMemory, SQL_NO_MEMORY},
    {sqlTooDeep, SQL_PARSER_STACK_OVERFLOW},
    {sqlAtKeyword, SQL_UNEXPECTED_KEY_WORD_TOKEN},
    {sqlAtEnumType, SQL_UNEXPECTED_ENUM_TYPE_TOKEN},
    {sqlAtName, SQL_UNEXPECTED_IDENTIFIER_TOKEN},
    {sqlAtLiteral, SQL_UNEXPECTED_LITERAL_TOKEN},
    {sqlAtOperator, SQL_UNEXPECTED_OPERATOR_TOKEN},
    {sqlAtPunctuation, SQL_UNEXPECTED_PUNCTUATION_TOKEN},
    {sqlAtEnd, SQL_UNEXPECTED_END_OF_STRING},
    {sqlBadToken, SQL_INVALID_TOKEN},
    {sqlBadNumber, SQL_INVALID_NUMERIC_LITERAL},
    {sqlBadString, SQL_INVALID_STRING_LITERAL},
    {sqlBadName, SQL_INVALID_IDENTIFIER},
    {sqlBadEnumType, SQL_INVALID_ENUM_TYPE_NAME},
    {sqlNameTooLong, SQL_IDENTIFIER_TOO_LONG},
    {sqlNoDelimiter, SQL_MISSING_DELIMITER},
    {sqlIncompatible, SQL_DATATYPES_INCOMPATIBLE},
    {sqlUnresolvedEnum, SQL_UNRESOLVED_ENUM_RESULT_TYPE},
    {sqlWantsInteger, SQL_EXPECT_INTEGER_EXPR},
    {sqlWantsBoolean, SQL_EXPECT_BOOLEAN_EXPR},
    {sqlWantsNumber, SQL_EXPECT_NUMERIC_EXPR},
    {sqlWantsNumberOrInterval, SQL_EXPECT_NUMERIC_OR_INTVL_EXPR},
    {sqlWantsText, SQL_EXPECT_CHARSTR_EXPR},
    {sqlWantsDateField, SQL_EXPECT_EXTRACT_DATE_EXPR},
    {sqlWantsTimeField, SQL_EXPECT_EXTRACT_TIME_EXPR},
    {sqlWantsDate, SQL_EXPECT_DATE_EXPR},
    {sqlWantsTime, SQL_EXPECT_TIME_EXPR},
    {sqlWantsDateOrTimestamp, SQL_EXPECT_DATE_OR_TIMESTAMP_EXPR},
    {sqlWantsSimpleInterval, SQL_EXPECT_SIMPLE_INTERVAL_EXPR},
    {sqlNumberToComplexInterval, SQL_CAST_NUMBER_TO_COMPLEX_INTVL},
    {sqlWantsIntegerConstant, SQL_INTEGER_CONSTANT_REQUIRED},
    {sqlWantsOneColumn, SQL_SINGLE_COLUMN_REQUIRED},
    {sqlWantsUncorrelated, SQL_UNCORRELATED_SUBQUERY_REQUIRED},
    {sqlTooManyLevels, SQL_MAX_SUBQUERY_NESTING_EXCEEDED},
    {sqlAggregateNotAllowed, SQL_AGGREGATE_EXPR_NOT_ALLOWED},
    {sqlNoResultType, SQL_INDETERMINATE_RESULT_TYPE},
    {sqlFieldNotPresent, SQL_DATETIME_FIELD_NOT_PRESENT},
    {sqlNestedAggregate, SQL_NESTED_AGGREGATE},
    {sqlSubqueryInAggregate, SQL_SUBQUERY_IN_AGGREGATE},
    {sqlNotGrouped, SQL_COLUMN_NOT_AGGR_OR_GROUP},
    {sqlUnknownTable, SQL_UNKNOWN_TABLE_REFERENCE},
    {sqlUnknownColumn, SQL_UNKNOWN_COLUMN_REFERENCE},
    {sqlAmbiguousColumn, SQL_AMBIGUOUS_COLUMN_REFERENCE},
    {sqlOuterColumn, SQL_OUTER_COLUMN_REFERENCE},
    {sqlDuplicateColumn, SQL_DUPLICATE_COLUMN_REFERENCE},
    {sqlUnknownFunction, SQL_UNKNOWN_FUNCTION_REFERENCE},
    {sqlTooFewArguments, SQL_TOO_FEW_ARGUMENTS},
    {sqlTooManyArguments, SQL_TOO_MANY_ARGUMENTS},
    {sqlNotInResult, SQL_COLUMN_NOT_IN_RESULT_TABLE},
    {sqlRowTooWide, SQL_NEW_TABLE_ROW_TOO_WIDE},
    {sqlDivisionByZero, SQL_DIVISION_BY_ZERO},
    {sqlAssignmentError, SQL_ASSIGNMENT_ERROR},
    {sqlMathOverflow, SQL_MATH_OVERFLOW},
    {sqlBinaryOverflow, SQL_BINARY_MATH_OVERFLOW},
    {sqlBadArgument, SQL_INVALID_ARGUMENT},
    {sqlTextIsNoDate, SQL_CHARSTR_NOT_DATE_OR_TIMESTAMP},
    {sqlTextIsNoTime, SQL_CHARSTR_NOT_TIME_OR_TIMESTAMP},
    {sqlCardinality, SQL_CARDINALITY_VIOLATION},
    {sqlWantsOneCharacter, SQL_SINGLE_CHAR_VIOLATION},
    {sqlTableFailed, SQL_BASE_TABLE_ACCESS_FAILED},
    {sqlTempInsertFailed, SQL_TEMP_TABLE_INSERT_FAILED},
    {sqlTempFull, SQL_TEMP_TABLE_STORAGE_EXHAUSTED},
    {sqlTempRowTooWide, SQL_TEMP_TABLE_ROW_TOO_WIDE},
};

// The shown part of the statement.
struct Window {
    // In characters, not bytes. `mark` is where the token begins, counted from `begin`.
    int begin, width, mark;
};
} // namespace

static int charactersIn(std::string_view text)
{
    return static_cast<int>(std::count_if(text.begin(), text.end(), beginsCharacter));
}

static std::string cutCharacters(std::string_view text, int begin, int count)
{
    std::string cut;
    // The first character gets number 0. Further bytes of a character keep its number, so it is
    // copied whole or not at all: the bytes of "aéb" get 0, 1, 1, 2.
    int number = -1;
    for (const char c : text) {
        number += beginsCharacter(c);
        if (number >= begin && number < begin + count) cut += c;
    }
    return cut;
}

static Window windowAround(int textLength, int position, int length)
{
    constexpr int most = 63;
    // A token that fills the window is shown from its start, and its end may be missing.
    if (length >= most) return {position, std::min(most, textLength - position), 0};
    if (position + length <= most) return {0, std::min(textLength, most), position};
    const int middle = position + length / 2;
    // Puts the middle of the token at the window's centre, or moves the window left if the text
    // ends too early. For a token of 5 at 100, the middle is 102: with 200 characters the window
    // begins at 71 and the mark is 29, with 110 it begins at 47 and the mark is 53.
    const int begin = textLength - middle - 1 < most / 2 ? textLength - most : middle - most / 2;
    // Not negative: the length is below 63 here, so at most 31 characters of the token are before
    // its middle.
    return {begin, most, position - begin};
}

static void showPlace(OutStreamDesc& out, std::string_view statement, const SqlStatus& status)
{
    // substr() throws if the position is beyond the end, so the status must belong to this
    // statement.
    const Window window = windowAround(charactersIn(statement), charactersIn(statement.substr(0, status.position)),
                                       charactersIn(statement.substr(status.position, status.length)));
    std::string ruler(window.width, '.'), shown = cutCharacters(statement, window.begin, window.width);
    // A place right behind the last shown character has a mark equal to the width, and the ruler
    // has no character there.
    if (window.mark < window.width) ruler[window.mark] = 'V';
    // One blank for each line break or tab keeps the text aligned with the ruler. As signed chars,
    // the bytes of characters beyond ASCII would be negative and replaced too.
    std::replace_if(
        shown.begin(), shown.end(), [](unsigned char c) { return c < ' '; }, ' ');
    const std::string margin(9, ' ');
    outWriteText(&out, "\n" + margin + std::string(window.mark, ' ') + "|\n" + margin + ruler + "\n" + margin + shown +
                           "\n\n");
}

static void putMessage(OutStreamDesc& out, const MessageOfCode& message, const std::string (&texts)[5])
{
    const Text a(texts[0]), b(texts[1]), c(texts[2]), d(texts[3]), e(texts[4]);
    // The length of a braced list is fixed in the source, so each number of inserts needs its own
    // call.
    switch (message.inserts) {
    case 0:
        return outPutText(&out, message.number, {});
    case 1:
        return outPutText(&out, message.number, {a});
    case 2:
        return outPutText(&out, message.number, {a, b});
    case 3:
        return outPutText(&out, message.number, {a, b, c});
    default:
        return outPutText(&out, message.number, {a, b, c, d, e});
    }
}

int sqlReportResult(OutStreamDesc& out, std::string_view statement, const SqlStatus& status, bool hideWarnings)
{
    const int code = status.code;
    if (code == sqlOk || code == sqlEnd || code == sqlReadsMuch) return 0;
    // Returned like an error, but without a message.
    if (code == sqlCancelled) return code;
    if (code > 0 && hideWarnings) return 0;
    const auto* found = std::find_if(std::begin(messages), std::end(messages),
                                     [code](const MessageOfCode& row) { return row.code == code; });
    if (found == std::end(messages)) {
        outDiagf(HERE, "Unknown SQL result code %d.~", code);
        return -999;
    }
    putMessage(out, *found, status.inserts);
    if (status.length > 0 && !statement.empty()) showPlace(out, statement, status);
    return code > 0 ? 0 : code;
}
