// The select list, queries without groups, and DISTINCT.
#include "sql/sqlselect.h"

// ---- The select list -----------------------------------------------------------------------------------------------

static bool isMeant(const SqlName& star, const SqlColumn& column)
{
    return (star.table.empty() || star.table == column.correlation) &&
           (star.schema.empty() || star.schema == column.schema);
}

// Expands a star into one node for each matching column, in the order of the FROM list. A
// qualifier that matches no column is an error, not an empty expansion.
static bool bindStar(int token, std::span<const SqlColumn> from, SqlRun& run, std::vector<SqlNodePtr>& nodes)
{
    const SqlName name = sqlSplitName(run.tokens[token]);
    const std::size_t before = nodes.size();
    for (const SqlColumn& column : from) {
        if (!isMeant(name, column)) continue;
        nodes.push_back(sqlBindColumn(column, token, run));
        if (!nodes.back()) return false;
    }
    // The nodes of earlier items are in the same vector, so only growth shows that this star
    // matched.
    return nodes.size() > before || run.fail(sqlUnknownColumn, token);
}

// A node for a plain column passes on that column's description, including the pointer to its
// value. A computed node has no such column, so the result points at the value inside the node,
// which must therefore live as long as the result columns.
static SqlColumn resultColumn(const SqlNode& node, const std::string& alias)
{
    SqlColumn column;
    if (node.column) column = *node.column;
    // The mark belongs to the grouping inside this query; whoever reads the result may use the
    // column freely.
    column.isUngrouped = false;
    column.alias = alias;
    column.type = node.type;
    if (!node.column) column.value = &node.value;
    return column;
}

// Appends the nodes and the result columns in step, so an index into one is valid for the other.
// The result columns keep addresses of values inside nodes; these stay valid while the vector
// grows, because it holds pointers to the nodes.
bool SqlItems::bind(const std::vector<SqlSelectItem>& items, std::span<const SqlColumn> from, SqlRun& run,
                    SqlScope& scope, std::vector<SqlColumn>& columns)
{
    for (const SqlSelectItem& item : items) {
        const std::size_t first = nodes.size();
        if (!item.expression) {
            if (!bindStar(item.star, from, run, nodes)) return false;
        } else {
            nodes.push_back(sqlBind(*item.expression, run, scope));
            if (!nodes.back()) return false;
        }
        // A star can have added several nodes, an expression exactly one.
        for (std::size_t at = first; at < nodes.size(); at++) {
            columns.push_back(resultColumn(*nodes[at], item.alias));
            // compute() runs for each row, so it gets only the nodes whose values must be worked
            // out anew; plain columns change in place and constants stay the same.
            if (!nodes[at]->column && !nodes[at]->isConstant) computed.push_back(nodes[at].get());
        }
    }
    return true;
}

void SqlItems::reset()
{
    for (const SqlNodePtr& node : nodes) node->reset();
}

// Compares addresses, not names: the caller must pass the address of the FROM column itself, since
// a copy would not be found.
int SqlItems::find(const SqlColumn* column) const
{
    const auto found =
        std::find_if(nodes.begin(), nodes.end(), [column](const SqlNodePtr& node) { return node->column == column; });
    return found == nodes.end() ? -1 : static_cast<int>(found - nodes.begin());
}

// ---- Shared steps --------------------------------------------------------------------------------------------------

SqlLevel::SqlLevel(SqlRun& run, SqlScope& scope, int token, std::span<const SqlColumn> columns)
    : scope(scope), pushed(scope.push(columns) || run.fail(sqlTooManyLevels, token))
{
}

// Passes the use of outer columns on to the enclosing level. If a query at level 2 refers to level
// 0, it is marked as correlated, and reached(0) then lowers the mark of level 1, so that the query
// there becomes correlated too when it ends.
void SqlLevel::end(SqlRows& rows)
{
    const int level = scope.level(), outermost = scope.pop();
    if (outermost >= level) return;
    rows.isCorrelated = true;
    scope.reached(outermost);
}

bool sqlCheckWidth(SqlRun& run, int token, std::size_t columns)
{
    static constexpr std::size_t most = 100;
    return columns <= most ||
           run.status.set(sqlRowTooWide, &run.tokens[token], std::to_string(columns), std::to_string(most));
}

// The pointers can be collected once and used for every row, because the values behind them change
// in place.
std::vector<const SqlValue*> sqlValuesOf(std::span<const SqlColumn> columns)
{
    std::vector<const SqlValue*> values;
    for (const SqlColumn& column : columns) values.push_back(column.value);
    return values;
}

// ---- SELECT without groups -----------------------------------------------------------------------------------------

namespace
{
// Joins the FROM list, applies WHERE and computes the select list on top. The result columns point
// into `from` and `items`, so a row is valid only until the next one is fetched.
class Select final : public SqlRows
{
public:
    explicit Select(SqlRun& run) : SqlRows(run), from(run) {}

    bool bind(const SqlSelectTree& tree, SqlScope& scope)
    {
        if (!from.bindTables(tree.from)) return false;
        // The tables must be bound first, because the level refers to from.columns without copying
        // them.
        SqlLevel level(run, scope, tree.token, from.columns);
        if (!level.isThere() || !from.bindWhere(tree.where.get(), scope)) return false;
        scope.close(); // only conditions may refer to outer queries
        if (!items.bind(tree.items, from.columns, run, scope, columns)) return false;
        level.end(*this);
        sizeClass = from.sizeClass;
        noteOrder();
        return true;
    }

    bool open() override { return from.open(); }

    SqlFetch next() override
    {
        const SqlFetch fetched = from.next();
        // Expressions are computed only when there is a row; the end and failures pass through
        // unchanged.
        return fetched == SqlFetch::row && !items.compute() ? SqlFetch::failed : fetched;
    }

    void close() override
    {
        from.close();
        items.reset();
    }

private:
    // Translates the sort order of the FROM list into positions in the select list, as far as its
    // leading keys are selected. With rows sorted by A, B, selecting B, A gives the keys 1, 0,
    // while selecting only A gives the key 0 and no uniqueness.
    void noteOrder()
    {
        for (const SqlKey& key : from.keys) {
            const int item = items.find(&from.columns[key.column]);
            // Later keys are of no use without this one: rows sorted by A, B are not sorted by B
            // alone.
            if (item < 0) return;
            keys.push_back({item});
        }
        // Reached only if every key is in the result; without one of them, two rows could look
        // equal.
        isUnique = from.isUnique;
    }

    SqlJoin from;
    SqlItems items;
};

// Removes duplicates without changing the order.
class Distinct final : public SqlRows
{
public:
    // `input` is declared before `row` and so is initialized first, which is why `row` can read
    // its columns after the move. The result columns still point at the input's values, so next()
    // only has to skip rows.
    Distinct(SqlRowsPtr rows, int token)
        : SqlRows(rows->run), input(std::move(rows)), seen(run, token), row(sqlValuesOf(input->columns))
    {
        columns = input->columns;
        keys = input->keys;
        sizeClass = input->sizeClass;
        isCorrelated = input->isCorrelated;
    }

    bool open() override
    {
        // open() can be called again without close(), and rows seen in the earlier pass must not
        // suppress those of the new one.
        seen.clear();
        return input->open();
    }

    SqlFetch next() override
    {
        for (bool isNew;;) {
            if (const SqlFetch fetched = input->next(); fetched != SqlFetch::row) return fetched;
            if (!seen.insert(row, isNew)) return SqlFetch::failed;
            if (isNew) return SqlFetch::row;
        }
    }

    void close() override
    {
        input->close();
        seen.clear();
    }

private:
    const SqlRowsPtr input;
    SqlRowSet seen;
    const std::vector<const SqlValue*> row;
};
} // namespace

// HAVING or an aggregate in the select list makes a grouped query even without GROUP BY.
static bool isGrouped(const SqlSelectTree& tree)
{
    return !tree.groupBy.empty() || tree.having ||
           std::any_of(tree.items.begin(), tree.items.end(),
                       [](const SqlSelectItem& item) { return item.expression && sqlHasAggregate(*item.expression); });
}

static SqlRowsPtr bindPlain(const SqlSelectTree& tree, SqlRun& run, SqlScope& scope)
{
    auto rows = std::make_unique<Select>(run);
    return rows->bind(tree, scope) ? std::move(rows) : nullptr;
}

SqlRowsPtr sqlBindSelect(const SqlSelectTree& tree, SqlRun& run, SqlScope& scope, bool duplicatesMatter)
{
    SqlRowsPtr rows = isGrouped(tree) ? sqlBindGroups(tree, run, scope) : bindPlain(tree, run, scope);
    // Rows already known to be unique need no filter, but at optimizeLevel 0 it is added all the
    // same.
    if (!rows || !tree.distinct || !duplicatesMatter || (rows->isUnique && run.optimizeLevel > 0)) return rows;
    // The width matters only here, where the rows have to be kept for comparison.
    if (!sqlCheckWidth(run, tree.token, rows->columns.size())) return nullptr;
    return std::make_unique<Distinct>(std::move(rows), tree.token);
}

SqlRowsPtr sqlBindStatement(const SqlStatementTree& tree, SqlRun& run)
{
    SqlScope scope;
    const bool isSorted = !tree.orderBy.empty(); // the sort removes duplicates
    SqlRowsPtr rows = sqlBindSelect(*tree.select, run, scope, !isSorted);
    return rows && isSorted ? sqlBindOrder(tree, std::move(rows), run) : std::move(rows);
}
