// Scans of tables. Bounds are first converted to the type of their column.
#include "sql/sqltable.h"

std::shared_ptr<const SqlTableDesc> sqlFindTable(const SqlRun& run, const SqlTableReference& reference)
{
    if (!reference.schema.empty()) return run.db->findBaseTable(reference.schema, reference.table);
    auto table = run.db->findBaseTable(run.schema, reference.table);
    return table ? table : run.db->findBaseTable("SYSCAT", reference.table);
}

bool SqlTableScan::find(const SqlTableReference& reference)
{
    table = sqlFindTable(run, reference);
    if (!table) return run.fail(sqlUnknownTable, token);
    values.resize(table->columns.size());
    isRead = std::make_unique<bool[]>(values.size());
    return true;
}

// ---- Bounds --------------------------------------------------------------------------------------------------------

void SqlTableScan::Limit::tighten(const SqlValue& other, bool inclusive, int direction)
{
    if (isSet) {
        const int order = sqlCompare(other, value) * direction;
        if (order < 0 || (order == 0 && (inclusive || !isInclusive))) return;
    }
    value = other;
    isInclusive = inclusive;
    isSet = true;
}

static bool isChar(const SqlValue& value) { return value.content() == SqlContent::text && value.isPadded(); }

// Compares a value with a high bound. Cursors sort texts by their bytes, without padding, so a text above the bound can
// come before texts within it. For such a text this returns -1, and the scan goes on.
static int orderInScan(const SqlValue& value, const SqlValue& high)
{
    const int order = sqlCompare(value, high);
    const bool isText = high.content() == SqlContent::text;
    return order > 0 && isText && value.text() < high.text() ? -1 : order;
}

bool SqlTableScan::Range::isEmpty() const
{
    if (!low.isSet || !high.isSet) return false;
    const int order = orderInScan(low.value, high.value);
    const bool isOne =
        (low.isInclusive && high.isInclusive) || isChar(high.value); // a CHAR equals the same text with more blanks
    return order > 0 || (order == 0 && !isOne);
}

static std::string_view withoutFilling(const SqlValue& value)
{
    return isChar(value) ? sqlTrim(value.text(), SqlTrim::trailing) : value.text();
}

// Convert a bound for cursors, which compare the bytes of texts, without padding. The low bound is cut before its first
// byte below the blank: "A" is above the CHAR "A\n", but a cursor returns it earlier. The high bound gets a byte above
// the blank, so that texts with more blanks at the end are below it.
static SqlValue lowForCursor(const SqlValue& value)
{
    SqlValue result = value;
    if (!isChar(value)) return result;
    const std::string_view text = value.text();
    const auto isBelowBlank = [](unsigned char one) { return one < ' '; };
    const auto end = std::find_if(text.begin(), text.end(), isBelowBlank);
    result.setText(sqlTrim(text.substr(0, end - text.begin()), SqlTrim::trailing));
    return result;
}

static SqlValue highForCursor(const SqlValue& value)
{
    SqlValue result = value;
    if (isChar(value)) result.setText(std::string(value.text()) + '!');
    return result;
}

bool SqlTableScan::findRange(int column, const std::vector<Bound>& its, Range& range)
{
    const SqlType& type = table->columns[column].type;
    range.low.isSet = range.high.isSet = false;
    for (const Bound& bound : its) {
        if (!bound.value->get()) return false;
        SqlValue value;
        if (bound.value->value.isNull()) {
            isAtEnd = true;
            return true;
        }
        // The nearest value that the column can have.
        if (type.isText())
            value.setText(withoutFilling(bound.value->value), bound.value->value.isPadded());
        else if (sqlConvert(bound.value->value, bound.value->type, value, type, run.settings) == SqlResult::failed)
            continue;
        const bool isExact = sqlCompare(value, bound.value->value) == 0;
        const bool hasLow = bound.compare != SqlCompare::less && bound.compare != SqlCompare::lessEqual;
        const bool hasHigh = bound.compare != SqlCompare::greater && bound.compare != SqlCompare::greaterEqual;
        const bool isInclusive =
            !isExact || (bound.compare != SqlCompare::less && bound.compare != SqlCompare::greater);
        const SqlValue low = lowForCursor(value);
        if (hasHigh) range.high.tighten(value, isInclusive, -1);
        if (hasLow) range.low.tighten(low, isInclusive || sqlCompare(low, value) != 0, 1);
    }
    range.end = highForCursor(range.high.value);
    isAtEnd = isAtEnd || range.isEmpty();
    return true;
}

bool SqlTableScan::isBehindEnd(std::size_t keyColumns) const
{
    for (std::size_t key = 0; key < keyColumns; key++) {
        const Limit& high = ranges[key].high;
        const SqlValue& value = values[table->key[key]];
        if (!high.isSet || value.isNull()) return false;
        const int order = orderInScan(value, high.value);
        if (order != 0) return order > 0;
        if (!high.isInclusive) return !isChar(value) && !isChar(high.value);
    }
    return false;
}

// Called at a row above the high bounds. Finds later rows that match: a CHAR equals the same text with more blanks.
bool SqlTableScan::findBlanks(bool& found)
{
    do endColumns--;
    while (endColumns > 0 && (!isChar(ranges[endColumns - 1].high.value) || isBehindEnd(endColumns)));
    found = endColumns > 0;
    if (!found) return true;
    std::vector<SqlValue> texts;
    for (std::size_t key = 0; key < endColumns; key++) texts.push_back(values[table->key[key]]);
    const int rc = cursor->reset(texts, false);
    return rc == sqlOk || run.fail(SqlCode(rc), token);
}

// ---- The scan ------------------------------------------------------------------------------------------------------

// Whether a cursor's values must be adjusted to the type of their column. A text that is longer than its VARCHAR is
// shown completely.
static bool mayNotFit(const SqlType& type)
{
    return type.code == SqlTypeCode::character || type.code == SqlTypeCode::decimal ||
           type.code == SqlTypeCode::numeric;
}

bool SqlTableScan::openCursor()
{
    int rc = sqlTableFailed;
    if (table->mayRead && !table->mayRead(run.sessionName)) return run.fail(sqlNotAuthorized, token);
    cursor = table->open(run.txn, rc);
    if (!cursor) return run.fail(SqlCode(rc), token);
    for (std::size_t key = 0; key < bounds.size(); key++) isRead[table->key[key]] = true;
    wanted.assign(values.size(), nullptr);
    fitted.clear();
    for (std::size_t column = 0; column < values.size(); column++) {
        if (!isRead[column]) continue;
        wanted[column] = &values[column];
        if (mayNotFit(table->columns[column].type)) fitted.push_back(column);
    }
    return true;
}

bool SqlTableScan::open()
{
    isAtEnd = false;
    ranges.resize(bounds.size());
    std::vector<SqlValue> low;
    bool isInclusive = true;
    for (std::size_t key = 0; key < bounds.size() && !isAtEnd; key++) {
        if (!findRange(table->key[key], bounds[key], ranges[key])) return false;
        if (key >= table->seekColumns || !isInclusive || low.size() != key || !ranges[key].low.isSet) continue;
        low.push_back(ranges[key].low.value);
        isInclusive = ranges[key].low.isInclusive;
    }
    otherRanges.resize(otherBounds.size());
    limits.clear();
    for (std::size_t i = 0; i < otherBounds.size(); i++) {
        const auto& [column, its] = otherBounds[i];
        Range& range = otherRanges[i];
        if (!findRange(column, its, range)) return false;
        limits.push_back(
            {column, range.low.isSet ? &range.low.value : nullptr, range.high.isSet ? &range.end : nullptr});
    }
    if (isAtEnd) return true;
    if (!cursor && !openCursor()) return false;
    endColumns = std::min(ranges.size(), std::max<std::size_t>(table->seekColumns, 1));
    cursor->setScanEnd(!ranges.empty() && ranges[0].high.isSet ? &ranges[0].end : nullptr);
    cursor->setScanLimits(limits);
    const int rc = cursor->reset(low, isInclusive);
    return rc == sqlOk || run.fail(SqlCode(rc), token);
}

SqlFetch SqlTableScan::next()
{
    while (!isAtEnd) {
        const int rc = cursor->fetch(wanted);
        if (rc < 0) return run.fail(SqlCode(rc), token), SqlFetch::failed;
        bool goesOn = false;
        if (rc == sqlOk) {
            for (const std::size_t column : fitted) sqlFit(values[column], table->columns[column].type, run.settings);
            if (!isBehindEnd(endColumns)) return SqlFetch::row;
            if (!findBlanks(goesOn)) return SqlFetch::failed;
        }
        isAtEnd = !goesOn;
    }
    return SqlFetch::end;
}
