// The arithmetic operators, and the functions on numbers.
#include <algorithm>
#include <cmath>

#include "sql/sqlbound.h"

// ---- Operators -----------------------------------------------------------------------------------------------------

namespace
{
// Binds and evaluates the arithmetic operators, and defines number functions such as ABS, SQRT and
// POWER. For an operator, prepare() looks at the operand types, may swap the operands, and sets
// the type of the calculation and the type of the result. evaluate() depends on all of this, so
// prepare() must come first; it calculates in `plain` and converts to `type` only if the two
// differ. The functions work differently: a table pairs each name with a routine that checks the
// operands and one that computes the value.
class Arithmetic final : public SqlBound
{
public:
    Arithmetic(SqlRun& run, int token, SqlArithmetic operation, const SqlType* qualifier)
        : SqlBound(run, token), operation(operation), hasQualifier(qualifier != nullptr)
    {
        if (qualifier) this->qualifier = *qualifier;
    }
    bool prepare() override;

private:
    const SqlType& left() const { return operands[0]->type; }
    const SqlType& right() const { return operands[1]->type; }
    bool isSum() const { return operation == SqlArithmetic::add || operation == SqlArithmetic::subtract; }
    SqlType numberType() const;
    bool prepareMoved();
    bool prepareIntervals();
    bool prepareScaled();
    bool prepareDifference();
    bool failField(const SqlNode& moment, SqlField field);

    bool evaluate() override;
    bool subtractMoments();
    bool readMoment(std::size_t operand, SqlValue& moment);
    bool failBoth(SqlResult result);

    const SqlArithmetic operation;
    const bool hasQualifier;
    SqlType qualifier;
    SqlType plain;             // type of the calculated result
    bool isDifference = false; // of two dates or times
    SqlType momentType;
    SqlValue moments[2];
};
} // namespace

// The wider operand decides: a real one wins over an exact one, otherwise the higher type code
// does. Two integers therefore give an integer, even for a division.
SqlType Arithmetic::numberType() const
{
    const SqlType &a = left(), &b = right();
    const SqlType& wider = a.isReal() || (!b.isReal() && a.code >= b.code) ? a : b;
    if (!wider.isExact() || wider.code <= SqlTypeCode::integer) return wider;
    // Example for DECIMAL(5,2) and DECIMAL(7,3): scale is 3, and whole is the larger of 3 and 4. A
    // sum gets 4 + 1 + 3 = 8 digits, the 1 for a carry, and scale 3; a product gets 12 digits and
    // scale 5.
    const int scale = std::max(a.scale, b.scale), whole = std::max(a.precision() - a.scale, b.precision() - b.scale);
    const int all = a.precision() + b.precision();
    switch (operation) {
    case SqlArithmetic::remainder:
        return sqlDouble;
    case SqlArithmetic::multiply:
        return SqlType::make(SqlTypeCode::decimal, std::min(all, sqlMaxPrecision),
                             std::min(a.scale + b.scale, sqlMaxPrecision));
    case SqlArithmetic::divide:
        // A quotient has the full precision. Its whole part can need the whole digits of the
        // dividend plus as many as the scale of the divisor, and the scale gets what is left, but
        // not less than 0.
        return SqlType::make(SqlTypeCode::decimal, sqlMaxPrecision,
                             std::max(sqlMaxPrecision - a.precision() + a.scale - b.scale, 0));
    default:
        return SqlType::make(SqlTypeCode::decimal, std::min(whole + 1 + scale, sqlMaxPrecision), scale);
    }
}

bool Arithmetic::failField(const SqlNode& moment, SqlField field)
{
    return run.status.set(sqlFieldNotPresent, &run.tokens[moment.token], word(), sqlFieldText(field),
                          sqlTypeText(moment.type, run.settings.enums));
}

// For a date or time plus or minus an interval.
bool Arithmetic::prepareMoved()
{
    // INTERVAL + DATE is turned round, so that the date or time is the left operand in the checks
    // below and in evaluate().
    if (left().isInterval()) std::swap(operands[0], operands[1]);
    // Larger SqlField values are coarser fields. The interval must lie within the fields of the
    // date or time: if a time leads with hours, an interval in days fails here and one in minutes
    // passes.
    if (right().leadingField() > left().leadingField()) return failField(*operands[0], right().leadingField());
    if (right().trailingField() < left().trailingField()) return failField(*operands[0], right().trailingField());
    plain = left();
    return true;
}

bool Arithmetic::prepareIntervals()
{
    // The result covers the fields of both intervals and has one more leading digit for a carry:
    // DAY(3) TO HOUR plus HOUR(2) TO MINUTE gives DAY(4) TO MINUTE.
    plain = sqlIntervalType(std::max(left().leadingField(), right().leadingField()),
                            std::min(left().trailingField(), right().trailingField()),
                            std::max(left().length, right().length) + 1, std::max(left().scale, right().scale));
    return true;
}

// For an interval that is multiplied or divided by an integer.
bool Arithmetic::prepareScaled()
{
    if (right().isInterval()) std::swap(operands[0], operands[1]);
    if (!wantWhole(*operands[1])) return false;
    plain = SqlType::make(left().code, 15, left().fractionDigits());
    return true;
}

bool Arithmetic::prepareDifference()
{
    isDifference = true;
    const bool hasText = left().isText() || right().isText();
    // At most one side is text, as prepare() does not let two texts through. The other side says
    // what the text is read as.
    momentType = left().isText() ? right() : left();
    if (hasQualifier) {
        const SqlField first = qualifier.leadingField();
        if (!hasText && (first > left().leadingField() || first < left().trailingField()))
            return failField(*operands[0], first);
        plain = qualifier;
    } else if (momentType.code == SqlTypeCode::date)
        plain = sqlIntervalType(SqlField::day, SqlField::day, 7, 0);
    else if (momentType.code == SqlTypeCode::time)
        plain = sqlIntervalType(SqlField::hour, SqlField::second, 2, momentType.fractionDigits());
    else
        plain = sqlIntervalType(SqlField::day, SqlField::second, 7, momentType.fractionDigits());
    return true;
}

bool Arithmetic::prepare()
{
    const SqlType a = left(), b = right();
    const bool multiplies = operation == SqlArithmetic::multiply, divides = operation == SqlArithmetic::divide;
    const bool subtracts = operation == SqlArithmetic::subtract;
    bool isSound;
    if (a.isNumber() && b.isNumber())
        plain = numberType(), isSound = true;
    else if ((a.isDateOrTime() && b.isInterval() && isSum()) ||
             (a.isInterval() && b.isDateOrTime() && operation == SqlArithmetic::add))
        isSound = prepareMoved();
    else if (a.isInterval() && a.family() == b.family() && isSum())
        isSound = prepareIntervals();
    else if ((a.isInterval() && b.isNumber() && (multiplies || divides)) ||
             (a.isNumber() && b.isInterval() && multiplies))
        isSound = prepareScaled();
    else if (subtracts &&
             ((a.isDateOrTime() && (b.family() == a.family() || b.isText())) || (a.isText() && b.isDateOrTime())))
        isSound = prepareDifference();
    else
        return failIncompatible(a, b);
    // With a qualifier, the calculation can have another type than the result: in (2 + 3) DAYS the
    // sum 5 is an integer, and evaluate() converts it to an interval.
    type = hasQualifier ? qualifier : plain;
    return isSound;
}

// A zero divisor has its own error only for a division. Other failures, also those of a remainder,
// name both operands with their types.
bool Arithmetic::failBoth(SqlResult result)
{
    if (result == SqlResult::divisionByZero && operation == SqlArithmetic::divide) return fail(sqlDivisionByZero);
    const SqlEnumTexts* enums = run.settings.enums;
    return run.status.set(sqlBinaryOverflow, &run.tokens[token], word(), textOf(*operands[0]),
                          sqlTypeText(left(), enums), textOf(*operands[1]), sqlTypeText(right(), enums));
}

// A text is parsed anew at each evaluation, so a bad date in a row fails only when that row is
// reached.
bool Arithmetic::readMoment(std::size_t operand, SqlValue& moment)
{
    const SqlNode& node = *operands[operand];
    if (!node.type.isText()) return moment.refer(node.value), true;
    return sqlParse(node.value.text(), moment, momentType, run.settings) == SqlResult::ok ||
           failConversion(node, momentType);
}

bool Arithmetic::subtractMoments()
{
    if (!readMoment(0, moments[0]) || !readMoment(1, moments[1])) return false;
    const SqlResult result = sqlDifference(moments[0], moments[1], value, type, run.settings);
    return result == SqlResult::ok || failBoth(result);
}

bool Arithmetic::evaluate()
{
    for (const std::size_t operand : {0, 1}) {
        bool known;
        if (!read(operand, known)) return false;
        // An operand that read() reports as not known ends the evaluation with success. Nothing is
        // calculated, and if it is the left one, the right one is not even read.
        if (!known) return true;
    }
    if (isDifference) return subtractMoments();
    const SqlResult result =
        sqlCalculate(operation, operands[0]->value, operands[1]->value, value, plain, run.settings);
    if (result != SqlResult::ok) return failBoth(result);
    if (type == plain || sqlConvert(value, plain, value, type, run.settings) == SqlResult::ok) return true;
    return run.status.set(sqlAssignmentError, &run.tokens[token], sqlText(value, plain, run.settings),
                          sqlTypeText(type, run.settings.enums));
}

SqlBoundPtr sqlMakeArithmetic(SqlRun& run, int token, SqlArithmetic operation, const SqlType* qualifier)
{
    return std::make_unique<Arithmetic>(run, token, operation, qualifier);
}

// ---- Functions -----------------------------------------------------------------------------------------------------

static bool wantNumberOrInterval(SqlScalar& node)
{
    const SqlType& type = node[0].type;
    // SMALLINT is widened, because the opposite of -32768 is 32768, which does not fit into 16
    // bits.
    node.type = type.code == SqlTypeCode::smallint ? sqlInteger : type;
    return type.isNumber() || type.isInterval() || node.failAt(node[0], sqlWantsNumberOrInterval);
}

static bool wantNumbers(SqlScalar& node)
{
    node.type = sqlDouble;
    for (const SqlNodePtr& operand : node.operands)
        if (!operand->type.isNumber()) return node.failAt(*operand, sqlWantsNumber);
    return true;
}

static bool negate(SqlScalar& node)
{
    node.value = node[0].value;
    return sqlNegate(node.value, node.type) == SqlResult::ok || node.fail(sqlMathOverflow);
}

static bool takeSignAway(SqlScalar& node)
{
    if (sqlSign(node[0].value) < 0) return negate(node);
    node.value = node[0].value;
    return true;
}

static bool prepareSign(SqlScalar& node)
{
    if (!wantNumberOrInterval(node)) return false;
    // Must come after the check, which sets the type of the operand. A sign is an integer even for
    // an interval.
    node.type = sqlInteger;
    return true;
}

static bool sign(SqlScalar& node) { return node.value.setInteger(sqlSign(node[0].value)), true; }

static bool giveReal(SqlScalar& node, double real)
{
    // Catches what the C++ functions return instead of failing: EXP(1000) gives infinity, which
    // becomes an overflow error.
    if (!std::isfinite(real) || !sqlIsReal(real)) return node.fail(sqlMathOverflow);
    node.value.setReal(real);
    return true;
}

static bool squareRoot(SqlScalar& node)
{
    const double x = sqlToReal(node[0].value);
    return x < 0 ? node.failArgument(0) : giveReal(node, std::sqrt(x));
}

static bool exponential(SqlScalar& node) { return giveReal(node, std::exp(sqlToReal(node[0].value))); }

static bool logarithm(SqlScalar& node)
{
    const double x = sqlToReal(node[0].value);
    // Zero is refused like a negative number, since its logarithm would be minus infinity.
    return x <= 0 ? node.failArgument(0) : giveReal(node, node.variant == 10 ? std::log10(x) : std::log(x));
}

static bool power(SqlScalar& node)
{
    const double base = sqlToReal(node[0].value);
    double exponent = sqlToReal(node[1].value);
    // std::pow gives NaN for a negative base with a fractional exponent, so the fraction is cut
    // off: POWER(-2, 2.7) is computed with the exponent 2 and gives 4.
    if (base <= 0) exponent = std::trunc(exponent);
    return giveReal(node, std::pow(base, exponent));
}

std::span<const SqlScalar::Function> sqlNumberFunctions()
{
    static constexpr SqlScalar::Function functions[] = {
        {"-", 1, 1, wantNumberOrInterval, negate},
        {"ABS", 1, 1, wantNumberOrInterval, takeSignAway},
        {"ABSVAL", 1, 1, wantNumberOrInterval, takeSignAway},
        {"SIGN", 1, 1, prepareSign, sign},
        {"SQRT", 1, 1, wantNumbers, squareRoot},
        {"EXP", 1, 1, wantNumbers, exponential},
        {"LOG", 1, 1, wantNumbers, logarithm},
        {"LOG10", 1, 1, wantNumbers, logarithm, 10},
        {"POWER", 2, 2, wantNumbers, power},
    };
    return functions;
}
