/*
 * Builds and takes apart single records of export streams, and enciphers the secrets in them.
 * XiRecordBuilder starts with a zeroed fixed part, appends texts behind it while noting their
 * places in the fixed part, and enters the total length last. XiRecordFields does the reverse with
 * bounds checks: a field outside of the record clears isSound and reading can go on, so the caller
 * looks at isSound after the last field. xiProtect and xiRecover derive the same key from the
 * owner and the size of the secret.
 */
#include "export/xirecord.h"

#include "kernel/bytes.h"
#include "kernel/convert.h"
#include "kernel/crypt.h"
#include "kernel/des.h"
#include "kernel/secretoptions.h"
#include "session/verbs/verb.h"

// ---- Writing -------------------------------------------------------------------------------------------------------

XiRecordBuilder::XiRecordBuilder(XiType type, std::size_t fixedSize) : bytes(fixedSize), fixedSize(fixedSize)
{
    // Bytes 0 and 1 stay zero until finish knows the length. A field that is not put stays zero as
    // well.
    bytes[2] = static_cast<std::byte>(type);
    bytes[3] = xiMagic;
}

void XiRecordBuilder::put(std::size_t offset, std::uint16_t value) { putBe16(&bytes[offset], value); }
void XiRecordBuilder::put(std::size_t offset, std::uint32_t value) { putBe32(&bytes[offset], value); }
void XiRecordBuilder::put(std::size_t offset, std::uint64_t value) { putBe64(&bytes[offset], value); }
void XiRecordBuilder::put(std::size_t offset, const Date& value) { smDateToVerb(value, &bytes[offset]); }

// Offsets count from the end of the fixed part: the first text has offset 0, and behind a text of
// 3 bytes the next one has offset 3. The offset must be taken before the insert. A value too large
// for its 16 bits also makes the record longer than finish accepts, so a cut value is not
// returned.
void XiRecordBuilder::putBytes(std::size_t offset, std::string_view content)
{
    putBe16(&bytes[offset], static_cast<std::uint16_t>(bytes.size() - fixedSize));
    putBe16(&bytes[offset + 2], static_cast<std::uint16_t>(content.size()));
    const auto* const from = reinterpret_cast<const std::byte*>(content.data());
    bytes.insert(bytes.end(), from, from + content.size());
}

void XiRecordBuilder::put(std::size_t offset, std::string_view text)
{
    // Converts a copy, so that the length in the record is that of the converted text.
    std::string converted(text);
    cvtAsciiToEbcdic(converted);
    putBytes(offset, converted);
}

std::vector<std::byte> XiRecordBuilder::finish()
{
    if (bytes.size() > xiLongestRecord) return {};
    putBe16(&bytes[0], static_cast<std::uint16_t>(bytes.size()));
    // Leaves the builder without its bytes; it cannot be used for another record.
    return std::move(bytes);
}

// ---- Reading -------------------------------------------------------------------------------------------------------

const std::byte* XiRecordFields::at(std::size_t offset, std::size_t size)
{
    // On failure the number and date readers leave their value as it was. isSound is not set back,
    // so one bad field marks the whole record.
    if (offset + size <= record.size()) return &record[offset];
    isSound = false;
    return nullptr;
}

void XiRecordFields::get(std::size_t offset, std::uint8_t& value)
{
    if (const std::byte* const from = at(offset, 1)) value = static_cast<std::uint8_t>(*from);
}
void XiRecordFields::get(std::size_t offset, std::uint16_t& value)
{
    if (const std::byte* const from = at(offset, sizeof value)) value = be16(from);
}
void XiRecordFields::get(std::size_t offset, std::uint32_t& value)
{
    if (const std::byte* const from = at(offset, sizeof value)) value = be32(from);
}
void XiRecordFields::get(std::size_t offset, std::uint64_t& value)
{
    if (const std::byte* const from = at(offset, sizeof value)) value = be64(from);
}
void XiRecordFields::get(std::size_t offset, Date& value)
{
    if (const std::byte* const from = at(offset, verbDateSize)) value = smVerbToDate(from);
}

void XiRecordFields::getBytes(std::size_t offset, std::string& content)
{
    const std::byte* const pair = at(offset, 4);
    if (!pair) return;
    const std::size_t size = be16(pair + 2);
    // An empty text is accepted with whatever offset, since nothing is read there. A text that
    // reaches beyond the record becomes empty and clears isSound.
    const std::byte* const from = size ? at(fixedSize + be16(pair), size) : nullptr;
    content.assign(reinterpret_cast<const char*>(from), from ? size : 0);
}

void XiRecordFields::get(std::size_t offset, std::string& text)
{
    getBytes(offset, text);
    cvtEbcdicToAscii(text);
}

// ---- Secrets -------------------------------------------------------------------------------------------------------

static constexpr std::size_t checkSize = 4; // behind the secret: shows whether the key is right

static std::span<std::byte> bytesOf(std::string& text) { return std::as_writable_bytes(std::span(text)); }

// Each owner has its own key.
static bool makeKey(std::string_view owner, std::size_t size, SecretKey& key)
{
    SecretKey common;
    Sha256 digest;
    // With the size in the text, as in NODE1/8, xiRecover must be given the exact size of the
    // secret to get the same key.
    const std::string text = std::string(owner) + '/' + std::to_string(size);
    if (genCryptoKey(aes256, secretOptions.exportKey.get(), common) ||
        !hmacSha256(common.bytes(), std::as_bytes(std::span(text)), digest))
        return false;
    // The key is the first half of the 32 bytes of the digest, which is wiped because it still
    // holds the key.
    key = SecretKey(std::span(digest).first(16));
    wipeMemory(digest);
    return true;
}

static bool checkOf(const SecretKey& key, std::string_view secret, std::string& check)
{
    Sha256 digest;
    if (!hmacSha256(key.bytes(), std::as_bytes(std::span(secret)), digest)) return false;
    check.assign(reinterpret_cast<const char*>(digest.data()), checkSize);
    return true;
}

static bool cipherByDes(DesOperation operation, const SecretKey& key, std::string& text)
{
    SecretKey half;
    // DES takes the first 8 of the key's 16 bytes. The text is changed in place and keeps its
    // length.
    return desOpenKey(key.bytes().first(8), half) == 0 && desEncodeData(half, operation, bytesOf(text)) == 0;
}

bool xiProtect(std::string_view owner, XiCipher cipher, std::string_view secret, std::string& content)
{
    SecretKey key;
    std::string check;
    if (cipher == XiCipher::none || !makeKey(owner, secret.size(), key) || !checkOf(key, secret, check)) return false;
    // A secret of 8 bytes becomes 12 with its check. With DES the content stays that long, with
    // AES it grows to aesSize(12).
    const std::size_t size = secret.size() + checkSize;
    content.reserve(aesSize(size)); // a reallocation would leave a copy of the secret
    content = secret;
    content += check;
    if (cipher == XiCipher::des) return cipherByDes(desEncrypt, key, content);
    std::size_t result = 0;
    content.resize(aesSize(size));
    return encryptData(key, bytesOf(content).first(size), bytesOf(content), result) == 0;
}

bool xiRecover(std::string_view owner, XiCipher cipher, std::string_view content, std::size_t size, std::string& secret)
{
    SecretKey key;
    std::string check;
    secret = content;
    std::size_t found = secret.size();
    const bool isDone = makeKey(owner, size, key) &&
                        (cipher == XiCipher::des ? cipherByDes(desDecrypt, key, secret)
                                                 : decryptData(key, bytesOf(secret), bytesOf(secret), found) == 0);
    // The length is compared first, because substr throws when it starts behind the end.
    if (isDone && found == size + checkSize && checkOf(key, std::string_view(secret).substr(0, size), check) &&
        std::string_view(secret).substr(size, checkSize) == check) {
        secret.resize(size);
        return true;
    }
    // The buffer can hold deciphered text even if the check failed, and clear alone would leave
    // those bytes in memory.
    wipeMemory(bytesOf(secret));
    secret.clear();
    return false;
}
