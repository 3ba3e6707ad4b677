// GROUP BY, HAVING, and aggregates. Rows are sorted by the grouping columns, if necessary, so that each group is a run
// of rows.
#include "sql/sqlselect.h"

namespace
{
// Forms groups from the rows of a join and returns one result row for each group that HAVING
// accepts. Binding happens in two scopes: WHERE and GROUP BY see the columns of the join, HAVING
// and the select list see groupColumns, whose values come from the group. When rows are read, they
// pass through a sorter unless the join delivers them in a suitable order. Reading is always one
// row ahead: open() fetches the first row, and takeGroup() stops at the first row of the next
// group, which hasRow keeps for the following call.
class Groups final : public SqlRows
{
public:
    explicit Groups(SqlRun& run) : SqlRows(run), from(run) {}
    bool bind(const SqlSelectTree& tree, SqlScope& scope);
    bool open() override;
    SqlFetch next() override;
    void close() override;

private:
    bool findGroupColumns(const SqlSelectTree& tree, const SqlScope& scope);
    bool comeInOrder() const;
    void prepareColumns();
    bool prepareSort(int token);
    bool bindResults(const SqlSelectTree& tree, SqlScope& scope);
    void noteOrder();

    bool sortRows();
    SqlFetch fetch();
    bool isSameGroup() const;
    bool accumulate(bool start);
    bool takeGroup();
    bool finishGroup(bool& isWanted);

    SqlJoin from;
    std::vector<int> groupBy;            // columns of the FROM list
    std::vector<SqlColumn> groupColumns; // all columns of the FROM list, as HAVING and the select list see them
    std::vector<SqlValue> groupValues;
    // An array and not a vector<bool>, because groupColumns needs real bool addresses.
    std::unique_ptr<bool[]> isRead; // by column
    SqlNodePtr having;
    SqlItems items;
    // Borrowed from `having` and `items`, which own the nodes.
    std::vector<SqlNode*> aggregates;

    std::unique_ptr<SqlSorter> sorter;
    std::vector<SqlValue> values; // the current row, when it comes from the sorter
    // Together with keptRow this describes a row of the sorter: keptRow points to the values that
    // go in, keptColumns tells which column each value belongs to when it comes out.
    std::vector<int> keptColumns;
    std::vector<const SqlValue*> keptRow;

    bool hasRow = false;       // a row has been read that is in no group yet
    bool isEmptyGroup = false; // a query without GROUP BY has one result even without rows
};

// ---- Binding -------------------------------------------------------------------------------------------------------

bool Groups::findGroupColumns(const SqlSelectTree& tree, const SqlScope& scope)
{
    for (const int token : tree.groupBy) {
        const SqlColumn* column = nullptr;
        int level;
        switch (scope.resolve(sqlSplitName(run.tokens[token]), column, level)) {
        case SqlScope::Found::no:
            return run.fail(sqlUnknownColumn, token);
        case SqlScope::Found::ambiguous:
            return run.fail(sqlAmbiguousColumn, token);
        case SqlScope::Found::outer:
            return run.fail(sqlOuterColumn, token);
        case SqlScope::Found::yes:
            break;
        }
        // A column of an outer query cannot be grouped by. The check also ensures that the column
        // belongs to the join, which the pointer subtraction below depends on.
        if (level != scope.level()) return run.fail(sqlOuterColumn, token);
        const int index = static_cast<int>(column - from.columns.data());
        if (std::find(groupBy.begin(), groupBy.end(), index) != groupBy.end())
            return run.fail(sqlDuplicateColumn, token);
        groupBy.push_back(index);
    }
    return true;
}

// The GROUP BY columns must be the first keys of the join in the same order. With keys a, b, c,
// grouping by a, b needs no sorting, but b, a or a, c does. Without GROUP BY all rows are one
// group in any order. Optimize level 0 sorts whenever there is a GROUP BY.
bool Groups::comeInOrder() const
{
    if (groupBy.empty()) return true;
    return run.optimizeLevel >= 1 && groupBy.size() <= from.keys.size() &&
           std::equal(groupBy.begin(), groupBy.end(), from.keys.begin(),
                      [](int column, const SqlKey& key) { return column == key.column; });
}

// Needs the keys from bindWhere and the finished groupBy list. The vectors get their final size
// before addresses of their elements are handed out.
void Groups::prepareColumns()
{
    groupColumns = from.columns;
    groupValues.resize(groupBy.size());
    isRead = std::make_unique<bool[]>(groupColumns.size());
    // True if the rows must go through the sorter, not if they are sorted already. `values` then
    // gets its size, and other methods take an empty `values` as the sign that there is no sorter.
    const bool isSorted = !comeInOrder();
    if (isSorted) values.resize(groupColumns.size());
    for (std::size_t column = 0; column < groupColumns.size(); column++) {
        // The flags are separate from those of the join, so that they show what the results read.
        groupColumns[column].isRead = &isRead[column];
        groupColumns[column].isUngrouped = true;
        if (isSorted) groupColumns[column].value = &values[column];
    }
    for (std::size_t group = 0; group < groupBy.size(); group++) {
        SqlColumn& column = groupColumns[groupBy[group]];
        column.isUngrouped = false;
        // Results are computed when the first row of the next group may already be current.
        // Grouping columns must therefore read the saved value of the finished group, not the
        // current row.
        column.value = &groupValues[group];
        *column.isRead = true;
    }
}

bool Groups::bindResults(const SqlSelectTree& tree, SqlScope& scope)
{
    if (tree.having) {
        having = sqlBind(*tree.having, run, scope);
        if (!having) return false;
    }
    if (!items.bind(tree.items, groupColumns, run, scope, columns)) return false;
    const auto note = [this](SqlNode* node) {
        // Constant nodes need no rows and are left out. `having` may be null, hence the first
        // test.
        if (node && node->hasAggregate && !node->isConstant) aggregates.push_back(node);
    };
    note(having.get());
    for (const SqlNodePtr& node : items.nodes) note(node.get());
    return true;
}

// The sorter's rows have only the columns in `isRead`.
bool Groups::prepareSort(int token)
{
    // Runs after bindResults(), since binding the results decides which flags are set. Columns
    // that the results need must also be marked in the join, or its scans would not know that they
    // are read.
    for (std::size_t column = 0; column < groupColumns.size(); column++) {
        if (!isRead[column]) continue;
        *from.columns[column].isRead = true;
        keptColumns.push_back(static_cast<int>(column));
        keptRow.push_back(from.columns[column].value);
    }
    if (values.empty()) return true;
    std::vector<SqlKey> order;
    for (const int column : groupBy) {
        // The sorter counts positions in its own rows, not columns of the join. If columns 1, 4
        // and 6 are kept, GROUP BY 4 becomes key 1. The search succeeds because prepareColumns()
        // marks each grouping column as read.
        const auto place = std::find(keptColumns.begin(), keptColumns.end(), column);
        order.push_back({static_cast<int>(place - keptColumns.begin())});
    }
    sorter = std::make_unique<SqlSorter>(run, token, keptColumns.size(), std::move(order));
    return sqlCheckWidth(run, token, keptColumns.size());
}

void Groups::noteOrder()
{
    for (const int column : groupBy) {
        const int item = items.find(&groupColumns[column]);
        // Order can be noted only as far as the grouping columns appear in the select list. If one
        // is missing, the earlier keys still hold, but two groups may look alike and isUnique is
        // not set.
        if (item < 0) return;
        keys.push_back({item});
    }
    // Also reached without GROUP BY: a single row is unique without any key.
    isUnique = true;
}

// The order of the calls matters: the row scope must end before the group scope begins,
// prepareColumns() builds the columns for the second scope, and prepareSort() needs the flags that
// binding in that scope has set.
bool Groups::bind(const SqlSelectTree& tree, SqlScope& scope)
{
    if (!from.bindTables(tree.from)) return false;
    SqlLevel rowLevel(run, scope, tree.token, from.columns);
    if (!rowLevel.isThere() || !from.bindWhere(tree.where.get(), scope) || !findGroupColumns(tree, scope)) return false;
    rowLevel.end(*this);
    prepareColumns();
    SqlLevel groupLevel(run, scope, tree.token, groupColumns);
    if (!groupLevel.isThere() || !bindResults(tree, scope)) return false;
    groupLevel.end(*this);
    sizeClass = from.sizeClass;
    noteOrder();
    return prepareSort(tree.token);
}

// ---- Rows ----------------------------------------------------------------------------------------------------------

bool Groups::sortRows()
{
    // open() can be called again without close(), so rows from an earlier run must go first.
    sorter->clear();
    SqlFetch fetched;
    // keptRow does not change; its pointers lead to the values of whichever row the join has just
    // read.
    while ((fetched = from.next()) == SqlFetch::row)
        if (!sorter->add(keptRow)) return false;
    if (!isCorrelated) from.close(); // a correlated query soon reads the tables again
    return fetched == SqlFetch::end && sorter->finish();
}

SqlFetch Groups::fetch()
{
    if (!sorter) return from.next();
    if (run.isCancelled()) return SqlFetch::failed;
    const SqlValue* row;
    const SqlFetch fetched = sorter->next(row);
    // Spreads the short sorter row over `values` by column number. Columns that were not kept are
    // not touched.
    if (fetched == SqlFetch::row)
        for (const int column : keptColumns) values[column].refer(*row++);
    return fetched;
}

bool Groups::open()
{
    if (from.open() && (!sorter || sortRows())) {
        const SqlFetch fetched = fetch();
        hasRow = fetched == SqlFetch::row;
        // With GROUP BY, no rows means no groups. Without it, COUNT(*) over an empty table still
        // has to return one row.
        isEmptyGroup = fetched == SqlFetch::end && groupBy.empty();
        if (fetched != SqlFetch::failed) return true;
    }
    close();
    return false;
}

// Finds a column in the row just read. groupColumns cannot be used for this, because its grouping
// columns point to the saved values of the group.
static const SqlValue& currentValue(const SqlJoin& from, const std::vector<SqlValue>& values, int column)
{
    return values.empty() ? *from.columns[column].value : values[column];
}

bool Groups::isSameGroup() const
{
    for (std::size_t group = 0; group < groupBy.size(); group++)
        if (sqlOrder(groupValues[group], currentValue(from, values, groupBy[group])) != 0) return false;
    return true;
}

bool Groups::accumulate(bool start)
{
    return std::all_of(aggregates.begin(), aggregates.end(),
                       [start](SqlNode* node) { return node->accumulate(start); });
}

// Reads all rows of the group whose first row has been read.
bool Groups::takeGroup()
{
    // Saves the key before further rows replace the current one. An empty group has no row to copy
    // from.
    for (std::size_t group = 0; group < groupBy.size() && hasRow; group++)
        groupValues[group] = currentValue(from, values, groupBy[group]);
    // Called with true once per group, before its first row, and then with false for each row. An
    // empty group gets just the first call.
    if (!accumulate(true)) return false;
    while (hasRow) {
        if (!accumulate(false)) return false;
        const SqlFetch fetched = fetch();
        if (fetched == SqlFetch::failed) return false;
        hasRow = fetched == SqlFetch::row;
        // Leaves hasRow set for the next group. For the keys 1, 1, 2 the first call adds up two
        // rows and stops at the 2; the second call starts with it.
        if (hasRow && !isSameGroup()) return true;
    }
    return true;
}

// False means an error; a group that HAVING refuses is reported through isWanted. Its select list
// is not computed, so an expression there cannot fail for an unwanted group.
bool Groups::finishGroup(bool& isWanted)
{
    if (having && !having->get()) return false;
    isWanted = !having || sqlIsTrue(having->value);
    return !isWanted || items.compute();
}

SqlFetch Groups::next()
{
    while (hasRow || isEmptyGroup) {
        // Cleared before the work, so that the result without rows appears once.
        isEmptyGroup = false;
        bool isWanted;
        if (!takeGroup() || !finishGroup(isWanted)) return SqlFetch::failed;
        if (isWanted) return SqlFetch::row;
    }
    return SqlFetch::end;
}

void Groups::close()
{
    from.close();
    if (sorter) sorter->clear();
    if (having) having->reset();
    items.reset();
    hasRow = isEmptyGroup = false;
}
} // namespace

SqlRowsPtr sqlBindGroups(const SqlSelectTree& tree, SqlRun& run, SqlScope& scope)
{
    auto rows = std::make_unique<Groups>(run);
    return rows->bind(tree, scope) ? std::move(rows) : nullptr;
}
