// Values as remote calls carry them: in units of four bytes, the highest byte first. Behind the end of the data a
// reader gives zeros and empty texts, and isComplete() is false.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "kernel/bytes.h"

constexpr std::size_t xdrPadded(std::size_t size) { return (size + 3) / 4 * 4; }

class XdrReader
{
public:
    XdrReader() = default;
    explicit XdrReader(std::span<const std::byte> data) : rest(data) {}

    std::uint32_t number()
    {
        const std::string_view bytes = fixed(4);
        return bytes.empty() ? 0 : be32(bytes.data());
    }
    std::uint64_t number64()
    {
        const std::uint64_t high = number();
        return high << 32 | number();
    }
    std::string_view text() { return fixed(number()); }
    std::string_view fixed(std::size_t size) // `size` bytes, with no length in front
    {
        isGood = isGood && size <= rest.size() && xdrPadded(size) <= rest.size();
        if (!isGood) return {};
        const std::string_view bytes(reinterpret_cast<const char*>(rest.data()), size);
        rest = rest.subspan(xdrPadded(size));
        return bytes;
    }
    bool isComplete() const { return isGood; }

private:
    std::span<const std::byte> rest;
    bool isGood = true;
};

class XdrWriter
{
public:
    XdrWriter& number(std::uint32_t value)
    {
        bytes.resize(bytes.size() + 4);
        putBe32(&bytes[bytes.size() - 4], value);
        return *this;
    }
    XdrWriter& number64(std::uint64_t value)
    {
        return number(static_cast<std::uint32_t>(value >> 32)).number(static_cast<std::uint32_t>(value));
    }
    XdrWriter& text(std::string_view value) { return number(static_cast<std::uint32_t>(value.size())).fixed(value); }
    XdrWriter& fixed(std::string_view value)
    {
        const std::byte* const start = reinterpret_cast<const std::byte*>(value.data());
        bytes.insert(bytes.end(), start, start + value.size());
        bytes.resize(xdrPadded(bytes.size()));
        return *this;
    }

    std::vector<std::byte> bytes;
};
