// Options whose values are never shown.
#pragma once

#include "kernel/options.h"

struct SecretOptions {
    TextOption exportKey;   // for passwords in exports; servers that exchange exports need the same key
    TextOption passwordKey; // for stored passwords; empty: the keys in files are used
    // The keys in the server's files: the first enciphers new passwords, the others still decipher older ones. Empty:
    // the built-in key that all servers share.
    ListOption passwordKeys;
};
extern SecretOptions secretOptions;

// The file in the server's folder with its own keys for stored passwords.
inline constexpr const char* passwordKeyFile = "password.key";
