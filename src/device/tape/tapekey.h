// The key by which the data of a volume are encrypted. It is made when the volume is written from its beginning, and
// kept with its row: who loses that can read the volume no more. Big-endian, behind the attributes of the volume:
//
//    0  nothing (2); 2 method 4, or 2 and nothing else when others have the key (2); 4 kind of key 1 (2); 6 algorithm 1
//    (2); 8 where the key begins, less 24 (2);
//   10  its length (2); 24 the key, enciphered
#pragma once

#include <string>
#include <string_view>

#include "platform/crypto.h"

enum class TapeKeyMethod { none, own, managed }; // managed: the library or the system has the key
TapeKeyMethod tapeKeyMethodOf(std::string_view record);
std::string tapeManagedKey();
// False: the crypto library refuses.
[[nodiscard]] bool tapeMakeKey(const std::string& volume, SecretKey& key, std::string& record);
// An empty record, or a managed one: no key. False: it is damaged, or of another volume.
[[nodiscard]] bool tapeReadKey(const std::string& volume, std::string_view record, SecretKey& key);
