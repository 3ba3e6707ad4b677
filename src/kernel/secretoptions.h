// Options whose values are never shown.
#pragma once

#include "kernel/options.h"

struct SecretOptions {
    TextOption exportKey;   // for passwords in exports; servers that exchange exports need the same key
    TextOption passwordKey; // the first of passwordKeys; empty: all of them are from files
    // All keys for stored passwords: the first enciphers new passwords, the others still decipher older ones. Empty:
    // the built-in key that all servers share.
    ListOption passwordKeys;
};
extern SecretOptions secretOptions;

// The file in the server's folder with its own keys for stored passwords.
inline constexpr const char* passwordKeyFile = "password.key";
