// Column values and their encodings. All that reads the compact one goes through firstColumn: it alone decides where a
// column ends and whether it is all there.
//
// The first byte of a column in the compact encoding, fixed:
//   00, 05, 06       null, high marker, low marker
//   80 to FE         a text of 0 to 126 bytes
//   FF               a longer one; two bytes with its length follow, the lower first
//   1 to 4 + 10 * n  a number of 8, 16, 32 or 64 bits: its magnitude in n bytes without zeros at the top, the lowest
//                    first; + 8: it is negative. 64 bits: 8 bytes are written as n = 0; when there are more than 4, the
//                    upper half stands before the lower one, which then has all its 4 bytes
//   7, then 1        a real number in 8 bytes
//   7 + 10 * n, 2    a packed decimal of n bytes, 0: its length follows in a byte; + 8 is its sign, and its last half
//                    byte is 0
#include "db/tbcol.h"

#include <array>
#include <cmath>
#include <cstring>

#include "kernel/bytes.h"
#include "output/check.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "output/trace.h"

static constexpr unsigned negative = 0x08, extended = 0x07, realNumber = 1, packedDecimal = 2;
static constexpr unsigned shortText = 0x80, longText = 0xFF, longestText = 32767;

enum class Kind : std::uint8_t { low, null, number, real, decimal, text, damaged, high }; // in the order of a table

struct Column {
    Kind kind;
    unsigned head;
    std::span<const std::byte> value;
    std::size_t size; // with what stands before the value
};

struct Head {
    Kind kind = Kind::damaged;
    std::uint8_t valueSize = 0;
};

static constexpr std::array<Head, 256> headsOfNumbersAndShortTexts()
{
    std::array<Head, 256> heads;
    heads[0] = {Kind::null, 0};
    heads[5] = {Kind::high, 0};
    heads[6] = {Kind::low, 0};
    for (std::uint8_t type = 1, width = 1; type <= 4; type++, width *= 2)
        for (std::uint8_t size = 0; size <= std::min<int>(width, 7); size++)
            heads[type + 16 * size] = heads[type + negative + 16 * size] = {Kind::number, size};
    heads[4] = {Kind::number, 8};
    for (std::uint8_t size = 0; size < 127; size++) heads[shortText + size] = {Kind::text, size};
    return heads;
}

static constexpr std::array<Head, 256> heads = headsOfNumbersAndShortTexts();

static inline Column takeColumn(Kind kind, std::span<const std::byte> in, std::size_t start, std::size_t size)
{
    const unsigned head = std::to_integer<unsigned>(in[0]);
    if (in.size() < start + size) [[unlikely]]
        return {Kind::damaged, head, in, in.size()};
    return {kind, head, in.subspan(start, size), start + size};
}

// Long texts, real numbers, decimals, and what is none of these.
static Column firstLongColumn(std::span<const std::byte> in)
{
    const unsigned head = std::to_integer<unsigned>(in[0]);
    const unsigned kind = in.size() > 1 ? std::to_integer<unsigned>(in[1]) : 0;
    const unsigned size = head >> 4;
    if (head == longText && in.size() >= 3 && le16(&in[1]) > 126) return takeColumn(Kind::text, in, 3, le16(&in[1]));
    if (head == extended && kind == realNumber) return takeColumn(Kind::real, in, 2, 8);
    if ((head & 0x87) == extended && kind == packedDecimal) {
        if (size > 0) return takeColumn(Kind::decimal, in, 2, size);
        if (in.size() > 2 && in[2] != std::byte{0})
            return takeColumn(Kind::decimal, in, 3, std::to_integer<std::size_t>(in[2]));
    }
    return {Kind::damaged, head, in, in.size()};
}

static inline Column firstColumn(std::span<const std::byte> in)
{
    if (in.empty()) [[unlikely]]
        return {Kind::null, 0, in, 0};
    const Head head = heads[std::to_integer<unsigned>(in[0])];
    if (head.kind == Kind::damaged) [[unlikely]]
        return firstLongColumn(in);
    return takeColumn(head.kind, in, 1, head.valueSize);
}

// Up to 8 bytes, the lowest first. Pieces that overlap spare the loop.
static inline std::uint64_t littleNumber(std::span<const std::byte> bytes)
{
    const std::size_t size = bytes.size();
    if (size >= 4) return le32(&bytes[0]) | std::uint64_t{le32(&bytes[size - 4])} << 8 * (size - 4);
    if (size == 0) return 0;
    const auto byte = [&](std::size_t i) { return std::to_integer<std::uint64_t>(bytes[i]) << 8 * i; };
    return byte(0) | byte(size / 2) | byte(size - 1);
}

static inline std::uint64_t magnitude(const Column& column)
{
    const std::size_t size = column.value.size();
    if (size <= 4) return littleNumber(column.value);
    return littleNumber(column.value.first(size - 4)) << 32 | le32(&column.value[size - 4]);
}

static inline bool isNegative(const Column& column) { return column.head & negative; }
static double realOf(const Column& column) { return std::bit_cast<double>(le64(column.value.data())); }
static inline int order(auto a, auto b) { return (a > b) - (a < b); }

static inline int compareNumbers(const Column& a, const Column& b)
{
    if (const int result = order(isNegative(b), isNegative(a))) return result;
    const int result = order(magnitude(a), magnitude(b));
    return isNegative(a) ? -result : result;
}

static inline int compareBytes(std::span<const std::byte> a, std::span<const std::byte> b)
{
    const int result = std::memcmp(a.data(), b.data(), std::min(a.size(), b.size()));
    return result ? order(result, 0) : order(a.size(), b.size());
}


// NaN stands above all numbers, so that there is always an order.
static int compareReals(const Column& a, const Column& b)
{
    const double left = realOf(a), right = realOf(b);
    if (std::isnan(left) || std::isnan(right)) return order(std::isnan(left), std::isnan(right));
    return order(left, right);
}

static std::span<const std::byte> withoutLeadingZeros(std::span<const std::byte> digits)
{
    while (!digits.empty() && digits[0] == std::byte{0}) digits = digits.subspan(1);
    return digits;
}

static int compareDecimals(const Column& a, const Column& b)
{
    if (const int result = order(isNegative(b), isNegative(a))) return result;
    const auto left = withoutLeadingZeros(a.value), right = withoutLeadingZeros(b.value);
    const int result = left.size() == right.size() ? compareBytes(left, right) : order(left.size(), right.size());
    return isNegative(a) ? -result : result;
}

static int compareColumns(const Column& a, const Column& b)
{
    if (a.kind != b.kind) return order(a.kind, b.kind);
    switch (a.kind) {
    case Kind::number:
        return compareNumbers(a, b);
    case Kind::text:
    case Kind::damaged:
        return compareBytes(a.value, b.value);
    case Kind::real:
        return compareReals(a, b);
    case Kind::decimal:
        return compareDecimals(a, b);
    default:
        return 0;
    }
}

static bool isMarker(const Column& column) { return column.kind == Kind::high || column.kind == Kind::low; }

int tbCompareKeys(std::span<const std::byte> a, std::span<const std::byte> b, int columns,
                  std::span<const bool> descending)
{
    for (int column = 0; column < columns; column++) {
        const Column left = firstColumn(a), right = firstColumn(b);
        if (const int result = compareColumns(left, right)) {
            const bool isReversed = static_cast<std::size_t>(column) < descending.size() && descending[column] &&
                                    !isMarker(left) && !isMarker(right);
            return isReversed ? -result : result;
        }
        if (isMarker(left)) return 0;
        a = a.subspan(left.size);
        b = b.subspan(right.size);
    }
    return 0;
}

int tbEncodedLen(std::span<const std::byte> encoded, int columns)
{
    std::size_t length = 0;
    for (int column = 0; column < columns; column++) {
        const Column next = firstColumn(encoded.subspan(length));
        if (next.kind == Kind::damaged) return -1;
        length += next.size;
    }
    return static_cast<int>(length);
}

int tbCheckEncodedRow(std::span<const std::byte> encoded)
{
    int columns = 0;
    for (std::size_t textBytes = 0; !encoded.empty(); columns++) {
        const Column next = firstColumn(encoded);
        if (next.kind == Kind::damaged || isMarker(next)) return -1;
        if (next.kind == Kind::text || next.kind == Kind::decimal) textBytes += next.value.size();
        if (columns == tbMaxColumns || textBytes > tbMaxTextBytes) return -1;
        encoded = encoded.subspan(next.size);
    }
    return columns;
}

static int putMarkers(std::span<std::byte> out, int columns, tbColType marker)
{
    if (columns < 1) return 0;
    if (out.size() < static_cast<std::size_t>(columns)) return -1;
    std::memset(out.data(), static_cast<int>(marker), static_cast<std::size_t>(columns));
    return columns;
}

int tbSetHighKey(std::span<std::byte> out, int columns) { return putMarkers(out, columns, tbColType::high); }
int tbSetLowKey(std::span<std::byte> out, int columns) { return putMarkers(out, columns, tbColType::low); }

// Each of the encoders of one column gives its length, or 0 when there is no room.

static std::size_t encodeNumber(unsigned type, std::int64_t value, std::size_t width, std::span<std::byte> out)
{
    if (out.size() < 1 + width) return 0;
    std::size_t size = 0;
    for (std::int64_t rest = std::abs(value); rest; rest >>= 8) out[1 + size++] = static_cast<std::byte>(rest);
    out[0] = static_cast<std::byte>(type | (value < 0 ? negative : 0) | size << 4);
    return 1 + size;
}

static std::size_t encode64(std::uint64_t value, std::span<std::byte> out)
{
    if (out.size() < 9) return 0;
    std::size_t size = 0;
    const bool isLong = value >> 32;
    for (std::uint64_t rest = isLong ? value >> 32 : value; rest || !size; rest >>= 8)
        out[1 + size++] = static_cast<std::byte>(rest);
    if (isLong) {
        putLe32(&out[1 + size], static_cast<std::uint32_t>(value));
        size += 4;
    }
    out[0] = static_cast<std::byte>(4 | (size & 7) << 4);
    return 1 + size;
}

static std::size_t encodeText(std::string_view text, std::span<std::byte> out)
{
    const std::size_t start = text.size() < 127 ? 1 : 3;
    if (text.size() > longestText || out.size() < start + text.size()) return 0;
    out[0] = static_cast<std::byte>(start == 1 ? shortText + text.size() : longText);
    if (start == 3) putLe16(&out[1], static_cast<std::uint16_t>(text.size()));
    if (!text.empty()) std::memcpy(&out[start], text.data(), text.size());
    return start + text.size();
}

static std::size_t encodeReal(double value, std::span<std::byte> out)
{
    if (out.size() < 10) return 0;
    out[0] = std::byte{extended};
    out[1] = std::byte{realNumber};
    putLe64(&out[2], std::bit_cast<std::uint64_t>(value));
    return 10;
}

static std::size_t encodeDecimal(std::string_view digits, std::span<std::byte> out)
{
    const std::size_t size = digits.size(), start = size < 8 ? 2 : 3;
    if (size == 0 || size > 255 || out.size() < start + size) return 0;
    const unsigned last = static_cast<unsigned char>(digits.back());
    const bool isBelowZero = (last & 0x0F) == 0x0D;
    out[0] = static_cast<std::byte>(extended | (isBelowZero ? negative : 0) | (start == 2 ? size << 4 : 0));
    out[1] = std::byte{packedDecimal};
    if (start == 3) out[2] = static_cast<std::byte>(size);
    std::memcpy(&out[start], digits.data(), size);
    out[start + size - 1] = static_cast<std::byte>(last & 0xF0);
    return start + size;
}

static std::size_t encodeColumn(const tbColValue& column, std::span<std::byte> out)
{
    const std::uint64_t number = column.number();
    switch (column.type()) {
    case tbColType::null:
        if (!out.empty()) out[0] = std::byte{0};
        return out.empty() ? 0 : 1;
    case tbColType::u8:
        return encodeNumber(1, static_cast<std::uint8_t>(number), 1, out);
    case tbColType::u16:
        return encodeNumber(2, static_cast<std::int16_t>(number), 2, out);
    case tbColType::u32:
        return encodeNumber(3, static_cast<std::int32_t>(number), 4, out);
    case tbColType::u64:
        return encode64(number, out);
    case tbColType::text:
        return encodeText(column.text(), out);
    case tbColType::real:
        return encodeReal(column.real(), out);
    case tbColType::decimal:
        return encodeDecimal(column.text(), out);
    default:
        return 0;
    }
}

int tbEncodeCols(std::span<const tbColValue> columns, std::span<std::byte> out)
{
    std::size_t length = 0;
    for (const tbColValue& column : columns) {
        const std::size_t size = encodeColumn(column, out.subspan(length));
        if (size == 0) return -1;
        length += size;
    }
    return static_cast<int>(length);
}
