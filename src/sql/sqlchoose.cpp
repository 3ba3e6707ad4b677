// CASE, COALESCE and NULLIF, which return one of their operands or null.
#include "sql/sqlbound.h"

namespace
{
// Implements expressions that hand on one of their operands as their own result. Each class
// settles the result type in prepare() and picks an operand in evaluate(). chooseType() finds one
// type that fits all candidates, and choose() evaluates the picked operand and converts its value
// where the types differ. prepare() must run first, because choose() relies on the type. Case and
// Coalesce evaluate operands only until the choice is made.
class Choice : public SqlBound
{
public:
    using SqlBound::SqlBound;

protected:
    bool chooseType(const std::vector<SqlNode*>& results)
    {
        // Every pair is tried, since a constant text may come before the operand that gives it its
        // type. With two constant texts and then a date, the pair (0, 1) changes nothing, while
        // (0, 2) and (1, 2) turn both texts into dates.
        for (std::size_t i = 0; i < results.size(); ++i)
            for (std::size_t later = i + 1; later < results.size(); ++later)
                if (!sqlCoerce(*results[i], *results[later])) return false;
        for (const SqlNode* result : results) {
            // sqlCommonType() writes into the type, so the error report needs this copy of what it
            // was before.
            const SqlType before = type;
            if (before.code == SqlTypeCode::none)
                type = result->type;
            else if (!sqlCommonType(before, result->type, type))
                return failIncompatible(before, result->type);
        }
        return type.code != SqlTypeCode::none || fail(sqlNoResultType);
    }

    bool choose(SqlNode* result)
    {
        if (!result) return value.setNull(), true;
        if (!result->get()) return false;
        if (result->type == type) return value.refer(result->value), true;
        const SqlResult converted = sqlConvert(result->value, result->type, value, type, run.settings);
        return converted == SqlResult::ok || converted == SqlResult::cut || failConversion(*result, type);
    }
};

class Case final : public Choice
{
public:
    Case(const SqlTree& tree, SqlRun& run)
        : Choice(run, tree.token), hasComparand(tree.hasComparand), hasElse(tree.hasElse)
    {
    }

    bool prepare() override
    {
        std::vector<SqlNode*> results;
        // hasComparand counts as 0 or 1 and so skips the comparand. CASE x WHEN 1 THEN 'a' ELSE
        // 'b' END has four operands: i starts at 1, end() is 3, and the loop sees one pair.
        for (std::size_t i = hasComparand; i < end(); i += 2) {
            SqlNode& when = *operands[i];
            if (hasComparand && (!sqlCoerce(*operands[0], when) || !wantSame(*operands[0], when))) return false;
            if (!hasComparand && when.type.code != SqlTypeCode::boolean) return failAt(when, sqlWantsBoolean);
            // A null pointer stands for a NULL result, which has no say in the type; choose()
            // turns it into a null value.
            if (operands[i + 1]) results.push_back(operands[i + 1].get());
        }
        if (hasElse && operands.back()) results.push_back(operands.back().get());
        return chooseType(results);
    }

private:
    std::size_t end() const { return operands.size() - hasElse; }

    bool evaluate() override
    {
        bool isKnown = true;
        if (hasComparand) {
            if (!operands[0]->get()) return false;
            // A null comparand equals nothing, so the loop is skipped and ELSE decides.
            isKnown = !operands[0]->value.isNull();
        }
        for (std::size_t i = hasComparand; isKnown && i < end(); i += 2) {
            SqlNode& when = *operands[i];
            if (!when.get()) return false;
            const bool matches = hasComparand ? !when.value.isNull() && sqlCompare(operands[0]->value, when.value) == 0
                                              : sqlIsTrue(when.value);
            if (matches) return choose(operands[i + 1].get());
        }
        return choose(hasElse ? operands.back().get() : nullptr);
    }
    const bool hasComparand, hasElse;
};

class Coalesce final : public Choice
{
public:
    using Choice::Choice;
    bool prepare() override
    {
        std::vector<SqlNode*> results;
        for (const SqlNodePtr& operand : operands) results.push_back(operand.get());
        return chooseType(results);
    }

private:
    bool evaluate() override
    {
        for (const SqlNodePtr& operand : operands) {
            if (!operand->get()) return false;
            if (!operand->value.isNull()) return choose(operand.get());
        }
        return choose(nullptr);
    }
};

class NullIf final : public Choice
{
public:
    using Choice::Choice;
    bool prepare() override
    {
        if (!sqlCoerce(*operands[0], *operands[1]) || !wantSame(*operands[0], *operands[1])) return false;
        type = operands[0]->type;
        return true;
    }

private:
    bool evaluate() override
    {
        const SqlValue &first = operands[0]->value, &second = operands[1]->value;
        if (!operands[0]->get() || !operands[1]->get()) return false;
        // A null equals nothing, not even another null, so NULLIF(x, NULL) gives x.
        const bool areEqual = !first.isNull() && !second.isNull() && sqlCompare(first, second) == 0;
        return choose(areEqual ? nullptr : operands[0].get());
    }
};
} // namespace

SqlBoundPtr sqlMakeCase(const SqlTree& tree, SqlRun& run)
{
    if (tree.kind == SqlTreeKind::caseOf) return std::make_unique<Case>(tree, run);
    if (run.tokens[tree.token].text == "NULLIF") return std::make_unique<NullIf>(run, tree.token);
    return std::make_unique<Coalesce>(run, tree.token);
}
