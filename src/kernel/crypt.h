// AES for passwords, keys and verbs.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "platform/crypto.h"

enum KeySize : std::uint8_t { aes128 = 2, aes192 = 3, aes256 = 4 }; // times 8: the key's size in bytes

bool isAesAvailable();

// Derives a key from a text; all peers get the same key. 0, or 1 when the crypto library refuses.
[[nodiscard]] int genCryptoKey(KeySize size, std::string_view text, SecretKey& key);
[[nodiscard]] int genRandKey(KeySize size, SecretKey& key);

// CBC mode with block padding and an initialization vector of zeros. The output may overlay the input, and needs room
// for aesSize(input.size()) bytes to encrypt, and for input.size() bytes to decrypt. Results: 0: done; 1: the cipher
// failed; 2: no key, no data or too little room.
[[nodiscard]] int encryptData(const SecretKey& key, std::span<const std::byte> input, std::span<std::byte> output,
                              std::size_t& outputSize);
[[nodiscard]] int decryptData(const SecretKey& key, std::span<const std::byte> input, std::span<std::byte> output,
                              std::size_t& outputSize);

std::string showCryptoInfo();
std::string showAesTest(KeySize size);
