/*
 * Hashes the whole buffer in one OpenSSL call, which reports success as 1.
 */
#include "platform/md5.h"

#include <openssl/evp.h>

bool md5(std::span<const std::byte> data, Md5& digest)
{
    return EVP_Digest(data.data(), data.size(), reinterpret_cast<unsigned char*>(digest.data()), nullptr, EVP_md5(),
                      nullptr) == 1;
}
