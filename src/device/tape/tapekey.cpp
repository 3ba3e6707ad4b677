/*
 * Wraps the random key that encrypts a volume's data in a second key derived from the volume's
 * name, and packs it into a record to be stored. tapeMakeKey() builds the record and tapeReadKey()
 * undoes it, so both must get the same name. tapeManagedKey() makes a record that holds no key,
 * and tapeKeyMethodOf() tells the kinds apart.
 */
#include "device/tape/tapekey.h"

#include "kernel/bytes.h"
#include "kernel/crypt.h"

static constexpr std::size_t keyAt = 24, longestName = 32;

static constexpr std::uint16_t ownMethod = 4, ofSystem = 2, ofLibrary = 3; // fixed: stored

TapeKeyMethod tapeKeyMethodOf(std::string_view record)
{
    // A record too short to be valid counts as own, so that tapeReadKey() rejects it instead of
    // taking the volume for unencrypted.
    const std::uint16_t method = record.size() < keyAt ? std::uint16_t{0} : be16(record.data() + 2);
    if (method == ofSystem || method == ofLibrary) return TapeKeyMethod::managed;
    return record.empty() ? TapeKeyMethod::none : TapeKeyMethod::own;
}

std::string tapeManagedKey()
{
    std::string record(keyAt, '\0');
    putBe16(&record[2], ofSystem);
    return record;
}

static bool keyOfName(const std::string& volume, SecretKey& key)
{
    std::string text = volume;
    // Pads with zeros or cuts to 32 bytes. Another length would derive other keys and make stored
    // records unreadable.
    text.resize(longestName);
    return genCryptoKey(aes256, text, key) == 0;
}

bool tapeMakeKey(const std::string& volume, SecretKey& key, std::string& record)
{
    SecretKey wrapping;
    record.assign(keyAt + aesSize(SecretKey::longest), '\0');
    std::size_t size = 0;
    if (genRandKey(aes256, key) || !keyOfName(volume, wrapping) ||
        encryptData(wrapping, key.bytes(), std::as_writable_bytes(std::span(record)).subspan(keyAt), size))
        return false;
    putBe16(&record[2], ownMethod);
    putBe16(&record[4], 1);
    putBe16(&record[6], 1);
    putBe16(&record[10], static_cast<std::uint16_t>(size));
    record.resize(keyAt + size);
    return true;
}

bool tapeReadKey(const std::string& volume, std::string_view record, SecretKey& key)
{
    key = SecretKey();
    if (record.empty() || tapeKeyMethodOf(record) == TapeKeyMethod::managed) return true;
    if (record.size() < keyAt || be16(&record[2]) != ownMethod) return false;
    const std::size_t begin = keyAt + be16(&record[8]), size = be16(&record[10]);
    // The first test keeps the subtraction in the second from wrapping below zero.
    if (begin > record.size() || size > record.size() - begin) return false;
    SecretKey wrapping;
    std::array<std::byte, 2 * SecretKey::longest> clear{};
    std::size_t found = 0;
    const bool isRead = size <= clear.size() && keyOfName(volume, wrapping) &&
                        decryptData(wrapping, std::as_bytes(std::span(record)).subspan(begin, size), clear, found) == 0;
    if (isRead && found == SecretKey::longest) key = SecretKey(std::span(clear).first(found));
    wipeMemory(clear);
    return key.size() != 0;
}
