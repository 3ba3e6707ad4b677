// The key that encrypts the data of a volume, kept in the volume's row. By offset; numbers have 2 bytes, big-endian:
//
//     2  method: 4                         4  kind of key: 1         6  algorithm: 1
//     8  offset of the key, less 24       10  length of the key     24  the key, encrypted
//
// If the operating system or the library has the key, the method is 2 or 3, and the rest is zeros.
#pragma once

#include <string>
#include <string_view>

#include "platform/crypto.h"

enum class TapeKeyMethod { none, own, managed }; // managed: the library or the system has the key
TapeKeyMethod tapeKeyMethodOf(std::string_view record);
std::string tapeManagedKey();
// Makes a new key, and the record that contains it.
[[nodiscard]] bool tapeMakeKey(const std::string& volume, SecretKey& key, std::string& record);
// The key is empty if the record is empty or the key is managed. False: the record is damaged or of another volume.
[[nodiscard]] bool tapeReadKey(const std::string& volume, std::string_view record, SecretKey& key);
