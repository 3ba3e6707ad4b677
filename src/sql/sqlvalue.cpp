// Storage and comparison of values.
#include "sql/sqlvalue.h"

#include <algorithm>
#include <bit>

#include "kernel/date.h"

// ---- Storage -------------------------------------------------------------------------------------------------------

// Copies everything but `place`.
void SqlValue::copyFields(const SqlValue& other)
{
    // These two members cover the whole union, so they carry a number, a short text or a pointer
    // with its capacity alike. The caller must settle `place` itself; otherwise two values could
    // delete the same buffer.
    low = other.low;
    high = other.high;
    size = other.size;
    held = other.held;
    digitsBehindPoint = other.digitsBehindPoint;
    padded = other.padded;
}

// A text is always copied into this value's own storage, even if the other one only refers to it.
// Null and text keep a buffer that is already owned, for reuse.
SqlValue& SqlValue::operator=(const SqlValue& other)
{
    if (this == &other) return *this;
    if (other.isNull())
        setNull();
    else if (other.held == SqlContent::text)
        setText(other.text(), other.padded);
    else {
        // Has to come before the copying, which overwrites the pointer to the owned buffer.
        release();
        copyFields(other);
    }
    return *this;
}

SqlValue& SqlValue::operator=(SqlValue&& other) noexcept
{
    if (this == &other) return *this;
    release();
    copyFields(other);
    place = other.place;
    // The buffer now belongs to this value. Without this the other value's destructor would delete
    // it a second time.
    other.place = Place::inside;
    other.held = SqlContent::null;
    return *this;
}

// A short text lies inside the other value itself, so that value must neither change nor go away
// while this one refers to it.
void SqlValue::refer(const SqlValue& other)
{
    if (other.isNull()) return setNull();
    if (other.held == SqlContent::text) return referText(other.text(), other.padded);
    release();
    copyFields(other);
}

void SqlValue::referText(std::string_view text, bool isPadded)
{
    // Frees an owned buffer, so `text` must not be a part of it.
    release();
    chars = const_cast<char*>(text.data()); // never written to
    size = static_cast<std::uint32_t>(text.size());
    held = SqlContent::text;
    place = Place::elsewhere;
    digitsBehindPoint = 0;
    padded = isPadded;
}

// `text` may be a part of this value's own text.
void SqlValue::setText(std::string_view text, bool isPadded)
{
    // The existing storage is reused here, and the source may overlap it; hence memmove.
    if (text.size() <= room())
        std::memmove(makeText(text.size(), isPadded), text.data(), text.size());
    else {
        // Growing in place would free the buffer in which `text` may lie, so the longer text is
        // completed in a separate value first.
        SqlValue longer;
        std::memcpy(longer.makeText(text.size(), isPadded), text.data(), text.size());
        *this = std::move(longer);
    }
}

// Returns storage for the given number of bytes without carrying the former text over when it
// grows. The caller must fill all of them.
char* SqlValue::makeText(std::size_t bytes, bool isPadded)
{
    if (place == Place::elsewhere) place = Place::inside;
    if (bytes > room()) {
        // Doubling makes repeated growth rare: 17 bytes do not fit inside the value and get a
        // buffer of 32.
        const std::size_t larger = std::max(bytes, room() * 2);
        char* buffer = new char[larger];
        // Resets `place` to inside, so `place` can only become owned after this.
        release();
        chars = buffer;
        capacity = larger;
        place = Place::owned;
    }
    size = static_cast<std::uint32_t>(bytes);
    held = SqlContent::text;
    digitsBehindPoint = 0;
    padded = isPadded;
    return place == Place::owned ? chars : inside;
}

void SqlValue::setReal(double number)
{
    release();
    floating = number;
    held = SqlContent::real;
    digitsBehindPoint = 0;
}

// ---- Dates and times -----------------------------------------------------------------------------------------------

void SqlValue::setDate(const SqlDate& date) { setNumber(SqlContent::date, sqlDayNumber(date)); }

void SqlValue::setTime(const SqlTime& time)
{
    setNumber(SqlContent::time, sqlMicroseconds({time.hour, time.minute, time.second}));
}

void SqlValue::setTimestamp(const SqlMoment& moment)
{
    // Day numbers start at 1, but the microseconds at 0: midnight of day 1 is 0, and one second
    // into day 2 is 86401000000. The getter date() adds the 1 again.
    const std::int64_t days = sqlDayNumber(moment.date) - 1;
    setNumber(SqlContent::timestamp, days * sqlDayMicroseconds + sqlMicroseconds(moment.time));
}

void SqlValue::setTimestamp(const Date& date) { setTimestamp(sqlMomentOfDate(date)); }

SqlDate SqlValue::date() const
{
    return sqlDateOfDay(static_cast<int>(held == SqlContent::date ? integer() : integer() / sqlDayMicroseconds + 1));
}

SqlTime SqlValue::time() const { return sqlTimeOfMicroseconds(integer() % sqlDayMicroseconds); }
SqlMoment SqlValue::timestamp() const { return {date(), time()}; }

// ---- Comparing -----------------------------------------------------------------------------------------------------

// Compares unsigned bytes. If one of the texts is a CHAR, the shorter one is compared as if it were padded with blanks.
static int compareTexts(const SqlValue& a, const SqlValue& b)
{
    const std::string_view left = a.text(), right = b.text();
    const std::size_t common = std::min(left.size(), right.size());
    if (const int order = std::memcmp(left.data(), right.data(), common)) return order;
    if (left.size() == right.size()) return 0;
    const bool leftIsLonger = left.size() > right.size();
    if (!a.isPadded() && !b.isPadded()) return leftIsLonger ? 1 : -1;
    // Only the rest of the longer text matters now, compared with blanks. A tab is less than a
    // blank, so 'AB' followed by a tab comes before a CHAR 'AB'.
    for (char c : (leftIsLonger ? left : right).substr(common))
        if (c != ' ') return (static_cast<unsigned char>(c) > ' ') == leftIsLonger ? 1 : -1;
    return 0;
}

static int compareScaled(SqlDecimal a, int scaleOfA, SqlDecimal b, int scaleOfB)
{
    // Makes sure that `a` has the smaller scale, so only `a` needs scaling up.
    if (scaleOfA > scaleOfB) return -compareScaled(b, scaleOfB, a, scaleOfA);
    if (sqlSignOf(a) != sqlSignOf(b)) return sqlSignOf(a) - sqlSignOf(b);
    // For 1.5 and 1.25 this turns 15 into 150, to be compared with 125. If the product does not
    // fit, `a` is farther from zero than `b`; as the signs are known to be equal, the sign of `a`
    // decides.
    if (!sqlDecMultiply(a, sqlPowerOf10(scaleOfB - scaleOfA))) return sqlSignOf(a);
    return (a > b) - (a < b);
}

double sqlToReal(const SqlValue& number)
{
    if (number.content() == SqlContent::real) return number.real();
    return number.scale() == 0 ? static_cast<double>(number.number()) : sqlDecToDouble(number.number(), number.scale());
}

int sqlCompareSlowly(const SqlValue& a, const SqlValue& b)
{
    if (a.content() == SqlContent::text && b.content() == SqlContent::text) return compareTexts(a, b);
    if (a.content() == SqlContent::exact && b.content() == SqlContent::exact)
        return compareScaled(a.number(), a.scale(), b.number(), b.scale());
    // At least one number is a FLOAT here. A long exact number can lose digits, and so equal a
    // FLOAT that differs slightly.
    const double left = sqlToReal(a), right = sqlToReal(b);
    return (left > right) - (left < right);
}

// Folds high bits into low ones before and after multiplying, so that numbers differing only in
// their upper bits also get different low bits.
static std::uint64_t mixed(std::uint64_t bits)
{
    bits = (bits ^ bits >> 32) * 0x9E3779B97F4A7C15;
    return bits ^ bits >> 29;
}

std::uint64_t sqlHash(const SqlValue& value)
{
    switch (value.content()) {
    case SqlContent::null:
        return 0;
    case SqlContent::real:
        return mixed(std::bit_cast<std::uint64_t>(value.real() + 0.0)); // -0 is 0
    case SqlContent::text:
        // A CHAR equals the same text without its padding, so blanks at the end must not affect
        // the hash.
        return std::hash<std::string_view>()(sqlTrim(value.text(), SqlTrim::trailing));
    default:
        break;
    }
    SqlDecimal number = value.number();
    // Numbers that are equal in different scales must meet: 1.50 is 150 with scale 2 and becomes
    // 15, the same as 1.5. The scale is not hashed, so 15 shares this hash too.
    for (int scale = value.scale(); scale > 0 && number % 10 == 0; scale--) number /= 10;
    return mixed(static_cast<std::uint64_t>(number) ^ mixed(static_cast<std::uint64_t>(number >> 64)));
}
