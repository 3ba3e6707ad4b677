// DES: keys made from passwords, and encryption that keeps the length of data. Results are 0, or -1 after a failure.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "platform/crypto.h"

constexpr DesBlock desBlock(std::uint64_t value) // the value's bytes, the highest first
{
    DesBlock block{};
    for (std::size_t i = 0; i < block.size(); i++) block[i] = static_cast<std::byte>(value >> (56 - 8 * i));
    return block;
}

// The key that turns passwords into keys, and the initialization vector. Fixed: peers use the same values, and
// stored passwords depend on them.
inline constexpr DesBlock desServiceKey = desBlock(0x4B6F726220444553), desServiceVector = desBlock(0x5A5A5A5A5A5A5A5A);

[[nodiscard]] int desEncodeKey(std::string_view text, SecretKey& key); // the same text always gives the same key
[[nodiscard]] int desOpenKey(std::span<const std::byte> bytes, SecretKey& key); // `bytes`: the 8 bytes of the key
[[nodiscard]] int desGenRandomKey(SecretKey& key);

// Encrypts or decrypts in place.
enum DesOperation { desEncrypt = 0, desDecrypt = 1 };
[[nodiscard]] int desEncodeData(const SecretKey& key, DesOperation operation, std::span<std::byte> data,
                                const DesBlock& vector = desServiceVector);
