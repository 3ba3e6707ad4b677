// Conversions between types.
#include <cmath>

#include "sql/sqlinterval.h"

namespace
{
// A single conversion between types other than texts, for a source that is not null; sqlConvert
// deals with the other cases first. It holds only references, so it must not outlive them. Each of
// the methods named to... sets the target as its last step, which leaves the target unchanged on
// failure.
struct Conversion {
    const SqlValue& source;
    const SqlType& from;
    SqlValue& target;
    const SqlType& to;
    const SqlSettings& settings;

    bool asDecimal(SqlDecimal& number, int& scale) const;
    bool asInteger(std::int64_t& number) const;
    bool toNumber() const;
    bool toDate() const;
    bool toTime() const;
    bool toTimestamp() const;
    bool toInterval() const;
    bool toEnumerated() const;
    bool run() const;
};
} // namespace

// Gives the source as digits and a scale. A date counts as its day number and an enumerated value
// as its ordinal; times and timestamps are no numbers. Both outputs are overwritten even when the
// result is false.
bool Conversion::asDecimal(SqlDecimal& number, int& scale) const
{
    number = source.number();
    scale = source.scale();
    switch (source.content()) {
    case SqlContent::exact:
    case SqlContent::enumerated:
    case SqlContent::date:
        return true;
    case SqlContent::real:
        return sqlDecFromDouble(source.real(), number, scale);
    case SqlContent::months:
    case SqlContent::interval: // only an interval of one field is a number
        number = sqlIntervalField(number, from, from.leadingField());
        scale = from.scale;
        return from.leadingField() == from.trailingField();
    default:
        return false;
    }
}

bool Conversion::asInteger(std::int64_t& number) const
{
    constexpr std::int64_t limit = std::int64_t(1) << 31;
    SqlDecimal decimal;
    int scale;
    if (source.content() == SqlContent::real) {
        // Written as a negated comparison so that NaN fails too. The test has to precede the cast,
        // which is undefined for a double outside the range of the integer.
        if (!(std::fabs(source.real()) <= static_cast<double>(limit))) return false;
        // Drops the fraction whatever the settings say: a FLOAT 2.9 gives 2, while a DECIMAL 2.9
        // gives 3 if the settings round.
        decimal = static_cast<std::int64_t>(source.real());
    } else if (!asDecimal(decimal, scale) || !sqlDecFit(decimal, scale, sqlMaxPrecision, 0, settings.rounds))
        return false;
    // The limit itself passed the test for FLOAT above, but only its negative is a valid INTEGER.
    if (decimal < -limit || decimal >= limit) return false;
    number = static_cast<std::int64_t>(decimal);
    return true;
}

bool Conversion::toNumber() const
{
    SqlDecimal number;
    std::int64_t integer;
    int scale;
    if (to.code == SqlTypeCode::smallint || to.code == SqlTypeCode::integer) {
        if (!asInteger(integer)) return false;
        // The cast changes a number that does not fit: 40000 would become -25536.
        if (to.code == SqlTypeCode::smallint && integer != static_cast<std::int16_t>(integer)) return false;
        target.setInteger(integer);
    } else if (to.isReal() && source.content() == SqlContent::real)
        target.setReal(source.real());
    else if (!asDecimal(number, scale))
        return false;
    else if (to.isReal())
        target.setReal(sqlDecToDouble(number, scale));
    else if (!sqlDecFit(number, scale, to.length, to.scale, settings.rounds))
        return false;
    else
        target.setDecimal(number, to.scale);
    return true;
}

// A number is taken as a day number, from 1 to the last supported day. The family is checked
// because asInteger would also accept intervals and enumerated values.
bool Conversion::toDate() const
{
    std::int64_t day;
    if (source.content() == SqlContent::timestamp)
        target.setDate(source.date());
    else if (from.family() == SqlFamily::number && asInteger(day) && day >= 1 && day <= sqlLastDay)
        target.setNumber(SqlContent::date, day);
    else
        return false;
    return true;
}

bool Conversion::toTime() const
{
    if (source.content() != SqlContent::timestamp) return false;
    target.setTime(source.time());
    return true;
}

// A date becomes its midnight. A time gets the day on which the cursor was opened.
bool Conversion::toTimestamp() const
{
    if (source.content() == SqlContent::date)
        target.setTimestamp(SqlMoment{source.date(), {}});
    else if (source.content() == SqlContent::time)
        target.setTimestamp(SqlMoment{settings.now.date, source.time()});
    else
        return false;
    return true;
}

bool Conversion::toInterval() const
{
    const SqlContent content = to.family() == SqlFamily::months ? SqlContent::months : SqlContent::interval;
    SqlDecimal amount = source.number();
    if (from.family() == SqlFamily::number) {
        int scale;
        // A number can only stand for an interval of one field. It is brought to the target's
        // scale and then multiplied by the rest of the unit: 1.5 as seconds with one fraction
        // digit is 15 times 100000, or 1500000 microseconds.
        if (to.leadingField() != to.trailingField() || !asDecimal(amount, scale) ||
            !sqlDecFit(amount, scale, sqlMaxPrecision, to.scale, settings.rounds) ||
            !sqlDecMultiply(amount, sqlIntervalUnit(to.leadingField()) / sqlPowerOf10(to.scale)))
            return false;
    } else if (source.content() != content)
        return false;
    // Intervals converted from other interval types arrive here too, so their amounts must also
    // fit the target.
    if (!sqlFitInterval(amount, to, settings.rounds)) return false;
    target.setNumber(content, amount);
    return true;
}

bool Conversion::toEnumerated() const
{
    std::int64_t ordinal;
    // A date is excluded because asInteger would take its day number for an ordinal. A negative
    // length stands for no single type, so there would be no list of values to check against.
    if (from.family() == SqlFamily::date || to.length < 0 || !settings.enums || !asInteger(ordinal)) return false;
    if (ordinal < 0 || ordinal >= settings.enums->valueCount(to.length)) return false;
    target.setEnum(static_cast<int>(ordinal));
    return true;
}

bool Conversion::run() const
{
    switch (to.family()) {
    case SqlFamily::number:
        return toNumber();
    case SqlFamily::date:
        return toDate();
    case SqlFamily::time:
        return toTime();
    case SqlFamily::timestamp:
        return toTimestamp();
    case SqlFamily::months:
    case SqlFamily::interval:
        return toInterval();
    case SqlFamily::enumerated:
        return toEnumerated();
    default:
        return false;
    }
}

SqlResult sqlConvert(const SqlValue& source, const SqlType& from, SqlValue& target, const SqlType& to,
                     const SqlSettings& settings)
{
    if (source.isNull() || from == to) {
        target = source;
        return SqlResult::ok;
    }
    // Parsing and converting read the source while they set the target. The copy is another
    // object, so this recursion happens only once.
    if (&source == &target) {
        const SqlValue copy = source;
        return sqlConvert(copy, from, target, to, settings);
    }
    if (source.content() == SqlContent::text) return sqlParse(source.text(), target, to, settings);
    // The value is printed first and then parsed as a text, so the target's length is applied in
    // sqlParse, which can also report a cut.
    if (to.isText()) return sqlParse(sqlText(source, from, settings), target, to, settings);
    return Conversion{source, from, target, to, settings}.run() ? SqlResult::ok : SqlResult::failed;
}

// ---- Columns -------------------------------------------------------------------------------------------------------

// Converts a number to its column's scale. All digits before the point stay.
static void fitNumber(SqlValue& value, const SqlType& type, const SqlSettings& settings)
{
    if (type.isReal()) return value.setReal(sqlToReal(value));
    SqlDecimal number = value.number();
    int scale = value.scale();
    // There is no result to report a failure, so a number that cannot be represented becomes null.
    if (value.content() == SqlContent::real && !sqlDecFromDouble(value.real(), number, scale)) return value.setNull();
    // Uses the general maximum instead of the column's length: 1234.5 stays 1234.50 in a
    // DECIMAL(5,2) column, where toNumber would fail.
    if (!sqlDecFit(number, scale, sqlMaxDigits, type.scale, settings.rounds)) return value.setNull();
    value.setDecimal(number, type.scale);
}

void sqlFitSlowly(SqlValue& value, const SqlType& type, const SqlSettings& settings)
{
    if (value.content() == SqlContent::exact || value.content() == SqlContent::real)
        return fitNumber(value, type, settings);
    if (!type.isText() || value.content() != SqlContent::text) return;
    // sqlParse sets the value from which the text comes, so it needs a copy to read.
    const std::string given(value.text());
    (void)sqlParse(given, value, type, settings);
}
