// A row is stored as the bytes of its values. A row that is longer than a record is split.
#include "sql/sqlspill.h"

#include <cstring>

#include "output/outmsg.h"

// Turns rows into byte strings, stores them in a temporary table under a group number and reads
// them back group by group. open() must create the table before add() or a reader uses it. Each
// record holds the group, a running number, a flag that more pieces follow, and at most this many
// bytes; the reader joins pieces until the flag is 0. The bytes do not describe the columns, so
// writing and reading must agree on their count and on the layout of a value.
static constexpr std::size_t pieceBytes = 1800;

template <typename T> static void append(std::string& bytes, const T& value)
{
    bytes.append(reinterpret_cast<const char*>(&value), sizeof value);
}

// Copies with memcpy because values are packed without padding and `at` may not be aligned for T.
template <typename T> static T take(const char*& at)
{
    T value;
    std::memcpy(&value, at, sizeof value);
    at += sizeof value;
    return value;
}

// The content comes first, as it decides what follows: nothing for null, a flag, a length and the
// characters for text, the double for a real, and scale and number for the rest. take() must read
// in the same order.
static void append(std::string& bytes, const SqlValue& value)
{
    const SqlContent content = value.content();
    append(bytes, content);
    if (content == SqlContent::null) return;
    if (content == SqlContent::text) {
        append(bytes, value.isPadded());
        append(bytes, static_cast<std::uint32_t>(value.text().size()));
        bytes += value.text();
    } else if (content == SqlContent::real)
        append(bytes, value.real());
    else {
        append(bytes, static_cast<std::uint8_t>(value.scale()));
        append(bytes, value.number());
    }
}

static void take(const char*& at, SqlValue& value)
{
    const auto content = take<SqlContent>(at);
    if (content == SqlContent::null) return value.setNull();
    if (content == SqlContent::text) {
        const bool isPadded = take<bool>(at);
        const auto size = take<std::uint32_t>(at);
        // The text lies in the reader's buffer, which must stay unchanged while the row is in use.
        value.referText({at, size}, isPadded);
        at += size;
    } else if (content == SqlContent::real)
        value.setReal(take<double>(at));
    else {
        const int scale = take<std::uint8_t>(at);
        value.setNumber(content, take<SqlDecimal>(at), scale);
    }
}

// Translates a table error into an SQL error at the statement's token; only codes without an error
// of their own are also written to the diagnostic output.
bool SqlSpill::fail(const char* what, TbRc rc)
{
    switch (rc) {
    case tbNoMemory:
        return run.fail(sqlNoMemory, token);
    case tbNoDbSpace:
        return run.fail(sqlTempFull, token);
    case tbRowTooLong:
        return run.fail(sqlTempRowTooWide, token);
    default:
        outDiagf(HERE, "Error (%d) %s temporary table.~", rc.code, what);
        return run.fail(sqlTempInsertFailed, token);
    }
}

bool SqlSpill::open()
{
    const TbRc rc = tbCreateTempTable({4, 2, 0}, table);
    return rc == tbOk || fail("creating", rc);
}

bool SqlSpill::add(std::uint64_t group, const SqlValue* kept)
{
    view.clear();
    for (std::size_t column = 0; column < columns; column++) view.push_back(kept + column);
    return add(group, view);
}

bool SqlSpill::add(std::uint64_t group, SqlRowView row)
{
    bytes.clear();
    for (const SqlValue* const value : row) append(bytes, *value);
    // Runs at least once. A row of 4000 bytes becomes pieces of 1800, 1800 and 400 bytes with the
    // flags 1, 1 and 0.
    for (std::string_view rest = bytes;;) {
        const std::string_view piece = rest.substr(0, pieceBytes);
        rest.remove_prefix(piece.size());
        // The number keeps rising across rows and groups, so the pieces of a group can be read in
        // the order of addition.
        const TbColValue record[] = {group, ++pieces, std::uint8_t(!rest.empty()), piece};
        if (const TbRc rc = tbInsert(*table, record)) return fail("inserting row in", rc);
        if (rest.empty()) return true;
    }
}

// The clone is opened once and reused for later groups. Using the same key as lower and upper
// bound limits the scan to one group.
bool SqlSpillReader::open(std::uint64_t group)
{
    values.resize(spill.columns);
    if (!scan)
        if (const TbRc rc = tbOpenTempClone(*spill.table, scan)) return spill.fail("reading", rc);
    const TbColValue key[] = {group};
    const TbRc rc = tbSearchBounds(*scan, {key, key});
    return rc == tbOk || spill.fail("reading", rc);
}

SqlFetch SqlSpillReader::next(const SqlValue*& row)
{
    bytes.clear();
    do {
        const TbRc rc = tbFetchNext(*scan, piece);
        // The group may end only between two rows; if records run out after a first piece, that is
        // an error.
        if (rc == tbNotFound && bytes.empty()) return SqlFetch::end;
        if (rc != tbOk) return spill.fail("reading", rc), SqlFetch::failed;
        bytes += piece[3].text();
    } while (piece[2].number() != 0);
    // Decoding waits until the row is complete, because a value can be split between two pieces
    // and appending can move the buffer.
    const char* at = bytes.data();
    for (SqlValue& value : values) take(at, value);
    row = values.data();
    return SqlFetch::row;
}
