// Column values, of which the rows, keys and search bounds of all tables consist. There are two encodings: the compact
// one of pages and log records, and the one between storage agents and their server.
#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "kernel/date.h"
#include "output/dump.h"

enum class TbColType : std::uint8_t { // fixed up to `text`: these are sent
    null = 0,
    u8 = 1,
    u16 = 2,
    u32 = 3,
    u64 = 4,
    high = 5, // a marker that is sorted above all values of its column
    low = 6,  // a marker below all values
    text = 128,
    real, // `real` and `decimal` exist in temporary tables only
    decimal,
};

// One column. Numbers are stored by value, texts by reference: the creator of a row must keep its texts. Tables sort
// 16-bit and 32-bit numbers as signed.
class TbColValue
{
public:
    constexpr TbColValue() = default; // null
    constexpr TbColValue(std::nullptr_t) {}
    constexpr TbColValue(std::uint8_t value) : integer(value), columnType(TbColType::u8) {}
    constexpr TbColValue(std::uint16_t value) : integer(value), columnType(TbColType::u16) {}
    constexpr TbColValue(std::uint32_t value) : integer(value), columnType(TbColType::u32) {}
    constexpr TbColValue(std::uint64_t value) : integer(value), columnType(TbColType::u64) {}
    constexpr TbColValue(std::string_view value) : TbColValue(value, TbColType::text) {}
    constexpr TbColValue(const char* value) : TbColValue(std::string_view(value)) {}
    TbColValue(const std::string& value) : TbColValue(std::string_view(value)) {}
    TbColValue(const Date& value) : TbColValue(std::string_view(reinterpret_cast<const char*>(&value), sizeof value)) {}
    TbColValue(const std::string&&) = delete; // the text would not exist when the row is used
    TbColValue(const Date&&) = delete;

    // Two digits per byte; the last half byte is the sign: 0xC, or 0xD for a negative number.
    static constexpr TbColValue decimal(std::string_view packed) { return {packed, TbColType::decimal}; }
    static constexpr TbColValue real(double value) { return {value, TbColType::real}; }
    static constexpr TbColValue highMarker() { return {0.0, TbColType::high}; }
    static constexpr TbColValue lowMarker() { return {0.0, TbColType::low}; }

    constexpr TbColType type() const { return columnType; }
    constexpr bool isNull() const { return columnType == TbColType::null; }

    // The getters below return 0 or an empty value when the column has another type.
    constexpr std::uint64_t number() const { return columnType <= TbColType::u64 ? integer : 0; }
    constexpr double real() const { return columnType == TbColType::real ? floating : 0; }
    constexpr std::string_view text() const { return hasBytes() ? std::string_view(bytes, size) : std::string_view(); }
    Date date() const;

private:
    constexpr TbColValue(std::string_view value, TbColType type)
        : bytes(value.data()), size(static_cast<std::uint32_t>(std::min<std::size_t>(value.size(), UINT32_MAX))),
          columnType(type)
    {
    }
    constexpr TbColValue(double value, TbColType type) : floating(value), columnType(type) {}
    constexpr bool hasBytes() const { return columnType == TbColType::text || columnType == TbColType::decimal; }

    union {
        std::uint64_t integer = 0;
        double floating;
        const char* bytes;
    };
    std::uint32_t size = 0;
    TbColType columnType = TbColType::null;
};
static_assert(sizeof(TbColValue) == 16);

inline constexpr int tbMaxColumns = 50;             // of a stored row
inline constexpr std::size_t tbMaxTextBytes = 1950; // of a text that is sent

// The encoders return the length; -1: the columns do not fit or cannot be encoded.
[[nodiscard]] int tbEncodeCols(std::span<const TbColValue> columns, std::span<std::byte> out);
[[nodiscard]] int tbNetEncodeCols(std::span<const TbColValue> columns, std::span<std::byte> out);

// The decoders copy the texts and return their total length, or -1 when the input is damaged, or has more columns or
// texts than there is room for. Columns that are missing at the end become null, like those without a bit in `wanted`.
inline constexpr std::uint64_t tbAllColumns = UINT64_MAX;
[[nodiscard]] int tbDecodeCols(std::span<const std::byte> in, std::span<TbColValue> columns, std::span<char> texts,
                               std::uint64_t wanted = tbAllColumns);
[[nodiscard]] int tbNetDecodeCols(std::span<const std::byte> in, std::span<TbColValue> columns, std::span<char> texts);

// All routines below work on the compact encoding.

// -1, 0 or +1: the first columns of a are below, equal to or above those of b. The comparison ends at a marker.
int tbCompareKeys(std::span<const std::byte> a, std::span<const std::byte> b, int columns);

std::uint32_t tbHashKey(std::span<const std::byte> key, int columns);

[[nodiscard]] int tbEncodedLen(std::span<const std::byte> encoded, int columns); // of the first columns; -1: damaged

// Writes markers that come after all values of as many key columns. Returns the number of bytes; -1: no room.
[[nodiscard]] int tbSetHighKey(std::span<std::byte> out, int columns);

// The number of columns, or -1 when this is no valid stored row.
[[nodiscard]] int tbCheckEncodedRow(std::span<const std::byte> encoded);

// "(2A000000)(Null)(name)": numbers are shown as bytes.
std::string tbFormatKey(std::span<const std::byte> key, HexDumpMode textMode);
