/*
 * Compares ciphers, digests and key derivation with published answers, and checks that unusable
 * input is refused with false. The helpers turn hex digits, text and digests into byte vectors, so
 * that results and expectations compare directly. The last tests look at key material itself: how
 * it is drawn, compared and wiped.
 */
#include "platform/crypto.h"

#include <charconv>

static std::vector<std::byte> hex(std::string_view digits)
{
    // Two digits make a byte, so an odd last digit would be dropped.
    std::vector<std::byte> bytes(digits.size() / 2);
    for (std::size_t i = 0; i < bytes.size(); i++) {
        unsigned value = 0;
        // Digits that cannot be parsed leave `value` at 0 without an error, so a typing mistake
        // shows only as a mismatch.
        std::from_chars(&digits[2 * i], &digits[2 * i] + 2, value, 16);
        bytes[i] = static_cast<std::byte>(value);
    }
    return bytes;
}

static std::vector<std::byte> text(std::string_view characters)
{
    // The view of a literal ends before its terminating zero: "abc" gives 3 bytes.
    const auto bytes = std::as_bytes(std::span(characters));
    return {bytes.begin(), bytes.end()};
}

template <typename Bytes> static std::vector<std::byte> vectorOf(const Bytes& bytes)
{
    return {bytes.begin(), bytes.end()};
}

// NIST SP 800-38A, F.2: the same two blocks under keys of each size.
TEST(Crypto, AesGivesItsKnownAnswers)
{
    const std::pair<const char*, const char*> cases[] = {
        {"2b7e151628aed2a6abf7158809cf4f3c", "7649abac8119b246cee98e9b12e9197d5086cb9b507219ee95db113a917678b2"},
        {"8e73b0f7da0e6452c810f32b809079e562f8ead2522c6b7b",
         "4f021db243bc633d7178183a9fa071e8b4d9ada9ad7dedf4e5e738763f69145a"},
        {"603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4",
         "f58c4c04d6e5f1ba779eabfb5f7bfbd69cfc4e967edb808d679f777bc6702c7d"}};
    const std::vector<std::byte> clear = hex("6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51");
    AesVector vector;
    // The temporary vector lives until the end of this statement. It holds 16 bytes, and the
    // vector may not ask for more.
    std::copy_n(hex("000102030405060708090a0b0c0d0e0f").begin(), vector.size(), vector.begin());
    for (const auto& [keyDigits, encrypted] : cases) {
        const SecretKey key(hex(keyDigits));
        std::vector<std::byte> data = clear;
        // Padding adds a whole block even to whole blocks: 32 clear bytes become 48. The buffer
        // must have that room beforehand, as it is both input and output.
        data.resize(48);
        std::size_t size = 0;
        ASSERT_TRUE(aesEncrypt(key, vector, std::span(data).first(32), data, size));
        EXPECT_EQ(size, 48u);
        // The third block is padding, which the published answers do not cover.
        EXPECT_EQ(std::vector(data.begin(), data.begin() + 32), hex(encrypted));
        // Works in place over all 48 bytes and sets `size` back to 32.
        ASSERT_TRUE(aesDecrypt(key, vector, data, data, size));
        EXPECT_EQ(std::vector(data.begin(), data.begin() + static_cast<long>(size)), clear);
    }
}

TEST(Crypto, WhatCannotBeDecryptedIsRefused)
{
    const SecretKey key(std::size_t{16});
    std::vector<std::byte> data(48);
    std::size_t size = 0;
    EXPECT_FALSE(aesDecrypt(key, {}, data, data, size)) << "the padding is wrong";
    EXPECT_FALSE(aesDecrypt(key, {}, std::span(data).first(17), data, size)) << "no whole blocks";
    // 48 bytes with padding would need 64.
    EXPECT_FALSE(aesEncrypt(key, {}, data, data, size)) << "no room for the padding";
    EXPECT_FALSE(aesEncrypt(SecretKey(std::size_t{8}), {}, std::span(data).first(1), data, size)) << "no key for AES";
    EXPECT_FALSE(desEncryptBlocks(key, {}, data)) << "no key for DES";
    EXPECT_FALSE(desEncryptBlocks(SecretKey(std::size_t{8}), {}, std::span(data).first(7))) << "no whole block";
}

TEST(Crypto, ChecksumsGiveTheirKnownAnswers)
{
    Sha256 digest;
    ASSERT_TRUE(sha256(text("abc"), digest)); // FIPS 180
    EXPECT_EQ(vectorOf(digest), hex("ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"));
    ASSERT_TRUE(hmacSha256(text("Jefe"), text("what do ya want for nothing?"), digest)); // RFC 4231
    EXPECT_EQ(vectorOf(digest), hex("5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843"));
    // The size of `key` sets how much is derived. 64 bytes are two SHA-256 digests, so the step
    // from one derived block to the next is covered too.
    std::vector<std::byte> key(64);
    ASSERT_TRUE(pbkdf2Sha256(text("passwd"), text("salt"), 1, key)); // RFC 7914
    EXPECT_EQ(key, hex("55ac046e56e3089fec1691c22544b605f94185216dde0465e68b9d57c20dacbc"
                       "49ca9cccf179b645991664b39d77ef317c71b845b1e30bd509112041d3a19783"));
}

TEST(Crypto, RandomBytesDiffer)
{
    SecretKey one(SecretKey::longest), other(SecretKey::longest);
    ASSERT_TRUE(randomBytes(one.bytes()) && randomBytes(other.bytes()));
    EXPECT_FALSE(equalSecrets(one.bytes(), other.bytes()));
    EXPECT_TRUE(equalSecrets(one.bytes(), SecretKey(one).bytes()));
    // The first 31 bytes agree, but different lengths are never equal.
    EXPECT_FALSE(equalSecrets(one.bytes(), one.bytes().first(31)));
}

TEST(Crypto, KeysAreWipedWhenTheyGo)
{
    // The key is built in memory that the test owns, which can still be looked at after the
    // destructor has run.
    alignas(SecretKey) std::byte memory[sizeof(SecretKey)];
    const SecretKey* const key = new (memory) SecretKey(text("0123456789abcdef"));
    key->~SecretKey();
    const std::string_view left(reinterpret_cast<const char*>(memory), sizeof memory);
    // Looks for the first and the last four characters, so a wipe that misses either end is found.
    EXPECT_EQ(left.find("0123"), std::string_view::npos);
    EXPECT_EQ(left.find("cdef"), std::string_view::npos);
}
