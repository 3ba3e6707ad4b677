// Plans the nested loop of a join. The tables are read in the order of the FROM list, except that a table with a longer
// key than all before it moves to the front. Another order is chosen only if it saves more than half of the work.
#include "sql/sqlplan.h"

#include <bit>

namespace
{
using Tables = std::uint64_t; // one bit per table
constexpr Tables bitOf(std::size_t table) { return Tables(1) << table; }
// The bit just above the bits of this query's own tables. It stands for any column of an enclosing
// query, whose value is fixed before the first table here is read, so the planning loops start
// with this bit already known.
constexpr Tables outerQuery = bitOf(sqlMaxTables);

struct Condition {
    SqlNode* node;
    Tables tables;
};

// A condition that compares a value from one table's columns with a value that is known without this table.
struct Comparison {
    std::size_t table;
    int column; // -1: computed from columns
    SqlCompare compare;
    SqlNode* own;
    SqlNode* other;
    // The tables that must have a current row before `other` can be evaluated. It is 0 for a
    // constant, and it can include the bit of the outer query.
    Tables needs;
};

using KeyBounds = std::vector<std::vector<const Comparison*>>;

// An estimate for one more table in the join: the work to read it, the joined rows that come out
// and go into the next table, and whether keeping its rows beats scanning it anew each time.
struct Cost {
    double work;
    double rows;
    bool isKept;
};

struct Order {
    std::vector<std::size_t> tables;
    double work = 0;
};

class Planner
{
public:
    Planner(const SqlRun& run, const SqlScope& scope, std::span<const std::unique_ptr<SqlTableScan>> scans,
            std::span<const SqlColumn> columns)
        : run(run), scope(scope), scans(scans), columns(columns)
    {
    }

    void add(const SqlCondition& condition);
    SqlPlan plan();

private:
    int columnOf(const SqlName& name, Tables& tables) const;
    bool isOfSubquery(const SqlName& name) const;
    Tables tablesOf(const SqlTree& tree);
    Tables tablesOf(const SqlSelectTree& select);
    void compare(const SqlTree& ownTree, SqlNode* own, SqlCompare compare, const SqlTree& otherTree, SqlNode* other);
    void comparePrefix(const SqlTree& ownTree, SqlNode* own, const SqlNode& pattern);

    std::vector<const Comparison*> boundsOf(std::size_t table, int column, Tables known) const;
    KeyBounds keyBounds(std::size_t table, Tables known) const;
    double rowsWithin(std::size_t table, const KeyBounds& bounds) const;
    Cost cost(std::size_t table, Tables known, double outerRows) const;
    std::vector<std::size_t> writtenOrder() const;
    Order complete(std::vector<std::size_t> tables, std::size_t fixed) const;
    Order bestOrder() const;
    SqlStep step(std::size_t table, Tables known, double& rows);
    void placeConditions(SqlPlan& result, const std::vector<std::size_t>& order) const;

    const SqlRun& run;
    const SqlScope& scope;
    const std::span<const std::unique_ptr<SqlTableScan>> scans;
    const std::span<const SqlColumn> columns;
    std::vector<Condition> conditions;
    // Bounds hold pointers into this vector, so it must not grow once the cost estimates begin.
    std::vector<Comparison> comparisons;
    // Owns the constants built for LIKE prefixes. Comparisons and scan bounds point to these
    // nodes, so plan() hands them to the result.
    std::vector<SqlNodePtr> made;
    // The subqueries around the expression that tablesOf() is walking at the moment, innermost
    // last.
    std::vector<const SqlSelectTree*> subqueries;
};

// ---- Analysis of conditions ----------------------------------------------------------------------------------------

// Adds a column's table to `tables`. Returns the column's number in its table, or -1 if the column is of another query.
int Planner::columnOf(const SqlName& name, Tables& tables) const
{
    const SqlColumn* column = nullptr;
    int level = -1;
    const SqlScope::Found found = scope.resolve(name, column, level);
    if (found == SqlScope::Found::no || found == SqlScope::Found::ambiguous) return -1;
    if (level != scope.level()) {
        tables |= outerQuery;
        return -1;
    }
    // The column must be an element of `columns`, as its distance from the start is its number
    // over all tables. The tables' first columns ascend. With first columns 0, 4 and 9, number 5
    // belongs to table 1 and is its column 1.
    const int number = static_cast<int>(column - columns.data());
    std::size_t table = 0;
    while (table + 1 < scans.size() && scans[table + 1]->firstColumn <= number) table++;
    tables |= bitOf(table);
    return number - scans[table]->firstColumn;
}

// Tells whether a name inside a subquery is already answered by that subquery's own FROM list.
// Such a name says nothing about this query's tables and must not make a condition wait for one of
// them. A name without a qualifier matches any listed table that has such a column.
bool Planner::isOfSubquery(const SqlName& name) const
{
    for (const SqlSelectTree* const subquery : subqueries)
        for (const SqlTableReference& reference : subquery->from) {
            if (!name.table.empty() && name.table != reference.correlation) continue;
            const auto table = sqlFindTable(run, reference);
            if (table && std::any_of(table->columns.begin(), table->columns.end(),
                                     [&](const SqlColumnDesc& column) { return column.name == name.last; }))
                return true;
        }
    return false;
}

// Collects the tables whose rows an expression depends on, subqueries included. A condition may
// not be tested before all of these are known.
Tables Planner::tablesOf(const SqlTree& tree)
{
    Tables tables = 0;
    if (tree.kind == SqlTreeKind::column && !isOfSubquery(tree.name)) columnOf(tree.name, tables);
    // With 3 tables this gives 8 - 1 = 7, the bits of all three, so a condition with the counter
    // waits for the last step.
    if (tree.kind == SqlTreeKind::counter) tables = bitOf(scans.size()) - 1; // counts the joined rows
    for (const SqlTreePtr& operand : tree.operands) tables |= tablesOf(*operand);
    return tree.select ? tables | tablesOf(*tree.select) : tables;
}

Tables Planner::tablesOf(const SqlSelectTree& select)
{
    // Names are looked up in this subquery first while its parts are walked. The matching pop
    // keeps nested subqueries in step and must be reached before returning.
    subqueries.push_back(&select);
    Tables tables = 0;
    for (const SqlSelectItem& item : select.items)
        if (item.expression) tables |= tablesOf(*item.expression);
    if (select.where) tables |= tablesOf(*select.where);
    if (select.having) tables |= tablesOf(*select.having);
    subqueries.pop_back();
    return tables;
}

// Records a comparison only if `own` depends on exactly one table of this query and `other` does
// not depend on that table. For A.X = B.Y + 1 the call with A.X as `own` records table A, its
// column X, and B as needed. A constant as `own` has no table bit and is dropped, as is a value of
// the outer query.
void Planner::compare(const SqlTree& ownTree, SqlNode* own, SqlCompare compare, const SqlTree& otherTree,
                      SqlNode* other)
{
    Tables ownTables = 0;
    const int column = ownTree.kind == SqlTreeKind::column ? columnOf(ownTree.name, ownTables) : -1;
    // An expression, or a column that is not of this query, has no column number. It can't bound a
    // key, but it still counts in the estimates and can serve to look up kept rows.
    if (column < 0) ownTables = tablesOf(ownTree);
    const Tables needs = tablesOf(otherTree);
    if (!std::has_single_bit(ownTables) || ownTables == outerQuery || (needs & ownTables)) return;
    comparisons.push_back({static_cast<std::size_t>(std::countr_zero(ownTables)), column, compare, own, other, needs});
}

// A text value known while planning. The value is set once in the constructor, so evaluating it
// has nothing to do.
class Constant final : public SqlNode
{
public:
    Constant(SqlRun& run, int token, std::string_view text) : SqlNode(run, token)
    {
        type = SqlType::varchar(static_cast<std::int16_t>(text.size()));
        value.setText(text);
        isConstant = true;
    }

protected:
    bool evaluate() override { return true; }
};

// Adds bounds for a prefix: LIKE 'AB%' means from AB on, and below AC.
void Planner::comparePrefix(const SqlTree& ownTree, SqlNode* own, const SqlNode& pattern)
{
    // Keeps the length well within the 16-bit length of the constant's type.
    static constexpr std::size_t longest = 250;
    if (!pattern.isConstant || pattern.value.isNull()) return;
    // Without a wildcard the whole pattern is the prefix. The range is then wider than the
    // condition, which does no harm, because the LIKE itself is still tested as a filter.
    std::string prefix(pattern.value.text().substr(0, pattern.value.text().find_first_of("%_")));
    if (prefix.empty() || prefix.size() > longest) return;
    // An empty literal tree stands for the made constant, so the comparison needs no other table.
    const SqlTree none(SqlTreeKind::literal, pattern.token);
    const auto bound = [&](SqlCompare operation) {
        made.push_back(std::make_unique<Constant>(own->run, pattern.token, prefix));
        compare(ownTree, own, operation, none, made.back().get());
    };
    bound(SqlCompare::greaterEqual);
    while (!prefix.empty() && prefix.back() == '\xFF') prefix.pop_back();
    // A last byte of FF can't be raised, so it is dropped and the byte before it is raised
    // instead: 'A' followed by FF gives an upper bound of 'B'. If nothing but FF was there, only
    // the lower bound remains.
    if (prefix.empty()) return;
    prefix.back()++;
    bound(SqlCompare::less);
}

// Turns a comparison around for swapped operands: 5 < X is the same as X > 5. Equality stays as it
// is.
SqlCompare mirrored(SqlCompare compare)
{
    switch (compare) {
    case SqlCompare::less:
        return SqlCompare::greater;
    case SqlCompare::greater:
        return SqlCompare::less;
    case SqlCompare::lessEqual:
        return SqlCompare::greaterEqual;
    case SqlCompare::greaterEqual:
        return SqlCompare::lessEqual;
    default:
        return compare;
    }
}

void Planner::add(const SqlCondition& condition)
{
    const SqlTree& tree = *condition.tree;
    // Each condition is recorded whole, whatever bounds are drawn from it below. The bounds only
    // narrow what is read, and the filters decide.
    conditions.push_back({condition.node, tablesOf(tree)});
    const std::vector<SqlNodePtr>& nodes = condition.node->operands;
    // A negated condition gives no usable range, and the operands of tree and node must correspond
    // one to one, since they are paired by index.
    if (tree.negated || nodes.size() != tree.operands.size() || nodes.size() < 2) return;
    const SqlTree &first = *tree.operands[0], &second = *tree.operands[1];
    if (tree.kind == SqlTreeKind::comparison && tree.compare != SqlCompare::notEqual) {
        // Both directions are recorded, so that A.X = B.Y can narrow B when A is read first, and A
        // when B is read first.
        compare(first, nodes[0].get(), tree.compare, second, nodes[1].get());
        compare(second, nodes[1].get(), mirrored(tree.compare), first, nodes[0].get());
    } else if (tree.kind == SqlTreeKind::between) {
        // X BETWEEN 3 AND 7 becomes X >= 3 and X <= 7.
        compare(first, nodes[0].get(), SqlCompare::greaterEqual, second, nodes[1].get());
        compare(first, nodes[0].get(), SqlCompare::lessEqual, *tree.operands[2], nodes[2].get());
    } else if (tree.kind == SqlTreeKind::like && nodes.size() == 2)
        comparePrefix(first, nodes[0].get(), *nodes[1]);
}

// ---- The cost of a table -------------------------------------------------------------------------------------------

bool isEqual(const Comparison* comparison) { return comparison->compare == SqlCompare::equal; }

// Finds the comparisons for one column whose other side can be evaluated once the `known` tables
// have a row. With `known` as 0 only those remain that need neither another table nor the outer
// query.
std::vector<const Comparison*> Planner::boundsOf(std::size_t table, int column, Tables known) const
{
    std::vector<const Comparison*> found;
    for (const Comparison& comparison : comparisons)
        if (comparison.table == table && comparison.column == column && !(comparison.needs & ~known))
            found.push_back(&comparison);
    return found;
}

// Bounds for the leading key columns, one entry per column. It stops at the first column without a
// bound, and after the first one without an equality, because later columns are ordered only
// within equal values of the earlier ones. For key (A, B, C) with A = 1, B > 5 and C = 3, the
// result covers A and B, but not C.
KeyBounds Planner::keyBounds(std::size_t table, Tables known) const
{
    KeyBounds bounds;
    for (const int column : scans[table]->table->key) {
        const std::vector<const Comparison*> found = boundsOf(table, column, known);
        if (found.empty()) break;
        bounds.push_back(found);
        if (std::none_of(found.begin(), found.end(), isEqual)) break;
    }
    return bounds;
}

constexpr double ofEqual = 0.01, ofRange = 0.3; // share of the rows that remains

double Planner::rowsWithin(std::size_t table, const KeyBounds& bounds) const
{
    static constexpr double rowsOfClass[] = {1e3, 1e6, 1e8};
    const SqlTableDesc& desc = *scans[table]->table;
    // Size classes outside 0 to 2 count as the nearest one.
    double rows = rowsOfClass[std::clamp(desc.sizeClass, 0, 2)];
    std::size_t equal = 0;
    for (const auto& column : bounds) {
        const bool hasEqual = std::any_of(column.begin(), column.end(), isEqual);
        // A column counts once, however many bounds it has. In class 1, an equality on the first
        // key column and a range on the second leave 1,000,000 * 0.01 * 0.3 = 3000 rows.
        rows *= hasEqual ? ofEqual : ofRange;
        equal += hasEqual;
    }
    // Equality on every column of a unique key finds one row at most. Otherwise the estimate never
    // falls below one row, so that later products don't vanish.
    return desc.isUnique && equal == desc.key.size() ? 1 : std::max(rows, 1.0);
}

// The cost of reading a table once for each of `outerRows` rows of the known tables.
Cost Planner::cost(std::size_t table, Tables known, double outerRows) const
{
    const KeyBounds bounds = keyBounds(table, known);
    const KeyBounds ownBounds = keyBounds(table, 0);
    // Only the first `seekColumns` key columns reduce the rows that a scan has to pass over;
    // bounds on later ones reduce only the rows that match.
    const auto soughtBy = [&](const KeyBounds& its) {
        const std::size_t columns = std::min(its.size(), scans[table]->table->seekColumns);
        return rowsWithin(table, {its.begin(), its.begin() + columns});
    };
    const double within = rowsWithin(table, bounds), once = rowsWithin(table, ownBounds), sought = soughtBy(bounds);
    double matching = within;
    for (const Comparison& comparison : comparisons) {
        if (comparison.table != table || (comparison.needs & ~known)) continue;
        const bool isCounted = std::any_of(bounds.begin(), bounds.end(), [&](const auto& column) {
            return std::find(column.begin(), column.end(), &comparison) != column.end();
        });
        // Comparisons outside the key bounds don't shorten the scan, but fewer rows go on to the
        // next table.
        if (!isCounted) matching *= isEqual(&comparison) ? ofEqual : ofRange;
    }
    // A kept row costs a tenth of a scanned row, but as much if values of other tables narrow the scan.
    static constexpr double search = 10, keep = 2;
    const double again = sought < soughtBy(ownBounds) ? 1 : 0.1;
    const double scanned = outerRows * (search + sought);
    // Example: a class 0 table is read for 1000 outer rows, and its one comparison equates a
    // non-key column with a known table. Scanning costs 1000 * (10 + 1000) = 1,010,000. Keeping
    // costs 1000 * 2 + 1000 * (1 + 10 * 0.1) = 4000, so the rows are kept.
    const double kept = once * keep + outerRows * (1 + matching * again);
    // A table that is read only once gains nothing from being kept.
    const bool isKept = outerRows > 1 && kept < scanned;
    return {isKept ? kept : scanned, std::max(outerRows * matching, 1.0), isKept};
}

// ---- The order -----------------------------------------------------------------------------------------------------

std::vector<std::size_t> Planner::writtenOrder() const
{
    std::vector<std::size_t> order;
    std::size_t longestKey = 0;
    for (std::size_t table = 0; table < scans.size(); table++) {
        const std::size_t key = scans[table]->table->key.size();
        // Only a strictly longer key moves to the front. Key lengths 1, 3, 2, 4 give the order 3,
        // 1, 0, 2.
        order.insert(table > 0 && key > longestKey ? order.begin() : order.end(), table);
        longestKey = std::max(longestKey, key);
    }
    return order;
}

// Estimates how often the query runs.
double firstRows(const std::vector<Condition>& conditions)
{
    const bool isCorrelated = std::any_of(conditions.begin(), conditions.end(),
                                          [](const Condition& condition) { return condition.tables & outerQuery; });
    // A condition that uses the outer query suggests that this query runs again for each outer
    // row. The higher count also lets the first table be kept.
    return isCorrelated ? 1000 : 1;
}

// Keeps the first `fixed` tables in their order, and then always adds the table with the lowest cost.
Order Planner::complete(std::vector<std::size_t> tables, std::size_t fixed) const
{
    Order order{std::move(tables)};
    double rows = firstRows(conditions);
    Tables known = outerQuery;
    for (std::size_t place = 0; place < order.tables.size(); place++) {
        Cost best = cost(order.tables[place], known, rows);
        std::size_t chosen = place;
        // For the fixed places this loop doesn't run, so their cost is added without a choice. If
        // `fixed` covers all tables, the function just estimates the given order. On a tie the
        // earlier table stays.
        for (std::size_t other = place + 1; place >= fixed && other < order.tables.size(); other++)
            if (const Cost its = cost(order.tables[other], known, rows); its.work + its.rows < best.work + best.rows) {
                best = its;
                chosen = other;
            }
        // Moves the chosen table here and shifts the ones between by one place, which keeps their
        // relative order: 0, 1, 2, 3 with place 1 and chosen 3 becomes 0, 3, 1, 2.
        std::rotate(order.tables.begin() + place, order.tables.begin() + chosen, order.tables.begin() + chosen + 1);
        known |= bitOf(order.tables[place]);
        order.work += best.work;
        rows = best.rows;
    }
    order.work += rows;
    return order;
}

Order Planner::bestOrder() const
{
    const Order written = complete(writtenOrder(), scans.size());
    Order best = written;
    // Tries each table once in first place and lets complete() choose the rest. This looks at far
    // fewer orders than all permutations, so the result is good but not necessarily the best.
    for (std::size_t first = 0; first < scans.size(); first++) {
        std::vector<std::size_t> tables = written.tables;
        std::rotate(tables.begin(), tables.begin() + first, tables.begin() + first + 1);
        if (Order order = complete(std::move(tables), 1); order.work < best.work) best = std::move(order);
    }
    return best.work < written.work / 2 ? best : written;
}

// ---- The plan ------------------------------------------------------------------------------------------------------

bool canHash(const Comparison& comparison)
{
    // A real and a non-real value are not paired for a lookup; such a condition is left to the
    // filters.
    return isEqual(&comparison) && comparison.own->type.isReal() == comparison.other->type.isReal();
}

// Builds the step for one table and replaces `rows` with the estimate for the next one. The bounds
// are appended to the scan itself, so this must run just once per table, in the final order.
SqlStep Planner::step(std::size_t table, Tables known, double& rows)
{
    const Cost its = cost(table, known, rows);
    rows = its.rows;
    SqlStep result(scans[table].get());
    result.isKept = its.isKept;
    // Kept rows are read once and serve many outer rows, so their scan may not be bounded by
    // values that change between those rows. With 0, only bounds that need no table and no outer
    // query pass.
    const Tables before = its.isKept ? 0 : known;
    const auto add = [](std::vector<SqlTableScan::Bound>& bounds, const std::vector<const Comparison*>& found) {
        for (const Comparison* const bound : found) bounds.push_back({bound->compare, bound->other});
    };
    for (const auto& column : keyBounds(table, before)) add(result.scan->bounds.emplace_back(), column);
    for (const int column : scans[table]->table->limited)
        if (const auto found = boundsOf(table, column, before); !found.empty())
            add(result.scan->otherBounds.emplace_back(column, 0).second, found);
    if (!its.isKept) return result;
    for (const Comparison& comparison : comparisons) {
        // For a kept table, equalities with known tables or the outer query become pairs of values
        // to match. Those without needs are left out, as they are the same for every outer row.
        if (comparison.table != table || !comparison.needs || (comparison.needs & ~known) || !canHash(comparison))
            continue;
        result.ownValues.push_back(comparison.own);
        result.sameAs.push_back(comparison.other);
    }
    return result;
}

// Each condition is tested at the first step that knows all its tables.
void Planner::placeConditions(SqlPlan& result, const std::vector<std::size_t>& order) const
{
    for (const Condition& condition : conditions) {
        std::size_t steps = 0; // until all its tables are known
        // With order 2, 0, 1, a condition on tables 0 and 2 has both after two steps and goes to
        // the second one. Every table bit of a condition must occur in the order, or the loop
        // would run past its end.
        for (Tables missing = condition.tables & ~outerQuery; missing; steps++) missing &= ~bitOf(order[steps]);
        if (steps == 0) {
            result.first.push_back(condition.node);
            continue;
        }
        SqlStep& step = result.steps[steps - 1];
        // A condition on this table alone gives the same result for a kept row each time, so it
        // needn't be repeated per outer row. One that also uses the outer query doesn't qualify.
        const bool isItsOwn = step.isKept && condition.tables == bitOf(order[steps - 1]);
        (isItsOwn ? step.keptFilters : step.filters).push_back(condition.node);
    }
}

// Cheap tests come first, so that a costly one is reached less often. Equal costs keep their
// written order.
void sortByCost(std::vector<SqlNode*>& nodes)
{
    std::stable_sort(nodes.begin(), nodes.end(), [](const SqlNode* a, const SqlNode* b) { return a->cost < b->cost; });
}

SqlPlan Planner::plan()
{
    SqlPlan result;
    if (run.optimizeLevel < 2) {
        for (const std::size_t table : writtenOrder()) result.steps.emplace_back(scans[table].get());
        // Below level 2 all conditions wait for the last step, where every table has a row, and no
        // bounds are set. This needs at least one table if there are conditions.
        for (const Condition& condition : conditions) result.steps.back().filters.push_back(condition.node);
    } else {
        const Order order = bestOrder();
        double rows = firstRows(conditions);
        Tables known = outerQuery;
        for (const std::size_t table : order.tables) {
            result.steps.push_back(step(table, known, rows));
            known |= bitOf(table);
        }
        placeConditions(result, order.tables);
    }
    if (run.optimizeLevel < 1) return result;
    sortByCost(result.first);
    for (SqlStep& step : result.steps) {
        sortByCost(step.filters);
        sortByCost(step.keptFilters);
    }
    // Moving the owners leaves the nodes at their addresses, so the pointers in the scan bounds
    // stay valid.
    result.made = std::move(made);
    return result;
}
} // namespace

SqlPlan sqlPlan(const SqlRun& run, const SqlScope& scope, std::span<const std::unique_ptr<SqlTableScan>> scans,
                std::span<const SqlColumn> columns, std::span<const SqlCondition> conditions)
{
    Planner planner(run, scope, scans, columns);
    // All conditions must be added before planning, because the estimates look at the whole set
    // and point into it. The plan refers to the scans and condition nodes without owning them, so
    // they must outlive it.
    for (const SqlCondition& condition : conditions) planner.add(condition);
    return planner.plan();
}
