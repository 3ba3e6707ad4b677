// Values and types of the SELECT language. A value knows the kind of its content, but not its type.
#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>
#include <utility>

#include "sql/sqldate.h"
#include "sql/sqldecimal.h"

struct Date;

// ---- Types ---------------------------------------------------------------------------------------------------------

// Fixed: shown to callers of cursors.
enum class SqlTypeCode : std::uint8_t {
    boolean,
    smallint,
    integer,
    decimal,
    numeric,
    real,
    floating,
    doublePrecision,
    character,
    varchar,
    date,
    time,
    timestamp,
    year,
    yearToMonth,
    month,
    day,
    dayToHour,
    dayToMinute,
    dayToSecond,
    hour,
    hourToMinute,
    hourToSecond,
    minute,
    minuteToSecond,
    second,
    enumerated,
    none = 255, // no type yet: a NULL alone
};

// Only values of the same family can be compared.
enum class SqlFamily : std::uint8_t {
    boolean,
    number,
    text,
    date,
    time,
    timestamp,
    months,
    interval,
    enumerated,
    none
};

enum class SqlField : std::uint8_t { second, minute, hour, day, month, year };

struct SqlType {
    SqlTypeCode code = SqlTypeCode::none;
    std::uint8_t scale = 0;  // digits after the decimal point, of a number or of an interval's seconds
    std::int16_t length = 0; // digits of a DECIMAL or of an interval's first field; bytes of a text; the number of an
                             // enumerated type, or -1: the constant is a value of several types

    bool operator==(const SqlType&) const = default;

    // Limits length and scale to what statements can declare. Columns of tables can be longer.
    static SqlType make(SqlTypeCode code, int length = 0, int scale = 0);
    static constexpr SqlType varchar(std::int16_t bytes) { return {SqlTypeCode::varchar, 0, bytes}; }
    static constexpr SqlType character(std::int16_t bytes) { return {SqlTypeCode::character, 0, bytes}; }
    static constexpr SqlType decimal(std::int16_t digits, std::uint8_t scale = 0)
    {
        return {SqlTypeCode::decimal, scale, digits};
    }
    static constexpr SqlType enumerated(int type)
    {
        return {SqlTypeCode::enumerated, 0, static_cast<std::int16_t>(type)};
    }

    SqlFamily family() const;
    int precision() const; // digits of an exact number; 0 for other types
    bool isExact() const { return code >= SqlTypeCode::smallint && code <= SqlTypeCode::numeric; }
    bool isReal() const { return code >= SqlTypeCode::real && code <= SqlTypeCode::doublePrecision; }
    bool isNumber() const { return isExact() || isReal(); }
    bool isText() const { return code == SqlTypeCode::character || code == SqlTypeCode::varchar; }
    bool isInterval() const { return code >= SqlTypeCode::year && code <= SqlTypeCode::second; }
    bool isDateOrTime() const { return code >= SqlTypeCode::date && code <= SqlTypeCode::timestamp; }

    // For dates, times and intervals.
    SqlField leadingField() const;
    SqlField trailingField() const;
    int fractionDigits() const; // of the seconds: 6 for a TIMESTAMP
};

inline constexpr SqlType sqlBoolean{SqlTypeCode::boolean};
inline constexpr SqlType sqlSmallint{SqlTypeCode::smallint};
inline constexpr SqlType sqlInteger{SqlTypeCode::integer};
inline constexpr SqlType sqlDouble{SqlTypeCode::doublePrecision};
inline constexpr SqlType sqlDateType{SqlTypeCode::date};
inline constexpr SqlType sqlTimeType{SqlTypeCode::time};
inline constexpr SqlType sqlTimestamp{SqlTypeCode::timestamp};

SqlType sqlIntervalType(SqlField leading, SqlField trailing, int leadingDigits, int fractionDigits);

// ---- Values --------------------------------------------------------------------------------------------------------

enum class SqlContent : std::uint8_t {
    null,
    boolean,
    exact,
    real,
    text,
    date,      // its day number
    time,      // microseconds since midnight
    timestamp, // microseconds since 0001-01-01
    months,
    interval, // microseconds
    enumerated,
};

class SqlValue
{
public:
    SqlValue() = default;
    SqlValue(const SqlValue& other) { *this = other; }
    SqlValue(SqlValue&& other) noexcept { *this = std::move(other); }
    ~SqlValue() { release(); }
    SqlValue& operator=(const SqlValue& other);
    SqlValue& operator=(SqlValue&& other) noexcept;

    SqlContent content() const { return held; }
    bool isNull() const { return held == SqlContent::null; }

    // Each of the getters below is only valid for values with content of its kind.
    bool boolean() const { return low != 0; }
    SqlDecimal number() const { return static_cast<SqlDecimal>(high) << 64 | low; } // for any integer content
    std::int64_t integer() const { return static_cast<std::int64_t>(low); }         // the same, when it is known to fit
    int scale() const { return digitsBehindPoint; }                                 // of an exact number
    double real() const { return floating; }
    std::string_view text() const { return {place == Place::inside ? inside : chars, size}; }
    SqlDate date() const; // of a date or a timestamp
    SqlTime time() const; // of a time or a timestamp
    SqlMoment timestamp() const;
    int ordinal() const { return static_cast<int>(low); }

    void setNull() { held = SqlContent::null; }
    void setBoolean(bool truth) { setNumber(SqlContent::boolean, truth); }
    void setInteger(std::int64_t number) { setNumber(SqlContent::exact, number); }
    void setDecimal(SqlDecimal number, int scale = 0) { setNumber(SqlContent::exact, number, scale); }
    void setReal(double number);
    void setText(std::string_view text, bool isPadded = false); // isPadded: of type CHAR
    void setDate(const SqlDate& date);
    void setTime(const SqlTime& time); // without its microseconds
    void setTimestamp(const SqlMoment& moment);
    void setTimestamp(const Date& date);
    void setInterval(SqlDecimal microseconds) { setNumber(SqlContent::interval, microseconds); }
    void setEnum(int ordinal) { setNumber(SqlContent::enumerated, ordinal); }
    void setNumber(SqlContent content, SqlDecimal number, int scale = 0);

    char* makeText(std::size_t bytes, bool isPadded = false); // to be filled by the caller
    // Takes the other value without copying its text, which must outlive this value. A copy of this value has its own
    // text.
    void refer(const SqlValue& other);
    void referText(std::string_view text, bool isPadded = false);

    bool isPadded() const { return padded; } // a CHAR: comparisons ignore blanks at its end

private:
    enum class Place : std::uint8_t { inside, owned, elsewhere };
    static constexpr std::size_t insideBytes = 16;

    void release()
    {
        if (place == Place::owned) delete[] chars;
        place = Place::inside;
    }
    std::size_t room() const { return place == Place::owned ? capacity : insideBytes; }
    void copyFields(const SqlValue& other);

    union {
        struct {
            std::uint64_t low;
            std::int64_t high;
        };
        double floating;
        char inside[insideBytes] = {};
        struct {
            char* chars;
            std::uint64_t capacity;
        };
    };
    std::uint32_t size = 0; // of a text
    SqlContent held = SqlContent::null;
    std::uint8_t digitsBehindPoint = 0;
    Place place = Place::inside; // `owned` also for a null that keeps its buffer for the next text
    bool padded = false;
};
static_assert(sizeof(SqlValue) == 24);

inline void SqlValue::setNumber(SqlContent content, SqlDecimal number, int scale)
{
    release();
    low = static_cast<std::uint64_t>(number);
    high = static_cast<std::int64_t>(number >> 64);
    held = content;
    digitsBehindPoint = static_cast<std::uint8_t>(scale);
}

// ---- Comparing -----------------------------------------------------------------------------------------------------

enum class SqlCompare : std::uint8_t { equal, notEqual, less, greater, lessEqual, greaterEqual };

int sqlCompareSlowly(const SqlValue& a, const SqlValue& b);

// Negative, 0 or positive. Neither value may be null, and both must have the same family and enumerated type.
inline int sqlCompare(const SqlValue& a, const SqlValue& b)
{
    if (a.content() != b.content() || a.content() == SqlContent::text || a.content() == SqlContent::real ||
        a.scale() != b.scale())
        return sqlCompareSlowly(a, b);
    const SqlDecimal left = a.number(), right = b.number();
    return (left > right) - (left < right);
}

// For sorting and grouping: null comes first, and null equals null.
inline int sqlOrder(const SqlValue& a, const SqlValue& b)
{
    return a.isNull() || b.isNull() ? b.isNull() - a.isNull() : sqlCompare(a, b);
}

inline bool sqlHolds(SqlCompare compare, int order)
{
    switch (compare) {
    case SqlCompare::equal:
        return order == 0;
    case SqlCompare::notEqual:
        return order != 0;
    case SqlCompare::less:
        return order < 0;
    case SqlCompare::greater:
        return order > 0;
    case SqlCompare::lessEqual:
        return order <= 0;
    case SqlCompare::greaterEqual:
        return order >= 0;
    }
    return false;
}

// Equal values have the same hash, except that a FLOAT and an equal DECIMAL can differ.
std::uint64_t sqlHash(const SqlValue& value);

// ---- Converting, calculating, printing -----------------------------------------------------------------------------

enum class [[nodiscard]] SqlResult : std::uint8_t{
    ok,
    cut,            // characters were lost; the value is set
    failed,         // no such conversion, invalid text, or out of range; the value is unchanged
    divisionByZero, // the value is unchanged
};

class SqlEnumTexts
{
public:
    virtual ~SqlEnumTexts() = default;
    virtual std::string_view typeText(int type) const = 0;
    virtual std::string_view valueText(int type, int ordinal) const = 0;
    virtual int valueCount(int type) const = 0;
    virtual int findTypeValue(int type, std::string_view name) const = 0; // the ordinal, or -1; ignores case
};

struct SqlSettings {
    bool rounds = false; // digits that do not fit are rounded instead of dropped
    SqlDateFormat dateFormat = SqlDateFormat::iso;
    bool plainPoint = false; // numbers have "." instead of the decimal point of the machine's settings
    SqlMoment now;           // when the cursor was opened
    const SqlEnumTexts* enums = nullptr;
};

// Converts a value to another type; null stays null. Source and target may be the same object.
SqlResult sqlConvert(const SqlValue& source, const SqlType& from, SqlValue& target, const SqlType& to,
                     const SqlSettings& settings);
SqlResult sqlParse(std::string_view text, SqlValue& target, const SqlType& to, const SqlSettings& settings);
SqlResult sqlParseHex(std::string_view digits, SqlValue& target, const SqlType& to);

void sqlFitSlowly(SqlValue& value, const SqlType& type, const SqlSettings& settings);

// Adjusts a value from a table's cursor to the length and scale of its column.
inline void sqlFit(SqlValue& value, const SqlType& type, const SqlSettings& settings)
{
    const bool isShort = value.content() == SqlContent::text && type.code == SqlTypeCode::varchar &&
                         value.text().size() <= static_cast<std::size_t>(type.length) &&
                         !value.text().ends_with('\xFE'); // unicodeTag, which sqlFitSlowly converts
    const bool isExact = value.content() == SqlContent::exact && value.scale() == type.scale && type.isExact();
    if (!isShort && !isExact && !value.isNull()) sqlFitSlowly(value, type, settings);
}

[[nodiscard]] bool sqlCommonType(const SqlType& a, const SqlType& b, SqlType& common);

enum class SqlArithmetic : std::uint8_t { add, subtract, multiply, divide, remainder };

// Calculates with two numbers, two intervals, an interval and an integer, or a date or time and an interval. No operand
// may be null; `result` may be one of them.
SqlResult sqlCalculate(SqlArithmetic operation, const SqlValue& a, const SqlValue& b, SqlValue& result,
                       const SqlType& type, const SqlSettings& settings);
// The difference of two dates, times or timestamps, as an interval.
SqlResult sqlDifference(const SqlValue& a, const SqlValue& b, SqlValue& result, const SqlType& type,
                        const SqlSettings& settings);
SqlResult sqlNegate(SqlValue& value, const SqlType& type);
int sqlSign(const SqlValue& number); // of a number or an interval
double sqlToReal(const SqlValue& number);

// One field of a date, a time or an interval. For seconds the result's scale is the type's number of fraction digits.
void sqlExtract(const SqlValue& value, const SqlType& type, SqlField field, SqlValue& result);

std::string sqlText(const SqlValue& value, const SqlType& type, const SqlSettings& settings); // empty for null
void sqlAppendText(std::string& out, const SqlValue& value, const SqlType& type, const SqlSettings& settings);
int sqlDisplayWidth(const SqlType& type, SqlDateFormat dateFormat); // in characters
const char* sqlTypeCodeText(SqlTypeCode code);                      // "INTERVAL DAY TO HOUR"
const char* sqlFieldText(SqlField field);
std::string sqlTypeText(const SqlType& type, const SqlEnumTexts* enums); // "DECIMAL(5,2)"

// The bytes that HEX shows and OCTET_LENGTH counts.
std::string sqlStoredForm(const SqlValue& value, const SqlType& type);
int sqlStoredLength(const SqlType& type); // the largest length

// ---- Texts ---------------------------------------------------------------------------------------------------------

enum class SqlTrim : std::uint8_t { leading, trailing, both };

std::string_view sqlTrim(std::string_view text, SqlTrim trim = SqlTrim::both, char character = ' ');
bool sqlLike(std::string_view text, std::string_view pattern, char escape = 0); // 0: no escape character
