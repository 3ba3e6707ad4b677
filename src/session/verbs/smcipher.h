// The cipher that two peers share: AES when both have it, else DES.
#pragma once

#include <cstddef>
#include <span>
#include <string_view>
#include <vector>

#include "platform/crypto.h"

inline constexpr std::size_t aesKeySize = 16, desKeySize = 8;

// These routines make keys. False: the crypto library refuses. Passwords are converted to upper case first.
[[nodiscard]] bool smPasswordKey(std::string_view password, bool aes, SecretKey& key);
[[nodiscard]] bool smEbcdicKey(std::string_view password, SecretKey& key); // for clients of the former protocol level
[[nodiscard]] bool smRandomKey(bool aes, SecretKey& key);                  // also for challenges
// Makes the key that enciphers a new password while it is sent.
[[nodiscard]] bool smVerifierKey(std::string_view oldPassword, bool aes, SecretKey& key);

// Encipher and decipher. False: there is no key, or the cipher fails.
[[nodiscard]] bool smEncrypt(const SecretKey& key, std::span<const std::byte> data, std::vector<std::byte>& result);
[[nodiscard]] bool smDecrypt(const SecretKey& key, std::span<const std::byte> data, std::vector<std::byte>& result);
