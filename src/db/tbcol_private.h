// Parses columns in the compact encoding.
//
// The first byte of a column in the compact encoding, in hexadecimal; n is the length of the value. Fixed:
//   00, 05, 06     null, high marker, low marker
//   n1, n2, n3     a number of 8, 16 or 32 bits: its magnitude in n bytes, the lowest first; + 08: it is negative
//   n4             a number of 64 bits in 1 to 8 bytes, the lowest first; n = 0 stands for 8. If there are more than 4,
//                  the bytes of the upper half come first, then the 4 bytes of the lower half
//   07, then 01    a real number in 8 bytes, the lowest first
//   n7, then 02    a packed decimal of n bytes, its last half byte empty; + 08: it is negative; n = 0: the next byte
//                  tells its length
//   80 to FE       a text of 0 to 126 bytes
//   FF             a longer text; the next two bytes tell its length, the lower one first
#pragma once

#include <array>

#include "db/tbcol.h"
#include "kernel/bytes.h"

namespace tbcol
{
inline constexpr unsigned negative = 0x08, extended = 0x07, realNumber = 1, packedDecimal = 2;
inline constexpr unsigned shortText = 0x80, longText = 0xFF;
inline constexpr std::size_t longestShortText = 126, longestText = 32767;

enum class Kind : std::uint8_t { low, null, number, real, decimal, text, damaged, high }; // in sort order

struct Column {
    Kind kind;
    unsigned head;
    std::span<const std::byte> value;
    std::size_t size; // including the bytes before the value
};

struct Head {
    Kind kind = Kind::damaged; // `damaged` also stands for a column whose length is not in the first byte
    std::uint8_t valueSize = 0;
};

constexpr std::array<Head, 256> simpleHeads()
{
    std::array<Head, 256> heads;
    heads[0] = {Kind::null, 0};
    heads[5] = {Kind::high, 0};
    heads[6] = {Kind::low, 0};
    for (std::uint8_t size = 0; size <= longestShortText; size++) heads[shortText + size] = {Kind::text, size};
    for (unsigned type = 1, width = 1; type <= 3; type++, width *= 2)
        for (std::uint8_t size = 0; size <= width; size++)
            heads[type + 16 * size] = heads[type + 16 * size + negative] = {Kind::number, size};
    for (std::uint8_t size = 1; size <= 8; size++) heads[4 + 16 * (size % 8)] = {Kind::number, size};
    return heads;
}

inline constexpr std::array<Head, 256> heads = simpleHeads();

inline unsigned valueOf(std::byte byte) { return std::to_integer<unsigned>(byte); }

inline Column takeColumn(Kind kind, std::span<const std::byte> in, std::size_t start, std::size_t size)
{
    if (in.size() < start + size) [[unlikely]]
        return {Kind::damaged, valueOf(in[0]), in, in.size()};
    return {kind, valueOf(in[0]), in.subspan(start, size), start + size};
}

Column firstUnusualColumn(std::span<const std::byte> in);

inline Column firstColumn(std::span<const std::byte> in)
{
    if (in.empty()) return {Kind::null, 0, in, 0}; // older rows and keys have fewer columns
    const Head head = heads[valueOf(in[0])];
    return head.kind == Kind::damaged ? firstUnusualColumn(in) : takeColumn(head.kind, in, 1, head.valueSize);
}

inline bool isMarker(const Column& column) { return column.kind == Kind::high || column.kind == Kind::low; }
inline bool isNegative(const Column& column) { return column.head & negative; }

// Up to 8 bytes, the lowest first.
inline std::uint64_t littleNumber(std::span<const std::byte> bytes)
{
    const std::size_t size = bytes.size();
    if (size >= 4) return le32(&bytes[0]) | std::uint64_t{le32(&bytes[size - 4])} << 8 * (size - 4);
    if (size == 0) return 0;
    const auto placed = [&](std::size_t i) { return std::to_integer<std::uint64_t>(bytes[i]) << 8 * i; };
    return placed(0) | placed(size / 2) | placed(size - 1);
}

inline std::uint64_t magnitude(const Column& column)
{
    const std::size_t size = column.value.size();
    if (size <= 4) return littleNumber(column.value);
    return littleNumber(column.value.first(size - 4)) << 32 | le32(&column.value[size - 4]);
}

inline double realValue(const Column& column) { return std::bit_cast<double>(le64(column.value.data())); }
} // namespace tbcol
