// The keys with which clients encrypt their objects, if the server manages them. They are encrypted with a key made
// from the node's id.
#include "inventory/im_private.h"
#include "kernel/crypt.h"
#include "kernel/des.h"
#include "kernel/strings.h"
#include "output/outmsg.h"

enum KeyCipher : char { byDes = 1, byAes = 2 }; // fixed: stored in front of the key

static std::span<std::byte> bytesOf(std::string& text) { return std::as_writable_bytes(std::span(text)); }

static std::string keyText(std::uint32_t node) // fixed, like the ciphers: stored keys depend on it
{
    return strFormat("%08x%08x", node, ~node);
}

static int cipherByDes(std::uint32_t node, DesOperation operation, std::string& text)
{
    SecretKey key;
    const int rc = desEncodeKey(keyText(node), key);
    return rc ? rc : desEncodeData(key, operation, bytesOf(text));
}

static int cipherByAes(std::uint32_t node, bool encrypts, std::string& text)
{
    SecretKey key;
    if (const int rc = genCryptoKey(aes128, keyText(node), key)) return rc;
    const std::size_t size = text.size();
    if (encrypts) text.resize(aesSize(size));
    std::size_t resultSize = 0;
    const std::span<std::byte> all = bytesOf(text);
    const int rc = (encrypts ? encryptData : decryptData)(key, all.first(size), all, resultSize);
    wipeMemory(all.subspan(rc ? 0 : resultSize));
    text.resize(rc ? 0 : resultSize);
    return rc;
}

static int answer(int rc, const char* what)
{
    if (rc) outDiagf(HERE, "Error %d %s data.", rc, what);
    return rc ? -1 : 0;
}

int imWrapEncryptionKey(std::uint32_t node, std::string_view key, std::string& wrapped)
{
    const KeyCipher cipher = isAesAvailable() ? byAes : byDes;
    wrapped.clear();
    wrapped.reserve(aesSize(key.size()) + 1); // no reallocation, which would leave a copy in memory
    wrapped = key;
    const int rc = cipher == byAes ? cipherByAes(node, true, wrapped) : cipherByDes(node, desEncrypt, wrapped);
    wrapped.insert(wrapped.begin(), cipher);
    return answer(rc, "encrypting");
}

int imUnwrapEncryptionKey(std::uint32_t node, std::string_view wrapped, std::string& key)
{
    const char cipher = wrapped.empty() ? 0 : wrapped[0];
    key = wrapped.substr(std::min<std::size_t>(1, wrapped.size()));
    if (cipher == byAes) return answer(cipherByAes(node, false, key), "decrypting");
    if (cipher == byDes) return answer(cipherByDes(node, desDecrypt, key), "decrypting");
    outDiagf(HERE, "Incorrect cipher type %d.", cipher);
    key.clear();
    return -1;
}
