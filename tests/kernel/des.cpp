/*
 * Checks DES on single blocks, on keys made from passwords and on data of 0 to 25 bytes.
 * Encryption works in place and keeps the length, so the bytes behind the last full block are
 * treated differently from the blocks.
 */
#include "kernel/des.h"

#include <numeric>

// Peers must compute the same results.
TEST(Des, GivesItsKnownAnswers)
{
    SecretKey key;
    ASSERT_EQ(desOpenKey(desBlock(0x133457799BBCDFF1), key), 0);
    DesBlock data = desBlock(0x0123456789ABCDEF);
    ASSERT_EQ(desEncodeData(key, desEncrypt, data, DesBlock{}), 0);
    EXPECT_EQ(data, desBlock(0x85E813540F0AB405));
    // A key needs eight bytes; seven are refused.
    EXPECT_EQ(desOpenKey(std::span(data).first(7), key), -1);

    SecretKey password;
    EXPECT_EQ(desEncodeKey("Now is the time for ", password), 0);
    EXPECT_TRUE(equalSecrets(password.bytes(), desBlock(0x0B37DCE4B22BDEFB)));
    EXPECT_EQ(desEncodeKey("", password), 0) << "an empty password has a key too";
}

TEST(Des, DataOfAnyLengthKeepsIt)
{
    SecretKey key;
    ASSERT_EQ(desGenRandomKey(key), 0);
    for (std::size_t length = 0; length < 26; length++) {
        std::vector<std::byte> clear(length + 1, std::byte{7}); // with one more byte, which must not change
        std::vector<std::byte> data = clear;
        ASSERT_EQ(desEncodeData(key, desEncrypt, std::span(data).first(length)), 0);
        EXPECT_TRUE(length < 8 || data != clear); // a single byte can stay the same by chance
        const std::size_t rest = length % 8;
        // The rest is combined by exclusive or with the last encrypted block, encrypted once more.
        // For 13 bytes the rest is 5 and that block starts at 13 - 5 - 8 = 0. Below 8 bytes there
        // is no such block, and desServiceVector takes its place.
        DesBlock before = desServiceVector;
        if (length >= 8) std::copy_n(data.begin() + static_cast<long>(length - rest - 8), 8, before.begin());
        ASSERT_EQ(desEncodeData(key, desEncrypt, before, DesBlock{}), 0);
        for (std::size_t i = 0; i < rest; i++) EXPECT_EQ(data[length - rest + i], before[i] ^ std::byte{7}) << length;
        ASSERT_EQ(desEncodeData(key, desDecrypt, std::span(data).first(length)), 0);
        EXPECT_EQ(data, clear);
    }
}
