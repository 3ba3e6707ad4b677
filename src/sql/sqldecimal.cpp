// Exact numbers of up to 36 digits. Their type holds a little more, so that results can be checked afterwards.
#include "sql/sqldecimal.h"

#include <algorithm>
#include <array>
#include <cfloat>
#include <charconv>
#include <cmath>

#include "platform/locale.h"

// Calculates with decimal numbers held as 128-bit integers and converts them to and from text,
// doubles and packed bytes. The table of powers of ten, 10^0 to 10^37, supplies the limits, digit
// counts and scale factors. Functions that change a number work on a copy and store it after the
// last check, so a false result leaves the caller's value as it was. Text goes through scanNumber,
// which splits it into digits, fraction length and exponent; sqlParseDecimal turns these into a
// number with a scale, sqlParseReal into a double.
static constexpr std::array<SqlDecimal, sqlMaxDigits + 2> powers = [] {
    std::array<SqlDecimal, sqlMaxDigits + 2> all{1};
    for (std::size_t i = 1; i < all.size(); i++) all[i] = all[i - 1] * 10;
    return all;
}();
static constexpr SqlDecimal largest = powers[sqlMaxDigits] - 1;

static SqlDecimal magnitude(SqlDecimal number) { return number < 0 ? -number : number; }
static bool isAllowed(SqlDecimal number) { return number <= largest && number >= -largest; }

SqlDecimal sqlPowerOf10(int exponent) { return powers[exponent]; }

// The index of the first power above the magnitude is the digit count: for 999 that is 10^3 at
// index 3, for 1000 it is 10^4 at index 4. Zero lies below 10^0 and gives 0.
int sqlDigitCount(SqlDecimal number)
{
    return static_cast<int>(std::upper_bound(powers.begin(), powers.end(), magnitude(number)) - powers.begin());
}

// ---- Calculating ---------------------------------------------------------------------------------------------------

bool sqlDecAdd(SqlDecimal& number, SqlDecimal other)
{
    // Two numbers within the limit add up to less than 2 * 10^36, which the type still holds, so
    // the check can follow the addition.
    const SqlDecimal sum = number + other;
    if (!isAllowed(sum)) return false;
    number = sum;
    return true;
}

bool sqlDecMultiply(SqlDecimal& number, SqlDecimal other)
{
    // If both magnitudes are below 2^63, the product is below 2^126 and cannot overflow the type.
    // It may still have more than 36 digits, so isAllowed is needed after the multiplication as
    // well. Testing a against 0 keeps the division from dividing by zero.
    const SqlDecimal a = magnitude(number), b = magnitude(other);
    // Small numbers cannot overflow, and dividing 128 bits is slow.
    if ((a | b) >> 63 != 0 && a != 0 && b > largest / a) return false;
    const SqlDecimal product = number * other;
    if (!isAllowed(product)) return false;
    number = product;
    return true;
}

// Divides as on paper: the whole part first, then the fraction from the rest. 10 / 4 with 2 digits
// gives quotient 2 and rest 2, then 2 * 100 / 4 = 50, and 2 * 100 + 50 = 250. The rest has the
// sign of the number, so -1 / 4 becomes -25 although its whole part is 0.
bool sqlDecDivide(SqlDecimal& number, SqlDecimal divisor, int digits)
{
    SqlDecimal quotient = number / divisor, rest = number % divisor;
    // A rest below 2^63 times 10^18 stays below 10^37, so the product fits into the type.
    if (digits <= 18 && (magnitude(rest) >> 63) == 0) { // the fraction fits into one division
        const SqlDecimal fraction = rest * powers[digits] / divisor;
        if (!sqlDecMultiply(quotient, powers[digits]) || !sqlDecAdd(quotient, fraction)) return false;
        number = quotient;
        return true;
    }
    // Takes one digit per round. Rest and quotient stay within 36 digits between rounds, so
    // multiplying them by 10 cannot overflow; this is why the quotient is checked in each round
    // and not just at the end.
    for (; digits > 0; digits--) {
        rest *= 10;
        quotient = quotient * 10 + rest / divisor;
        rest %= divisor;
        if (!isAllowed(quotient)) return false;
    }
    number = quotient;
    return true;
}

bool sqlDecFit(SqlDecimal& number, int scale, int precision, int targetScale, bool rounds)
{
    SqlDecimal fitted = number;
    if (targetScale > scale) {
        if (!sqlDecMultiply(fitted, powers[targetScale - scale])) return false;
    } else if (targetScale < scale) {
        // The cap keeps the index inside the table. With 10^37 as the unit, a number of 36 digits
        // becomes 0 and its lost part is less than half a unit, so it is not rounded up.
        const SqlDecimal unit = powers[std::min(scale - targetScale, sqlMaxDigits + 1)], lost = fitted % unit;
        fitted /= unit;
        // Rounds halves away from zero: 125 from scale 2 to 1 gives 12 with 5 lost, and 5 * 2 >=
        // 10 makes it 13; -125 becomes -13.
        if (rounds && magnitude(lost) * 2 >= unit) fitted += sqlSignOf(lost);
    }
    // Checked after rounding, which can add a digit: 9.99 for precision 2 and scale 1 becomes 99,
    // then 100, and does not fit.
    if (magnitude(fitted) >= powers[precision]) return false;
    number = fitted;
    return true;
}

// ---- Floating numbers ----------------------------------------------------------------------------------------------

bool sqlIsReal(double real) { return real == 0 || (std::fabs(real) >= DBL_MIN && std::fabs(real) <= DBL_MAX); }

// Returns number * 10^exponent, rounded only once.
static double scaledReal(SqlDecimal number, int exponent)
{
    // Integers up to 2^53 and powers of ten up to 10^22 are exact as doubles, so the one division
    // is the only rounding. Other numbers are written as text and read by from_chars, which rounds
    // once too.
    constexpr SqlDecimal longestExact = SqlDecimal(1) << 53;
    if (exponent <= 0 && exponent >= -22 && magnitude(number) <= longestExact)
        return static_cast<double>(static_cast<std::int64_t>(number)) / static_cast<double>(powers[-exponent]);
    std::string text;
    sqlAppendInteger(text, number);
    text += 'E' + std::to_string(exponent);
    double real = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), real);
    // Infinity stands for a failed conversion; sqlParseReal then refuses it through sqlIsReal.
    return error == std::errc() ? real : HUGE_VAL;
}

double sqlDecToDouble(SqlDecimal number, int scale) { return scaledReal(number, -scale); }

bool sqlDecFromDouble(double real, SqlDecimal& number, int& scale)
{
    char text[32];
    // One digit before the point and 15 after it make 16. Trailing zeros count towards the scale:
    // 0.5 is written as 5.000000000000000E-01 and gives scale 16. Infinity and NaN are written as
    // letters, which the parser refuses.
    const int length = std::snprintf(text, sizeof text, "%.15E", real);
    return sqlParseDecimal({text, static_cast<std::size_t>(length)}, number, scale);
}

// ---- Texts ---------------------------------------------------------------------------------------------------------

namespace
{
// The value is digits * 10^(exponent - fraction): 1.5E3 has digits 15, fraction 1 and exponent 3.
struct ScannedNumber {
    SqlDecimal digits = 0;
    int fraction = 0; // digits after the decimal point
    int exponent = 0;
};
} // namespace

static bool isDigit(char c) { return c >= '0' && c <= '9'; }

// Removes one decimal point from the front. The local one may be longer than one byte, so its
// whole length is removed.
static bool takePoint(std::string_view& text)
{
    const std::string_view local = systemLocale().decimalPoint;
    if (text.starts_with('.'))
        text.remove_prefix(1);
    else if (!local.empty() && text.starts_with(local))
        text.remove_prefix(local.size());
    else
        return false;
    return true;
}

static bool takeSign(std::string_view& text)
{
    const bool isNegative = text.starts_with('-');
    if (isNegative || text.starts_with('+')) text.remove_prefix(1);
    return isNegative;
}

// Before the decimal point, more than `mostDigits` digits are an error; after it, further digits are dropped.
static bool scanDigits(std::string_view& text, int mostDigits, ScannedNumber& number)
{
    bool hasDigit = false, isFraction = false;
    for (; !text.empty(); text.remove_prefix(1)) {
        // A second point is not taken but ends the digits; scanExponent then refuses the remaining
        // text.
        if (!isFraction && takePoint(text)) {
            isFraction = true;
            if (text.empty()) break;
        }
        if (!isDigit(text[0])) break;
        hasDigit = true;
        // True once mostDigits digits are stored. Leading zeros leave the value at 0 and so do not
        // count. A dropped digit must not raise the fraction either, or the value would shrink by
        // a factor of ten.
        if (number.digits >= powers[mostDigits - 1]) {
            if (!isFraction) return false;
            continue;
        }
        number.digits = number.digits * 10 + (text[0] - '0');
        number.fraction += isFraction;
    }
    return hasDigit;
}

static bool scanExponent(std::string_view text, int& exponent)
{
    if (text.empty()) return true;
    if (text[0] != 'E' && text[0] != 'e') return false;
    text.remove_prefix(1);
    const bool isNegative = takeSign(text);
    if (text.empty()) return false;
    // Leading zeros are removed before the length check, so E00012 is 12. If there are nothing but
    // zeros, the text becomes empty and the exponent stays 0. Four digits cannot overflow an int.
    text.remove_prefix(std::min(text.find_first_not_of('0'), text.size()));
    if (text.size() > 4 || !std::all_of(text.begin(), text.end(), isDigit)) return false;
    for (char digit : text) exponent = exponent * 10 + (digit - '0');
    if (isNegative) exponent = -exponent;
    return true;
}

static bool scanNumber(std::string_view text, int mostDigits, ScannedNumber& number)
{
    const bool isNegative = takeSign(text);
    if (!scanDigits(text, mostDigits, number) || !scanExponent(text, number.exponent)) return false;
    // The sign comes last because scanDigits compares the digits with a positive limit.
    if (isNegative) number.digits = -number.digits;
    return true;
}

bool sqlParseDecimal(std::string_view text, SqlDecimal& number, int& scale)
{
    ScannedNumber scanned;
    if (!scanNumber(text, sqlMaxDigits, scanned)) return false;
    // Zero gets scale 0 whatever its exponent, so 0E99 is accepted.
    int digitsBehindPoint = scanned.digits == 0 ? 0 : scanned.fraction - scanned.exponent;
    if (digitsBehindPoint < 0) {
        // 1.5E3 has -2 digits behind the point and becomes 15 * 100 = 1500. The range check must
        // come first, as it protects the table index.
        if (digitsBehindPoint < -sqlMaxDigits || !sqlDecMultiply(scanned.digits, powers[-digitsBehindPoint]))
            return false;
        digitsBehindPoint = 0;
    } else if (digitsBehindPoint > sqlMaxDigits) {
        // Digits beyond scale 36 are cut off, not rounded: 1E-40 becomes 0. Dividing by 10^36
        // already turns any scanned number into 0, so a higher power is not needed.
        scanned.digits /= powers[std::min(digitsBehindPoint - sqlMaxDigits, sqlMaxDigits)];
        digitsBehindPoint = sqlMaxDigits;
    }
    number = scanned.digits;
    scale = digitsBehindPoint;
    return true;
}

bool sqlParseReal(std::string_view text, double& real)
{
    ScannedNumber scanned;
    if (!scanNumber(text, 30, scanned)) return false;
    const double parsed = scanned.digits == 0 ? 0 : scaledReal(scanned.digits, scanned.exponent - scanned.fraction);
    // sqlIsReal accepts 0, so a result of 0 from digits other than 0 needs its own test.
    if (!sqlIsReal(parsed) || (parsed == 0 && scanned.digits != 0)) return false;
    real = parsed;
    return true;
}

void sqlAppendInteger(std::string& out, SqlDecimal number)
{
    // The digits are written from the end of the buffer backwards. 48 bytes hold the 39 digits of
    // the type and a sign.
    char digits[48], *end = digits + sizeof digits, *begin = end;
    SqlDecimal rest = magnitude(number);
    // Only large numbers are divided as 128 bits, which is slow.
    for (; rest >> 63 != 0; rest /= 10) *--begin = static_cast<char>('0' + static_cast<int>(rest % 10));
    // The test for an empty buffer makes zero appear as one digit.
    for (auto small = static_cast<std::uint64_t>(rest); small != 0 || begin == end; small /= 10)
        *--begin = static_cast<char>('0' + small % 10);
    if (number < 0) *--begin = '-';
    out.append(begin, end);
}

void sqlAppendDecimal(std::string& out, SqlDecimal number, int precision, int scale, bool plainPoint)
{
    if (scale == 0) return sqlAppendInteger(out, number);
    const std::string& local = systemLocale().decimalPoint;
    const std::string_view point = plainPoint || local.empty() ? "." : std::string_view(local);
    std::string digits;
    sqlAppendInteger(digits, magnitude(number));
    if (number == 0) digits.clear();
    const int missing = std::max(scale - static_cast<int>(digits.size()), 0);
    // Pads to at least `scale` digits, so that the length of the whole part below cannot be
    // negative. `whole` points into `digits` and must therefore be taken after the insertion.
    digits.insert(0, missing, '0');
    if (number < 0) out += '-';
    const std::string_view whole(digits.data(), digits.size() - scale);
    if (whole.empty() && scale < precision) out += '0';
    out.append(whole).append(point).append(digits, whole.size());
}

std::string sqlDecPacked(SqlDecimal number, int precision)
{
    // Room for the digits and the sign half byte, rounded up: precision 3 needs 2 bytes, precision
    // 4 needs 3.
    std::string packed((precision + 2) / 2, '\0');
    SqlDecimal rest = magnitude(number);
    int half = number < 0 ? 0xD : 0xC;
    // Fills from the last byte. -125 with precision 3 first gives 5D, then carries the 2 into the
    // next byte, which becomes 12, so the result is 12 5D.
    for (auto byte = packed.rbegin(); byte != packed.rend(); ++byte) {
        *byte = static_cast<char>(static_cast<int>(rest % 10) << 4 | half);
        half = static_cast<int>(rest / 10 % 10);
        rest /= 100;
    }
    return packed;
}
