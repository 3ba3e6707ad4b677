// Conditions. Each is true, false or unknown; unknown is a null of type BOOLEAN.
#include <algorithm>

#include "sql/sqlbound.h"

namespace
{
// Evaluates conditions in three-valued logic. A class stores its answer through give(), which
// applies the negation, or through giveUnknown(), which no negation can change. read() already
// makes the node null when an operand is null, so returning true right after it leaves the answer
// unknown. BETWEEN, IN, AND and OR go on instead, because another operand may still decide, and
// then overwrite that null. prepare() has to run before, as it checks the operand types or makes
// them comparable.
class Condition : public SqlBound
{
public:
    Condition(const SqlTree& tree, SqlRun& run) : SqlBound(run, tree.token, sqlBoolean), negated(tree.negated) {}

protected:
    bool give(bool truth) { return value.setBoolean(truth != negated), true; }
    bool giveUnknown() { return value.setNull(), true; }
    const bool negated;
};

class Comparison final : public Condition
{
public:
    Comparison(const SqlTree& tree, SqlRun& run) : Condition(tree, run), compare(tree.compare) {}
    bool prepare() override { return sqlCoerce(*operands[0], *operands[1]) && wantSame(*operands[0], *operands[1]); }

private:
    bool evaluate() override
    {
        bool known;
        if (!read(0, known)) return false;
        if (!known) return true;
        if (!read(1, known)) return false;
        // If the second operand is null, read() has already made the result unknown.
        return !known || give(sqlHolds(compare, sqlCompare(operands[0]->value, operands[1]->value)));
    }
    const SqlCompare compare;
};

class Between final : public Condition
{
public:
    using Condition::Condition;
    bool prepare() override
    {
        for (const int bound : {1, 2})
            if (!sqlCoerce(*operands[0], *operands[bound])) return false;
        return wantSame(*operands[0], *operands[1]) && wantSame(*operands[0], *operands[2]);
    }

private:
    bool evaluate() override
    {
        bool known, knowsLow, knowsHigh;
        if (!read(0, known)) return false;
        if (!known) return true;
        if (!read(1, knowsLow) || !read(2, knowsHigh)) return false;
        const SqlValue& tested = operands[0]->value;
        // One known bound can settle the answer: 5 BETWEEN 7 AND NULL is false, but 5 BETWEEN 3
        // AND NULL is unknown.
        const bool isBelow = knowsLow && sqlCompare(tested, operands[1]->value) < 0;
        const bool isAbove = knowsHigh && sqlCompare(tested, operands[2]->value) > 0;
        if (isBelow || isAbove) return give(false);
        return knowsLow && knowsHigh ? give(true) : giveUnknown();
    }
};

class InList final : public Condition
{
public:
    using Condition::Condition;
    bool prepare() override
    {
        for (std::size_t i = 1; i < operands.size(); ++i)
            if (!sqlCoerce(*operands[0], *operands[i]) || !wantSame(*operands[0], *operands[i])) return false;
        return true;
    }

private:
    bool evaluate() override
    {
        bool known;
        if (!read(0, known)) return false;
        if (!known) return true;
        // A null in the list rules out false but not true: 3 IN (NULL, 3) is true, 3 IN (NULL, 4)
        // is unknown.
        bool knowsAll = true;
        for (std::size_t i = 1; i < operands.size(); ++i) {
            if (!read(i, known)) return false;
            knowsAll &= known;
            if (known && sqlCompare(operands[0]->value, operands[i]->value) == 0) return give(true);
        }
        return knowsAll ? give(false) : giveUnknown();
    }
};

class Like final : public Condition
{
public:
    using Condition::Condition;
    bool prepare() override
    {
        return std::all_of(operands.begin(), operands.end(),
                           [this](const SqlNodePtr& node) { return wantText(*node); });
    }

private:
    bool evaluate() override
    {
        for (std::size_t i = 0; i < operands.size(); ++i) {
            bool known;
            if (!read(i, known)) return false;
            if (!known) return true;
        }
        char escape = 0;
        if (operands.size() == 3) {
            const std::string_view text = operands[2]->value.text();
            // Blanks after the character are allowed, as a CHAR operand may be padded with them.
            // The text '! ' trims to one character and passes, '!!' does not.
            if (text.size() > 1 && sqlTrim(text, SqlTrim::trailing).size() > 1)
                return run.status.set(sqlWantsOneCharacter, &run.tokens[operands[2]->token], "ESCAPE");
            if (!text.empty()) escape = text.front();
        }
        return give(sqlLike(operands[0]->value.text(), operands[1]->value.text(), escape));
    }
};

class IsNull final : public Condition
{
public:
    using Condition::Condition;
    bool prepare() override { return true; }

private:
    // Uses get() and not read(), which would make this node null instead of letting it answer
    // true.
    bool evaluate() override { return operands[0]->get() && give(operands[0]->value.isNull()); }
};

class Logical : public Condition
{
public:
    using Condition::Condition;
    bool prepare() override
    {
        for (const SqlNodePtr& operand : operands)
            if (operand->type.code != SqlTypeCode::boolean) return failAt(*operand, sqlWantsBoolean);
        // AndOr stops at the first operand that decides, so cheap ones go first. The order does
        // not affect the truth value; the stable sort keeps operands of equal cost as they were
        // written.
        if (!isConstant && run.optimizeLevel > 0)
            std::stable_sort(operands.begin(), operands.end(),
                             [](const SqlNodePtr& a, const SqlNodePtr& b) { return a->cost < b->cost; });
        return true;
    }
};

class AndOr final : public Logical
{
public:
    // The operand value that settles the result alone: true for OR, false for AND.
    AndOr(const SqlTree& tree, SqlRun& run) : Logical(tree, run), decides(tree.kind == SqlTreeKind::disjunction) {}

private:
    bool evaluate() override
    {
        bool knowsAll = true;
        for (std::size_t i = 0; i < operands.size(); ++i) {
            bool known;
            if (!read(i, known)) return false;
            knowsAll &= known;
            // Wins over a null seen earlier: NULL AND false is false. Only if no operand decides
            // does a null make the result unknown.
            if (known && operands[i]->value.boolean() == decides) return give(decides);
        }
        return knowsAll ? give(!decides) : giveUnknown();
    }
    const bool decides;
};

class Not final : public Logical
{
public:
    using Logical::Logical;

private:
    bool evaluate() override
    {
        bool known;
        // A null operand stays unknown, since read() has set that and give() is not reached.
        return read(0, known) && (!known || give(!operands[0]->value.boolean()));
    }
};
} // namespace

SqlBoundPtr sqlMakeComparison(const SqlTree& tree, SqlRun& run)
{
    switch (tree.kind) {
    case SqlTreeKind::comparison:
        return std::make_unique<Comparison>(tree, run);
    case SqlTreeKind::between:
        return std::make_unique<Between>(tree, run);
    case SqlTreeKind::inList:
        return std::make_unique<InList>(tree, run);
    case SqlTreeKind::like:
        return std::make_unique<Like>(tree, run);
    case SqlTreeKind::isNull:
        return std::make_unique<IsNull>(tree, run);
    case SqlTreeKind::negation:
        return std::make_unique<Not>(tree, run);
    default:
        return std::make_unique<AndOr>(tree, run);
    }
}
