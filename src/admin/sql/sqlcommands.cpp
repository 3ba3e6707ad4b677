// SELECT, and the commands for a session's cursors and SQL settings.
#include <list>

#include "admin/admquery.h"
#include "admin/sqlcatalog.h"
#include "command/change.h"
#include "command/names.h"
#include "command/operands.h"
#include "db/tm.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/output.h"
#include "messages/sql.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "output/table.h"
#include "platform/clock.h"
#include "session/session.h"
#include "sql/sql.h"
#include "sql/sqldate.h"

namespace
{
// Runs SELECT and the cursor commands of an administrator's session and shows the results as
// tables. A statement goes through convertEscapes(), prepare(), openNow() and showRows(), and
// report() turns the state of the query into messages and a return code. SELECT does all this in
// one command with a query of its own, while a cursor spreads it over DEFINE, OPEN and FETCH and
// holds a transaction from OPEN to CLOSE. AdmSqlSession keeps the settings, the cursors and the
// one open cursor between commands.
struct Cursor {
    std::string name, statement;
    SqlQuery query;
    std::unique_ptr<TmTxn> txn{}; // while the cursor is open
    std::uint64_t rowsFetched = 0;
    bool isAtEnd = false;

    Cursor(std::string name, std::string statement, const SqlSettings& settings)
        : name(std::move(name)), statement(std::move(statement)), query(*sqlCatalog(), "KORB", settings)
    {
    }
};
} // namespace

struct AdmSqlSession {
    SqlSettings settings{};
    bool isWide = false;
    // A list, because `open` and the pointers from findCursor() have to stay valid while other
    // cursors are added or removed.
    std::list<Cursor> cursors{};
    // Points into `cursors`, or is null. A session has at most one open cursor, which is why FETCH
    // NEXT and CLOSE CURSOR take no name.
    Cursor* open = nullptr;
};

// The state is created by the first command that asks for it, so even a query of the settings
// finds the defaults.
static AdmSqlSession& sessionOf(AdmCmdDesc& cmd)
{
    if (!cmd.session->sql) cmd.session->sql = std::make_shared<AdmSqlSession>();
    return *cmd.session->sql;
}

// ---- Return codes --------------------------------------------------------------------------------------------------

static AdmRc returnCode(int code)
{
    // Warnings are not negative and count as success. Errors are negative and descend, so a range
    // below is written with its larger code first.
    if (code >= 0) return RC_OK;
    if (code == sqlNoMemory) return RC_NOMEMORY;
    if (code == sqlUnknownTable) return RC_NOTABLE;
    if (code == sqlRowTooWide || (code <= sqlDivisionByZero && code >= sqlTempRowTooWide)) return RC_SQLERROR;
    // These three codes are taken out of the syntax range and end as RC_ERROR, since the statement
    // is not what is wrong.
    const bool isInternal = code == sqlAtEnumType || code == sqlBadEnumType || code == sqlUnresolvedEnum;
    return code <= sqlAtKeyword && code >= sqlNotInResult && !isInternal ? RC_SYNTAX : RC_ERROR;
}

static AdmRc report(const AdmCmdDesc& cmd, const SqlQuery& query, std::string_view statement, bool hideWarnings = false)
{
    // A missing authority is reported in the words used for commands, with the name of the command
    // and the administrator, and not as an SQL error.
    if (query.status().code == sqlNotAuthorized) {
        outTextLogf(cmd.out, ADM_NOT_AUTHORIZED, cmd.name, cmd.administrator);
        return RC_NOAUTH;
    }
    return returnCode(sqlReportResult(*cmd.out, statement, query.status(), hideWarnings));
}

// ---- Escapes -------------------------------------------------------------------------------------------------------

// Converts the escape sequences that programs use, like {d '2024-03-25'} and {fn UCASE(X)}.
static std::string convertEscapes(std::string_view text)
{
    struct Escape {
        std::string_view written, meant;
    };
    static constexpr Escape escapes[] = {{"ts", "TIMESTAMP"}, {"d", "DATE"}, {"t", "TIME"}, {"fn", ""}};
    std::string converted;
    char quote = 0;
    while (!text.empty()) {
        const char c = text.front();
        text.remove_prefix(1);
        // Quoted text is copied unchanged, so a brace in a literal survives. A doubled quote, as
        // in 'it''s', closes and reopens the literal at once, which gives the same text.
        if (quote || c == '\'' || c == '"') {
            if (!quote)
                quote = c;
            else if (c == quote)
                quote = 0;
            converted += c;
        } else if (c == '{') {
            // If nothing but blanks follows, the search returns npos, and the minimum turns that
            // into the rest of the text.
            text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
            for (const Escape& escape : escapes) {
                const std::string_view rest = text.substr(std::min(escape.written.size(), text.size()));
                // The word has to be in lower case and be followed by a blank or an apostrophe. So
                // "t" does not fit {ts '...'}, whatever the order of the list. {d '2024-03-25'}
                // becomes DATE '2024-03-25', and {fn UCASE(X)} becomes UCASE(X) with a blank in
                // front. After an unknown word just the braces disappear.
                if (!text.starts_with(escape.written) || rest.empty() || (rest[0] != ' ' && rest[0] != '\'')) continue;
                converted += escape.meant;
                text = rest;
                break;
            }
        } else if (c != '}')
            converted += c;
    }
    return converted;
}

// ---- Rows ----------------------------------------------------------------------------------------------------------

static std::string heading(const SqlQuery& query, int column)
{
    const std::string& name = query.columnName(column);
    // Counted from 1 for the reader: the third column, index 2, becomes Unnamed[3].
    return name.empty() ? "Unnamed[" + std::to_string(column + 1) + "]" : name;
}

static Cell shownValue(const SqlQuery& query, int column)
{
    const SqlValue& value = query.value(column);
    return value.isNull() ? Cell() : Cell(sqlText(value, query.columnType(column), query.settings()));
}

// Shows at most `most` further rows. False: no more can be read.
static bool showRows(const AdmCmdDesc& cmd, const AdmSqlSession& session, SqlQuery& query, std::uint64_t most,
                     std::uint64_t& count)
{
    // Limits text, timestamps and enumerated values in narrow mode, but a heading is not cut. A
    // text column 64 wide shrinks to 18, or to 20 if its heading has 20 characters.
    constexpr int narrow = 18;
    // The first row is fetched before the table exists, so an empty result shows no headings.
    // False can mean the end or a failure; report() tells them apart afterwards.
    if (!query.fetch()) return false;
    std::vector<std::string> headings;
    std::vector<Column> columns;
    // A loop of its own, because a further push_back could move the strings from which the columns
    // are built.
    for (int i = 0; i < query.columnCount(); i++) headings.push_back(heading(query, i));
    for (int i = 0; i < query.columnCount(); i++) {
        const SqlType& type = query.columnType(i);
        int width = sqlDisplayWidth(type, query.settings().dateFormat);
        if (!session.isWide &&
            (type.isText() || type.code == SqlTypeCode::timestamp || type.code == SqlTypeCode::enumerated))
            width = std::min(width, narrow);
        width = std::max(width, static_cast<int>(headings[i].size()));
        columns.emplace_back(headings[i], static_cast<std::uint16_t>(width), type.isText() ? alignLeft : alignRight);
    }
    OutputTable table(cmd.out, columns);
    std::vector<Cell> cells(columns.size());
    for (std::uint64_t shown = 0;;) {
        for (int i = 0; i < query.columnCount(); i++) cells[i] = shownValue(query, i);
        table.putRow(cells);
        ++count;
        // `most` has to be at least 1, as a row is shown before the comparison. No row is fetched
        // in advance: after FETCH NEXT 5 from a result of five rows, the cursor is not yet at its
        // end, and the next fetch finds that out.
        if (++shown == most || table.isCancelled()) return true;
        if (!query.fetch()) return false;
    }
}

static bool openNow(SqlQuery& query, TmTxnDesc* txn, const AdmSqlSession& session, const std::string& administrator)
{
    int offset = 0;
    const SqlMoment now = sqlCurrentMoment(offset);
    // The format may have changed since the cursor was defined, so it is handed over again at each
    // opening.
    query.setDateFormat(session.settings.dateFormat);
    return query.open(txn, now, offset, administrator);
}

// The question whether a statement runs in vain. A client that has gone ends its session, and with it the output.
static std::function<bool()> runsInVain(const AdmCmdDesc& cmd)
{
    // The session is looked up here, in the thread that runs the command, and not when the
    // question is asked. The function keeps the command's output stream, so it must not be used
    // after the command.
    return [out = cmd.out, sess = smFindSession(pkGetThreadContext().session)] {
        if (sess && !sess->connection->hasPeer()) smAbortSession(*sess, TermReason::severed);
        return outStreamIsCancelled(*out);
    };
}

// ---- SELECT --------------------------------------------------------------------------------------------------------

// A SELECT that has found no row after this time ends and asks for confirmation, if the session wants that.
static constexpr std::uint64_t patienceNs = 15'000'000'000;

static AdmRc askFirst(const AdmCmdDesc& cmd)
{
    outConfirmf(cmd.out, SQL_LARGE_RESULT_CONF);
    return RC_CONFIRM;
}

static AdmRc admSelect(AdmCmdDesc& cmd)
{
    const AdmSqlSession& session = sessionOf(cmd);
    const std::string statement = convertEscapes(cmd.text);
    SqlQuery query(*sqlCatalog(), "KORB", session.settings);
    const bool isPrepared = query.prepare(statement);
    // Reports even after success, because preparing can leave a warning. Just a failure ends the
    // command here.
    if (const AdmRc rc = report(cmd, query, statement); !isPrepared) return rc;
    if (cmd.confirms && query.status().code == sqlReadsMuch) return askFirst(cmd);

    std::uint64_t count = 0;
    const std::uint64_t begin = clockMonotonicNs();
    bool isTooLong = false;
    // The time limit holds until the first row is counted. A query that shows a row after 14
    // seconds may then run for as long as it needs, unless its output is cancelled.
    query.cancelWhen([&, isInVain = runsInVain(cmd)] {
        isTooLong = cmd.confirms && !count && clockMonotonicNs() - begin > patienceNs;
        return isTooLong || isInVain();
    });
    TmTxn txn(HERE);
    if (openNow(query, txn, session, cmd.administrator)) showRows(cmd, session, query, UINT64_MAX, count);
    // Comes before report(), which would otherwise present the interruption as the result of the
    // statement instead of asking for confirmation.
    if (isTooLong) return askFirst(cmd);
    if (const AdmRc rc = report(cmd, query, statement); rc != RC_OK) return rc;
    return count ? RC_OK : admNothingFits(cmd);
}

// ---- Cursors -------------------------------------------------------------------------------------------------------

static constexpr std::size_t longestName = 18;

static Cursor* findCursor(AdmSqlSession& session, const std::string& name)
{
    for (Cursor& cursor : session.cursors)
        if (cursor.name == name) return &cursor;
    return nullptr;
}

// Requires an open cursor. The query is closed while its transaction still exists. The prepared
// statement remains, so the cursor can be opened again and starts with no rows fetched.
static void closeCursor(AdmSqlSession& session)
{
    Cursor& cursor = *session.open;
    cursor.query.close();
    cursor.txn.reset();
    cursor.rowsFetched = 0;
    cursor.isAtEnd = false;
    session.open = nullptr;
}

// `cursor` may be used only after RC_OK. An invalid name and an unknown one give different return
// codes.
static AdmRc namedCursor(AdmCmdDesc& cmd, Cursor*& cursor)
{
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(name)})) return rc;
    if (!admIsObjectName(name, longestName)) return admRefuse(cmd, RC_SYNTAX, ADM_INV_CURSOR_NAME, name);
    cursor = findCursor(sessionOf(cmd), name);
    if (cursor) return RC_OK;
    return admRefuse(cmd, RC_NOTFOUND, ADM_CURSOR_NOT_DEFINED, name);
}

static AdmRc admDefineCursor(AdmCmdDesc& cmd)
{
    AdmSqlSession& session = sessionOf(cmd);
    std::string name, statement;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(name)}, {{"SQL", aText(statement, SIZE_MAX)}})) return rc;
    if (!admIsObjectName(name, longestName)) return admRefuse(cmd, RC_SYNTAX, ADM_INV_CURSOR_NAME, name);
    statement = convertEscapes(statement);
    // Tested after the conversion, since a statement of nothing but braces is empty by then.
    if (statement.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_SQL_EXPR_REQ);
    if (findCursor(session, name)) return admRefuse(cmd, RC_EXISTS, ADM_CURSOR_ALREADY_DEFINED, name);
    // Put in front, so that pop_front() below removes exactly this cursor if it cannot be
    // prepared. QUERY CURSOR therefore lists the latest definition first.
    Cursor& cursor = session.cursors.emplace_front(name, statement, session.settings);
    const bool isPrepared = cursor.query.prepare(statement);
    const AdmRc rc = report(cmd, cursor.query, statement);
    if (!isPrepared) session.cursors.pop_front();
    return rc;
}

static AdmRc admOpenCursor(AdmCmdDesc& cmd)
{
    AdmSqlSession& session = sessionOf(cmd);
    Cursor* cursor;
    if (const AdmRc rc = namedCursor(cmd, cursor)) return rc;
    if (session.open) return admRefuse(cmd, RC_EXISTS, ADM_CURSOR_ALREADY_OPEN, session.open->name);
    // The transaction and session.open are set before the query is opened, because closeCursor()
    // needs both to undo a failed opening.
    cursor->txn = std::make_unique<TmTxn>(HERE);
    session.open = cursor;
    cursor->query.cancelWhen(runsInVain(cmd));
    const bool isOpen = openNow(cursor->query, *cursor->txn, session, cmd.administrator);
    // The function refers to the output of this command, while the query lives on until later
    // commands.
    cursor->query.cancelWhen(nullptr);
    const AdmRc rc = report(cmd, cursor->query, cursor->statement);
    // Closes after the report, which still reads the status of the query.
    if (!isOpen) closeCursor(session);
    return rc;
}

static AdmRc admFetchNext(AdmCmdDesc& cmd)
{
    AdmSqlSession& session = sessionOf(cmd);
    std::uint64_t count = 1;
    if (const AdmRc rc = admOperands(cmd, 0, {aNumber(count, 1, 1'000'000)})) return rc;
    Cursor* const cursor = session.open;
    if (!cursor) return admRefuse(cmd, RC_NOTFOUND, ADM_CURSOR_NOT_OPEN);
    // Once the end has been seen, further fetches answer without a message and leave the query
    // alone.
    if (cursor->isAtEnd) return RC_NOTFOUND;
    cursor->query.cancelWhen(runsInVain(cmd));
    // The rows are added to the cursor's total, which QUERY CURSOR shows, and not counted per
    // command.
    cursor->isAtEnd = !showRows(cmd, session, cursor->query, count, cursor->rowsFetched);
    cursor->query.cancelWhen(nullptr);
    return report(cmd, cursor->query, cursor->statement, true);
}

static AdmRc admCloseCursor(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    AdmSqlSession& session = sessionOf(cmd);
    if (!session.open) return admRefuse(cmd, RC_NOTFOUND, ADM_CURSOR_NOT_OPEN);
    closeCursor(session);
    return RC_OK;
}

static AdmRc admDeleteCursor(AdmCmdDesc& cmd)
{
    AdmSqlSession& session = sessionOf(cmd);
    Cursor* cursor;
    if (const AdmRc rc = namedCursor(cmd, cursor)) return rc;
    // Without this, session.open would point to a cursor that no longer exists.
    if (session.open == cursor) closeCursor(session);
    session.cursors.remove_if([cursor](const Cursor& one) { return &one == cursor; });
    return RC_OK;
}

// Fixed: programs know the types by these numbers.
static int typeNumber(const SqlType& type)
{
    switch (type.code) {
    case SqlTypeCode::boolean:
        return 1;
    case SqlTypeCode::smallint:
        return 2;
    case SqlTypeCode::integer:
        return 3;
    case SqlTypeCode::decimal:
    case SqlTypeCode::numeric:
        return 4;
    case SqlTypeCode::character:
        return 6;
    case SqlTypeCode::varchar:
        return 7;
    case SqlTypeCode::date:
        return 8;
    case SqlTypeCode::time:
        return 9;
    case SqlTypeCode::timestamp:
        return 10;
    case SqlTypeCode::enumerated:
        return 12;
    default:
        // For the types without a case of their own: 5 for real numbers, 11 for the rest.
        return type.isReal() ? 5 : 11;
    }
}

// Answers with three rows under the headings of the result: type numbers, lengths and scales. A
// DECIMAL of length 8 and scale 2 gives 4, 8 and 2, an integer 3, 0 and 0. The cursor need not be
// open, since the columns are known once it is prepared.
static AdmRc admDisplayCursor(AdmCmdDesc& cmd)
{
    Cursor* cursor;
    if (const AdmRc rc = namedCursor(cmd, cursor)) return rc;
    const SqlQuery& query = cursor->query;
    std::vector<std::string> headings;
    std::vector<Column> columns;
    std::vector<Cell> types, lengths, scales;
    for (int i = 0; i < query.columnCount(); i++) headings.push_back(heading(query, i));
    for (int i = 0; i < query.columnCount(); i++) {
        const SqlType& type = query.columnType(i);
        const bool isDecimal = type.code == SqlTypeCode::decimal || type.code == SqlTypeCode::numeric;
        columns.emplace_back(headings[i], std::max<std::uint16_t>(headings[i].size(), 4), alignRight);
        types.emplace_back(typeNumber(type));
        // Enumerated values have the fixed length 18, the same as their limit in narrow mode.
        // Types other than text and decimals report 0.
        lengths.emplace_back(type.code == SqlTypeCode::enumerated ? 18 : isDecimal || type.isText() ? type.length : 0);
        scales.emplace_back(isDecimal ? int{type.scale} : 0);
    }
    OutputTable table(cmd.out, columns);
    for (const auto* row : {&types, &lengths, &scales}) table.putRow(*row);
    return RC_OK;
}

// ---- Queries and settings ------------------------------------------------------------------------------------------

static AdmRc admQueryCursor(AdmCmdDesc& cmd)
{
    static constexpr Column columns[] = {{HD_SQL_CURSOR_NAME, 10},
                                         {HD_SQL_OPEN, 4},
                                         {HD_SQL_ROWS_FETCHED, 8, alignRight},
                                         {HD_SQL_END_OF_TABLE, 4},
                                         {HD_SQL_EXPR, 45}};
    std::string pattern = "*";
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(pattern)})) return rc;
    const AdmSqlSession& session = sessionOf(cmd);
    const AdmNames names = admNames(pattern);
    // Collected before the table is created, so that a pattern without a match gives the usual
    // answer and no empty table.
    std::vector<const Cursor*> found;
    for (const Cursor& cursor : session.cursors)
        if (names.fits(cursor.name)) found.push_back(&cursor);
    if (found.empty()) return admNothingFits(cmd);
    OutputTable table(cmd.out, columns);
    for (const Cursor* cursor : found)
        table.row(cursor->name, admYesNo(cursor == session.open), cursor->rowsFetched, admYesNo(cursor->isAtEnd),
                  cursor->statement);
    return RC_OK;
}

static AdmRc admQuerySqlSession(AdmCmdDesc& cmd)
{
    static constexpr Column columns[] = {
        {HD_SQL_DISPLAY_FMT, 8}, {HD_SQL_DATETIME_FMT, 8}, {HD_SQL_MATH_MODE, 8}, {HD_SQL_CURSORS_ALLOWED, 8}};
    // Indexed by the value of SqlDateFormat, so the order here has to follow that enumeration.
    static constexpr const char* formats[] = {"ISO", "USA", "EUR", "JIS", "LOCAL"};
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    const AdmSqlSession& session = sessionOf(cmd);
    OutputTable table(cmd.out, columns);
    table.row(session.isWide ? RESP_WIDE : RESP_NARROW, formats[static_cast<int>(session.settings.dateFormat)],
              session.settings.rounds ? RESP_ROUND : RESP_TRUNCATE, RESP_YES);
    return RC_OK;
}

// Reads one word and stores the value that belongs to it in `to`. A word that is not in the list
// is refused with the given message, which repeats what was typed.
template <typename T, typename To>
static AdmRc setWord(AdmCmdDesc& cmd, To& to, std::initializer_list<AdmWord<T>> words, Message<Text, Text> refusal)
{
    std::string typed;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(typed, SIZE_MAX)})) return rc;
    if (aWord<T>(to, words)(typed)) return RC_OK;
    return admRefuse(cmd, RC_SYNTAX, refusal, typed);
}

// Reaches a cursor that was defined earlier when it is next opened, through openNow().
static AdmRc admSetSqlDateFormat(AdmCmdDesc& cmd)
{
    using enum SqlDateFormat;
    return setWord<SqlDateFormat>(
        cmd, sessionOf(cmd).settings.dateFormat,
        {{"ISO", 1, iso}, {"USA", 1, usa}, {"EUR", 1, eur}, {"JIS", 1, jis}, {"LOCAL", 1, local}},
        ADM_INV_SQL_DATETIME_FMT);
}

// showRows() looks at this for each table, so even an open cursor changes its widths with the next
// FETCH NEXT.
static AdmRc admSetSqlDisplayMode(AdmCmdDesc& cmd)
{
    return setWord<bool>(cmd, sessionOf(cmd).isWide, {{"WIDE", 1, true}, {"NARROW", 1, false}},
                         ADM_INV_SQL_DISPLAY_FMT);
}

// Queries receive this when they are constructed; openNow() passes on nothing but the date format.
static AdmRc admSetSqlMathMode(AdmCmdDesc& cmd)
{
    return setWord<bool>(cmd, sessionOf(cmd).settings.rounds, {{"ROUND", 1, true}, {"TRUNCATE", 1, false}},
                         ADM_INV_SQL_MATH_MODE);
}

// Nothing else here refers to this object. Its construction at the start of the program is what
// ties the names to the functions.
static const AdmCommands commands{
    {"SELECT", admSelect},
    {"DEFINE CURSOR", admDefineCursor},
    {"OPEN CURSOR", admOpenCursor},
    {"FETCH NEXT", admFetchNext},
    {"CLOSE CURSOR", admCloseCursor},
    {"DELETE CURSOR", admDeleteCursor},
    {"DISPLAY CURSOR", admDisplayCursor},
    {"QUERY CURSOR", admQueryCursor},
    {"QUERY SQLSESSION", admQuerySqlSession},
    {"SET SQLDATETIMEFORMAT", admSetSqlDateFormat},
    {"SET SQLDISPLAYMODE", admSetSqlDisplayMode},
    {"SET SQLMATHMODE", admSetSqlMathMode},
};
