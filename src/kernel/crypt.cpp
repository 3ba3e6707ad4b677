// AES for the rest of the system. Making a key from a password is slow on purpose, so the keys are cached.
#include "kernel/crypt.h"

#include <algorithm>
#include <map>

#include "platform/mutex.h"

static constexpr AesVector zeros{};

// A value outside KeySize gives 0 bytes, which the users of the key treat as having no key.
static std::size_t bytesOf(KeySize size) { return size >= aes128 && size <= aes256 ? size * std::size_t{8} : 0; }

namespace
{
// Maps a keyed hash of a password to the longest key derived from it. The passwords themselves are
// not kept, and one entry serves all three key sizes.
struct KeyCache {
    PkMutex mutex{"kept keys"};
    std::map<Sha256, SecretKey> keys GUARDED_BY(mutex);

    bool find(const Sha256& name, SecretKey& key);
    void add(const Sha256& name, const SecretKey& key);
    std::size_t count();
};
} // namespace
static KeyCache& cache = *new KeyCache; // never destroyed: threads may use it until the process is gone

bool KeyCache::find(const Sha256& name, SecretKey& key)
{
    const Locked lock(mutex);
    const auto known = keys.find(name);
    if (known == keys.end()) return false;
    key = known->second;
    return true;
}

void KeyCache::add(const Sha256& name, const SecretKey& key)
{
    static constexpr std::size_t most = 10'000;
    const Locked lock(mutex);
    if (keys.size() >= most) {
        // A full cache gives up the entry that follows the new name in order, or the first one if
        // none follows. Since the names are hashes, this hits an arbitrary entry without any
        // record of use.
        const auto next = keys.upper_bound(name);
        keys.erase(next == keys.end() ? keys.begin() : next);
    }
    // Two threads can miss the same name and both derive its key. The second emplace changes
    // nothing, and both keys are equal.
    keys.emplace(name, key);
}

std::size_t KeyCache::count()
{
    const Locked lock(mutex);
    return keys.size();
}

static SecretKey randomKey(std::size_t size)
{
    SecretKey key(size);
    // An empty key tells the caller that no random bytes were to be had.
    return randomBytes(key.bytes()) ? key : SecretKey();
}

static bool deriveKey(std::string_view text, SecretKey& key)
{
    static constexpr std::string_view salt = "Korb AES"; // peers use the same salt and number of rounds
    static constexpr unsigned rounds = 10'000;
    key = SecretKey(SecretKey::longest);
    return pbkdf2Sha256(std::as_bytes(std::span(text)), std::as_bytes(std::span(salt)), rounds, key.bytes());
}

int genCryptoKey(KeySize size, std::string_view text, SecretKey& key)
{
    // Made once per process, so the names in the cache mean nothing in another one. If this fails,
    // the key stays empty and every later call returns 1.
    static const SecretKey secret = randomKey(SecretKey::longest);
    Sha256 name;
    if (secret.size() == 0 || !hmacSha256(secret.bytes(), std::as_bytes(std::span(text)), name)) return 1;
    SecretKey longest;
    // The cache's mutex is not held during the slow derivation, so other threads can go on finding
    // their keys.
    if (!cache.find(name, longest)) {
        if (!deriveKey(text, longest)) return 1;
        cache.add(name, longest);
    }
    // Shorter keys are the beginning of the longest one: aes128 takes its first 16 bytes. Peers
    // must cut the key in the same way to get the same result.
    key = SecretKey(longest.bytes().first(bytesOf(size)));
    return 0;
}

int genRandKey(KeySize size, SecretKey& key)
{
    key = randomKey(bytesOf(size));
    return key.size() ? 0 : 1;
}

int encryptData(const SecretKey& key, std::span<const std::byte> input, std::span<std::byte> output,
                std::size_t& outputSize)
{
    // Set first, so that a refused call reports no output.
    outputSize = 0;
    // Padding adds at least one byte, so 16 bytes of input need 32 bytes of room.
    if (key.size() == 0 || input.empty() || output.size() < aesSize(input.size())) return 2;
    return aesEncrypt(key, zeros, input, output, outputSize) ? 0 : 1;
}

int decryptData(const SecretKey& key, std::span<const std::byte> input, std::span<std::byte> output,
                std::size_t& outputSize)
{
    outputSize = 0;
    if (key.size() == 0 || input.empty() || output.size() < input.size()) return 2;
    return aesDecrypt(key, zeros, input, output, outputSize) ? 0 : 1;
}

// Whether known data gives the published result.
static bool givesKnownAnswer(KeySize size)
{
    static constexpr unsigned char answers[][16] = {
        {0x69, 0xc4, 0xe0, 0xd8, 0x6a, 0x7b, 0x04, 0x30, 0xd8, 0xcd, 0xb7, 0x80, 0x70, 0xb4, 0xc5, 0x5a},
        {0xdd, 0xa9, 0x7c, 0xa4, 0x86, 0x4c, 0xdf, 0xe0, 0x6e, 0xaf, 0x70, 0xa0, 0xec, 0x0d, 0x71, 0x91},
        {0x8e, 0xa2, 0xb7, 0xca, 0x51, 0x67, 0x45, 0xbf, 0xea, 0xfc, 0x49, 0x90, 0x4b, 0x49, 0x60, 0x89}};
    SecretKey key(bytesOf(size));
    if (key.size() == 0) return false;
    // The key counts up as 00, 01, 02 and so on, and the clear text below is 00, 11, 22 up to FF.
    // The answers hold only for these inputs.
    for (std::size_t i = 0; i < key.size(); i++) key.bytes()[i] = static_cast<std::byte>(i);
    std::array<std::byte, 16> clear;
    for (std::size_t i = 0; i < clear.size(); i++) clear[i] = static_cast<std::byte>(i * 0x11);
    std::array<std::byte, 32> data;
    std::size_t length = 0;
    if (encryptData(key, clear, data, length) || length != data.size()) return false;
    // The rows of answers stand in the order of KeySize, starting with aes128.
    const auto answer = std::as_bytes(std::span(answers[size - aes128]));
    // Only the first of the two encrypted blocks is compared, as the second holds just padding.
    // Decrypting in place also tests that output may overlay input.
    return std::equal(answer.begin(), answer.end(), data.begin()) && decryptData(key, data, data, length) == 0 &&
           length == clear.size() && std::equal(clear.begin(), clear.end(), data.begin());
}

bool isAesAvailable()
{
    // The test runs once, with the shortest key, and its result is kept for the life of the
    // process.
    static const bool isAvailable = givesKnownAnswer(aes128);
    return isAvailable;
}

std::string showCryptoInfo()
{
    return "Crypto library: " + cryptoLibraryName() + "\nAES is " + (isAesAvailable() ? "" : "not ") + "available\n" +
           std::to_string(cache.count()) + " keys of passwords are remembered";
}

std::string showAesTest(KeySize size)
{
    // Runs the test anew at each call. A size outside KeySize shows 0 bits and "wrong".
    return "AES with " + std::to_string(8 * bytesOf(size)) + " bits: the test data came out " +
           (givesKnownAnswer(size) ? "right" : "wrong");
}
