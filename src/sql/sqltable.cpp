// Bounds are brought to the type of their column first, so that a cursor finds in them what it knows.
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

bool SqlTableScan::Range::isEmpty() const
{
    if (!low.isSet || !high.isSet) return false;
    const int order = sqlCompare(low.value, high.value);
    return order > 0 || (order == 0 && !(low.isInclusive && high.isInclusive));
}

// The bounds that this row of the tables around it gives for one column. No row can be in the range when a bound is
// null.
bool SqlTableScan::findRange(std::size_t keyColumn)
{
    const SqlType& type = table->columns[table->key[keyColumn]].type;
    Range& range = ranges[keyColumn];
    range.low.isSet = range.high.isSet = false;
    for (const Bound& bound : bounds[keyColumn]) {
        if (!bound.value->get()) return false;
        SqlValue value;
        if (bound.value->value.isNull()) {
            isAtEnd = true;
            return true;
        }
        // The nearest value that the column can hold; a column that cannot hold anything like it is not bounded.
        if (sqlConvert(bound.value->value, bound.value->type, value, type, run.settings) == SqlResult::failed) continue;
        const bool isExact = sqlCompare(value, bound.value->value) == 0;
        const bool hasLow = bound.compare != SqlCompare::less && bound.compare != SqlCompare::lessEqual;
        const bool hasHigh = bound.compare != SqlCompare::greater && bound.compare != SqlCompare::greaterEqual;
        const bool isInclusive =
            !isExact || (bound.compare != SqlCompare::less && bound.compare != SqlCompare::greater);
        if (hasLow) range.low.tighten(value, isInclusive, 1);
        if (hasHigh) range.high.tighten(value, isInclusive, -1);
    }
    isAtEnd = isAtEnd || range.isEmpty();
    return true;
}

bool SqlTableScan::isBehindEnd() const
{
    for (std::size_t key = 0; key < ranges.size(); key++) {
        const Limit& high = ranges[key].high;
        const SqlValue& value = values[table->key[key]];
        if (!high.isSet || value.isNull()) return false;
        const int order = sqlCompare(value, high.value);
        if (order != 0) return order > 0;
        if (!high.isInclusive) return true;
    }
    return false;
}

// ---- The scan ------------------------------------------------------------------------------------------------------

static bool mayNotFit(const SqlType& type)
{
    return type.isText() || type.code == SqlTypeCode::decimal || type.code == SqlTypeCode::numeric;
}

bool SqlTableScan::openCursor()
{
    int rc = sqlTableFailed;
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
        if (!findRange(key)) return false;
        if (!isInclusive || low.size() != key || !ranges[key].low.isSet) continue;
        low.push_back(ranges[key].low.value);
        isInclusive = ranges[key].low.isInclusive;
    }
    if (isAtEnd) return true;
    if (!cursor && !openCursor()) return false;
    const int rc = cursor->reset(low, isInclusive);
    return rc == sqlOk || run.fail(SqlCode(rc), token);
}

// Most values are as their column says; only the others take the long way.
void SqlTableScan::fit(std::size_t column)
{
    SqlValue& value = values[column];
    const SqlType& type = table->columns[column].type;
    if (value.isNull()) return;
    if (type.code == SqlTypeCode::varchar && static_cast<int>(value.text().size()) <= type.length) return;
    (void)sqlFit(value, type, run.settings);
}

SqlFetch SqlTableScan::next()
{
    if (isAtEnd) return SqlFetch::end;
    const int rc = cursor->fetch(wanted);
    if (rc < 0) return run.fail(SqlCode(rc), token), SqlFetch::failed;
    if (rc == sqlOk) {
        for (const std::size_t column : fitted) fit(column);
        if (!isBehindEnd()) return SqlFetch::row;
    }
    isAtEnd = true;
    return SqlFetch::end;
}
