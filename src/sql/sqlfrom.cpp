// The nested loop of a join. A step that has found a row begins the next step.
#include "sql/sqlfrom.h"

#include "sql/sqlplan.h"

// ---- Binding -------------------------------------------------------------------------------------------------------

bool SqlJoin::bindTables(const std::vector<SqlTableReference>& references)
{
    // The columns of all tables form one list, and firstColumn tells where a table's part begins.
    // Each column points into the values and isRead flags of its scan. The scans are held by
    // pointer, so those addresses survive when the vector grows.
    for (const SqlTableReference& reference : references) {
        if (scans.size() == sqlMaxTables) return run.fail(sqlTooDeep, reference.token);
        SqlTableScan& scan = *scans.emplace_back(std::make_unique<SqlTableScan>(run, reference.token));
        if (!scan.find(reference)) return false;
        scan.firstColumn = static_cast<int>(columns.size());
        sizeClass = std::max(sizeClass, scan.table->sizeClass);
        for (std::size_t column = 0; column < scan.values.size(); column++) {
            SqlColumn& result = columns.emplace_back();
            result.schema = scan.table->schema;
            result.correlation = reference.correlation;
            result.name = scan.table->columns[column].name;
            result.type = scan.table->columns[column].type;
            result.value = &scan.values[column];
            result.isRead = &scan.isRead[column];
        }
    }
    return true;
}

// Flattens nested ANDs, so that (a AND b) AND c gives a, b and c, which the planner can assign to
// steps one by one. The parts point into the tree and do not own it.
static void splitConjunction(const SqlTree& tree, std::vector<const SqlTree*>& parts)
{
    if (tree.kind != SqlTreeKind::conjunction) return parts.push_back(&tree);
    for (const SqlTreePtr& operand : tree.operands) splitConjunction(*operand, parts);
}

bool SqlJoin::bindWhere(const SqlTree* where, SqlScope& scope)
{
    std::vector<const SqlTree*> parts;
    if (where) splitConjunction(*where, parts);
    std::vector<SqlCondition> planned;
    for (const SqlTree* const part : parts) {
        if (sqlHasAggregate(*part)) return run.fail(sqlAggregateNotAllowed, part->token);
        SqlNodePtr node = sqlBind(*part, run, scope);
        if (!node) return false;
        if (node->type.code != SqlTypeCode::boolean)
            return run.status.set(sqlWantsBoolean, &run.tokens[part->token], run.tokens[part->token].text,
                                  sqlTypeText(node->type, run.settings.enums));
        if (node->isConstant) {
            // Unknown counts like false here. Binding goes on, so that errors in later conditions
            // are still reported; open() then ends the join without reading a table.
            isNever = isNever || !sqlIsTrue(node->value);
            continue;
        }
        // The planner gets plain pointers, while `conditions` owns the nodes. Moving the
        // unique_ptr leaves the node at its address.
        planned.push_back({part, node.get()});
        conditions.push_back(std::move(node));
    }
    plan = sqlPlan(run, scope, scans, columns, planned);
    noteOrder();
    // There is one entry for each step, kept or not, because begin() and fetch() use the step
    // number as the index.
    for (const SqlStep& step : plan.steps) keptRows.push_back(std::make_unique<Kept>(run, step.scan->token));
    return true;
}

// Notes how the rows are sorted: by the key of the first step's table and, as long as the keys so far are unique, by
// the key of the next step's table.
void SqlJoin::noteOrder()
{
    isUnique = true;
    for (const SqlStep& step : plan.steps) {
        // If a key can repeat, the next table starts over for each of the rows with that key, so
        // its own key no longer continues the order. The keys noted so far stay valid.
        if (!isUnique) return;
        for (const int column : step.scan->table->key) keys.push_back({step.scan->firstColumn + column});
        isUnique = step.scan->table->isUnique;
    }
}

// ---- Conditions ----------------------------------------------------------------------------------------------------

SqlJoin::Answer SqlJoin::hold(const std::vector<SqlNode*>& nodes)
{
    // Stops at the first condition that is not true; unknown counts as no. An empty list gives
    // yes.
    for (SqlNode* const node : nodes) {
        if (!node->get()) return Answer::failed;
        if (!sqlIsTrue(node->value)) return Answer::no;
    }
    return Answer::yes;
}

// Hashes the values for storing a row as well as for looking one up. A null equals nothing, so it
// ends the search with no. An empty list gives the same hash each time, which lets a step without
// ownValues find its kept rows together.
SqlJoin::Answer SqlJoin::find(const std::vector<SqlNode*>& nodes, std::uint64_t& hash)
{
    found.clear();
    for (SqlNode* const node : nodes) {
        if (!node->get()) return Answer::failed;
        if (node->value.isNull()) return Answer::no;
        found.push_back(&node->value);
    }
    hash = sqlHashRow(found);
    return Answer::yes;
}

// ---- Kept rows -----------------------------------------------------------------------------------------------------

bool SqlJoin::beginToKeep(const SqlStep& step, Kept& kept)
{
    // Keeps only the columns that are read, so the isRead flags must be final before the first
    // open(). `row` has the same pointers in the same order, and fetch() relies on that order when
    // it puts values back.
    kept.values.clear();
    for (std::size_t column = 0; column < step.scan->values.size(); column++)
        if (step.scan->isRead[column]) kept.values.push_back(&step.scan->values[column]);
    kept.row.assign(kept.values.begin(), kept.values.end());
    kept.isBegun = true;
    return step.scan->open();
}

bool SqlJoin::keep(const SqlStep& step, Kept& kept, std::uint64_t hash)
{
    // With ownValues the index is required, so a failure ends the query. Without them keeping
    // merely saves time: if memory runs out, the rows are discarded and the table is read again on
    // each later begin().
    if (!step.ownValues.empty()) return kept.index.add(hash, kept.row);
    if (!kept.isTooLarge && !kept.index.addToMemory(hash, kept.row)) {
        kept.index.clear();
        kept.isTooLarge = true;
    }
    return true;
}

// Reads on to the next row that is worth keeping, stores it, and leaves its values in the scan for
// the caller. The filters depend on this table alone, so a kept row suits any row of the earlier
// steps.
SqlFetch SqlJoin::keepNext(const SqlStep& step, Kept& kept)
{
    SqlFetch fetched;
    while ((fetched = step.scan->next()) == SqlFetch::row) {
        if (run.isCancelled()) return SqlFetch::failed;
        std::uint64_t hash;
        Answer answer = hold(step.keptFilters);
        if (answer == Answer::yes) answer = find(step.ownValues, hash);
        if (answer == Answer::yes) return keep(step, kept, hash) ? SqlFetch::row : SqlFetch::failed;
        if (answer == Answer::failed) return SqlFetch::failed;
    }
    // The scan stays in use when the rows did not fit, so isFilled must remain false; fetch() then
    // goes on reading from the table.
    if (kept.isTooLarge) return fetched;
    step.scan->close();
    kept.isFilled = true;
    return fetched;
}

// ---- Rows ----------------------------------------------------------------------------------------------------------

bool SqlJoin::begin(std::size_t number)
{
    const SqlStep& step = plan.steps[number];
    if (!step.isKept) return step.scan->open();
    Kept& kept = *keptRows[number];
    if (kept.isTooLarge) return step.scan->open();
    if (!kept.isBegun && !beginToKeep(step, kept)) return false;
    // A lookup by value needs the complete index, because a match could be in a row not yet read.
    // Without ownValues, the rows are kept while the first pass returns them.
    while (!kept.isFilled && !step.ownValues.empty())
        if (keepNext(step, kept) == SqlFetch::failed) return false;
    // After a new start, the rows kept so far come first; if the scan has not finished, fetch()
    // then continues it where it stopped.
    kept.isPassed = false;
    std::uint64_t hash;
    const Answer answer = find(step.sameAs, hash);
    // A null in sameAs matches no row, which is an empty result for this step and not an error.
    kept.isEmpty = answer == Answer::no;
    return answer == Answer::no || (answer == Answer::yes && kept.index.find(hash));
}

SqlFetch SqlJoin::fetch(std::size_t number)
{
    const SqlStep& step = plan.steps[number];
    if (!step.isKept) return step.scan->next();
    Kept& kept = *keptRows[number];
    if (kept.isEmpty) return SqlFetch::end;
    const SqlValue* row;
    const SqlFetch fetched = kept.isPassed ? SqlFetch::end : kept.index.next(row);
    kept.isPassed = fetched == SqlFetch::end;
    if (kept.isPassed && !kept.isFilled) return keepNext(step, kept);
    if (fetched == SqlFetch::row)
        for (SqlValue* const value : kept.values) value->refer(*row++);
    return fetched;
}

bool SqlJoin::open()
{
    // Conditions without a table are tested once per open(), before the first step begins. If they
    // do not hold, the join is empty but open() succeeds.
    const Answer answer = isNever ? Answer::no : hold(plan.first);
    isAtEnd = answer == Answer::no;
    current = 0;
    if (isAtEnd || (answer == Answer::yes && begin(0))) return true;
    close();
    return false;
}

// Walks the steps without recursion. `current` stays at the last step when a row is returned, so
// the next call asks that step for another row first. When it has none left, control returns to
// the step before, which moves on by one row and begins the later step anew.
SqlFetch SqlJoin::next()
{
    while (!isAtEnd) {
        if (run.isCancelled()) return SqlFetch::failed;
        const SqlFetch fetched = fetch(current);
        if (fetched == SqlFetch::failed) return fetched;
        if (fetched == SqlFetch::end) {
            // The end of the first step is the end of the join; isAtEnd makes further calls return
            // the end too.
            isAtEnd = current == 0;
            if (current > 0) --current;
            continue;
        }
        const Answer answer = hold(plan.steps[current].filters);
        if (answer == Answer::failed) return SqlFetch::failed;
        if (answer == Answer::no) continue;
        if (current + 1 == plan.steps.size()) return SqlFetch::row;
        if (!begin(++current)) return SqlFetch::failed;
    }
    return SqlFetch::end;
}

void SqlJoin::close()
{
    for (const std::unique_ptr<SqlTableScan>& scan : scans) scan->close();
    for (const std::unique_ptr<Kept>& kept : keptRows) {
        kept->index.clear();
        // Without this reset, the next open() would look into the emptied index instead of reading
        // the table.
        kept->isBegun = kept->isFilled = kept->isTooLarge = false;
    }
    for (const SqlNodePtr& condition : conditions) condition->reset();
}
