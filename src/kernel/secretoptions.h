// Options whose values are never shown. Only code that enciphers with them includes this header.
#pragma once

#include "kernel/options.h"

struct SecretOptions {
    TextOption exportKey;   // for passwords in exports; servers that exchange exports need the same key
    TextOption passwordKey; // for stored passwords, instead of the key in the file
    // The keys in the server's files: the first enciphers new passwords, the others still decipher older ones. Empty:
    // the built-in key that all servers share.
    ListOption passwordKeys;
};
extern SecretOptions secretOptions;

// The file in the server's folder with its PASSWORDKEY, used when the options file has none.
inline constexpr const char* passwordKeyFile = "password.key";
