// The status of a statement: what is wrong, and at which place in its text.
#pragma once

#include <string>
#include <string_view>

class OutStreamDesc;
struct SqlToken;

// Fixed: these numbers are visible to callers, cursors and peers.
enum SqlCode : int {
    sqlOk = 0,
    sqlEnd = 100,
    sqlStringCut = 1, // this and the next two are warnings
    sqlConcatCut = 2,
    sqlReadsMuch = 3, // the statement may read a table with a row for each stored object
    sqlNoMemory = -200,
    sqlNotOpen = -201,
    sqlTooDeep = -300,
    sqlAtKeyword = -301,
    sqlAtEnumType = -302,
    sqlAtName = -303,
    sqlAtLiteral = -304,
    sqlAtOperator = -305,
    sqlAtPunctuation = -306,
    sqlAtEnd = -307,
    sqlBadToken = -308,
    sqlBadNumber = -309,
    sqlBadString = -310,
    sqlBadName = -311,
    sqlBadEnumType = -312,
    sqlNameTooLong = -313,
    sqlNoDelimiter = -314,
    sqlIncompatible = -315,
    sqlUnresolvedEnum = -316,
    sqlWantsInteger = -317,
    sqlWantsBoolean = -321,
    sqlWantsNumber = -322,
    sqlWantsNumberOrInterval = -323,
    sqlWantsText = -324,
    sqlWantsDateField = -325,
    sqlWantsTimeField = -326,
    sqlWantsDate = -327,
    sqlWantsTime = -328,
    sqlWantsDateOrTimestamp = -330,
    sqlWantsSimpleInterval = -331,
    sqlNumberToComplexInterval = -332,
    sqlWantsIntegerConstant = -333,
    sqlWantsOneColumn = -334,
    sqlWantsUncorrelated = -335,
    sqlTooManyLevels = -336,
    sqlAggregateNotAllowed = -337,
    sqlNoResultType = -338,
    sqlFieldNotPresent = -339,
    sqlNestedAggregate = -340,
    sqlSubqueryInAggregate = -341,
    sqlNotGrouped = -342,
    sqlUnknownTable = -343,
    sqlUnknownColumn = -344,
    sqlAmbiguousColumn = -345,
    sqlOuterColumn = -346,
    sqlDuplicateColumn = -347,
    sqlUnknownFunction = -348,
    sqlTooFewArguments = -349,
    sqlTooManyArguments = -350,
    sqlNotInResult = -351,
    sqlRowTooWide = -352,
    sqlDivisionByZero = -400,
    sqlAssignmentError = -401,
    sqlMathOverflow = -402,
    sqlBinaryOverflow = -403,
    sqlBadArgument = -404,
    sqlTextIsNoDate = -407,
    sqlTextIsNoTime = -408,
    sqlCardinality = -409,
    sqlWantsOneCharacter = -410,
    sqlTableFailed = -411,
    sqlTempInsertFailed = -412,
    sqlTempFull = -413,
    sqlTempRowTooWide = -414,
    sqlBadDeclaration = -415,
    sqlCancelled = -419,
    sqlNotAuthorized = -420,
};

class SqlStatus
{
public:
    int code = sqlOk;
    int position = 0; // in the statement's text
    int length = 0;   // 0: no place
    std::string inserts[5];

    bool failed() const { return code < 0; }
    void clear() { *this = SqlStatus(); }

    // Sets the status, unless it has an error already. A warning does not replace another warning. `token` is the
    // place; null: no place. Always returns false.
    bool set(SqlCode code, const SqlToken* token, std::string_view insert1 = {}, std::string_view insert2 = {},
             std::string_view insert3 = {}, std::string_view insert4 = {}, std::string_view insert5 = {});
    bool setToken(SqlCode code, const SqlToken& token); // with the token's text as insert
};

// Writes the message of the status, if it has one, and the place in the statement. Returns 0 for success and warnings,
// otherwise the error; -999 if it is unknown.
int sqlReportResult(OutStreamDesc& out, std::string_view statement, const SqlStatus& status, bool hideWarnings);
