// Byte order of numbers that are stored or sent, and texts as bytes.
#pragma once

#include <bit>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>

namespace bytes
{
// Copies the bytes because a number inside a record or message may lie at an address that is not
// aligned for T, where reading through a cast pointer would be undefined.
template <typename T> inline T load(const void* from)
{
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
}
template <typename T> inline void store(void* to, T value) { std::memcpy(to, &value, sizeof value); }
// One byte has no order. This overload lets big and little accept bytes too.
inline std::uint8_t swap(std::uint8_t value) { return value; }
inline std::uint16_t swap(std::uint16_t value) { return __builtin_bswap16(value); }
inline std::uint32_t swap(std::uint32_t value) { return __builtin_bswap32(value); }
inline std::uint64_t swap(std::uint64_t value) { return __builtin_bswap64(value); }
// Swapping is its own inverse, so the same function serves reading and writing. On a little-endian
// machine 0x12345678 becomes 0x78563412, which lies in memory as 12 34 56 78.
template <typename T> inline T big(T value) { return std::endian::native == std::endian::big ? value : swap(value); }
template <typename T> inline T little(T value)
{
    return std::endian::native == std::endian::little ? value : swap(value);
}
} // namespace bytes

// The caller must ensure that all bytes of the number can be read. From the bytes 01 02, be16
// makes 258 and le16 makes 513.
inline std::uint16_t be16(const void* from) { return bytes::big(bytes::load<std::uint16_t>(from)); }
inline std::uint32_t be32(const void* from) { return bytes::big(bytes::load<std::uint32_t>(from)); }
inline std::uint64_t be64(const void* from) { return bytes::big(bytes::load<std::uint64_t>(from)); }
inline std::uint16_t le16(const void* from) { return bytes::little(bytes::load<std::uint16_t>(from)); }
inline std::uint32_t le32(const void* from) { return bytes::little(bytes::load<std::uint32_t>(from)); }
inline std::uint64_t le64(const void* from) { return bytes::little(bytes::load<std::uint64_t>(from)); }

inline void putBe16(void* to, std::uint16_t value) { bytes::store(to, bytes::big(value)); }
inline void putBe32(void* to, std::uint32_t value) { bytes::store(to, bytes::big(value)); }
inline void putBe64(void* to, std::uint64_t value) { bytes::store(to, bytes::big(value)); }
inline void putLe16(void* to, std::uint16_t value) { bytes::store(to, bytes::little(value)); }
inline void putLe32(void* to, std::uint32_t value) { bytes::store(to, bytes::little(value)); }
inline void putLe64(void* to, std::uint64_t value) { bytes::store(to, bytes::little(value)); }

// The halves of an id or a count, as texts show them.
inline std::uint32_t highOf(std::uint64_t number) { return static_cast<std::uint32_t>(number >> 32); }
// The cast drops the upper 32 bits: of 0x0000000100000002 this gives 2, and highOf gives 1.
inline std::uint32_t lowOf(std::uint64_t number) { return static_cast<std::uint32_t>(number); }

// The result refers to the text's own memory and must not outlive it.
inline std::span<const std::byte> textAsBytes(std::string_view text) { return std::as_bytes(std::span(text)); }
// Nothing is copied here either, and no zero byte need follow the text, so its size must be passed
// along with it.
inline std::string_view bytesAsText(std::span<const std::byte> bytes)
{
    return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}
