// Calls the machine's crypto library.
#include "platform/crypto.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>
#include <openssl/hmac.h>
#include <openssl/rand.h>

#include <algorithm>
#include <limits>
#include <memory>

namespace
{
// The values are those that EVP_CipherInit_ex2 expects for its direction: 1 encrypts, 0 decrypts.
enum Way { decrypting = 0, encrypting = 1 };
}

static const unsigned char* octets(const std::byte* bytes) { return reinterpret_cast<const unsigned char*>(bytes); }
static unsigned char* octets(std::byte* bytes) { return reinterpret_cast<unsigned char*>(bytes); }

// The library's routines take sizes as int.
static bool isCountable(std::size_t size) { return size <= std::numeric_limits<int>::max() - SecretKey::longest; }

// A size of 40 becomes 0: bytes() is then empty, and aesFor finds no cipher for the key.
SecretKey::SecretKey(std::size_t size) : itsSize(size <= longest ? size : 0) {}

// The other constructor runs first, so itsSize is already limited when the bytes are copied. Of a
// key that is too long, nothing is copied.
SecretKey::SecretKey(std::span<const std::byte> bytes) : SecretKey(bytes.size())
{
    std::copy_n(bytes.begin(), itsSize, storage.begin());
}

// Wipes the whole storage, whatever itsSize says.
SecretKey::~SecretKey() { wipeMemory(storage); }

// A plain memset before the end of an object's life may be optimized away; OPENSSL_cleanse is not.
void wipeMemory(std::span<std::byte> memory) { OPENSSL_cleanse(memory.data(), memory.size()); }

bool equalSecrets(std::span<const std::byte> one, std::span<const std::byte> other)
{
    // The sizes are compared first, since CRYPTO_memcmp reads the same number of bytes from both.
    // Only the content is compared in constant time, not the length.
    return one.size() == other.size() && CRYPTO_memcmp(one.data(), other.data(), one.size()) == 0;
}

bool randomBytes(std::span<std::byte> buffer)
{
    return isCountable(buffer.size()) && RAND_bytes(octets(buffer.data()), static_cast<int>(buffer.size())) == 1;
}

bool sha256(std::span<const std::byte> data, Sha256& digest)
{
    // Fetched once and kept for the life of the process, because each fetch searches the library's
    // providers.
    static const EVP_MD* const method = EVP_MD_fetch(nullptr, "SHA256", nullptr);
    return EVP_Digest(data.data(), data.size(), octets(digest.data()), nullptr, method, nullptr) == 1;
}

bool hmacSha256(std::span<const std::byte> key, std::span<const std::byte> data, Sha256& digest)
{
    // Only the key's size is passed as int, so the data's size needs no check.
    return isCountable(key.size()) && HMAC(EVP_sha256(), key.data(), static_cast<int>(key.size()), octets(data.data()),
                                           data.size(), octets(digest.data()), nullptr);
}

bool pbkdf2Sha256(std::span<const std::byte> password, std::span<const std::byte> salt, unsigned rounds,
                  std::span<std::byte> result)
{
    for (const std::size_t size : {password.size(), salt.size(), result.size()})
        if (!isCountable(size)) return false;
    return PKCS5_PBKDF2_HMAC(reinterpret_cast<const char*>(password.data()), static_cast<int>(password.size()),
                             octets(salt.data()), static_cast<int>(salt.size()), static_cast<int>(rounds), EVP_sha256(),
                             static_cast<int>(result.size()), octets(result.data())) == 1;
}

static const EVP_CIPHER* aesFor(const SecretKey& key)
{
    static const EVP_CIPHER* const aes128 = EVP_CIPHER_fetch(nullptr, "AES-128-CBC", nullptr);
    static const EVP_CIPHER* const aes192 = EVP_CIPHER_fetch(nullptr, "AES-192-CBC", nullptr);
    static const EVP_CIPHER* const aes256 = EVP_CIPHER_fetch(nullptr, "AES-256-CBC", nullptr);
    // The key's size alone chooses the variant. Any other size gives null, which runCipher turns
    // into false.
    return key.size() == 16 ? aes128 : key.size() == 24 ? aes192 : key.size() == 32 ? aes256 : nullptr;
}

// Does a whole message in one go. `result` must have room for what the cipher writes, which the
// callers check, and resultSize is set only on success.
static bool runCipher(Way way, const EVP_CIPHER* cipher, bool withPadding, const SecretKey& key,
                      std::span<const std::byte> vector, std::span<const std::byte> data, std::byte* result,
                      std::size_t& resultSize)
{
    const std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> context(EVP_CIPHER_CTX_new(), EVP_CIPHER_CTX_free);
    if (!cipher || !context || !isCountable(data.size())) return false;
    unsigned char* const to = octets(result);
    int size = 0, lastSize = 0;
    // The last step writes behind what the update wrote. Encrypting 20 bytes with padding, the
    // update writes 16 and the last step 16 more, so resultSize is 32. Decrypting those, the last
    // step checks the padding and fails if it is malformed.
    if (!EVP_CipherInit_ex2(context.get(), cipher, octets(key.bytes().data()), octets(vector.data()), way, nullptr) ||
        !EVP_CIPHER_CTX_set_padding(context.get(), withPadding) ||
        !EVP_CipherUpdate(context.get(), to, &size, octets(data.data()), static_cast<int>(data.size())) ||
        !EVP_CipherFinal_ex(context.get(), to + size, &lastSize))
        return false;
    resultSize = static_cast<std::size_t>(size + lastSize);
    return true;
}

bool aesEncrypt(const SecretKey& key, const AesVector& vector, std::span<const std::byte> data,
                std::span<std::byte> result, std::size_t& resultSize)
{
    // Padding is added even to whole blocks: 16 bytes of data need aesSize(16) = 32 bytes of room.
    return result.size() >= aesSize(data.size()) &&
           runCipher(encrypting, aesFor(key), true, key, vector, data, result.data(), resultSize);
}

bool aesDecrypt(const SecretKey& key, const AesVector& vector, std::span<const std::byte> data,
                std::span<std::byte> result, std::size_t& resultSize)
{
    // The data without its padding is shorter than the encrypted data, so this much room is
    // enough.
    return result.size() >= data.size() &&
           runCipher(decrypting, aesFor(key), true, key, vector, data, result.data(), resultSize);
}

// Runs DES as triple DES with the same key three times: the library has DES only if its legacy ciphers are installed.
static bool runDes(Way way, const SecretKey& key, const DesBlock& vector, std::span<std::byte> blocks)
{
    static const EVP_CIPHER* const cipher = EVP_CIPHER_fetch(nullptr, "DES-EDE3-CBC", nullptr);
    // The vector has the size of a DES block, 8 bytes, which is also the size of a DES key.
    if (key.size() != vector.size()) return false;
    SecretKey threeTimes(3 * key.size());
    // Bytes 0, 8 and 16 all become key byte 0, and so on up to 24 bytes. Triple DES encrypts,
    // decrypts and encrypts; with equal keys the first two steps cancel out, which leaves plain
    // DES.
    for (std::size_t i = 0; i < threeTimes.size(); i++) threeTimes.bytes()[i] = key.bytes()[i % key.size()];
    std::size_t size = 0;
    // Without padding the blocks keep their size and can be changed in place. A size that is no
    // multiple of 8 makes the last step fail.
    return runCipher(way, cipher, false, threeTimes, vector, blocks, blocks.data(), size);
}

bool desEncryptBlocks(const SecretKey& key, const DesBlock& vector, std::span<std::byte> blocks)
{
    return runDes(encrypting, key, vector, blocks);
}

bool desDecryptBlocks(const SecretKey& key, const DesBlock& vector, std::span<std::byte> blocks)
{
    return runDes(decrypting, key, vector, blocks);
}

std::string cryptoLibraryName() { return OpenSSL_version(OPENSSL_VERSION); }
