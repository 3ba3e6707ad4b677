// The key that encrypts the data of a volume, kept in the volume's row. Big-endian, with sizes in brackets:
//
//    0  nothing (2); 2 the method: 4 (2); 4 the kind of key: 1 (2); 6 the algorithm: 1 (2); 8 where the key begins,
//       less 24 (2); 10 the key's length (2); 24 the key, enciphered
//
// Methods 2 and 3, with zeros behind them: the system or the library has the key.
#pragma once

#include <string>
#include <string_view>

#include "platform/crypto.h"

enum class TapeKeyMethod { none, own, managed }; // managed: the library or the system has the key
TapeKeyMethod tapeKeyMethodOf(std::string_view record);
std::string tapeManagedKey();
// Makes a new key, and the record with it.
[[nodiscard]] bool tapeMakeKey(const std::string& volume, SecretKey& key, std::string& record);
// Reads the key; none if the record is empty or the key is managed. False: the record is damaged, or another volume's.
[[nodiscard]] bool tapeReadKey(const std::string& volume, std::string_view record, SecretKey& key);
