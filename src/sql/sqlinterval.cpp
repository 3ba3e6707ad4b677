// Intervals as fields and as texts.
#include "sql/sqlinterval.h"

#include <algorithm>

// Converts intervals between texts, fields and one signed amount of microseconds or months.
// Parsing and printing both walk from the type's leading field down to its trailing one with
// finer(), adding or splitting off each field by its unit. Parsing ends in sqlFitInterval(), which
// cuts the amount to what the type can hold. The tables are indexed by SqlField, which ascends
// from seconds to years.
static constexpr std::string_view separators = ":: --"; // the character before each field but the first, by SqlField

static SqlField finer(SqlField field) { return static_cast<SqlField>(static_cast<int>(field) - 1); }

SqlDecimal sqlIntervalUnit(SqlField field)
{
    static constexpr std::int64_t units[] = {1'000'000, 60'000'000, 3'600'000'000, sqlDayMicroseconds, 1, 12};
    return units[static_cast<int>(field)];
}

// The smallest amount that the type can represent.
static SqlDecimal grain(const SqlType& type)
{
    const SqlField last = type.trailingField();
    // At scale 2 the grain of seconds is 10^4 = 10,000 microseconds.
    return last == SqlField::second ? sqlPowerOf10(6 - type.scale) : sqlIntervalUnit(last);
}

bool sqlFitInterval(SqlDecimal& amount, const SqlType& type, bool rounds)
{
    const SqlDecimal unit = grain(type), lost = amount % unit;
    SqlDecimal fitted = amount - lost;
    // Half a unit or more is rounded away from zero: at scale 1, 4,560,000 loses 60,000 of the
    // unit 100,000 and becomes 4,600,000. Types that end in a coarser field are cut even if
    // `rounds` is set.
    if (rounds && type.trailingField() == SqlField::second && (lost < 0 ? -lost : lost) * 2 >= unit)
        fitted += unit * sqlSignOf(lost);
    // This check follows the rounding, which can add a digit: 99.96 seconds at scale 1 become
    // 100.0. On failure the amount stays unchanged.
    if (sqlDigitCount(fitted / sqlIntervalUnit(type.leadingField())) > type.length) return false;
    amount = fitted;
    return true;
}

SqlDecimal sqlIntervalField(SqlDecimal amount, const SqlType& type, SqlField field)
{
    const SqlField first = type.leadingField();
    if (field > first || field < type.trailingField()) return 0;
    // The first field is not reduced, since it holds everything above it: 30 hours stay 30 if the
    // type has no days.
    if (field != first) amount %= sqlIntervalUnit(static_cast<SqlField>(static_cast<int>(field) + 1));
    return amount / (field == SqlField::second ? grain(type) : sqlIntervalUnit(field));
}

// ---- Texts ---------------------------------------------------------------------------------------------------------

static bool takeNumber(std::string_view& text, std::size_t mostDigits, std::int64_t& number)
{
    const std::size_t digits = std::min(text.find_first_not_of("0123456789"), text.size());
    if (digits == 0) return false;
    std::string_view significant = text.substr(0, digits);
    // Leading zeros do not count for the first field, but later fields allow two digits at most,
    // so "003" fails there.
    if (mostDigits > 2) significant.remove_prefix(std::min(significant.find_first_not_of('0'), digits));
    if (significant.size() > mostDigits) return false;
    number = 0;
    for (char digit : significant) number = number * 10 + (digit - '0');
    text.remove_prefix(digits);
    return true;
}

static bool takeField(std::string_view& text, SqlField field, SqlDecimal& amount)
{
    static constexpr int limits[] = {59, 59, 23, 0, 11};
    const int index = static_cast<int>(field);
    std::int64_t number;
    if (!text.starts_with(separators[index])) return false;
    text.remove_prefix(1);
    if (!takeNumber(text, 2, number) || number > limits[index]) return false;
    amount += number * sqlIntervalUnit(field);
    return true;
}

static bool takeFraction(std::string_view& text, SqlDecimal& amount)
{
    if (!text.starts_with('.')) return true;
    text.remove_prefix(1);
    // From the seventh digit on, the unit is 0: further digits are checked but add nothing.
    for (int unit = 100'000; !text.empty(); unit /= 10, text.remove_prefix(1)) {
        if (text[0] < '0' || text[0] > '9') return false;
        amount += (text[0] - '0') * unit;
    }
    return true;
}

bool sqlParseInterval(std::string_view text, const SqlType& type, bool rounds, SqlDecimal& amount)
{
    const bool isNegative = text.starts_with('-');
    if (isNegative || text.starts_with('+')) text.remove_prefix(1);
    const SqlField first = type.leadingField(), last = type.trailingField();
    std::int64_t number;
    if (!takeNumber(text, 15, number)) return false;
    SqlDecimal parsed = number * sqlIntervalUnit(first);
    for (SqlField field = first; field != last;) {
        field = finer(field);
        if (!takeField(text, field, parsed)) return false;
    }
    if (last == SqlField::second && !takeFraction(text, parsed)) return false;
    if (!text.empty()) return false;
    // The sign applies to the whole interval, so it is set after all fields are added up: "-02:03"
    // in hours and minutes is -123 minutes.
    if (isNegative) parsed = -parsed;
    if (!sqlFitInterval(parsed, type, rounds)) return false;
    amount = parsed;
    return true;
}

void sqlAppendInterval(std::string& out, SqlDecimal amount, const SqlType& type)
{
    const SqlField first = type.leadingField(), last = type.trailingField();
    if (amount < 0) out += '-';
    if (amount < 0) amount = -amount;
    sqlAppendInteger(out, amount / sqlIntervalUnit(first));
    for (SqlField field = first; field != last;) {
        amount %= sqlIntervalUnit(field);
        field = finer(field);
        const int number = static_cast<int>(amount / sqlIntervalUnit(field));
        out += separators[static_cast<int>(field)];
        out += static_cast<char>('0' + number / 10);
        out += static_cast<char>('0' + number % 10);
    }
    if (type.scale == 0) return;
    // The added million keeps leading zeros: 50,000 gives "1050000", and scale 2 takes "05" from
    // it.
    std::string fraction = std::to_string(1'000'000 + static_cast<int>(amount % 1'000'000));
    out += '.';
    out.append(fraction, 1, type.scale);
}
