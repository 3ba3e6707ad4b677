// The functions over all rows of a group. Only COUNT(*) includes nulls.
#include <cmath>

#include "sql/sqlbound.h"
#include "sql/sqlkept.h"

namespace
{
// Computes an aggregate in two phases. accumulate(true) begins a group without counting a row,
// accumulate(false) takes in the current row, and evaluate() then turns the collected state into
// the value. This base class skips nulls, drops repeated values if DISTINCT was given, and keeps
// `count`; the derived classes only supply begin(), add() and evaluate(). So add() sees neither a
// null nor, with DISTINCT, a value that the group already had.
class Aggregate : public SqlBound
{
public:
    Aggregate(const SqlTree& tree, SqlRun& run) : SqlBound(run, tree.token)
    {
        hasAggregate = true;
        if (tree.distinct) seen = std::make_unique<SqlRowSet>(run, token);
    }

    bool accumulate(bool begins) final
    {
        if (begins) {
            if (seen) seen->clear();
            count = 0;
            begin();
            return true;
        }
        // COUNT(*) has no operand, so it counts the row without looking at a value.
        if (operands.empty()) return grow();
        SqlNode& operand = *operands[0];
        if (!operand.get()) return false;
        if (operand.value.isNull()) return true;
        bool isNew = true;
        const SqlValue* const row[] = {&operand.value};
        if (seen && !seen->insert(row, isNew)) return false;
        // grow() must come before add(): Variance divides by a count that already includes the new
        // value.
        return !isNew || (grow() && add(operand.value));
    }

    void reset() override
    {
        SqlNode::reset();
        if (seen) seen->clear();
    }

protected:
    virtual void begin() {}
    virtual bool add(const SqlValue& /*value*/) { return true; }
    std::int32_t count = 0;

    bool wantNumberOrInterval()
    {
        const SqlType& from = operands[0]->type;
        return from.isNumber() || from.isInterval() || failAt(*operands[0], sqlWantsNumberOrInterval);
    }

private:
    bool grow()
    {
        // The count is given out as an INTEGER, so a group with more rows than that type can hold
        // is an error and does not wrap round.
        if (count == INT32_MAX) return fail(sqlMathOverflow);
        ++count;
        return true;
    }
    std::unique_ptr<SqlRowSet> seen;
};

class Count final : public Aggregate
{
public:
    using Aggregate::Aggregate;
    bool prepare() override { return type = sqlInteger, true; }

private:
    bool evaluate() override { return value.setInteger(count), true; }
};

class Sum : public Aggregate
{
public:
    using Aggregate::Aggregate;
    bool prepare() override
    {
        if (!wantNumberOrInterval()) return false;
        const SqlType& from = operands[0]->type;
        // The result is wider than the operand, to leave room for many rows: SMALLINT gives
        // INTEGER, and DECIMAL(7,2) gives the greatest precision with scale 2. The other types
        // stay as they are.
        if (from.code == SqlTypeCode::smallint)
            type = sqlInteger;
        else if (from.isInterval())
            type = SqlType::make(from.code, 15, from.scale);
        else if (from.isExact() && from.code != SqlTypeCode::integer)
            type = SqlType::make(SqlTypeCode::decimal, sqlMaxPrecision, from.scale);
        else
            type = from;
        // A sum of INTEGERs that exceeds the range of INTEGER is still shown in full.
        sumType = type.code == SqlTypeCode::integer ? SqlType::decimal(sqlMaxPrecision) : type;
        return true;
    }

protected:
    // Null stands for "no value yet". A group that is empty or has only nulls therefore has the
    // sum null, not 0, and the first value is taken over without an addition.
    void begin() override { sum.setNull(); }
    bool add(const SqlValue& next) override
    {
        if (sum.isNull()) return sum = next, true;
        return sqlCalculate(SqlArithmetic::add, sum, next, sum, sumType, run.settings) == SqlResult::ok ||
               fail(sqlMathOverflow);
    }
    bool evaluate() override { return value = sum, true; }

    SqlValue sum;
    SqlType sumType;
};

class Average final : public Sum
{
public:
    using Sum::Sum;
    bool prepare() override
    {
        if (!Sum::prepare()) return false;
        const SqlType& from = operands[0]->type;
        // Only the type of the result changes here; the adding still uses the wider sumType. An
        // interval goes back from the widened type to that of the operand. For exact types beyond
        // INTEGER, all digits that the whole part does not need go to the fraction: DECIMAL(7,2)
        // has 7 - 2 = 5 whole digits, and the result keeps 5 and uses the rest as scale. The
        // average of SMALLINTs or INTEGERs stays an INTEGER.
        if (from.isInterval())
            type = from;
        else if (from.isExact() && from.code > SqlTypeCode::integer)
            type =
                SqlType::make(SqlTypeCode::decimal, sqlMaxPrecision, sqlMaxPrecision - from.precision() + from.scale);
        return true;
    }

private:
    bool evaluate() override
    {
        // The sum is null just when the count is 0, so this also prevents a division by zero.
        if (sum.isNull()) return value.setNull(), true;
        SqlValue divisor;
        divisor.setInteger(count);
        return sqlCalculate(SqlArithmetic::divide, sum, divisor, value, type, run.settings) == SqlResult::ok ||
               fail(sqlMathOverflow);
    }
};

class Extreme final : public Aggregate
{
public:
    Extreme(const SqlTree& tree, SqlRun& run) : Aggregate(tree, run), isMaximum(tree.aggregate == SqlAggregate::maximum)
    {
    }
    bool prepare() override { return type = operands[0]->type, true; }

private:
    void begin() override { value.setNull(); }
    bool add(const SqlValue& next) override
    {
        // The best value so far is kept in `value` itself, which is why evaluate() has nothing to
        // do. For a minimum the order is reversed: with 5 kept and 3 next, the comparison is
        // negative, times -1 positive, and 3 replaces 5. Of equal values the first stays.
        const int order = value.isNull() ? 1 : sqlCompare(next, value) * (isMaximum ? 1 : -1);
        if (order > 0) value = next;
        return true;
    }
    bool evaluate() override { return true; }
    const bool isMaximum;
};

class Variance final : public Aggregate // the population variance or its square root, the standard deviation
{
public:
    Variance(const SqlTree& tree, SqlRun& run)
        : Aggregate(tree, run), isDeviation(tree.aggregate == SqlAggregate::deviation)
    {
    }
    bool prepare() override
    {
        type = sqlDouble;
        const SqlType& from = operands[0]->type;
        // An interval must have a single field, such as only days, because the calculation treats
        // each value as one real number.
        return wantNumberOrInterval() && (!from.isInterval() || from.leadingField() == from.trailingField() ||
                                          failAt(*operands[0], sqlWantsSimpleInterval));
    }

private:
    void begin() override { mean = squares = 0; }
    bool add(const SqlValue& next) override
    {
        // Updates mean and squares in one pass, without keeping the values. For 2 and 4: the first
        // gives mean 2 and squares 0; the second has distance 2, moves the mean to 3 and adds 2 *
        // (4 - 3) = 2, so the variance is 2 / 2 = 1. `distance` must be taken before the mean
        // moves.
        const double x = sqlToReal(next), distance = x - mean;
        mean += distance / count;
        squares += distance * (x - mean);
        return true;
    }
    bool evaluate() override
    {
        if (count == 0) return value.setNull(), true;
        const double variance = squares / count, result = isDeviation ? std::sqrt(variance) : variance;
        // Very large values can make the squares infinite or not a number; that is reported, not
        // returned.
        if (!std::isfinite(result)) return fail(sqlMathOverflow);
        value.setReal(result);
        return true;
    }
    const bool isDeviation;
    double mean = 0, squares = 0; // squares: the sum of the squared distances from the mean
};
} // namespace

SqlBoundPtr sqlMakeAggregate(const SqlTree& tree, SqlRun& run)
{
    switch (tree.aggregate) {
    case SqlAggregate::count:
        return std::make_unique<Count>(tree, run);
    case SqlAggregate::sum:
        return std::make_unique<Sum>(tree, run);
    case SqlAggregate::average:
        return std::make_unique<Average>(tree, run);
    case SqlAggregate::minimum:
    case SqlAggregate::maximum:
        return std::make_unique<Extreme>(tree, run);
    // Variance and standard deviation share one class, and any kind without a case above ends
    // here, too.
    default:
        return std::make_unique<Variance>(tree, run);
    }
}
