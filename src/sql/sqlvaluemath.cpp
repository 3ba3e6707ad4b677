// Arithmetic on values. Binding has matched the operands and chosen a result type.
#include <cmath>

#include "sql/sqlinterval.h"

// ---- Numbers -------------------------------------------------------------------------------------------------------

static bool isInRange(SqlDecimal number, const SqlType& type)
{
    // Smallint gives a limit of 32768, and other codes give 2147483648, so callers pass only
    // smallint or integer types. The shift by 31 needs the 64-bit 1, because 2147483648 does not
    // fit an int.
    const std::int64_t limit = type.code == SqlTypeCode::smallint ? 1 << 15 : std::int64_t(1) << 31;
    // The range is half-open like two's complement: for smallint -32768 passes and 32768 fails.
    return number >= -limit && number < limit;
}

// Shared by integers and reals. The caller passes in the remainder because % does not exist for
// double. On a division by zero `number` keeps the caller's value.
template <typename Number, typename Remainder>
static SqlResult calculate(SqlArithmetic operation, Number left, Number right, Remainder remainder, Number& number)
{
    const bool divides = operation == SqlArithmetic::divide || operation == SqlArithmetic::remainder;
    // Doubles need this test too: dividing them by zero would give infinity or NaN instead of an
    // error.
    if (divides && right == 0) return SqlResult::divisionByZero;
    switch (operation) {
    case SqlArithmetic::add:
        number = left + right;
        break;
    case SqlArithmetic::subtract:
        number = left - right;
        break;
    case SqlArithmetic::multiply:
        number = left * right;
        break;
    case SqlArithmetic::divide:
        number = left / right;
        break;
    case SqlArithmetic::remainder:
        number = remainder(left, right);
        break;
    }
    return SqlResult::ok;
}

// Calculates in the wide SqlDecimal and checks the range afterwards: smallint 200 * 200 gives
// 40000, which is over 32767 and fails. `result` is written only on success.
static SqlResult calculateIntegers(SqlArithmetic operation, const SqlValue& a, const SqlValue& b, SqlValue& result,
                                   const SqlType& type)
{
    const SqlDecimal left = a.integer(), right = b.integer();
    SqlDecimal number = 0;
    const SqlResult rc = calculate(operation, left, right, std::modulus<SqlDecimal>(), number);
    if (rc != SqlResult::ok) return rc;
    if (!isInRange(number, type)) return SqlResult::failed;
    result.setDecimal(number);
    return SqlResult::ok;
}

// Computes one digit more than the result has, for rounding.
static bool divideDecimals(SqlDecimal& number, int& scale, const SqlValue& divisor, const SqlType& type)
{
    // The quotient has the dividend's scale less the divisor's, so this counts the places still
    // lacking. For 1.00 / 3 with a result scale of 2 it is 2 + 1 - 2 + 0 = 1, and 100 becomes 333
    // at scale 3.
    const int digits = type.scale + 1 - scale + divisor.scale();
    if (!sqlDecDivide(number, divisor.number(), std::max(digits, 0))) return false;
    // The dividend had more places than needed. With scale 6, a whole divisor and a result scale
    // of 2, digits is -3, and dividing by 1000 brings the quotient from scale 6 to 3.
    if (digits < 0) number /= sqlPowerOf10(-digits);
    scale = type.scale + 1;
    return true;
}

// `number` and `scale` change together, and the final sqlDecFit brings both to the precision and
// scale of the result type. A step that returns false ends in failed with `result` untouched.
static SqlResult calculateDecimals(SqlArithmetic operation, const SqlValue& a, const SqlValue& b, SqlValue& result,
                                   const SqlType& type, bool rounds)
{
    SqlDecimal number = a.number(), other = b.number();
    int scale = a.scale();
    bool isDone = false;
    switch (operation) {
    case SqlArithmetic::add:
    case SqlArithmetic::subtract:
        // Both operands are brought to the larger scale before adding: 1.5 + 0.25 is 15 at scale 1
        // and 25 at scale 2, so 150 + 25 = 175, or 1.75.
        scale = std::max(a.scale(), b.scale());
        if (operation == SqlArithmetic::subtract) other = -other;
        isDone = sqlDecMultiply(number, sqlPowerOf10(scale - a.scale())) &&
                 sqlDecMultiply(other, sqlPowerOf10(scale - b.scale())) && sqlDecAdd(number, other);
        break;
    case SqlArithmetic::multiply:
        // Scales add up in a product: 1.5 * 0.25 is 15 * 25 = 375 at scale 3, or 0.375.
        scale += b.scale();
        isDone = sqlDecMultiply(number, other);
        break;
    case SqlArithmetic::divide:
        if (other == 0) return SqlResult::divisionByZero;
        isDone = divideDecimals(number, scale, b, type);
        break;
    // Decimals have no remainder here: isDone stays false and the check below returns failed.
    case SqlArithmetic::remainder:
        break;
    }
    if (!isDone || !sqlDecFit(number, scale, type.length, type.scale, rounds)) return SqlResult::failed;
    result.setDecimal(number, type.scale);
    return SqlResult::ok;
}

static SqlResult calculateReals(SqlArithmetic operation, double left, double right, SqlValue& result)
{
    double number = 0;
    const auto remainder = [](double one, double other) { return std::fmod(one, other); };
    const SqlResult rc = calculate(operation, left, right, remainder, number);
    if (rc != SqlResult::ok) return rc;
    // Double arithmetic reports no overflow by itself, so the finished number is tested before it
    // is stored.
    if (!sqlIsReal(number)) return SqlResult::failed;
    result.setReal(number);
    return SqlResult::ok;
}

// ---- Dates and intervals -------------------------------------------------------------------------------------------

static SqlResult putIfDate(SqlValue& result, SqlContent content, SqlDecimal number, SqlDecimal first, SqlDecimal end)
{
    if (number < first || number >= end) return SqlResult::failed;
    result.setNumber(content, number);
    return SqlResult::ok;
}

static SqlResult addMonths(const SqlValue& moment, SqlDecimal months, SqlValue& result)
{
    // This is 10,000 years in months. Testing against it first keeps the cast to int below from
    // losing digits.
    constexpr int allMonths = 120'000;
    SqlDate date = moment.date();
    if (months < -allMonths || months > allMonths || !sqlAddMonths(date, static_cast<int>(months)))
        return SqlResult::failed;
    // moveMoment has already refused times, so whatever is not a date is a timestamp, which keeps
    // its time of day.
    if (moment.content() == SqlContent::date)
        result.setDate(date);
    else
        result.setTimestamp(SqlMoment{date, moment.time()});
    return SqlResult::ok;
}

// Adds or subtracts an interval: for a date only its whole days, for a time its whole seconds.
static SqlResult moveMoment(const SqlValue& moment, const SqlValue& interval, bool isBack, SqlValue& result)
{
    // Subtraction becomes a negative amount, so everything below only adds.
    const SqlDecimal amount = isBack ? -interval.number() : interval.number(), from = moment.number();
    const SqlContent content = moment.content();
    // Months differ in length and go through the calendar. A time of day has no month to move.
    if (interval.content() == SqlContent::months)
        return content == SqlContent::time ? SqlResult::failed : addMonths(moment, amount, result);
    if (interval.content() != SqlContent::interval) return SqlResult::failed;
    // 36 hours move a date by one day, as the division drops the half day. Valid day numbers start
    // at 1.
    if (content == SqlContent::date)
        return putIfDate(result, content, from + amount / sqlDayMicroseconds, 1, sqlLastDay + 1);
    // Timestamps count microseconds from 0, dates count days from 1, so both ranges span
    // sqlLastDay days.
    if (content == SqlContent::timestamp)
        return putIfDate(result, content, from + amount, 0, sqlLastDay * SqlDecimal(sqlDayMicroseconds));
    // 90.5 seconds are 90,500,000 microseconds; taking off the remainder of 500,000 leaves 90
    // seconds.
    const SqlDecimal wholeSeconds = amount - amount % 1'000'000;
    const SqlDecimal time = (from + wholeSeconds) % sqlDayMicroseconds;
    // Times wrap at midnight. 23:30 plus one hour leaves 00:30 after the remainder; 00:30 minus
    // one hour gives -30 minutes, and adding a day makes it 23:30.
    result.setNumber(content, time < 0 ? time + sqlDayMicroseconds : time);
    return SqlResult::ok;
}

static SqlResult calculateInterval(SqlArithmetic operation, const SqlValue& a, const SqlValue& b, SqlValue& result,
                                   const SqlType& type, bool rounds)
{
    SqlDecimal amount = a.number();
    const bool isSum = operation == SqlArithmetic::add || operation == SqlArithmetic::subtract;
    // Sums need two intervals of the same kind, so months never mix with days. Factors and
    // divisors must be exact with scale 0; 1.5 is refused.
    if (b.content() != (isSum ? a.content() : SqlContent::exact) || b.scale() != 0) return SqlResult::failed;
    if (isSum)
        amount += operation == SqlArithmetic::add ? b.number() : -b.number();
    else if (operation == SqlArithmetic::multiply) {
        if (!sqlDecMultiply(amount, b.number())) return SqlResult::failed;
    } else if (b.number() == 0)
        return SqlResult::divisionByZero;
    else
        amount /= b.number();
    // Only sums follow the rounding setting; products and quotients always pass false.
    if (!sqlFitInterval(amount, type, rounds && isSum)) return SqlResult::failed;
    result.setNumber(a.content(), amount);
    return SqlResult::ok;
}

// The left operand picks the path, so a date must stand left of its interval: interval + date ends
// in calculateInterval, which refuses it.
SqlResult sqlCalculate(SqlArithmetic operation, const SqlValue& a, const SqlValue& b, SqlValue& result,
                       const SqlType& type, const SqlSettings& settings)
{
    switch (a.content()) {
    case SqlContent::exact:
    case SqlContent::real:
        // For numbers the result type decides, not the operands: two exact values with a real
        // result are calculated as doubles.
        if (type.isReal()) return calculateReals(operation, sqlToReal(a), sqlToReal(b), result);
        if (type.code == SqlTypeCode::smallint || type.code == SqlTypeCode::integer)
            return calculateIntegers(operation, a, b, result, type);
        return calculateDecimals(operation, a, b, result, type, settings.rounds);
    case SqlContent::date:
    case SqlContent::time:
    case SqlContent::timestamp:
        if (operation != SqlArithmetic::add && operation != SqlArithmetic::subtract) return SqlResult::failed;
        return moveMoment(a, b, operation == SqlArithmetic::subtract, result);
    case SqlContent::months:
    case SqlContent::interval:
        return calculateInterval(operation, a, b, result, type, settings.rounds);
    default:
        return SqlResult::failed;
    }
}

SqlResult sqlDifference(const SqlValue& a, const SqlValue& b, SqlValue& result, const SqlType& type,
                        const SqlSettings& settings)
{
    // The result type chooses the unit: whole months, or microseconds for other intervals.
    const bool countsMonths = type.family() == SqlFamily::months;
    if (a.content() != b.content() || (countsMonths && a.content() == SqlContent::time)) return SqlResult::failed;
    SqlDecimal amount = a.number() - b.number();
    if (countsMonths) {
        const SqlDate left = a.date(), right = b.date();
        // Days are ignored: 2024-02-01 minus 2023-12-31 gives 12 + 2 - 12 = 2 months.
        amount = (left.year - right.year) * 12 + left.month - right.month;
    } else if (a.content() == SqlContent::date)
        amount *= sqlDayMicroseconds;
    if (!sqlFitInterval(amount, type, settings.rounds)) return SqlResult::failed;
    result.setNumber(countsMonths ? SqlContent::months : SqlContent::interval, amount);
    return SqlResult::ok;
}

// ---- Signs and fields ----------------------------------------------------------------------------------------------

SqlResult sqlNegate(SqlValue& value, const SqlType& type)
{
    if (value.content() == SqlContent::real) {
        value.setReal(-value.real());
        return SqlResult::ok;
    }
    const bool isInteger = type.code == SqlTypeCode::smallint || type.code == SqlTypeCode::integer;
    // The range is not symmetric: negating smallint -32768 would give 32768. The test runs before
    // the change, so a failure leaves the value as it was.
    if (isInteger && !isInRange(-value.number(), type)) return SqlResult::failed;
    // Passing on content and scale lets decimals and intervals share this line.
    value.setNumber(value.content(), -value.number(), value.scale());
    return SqlResult::ok;
}

int sqlSign(const SqlValue& number)
{
    if (number.content() == SqlContent::real) return (number.real() > 0) - (number.real() < 0);
    return sqlSignOf(number.number());
}

static int fieldOfTime(const SqlTime& time, SqlField field)
{
    return field == SqlField::hour ? time.hour : field == SqlField::minute ? time.minute : time.second;
}

static int fieldOfDate(const SqlDate& date, SqlField field)
{
    return field == SqlField::year ? date.year : field == SqlField::month ? date.month : date.day;
}

void sqlExtract(const SqlValue& value, const SqlType& type, SqlField field, SqlValue& result)
{
    // Only seconds carry a fraction, with as many places as the type has.
    const int scale = field == SqlField::second ? type.fractionDigits() : 0;
    // Zero is also the answer for a field the type lacks, such as the year of a time.
    SqlDecimal number = 0;
    if (type.isInterval())
        number = sqlIntervalField(value.number(), type, field);
    else if (field > type.leadingField() || field < type.trailingField())
        number = 0;
    else if (field >= SqlField::day)
        number = fieldOfDate(value.date(), field);
    else {
        const SqlTime time = value.time();
        number = fieldOfTime(time, field);
        // 7.25 seconds of a timestamp become 7,250,000, stored with scale 6.
        if (scale > 0) number = number * 1'000'000 + time.microsecond;
    }
    result.setDecimal(number, scale);
}
