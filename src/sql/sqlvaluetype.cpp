// The types of values.
#include <algorithm>
#include <iterator>

#include "sql/sqlvalue.h"

namespace
{
struct TypeRow {
    const char* name;
    SqlFamily family;
    // Types without date or time fields carry `second` in both as a filler.
    SqlField leading, trailing;
};
using enum SqlField;
// The index of a row is its SqlTypeCode, so rows and enumerators must keep the same order. Numbers
// stand from narrow to wide, which commonNumber relies on, and the last row also serves codes
// outside the table.
constexpr TypeRow rows[] = {
    {"BOOLEAN", SqlFamily::boolean, second, second},
    {"SMALLINT", SqlFamily::number, second, second},
    {"INTEGER", SqlFamily::number, second, second},
    {"DECIMAL", SqlFamily::number, second, second},
    {"NUMERIC", SqlFamily::number, second, second},
    {"REAL", SqlFamily::number, second, second},
    {"FLOAT", SqlFamily::number, second, second},
    {"DOUBLE", SqlFamily::number, second, second},
    {"CHAR", SqlFamily::text, second, second},
    {"VARCHAR", SqlFamily::text, second, second},
    {"DATE", SqlFamily::date, year, day},
    {"TIME", SqlFamily::time, hour, second},
    {"TIMESTAMP", SqlFamily::timestamp, year, second},
    {"INTERVAL YEAR", SqlFamily::months, year, year},
    {"INTERVAL YEAR TO MONTH", SqlFamily::months, year, month},
    {"INTERVAL MONTH", SqlFamily::months, month, month},
    {"INTERVAL DAY", SqlFamily::interval, day, day},
    {"INTERVAL DAY TO HOUR", SqlFamily::interval, day, hour},
    {"INTERVAL DAY TO MINUTE", SqlFamily::interval, day, minute},
    {"INTERVAL DAY TO SECOND", SqlFamily::interval, day, second},
    {"INTERVAL HOUR", SqlFamily::interval, hour, hour},
    {"INTERVAL HOUR TO MINUTE", SqlFamily::interval, hour, minute},
    {"INTERVAL HOUR TO SECOND", SqlFamily::interval, hour, second},
    {"INTERVAL MINUTE", SqlFamily::interval, minute, minute},
    {"INTERVAL MINUTE TO SECOND", SqlFamily::interval, minute, second},
    {"INTERVAL SECOND", SqlFamily::interval, second, second},
    {"ENUMERATED", SqlFamily::enumerated, second, second},
    {"UNKNOWN", SqlFamily::none, second, second},
};
// Indexed by SqlField, from the smallest unit to the largest; that is why a leading field is never
// less than its trailing one.
constexpr const char* fieldNames[] = {"SECOND", "MINUTE", "HOUR", "DAY", "MONTH", "YEAR"};
constexpr int longestChar = 250, longestVarchar = 2000;
} // namespace

static const TypeRow& rowOf(SqlTypeCode code)
{
    // A negative code turns into a huge unsigned number, so min sends it to the last row as well.
    return rows[std::min<std::size_t>(static_cast<std::size_t>(code), std::size(rows) - 1)];
}

SqlFamily SqlType::family() const { return rowOf(code).family; }
SqlField SqlType::leadingField() const { return rowOf(code).leading; }
SqlField SqlType::trailingField() const { return rowOf(code).trailing; }
// Timestamps always have microseconds. The scale of a decimal is not counted here, only that of
// intervals.
int SqlType::fractionDigits() const { return code == SqlTypeCode::timestamp ? 6 : isInterval() ? scale : 0; }
const char* sqlTypeCodeText(SqlTypeCode code) { return rowOf(code).name; }
const char* sqlFieldText(SqlField field) { return fieldNames[static_cast<int>(field)]; }

int SqlType::precision() const
{
    // Five digits hold 32767 and ten hold 2147483647. Integers do not use `length`; reals and
    // types that are not numbers give 0.
    if (code == SqlTypeCode::smallint) return 5;
    if (code == SqlTypeCode::integer) return 10;
    return isExact() ? length : 0;
}

// Out-of-range sizes are moved to the nearest allowed value instead of being refused, so callers
// that want an error must check beforehand.
SqlType SqlType::make(SqlTypeCode code, int length, int scale)
{
    const auto type = [code](int allowedLength, int allowedScale) {
        return SqlType{code, static_cast<std::uint8_t>(allowedScale), static_cast<std::int16_t>(allowedLength)};
    };
    const SqlType plain{code};
    if (code == SqlTypeCode::decimal || code == SqlTypeCode::numeric) {
        const int precision = std::clamp(length, 1, sqlMaxPrecision);
        // The scale is limited by the precision already corrected: DECIMAL(5,9) becomes
        // DECIMAL(5,5).
        return type(precision, std::clamp(scale, 0, precision));
    }
    if (plain.isText())
        return type(std::clamp(length, 0, code == SqlTypeCode::character ? longestChar : longestVarchar), 0);
    // The leading field gets 2 to 15 digits. A fraction survives only if the interval ends in
    // seconds.
    if (plain.isInterval())
        return type(std::clamp(length, 2, 15), plain.trailingField() == second ? std::clamp(scale, 0, 6) : 0);
    // `length` is the number of the enumerated type here, and a negative one means not yet
    // resolved, so it must not be clamped.
    if (code == SqlTypeCode::enumerated) return type(length, 0);
    return plain;
}

SqlType sqlIntervalType(SqlField leading, SqlField trailing, int leadingDigits, int fractionDigits)
{
    // The search starts at the first interval, because TIME has the same fields as HOUR TO SECOND
    // and would be found first. ENUMERATED repeats the fields of SECOND but stands after it.
    const auto* row =
        std::find_if(std::begin(rows) + static_cast<int>(SqlTypeCode::year), std::end(rows), [&](const TypeRow& type) {
            // A trailing field larger than the leading one is reduced to it, so DAY with YEAR
            // finds INTERVAL DAY.
            return type.leading == leading && type.trailing == std::min(leading, trailing);
        });
    // Pairs that cross from months to days, such as YEAR with DAY, have no row and give a default
    // type.
    if (row == std::end(rows)) return {};
    return SqlType::make(static_cast<SqlTypeCode>(row - rows), leadingDigits, fractionDigits);
}

// ---- Common types --------------------------------------------------------------------------------------------------

static SqlType commonNumber(const SqlType& a, const SqlType& b)
{
    // A later code means a wider type, following the order of the rows.
    const SqlType& wider = a.code < b.code ? b : a;
    if (!wider.isExact() || wider.code <= SqlTypeCode::integer) return wider;
    // Digits before and after the point are widened separately. DECIMAL(5,2) with INTEGER needs
    // max(3, 10) = 10 whole digits and 2 decimals, so DECIMAL(12,2). `make` caps the precision,
    // which can cost whole digits.
    const int scale = std::max(a.scale, b.scale), whole = std::max(a.precision() - a.scale, b.precision() - b.scale);
    return SqlType::make(wider.code, whole + scale, scale);
}

bool sqlCommonType(const SqlType& a, const SqlType& b, SqlType& common)
{
    // Month intervals and day intervals are different families, so they have no common type. On
    // false `common` stays unchanged.
    if (a.family() != b.family() || a.code == SqlTypeCode::none) return false;
    // Texts take the later code and the longer length, so CHAR(5) with VARCHAR(3) gives
    // VARCHAR(5). Intervals span the fields of both: DAY TO HOUR with MINUTE TO SECOND gives DAY
    // TO SECOND.
    if (a.isNumber())
        common = commonNumber(a, b);
    else if (a.isText())
        common = {std::max(a.code, b.code), 0, std::max(a.length, b.length)};
    else if (a.isInterval())
        common = sqlIntervalType(std::max(a.leadingField(), b.leadingField()),
                                 std::min(a.trailingField(), b.trailingField()), std::max(a.length, b.length),
                                 std::max(a.scale, b.scale));
    else if (a != b)
        return false;
    else
        common = a;
    return true;
}

// ---- Names and widths ----------------------------------------------------------------------------------------------

static std::string inBrackets(int number) { return '(' + std::to_string(number) + ')'; }
static std::string inBrackets(int number, int second)
{
    return '(' + std::to_string(number) + ',' + std::to_string(second) + ')';
}

static std::string intervalText(const SqlType& type)
{
    const SqlField first = type.leadingField(), last = type.trailingField();
    const std::string begin = std::string("INTERVAL ") + sqlFieldText(first);
    // Seconds alone put both sizes in one pair of brackets, as in SECOND(2,6); `second` is the
    // field here, not a variable. This must precede the next test, which would also match and lose
    // the fraction.
    if (first == second) return begin + inBrackets(type.length, type.scale);
    if (first == last) return begin + inBrackets(type.length);
    if (last != second) return begin + inBrackets(type.length) + " to " + sqlFieldText(last);
    return begin + inBrackets(type.length) + " TO SECOND" + inBrackets(type.scale);
}

std::string sqlTypeText(const SqlType& type, const SqlEnumTexts* enums)
{
    const std::string name = sqlTypeCodeText(type.code);
    if (type.isText()) return name + inBrackets(type.length);
    if (type.isInterval()) return intervalText(type);
    if (type.code == SqlTypeCode::decimal || type.code == SqlTypeCode::numeric)
        return name + inBrackets(type.length, type.scale);
    if (type.code != SqlTypeCode::enumerated) return name;
    return name + '(' + (enums && type.length >= 0 ? std::string(enums->typeText(type.length)) : "Unresolved") + ')';
}

// Counts the fields after the leading one: DAY TO SECOND has 3.
static int furtherFields(const SqlType& type)
{
    return static_cast<int>(type.leadingField()) - static_cast<int>(type.trailingField());
}

int sqlDisplayWidth(const SqlType& type, SqlDateFormat dateFormat)
{
    const int halfDay = dateFormat == SqlDateFormat::usa ? 3 : 0; // " PM"
    switch (type.family()) {
    case SqlFamily::boolean:
        return 5;
    case SqlFamily::number:
        // Matches the form appendReal writes: 17 characters up to the last decimal and 5 for the
        // exponent.
        if (type.isReal()) return 22;
        // One place for the sign, and for decimals another for the point: INTEGER takes 11,
        // DECIMAL(5,2) takes 7.
        return type.precision() + (type.code <= SqlTypeCode::integer ? 1 : 2);
    case SqlFamily::text:
        return type.length;
    case SqlFamily::date:
        return 10;
    case SqlFamily::time:
        return 8 + halfDay;
    case SqlFamily::timestamp:
        // Date 10, space 1, time 8, point 1 and microseconds 6 make 26.
        return 26 + halfDay;
    case SqlFamily::months:
    case SqlFamily::interval:
        // Each further field takes a separator and two digits. DAY(2) TO SECOND(6) needs 9 + 2,
        // one for the sign, and 7 for point and fraction, so 19.
        return 3 * furtherFields(type) + type.length + 1 + (type.scale > 0 ? type.scale + 1 : 0);
    case SqlFamily::enumerated:
        return 18;
    case SqlFamily::none:
        break;
    }
    return 0;
}

int sqlStoredLength(const SqlType& type)
{
    switch (type.family()) {
    case SqlFamily::boolean:
        return 1;
    case SqlFamily::number:
        if (type.isReal()) return 8;
        // Packed decimals hold two digits per byte and a half byte for the sign: 5 digits take 3
        // bytes, 6 take 4.
        return type.code == SqlTypeCode::smallint ? 2 : type.code == SqlTypeCode::integer ? 4 : (type.length + 2) / 2;
    case SqlFamily::text:
        return type.length;
    case SqlFamily::date:
        return 4;
    case SqlFamily::time:
        return 3;
    case SqlFamily::timestamp:
        return 10;
    case SqlFamily::months:
    case SqlFamily::interval:
        // The same packing over all fields: DAY(2) TO SECOND(6) has 2 + 6 + 6 = 14 digits, and 16
        // / 2 gives 8 bytes. sqlStoredForm calculates its digits back from this, so both must
        // change together.
        return (type.length + 2 * furtherFields(type) + type.scale + 2) / 2;
    case SqlFamily::enumerated:
        return 4;
    case SqlFamily::none:
        break;
    }
    return 0;
}
