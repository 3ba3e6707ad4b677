// AES for passwords, keys and verbs. Keys are values: copy them where they are needed, they are wiped when they go.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "platform/crypto.h"

enum KeySize : std::uint8_t { aes128 = 2, aes192 = 3, aes256 = 4 }; // fixed

bool IsAesAvailable();

// The key that a text stands for, the same one on all peers: PBKDF2 with HMAC-SHA256, the salt "Korb AES" and 10000
// rounds, which take some milliseconds. Keys made before are remembered, but not their texts. 0, or 1 when the crypto
// library refuses.
[[nodiscard]] int GenCryptoKey(KeySize size, std::string_view text, SecretKey& key);
[[nodiscard]] int GenRandKey(KeySize size, SecretKey& key);

// CBC mode with block padding and a start vector of zeros, which peers expect. The output may lie in the place of the
// input; it needs room for aesSize(input.size()) bytes, and when decrypting for as many as the input has. 0; 1: the
// cipher failed, most often for a wrong key; 2: no key, no data or too little room.
[[nodiscard]] int EncryptData(const SecretKey& key, std::span<const std::byte> input, std::span<std::byte> output,
                              std::size_t& outputSize);
[[nodiscard]] int DecryptData(const SecretKey& key, std::span<const std::byte> input, std::span<std::byte> output,
                              std::size_t& outputSize);

std::string ShowCryptoInfo();          // in whole lines
std::string ShowAesTest(KeySize size); // encrypts known data and compares
