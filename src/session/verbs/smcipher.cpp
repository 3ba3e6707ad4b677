// Enciphers sessions' messages.
#include "session/verbs/smcipher.h"

#include "kernel/convert.h"
#include "kernel/crypt.h"
#include "kernel/des.h"
#include "kernel/strings.h"

// Makes the keys for sessions and passwords, and enciphers and deciphers data with them. The
// routines that make keys choose AES or DES, mostly by a flag; smEncrypt and smDecrypt see the
// choice from the key's size alone, so a key of another size fails. Results are usable only when a
// routine returns true.
static constexpr std::byte verifierMark{0x5A}; // turns the old key into one that enciphers a new password; peers agree

bool smPasswordKey(std::string_view password, bool aes, SecretKey& key)
{
    std::string upper = strUpper(password);
    const bool made = aes ? genCryptoKey(aes128, upper, key) == 0 : desEncodeKey(upper, key) == 0;
    // Wipes the copy of the password before returning, also when no key was made.
    wipeMemory(std::as_writable_bytes(std::span(upper)));
    return made;
}

bool smEbcdicKey(std::string_view password, SecretKey& key)
{
    // Upper case comes first, while the text is still ASCII.
    std::string text = strUpper(password);
    cvtAsciiToEbcdicAll(text);
    const bool made = desEncodeKey(text, key) == 0;
    wipeMemory(std::as_writable_bytes(std::span(text)));
    return made;
}

bool smRandomKey(bool aes, SecretKey& key) { return aes ? genRandKey(aes128, key) == 0 : desGenRandomKey(key) == 0; }

bool smVerifierKey(std::string_view oldPassword, bool aes, SecretKey& key)
{
    if (!smPasswordKey(oldPassword, aes, key)) return false;
    // The mark has four bits set, so the parity of each byte stays as it was: 0x41 becomes 0x1B,
    // both with an even number of ones.
    for (std::byte& part : key.bytes()) part ^= verifierMark;
    return true;
}

bool smEncrypt(const SecretKey& key, std::span<const std::byte> data, std::vector<std::byte>& result)
{
    if (key.size() == aesKeySize) {
        // Makes room for the padded result first; the cipher then reports the size that it used.
        result.resize(aesSize(data.size()));
        std::size_t size = 0;
        if (encryptData(key, data, result, size) != 0) return false;
        result.resize(size);
        return true;
    }
    result.assign(data.begin(), data.end());
    return key.size() == desKeySize && desEncodeData(key, desEncrypt, result) == 0;
}

bool smDecrypt(const SecretKey& key, std::span<const std::byte> data, std::vector<std::byte>& result)
{
    result.assign(data.begin(), data.end());
    if (key.size() == aesKeySize) {
        std::size_t size = 0;
        if (decryptData(key, data, result, size) != 0) return false;
        result.resize(size);
        return true;
    }
    return key.size() == desKeySize && desEncodeData(key, desDecrypt, result) == 0;
}
