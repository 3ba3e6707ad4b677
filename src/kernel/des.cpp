// DES in CBC mode for data of any length.
#include "kernel/des.h"

#include <algorithm>

// The key is the last block of the encrypted text.
int desEncodeKey(std::string_view text, SecretKey& key)
{
    const SecretKey service{std::span<const std::byte>(desServiceKey)};
    DesBlock last = desServiceVector;
    // The loop runs at least once, so an empty text also gives a key, made from one block of
    // zeros.
    do {
        const auto piece = std::as_bytes(std::span(text.substr(0, last.size())));
        // A short last piece is filled up with zeros: 20 characters make two full blocks and one
        // of 4 characters and 4 zeros.
        DesBlock block{};
        std::copy(piece.begin(), piece.end(), block.begin());
        // Each result is the vector for the next block, so the last one depends on the whole text.
        if (!desEncryptBlocks(service, last, block)) return -1;
        last = block;
        text.remove_prefix(piece.size());
    } while (!text.empty());
    key = SecretKey(std::span<const std::byte>(last));
    return 0;
}

int desOpenKey(std::span<const std::byte> bytes, SecretKey& key)
{
    if (bytes.size() != sizeof(DesBlock)) return -1;
    key = SecretKey(bytes);
    return 0;
}

int desGenRandomKey(SecretKey& key)
{
    key = SecretKey(sizeof(DesBlock));
    return randomBytes(key.bytes()) ? 0 : -1;
}

static bool combineRest(const SecretKey& key, DesBlock blockBefore, std::span<std::byte> rest)
{
    if (rest.empty()) return true;
    // Encrypting with a zero vector gives the plain encryption of the block before. The rest is
    // XORed with it, so the same call both encrypts and decrypts.
    if (!desEncryptBlocks(key, DesBlock{}, blockBefore)) return false;
    std::transform(rest.begin(), rest.end(), blockBefore.begin(), rest.begin(), std::bit_xor());
    return true;
}

int desEncodeData(const SecretKey& key, DesOperation operation, std::span<std::byte> data, const DesBlock& vector)
{
    // Of 20 bytes, 16 are handled as blocks and 4 as the rest, so the length does not change.
    const std::size_t rest = data.size() % vector.size();
    const std::span<std::byte> blocks = data.first(data.size() - rest);
    if (operation == desEncrypt && !desEncryptBlocks(key, vector, blocks)) return -1;
    DesBlock lastEncrypted = vector;
    // The rest depends on the last block in its encrypted form. Therefore encryption of the blocks
    // comes before this line and decryption after combineRest. Data shorter than a block uses the
    // vector instead.
    if (!blocks.empty()) std::copy_n(blocks.end() - sizeof(DesBlock), sizeof(DesBlock), lastEncrypted.begin());
    if (!combineRest(key, lastEncrypted, data.last(rest))) return -1;
    return operation == desEncrypt || desDecryptBlocks(key, vector, blocks) ? 0 : -1;
}
