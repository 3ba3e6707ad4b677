// Converts a parse tree to executable expressions.
#include <algorithm>

#include "sql/sqlbound.h"
#include "sql/sqlrows.h"

// ---- Errors with operands ------------------------------------------------------------------------------------------

bool SqlBound::failAt(const SqlNode& operand, SqlCode code)
{
    // The error points at the operand's token, not at the node's own as in failIncompatible(). The
    // result is false, so a check can be written as `condition || failAt(...)`.
    return run.status.set(code, &run.tokens[operand.token], word(), sqlTypeText(operand.type, run.settings.enums));
}

bool SqlBound::failConversion(const SqlNode& operand, const SqlType& target)
{
    return run.status.set(sqlAssignmentError, &run.tokens[operand.token], textOf(operand),
                          sqlTypeText(target, run.settings.enums));
}

bool SqlBound::failIncompatible(const SqlType& a, const SqlType& b)
{
    const SqlEnumTexts* enums = run.settings.enums;
    return run.status.set(sqlIncompatible, &run.tokens[token], word(), sqlTypeText(a, enums), sqlTypeText(b, enums));
}

bool SqlBound::failArgument(std::size_t operand)
{
    // Operands are counted from 0, but the message counts from 1: failArgument(0) reports argument
    // 1.
    return run.status.set(sqlBadArgument, &run.tokens[operands[operand]->token], word(), std::to_string(operand + 1),
                          textOf(*operands[operand]));
}

bool SqlScalar::failText(std::size_t operand, SqlCode code, const char* example)
{
    return run.status.set(code, &run.tokens[operands[operand]->token], word(), textOf(*operands[operand]), example);
}

bool SqlBound::wantWhole(const SqlNode& operand)
{
    return (operand.type.isExact() && operand.type.scale == 0) || failAt(operand, sqlWantsInteger);
}

static bool areSame(const SqlType& a, const SqlType& b)
{
    // For enumerated types the family alone is not enough: `length` must agree, too, or values of
    // different enumerations would pass as comparable.
    return a.family() == b.family() && (a.code != SqlTypeCode::enumerated || a.length == b.length);
}

bool SqlBound::wantSame(const SqlNode& a, const SqlNode& b)
{
    return areSame(a.type, b.type) || failIncompatible(a.type, b.type);
}

// ---- Values --------------------------------------------------------------------------------------------------------

bool SqlBound::read(std::size_t operand, bool& known)
{
    // False means an error, not a null. For a null operand the node's own value is already set to
    // null, so the caller can return true at once.
    SqlNode& node = *operands[operand];
    if (!node.get()) return false;
    known = !node.value.isNull();
    if (!known) value.setNull();
    return true;
}

void SqlBound::giveText(std::string_view text)
{
    value.setText(text, type.code == SqlTypeCode::character);
    sqlFit(value, type, run.settings);
}

bool SqlScalar::evaluate()
{
    // The first null operand makes the result null, and the operands after it are not evaluated.
    // compute() can therefore rely on all operands being evaluated and not null. COALESCE, which
    // must look past nulls, is not made as an SqlScalar for that reason.
    for (std::size_t i = 0; i < operands.size(); ++i) {
        bool known;
        if (!read(i, known)) return false;
        if (!known) return true;
    }
    return function.compute(*this);
}

bool sqlReadConstant(SqlNode& operand, int& number)
{
    // False is no error here and sets no status; it only says that there is no usable number. The
    // type must be exactly INTEGER, so a SMALLINT constant is refused as well.
    if (!operand.isConstant || operand.type.code != SqlTypeCode::integer || operand.value.isNull()) return false;
    number = static_cast<int>(operand.value.integer());
    return true;
}

// ---- Texts as constants of other types -----------------------------------------------------------------------------

static bool convertTo(SqlNode& constant, const SqlType& type)
{
    SqlRun& run = constant.run;
    // The text is copied first, because sqlParse() writes its result into the same value, and the
    // message below still needs the original. A null has nothing to parse and only takes on the
    // new type.
    const std::string text(constant.value.isNull() ? "" : constant.value.text());
    if (constant.value.isNull() || sqlParse(text, constant.value, type, run.settings) == SqlResult::ok) {
        constant.type = type;
        return true;
    }
    return run.status.set(sqlAssignmentError, &run.tokens[constant.token], text, sqlTypeText(type, run.settings.enums));
}

static bool isUnresolved(const SqlNode& node)
{
    // A negative length marks an enumerated constant whose enumeration is not known yet. It has to
    // get one from the operand beside it.
    return node.type.code == SqlTypeCode::enumerated && node.type.length < 0;
}

bool sqlCoerce(SqlNode& a, SqlNode& b)
{
    // Two unresolved constants cannot give each other an enumeration. If just one is unresolved,
    // it takes that of the other side; if the other side is not enumerated, nothing is converted
    // and true is returned, so the caller still has to check that the types match.
    if (isUnresolved(a) && isUnresolved(b)) return a.run.fail(sqlUnresolvedEnum, a.token);
    if (isUnresolved(a)) return b.type.code != SqlTypeCode::enumerated || convertTo(a, b.type);
    if (isUnresolved(b)) return a.type.code != SqlTypeCode::enumerated || convertTo(b, a.type);
    const auto takesText = [](const SqlType& type) {
        return type.isDateOrTime() || type.isInterval() || type.code == SqlTypeCode::enumerated;
    };
    // A text constant beside a DATE operand becomes a DATE constant here, once, instead of being
    // parsed for each row. Text that is not constant is left as it is, and true again does not
    // mean that the types now agree.
    if (takesText(a.type) && b.isConstant && b.type.isText()) return convertTo(b, a.type);
    if (takesText(b.type) && a.isConstant && a.type.isText()) return convertTo(a, b.type);
    return true;
}

// ---- Columns and literals ------------------------------------------------------------------------------------------

namespace
{
class Column final : public SqlNode
{
public:
    Column(SqlRun& run, int token, const SqlColumn& from) : SqlNode(run, token)
    {
        // The node keeps a pointer to the column and reads the value through it at each
        // evaluation, so the SqlColumn must outlive the node and stay at its address.
        column = &from;
        type = from.type;
        cost = 1;
    }

protected:
    bool evaluate() override
    {
        value.refer(*column->value);
        return true;
    }
};

class Literal final : public SqlBound
{
public:
    Literal(SqlRun& run, const SqlTree& tree) : SqlBound(run, tree.token, tree.type)
    {
        value = tree.value;
        cost = 1;
        // A literal has no operands from which bindOperands() could derive this, so it has to say
        // so itself.
        isConstant = true;
    }
    bool prepare() override { return true; }

protected:
    bool evaluate() override { return true; }
};
} // namespace

SqlNodePtr sqlBindColumn(const SqlColumn& column, int token, SqlRun& run, SqlPlace place)
{
    // In a grouped query, a column outside GROUP BY has no single value per group. It can only be
    // used inside an aggregate, which takes in the rows one by one.
    if (column.isUngrouped && !place.inAggregate) {
        run.status.set(sqlNotGrouped, &run.tokens[token], column.name);
        return nullptr;
    }
    // Tells the source of the rows that this column is needed. Columns without such a flag have a
    // null pointer.
    if (column.isRead) *column.isRead = true;
    return std::make_unique<Column>(run, token, column);
}

static SqlNodePtr bindName(const SqlTree& tree, SqlRun& run, SqlScope& scope, SqlPlace place)
{
    const SqlColumn* column;
    int level;
    SqlCode code = sqlOk;
    switch (scope.resolve(tree.name, column, level)) {
    case SqlScope::Found::yes:
        break;
    case SqlScope::Found::no:
        code = sqlUnknownColumn;
        break;
    case SqlScope::Found::ambiguous:
        code = sqlAmbiguousColumn;
        break;
    case SqlScope::Found::outer:
        code = sqlOuterColumn;
        break;
    }
    if (code != sqlOk) return run.fail(code, tree.token), nullptr;
    scope.reached(level);
    // For example, in a subquery's SUM(x), where x is a column of the outer query, x does not vary
    // over the rows that SUM adds up. If the outer query is grouped and x is not in its GROUP BY,
    // sqlBindColumn() must then refuse it in spite of the SUM.
    if (level < scope.level()) place = {}; // the aggregate belongs to this query, the column to an outer one
    return sqlBindColumn(*column, tree.token, run, place);
}

// ---- Functions and other expressions -------------------------------------------------------------------------------

static const SqlScalar::Function* findFunction(std::string_view name)
{
    for (const auto functions : {sqlTextFunctions(), sqlNumberFunctions(), sqlDateFunctions()})
        for (const SqlScalar::Function& function : functions)
            if (name == function.name) return &function;
    return nullptr;
}

static SqlBoundPtr makeNamed(const char* name, const SqlTree& tree, SqlRun& run)
{
    // The result of the search is used without a test, so each name that make() passes must be in
    // one of the three function tables, spelled exactly the same.
    return std::make_unique<SqlScalar>(run, tree.token, *findFunction(name));
}

// Makes the node for a function call. The caller adds the operands. Null: the status has the error.
static SqlBoundPtr makeCall(const SqlTree& tree, SqlRun& run)
{
    struct Conversion {
        std::string_view name;
        SqlType type;
    };
    static constexpr Conversion conversions[] = {
        {"BOOLEAN", sqlBoolean},     {"DATE", sqlDateType},
        {"TIME", sqlTimeType},       {"SMALLINT", sqlSmallint},
        {"INT", sqlInteger},         {"INTEGER", sqlInteger},
        {"REAL", sqlDouble},         {"FLOAT", sqlDouble},
        {"DOUBLE", sqlDouble},       {"DOUBLE_PRECISION", sqlDouble},
        {"TIMESTAMP", sqlTimestamp},
    };
    constexpr std::size_t maximumArguments = 50;
    const std::string& name = run.tokens[tree.token].text;
    const std::size_t count = tree.operands.size();
    // The limit of 50 applies even if a function's own table entry allows more. On a wrong count
    // the status is set and the result is false.
    const auto hasCount = [&](std::size_t least, std::size_t most) {
        if (count < least) return run.fail(sqlTooFewArguments, tree.token);
        return count <= std::min(most, maximumArguments) || run.fail(sqlTooManyArguments, tree.token);
    };
    for (const Conversion& conversion : conversions) {
        // TIMESTAMP is both a conversion and a function. With one argument it is a cast; with two
        // it is passed over here and found in the function tables below; with none or three,
        // hasCount() reports the error.
        if (name != conversion.name || (name == "TIMESTAMP" && count == 2)) continue;
        if (!hasCount(1, name == "TIMESTAMP" ? 2 : 1)) return nullptr;
        return sqlMakeCast(run, tree.token, conversion.type);
    }
    if (name == "MOD")
        return hasCount(2, 2) ? sqlMakeArithmetic(run, tree.token, SqlArithmetic::remainder, nullptr) : nullptr;
    // These two go to sqlMakeCase() because they need their operands even when one is null.
    // COALESCE takes 1 to 50 arguments, NULLIF exactly 2.
    if (name == "COALESCE" || name == "NULLIF") {
        const bool isCoalesce = name == "COALESCE";
        return hasCount(isCoalesce ? 1 : 2, isCoalesce ? maximumArguments : 2) ? sqlMakeCase(tree, run) : nullptr;
    }
    const SqlScalar::Function* function = findFunction(name);
    if (!function) return run.fail(sqlUnknownFunction, tree.token), nullptr;
    return hasCount(function->least, function->most) ? std::make_unique<SqlScalar>(run, tree.token, *function)
                                                     : nullptr;
}

static SqlBoundPtr make(const SqlTree& tree, SqlRun& run)
{
    // Indexed by tree.code without a check, so the order must match the codes that the parser
    // gives: 0 is SECOND, 3 is DAY, 5 is YEAR.
    static constexpr const char* fields[] = {"SECOND", "MINUTE", "HOUR", "DAY", "MONTH", "YEAR"};
    switch (tree.kind) {
    case SqlTreeKind::literal:
        return std::make_unique<Literal>(run, tree);
    case SqlTreeKind::comparison:
    case SqlTreeKind::between:
    case SqlTreeKind::inList:
    case SqlTreeKind::like:
    case SqlTreeKind::isNull:
    case SqlTreeKind::conjunction:
    case SqlTreeKind::disjunction:
    case SqlTreeKind::negation:
        return sqlMakeComparison(tree, run);
    case SqlTreeKind::arithmetic:
        return sqlMakeArithmetic(run, tree.token, tree.arithmetic, tree.hasType ? &tree.type : nullptr);
    case SqlTreeKind::cast:
        return sqlMakeCast(run, tree.token, tree.type);
    case SqlTreeKind::caseOf:
        return sqlMakeCase(tree, run);
    case SqlTreeKind::call:
        return makeCall(tree, run);
    case SqlTreeKind::currentDate:
    case SqlTreeKind::currentTime:
    case SqlTreeKind::currentTimestamp:
    case SqlTreeKind::currentTimezone:
    case SqlTreeKind::currentUser:
    case SqlTreeKind::counter:
        return sqlMakeCurrent(tree, run);
    case SqlTreeKind::aggregate:
        return sqlMakeAggregate(tree, run);
    case SqlTreeKind::minus:
        return makeNamed("-", tree, run);
    case SqlTreeKind::power:
        return makeNamed("POWER", tree, run);
    case SqlTreeKind::concat:
        return makeNamed("CONCAT", tree, run);
    case SqlTreeKind::extract:
        return makeNamed(fields[tree.code], tree, run);
    case SqlTreeKind::position:
        return makeNamed("POSITION()", tree, run);
    case SqlTreeKind::substring:
        return makeNamed("SUBSTR", tree, run);
    case SqlTreeKind::trim:
        return makeNamed(tree.trim == SqlTrim::leading    ? "LTRIM"
                         : tree.trim == SqlTrim::trailing ? "RTRIM"
                                                          : "TRIM()",
                         tree, run);
    default:
        return run.fail(sqlBadToken, tree.token), nullptr;
    }
}

static bool bindOperands(const SqlTree& tree, SqlNode& node, SqlScope& scope, SqlPlace place)
{
    // Holds for everything below this node. It lets ungrouped columns through in sqlBindColumn(),
    // and makes sqlBind() refuse an aggregate within an aggregate.
    if (tree.kind == SqlTreeKind::aggregate) place = {true};
    // A node with operands starts as constant, and one operand that is not constant ends that: 1 +
    // 2 is constant, 1 + x is not. A cast starts as constant, too, even if its operand is a plain
    // NULL. Other nodes without operands keep what their constructor set.
    bool isConstant = node.isConstant || !tree.operands.empty() || tree.kind == SqlTreeKind::cast;
    for (const SqlTreePtr& operand : tree.operands) {
        // A NULL keyword has no type and gets no node. The empty pointer keeps its position, so
        // that the operands after it do not move up; code that accepts such operands must test the
        // pointer before using it.
        if (operand->kind == SqlTreeKind::null) {
            node.operands.emplace_back();
            continue;
        }
        SqlNodePtr bound = sqlBind(*operand, node.run, scope, place);
        if (!bound) return false;
        isConstant &= bound->isConstant;
        node.hasAggregate |= bound->hasAggregate;
        node.cost += bound->cost;
        node.operands.push_back(std::move(bound));
    }
    // An aggregate depends on the number of rows even if its operand is constant: SUM(1) is 3 for
    // three rows. Computing it now would be wrong.
    node.isConstant = isConstant && tree.kind != SqlTreeKind::counter && tree.kind != SqlTreeKind::aggregate;
    return true;
}

SqlNodePtr sqlBind(const SqlTree& tree, SqlRun& run, SqlScope& scope, SqlPlace place)
{
    // Must come first: a tree with a select is bound as a subquery, whatever its kind is.
    if (tree.select) return sqlBindSubquery(tree, run, scope, place);
    if (tree.kind == SqlTreeKind::column) return bindName(tree, run, scope, place);
    if (tree.kind == SqlTreeKind::aggregate && place.inAggregate)
        return run.fail(sqlNestedAggregate, tree.token), nullptr;
    SqlBoundPtr node = make(tree, run);
    // The order matters. prepare() derives the node's type from the types of the operands, and can
    // also read the values of constant ones, so these must be completely bound before it runs.
    if (!node || !bindOperands(tree, *node, scope, place) || !node->prepare()) return nullptr;
    // Constant expressions are computed here, once, from the bottom up: in 1 + 2 * 3 the product
    // is already 6 when the sum is bound, and the sum becomes 7. An error in such a computation
    // thus appears when the statement is prepared, not when rows are fetched. Afterwards the flag
    // is set again, so that the value is kept and the node above can be computed in the same way.
    if (!node->isConstant) return node;
    node->isConstant = false; // so that get() computes the value
    if (!node->get()) return nullptr;
    node->isConstant = true;
    return node;
}

bool sqlHasAggregate(const SqlTree& tree)
{
    // Works on the parse tree, so it can be asked before anything is bound. It follows only the
    // operands and not tree.select, so an aggregate inside a subquery's own select does not count
    // for the query around it.
    return tree.kind == SqlTreeKind::aggregate ||
           std::any_of(tree.operands.begin(), tree.operands.end(),
                       [](const SqlTreePtr& operand) { return sqlHasAggregate(*operand); });
}
