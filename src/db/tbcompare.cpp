// Compares keys. The most frequent columns, short texts and small numbers, have a fast path.
#include "db/tbcol_private.h"

#include <cmath>

using namespace tbcol;

// Orders and hashes keys in the compact encoding without decoding them into values. tbCompareKeys
// handles leading columns from their first 8 bytes where it can, and at the first column that does
// not suit this it hands over to compareFrom, which parses the rest one by one. Both paths must
// give the same order, and keys that compare as equal must get the same hash. A column missing at
// the end counts as null in both.
static inline int order(auto a, auto b) { return (a > b) - (a < b); }

// The arguments of the sign test are swapped so that a negative number comes first. Among two
// negative ones the larger magnitude is the smaller number: -5 against -3 gives 1, turned into -1.
static int compareNumbers(const Column& a, const Column& b)
{
    if (const int result = order(isNegative(b), isNegative(a))) return result;
    const int result = order(magnitude(a), magnitude(b));
    return isNegative(a) ? -result : result;
}

// Compares real numbers. NaN is above all others.
static int compareReals(double a, double b)
{
    // Every < or > with a NaN is false, so order alone would call it equal to any number.
    return std::isnan(a) || std::isnan(b) ? order(std::isnan(a), std::isnan(b)) : order(a, b);
}

// Both sides must have `size` bytes. Words are compared with the first byte as the highest, which
// gives the order of unsigned bytes. The last word may overlap the one before: with 13 bytes the
// words start at 0 and 5, and the bytes read twice are already known to be equal.
static inline int compareCommonBytes(const std::byte* a, const std::byte* b, std::size_t size)
{
    if (size < 8) return order(bytes::swap(littleNumber({a, size})), bytes::swap(littleNumber({b, size})));
    for (std::size_t at = 0;; at = std::min(at + 8, size - 8)) {
        const std::uint64_t left = be64(a + at), right = be64(b + at);
        if (left != right) return left < right ? -1 : 1;
        if (at + 8 == size) return 0;
    }
}

// If one value is the beginning of the other, the shorter one is lower: "ab" comes before "abc".
static inline int compareBytes(std::span<const std::byte> a, std::span<const std::byte> b)
{
    const int result = compareCommonBytes(a.data(), b.data(), std::min(a.size(), b.size()));
    return result ? result : order(a.size(), b.size());
}

static std::span<const std::byte> withoutLeadingZeros(std::span<const std::byte> digits)
{
    while (!digits.empty() && digits[0] == std::byte{0}) digits = digits.subspan(1);
    return digits;
}

// Once leading zero bytes are gone, more bytes mean a larger magnitude: 12 30 (123) is below 01 23
// 40 (1234).
static int compareDecimals(const Column& a, const Column& b)
{
    if (const int result = order(isNegative(b), isNegative(a))) return result;
    const std::span left = withoutLeadingZeros(a.value), right = withoutLeadingZeros(b.value);
    const int result = left.size() != right.size() ? order(left.size(), right.size()) : compareBytes(left, right);
    return isNegative(a) ? -result : result;
}

// Different kinds are ordered by their place in Kind, so null is below all values and damaged
// columns are above them. Nulls, and markers of one kind, are equal.
static int compareColumns(const Column& a, const Column& b)
{
    if (a.kind != b.kind) return order(a.kind, b.kind);
    switch (a.kind) {
    case Kind::number:
        return compareNumbers(a, b);
    case Kind::real:
        return compareReals(realValue(a), realValue(b));
    case Kind::decimal:
        return compareDecimals(a, b);
    case Kind::text:
    case Kind::damaged:
        return compareBytes(a.value, b.value);
    default:
        return 0;
    }
}

static int compareFrom(int column, std::span<const std::byte> a, std::span<const std::byte> b, int columns)
{
    for (; column < columns; column++) {
        const Column left = firstColumn(a), right = firstColumn(b);
        const int result = compareColumns(left, right);
        // With a result of 0 both sides have the same marker, and later columns no longer count.
        if (result || isMarker(left)) return result;
        a = a.subspan(left.size);
        b = b.subspan(right.size);
    }
    return 0;
}

// Marks the first bytes of non-negative numbers of up to 4 bytes. Of two such numbers the longer one is larger.
static constexpr std::array<bool, 256> smallNumberHeads()
{
    std::array<bool, 256> result{};
    for (unsigned head = 0; head < 256; head++)
        result[head] = heads[head].kind == Kind::number && heads[head].valueSize <= 4 && !(head & negative);
    return result;
}

static constexpr std::array<bool, 256> isSmallNumber = smallNumberHeads();

static inline std::uint64_t firstWord(std::span<const std::byte> in)
{
    return in.size() >= 8 ? le64(in.data()) : littleNumber(in);
}

// Compares the first columns if both are short texts, or small numbers of one type; else returns false. Equal columns
// have the same length: `size` bytes.
static inline bool compareCommonColumns(std::span<const std::byte> a, std::span<const std::byte> b, int& result,
                                        std::size_t& size)
{
    const std::uint64_t left = firstWord(a), right = firstWord(b);
    const unsigned headA = left & 0xFF, headB = right & 0xFF;
    if (headA & headB & shortText) {
        const std::size_t sizeA = headA - shortText, sizeB = headB - shortText;
        // Long texts and columns that are cut off go to the slower path, which parses them fully.
        if (std::max(headA, headB) == longText || sizeA >= a.size() || sizeB >= b.size()) return false;
        result = compareBytes(a.subspan(1, sizeA), b.subspan(1, sizeB));
        size = 1 + sizeA;
        return true;
    }
    const std::size_t sizeA = headA >> 4, sizeB = headB >> 4;
    if (!isSmallNumber[headA] || !isSmallNumber[headB] || (headA ^ headB) & 7) return false;
    if (sizeA >= a.size() || sizeB >= b.size()) return false;
    const std::size_t unused = 8 * (7 - sizeA);
    // First bytes that differ here differ only in the length, and the encoders write no leading
    // zeros: 5 as 12 05 is below 300 as 22 2C 01. If they are equal, the shift drops what follows
    // the column and leaves its highest byte on top; the first byte below is the same on both
    // sides.
    result = headA != headB ? order(headA, headB) : order(left << unused, right << unused);
    size = 1 + sizeA;
    return true;
}

int tbCompareKeys(std::span<const std::byte> a, std::span<const std::byte> b, int columns)
{
    int column = 0, result = 0;
    std::size_t size = 0;
    for (; column < columns && !a.empty() && !b.empty(); column++) {
        if (!compareCommonColumns(a, b, result, size)) break;
        if (result) return result;
        a = a.subspan(size);
        b = b.subspan(size);
    }
    // Goes on at the column reached, since those before it are equal.
    return compareFrom(column, a, b, columns);
}

// Sign and type are left out, so 1 and -1 share a hash. Decimals must not be hashed by their bytes
// alone, as equal ones can differ in leading zeros. The standard promises equal std::hash results
// only within one run of the program.
static std::uint64_t hashValue(const Column& column)
{
    if (column.kind == Kind::number) return magnitude(column);
    if (column.kind != Kind::text) return 0; // other kinds are rare in keys
    return std::hash<std::string_view>()(bytesAsText(column.value));
}

std::uint32_t tbHashKey(std::span<const std::byte> key, int columns)
{
    std::uint64_t hash = 0;
    for (; columns > 0; columns--) {
        const Column next = firstColumn(key);
        hash = (hash ^ hashValue(next)) * 0x9E3779B97F4A7C15u;
        // The low bits of a product depend only on low bits of its factors, so the upper half is
        // mixed in before the result is cut to 32 bits.
        hash ^= hash >> 32;
        key = key.subspan(next.size);
    }
    return static_cast<std::uint32_t>(hash);
}
