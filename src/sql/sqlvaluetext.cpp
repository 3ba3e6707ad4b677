// Parses and formats values, and matches patterns. Texts are UTF-8; lengths count bytes.
#include <algorithm>

#include "kernel/convert.h"
#include "kernel/strings.h"
#include "kernel/unicode.h"
#include "sql/sqlinterval.h"

// ---- Texts alone ---------------------------------------------------------------------------------------------------

std::string_view sqlTrim(std::string_view text, SqlTrim trim, char character)
{
    // If the text consists only of the trimmed character, the search returns npos, which min turns
    // into the full size, leaving an empty text.
    if (trim != SqlTrim::trailing) text.remove_prefix(std::min(text.find_first_not_of(character), text.size()));
    // Here npos + 1 wraps to 0, so a text with nothing to keep becomes empty.
    if (trim != SqlTrim::leading) text = text.substr(0, text.find_last_not_of(character) + 1);
    return text;
}

// Shortens to at most `bytes` without splitting a character. text[bytes] is the first byte to
// drop; while it lies inside a character, the cut moves back. A two-byte character cut to one byte
// leaves nothing.
static std::string_view cut(std::string_view text, std::size_t bytes)
{
    if (text.size() <= bytes) return text;
    while (bytes > 0 && isInsideCharacter(text[bytes])) bytes--;
    return text.substr(0, bytes);
}

// After a mismatch only the last % is tried again, with one more character.
bool sqlLike(std::string_view text, std::string_view pattern, char escape)
{
    // One past the pattern's end can never be a position after a %, so it marks that no % has been
    // seen.
    const std::size_t none = pattern.size() + 1;
    std::size_t at = 0, in = 0, afterPercent = none, triedFrom = 0;
    while (at < text.size()) {
        // The '\0' is only a filler. Each test below checks `in` again, so a zero byte in the text
        // does not match the pattern's end.
        const char wanted = in < pattern.size() ? pattern[in] : '\0';
        // Tested before the wildcards, so that an escaped % or _ is compared literally. If the
        // pair does not match, or nothing follows the escape character, control drops to the retry
        // below.
        if (in < pattern.size() && escape != 0 && wanted == escape) {
            if (in + 1 < pattern.size() && pattern[in + 1] == text[at]) {
                at++;
                in += 2;
                continue;
            }
        } else if (in < pattern.size() && wanted == '%') {
            // The % first stands for nothing. These two positions are all the retry needs: a
            // longer match for an earlier % could not reach anything that lengthening this one
            // misses.
            afterPercent = ++in;
            triedFrom = at;
            continue;
        } else if (in < pattern.size() && wanted == '_') {
            // Steps over a whole character, so _ also matches one of several bytes.
            at += characterSize(text.substr(at));
            in++;
            continue;
        } else if (in < pattern.size() && wanted == text[at]) {
            at++;
            in++;
            continue;
        }
        if (afterPercent == none) return false;
        // For "aab" and "%ab" the first try matches a, then fails on the second a. The % then
        // takes one character, and the match restarts at byte 1, where "ab" fits.
        triedFrom += characterSize(text.substr(triedFrom));
        at = triedFrom;
        in = afterPercent;
    }
    while (escape != '%' && in < pattern.size() && pattern[in] == '%') in++;
    // The text is used up, so the pattern must be too, apart from the trailing % just skipped:
    // "ab" does not match "ab_".
    return in == pattern.size();
}

// ---- Reading -------------------------------------------------------------------------------------------------------

// Sets the target to the text, cut to the type's length. `text` must not be the target's own text.
static SqlResult putText(std::string_view text, SqlValue& target, const SqlType& to)
{
    // Declared outside the block because `text` and `kept` point into it until the end.
    std::string converted;
    if (hasUnicodeTag(text)) {
        (void)psConvertStr(text, TextForm::unicode, TextForm::local, converted);
        text = converted;
    }
    const std::size_t room = static_cast<std::size_t>(to.length);
    const std::string_view kept = cut(text, room);
    // The fixed-length type is filled up with spaces: "ab" in CHAR(4) takes four bytes. The other
    // text types keep their own length.
    if (to.code == SqlTypeCode::character) {
        char* filled = target.makeText(room, true);
        std::copy(kept.begin(), kept.end(), filled);
        std::fill(filled + kept.size(), filled + room, ' ');
    } else
        target.setText(kept);
    // A lost tail that sqlTrim reduces to nothing still counts as ok; other losses report cut,
    // although the shortened text is already stored.
    return sqlTrim(text.substr(kept.size())).empty() ? SqlResult::ok : SqlResult::cut;
}

static SqlResult parseInteger(std::string_view text, SqlValue& target, const SqlType& to)
{
    double number;
    // A double holds both limits exactly, so the comparisons below are exact too.
    const double limit = to.code == SqlTypeCode::smallint ? 32768 : 2147483648;
    // The range is tested before the cast, since converting a double that does not fit the integer
    // is undefined. 32767.5 is refused for smallint, though cutting it would give 32767.
    if (!sqlParseReal(text, number) || number < -limit || number > limit - 1) return SqlResult::failed;
    // The cast drops the fraction toward zero: 12.7 is stored as 12.
    target.setInteger(static_cast<std::int64_t>(number));
    return SqlResult::ok;
}

// Handles what sqlParse has not already sent to putText or parseInteger. The text arrives trimmed,
// and the target is set only after the whole text has been accepted.
static bool parseOther(std::string_view text, SqlValue& target, const SqlType& to, const SqlSettings& settings)
{
    SqlDecimal number;
    int scale, ordinal;
    double real;
    SqlMoment moment;
    switch (to.family()) {
    case SqlFamily::boolean:
        if (strUpper(text) != "TRUE" && strUpper(text) != "FALSE") return false;
        // Only the two words get this far, so a length of 4 means TRUE.
        target.setBoolean(text.size() == 4);
        return true;
    case SqlFamily::number:
        if (to.isReal()) {
            if (!sqlParseReal(text, real)) return false;
            target.setReal(real);
            return true;
        }
        if (!sqlParseDecimal(text, number, scale) || !sqlDecFit(number, scale, to.length, to.scale, settings.rounds))
            return false;
        target.setDecimal(number, to.scale);
        return true;
    case SqlFamily::date:
        // The parser returns how many bytes it read, and anything left over is an error. Empty
        // text needs its own test because 0 bytes read would equal its size.
        if (text.empty() || sqlParseDate(text, moment.date) != text.size()) return false;
        target.setDate(moment.date);
        return true;
    case SqlFamily::time:
        if (text.empty() || sqlParseTime(text, moment.time) != text.size()) return false;
        target.setTime(moment.time);
        return true;
    case SqlFamily::timestamp:
        if (text.empty() || sqlParseMoment(text, moment) != text.size()) return false;
        target.setTimestamp(moment);
        return true;
    case SqlFamily::months:
    case SqlFamily::interval:
        if (!sqlParseInterval(text, to, settings.rounds, number)) return false;
        target.setNumber(to.family() == SqlFamily::months ? SqlContent::months : SqlContent::interval, number);
        return true;
    case SqlFamily::enumerated:
        if (to.length < 0) { // a value name without a type yet
            target.setText(strUpper(text));
            return true;
        }
        // For this family `length` holds the number of the enumerated type, not a size. Without
        // enum texts no name can be found, and parsing fails.
        ordinal = settings.enums ? settings.enums->findTypeValue(to.length, text) : -1;
        if (ordinal < 0) return false;
        target.setEnum(ordinal);
        return true;
    default:
        return false;
    }
}

SqlResult sqlParse(std::string_view text, SqlValue& target, const SqlType& to, const SqlSettings& settings)
{
    // Texts leave before the trimming, because their outer spaces are part of the value.
    if (to.isText()) return putText(text, target, to);
    text = sqlTrim(text);
    if (to.code == SqlTypeCode::smallint || to.code == SqlTypeCode::integer) return parseInteger(text, target, to);
    return parseOther(text, target, to, settings) ? SqlResult::ok : SqlResult::failed;
}

SqlResult sqlParseHex(std::string_view digits, SqlValue& target, const SqlType& to)
{
    if (!digits.empty() && !strIsHex(digits)) return SqlResult::failed;
    // The low four bits of both 'A' and 'a' are 1, and adding 9 gives 10, so either case works.
    // The digits were checked beforehand.
    const auto half = [](char c) { return c <= '9' ? c - '0' : (c & 0xF) + 9; };
    std::string bytes;
    // An odd last digit becomes the high half of a byte: "ABC" gives the bytes AB and C0.
    for (std::size_t i = 0; i < digits.size(); i += 2)
        bytes += static_cast<char>(half(digits[i]) << 4 | (i + 1 < digits.size() ? half(digits[i + 1]) : 0));
    // Bytes count strictly here: dropping even blank ones reports cut, which putText alone would
    // let pass.
    const bool isCut = bytes.size() > static_cast<std::size_t>(to.length);
    const SqlResult result = putText(bytes, target, to);
    return isCut ? SqlResult::cut : result;
}

// ---- Writing -------------------------------------------------------------------------------------------------------

// Writes a number in the form +1.23450000000000E+003.
static void appendReal(std::string& out, double number)
{
    // The longest output has 23 characters: sign, digit, point, 15 decimals, and an exponent such
    // as E+308.
    char text[32];
    // Adding 0.0 turns a negative zero into a positive one, so zero is written with a plus sign.
    std::snprintf(text, sizeof text, "%+.15E", number + 0.0);
    const char* exponent = std::strchr(text, 'E');
    // Leaves out the last of the 15 decimals, so the 14 that remain are cut, not rounded, at that
    // place.
    out.append(text, exponent - 1 - text);
    out.append(exponent, 2);
    const std::string digits(exponent + 2);
    // printf writes two or three exponent digits, so the count of zeros cannot go below 0: "03"
    // becomes "003".
    out.append(3 - digits.size(), '0').append(digits);
}

// The value's content selects the form; the type adds only what the value does not hold, such as
// precision or interval fields. Null appends nothing.
void sqlAppendText(std::string& out, const SqlValue& value, const SqlType& type, const SqlSettings& settings)
{
    switch (value.content()) {
    case SqlContent::null:
        return;
    case SqlContent::boolean:
        out += value.boolean() ? "TRUE" : "FALSE";
        return;
    case SqlContent::exact:
        return sqlAppendDecimal(out, value.number(), type.precision(), value.scale(), settings.plainPoint);
    case SqlContent::real:
        return appendReal(out, value.real());
    case SqlContent::text:
        out += value.text();
        return;
    case SqlContent::date:
        return sqlAppendDate(out, value.date(), settings.dateFormat);
    case SqlContent::time:
        return sqlAppendTime(out, value.time(), settings.dateFormat, false);
    case SqlContent::timestamp:
        sqlAppendDate(out, value.date(), settings.dateFormat);
        out += ' ';
        return sqlAppendTime(out, value.time(), settings.dateFormat, true);
    case SqlContent::months:
    case SqlContent::interval:
        return sqlAppendInterval(out, value.number(), type);
    case SqlContent::enumerated:
        if (settings.enums) out += settings.enums->valueText(type.length, value.ordinal());
        return;
    }
}

std::string sqlText(const SqlValue& value, const SqlType& type, const SqlSettings& settings)
{
    std::string text;
    sqlAppendText(text, value, type, settings);
    return text;
}

// ---- Stored form ---------------------------------------------------------------------------------------------------

static std::string littleEndian(std::uint64_t bits, int bytes)
{
    std::string stored;
    // The cast keeps the lowest byte and the shift brings up the next: 258 in two bytes is 02 01.
    // Negative numbers keep their two's complement, so -2 is FE FF.
    for (; bytes > 0; bytes--, bits >>= 8) stored += static_cast<char>(bits);
    return stored;
}

static std::string bytesOf(std::initializer_list<int> numbers)
{
    std::string stored;
    for (int number : numbers) stored += static_cast<char>(number);
    return stored;
}

static std::string dateBytes(const SqlDate& date)
{
    // The year is split to fit single bytes: 2024 is stored as 20 and 24, both binary.
    return bytesOf({date.year / 100, date.year % 100, date.month, date.day});
}

static std::string timeBytes(const SqlTime& time) { return bytesOf({time.hour, time.minute, time.second}); }

// All fields combined into one number: 1 02:03:04.500000 is 1020304500000.
static SqlDecimal fieldDigits(const SqlValue& value, const SqlType& type)
{
    SqlDecimal digits = 0;
    // Field numbers rise from second to year, so the loop counts down from the largest field.
    for (int field = static_cast<int>(type.leadingField()); field >= static_cast<int>(type.trailingField()); field--) {
        const bool isSecond = field == static_cast<int>(SqlField::second);
        // Seconds come with their fraction as one number, so they need 2 + scale places: 4.5 at
        // scale 6 is 04500000.
        digits = digits * sqlPowerOf10(isSecond ? 2 + type.scale : 2) +
                 sqlIntervalField(value.number(), type, static_cast<SqlField>(field));
    }
    return digits;
}

// The number of bytes must agree with sqlStoredLength, which also sets the size of integers and
// intervals here.
std::string sqlStoredForm(const SqlValue& value, const SqlType& type)
{
    switch (value.content()) {
    case SqlContent::null:
        return {};
    case SqlContent::boolean:
        return bytesOf({value.boolean()});
    case SqlContent::exact:
        if (type.code == SqlTypeCode::smallint || type.code == SqlTypeCode::integer)
            return littleEndian(static_cast<std::uint64_t>(value.integer()), sqlStoredLength(type));
        return sqlDecPacked(value.number(), type.length);
    case SqlContent::real: {
        std::uint64_t bits;
        const double number = value.real();
        // Copying takes the bits of the double unchanged; littleEndian then makes the byte order
        // independent of the machine.
        std::memcpy(&bits, &number, sizeof bits);
        return littleEndian(bits, 8);
    }
    case SqlContent::text:
        return std::string(value.text());
    case SqlContent::date:
        return dateBytes(value.date());
    case SqlContent::time:
        return timeBytes(value.time());
    case SqlContent::timestamp: {
        const SqlMoment moment = value.timestamp();
        const int fraction = moment.time.microsecond;
        // The fraction takes three bytes of two digits: 123456 becomes 12, 34, 56. With date and
        // time that makes 4 + 3 + 3 = 10 bytes.
        return dateBytes(moment.date) + timeBytes(moment.time) +
               bytesOf({fraction / 10000, fraction / 100 % 100, fraction % 100});
    }
    case SqlContent::months:
    case SqlContent::interval:
        // Works back from the bytes to the digits: DAY(2) TO SECOND(6) is stored in 8 bytes,
        // giving 14 digits, which are 2 for days, 6 for hours to seconds and 6 for the fraction.
        return sqlDecPacked(fieldDigits(value, type), 2 * sqlStoredLength(type) - 2);
    case SqlContent::enumerated:
        return littleEndian(static_cast<std::uint64_t>(value.ordinal()), 4);
    }
    return {};
}
