// What clients, storage agents and servers tell of themselves when they sign on.
#pragma once

#include <algorithm>
#include <array>
#include <compare>
#include <cstddef>
#include <cstdint>
#include <span>

enum Capability : std::uint8_t { // bits of a peer's function map; fixed: sent
    canConverted = 3,
    canPlainCompression = 5,
    wantsUnicode = 6,
    canEnhancedSignOn = 8,
    canUserId = 10, // signs on as a node with an administrator's name and password
    canSubfileOffers = 12,
    canSubfiles = 13,
    canLanguages = 14,
    canNas = 16,
    isDatabaseServer = 16, // of a server: serves storage agents
    canCrc = 17,
    canLongNames = 18,
    canRetentionAnswer = 20,
    canRetention = 21,
    wantsXml = 23,
    canClientPortAnswer = 24,
    canAes = 25,
    isTrustedAdmin = 28,
    hasRetention = 31, // of a server
    canServerAes = 34,
    hasSharedObjects = 127, // of a server
};

class FunctionMap
{
public:
    static constexpr std::size_t size = 16;
    bool has(Capability bit) const { return (map[bit / 8] & mask(bit)) != std::byte{0}; }
    void set(Capability bit, bool on = true)
    {
        map[bit / 8] = on ? map[bit / 8] | mask(bit) : map[bit / 8] & ~mask(bit);
    }
    std::span<const std::byte> bytes() const { return map; }
    void assign(std::span<const std::byte> bytes) // what is missing is zero
    {
        map = {};
        std::copy_n(bytes.begin(), std::min(bytes.size(), size), map.begin());
    }

private:
    static constexpr std::byte mask(int bit) { return std::byte{0x80} >> (bit % 8); }
    std::array<std::byte, size> map{};
};

struct ClientLevel {
    std::uint16_t version = 0, release = 0, level = 0, sublevel = 0;
    friend auto operator<=>(const ClientLevel&, const ClientLevel&) = default;
};
