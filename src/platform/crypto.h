// Ciphers, checksums and random bytes, from the machine's crypto library. False: the library has refused, and the
// output is undefined.
#pragma once

#include <array>
#include <cstddef>
#include <span>
#include <string>

// A key of up to 32 bytes, which are wiped when the object is destroyed. A longer key is taken as no key.
class SecretKey
{
public:
    static constexpr std::size_t longest = 32;

    SecretKey() = default;
    explicit SecretKey(std::size_t size); // zeros, to be filled
    explicit SecretKey(std::span<const std::byte> bytes);
    SecretKey(const SecretKey&) = default;
    SecretKey& operator=(const SecretKey&) = default;
    ~SecretKey();

    std::size_t size() const { return itsSize; }
    std::span<const std::byte> bytes() const { return {storage.data(), itsSize}; }
    std::span<std::byte> bytes() { return {storage.data(), itsSize}; }

private:
    std::array<std::byte, longest> storage{};
    std::size_t itsSize = 0;
};

void wipeMemory(std::span<std::byte> memory); // for passwords
// Takes the same time wherever the first difference is, so that an attacker learns nothing from it.
bool equalSecrets(std::span<const std::byte> one, std::span<const std::byte> other);
[[nodiscard]] bool randomBytes(std::span<std::byte> buffer);

using Sha256 = std::array<std::byte, 32>;
[[nodiscard]] bool sha256(std::span<const std::byte> data, Sha256& digest);
[[nodiscard]] bool hmacSha256(std::span<const std::byte> key, std::span<const std::byte> data, Sha256& digest);
[[nodiscard]] bool pbkdf2Sha256(std::span<const std::byte> password, std::span<const std::byte> salt, unsigned rounds,
                                std::span<std::byte> result);

// AES in CBC mode with block padding, by a key of 16, 24 or 32 bytes. `result` may be the same memory as `data`. For
// encryption it needs room for aesSize(data.size()) bytes.
using AesVector = std::array<std::byte, 16>;
constexpr std::size_t aesSize(std::size_t dataSize) { return dataSize / 16 * 16 + 16; }
[[nodiscard]] bool aesEncrypt(const SecretKey& key, const AesVector& vector, std::span<const std::byte> data,
                              std::span<std::byte> result, std::size_t& resultSize);
// False with a wrong key, except in about one of 256 cases.
[[nodiscard]] bool aesDecrypt(const SecretKey& key, const AesVector& vector, std::span<const std::byte> data,
                              std::span<std::byte> result, std::size_t& resultSize);

// DES in CBC mode over whole blocks of 8 bytes, in place, by a key of 8 bytes.
using DesBlock = std::array<std::byte, 8>;
[[nodiscard]] bool desEncryptBlocks(const SecretKey& key, const DesBlock& vector, std::span<std::byte> blocks);
[[nodiscard]] bool desDecryptBlocks(const SecretKey& key, const DesBlock& vector, std::span<std::byte> blocks);

std::string cryptoLibraryName(); // with its version
