// Expressions with a subquery. A subquery that does not refer to outer queries runs once, and its result is kept until
// reset().
#include "sql/sqlselect.h"

namespace
{
// Binds and evaluates EXISTS, subqueries for a single value, and comparisons with ANY or ALL.
// sqlBindSubquery() binds the inner SELECT and builds a node that owns its rows. If the subquery
// is uncorrelated, Exists and Scalar fix their value after the first run, while Quantified keeps
// the fetched values in Answers, since its left operand can differ at each evaluation. A
// correlated subquery is opened again for each evaluation. When asking the subquery fails,
// evaluate() closes the rows.
constexpr int costOnce = 50, costEachTime = 1000;

// Base of EXISTS and of subqueries that return a single value.
class Subquery : public SqlNode
{
public:
    Subquery(SqlRun& run, int token, SqlRowsPtr query) : SqlNode(run, token), rows(std::move(query))
    {
        // Reads the member, as `query` is empty after the move. The cost is 1002 for a correlated
        // subquery and 52 for one that runs once.
        cost = 2 + (rows->isCorrelated ? costEachTime : costOnce);
    }

    void reset() override
    {
        SqlNode::reset();
        rows->close();
        isFixed = false;
    }

protected:
    // Closes the rows for every failure, so ask() can return false at any point without cleaning
    // up.
    bool evaluate() final
    {
        if (!ask()) {
            rows->close();
            return false;
        }
        return true;
    }
    virtual bool ask() = 0;

    // A subquery that will run again keeps the rows that it has cached.
    void finish()
    {
        // The rows stay open here, so the next ask() calls open() on open rows and relies on it to
        // start again.
        if (rows->isCorrelated) return;
        rows->close();
        isFixed = true;
    }

    const SqlRowsPtr rows;
};

class Exists final : public Subquery
{
public:
    Exists(SqlRun& run, int token, SqlRowsPtr query) : Subquery(run, token, std::move(query)) { type = sqlBoolean; }

private:
    bool ask() override
    {
        if (!rows->open()) return false;
        // One row decides, whatever its values are, even nulls. Further rows are not fetched.
        const SqlFetch fetched = rows->next();
        value.setBoolean(fetched == SqlFetch::row);
        finish();
        return fetched != SqlFetch::failed;
    }
};

class Scalar final : public Subquery
{
public:
    Scalar(SqlRun& run, int token, SqlRowsPtr query) : Subquery(run, token, std::move(query))
    {
        // Needs a column: sqlBindSubquery() has checked that there is exactly one.
        type = rows->columns.front().type;
    }

private:
    bool ask() override
    {
        if (!rows->open()) return false;
        SqlFetch fetched = rows->next();
        value.setNull();
        if (fetched == SqlFetch::row) {
            // Taken before the second next(), which puts the value of the next row in the same
            // place.
            value = *rows->columns.front().value;
            fetched = rows->next();
            // A second row is an error, even if its value is the same. Without a row the value
            // stays null.
            if (fetched == SqlFetch::row) return run.fail(sqlCardinality, token);
        }
        if (fetched == SqlFetch::failed) return false;
        finish();
        return true;
    }
};

// The result of a subquery for ANY and ALL.
class Answers
{
public:
    // areReal: values are compared as real numbers, since an equal FLOAT and DECIMAL have different hashes.
    Answers(SqlRun& run, int token, bool wantsValues, bool areReal)
        : values(run, token), wantsValues(wantsValues), areReal(areReal)
    {
    }

    void clear()
    {
        values.clear();
        lowest.setNull();
        highest.setNull();
        hasNull = false;
    }
    bool add(const SqlValue& value)
    {
        // Nulls are only noted, so `lowest` is null exactly as long as no other value was added.
        if (value.isNull()) {
            hasNull = true;
            return true;
        }
        if (lowest.isNull() || sqlCompare(value, lowest) < 0) lowest = value;
        if (highest.isNull() || sqlCompare(value, highest) > 0) highest = value;
        bool isNew;
        // Only a search for an equal value needs the set; the other comparisons need just the
        // lowest and highest value. Duplicates do no harm, so `isNew` is ignored.
        return !wantsValues || values.insert(rowOf(value), isNew);
    }
    bool isEmpty() const { return !hasNull && lowest.isNull(); }

    // Finds out whether any value matches the comparison, ignoring nulls.
    bool hasAny(const SqlValue& left, SqlCompare compare, bool& found)
    {
        // `left` must not be null; askKept() sees to that. The result is false only if the search
        // in the set fails, not if nothing matches.
        found = false;
        if (lowest.isNull()) return true;
        const bool isAbove = sqlCompare(left, lowest) > 0, isBelow = sqlCompare(left, highest) < 0;
        switch (compare) {
        case SqlCompare::equal:
            // The limits are not enough here: 5 is between 3 and 7 but equals neither.
            return values.find(rowOf(left), found);
        case SqlCompare::notEqual:
            // If `left` is neither above the lowest nor below the highest value, all values equal
            // it.
            found = isAbove || isBelow;
            break;
        case SqlCompare::less:
            // One larger value is enough, so the highest decides: with 3 and 7, 5 matches because
            // of 7.
            found = isBelow;
            break;
        case SqlCompare::greater:
            found = isAbove;
            break;
        case SqlCompare::lessEqual:
            found = sqlCompare(left, highest) <= 0;
            break;
        case SqlCompare::greaterEqual:
            found = sqlCompare(left, lowest) >= 0;
            break;
        }
        return true;
    }

    bool hasNull = false;

private:
    SqlRowView rowOf(const SqlValue& value)
    {
        // The returned view points to this member, so it is valid only until the next call.
        row = &value;
        if (areReal) {
            real.setReal(sqlToReal(value));
            row = &real;
        }
        return {&row, 1};
    }

    SqlRowSet values;
    const bool wantsValues, areReal;
    SqlValue lowest, highest, real;
    const SqlValue* row = nullptr;
};

// The negation, not the comparison with its sides swapped: "less" becomes "greaterEqual".
SqlCompare opposite(SqlCompare compare)
{
    switch (compare) {
    case SqlCompare::equal:
        return SqlCompare::notEqual;
    case SqlCompare::notEqual:
        return SqlCompare::equal;
    case SqlCompare::less:
        return SqlCompare::greaterEqual;
    case SqlCompare::greater:
        return SqlCompare::lessEqual;
    case SqlCompare::lessEqual:
        return SqlCompare::greater;
    case SqlCompare::greaterEqual:
        return SqlCompare::less;
    }
    return compare;
}

// A comparison with ANY or ALL. ALL is evaluated as: no value matches the opposite comparison.
class Quantified final : public SqlNode
{
public:
    // `answers` is built from `rows`, `sought` and `left`, so those members must be declared
    // before it, and `left` may be moved only in the body. Values are compared as real numbers if
    // just one side is real.
    Quantified(const SqlTree& tree, SqlNodePtr left, SqlRowsPtr query, SqlRun& run)
        : SqlNode(run, tree.token), rows(std::move(query)), isAll(tree.all),
          sought(isAll ? opposite(tree.compare) : tree.compare),
          answers(run, tree.token, sought == SqlCompare::equal,
                  left->type.isReal() != rows->columns.front().type.isReal())
    {
        type = sqlBoolean;
        cost = left->cost + 2 + (rows->isCorrelated ? costEachTime : costOnce);
        hasAggregate = left->hasAggregate;
        operands.push_back(std::move(left));
    }

    void reset() override
    {
        SqlNode::reset();
        rows->close();
        isFilled = false;
        answers.clear();
    }

protected:
    bool evaluate() override
    {
        SqlNode& left = *operands.front();
        if (!left.get()) return false;
        // The node itself is not fixed, even if the values are kept: each evaluation compares them
        // with the current left operand.
        const bool isAnswered = rows->isCorrelated ? askEach(left.value) : askKept(left.value);
        if (!isAnswered) rows->close();
        return isAnswered;
    }

private:
    void decide(bool found, bool isUnknown)
    {
        // A match decides despite nulls: 5 > ALL (7, null) is false, as 5 <= 7 matches. 5 > ALL
        // (3, null) is null. Without rows, ANY is false and ALL is true.
        if (found)
            value.setBoolean(!isAll);
        else if (isUnknown)
            value.setNull();
        else
            value.setBoolean(isAll);
    }

    bool askKept(const SqlValue& left)
    {
        if (!isFilled && !fill()) return false;
        bool found = false;
        if (!left.isNull() && !answers.hasAny(left, sought, found)) return false;
        // A null on the left makes the result unknown only if there is a row to compare it with.
        decide(found, answers.hasNull || (left.isNull() && !answers.isEmpty()));
        return true;
    }

    bool fill()
    {
        // An earlier attempt may have failed after adding some values.
        answers.clear();
        if (!rows->open()) return false;
        SqlFetch fetched;
        while ((fetched = rows->next()) == SqlFetch::row)
            if (!answers.add(*rows->columns.front().value)) return false;
        // Set only after the last row, so that incomplete values are never used as the answer.
        isFilled = fetched == SqlFetch::end;
        rows->close();
        return isFilled;
    }

    bool askEach(const SqlValue& left)
    {
        if (!rows->open()) return false;
        // Bound once: each next() changes the value behind it.
        const SqlValue& right = *rows->columns.front().value;
        bool found = false, isUnknown = false;
        SqlFetch fetched = SqlFetch::row;
        while (!found && (fetched = rows->next()) == SqlFetch::row) {
            // Goes on after a null, since a later row can still match and decide the result.
            if (left.isNull() || right.isNull())
                isUnknown = true;
            else
                found = sqlHolds(sought, sqlCompare(left, right));
        }
        decide(found, isUnknown);
        // After a match `fetched` is still `row`, which counts as success.
        return fetched != SqlFetch::failed;
    }

    const SqlRowsPtr rows;
    const bool isAll;
    const SqlCompare sought;
    Answers answers;
    bool isFilled = false;
};
} // namespace

static SqlNodePtr bindQuantified(const SqlTree& tree, SqlRun& run, SqlScope& scope, SqlPlace place)
{
    SqlNodePtr left = sqlBind(*tree.operands.front(), run, scope, place);
    if (!left) return nullptr;
    SqlRowsPtr rows = sqlBindSelect(*tree.select, run, scope, false);
    if (!rows) return nullptr;
    if (rows->columns.size() != 1) return run.fail(sqlWantsOneColumn, tree.select->token), nullptr;
    const SqlType &own = left->type, &other = rows->columns.front().type;
    // Enumerated types must also agree in `length`; for other families it may differ.
    if (own.family() != other.family() || (own.family() == SqlFamily::enumerated && own.length != other.length)) {
        run.status.set(sqlIncompatible, &run.tokens[tree.token], run.tokens[tree.token].text,
                       sqlTypeText(own, run.settings.enums), sqlTypeText(other, run.settings.enums));
        return nullptr;
    }
    return std::make_unique<Quantified>(tree, std::move(left), std::move(rows), run);
}

SqlNodePtr sqlBindSubquery(const SqlTree& tree, SqlRun& run, SqlScope& scope, SqlPlace place)
{
    if (tree.kind == SqlTreeKind::quantified) return bindQuantified(tree, run, scope, place);
    const bool isExists = tree.kind == SqlTreeKind::exists;
    // Applies to single values only; EXISTS and comparisons with ANY or ALL pass.
    if (!isExists && place.inAggregate) return run.fail(sqlSubqueryInAggregate, tree.token), nullptr;
    SqlRowsPtr rows = sqlBindSelect(*tree.select, run, scope, !isExists);
    if (!rows) return nullptr;
    if (isExists) return std::make_unique<Exists>(run, tree.token, std::move(rows));
    // Checked after EXISTS has returned, as that accepts any number of columns.
    if (rows->columns.size() != 1) return run.fail(sqlWantsOneColumn, tree.token), nullptr;
    return std::make_unique<Scalar>(run, tree.token, std::move(rows));
}
