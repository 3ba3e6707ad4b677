// Keys that travel within verbs: the ones with which clients encipher their objects.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

struct SmSession;

enum class KeyWrap : std::uint8_t { encipher, decipher };
inline constexpr std::uint32_t wrappedKeyMark =
    0x4B455931;                          // the first four bytes of each such key; fixed: sent, stored
inline constexpr int cryptKeyFailed = 2; // the cipher has failed, or the deciphered key has no mark

// Wraps or unwraps a key, and returns 0 or cryptKeyFailed. In a session without encryption the key stays as it is.
[[nodiscard]] int smCryptKey(const SmSession& sess, KeyWrap operation, std::span<const std::byte> key,
                             std::vector<std::byte>& result);
