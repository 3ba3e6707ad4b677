/*
 * Derives AES keys from texts or at random, encrypts and decrypts buffers with them, and checks
 * sizes and return codes. A key must come first, since an empty SecretKey is refused with 2, as
 * are missing data and a target that is too small.
 */
#include "kernel/crypt.h"

#include <thread>

#include "output/dump.h"
#include "output/stream.h"

// All peers must make the same keys.
TEST(Crypt, KeysOfTextsAreFixed)
{
    static const std::string expected = "2234F7DBA86DCFD8E0E0CC535CF294FBAA9B2055D64749C24E92D19A0FDAC316";
    std::vector<std::thread> threads;
    // Each size is made twice at the same time, which also shows that threads can derive keys side
    // by side.
    for (const KeySize size : {aes128, aes192, aes256, aes128, aes192, aes256})
        threads.emplace_back([size] {
            SecretKey key;
            ASSERT_EQ(genCryptoKey(size, "SECRET", key), 0);
            // A size counts units of 64 bits, or 16 hexadecimal digits: aes192 is 3 and takes 48
            // digits. The shorter keys are thus the beginning of the longest.
            EXPECT_EQ(hexDump(key.bytes(), dumpHex), expected.substr(0, size * std::size_t{16}));
        });
    for (std::thread& thread : threads) thread.join();
    SecretKey key, other;
    ASSERT_EQ(genCryptoKey(aes128, "", key), 0);
    ASSERT_EQ(genRandKey(aes128, other), 0);
    EXPECT_EQ(other.size(), 16u);
    EXPECT_FALSE(equalSecrets(key.bytes(), other.bytes()));
}

TEST(Crypt, DataComesBackWithTheRightKeyOnly)
{
    SecretKey key, other;
    ASSERT_EQ(genRandKey(aes128, key), 0);
    ASSERT_EQ(genCryptoKey(aes128, "other", other), 0);
    // Padding is added even to full blocks, so 16 bytes become 32, and 100 become 112.
    for (const auto& [clearSize, encryptedSize] :
         {std::pair<std::size_t, std::size_t>{1, 16}, {16, 32}, {32, 48}, {100, 112}}) {
        const std::vector<std::byte> clear(clearSize, std::byte{7});
        std::vector<std::byte> data(encryptedSize);
        std::size_t size = 0;
        ASSERT_EQ(encryptData(key, clear, data, size), 0);
        EXPECT_EQ(size, encryptedSize);
        std::vector<std::byte> copy = data;
        const int rc = decryptData(other, copy, copy, size);
        copy.resize(size);
        EXPECT_TRUE(rc == 1 || copy != clear) << "the padding can be right by chance";
        ASSERT_EQ(decryptData(key, data, data, size), 0);
        // This also shrinks the buffer to the clear size, which the next encryption needs in order
        // to fail.
        data.resize(size);
        EXPECT_EQ(data, clear);
        EXPECT_EQ(encryptData(key, clear, data, size), 2) << "no room for the padding";
        EXPECT_EQ(encryptData(SecretKey(), clear, data, size), 2) << "no key";
        EXPECT_EQ(decryptData(key, {}, data, size), 2) << "no data";
    }
}

TEST(Crypt, TheDisplaysTellThatAllIsWell)
{
    for (const KeySize size : {aes128, aes192, aes256})
        EXPECT_EQ(showAesTest(size), "AES with " + std::to_string(64 * size) + " bits: the test data came out right");
}
