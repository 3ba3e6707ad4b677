// ORDER BY. Unless the rows come in the right order, all of them are read and sorted when the cursor opens.
#include "sql/sqlselect.h"

namespace
{
// Reads the whole input in open(), closes it, and then serves the rows from the sorter. `row`
// points at the input's values and is used for filling; `values` holds the current output row.
class Sort final : public SqlRows
{
public:
    Sort(SqlRowsPtr rows, int token, std::vector<SqlKey> order, bool isDistinct)
        : SqlRows(rows->run), input(std::move(rows)), row(sqlValuesOf(input->columns)), values(row.size()),
          sorter(run, token, row.size(), std::move(order), isDistinct)
    {
        columns = input->columns;
        // The input is closed before the first row is delivered, so the columns must point at this
        // object's own values. `values` never changes its size, which keeps these addresses valid.
        for (std::size_t column = 0; column < columns.size(); column++) columns[column].value = &values[column];
        sizeClass = input->sizeClass;
    }

    bool open() override
    {
        sorter.clear();
        const bool isFilled = input->open() && fill() && sorter.finish();
        // The input is closed on success and on failure alike; after a failure the sorter is
        // emptied too, so nothing stays open.
        input->close();
        if (!isFilled) sorter.clear();
        return isFilled;
    }

    SqlFetch next() override
    {
        const SqlValue* kept;
        const SqlFetch fetched = sorter.next(kept);
        if (fetched == SqlFetch::row)
            for (SqlValue& value : values) value.refer(*kept++);
        return fetched;
    }

    void close() override { sorter.clear(); }

private:
    bool fill()
    {
        SqlFetch fetched;
        while ((fetched = input->next()) == SqlFetch::row)
            if (!sorter.add(row)) return false;
        // The loop also stops when a fetch fails, and a partly read input must not pass for a
        // complete one.
        return fetched == SqlFetch::end;
    }

    const SqlRowsPtr input;
    const std::vector<const SqlValue*> row;
    std::vector<SqlValue> values;
    SqlSorter sorter;
};
} // namespace

// Turns a sort key into an index into the result columns. An integer is a position counted from 1,
// so 2 gives index 1. A name without a table is looked up by alias first, a qualified one by its
// full name.
static bool findColumn(const SqlSortKey& key, std::span<const SqlColumn> columns, SqlRun& run, const SqlScope& scope,
                       int& index)
{
    const SqlToken& token = run.tokens[key.token];
    if (token.kind == SqlTokenKind::integer) {
        // Up to 9 digits fit into an int, so std::stoi cannot overflow; a longer number becomes 0
        // and is refused as out of range.
        const SqlDecimal number = token.text.size() > 9 ? 0 : std::stoi(token.text);
        index = static_cast<int>(number) - 1;
        return (number >= 1 && number <= static_cast<SqlDecimal>(columns.size())) ||
               run.fail(sqlUnknownColumn, key.token);
    }
    const SqlName name = sqlSplitName(token);
    const SqlColumn* column = nullptr;
    int level;
    const SqlScope::Found found =
        name.table.empty() ? scope.findResult(name.last, index) : scope.resolve(name, column, level);
    // resolve() returns a pointer into the same array that was pushed, so the difference is the
    // index.
    if (column) index = static_cast<int>(column - columns.data());
    switch (found) {
    case SqlScope::Found::yes:
        return true;
    case SqlScope::Found::ambiguous:
        return run.fail(sqlAmbiguousColumn, key.token);
    case SqlScope::Found::outer:
        return run.fail(sqlOuterColumn, key.token);
    case SqlScope::Found::no:
        break;
    }
    return run.fail(sqlNotInResult, key.token);
}

// Uses a scope that holds just the result columns, so ORDER BY cannot name a column that was not
// selected. `keys` must not be empty.
static bool findOrder(const std::vector<SqlSortKey>& keys, std::span<const SqlColumn> columns, SqlRun& run,
                      std::vector<SqlKey>& order)
{
    SqlScope scope;
    if (!scope.push(columns)) return run.fail(sqlTooManyLevels, keys.front().token);
    for (const SqlSortKey& key : keys) {
        int column;
        if (!findColumn(key, columns, run, scope, column)) return false;
        for (const SqlKey& before : order)
            if (before.column == column) return run.fail(sqlDuplicateColumn, key.token);
        order.push_back({column, key.descending});
    }
    return true;
}

// The wanted order must be a prefix of the known one: rows sorted by A, B satisfy ORDER BY A, but
// not ORDER BY B.
static bool isSorted(const SqlRows& rows, const std::vector<SqlKey>& order)
{
    return order.size() <= rows.keys.size() &&
           std::equal(order.begin(), order.end(), rows.keys.begin(), [](const SqlKey& a, const SqlKey& b) {
               return a.column == b.column && a.descending == b.descending;
           });
}

SqlRowsPtr sqlBindOrder(const SqlStatementTree& tree, SqlRowsPtr rows, SqlRun& run)
{
    std::vector<SqlKey> order;
    if (!findOrder(tree.orderBy, rows->columns, run, order)) return nullptr;
    const bool isDistinct = tree.select->distinct && !rows->isUnique;
    // Rows in the right order can still contain duplicates, and then the sort is needed to remove
    // them.
    if (run.optimizeLevel >= 1 && !isDistinct && isSorted(*rows, order)) return rows;
    const int token = tree.orderBy.front().token;
    if (!sqlCheckWidth(run, token, rows->columns.size())) return nullptr;
    // To remove duplicates, all remaining columns become minor keys, so that only rows equal in
    // every column compare as equal. With three columns, ORDER BY 2 sorts by 2, 1, 3, which keeps
    // the requested order.
    for (int column = 0; isDistinct && column < static_cast<int>(rows->columns.size()); column++)
        if (std::none_of(order.begin(), order.end(), [column](const SqlKey& key) { return key.column == column; }))
            order.push_back({column});
    return std::make_unique<Sort>(std::move(rows), token, std::move(order), isDistinct);
}
